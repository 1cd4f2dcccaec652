#pragma once

#include "Core/Interrupts/InvalidAccessRecorder.h"
#include "Framework/EventSource.h"

#include <array>
#include <functional>
#include <string>

namespace kq {
class ComponentTrace;
}

namespace GICv3 {

// Watches the accesses to the registers of one unit of the interrupt controller, such as a distributor or a core's CPU interface. It reports
// them to trace tools, and records errors in the unit's status register, if there is one.
class AccessMonitor : public qx::FrameObserver {
public:
    // The unit's name is the prefix of its registers, such as "GICD".
    AccessMonitor(const char *unit, const InvalidAccessRecorder &status)
        : status(status)
        , unit(unit)
    {
    }

    InvalidAccessRecorder status;
    void resetStatus();
    // Called when the status register changes without being written.
    std::function<void(std::uint32_t value, const std::string &name)> registerChanged = [](std::uint32_t, const std::string &) {};

    // Adds trace sources, whose names begin with the prefix. affinityOf finds the core, for registers that each core has for itself.
    using AffinityOf = std::function<std::uint32_t(std::uint32_t requester)>;
    void publish(kq::ComponentTrace &registry, const std::string &prefix, AffinityOf affinityOf = {});

    void onAccess(const qx::FrameEvent &event) override;
    // A write to a register that takes messages of any length (GICD_DGIPORT)
    void onPortWrite(std::uint32_t offset, std::uint8_t firstByte, bool isNonSecure, const char *reg) const;
    bool comparesValues() const override; // whether registers are read back after writes, for trace tools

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
