#pragma once

#include <cstdint>
#include <cstdlib>
#include <random>

// Random operands for comparisons with right results: numbers of all kinds, and many at the limits of their ranges.
template <class Format>
class RandomOperands {
public:
    using Value = typename Format::Value;

    Value next()
    {
        const std::uint64_t bits = random();
        std::uint64_t exponent = bits >> 8 & (Format::largestExponent + 1);
        switch (bits & 7) {
        case 0: exponent = edges[bits >> 8 & 7]; break;
        case 1:
        case 2:
        case 3: exponent = (near + (bits >> 8) % 64 - 32) & (Format::largestExponent + 1); break; // close to other operands
        default: break;
        }
        std::uint64_t fraction = random();
        switch (bits >> 3 & 7) {
        case 0: fraction = 0; break;
        case 1: fraction = ~std::uint64_t{0}; break;
        case 2: fraction = std::uint64_t{1} << fraction % Format::fractionBits; break;
        case 3: fraction = ~std::uint64_t{0} << fraction % Format::fractionBits; break;
        case 4: fraction &= 3; break;
        default: break;
        }
        near = exponent;
        return static_cast<Value>((bits >> 63) << (Format::width - 1) | exponent << Format::fractionBits | (fraction & (Format::implicitBit - 1)));
    }

private:
    static constexpr int edges[8] = {
        0, 0, 1, 2, Format::bias, Format::largestExponent - 1, Format::largestExponent, Format::largestExponent + 1,
    };

    std::mt19937_64 random{Format::width};
    std::uint64_t near = 0;
};

// How many operands each operation gets in each mode. More are for a search of hours: FLOAT_OPERANDS=1000000 ./test -R Float
inline unsigned operandCount()
{
    const char *count = std::getenv("FLOAT_OPERANDS");
    return count ? std::strtoul(count, nullptr, 10) : 300;
}
