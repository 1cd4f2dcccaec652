#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string_view>

class CoreStateRuvel;
class ProductRegisters;
class RealTimePorts;
class TightlyCoupledMemories;
namespace kq {
class ParameterMap;
}

// The registers of a real-time core that show where its own memories and its ports lie, and switch them.
class RealTimeRegions {
public:
    // The parameters are those of the core.
    RealTimeRegions(CoreStateRuvel &core, ProductRegisters &registers, RealTimePorts &ports, const kq::ParameterMap &parameters);

private:
    void serveMemory(std::string_view name, std::size_t memory, bool isMovable);
    // baseBits: where the register shows the address of the port's window
    void serveDevicePort(std::string_view name, unsigned windowNumber, std::uint64_t baseBits);
    void serveMemoryPort(std::string_view name, unsigned windowNumber);
    std::uint64_t readMemory(std::size_t memory) const;
    void writeMemory(std::size_t memory, std::uint64_t value);
    // readMemory() for memories whose address is fixed
    std::uint64_t readFixedMemory(std::size_t memory) const;
    void switchMemory(std::size_t memory, std::uint64_t value);
    bool isEnableBitClosedToGuest() const; // while EL1 uses translation tables, it neither sees nor changes its enable bit

    CoreStateRuvel &core;
    ProductRegisters &registers;
    RealTimePorts &ports;
    TightlyCoupledMemories *const memories; // null for a core without any
    std::array<std::uint64_t, 2> timing; // of the memories with a fixed address, as their registers show it
};
