#include "Core/Interrupts/CPUInterfaceAccessControls.h"

#include "Core/Debug/V8DebugBackend.h"
#include "Core/Interrupts/CPUInterface.h"
#include "Core/StateRuvel/CoreStateRuvel.h"

#include <utility>

namespace GICv3 {

namespace {

using enum AccessOutcome;

template <class Check>
class Rule final : public SystemRegisterAccessControl {
public:
    explicit Rule(Check check)
        : check(check)
    {
    }

    AccessOutcome checkRead(bool nonSecure, unsigned level) override { return check(nonSecure, level); }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override { return check(nonSecure, level); }

private:
    Check check;
};

template <class Check>
CPUInterfaceAccessControls::Rule makeRule(Check check)
{
    return std::make_unique<Rule<Check>>(check);
}

// What becomes of an access that EL3 traps: with an EL3 in AArch32, it is UNDEFINED.
AccessOutcome trapToEL3(const CoreStateRuvel &core)
{
    return core.isEL3AArch64() ? TrapToEl3 : Undefined;
}

AccessOutcome checkSwitch(const CoreStateRuvel &core, const CPUInterface &interface, bool nonSecure, unsigned level)
{
    if (interface.usesSystemRegisters(level, nonSecure))
        return Allowed;
    return level == 1 ? TrapToEl1 : level == 2 ? TrapToEl2 : level == 3 ? trapToEL3(core) : Undefined;
}

// Makes a rule from the conditions under which EL2 and EL3 trap accesses of lower levels.
template <class TrappedToEL2, class TrappedToEL3>
CPUInterfaceAccessControls::Rule makeTrapRule(const CoreStateRuvel &core, const CPUInterface &interface, TrappedToEL2 toEL2, TrappedToEL3 toEL3)
{
    return makeRule([&core, &interface, toEL2, toEL3](bool nonSecure, unsigned level) {
        // Secure modes of an AArch32 EL3 count as EL1, except for Monitor mode.
        const unsigned effective = level == 3 && !interface.isAtEL3() ? 1 : level;
        if (const AccessOutcome outcome = checkSwitch(core, interface, nonSecure, effective); outcome != Allowed)
            return outcome;
        if (effective == 1 && core.isEL2EnabledIn(nonSecure) && toEL2(interface.guest))
            return TrapToEl2;
        return !interface.isAtEL3() && toEL3() ? trapToEL3(core) : Allowed;
    });
}

}

CPUInterfaceAccessControls::CPUInterfaceAccessControls(const CoreStateRuvel &core, const CPUInterface &interface)
{
    const auto fiqs = [&interface] { return interface.isGroup0RoutedToEL3(); };
    const auto irqs = [&interface] { return interface.isGroup1RoutedToEL3(); };
    const auto both = [=] { return fiqs() && irqs(); };
    using Guest = const VirtualCPUInterface &;
    group0 = makeTrapRule(core, interface, [](Guest guest) { return guest.trapsGroup0Registers(); }, fiqs);
    group1 = makeTrapRule(core, interface, [](Guest guest) { return guest.trapsGroup1Registers(); }, irqs);
    common = makeTrapRule(core, interface, [](Guest guest) { return guest.trapsCommonRegisters(); }, both);
    deactivation = makeTrapRule(core, interface, [](Guest guest) { return guest.trapsDeactivation() || guest.trapsCommonRegisters(); }, both);
    // For registers that send interrupts, after the common rule: a guest's hypervisor sends them in its place.
    sending = makeRule([&interface](bool, unsigned) { return interface.isVirtualAccess() ? TrapToEl2 : Allowed; });
    // For registers that only EL2 and EL3 have
    systemRegisters = makeRule([&core, &interface](bool nonSecure, unsigned level) { return checkSwitch(core, interface, nonSecure, level); });
    sreEL1 = makeRule([&core, &interface](bool nonSecure, unsigned level) {
        if (interface.isAtEL3())
            return Allowed;
        if (level != 2 && interface.isSREOfEL1Trapped(nonSecure))
            return TrapToEl2;
        return interface.isSRETrappedToEL3() ? trapToEL3(core) : Allowed;
    });
    sreEL2 = makeRule([&core, &interface](bool, unsigned level) {
        if (!core.isEL2EnabledIn(core.scr & 1 << Scr::NS))
            return Undefined;
        return level == 2 && interface.isSRETrappedToEL3() ? trapToEL3(core) : Allowed;
    });

    // How many of these registers exist can differ between the guest's virtual interface and the core's own.
    for (const bool isGroup1 : {false, true})
        for (unsigned n = 0; n < activePriorities[isGroup1].size(); ++n)
            activePriorities[isGroup1][n] = makeRule([&interface, isGroup1, n](bool, unsigned) {
                const bool isGuests = isGroup1 ? interface.isVirtualGroup1Access() : interface.isVirtualGroup0Access();
                return n < (isGuests ? interface.guest.activePriorityRegisters() : interface.activePriorityRegisters()) ? Allowed : Undefined;
            });

    // Checked before the rules above, for the same registers
    constexpr std::uint64_t irqsToEL3 = 1 << Scr::IRQ, fiqsToEL3 = 1 << Scr::FIQ;
    for (const auto &[rule, routing] : {std::pair{&hiddenWithIrqs, irqsToEL3}, {&hiddenWithFiqs, fiqsToEL3}, {&hiddenWithBoth, irqsToEL3 | fiqsToEL3}})
        *rule = makeRule([&core, &interface, routing](bool, unsigned level) {
            const bool isClosed = interface.isHiddenWithoutSecureDebug && core.isHalted && core.isEL3AArch64() && core.debugBackend->isSecureStateClosed();
            return isClosed && (level == 1 || level == 2) && (core.scr & routing) == routing ? Undefined : Allowed;
        });
}

}
