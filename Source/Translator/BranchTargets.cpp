#include "Translator/BranchTargets.h"

#include "Translator/DecodedInst.h"
#include "Translator/Decoder.h"

#include <bit>
#include <cstring>
#include <emmintrin.h>

// Finds the branches in a page of guest code without decoding it. The targets within the page get entries when it is translated. The
// scheduler asks for the longest way to the next check of the time when a core is about to reach its limit of instructions.

namespace {

// The distance in bytes from a branch to its target; 0 for other instructions, except from distanceA32, which only takes direct branches.

std::int64_t distanceA64(std::uint32_t word)
{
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
    return extractSigned(word, 23, 0) * 4 + 8; // B, BL, BLX
}

// The first halfword of the instruction is in the lower bits of the word.
std::int64_t distanceT32(std::uint32_t word)
{
    const std::uint32_t first = word & 0xFFFF, second = word >> 16;
    if (first >> 12 == 0b1101)
        return extractSigned(first, 7, 0) * 2 + 4;
    if (first >> 11 == 0b11100)
        return extractSigned(first, 10, 0) * 2 + 4;
    if ((first & 0xF500) == 0xB100) // CBZ
        return (testBit(first, 9) << 6 | extractBits(first, 7, 3) << 1) + 4;
    if (first >> 11 != 0b11110 || !testBit(second, 15))
        return 0;
    if ((first & 0xFF80) == 0xF000 && (second & 0xF001) == 0xC001) { // loops of version 8.1 of the M profile: WLS can skip the loop, LE branches back
        const std::int64_t distance = extractBits(second, 10, 1) << 2 | extractBits(second, 11, 11) << 1;
        const bool isEnd = (first & 0x4F) == 0x0F;
        return 4 + (isEnd ? -distance : distance);
    }
    const std::uint32_t sign = testBit(first, 10), j1 = testBit(second, 13), j2 = testBit(second, 11), low = extractBits(second, 10, 0);
    if (testBit(second, 12)) // B, BL
        return extractSigned(sign << 23 | (j1 ^ sign ^ 1) << 22 | (j2 ^ sign ^ 1) << 21 | extractBits(first, 9, 0) << 11 | low, 23, 0) * 2 + 4;
    return extractSigned(sign << 19 | j2 << 18 | j1 << 17 | extractBits(first, 5, 0) << 11 | low, 19, 0) * 2 + 4; // B.cond
}

void note(PageBranches &branches, std::int64_t at, std::int64_t distance)
{
    if (const auto target = static_cast<std::uint64_t>(at + distance); distance && target < TranslationHolder::codePageSize)
        branches.targets[TranslationHolder::unitOf(target)] = true;
}

bool isCallA32(std::uint32_t word)
{
    return testBit(word, 24); // BL
}

bool isCallA64(std::uint32_t word)
{
    return extractBits(word, 31, 26) == 0b100101 || extractBits(word, 31, 25) == 0b1101011; // BL, and branches to registers
}

std::uint32_t wordAt(const std::uint8_t *place)
{
    std::uint32_t word;
    std::memcpy(&word, place, sizeof word);
    return word;
}

// Finds the branches in a page of A64 or A32 code, and marks the loops without calls. Branches have some bits in common, by which sixteen
// words at a time are compared; of other instructions, only few have the same bits.
template <std::int64_t distanceOf(std::uint32_t), bool isCall(std::uint32_t)>
PageBranches scanWords(const std::uint8_t *page, std::uint32_t classMask, std::uint32_t branches)
{
    const __m128i mask = _mm_set1_epi32(static_cast<int>(classMask)), wanted = _mm_set1_epi32(static_cast<int>(branches));
    const auto findInFour = [&](const std::uint8_t *words) {
        return _mm_cmpeq_epi32(_mm_and_si128(_mm_loadu_si128(reinterpret_cast<const __m128i *>(words)), mask), wanted);
    };
    const auto findInEight = [&](const std::uint8_t *words) { return _mm_packs_epi32(findInFour(words), findInFour(words + 16)); };
    PageBranches result;
    std::int64_t lastCall = -1;
    for (std::int64_t first = 0; first < static_cast<std::int64_t>(TranslationHolder::codePageSize); first += 64) {
        // 0xFF for each word that may be a branch
        const __m128i found = _mm_packs_epi16(findInEight(page + first), findInEight(page + first + 32));
        for (auto bits = static_cast<unsigned>(_mm_movemask_epi8(found)); bits; bits &= bits - 1) {
            const std::int64_t at = first + 4 * std::countr_zero(bits);
            const std::uint32_t word = wordAt(page + at);
            const std::int64_t distance = distanceOf(word);
            note(result, at, distance);
            if (isCall(word))
                lastCall = at;
            else if (distance < 0 && at + distance > lastCall)
                for (std::int64_t i = at + distance; i <= at; i += 4)
                    result.loops[TranslationHolder::unitOf(i)] = true;
        }
    }
    return result;
}

// Finds the branches in a page of T32 code: halfwords are compared with the classes in which branches begin.
PageBranches scanHalfwords(const std::uint8_t *page)
{
    const auto findInEight = [](const std::uint8_t *halfwords) {
        const __m128i words = _mm_loadu_si128(reinterpret_cast<const __m128i *>(halfwords));
        const auto belong = [&](std::uint16_t mask, std::uint16_t wanted) {
            return _mm_cmpeq_epi16(_mm_and_si128(words, _mm_set1_epi16(static_cast<std::int16_t>(mask))), _mm_set1_epi16(static_cast<std::int16_t>(wanted)));
        };
        const __m128i isShort = _mm_or_si128(belong(0xF000, 0xD000), belong(0xF500, 0xB100));
        return _mm_or_si128(isShort, belong(0xE800, 0xE000)); // B of 16 bits, and the first halfword of BL and other long branches
    };
    // The last halfword isn't looked at: the rest of its instruction may be in the next page.
    constexpr std::int64_t last = TranslationHolder::codePageSize - 2;
    PageBranches result;
    for (std::int64_t first = 0; first < last; first += 32) {
        // 0xFF for each halfword that may begin a branch
        const __m128i found = _mm_packs_epi16(findInEight(page + first), findInEight(page + first + 16));
        for (auto bits = static_cast<unsigned>(_mm_movemask_epi8(found)); bits; bits &= bits - 1)
            if (const std::int64_t at = first + 2 * std::countr_zero(bits); at < last)
                note(result, at, distanceT32(wordAt(page + at)));
    }
    return result;
}

} // namespace

std::int64_t branchDistance(InstructionSet instructionSet, std::uint32_t word)
{
    return instructionSet == InstructionSet::A64 ? distanceA64(word) : instructionSet == InstructionSet::A32 ? distanceA32(word) : distanceT32(word);
}

PageBranches findBranches(InstructionSet instructionSet, const std::uint8_t *page)
{
    switch (instructionSet) {
    case InstructionSet::A64: return scanWords<distanceA64, isCallA64>(page, 0x1C000000, 0x14000000);
    case InstructionSet::A32: return scanWords<distanceA32, isCallA32>(page, 0x0E000000, 0x0A000000);
    case InstructionSet::T32:
    case InstructionSet::Kestrix: return scanHalfwords(page);
    default: return {};
    }
}

// Whether the code after the instruction can only be reached by a return or another branch. Not all such instructions are recognised.
static bool alwaysBranches(InstructionSet instructionSet, std::uint32_t word)
{
    const std::uint32_t first = word & 0xFFFF;
    switch (instructionSet) {
    case InstructionSet::A64: return (word >> 26 & 31) == 0b00101 || word >> 25 == 0b1101011; // B, BL, and to registers
    case InstructionSet::A32: return word >> 25 == 0b1110101 || (word & 0xFFFFFFD0) == 0xE12FFF10 || (word & 0xFFFF8000) == 0xE8BD8000; // B, BL; BX, BLX; POP {.., pc}
    default: return first >> 11 == 0b11100 || first >> 8 == 0x47 || first >> 8 == 0xBD || (first >> 11 == 0b11110 && (word >> 28 & 0b1001) == 0b1001); // the same
    }
}

// Follows the code from the address, and counts instructions up to the first one that always branches away. If an earlier branch can skip
// that one, the count goes on, at most to the end of the page.
std::uint64_t findLongestWay(InstructionSet instructionSet, const TranslationHolder::GuestCode &page, std::uint64_t address)
{
    constexpr std::uint64_t codePageSize = TranslationHolder::codePageSize;
    std::uint64_t place = address % codePageSize;
    const bool isT32 = instructionSet != InstructionSet::A64 && instructionSet != InstructionSet::A32;
    std::uint64_t count = 0, reached = place;
    unsigned conditional = 0; // how many of the next instructions depend on an IT instruction; some can be in the next page
    while (place < codePageSize) {
        if (!page.fetched[TranslationHolder::unitOf(place)])
            return ~std::uint64_t{0};
        std::uint32_t word = 0;
        std::memcpy(&word, &page.bytes[place], std::min(sizeof word, codePageSize - place));
        const bool isBranch = instructionSet != InstructionSet::A32 || extractBits(word, 27, 25) == 0b101;
        const std::uint64_t target = place + static_cast<std::uint64_t>(isBranch ? branchDistance(instructionSet, word) : 0);
        if (target < codePageSize)
            reached = std::max(reached, target);
        ++count;
        if (!conditional && alwaysBranches(instructionSet, word) && reached <= place)
            return count;
        conditional -= conditional != 0;
        if (isT32 && (word & 0xFF00) == 0xBF00 && word & 15)
            conditional = 4 - static_cast<unsigned>(std::countr_zero(word & 15));
        place += isT32 && (word & 0xFFFF) < 0xE800 ? 2 : 4;
    }
    return count + conditional;
}

template <class Unit, class IsWanted>
static bool hasAny(const std::uint8_t *page, const IsWanted &isWanted)
{
    std::uint32_t found = 0; // no early exit, so that the compiler can compare several units at once
    for (std::size_t at = 0; at < TranslationHolder::codePageSize; at += sizeof(Unit)) {
        Unit unit;
        std::memcpy(&unit, page + at, sizeof unit);
        found |= isWanted(unit);
    }
    return found;
}

// Of T32 code, only the first halfwords are compared: other instructions that begin alike count, too.
bool hasExclusiveAccesses(InstructionSet instructionSet, const std::uint8_t *page)
{
    switch (instructionSet) {
    case InstructionSet::A64: return hasAny<std::uint32_t>(page, [](std::uint32_t word) { return isExclusiveAccess64(word); });
    case InstructionSet::A32: return hasAny<std::uint32_t>(page, [](std::uint32_t word) { return isExclusiveAccess32(word); });
    default: return hasAny<std::uint16_t>(page, [](std::uint16_t halfword) { return (halfword & 0xFF60) == 0xE840; });
    }
}
