#pragma once

#include "Core/CoreUnit.h"
#include "Core/Debug/DebugEvent.h"

#include <cstdint>

// The architectural debug logic of one core: its debug registers, and what matches them. The answers given here are those
// of a core without debug logic.
class ArchitecturalDebugBackend : public CoreUnit {
public:
    virtual bool hasWatchpoints() { return false; }
    virtual bool hasWatchpointIn(std::uint64_t /*address*/, std::uint32_t /*log2Size*/) { return false; } // the aligned block around it
    // Of an access that is watched, the address becomes the one to report.
    virtual bool matchesWatchpoint(std::uint64_t & /*address*/, std::uint32_t /*size*/, bool /*isWrite*/, std::uint32_t /*accessLevel*/) { return false; }
    // An AArch32 exception has been taken to this place in a table of vectors: its handler is to be debugged first.
    virtual bool catchesVector(std::uint32_t /*vectorOffset*/) { return false; }
    // Why the core takes a debug exception, for its handler.
    virtual void setMethodOfEntry(DebugEvent) {}
    // Software runs single instructions of the present level.
    virtual bool isSoftwareStepEnabled() { return false; }
    // Software has enabled steps, but not synchronized that.
    virtual bool areStepsPostponed() const { return false; }

    virtual void powerChanged(bool /*isOn*/) {}
    // A reset has begun or ended. The core's registers follow when it runs.
    virtual void resetChanged(bool /*powerOn*/) {}
    // A power-on reset is over, but a debugger keeps the core from starting.
    virtual void heldAfterPowerOn() {}

    // --- An external debugger
    // Whether the core is to stop behind each instruction for it.
    virtual bool isHaltingStepActive() { return false; }
    virtual void stepDone() {}
    // Between two instructions: halts the core if somebody wants that, and answers whether it did.
    virtual bool takeHaltRequest() { return false; }
    // What a halted core does instead of running a slice. False when it isn't halted.
    virtual bool serveDebugger() { return false; }
    // Reports an event of the current instruction. False when it doesn't halt the core; otherwise the core will halt there, and
    // takes no exception.
    virtual bool haltsFor(DebugEvent) { return false; }
    virtual bool isAboutToHalt() { return false; }
    // Of those that go to this level
    virtual bool masksInterrupts(std::uint32_t /*level*/) { return false; }
    // The debugger may not enter the Secure state.
    virtual bool isSecureStateClosed() { return false; }
    // An instruction of the debugger has raised an exception.
    virtual void instructionFailed(bool /*isUndefined*/) {}
    // The core has got to its exception level by an exception or a return. Told only while somebody catches that.
    bool catchesExceptions = false;
    virtual void levelEntered(bool /*byReturn*/) {}
};
