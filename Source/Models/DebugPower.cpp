#include "Models/DebugPower.h"

#include "Core/Component/PowerChannel.h"
#include "Framework/SerializationInterface.h"

#include <utility>

DebugPower::DebugPower(PowerChannel &core)
    : core(core)
{
    offRequest.setValue.addBehaviour<&DebugPower::onChange<&DebugPower::isOffRequested>>(this);
    keepOn.setValue.addBehaviour<&DebugPower::onChange<&DebugPower::isKeptOn>>(this);
    powerUp.setValue.addBehaviour<&DebugPower::onChange<&DebugPower::isWanted>>(this);
    powerUpForTests.setValue.addBehaviour<&DebugPower::onChange<&DebugPower::isWantedForTests>>(this);
}

template <bool DebugPower::*level>
void DebugPower::onChange(kq::Signal::State state)
{
    const bool isAsserted = state == kq::Signal::Set, wantsPower = level == &DebugPower::isWanted || level == &DebugPower::isWantedForTests;
    if (std::exchange(this->*level, isAsserted) != isAsserted)
        evaluate(wantsPower && isAsserted);
}

// A core that was switched off on request stays off until power is wanted: releasing the request isn't enough. If something else has
// switched it off, only a new wish for power switches it on.
void DebugPower::evaluate(bool isPowerRequested)
{
    isDown = (isOffRequested || isDown) && !isWanted && !isWantedForTests;
    if (isDown && !isKeptOn)
        core.setPower(false);
    else if (core.isForcedOff() || isPowerRequested)
        core.setPower(true);
    acknowledge.drive(isDown);
}

void DebugPower::reset()
{
    if (isDown && !isKeptOn)
        core.setPower(false);
}

void DebugPower::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("is_off_requested", &isOffRequested);
    serializer.field("is_kept_on", &isKeptOn);
    serializer.field("is_wanted", &isWanted);
    serializer.field("is_wanted_for_tests", &isWantedForTests);
    serializer.field("is_down", &isDown);
}
