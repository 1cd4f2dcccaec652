#include "CodeGen/WordTranslator.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

namespace {

using U32 = std::uint32_t;
using U64 = std::uint64_t;
using Int = __int128;
using Register = std::array<std::uint8_t, 16>;

constexpr U64 saturationFlag = 1u << 27;

// Elements of 8 << size bits, by the definition of little-endian numbers.
Int get(const Register &r, unsigned size, unsigned index, bool isSigned)
{
    const unsigned bytes = 1u << size;
    Int value = 0;
    for (unsigned i = 0; i < bytes; ++i)
        value += Int{r[index * bytes + i]} << (8 * i);
    return isSigned && r[index * bytes + bytes - 1] >= 0x80 ? value - (Int{1} << (8 * bytes)) : value;
}

void put(Register &r, unsigned size, unsigned index, Int value)
{
    for (unsigned i = 0; i < 1u << size; ++i, value >>= 8)
        r[(index << size) + i] = static_cast<std::uint8_t>(value);
}

// 2 to the power of a number that may be negative; products and quotients are rounded down.
Int timesPowerOfTwo(Int value, int power)
{
    if (power >= 0)
        return power >= 64 ? (value > 0 ? Int{1} << 100 : value < 0 ? -(Int{1} << 100) : 0) : value * (Int{1} << power);
    if (power < -100)
        power = -100;
    const Int divisor = Int{1} << -power;
    return value / divisor - (value % divisor < 0);
}

// What an instruction does to its destination, given the registers' old values.
struct Outcome {
    Register d;
    bool saturated = false;

    // An exact result, saturated to the element.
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
        // The extremes of one size, and what is close to them or small
        const unsigned size = random() % 4;
        for (unsigned i = 0; i < 16u >> size; ++i) {
            const Int top = Int{1} << ((8u << size) - 1);
            const Int values[] = {0, 1, -1, top, top - 1, top + 1, Int(random() % 70) - 35, Int{1} << (random() % (8u << size))};
            put(r, size, i, values[random() % std::size(values)]);
        }
        return r;
    }

    Register &v(unsigned number) { return *reinterpret_cast<Register *>(state.vectorRegister(number)); }

    // Of an instruction that uses the third field otherwise.
    void checkOneSource(const std::string &name, U32 word, const Model &model) { check(name, word, model, false); }
    // word: with 0 for its three registers, which are d, n and m, and which may be the same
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
                state.writeFpsr(0);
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
                ASSERT_EQ(state.fpscrStatus != 0, expected.saturated) << name << " of " << hex(n) << ", " << hex(m);
            }
        }
    }

    std::mt19937 random{7};
    WordTranslator translator;
    GuestMachine::State &state = translator.machine.core.state;
};
INSTANTIATE_TEST_SUITE_P(HostInstructionsAndRoutines, Vectors, testing::Bool());

enum Result { Wraps, Saturates, SaturatesUnsigned };
constexpr unsigned all = 15, upTo32 = 7, words = 6, bytes = 1;

constexpr U32 common(bool quad, bool u, unsigned size) { return U32{quad} << 30 | U32{u} << 29 | size << 22; }

Int ones(bool condition) { return condition ? -1 : 0; }
Int magnitude(Int a) { return a < 0 ? -a : a; }
int lowByte(Int a) { return static_cast<std::int8_t>(a); }

struct SameSize {
    const char *name;
    unsigned opcode;
    unsigned signs; // 1: the signed instruction, 2: the unsigned one
    unsigned sizes;
    Result result;
    Int (*exact)(Int d, Int n, Int m, int width);
};

constexpr SameSize sameSize[] = {
    {"HADD", 0, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n + m, -1); }},
    {"QADD", 1, 3, all, Saturates, [](Int, Int n, Int m, int) { return n + m; }},
    {"RHADD", 2, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n + m + 1, -1); }},
    {"HSUB", 4, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n - m, -1); }},
    {"QSUB", 5, 3, all, Saturates, [](Int, Int n, Int m, int) { return n - m; }},
    {"CMGT, CMHI", 6, 3, all, Wraps, [](Int, Int n, Int m, int) { return ones(n > m); }},
    {"CMGE, CMHS", 7, 3, all, Wraps, [](Int, Int n, Int m, int) { return ones(n >= m); }},
    {"SHL", 8, 3, all, Wraps, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n, lowByte(m)); }},
    {"QSHL", 9, 3, all, Saturates, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n, lowByte(m)); }},
    {"RSHL", 10, 3, all, Wraps, [](Int, Int n, Int m, int) {
         return lowByte(m) < 0 ? timesPowerOfTwo(timesPowerOfTwo(n, lowByte(m) + 1) + 1, -1) : timesPowerOfTwo(n, lowByte(m));
     }},
    {"QRSHL", 11, 3, all, Saturates, [](Int, Int n, Int m, int) {
         return lowByte(m) < 0 ? timesPowerOfTwo(timesPowerOfTwo(n, lowByte(m) + 1) + 1, -1) : timesPowerOfTwo(n, lowByte(m));
     }},
    {"MAX", 12, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return n > m ? n : m; }},
    {"MIN", 13, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return n < m ? n : m; }},
    {"ABD", 14, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return magnitude(n - m); }},
    {"ABA", 15, 3, upTo32, Wraps, [](Int d, Int n, Int m, int) { return d + magnitude(n - m); }},
    {"ADD", 16, 1, all, Wraps, [](Int, Int n, Int m, int) { return n + m; }},
    {"SUB", 16, 2, all, Wraps, [](Int, Int n, Int m, int) { return n - m; }},
    {"CMTST", 17, 1, all, Wraps, [](Int, Int n, Int m, int) { return ones((n & m) != 0); }},
    {"CMEQ", 17, 2, all, Wraps, [](Int, Int n, Int m, int) { return ones(n == m); }},
    {"MLA", 18, 1, upTo32, Wraps, [](Int d, Int n, Int m, int) { return d + n * m; }},
    {"MLS", 18, 2, upTo32, Wraps, [](Int d, Int n, Int m, int) { return d - n * m; }},
    {"MUL", 19, 1, upTo32, Wraps, [](Int, Int n, Int m, int) { return n * m; }},
    {"SQDMULH", 22, 1, words, Saturates, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(2 * n * m, -width); }},
};

TEST_P(Vectors, CalculateWithTwoSourcesOfOneSize)
{
    for (const SameSize &row : sameSize)
        for (unsigned u : {0u, 1u})
            for (unsigned size = 0; size < 4; ++size)
                for (bool quad : {false, true})
                    if ((row.signs >> u & 1) && (row.sizes >> size & 1) && (quad || size < 3))
                        check(row.name, 0x0E200400 | common(quad, u, size) | row.opcode << 11, [=](Outcome &o, const Register &n, const Register &m) {
                            const unsigned width = 8u << size;
                            for (unsigned i = 0; i < 16u >> size; ++i) {
                                if (!quad && i >= 8u >> size) {
                                    put(o.d, size, i, 0);
                                    continue;
                                }
                                const Int exact = row.exact(get(o.d, size, i, !u), get(n, size, i, !u), get(m, size, i, !u), int(width));
                                put(o.d, size, i, row.result == Wraps ? exact : o.saturate(exact, width, !u));
                            }
                        });
}

TEST_P(Vectors, CombineBits)
{
    constexpr struct {
        const char *name;
        U32 word;
        unsigned (*result)(unsigned d, unsigned n, unsigned m);
    } rows[] = {
        {"AND", 0x4E201C00, [](unsigned, unsigned n, unsigned m) { return n & m; }},
        {"BIC", 0x4E601C00, [](unsigned, unsigned n, unsigned m) { return n & ~m; }},
        {"ORR", 0x4EA01C00, [](unsigned, unsigned n, unsigned m) { return n | m; }},
        {"ORN", 0x4EE01C00, [](unsigned, unsigned n, unsigned m) { return n | ~m; }},
        {"EOR", 0x6E201C00, [](unsigned, unsigned n, unsigned m) { return n ^ m; }},
        {"BSL", 0x6E601C00, [](unsigned d, unsigned n, unsigned m) { return (n & d) | (m & ~d); }},
        {"BIT", 0x6EA01C00, [](unsigned d, unsigned n, unsigned m) { return (n & m) | (d & ~m); }},
        {"BIF", 0x6EE01C00, [](unsigned d, unsigned n, unsigned m) { return (d & m) | (n & ~m); }},
    };
    for (const auto &row : rows)
        for (bool quad : {false, true})
            check(row.name, row.word & ~(U32{!quad} << 30), [&](Outcome &o, const Register &n, const Register &m) {
                for (unsigned i = 0; i < 16; ++i)
                    o.d[i] = i < 8 || quad ? static_cast<std::uint8_t>(row.result(o.d[i], n[i], m[i])) : 0;
            });
}

TEST_P(Vectors, CalculateAcrossSizes)
{
    enum Shape { Long, Wide, Narrow };
    constexpr struct {
        const char *name;
        unsigned opcode, signs, sizes;
        Shape shape;
        Result result;
        Int (*exact)(Int d, Int n, Int m, int width);
    } rows[] = {
        {"ADDL", 0, 3, upTo32, Long, Wraps, [](Int, Int n, Int m, int) { return n + m; }},
        {"ADDW", 1, 3, upTo32, Wide, Wraps, [](Int, Int n, Int m, int) { return n + m; }},
        {"SUBL", 2, 3, upTo32, Long, Wraps, [](Int, Int n, Int m, int) { return n - m; }},
        {"SUBW", 3, 3, upTo32, Wide, Wraps, [](Int, Int n, Int m, int) { return n - m; }},
        {"ADDHN", 4, 1, upTo32, Narrow, Wraps, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(n + m, -width); }},
        {"RADDHN", 4, 2, upTo32, Narrow, Wraps, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(n + m + (Int{1} << (width - 1)), -width); }},
        {"ABAL", 5, 3, upTo32, Long, Wraps, [](Int d, Int n, Int m, int) { return d + magnitude(n - m); }},
        {"SUBHN", 6, 1, upTo32, Narrow, Wraps, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(n - m, -width); }},
        {"RSUBHN", 6, 2, upTo32, Narrow, Wraps, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(n - m + (Int{1} << (width - 1)), -width); }},
        {"ABDL", 7, 3, upTo32, Long, Wraps, [](Int, Int n, Int m, int) { return magnitude(n - m); }},
        {"MLAL", 8, 3, upTo32, Long, Wraps, [](Int d, Int n, Int m, int) { return d + n * m; }},
        {"MLSL", 10, 3, upTo32, Long, Wraps, [](Int d, Int n, Int m, int) { return d - n * m; }},
        {"MULL", 12, 3, upTo32, Long, Wraps, [](Int, Int n, Int m, int) { return n * m; }},
        {"SQDMULL", 13, 1, words, Long, Saturates, [](Int, Int n, Int m, int) { return 2 * n * m; }},
    };
    for (const auto &row : rows)
        for (unsigned u : {0u, 1u})
            for (unsigned size = 0; size < 3; ++size)
                for (bool upper : {false, true})
                    if ((row.signs >> u & 1) && (row.sizes >> size & 1))
                        check(row.name, 0x0E200000 | common(upper, u, size) | row.opcode << 12, [=](Outcome &o, const Register &n, const Register &m) {
                            const unsigned count = 8u >> size, wide = size + 1, width = 8u << size;
                            const Register before = o.d;
                            for (unsigned i = 0; i < count; ++i) {
                                const unsigned narrowIndex = i + (upper ? count : 0);
                                const Int first = row.shape == Long ? get(n, size, narrowIndex, !u) : get(n, wide, i, !u);
                                const Int second = row.shape == Narrow ? get(m, wide, i, !u) : get(m, size, narrowIndex, !u);
                                const Int old = row.shape == Narrow ? 0 : get(before, wide, i, !u);
                                const Int exact = row.exact(old, first, second, int(width));
                                if (row.shape == Narrow)
                                    put(o.d, size, narrowIndex, exact);
                                else
                                    put(o.d, wide, i, row.result == Wraps ? exact : o.saturate(exact, 2 * width, !u));
                            }
                            if (row.shape == Narrow && !upper)
                                put(o.d, 3, 1, 0);
                        });
}

TEST_P(Vectors, ShiftByConstants)
{
    enum Kind { Right, Left, RightNarrow, LeftLong };
    const auto rounded = [](Int n, int by) { return timesPowerOfTwo(timesPowerOfTwo(n, by + 1) + 1, -1); };
    static const struct {
        const char *name;
        unsigned opcode, signs;
        Kind kind;
        Result result;
        std::function<Int(Int d, Int n, int by, int width)> exact;
    } rows[] = {
        {"SHR", 0, 3, Right, Wraps, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SRA", 2, 3, Right, Wraps, [](Int d, Int n, int by, int) { return d + timesPowerOfTwo(n, by); }},
        {"RSHR", 4, 3, Right, Wraps, [=](Int, Int n, int by, int) { return rounded(n, by); }},
        {"RSRA", 6, 3, Right, Wraps, [=](Int d, Int n, int by, int) { return d + rounded(n, by); }},
        {"SRI", 8, 2, Right, Wraps, [](Int d, Int n, int by, int width) {
             return timesPowerOfTwo(timesPowerOfTwo(d, -width - by), width + by) + timesPowerOfTwo(n, by);
         }},
        {"SHL", 10, 1, Left, Wraps, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SLI", 10, 2, Left, Wraps, [](Int d, Int n, int by, int) {
             return timesPowerOfTwo(n, by) + (d - timesPowerOfTwo(timesPowerOfTwo(d, -by), by));
         }},
        {"QSHL", 14, 3, Left, Saturates, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SHRN", 16, 1, RightNarrow, Wraps, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"RSHRN", 17, 1, RightNarrow, Wraps, [=](Int, Int n, int by, int) { return rounded(n, by); }},
        {"QSHRN", 18, 3, RightNarrow, Saturates, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"QRSHRN", 19, 3, RightNarrow, Saturates, [=](Int, Int n, int by, int) { return rounded(n, by); }},
        {"SHLL, XTL", 20, 3, LeftLong, Wraps, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        // These take signed numbers, whatever U says.
        {"SQSHLU", 12, 4, Left, SaturatesUnsigned, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SQSHRUN", 16, 4, RightNarrow, SaturatesUnsigned, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SQRSHRUN", 17, 4, RightNarrow, SaturatesUnsigned, [=](Int, Int n, int by, int) { return rounded(n, by); }},
    };
    for (const auto &row : rows)
        for (unsigned u : {0u, 1u})
            for (unsigned size = 0; size < 4; ++size)
                for (bool quad : {false, true}) {
                    const bool exists = row.signs == 4 ? u == 1 : row.signs >> u & 1;
                    const bool sameSize = row.kind == Right || row.kind == Left;
                    if (!exists || (size == 3 && (!sameSize || !quad)))
                        continue;
                    const bool isSigned = !u || row.signs == 4;
                    const unsigned width = 8u << size;
                    const bool left = row.kind == Left || row.kind == LeftLong;
                    for (unsigned amount : {left ? 0 : width, 1u, width / 2 + 1, width - 1}) {
                        const U32 encoded = left ? width + amount : 2 * width - amount;
                        const int by = left ? int(amount) : -int(amount);
                        // There is no second register: its field has the amount.
                        const U32 word = 0x0F000400 | common(quad, u, 0) | encoded << 16 | row.opcode << 11;
                        const unsigned count = sameSize ? 16u >> size : 8u >> size;
                        const unsigned from = size + (row.kind == RightNarrow), to = size + (row.kind == LeftLong);
                        checkOneSource(row.name, word, [=](Outcome &o, const Register &n, const Register &) {
                            const Register before = o.d;
                            for (unsigned i = 0; i < count; ++i) {
                                const unsigned offset = quad && !sameSize ? count : 0;
                                if (sameSize && !quad && i >= count / 2) {
                                    put(o.d, size, i, 0);
                                    continue;
                                }
                                const unsigned source = i + (row.kind == LeftLong ? offset : 0), target = i + (row.kind == RightNarrow ? offset : 0);
                                const Int exact = row.exact(get(before, to, target, isSigned && row.opcode != 10), get(n, from, source, isSigned), by, int(width));
                                put(o.d, to, target, row.result == Wraps ? exact : o.saturate(exact, width, row.result == Saturates && isSigned));
                            }
                            if (row.kind == RightNarrow && !quad)
                                put(o.d, 3, 1, 0);
                        });
                    }
                }
}

} // namespace
