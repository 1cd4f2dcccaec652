/*
 * Defines a bus logger and an exclusive monitor that can be created by name from a parameter map
 * and inspected by a debugger. getBusUnits() holds the table that ties each unit's name to its
 * parameter rows and to the function that creates it. While a component is being built, it looks
 * up its own entry there through partOf() to describe itself, so the names in the table and in the
 * constructors have to agree. The monitor also offers registers for its reservations and a
 * checkpoint interface.
 */
#include "Debug/BusUnits.h"

#include "Bus/QXBusExclusiveMonitor.h"
#include "Debug/Checkpoint/CheckpointVector.h"
#include "Debug/Checkpoint/SavedParameters.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"
#include "Registry/ParameterRow.h"
#include "Registry/TargetInfoPeripheral.h"

#include <algorithm>

// The units that platforms can put between their masters and memory, each with its parameters and its debug interface.

namespace {

using zorvane::OskiAccess;

constexpr ParameterRow ofLogger[] = {
    flag("trace_snoops", false, "Enable tracing of ACE snoop requests"),
    flag("trace_debug", false, "Enable tracing of debug transactions"),
};

constexpr ParameterRow ofMonitor[] = {
    flag("enable_component", true, "Enable component"),
    number("number_of_monitors", 8, 1, 0xFFFFFFFF, "Number of monitors"),
    number("log2_granule_size", 0, 0, 11, "log2 of address granule size"),
    flag("match_access_width", false, "Fail STREX if not the same access width as LDREX"),
    flag("monitor_non_excl_stores", false, "Monitor non-exclusive stores from the same master"),
    flag("exclusive_monitor_clear_on_atomic_from_same_master", true, "Monitor atomics from the same master"),
    flag("match_secure_state", true, "Treat the secure state like an address bit"),
    number("shareability_domain", 3, 0, 3, "Maximum shareability domain of interest, transactions outside of the domain will pass through un-monitored "
                                           "(0-non-shared, 1-inner, 2-outer, 3-system)"),
    flag("apply_access_width_criteria_to_non_excl_stores", true, "Apply the given exclusive store width matching criteria to non-exclusive stores"),
    flag("clear_on_strex_address_mismatch", true, "Whether monitor is cleared when strex fails due to address mismatch"),
    number("monitor_access_level", 0, 0, 2, "0: Monitor all accesses, 1: Monitor all accesses except WriteBack, 2: Only monitor accesses with memory type NonCacheable or Device"),
};

// Shows each reservation of the monitor as a group of five read-only registers, whose values are
// fetched from the monitor at each read. The monitor is held by reference and the read function
// captures this, so the view must stay where it was built and must not outlive the monitor. In
// MonitorComponent the view is a member and the monitor its base, which is destroyed later.
class ReservationView final : public kq::OskiBase {
public:
    explicit ReservationView(qx::QXBusExclusiveMonitor &monitor)
        : OskiBase(monitor.getHierarchicalName(), monitor.getSimulationContext() ? monitor.getSimulationContext()->getHostComponent() : nullptr, monitor.getTraces())
        , monitor(monitor)
    {
        zorvane::copyText(features.targetName, "QXBusExclusiveMonitor");
        zorvane::copyText(features.targetVersion, quorinVersion);
        const auto functions = std::make_shared<RegisterFunctions>(RegisterFunctions{.read = [this](std::uint32_t id, std::uint64_t *value) { return read(id, *value); }});
        for (std::uint32_t number = 0; number < monitor.getReservations().size(); ++number) {
            const auto add = [&](Word word, const char *name, std::uint32_t width, const char *description) {
                // Ids run on from one reservation to the next, Words apiece, so that read() can
                // split them again. The address of reservation 2 gets 2 * 5 + 2 = 12, and read()
                // gets back 12 / 5 = 2 and 12 % 5 = 2. The names repeat for each reservation; the
                // group tells them apart.
                return AddRegister({.name = name, .description = description, .groups = "GLOBAL_MONITOR_" + std::to_string(number), .id = number * Words + word, .width = width,
                                    .access = OskiAccess::ReadOnly, .functions = functions});
            };
            add(MasterId, "GLOBAL_MONITOR_MASTER_ID", 64, "Global monitor master id");
            AddRegisterField(add(State, "GLOBAL_MONITOR_STATE", 1, "Global monitor state"), {"STATE", "", 0, 1, "Open,Exclusive"});
            add(Address, "GLOBAL_MONITOR_ADDRESS", 64, "Global monitor address");
            AddRegisterField(add(Security, "GLOBAL_MONITOR_SECURE_STATE", 1, "Global monitor Secure state"), {"NS", "Global monitor secure state", 0, 1, "Secure,Non Secure"});
            add(Extent, "GLOBAL_MONITOR_EXTENT", 12, "Global monitor extent in bytes");
        }
    }

private:
    // The order must match the array in read(), which these values index. Words stays last because
    // it then equals the number of registers per reservation.
    enum Word : std::uint32_t { MasterId, State, Address, Security, Extent, Words };

    Status read(std::uint32_t id, std::uint64_t &value) const
    {
        const auto &reservation = monitor.getReservations()[id / Words];
        // Security shows only bit 0 of the space, where 1 stands for Non Secure. The extent is the
        // monitor's granule size, the same for each reservation whether it is held or not.
        const std::uint64_t values[] = {reservation.masterId, reservation.isHeld, reservation.address, reservation.space & 1u, monitor.granuleSize()};
        value = values[id % Words];
        return zorvane::OskiStatusOk;
    }

    qx::QXBusExclusiveMonitor &monitor;
};

// What debuggers are told about a unit: its description and its parameters.
ModelPart partOf(const char *name)
{
    // The search result is used directly, so the name must be one of the entries in getBusUnits().
    return std::ranges::find(getBusUnits(), name, &TargetInfoPeripheral::getBaseName)->getParts(name, 0).front();
}

class MonitorComponent final : public qx::QXBusExclusiveMonitor {
public:
    MonitorComponent(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &given)
        : QXBusExclusiveMonitor(instanceName, context, given)
        , parameters(comparableOf(given))
        , savedParameters(parameters)
        , view(*this)
        , shownParameters(ofMonitor, given, view.getComponentPort(), *this)
        , checkpoint(view)
    {
        view.describe(partOf("QXBusExclusiveMonitor"));
        checkpoint.add(*this, nullptr, &savedParameters);
        view.registerInterface("CheckpointInterface0", 0, &checkpoint);
        registerOskiInterface("", &view);
        control.populateOskiMap.addBehaviour<&MonitorComponent::populateOskiMap>(this);
    }

private:
    // A checkpoint fits a unit with more or fewer monitors.
    static kq::ParameterMap comparableOf(kq::ParameterMap parameters)
    {
        // Only this copy loses the entry. The parameters shown to debuggers come from the map as
        // given and still include the number of monitors.
        parameters.erase("number_of_monitors");
        return parameters;
    }

    // Members are initialised in the order of these declarations: savedParameters takes
    // parameters, shownParameters needs the port of view, and checkpoint needs view itself.
    const kq::ParameterMap parameters;
    SavedParameters savedParameters;
    ReservationView view;
    kq::ComponentRuntimeParameters shownParameters;
    CheckpointVector checkpoint;
};

}

// The logger is the base of the component that holds this view, so it is complete when asked for
// its name, context and traces. Without a simulation context there is no host component to pass
// on.
LoggerComponent::View::View(QXBusLogger &logger)
    : OskiBase(logger.getHierarchicalName(), logger.getSimulationContext() ? logger.getSimulationContext()->getHostComponent() : nullptr, logger.getTraceRegistry())
{
    zorvane::copyText(features.targetName, "QXBusLogger");
    zorvane::copyText(features.targetVersion, quorinVersion);
    describe(partOf("QXBusLogger"));
}

LoggerComponent::LoggerComponent(const std::string &instanceName, kq::SimulationContext *context)
    : LoggerComponent(instanceName, context, {{"trace_snoops", "0"}, {"trace_debug", "0"}})
{
}

// The base takes the flag for debug transactions before the one for snoops, the reverse of the
// order in ofLogger. Both are bool, so a swap would compile and exchange the two traces.
LoggerComponent::LoggerComponent(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &given)
    : QXBusLogger(instanceName, context, {given.getBool("trace_debug"), given.getBool("trace_snoops")})
    , view(*this)
    , parameters(ofLogger, given, view.getComponentPort(), *this)
{
    // The view replaces what is registered under this name, hence the removal before the
    // registration.
    unregisterOskiInterface("");
    registerOskiInterface("", &view);
}

std::span<const TargetInfoPeripheral> getBusUnits()
{
    using Component = std::unique_ptr<kq::Component>;
    // Built at the first call and kept until the program ends, so the returned span stays valid
    // for callers that hold on to it.
    static const TargetInfoPeripheral units[] = {
        TargetInfoPeripheral({"QXBusLogger", "Bus Logger", ofLogger, {}, [](kq::SimulationContext *context, const std::string &name, const kq::ParameterMap &parameters) -> Component {
            return std::make_unique<LoggerComponent>(name, context, parameters);
        }, "Bus", "unreleased"}),
        TargetInfoPeripheral({"QXBusExclusiveMonitor", "Global exclusive monitor", ofMonitor, {}, [](kq::SimulationContext *context, const std::string &name, const kq::ParameterMap &parameters) -> Component {
            return std::make_unique<MonitorComponent>(name, context, parameters);
        }, "Bus", "unreleased"}),
    };
    return units;
}
