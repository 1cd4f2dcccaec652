#pragma once

#include "Framework/Signal.h"

class PowerChannel;
namespace cp {
class SerializationInterface;
}

// Switches a core off and on for debuggers' power controllers, whatever software does. Inputs of the debug logic can keep the power on
// meanwhile, and request it back.
class DebugPower {
public:
    explicit DebugPower(PowerChannel &core);

    kq::Signal offRequest, acknowledge;          // "dbgpwrdwnreq", "dbgpwrdwnack"
    kq::Signal keepOn, powerUp, powerUpForTests; // "dbgnopwrdwn", "dbgpwrupreq", "valcpupwrupreq"

    // A reset doesn't switch the core on.
    void reset();
    void serialize(cp::SerializationInterface &serializer);

private:
    template <bool DebugPower::*level>
    void onChange(kq::Signal::State state);
    void evaluate(bool isPowerRequested);

    PowerChannel &core;
    bool isOffRequested = false, isKeptOn = false, isWanted = false, isWantedForTests = false;
    bool isDown = false; // as acknowledged: with isKeptOn, the core has power all the same
};
