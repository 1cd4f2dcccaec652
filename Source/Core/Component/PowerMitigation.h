#pragma once

#include "Core/CoreUnit.h"

#include <cstdint>

class CoreState;

// Tells plug-ins to slow a core down that has done much within a short time: as much as the gear that software has chosen allows.
class PowerMitigation final : public CoreUnit {
public:
    explicit PowerMitigation(CoreState &core) : core(core) {}

    // What software writes to the registers that products have for this
    void setControl(std::uint64_t value);
    void setThresholds(std::uint64_t value);

    // Else no instruction needs to be counted.
    bool isActive() const { return isEnabled && threshold(); }
    void countInstruction();
    void addActivity(std::uint32_t amount);

    void serialize(cp::SerializationInterface &serializer) override;

private:
    std::uint8_t threshold() const { return static_cast<std::uint8_t>(thresholds >> 8 * gear); }

    CoreState &core;
    bool isEnabled = false, hasFired = false;
    std::uint8_t gear = 0;
    std::uint32_t thresholds = 0; // of three gears, a byte each, in four units of activity; 0 for none
    std::uint32_t instructions = 0, activity = 0; // of the current period
};
