#include "Framework/Component.h"

#include "Framework/ComponentTrace.h"
#include "Framework/OutputStream.h"
#include "Framework/PrintfHelper.h"

#include <algorithm>
#include <cstdarg>
#include <cstdlib>
#include <iostream>
#include <set>

namespace kq {

class Component::stream_t : public fsostream {
public:
    stream_t(Component &component, int severity) : fsostream(256), component(component), severity(severity) {}

private:
    void output(const std::string &text) override
    {
        if (!text.empty())
            component.message(text, severity);
    }

    Component &component;
    const int severity;
};

Component::Component(const std::string &instanceName, SimulationContext *context)
    : Node(instanceName.substr(instanceName.rfind(':') + 1)), hierarchicalName(instanceName), context(context)
{
    if (auto colon = hierarchicalName.rfind(':'); colon != std::string::npos)
        hierarchicalName[colon] = '.';

    // Each component passes this call on to its children itself, because it extends the prefix.
    control.populateOskiMap.setLocal(true);
    control.connectTo(childControl);
    publishPeerPort("$control", control);

    extraControl.registerBehaviour("getPorts", extraPorts);
    extraPorts.setLocal(true);
    extraPorts.addBehaviour<[](Component *) -> const PortMap * { return nullptr; }>(this);
    publishPeerPort("$extra_control_port", extraControl);
}

Component::~Component()
{
    for (auto *child : children)
        delete child;
}

void Component::addChild(Component *child)
{
    children.push_back(child);
    child->setParent(this);
    connectPorts(childControl, child->findPort("$control"));
}

void Component::removeChild(Component *child)
{
    std::erase(children, child);
    childControl.disconnectFrom(child->findPort("$control"));
}

bool Component::publishPeerPort(const std::string &name, Port &port)
{
    if (!ports.try_emplace(name, &port).second)
        std::cout << "publishPeerPort(" << name << ", " << port.getHierarchicalName() << " @" << &port
                  << ") : a port with that name already exists!" << std::endl;
    if (!dynamic_cast<NullPort *>(&port)) { // which the whole process shares
        port.setName(name);
        port.setParent(this);
    }
    return true;
}

bool Component::publishPeerPortIndexed(const std::string &name, Port &port, std::uint32_t index)
{
    return publishPeerPort(indexedName(name, index), port);
}

Port *Component::unpublishPort(const std::string &name)
{
    auto entry = ports.extract(name);
    return entry ? entry.mapped() : nullptr;
}

Port *Component::findPortIfExists(const std::string &name) const
{
    auto found = ports.find(name);
    return found == ports.end() ? nullptr : found->second;
}

// Lists ports, in one line for each name: interrupt controllers have thousands of numbered ports, most of them for cores that don't exist.
static std::string describe(const std::map<std::string, Port *> &ports)
{
    std::map<std::pair<std::string, std::string>, std::set<std::uint32_t>> rows; // the ports' numbers, by name and type
    for (const auto &[name, port] : ports) {
        if (dynamic_cast<const NullPort *>(port))
            continue;
        const std::size_t bracket = name.find('[');
        auto &numbers = rows[{name.substr(0, bracket), port->getTypeName()}];
        if (bracket != std::string::npos)
            numbers.insert(static_cast<std::uint32_t>(std::strtoul(&name[bracket + 1], nullptr, 10)));
    }
    std::string text;
    for (const auto &[row, numbers] : rows) {
        text += '\t' + row.first;
        if (!numbers.empty())
            text += '[' + std::to_string(*numbers.begin()) + (numbers.size() > 1 ? ".." + std::to_string(*numbers.rbegin()) : "") + ']';
        text += '\t' + row.second + '\n';
    }
    return text;
}

// Reports a missing port, and returns one that can't be connected.
Port &Component::findPort(const std::string &name)
{
    if (auto *port = findPortIfExists(name))
        return *port;
    std::cout << "findPort() failed for '" << name << "' in " << hierarchicalName << " (" << getTypeName() << ")\n"
              << "Published ports are:\n"
              << describe(ports) << std::flush;
    return NullPort::instance();
}

void Component::registerOskiInterface(const std::string &suffix, zorvane::CAInterface *interface)
{
    oskiInterfaces.try_emplace(oskiKey(suffix), interface);
    if (auto *const traces = dynamic_cast<ComponentTrace *>(interface); traces && traces->getInstanceName().empty())
        traces->setInstanceName(hierarchicalName + (suffix.empty() ? "" : "." + suffix));
}

zorvane::CAInterface *Component::unregisterOskiInterface(const std::string &suffix)
{
    auto entry = oskiInterfaces.extract(oskiKey(suffix));
    return entry ? entry.mapped() : nullptr;
}

void Component::populateOskiMap(OskiMap &map, const std::string &prefix)
{
    OskiMap own;
    for (const auto &[key, interface] : oskiInterfaces)
        own.try_emplace(prefix + key, interface);
    if (!childControl.populateOskiMap.isUnconnected())
        childControl.populateOskiMap(own, getName().empty() ? prefix : prefix + getName() + ".");
    map.merge(own);
    const auto twin = std::ranges::find_if(own, [&](const auto &entry) { return map.at(entry.first) != entry.second; });
    if (twin != own.end())
        message("there are two components '" + twin->first + "': debuggers and checkpoints only find the first", Warning);
}

void Component::message(const std::string &text, int severity)
{
    if (!control.message.isUnconnected())
        return control.message(text, severity);

    static constexpr const char *prefixes[] = {"FATAL ERROR: ", "ERROR: ", "WARNING: ", "INFO: ", "DEBUG: "};
    std::cout << (severity >= Fatal && severity <= Debug ? prefixes[severity - Fatal] : "") << text << std::endl;
    if (severity == Fatal)
        std::abort();
}

void Component::messagef(int severity, const char *format, ...)
{
    zq::ZqPrintfHelper formatter;
    std::va_list arguments;
    va_start(arguments, format);
    formatter.vprintf(format, arguments);
    va_end(arguments);
    message(formatter.text(), severity);
}

std::ostream &Component::stream(Severity severity)
{
    auto &stream = streams[severity - Fatal];
    if (!stream)
        stream = std::make_unique<stream_t>(*this, severity);
    return *stream;
}

} // namespace kq
