#pragma once

#include <cstdint>

// The constants that vector and floating-point instructions build from eight bits, the same in all instruction sets.

// A floating-point number with the given width in bits: 16, 32 or 64.
constexpr std::uint64_t expandFloatImmediate(std::uint32_t imm8, unsigned width)
{
    const unsigned exponentBits = width == 16 ? 5 : width == 32 ? 8 : 11, fractionBits = width - 1 - exponentBits;
    const std::uint64_t sign = imm8 >> 7 & 1, high = imm8 >> 6 & 1;
    const std::uint64_t repeated = high ? (std::uint64_t{1} << (exponentBits - 3)) - 1 : 0;
    const std::uint64_t exponent = (high ^ 1) << (exponentBits - 1) | repeated << 2 | (imm8 >> 4 & 3);
    return sign << (width - 1) | exponent << fractionBits | std::uint64_t{imm8 & 15} << (fractionBits - 4);
}

// The constant of a vector instruction, repeated to fill 64 bits.
constexpr std::uint64_t decodeModifiedImmediate(bool op, std::uint32_t cmode, std::uint32_t imm8, bool halfPrecision)
{
    const auto words = [](std::uint64_t value) { return value << 32 | value; };
    const auto halves = [&](std::uint64_t value) { return words(value << 16 | value); };
    const unsigned shift = 8 * (cmode >> 1 & 3);
    switch (cmode >> 1) {
    case 0: case 1: case 2: case 3: return words(std::uint64_t{imm8} << shift);
    case 4: case 5: return halves(std::uint64_t{imm8} << (shift & 8));
    case 6: return words(cmode & 1 ? std::uint64_t{imm8} << 16 | 0xFFFF : std::uint64_t{imm8} << 8 | 0xFF);
    }
    if (cmode & 1) {
        if (op)
            return expandFloatImmediate(imm8, 64);
        return halfPrecision ? halves(expandFloatImmediate(imm8, 16)) : words(expandFloatImmediate(imm8, 32));
    }
    if (!op)
        return halves(std::uint64_t{imm8} << 8 | imm8);
    std::uint64_t bytes = 0;
    for (unsigned i = 0; i < 8; ++i)
        if (imm8 >> i & 1)
            bytes |= std::uint64_t{0xFF} << 8 * i;
    return bytes;
}
