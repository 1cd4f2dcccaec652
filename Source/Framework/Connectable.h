#pragma once

#include "Framework/Node.h"

namespace kq {

class Port;
class PeerConnectorBase;
class DirectedConnectorBase;

// What ports and the connectors inside them have in common.
class Connectable : public Node {
public:
    using Node::Node;

    // False when the two can't be joined.
    virtual bool connectTo(Connectable &other) = 0;
    virtual bool isCompatible(Connectable &other) = 0;
    virtual bool disconnectFrom(Connectable &other) = 0;
    virtual void disconnectAll() = 0;

    // Describes all connections on standard output.
    virtual void dump() = 0;

    virtual Port *asPort() { return nullptr; }
    virtual PeerConnectorBase *asPeerConnectorBase() { return nullptr; }
    virtual DirectedConnectorBase *asDirectedConnectorBase() { return nullptr; }
};

} // namespace kq
