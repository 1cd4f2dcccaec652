#pragma once

#include <cstdint>

namespace cp {
class SerializationInterface;
}

// Events that a test bench dictates, to compare the model with the hardware design of a processor. Only cores for test benches have this
// object. They consult it before they take exceptions, interrupts and instructions.
struct ForcedEvents {
    // --- Exceptions of instructions, numbered as test benches do
    enum Kind : std::uint32_t {
        StackAlignment, DataAlignment, PointerAuthentication, BranchTarget, Watchpoint, PcAlignment, PseudoFault, Fetch, Breakpoint, TagCheck, ExternalAbort, FetchPermission, KindCount,
    };
    std::uint16_t prevented = 0, raised = 0; // a bit for each Kind
    bool prevents(Kind kind) const { return prevented >> kind & 1; }
    bool raises(Kind kind) const { return raised >> kind & 1; }
    bool decide(Kind kind, bool usual) const { return raises(kind) || (usual && !prevents(kind)); }
    bool trapsNext = false; // the next instruction is trapped to EL3
    // Whether the core has to execute single steps, since translated code doesn't consult this object.
    bool needsSteps() const { return raised || prevented || trapsNext || interruptToTake; }

    // --- The instruction that the next single step executes, whatever is in memory
    struct Opcode {
        std::uint32_t word = 0;
        bool isGiven = false, isWhole = true; // false: a halfword
    } opcode, nextOpcode; // nextOpcode: the instruction after a prefix
    bool givesOpcodeInDebugState = false;

    // --- Interrupts: from the lowest bit on FIQ, virtual FIQ, IRQ, virtual IRQ, SError and virtual SError
    bool holdsInterrupts = false;
    std::uint8_t interruptToTake = 0; // the only ones that can be taken now
    // Interrupts that were pending at any time since the last exception. The revived ones were no longer pending when the test bench wanted
    // them: their inputs are set again until the core has had the chance to take them.
    std::uint8_t recentInterrupts = 0, revivedInterrupts = 0;
    // The core's answer when the test bench has it wait, or go on. Done: it does as it is told.
    enum WaitState : std::uint8_t { Done, HasStepped, DoesNotWait, Refused, StillWaits };
    struct Wait {
        bool isActive = false, countsMasked = false;
        std::uint8_t state = Done;
        std::uint64_t begunAt = 0; // instruction count at that time
    } wait;
    // Implicit error synchronization at exceptions: not while an interrupt is pending, or always before the exception changes the state.
    bool hasNoErrorBarrier = false, synchronizesErrorsFirst = false;

    // --- Others
    bool keepsResetPending = false, hasPendingReset = false; // resets that software requests through RMR
    bool givesTags = false; // loads of allocation tags get these sixteen in turn
    std::uint64_t givenTags = 0;
    std::uint8_t tagsTaken = 0;
    bool discardsSamples = false; // samples of the statistical profiler

    void serialize(cp::SerializationInterface &serializer);
};
