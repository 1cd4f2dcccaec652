#include "Core/Component/TickPort.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/State/CoreState.h"

#include <algorithm>

std::uint64_t TickPort::countCycles(const CoreState &core)
{
    const CoreScheduler *const scheduler = core.scheduler;
    if (!scheduler || scheduler->isTimingAnnotationDisabled())
        return core.instructionCount;
    return (scheduler->getHostTime() + scheduler->getTimeAhead()) / std::max<std::uint64_t>(scheduler->getInstructionCost(), 1);
}

TickPort::TickPort()
{
    registerBehaviour("getValue", getValue);
    registerBehaviour("getCycleValue", getCycleValue);
    registerBehaviour("getRunState", getRunState);
}

void TickPort::attach(CoreState &core)
{
    constexpr auto count = [](CoreState *core) { return core->instructionCount; };
    getValue.addBehaviour<count>(&core);
    getCycleValue.addBehaviour<[](CoreState *core) { return countCycles(*core); }>(&core);
    getRunState.addBehaviour<[](CoreState *core) { return static_cast<std::uint32_t>(core->getRunState()); }>(&core);
}
