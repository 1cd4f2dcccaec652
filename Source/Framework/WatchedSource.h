#pragma once

#include "Framework/EventSource.h"

#include <functional>
#include <span>
#include <utility>

namespace kq {

// An event source that tells its model when somebody starts or stops listening, so that the model can work differently.
class WatchedSource final : public EventSourceBase {
public:
    using Listener = std::function<void(bool isWatched)>;
    WatchedSource(Listener listener, const char *name, const char *description, std::span<const TraceField> fields)
        : EventSourceBase(name, description, fields)
        , listener(std::move(listener))
    {
    }

private:
    void activationChanged(bool isWatched) override { listener(isWatched); }

    const Listener listener;
};

} // namespace kq
