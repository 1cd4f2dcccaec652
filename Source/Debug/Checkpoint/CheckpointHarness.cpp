#include "Debug/Checkpoint/CheckpointHarness.h"

#include "Framework/EnvironmentVariables.h"

std::unique_ptr<CheckpointVector> CheckpointHarness::make(zorvane::CAInterface &owner, const char *variable, std::function<void()> forget)
{
    if (EnvironmentVariables::getNumber(variable) == 0)
        return std::make_unique<CheckpointVector>(owner);
    return std::make_unique<CheckpointHarness>(owner, std::move(forget));
}

bool CheckpointHarness::restore(cp::StreamInterface *streams)
{
    forget();
    return CheckpointVector::restore(streams);
}
