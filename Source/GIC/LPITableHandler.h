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

// The messages of devices (LPIs) that are pending for a core. Software describes each message in a table in memory: whether it is
// enabled, and its priority. A second table has a pending bit for each message. It is read when software enables messages, and
// written back when they are disabled or the redistributor goes to sleep; without caches, at each change.
class LPITableHandler {
public:
    LPITableHandler(ControllerTables &memory, const Configuration &configuration, const UnitMonitor &monitor)
        : memory(memory)
        , configuration(configuration)
        , monitor(monitor)
    {
    }

    // Called when memory refuses an access for a message.
    std::function<void(SoftwareError error, std::uint32_t id)> report = [](SoftwareError, std::uint32_t) {};

    void reset();
    void serialize(cp::SerializationInterface &serializer);

    bool isEnabled() const { return enabled; }
    void setEnabled(bool on);

    // GICR_PROPBASER and GICR_PENDBASER, and the bus attributes that follow from them
    std::uint64_t getPropertiesTable() const { return propertiesTable; }
    void setPropertiesTable(std::uint64_t value, const qx::MemoryAttributes &attributes);
    std::uint64_t getPendingTable() const { return pendingTable; }
    void setPendingTable(std::uint64_t value, const qx::MemoryAttributes &attributes);

    bool isInRange(std::uint32_t id) const { return id >= firstMessage && id < 1u << idBits(); }
    void setPending(std::uint32_t id, bool value);
    bool isPending(std::uint32_t id) const;
    std::vector<std::uint32_t> allPending() const;
    // Memory says which messages are pending while they are off or the redistributor sleeps. setEnabled() reads that, too.
    void readPendingTable();
    void writeBack();
    // Writes a message's pending bit when software invalidates what is cached of the message. Without caches, memory has it already.
    void writeBack(std::uint32_t id);

    struct Properties {
        bool isEnabled = false;
        std::uint8_t priority = 0;
    };
    Properties readProperties(std::uint32_t id);
    // Reads them in memory, whatever is cached.
    Properties readMemory(std::uint32_t id) { return split(loadProperties(id)); }
    // Software has changed the message's properties in memory. Trace tools are told of it if isTraced is set.
    void reloadProperties(std::uint32_t id, bool isTraced);
    void forgetAllProperties() { known.clear(); }

private:
    static Properties split(std::uint8_t value) { return {(value & 1) != 0, static_cast<std::uint8_t>(value & 0xFC)}; }
    unsigned idBits() const;
    std::uint8_t loadProperties(std::uint32_t id);
    void writePendingByte(std::uint32_t byte, std::uint8_t value) const;
    void reportUnreachablePendingTable(bool isRead, std::uint32_t byte) const;

    ControllerTables &memory;
    const Configuration &configuration;
    const UnitMonitor &monitor;
    bool enabled = false;
    std::uint64_t propertiesTable = 0, pendingTable = 0; // the registers
    qx::MemoryAttributes propertiesAttributes = ControllerTables::usual, pendingAttributes = ControllerTables::usual;
    std::map<std::uint32_t, std::uint8_t> pending; // bytes of the table of pending bits that aren't 0 or have been written, by their offset
    std::map<std::uint32_t, std::uint8_t> known; // cached properties of messages
};

}
