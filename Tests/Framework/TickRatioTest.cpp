#include "Framework/TickRatio.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <xmmintrin.h>

// The results are those of floating point, also in the middle between two whole ones, where it rounds up or down by its own errors. Meanwhile
// the guest rounds in another way, and must not find flags of calculations that aren't its own.
TEST(TickRatio, RoundsAsFloatingPointAndLeavesItAlone)
{
    constexpr unsigned usual = 0x1F80, roundsUpAndFlushes = 0xDF80;
    std::mt19937_64 random(1);
    for (const double secondsPerTick : {1e-12, 1e-11, 1e-9, 1.0})
        for (const double hz : {0.0, 1.0, 32768.0, 24e6, 1e8 / 3, 1e8, 2.4e9}) {
            const kq::TickRatio ratio(secondsPerTick, hz);
            const auto half = static_cast<std::uint64_t>(std::clamp(0.5 / secondsPerTick / hz, 1.0, 1e12));
            for (std::uint64_t i = 0; i < 3'000; ++i)
                for (const std::uint64_t ticks : {i, i * half, i * half + 1, random() >> i % 64}) {
                    const double exact = secondsPerTick * static_cast<double>(ticks) * hz + 0.5;
                    const std::uint64_t expected = exact >= 0x1p64 ? ~std::uint64_t{0} : static_cast<std::uint64_t>(exact);
                    _mm_setcsr(roundsUpAndFlushes);
                    const std::uint64_t result = ratio.convert(ticks);
                    const unsigned after = _mm_getcsr();
                    _mm_setcsr(usual);
                    ASSERT_EQ(result, expected) << ticks << " ticks of " << secondsPerTick << " s at " << hz << " Hz";
                    ASSERT_EQ(after, roundsUpAndFlushes);
                }
        }
}
