#include "Cache/Turn.h"

#include "Framework/ComponentWithSchedulerAccess.h"
#include "Framework/EnvironmentVariables.h"
#include "Framework/Scheduler.h"

#include <utility>

namespace cache {

Turn::Turn(kq::SimulationContext *context)
    : context(context)
{
}

Turn::~Turn() = default;

std::string Turn::findWrongChoice()
{
    const std::string choice = EnvironmentVariables::get_env("QV_REENTRANCY_SUPPORT").value_or("");
    if (choice.empty() || choice == "on" || choice == "off" || choice == "cacheglobal")
        return "";
    return "unknown value '" + choice + "' for QV_REENTRANCY_SUPPORT env var. Possible values:\n"
           "    'on': hazard checking per cache line (normal mode)\n"
           "    'off': no hazard checking (use only for single master systems)\n"
           "    'cacheglobal': hazard checking globally for cache (not per cache line, testing feature, provokes more hazards than necessary)\n"
           "    default when env var is not set or empty is 'on'\n";
}

void Turn::wait()
{
    while (isTaken) {
        kq::SchedulerInterfaceForComponents *const scheduler = kq::getSchedulerInterface(context, "Turn", "cache");
        if (!scheduler)
            break;
        if (!returned)
            returned.reset(scheduler->createThreadSignal("cache turn"));
        const std::uint64_t before = timesReturned;
        scheduler->wait(returned.get());
        if (timesReturned == before) // nobody has returned the turn: the thread is to end
            break;
    }
}

void Turn::tellWaiting()
{
    if (!waiting.empty())
        for (const auto &work : std::exchange(waiting, {}))
            work();
    if (returned)
        returned->notify();
}

}
