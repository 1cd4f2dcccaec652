#pragma once

#include "Core/State/EventCounts.h"

#include <cstdint>

struct CoreFeatures;

// An event that performance monitors can count, with the number by which software selects it. Its count is that of everything in the set
// `plus`, less that of everything in `minus`.
struct PerformanceEvent {
    std::uint16_t number;
    const char *name;
    EventSet plus;
    EventSet minus = 0;
    bool (*isPresent)(const CoreFeatures &) = nullptr; // null: on every core with monitors
};

class CoreState;

// Null when the core doesn't have the event.
const PerformanceEvent *findPerformanceEvent(std::uint32_t number, const CoreFeatures &features);

// Makes the core count the event from now on.
void askFor(const PerformanceEvent &event, CoreState &core);
// Whether it is the refill of a TLB. Monitors tell the core's memory (VMSA::setTlbSizeSeen) while they count that.
bool isTlbRefill(const PerformanceEvent &event);
// How often it has happened since the core started.
std::uint64_t countOf(const PerformanceEvent &event, const CoreState &core);

// Which of 64 events, from a number on, the core has: a bit for each, as in identification registers.
std::uint64_t presentPerformanceEvents(std::uint32_t first, const CoreFeatures &features);
