#pragma once

#include "Framework/EventSource.h"

#include <cstdint>

namespace kq {
class ComponentTrace;
}

// What the instruction side tells those who look for errors in it: hidden sources.
struct CodeTraceSources {
    CodeTraceSources();

    void publish(kq::ComponentTrace &registry);

    enum Reason : std::uint32_t { CodeGivenUp = 0, AccessWithdrawn = 3, AccessObserved = 5 };

    kq::EventSourceBase entryFound, fetched, withdrawnFromPage, withdrawn, watchBegins, lines, accessGranted;
};
