/*
 * Computes results of A64 vector instructions with the host's own arithmetic and compares bit
 * patterns and status flags with what translated code leaves behind. Most tests go through
 * checkNumbers, which completes the instruction word, fills the registers with random numbers, has
 * a callback compute the expected elements and then runs the guest code. CalculateLikeTheRoutines
 * compares two translators with each other instead, and the last two tests have tables of fixed
 * results. The host's floating-point environment is shared state: its flags are cleared before the
 * callbacks and read before guest code runs, and its rounding mode must be back at nearest after
 * each use.
 */
#include "CodeGen/VectorTest.h"

#include <cfenv>
#include <cmath>
#include <cstring>
#include <limits>

// Compares translated floating-point instructions for vectors with the same calculations in C++, flags included. Every NaN is the default
// one.

namespace {

// The first is a bit of the control register, the second one of the status register.
constexpr U32 defaultNaNs = 1u << 25, inexact = 1u << 4;

template <class Number>
constexpr unsigned sizeOf = sizeof(Number) == 8 ? 3 : 2;

template <class Number>
Number getNumber(const Register &r, unsigned index)
{
    Number number;
    std::memcpy(&number, &r[index * sizeof number], sizeof number);
    return number;
}

template <class Number>
void putNumber(Register &r, unsigned index, Number number)
{
    // Results are compared as bit patterns, so a NaN must have one pattern whatever the host
    // produced. Sources pass through here too, which leaves them without signalling NaNs.
    if (std::isnan(number))
        number = std::numeric_limits<Number>::quiet_NaN();
    std::memcpy(&r[index * sizeof number], &number, sizeof number);
}

// The flags that the host has raised, numbered as the guest's. Underflow isn't compared: the guest detects tiny results before rounding,
// the host after it.
U32 hostFlags()
{
    const int raised = std::fetestexcept(FE_ALL_EXCEPT);
    // Invalid operation is bit 0, division by zero bit 1, overflow bit 2 and inexact bit 4. Bit 3,
    // underflow, stays clear.
    return U32{(raised & FE_INVALID) != 0} | U32{(raised & FE_DIVBYZERO) != 0} << 1 | U32{(raised & FE_OVERFLOW) != 0} << 2
        | U32{(raised & FE_INEXACT) != 0} << 4;
}
// Bits 0, 1, 2 and 4, the same ones that hostFlags can set.
constexpr U32 comparedFlags = 0x17;

class VectorFloats : public Vectors {
protected:
    template <class Number>
    Number randomNumber()
    {
        constexpr Number infinity = std::numeric_limits<Number>::infinity(), tiny = std::numeric_limits<Number>::min();
        // Includes tiny / 4, a denormal number, and both zeros, whose signs matter for maxima,
        // minima and products.
        const Number special[] = {0, -Number{0}, 1, -1, Number{0.5}, infinity, -infinity, std::numeric_limits<Number>::quiet_NaN(),
            std::numeric_limits<Number>::max(), tiny, tiny / 4, -3, 1000000};
        if (random() % 4 == 0)
            return special[random() % std::size(special)];
        // Up to 31 bits of integer are scaled by 2^-50 to 2^-11, so magnitudes stay at or below
        // 2^20. Operands are often close enough for sums to cancel partly or to need rounding.
        return std::ldexp(Number(int(random())), int(random() % 40) - 50);
    }

    // result: computes an element of the destination from the old ones; "i" is its number.
    template <class Number, class Compute>
    void checkNumbers(const char *name, U32 word, bool quad, Compute &&compute)
    {
        constexpr unsigned size = sizeOf<Number>, perRegister = 16 / sizeof(Number);
        // Half a register has room for one double only. Vector instructions have no such
        // arrangement, so that case returns without a check.
        const unsigned count = quad ? perRegister : perRegister / 2;
        if (count < 2)
            return;
        // Instructions with one source have bits of their opcode in the field of the second.
        const U32 second = word & 0x400 ? 2 << 16 : 0;
        // The destination is v0 and the first source v1. Bit 22 selects doubles; the second source
        // is v2 if bit 10 of the word is set.
        translator.translate({word | (size & 1) << 22 | second | 1 << 5});
        for (unsigned round = 0; round < 400; ++round) {
            for (unsigned i = 0; i < 3; ++i)
                for (unsigned j = 0; j < perRegister; ++j)
                    putNumber(v(i), j, randomNumber<Number>());
            // Copies, because running the instruction overwrites v0, which some instructions also
            // read.
            const Register d = v(0), n = v(1), m = v(2);
            // Elements that the callback doesn't write are expected to be zero, as an instruction
            // on half a register clears the other half.
            Register expected{};
            // From here until hostFlags is read, only the expected calculation may raise flags.
            // The guest code runs later, since it may use the same host flags.
            std::feclearexcept(FE_ALL_EXCEPT);
            for (unsigned i = 0; i < count; ++i)
                compute(expected, i, d, n, m);
            // While the inexact flag is set already, the core lets the host compute more instructions.
            const U32 before = round % 4 ? inexact : 0, flags = hostFlags() | before;
            state.writeFpcr(defaultNaNs);
            // Status flags accumulate, so a flag that was set before must still be set afterwards,
            // even if the calculation is exact.
            state.writeFpsr(before);
            translator.machine.run();
            // Comparing patterns tells -0 from +0 and lets a NaN equal itself, which a comparison
            // of numbers wouldn't do.
            for (unsigned i = 0; i < perRegister; ++i)
                ASSERT_EQ(get(v(0), size, i, false) == get(expected, size, i, false), true)
                    << name << " element " << i << " of " << getNumber<Number>(n, i) << ", " << getNumber<Number>(m, i) << ", destination "
                    << getNumber<Number>(d, i) << ": " << getNumber<Number>(v(0), i) << " instead of " << getNumber<Number>(expected, i);
            // The flags belong to the whole vector, while the message shows just its first
            // elements.
            ASSERT_EQ(state.getFpscr() & comparedFlags, flags) << name << " of " << getNumber<Number>(n, 0) << ", " << getNumber<Number>(m, 0);
        }
    }
};
INSTANTIATE_TEST_SUITE_P(HostInstructionsAndRoutines, VectorFloats, testing::Bool());

// One calculation for both formats
struct Calculation {
    template <class F>
    constexpr Calculation(const char *name, U32 word, F f) : name(name), word(word), single(f), wide(f) {}

    const char *name;
    U32 word; // for elements of 32 bits in half a register
    float (*single)(float d, float n, float m);
    double (*wide)(double d, double n, double m);

    // The type of the arguments selects the precision, so each format is calculated without
    // passing through the other.
    float operator()(float d, float n, float m) const { return single(d, n, m); }
    double operator()(double d, double n, double m) const { return wide(d, n, m); }
};

// The greater of two numbers, of which +0 is greater than -0
template <class Number>
Number greater(Number a, Number b)
{
    // The sum of the operands is a NaN if one of them is. Equal operands need the sign test
    // because -0 == +0: for -0 and +0 it returns the second, and with the order reversed the
    // first.
    return std::isnan(a) || std::isnan(b) ? a + b : a == b ? (std::signbit(a) ? b : a) : a > b ? a : b;
}

template <class Number>
bool isZeroTimesInfinity(Number n, Number m)
{
    // C++ gives a NaN for this product. Several guest instructions replace it with a number of
    // their own.
    return (std::isinf(n) && m == 0) || (n == 0 && std::isinf(m));
}

// The host raises no flag for an infinity times zero if a NaN is added; the guest does.
template <class Number>
Number multipliedAndAdded(Number n, Number m, Number d)
{
    if (isZeroTimesInfinity(n, m))
        std::feraiseexcept(FE_INVALID);
    return std::fma(n, m, d);
}

// Without an inexact flag
template <class Number>
Number rounded(Number n, int direction)
{
    // The host's mode is changed for a single operation. If it weren't set back, later expected
    // results would be rounded in the wrong direction.
    std::fesetround(direction);
    const Number result = std::nearbyint(n);
    std::fesetround(FE_TONEAREST);
    return result;
}

TEST_P(VectorFloats, Calculate)
{
    // Minima are negated maxima of negated operands, which also makes -0 the smaller zero. FRSQRTS
    // is (3 - n * m) / 2; halving n first lets one fused operation compute it as 1.5 - n / 2 * m
    // with a single rounding. FRINTX uses rint, which raises the inexact flag, where FRINTI uses
    // nearbyint, which doesn't.
    static constexpr Calculation rows[] = {
        {"FADD", 0x0E20D400, [](auto, auto n, auto m) { return n + m; }},
        {"FSUB", 0x0EA0D400, [](auto, auto n, auto m) { return n - m; }},
        {"FMUL", 0x2E20DC00, [](auto, auto n, auto m) { return n * m; }},
        {"FDIV", 0x2E20FC00, [](auto, auto n, auto m) { return n / m; }},
        {"FMLA", 0x0E20CC00, [](auto d, auto n, auto m) { return multipliedAndAdded(n, m, d); }},
        {"FMLS", 0x0EA0CC00, [](auto d, auto n, auto m) { return multipliedAndAdded(-n, m, d); }},
        {"FABD", 0x2EA0D400, [](auto, auto n, auto m) { return std::fabs(n - m); }},
        {"FMAX", 0x0E20F400, [](auto, auto n, auto m) { return greater(n, m); }},
        {"FMIN", 0x0EA0F400, [](auto, auto n, auto m) { return -greater(-n, -m); }},
        {"FMINNM", 0x0EA0C400, [](auto, auto n, auto m) { return std::isnan(n) ? m : std::isnan(m) ? n : -greater(-n, -m); }},
        {"FMAXNM", 0x0E20C400, [](auto, auto n, auto m) { return std::isnan(n) ? m : std::isnan(m) ? n : greater(n, m); }},
        {"FMULX", 0x0E20DC00, [](auto, auto n, auto m) { return isZeroTimesInfinity(n, m) ? std::copysign(decltype(n){2}, n) * std::copysign(decltype(n){1}, m) : n * m; }},
        {"FRECPS", 0x0E20FC00, [](auto, auto n, auto m) { return isZeroTimesInfinity(n, m) ? 2 : std::fma(-n, m, decltype(n){2}); }},
        {"FRSQRTS", 0x0EA0FC00, [](auto, auto n, auto m) { return isZeroTimesInfinity(n, m) ? decltype(n){1.5} : std::fma(-n / 2, m, decltype(n){1.5}); }},
        {"FSQRT", 0x2EA1F800, [](auto, auto n, auto) { return std::sqrt(n); }},
        {"FRINTN", 0x0E218800, [](auto, auto n, auto) { return std::nearbyint(n); }},
        {"FRINTA", 0x2E218800, [](auto, auto n, auto) { return std::round(n); }},
        {"FRINTM", 0x0E219800, [](auto, auto n, auto) { return rounded(n, FE_DOWNWARD); }},
        {"FRINTZ", 0x0EA19800, [](auto, auto n, auto) { return rounded(n, FE_TOWARDZERO); }},
        {"FRINTI", 0x2EA19800, [](auto, auto n, auto) { return std::nearbyint(n); }},
        {"FRINTP", 0x0EA18800, [](auto, auto n, auto) { return rounded(n, FE_UPWARD); }},
        {"FRINTX", 0x2E219800, [](auto, auto n, auto) { return std::rint(n); }},
    };
    for (const Calculation &row : rows)
        for (bool quad : {false, true}) {
            // The argument only carries the type, as a template lambda can't easily be called with
            // an explicit one. Bit 30 of the word selects the whole register.
            const auto check = [&]<class Number>(Number) {
                checkNumbers<Number>(row.name, row.word | U32{quad} << 30, quad, [&](Register &result, unsigned i, const Register &d, const Register &n, const Register &m) {
                    putNumber(result, i, row(getNumber<Number>(d, i), getNumber<Number>(n, i), getNumber<Number>(m, i)));
                });
            };
            check(float{});
            check(double{});
        }
}

TEST_P(VectorFloats, ChangeSigns)
{
    for (unsigned size : {1u, 2u, 3u})
        for (bool negate : {false, true}) {
            // Halves have encodings of their own.
            const U32 word = (size == 1 ? 0x4EF8F800 : 0x4EA0F800 | (size & 1) << 22) | U32{negate} << 29;
            checkOneSource(negate ? "FNEG" : "FABS", word, [=](Outcome &o, const Register &n, const Register &) {
                o.d = n;
                // The sign is in the last byte of each element, at 3, 7, 11 and 15 for singles.
                // Only its top bit changes, so NaNs keep their other bits and no arithmetic takes
                // place.
                for (unsigned i = (1u << size) - 1; i < 16; i += 1u << size)
                    o.d[i] = static_cast<std::uint8_t>(negate ? n[i] ^ 0x80 : n[i] & 0x7f);
            });
        }
}

TEST_P(VectorFloats, Compare)
{
    static constexpr struct {
        const char *name;
        U32 word;
        // Doubles serve both formats, since each float converts to double exactly and keeps its
        // order.
        bool (*holds)(double n, double m);
    } rows[] = {
        {"FCMEQ", 0x0E20E400, [](double n, double m) { return n == m; }},
        {"FCMGE", 0x2E20E400, [](double n, double m) { return n >= m; }},
        {"FCMGT", 0x2EA0E400, [](double n, double m) { return n > m; }},
        {"FACGE", 0x2E20EC00, [](double n, double m) { return std::fabs(n) >= std::fabs(m); }},
        {"FACGT", 0x2EA0EC00, [](double n, double m) { return std::fabs(n) > std::fabs(m); }},
        {"FCMEQ with zero", 0x0EA0D800, [](double n, double) { return n == 0; }},
        {"FCMGE with zero", 0x2EA0C800, [](double n, double) { return n >= 0; }},
        {"FCMGT with zero", 0x0EA0C800, [](double n, double) { return n > 0; }},
        {"FCMLE with zero", 0x2EA0D800, [](double n, double) { return n <= 0; }},
        {"FCMLT with zero", 0x0EA0E800, [](double n, double) { return n < 0; }},
    };
    for (const auto &row : rows)
        for (bool quad : {false, true}) {
            const auto check = [&]<class Number>(Number) {
                checkNumbers<Number>(row.name, row.word | U32{quad} << 30, quad, [&](Register &result, unsigned i, const Register &, const Register &n, const Register &m) {
                    // A comparison that holds fills the element with ones, for which -1 stands in
                    // any size. With a NaN, each of these comparisons is false and gives 0.
                    put(result, sizeOf<Number>, i, row.holds(getNumber<Number>(n, i), getNumber<Number>(m, i)) ? -1 : 0);
                });
            };
            check(float{});
            check(double{});
        }
}

TEST_P(VectorFloats, CombineAllElements)
{
    static constexpr Calculation rows[] = {
        {"FMAX", 0x2E30F800, [](auto, auto n, auto m) { return greater(n, m); }},
        {"FMIN", 0x2EB0F800, [](auto, auto n, auto m) { return -greater(-n, -m); }},
        {"FMAXNM", 0x2E30C800, [](auto, auto n, auto m) { return std::isnan(n) ? m : std::isnan(m) ? n : greater(n, m); }},
        {"FMINNM", 0x2EB0C800, [](auto, auto n, auto m) { return std::isnan(n) ? m : std::isnan(m) ? n : -greater(-n, -m); }},
        {"FADD", 0x2E30D800, [](auto, auto n, auto m) { return n + m; }},
    };
    // Bit 30 extends the operation to four singles. Bits 28 and 30 together turn the word into the
    // scalar instruction that combines a pair.
    constexpr U32 four = 1u << 30, two = 5u << 28; // the instruction that adds up only two elements is a scalar one
    for (const Calculation &row : rows) {
        const auto checkPair = [&]<class Number>(Number) {
            // The last argument makes the count 2 for either format: two doubles fill a register,
            // two singles half of one. A count of 1 would skip the check. The callback still acts
            // once, for element 0, and the rest of the result is zero.
            checkNumbers<Number>(row.name, row.word | two, sizeof(Number) == 8, [&](Register &result, unsigned i, const Register &, const Register &n, const Register &) {
                if (i == 0)
                    putNumber(result, 0, row(Number{}, getNumber<Number>(n, 0), getNumber<Number>(n, 1)));
            });
        };
        checkPair(float{});
        checkPair(double{});
        // Adding up four singles isn't a single instruction of this group, so the sum is checked
        // for pairs alone.
        if (std::string_view(row.name) == "FADD")
            continue;
        checkNumbers<float>(row.name, row.word | four, true, [&](Register &result, unsigned i, const Register &, const Register &n, const Register &) {
            // Four elements are combined as a tree: 0 with 1, 2 with 3, then both results. The
            // order can matter when NaNs are among them.
            const auto pair = [&](unsigned first) { return row(0.0f, getNumber<float>(n, first), getNumber<float>(n, first + 1)); };
            if (i == 0)
                putNumber(result, 0, row(0.0f, pair(0), pair(2)));
        });
    }
}

TEST_P(VectorFloats, ConvertBetweenSinglesAndDoubles)
{
    for (unsigned upper : {0u, 1u}) {
        // The registers are filled with doubles, so the singles read here are halves of their
        // patterns. The upper form takes elements 2 and 3 instead of 0 and 1.
        checkNumbers<double>("FCVTL", 0x0E217800 | upper << 30, true, [&](Register &result, unsigned i, const Register &, const Register &n, const Register &) {
            putNumber(result, i, static_cast<double>(getNumber<float>(n, i + 2 * upper)));
        });
        // The lower form writes two singles and clears the rest. The upper form writes elements 2
        // and 3 and keeps the lower half of the destination, hence the copy from d.
        checkNumbers<double>("FCVTN", 0x0E216800 | upper << 30, true, [&](Register &result, unsigned i, const Register &d, const Register &n, const Register &) {
            putNumber(result, i + 2 * upper, static_cast<float>(getNumber<double>(n, i)));
            if (upper)
                put(result, 3, 0, get(d, 3, 0, false));
        });
    }

    // Elements of the source that aren't converted raise no flags.
    translator.translate({0x0E617800 | 1 << 5});
    // The two converted elements are 1.0. The two above them are signalling NaNs, which would
    // raise the invalid flag if host code converted the whole register.
    for (unsigned i = 0; i < 4; ++i)
        put(v(1), 2, i, i < 2 ? 0x3F800000 : 0x7FA00000);
    // Removes the flags of the earlier checks, since the test expects none.
    state.writeFpsr(0);
    translator.machine.run();
    EXPECT_EQ(state.getFpscr() & comparedFlags, 0);
}

// An integer of the same size; what doesn't fit saturates.
template <class Integer, class Number>
Integer toInteger(Number n)
{
    // The limit is a power of two, 2^31 for signed 32 bits, which either format represents
    // exactly. The greatest integer itself, 2^31 - 1, would be rounded as a float.
    const Number limit = std::ldexp(Number{1}, std::numeric_limits<Integer>::digits);
    const Number truncated = rounded(n, FE_TOWARDZERO);
    // Fractions are cut off before the test, so -0.5 fits an unsigned integer and becomes 0 with
    // the inexact flag. NaNs fail the comparisons and don't fit.
    const bool fits = truncated < limit && (std::is_signed_v<Integer> ? truncated >= -limit : truncated > -1);
    // A result that saturates raises the invalid flag alone, without inexact.
    if (!fits)
        std::feraiseexcept(FE_INVALID);
    else if (truncated != n)
        std::feraiseexcept(FE_INEXACT);
    // The cast is made only for values in range, because C++ doesn't define it for others. A NaN
    // gives 0; the rest goes to the limit on its side.
    return fits ? static_cast<Integer>(truncated) : !(n == n) ? 0 : n < 0 ? std::numeric_limits<Integer>::min() : std::numeric_limits<Integer>::max();
}

TEST_P(VectorFloats, ConvertIntegers)
{
    for (bool quad : {false, true}) {
        // The parameter u is bit 29 of the word, which selects unsigned integers.
        const auto check = [&]<class Number, class Integer>(Number, Integer, U32 u) {
            const unsigned size = sizeOf<Number>;
            const U32 q = U32{quad} << 30;
            checkNumbers<Number>("FCVTZ", 0x0EA1B800 | q | u, quad, [&](Register &result, unsigned i, const Register &, const Register &n, const Register &) {
                put(result, size, i, toInteger<Integer>(getNumber<Number>(n, i)));
            });
            checkNumbers<Number>("CVTF", 0x0E21D800 | q | u, quad, [&](Register &result, unsigned i, const Register &, const Register &n, const Register &) {
                // The integers are the patterns of the random numbers. Reading through a volatile
                // keeps the conversion at run time, where it can raise the host's inexact flag.
                const volatile auto integer = static_cast<Integer>(get(n, size, i, std::is_signed_v<Integer>));
                putNumber(result, i, static_cast<Number>(integer));
            });
            // Bits 22 to 16 hold 64 less the number of fraction bits, so 0x3E means 2; for doubles
            // they become 0x7E, or 128 less 2. The second source that checkNumbers adds sets a bit
            // that is set already. Dividing by 4 is exact here and adds no rounding.
            checkNumbers<Number>("CVTF of quarters", 0x0F3EE400 | q | u, quad, [&](Register &result, unsigned i, const Register &, const Register &n, const Register &) {
                const volatile auto integer = static_cast<Integer>(get(n, size, i, std::is_signed_v<Integer>));
                putNumber(result, i, static_cast<Number>(integer) / 4);
            });
        };
        check(float{}, std::int32_t{}, 0);
        check(float{}, std::uint32_t{}, 1 << 29);
        check(double{}, std::int64_t{}, 0);
        check(double{}, std::uint64_t{}, 1 << 29);
    }
}

TEST_P(VectorFloats, ConvertFormats)
{
    // 1.5, -inf, the smallest denormal and 65504 as halves; what a register has above them is for the second instruction.
    constexpr Register halves{0x00, 0x3e, 0x00, 0xfc, 0x01, 0x00, 0xff, 0x7b, 0x00, 0x40, 0x00, 0xc2, 0x00, 0x80, 0x00, 0x38};
    // The first four are the lower halves of the pattern above and the last four the upper ones,
    // so upper adds 4 to the index.
    constexpr float singles[] = {1.5f, -std::numeric_limits<float>::infinity(), 0x1p-24f, 65504, 2, -3, -0.0f, 0.5f};
    for (unsigned upper : {0u, 1u}) {
        v(1) = halves;
        // Random contents show whether the upper forms keep the lower half of their destination
        // and the lower forms clear the upper half.
        v(3) = v(5) = randomRegister();
        // fcvtl v2.4s, v1.4h; fcvtn v3.4h, v2.4s; fcvtl v4.2d, v2.2s; fcvtn v5.2s, v4.2d
        const U32 q = upper << 30;
        const Register before = v(3);
        // Each widening is followed by a narrowing of its result, which must restore the original
        // half register because widening loses nothing.
        translator.translate({0x0E217822 | q, 0x0E216843 | q, 0x0E617844 | q, 0x0E616885 | q});
        translator.machine.run();
        for (unsigned i = 0; i < 4; ++i)
            EXPECT_EQ(getNumber<float>(v(2), i), singles[4 * upper + i]);
        for (unsigned i = 0; i < 2; ++i)
            EXPECT_EQ(getNumber<double>(v(4), i), getNumber<float>(v(2), i + 2 * upper));
        EXPECT_EQ(get(v(3), 3, upper, false) == get(halves, 3, upper, false), true);
        // The half that isn't written: zero for the lower form, and what the register held before
        // for the upper one.
        EXPECT_EQ(get(v(3), 3, !upper, false) == (upper ? get(before, 3, 0, false) : 0), true);
        EXPECT_EQ(get(v(5), 3, upper, false) == get(v(2), 3, upper, false), true);
    }
}

// Host instructions and routines give the same results and flags in each mode.
TEST_P(VectorFloats, CalculateLikeTheRoutines)
{
    const struct {
        unsigned size; // of the sources
        std::vector<U32> words;
    } rows[] = {
        {1, {0x4E421420, 0x0E421420, 0x4EC21420, 0x6E421C20, 0x2E421C20, 0x6E423C20, 0x7EC21420, // fadd, fsub, fmul, fdiv, fabd
             0x4E420C20, 0x4EC20C20, 0x4E423C20, 0x4EC23C20, 0x6E42CC20, 0x6E42E420,             // fmla, fmls, frecps, frsqrts, fcmla, fcadd
             0x4EF9D820, 0x6EF9D820, 0x6EF9F820, 0x4E79C820, 0x4EF9A820, 0x0E79D820, 0x6E421420, // frecpe, frsqrte, fsqrt, fcvtas, fcvtps, scvtf, faddp
             0x4E423420, 0x6E422420, 0x4E30F820, 0x6E799820, 0x4E22EC20, 0x6E22CC20,             // fmax, fcmge, fmaxv, frintx, fmlal, fmlal2
             0x0E217820, 0x4E217820}},                                                           // fcvtl
        {2, {0x0E216820, 0x4E216820, 0x4EA1D820, 0x6EA1D820, 0x6E21C820, 0x2EA1A820, 0x6E218820, // fcvtn, frecpe, frsqrte, fcvtau, fcvtpu, frinta
             0x4E21E820, 0x6E21F820, 0x6E82CC20, 0x6E22D420, 0x5E22FC20, 0x5F821020, 0x7E22E420, // frint32z, frint64x, fcmla, faddp, frecps, fmla, fcmge
             0x6E42FC20, 0x6E42EC20, 0x6EC2FC20, 0x4F38FC20}},                                   // bfdot, bfmmla, bfmlalt, fcvtzs with a fraction
        {3, {0x4EE1D820, 0x6EE1D820, 0x4E61C820, 0x4E61D820, 0x6E61D820, 0x6EC2C420, 0x5EE2FC20}}, // frecpe, frsqrte, fcvtas, scvtf, ucvtf, fcmla, frsqrts
    };
    constexpr U32 alternativeHalves = 1u << 26, flushToZero = 1u << 24, flushHalves = 1u << 19;
    WordTranslator routines(WordTranslator::withVectors);
    // This translator has to be changed before it translates anything; the other keeps the setting
    // of the test's parameter.
    routines.machine.compiler.usesVectorInstructions = false;
    routines.machine.core.state.fpAccessTrapWord = 0;
    const auto randomPattern = [&](unsigned size) -> U64 {
        const unsigned fractionBits = size == 1 ? 10 : size == 2 ? 23 : 52, signBit = (8u << size) - 1;
        // These are patterns, not values: "one" is a step of the exponent and thereby the smallest
        // normal number. For halves it is 0x400, infinity is 0x7C00, and middle comes to 0x3C00,
        // which is 1.0.
        const U64 one = U64{1} << fractionBits, infinity = (U64{1} << signBit) - one, middle = infinity / 2 / one * one, any = U64{random()} << 32 | random();
        // Zero, the smallest and greatest denormal numbers, the smallest normal ones, 1.0, the
        // greatest finite number, infinity, a signalling NaN and a quiet one.
        const U64 special[] = {0, 1, one - 1, one, one + 1, middle, infinity - 1, infinity, infinity + 1, infinity + one / 2};
        const U64 kind = random() % 64;
        // Of 64 cases, 2 are special and 2 are any finite number. The others lie from 2^-10 to
        // just below 2^10, where the operands of a sum or product affect each other.
        return U64{random() % 2} << signBit | (kind < 2 ? special[random() % std::size(special)] : kind < 4 ? any % infinity : middle - 10 * one + any % (20 * one));
    };
    const auto check = [&](U32 word, unsigned size, U32 control) {
        constexpr U32 readStatus = 0xD53B4420; // mrs x0, fpsr: after it, the host has its usual modes
        // The control word is set before translation. In the rounds below, other control bits
        // change while the same translated code is used again.
        for (WordTranslator *const by : {&translator, &routines}) {
            by->machine.core.state.writeFpcr(control);
            by->translate({readStatus, word});
        }
        for (unsigned round = 0; round < 1000; ++round) {
            Register sources[3];
            for (Register &source : sources)
                for (unsigned i = 0; i < 16u >> size; ++i)
                    put(source, size, i, randomPattern(size));
            // Narrowing to halves gets singles from 2^-16 to just below 2^17, a little beyond both
            // ends of the normal range of halves. In each eighth round, the upper 16 bits are a
            // random pattern of a half instead.
            if (word == 0x0E216820 || word == 0x4E216820)
                for (unsigned i = 0; i < 4; ++i) // single-precision numbers in the range of half precision
                    put(sources[1], 2, i, round % 8 ? Int{0x37800000 + random() % 0x10800000} : Int(randomPattern(1)) << 16 | random() % 0x10000);
            // The 24 steps cover eight halves in three registers. Elements of v0 become 0x400,
            // which is 2^-14, and those of v1 and v2 become 4, which is 2^-22.
            if (size == 1 && round % 16 == 0) // a tiny product beside the smallest normal number, to which sums are rounded up
                for (unsigned i = 0; i < 24; ++i)
                    put(sources[i % 3], size, i / 3, i % 3 ? 4 : 0x400);
            const auto outcome = [&](WordTranslator &by) {
                auto &core = by.machine.core.state;
                // Bits 0, 1, 2 and 4 of the round number switch one setting each, so 32 rounds go
                // through their combinations.
                core.writeFpcr(control | (round & 1 ? defaultNaNs : 0) | (round & 2 ? alternativeHalves : 0) | (round & 4 ? flushHalves : 0));
                core.writeFpsr(round & 16 ? inexact : 0);
                // Also writes v0 again: it holds the result of the last run, and some of the
                // instructions read it.
                for (unsigned i = 0; i < 3; ++i)
                    std::memcpy(core.vectorRegister(i), &sources[i], sizeof(Register));
                by.machine.run();
                Register result;
                std::memcpy(&result, core.vectorRegister(0), sizeof result);
                // The whole status word is compared, underflow included, because both sides follow
                // the guest's rules rather than the host's.
                return std::pair(result, core.getFpscr());
            };
            ASSERT_EQ(outcome(translator), outcome(routines)) << std::hex << word << " with " << control << " in round " << round;
        }
    };
    for (const auto &row : rows)
        for (const U32 word : row.words)
            for (const U32 control : {0u, flushToZero})
                check(word, row.size, control);
}

TEST_P(VectorFloats, ArrangeElementsOtherwise)
{
    // 1 + 2i and 5 + 6i, 3 + 4i and 7 + 8i
    const float n[] = {1, 2, 5, 6}, m[] = {3, 4, 7, 8};
    // The destination starts as 100 in each element, which shows where an instruction accumulates:
    // fmla by element 0 gives 100 + 1 * 3 and 100 + 2 * 3. The fcmla by #90 subtracts 2 * 4 from
    // the real part and adds 2 * 3 to the imaginary one, for 92 and 106.
    const struct {
        const char *instruction;
        U32 word;
        // Zeros stand for elements above a scalar or half a register, which the instruction must
        // clear.
        float expected[4];
    } rows[] = {
        {"faddp v0.4s, v1.4s, v2.4s", 0x6E22D420, {3, 11, 7, 15}},
        {"fmaxp v0.4s, v1.4s, v2.4s", 0x6E22F420, {2, 6, 4, 8}},
        {"faddp s0, v1.2s", 0x7E30D820, {3, 0, 0, 0}},
        {"fmaxv s0, v1.4s", 0x6E30F820, {6, 0, 0, 0}},
        {"fminnmv s0, v1.4s", 0x6EB0C820, {1, 0, 0, 0}},
        {"fmul v0.4s, v1.4s, v2.s[3]", 0x4FA29820, {8, 16, 40, 48}},
        {"fmla v0.2s, v1.2s, v2.s[0]", 0x0F821020, {103, 106, 0, 0}},
        {"fmul s0, s1, v2.s[1]", 0x5FA29020, {4, 0, 0, 0}},
        {"fcadd v0.4s, v1.4s, v2.4s, #90", 0x6E82E420, {-3, 5, -3, 13}},
        {"fcadd v0.4s, v1.4s, v2.4s, #270", 0x6E82F420, {5, -1, 13, -1}},
        {"fcmla v0.4s, v1.4s, v2.4s, #0", 0x6E82C420, {103, 104, 135, 140}},
        {"fcmla v0.4s, v1.4s, v2.4s, #90", 0x6E82CC20, {92, 106, 52, 142}},
        {"fcmla v0.4s, v1.4s, v2.s[1], #180", 0x6F825820, {93, 92, 65, 60}},
    };
    for (const auto &row : rows) {
        for (unsigned i = 0; i < 4; ++i) {
            putNumber(v(0), i, 100.0f);
            putNumber(v(1), i, n[i]);
            putNumber(v(2), i, m[i]);
        }
        translator.translate({row.word});
        translator.machine.run();
        for (unsigned i = 0; i < 4; ++i)
            EXPECT_EQ(getNumber<float>(v(0), i), row.expected[i]) << row.instruction << " element " << i;
    }
}

// Raw patterns of 64 bits, in both halves of all registers
TEST_P(VectorFloats, GiveKnownResults)
{
    constexpr struct {
        const char *instruction;
        U32 word;
        // The sources repeat their 64 bits in both halves of a register. The results are given for
        // each half, since narrowing clears the upper one and fmlal reads different elements for
        // it.
        U64 d, n, m, expected[2];
    } rows[] = {
        {"urecpe v0.4s, v1.4s", 0x4EA1C820, 0, 0x80000000C0000000, 0, {0xFF800000AA800000, 0xFF800000AA800000}},
        {"urecpe of less than a half", 0x4EA1C820, 0, 0x7FFFFFFF00000000, 0, {~0ull, ~0ull}},
        {"ursqrte v0.4s, v1.4s", 0x6EA1C820, 0, 0x4000000000000001, 0, {0xFF800000FFFFFFFF, 0xFF800000FFFFFFFF}},
        {"frecpe v0.4s, v1.4s", 0x4EA1D820, 0, 0x4000000040000000, 0, {0x3EFF80003EFF8000, 0x3EFF80003EFF8000}},
        {"frecps: 2 - 1.5 * 2", 0x4E22FC20, 0, 0x3FC000003FC00000, 0x4000000040000000, {0xBF800000BF800000, 0xBF800000BF800000}},
        {"frsqrts: (3 - 1 * 2) / 2", 0x4EA2FC20, 0, 0x3F8000003F800000, 0x4000000040000000, {0x3F0000003F000000, 0x3F0000003F000000}},
        {"fmulx of infinity and zero", 0x4E22DC20, 0, 0x7F80000000000000, 0x00000000FF800000, {0x40000000C0000000, 0x40000000C0000000}},
        // 1 + 2^-40 isn't 1
        {"fcvtxn v0.2s, v1.2d", 0x2E616820, 5, 0x3FF0000000001000, 0, {0x3F8000013F800001, 0}},
        // 100 + (1, 2, 3, 4) * 0.5 and the like, with halves
        {"fmlal v0.4s, v1.4h, v2.4h", 0x4E22EC20, 0x42C8000042C80000, 0x4400420040003C00, 0x3800380038003800, {0x42CA000042C90000, 0x42CC000042CB0000}},
        {"fmlal2 v0.2s, v1.2h, v2.2h", 0x2E22CC20, 0x42C8000042C80000, 0x4400420040003C00, 0x3800380038003800, {0x42CC000042CB0000, 0}},
        {"fmlsl v0.2s, v1.2h, v2.h[1]", 0x0F924020, 0x42C8000042C80000, 0x4400420040003C00, 0x3800380038003800, {0x42C6000042C70000, 0}},
        // 1 and (1, 2, 3, 4) * (2, 2, 1, 1) as BFloat16 numbers
        {"bfdot v0.4s, v1.8h, v2.8h", 0x6E42FC20, 0x3F8000003F800000, 0x4080404040003F80, 0x3F803F8040004000, {0x4100000040E00000, 0x4100000040E00000}},
        {"bfmmla v0.4s, v1.8h, v2.8h", 0x6E42EC20, 0x3F8000003F800000, 0x4080404040003F80, 0x3F803F8040004000, {0x4160000041600000, 0x4160000041600000}},
        {"bfmlalb v0.4s, v1.8h, v2.8h", 0x2EC2FC20, 0x3F8000003F800000, 0x4080404040003F80, 0x3F803F8040004000, {0x4080000040400000, 0x4080000040400000}},
        {"bfmlalt v0.4s, v1.8h, v2.8h", 0x6EC2FC20, 0x3F8000003F800000, 0x4080404040003F80, 0x3F803F8040004000, {0x40A0000040A00000, 0x40A0000040A00000}},
        {"frint32z v0.2d, v1.2d", 0x4E61E820, 0, 0xC1E0000000200000, 0, {0xC1E0000000000000, 0xC1E0000000000000}},
        {"frint32z of 2^31", 0x4E61E820, 0, 0x41E0000000000000, 0, {0xC1E0000000000000, 0xC1E0000000000000}},
        {"fcvtzs v0.2d, v1.2d, #8", 0x4F78FC20, 0, 0x3FF8000000000000, 0, {0x180, 0x180}},
        {"scvtf v0.4s, v1.4s, #4", 0x4F3CE420, 0, 0x00000008FFFFFFF0, 0, {0x3F000000BF800000, 0x3F000000BF800000}},
    };
    // Some rows can be followed by hand. The bfdot adds 1 + 1 * 2 + 2 * 2 = 7 and 1 + 3 * 1 + 4 *
    // 1 = 8. With 8 fraction bits, fcvtzs makes 1.5 * 256 = 0x180, and scvtf with 4 turns 8 into
    // 0.5 and -16 into -1. The fcvtxn rounds to an odd last bit, so 1 + 2^-40 ends in 1 instead of
    // becoming exactly 1.
    for (const auto &row : rows) {
        for (unsigned half : {0u, 1u}) {
            // The registers are filled again for each row, because the previous instruction has
            // overwritten v0.
            put(v(0), 3, half, row.d);
            put(v(1), 3, half, row.n);
            put(v(2), 3, half, row.m);
        }
        translator.translate({row.word});
        translator.machine.run();
        for (unsigned half : {0u, 1u})
            EXPECT_EQ(static_cast<U64>(get(v(0), 3, half, false)), row.expected[half]) << std::hex << row.instruction << ", half " << half;
    }
}

} // namespace
