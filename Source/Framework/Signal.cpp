#include "Framework/Signal.h"

namespace kq {

template class TypedConnector<void(Signal::State), PeerConnectorBase>;
template class TypedConnector<Signal::State(), PeerConnectorBase>;

Signal::Signal()
{
    setProtocolName("Qor::kq.Signal");
    registerBehaviour("setValue", setValue);
}

StateSignal::StateSignal()
{
    setProtocolName("Qor::kq.StateSignal");
    registerBehaviour("getValue", getValue);
}

} // namespace kq
