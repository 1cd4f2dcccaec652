#pragma once

#include "Framework/EventSource.h"

#include <cstdint>

namespace kq {
class ComponentTrace;
}

// Hidden trace sources of the instruction side, for developers of the simulator.
struct CodeTraceSources {
    CodeTraceSources();

    void publish(kq::ComponentTrace &registry);

    enum Reason : std::uint32_t { CodeGivenUp = 0, AccessWithdrawn = 3, AccessObserved = 5 };

    kq::EventSourceBase entryFound, fetched, withdrawnFromPage, withdrawn, watchBegins, lines, accessGranted;
};
