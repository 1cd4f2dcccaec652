#include "Framework/Port.h"

#include <cctype>
#include <cstdlib>
#include <iostream>

namespace kq {

namespace {

void callIfBound(PeerConnector<void()> &notifier)
{
    if (!notifier.isUnconnected())
        notifier();
}

std::string_view takeIdentifier(std::string_view &text)
{
    std::size_t length = 0;
    while (length < text.size() && (std::isalnum(static_cast<unsigned char>(text[length])) || text[length] == '_'))
        ++length;
    auto identifier = text.substr(0, length);
    text.remove_prefix(length);
    return !identifier.empty() && std::isdigit(static_cast<unsigned char>(identifier[0])) ? std::string_view() : identifier;
}

bool isProtocolName(std::string_view text)
{
    while (!takeIdentifier(text).empty()) {
        if (text.starts_with("::"))
            text.remove_prefix(2);
        else if (text.starts_with('.'))
            return text.remove_prefix(1), !takeIdentifier(text).empty() && text.empty();
        else
            return false;
    }
    return false;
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

} // namespace

Port::Port() : Connectable("(unpublished port)")
{
    portConnectionChanging.setName("portConnectionChanging");
    portConnectionChanging.setParent(this);
    portConnectionChanged.setName("portConnectionChanged");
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
    if (isProtocolName(name))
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
    portConnectionChanging.connectTo(target->portConnectionChanging);
    portConnectionChanged.connectTo(target->portConnectionChanged);
    callIfBound(portConnectionChanging);
    for (auto *behaviour : behaviours) {
        auto *counterpart = target->findBehaviour(behaviour->getName());
        if (counterpart && !behaviour->connectTo(*counterpart))
            failConnection(*behaviour, *counterpart);
    }
    callIfBound(portConnectionChanged);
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
