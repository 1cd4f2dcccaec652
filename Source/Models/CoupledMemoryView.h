#pragma once

#include "Debug/Checkpoint/MemoryCheckpoint.h"
#include "Debug/OskiBase.h"
#include "Framework/ComponentTrace.h"

#include <string>

class TightlyCoupledMemories;

// What debuggers and checkpoints find of a tightly coupled memory
class CoupledMemoryView {
public:
    CoupledMemoryView(kq::Component &cluster, const std::string &name, TightlyCoupledMemories &memories, std::size_t memory);

private:
    kq::ComponentTrace trace;
    kq::OskiBase debugInterface;
    MemoryCheckpoint checkpoint;
};
