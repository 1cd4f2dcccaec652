#pragma once

#include "Framework/Connector.h"

#include <string_view>

namespace kq {

// A named set of behaviours, the unit of connection between components. Connecting two ports joins the behaviours
// that have the same name on both. A protocol is a subclass that has one connector for each behaviour as a member
// and registers them in its constructor.
class Port : public Connectable {
public:
    Port();

    // Appends the behaviour; the connector must live as long as the port.
    void registerBehaviour(const char *name, ConnectorBase &connector);

    // Takes names such as "QOR::qx.QXBus": identifiers joined by "::", a full stop, an identifier. Others are ignored.
    void setProtocolName(std::string_view name);
    const std::string &getProtocolName() const { return protocolName; }

    // Calls go from master to slave connectors. Ends the process when two behaviours of one name don't fit.
    bool connectTo(Connectable &other) override;
    // Each behaviour of this port has a fitting one on the other.
    bool isCompatible(Connectable &other) override;
    bool disconnectFrom(Connectable &other) override;
    void disconnectAll() override;
    void dump() override;
    Port *asPort() override { return this; }

    // A port with the same behaviours, neither bound nor connected.
    std::unique_ptr<Port> clone() const;

    // Called before and after each change of the port's connections.
    PeerConnector<void()> portConnectionChanging, portConnectionChanged;

private:
    ConnectorBase *findBehaviour(const std::string &name) const;

    std::vector<ConnectorBase *> behaviours;
    std::vector<std::unique_ptr<ConnectorBase>> ownedConnectors; // those of a clone; other ports have them as members
    std::string protocolName;
};

// Stands in for a port that doesn't exist: connecting it, or another port to it, joins nothing.
class NullPort : public Port {
public:
    // The only object, which the whole process shares.
    static NullPort &instance();

    bool connectTo(Connectable &) override { return false; }
    bool isCompatible(Connectable &) override { return false; }
    bool disconnectFrom(Connectable &) override { return false; }
    void disconnectAll() override {}
};

inline bool connectPorts(Port &source, Port &target)
{
    return source.connectTo(target);
}

} // namespace kq
