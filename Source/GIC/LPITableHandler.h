#pragma once

#include "Bus/TransactionAttributes.h"
#include "Core/Interrupts/Interrupt.h"
#include "GIC/ControllerTables.h"

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

struct Configuration;
enum class SoftwareError : std::uint8_t;
class UnitMonitor;

// Messages of devices (LPIs) that wait for a core. Software describes each one in a table in memory: whether it is on, and
// its priority. Another table has a bit for each: which ones wait. Both are read when the messages are switched on; the
// second one is written back when somebody else may want to know.
class LPITableHandler {
public:
    LPITableHandler(ControllerTables &memory, const Configuration &configuration, const UnitMonitor &monitor)
        : memory(memory)
        , configuration(configuration)
        , monitor(monitor)
    {
    }

    // Memory has refused an access for this message.
    std::function<void(SoftwareError error, std::uint32_t id)> report = [](SoftwareError, std::uint32_t) {};

    void reset();
    void serialize(cp::SerializationInterface &serializer);

    bool isEnabled() const { return enabled; }
    void setEnabled(bool on);

    // GICR_PROPBASER and GICR_PENDBASER, with the attributes for the bus
    std::uint64_t getProperties() const { return properties; }
    void setProperties(std::uint64_t value, const qx::MemoryAttributes &attributes);
    std::uint64_t getPendingTable() const { return pendingTable; }
    void setPendingTable(std::uint64_t value, const qx::MemoryAttributes &attributes);

    bool isInRange(std::uint32_t id) const { return id >= firstMessage && id < 1u << idBits(); }
    void setPending(std::uint32_t id, bool value);
    bool isPending(std::uint32_t id) const;
    std::vector<std::uint32_t> allPending() const;
    void readPendingTable();
    void writeBack();

    struct Properties {
        bool isEnabled = false;
        std::uint8_t priority = 0;
    };
    Properties readProperties(std::uint32_t id);
    // Software has changed them.
    void reloadProperties(std::uint32_t id);
    void forgetAllProperties() { known.clear(); }

private:
    unsigned idBits() const;
    std::uint8_t loadProperties(std::uint32_t id);
    void tellOfPendingTable(bool isRead, std::uint32_t byte) const;

    ControllerTables &memory;
    const Configuration &configuration;
    const UnitMonitor &monitor;
    bool enabled = false;
    std::uint64_t properties = 0, pendingTable = 0;
    qx::MemoryAttributes propertiesAttributes = ControllerTables::usual, pendingAttributes = ControllerTables::usual;
    std::map<std::uint32_t, std::uint8_t> pending; // bytes of the table that aren't 0, and those that were written, by their number
    std::map<std::uint32_t, std::uint8_t> known; // properties, by interrupt
};

}
