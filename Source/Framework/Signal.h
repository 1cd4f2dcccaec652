#pragma once

#include "Framework/Port.h"

namespace kq {

// A wire. Drivers and receivers use the same behaviour, so that all connected wires have one level.
class Signal : public Port {
public:
    enum State : std::uint32_t { Set = 0, Clear = 1 }; // Set is the asserted level

    Signal();

    // Does nothing while nobody listens.
    void drive(State state)
    {
        if (!setValue.isUnconnected())
            setValue(state);
    }
    void drive(bool asserted) { drive(asserted ? Set : Clear); }

    PeerConnector<void(State)> setValue;
};

// A wire whose level can also be asked for.
class StateSignal : public Signal {
public:
    StateSignal();

    PeerConnector<State()> getValue;
};

extern template class TypedConnector<void(Signal::State), PeerConnectorBase>;
extern template class TypedConnector<Signal::State(), PeerConnectorBase>;

} // namespace kq
