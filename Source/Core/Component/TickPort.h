#pragma once

#include "Framework/Port.h"

#include <cstdint>

class CoreState;

// What a core has done until now, for platforms that ask.
class TickPort final : public kq::Port {
public:
    TickPort();

    void attach(CoreState &core);

    kq::PeerConnector<std::uint64_t()> getValue;      // instructions
    kq::PeerConnector<std::uint64_t()> getCycleValue; // cycles
    kq::PeerConnector<std::uint32_t()> getRunState;   // a CoreRunState
};
