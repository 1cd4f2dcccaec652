#pragma once

#include "Core/Interrupts/StatusRecorder.h"
#include "Framework/EventSource.h"

#include <array>
#include <functional>
#include <string>

namespace kq {
class ComponentTrace;
}

namespace GICv3 {

// Follows the accesses to a unit's registers: for trace tools, and for software as far as the unit has a status register.
class AccessMonitor : public qx::FrameObserver {
public:
    // The unit's name is what its registers begin with.
    AccessMonitor(const char *unit, const StatusRecorder &status)
        : status(status)
        , unit(unit)
    {
    }

    StatusRecorder status;
    void resetStatus();
    // The status register has another value, and nobody has written it.
    std::function<void(std::uint32_t value, const std::string &name)> registerChanged = [](std::uint32_t, const std::string &) {};

    // Adds trace sources, whose names begin with the prefix. Of some registers, each core has its own.
    using AffinityOf = std::function<std::uint32_t(std::uint32_t requester)>;
    void publish(kq::ComponentTrace &registry, const std::string &prefix, AffinityOf affinityOf = {});

    void onAccess(const qx::FrameEvent &event) override;
    // To a register that takes messages of any length
    void onPortWrite(std::uint32_t offset, std::uint8_t firstByte, bool isNonSecure, const char *reg) const;
    bool comparesValues() const override;

private:
    enum Source { Read, Write, Read64, Write64, WritePort, ReadWriteOnly, WriteReadOnly, ReadReserved, WriteReserved, ReadIgnored, WriteIgnored, sourceCount };
    struct Row;
    static const std::array<Row, sourceCount> rows;

    void traceAccess(const qx::FrameEvent &event);
    void tellStatus(std::uint8_t security) const;

    const std::string unit;
    std::array<kq::EventSourceBase *, sourceCount> sources{}; // the registry's
    AffinityOf affinityOf;
};

}
