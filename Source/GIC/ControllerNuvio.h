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

// Shows the registers of an interrupt controller to clients of the host's message connection, and sends them an event for each
// access. Registers have the same numbers as in the view for debuggers.
class ControllerNuvio {
public:
    struct Unit {
        std::string group;  // name of the register group in the debuggers' view
        std::string events; // prefix of the events' names
        UnitMonitor *monitor;
        // Where each core has its own copy of registers: the name of the core whose copy this requester accesses. Null for other units.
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
        Accesses *accesses; // null if no events are sent for the register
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

    const Register &registerOf(std::uint64_t id);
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
    std::vector<std::unique_ptr<Accesses>> accesses; // one for each unit
    nuvio::r0master::NuvioInstanceEvent events;
};

}
