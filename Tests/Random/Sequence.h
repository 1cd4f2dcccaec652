#pragma once

#include "Random/Instructions.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <optional>
#include <vector>

// Code in which branches name the instruction that they lead to.

struct Instruction {
    std::uint32_t word;
    std::optional<std::size_t> target = {}; // the number of an instruction; those behind the last one mean the end
};
using Sequence = std::vector<Instruction>;

constexpr bool isT32(Set set) { return set == Set::T32 || set == Set::M; }
constexpr unsigned sizeOf(Set set, std::uint32_t word) { return isT32(set) && word >> 16 == 0 ? 2 : 4; }

// Branches without a condition
struct BranchWords {
    std::uint32_t call, always, comeBack;
};
constexpr BranchWords branchWordsOf(Set set)
{
    if (set == Set::A64)
        return {0x94000000, 0x14000000, 0xD65F03C0};
    return set == Set::A32 ? BranchWords{0xEB000000, 0xEA000000, 0xE12FFF1E} : BranchWords{0xF000D000, 0xF0009000, 0x4770};
}

// Writes the distance in bytes into a branch, an ADR or a load.
inline std::uint32_t withDistance(Set set, std::uint32_t word, std::int32_t distance)
{
    const auto field = [&](std::int32_t value, unsigned width, unsigned low) { return (static_cast<std::uint32_t>(value) & ((1u << width) - 1)) << low; };
    if (set == Set::A64) {
        const bool isFar = (word & 0x7C000000) == 0x14000000, isBitTest = (word & 0x7E000000) == 0x36000000;
        return word | (isFar ? field(distance / 4, 26, 0) : field(distance / 4, isBitTest ? 14 : 19, 5));
    }
    if (set == Set::A32)
        return word | field((distance - 8) / 4, 24, 0);
    const std::int32_t halfwords = (distance - 4) / 2;
    if ((word & 0xFF80D001) == 0xF000C001) { // WLS leads forwards, LE back
        const std::int32_t length = std::abs(halfwords);
        return word | field(length >> 1, 10, 1) | field(length, 1, 11);
    }
    if (word >> 16) {
        const bool hasCondition = !(word & 0x1000), isBack = halfwords < 0;
        const std::uint32_t signs = (isBack ? 1u << 26 : 0) | (isBack || !hasCondition ? 0x2800 : 0);
        return word | field(halfwords, 11, 0) | field(halfwords >> 11, hasCondition ? 6 : 10, 16) | signs;
    }
    return word | (word >> 12 == 0xD ? field(halfwords, 8, 0) : field(halfwords, 5, 3)); // CBZ only leads forwards
}

// The words of the sequence as they are in memory, with their addresses.
struct PlacedWord {
    std::uint64_t address;
    std::uint32_t word;
};
inline std::vector<PlacedWord> placeAt(std::uint64_t address, Set set, const Sequence &sequence)
{
    std::vector<PlacedWord> words;
    for (const Instruction &instruction : sequence) {
        words.push_back({address, instruction.word});
        address += sizeOf(set, instruction.word);
    }
    for (std::size_t i = 0; i < sequence.size(); ++i)
        if (const auto target = sequence[i].target) {
            const std::uint64_t to = *target < words.size() ? words[*target].address : address;
            words[i].word = withDistance(set, words[i].word, static_cast<std::int32_t>(to - words[i].address));
        }
    return words;
}

inline std::vector<std::uint16_t> unitsOf(Set set, const std::vector<PlacedWord> &words)
{
    std::vector<std::uint16_t> units;
    for (const auto &[address, word] : words) {
        const auto low = static_cast<std::uint16_t>(word), high = static_cast<std::uint16_t>(word >> 16);
        if (!isT32(set))
            units.insert(units.end(), {low, high});
        else if (high)
            units.insert(units.end(), {high, low});
        else
            units.push_back(low);
    }
    return units;
}
