#pragma once

#include "Framework/Port.h"

#include <map>

namespace cp {
class SerializationInterface;
}
namespace zorvane {
class CAInterface;
}

namespace kq {

class Params;
class SimulationEngine;

using OskiMap = std::map<std::string, zorvane::CAInterface *>;

// The port through which the host drives a component tree and the components reach the host. Calls of slave behaviours
// go down the tree, a component before its children; master behaviours go up to whoever implements them.
class KQControlProtocol : public Port {
public:
    KQControlProtocol();

    SlaveConnector<void(const Params &)> configure;
    SlaveConnector<void()> init;
    SlaveConnector<void()> interconnect;
    SlaveConnector<void(int)> reset;
    SlaveConnector<void(const std::string &)> loadApplicationFile;
    SlaveConnector<void(const char *, cp::SerializationInterface *)> serializeState;
    SlaveConnector<void()> interrupt;
    SlaveConnector<void()> disconnect;
    SlaveConnector<void()> terminate;
    // Collects the debug interfaces of the subtree, each under the prefix and its dotted name.
    SlaveConnector<void(OskiMap &, const std::string &)> populateOskiMap;
    SlaveConnector<void()> step;
    SlaveConnector<std::string(const std::string &)> getProperty;
    SlaveConnector<std::string(const std::string &)> bypass;
    MasterConnector<std::string(const std::string &)> callSimEngine;
    SlaveConnector<void()> run;
    SlaveConnector<void()> stop;
    PeerConnector<void()> idle;
    MasterConnector<void()> quit;
    SlaveConnector<void(SimulationEngine *)> setSimulationEngine;
    // A text and its severity, see Component::message.
    MasterConnector<void(const std::string &, int)> message;
    SlaveConnector<void(const std::string &, const std::string &, const std::string &)> setParameterAttribute;
};

extern template class TypedConnector<void(int), DirectedConnectorBase>;
extern template class TypedConnector<void(const std::string &), DirectedConnectorBase>;
extern template class TypedConnector<std::string(const std::string &), DirectedConnectorBase>;
extern template class TypedConnector<void(const std::string &, int), DirectedConnectorBase>;

} // namespace kq
