#pragma once

#include "Bus/TestMaster.h"
#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Framework/ParameterMap.h"
#include "Guest/BusWatcher.h"
#include "Host/Machine.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <memory>

// A monitor of exclusive accesses that belongs to the platform. It has room for a single reservation, and lies between memory and two masters:
// the data side of a machine's core, and another one.
struct PlatformMonitor {
    explicit PlatformMonitor(host::Machine &machine)
    {
        kq::ParameterMap parameters = completeParameters(kind, "QXBusExclusiveMonitor", {{"number_of_monitors", "1"}}, "monitor");
        component = kind.create(machine.getModel().getSimulationContext(), "monitor", parameters);
        CoreMemory &memory = *machine.getCore().getState().memory;
        rest = std::make_unique<BusWatcher>(memory, [](const BusWatcher::Read &) {});
        memory.getBusPort(true)->disconnectAll();
        memory.getBusPort(true)->connectTo(component->findPort("qxbus_s"));
        component->findPort("qxbus_m").connectTo(rest->bus);
        other = std::make_unique<qx::TestMaster>(component->findPort("qxbus_s"));
    }

    const TargetInfoRegistryObject &kind = *TargetInfoRegistry::findByName("QXBusExclusiveMonitor");
    std::unique_ptr<kq::Component> component;
    std::unique_ptr<BusWatcher> rest;
    std::unique_ptr<qx::TestMaster> other;
};
