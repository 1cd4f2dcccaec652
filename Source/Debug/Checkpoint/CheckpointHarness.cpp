#include "Debug/Checkpoint/CheckpointHarness.h"

std::unique_ptr<CheckpointVector> CheckpointHarness::make(zorvane::CAInterface &owner, VariableName variable, std::function<void()> forget)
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
