#pragma once

#include "Core/CoreUnit.h"

#include <cstdint>

class CoreState;

// Tells plug-ins to slow the core down when its activity in a short period reaches the threshold of the gear that software has selected.
class PowerMitigation final : public CoreUnit {
public:
    explicit PowerMitigation(CoreState &core) : core(core) {}

    // What software writes to the product's registers for power mitigation.
    void setControl(std::uint64_t value);
    void setThresholds(std::uint64_t value);

    // Instructions need to be counted only while this is true.
    bool isActive() const { return isEnabled && threshold(); }
    void countInstruction();
    void addActivity(std::uint32_t amount);

    void serialize(cp::SerializationInterface &serializer) override;

private:
    std::uint8_t threshold() const { return static_cast<std::uint8_t>(thresholds >> 8 * gear); }

    CoreState &core;
    bool isEnabled = false, hasFired = false;
    std::uint8_t gear = 0;
    std::uint32_t thresholds = 0; // a byte for each of three gears, in units of four; 0 for no limit
    std::uint32_t instructions = 0, activity = 0; // of the current period
};
