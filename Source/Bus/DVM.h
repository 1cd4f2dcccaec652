#pragma once

#include <cstdint>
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

// Asks the units connected to a port for their nodes: a DownstreamVisitor those towards memory, an UpstreamVisitor those towards the
// masters. Where masters share memory, a DownstreamVisitor also meets the nodes of all the others.
class UpstreamVisitor {
public:
    virtual void visit(Node &node) = 0;

protected:
    ~UpstreamVisitor() = default;
};
class DownstreamVisitor : public UpstreamVisitor {
protected:
    ~DownstreamVisitor() = default;
};

// These do nothing if the port leads to no node.
void visitBelow(qx::Bus &port, DownstreamVisitor *visitor);
void visitAbove(qx::Bus &port, UpstreamVisitor *visitor);

// A unit that sends, receives or passes on messages. It finds the others through its ports, and again once a platform has connected or
// disconnected any.
class Node : private DownstreamVisitor {
public:
    void addMasterPort(qx::Bus &port);
    void addSlavePort(qx::Bus &port);

    // Sends a message to all nodes that can be reached through ports and other nodes. Each gets it once.
    void broadcast(const Message &message)
    {
        for (std::size_t i = 0; i < findOthers().size(); ++i) // a receiver may change connections
            others[i]->handle(message);
    }

protected:
    ~Node() = default;
    // Receives a message of another node. Units that only pass messages on have nothing to do.
    virtual void handle(const Message &) {}

    // All that a message would reach
    const std::vector<Node *> &findOthers();

private:
    void introduceNeighbours(Node &asking);
    void visit(Node &node) override;

    std::vector<qx::Bus *> masterPorts, slavePorts;
    std::vector<Node *> others;
    std::uint64_t changesKnown = 0; // the count of changed connections when the others were found
};

}
