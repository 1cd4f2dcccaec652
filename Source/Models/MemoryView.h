#pragma once

#include "Debug/Checkpoint/MemoryCheckpoint.h"
#include "Debug/OskiBase.h"
#include "Framework/ComponentTrace.h"
#include "Registry/SubUnitEntries.h"

#include <memory>
#include <string>

// What debuggers and checkpoints find of a memory that comes with a model
class MemoryView {
public:
    MemoryView(kq::Component &model, const std::string &name, qx::BusSlaveControl &contents, const ComponentDescription &description = coupledMemoryDescription);
    // Of memory that this library has for several models. Each of them saves it: it is there as long as one of them. Null without any.
    static std::unique_ptr<MemoryView> ofSharedMemory(kq::Component &model);

private:
    kq::ComponentTrace trace;
    kq::OskiBase debugInterface;
    MemoryCheckpoint checkpoint;
};
