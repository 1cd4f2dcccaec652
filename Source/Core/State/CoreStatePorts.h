#pragma once

#include "Framework/Signal.h"
#include "Framework/ValuePort.h"

// The signals by which a core shows its state to the platform, and exchanges events. The core component publishes them.
struct CoreStatePorts {
    kq::Signal inReset;
    kq::Signal standbyWfi;
    kq::Signal standbyWfe;
    // Connects all cores of a cluster. It is set while one of them signals an event.
    kq::Signal event;

    kq::ValuePort exceptionLevel;
    kq::Signal nonSecure;
    kq::Signal monitorMode;
};
