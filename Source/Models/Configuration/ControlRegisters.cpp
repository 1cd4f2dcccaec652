#include "Models/Configuration/ControlRegisters.h"

#include "Features/CoreFeatures.h"
#include "Models/Configuration/UnknownBits.h"

namespace {

using Features = CoreFeatures;
using Resets = ControlRegisterResets;

constexpr std::uint64_t bit(unsigned number)
{
    return std::uint64_t{1} << number;
}

constexpr std::uint64_t bits(unsigned high, unsigned low)
{
    return (~std::uint64_t{0} >> (63 - high)) & (~std::uint64_t{0} << low);
}

// Bits that are there for software to write because the core has a feature.
struct FeatureBits {
    bool (*present)(const Features &);
    RegisterReset Resets::*reg;
    std::uint64_t writable;
};

bool isHost(const Features &f) { return f.hasVirtualizationHostExtensions; }
bool hasAuthentication(const Features &f) { return f.hasPointerAuthentication || f.hasGenericAuthentication; }
bool hasTagging(const Features &f) { return f.hasTagCheckOverride(); }
bool hasBypassSafe(const Features &f) { return f.pstateSsbsType != 0; }
bool hasNmi(const Features &f) { return f.hasNmi; }
bool hasMonitors(const Features &f) { return f.pmuVersion != 0; }
bool hasBranchTargets(const Features &f) { return f.branchTargetChecks; }
bool hasTransactions(const Features &f) { return f.tmeImplementationType != 0; }
bool hasMops(const Features &f) { return f.hasMemoryCopyAndSet(); }
bool hasTidcp1(const Features &f) { return f.hasTidcp1; }
bool hasPan(const Features &f) { return f.hasPstatePan; }
bool hasEnhancedPan(const Features &f) { return f.hasEnhancedPan; }
bool hasLimitedOrdering(const Features &f) { return f.hasLimitedOrdering; }
bool hasNested(const Features &f) { return f.hasNestedVirtualization; }
template <unsigned level>
bool hasAccelerator(const Features &f) { return f.acceleratorSupportLevel >= level; }
// SCXTNUM_ELx exist.
bool hasContextNumbers(const Features &f)
{
    return f.speculationRestrictionLevel == 2 || (f.speculationRestrictionLevel == 1 && f.speculationRestrictionFraction == 2);
}
template <auto present>
bool onHost(const Features &f) { return isHost(f) && present(f); }

constexpr std::uint64_t authenticationKeys = bit(31) | bit(30) | bit(27) | bit(13);

constexpr FeatureBits featureBits[] = {
    {hasPan,                    &Resets::sctlrEL1, bit(23)},
    {hasEnhancedPan,            &Resets::sctlrEL1, bit(57)},
    {hasAuthentication,         &Resets::sctlrEL1, authenticationKeys},
    {hasContextNumbers,         &Resets::sctlrEL1, bit(20)},
    {hasMops,                   &Resets::sctlrEL1, bit(33)},
    {hasBranchTargets,          &Resets::sctlrEL1, bits(36, 35)},
    {hasTagging,                &Resets::sctlrEL1, bits(43, 37)},
    {hasBypassSafe,             &Resets::sctlrEL1, bit(44)},
    {hasTransactions,           &Resets::sctlrEL1, bits(53, 50)},
    {hasAccelerator<1>,         &Resets::sctlrEL1, bit(56)},
    {hasAccelerator<2>,         &Resets::sctlrEL1, bit(54)},
    {hasAccelerator<3>,         &Resets::sctlrEL1, bit(55)},
    {hasNmi,                    &Resets::sctlrEL1, bits(62, 61)},
    {hasTidcp1,                 &Resets::sctlrEL1, bit(63)},

    {isHost,                    &Resets::sctlrEL2, 0x405C010 | bit(24)},
    {onHost<hasPan>,            &Resets::sctlrEL2, bit(23)},
    {onHost<hasEnhancedPan>,    &Resets::sctlrEL2, bit(57)},
    {hasAuthentication,         &Resets::sctlrEL2, authenticationKeys},
    {hasContextNumbers,         &Resets::sctlrEL2, bit(20)},
    {hasMops,                   &Resets::sctlrEL2, bit(33)},
    {hasBranchTargets,          &Resets::sctlrEL2, bit(36)},
    {onHost<hasBranchTargets>,  &Resets::sctlrEL2, bit(35)},
    {hasTagging,                &Resets::sctlrEL2, bits(43, 37)},
    {hasBypassSafe,             &Resets::sctlrEL2, bit(44)},
    {hasTransactions,           &Resets::sctlrEL2, bits(53, 50)},
    {hasAccelerator<1>,         &Resets::sctlrEL2, bit(56)},
    {hasAccelerator<2>,         &Resets::sctlrEL2, bit(54)},
    {hasAccelerator<3>,         &Resets::sctlrEL2, bit(55)},
    {hasNmi,                    &Resets::sctlrEL2, bits(62, 61)},
    {hasTidcp1,                 &Resets::sctlrEL2, bit(63)},

    {hasAuthentication,         &Resets::sctlrEL3, authenticationKeys},
    {hasBranchTargets,          &Resets::sctlrEL3, bit(36)},
    {hasTagging,                &Resets::sctlrEL3, bit(43) | bits(41, 40) | bit(37)},
    {hasBypassSafe,             &Resets::sctlrEL3, bit(44)},
    {hasTransactions,           &Resets::sctlrEL3, bit(53) | bit(51)},
    {hasNmi,                    &Resets::sctlrEL3, bits(62, 61)},

    {isHost,                    &Resets::hcr, bit(34)},
    {hasMonitors,               &Resets::mdcrEL2, bits(7, 0)},
    {hasMonitors,               &Resets::mdcrEL3, bit(17) | bit(6)},

    {hasLimitedOrdering,        &Resets::hcr, bit(35)},
    {hasTransactions,           &Resets::hcr, bit(39)},
    {hasAuthentication,         &Resets::hcr, bits(41, 40)},
    {hasNested,                 &Resets::hcr, bits(44, 42)},
    {[](const Features &f) { return f.hasVncrEL2; }, &Resets::hcr, bit(45)},
    {[](const Features &f) { return f.hasRealmManagement; }, &Resets::hcr, bit(48)},
    {[](const Features &f) { return f.virtualizationTrapsLevel >= 1; }, &Resets::hcr, bit(52) | bits(50, 49)},
    {hasContextNumbers,         &Resets::hcr, bit(53)},
    {[](const Features &f) { return f.virtualizationTrapsLevel >= 2; }, &Resets::hcr, bits(55, 54)},
    {hasTagging,                &Resets::hcr, bits(58, 56)},

    {hasLimitedOrdering,        &Resets::scr, bit(14)},
    {hasAuthentication,         &Resets::scr, bits(17, 16)},
    {[](const Features &f) { return f.hasSecureEL2; }, &Resets::scr, bit(18)},
    {[](const Features &f) { return f.hasRasDoubleFault; }, &Resets::scr, bits(20, 19)},
    {hasContextNumbers,         &Resets::scr, bit(25)},
    {hasTagging,                &Resets::scr, bit(26)},
    {[](const Features &f) { return f.hasFgt; }, &Resets::scr, bit(27)},
    {[](const Features &f) { return f.enhancedCounterVirtualizationLevel != 0; }, &Resets::scr, bit(28)},
    {hasTransactions,           &Resets::scr, bit(34)},
    {hasAccelerator<3>,         &Resets::scr, bits(37, 36)},
    {[](const Features &f) { return f.hasHcrxEL2; }, &Resets::scr, bit(38)},
    {[](const Features &f) { return f.hasRealmManagement; }, &Resets::scr, bit(62) | bit(48)},

    {hasAccelerator<1>,         &Resets::hcrx, bit(1)},
    {hasAccelerator<2>,         &Resets::hcrx, bit(2)},
    {hasAccelerator<3>,         &Resets::hcrx, bit(0)},
    {hasNmi,                    &Resets::hcrx, bits(8, 6)},
    {hasMops,                   &Resets::hcrx, bits(11, 10)},
};

// A lower level that can use AArch32 lets software choose its width; otherwise the choice is fixed.
void setWidthControl(RegisterReset &reg, std::uint64_t control, bool choosable)
{
    reg.writable = choosable ? reg.writable | control : reg.writable & ~control;
    reg.value = choosable ? reg.value & ~control : reg.value | control;
}

}

void configureControlRegisters(CoreFeatures &features)
{
    Resets &registers = features.controlRegisters;
    for (const FeatureBits &row : featureBits)
        if (row.present(features))
            (registers.*row.reg).writable |= row.writable;

    registers.mdcrEL2.value |= features.eventCounterCount; // all for the guest

    setWidthControl(registers.hcr, bit(31), features.max32BitEL >= 1);
    setWidthControl(registers.scr, bit(10), features.max32BitEL >= 1);
    if (features.mixedEndianLevel < 1)
        for (RegisterReset *reg : {&registers.sctlrEL1, &registers.sctlrEL2, &registers.sctlrEL3})
            reg->writable &= ~bit(25);
    if (features.mixedEndianLevel < 0)
        registers.sctlrEL1.writable &= ~bit(24);
    if (features.max32BitEL >= 0) {
        // AArch32 at EL0: barriers by coprocessor and SETEND can be switched off.
        registers.sctlrEL1.writable |= bit(5) | bits(8, 7);
        registers.sctlrEL1.value = (registers.sctlrEL1.value & ~std::uint64_t{0x180}) | bit(5);
    }
    // A hypervisor saves and restores registers of its AArch32 guests by their AArch64 names: bits that only AArch32 gives a
    // meaning are V, UWXN, TRE, AFE and TE of SCTLR, and the lower ones of the vector base.
    if (features.max32BitEL >= 1) {
        registers.sctlrEL1.writable |= bit(13) | bit(20) | bits(30, 28);
        registers.vbarEL1.writable |= bits(10, 5);
    }
    if (features.max32BitEL >= 2)
        registers.vbarEL2.writable |= bits(10, 5);
}

void markUnknownAtReset(UnknownBits &unknownBits, CoreFeatures &features)
{
    static constexpr RegisterReset Resets::*list[] = {
        &Resets::sctlrEL1, &Resets::sctlrEL2, &Resets::sctlrEL3, &Resets::scr, &Resets::hcr, &Resets::hcrx, &Resets::cpacr,
        &Resets::cptrEL2, &Resets::cptrEL3, &Resets::vbarEL1, &Resets::vbarEL2, &Resets::vbarEL3, &Resets::far, &Resets::hpfar,
        &Resets::threadIds,
    };
    // The highest level starts without MMU and caches, and little-endian.
    const auto highest = features.hasEL3 ? &Resets::sctlrEL3 : features.hasEL2 ? &Resets::sctlrEL2 : &Resets::sctlrEL1;
    for (const auto member : list) {
        RegisterReset &reg = features.controlRegisters.*member;
        const std::uint64_t known = reg.value | (member == highest ? bit(0) | bit(2) | bit(12) | bit(25) : 0);
        unknownBits.mark(reg, reg.writable & ~known);
    }
}
