#include "Framework/MasterClock.h"

namespace kq {

MasterClock::MasterClock(const std::string &instanceName, SimulationContext *context)
    : ComponentWithSchedulerAccess(instanceName, context), source(getHierarchicalName()), output(source, getScheduler())
{
    publishPeerPort("clk_out", output);
    output.getClock.addBehaviour<[](FrequencyConstant1Hz *source) -> v1_scheduler::FrequencySource * { return source; }>(&source);
    control.reset.addBehaviour<&MasterClock::reset>(this);
    control.populateOskiMap.addBehaviour<&MasterClock::populateOskiMap>(this);
}

} // namespace kq
