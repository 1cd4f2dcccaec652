#include "Framework/Connector.h"

#include <algorithm>
#include <iostream>
#include <typeinfo>
#include <utility>

namespace kq {

namespace {

template<class T>
void eraseFirst(std::vector<T> &list, const T &value)
{
    auto found = std::find(list.begin(), list.end(), value);
    if (found != list.end())
        list.erase(found);
}

// When memory ends while two connectors note each other, neither may be left with one that doesn't know of it.
template<class T>
void makeRoom(std::vector<T> &list)
{
    if (list.size() == list.capacity())
        list.reserve(2 * list.size() + 1);
}

template<class T>
void dumpNames(const std::vector<T *> &connectors, const char *what)
{
    std::cout << connectors.size() << what << (connectors.empty() ? "\n" : ": \n");
    for (const T *connector : connectors)
        std::cout << "    " << connector->getHierarchicalName() << '\n';
}

const std::string *firstName()
{
    static const std::string name = "(unused connector)";
    return &name;
}

} // namespace

ConnectorBase::ConnectorBase(Dispatcher *dispatcher)
    : Connectable(firstName()), target{this, dispatcher(Dispatch::RefreshAndCall)}, dispatcher(dispatcher)
{
}

void ConnectorBase::addBehaviour(Callable behaviour)
{
    bindings.push_back(behaviour);
    invalidate();
}

void ConnectorBase::removeBehaviour(Callable behaviour)
{
    eraseFirst(bindings, behaviour);
    invalidate();
}

void ConnectorBase::addDefaultBehaviour(Callable behaviour)
{
    defaults.push_back(behaviour);
    if (isUnbound())
        behavioursChanged();
}

void ConnectorBase::addOwnedBehaviour(const IndexedBehaviour &behaviour)
{
    owned.push_back(std::make_unique<IndexedBehaviour>(behaviour));
    addBehaviour({owned.back().get(), behaviour.function});
}

void ConnectorBase::removeOwnedBehaviour(const IndexedBehaviour &behaviour)
{
    auto found = std::find_if(owned.begin(), owned.end(), [&](const auto &candidate) {
        return candidate->owner == behaviour.owner && candidate->index == behaviour.index && candidate->function == behaviour.function;
    });
    if (found == owned.end())
        return;
    removeBehaviour({found->get(), behaviour.function});
    owned.erase(found);
}

void ConnectorBase::refreshCallTarget()
{
    called = &activeBehaviours();
    if (called->empty())
        called = &defaults;
    reach = called->empty() ? Reach::Nothing : Reach::Something;
    if (called->empty())
        target = {this, dispatcher(Dispatch::CallUndefined)};
    else if (called->size() == 1)
        target = called->front();
    else
        target = {this, dispatcher(Dispatch::CallEach)};
}

void ConnectorBase::reportUndefinedBehaviour()
{
    std::cerr << "*** Call to undefined behaviour:" << std::endl;
    dump();
}

void ConnectorBase::dumpBindingCounts(const char *label) const
{
    std::cout << "  " << bindings.size() << label << '\n' << "  " << defaults.size() << " default bindings\n";
}

PeerConnectorBase::~PeerConnectorBase()
{
    PeerConnectorBase::disconnectAll();
}

bool PeerConnectorBase::isCompatible(Connectable &other)
{
    return other.asPeerConnectorBase() && typeid(*this) == typeid(other);
}

bool PeerConnectorBase::connectTo(Connectable &other)
{
    if (!isCompatible(other))
        return false;
    auto *peer = other.asPeerConnectorBase();
    makeRoom(peers);
    makeRoom(peer->peers);
    invalidate();
    peers.push_back(peer);
    peer->invalidate();
    peer->peers.push_back(this);
    return true;
}

bool PeerConnectorBase::disconnectFrom(Connectable &other)
{
    auto *peer = other.asPeerConnectorBase();
    if (!peer)
        return false;
    invalidate();
    eraseFirst(peers, peer);
    peer->invalidate();
    eraseFirst(peer->peers, this);
    return true;
}

void PeerConnectorBase::disconnectAll()
{
    invalidate();
    for (auto *peer : std::exchange(peers, {})) {
        peer->invalidate();
        eraseFirst(peer->peers, this);
    }
}

const std::vector<Callable> &PeerConnectorBase::activeBehaviours()
{
    if (peers.empty())
        return bindings;
    if (!group) {
        auto made = std::make_unique<Group>();
        try {
            join(*made);
            for (auto *member : made->members)
                made->behaviours.insert(made->behaviours.end(), member->bindings.begin(), member->bindings.end());
        } catch (...) {
            for (auto *member : made->members)
                member->group = nullptr;
            throw;
        }
        made.release();
    }
    return group->behaviours;
}

// Depth first, so that a call reaches the implementations in the order of the connections.
void PeerConnectorBase::join(Group &newGroup)
{
    if (group == &newGroup)
        return;
    newGroup.members.push_back(this);
    group = &newGroup;
    for (auto *peer : peers)
        peer->join(newGroup);
}

void PeerConnectorBase::invalidate()
{
    behavioursChanged();
    if (!group)
        return;
    std::unique_ptr<Group> dissolved(group);
    for (auto *member : dissolved->members) {
        member->group = nullptr;
        member->behavioursChanged();
    }
}

void PeerConnectorBase::dump()
{
    std::cout << "PeerConnector: " << getHierarchicalName() << "(" << this << "), connected to ";
    dumpNames(peers, " peers");
    if (group) {
        std::cout << "  Peer Group @" << group << '\n';
        for (auto *member : group->members)
            std::cout << "    " << member->getHierarchicalName() << '\n';
        std::cout << "  Active behaviour list: " << &group->behaviours << " (" << group->behaviours.size() << " normal behaviours)\n";
    } else {
        std::cout << "  NULL active behaviour list\n";
    }
    dumpBindingCounts(" normal local bindings");
}

DirectedConnectorBase::DirectedConnectorBase(Dispatcher *dispatcher, Direction direction)
    : ConnectorBase(dispatcher), direction(direction)
{
}

DirectedConnectorBase::~DirectedConnectorBase()
{
    DirectedConnectorBase::disconnectAll();
}

bool DirectedConnectorBase::isCompatible(Connectable &other)
{
    return other.asDirectedConnectorBase() && typeid(*this) == typeid(other);
}

bool DirectedConnectorBase::connectTo(Connectable &other)
{
    if (!isCompatible(other))
        return false;
    auto *newTarget = other.asDirectedConnectorBase();
    makeRoom(targets);
    makeRoom(newTarget->sources);
    targets.push_back(newTarget);
    newTarget->sources.push_back(this);
    edgeChanged(*newTarget);
    return true;
}

bool DirectedConnectorBase::disconnectFrom(Connectable &other)
{
    auto *oldTarget = other.asDirectedConnectorBase();
    if (!oldTarget)
        return false;
    eraseFirst(targets, oldTarget);
    eraseFirst(oldTarget->sources, this);
    edgeChanged(*oldTarget);
    return true;
}

void DirectedConnectorBase::disconnectAll()
{
    for (auto *source : std::exchange(sources, {})) {
        eraseFirst(source->targets, this);
        source->edgeChanged(*this);
    }
    for (auto *oldTarget : std::exchange(targets, {})) {
        eraseFirst(oldTarget->sources, this);
        edgeChanged(*oldTarget);
    }
    invalidate();
}

void DirectedConnectorBase::edgeChanged(DirectedConnectorBase &edgeTarget)
{
    auto &caller = direction == Direction::Slave ? *this : edgeTarget;
    if (!caller.local)
        caller.invalidate();
}

const std::vector<Callable> &DirectedConnectorBase::activeBehaviours()
{
    if (!activeValid) {
        active = bindings;
        if (!local)
            for (auto *next : calls()) {
                const auto &reached = next->activeBehaviours();
                active.insert(active.end(), reached.begin(), reached.end());
            }
        activeValid = true;
    }
    return active;
}

void DirectedConnectorBase::invalidate()
{
    // Whoever depends on an invalid list has been told already.
    if (activeValid) {
        activeValid = false;
        for (auto *caller : callers())
            if (!caller->local)
                caller->invalidate();
    }
    behavioursChanged();
}

void DirectedConnectorBase::setLocal(bool newLocal)
{
    local = newLocal;
    invalidate();
}

void DirectedConnectorBase::dump()
{
    std::cout << (direction == Direction::Slave ? "SlaveConnector:  " : "MasterConnector: ") << getHierarchicalName() << "(" << this
              << "), " << (local ? "local" : "not local") << ", connected to ";
    dumpNames(targets, " slaves");
    std::cout << "  connected from ";
    dumpNames(sources, " masters");
    std::cout << "Active behaviour list @" << &active << ": " << active.size() << " normal behaviours\n";
    dumpBindingCounts(" normal precall bindings");
}

template class TypedConnector<void(), PeerConnectorBase>;
template class TypedConnector<void(), DirectedConnectorBase>;

} // namespace kq
