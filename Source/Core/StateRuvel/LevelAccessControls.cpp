/*
 * Builds the rules that decide whether an access to a system register is allowed, UNDEFINED or
 * trapped, from the exception level, the security state and control bits of the core. The
 * constructor makes the rules that many registers can share, some of them only if the core has the
 * feature. byBit() makes rules for single control bits on demand and keeps them. Rules refer to
 * the core and read its registers at each check, so a changed control bit takes effect without a
 * new rule; the core must outlive them.
 */
#include "Core/StateRuvel/LevelAccessControls.h"

#include "Core/State/CoreWarnings.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Features/ControlRegisterBits.h"
#include "Features/CoreFeatures.h"
#include "RAS/ErrorRecordSettings.h"

using Control = SystemRegisterAccessControls::GenericSystemRegisterAccessControl;
using enum AccessOutcome;

namespace {

// For registers that belong to EL2. A direction that the register doesn't have is UNDEFINED at
// every level, even for a guest hypervisor, because check() isn't asked then.
class HypervisorAccess final : public SystemRegisterAccessControl {
public:
    HypervisorAccess(const CoreStateRuvel &core, bool isRead, bool isWritten)
        : core(core)
        , isRead(isRead)
        , isWritten(isWritten)
    {
    }
    AccessOutcome checkRead(bool, unsigned level) override { return isRead ? check(level) : Undefined; }
    AccessOutcome checkWrite(bool, unsigned level) override { return isWritten ? check(level) : Undefined; }

private:
    AccessOutcome check(unsigned level) const
    {
        // The level comes first, so that EL2 and EL3 get access whatever guestHypervisor says.
        // Below them, a guest hypervisor traps to the real one, which can emulate the register.
        return level >= 2 ? Allowed : core.here.guestHypervisor ? TrapToEl2 : Undefined;
    }

    const CoreStateRuvel &core;
    const bool isRead, isWritten;
};

// Traps to one level by one control bit. It answers in two ways: check() gets the register's value
// from a function and decides fully, while allowsUnless() only names the bit in memory that can
// object.
class BitRule final : public SystemRegisterAccessControl {
public:
    BitRule(const CoreStateRuvel &core, BitTrap trap, LevelAccessControls::ControlRegister *control, const std::uint32_t &word)
        : core(core)
        , trap(trap)
        , control(control)
        , word(word)
    {
    }
    AccessOutcome checkRead(bool, unsigned level) override { return trap.direction == BitTrap::WritesOnly ? Allowed : check(level); }
    AccessOutcome checkWrite(bool, unsigned level) override { return trap.direction == BitTrap::ReadsOnly ? Allowed : check(level); }
    // A direction that the trap doesn't cover adds no bit to the list, so there is nothing to test
    // for it.
    bool allowsReadsUnless(std::vector<ObjectingBits> &unless, unsigned level) const override { return trap.direction == BitTrap::WritesOnly || allowsUnless(unless, level); }
    bool allowsWritesUnless(std::vector<ObjectingBits> &unless, unsigned level) const override { return trap.direction == BitTrap::ReadsOnly || allowsUnless(unless, level); }

private:
    bool allowsUnless(std::vector<ObjectingBits> &unless, unsigned level) const
    {
        // From the trap's own level upwards, the bit can't object, and the list stays as it is.
        if (level < trap.level)
            unless.push_back({&word, 1u << trap.bit % 32, trap.whenClear});
        // Neither isSpared() nor the state of EL2 counts here, so a bit that objects doesn't mean
        // a trap yet: check() has the last word.
        return true;
    }
    AccessOutcome check(unsigned level) const
    {
        // For EL2 it isn't enough to compare levels, since EL2 can be disabled; the core's current
        // state decides.
        const bool isBelow = trap.level == 2 ? core.isBelowEnabledEL2() : level < trap.level;
        constexpr AccessOutcome outcomes[] = {Allowed, TrapToEl1, TrapToEl2, TrapToEl3};
        // The comparison inverts the bit for traps that act while it is clear: a clear bit with
        // whenClear gives false != true, a trap; a set bit gives true != true, none.
        return isBelow && hasBit(control(core), trap.bit) != trap.whenClear && !isSpared() ? outcomes[trap.level] : Allowed;
    }
    bool isSpared() const
    {
        switch (trap.spares) {
        case BitTrap::Hosts: return core.isHostRegime();
        case BitTrap::Debuggers: return core.features.debug.isClassic && core.isHalted;
        case BitTrap::AArch32: return !core.isEL3AArch64();
        default: return false;
        }
    }

    const CoreStateRuvel &core;
    const BitTrap trap;
    LevelAccessControls::ControlRegister *const control;
    // A reference rather than a copy, as its address goes into the lists of objecting bits and
    // must stay valid as long as they are used.
    const std::uint32_t &word;
};

}

LevelAccessControls::LevelAccessControls(CoreStateRuvel &core)
    : rwFromEL2(std::make_unique<HypervisorAccess>(core, true, true))
    , readOnlyFromEL2(std::make_unique<HypervisorAccess>(core, true, false))
    , writeOnlyFromEL2(std::make_unique<HypervisorAccess>(core, false, true))
    , core(core)
{
    using enum Control::Direction;
    const CoreFeatures &features = core.features;

    // Makes a rule: an access for which the test is true has this outcome, others are allowed.
    const auto rule = [](AccessOutcome outcome, auto test, Control::Direction direction = ReadsAndWrites) {
        // The test is copied into the rule, which outlives this constructor.
        return std::make_unique<Control>(
            [outcome, test](bool nonSecure, unsigned level) { return test(nonSecure, level) ? outcome : Allowed; }, direction);
    };
    // These functions read the registers when a rule is checked. Rules must capture them by value,
    // because they are local to the constructor.
    const auto scr = [&core] { return core.scr; };
    const auto hcr = [&core] { return std::uint64_t{core.hcr.applied}; };
    const auto cptrEl2 = [&core] { return core.hcptr.applied.low; };
    const auto cptrEl3 = [&core] { return core.cptrEL3.applied.low; };
    const auto mdcrEl2 = [&core] { return std::uint64_t{core.hdcr.applied}; };

    if (features.trapsIdentificationRegisters) {
        identificationTrap = rule(TrapToEl1, [&core](bool, unsigned level) { return level == 0 && !core.isAArch32State(); }, ReadsOnly);
        // Traps at all levels: EL1 to EL3 take the trap themselves, and EL0 traps to EL1.
        reservedIdentificationTrap = std::make_unique<Control>(
            [](bool, unsigned level) { return level == 3 ? TrapToEl3 : level == 2 ? TrapToEl2 : TrapToEl1; }, ReadsOnly);
    }
    kestrixHandlerAccess = rule(Undefined, [&core](bool, unsigned level) { return level == 0 && core.kestrixConfiguration & 1; });
    coprocessorBarriers = rule(Undefined, [&core](bool, unsigned) { return !hasBit(core.currentSctlr, Sctlr::CP15BEN); });

    // These two hold at EL3 itself too.
    cptrEl3TfpTrap = rule(FloatingPointTrap, [cptrEl3](bool, unsigned) { return hasBit(cptrEl3(), 10); });
    cptrEl3TtaTrap = rule(TrapToEl3, [cptrEl3](bool, unsigned) { return hasBit(cptrEl3(), 20); });
    // CPTR_EL2 is laid out like CPACR_EL1 for a host hypervisor.
    cptrEl2TfpTrap = rule(FloatingPointTrap, [&core, cptrEl2](bool nonSecure, unsigned) {
        // The two layouts have opposite senses: bit 20 allows access when it is set, bit 10 traps
        // when it is set.
        return core.isEL2EnabledIn(nonSecure) && (core.hasHostExtension() ? !hasBit(cptrEl2(), 20) : hasBit(cptrEl2(), 10));
    });
    cptrEl2TtaTrap = rule(TrapToEl2, [&core, cptrEl2](bool, unsigned) {
        // Here the bit moves from 20 to 28 for a host, but traps when set in both layouts. EL2
        // itself is trapped, too.
        return (core.isBelowEnabledEL2() || core.exceptionLevel == 2) && hasBit(cptrEl2(), core.hasHostExtension() ? 28 : 20);
    });

    // Before version 8, nothing keeps the debugger of a halted core from debug registers.
    const auto isOpenToDebugger = [&core] { return core.features.debug.isClassic && core.isHalted; };
    mdcrEl2TdeTrap = rule(TrapToEl2, [&core, mdcrEl2, isOpenToDebugger](bool, unsigned) {
        // TGE has the same effect as a set TDE, bit 8.
        return core.isBelowEnabledEL2() && !isOpenToDebugger() && (hasBit(mdcrEl2(), 8) || core.isTgeSet());
    });

    // Where EL3 uses AArch32, its modes other than Monitor mode trap, too.
    scrTerrTrap = rule(TrapToEl3, [&core, scr](bool, unsigned level) {
        return hasBit(scr(), Scr::TERR) && (level < 3 || (!core.isEL3AArch64() && core.getCurrentMode() != MonitorMode));
    });
    if (features.errorRecords && features.errorRecords->injectsFaults()) {
        hcrFienTrap = rule(TrapToEl2, [&core, hcr](bool, unsigned) { return core.isBelowEnabledEL2() && !hasBit(hcr(), Hcr::FIEN); });
        if (features.hasEL3)
            scrFienTrap = rule(TrapToEl3, [scr](bool, unsigned level) { return level < 3 && !hasBit(scr(), Scr::FIEN); });
    }
    rndrTrap = std::make_unique<Control>([scr, present = features.hasRandomNumbers](bool, unsigned) {
        // The trap bit is tested before the feature, so that EL3 can emulate random numbers on a
        // core without them.
        return hasBit(scr(), Scr::TRNDR) ? TrapToEl3 : present ? Allowed : Undefined;
    });
    if (features.hasNestedVirtualization) {
        hcrNvTrap = rule(TrapToEl2, [&core](bool, unsigned) { return core.here.guestHypervisor; });
        nv1Trap = rule(TrapToEl2, [&core](bool, unsigned) { return core.here.hidesSavedState; });
    }

    const auto secureTrap = [&core](bool nonSecure, unsigned level) {
        // Only Secure EL1 is trapped: to Secure EL2 if that is enabled, otherwise to EL3.
        if (nonSecure || level != 1 || !core.features.hasEL3)
            return Allowed;
        return core.isSecureEL2Enabled() ? TrapToEl2 : TrapToEl3;
    };
    secureTrapToMonitor = std::make_unique<Control>(secureTrap);
    const auto ofHypervisor = [&core](AccessOutcome usual) {
        return std::make_unique<Control>([&core, usual](bool nonSecure, unsigned level) {
            using Operation = CoreFeatures::HypOperation;
            // What remains is Secure modes at level 3 other than Monitor mode. The core's
            // configuration chooses their outcome, and "usual" applies if it makes no choice.
            if (nonSecure || level != 3 || core.getCurrentMode() == MonitorMode)
                return Allowed;
            warn(core, UnpredictableWarning::VirtualizationFromSecure);
            switch (core.features.hypOperationOfSecureModes) {
            case Operation::Undefined: return Undefined;
            case Operation::Ignored: return Ignored;
            case Operation::Performed: return Allowed;
            default: return usual;
            }
        });
    };
    hypTranslation = ofHypervisor(Undefined);
    translationOfGuests = ofHypervisor(Ignored);
    undefInSecure = rule(Undefined, [scr](bool, unsigned) { return !hasBit(scr(), Scr::NS); });
    secureOnly = rule(Undefined, [](bool nonSecure, unsigned) { return nonSecure; }); // unlike SCR.NS, this counts Monitor mode as Secure
    undefIfNoSecureEl2 = rule(Undefined, [&core](bool, unsigned) { return !core.isSecureEL2Enabled(); });
    el3UndefIfNoEl2ForNsBitState = rule(Undefined, [&core, scr](bool, unsigned level) {
        return level == 3 && !hasBit(scr(), Scr::NS) && !core.isSecureEL2Enabled();
    });
    // Lower levels pass this test, so other rules have to refuse them.
    hostVirtualisationEnabled = rule(Undefined, [&core](bool, unsigned level) { return level >= 2 && !core.hasHostExtension(); });
    cntpsControl = std::make_unique<Control>([&core, scr](bool nonSecure, unsigned level) {
        // With Secure EL2 enabled, the timer is left to EL3. Otherwise, Secure EL1 needs SCR.ST: 0
        // traps to EL3, 1 allows the access.
        if (nonSecure || ((level == 1 || level == 2) && core.isSecureEL2Enabled()))
            return Undefined;
        return level == 1 && !hasBit(scr(), Scr::ST) ? TrapToEl3 : Allowed;
    });
}

SystemRegisterAccessControl *LevelAccessControls::byBit(BitTrap trap, ControlRegister *control, const std::uint32_t *words)
{
    // Without the level that would take the trap there is no rule, and callers get null.
    if ((trap.level == 3 && !core.features.hasEL3) || (trap.level == 2 && !core.features.hasEL2))
        return nullptr;
    // The control function isn't part of the key: calls with equal words and trap share the first
    // call's rule, so they have to pass the same function.
    Rule &rule = byBits[{words, trap}];
    if (!rule)
        rule = std::make_unique<BitRule>(core, trap, control, words[trap.bit / 32]);
    // The rule still belongs to this object. For bit 40, it watches words[1] and tests 1 << 8
    // there, so the low half of a 64-bit register has to come first.
    return rule.get();
}
