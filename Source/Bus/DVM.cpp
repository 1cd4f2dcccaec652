/*
 * Finds the nodes that can be reached through bus ports, and keeps the list until connections
 * change. A node registers itself at its own ports; a search calls the ports of a node, and the
 * behaviours registered by the units behind them hand their nodes to visit() of the node that
 * asks.
 */
#include "Bus/DVM.h"

#include "Bus/Bus.h"
#include "Framework/ConnectionChanges.h"

#include <algorithm>
#include <utility>

namespace DVM {

void visitBelow(qx::Bus &port, DownstreamVisitor *visitor)
{
    if (!port.discoverDownstreamChildDVMNodes.isUnbound())
        port.discoverDownstreamChildDVMNodes(visitor);
}

void visitAbove(qx::Bus &port, UpstreamVisitor *visitor)
{
    if (!port.discoverUpstreamParentDVMNodes.isUnbound())
        port.discoverUpstreamParentDVMNodes(visitor);
}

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
    // Leaving out known nodes also ends the search where connections form a ring.
    if (&node != this && std::ranges::find(others, &node) == others.end())
        others.push_back(&node);
}

void Node::introduceNeighbours(Node &asking)
{
    for (qx::Bus *const port : masterPorts)
        visitBelow(*port, &asking);
    for (qx::Bus *const port : slavePorts)
        visitAbove(*port, &asking);
}

const std::vector<Node *> &Node::findOthers()
{
    const std::uint64_t changes = kq::connectionChanges.load(std::memory_order_relaxed);
    // The count is stored before the search, so a change during it makes the next call search
    // again.
    if (std::exchange(changesKnown, changes) != changes) {
        others.clear();
        introduceNeighbours(*this);
        // The list grows during the loop, so it is walked by index. If A reaches only B, and B
        // reaches C, then B adds C, which is asked in turn.
        for (std::size_t i = 0; i < others.size(); ++i)
            others[i]->introduceNeighbours(*this);
    }
    return others;
}

}
