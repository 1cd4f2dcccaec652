/*
 * Defines the requests to join or leave coherency and the port that carries them: its holder calls
 * doDownstreamAction with one action and gets a bool in return.
 */
#pragma once

#include "Framework/Port.h"

#include <cstdint>

namespace SystemCoherency {

enum class Action : std::uint32_t { Join = 1, Leave = 2 };

struct DownstreamAction {
    std::uint64_t reserved = 0;
    Action action;
};

}

namespace qx {

// Tells an interconnect whether a cluster takes part in coherency.
class SystemCoherencyInterfacePort : public kq::Port {
public:
    SystemCoherencyInterfacePort() { registerBehaviour("doDownstreamAction", doDownstreamAction); }

    kq::SlaveConnector<bool(const SystemCoherency::DownstreamAction &)> doDownstreamAction;
};

}
