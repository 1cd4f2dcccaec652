#include "Codec/A64Comparison.h"

#include "Codec/A64Constants.h"

// Tells from an A64 instruction whether it is a comparison whose flags can be computed again later, when only its word and the compared
// registers are left.

std::optional<A64Comparison> findComparison(std::uint32_t instruction)
{
    constexpr std::uint32_t zeroRegister = 31, doubleword = 1u << 31, hasConstant = 1u << 28, isSum = 1u << 24, isShifted = 1u << 22;
    const auto registerAt = [&](unsigned bit) { return instruction >> bit & 31; };
    const bool is64 = instruction & doubleword;
    A64Comparison found{.isLogical = !(instruction & isSum), .width = is64 ? 8u : 4u, .first = registerAt(5), .second = registerAt(16), .result = registerAt(0), .constant = {}};
    if (found.first == zeroRegister) // for SUBS with a constant, the stack pointer
        return {};
    switch (instruction & (instruction & hasConstant ? 0x7F800000 : 0x7FE0FC00)) {
    case 0x71000000: // SUBS
        found.constant = std::uint64_t{instruction >> 10 & 0xFFF} << (instruction & isShifted ? 12 : 0);
        return found;
    case 0x72000000: // ANDS
        found.constant = expandBitmask(instruction >> 10 & 0x1FFF);
        if (!found.constant || (!is64 && instruction & isShifted)) // UNDEFINED
            return {};
        if (!is64)
            *found.constant &= 0xFFFFFFFF;
        return found;
    case 0x6A000000: // ANDS
        break;
    case 0x6B000000: // SUBS
        if (found.result == found.second)
            return {};
        break;
    default:
        return {};
    }
    return found.second == zeroRegister ? std::nullopt : std::optional(found);
}
