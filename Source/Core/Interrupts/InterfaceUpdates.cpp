#include "Core/Interrupts/CPUInterface.h"

#include "Core/StateRuvel/CoreStateRuvel.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <string_view>
#include <utility>

// Tells trace tools of registers of the interrupt interface that change without being written. Their values before and after each operation
// are compared for that.

namespace GICv3 {

namespace {

// The AArch32 name of a register: mostly the same without the exception level
std::string nameInAArch32(const std::string &name)
{
    for (const auto &[wide, own] : {std::pair{"ICC_CTLR_EL3", "ICC_MCTLR"}, {"ICC_SRE_EL3", "ICC_MSRE"}, {"ICC_SRE_EL2", "ICC_HSRE"}, {"ICC_IGRPEN1_EL3", "ICC_IGRPEN3"}})
        if (name == wide)
            return own;
    const std::size_t level = name.rfind("_EL"); // also found in GICH_ELRSR0, where it is no exception level
    return level == std::string::npos || name[level + 3] == 'R' ? name : std::string(name).erase(level, 4);
}

// Registers whose changes aren't reported: only software changes them, or another register shows the same change
bool isOfNoInterest(std::string_view name)
{
    constexpr std::string_view names[] = {
        "GICC_PMR", "GICC_BPR", "GICC_ABPR", "ICC_PMR_EL1", "ICC_BPR1_EL1_S", "ICC_BPR1_EL1_NS", "ICC_RPR_EL1", "ICC_SRE_EL3",
        "GICH_HCR", "GICH_MISR", "ICH_EISR_EL2", "ICH_ELRSR_EL2", "GICV_RPR", "GICV_HPPIR", "GICV_AHPPIR",
    };
    return std::ranges::find(names, name) != std::end(names) || name.starts_with("GICV_APR");
}

// Whether a name is that of the register's Secure or Non-secure copy: "ICC_BPR1_EL1_NS" for "ICC_BPR1_EL1"
bool isCopyOf(std::string_view name, std::string_view reg)
{
    return name.starts_with(reg) && (name.substr(reg.size()) == "_S" || name.substr(reg.size()) == "_NS");
}

}

// The values of the registers of which trace tools may be told. Those whose reads take an interrupt, such as GICC_IAR, aren't among them.
std::vector<CPUInterface::RegisterValue> CPUInterface::registerValues()
{
    std::vector<RegisterValue> values;
    const auto add = [&](const std::string &name, std::uint64_t value) { values.push_back({name, value}); };
    const auto addBanked = [&](const std::string &name, auto read) {
        add(name + "_S", read(false));
        add(name + "_NS", read(true));
    };
    const auto addPage = [&](auto &page) {
        page.forEachRegister([&](const char *, const qx::FrameRegister &reg) {
            const std::string name = reg.name();
            if (!reg.canRead || name.ends_with("IAR") || name.ends_with("IIDR") || name.ends_with("VTR") || name.ends_with("STATUSR")
                || (name.starts_with("GICH_LR") && reg.number >= guest.listRegisters()))
                return;
            const auto read = [&](bool isNonSecure) {
                std::uint64_t value = 0;
                page.read(reg.offset, reg.bytes, value, {.security = isNonSecure ? nonSecure : secure, .isDebugger = true});
                return value;
            };
            if (name == "GICC_CTLR")
                addBanked(name, read);
            else
                add(name, read(false));
        });
    };
    addPage(registers);
    add("ICC_CTLR_EL3", readICC_CTLR_EL3());
    add("ICC_HPPIR0_EL1", viewOfGroup0());
    add("ICC_HPPIR1_EL1", viewOfGroup1());
    add("ICC_BPR0_EL1", binaryPoint0);
    addBanked("ICC_BPR1_EL1", [&](bool isNonSecure) { return banks[isNonSecure].binaryPoint1; });
    add("ICC_PMR_EL1", priorityMask);
    add("ICC_RPR_EL1", active.running());
    add("ICC_IGRPEN0_EL1", enabled.group0);
    add("ICC_IGRPEN1_EL3", readICC_IGRPEN1_EL3());
    add("ICC_SRE_EL3", readICC_SRE_EL3());
    add("ICC_SRE_EL2", readICC_SRE_EL2());
    addBanked("ICC_CTLR_EL1", [&](bool isNonSecure) { return commonControl() | banks[isNonSecure].commonBinaryPoint | banks[isNonSecure].endMode << 1; });
    addBanked("ICC_IGRPEN1_EL1", [&](bool isNonSecure) { return isNonSecure ? enabled.nonSecureGroup1 : enabled.secureGroup1; });
    addBanked("ICC_SRE_EL1", [&](bool isNonSecure) { return usesSystemRegisters(1, isNonSecure) | switches(); });
    for (unsigned i = 0; i < 4; ++i) {
        add("ICC_AP0R" + std::to_string(i) + "_EL1", active.read(Group::Zero, i));
        addBanked("ICC_AP1R" + std::to_string(i) + "_EL1", [&](bool isNonSecure) { return active.read(isNonSecure ? Group::NonSecureOne : Group::SecureOne, i); });
    }

    addPage(guest.hypervisorPage);
    add("ICH_HCR_EL2", guest.readICH_HCR());
    add("ICH_VMCR_EL2", guest.readICH_VMCR());
    add("ICH_MISR_EL2", guest.readICH_MISR());
    add("ICH_EISR_EL2", guest.readICH_EISR());
    add("ICH_ELRSR_EL2", guest.readICH_ELRSR());
    for (const unsigned group : {0, 1})
        for (unsigned i = 0; i < 4; ++i)
            add("ICH_AP" + std::to_string(group) + "R" + std::to_string(i) + "_EL2", guest.readICH_APR(group, i));
    for (unsigned i = 0; i < guest.listRegisters(); ++i)
        values.push_back({"ICH_LR" + std::to_string(i), guest.listAt(i), true});
    values.push_back({"ICH_VIR", guest.readInjected(), true});

    addPage(guest.page);
    add("ICV_PMR_EL1", guest.readICV_PMR());
    add("ICV_CTLR_EL1", guest.readICV_CTLR());
    for (const unsigned group : {0, 1}) {
        const std::string number = std::to_string(group);
        add("ICV_BPR" + number + "_EL1", guest.readICV_BPR(group));
        add("ICV_HPPIR" + number + "_EL1", guest.readICV_HPPIR(group));
        add("ICV_IGRPEN" + number + "_EL1", guest.readICV_IGRPEN(group));
    }
    return values;
}

// Reports all registers after a reset, whether or not they have changed. Trace tools expect this order and these names.
void CPUInterface::tellOfReset()
{
    const std::vector<RegisterValue> values = registerValues();
    const auto tell = [&](const std::string &source, const std::string &name) {
        const std::string own = source + (isNonSecureBank() ? "_NS" : "_S");
        const auto found = std::ranges::find_if(values, [&](const RegisterValue &reg) { return reg.name == source || reg.name == own; });
        if (found != values.end())
            tellOfUpdate({core.isConfiguredForAArch64() ? name : nameInAArch32(name), found->value, found->isLong});
    };
    const auto tellAll = [&](std::initializer_list<const char *> names) {
        for (const std::string name : names) {
            if (const std::size_t place = name.find('#'); place == std::string::npos)
                tell(name, name);
            else
                for (unsigned i = 0; i < 4; ++i)
                    tell(std::string(name).replace(place, 1, std::to_string(i)), std::string(name).replace(place, 1, std::to_string(i)));
        }
    };
    tellAll({"GICC_CTLR", "GICC_RPR", "GICC_PMR", "GICC_BPR", "GICC_ABPR", "GICC_HPPIR", "GICC_AHPPIR", "GICC_APR#"});
    tellAll({"ICC_CTLR_EL1", "ICC_CTLR_EL3", "ICC_HPPIR0_EL1", "ICC_HPPIR1_EL1", "ICC_BPR0_EL1", "ICC_BPR1_EL1"});
    tell("ICC_BPR1_EL1_NS", "ICC_BPR1_EL1_ns");
    tellAll({"ICC_PMR_EL1", "ICC_RPR_EL1", "ICC_IGRPEN0_EL1", "ICC_IGRPEN1_EL1", "ICC_IGRPEN1_EL3", "ICC_SRE_EL3", "ICC_SRE_EL2", "ICC_SRE_EL1", "ICC_AP0R#_EL1", "ICC_AP1R#_EL1"});
    tellAll({"GICH_HCR", "GICH_VMCR", "GICH_MISR", "GICH_EISR0", "GICH_EISR1", "GICH_ELRSR0", "GICH_ELRSR1"});
    tell("GICH_APR", "GICH_APR0");
    for (unsigned i = 0; i < guest.listRegisters(); ++i)
        tell("GICH_LR" + std::to_string(i), "GICH_LR" + std::to_string(i));
    tellAll({"ICH_HCR_EL2", "ICH_VMCR_EL2", "ICH_MISR_EL2", "ICH_EISR_EL2", "ICH_ELRSR_EL2", "ICH_AP0R#_EL2", "ICH_AP1R#_EL2"});
    for (const RegisterValue &reg : values)
        if (reg.isLong)
            tellOfUpdate(reg);
}

void CPUInterface::tellOfUpdate(const RegisterValue &reg) const
{
    if (reg.isLong)
        traces.fire(InterfaceEvent::LongRegisterUpdated, reg.value, reg.name);
    else
        traces.fire(InterfaceEvent::RegisterUpdated, reg.value, reg.name);
}

CPUInterface::UpdateWatch::UpdateWatch(CPUInterface &interface)
    : interface(interface)
    , watches(!interface.isWatched && (interface.traces.hears(InterfaceEvent::RegisterUpdated) || interface.traces.hears(InterfaceEvent::LongRegisterUpdated)))
{
    if (!watches)
        return;
    interface.isWatched = true;
    before = interface.registerValues();
}

CPUInterface::UpdateWatch::~UpdateWatch()
{
    if (!watches)
        return;
    const std::vector<std::string> written = std::exchange(interface.ownWrites, {});
    const std::vector<RegisterValue> after = interface.registerValues();
    // Hypervisors use list registers in memory or as system registers: only the changes of those in use are reported.
    const char *const elsewhere = interface.usesSystemRegisters(2, true) ? "GICH_LR" : "ICH_LR";
    for (std::size_t i = 0; i < after.size(); ++i) {
        RegisterValue reg = after[i];
        if (reg.value == before[i].value || isOfNoInterest(reg.name) || reg.name.starts_with(elsewhere)
            || std::ranges::any_of(written, [&](const std::string &name) { return reg.name == name || isCopyOf(reg.name, name); }))
            continue;
        if (reg.name.starts_with("GICH_EISR") || reg.name.starts_with("GICH_ELRSR"))
            reg.name.pop_back(); // trace tools know GICH_EISR0 and GICH_EISR1 as GICH_EISR, and the two GICH_ELRSR likewise
        interface.tellOfUpdate(reg);
    }
    interface.isWatched = false;
}

}
