#pragma once

#include "Bus/RegisterFrame.h"
#include "Debug/Nuvio/NuvioInstanceEvent.h"

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace kq {
class SimulationContext;
}

namespace GICv3 {

class ControllerView;
class UnitMonitor;

// The registers of an interrupt controller for those who talk to it in messages, and events for each access to them. Numbers
// of registers are those of the view for debuggers.
class ControllerNuvio {
public:
    struct Unit {
        std::string group;  // in the view
        std::string events; // begins their names
        UnitMonitor *monitor;
        // Of registers that each core has for itself, whose is accessed; null where there are none
        std::function<std::string(std::uint32_t requester)> ownerOf = {};
    };

    // Null when the host offers no connection.
    static std::unique_ptr<ControllerNuvio> create(ControllerView &view, const std::string &instanceName, kq::SimulationContext *context, std::vector<Unit> units);
    ~ControllerNuvio();

private:
    using Arguments = nuvio::r0master::NuvioArguments;
    using Value = nuvio::r0master::NuvioValue;
    class Accesses;
    struct Register {
        std::uint64_t id;
        std::string name;
        Value description;
        bool isWide, canRead, canWrite;
        Accesses *accesses; // null where nobody follows them
    };
    struct Group {
        std::string name;
        std::vector<Register> registers;
    };

    ControllerNuvio(ControllerView &view, nuvio::r0master::NuvioConnectionInterface &connection, const std::string &name, std::vector<Unit> units);
    void add(const char *name, const char *description, std::vector<nuvio::r0master::NuvioFunction::Argument> arguments, const char *result,
             Value (ControllerNuvio::*function)(const Arguments &));
    const std::vector<Group> &listGroups();
    const Group &group(const Arguments &arguments);

    const Register *find(std::uint64_t id);
    std::uint64_t valueOf(std::uint64_t id, bool &isDone);
    Value getGroups(const Arguments &);
    Value getRegisters(const Arguments &arguments);
    Value getRegister(const Arguments &arguments);
    Value read(const Arguments &arguments);
    Value write(const Arguments &arguments);
    std::vector<nuvio::r0master::NuvioEventSource> listEvents();

    ControllerView &view;
    nuvio::r0master::NuvioInstance instance;
    std::once_flag listed;
    std::vector<Group> groups;
    std::map<std::uint64_t, const Register *> registers; // by number
    std::vector<std::unique_ptr<Accesses>> accesses; // of each unit
    nuvio::r0master::NuvioInstanceEvent events;
};

}
