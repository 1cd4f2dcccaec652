#pragma once

#include "Framework/EventSource.h"

class CoreFeatures;

// What a core's memory system reports to trace tools whether it has an MMU or not.
struct MemoryTraceSources {
    MemoryTraceSources(const CoreFeatures &features, const bool &isBigEndian);

    void publish(kq::ComponentTrace &registry);

    // Also tells tools that come late which byte order the core has now.
    class EndiannessSource final : public kq::EventSourceBase {
    public:
        explicit EndiannessSource(const bool &isBigEndian);

    private:
        Vrex::v1::TraceStatus dumpStateForClass(kq::KQEventClass &eventClass, Vrex::v1::EventClass::Callback *callback, void *user) override;

        const bool &isBigEndian;
    };

    kq::EventSourceBase contextId;
    EndiannessSource endianness;
    kq::EventSourceBase asynchronousFault, flushBegins, flushEnds;
};
