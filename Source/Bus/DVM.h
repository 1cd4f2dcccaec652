#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace qx {
class Bus;
}

// Distributed virtual memory messages: maintenance of TLBs and caches that masters of a platform tell each other about, such as clusters
// whose cores run the same system. They travel from unit to unit, apart from the transactions.
namespace DVM {

class Node;

// Receivers tell by the derived type whether a message concerns them.
class Message {
public:
    virtual ~Message() = default;
    // What is invalidated, and for whom, as a text for messages
    virtual std::string text() const = 0;
};

// Ask the units connected to a port for their nodes: a DownstreamVisitor those towards memory, an UpstreamVisitor those towards the
// masters.
class DownstreamVisitor {
public:
    virtual void visit(Node &node) = 0;

protected:
    ~DownstreamVisitor() = default;
};
class UpstreamVisitor {
public:
    virtual void visit(Node &node) = 0;

protected:
    ~UpstreamVisitor() = default;
};

// A unit that sends, receives or passes on messages. It finds its neighbours through its ports, and again once a platform has connected
// or disconnected any.
class Node : private DownstreamVisitor, private UpstreamVisitor {
public:
    void addMasterPort(qx::Bus &port);
    void addSlavePort(qx::Bus &port);

    // Sends a message to all neighbours, and through them to all other nodes.
    void broadcast(const Message &message)
    {
        visitOthers([&message](Node &other) { other.handle(message); });
    }

protected:
    ~Node() = default;
    // Receives a message of another node. Units that only pass messages on have nothing to do.
    virtual void handle(const Message &) {}

    // Visits all other nodes, from neighbour to neighbour
    using Visit = std::function<void(Node &other)>;
    void visitOthers(const Visit &tell) { lead(tell, nullptr); }

private:
    void lead(const Visit &tell, const Node *sender);
    void findNeighbours();
    void visit(Node &node) override;

    std::vector<qx::Bus *> masterPorts, slavePorts;
    std::vector<Node *> neighbours;
    std::uint64_t changesKnown = 0; // the count of changed connections when the neighbours were found
    bool isVisited = false; // stops messages that come back in a loop of connections
};

}
