#include "Core/StateRuvel/RuvelAccessControls.h"

#include "Core/State/CoreWarnings.h"
#include "Core/StateAR/HypTrapControls.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/ControlRegisterBits.h"
#include "Features/CoreFeatures.h"
#include "RAS/ErrorRecordSettings.h"

using Control = SystemRegisterAccessControls::GenericSystemRegisterAccessControl;
using enum AccessOutcome;

namespace {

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
        return level >= 2 ? Allowed : core.isGuestHypervisor() ? TrapToEl2 : Undefined;
    }

    const CoreStateRuvel &core;
    const bool isRead, isWritten;
};

// Applications need a permission in SCTLR_ELx.
class UserPermission final : public SystemRegisterAccessControl {
public:
    UserPermission(const CoreStateRuvel &core, unsigned bit)
        : core(core)
        , bit(bit)
    {
    }
    AccessOutcome checkRead(bool, unsigned level) override { return level == 0 && !hasBit(core.currentSctlr, bit) ? TrapToEl1 : Allowed; }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override { return checkRead(nonSecure, level); }
    bool allowsReadsUnless(std::vector<ObjectingBits> &unless, unsigned level) const override
    {
        if (level == 0)
            unless.push_back({&core.currentSctlr.low, 1u << bit, true});
        return true;
    }
    bool allowsWritesUnless(std::vector<ObjectingBits> &unless, unsigned level) const override { return allowsReadsUnless(unless, level); }

private:
    const CoreStateRuvel &core;
    const unsigned bit;
};

}

RuvelAccessControls::RuvelAccessControls(CoreStateRuvel &core)
    : rwFromEL2(std::make_unique<HypervisorAccess>(core, true, true))
    , readOnlyFromEL2(std::make_unique<HypervisorAccess>(core, true, false))
    , writeOnlyFromEL2(std::make_unique<HypervisorAccess>(core, false, true))
{
    using enum Control::Direction;
    const CoreFeatures &features = core.features;

    // A rule that answers "outcome" when its test says so.
    const auto rule = [](AccessOutcome outcome, auto test, Control::Direction direction = ReadsAndWrites) {
        return std::make_unique<Control>(
            [outcome, test](bool nonSecure, unsigned level) { return test(nonSecure, level) ? outcome : Allowed; }, direction);
    };
    const auto fromUser = [&](unsigned permission) { return std::make_unique<UserPermission>(core, permission); };
    // Traps from below EL2, and from below EL3, by a bit of a register that "value" reads.
    const auto toEl2 = [&](auto value, unsigned bit, bool whenSet = true, Control::Direction direction = ReadsAndWrites) {
        return rule(
            TrapToEl2,
            [&core, value, bit, whenSet](bool, unsigned) { return core.isBelowEnabledEL2() && hasBit(value(), bit) == whenSet; }, direction);
    };
    const auto toEl3 = [&](auto value, unsigned bit, bool whenSet = true) {
        return rule(TrapToEl3, [value, bit, whenSet](bool, unsigned level) { return level < 3 && hasBit(value(), bit) == whenSet; });
    };
    const auto scr = [&core] { return core.scr; };
    const auto hcr = [&core] { return std::uint64_t{core.hcr.applied}; };
    const auto cptrEl2 = [&core] { return core.hcptr.applied.low; };
    const auto cptrEl3 = [&core] { return core.getEffectiveCptrEl3(); };
    const auto mdcrEl2 = [&core] { return std::uint64_t{core.hdcr.applied}; };
    const auto mdcrEl3 = [&core] { return core.readMdcrEl3(); };

    sctlrUciEl0Trap = fromUser(26);
    sctlrUctEl0Trap = fromUser(15);
    sctlrDzeEl0Trap = fromUser(14);
    sctlrEnRctxEl0Trap = fromUser(10);
    if (features.hasTidcp1)
        sctlrTidcpTrap = rule(TrapToEl1, [&core](bool, unsigned level) { return level == 0 && hasBit(core.currentSctlr, Sctlr::TIDCP); });
    sctlrTscxtTrap = rule(TrapToEl1, [&core](bool, unsigned level) { return level == 0 && hasBit(core.currentSctlr, Sctlr::TSCXT); });

    if (features.trapsIdentificationRegisters) {
        identificationTrap = rule(TrapToEl1, [&core](bool, unsigned level) { return level == 0 && !core.isAArch32State(); }, ReadsOnly);
        reservedIdentificationTrap = std::make_unique<Control>(
            [](bool, unsigned level) { return level == 3 ? TrapToEl3 : level == 2 ? TrapToEl2 : TrapToEl1; }, ReadsOnly);
    }
    kestrixHandlerAccess = rule(Undefined, [&core](bool, unsigned level) { return level == 0 && core.kestrixConfiguration & 1; });
    coprocessorBarriers = rule(Undefined, [&core](bool, unsigned) { return !hasBit(core.currentSctlr, Sctlr::CP15BEN); });

    cptrEl3TcpacTrap = toEl3(cptrEl3, 31);
    cptrEl3TamTrap = toEl3(cptrEl3, 30);
    // These two hold at EL3 itself too.
    cptrEl3TfpTrap = rule(FloatingPointTrap, [cptrEl3](bool, unsigned) { return hasBit(cptrEl3(), 10); });
    cptrEl3TtaTrap = rule(TrapToEl3, [cptrEl3](bool, unsigned) { return hasBit(cptrEl3(), 20); });
    // CPTR_EL2 is laid out like CPACR_EL1 for a host hypervisor.
    cptrEl2TfpTrap = rule(FloatingPointTrap, [&core, cptrEl2](bool nonSecure, unsigned) {
        return core.isEL2EnabledIn(nonSecure) && (core.hasHostExtension() ? !hasBit(cptrEl2(), 20) : hasBit(cptrEl2(), 10));
    });
    cptrEl2TtaTrap = rule(TrapToEl2, [&core, cptrEl2](bool, unsigned) {
        return (core.isBelowEnabledEL2() || core.currentLevelByte == 2) && hasBit(cptrEl2(), core.hasHostExtension() ? 28 : 20);
    });
    cptrEl2TamTrap = toEl2(cptrEl2, 30);

    mdcrEl2TpmcrTrap = toEl2(mdcrEl2, 5);
    mdcrEl2TpmTrap = toEl2(mdcrEl2, 6);
    // Before version 8, nothing keeps the debugger of a halted core from debug registers.
    const auto isOpenToDebugger = [&core] { return core.features.debug.isClassic && core.debugStateByte; };
    const auto ofDebug = [mdcrEl2, isOpenToDebugger] { return isOpenToDebugger() ? 0 : mdcrEl2(); };
    mdcrEl2TdaTrap = toEl2(ofDebug, 9);
    mdcrEl2TdosaTrap = toEl2(ofDebug, 10);
    mdcrEl2TdraTrap = toEl2(ofDebug, 11);
    mdcrEl2TtrfTrap = toEl2(mdcrEl2, 19);
    mdcrEl2TdeTrap = rule(TrapToEl2, [&core, mdcrEl2, isOpenToDebugger](bool, unsigned) {
        return core.isBelowEnabledEL2() && !isOpenToDebugger() && (hasBit(mdcrEl2(), 8) || core.isTgeSet());
    });
    if (features.hasFgt) {
        mdcrEl2TdccTrap = toEl2(mdcrEl2, 27);
        mdcrEl3TdccTrap = toEl3(mdcrEl3, 27);
    }
    mdcrEl3TpmTrap = toEl3(mdcrEl3, 6);
    mdcrEl3TdaTrap = toEl3(mdcrEl3, 9);
    mdcrEl3TdosaTrap = toEl3(mdcrEl3, 10);
    mdcrEl3TtrfTrap = toEl3(mdcrEl3, 19);

    hcrTlorTrap = toEl2(hcr, 35);
    scrTlorTrap = toEl3(scr, 14);
    hcrTdzWriteTrap = std::make_unique<Control>(
        [&core, hcr](bool, unsigned) { return core.isBelowEnabledEL2() && hasBit(hcr(), 28) ? TrapToEl2 : Allowed; }, WritesOnly, ObjectingBits{&core.hcr.applied.low, 1u << 28});
    hcrTerrTrap = toEl2(hcr, 36);
    // An AArch32 EL3 traps its own modes, too, to Monitor mode.
    scrTerrTrap = rule(TrapToEl3, [&core, scr](bool, unsigned level) {
        return hasBit(scr(), 15) && (level < 3 || (!core.isEL3AArch64() && core.getCurrentMode() != MonitorMode));
    });
    if (features.errorRecords && features.errorRecords->injectsFaults()) {
        if (features.hasEL2)
            hcrFienTrap = toEl2(hcr, 47, false);
        if (features.hasEL3)
            scrFienTrap = toEl3(scr, 21, false);
    }
    if (features.hasEL3) {
        if (features.hasSoftwareContextNumbers())
            scrEnScxtTrap = toEl3(scr, 25, false);
        if (features.hasEL2 && features.hasFgt)
            scrFgtEnTrap = toEl3(scr, 27, false);
        if (features.enhancedCounterVirtualizationLevel)
            scrEcvEnTrap = toEl3(scr, 28, false);
        if (features.hasHcrxEL2)
            scrHxEnTrap = rule(TrapToEl3, [scr](bool, unsigned level) { return level == 2 && !hasBit(scr(), Scr::HXEn); });
        if (features.acceleratorSupportLevel == 3)
            scrAdEnTrap = toEl3(scr, 37, false);
        if (features.hasActivityMonitors)
            scrAmvoffEnTrap = toEl3(scr, 35, false);
    }
    rndrTrap = std::make_unique<Control>([scr, present = features.hasRandomNumbers](bool, unsigned) {
        return hasBit(scr(), Scr::TRNDR) ? TrapToEl3 : present ? Allowed : Undefined;
    });
    if (features.hasPointerAuthentication || features.hasGenericAuthentication) {
        if (features.hasEL2)
            hcrApkTrap = toEl2(hcr, 40, false);
        if (features.hasEL3)
            scrApkTrap = toEl3(scr, 16, false);
    }
    if (features.memoryTaggingSupportLevel >= 2) {
        hcrAtaTrap = toEl2(hcr, 56, false);
        if (features.hasEL3)
            scrAtaTrap = toEl3(scr, 26, false);
    }
    if (features.hasNestedVirtualization) {
        hcrAtTrap = toEl2(hcr, 44);
        hcrNvTrap = rule(TrapToEl2, [&core](bool, unsigned) { return core.isGuestHypervisor(); });
        nv1Trap = rule(TrapToEl2, [&core](bool, unsigned) { return core.isSavedStateHidden(); });
    }

    const auto secureTrap = [&core](bool nonSecure, unsigned level) {
        if (nonSecure || level != 1 || !core.features.hasEL3)
            return Allowed;
        return core.isSecureEL2Enabled() ? TrapToEl2 : TrapToEl3;
    };
    secureTrapToMonitor = std::make_unique<Control>(secureTrap);
    const auto ofHypervisor = [&core](AccessOutcome usual) {
        return std::make_unique<Control>([&core, usual](bool nonSecure, unsigned level) {
            using Operation = CoreFeatures::HypOperation;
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
    undefInNonSecure = rule(Undefined, [](bool nonSecure, unsigned) { return nonSecure; }); // Monitor mode is Secure
    el3UndefIfNoSecureEl2 = rule(Undefined, [&core](bool, unsigned level) { return level == 3 && !core.isSecureEL2Enabled(); });
    el3UndefIfNoEl2ForNsBitState = rule(Undefined, [&core, scr](bool, unsigned level) {
        return level == 3 && !hasBit(scr(), Scr::NS) && !core.isSecureEL2Enabled();
    });
    hostVirtualisationEnabled = rule(Undefined, [&core](bool, unsigned level) { return level >= 2 && !core.hasHostExtension(); });
    cntpsControl = std::make_unique<Control>([&core, scr](bool nonSecure, unsigned level) {
        if (nonSecure || ((level == 1 || level == 2) && core.isSecureEL2Enabled()))
            return Undefined;
        return level == 1 && !hasBit(scr(), Scr::ST) ? TrapToEl3 : Allowed;
    });
}
