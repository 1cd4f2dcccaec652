#pragma once

#include "Core/Interrupts/StatusRecorder.h"
#include "Framework/EventSource.h"

#include <array>
#include <bit>
#include <functional>
#include <string>

namespace GICv3 {

// What units tell trace tools beside accesses to their registers, unit by unit
enum class UnitEvent : std::uint16_t {
#define EVENT(id, ...) id,
#include "GIC/UnitEvents.inc"
#undef EVENT
    Count,
};

// Follows what a unit does, for trace tools, and the accesses to its registers also for software (STATUSR).
class UnitMonitor final : public qx::FrameObserver {
public:
    explicit UnitMonitor(bool hasStatus = false)
        : status(hasStatus)
    {
    }

    StatusRecorder status;
    qx::FrameObserver *next = nullptr; // hears of accesses, too

    template <class... Values>
    void fire(UnitEvent event, const Values &...values) const
    {
        if (kq::EventSourceBase *const source = events[static_cast<unsigned>(event)])
            source->fire(values...);
    }

    // Before costly values are gathered
    bool isWanted(UnitEvent event) const { return events[static_cast<unsigned>(event)] && events[static_cast<unsigned>(event)]->isActive(); }

    // Adds sources for the events from the first one up to the end.
    void publishEvents(kq::ComponentTrace &registry, UnitEvent first, UnitEvent end);
    // Adds those for accesses, whose names begin with the prefix. Of some registers, each core has its own.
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

    std::array<kq::EventSourceBase *, sourceCount> sources{}; // the registry's, as are the others
    std::array<kq::EventSourceBase *, static_cast<unsigned>(UnitEvent::Count)> events{};
    AffinityOf affinityOf;
};

}
