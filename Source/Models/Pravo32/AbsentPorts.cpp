#include "Models/Pravo32/AbsentPorts.h"

#include "Framework/Component.h"

#include <sstream>
#include <string>

using namespace product;

namespace {

constexpr Products uniprocessors = DabroUP | BexilUP, singleCores = Bluvo | Lambro | Qualdo, withTwoCores = Lefto | Lidvo;

constexpr struct {
    Products models;
    const char *names;
} absentPorts[] = {
    {upToVersion7, "CNTHPSIRQ CNTHVIRQ CNTHVSIRQ CRITICALIRQ ERRORIRQ FAULTIRQ broadcastatomic broadcastpersist clrexmonack clrexmonreq cntvalueb config64 "
                   "cp15sdisable2 cryptodisable fiq_nmi gicv3_redistributor_s irq_nmi legacy_fiq legacy_irq l1reset_disable l2reset_disable pchannel_core pmbirq pmbwrite rei rvbar "
                   "sei trbirq vcpumntirq vfiq_nmi virq_nmi vsei"},
    {upToVersion7 & ~dimors, "CNTHPIRQ CNTPNSIRQ CNTPSIRQ CNTVIRQ broadcastcachemaint broadcastinner broadcastouter cpuporeset l2flushdone l2flushreq l2reset standbywfil2 vfiq virq"},
    {dimors | uniprocessors | Lefto, "smpnamp"},
    {dabros | bexils | singleCores, "halt"},
    {uniprocessors | Lefto, "irqs"},
    {singleCores, "acp_s"},
    {singleCores | Lefto, "periphbase"},
    {singleCores | rProfile, "virtio_s"},
    {rProfile, "cp15sdisable"},
    {rProfile | singleCores, "cfgsdisable"},
    {Bluvo | Qualdo, "clusterid event standbywfe"},
    {Qualdo, "cfgend cfgnmfi cp15sdisable teinit"},
};
constexpr const char *portsOfEachCore = "cfgend cfgnmfi cfgie cfgitcmsz cfgdtcmsz cp15sdisable cpuhalt fiq fiqout fpuflags halt imprec_abt irq irqout pmuirq pwrctli pwrctlo reset "
                                        "smpnamp standbywfe standbywfi teinit ticks vinithi wdreset wdresetreq CNTHPIRQ CNTPNSIRQ CNTPSIRQ CNTVIRQ cpuporeset vfiq virq";

}

void withdrawAbsentPorts(kq::Component &cluster, Products model)
{
    const auto withdraw = [&](const char *names, std::uint32_t core) {
        std::istringstream list(names);
        for (std::string name; list >> name;) {
            if (core == 0)
                cluster.unpublishPort(name);
            for (std::uint32_t number = core; cluster.unpublishPort(kq::indexedName(name, number));)
                ++number;
        }
    };
    for (const auto &[models, names] : absentPorts)
        if (models & model)
            withdraw(names, 0);
    withdraw(portsOfEachCore, model & uniprocessors ? 1 : model & withTwoCores ? 2 : 4);
}
