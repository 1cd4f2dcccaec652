#pragma once

#include "Bus/Bus.h"
#include "Bus/ChannelBusMaster.h"

#include <cstdint>
#include <map>

// What the platform says about the security of the addresses of an M-profile core. It answers reads from a port of its own,
// and is asked once for each of its regions.
class PlatformAttribution {
public:
    enum Kind { Unknown, Secure, NonSecureCallable, NonSecure, Exempt };
    struct Region {
        std::uint32_t first = 0, last = 0;
        Kind kind = Unknown;
        std::uint32_t number = 0;
    };

    // Unknown as long as nothing is connected.
    Region regionOf(std::uint32_t address);
    // The platform will answer differently.
    void forgetAnswers() { regions.clear(); }

    qx::Bus port;

private:
    Region ask(std::uint32_t address);

    qx::ChannelBusMaster master{port, false};
    std::map<std::uint32_t, Region> regions; // by their last addresses
};
