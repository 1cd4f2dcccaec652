#pragma once

#include "Framework/CAInterface.h"

namespace cp {

class StreamInterface;

// Saves the state of a component, and restores it later in an equal one. "CheckpointInterface0", revision 0, of the
// component's debug interface. Both only while nothing of the simulation runs; false when they failed. The reason is then the
// error of the debug interface (OskiXfaceGetError), and came through the trace source "CHECKPOINT_MESSAGE".
class CheckpointInterface : public zorvane::CAInterface {
public:
    virtual bool save(StreamInterface *streams) = 0;
    virtual bool restore(StreamInterface *streams) = 0;
};

} // namespace cp
