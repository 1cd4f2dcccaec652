#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

// The T32 instructions that version 8.1 of the M profile adds: vectors, loops that cost no branches, and shifts of 64 bits.
// Each encoding is a row of OvalinInstructions.inc.

enum class OvalinEncoding : std::uint8_t {
#define OVALIN(name, ...) name,
#include "Translator/OvalinInstructions.inc"
};

// What a core needs to have the instruction
enum class OvalinGroup : std::uint8_t {
    Mainline,    // only the version
    Loop,
    LongShift,   // vectors, although the instruction doesn't use them
    TailLoop,    // loops and vectors, and access to the floating-point unit
    Vector,
    FloatVector, // vectors that calculate with floating point
};

// A condition on the fields of an instruction
struct OvalinRule {
    const char *text; // name of an UNPREDICTABLE case, by which users choose the behaviour
    bool (*holds)(std::uint32_t word, bool inItBlock);
};

struct OvalinInstruction {
    OvalinEncoding encoding;
    const char *name;
    std::uint32_t mask, value;
    OvalinGroup group;
    const OvalinRule *isOther;                     // the word is another instruction, or none
    std::uint32_t undefinedBits;                   // UNDEFINED if one of them is set
    const OvalinRule *isUndefined;
    std::uint32_t fixedMask, fixedValue;           // other values are UNPREDICTABLE
    std::uint32_t firstCase;                       // number of the first UNPREDICTABLE case
    std::array<const OvalinRule *, 5> unpredictable;

    bool isVector() const { return group >= OvalinGroup::Vector; }
    bool accessesMemory() const { return std::string_view(name).starts_with("VLD") || std::string_view(name).starts_with("VST"); }
};

// What an instruction does in one of its UNPREDICTABLE cases
enum class OvalinChoice : std::uint8_t { Execute = 0, Undefined = 1, ClearItState = 11 };

std::span<const OvalinInstruction> getOvalinInstructions();
// Null for words that are none of them. The first halfword is the upper one.
const OvalinInstruction *findOvalinInstruction(std::uint32_t word);
