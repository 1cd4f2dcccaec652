#pragma once

#include "Debug/Checkpoint/CheckpointVector.h"
#include "Framework/EnvironmentVariables.h"

#include <functional>
#include <memory>
#include <utility>

// For tests of restores: before each, the component forgets its state, and nobody hears of that. What a restore leaves behind then
// shows.
class CheckpointHarness final : public CheckpointVector {
public:
    // Such a checkpoint where this variable of the environment holds a number other than 0, and otherwise a plain one.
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
