/*
 * Runs AArch64 floating-point instructions on an emulated machine and compares the registers and
 * flags they leave with answers computed on the host. For the broad tests, testInstructions lays
 * out operands and modes as an array of cases in guest memory, emits one loop per instruction that
 * walks its part of the array and stores results beside the inputs, and then reads the array back.
 * Expected values come from witness arithmetic in __float128 or from plain bit operations. The
 * later tests cover traps, merging and special modes with short programs that hand back one exit
 * code or a trap message.
 */
#include "Guest/GuestProgram.h"
#include "Host/Machine.h"
#include "RandomOperands.h"
#include "Witness.h"

#include <gtest/gtest.h>

#include <bit>
#include <functional>
#include <optional>

// Scalar floating-point instructions in guest programs: each on special operands in each mode, with the inexact flag clear
// and set before. Nothing of the library has a part in the answers.

namespace {

using U64 = std::uint64_t;
using U32 = std::uint32_t;

// These are the bits of the cumulative flags in FPSR. The trap test shifts the same values left by
// 8 to get the matching enable bits of FPCR.
enum : U32 { IOC = 1, DZC = 2, OFC = 4, UFC = 8, IXC = 16 };

// What an instruction leaves. A register without an answer must stay as it was.
struct Answer {
    // An empty vector means that all 128 bits of v0 must still be the ones that the loop put
    // there. A given vector is the low half, and the upper half must then be zero.
    std::optional<U64> vector = {}, general = {};
    // The flags are those that the instruction adds to whatever was set before. In nzcv, N is 8, Z
    // is 4, C is 2 and V is 1; the comparison shifts it to bits 31 to 28.
    U32 flags = 0, nzcv = 0;
};

// Reads v1, v2 and v3, or x2, which has the bits of v1; writes v0 or x0.
struct Instruction {
    std::string name;
    U32 word;
    // The operands arrive as whole 64-bit registers, with junk above a narrower format, so an
    // answer has to cut them to the format's width itself.
    std::function<Answer(const FpModes &, U64 n, U64 m, U64 a)> answer;
    bool anyMode = false; // whether the answer considers all modes, and not only rounding
    // Chooses the integer operands for x2 when the cases are built, where the type field would
    // give floating-point ones.
    bool fromInteger = false;
};

// The guest loop addresses these fields by fixed offsets: operands at 0, 8 and 16, FPCR and FPSR
// at 24 and 28, v0 at 32, x0 at 48, and the flags at 56 and 60. The size must stay 64 bytes,
// because the loop advances x1 by that. A changed field needs changed instruction words.
struct Case {
    U64 n, m, a;
    U32 fpcr, fpsr;
    U64 v0[2], x0;
    U32 flags, nzcv;
};

// Expects the first case in x1 and a count above zero in x8. NZCV is cleared so that the condition
// ne holds and eq fails, and v0 and x0 are filled with ones so that a missing or partial write
// shows. The final branch goes back 17 words, so a word added or removed here needs a new branch
// offset.
constexpr U32 loop[] = {
    0x6d400821, // ldp d1, d2, [x1]
    0xfd400823, // ldr d3, [x1, #16]
    0xf9400022, // ldr x2, [x1]
    0x29431023, // ldp w3, w4, [x1, #24]
    0xd51b4403, // msr fpcr, x3
    0xd51b4424, // msr fpsr, x4
    0xd51b421f, // msr nzcv, xzr
    0x4f07e7e0, // movi v0.16b, #0xff
    0x92800000, // mov x0, #-1
    0,          // the instruction
    0xd53b4425, // mrs x5, fpsr
    0xd53b4206, // mrs x6, nzcv
    0x3d800820, // str q0, [x1, #32]
    0xf9001820, // str x0, [x1, #48]
    0x29071825, // stp w5, w6, [x1, #56]
    0x91010021, // add x1, x1, #64
    0xf1000508, // subs x8, x8, #1
    0x54fffde1, // b.ne loop
};
// A semihosting exit call: x0 holds the operation and x1 the address of the block with the reason
// and the exit code.
constexpr U32 end[] = {0xd2800300 /* mov x0, #0x18 */, 0xd2a00021 /* mov x1, #0x10000 */, 0xd45e0000 /* hlt #0xf000 */};
// Code starts at address 0 and has to end below the exit block. The two addresses are also written
// into instruction words, in the array above and in the start-up code of testInstructions, and
// must change together with them.
constexpr U64 exitBlock[] = {0x20026, 0}, exitBlockAddress = 0x10000, dataAddress = 0x100000;

// --- Answers

template <class Format>
constexpr U32 typeField = (Format::width == 64 ? 1u : Format::width == 32 ? 0u : 3u) << 22;

__float128 integral(__float128 value, Rounding rounding)
{
    // From 2^100 on, a value with the at most 53 significant bits of a double has no fraction
    // left, so it is already its own integral value and needs no conversion to an integer.
    const bool hasFraction = value < 0x1p100 && value > -0x1p100;
    return hasFraction ? static_cast<__float128>(integerAsWitness(value, rounding).value) : value;
}

// The functions that return lambdas capture their parameters by value, because the lambdas live on
// in the instruction list after the call. Each answer looks at the operands it needs and ignores
// the rest.
template <class Format>
struct Answers {
    using Value = typename Format::Value;

    // Sign and payload survive; setting the quiet bit is the sole change. DN isn't considered,
    // which is why instructions using this run with the rounding modes alone.
    static Answer nan(Value a) { return {.vector = a | Format::quietBit, .flags = Format::isSignalingNaN(a) ? IOC : 0u}; }

    // One fused operation serves four instructions by negating operands before the calculation, so
    // that directed rounding sees the true sign. Negating the result instead comes after rounding:
    // a product rounded up and then negated has moved down, which is what fnmul needs.
    static auto arithmetic(Operation operation, bool negateN = false, bool negateA = false, bool negateResult = false)
    {
        return [=](const FpModes &modes, U64 n, U64 m, U64 a) -> Answer {
            const auto negated = [&](U64 x, bool negate) {
                const auto value = static_cast<Value>(x);
                // With AH set, a NaN keeps its sign where a number would be negated. The same rule
                // applies to the result below.
                return negate && !(modes.AH && Format::isNaN(value)) ? Format::negated(value) : value;
            };
            const WitnessResult result
                = witness<Format>(operation, modes, {negated(n, negateN), static_cast<Value>(m), negated(a, negateA)});
            return {.vector = negated(result.pattern, negateResult), .flags = result.flags};
        };
    }

    static auto extreme(bool maximum, bool preferNumbers)
    {
        return [=](const FpModes &modes, U64 n, U64 m, U64) -> Answer {
            const auto a = static_cast<Value>(n), b = static_cast<Value>(m);
            if (Format::isNaN(a) || Format::isNaN(b)) {
                // With exactly one quiet NaN and no signaling one, the number forms return the
                // other operand and raise nothing. Two NaNs, or a signaling one, take the same way
                // as in the plain forms.
                const bool onlyQuiet = !Format::isSignalingNaN(a) && !Format::isSignalingNaN(b);
                if (preferNumbers && onlyQuiet && Format::isNaN(a) != Format::isNaN(b))
                    return {.vector = Format::isNaN(a) ? b : a};
                // An addition of the same operands picks the same NaN, quiets it and raises the
                // same flag, so the rules for NaNs needn't be repeated here.
                const WitnessResult sum = witness<Format>(Operation::Add, modes, {a, b, 0});
                return {.vector = sum.pattern, .flags = sum.flags};
            }
            // Zeros of different sign compare equal as values, so the sign decides and -0 counts
            // as less than +0. For a = -0 and b = +0 the maximum is then b and the minimum is a.
            // Other equal values have the same pattern, and either will do.
            const bool aIsLess = valueOf<Format>(a) == valueOf<Format>(b) ? Format::isNegative(a) : valueOf<Format>(a) < valueOf<Format>(b);
            return {.vector = aIsLess == maximum ? b : a};
        };
    }

    static auto comparison(bool signaling, bool withZero)
    {
        return [=](const FpModes &, U64 n, U64 m, U64) -> Answer {
            const auto a = static_cast<Value>(n), b = static_cast<Value>(withZero ? 0 : m);
            // An unordered result sets C and V. A quiet NaN raises the invalid flag in the
            // signaling forms alone, a signaling NaN in both.
            if (Format::isNaN(a) || Format::isNaN(b))
                return {.flags = signaling || Format::isSignalingNaN(a) || Format::isSignalingNaN(b) ? IOC : 0u, .nzcv = 3};
            const __float128 x = valueOf<Format>(a), y = valueOf<Format>(b);
            // Less sets N, equal sets Z and C, and greater sets C. -0 against zero is equal and
            // gives 6.
            return {.nzcv = x < y ? 8u : x == y ? 6u : 2u};
        };
    }

    // Without a rounding of its own, the instruction takes the one in FPCR.
    static auto toIntegral(std::optional<Rounding> own, bool exact)
    {
        return [=](const FpModes &modes, U64 n, U64, U64) -> Answer {
            const auto a = static_cast<Value>(n);
            if (Format::isNaN(a))
                return nan(a);
            if (Format::isInfinity(a))
                return {.vector = a};
            const __float128 value = valueOf<Format>(a), result = integral(value, own.value_or(modes.rounding));
            // The integer has lost the sign of a zero, so it is taken from the operand: -0.9
            // towards zero gives -0. Otherwise the result fits the format exactly, and the
            // rounding named here never has anything to do.
            const U64 pattern = result == 0 ? Format::sign(a) : roundAsWitness<Format>(result, {.rounding = Rounding::TowardsZero}).pattern;
            return {.vector = pattern, .flags = exact && result != value ? IXC : 0u};
        };
    }

    // Out of range: the most negative integer.
    static auto toBounded(std::optional<Rounding> own, int width)
    {
        return [=](const FpModes &modes, U64 n, U64, U64) -> Answer {
            const auto a = static_cast<Value>(n);
            const __float128 limit = width == 64 ? 0x1p63 : 0x1p31, value = valueOf<Format>(a);
            // A NaN or an infinity is replaced with the limit, which is itself out of range, so
            // both end in the branch below whatever their sign.
            const __float128 result = Format::isNaN(a) || Format::isInfinity(a) ? limit : integral(value, own.value_or(modes.rounding));
            // The test is on the rounded value, and -limit itself is allowed. For 32 bits,
            // -2147483648.5 towards zero becomes -2^31 and is merely inexact; towards minus it
            // becomes -2147483649 and is invalid. The pattern is the same in both cases, so the
            // flags alone tell them apart.
            if (result >= limit || result < -limit)
                return {.vector = roundAsWitness<Format>(-limit, {.rounding = Rounding::TowardsZero}).pattern, .flags = IOC};
            const U64 pattern = result == 0 ? Format::sign(a) : roundAsWitness<Format>(result, {.rounding = Rounding::TowardsZero}).pattern;
            return {.vector = pattern, .flags = result != value ? IXC : 0u};
        };
    }

    static auto toInteger(Rounding rounding, int width, bool isSigned, int fractionBits)
    {
        return [=](const FpModes &, U64 n, U64, U64) -> Answer {
            const auto a = static_cast<Value>(n);
            const U64 ones = ~U64{0} >> (64 - width);
            // Both are register patterns. For 32 signed bits, largest is 0x7fffffff and smallest
            // is 0x80000000, with the upper half of x0 zero.
            const U64 largest = isSigned ? ones >> 1 : ones, smallest = isSigned ? (ones >> 1) + 1 : 0;
            if (Format::isNaN(a))
                return {.general = 0, .flags = IOC};
            if (Format::isInfinity(a))
                return {.general = Format::isNegative(a) ? smallest : largest, .flags = IOC};
            // Scaling by a power of two is exact in __float128, so there is one rounding. With 7
            // fraction bits, 2.5 becomes 320.
            const __float128 value = valueOf<Format>(a) * std::ldexp(1.0, fractionBits), result = integral(value, rounding);
            if (result > largest)
                return {.general = largest, .flags = IOC};
            // Rounding comes before the range check: for an unsigned result, -0.9 towards zero is
            // 0 and just inexact, but towards minus it is -1, which saturates to 0 and is invalid.
            if (result < (isSigned ? -static_cast<__float128>(smallest) : 0))
                return {.general = smallest, .flags = IOC};
            // __int128 holds both negative results and unsigned ones up to 2^64 - 1. The mask
            // clears the upper half for a w register: -3.5 towards zero gives 0xfffffffd.
            return {.general = static_cast<U64>(static_cast<__int128>(result)) & ones, .flags = result != value ? IXC : 0u};
        };
    }

    static auto fromInteger(int width, bool isSigned, int fractionBits)
    {
        return [=](const FpModes &modes, U64 n, U64, U64) -> Answer {
            // Shifting up drops what lies above the width; shifting back down then extends by sign
            // or by zeros. For 32 bits, 0xffffffff becomes -1 if signed and 4294967295 if not.
            const U64 up = n << (64 - width);
            const __float128 value = isSigned ? static_cast<__float128>(static_cast<std::int64_t>(up) >> (64 - width))
                                              : static_cast<__float128>(up >> (64 - width));
            return rounded(value * std::ldexp(1.0, -fractionBits), modes);
        };
    }

    static Answer rounded(__float128 value, const FpModes &modes)
    {
        const WitnessResult result = roundAsWitness<Format>(value, modes);
        return {.vector = result.pattern, .flags = result.flags};
    }

    template <class From>
    static Answer converted(const FpModes &modes, U64 n, U64, U64)
    {
        const auto a = static_cast<typename From::Value>(n);
        const U64 sign = From::isNegative(a) ? Format::signBit : 0;
        if (From::isNaN(a)) {
            constexpr int narrower = From::fractionBits - Format::fractionBits;
            // The payload stays aligned at the top of the fraction: from double to single the low
            // 29 bits are lost, and the other way zeros come in below. The calls of std::max keep
            // the shift count of the branch not taken from being negative.
            const U64 fraction = From::fraction(a), payload = narrower > 0 ? fraction >> std::max(narrower, 0) : fraction << std::max(-narrower, 0);
            return {.vector = sign | Format::infinity | Format::quietBit | payload, .flags = From::isSignalingNaN(a) ? IOC : 0u};
        }
        // These are exact in every format, so the answer is built from the sign and the pattern,
        // without rounding or flags.
        if (From::isInfinity(a) || From::isZero(a))
            return {.vector = sign | (From::isInfinity(a) ? Format::infinity : 0)};
        return rounded(valueOf<From>(a), modes);
    }
};

// --- Instructions

template <class Format>
void addInstructions(std::vector<Instruction> &list)
{
    using A = Answers<Format>;
    const std::string suffix = Format::width == 64 ? " d" : Format::width == 32 ? " s" : " h";
    // Puts the type field of the format into the word. The returned reference holds only until the
    // next addition, since the list may then move its elements; callers use it at once.
    const auto add = [&](const char *name, U32 word, auto answer, bool anyMode = false) -> Instruction & {
        return list.emplace_back(name + suffix, word | typeField<Format>, answer, anyMode);
    };

    // The register fields: Rn is 1, Rm is 2, Ra is 3, and Rd stays 0. They must agree with the
    // registers that the loop loads and stores.
    constexpr U32 nm = 2 << 16 | 1 << 5, nma = nm | 3 << 10, n = 1 << 5;
    constexpr U32 twoSources = 0x1e200800 | nm, threeSources = 0x1f000000 | nma, oneSource = 0x1e204000 | n;
    add("fmul", twoSources, A::arithmetic(Operation::Mul), true);
    add("fdiv", twoSources | 1 << 12, A::arithmetic(Operation::Div), true);
    add("fadd", twoSources | 2 << 12, A::arithmetic(Operation::Add), true);
    add("fsub", twoSources | 3 << 12, A::arithmetic(Operation::Sub), true);
    add("fmax", twoSources | 4 << 12, A::extreme(true, false));
    add("fmin", twoSources | 5 << 12, A::extreme(false, false));
    add("fmaxnm", twoSources | 6 << 12, A::extreme(true, true));
    add("fminnm", twoSources | 7 << 12, A::extreme(false, true));
    add("fnmul", twoSources | 8 << 12, A::arithmetic(Operation::Mul, false, false, true), true);
    add("fmadd", threeSources, A::arithmetic(Operation::MulAdd), true);
    // The product's sign is changed through n: fmsub is a - n*m, fnmadd is -a - n*m and fnmsub is
    // n*m - a.
    add("fmsub", threeSources | 1 << 15, A::arithmetic(Operation::MulAdd, true), true);
    add("fnmadd", threeSources | 1 << 21, A::arithmetic(Operation::MulAdd, true, true), true);
    add("fnmsub", threeSources | 1 << 21 | 1 << 15, A::arithmetic(Operation::MulAdd, false, true), true);
    add("fsqrt", oneSource | 3 << 15, A::arithmetic(Operation::Sqrt), true);

    // This and the next two instructions work on bits: a signaling NaN passes without being
    // quieted and without a flag.
    add("fmov", oneSource, [](const FpModes &, U64 n, U64, U64) { return Answer{.vector = static_cast<typename Format::Value>(n)}; });
    add("fabs", oneSource | 1 << 15, [](const FpModes &, U64 n, U64, U64) { return Answer{.vector = Format::magnitude(static_cast<typename Format::Value>(n))}; });
    add("fneg", oneSource | 2 << 15, [](const FpModes &, U64 n, U64, U64) { return Answer{.vector = Format::negated(static_cast<typename Format::Value>(n))}; });
    add("fmov #-1.5", 0x1e201000 | 0xf8 << 13, [](const FpModes &, U64, U64, U64) { return Answer{.vector = Format::oneAndAHalf | Format::signBit}; });
    // The loop has cleared NZCV, so ne selects the first operand and eq the second.
    add("fcsel ne", 0x1e200c00 | nm | 1 << 12, [](const FpModes &, U64 n, U64, U64) { return Answer{.vector = static_cast<typename Format::Value>(n)}; });
    add("fcsel eq", 0x1e200c00 | nm, [](const FpModes &, U64, U64 m, U64) { return Answer{.vector = static_cast<typename Format::Value>(m)}; });

    add("fcmp", 0x1e202000 | nm, A::comparison(false, false));
    add("fcmp #0", 0x1e202008 | n, A::comparison(false, true));
    add("fcmpe", 0x1e202010 | nm, A::comparison(true, false));
    add("fcmpe #0", 0x1e202018 | n, A::comparison(true, true));
    add("fccmp ne", 0x1e200400 | nm | 1 << 12, A::comparison(false, false));
    add("fccmpe ne", 0x1e200410 | nm | 1 << 12, A::comparison(true, false));
    // The condition fails, so nothing is compared: the immediate 10 from the low bits of the word
    // goes to NZCV, and even a NaN raises nothing.
    add("fccmpe eq", 0x1e20041a | nm, [](const FpModes &, U64, U64, U64) { return Answer{.nzcv = 10}; });

    // The order is that of the encodings, for the opcodes 8 to 12 of frint and for the rounding
    // field of fcvt. The names below run in parallel.
    const Rounding own[] = {Rounding::TiesToEven, Rounding::TowardsPlus, Rounding::TowardsMinus, Rounding::TowardsZero, Rounding::TiesAway};
    const char *const modeNames[] = {"n", "p", "m", "z", "a"};
    for (U32 mode = 0; mode < 5; ++mode)
        add((std::string("frint") + modeNames[mode]).c_str(), oneSource | (8 + mode) << 15, A::toIntegral(own[mode], false));
    add("frintx", oneSource | 14 << 15, A::toIntegral({}, true));
    add("frinti", oneSource | 15 << 15, A::toIntegral({}, false));
    if constexpr (Format::width != 16) {
        add("frint32z", oneSource | 16 << 15, A::toBounded(Rounding::TowardsZero, 32));
        add("frint32x", oneSource | 17 << 15, A::toBounded({}, 32));
        add("frint64z", oneSource | 18 << 15, A::toBounded(Rounding::TowardsZero, 64));
        add("frint64x", oneSource | 19 << 15, A::toBounded({}, 64));
    }

    for (const int width : {32, 64}) {
        const U32 sf = width == 64 ? 1u << 31 : 0;
        const std::string to = width == 64 ? " x" : " w";
        for (const bool isSigned : {true, false}) {
            const std::string kind = isSigned ? "s" : "u";
            const U32 u = isSigned ? 0 : 1 << 16;
            for (U32 mode = 0; mode < 5; ++mode) {
                // Ties away has no value in the two-bit rounding field; it is selected by an
                // opcode bit with that field left zero.
                const U32 field = mode == 4 ? 4 << 16 : mode << 19;
                add(("fcvt" + (modeNames[mode] + kind) + to).c_str(), 0x1e200000 | sf | u | field | n, A::toInteger(own[mode], width, isSigned, 0));
            }
            // The scale field holds 64 minus the number of fraction bits, for both register
            // widths.
            add(("fcvtz" + kind + " #7" + to).c_str(), 0x1e180000 | sf | u | (64 - 7) << 10 | n, A::toInteger(Rounding::TowardsZero, width, isSigned, 7));
            // The source is x2, not v1, and the mark makes the operands integers.
            add((kind + "cvtf" + to).c_str(), 0x1e220000 | sf | u | 2 << 5, A::fromInteger(width, isSigned, 0)).fromInteger = true;
            add((kind + "cvtf #9" + to).c_str(), 0x1e020000 | sf | u | (64 - 9) << 10 | 2 << 5, A::fromInteger(width, isSigned, 9)).fromInteger = true;
        }
    }

    // The list is filled directly because add would put the target's type where the source's
    // belongs. The shift by 7 moves the target's type from bits 22 and 23 to bits 15 and 16. The
    // unnamed parameter is there for its type.
    const auto addConversion = [&]<class From>(From, const char *name) {
        if constexpr (!std::is_same_v<From, Format>)
            list.emplace_back("fcvt" + suffix + name, 0x1e224000 | typeField<From> | typeField<Format> >> 7 | n, A::template converted<From>);
    };
    addConversion(DoublePrecision{}, " from d");
    addConversion(SinglePrecision{}, " from s");
    addConversion(HalfPrecision{}, " from h");
}

// --- Operands. What an instruction doesn't look at isn't zero.

template <class Format>
std::vector<U64> specialOperands()
{
    std::vector<U64> list;
    // Set bits above a half or single show whether an instruction reads more than its format. A
    // double fills the register, and the remainder keeps the shift count valid in that unused
    // case.
    constexpr U64 junk = Format::width == 64 ? 0 : 0xa5a5a5a5a5a5a5a5 << (Format::width % 64);
    // Zero, the smallest and largest denormals, the smallest normal number, some plain numbers,
    // the largest finite one, infinity, a signaling NaN and a quiet one, the last two with
    // payloads.
    constexpr typename Format::Value positive[] = {
        0, 1, Format::implicitBit - 1, Format::implicitBit, Format::one, Format::oneAndAHalf, Format::three, Format::largestFinite,
        Format::infinity, Format::infinity | 3, Format::infinity | Format::quietBit | 5,
    };
    for (const auto value : positive)
        list.insert(list.end(), {junk | value, junk | Format::negated(value)});
    // Values near ties, the limits of integers, and overflow in narrower formats: to nearest,
    // 65519 becomes 65504 as a half, but 65520 becomes infinity. What is too large for the format
    // itself turns into its largest finite value, because rounding is towards zero.
    for (const double value : {0.5, 2.5, -3.5, 0.49, 1.7, -0.9, 0x1.fffffep30, 0x1p31, -0x1p31, 0x1.ffffffffp31, -2147483648.5, 0x1p32, 0x1p62, 0x1p63, -0x1p63, 0x1p64, 1e-7, 65519.0, 65520.0, 0x1.ffffffp127})
        list.push_back(junk | roundAsWitness<Format>(value, {.rounding = Rounding::TowardsZero}).pattern);
    RandomOperands<Format> random;
    // The lists above give 42 operands, so 22 random ones follow.
    while (list.size() < 64)
        list.push_back(junk | random.next());
    return list;
}

// Several lie halfway between neighbours: 0x1000001 is 2^24 + 1, which ties to even downwards as a
// single, and 0x1000003 ties upwards. The values near 2^53 do this for doubles, and
// 0x8000000000000400 does when read as unsigned.
const std::vector<U64> integers = {0, 1, ~U64{0}, 7, 0x7fffffff, 0x80000000, 0xffffffff, 0x1000001, 0x1000003, 0x20000000000001, 0x20000000000003,
                                   0x7fffffffffffffff, 0x8000000000000000, 0x8000000000000400, 0xfffffffffffffbff, 0xffeffff, 65519, 65520, 0x123456789abcdef0};

template <class Format>
void testInstructions(const std::vector<FpModes> &modes, const host::Settings &settings, bool onlyAnyMode)
{
    std::vector<Instruction> instructions;
    addInstructions<Format>(instructions);
    // The other answers consider rounding at most, so they would be wrong under DN, flushing or
    // AH.
    if (onlyAnyMode)
        std::erase_if(instructions, [](const Instruction &instruction) { return !instruction.anyMode; });

    host::Machine machine("QOR_Sarnv8-A_MP", settings);
    const std::vector<U64> specials = specialOperands<Format>();
    // Access to the floating-point unit must be open, and the isb must have made that effective,
    // before the first loop. x1 is set once: every loop leaves it at the first case of the next.
    std::vector<U32> code = {0xd51e115f /* msr cptr_el3, xzr */, 0xd5033fdf /* isb */, 0xd2a00201 /* mov x1, #0x100000 */};
    std::vector<Case> cases;
    // For each instruction, the index just past its last case.
    std::vector<std::size_t> ends;
    for (const Instruction &instruction : instructions) {
        // What a conversion reads has the format that its own type field says.
        const U32 type = instruction.word >> 22 & 3;
        const std::vector<U64> &operands = instruction.fromInteger                ? integers
                                           : type == typeField<Format> >> 22 ? specials
                                           : type == 1                            ? specialOperands<DoublePrecision>()
                                           : type == 0                            ? specialOperands<SinglePrecision>()
                                                                                  : specialOperands<HalfPrecision>();
        // Seeded by default for every instruction, so that a failing case comes back in the next
        // run.
        std::mt19937 random;
        const auto any = [&] { return operands[random() % operands.size()]; };
        // Each mode and first operand gives four cases, with new random second and third operands,
        // and with IXC clear and set in turn. Four modes and 64 operands make 1024 cases.
        for (const FpModes &mode : modes)
            for (const U64 n : operands)
                for (const U32 before : {0u, +IXC, 0u, +IXC}) {
                    // The values of Rounding serve directly as the rounding field. One switch sets
                    // both flush bits, 24 for singles and doubles and 19 for halves.
                    const U32 fpcr = static_cast<U32>(mode.rounding) << 22 | mode.DN << 25 | mode.flush << 24 | mode.flush << 19 | mode.AH << 1 | mode.FIZ;
                    cases.push_back({n, any(), any(), fpcr, before, {}, 0, 0, 0});
                }
        const std::size_t count = cases.size() - (ends.empty() ? 0 : ends.back());
        ends.push_back(cases.size());
        // The count has to fit the 16-bit immediate of this mov and mustn't be zero, or the loop
        // would count down past zero.
        code.push_back(0xd2800008 | static_cast<U32>(count) << 5); // mov x8, #count
        for (const U32 word : loop)
            code.push_back(word ? word : instruction.word);
    }
    code.insert(code.end(), std::begin(end), std::end(end));
    ASSERT_LT(code.size() * 4, exitBlockAddress);
    machine.write(0, code.data(), code.size() * 4);
    machine.write(exitBlockAddress, exitBlock, sizeof exitBlock);
    machine.write(dataAddress, cases.data(), cases.size() * sizeof(Case));
    const host::Machine::Result result = machine.run();
    ASSERT_EQ(result.end, host::Machine::Result::Exited) << result.message;
    std::vector<Case> results(cases.size());
    machine.read(dataAddress, results.data(), results.size() * sizeof(Case));

    std::size_t next = 0;
    for (std::size_t i = 0; i < instructions.size(); ++i)
        for (bool failed = false; next < ends[i]; ++next) {
            const Case &test = results[next];
            // The mode is recovered from the stored FPCR, so a case needs no link to the list of
            // modes. The fields used in FPCR overwrite those of the copy.
            FpModes mode = modes[0];
            mode.rounding = static_cast<Rounding>(test.fpcr >> 22 & 3);
            mode.DN = test.fpcr >> 25 & 1;
            mode.flush = test.fpcr >> 24 & 1;
            mode.AH = test.fpcr >> 1 & 1;
            mode.FIZ = test.fpcr & 1;
            const Answer answer = instructions[i].answer(mode, test.n, test.m, test.a);
            const U64 low = answer.vector.value_or(~U64{0}), high = answer.vector ? 0 : ~U64{0}, general = answer.general.value_or(~U64{0});
            // Flags are cumulative: one that was set before must survive, and nothing beyond the
            // answer may be added. An instruction without flags of comparison must leave NZCV
            // zero.
            const bool right = test.v0[0] == low && test.v0[1] == high && test.x0 == general && test.flags == (test.fpsr | answer.flags) && test.nzcv == answer.nzcv << 28;
            // After a failure the walk goes on, because next has to reach the first case of the
            // following instruction.
            if (right || failed)
                continue;
            failed = true; // one message an instruction
            ADD_FAILURE() << instructions[i].name << std::hex << ", FPCR " << test.fpcr << ", FPSR " << test.fpsr << ", operands " << test.n << ' ' << test.m << ' '
                          << test.a << ": v0 " << test.v0[1] << ':' << test.v0[0] << " x0 " << test.x0 << " FPSR " << test.flags << " NZCV " << test.nzcv
                          << ", right is v0 " << high << ':' << low << " x0 " << general << " flags " << answer.flags << " NZCV " << (answer.nzcv << 28);
        }
}

const std::vector<FpModes> roundings
    = {{Rounding::TiesToEven}, {Rounding::TowardsPlus}, {Rounding::TowardsMinus}, {Rounding::TowardsZero}};
const std::vector<FpModes> otherModes = {
    {.DN = true}, {.flush = true}, {Rounding::TowardsPlus, true, true}, {.AH = true}, {.FIZ = true}, {.flush = true, .AH = true, .FIZ = true},
};
// The default core has no alternate floating-point behaviour (FPCR.AH), so that simpler code is translated for it.
const host::Settings usual = {{"has_fp16", "2"}, {"has_frint", "2"}};
// The further modes and the tests below need more than the usual core: AH, FIZ and NEP in FPCR,
// the JavaScript conversion and the dot product of brain floats.
const host::Settings everything = {{"has_fp16", "2"}, {"has_frint", "2"}, {"has_jscvt", "2"}, {"has_v8_7_fp_enhancements", "2"}, {"advsimd_bf16_support_level", "1"}};

// Runs the instructions at EL3 with the floating-point unit accessible and 0x20000 in x1.
host::Machine::Result runGuest(std::vector<U32> instructions)
{
    host::Machine machine("QOR_Sarnv8-A_MP", everything);
    std::vector<U32> code = {0xd51e115f /* msr cptr_el3, xzr */, 0xd5033fdf /* isb */, 0xd2a00041 /* mov x1, #0x20000 */};
    // The given instructions must leave x1 alone, since the exit block is written through it
    // afterwards, and leave in x0 what the test wants to see.
    code.insert(code.end(), instructions.begin(), instructions.end());
    // exits with the code in x0
    code.insert(code.end(), {0xf9000420 /* str x0, [x1, #8] */, 0xd28004c0 /* mov x0, #0x26 */, 0xf2a00040 /* movk x0, #2, lsl #16 */,
                             0xf9000020 /* str x0, [x1] */, 0xd2800300 /* mov x0, #0x18 */, 0xd45e0000 /* hlt #0xf000 */});
    machine.write(0, code.data(), code.size() * 4);
    return machine.run(100000);
}

} // namespace

TEST(GuestFloatingPoint, DoublePrecision) { testInstructions<DoublePrecision>(roundings, usual, false); }
TEST(GuestFloatingPoint, SinglePrecision) { testInstructions<SinglePrecision>(roundings, usual, false); }
TEST(GuestFloatingPoint, HalfPrecision) { testInstructions<HalfPrecision>(roundings, usual, false); }

TEST(GuestFloatingPoint, TheControlRegisterSelectsOtherModes)
{
    testInstructions<DoublePrecision>(otherModes, everything, true);
    testInstructions<SinglePrecision>(otherModes, everything, true);
    testInstructions<HalfPrecision>(otherModes, everything, true);
}

TEST(GuestFloatingPoint, EnabledExceptionsTrapAndLeaveTheResultAlone)
{
    // The low bits of the expected syndrome are the flag of the exception that trapped, such as
    // 0x10 for inexact. In the last case 1.0 is divided by zero with just the invalid exception
    // enabled, so the program runs to its exit.
    const struct {
        const char *what;
        U32 enables, instruction;
        const char *message; // nullptr: no trap
    } cases[] = {
        {"division by zero", DZC, 0x1e601820 /* fdiv d0, d1, d0 */, "ESR_EL3 is 0xb2800002"},
        {"comparison with a NaN", IOC, 0x1e632050 /* fcmpe d2, d3 */, "ESR_EL3 is 0xb2800001"},
        {"conversion of a NaN", IOC, 0x9e780060 /* fcvtzs x0, d3 */, "ESR_EL3 is 0xb2800001"},
        {"a quotient that isn't exact", IXC, 0x1e641820 /* fdiv d0, d1, d4 */, "ESR_EL3 is 0xb2800010"},
        {"another one is enabled", IOC, 0x1e601820, nullptr},
    };
    for (const auto &test : cases) {
        // The operands are 0 in d0, 1.0 in d1, a quiet NaN in d3 and 3.0 in d4. The immediate of
        // mov starts at bit 5, hence a shift by 13 for enables that belong 8 bits up.
        const host::Machine::Result result = runGuest({
            0xd2800000 | test.enables << 13, // mov x0, #(enables << 8)
            0xd51b4400,                      // msr fpcr, x0
            0x9e6703e0,                      // fmov d0, xzr
            0x1e6e1001,                      // fmov d1, #1.0
            0x4f07e7e3,                      // movi v3.16b, #0xff
            0x1e611004,                      // fmov d4, #3.0
            test.instruction,
            0xd2800000, // mov x0, #0
        });
        if (test.message)
            EXPECT_NE(result.message.find(test.message), std::string::npos) << test.what << ": " << result.message;
        else
            EXPECT_EQ(result.end, host::Machine::Result::Exited) << test.what << ": " << result.message;
    }
}

TEST(GuestFloatingPoint, SoftwareCanDenyTheUnit)
{
    // Arithmetic, a load and access to the control register: each must trap with the same
    // syndrome.
    const U32 users[] = {0x1e604020 /* fmov d0, d1 */, 0xfd400020 /* ldr d0, [x1] */, 0xd53b4400 /* mrs x0, fpcr */};
    for (const U32 user : users) {
        // runGuest has just opened the unit, so the program closes it again; without the isb the
        // next instruction might still get through.
        const host::Machine::Result result = runGuest({
            0xd2808000, // mov x0, #0x400     CPTR_EL3.TFP
            0xd51e1140, // msr cptr_el3, x0
            0xd5033fdf, // isb
            user,
        });
        EXPECT_NE(result.message.find("ESR_EL3 is 0x1fe00000"), std::string::npos) << std::hex << user << result.message;
    }
}

TEST(GuestFloatingPoint, ScalarResultsMergeWhenSoftwareAsksForThat)
{
    // The upper halves of v0, v1 and v3 carry the marks 11, 12 and 13, so the exit code tells
    // which register the upper half of the result came from.
    const auto upperHalfAfter = [](U32 instruction) {
        return runGuest({
                   0xd2800080, // mov x0, #4      FPCR.NEP
                   0xd51b4400, // msr fpcr, x0
                   0xd2800160, // mov x0, #11
                   0x9eaf0000, // fmov v0.d[1], x0
                   0xd2800180, // mov x0, #12
                   0x9eaf0001, // fmov v1.d[1], x0
                   0xd28001a0, // mov x0, #13
                   0x9eaf0003, // fmov v3.d[1], x0
                   instruction,
                   0x9eae0000, // fmov x0, v0.d[1]
               })
            .exitCode;
    };
    // An addition merges with its first source, a fused one with its addend, and a square root
    // with the old destination. The plain move still clears the upper half.
    EXPECT_EQ(upperHalfAfter(0x1e622820 /* fadd d0, d1, d2 */), 12);
    EXPECT_EQ(upperHalfAfter(0x1f420c20 /* fmadd d0, d1, d2, d3 */), 13);
    EXPECT_EQ(upperHalfAfter(0x1e61c020 /* fsqrt d0, d1 */), 11);
    EXPECT_EQ(upperHalfAfter(0x1e604020 /* fmov d0, d1 */), 0);
}

TEST(GuestFloatingPoint, AlternateHandlingRoundsStepsToNearest)
{
    const auto run = [](U32 control, U32 instruction) {
        return runGuest({
                   0xd2800000 | (control & 0xffff) << 5,       // mov x0, #control
                   0xf2a00000 | control >> 16 << 5,            // movk x0, #control >> 16, lsl #16
                   0xd51b4400,                                 // msr fpcr, x0
                   0x52a7e000, 0x1e270001,                     // mov w0, #0.5; fmov s1, w0
                   0x52a67000, 0x72800020, 0x1e270002,         // mov w0, #0x33800001; fmov s2, w0
                   0xd51b443f,                                 // msr fpsr, xzr
                   instruction, 0x1e260000, 0xd358fc00,         // ...; fmov w0, s0; lsr x0, x0, #24
               })
            .exitCode;
    };
    constexpr U32 alternate = 2, towardsZero = 3 << 22, step = 0x5e22fc20 /* frecps s0, s1, s2 */;
    // The step is 2 - 0.5 * s2, just over 2^-25 below 2. Singles below 2 are 2^-23 apart, so to
    // nearest it is 2.0, 0x40000000, and towards zero 0x3fffffff. The top byte tells them apart.
    EXPECT_EQ(run(alternate | towardsZero, step), 0x40);
    EXPECT_EQ(run(towardsZero, step), 0x3f);
}

TEST(GuestFloatingPoint, ProductsOfBrainFloatsRaiseNothing)
{
    const host::Machine::Result result = runGuest({
        0x52a7f000, 0x72801000, 0x1e270001, // mov w0, #0x3f800080, 1 and a denormal; fmov s1, w0
        0x52a7f020, 0x7287f020, 0x1e270002, // mov w0, #0x3f813f81; fmov s2, w0
        0x2e42fc20,                         // bfdot v0.2s, v1.4h, v2.4h
        0xd53b4420,                         // mrs x0, fpsr
    });
    // The exit code is the whole FPSR. The sum of 1.0078125 and a tiny product doesn't fit a
    // single, so an ordinary addition would have set IXC.
    EXPECT_EQ(result.exitCode, 0) << result.message;
}

TEST(GuestFloatingPoint, JavaScriptConversionWrapsAround)
{
    // Results wrap modulo 2^32: 4294967298 is 2^32 + 2 and gives 2. Z is set when the conversion
    // is exact, which excludes a wrapped value, a fraction, a NaN and also -0.
    const struct {
        U64 number;
        U32 result, nzcv;
    } cases[] = {
        {std::bit_cast<U64>(4294967298.0), 2, 0}, {std::bit_cast<U64>(-3.0), 0xfffffffd, 4}, {std::bit_cast<U64>(7.5), 7, 0},
        {0, 0, 4}, {std::bit_cast<U64>(-0.0), 0, 0}, {DoublePrecision::defaultNaN, 0, 0},
    };
    for (const auto &test : cases) {
        // The exit code is the result and the flags.
        const auto part = [&](int n) { return 0xf2800002 | static_cast<U32>(n) << 21 | static_cast<U32>(test.number >> 16 * n & 0xffff) << 5; };
        const host::Machine::Result result = runGuest({
            part(0), part(1), part(2), part(3), // movk x2, ...
            0x9e670041,                         // fmov d1, x2
            0x1e7e0020,                         // fjcvtzs w0, d1
            0xd53b4203,                         // mrs x3, nzcv
            0x4a030000,                         // eor w0, w0, w3
        });
        // NZCV sits in the top four bits and is combined by exclusive or, so for -3.0 the code is
        // 0xfffffffd ^ 0x40000000 = 0xbffffffd.
        EXPECT_EQ(static_cast<U32>(result.exitCode), test.result ^ test.nzcv << 28) << std::hex << test.number << result.message;
    }
}

// FPCR.FZ16 has denormal halves count as zero, also where they are multiplied and added to singles.
TEST(GuestFloatingPoint, LongProductsFlushDenormalHalves)
{
    constexpr SysRegEncoding cptrEL3{3, 6, 1, 1, 2}, fpcr{3, 3, 4, 4, 0};
    constexpr std::uint64_t flushesHalves = 1 << 19, denormal = 1, one = 0x3C00;
    // The run without flushing shows that the product does reach the result, so that the zero of
    // the other run means something.
    for (const std::uint64_t control : {std::uint64_t{0}, flushesHalves}) {
        GuestProgram program;
        program.set(cptrEL3, 0);
        program.isb();
        program.set(fpcr, control);
        program.word(0x6F00E400); // movi v0.2d, #0
        program.mov(1, denormal);
        program.word(0x9E670021); // fmov d1, x1
        program.mov(1, one);
        program.word(0x9E670022); // fmov d2, x1
        program.word(0x0E22EC20); // fmlal v0.2s, v1.2h, v2.2h
        program.word(0x9E660003); // fmov x3, d0
        // As a single, 2^-24 is 0x33800000, and its top byte 0x33 is small enough to serve as an
        // exit code.
        program.extract(3, 3, 24, 8);
        program.exit(3);
        const auto result = program.run({{"has_fp16", "2"}, {"has_fp16_fmlal", "2"}});
        EXPECT_EQ(result.exitCode, control ? 0 : 0x33) << result.message; // 2^-24
    }
}
