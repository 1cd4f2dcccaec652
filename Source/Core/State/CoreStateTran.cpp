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
}

void CoreStateTran::traceFpSystemRegister(FpSystemRegister id, std::uint32_t value, std::uint32_t old, std::uint32_t mask)
{
    if (traces)
        traces->fire(CoreTrace::DovoSysRegs, id, value, old, coreNumber, mask);
}
