#pragma once

#include "Debug/CacheParameters.h"
#include "Debug/TLBView.h"
#include "Framework/Component.h"

#include <functional>
#include <string>
#include <vector>

struct CacheDescriptor;

// What masters have reserved for exclusive accesses, one after the other
using Reservations = std::vector<std::function<cache::Cache::Reservation()>>;

// Registers for them, a group for each. Both must outlive the view's use.
void addReservationRegisters(kq::OskiBase &view, const Reservations &reservations, std::uint32_t lineLength);

// Stands in for the view of a core's data cache while the state of caches isn't modelled: debuggers find the reservations there.
class MonitorView final : private NoTraces, public kq::OskiBase {
public:
    // Joins the component's views under its own name there.
    MonitorView(kq::Component &component, const std::string &name, Reservations reservations, const CacheDescriptor &cache, CacheParameters::Kind kind, CacheSwitch &processor);
    // Leaves them; a debugger may still look at it.
    void leave() { component.unregisterOskiInterface(name); }

private:
    kq::Component &component;
    const std::string name;
    const Reservations reservations;
    CacheParameters parameters;
};
