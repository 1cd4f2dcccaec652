#include "Core/Interrupts/CPUInterface.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

// Control registers of the interrupt interface. With the parameter has_delayed_sysreg, a write takes effect at the next context
// synchronisation, which is as late as the architecture allows; otherwise at once. Reads give the new value in any case. Software that
// reads an ICC_SRE register makes its delayed write take effect.

namespace GICv3 {

const CPUInterface::SettingRow &CPUInterface::rowOf(Setting setting)
{
    using I = CPUInterface;
    static constexpr SettingRow rows[] = {
        {"ICH_VMCR_EL2", [](I &i) { return i.guest.readICH_VMCR(); }, [](I &i, std::uint32_t value) { i.guest.writeICH_VMCR(value); }},
        {"ICH_HCR_EL2", [](I &i) { return i.guest.readICH_HCR(); }, [](I &i, std::uint32_t value) { i.guest.writeICH_HCR(value); }},
        {"ICV_BPR0_EL1", [](I &i) { return i.guest.readICV_BPR(0); }, [](I &i, std::uint32_t value) { i.guest.writeICV_BPR(value, 0); }},
        {"ICV_BPR1_EL1", [](I &i) { return i.guest.readICV_BPR(1); }, [](I &i, std::uint32_t value) { i.guest.writeICV_BPR(value, 1); }},
        {"ICV_IGRPEN0_EL1", [](I &i) { return i.guest.readICV_IGRPEN(0); }, [](I &i, std::uint32_t value) { i.guest.writeICV_IGRPEN(value, 0); }},
        {"ICV_IGRPEN1_EL1", [](I &i) { return i.guest.readICV_IGRPEN(1); }, [](I &i, std::uint32_t value) { i.guest.writeICV_IGRPEN(value, 1); }},
        {"ICV_CTLR_EL1", [](I &i) { return i.guest.readICV_CTLR(); }, [](I &i, std::uint32_t value) { i.guest.writeICV_CTLR(value); }},
        {"ICC_BPR0_EL1", [](I &i) { return i.readICC_BPR(0); }, [](I &i, std::uint32_t value) { i.writeICC_BPR(value, 0); }},
        {"ICC_BPR1_EL1", [](I &i) { return i.readICC_BPR(1); }, [](I &i, std::uint32_t value) { i.writeICC_BPR(value, 1); }, true},
        {"ICC_IGRPEN0_EL1", [](I &i) { return i.readICC_IGRPEN(0); }, [](I &i, std::uint32_t value) { i.writeICC_IGRPEN(value, 0); }},
        {"ICC_IGRPEN1_EL1", [](I &i) { return i.readICC_IGRPEN(1); }, [](I &i, std::uint32_t value) { i.writeICC_IGRPEN(value, 1); }, true},
        {"ICC_IGRPEN1_EL3", [](I &i) { return i.readICC_IGRPEN1_EL3(); }, [](I &i, std::uint32_t value) { i.writeICC_IGRPEN1_EL3(value); }},
        {"ICC_CTLR_EL1", [](I &i) { return i.readICC_CTLR_EL1(); }, [](I &i, std::uint32_t value) { i.writeICC_CTLR_EL1(value); }, true},
        {"ICC_CTLR_EL3", [](I &i) { return i.readICC_CTLR_EL3(); }, [](I &i, std::uint32_t value) { i.writeICC_CTLR_EL3(value); }},
        {"ICC_SRE_EL3", [](I &i) { return i.readICC_SRE_EL3(); }, [](I &i, std::uint32_t value) { i.writeICC_SRE_EL3(value); }},
        {"ICC_SRE_EL2", [](I &i) { return i.readICC_SRE_EL2(); }, [](I &i, std::uint32_t value) { i.writeICC_SRE_EL2(value); }},
        {"ICC_SRE_EL1", [](I &i) { return i.readICC_SRE_EL1(); }, [](I &i, std::uint32_t value) { i.writeICC_SRE_EL1(value); }, true},
    };
    static_assert(std::size(rows) == settingCount);
    return rows[static_cast<std::size_t>(setting)];
}

std::vector<CPUInterface::LateWrite>::iterator CPUInterface::findWritten(Setting setting)
{
    const auto isSameCopy = [&](const Writer &writer) { return !rowOf(setting).isBanked || writer.isNonSecure == isNonSecureBank(); };
    return std::ranges::find_if(written, [&](const LateWrite &write) { return write.setting == setting && isSameCopy(write.writer); });
}

std::uint32_t CPUInterface::readSetting(Setting setting, bool isDebugger)
{
    const auto late = findWritten(setting);
    if (late == written.end())
        return rowOf(setting).read(*this);
    if (setting < Setting::ICC_SRE_EL3 || isDebugger)
        return late->readBack;
    const LateWrite write = *late;
    written.erase(late);
    apply(std::array{write});
    return rowOf(setting).read(*this);
}

// A delayed write replaces an earlier one to the same register. But an earlier one to an ICC_SRE register takes effect first.
void CPUInterface::writeSetting(Setting setting, std::uint32_t value)
{
    if (!delaysEffects)
        return apply(std::array{LateWrite{setting, value, 0, {}}});
    const auto earlier = findWritten(setting);
    if (earlier != written.end()) {
        const LateWrite write = *earlier;
        written.erase(earlier);
        if (setting >= Setting::ICC_SRE_EL3)
            apply(std::array{write});
    }
    LateWrite write{setting, value, 0, {isAtEL3(), isNonSecureBank()}};
    write.readBack = valueAfter(write);
    written.insert(std::ranges::upper_bound(written, setting, {}, &LateWrite::setting), write);
}

// The value that the register will have once a delayed write has taken effect. To find it, makes the write on trial, and then restores all
// settings, also those of the guest's interface.
std::uint32_t CPUInterface::valueAfter(const LateWrite &write)
{
    const InterfaceSettings own = *this;
    const VirtualCPUInterface::Settings ofGuest = guest.getSettings();
    const std::pair bypasses{irqBypass, fiqBypass};
    unsigned nothingYet = 0;
    collectedEffects = &nothingYet;
    rowOf(write.setting).write(*this, write.value);
    const std::uint32_t value = rowOf(write.setting).read(*this);
    collectedEffects = nullptr;
    static_cast<InterfaceSettings &>(*this) = own;
    guest.setSettings(ofGuest);
    std::tie(irqBypass, fiqBypass) = bypasses;
    return value;
}

void CPUInterface::apply(std::span<const LateWrite> writes)
{
    const UpdateWatch watch(*this);
    unsigned effects = 0;
    collectedEffects = &effects;
    for (const LateWrite &write : writes) {
        const SettingRow &row = rowOf(write.setting);
        if (isWatched)
            ownWrites.push_back(row.name);
        if (delaysEffects)
            lateWriter = write.writer;
        row.write(*this, write.value);
        lateWriter.reset();
    }
    collectedEffects = nullptr;
    carryOut(effects);
}

void CPUInterface::applyWritten()
{
    if (written.empty() && waitingInterrupts.empty() && !guest.hasWrittenLists())
        return;
    const UpdateWatch watch(*this);
    guest.applyWrittenLists();
    for (const std::uint64_t word : std::exchange(waitingInterrupts, {}))
        submit(softwareInterrupts, Command::fromWord(Command::GenerateSGI, word));
    apply(std::exchange(written, {}));
    guest.settingsChanged();
}

}
