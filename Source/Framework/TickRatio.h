#pragma once

#include <cstdint>

namespace kq {

// Converts ticks of one clock into those of another, rounded to the nearest.
//
// Translated code asks for the time while the host's floating-point modes and flags are the guest's. So most conversions calculate with whole
// numbers. Only near a half, where the result depends on how floating point rounds, that decides: then the guest's modes and flags are put
// aside.
class TickRatio {
public:
    // The ratio is the product of two factors, because floating point multiplies by one after the other.
    explicit TickRatio(double first = 0, double second = 1);

    std::uint64_t convert(std::uint64_t ticks) const
    {
        if (ticks <= mostWhole) {
            const auto parts = static_cast<std::uint64_t>(static_cast<unsigned __int128>(ticks << shift) * digits >> 64);
            constexpr std::uint64_t half = partsPerTick / 2;
            if (const std::uint64_t part = parts % partsPerTick; part + 1 < half || part > half)
                return (parts + half) / partsPerTick;
        }
        return calculate(ticks);
    }

private:
    static constexpr std::uint64_t partsPerTick = 64;

    std::uint64_t calculate(std::uint64_t ticks) const;

    double first, second;
    // The ratio, in parts of a tick, is digits / 2^(64 - shift). That is precise enough up to this number of ticks.
    std::uint64_t digits = 0;
    unsigned shift = 0;
    std::uint64_t mostWhole = 0;
};

} // namespace kq
