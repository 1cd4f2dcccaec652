#include "Core/Component/TickPort.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/State/CoreState.h"

#include <algorithm>

static std::uint64_t countCycles(CoreState *core)
{
    const CoreScheduler *const scheduler = core->scheduler;
    if (!scheduler || scheduler->isTimingAnnotationDisabled())
        return core->instructionCount;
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
    getCycleValue.addBehaviour<countCycles>(&core);
    getRunState.addBehaviour<[](CoreState *core) { return static_cast<std::uint32_t>(core->getRunState()); }>(&core);
}
