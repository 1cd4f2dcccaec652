#include "Core/State/CoreStateTran.h"

CoreStateTran::CoreStateTran(const CoreFeatures &features)
    : features(features)
{
}

void CoreStateTran::traceFpSystemRegister(FpSystemRegister id, std::uint32_t value, std::uint32_t old, std::uint32_t mask)
{
    if (traces)
        traces->fire(CoreTrace::DovoSysRegs, id, value, old, coreNumber, mask);
}
