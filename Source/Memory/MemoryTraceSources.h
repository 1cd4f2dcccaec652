#pragma once

#include "Framework/EventSource.h"

class CoreFeatures;

// What a core's memory system reports to trace tools whether it has an MMU or not.
struct MemoryTraceSources {
    explicit MemoryTraceSources(const CoreFeatures &features);

    void publish(kq::ComponentTrace &registry);

    kq::EventSourceBase contextId, endianness, asynchronousFault, flushBegins, flushEnds;
};
