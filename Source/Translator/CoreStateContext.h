#pragma once

#include "Translator/DecodedInst.h"

#include <memory>

class CoreState;
class Decoder;
class DecoderDriver;

// Executes the instructions of one instruction set. The core state has a context for each set, and switches between them as the guest does.
class CoreStateContext {
public:
    // A core without the instruction set gets a context in which every instruction is UNDEFINED.
    CoreStateContext(InstructionSet instructionSet, CoreState &coreState);
    ~CoreStateContext();
    CoreStateContext(const CoreStateContext &) = delete;
    CoreStateContext &operator=(const CoreStateContext &) = delete;

    InstructionSet getInstructionSet() const { return instructionSet; }

    // Runs the guest from its PC until a run flag ends the loop or the guest changes to another instruction set.
    void run();
    // Executes one instruction, or takes one exception. False when the core has waited for the platform instead, or only told of a breakpoint.
    bool stepInstruction();

    // Executes a word that isn't in memory.
    void runGivenInstruction(std::uint32_t word);

    // Looks up the translated page of the PC without executing anything. A core does that before it is saved in a checkpoint, because the
    // restored one has to, and both must go on alike. Not allowed while translated code runs.
    void lookForCode();
    // The most instructions that the core can execute from its PC before it checks the time. All ones if that isn't known, for example
    // because the core is in another instruction set than this context.
    std::uint64_t findLongestWay();

    // To be called after the code cache was flushed.
    void refreshRuntimeStubs();
    // Makes room in the code cache.
    void releaseKeptInstructions();

private:
    bool takeException();
    bool isMisaligned(std::uint64_t pc);
    bool waitBeforeInstruction();
    void stepWithoutException();
    // Whether an instruction was given up at an access, for a watchpoint or a wait, and has to be executed again.
    bool hasInterruptedInstruction() const;
    bool completeInterruptedInstruction();
    bool goesOnAfterWait();
    void endTurnIfOver(bool wasRepeated);
    DecoderDriver &getDriver();

    const InstructionSet instructionSet;
    CoreState &coreState;
    std::unique_ptr<Decoder> decoder;
    std::unique_ptr<DecoderDriver> driver; // made when the first instruction is run
    std::uint64_t steppedFrom = 0;         // the PC before the last single step; a breakpoint can keep the core there
};
