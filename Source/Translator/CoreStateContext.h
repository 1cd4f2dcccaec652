#pragma once

#include "Translator/DecodedInst.h"

#include <cstdint>
#include <memory>

class CompilationCache;
class CoreState;
class Decoder;
class DecodeContext;
class DecoderDriver;
class UnpredictablePolicy;

// Runs one instruction set of a core: fetches, decodes, translates and enters the code. The core state has one for each
// instruction set, and changes to another one with the guest.
class CoreStateContext {
public:
    // A core without the instruction set gets a context in which every instruction is UNDEFINED.
    CoreStateContext(InstructionSet instructionSet, CoreState &coreState);
    ~CoreStateContext();
    CoreStateContext(const CoreStateContext &) = delete;
    CoreStateContext &operator=(const CoreStateContext &) = delete;

    InstructionSet getInstructionSet() const { return instructionSet; }
    void setUnpredictablePolicy(UnpredictablePolicy *policy);

    // Runs the guest from its PC until a run flag ends the loop or the guest changes to another instruction set.
    void run();
    // Executes exactly one instruction, or takes one exception.
    void stepInstruction();
    // After the code cache was flushed.
    void refreshRuntimeStubs();

private:
    bool takeEvent();
    bool checkPc();
    DecoderDriver &driver();

    const InstructionSet instructionSet;
    CoreState &coreState;
    std::unique_ptr<Decoder> decoder;
    std::unique_ptr<DecoderDriver> translator; // made when the first instruction is run
};
