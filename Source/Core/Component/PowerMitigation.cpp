#include "Core/Component/PowerMitigation.h"

#include "Core/Component/CoreExtensions.h"
#include "Core/State/CoreState.h"
#include "Framework/SerializationInterface.h"

void PowerMitigation::setControl(std::uint64_t value)
{
    isEnabled = value & 1;
    gear = value >> 1 & 3;
    core.requestCodeCacheFlush();
}

void PowerMitigation::setThresholds(std::uint64_t value)
{
    thresholds = (value & 0xFF) | (value >> 16 & 0xFF) << 8 | (value >> 32 & 0xFF) << 16;
    core.requestCodeCacheFlush();
}

void PowerMitigation::countInstruction()
{
    constexpr std::uint32_t period = 128;
    if (instructions == 0) {
        hasFired = false;
        activity = 0;
    }
    instructions = (instructions + 1) % period;
    addActivity(1);
}

void PowerMitigation::addActivity(std::uint32_t amount)
{
    activity += amount;
    if (hasFired || !isActive() || static_cast<std::uint8_t>(activity / 4) < threshold())
        return;
    hasFired = true;
    if (core.extensions)
        core.extensions->throttle();
}

void PowerMitigation::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("power_mitigation");
    serializer.field("enabled", &isEnabled);
    serializer.field("fired", &hasFired);
    serializer.field("gear", &gear);
    serializer.field("thresholds", &thresholds);
    serializer.field("instructions", &instructions);
    serializer.field("activity", &activity);
    serializer.end_object("power_mitigation");
}
