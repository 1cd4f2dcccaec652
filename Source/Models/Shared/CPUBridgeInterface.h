#pragma once

#include <cstdint>

// What a core tells the shared unit of its cluster about its own power state.
class CPUBridgeInterfaceBase {
public:
    virtual void cpuOffline(std::uint32_t core) = 0;
    virtual void cpuOnline(std::uint32_t core) = 0;

protected:
    ~CPUBridgeInterfaceBase() = default;
};
