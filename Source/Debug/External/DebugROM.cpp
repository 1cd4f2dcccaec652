/*
 * Fills a table of debug units from parameters and puts it behind a bus slave. Reads and writes
 * reach the table as a window, and the requester follows from a signal or from the user flags of
 * the access.
 */
#include "Debug/External/DebugROM.h"

#include "Framework/ParameterMap.h"

DebugROM::DebugROM(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters)
    : Component(instanceName, context)
    , slave(instanceName + ":debug_rom_bus_slave", context, 0x1000, 3)
    , table(DebugRomTable::Identity::read(parameters.isOn("class_9_rom"), parameters))
{
    constexpr unsigned maxEntries = 64;
    for (unsigned number = 0; number < maxEntries; ++number) {
        const std::uint64_t entry = parameters.getUint64("entry_" + std::to_string(number));
        if (!entry) // the first parameter that is 0 ends the table
            break;
        // Entries are taken as signed: 0xFFFFFFFFFFFFF000 is added as -0x1000.
        table.add(static_cast<std::int64_t>(entry), true);
    }
    publishPeerPort("qxbus_s", slave.findPort("qxbus_s"));
    publishPeerPort("paddrdbg31", outside);
    kq::connectPorts(slave.findPort("device"), device);
    device.read.addBehaviour<&DebugROM::read>(this);
    device.debugRead.addBehaviour<&DebugROM::read>(this);
    device.write.addBehaviour<&DebugROM::write>(this);
    device.debugWrite.addBehaviour<&DebugROM::write>(this);
    // The level is stored when it changes, because accesses arrive separately and look it up then.
    outside.setValue.addBehaviour<&DebugROM::onOutside>(this);
}
