#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace qx {
class Bus;
}

// Maintenance that masters of one platform owe each other, such as clusters whose cores run the same system. It goes from unit
// to unit beside the transactions.
namespace DVM {

class Node;

// Receivers know by its type whether a message concerns them.
class Message {
public:
    virtual ~Message() = default;
    // For people: what is invalidated, and for whom
    virtual std::string text() const = 0;
};

// What units tell their nodes to through a port: one for those below it, one for those above.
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

// A unit that takes part. It finds its neighbours through its ports, and again once a platform has joined others to them or parted them.
class Node : private DownstreamVisitor, private UpstreamVisitor {
public:
    void addMasterPort(qx::Bus &port);
    void addSlavePort(qx::Bus &port);

    // To all neighbours, and through them to everybody else.
    void broadcast(const Message &message)
    {
        visitOthers([&message](Node &other) { other.handle(message); });
    }

protected:
    ~Node() = default;
    // From another unit. Those that only join others have nothing to do.
    virtual void handle(const Message &) {}

    // The way that messages go
    using Visit = std::function<void(Node &other)>;
    void visitOthers(const Visit &tell) { lead(tell, nullptr); }

private:
    void lead(const Visit &tell, const Node *sender);
    void findNeighbours();
    void visit(Node &node) override;

    std::vector<qx::Bus *> masterPorts, slavePorts;
    std::vector<Node *> neighbours;
    std::uint64_t changesKnown = 0; // of connections, when they were found
    bool isVisited = false; // who comes back has gone in a circle
};

}
