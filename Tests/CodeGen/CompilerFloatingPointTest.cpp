/*
 * Checks that translated floating-point instructions give the guest's results and flags, whatever
 * modes the host thread runs in and whichever way they are calculated. The tests put operands and
 * status into the core state, run one translated instruction word and read the registers and flags
 * back. Where the two ways of calculating are compared, the routines run first and their results
 * are the reference for the host's instructions, so both passes have to see the same operands in
 * the same order.
 */
#include "CodeGen/WordTranslator.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <vector>
#include <xmmintrin.h>

TEST(CompilerFloatingPoint, KeepsTheGuestsModesWhateverTheHostProgramPrefers)
{
    WordTranslator guest(WordTranslator::withVectors);
    CoreStateRuvel &state = guest.machine.core.state;
    state.fpAccessTrapWord = 0;
    state.writeFpsr(0x10); // if this flag is set, the host may calculate
    state.writeDRegister(1, 0x3ff0000000000000);
    // This is the smallest subnormal number. To nearest, 1 plus it is 1; with the host's
    // preference to round up it would be 0x3ff0000000000001.
    state.writeDRegister(2, 1);
    guest.translate({0x1e622820 /* fadd d0, d1, d2 */});

    const unsigned before = _mm_getcsr(), preferred = _MM_MASK_MASK | _MM_ROUND_UP;
    _mm_setcsr(preferred);
    guest.machine.run();
    const unsigned after = _mm_getcsr();
    // Restored before the expectations, so that the rest of the program gets its own modes back.
    _mm_setcsr(before);
    EXPECT_EQ(state.readDRegister(0), 0x3ff0000000000000u);
    // The exception flags are left out, as calculations may set them; the control bits must be
    // back as they were.
    EXPECT_EQ(after & ~_MM_EXCEPT_MASK, preferred);
}

// Translated code can calculate by host instructions or by routines. Results and flags must be the same.
TEST(CompilerFloatingPoint, TheHostRaisesTheGuestsFlags)
{
    constexpr std::uint32_t toSingles = 1u << 22, from64 = 1u << 31;
    const struct { const char *name; std::uint32_t word; } instructions[] = {
        {"fmul", 0x1e620820}, {"fdiv", 0x1e621820}, {"fadd", 0x1e622820}, {"fsub", 0x1e623820}, {"fmax", 0x1e624820}, {"fminnm", 0x1e627820},
        {"fmadd", 0x1f420c20}, {"fmsub", 0x1f428c20}, {"fnmadd", 0x1f620c20}, {"fnmsub", 0x1f628c20}, {"fsqrt", 0x1e61c020},
        {"frintn", 0x1e644020}, {"frintp", 0x1e64c020}, {"frintz", 0x1e65c020}, {"frintx", 0x1e674020}, {"frinti", 0x1e67c020},
        {"fcvtns", 0x1e600020}, {"fcvtnu", 0x1e610020}, {"fcvtps", 0x1e680020}, {"fcvtmu", 0x1e710020}, {"fcvtzs", 0x1e780020},
        {"fcvtzu", 0x1e790020}, {"scvtf", 0x1e620020}, {"ucvtf", 0x1e630020}, {"fcmp", 0x1e622020}, {"fcmpe", 0x1e622030},
        {"fcvt between formats", 0x1e624020},
    };
    WordTranslator guest(WordTranslator::withVectors);
    CoreStateRuvel &state = guest.machine.core.state;
    state.fpAccessTrapWord = 0;
    // The seed is fixed, so a failure can be repeated.
    std::mt19937_64 random{5};
    // Random numbers, of which many are special, or near the limits of integers. The product of two can be tiny.
    const auto number = [&](bool isDouble) {
        const unsigned fraction = isDouble ? 52 : 23;
        const std::uint64_t bias = isDouble ? 1023 : 127, any = random(), sign = any >> 63 << (isDouble ? 63 : 31);
        // Half of the numbers keep just the top three digits of the fraction, which makes exact
        // results, ties and infinities likely.
        const std::uint64_t digits = any & ((std::uint64_t{1} << fraction) - 1) & (any >> 60 & 1 ? ~0ull : ~0ull << (fraction - 3));
        // From zero and subnormal numbers over 1 and the powers of two around 2^31 and 2^63 to
        // infinity and NaN. Two numbers with exponent bias / 2 have a product below the normal
        // range.
        const std::uint64_t exponents[] = {0, 1, bias / 2, bias / 2 + 1, bias - 1, bias, bias + 30, bias + 31, bias + 62, bias + 63, 2 * bias, 2 * bias + 1};
        return sign | exponents[random() % std::size(exponents)] << fraction | digits;
    };
    for (const auto &[name, word] : instructions) {
        for (const std::uint32_t form : {word, word ^ toSingles, word | from64, (word | from64) ^ toSingles}) {
            const bool isDouble = form & toSingles, isConversion = (word & 0xff20fc00) == 0x1e200000;
            // Only conversions from or to integers have a form with a 64-bit integer register.
            if ((form & from64) && !isConversion)
                continue;
            struct Result {
                std::uint64_t x, d;
                std::uint32_t flags, nzcv;
                bool operator==(const Result &) const = default;
            };
            std::array<std::array<std::uint64_t, 4>, 2000> cases;
            for (auto &operands : cases)
                operands = {0, number(isDouble), number(isDouble), number(isDouble)};
            std::vector<Result> expected;
            for (const bool onHost : {false, true}) {
                state.writeFpcr(0);
                // This can clear the flag but not set it; on the host's pass it keeps the value it
                // has after writeFpcr.
                state.usesHostArithmetic &= onHost; // decides how the next translation calculates
                // Changing the source format alone would convert singles to singles, so the other
                // direction has its own word.
                guest.translate({word == 0x1e624020 && !isDouble ? 0x1e22c020 : form});
                for (std::size_t i = 0; i < cases.size(); ++i) {
                    const auto &operands = cases[i];
                    for (unsigned r = 0; r < 4; ++r)
                        state.writeDRegister(r, operands[r]);
                    state.x[0] = 0;
                    state.x[1] = operands[1];
                    state.setNZCV(0);
                    // The flags accumulate, so those of the previous case have to go.
                    state.writeFpsr(0);
                    guest.machine.run();
                    const Result result{state.x[0], state.readDRegister(0), state.fpscrStatus, state.getNZCV()};
                    if (!onHost) {
                        expected.push_back(result);
                        continue;
                    }
                    ASSERT_EQ(result, expected[i])
                        << name << (isDouble ? " of doubles " : " of singles ") << std::hex << operands[1] << ", " << operands[2] << ", " << operands[3]
                        << ": x0 " << result.x << " instead of " << expected[i].x << ", d0 " << result.d << " instead of " << expected[i].d
                        << ", flags " << result.flags << " instead of " << expected[i].flags;
                }
            }
        }
    }
}
