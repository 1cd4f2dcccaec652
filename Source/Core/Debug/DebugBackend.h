#pragma once

#include "Core/CoreUnit.h"
#include "Core/Debug/DebugEvent.h"

#include <cstdint>

// The architectural debug logic of one core: its debug registers, and what matches them. The answers given here are those
// of a core without debug logic.
class ArchitecturalDebugBackend : public CoreUnit {
public:
    virtual bool hasWatchpoints() { return false; }
    virtual bool matchesWatchpoint(std::uint64_t /*address*/, std::uint32_t /*size*/, bool /*isWrite*/, bool /*isPrivileged*/) { return false; }
    // An AArch32 exception has been taken to this place in a table of vectors: its handler is to be debugged first.
    virtual bool catchesVector(std::uint32_t /*vectorOffset*/) { return false; }
    // Why the core takes a debug exception, for its handler.
    virtual void setMethodOfEntry(DebugEvent) {}
    // Software runs single instructions of the present level.
    virtual bool isSoftwareStepEnabled() { return false; }
};
