#pragma once

#include <cstdint>
#include <string>

namespace kq {

// Whatever has a name and a place in the component tree: components, ports and connectors.
class Node {
public:
    explicit Node(std::string name) : name(std::move(name)) {}
    virtual ~Node() = default;
    Node(const Node &) = delete;
    Node &operator=(const Node &) = delete;

    const std::string &getName() const { return name; }
    void setName(const std::string &newName) { name = newName; }
    // The run-time class of the object.
    std::string getTypeName() const;

    Node *getParent() const { return parent; }
    void setParent(Node *newParent) { parent = newParent; }

    // The names from the root down to this node, joined by full stops.
    virtual std::string getHierarchicalName() const;

private:
    Node *parent = nullptr;
    std::string name;
};

// "irq" and 3 give "irq[3]".
std::string indexedName(const std::string &name, std::uint32_t index);

} // namespace kq
