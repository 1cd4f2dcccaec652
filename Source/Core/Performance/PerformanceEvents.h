#pragma once

#include "Core/State/EventCounts.h"

#include <cstdint>

struct CoreFeatures;

// An event that performance monitors count, by the number that software gives: what has happened that is in the first
// set, less what is in the second.
struct PerformanceEvent {
    std::uint16_t number;
    const char *name;
    EventSet plus;
    EventSet minus = 0;
    bool (*isPresent)(const CoreFeatures &) = nullptr; // null: on every core with monitors
};

class CoreState;

// Null when the core doesn't count it.
const PerformanceEvent *findPerformanceEvent(std::uint32_t number, const CoreFeatures &features);

// From now on the core notes when it happens.
void askFor(const PerformanceEvent &event, CoreState &core);
// How often it has happened since the core started.
std::uint64_t countOf(const PerformanceEvent &event, const CoreState &core);

// A bit for each of the 64 events from a number on that the core counts: what identification registers tell.
std::uint64_t presentPerformanceEvents(std::uint32_t first, const CoreFeatures &features);
