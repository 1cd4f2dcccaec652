#pragma once

#include "Core/Interrupts/AccessMonitor.h"

#include <array>
#include <bit>
#include <functional>
#include <string>

namespace GICv3 {

// The trace events of all units, unit by unit
enum class UnitEvent : std::uint16_t {
#define EVENT(id, ...) id,
#include "GIC/UnitEvents.inc"
#undef EVENT
    Count,
};

// Reports what a unit does, and the accesses to its registers, to trace tools.
class UnitMonitor final : public AccessMonitor {
public:
    explicit UnitMonitor(const char *unit = "", bool hasStatus = false)
        : AccessMonitor(unit, InvalidAccessRecorder(hasStatus))
    {
        registerChanged = [this](std::uint32_t value, const std::string &name) { fire(UnitEvent::RegisterUpdated, value, name); };
    }
    UnitMonitor(const UnitMonitor &) = delete;
    UnitMonitor &operator=(const UnitMonitor &) = delete;

    qx::FrameObserver *next = nullptr; // another observer of accesses; null if there is none
    // Set when an access was refused: the register doesn't exist, or can't be read or written.
    bool hasRefused = false;
    // Set while the unit is reset only to test checkpoints: it fires no events then, and units that ask this drive no signals.
    bool isSilent = false;

    template <class... Values>
    void fire(UnitEvent event, const Values &...values) const
    {
        if (kq::EventSourceBase *const source = events[static_cast<unsigned>(event)]; source && !isSilent)
            source->fire(values...);
    }

    // Whether anybody follows the event. To be asked before costly values are gathered.
    bool isWanted(UnitEvent event) const { return events[static_cast<unsigned>(event)] && events[static_cast<unsigned>(event)]->isActive(); }

    // Adds trace sources for the events from first up to end, which isn't included.
    void publishEvents(kq::ComponentTrace &registry, UnitEvent first, UnitEvent end);

    void onAccess(const qx::FrameEvent &event) override;
    bool comparesValues() const override;

private:
    std::array<kq::EventSourceBase *, static_cast<unsigned>(UnitEvent::Count)> events{}; // owned by the registry
};

}
