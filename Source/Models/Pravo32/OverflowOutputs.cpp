#include "Models/Pravo32/OverflowOutputs.h"

#include "Core/Performance/PerformanceMonitors.h"
#include "Framework/Bits.h"
#include "Framework/SerializationInterface.h"

OverflowOutputs::OverflowOutputs(PerformanceMonitors &monitor)
    : monitor(monitor)
{
    monitor.onOverflow = [this](std::uint32_t counter) { overflowed(counter); };
    monitor.onAllSeen = [this] { allSeen(); };
}

void OverflowOutputs::changeSet(Output output, std::uint32_t counters, bool isAdding)
{
    counters &= monitor.allCounters();
    sets[output] = isAdding ? sets[output] | counters : sets[output] & ~counters;
    monitor.watchOverflows(allCounters());
}

std::uint32_t OverflowOutputs::allCounters() const
{
    std::uint32_t all = 0;
    for (const std::uint32_t set : sets)
        all |= set;
    return all;
}

void OverflowOutputs::overflowed(std::uint32_t counter)
{
    for (unsigned output = 0; output < ports.size(); ++output)
        ports[output].drive(hasBit(sets[output], counter));
}

void OverflowOutputs::allSeen()
{
    for (unsigned output = 0; output < ports.size(); ++output)
        if (sets[output])
            ports[output].drive(false);
}

void OverflowOutputs::serialize(cp::SerializationInterface &serializer)
{
    arrayField(serializer, "overflow_outputs", sets);
    monitor.restoreWatched(allCounters());
}
