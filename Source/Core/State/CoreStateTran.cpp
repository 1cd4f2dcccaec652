/*
 * Fires the events for halts, branches and floating-point status that the state common to the
 * profiles offers to translated code. Taken and skipped branches share the Waypoint source, which
 * has a field to tell them apart. The branch and halt reports need the trace sources to exist; the
 * floating-point ones do nothing without them.
 */
#include "Core/State/CoreStateTran.h"

#include "Features/CoreFeatures.h"
#include "Features/UnpredictablePolicy.h"

CoreStateTran::CoreStateTran(const CoreFeatures &features)
    : features(features)
{
}

void CoreStateTran::traceHalt(std::uint32_t immediate)
{
    traces->fire(CoreTrace::Hlt, immediate);
}

void CoreStateTran::traceBranch(std::uint64_t target, std::uint32_t kind)
{
    constexpr std::uint32_t toT32 = 1; // in the address, or in the number of the instruction set
    constexpr std::uint64_t functionReturn = 0xFEFFFFFF; // from Non-secure code of the M profile: the core tells where to when it has found out
    if (features.hasMProfileSecurity() && kind & IsIndirectBranch && (target | 1) == functionReturn)
        return;
    const std::uint32_t set = getInstructionSetState();
    const bool isIndirect = kind & IsIndirectBranch, isConditional = kind & IsConditionalBranch;
    std::uint32_t targetSet = set;
    if (kind & ExchangesSet && isAArch32State() && features.profile != CoreFeatures::MProfile)
        targetSet = isIndirect ? target & toT32 : set ^ toT32;
    if (isIndirect && isAArch32State()) {
        const bool keepsHalfword = targetSet != 0 || (features.architectureVersion >= ArchitectureVersion::V8 && unpredictablePolicy && unpredictablePolicy->unalignedBranchFaults());
        // Clears the bits that aren't part of the address: bit 0 for T32, bits 1:0 for A32 unless
        // unaligned branches fault.
        target &= keepsHalfword ? ~1ull : ~3ull;
    }
    traces->fire(isIndirect ? CoreTrace::BraIndir : CoreTrace::BraDir, pc, set, target, targetSet, isConditional, instructionCount, coreNumber, (kind & IsBranchWithLink) != 0);
    traces->fire(CoreTrace::Waypoint, pc, set, target, targetSet, true, isConditional, coreNumber);
}

void CoreStateTran::traceSkippedBranch(std::uint64_t target)
{
    const std::uint32_t set = getInstructionSetState();
    traces->fire(CoreTrace::Waypoint, pc, set, target, set, false, true, coreNumber);
}

void CoreStateTran::traceFpSystemRegister(FpSystemRegister id, std::uint32_t value, std::uint32_t old, std::uint32_t mask)
{
    if (traces)
        traces->fire(CoreTrace::DovoSysRegs, id, value, old, coreNumber, mask);
}

void CoreStateTran::traceRaisedFlags(std::uint32_t raised)
{
    if (traces)
        traces->fire(CoreTrace::FpState, fpscrStatus & ~0xF0000000, raised); // whose flags are AArch32's
}
