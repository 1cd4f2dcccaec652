#include "Translator/BranchTargets.h"

#include "Translator/DecodedInst.h"
#include "Translator/Decoder.h"

#include <cstring>

namespace {

// Distances from the instruction itself; 0 for what doesn't branch.

std::int64_t distanceA64(std::uint32_t word)
{
    if (extractBits(word, 28, 26) != 0b101) // exceptions and branches, few of all instructions
        return 0;
    if (extractBits(word, 30, 26) == 0b00101) // B, BL
        return extractSigned(word, 25, 0) * 4;
    if (extractBits(word, 31, 24) == 0x54 || extractBits(word, 30, 25) == 0b011010) // B.cond, CBZ
        return extractSigned(word, 23, 5) * 4;
    if (extractBits(word, 30, 25) == 0b011011) // TBZ
        return extractSigned(word, 18, 5) * 4;
    return 0;
}

std::int64_t distanceA32(std::uint32_t word)
{
    return extractBits(word, 27, 25) == 0b101 ? extractSigned(word, 23, 0) * 4 + 8 : 0;
}

// The first halfword of the instruction is the lower one.
std::int64_t distanceT32(std::uint32_t word)
{
    const std::uint32_t first = word & 0xFFFF, second = word >> 16;
    if (first >> 12 == 0b1101)
        return extractSigned(first, 7, 0) * 2 + 4;
    if (first >> 11 == 0b11100)
        return extractSigned(first, 10, 0) * 2 + 4;
    if ((first & 0xF500) == 0xB100) // CBZ
        return testBit(first, 9) << 6 | extractBits(first, 7, 3) << 1 | 4;
    if (first >> 11 != 0b11110 || !testBit(second, 15))
        return 0;
    if ((first & 0xFF80) == 0xF000 && (second & 0xF001) == 0xC001) { // loops of version 8.1 of the M profile: WLS goes on behind one, LE goes back
        const std::int64_t distance = extractBits(second, 10, 1) << 2 | extractBits(second, 11, 11) << 1;
        const bool isEnd = (first & 0x4F) == 0x0F;
        return 4 + (isEnd ? -distance : distance);
    }
    const std::uint32_t sign = testBit(first, 10), j1 = testBit(second, 13), j2 = testBit(second, 11), low = extractBits(second, 10, 0);
    if (testBit(second, 12)) // B, BL
        return extractSigned(sign << 23 | (j1 ^ sign ^ 1) << 22 | (j2 ^ sign ^ 1) << 21 | extractBits(first, 9, 0) << 11 | low, 23, 0) * 2 + 4;
    return extractSigned(sign << 19 | j2 << 18 | j1 << 17 | extractBits(first, 5, 0) << 11 | low, 19, 0) * 2 + 4; // B.cond
}

template <unsigned step, std::int64_t (*distanceOf)(std::uint32_t)>
std::bitset<TranslationHolder::units> scan(const std::uint8_t *page)
{
    std::bitset<TranslationHolder::units> targets;
    for (std::int64_t at = 0; at + 4 <= static_cast<std::int64_t>(TranslationHolder::pageSize); at += step) {
        std::uint32_t word;
        std::memcpy(&word, page + at, sizeof word);
        const std::int64_t distance = distanceOf(word);
        if (const auto target = static_cast<std::uint64_t>(at + distance); distance && target < TranslationHolder::pageSize)
            targets.set(TranslationHolder::unitOf(target));
    }
    return targets;
}

} // namespace

std::bitset<TranslationHolder::units> findBranchTargets(InstructionSet instructionSet, const std::uint8_t *page)
{
    switch (instructionSet) {
    case InstructionSet::A64: return scan<4, distanceA64>(page);
    case InstructionSet::A32: return scan<4, distanceA32>(page);
    case InstructionSet::T32: return scan<2, distanceT32>(page);
    default: return {};
    }
}
