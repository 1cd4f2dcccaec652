#pragma once

#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"
#include "Framework/Signal.h"

#include <cstdint>
#include <functional>
#include <memory>

namespace cache {
class Turn;
}
namespace cp {
class SerializationInterface;
}
namespace kq {
class OskiBase;
}

// Writes a cache back when a power controller asks for it: "req" starts that while "enable" is asserted, and "done" is asserted from the
// end of the flush until "req" is released. A reset interrupts this; afterwards, a request that still stands is served anew.
class CacheFlushUnit final : public kq::Component {
public:
    // Without a cache there is nothing to flush: the unit is done, but "flush_successful" stays released.
    CacheFlushUnit(const std::string &instanceName, kq::SimulationContext *context, cache::Turn &turn, std::function<void()> flush);
    ~CacheFlushUnit() override;

    void reset();
    void serialize(cp::SerializationInterface &serializer);

    kq::Signal request, done, enable, resetInput, successful;

private:
    enum class State : std::uint32_t { Idle, FlushRequested, FlushInProgress, FlushComplete, InReset };

    void onRequest(kq::Signal::State level);
    void onEnable(kq::Signal::State level) { isEnabled = level == kq::Signal::Set; }
    void onReset(kq::Signal::State level);
    void work();
    void release(); // which ends a request that is done
    void go(State next);

    cache::Turn &turn; // of the cache
    const std::function<void()> flush;
    State state = State::Idle;
    bool isRequested = false, isEnabled = false;
    kq::ComponentTrace traces;
    kq::EventSourceBase stateChange;
    std::unique_ptr<kq::OskiBase> view;
};
