#include "Framework/Connector.h"

#include "Framework/ConnectionChanges.h"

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

// Makes room for one more connector. Called for both lists before two connectors are connected: if memory ran out in between, only one
// would know of the connection.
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
    try {
        activeBehaviours(); // allocates memory for calls now, since destructors make calls, too, and mustn't need any
    } catch (...) {
        bindings.pop_back();
        invalidate();
        throw;
    }
    invalidate(); // the order of implementations depends on the connector that is called first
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
    reach = Reach::Something;
    if (called->empty()) {
        called = &defaults;
        reach = defaults.empty() ? Reach::Nothing : Reach::Defaults;
    }
    if (called->empty())
        target = {this, dispatcher(Dispatch::CallUndefined)};
    else if (called->size() == 1)
        target = called->front();
    else
        target = {this, dispatcher(Dispatch::CallEach)};
}

void ConnectorBase::copyCalled(Callable *copy) const
{
    std::ranges::copy(*called, copy);
}

std::size_t ConnectorBase::findStillCalled(const Callable *copy, std::size_t index, std::size_t count)
{
    if (index == count)
        return count;
    findReach();
    const auto isCalled = [&](const Callable &callable) {
        const auto place = static_cast<std::size_t>(&callable - copy); // mostly the same place as in the copy
        return (place < called->size() && (*called)[place] == callable) || std::ranges::find(*called, callable) != called->end();
    };
    return static_cast<std::size_t>(std::find_if(copy + index, copy + count, isCalled) - copy);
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
    try {
        activeBehaviours(); // allocates memory for calls, see addBehaviour()
    } catch (...) {
        disconnectFrom(other);
        throw;
    }
    invalidate();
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
    if (!firstOfGroup) {
        PeerConnectorBase *last = this;
        join(*this, last);
    }
    if (firstOfGroup->ofGroup && !firstOfGroup->ofGroup->empty())
        return *firstOfGroup->ofGroup;
    const std::vector<Callable> *only = &bindings;
    std::size_t count = 0;
    for (const PeerConnectorBase *member = firstOfGroup; member; member = member->nextOfGroup) {
        if (member->bindings.empty())
            continue;
        count += member->bindings.size();
        only = &member->bindings;
    }
    if (count == only->size())
        return *only;
    // Reuses the largest list that is left from former groups, if it is large enough.
    PeerConnectorBase *keeper = firstOfGroup;
    const auto roomAt = [](const PeerConnectorBase &member) { return member.ofGroup ? member.ofGroup->capacity() : 0; };
    for (PeerConnectorBase *member = firstOfGroup; member; member = member->nextOfGroup)
        if (roomAt(*member) > roomAt(*keeper))
            keeper = member;
    if (roomAt(*keeper) < count) {
        auto larger = std::make_unique<std::vector<Callable>>();
        larger->reserve(2 * count);
        keeper->ofGroup = std::move(larger);
    }
    firstOfGroup->ofGroup.swap(keeper->ofGroup);
    std::vector<Callable> &all = *firstOfGroup->ofGroup;
    for (const PeerConnectorBase *member = firstOfGroup; member; member = member->nextOfGroup)
        all.insert(all.end(), member->bindings.begin(), member->bindings.end());
    return all;
}

// Depth first, so that a call reaches the implementations in the order of the connections.
void PeerConnectorBase::join(PeerConnectorBase &first, PeerConnectorBase *&last)
{
    if (firstOfGroup == &first)
        return;
    firstOfGroup = &first;
    if (last != this)
        last->nextOfGroup = this;
    last = this;
    for (auto *peer : peers)
        peer->join(first, last);
}

void PeerConnectorBase::invalidate()
{
    behavioursChanged();
    if (!firstOfGroup)
        return;
    std::unique_ptr<std::vector<Callable>> list = std::move(firstOfGroup->ofGroup);
    for (PeerConnectorBase *member = firstOfGroup; member;) {
        member->behavioursChanged();
        member->firstOfGroup = nullptr;
        member = std::exchange(member->nextOfGroup, nullptr);
    }
    // This connector may be about to be destroyed. A neighbour takes over the list, since the next call of the others mustn't need memory.
    if (list && !peers.empty()) {
        list->clear();
        peers.front()->ofGroup = std::move(list);
    }
}

void PeerConnectorBase::dump()
{
    std::cout << "PeerConnector: " << getHierarchicalName() << "(" << this << "), connected to ";
    dumpNames(peers, " peers");
    if (firstOfGroup) {
        std::cout << "  Peer Group @" << firstOfGroup << '\n';
        for (const PeerConnectorBase *member = firstOfGroup; member; member = member->nextOfGroup)
            std::cout << "    " << member->getHierarchicalName() << '\n';
        const std::vector<Callable> &reached = activeBehaviours();
        std::cout << "  Active behaviour list: " << &reached << " (" << reached.size() << " normal behaviours)\n";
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
    if (active)
        return *active;
    const std::vector<Callable> *only = &bindings;
    std::size_t lists = 0;
    const auto forEachList = [&](auto &&visit) {
        visit(bindings);
        if (!local)
            for (auto *next : calls())
                visit(next->activeBehaviours());
    };
    forEachList([&](const std::vector<Callable> &list) {
        if (list.empty())
            return;
        ++lists;
        only = &list;
    });
    if (lists > 1) {
        collected.clear();
        forEachList([&](const std::vector<Callable> &list) { collected.insert(collected.end(), list.begin(), list.end()); });
        only = &collected;
    }
    return *(active = only);
}

void DirectedConnectorBase::invalidate()
{
    // If the list was invalid already, the callers have been told.
    if (std::exchange(active, nullptr))
        for (auto *caller : callers())
            if (!caller->local)
                caller->invalidate();
    behavioursChanged();
    connectionChanges.fetch_add(1, std::memory_order_relaxed);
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
    std::cout << "Active behaviour list @" << active << ": " << (active ? active->size() : 0) << " normal behaviours\n";
    dumpBindingCounts(" normal precall bindings");
}

template class TypedConnector<void(), PeerConnectorBase>;
template class TypedConnector<void(), DirectedConnectorBase>;

} // namespace kq
