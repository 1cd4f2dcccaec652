#pragma once

#include "Bus/RegisterFrame.h"

#include <array>
#include <cstdint>
#include <functional>
#include <optional>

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
        std::uint32_t alias = 0;                    // a bit of addresses that makes no difference to what lies here; 0 for none
        std::array<std::uint32_t, 2> blockBytes{};  // of coupled memories that software divides between the security states
        std::optional<std::array<std::uint32_t, 2>> fillPattern{}; // words that alternate in coupled memories until something is written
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
        return isPeripheralEnabled && (address & ~std::uint64_t{configuration.alias}) - firstPeripheral < configuration.peripheralBytes;
    }

    // --- Registers
    using Access = qx::RegisterAccess;
    std::uint64_t readMemoryControl(const Access &access) const; // ITCMCR, DTCMCR
    void writeMemoryControl(std::uint64_t value, const Access &access);
    std::uint64_t readGateControl(const Access &access) const;
    void writeGateControl(std::uint64_t value, const Access &access);
    std::uint64_t readGateConfiguration(const Access &access) const;
    template <unsigned memory>
    std::uint64_t readBlockOwners(const Access &access) const { return readBlockOwners(memory, access.index); }
    template <unsigned memory>
    void writeBlockOwners(std::uint64_t value, const Access &access) { writeBlockOwners(memory, access.index, value); }
    std::uint64_t readPeripheralControl() const; // AHBPCR, PAHBCR
    void writePeripheralControl(std::uint64_t value);
    std::uint32_t systemControl = activeCaches; // MSCR
    static constexpr std::uint32_t activeCaches = 3 << 12;
    std::uint32_t cacheControl = 0;                                // CACR
    std::uint32_t dataCacheLocation = 0, instructionCacheLocation = 0; // DCADCLR, DCAICLR

private:
    std::uint64_t readBlockOwners(unsigned memory, std::uint32_t word) const;
    void writeBlockOwners(unsigned memory, std::uint32_t word, std::uint64_t value);

    bool isPeripheralEnabled = configuration.isPeripheralEnabled;
    std::array<std::uint32_t, 2> accessModes{}; // how memories are written, which makes no difference
};
