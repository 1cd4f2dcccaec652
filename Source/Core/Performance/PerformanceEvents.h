#pragma once

#include "Core/State/EventCounts.h"

#include <cstdint>

struct CoreFeatures;

// An event that performance monitors count, by the number that software gives: what has happened that is in the first
// set, less what is in the second.
struct PerformanceEvent {
    std::uint16_t number;
    const char *name;
    std::uint32_t plus;
    std::uint32_t minus = 0;
    bool (*isPresent)(const CoreFeatures &) = nullptr; // null: on every core with monitors
};

// Null when the core doesn't count it.
const PerformanceEvent *findPerformanceEvent(std::uint32_t number, const CoreFeatures &features);

// A bit for each of the 64 events from a number on that the core counts: what identification registers tell.
std::uint64_t presentPerformanceEvents(std::uint32_t first, const CoreFeatures &features);
