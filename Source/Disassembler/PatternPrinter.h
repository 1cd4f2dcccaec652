#pragma once

#include "Disassembler/Pattern.h"
#include "Codec/TextSink.h"
#include "Disassembler/velin.h"

// An instruction with everything about its surroundings that its text depends on.
struct DisassemblyContext {
    // No instruction has this address: it says that the real one isn't known.
    static constexpr std::uint64_t unknownAddress = 2;

    velin_lookup_query query{};
    const velin_callbacks *callbacks = nullptr;
    std::string_view condition{};   // of the IT block
    char vectorPredicate = 0;       // T or E inside a VPT block
    std::uint8_t pcOffset = 0;      // how far the PC reads ahead of the instruction
    bool isA64 = false;
    bool capitalNames = true;
    bool spaceAfterComma = false;
    std::uint32_t operandColumn = 9;
};

struct PrintedPattern {
    bool usesVectorPredicate = false;
    std::uint8_t vectorPredicateMask = 0;   // what a VPT or VPST leaves for the instructions after it
};

// False when the word is no valid instruction of this form; the sink then holds the part before the fault.
bool printPattern(const DisassemblyContext &context, const Pattern &pattern, TextSink &sink, PrintedPattern &result);
