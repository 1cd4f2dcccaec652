#include "Bus/DVM.h"

#include "Bus/Bus.h"
#include "Framework/ConnectionChanges.h"

#include <algorithm>
#include <utility>

namespace DVM {

void Node::addMasterPort(qx::Bus &port)
{
    port.discoverUpstreamParentDVMNodes.addBehaviour<[](Node *node, UpstreamVisitor *visitor) { visitor->visit(*node); }>(this);
    masterPorts.push_back(&port);
}

void Node::addSlavePort(qx::Bus &port)
{
    port.discoverDownstreamChildDVMNodes.addBehaviour<[](Node *node, DownstreamVisitor *visitor) { visitor->visit(*node); }>(this);
    slavePorts.push_back(&port);
}

void Node::visit(Node &node)
{
    if (&node != this && std::ranges::find(neighbours, &node) == neighbours.end())
        neighbours.push_back(&node);
}

void Node::findNeighbours()
{
    const std::uint64_t changes = kq::connectionChanges.load(std::memory_order_relaxed);
    if (std::exchange(changesKnown, changes) == changes)
        return;
    neighbours.clear();
    for (qx::Bus *const port : masterPorts)
        if (!port->discoverDownstreamChildDVMNodes.isUnbound())
            port->discoverDownstreamChildDVMNodes(this);
    for (qx::Bus *const port : slavePorts)
        if (!port->discoverUpstreamParentDVMNodes.isUnbound())
            port->discoverUpstreamParentDVMNodes(this);
}

// If this recursion is inlined into its callers, GCC 12 crashes in builds with QUORIN_JOIN_STATE.
[[gnu::noinline]] void Node::lead(const Visit &tell, const Node *sender)
{
    if (isVisited)
        return;
    findNeighbours();
    isVisited = true;
    if (sender)
        tell(*this);
    for (Node *const neighbour : neighbours)
        if (neighbour != sender)
            neighbour->lead(tell, this);
    isVisited = false;
}

}
