#pragma once

#include "Core/Interrupts/Interrupt.h"
#include "GIC/RegisterHalves.h"

#include <cstdint>
#include <set>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

class QXBusMaster;

// Messages of devices (LPIs) that wait for a core. Software describes each one in a table in memory: whether it is on, and
// its priority. Another table says which ones waited when the core's messages were switched on.
class LPITableHandler {
public:
    LPITableHandler(QXBusMaster &memory, unsigned idBits)
        : memory(memory)
        , maxIdBits(idBits)
    {
    }

    void reset();
    void serialize(cp::SerializationInterface &serializer);

    bool isEnabled() const { return enabled; }
    void enable();

    // GICR_PROPBASER and GICR_PENDBASER, by halves; they can't change while the messages are on.
    std::uint32_t readBase(unsigned half) const { return halfOf(properties, half); }
    void writeBase(std::uint32_t value, unsigned half);
    std::uint32_t readPendingBase(unsigned half) const;
    void writePendingBase(std::uint32_t value, unsigned half);

    bool isInRange(std::uint32_t id) const { return id >= firstMessage && id < 1u << idBits(); }
    void setPending(std::uint32_t id) { pending.insert(id); }
    void clearPending(std::uint32_t id) { pending.erase(id); }
    bool isPending(std::uint32_t id) const { return pending.contains(id); }
    const std::set<std::uint32_t> &allPending() const { return pending; }

    struct Properties {
        bool isEnabled = false;
        std::uint8_t priority = 0;
    };
    Properties readProperties(std::uint32_t id) const;

private:
    unsigned idBits() const;

    QXBusMaster &memory;
    const unsigned maxIdBits;
    bool enabled = false;
    std::uint64_t properties = 0, pendingTable = 0;
    std::set<std::uint32_t> pending;
};

}
