#pragma once

#include "Framework/Port.h"

#include <cstdint>

namespace kq {

// Joins a system counter with the timers that follow it.
class CounterInterface : public Port {
public:
    CounterInterface();

    // Calls of timers to the counter: for the count, and for one call of signalUpdate or eventUpdate when it reaches a value.
    PeerConnector<std::uint64_t()> getCounterValue;
    PeerConnector<void(std::uint64_t)> requestSignalUpdate;
    PeerConnector<void(std::uint64_t)> requestEventUpdate;

    // Calls of the counter to all timers.
    PeerConnector<void()> signalUpdate;
    PeerConnector<void(bool)> setEnabled;
    PeerConnector<void()> eventUpdate;
};

} // namespace kq
