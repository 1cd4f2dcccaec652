/*
 * Shows debuggers the reservations of masters for exclusive accesses as read-only registers.
 * Nothing is copied when they are set up: one shared read function works out from a register's id
 * which reservation and which property is meant, and asks for the reservation at each read.
 * MonitorView builds such a view, adds these registers to it and only then registers itself with
 * its component.
 */
#include "Debug/MonitorView.h"

#include "Features/CoreCacheConfiguration.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"

#include <utility>

using zorvane::OskiAccess;

void addReservationRegisters(kq::OskiBase &view, const Reservations &reservations, std::uint32_t lineLength)
{
    enum Word : std::uint32_t { MasterId, State, Address, Security, Extent, Space, Words };
    const auto functions = std::make_shared<kq::OskiBase::RegisterFunctions>(kq::OskiBase::RegisterFunctions{.read = [&reservations, lineLength](std::uint32_t id, std::uint64_t *value) {
        // Undoes the numbering of ids in the loop below: id 15 is 2 * 6 + 3, so it means
        // reservation 2 and its Security.
        const auto [masterId, address, isHeld] = reservations[id / Words]();
        // The order has to be that of Word, whose values are the indices. The extent is 0 while
        // nothing is held.
        const std::uint64_t values[Words] = {masterId, isHeld, address.alignedTo(lineLength).address(), address.isNonSecure(), isHeld ? lineLength : 0, address.space()};
        *value = values[id % Words];
        return zorvane::OskiStatusOk;
    }});
    for (std::uint32_t number = 0; number < reservations.size(); ++number) {
        const auto add = [&](Word word, const char *name, std::uint32_t width, const char *description) {
            return view.AddRegister({.name = name, .description = description, .groups = "GLOBAL_MONITOR_" + std::to_string(number), .id = number * Words + word,
                                     .width = width, .access = OskiAccess::ReadOnly, .functions = functions});
        };
        add(MasterId, "GLOBAL_MONITOR_MASTER_ID", 64, "Global monitor master id");
        view.AddRegisterField(add(State, "GLOBAL_MONITOR_STATE", 1, "Global monitor state"), {"STATE", "Global monitor state", 0, 1, "Open,Exclusive"});
        add(Address, "GLOBAL_MONITOR_ADDRESS", 64, "Global monitor address");
        view.AddRegisterField(add(Security, "GLOBAL_MONITOR_SECURE_STATE", 1, "Global monitor Secure state"), {"NS", "Global monitor secure state", 0, 1, "Secure,Non Secure"});
        add(Extent, "GLOBAL_MONITOR_EXTENT", 11, "Global monitor extent in bytes");
        view.AddRegisterField(add(Space, "GLOBAL_MONITOR_PAS_STATE", 2, "Global monitor PAS state"), {"PAS", "Global monitor PAS state", 0, 2, "Secure,Non Secure,Root,Realm"});
    }
}

MonitorView::MonitorView(kq::Component &component, const std::string &name, Reservations reservations, const CacheDescriptor &cache, CacheParameters::Kind kind,
                         CacheSwitch &processor)
    : NoTraces(name)
    , OskiBase(component.getHierarchicalName() + "." + name, component.getSimulationContext() ? component.getSimulationContext()->getHostComponent() : nullptr, traces)
    , component(component)
    , name(name)
    , reservations(std::move(reservations))
    , parameters(component, cache.geometry(), cache.latencies, kind, getComponentPort(), &processor)
{
    zorvane::copyText(features.targetName, name.c_str());
    zorvane::copyText(features.targetVersion, quorinVersion);
    describe(CacheParameters::describe(kind));
    // The read function keeps a reference, so it gets the member: the parameter of the same name
    // has been moved from, and is gone after the constructor.
    addReservationRegisters(*this, this->reservations, cache.geometry().lineLength);
    component.registerOskiInterface(name, this);
}
