#include "Core/Performance/BranchRecords.h"
#include "Core/Performance/StatisticalProfilerUnit.h"
#include "Core/StateRuvel/MemoryPartitions.h"
#include "Core/SystemRegisters/Table/RegisterRow.h"

// A hypervisor that hosts an operating system at EL2 (HCR_EL2.E2H): the names of EL1's registers and of the timers mean
// those of EL2 there, and names that end in EL12 or EL02 mean those of EL1 and EL0.
namespace registerTable {

namespace {

constexpr Rule *trapsPartitions = [](const RegisterUnits &units) { return unitOf<MemoryPartitions>(units).monitors.get(); };

// An alias has the name of the lower level's register, followed by a 2. aliasForHost() makes its encoding from the lower one.
constexpr struct {
    const char *description;
    SysRegEncoding lower, el2;
    SysRegEncoding secureEl2 = {}; // if Secure EL2 has a register of its own
    Rule *trap = nullptr;          // EL3's trap for the alias
} hostedRegisters[] = {
    {"SCTLR_EL1 alias", {3, 0, 1, 0, 0}, {3, 4, 1, 0, 0}},
    {"CPACR_EL1 alias", {3, 0, 1, 0, 2}, {3, 4, 1, 1, 2}, {}, tcpacEl3},
    {"TTBR0_EL1 alias", {3, 0, 2, 0, 0}, {3, 4, 2, 0, 0}},
    {"TTBR1_EL1 alias", {3, 0, 2, 0, 1}, {3, 4, 2, 0, 1}},
    {"TCR_EL1 alias", {3, 0, 2, 0, 2}, {3, 4, 2, 0, 2}},
    {"AFSR0_EL1 alias", {3, 0, 5, 1, 0}, {3, 4, 5, 1, 0}},
    {"AFSR1_EL1 alias", {3, 0, 5, 1, 1}, {3, 4, 5, 1, 1}},
    {"ESR_EL1 alias", {3, 0, 5, 2, 0}, {3, 4, 5, 2, 0}},
    {"FAR_EL1 alias", {3, 0, 6, 0, 0}, {3, 4, 6, 0, 0}},
    {"MAIR_EL1 alias", {3, 0, 10, 2, 0}, {3, 4, 10, 2, 0}},
    {"AMAIR_EL1 alias", {3, 0, 10, 3, 0}, {3, 4, 10, 3, 0}},
    {"TFSR_EL1 alias", {3, 0, 5, 6, 0}, {3, 4, 5, 6, 0}, {}, toEL3WhenClear<&State::scr, Scr::ATA>},
    {"TFSR_EL1 alias", {3, 0, 6, 5, 0}, {3, 4, 6, 5, 0}, {}, toEL3WhenClear<&State::scr, Scr::ATA>}, // the encoding that it had at first
    {"VBAR_EL1 alias", {3, 0, 12, 0, 0}, {3, 4, 12, 0, 0}},
    {"ATCR_EL1 alias", {3, 0, 15, 7, 0}, {3, 4, 15, 7, 0}}, // only some products have it
    {"CONTEXTIDR_EL1 alias", {3, 0, 13, 0, 1}, {3, 4, 13, 0, 1}},
    {"TRFCR_EL1 alias", {3, 0, 1, 2, 1}, {3, 4, 1, 2, 1}, {}, toEL3<&State::mdcrEL3, 19>},
    {"SCXTNUM_EL1 alias", {3, 0, 13, 0, 7}, {3, 4, 13, 0, 7}, {}, toEL3WhenClear<&State::scr, Scr::EnSCXT>},
    {"PMSCR_EL1 alias", {3, 0, 9, 9, 0}, {3, 4, 9, 9, 0}, {}, [](const RegisterUnits &units) { return unitOf<StatisticalProfilerUnit>(units).samplerAccess.get(); }},
    {"BRBCR_EL1 alias", {2, 1, 9, 0, 0}, {2, 4, 9, 0, 0}, {}, [](const RegisterUnits &units) { return units.state.branchRecords->access.get(); }},
    {"MPAM Context for EL1 for type 2 Hyp", {3, 0, 10, 5, 0}, {3, 4, 10, 5, 0}, {}, trapsPartitions},
    {"CNTKCTL_EL1 alias", {3, 0, 14, 1, 0}, {3, 4, 14, 1, 0}},
    {"CNTP_TVAL_EL0 alias", {3, 3, 14, 2, 0}, {3, 4, 14, 2, 0}, {3, 4, 14, 5, 0}},
    {"CNTP_CTL_EL0 alias", {3, 3, 14, 2, 1}, {3, 4, 14, 2, 1}, {3, 4, 14, 5, 1}},
    {"CNTP_CVAL_EL0 alias", {3, 3, 14, 2, 2}, {3, 4, 14, 2, 2}, {3, 4, 14, 5, 2}},
    {"CNTV_TVAL_EL0 alias", {3, 3, 14, 3, 0}, {3, 4, 14, 3, 0}, {3, 4, 14, 4, 0}},
    {"CNTV_CTL_EL0 alias", {3, 3, 14, 3, 1}, {3, 4, 14, 3, 1}, {3, 4, 14, 4, 1}},
    {"CNTV_CVAL_EL0 alias", {3, 3, 14, 3, 2}, {3, 4, 14, 3, 2}, {3, 4, 14, 4, 2}},
};

// Gives access to another register, under rules of its own.
class AliasRegister final : public RuvelSystemRegister {
public:
    AliasRegister(SystemRegisterAccessList access, std::shared_ptr<RuvelSystemRegister> target)
        : RuvelSystemRegister(std::move(access))
        , target(std::move(target))
    {
    }

    AccessOutcome read(CoreState &core, std::uint64_t &value, std::uint32_t key) override { return target->read(core, value, key); }
    AccessOutcome write(CoreState &core, std::uint64_t value, std::uint32_t key) override { return target->write(core, value, key); }
    unsigned getWidth() const override { return target->getWidth(); }
    std::uint32_t getEncoding() const override { return target->getEncoding(); }

private:
    const std::shared_ptr<RuvelSystemRegister> target;
};

// A register of EL1 or EL0, whose name means EL2's register while EL2 hosts an operating system. The lower register's rules allow for that.
class HostedRegister final : public RuvelSystemRegister {
public:
    HostedRegister(const CoreStateRuvel &state, RuvelSystemRegister &el2, RuvelSystemRegister &secureEl2)
        : state(state)
        , el2(el2)
        , secureEl2(secureEl2)
    {
    }

    std::shared_ptr<RuvelSystemRegister> lower;

    AccessOutcome read(CoreState &core, std::uint64_t &value, std::uint32_t key) override { return target().read(core, value, key); }
    AccessOutcome write(CoreState &core, std::uint64_t value, std::uint32_t key) override { return target().write(core, value, key); }
    AccessOutcome checkRead(bool nonSecure, unsigned level) override { return lower->checkRead(nonSecure, level); }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override { return lower->checkWrite(nonSecure, level); }
    const std::uint64_t *getStorage(std::vector<ObjectingBits> &unless, unsigned level) const override
    {
        constexpr std::uint32_t host = 1u << (Hcr::E2H - 32);
        if (level < 3) // at EL3, the name always means the lower register
            unless.push_back({&state.hcr.written.high, host});
        return level ? lower->getStorage(unless, level) : nullptr;
    }
    bool allowsReadsUnless(std::vector<ObjectingBits> &unless, unsigned level) const override { return lower->allowsReadsUnless(unless, level); }
    bool allowsWritesUnless(std::vector<ObjectingBits> &unless, unsigned level) const override { return lower->allowsWritesUnless(unless, level); }
    void debugRead(CoreState &core, std::uint64_t &value, std::uint32_t key) override { lower->debugRead(core, value, key); }
    void debugWrite(CoreState &core, std::uint64_t value, std::uint32_t key) override { lower->debugWrite(core, value, key); }
    unsigned getWidth() const override { return lower->getWidth(); }
    std::uint32_t getEncoding() const override { return target().getEncoding(); }

private:
    RuvelSystemRegister &target() const { return !state.isHostRegime() ? *lower : state.nonSecure ? el2 : secureEl2; }

    const CoreStateRuvel &state;
    RuvelSystemRegister &el2;
    RuvelSystemRegister &secureEl2;
};

} // namespace

void defineHostRegisters(const RegisterUnits &units)
{
    if (!hasEL2(units.features) || !hasHost(units.features))
        return;
    SysCoproc &registers = units.registers;
    for (const auto &row : hostedRegisters) {
        RuvelSystemRegister *const ofEL2 = registers.findRuvelRegister(row.el2.key());
        if (!ofEL2)
            continue; // a core without timers
        RuvelSystemRegister *const ofSecureEL2 = registers.findRuvelRegister(row.secureEl2.key());
        const auto hosted = std::make_shared<HostedRegister>(units.state, *ofEL2, ofSecureEL2 ? *ofSecureEL2 : *ofEL2);
        hosted->lower = registers.replaceRuvelRegister(row.lower.key(), hosted);

        SystemRegisterAccessList access;
        access.add(el2(units));
        access.add(trap<&LevelAccessControls::hostVirtualisationEnabled>(units));
        if (row.trap)
            access.add(row.trap(units));
        RuvelSystemRegister &alias = registers.addRuvelRegister(hosted->getName() + "2", row.description, aliasForHost(row.lower).key(),
                                                                std::make_shared<AliasRegister>(std::move(access), hosted->lower));
        if (hosted->lower->isContextChanging())
            alias.markContextChanging();
        if (alias.getName() == "TFSR_EL12") // debuggers show the fields of TFSR_EL12, but of no other alias
            for (const RuvelSystemRegister::Field &field : hosted->lower->getFields())
                alias.addField(field);
    }
}

}
