#include "Framework/Port.h"

#include "Framework/TextScanner.h"

#include <cstdlib>
#include <iostream>

namespace kq {

namespace {

void callIfBound(PeerConnector<void()> &notifier)
{
    if (!notifier.isUnconnected())
        notifier();
}

[[noreturn]] void failConnection(ConnectorBase &source, ConnectorBase &target)
{
    const std::string &name = source.getName();
    std::cout << "Connecting '" << name << "' from " << source.getHierarchicalName() << " to " << target.getHierarchicalName()
              << " : FAILED\n\n"
              << "*** ERROR: incompatible '" << name << "' behavior in port protocols.\n"
              << "  Cannot connect the following two behaviors:\n"
              << "    Source: \"" << source.getHierarchicalName() << "\" (" << source.getTypeName() << ")\n"
              << "    Target: \"" << target.getHierarchicalName() << "\" (" << target.getTypeName() << ")\n\n"
              << "----- detailed dumps of failing connectors -----\n";
    source.dump();
    target.dump();
    std::cout << "----- end detailed dumps of failing connectors -----\n" << std::endl;
    std::exit(1);
}

// Simulations on several threads share the null port, so it must never change: not even its notifiers are joined.
bool isNull(const Port &port)
{
    return dynamic_cast<const NullPort *>(&port);
}

// The name of a port until a component publishes it
const std::string *firstName()
{
    static const std::string name = "(unpublished port)";
    return &name;
}

} // namespace

Port::Port() : Connectable(firstName())
{
    static const std::string changing = "portConnectionChanging", changed = "portConnectionChanged";
    portConnectionChanging.setName(changing);
    portConnectionChanging.setParent(this);
    portConnectionChanged.setName(changed);
    portConnectionChanged.setParent(this);
}

void Port::registerBehaviour(const char *name, ConnectorBase &connector)
{
    connector.setName(name);
    connector.setParent(this);
    behaviours.push_back(&connector);
}

void Port::setProtocolName(std::string_view name)
{
    if (isQualifiedMemberName(name))
        protocolName = name;
}

ConnectorBase *Port::findBehaviour(const std::string &name) const
{
    for (auto *behaviour : behaviours)
        if (behaviour->getName() == name)
            return behaviour;
    return nullptr;
}

bool Port::connectTo(Connectable &other)
{
    Port *target = other.asPort();
    if (!target)
        return false;
    if (isNull(*target))
        return true;
    try {
        portConnectionChanging.connectTo(target->portConnectionChanging);
        portConnectionChanged.connectTo(target->portConnectionChanged);
        callIfBound(portConnectionChanging);
        for (auto *behaviour : behaviours) {
            auto *counterpart = target->findBehaviour(behaviour->getName());
            if (counterpart && !behaviour->connectTo(*counterpart))
                failConnection(*behaviour, *counterpart);
        }
        callIfBound(portConnectionChanged);
    } catch (...) {
        // Memory has run out. The ports are separated again, so that one can be destroyed without having to call the other.
        for (auto *behaviour : behaviours)
            if (auto *counterpart = target->findBehaviour(behaviour->getName()))
                behaviour->disconnectFrom(*counterpart);
        portConnectionChanging.disconnectFrom(target->portConnectionChanging);
        portConnectionChanged.disconnectFrom(target->portConnectionChanged);
        throw;
    }
    return true;
}

bool Port::isCompatible(Connectable &other)
{
    Port *target = other.asPort();
    if (!target)
        return false;
    for (auto *behaviour : behaviours) {
        auto *counterpart = target->findBehaviour(behaviour->getName());
        if (!counterpart || !behaviour->isCompatible(*counterpart))
            return false;
    }
    return true;
}

bool Port::disconnectFrom(Connectable &other)
{
    Port *target = other.asPort();
    if (!target)
        return false;
    if (isNull(*target))
        return true;
    callIfBound(portConnectionChanging);
    for (auto *behaviour : behaviours)
        if (auto *counterpart = target->findBehaviour(behaviour->getName()))
            behaviour->disconnectFrom(*counterpart);
    callIfBound(portConnectionChanged);
    portConnectionChanging.disconnectFrom(target->portConnectionChanging);
    portConnectionChanged.disconnectFrom(target->portConnectionChanged);
    return true;
}

void Port::disconnectAll()
{
    callIfBound(portConnectionChanging);
    for (auto *behaviour : behaviours)
        behaviour->disconnectAll();
    callIfBound(portConnectionChanged);
    portConnectionChanging.disconnectAll();
    portConnectionChanged.disconnectAll();
}

void Port::dump()
{
    std::cout << "<<< Port: " << getHierarchicalName() << '\n';
    for (auto *behaviour : behaviours)
        behaviour->dump();
    portConnectionChanging.dump();
    portConnectionChanged.dump();
    if (!protocolName.empty())
        std::cout << "ProtocolID : Protocol[" << protocolName << "]\n";
    std::cout << ">>> Port: " << getHierarchicalName() << std::endl;
}

std::unique_ptr<Port> Port::clone() const
{
    auto copy = std::make_unique<Port>();
    for (auto *behaviour : behaviours) {
        copy->ownedConnectors.push_back(behaviour->clone());
        copy->registerBehaviour(behaviour->getName().c_str(), *copy->ownedConnectors.back());
    }
    copy->protocolName = protocolName;
    return copy;
}

NullPort &NullPort::instance()
{
    static NullPort port;
    return port;
}

} // namespace kq
