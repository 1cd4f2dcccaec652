#pragma once

#include <cstdint>

class V8DebugBackend;

// The architectural debug logic of one core: its debug registers, and what matches them. The core creates
// it for its debug architecture, owns it, and tells it of every step that matters to debug. The answers
// given here are those of a core without debug logic.
class ArchitecturalDebugBackend {
public:
    ArchitecturalDebugBackend() = default;
    ArchitecturalDebugBackend(const ArchitecturalDebugBackend &) = delete;
    ArchitecturalDebugBackend &operator=(const ArchitecturalDebugBackend &) = delete;
    virtual ~ArchitecturalDebugBackend() = default;

    // Null unless it is that of a 64-bit core.
    virtual V8DebugBackend *asV8DebugBackend() { return nullptr; }

    virtual bool hasWatchpoints() { return false; }
    virtual bool matchesWatchpoint(std::uint64_t /*address*/, std::uint32_t /*size*/, bool /*isWrite*/, bool /*isPrivileged*/) { return false; }
    // Software runs single instructions of the present level.
    virtual bool isSoftwareStepEnabled() { return false; }

    virtual void onCoreResetDone() {}
};
