#include "Core/Interrupts/CPUInterface.h"

#include "Core/StateRuvel/CoreStateRuvel.h"

#include <algorithm>
#include <string_view>

// What trace tools hear of registers that change by themselves

namespace GICv3 {

namespace {

// As AArch32 calls it
std::string nameInAArch32(const std::string &name)
{
    for (const auto &[wide, own] : {std::pair{"ICC_CTLR_EL3", "ICC_MCTLR"}, {"ICC_SRE_EL3", "ICC_MSRE"}, {"ICC_SRE_EL2", "ICC_HSRE"}, {"ICC_IGRPEN1_EL3", "ICC_IGRPEN3"}})
        if (name == wide)
            return own;
    const std::size_t level = name.find_last_of('_'); // ICH_ELRSR_EL2, but GICH_ELRSR0
    return name.compare(level + 1, 2, "EL") != 0 || name.size() != level + 4 ? name : name.substr(0, level);
}

// Those that never change by themselves, or that take an interrupt
bool isOfNoInterest(std::string_view name)
{
    return name.ends_with("IAR") || name.ends_with("IIDR") || name.ends_with("VTR") || name.ends_with("STATUSR");
}

}

std::vector<CPUInterface::RegisterValue> CPUInterface::registerValues(bool isAfterReset)
{
    std::vector<RegisterValue> values;
    const auto add = [&](const std::string &name, std::uint64_t value) { values.push_back({isAfterReset && !core.isConfiguredForAArch64() ? nameInAArch32(name) : name, value}); };
    // Both copies, or the one that software finds
    const auto addBanked = [&](const std::string &name, auto read) {
        if (isAfterReset)
            return add(name, read(isNonSecureBank()));
        add(name + "_S", read(false));
        add(name + "_NS", read(true));
    };
    const auto addPage = [&](auto &page) {
        page.forEachRegister([&](const char *, const qx::FrameRegister &reg) {
            const std::string name = reg.name();
            if (!reg.canRead || isOfNoInterest(name) || (name.starts_with("GICH_LR") && reg.number >= guest.listRegisters()))
                return;
            const auto read = [&](bool isNonSecure) {
                std::uint64_t value = 0;
                page.read(reg.offset, reg.bytes, value, {.security = isNonSecure ? nonSecure : secure, .isDebugger = true});
                return value;
            };
            if (name == "GICC_CTLR" && !isAfterReset)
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
    add("ICC_BPR1_EL1", banks[false].binaryPoint1);
    add("ICC_BPR1_EL1_ns", banks[true].binaryPoint1);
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
        values.push_back({"ICH_LR" + std::to_string(i), guest.readICH_LR(i), true});
    values.push_back({"ICH_VIR", guest.readInjected(), true});
    if (isAfterReset) // of the guest's own, they hear when they change
        return values;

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
    before = interface.registerValues(false);
}

CPUInterface::UpdateWatch::~UpdateWatch()
{
    if (!watches)
        return;
    const std::vector<RegisterValue> after = interface.registerValues(false);
    for (std::size_t i = 0; i < after.size(); ++i)
        if (after[i].value != before[i].value)
            interface.tellOfUpdate(after[i]);
    interface.isWatched = false;
}

}
