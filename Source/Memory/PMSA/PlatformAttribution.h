#pragma once

#include "Bus/Bus.h"
#include "Bus/ChannelBusMaster.h"

#include <cstdint>
#include <map>

// The platform's part in the security attribution of an M-profile core's addresses. The platform answers reads from a special port, and is
// asked once for each of its regions.
class PlatformAttribution {
public:
    enum Kind { Unknown, Secure, NonSecureCallable, NonSecure, Exempt };
    struct Region {
        std::uint32_t first = 0, last = 0;
        Kind kind = Unknown;
        std::uint32_t number = 0;
    };

    // The kind is Unknown if the port isn't connected.
    Region regionOf(std::uint32_t address);
    // To be called when the platform's answers change.
    void forgetAnswers() { regions.clear(); }

    qx::Bus port;

private:
    Region ask(std::uint32_t address);

    qx::ChannelBusMaster master{port, false};
    std::map<std::uint32_t, Region> regions; // by last address
};
