#pragma once

#include "Debug/Checkpoint/MemoryCheckpoint.h"
#include "Debug/OskiBase.h"
#include "Framework/ComponentTrace.h"
#include "Registry/SubUnitEntries.h"

#include <memory>
#include <string>

// A memory inside a model as debuggers and checkpoints see it
class MemoryView {
public:
    MemoryView(kq::Component &model, const std::string &name, qx::BusSlaveControl &contents, const ComponentDescription &description = coupledMemoryDescription);
    // For the memory that models of this library share; null without any. Every one of them saves it, as it lasts until the last of them
    // ends.
    static std::unique_ptr<MemoryView> ofSharedMemory(kq::Component &model);

private:
    kq::ComponentTrace trace;
    kq::OskiBase debugInterface;
    MemoryCheckpoint checkpoint;
};
