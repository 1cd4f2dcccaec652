#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

class CoreStateRuvel;
class ProductRegisters;
class RealTimePorts;
class TightlyCoupledMemories;

// The registers of a real-time core that show where its own memories and its ports lie, and switch them.
class RealTimeRegions {
public:
    RealTimeRegions(CoreStateRuvel &core, ProductRegisters &registers, RealTimePorts &ports);

private:
    void serveMemory(std::string_view name, std::size_t memory, bool isMovable);
    void servePort(std::string_view name, unsigned window, std::uint64_t baseBits);
    void serveFlash(std::string_view name, unsigned window);
    std::uint64_t readMemory(std::size_t memory) const;
    void writeMemory(std::size_t memory, std::uint64_t value);
    void switchMemory(std::size_t memory, std::uint64_t value);

    CoreStateRuvel &core;
    ProductRegisters &registers;
    RealTimePorts &ports;
    TightlyCoupledMemories *const memories; // null for a core without any
};
