#pragma once

#include <cstdint>
#include <string>

namespace kq {

// Whatever has a name and a place in the component tree: components, ports and connectors.
class Node {
public:
    explicit Node(std::string name) : ownName(std::move(name)) {}
    // For ports and connectors, which are made by the thousand and get their names later, if at all. Until then they share this text, which
    // must outlive them.
    explicit Node(const std::string *sharedName) : name(sharedName) {}
    virtual ~Node() = default;
    Node(const Node &) = delete;
    Node &operator=(const Node &) = delete;

    const std::string &getName() const { return *name; }
    void setName(const std::string &newName)
    {
        ownName = newName;
        name = &ownName;
    }
    // The run-time class of the object.
    std::string getTypeName() const;

    void setParent(Node *newParent) { parent = newParent; }
    Node *getParent() const { return parent; }

    // The names from the root down to this node, joined by full stops.
    virtual std::string getHierarchicalName() const;

private:
    Node *parent = nullptr;
    std::string ownName;
    const std::string *name = &ownName;
};

// "irq" and 3 give "irq[3]".
std::string indexedName(const std::string &name, std::uint32_t index);

} // namespace kq
