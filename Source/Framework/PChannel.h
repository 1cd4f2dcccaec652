#pragma once

#include "Framework/Port.h"

namespace kq {

// The power channel: the platform requests a power state, the device accepts or denies it and reports its activity.
class PChannel : public Port {
public:
    enum presp_t : std::uint32_t { Accept = 0, Deny = 1 };

    PChannel();

    // Denied until the device binds its handler.
    SlaveConnector<presp_t(std::uint32_t)> prequest;
    MasterConnector<void(std::uint32_t)> pactive;
};

} // namespace kq
