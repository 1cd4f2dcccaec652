#pragma once

#include "Framework/Signal.h"
#include "Framework/ValuePort.h"

// The wires through which a core tells the platform how it is, and hears of events. The core component publishes them.
struct CoreStatePorts {
    kq::Signal inReset;
    kq::Signal standbyWfi;
    kq::Signal standbyWfe;
    // Joined between all cores of a cluster, and set while any core signals an event.
    kq::Signal event;

    kq::ValuePort exceptionLevel;
    kq::Signal nonSecure;
    kq::Signal monitorMode;
};
