#include "Core/State/CoreStateTran.h"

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
    traces->fire(kind & IsIndirectBranch ? CoreTrace::BraIndir : CoreTrace::BraDir, pc, getInstructionSetState(), target,
                 getInstructionSetState(), (kind & IsConditionalBranch) != 0, instructionCount, coreNumber,
                 (kind & IsBranchWithLink) != 0);
    if (!traces->isActive(CoreTrace::Waypoint))
        return;
    constexpr std::uint32_t toT32 = 1; // in the address, or in the number of the instruction set
    const std::uint32_t set = getInstructionSetState();
    const bool isChosenByAddress = isAArch32State() && kind & IsIndirectBranch;
    const std::uint32_t targetSet = isChosenByAddress ? target & toT32 : kind & ExchangesSet ? set ^ toT32 : set;
    traces->fire(CoreTrace::Waypoint, pc, set, isChosenByAddress ? target & ~std::uint64_t{toT32} : target, targetSet, true, (kind & IsConditionalBranch) != 0, coreNumber);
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
