#pragma once

#include "Framework/Port.h"

namespace kq {

namespace v1_scheduler {
class FrequencySource;
}

// A clock line. The driving side implements the other behaviours, and calls setClock before and after each change of the connection. The
// clocked side binds setClock and keeps the source, which is null while there is none.
class ClockSignal : public Port {
public:
    ClockSignal();

    PeerConnector<double()> rateInHz;
    PeerConnector<std::uint64_t()> currentTicks; // since time 0, at the current rate
    PeerConnector<v1_scheduler::FrequencySource *()> getClock;
    PeerConnector<void(v1_scheduler::FrequencySource *)> setClock;

    // What a platform has to connect before this clock can run; empty if it runs or has been stopped.
    std::string findMistake();
    // For whoever waits for the clock: says so, but only once.
    void reportMistake();

private:
    bool isMistakeReported = false;
};

} // namespace kq
