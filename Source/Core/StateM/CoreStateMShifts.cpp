#include "Core/StateM/CoreStateM.h"

#include "Translator/OvalinInstructions.h"

#include <algorithm>
#include <limits>

// Shifts of register pairs, and shifts that round and saturate. Version 8.1 has them for calculations with fractions.

namespace {

__extension__ typedef __int128 Number; // can hold every result before it is cut to size

enum Properties : std::uint8_t { Signed = 1, Left = 2, Rounds = 4, Saturates = 8, Single = 16, ByRegister = 32 };

// Left means that positive amounts shift to the left
constexpr struct {
    OvalinEncoding encoding;
    std::uint8_t properties;
} shifts[] = {
    {OvalinEncoding::ASRL_T1, Signed | ByRegister},
    {OvalinEncoding::ASRL_i_T1, Signed},
    {OvalinEncoding::LSLL_T1, Left | ByRegister},
    {OvalinEncoding::LSLL_i_T1, Left},
    {OvalinEncoding::LSRL_i_T1, 0},
    {OvalinEncoding::SQRSHRL_T1, Signed | Rounds | Saturates | ByRegister},
    {OvalinEncoding::SQRSHR_T1, Signed | Rounds | Saturates | Single | ByRegister},
    {OvalinEncoding::SQSHLL_i_T1, Signed | Left | Saturates},
    {OvalinEncoding::SQSHL_i_T1, Signed | Left | Saturates | Single},
    {OvalinEncoding::SRSHRL_i_T1, Signed | Rounds},
    {OvalinEncoding::SRSHR_i_T1, Signed | Rounds | Single},
    {OvalinEncoding::UQRSHLL_T1, Left | Rounds | Saturates | ByRegister},
    {OvalinEncoding::UQRSHL_T1, Left | Rounds | Saturates | Single | ByRegister},
    {OvalinEncoding::UQSHLL_i_T1, Left | Saturates},
    {OvalinEncoding::UQSHL_i_T1, Left | Saturates | Single},
    {OvalinEncoding::URSHRL_i_T1, Rounds},
    {OvalinEncoding::URSHR_i_T1, Rounds | Single},
};

// Shifts to the left by a positive amount. If the result is beyond all registers, it only has to be large enough to saturate.
Number shift(Number value, int amount, bool isRounding)
{
    constexpr int farthest = 63;
    constexpr Number huge = Number{1} << 126;
    if (amount > farthest)
        return value > 0 ? huge : value < 0 ? -huge : 0;
    if (amount >= 0)
        return value * (Number{1} << amount);
    const int right = std::min(-amount, farthest + 2);
    return (value + (isRounding ? Number{1} << (right - 1) : 0)) >> right;
}

}

void CoreStateM::shiftLong(std::uint32_t encoding, std::uint32_t word)
{
    const auto field = [word](unsigned high, unsigned low) { return word >> low & ((2u << (high - low)) - 1); };
    const std::uint8_t properties = std::ranges::find(shifts, static_cast<OvalinEncoding>(encoding), [](const auto &shift) { return shift.encoding; })->properties;
    const bool isSigned = properties & Signed, isSingle = properties & Single;
    const std::uint32_t low = isSingle ? field(19, 16) : field(19, 17) * 2, high = field(11, 9) * 2 + 1;
    const std::uint32_t constant = field(14, 12) << 2 | field(7, 6);
    const int amount = properties & ByRegister ? static_cast<std::int8_t>(r[field(15, 12)]) : constant ? static_cast<int>(constant) : 32;

    Number value = isSingle ? Number{r[low]} : Number{std::uint64_t{r[high]} << 32 | r[low]};
    if (isSigned)
        value = isSingle ? Number{static_cast<std::int32_t>(r[low])} : Number{static_cast<std::int64_t>(value)};
    value = shift(value, properties & Left ? amount : -amount, properties & Rounds);
    if (properties & Saturates) {
        const unsigned bits = (isSingle ? 32 : properties & ByRegister && word & 1 << 7 ? 48 : 64) - isSigned;
        const Number greatest = (Number{1} << bits) - 1, least = isSigned ? -greatest - 1 : Number{0}, nearest = std::clamp(value, least, greatest);
        if (nearest != value)
            cpsrWord |= 1u << 27; // Q
        value = nearest;
    }
    writeGeneral(low, static_cast<std::uint32_t>(value));
    if (!isSingle)
        writeGeneral(high, static_cast<std::uint32_t>(value >> 32));
}
