#pragma once

#include <cstdint>

enum class InstructionSet : std::uint32_t;

// What a core makes of instruction words before they are decoded.
class WordFilter {
public:
    virtual ~WordFilter() = default;

    // False for one that is UNDEFINED on this core. It may change the word: what results is decoded. A T32 instruction of 32 bits
    // has its first halfword above, one of 16 bits has nothing there.
    virtual bool admit(InstructionSet instructionSet, std::uint32_t &word) const = 0;
};
