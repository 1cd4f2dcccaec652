#pragma once

#include "Debug/Checkpoint/CheckpointVector.h"
#include "Framework/EnvironmentVariables.h"

#include <functional>
#include <memory>
#include <utility>

// For tests of restores: before each, the component silently forgets its state. So a test finds state that the checkpoint lacks.
class CheckpointHarness final : public CheckpointVector {
public:
    // Returns a checkpoint of this class if the environment variable holds a number other than 0, otherwise an ordinary one.
    static std::unique_ptr<CheckpointVector> make(zorvane::CAInterface &owner, VariableName variable, std::function<void()> forget);

    CheckpointHarness(zorvane::CAInterface &owner, std::function<void()> forget)
        : CheckpointVector(owner)
        , forget(std::move(forget))
    {
    }

    bool restore(cp::StreamInterface *streams) override;

private:
    const std::function<void()> forget;
};
