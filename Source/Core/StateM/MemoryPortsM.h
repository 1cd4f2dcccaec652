#pragma once

#include "Bus/RegisterFrame.h"

#include <array>
#include <cstdint>
#include <functional>

class TightlyCoupledMemories;
namespace cp {
class SerializationInterface;
}

// What software of an M-profile core controls of its ways to memory: the coupled memories, that for instructions first, and a port
// of its own for peripherals.
class MemoryPortsM {
public:
    struct Configuration {
        std::uint32_t peripheralBytes = 0; // from 0x40000000 on
        bool isPeripheralEnabled = false;  // after a reset
        bool hasCoupledMemories = false;
        bool isVersion8_1 = false; // which has the registers elsewhere
    };
    static constexpr std::uint32_t firstPeripheral = 0x40000000;

    explicit MemoryPortsM(const Configuration &configuration)
        : configuration(configuration)
    {
    }
    // Beyond reset(), which is theirs.
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    const Configuration configuration;
    TightlyCoupledMemories *memories = nullptr;
    bool isPeripheralEnabledAtReset = configuration.isPeripheralEnabled;
    std::function<void()> onPeripheralChange;
    bool ownsPeripheral(std::uint64_t address) const
    {
        return isPeripheralEnabled && address - firstPeripheral < configuration.peripheralBytes;
    }

    // --- Registers
    using Access = qx::RegisterAccess;
    std::uint64_t readMemoryControl(const Access &access) const; // ITCMCR, DTCMCR
    void writeMemoryControl(std::uint64_t value, const Access &access);
    std::uint64_t readPeripheralControl() const; // AHBPCR, PAHBCR
    void writePeripheralControl(std::uint64_t value);
    std::uint32_t systemControl = activeCaches; // MSCR
    static constexpr std::uint32_t activeCaches = 3 << 12;

private:
    bool isPeripheralEnabled = configuration.isPeripheralEnabled;
    std::array<std::uint32_t, 2> accessModes{}; // how memories are written, which makes no difference
};
