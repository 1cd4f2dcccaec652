#pragma once

#include "Framework/KQControlProtocol.h"

#include <array>
#include <iosfwd>

namespace kq {

class SimulationContext;

// The base of every model component: a place in the component tree, ports that others find by name, debug interfaces
// that the host collects, and messages to the user. A tree is built, wired and torn down from one thread.
class Component : public Node {
public:
    class stream_t;

    // The text after the instance name's last colon becomes the name; that colon becomes a full stop in the
    // hierarchical name. The context may be null.
    Component(const std::string &instanceName, SimulationContext *context);
    // Deletes the children.
    ~Component() override;

    std::string getHierarchicalName() const override { return hierarchicalName; }
    // The instance name to give a child.
    std::string colonQualifiedName(const std::string &childName) const { return hierarchicalName + ":" + childName; }
    SimulationContext *getSimulationContext() const { return context; }

    // Takes the child over and joins it to this component's control port. Add a child once, to one parent.
    void addChild(Component *child);
    // Gives the child back to the caller.
    void removeChild(Component *child);

    // The port still belongs to its owner. If there are several of one name, the first one is found. Always returns true.
    bool publishPeerPort(const std::string &name, Port &port);
    bool publishPeerPortIndexed(const std::string &name, Port &port, std::uint32_t index);
    Port *unpublishPort(const std::string &name);
    // If there is no such port, reports that and returns the null port, which can't be connected.
    Port &findPort(const std::string &name);
    Port &findPort(const std::string &name, std::uint32_t index) { return findPort(indexedName(name, index)); }
    Port *findPortIfExists(const std::string &name) const;
    Port *findPortIfExists(const std::string &name, std::uint32_t index) const { return findPortIfExists(indexedName(name, index)); }

    // Debug interfaces are listed under the component's name, with ".suffix" unless that is empty. If there are several of one name, the
    // first one is listed.
    void registerOskiInterface(const std::string &suffix, zorvane::CAInterface *interface);
    zorvane::CAInterface *unregisterOskiInterface(const std::string &suffix);
    // Adds the debug interfaces of this component and those below it. A component that has any has to bind this to its control port;
    // without that, neither its own nor those below it are found.
    virtual void populateOskiMap(OskiMap &map, const std::string &prefix);

    enum Severity { Fatal = -2, Error, Warning, Info, Debug };

    // Sends a message to the host. If no host listens, it goes to standard output, and a fatal one ends the process.
    void message(const std::string &text, int severity);
    void messagef(int severity, const char *format, ...) __attribute__((format(printf, 3, 4)));
    // Text written here becomes a message when it is flushed.
    std::ostream &stream(Severity severity);

    // Published as "$control"; components bind their life-cycle handlers here.
    KQControlProtocol control;

private:
    std::string oskiKey(const std::string &suffix) const { return suffix.empty() ? getName() : getName() + "." + suffix; }

    std::string hierarchicalName;
    SimulationContext *context;
    KQControlProtocol childControl; // joins control to the children
    std::vector<Component *> children;
    std::map<std::string, Port *> ports;
    OskiMap oskiInterfaces;
    std::array<std::unique_ptr<stream_t>, 5> streams;

    using PortMap = std::map<std::string, Port *>;
    SlaveConnector<const PortMap *()> extraPorts;
    Port extraControl; // published as "$extra_control_port"; hosts that ask it for more ports are told of none
};

} // namespace kq
