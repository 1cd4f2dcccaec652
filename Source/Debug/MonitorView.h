#pragma once

#include "Debug/CacheParameters.h"
#include "Debug/TLBView.h"
#include "Framework/Component.h"

#include <functional>
#include <string>
#include <vector>

struct CacheDescriptor;

// The reservations of masters for exclusive accesses, in the order of the masters
using Reservations = std::vector<std::function<cache::Cache::Reservation()>>;

// Adds registers for the reservations, with a group for each. The reservations must outlive the view's use.
void addReservationRegisters(kq::OskiBase &view, const Reservations &reservations, std::uint32_t lineLength);

// Stands in for the view of a core's data cache while the state of caches isn't modelled: debuggers find the reservations here.
class MonitorView final : private NoTraces, public kq::OskiBase {
public:
    // Registers itself under this name among the component's debug interfaces.
    MonitorView(kq::Component &component, const std::string &name, Reservations reservations, const CacheDescriptor &cache, CacheParameters::Kind kind, CacheSwitch &processor);
    // Unregisters itself; a debugger that has the interface already may still use it.
    void leave() { component.unregisterOskiInterface(name); }

private:
    kq::Component &component;
    const std::string name;
    const Reservations reservations;
    CacheParameters parameters;
};
