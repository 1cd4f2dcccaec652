#include "Core/Component/TickPort.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/State/CoreState.h"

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
    getCycleValue.addBehaviour<[](CoreState *core) { return core->scheduler->countCycles(); }>(&core);
    getRunState.addBehaviour<[](CoreState *core) { return static_cast<std::uint32_t>(core->getRunState()); }>(&core);
}
