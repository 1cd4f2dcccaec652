#pragma once

#include "Core/CoreUnit.h"

#include <cstdint>

// The architectural debug logic of one core: its debug registers, and what matches them. The answers given here are those
// of a core without debug logic.
class ArchitecturalDebugBackend : public CoreUnit {
public:
    virtual bool hasWatchpoints() { return false; }
    virtual bool matchesWatchpoint(std::uint64_t /*address*/, std::uint32_t /*size*/, bool /*isWrite*/, bool /*isPrivileged*/) { return false; }
    // Software runs single instructions of the present level.
    virtual bool isSoftwareStepEnabled() { return false; }
};
