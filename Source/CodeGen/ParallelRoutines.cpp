/*
 * Calculates the lanes of two 32-bit words separately and packs the results into one word, so that
 * a carry from one lane never reaches the next. parallelRoutine chooses by mode and signedness,
 * find by calculation; both only return the address of an instance of calculate, in which these
 * choices are compile-time constants. The routines keep no state between calls.
 */
#include "CodeGen/ParallelRoutines.h"

#include <algorithm>
#include <limits>
#include <type_traits>

// Routines for the parallel additions and subtractions of AArch32, which translated code calls. A template makes one for each instruction.

namespace {

template <class Part, ParallelMode mode, ParallelCalculation calculation>
std::uint64_t QUORIN_HOST_CALL calculate(std::uint32_t n, std::uint32_t m)
{
    using enum ParallelCalculation;
    constexpr unsigned bits = 8 * sizeof(Part), count = 32 / bits;
    constexpr bool exchanges = calculation == AddSubtractExchanged || calculation == SubtractAddExchanged;
    constexpr bool subtracts = calculation == Subtract16 || calculation == Subtract8;
    constexpr std::uint32_t ones = (1u << bits) - 1, flagsOfPart = (1u << sizeof(Part)) - 1;
    std::uint32_t result = 0, flags = 0;
    for (unsigned i = 0; i < count; ++i) {
        // The cast to Part extends the lane by its sign or by zeros, so neither sum nor difference
        // can overflow an int. The index 1 - i works for two lanes only; find gives the exchanged
        // calculations halfwords and never bytes.
        const int a = static_cast<Part>(n >> i * bits), b = static_cast<Part>(m >> (exchanges ? 1 - i : i) * bits);
        const bool subtract = exchanges ? (i == 0) == (calculation == AddSubtractExchanged) : subtracts;
        int sum = subtract ? a - b : a + b;
        // GE flags are set by a carry, by a difference without a borrow, and by a signed result that isn't negative.
        if (sum >= (std::is_unsigned_v<Part> && !subtract ? 1 << bits : 0))
            flags |= flagsOfPart << i * sizeof(Part);
        // The flags above need the full sum, so it is cut down only now. Unsigned bytes 255 + 255
        // make 510: saturated that is 255, halved 255, and modular 254 by the mask below.
        if constexpr (mode == ParallelMode::Saturating)
            sum = std::clamp<int>(sum, std::numeric_limits<Part>::min(), std::numeric_limits<Part>::max());
        else if constexpr (mode == ParallelMode::Halving)
            sum >>= 1;
        result |= (static_cast<std::uint32_t>(sum) & ones) << i * bits;
    }
    // Bit 48 is bit 16 of the upper half, the lowest GE flag. The other modes drop the flags.
    return mode == ParallelMode::Modular ? std::uint64_t{flags} << 48 | result : result;
}

template <ParallelMode mode, bool isUnsigned>
ParallelRoutine find(ParallelCalculation calculation)
{
    using enum ParallelCalculation;
    using Byte = std::conditional_t<isUnsigned, std::uint8_t, std::int8_t>;
    using Halfword = std::conditional_t<isUnsigned, std::uint16_t, std::int16_t>;
    switch (calculation) {
    case Add8: return calculate<Byte, mode, Add8>;
    case Subtract8: return calculate<Byte, mode, Subtract8>;
    case Add16: return calculate<Halfword, mode, Add16>;
    case Subtract16: return calculate<Halfword, mode, Subtract16>;
    case AddSubtractExchanged: return calculate<Halfword, mode, AddSubtractExchanged>;
    default: return calculate<Halfword, mode, SubtractAddExchanged>;
    }
}

}

ParallelRoutine parallelRoutine(ParallelCalculation calculation, ParallelMode mode, bool isUnsigned)
{
    using enum ParallelMode;
    switch (mode) {
    case Modular: return isUnsigned ? find<Modular, true>(calculation) : find<Modular, false>(calculation);
    case Saturating: return isUnsigned ? find<Saturating, true>(calculation) : find<Saturating, false>(calculation);
    default: return isUnsigned ? find<Halving, true>(calculation) : find<Halving, false>(calculation);
    }
}
