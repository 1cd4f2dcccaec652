#pragma once

#include "Core/Interrupts/AccessMonitor.h"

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

// Follows what a unit does, for trace tools, and the accesses to its registers.
class UnitMonitor final : public AccessMonitor {
public:
    explicit UnitMonitor(const char *unit = "", bool hasStatus = false)
        : AccessMonitor(unit, StatusRecorder(hasStatus))
    {
        registerChanged = [this](std::uint32_t value, const std::string &name) { fire(UnitEvent::RegisterUpdated, value, name); };
    }
    UnitMonitor(const UnitMonitor &) = delete;
    UnitMonitor &operator=(const UnitMonitor &) = delete;

    qx::FrameObserver *next = nullptr; // hears of accesses, too
    // An access has been to a register that there isn't, or that doesn't allow it.
    bool hasRefused = false;
    // The unit does nothing that others would hear of: a test has it forget its state.
    bool isSilent = false;

    template <class... Values>
    void fire(UnitEvent event, const Values &...values) const
    {
        if (kq::EventSourceBase *const source = events[static_cast<unsigned>(event)]; source && !isSilent)
            source->fire(values...);
    }

    // Before costly values are gathered
    bool isWanted(UnitEvent event) const { return events[static_cast<unsigned>(event)] && events[static_cast<unsigned>(event)]->isActive(); }

    // Adds sources for the events from the first one up to the end.
    void publishEvents(kq::ComponentTrace &registry, UnitEvent first, UnitEvent end);

    void onAccess(const qx::FrameEvent &event) override;
    bool comparesValues() const override;

private:
    std::array<kq::EventSourceBase *, static_cast<unsigned>(UnitEvent::Count)> events{}; // the registry's
};

}
