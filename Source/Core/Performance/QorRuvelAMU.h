#pragma once

#include "Core/CoreUnit.h"
#include "Core/SystemRegisters/AccessControl.h"

#include <array>
#include <cstdint>
#include <memory>

class CoreStateRuvel;

// The activity monitors of a 64-bit core: counters by which system software sees how busy the core is. Each counts one
// event for good: cycles, the system counter's ticks, instructions, and cycles lost to memory, of which there are none.
class QorRuvelAMU final : public CoreUnit {
public:
    static constexpr std::uint32_t counterCount = 4;

    explicit QorRuvelAMU(CoreStateRuvel &core);

    void reset(bool powerOn) override;
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // --- Registers. Sets of counters have a bit for each.
    std::uint32_t readControl() { return control; }
    void writeControl(std::uint64_t value);
    std::uint32_t readCountEnable() { return enabled; }
    void writeCountEnableSet(std::uint64_t set) { enable(enabled | set); }
    void writeCountEnableClear(std::uint64_t set) { enable(enabled & ~set); }
    std::uint64_t readCounter(std::uint32_t index);
    void writeCounter(std::uint64_t value, std::uint32_t index);
    std::uint32_t readUserEnable() { return isUserAllowed; }
    void writeUserEnable(std::uint64_t value) { isUserAllowed = value & 1; }

    // What EL0 needs, and that only the highest level writes.
    const std::unique_ptr<SystemRegisterAccessControl> userAccess, writeAccess;

private:
    void enable(std::uint64_t set);
    // How often a counter's event has happened since some time in the past.
    std::uint64_t countOf(std::uint32_t index);

    CoreStateRuvel &core;
    // Of a counter that is enabled: what its event's count is short of.
    std::array<std::uint64_t, counterCount> values{};
    std::uint32_t control = 0;
    std::uint32_t enabled = 0;
    bool isUserAllowed = false;
};
