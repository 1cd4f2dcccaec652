#pragma once

#include "Core/Interrupts/Interrupt.h"
#include "Framework/EventSource.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace GICv3 {

enum class InterfaceEvent : std::uint8_t {
#define EVENT(id, ...) id,
#include "Core/Interrupts/InterfaceEvents.inc"
#undef EVENT
    Count,
};

// What a CPU interface tells trace tools, and which interrupts it handles at its active priorities.
class InterfaceTraces {
public:
    struct Handled {
        std::uint32_t id = 0;
        Group group = Group::Zero;
        std::uint8_t priority = 0;
    };

    // The interface does nothing that others would hear of: a test has it forget its state.
    bool isSilent = false;

    void publish(kq::ComponentTrace &registry);
    bool hears(InterfaceEvent event) const { return !isSilent && sources[index(event)] && sources[index(event)]->isActive(); }
    template <class... Values>
    void fire(InterfaceEvent event, const Values &...values) const
    {
        if (kq::EventSourceBase *const source = sources[index(event)].get(); source && !isSilent)
            source->fire(values...);
    }

    void forget();
    void took(const Handled &interrupt, bool isOnly);
    // The one that was taken last
    Handled latest() const { return handled.empty() ? Handled{} : handled.back(); }
    const std::vector<Handled> &all() const { return handled; }
    void restore(std::vector<Handled> interrupts) { handled = std::move(interrupts); }
    // The latest one has been ended, or else the one with that number.
    Handled ended(std::uint32_t id, bool isLatest);
    // That of one of so many priorities; none if software has activated that by itself.
    std::optional<Handled> dropped(Group group, unsigned first, unsigned count);
    // Software has ended it, but wants to deactivate it by itself.
    void waits(const Handled &interrupt) { waiting[interrupt.id] = interrupt.group; }
    // Its group, if it has been ended.
    std::optional<Group> deactivated(std::uint32_t id);

private:
    static constexpr unsigned index(InterfaceEvent event) { return static_cast<unsigned>(event); }

    std::array<std::unique_ptr<kq::EventSourceBase>, static_cast<unsigned>(InterfaceEvent::Count)> sources;
    std::vector<Handled> handled;
    std::map<std::uint32_t, Group> waiting;
};

}
