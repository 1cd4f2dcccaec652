#include "Framework/ClockSignal.h"

#include "Framework/Component.h"
#include "Framework/Scheduler.h"

namespace kq {

using v1_scheduler::FrequencySource;

ClockSignal::ClockSignal()
{
    setProtocolName("Qor::kq.ClockSignal");
    registerBehaviour("rateInHz", rateInHz);
    registerBehaviour("currentTicks", currentTicks);
    registerBehaviour("getClock", getClock);
    registerBehaviour("setClock", setClock);
    getClock.addDefaultBehaviour<[](ClockSignal *) -> FrequencySource * { return nullptr; }>(this);
    setClock.addDefaultBehaviour<[](ClockSignal *, FrequencySource *) {}>(this);
}

std::string ClockSignal::findMistake()
{
    FrequencySource *const clock = getClock();
    if (clock && clock->getValidFrequencyHz() >= 0)
        return {};
    return "Clock port " + getHierarchicalName()
           + (clock ? " has no frequency: the chain of its clocks, " + std::string(clock->getPathName()) + ", needs a master clock" : " must be connected to a clock signal");
}

void ClockSignal::reportMistake()
{
    auto *const owner = dynamic_cast<Component *>(getParent());
    if (!owner || isMistakeReported)
        return;
    const std::string mistake = findMistake();
    isMistakeReported = !mistake.empty();
    if (isMistakeReported)
        owner->message(mistake, Component::Warning);
}

} // namespace kq
