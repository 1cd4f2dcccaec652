#pragma once

#include "CodeGen/WordTranslator.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

// Compares translated vector instructions of A64 with models in C++, on random values. A model calculates element by element, as the
// architecture defines the instruction.

using U32 = std::uint32_t;
using U64 = std::uint64_t;
using Int = __int128;
using Register = std::array<std::uint8_t, 16>;

// Reads an element, which has 8 << size bits.
inline Int get(const Register &r, unsigned size, unsigned index, bool isSigned)
{
    const unsigned bytes = 1u << size;
    Int value = 0;
    for (unsigned i = 0; i < bytes; ++i)
        value += Int{r[index * bytes + i]} << (8 * i);
    return isSigned && r[index * bytes + bytes - 1] >= 0x80 ? value - (Int{1} << (8 * bytes)) : value;
}

inline void put(Register &r, unsigned size, unsigned index, Int value)
{
    for (unsigned i = 0; i < 1u << size; ++i, value >>= 8)
        r[(index << size) + i] = static_cast<std::uint8_t>(value);
}

// Multiplies a value by 2 to this power. If that is negative, the result is rounded down.
inline Int timesPowerOfTwo(Int value, int power)
{
    if (power >= 0)
        return power >= 64 ? (value > 0 ? Int{1} << 100 : value < 0 ? -(Int{1} << 100) : 0) : value * (Int{1} << power);
    if (power < -100)
        power = -100;
    const Int divisor = Int{1} << -power;
    return value / divisor - (value % divisor < 0);
}

// What an instruction does to its destination register and to the flag for saturation. "d" has the destination's old value at first. Where
// the instruction clears the upper half, the model has to do it, too.
struct Outcome {
    Register d;
    bool saturated = false;

    // Limits an exact result to what an element of this width can hold.
    Int saturate(Int value, unsigned width, bool isSigned)
    {
        const Int highest = (Int{1} << (width - isSigned)) - 1, lowest = isSigned ? -highest - 1 : 0;
        if (value >= lowest && value <= highest)
            return value;
        saturated = true;
        return value < lowest ? lowest : highest;
    }
};
using Model = std::function<void(Outcome &, const Register &n, const Register &m)>;

// The parameter says whether translated code may use the host's instructions for vectors; else it calls routines for them. The guest always
// has vectors.
class Vectors : public testing::TestWithParam<bool> {
protected:
    Vectors() : translator(WordTranslator::withVectors)
    {
        translator.machine.compiler.usesVectorInstructions &= GetParam();
        state.fpAccessTrapWord = 0;
    }

    Register randomRegister()
    {
        Register r;
        const unsigned kind = random() % 4;
        for (unsigned i = 0; i < 16; ++i)
            r[i] = static_cast<std::uint8_t>(random());
        if (kind == 0)
            return r;
        // elements of one size with extreme values, their neighbours, and small numbers
        const unsigned size = random() % 4;
        for (unsigned i = 0; i < 16u >> size; ++i) {
            const Int top = Int{1} << ((8u << size) - 1);
            const Int values[] = {0, 1, -1, top, top - 1, top + 1, Int(random() % 70) - 35, Int{1} << (random() % (8u << size))};
            put(r, size, i, values[random() % std::size(values)]);
        }
        return r;
    }

    Register &v(unsigned number) { return *reinterpret_cast<Register *>(state.vectorRegister(number)); }

    // For instructions with one source register.
    void checkOneSource(const std::string &name, U32 word, const Model &model) { check(name, word, model, false); }
    // Executes the instruction with several choices of registers, also with a source as the destination. In "word", the fields for
    // registers are 0.
    void check(const std::string &name, U32 word, const Model &model, bool hasSecondSource = true)
    {
        constexpr struct {
            unsigned d, n, m;
        } uses[] = {{0, 1, 2}, {1, 1, 2}, {2, 1, 2}, {3, 3, 3}};
        for (const auto &use : uses) {
            translator.translate({word | use.d | use.n << 5 | (hasSecondSource ? use.m << 16 : 0)});
            for (unsigned round = 0; round < 40; ++round) {
                for (unsigned i = 0; i < 4; ++i)
                    v(i) = randomRegister();
                const Register n = v(use.n), m = v(use.m), before = v(use.d);
                Outcome expected{before};
                model(expected, n, m);
                // The flag for saturation stays set until software clears it.
                constexpr U32 saturationFlag = 1u << 27;
                const U32 flagBefore = round % 2 ? saturationFlag : 0;
                state.writeFpsr(flagBefore);
                translator.machine.run();
                const auto hex = [](const Register &r) {
                    std::string text;
                    for (unsigned i = 16; i > 0; --i) {
                        const char *digits = "0123456789abcdef";
                        text += {digits[r[i - 1] >> 4], digits[r[i - 1] & 15]};
                    }
                    return text;
                };
                ASSERT_EQ(hex(v(use.d)), hex(expected.d)) << name << std::hex << " (" << word << ") v" << use.d << ", v" << use.n << ", v"
                    << use.m << " of " << hex(n) << ", " << hex(m) << ", destination " << hex(before);
                ASSERT_EQ(state.fpscrStatus, expected.saturated ? saturationFlag : flagBefore) << name << " of " << hex(n) << ", " << hex(m);
            }
        }
    }

    std::mt19937 random{7};
    WordTranslator translator;
    GuestMachine::State &state = translator.machine.core.state;
};

inline constexpr U32 common(bool quad, bool u, unsigned size) { return U32{quad} << 30 | U32{u} << 29 | size << 22; }
