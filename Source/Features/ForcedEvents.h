#pragma once

#include <cstdint>

namespace cp {
class SerializationInterface;
}

// What a test bench decides in place of the core, to compare it with the design of a processor. Only a core for test benches has
// one, and asks it where instructions, exceptions and interrupts come from.
struct ForcedEvents {
    // --- Exceptions of instructions, by the numbers that test benches have for them
    enum Kind : std::uint32_t {
        StackAlignment, DataAlignment, PointerAuthentication, BranchTarget, Watchpoint, PcAlignment, PseudoFault, Fetch, Breakpoint, TagCheck, ExternalAbort, FetchPermission, KindCount,
    };
    std::uint16_t prevented = 0, raised = 0; // a bit for each
    bool prevents(Kind kind) const { return prevented >> kind & 1; }
    bool raises(Kind kind) const { return raised >> kind & 1; }
    bool decide(Kind kind, bool usual) const { return raises(kind) || (usual && !prevents(kind)); }
    bool trapsNext = false; // the next instruction, to EL3
    // Translated code doesn't ask.
    bool needsSteps() const { return raised || prevented || trapsNext || interruptToTake; }

    // --- What the next single step executes in place of what is in memory
    struct Opcode {
        std::uint32_t word = 0;
        bool isGiven = false, isWhole = true; // else a halfword
    } opcode, nextOpcode; // the latter behind a prefix
    bool givesOpcodeInDebugState = false;

    // --- Interrupts: FIQ, virtual FIQ, IRQ, virtual IRQ, SError and virtual SError, from the lowest bit
    bool holdsInterrupts = false;
    std::uint8_t interruptToTake = 0; // now, and no other
    // Those that have waited since the last exception, and of these the ones that went before the test bench wanted them: they wait
    // again until the core has looked.
    std::uint8_t recentInterrupts = 0, revivedInterrupts = 0;
    // Whether the core would go on waiting if it waited
    enum WaitState : std::uint8_t { Waits, HasStepped, DoesNotWait, Refused, StillWaits };
    struct Wait {
        bool isActive = false, countsMasked = false;
        std::uint8_t state = Waits;
        std::uint64_t begunAt = 0; // instruction count
    } wait;
    // Of the barriers for errors at exceptions: none while an interrupt waits, and each before the exception changes the state.
    bool hasNoErrorBarrier = false, synchronizesErrorsFirst = false;

    // --- Others
    bool keepsResetPending = false, hasPendingReset = false; // that software asks for by RMR
    bool givesTags = false; // to instructions that load them: sixteen, each in its turn
    std::uint64_t givenTags = 0;
    std::uint8_t tagsTaken = 0;
    bool discardsSamples = false; // of the statistical profiler

    void serialize(cp::SerializationInterface &serializer);
};
