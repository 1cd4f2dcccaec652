#include "Core/State/CoreState.h"

#include "Core/Component/CoreScheduler.h"
#include "Framework/SerializationInterface.h"
#include "Memory/CoreMemory.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>

namespace {

// In the order of CoreRunState
constexpr const char *runStates[] = {
    "UNKNOWN", "RUNNING", "HALTED", "STANDBY_WFE", "STANDBY_WFI", "IN_RESET", "DORMANT", "SHUTDOWN", "BARRIER_WAIT",
};

}

void CoreState::serializeReset(cp::SerializationInterface &serializer, bool enableFp)
{
    if (serializer.is_saving())
        return;
    eventRegister = false; // cleared here, because clearEventRegister() has an effect on the timer
    reset(enableFp, true);
}

void CoreState::serializeBaseState(cp::SerializationInterface &serializer)
{
    serializer.start_object("run_state");
    fieldBy(serializer, "run_state", std::string(runStates[static_cast<std::uint32_t>(scheduler->getEffectiveRunState())]), [this](const std::string &name) {
        const auto found = std::ranges::find(runStates, name);
        if (found == std::end(runStates))
            throw std::runtime_error("Invalid CoreRunState \"" + name + '"');
        scheduler->setEffectiveRunState(static_cast<CoreRunState>(found - runStates));
    });
    serializer.field("instructions", &instructionCount);
    fieldBy(serializer, "disable_ta", !scheduler->annotatesTime(), [this](bool disabled) { scheduler->annotateTime(!disabled); });
    scheduler->serialize(serializer);
    laterField(serializer, "is_within_block", isWithinBlock);
    serializer.field("event_line", &eventLineSet);
    fieldBy(serializer, "max_latency", maxLatency, [this](std::uint32_t instructions) { setMaxLatency(instructions); });
    serializer.end_object("run_state");
}
