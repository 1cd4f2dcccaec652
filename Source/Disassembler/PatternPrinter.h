#pragma once

#include "Disassembler/Pattern.h"
#include "Codec/TextSink.h"
#include "Disassembler/velin.h"

// An instruction, and everything else that its text depends on.
struct DisassemblyContext {
    // An address that says that the address isn't known. No instruction can have it.
    static constexpr std::uint64_t unknownAddress = 2;

    velin_lookup_query query{};
    const velin_callbacks *callbacks = nullptr;
    std::string_view condition{};   // that of the IT block
    char vectorPredicate = 0;       // T or E inside a VPT block
    std::uint8_t pcOffset = 0;      // distance of the PC from the instruction's address
    bool isA64 = false;
    bool capitalNames = true;
    bool spaceAfterComma = false;
    std::uint32_t operandColumn = 9;
};

struct PrintedPattern {
    bool usesVectorPredicate = false;
    std::uint8_t vectorPredicateMask = 0;   // the mask of VPT or VPST, for the instructions that follow
};

// False if the word is no valid instruction of this form. The sink then has the text up to the error.
bool printPattern(const DisassemblyContext &context, const Pattern &pattern, TextSink &sink, PrintedPattern &result);
