#pragma once

#include "Framework/Port.h"

#include <cstdint>

class CoreState;

// Lets a platform read how many instructions and cycles a core has executed, and its run state.
class TickPort final : public kq::Port {
public:
    TickPort();

    void attach(CoreState &core);

    kq::PeerConnector<std::uint64_t()> getValue;      // instructions
    kq::PeerConnector<std::uint64_t()> getCycleValue; // cycles
    kq::PeerConnector<std::uint32_t()> getRunState;   // a CoreRunState
};
