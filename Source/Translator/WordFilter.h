#pragma once

#include <cstdint>

enum class InstructionSet : std::uint32_t;

// Changes or refuses instruction words before they are decoded, for cores that need that.
class WordFilter {
public:
    virtual ~WordFilter() = default;

    // False if the word is UNDEFINED on this core. The function can change the word, which is then decoded. A 32-bit T32 instruction has
    // its first halfword on top; for a 16-bit one, the upper half is 0.
    virtual bool admit(InstructionSet instructionSet, std::uint32_t &word) const = 0;
};
