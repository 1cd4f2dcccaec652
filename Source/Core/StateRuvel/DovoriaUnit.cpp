/*
 * Executes the scalar and short-vector floating-point instructions of a core and reports them,
 * together with register transfers, to trace sources. An instruction can take two ways: a routine
 * from findOrdinaryRoutine uses the host's arithmetic and returns 1, with nothing changed, when
 * modes or operands are out of its reach, while calculate handles vectors, flags, traps and
 * special numbers through one Element per vector element. Both ways must give the same registers,
 * FPSCR and FPEXC for the operands they share. When an element is left to software, calculate
 * records it in FPEXC and in the first instruction register and stops there.
 */
#include "Core/StateRuvel/DovoriaUnit.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "FloatingPoint/FloatingPointFormat.h"
#include "FloatingPoint/OperationsInMode.h"
#include "Framework/ComponentTrace.h"
#include "Framework/SerializationInterface.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <immintrin.h>
#include <string>
#include <type_traits>
#include <utility>

namespace {

// FPEXC: why an instruction was left to software, and the number of vector elements left after the failed one, minus one
enum Cause : std::uint32_t { OfInvalid = 1, OfOverflow = 1 << 2, OfUnderflow = 1 << 3, OfOperand = 1 << 7, Left = 1u << 31 };
// The Left bit isn't among the causes, so calculateElements takes it over from FPEXC when it
// clears them. It has to be clear on entry, or the first element already counts as left.
constexpr std::uint32_t allCauses = OfInvalid | OfOverflow | OfUnderflow | OfOperand, iterations = 7 << 8;

// FPSCR: exceptions, their traps 8 bits above, and modes
enum Flag : std::uint32_t { Invalid = 1, Division = 2, TooLarge = 4, TooSmall = 8, NotExact = 16, Denormal = 128 };
constexpr unsigned toTrap = 8;
constexpr std::uint32_t flushesToZero = 1 << 24, hasDefaultNaN = 1 << 25, strideBits = 3 << 20;

// The order carries meaning. The first nine values are the opcode numbers that decode casts, and
// range tests such as "operation >= Compare" for scalars or "operation >= Copy" for extensions
// rely on the groups. None has to stay last, because it also gives the number of routines in
// findOrdinary.
enum class Operation : std::uint8_t {
    MultiplyAdd, NegatedMultiplyAdd, MultiplySubtract, NegatedMultiplySubtract, Multiply, NegatedMultiply, Add, Subtract, Divide, // by opcode: bits 23, 21, 20 and 6
    Copy, Absolute, Negate, SquareRoot,                                                                                          // by the number in the first operand's field
    Compare, CompareSignalling, CompareWithZero, CompareWithZeroSignalling, OtherPrecision,
    FromUnsigned, FromSigned, ToUnsigned, ToUnsignedTowardsZero, ToSigned, ToSignedTowardsZero,
    None
};
using enum Operation;

// The number is the four-bit field at bit 16 with bit 7 appended as lowest bit: a field of 4 with
// bit 7 set gives 9, CompareSignalling. Numbers without a row are undefined.
constexpr struct {
    std::uint32_t number;
    Operation operation;
    const char *names[2]; // with single and double precision
} extensions[] = {
    {0, Copy, {"FCPYS", "FCPYD"}}, {1, Absolute, {"FABSS", "FABSD"}}, {2, Negate, {"FNEGS", "FNEGD"}}, {3, SquareRoot, {"FSQRTS", "FSQRTD"}},
    {8, Compare, {"FCMPS", "FCMPD"}}, {9, CompareSignalling, {"FCMPES", "FCMPED"}},
    {10, CompareWithZero, {"FCMPZS", "FCMPZD"}}, {11, CompareWithZeroSignalling, {"FCMPEZS", "FCMPEZD"}}, {15, OtherPrecision, {"FCVTDS", "FCVTSD"}},
    {16, FromUnsigned, {"FUITOS", "FUITOD"}}, {17, FromSigned, {"FSITOS", "FSITOD"}},
    {24, ToUnsigned, {"FTOUIS", "FTOUID"}}, {25, ToUnsignedTowardsZero, {"FTOUIZS", "FTOUIZD"}}, {26, ToSigned, {"FTOSIS", "FTOSID"}}, {27, ToSignedTowardsZero, {"FTOSIZS", "FTOSIZD"}},
};
// Indexed by the opcode number, so the rows must keep the order of the first nine operations.
constexpr const char *mainNames[][2] = {{"FMACS", "FMACD"}, {"FNMACS", "FNMACD"}, {"FMSCS", "FMSCD"}, {"FNMSCS", "FNMSCD"}, {"FMULS", "FMULD"},
                                        {"FNMULS", "FNMULD"}, {"FADDS", "FADDD"}, {"FSUBS", "FSUBD"}, {"FDIVS", "FDIVD"}};

// Both ends are included. Shifting 2 instead of 1 keeps the full width valid: for bits 31 to 0, 2u
// << 31 wraps to 0, and minus 1 gives a mask of all ones.
constexpr std::uint32_t bits(std::uint32_t word, unsigned high, unsigned low) { return word >> low & ((2u << (high - low)) - 1); }
constexpr bool isDouble(std::uint32_t instruction) { return instruction >> 8 & 1; }
// Number of a single-precision register, of which the instruction has the lowest bit in another place.
constexpr unsigned singleAt(std::uint32_t instruction, unsigned low, unsigned extra) { return bits(instruction, low + 3, low) << 1 | (instruction >> extra & 1); }
// A double's number is the four-bit field alone, 0 to 15, and the extra bit is ignored. A single's
// number runs from 0 to 31.
template <class Format>
constexpr unsigned registerAt(std::uint32_t instruction, unsigned low, unsigned extra)
{
    return Format::width == 64 ? bits(instruction, low + 3, low) : singleAt(instruction, low, extra);
}

struct Decoded {
    Operation operation = None;
    const char *name = "UNDEFINED";
};

// Gathers bits 23, 21, 20 and 6 into a number. With bits 21 and 20 set and the others clear it is
// 3 << 1 = 6, Add. Numbers 0 to 8 are operations, 15 leads to the extensions, and 9 to 14 are
// undefined.
Decoded decode(std::uint32_t instruction)
{
    const std::uint32_t number = bits(instruction, 23, 23) << 3 | bits(instruction, 21, 20) << 1 | bits(instruction, 6, 6);
    if (number < std::size(mainNames))
        return {static_cast<Operation>(number), mainNames[number][isDouble(instruction)]};
    for (const auto &row : extensions)
        if (number == 15 && row.number == singleAt(instruction, 16, 7))
            return {row.operation, row.names[isDouble(instruction)]};
    return {};
}

// The condition flags of a comparison
template <class Format>
std::uint32_t relation(typename Format::Value d, typename Format::Value m)
{
    // From the highest bit down these are N, Z, C and V, so equal is Z with C and unordered is C
    // with V. The caller shifts them to bit 28.
    constexpr std::uint32_t less = 8, equal = 6, greater = 2, unordered = 3;
    if (Format::isNaN(d) || Format::isNaN(m))
        return unordered;
    // Integers in the order of the floating-point numbers; both zeros are 0.
    const auto place = [](auto value) {
        // Without the sign bit even a double's pattern fits in 63 bits, so the negation can't
        // overflow.
        const auto magnitude = static_cast<std::int64_t>(Format::magnitude(value));
        return Format::isNegative(value) ? -magnitude : magnitude;
    };
    return place(d) < place(m) ? less : place(d) == place(m) ? equal : greater;
}

// Calculates one element of a vector, or a scalar: sets exception flags in FPSCR, or leaves the operation to software.
template <class Format>
class Element {
public:
    using Value = typename Format::Value;
    using Integer = std::uint32_t;

    // Control and exceptions are the caller's working copies of FPSCR and FPEXC. The element
    // changes these, and the caller writes them to the core after the last element.
    Element(CoreStateRuvel &core, std::uint32_t &control, std::uint32_t &exceptions)
        : core(core)
        , control(control)
        , exceptions(exceptions)
    {
    }

    // Has to be asked after a calculation, because the value returned for an operation left to
    // software is a mere 0 and mustn't reach a register.
    bool isLeft() const { return exceptions & Left; }

    Value multiplyAdd(Operation operation, Value d, Value n, Value m);
    Value multiply(bool isNegated, Value n, Value m);
    Value add(bool subtracts, Value n, Value m);
    Value divide(Value n, Value m);
    Value squareRoot(Value m);
    void compare(bool isSignalling, Value d, Value m);
    std::uint64_t convert(Value m);
    Value fromInteger(bool isSigned, Integer m);
    Integer toInteger(bool isSigned, bool towardsZero, Value m);

private:
    // Subtracting nearly equal numbers can lower the exponent by about as many places as the
    // significand has, 24 or 53. With biased exponents below 32 or 64 the difference may therefore
    // become denormal.
    static constexpr int largest = Format::largestExponent, smallDifference = sizeof(Value) == 4 ? 32 : 64;

    bool traps(std::uint32_t flag) const { return control >> toTrap & flag; }
    bool isFast() const { return (control & (flushesToZero | hasDefaultNaN)) == (flushesToZero | hasDefaultNaN); }
    // Adds to the causes already noted, so callers that have set the cause before pass 0.
    void leave(std::uint32_t causes) { exceptions |= Left | causes; }
    // Sets an exception's flag, or leaves the operation to software if that has enabled the exception's trap. Returns whether the unit goes
    // on with the operation.
    bool signal(std::uint32_t flag, std::uint32_t cause)
    {
        // With the trap enabled the flag stays clear, and software gets the operation instead.
        if (traps(flag))
            return leave(cause), false;
        control |= flag;
        return true;
    }
    // Whether the hardware can calculate with the operand; it may take a denormal one as 0.
    bool accept(Value &operand);
    template <class... Values>
    bool acceptAll(Values &...operands)
    {
        // Stops at the first operand that is refused. An earlier one may already have been
        // replaced by 0 and have set the Denormal flag, which calculateElements takes back.
        return (accept(operands) && ...);
    }
    // Signals the exception of an invalid operation. Returns whether the operation goes on.
    bool signalInvalid(bool isInvalid) { return !(isInvalid || hasSignallingOperand) || signal(Invalid, OfInvalid); }

    // Calculates with the core's own arithmetic, whose flags and traps stay as they are.
    template <class Calculate>
    auto calculate(Rounding rounding, Calculate &&calculate)
    {
        // Traps are off during the calculation, so that an exception shows up as a flag in
        // "raised" and can't interrupt the core in between.
        FloatingPointContext &context = *core.fpContext;
        // The cumulative flags start at 0 so that what is found in them afterwards comes from this
        // calculation alone. The old ones are put back when "raised" is read.
        const std::uint32_t trapEnables = std::exchange(context.trapEnables, 0), noted = std::exchange(core.fpCumulative, 0);
        const std::uint8_t suppressed = std::exchange(core.fpTrapsSuppressed, 1);
        const auto result = calculate(context.scalarInstance(true, false, false, rounding)->of<Format>());
        raised = std::exchange(core.fpCumulative, noted);
        core.fpTrapsSuppressed = suppressed;
        context.trapEnables = trapEnables;
        return result;
    }
    Rounding rounding() const { return static_cast<Rounding>(control >> 22 & 3); }
    template <class Calculate>
    Value result(Calculate &&operation);
    Value sum(Value a, Value b);
    static bool isNearLimit(bool isSigned, Value m);

    CoreStateRuvel &core;
    std::uint32_t &control, &exceptions;
    // Set by accept and read by signalInvalid, so the operands have to be accepted first. It
    // starts afresh with each vector element, because each gets its own Element.
    bool hasSignallingOperand = false;
    std::uint32_t raised = 0; // flags of the last calculation
};

template <class Format>
bool Element<Format>::accept(Value &operand)
{
    // The hardware takes NaNs only in default NaN mode. There a signalling one is merely noted,
    // since the operation decides later, in signalInvalid, whether it goes on.
    if (Format::isNaN(operand)) {
        if (!(control & hasDefaultNaN))
            return leave(OfOperand), false;
        hasSignallingOperand |= Format::isSignalingNaN(operand);
    } else if (Format::isDenormal(operand)) {
        // Without flushing, a denormal operand is a cause by itself. With flushing, the enabled
        // Denormal trap is what stops the operation, and no cause bit is set for it.
        if (!(control & flushesToZero) || traps(Denormal))
            return leave(control & flushesToZero ? 0u : OfOperand), false;
        // The sign is lost as well: a negative denormal counts as +0.
        operand = 0;
        control |= Denormal;
    }
    return true;
}

template <class Format>
template <class Calculate>
typename Format::Value Element<Format>::result(Calculate &&operation)
{
    const Value value = calculate(rounding(), operation);
    // A flushed result sets TooSmall but not NotExact, so this case has to return before the
    // raised flags are merged.
    if (control & flushesToZero && (Format::isDenormal(value) || raised & TooSmall)) {
        control |= TooSmall;
        return 0;
    }
    // Invalid and Division are left out, because the operations signal these themselves before
    // they calculate.
    control |= raised & (NotExact | TooLarge | TooSmall);
    return value;
}

template <class Format>
typename Format::Value Element<Format>::sum(Value a, Value b)
{
    return result([=](auto &operations) { return operations.add(a, b); });
}

template <class Format>
typename Format::Value Element<Format>::multiply(bool isNegated, Value n, Value m)
{
    // Infinity times zero is invalid in either order. A denormal operand counts as zero here if
    // accept has flushed it.
    if (!acceptAll(n, m) || !signalInvalid((Format::isInfinity(n) && Format::isZero(m)) || (Format::isZero(n) && Format::isInfinity(m))))
        return 0;
    if (Format::isNormal(n) && Format::isNormal(m)) {
        // The product's biased exponent, or one less than it, since the significands' product may
        // reach 2. For singles, 1.5 * 1.5 gives 127 + 127 - 127 = 127, but 2.25 has exponent 128.
        // That is why the overflow test starts one below the largest exponent.
        const int exponent = Format::exponent(n) + Format::exponent(m) - Format::bias;
        if (exponent >= largest - 1) {
            if (traps(TooLarge))
                return leave(OfOverflow), 0;
            // Without the trap the operation goes on, but a single's product in the doubtful range
            // still leaves its mark in FPEXC, without the Left bit.
            exceptions |= exponent <= largest && sizeof(Value) == 4 ? OfOverflow : 0u;
        }
        // Without flushing, a possible denormal result goes to software whether or not a trap is
        // enabled.
        if (exponent < 1 && !(control & flushesToZero))
            return leave(OfUnderflow), 0;
    }
    const Value product = result([=](auto &operations) { return operations.mul(n, m); });
    // A NaN keeps its sign, so that the negated forms return the default NaN unchanged.
    return isNegated && !Format::isNaN(product) ? Format::negated(product) : product;
}

// Calculates in two steps, each with its own rounding, and expresses all four forms as a sum: d +
// p, d - p, p - d and -p - d differ only in which of the two terms is negated.
template <class Format>
typename Format::Value Element<Format>::multiplyAdd(Operation operation, Value d, Value n, Value m)
{
    if (!acceptAll(d, n, m) || !signalInvalid((Format::isInfinity(n) && Format::isZero(m)) || (Format::isZero(n) && Format::isInfinity(m))))
        return 0;
    const bool negatesProduct = operation == NegatedMultiplyAdd || operation == NegatedMultiplySubtract, negatesD = operation == MultiplySubtract || operation == NegatedMultiplySubtract;
    const int exponent = Format::exponent(n) + Format::exponent(m) - Format::bias;
    const bool areNormal = Format::isNormal(n) && Format::isNormal(m);
    if (areNormal && exponent >= largest - 1 && traps(TooLarge))
        return leave(OfOverflow), 0;
    // The product goes through result like one of a plain multiplication, so it can be flushed to
    // zero and set flags before the addition sees it.
    Value product = result([=](auto &operations) { return operations.mul(n, m); });
    product = negatesProduct && !Format::isNaN(product) ? Format::negated(product) : product;
    const Value addend = negatesD && !Format::isNaN(d) ? Format::negated(d) : d;

    const bool isDifference = Format::sign(addend) != Format::sign(product);
    // Infinities of opposite signs have no sum. If a term is already a NaN, the addition just
    // passes it on.
    if (!Format::isNaN(product) && !Format::isNaN(addend) && !signalInvalid(isDifference && Format::isInfinity(addend) && Format::isInfinity(product)))
        return 0;
    // Terms of opposite signs may cancel. Both exponents have to be small for this to matter,
    // since a large term keeps the difference far from the denormal range.
    const bool isNearZero = isDifference && areNormal && Format::isNormal(addend) && exponent < smallDifference && Format::exponent(addend) < smallDifference;
    if (!(control & flushesToZero) && ((areNormal && exponent < 1) || isNearZero))
        return leave(OfUnderflow), 0;
    // Terms of equal signs can carry into the next exponent, so the limit lies one lower than for
    // the product alone.
    if (!isDifference && areNormal && Format::isNormal(addend) && std::max(exponent, Format::exponent(addend)) > largest - 2 && traps(TooLarge))
        return leave(OfOverflow), 0;
    return sum(addend, product);
}

template <class Format>
typename Format::Value Element<Format>::add(bool subtracts, Value n, Value m)
{
    if (!acceptAll(n, m))
        return 0;
    // From here on subtraction is addition, and the tests below see the sign that m has in the
    // sum. A NaN isn't touched.
    if (subtracts && !Format::isNaN(m))
        m = Format::negated(m);
    const bool isDifference = Format::sign(n) != Format::sign(m);
    if (!signalInvalid(isDifference && Format::isInfinity(n) && Format::isInfinity(m)))
        return 0;
    const int exponent = std::max(Format::exponent(n), Format::exponent(m));
    // Tests the operands' exponents and not the sum, so numbers that cancel each other are caught
    // too. The cause is noted even if no trap is enabled and the addition goes on.
    if (Format::isNormal(n) && Format::isNormal(m) && exponent > largest - 2) {
        exceptions |= OfOverflow;
        if (traps(TooLarge))
            return leave(0), 0;
    }
    // Zeros are exempt because adding one to a normal number is exact and can't produce a
    // denormal.
    if (isDifference && !(control & flushesToZero) && exponent < smallDifference && !Format::isZero(n) && !Format::isZero(m))
        return leave(OfUnderflow), 0;
    return sum(n, m);
}

template <class Format>
typename Format::Value Element<Format>::divide(Value n, Value m)
{
    if (!acceptAll(n, m) || !signalInvalid((Format::isZero(n) && Format::isZero(m)) || (Format::isInfinity(n) && Format::isInfinity(m))))
        return 0;
    if (Format::isNormal(n) && Format::isNormal(m)) {
        // The quotient's biased exponent, or one more than it: for singles, 1.0 / 1.5 gives 127 -
        // 127 + 127 = 127, but the result has exponent 126. For this reason underflow is suspected
        // below 2 and not below 1.
        const int exponent = Format::exponent(n) - Format::exponent(m) + Format::bias;
        if (exponent > largest + 1 && traps(TooLarge))
            return leave(OfOverflow), 0;
        // In this band the estimate doesn't settle whether the quotient overflows. The cause is
        // noted unless flushing and default NaN are both on, and an enabled trap then leaves the
        // operation to software.
        if (exponent >= largest - 1 && exponent <= largest + 1 && !isFast()) {
            exceptions |= OfOverflow;
            if (traps(TooLarge))
                return leave(0), 0;
        }
        if (exponent < 2 && !(control & flushesToZero))
            return leave(OfUnderflow), 0;
    }
    // Zero by zero was invalid above, and infinity by zero is an exact infinity, so neither
    // signals a division by zero. The exception has no cause bit, hence the 0.
    if (Format::isNormal(n) && Format::isZero(m) && !signal(Division, 0))
        return 0;
    return result([=](auto &operations) { return operations.div(n, m); });
}

template <class Format>
typename Format::Value Element<Format>::squareRoot(Value m)
{
    // The root of -0 is valid and is -0. A NaN's sign means nothing, so a negative NaN isn't
    // invalid for that reason.
    if (!accept(m) || !signalInvalid(Format::isNegative(m) && !Format::isZero(m) && !Format::isNaN(m)))
        return 0;
    return result([=](auto &operations) { return operations.sqrt(m); });
}

template <class Format>
void Element<Format>::compare(bool isSignalling, Value d, Value m)
{
    // Signalling comparisons treat quiet NaNs as invalid too. If no trap is enabled, the
    // comparison still goes on and sets the unordered flags.
    if (acceptAll(d, m) && signalInvalid(isSignalling && (Format::isNaN(d) || Format::isNaN(m))))
        control = (control & 0x0FFFFFFF) | relation<Format>(d, m) << 28;
}

// Converts a number to the other precision.
template <class Format>
std::uint64_t Element<Format>::convert(Value m)
{
    // A conversion is invalid for signalling NaNs alone, which accept has noted.
    if (!accept(m) || !signalInvalid(false))
        return 0;
    // Each single is exactly a double, so there are no raised flags to merge.
    if constexpr (sizeof(Value) == 4) {
        return calculate(rounding(), [&](auto &) { return core.fpContext->convertF32ToF64(m); });
    } else {
        // Biased exponents of doubles: 896 = 1023 - 127 is one below the smallest normal single,
        // 1149 stands for 2^126, and 1151 for 2^128, beyond every finite single.
        constexpr int smallest = 896, nearLimit = 1149, tooLarge = 1151;
        const int exponent = Format::exponent(m);
        if (Format::isNormal(m)) {
            if (exponent <= smallest) {
                if (!(control & flushesToZero))
                    return leave(OfUnderflow), 0;
                control |= TooSmall;
                return 0;
            }
            // Without the Overflow trap the conversion below yields the result and its flag. With
            // it, 1149 and 1150 are given up as doubtful unless both fast modes are on, and from
            // 1151 on every number is.
            if (exponent >= nearLimit && (exponent >= tooLarge || !isFast()) && traps(TooLarge))
                return leave(OfOverflow), 0;
        }
        const std::uint32_t single = calculate(rounding(), [&](auto &) { return core.fpContext->convertF64ToF32(m, rounding()); });
        control |= raised & (NotExact | TooLarge | TooSmall);
        return single;
    }
}

template <class Format>
typename Format::Value Element<Format>::fromInteger(bool isSigned, Integer m)
{
    // Each 32-bit integer is exactly a double, but a single has 24 significant bits, so 16777217
    // is rounded and sets NotExact.
    return result([=](auto &operations) { return isSigned ? operations.fromFixed(static_cast<std::int32_t>(m), 0) : operations.fromFixed(m, 0); });
}

// Whether a double is so near the largest or smallest integer that the hardware can't tell before rounding whether the result fits.
template <class Format>
bool Element<Format>::isNearLimit(bool isSigned, Value m)
{
    // Singles from 2^30 up are whole numbers, so rounding can't push one over the limit.
    if constexpr (sizeof(Value) == 4)
        return false;
    else {
        constexpr int bias = 1023;
        const int exponent = static_cast<int>(m >> 52 & 0x7FF) - bias;
        // With exponent 31, bit 21 of the pattern weighs 1. If it and all higher fraction bits are
        // 0, the number lies between -2^31 - 1, not included, and -2^31, and rounding decides
        // whether it fits.
        const bool isSmallest = isSigned && Format::isNegative(m) && exponent == 31 && !(m >> 21 & 0x7FFFFFFF);
        // The upper limits: signed numbers from 2^30 to below 2^31, unsigned ones from 2^31 to
        // below 2^32. Rounding up 2^31 - 0.25, for example, would leave the signed range.
        return isSmallest || exponent == (isSigned ? 30 : 31);
    }
}

template <class Format>
std::uint32_t Element<Format>::toInteger(bool isSigned, bool towardsZero, Value m)
{
    // NaNs are handled before accept, because here they are an invalid operation as well as an
    // unsuitable operand. In default NaN mode without the trap the result is 0.
    if (Format::isNaN(m)) {
        if (!(control & hasDefaultNaN) || traps(Invalid))
            return leave(OfOperand | OfInvalid), 0;
        exceptions |= OfInvalid;
        control |= Invalid;
        return 0;
    }
    if (!accept(m))
        return 0;
    const std::uint32_t integer = calculate(towardsZero ? Rounding::TowardsZero : rounding(), [=](auto &operations) {
        return isSigned ? static_cast<std::uint32_t>(operations.toFixedS32(m, 0)) : operations.toFixedU32(m, 0);
    });
    // Tells what the hardware suspects before it rounds, not what is really wrong: -0.25 to
    // unsigned is doubtful although it becomes 0 in rounding towards zero.
    const bool isDoubtful = (!isSigned && Format::isNegative(m) && !Format::isZero(m)) || (!towardsZero && rounding() != Rounding::TowardsZero && isNearLimit(isSigned, m));
    if ((raised & Invalid || isDoubtful) && traps(Invalid)) {
        // Unlike other operations left to software this one returns its result, and
        // calculateElements writes it, since it looks for the OfOperand cause and not for Left.
        leave(OfInvalid);
        return integer;
    }
    // Mere doubt notes the cause in FPEXC. The Invalid flag below depends on what the calculation
    // really raised.
    exceptions |= isDoubtful ? OfInvalid : 0u;
    control |= raised & (Invalid | NotExact);
    return integer;
}

// --- Ordinary numbers, for which the host's arithmetic is right

// Whether a number is zero, or so far from the largest and smallest ones that no operation on two or three such numbers overflows or
// underflows.
template <class Format>
bool isOrdinary(typename Format::Value a)
{
    // The limit is 47 for singles and 479 for doubles. Two factors of up to 2^48 give less than
    // 2^97, far below 2^128. The cast turns exponents under the lower limit into huge numbers, so
    // one comparison tests both ends. Zero's exponent lies outside, hence its own test; denormals,
    // infinities and NaNs fail.
    constexpr int farthest = (Format::bias - Format::width) / 2;
    return static_cast<unsigned>(Format::exponent(a) - Format::bias + farthest) <= 2 * farthest || Format::isZero(a);
}

// Keeps the compiler from moving later calculations with this number before earlier ones. It doesn't know that calculations raise flags.
template <class Number>
Number checked(Number number)
{
    asm volatile("" : "+x"(number));
    return number;
}

template <Operation operation, class Number>
Number ofTwo(Number d, Number n, Number m)
{
    if constexpr (operation == Add) return n + m;
    if constexpr (operation == Subtract) return n - m;
    if constexpr (operation == Divide) return n / m;
    const Number product = checked(n * m); // rounded before the addition
    if constexpr (operation == Multiply) return product;
    if constexpr (operation == NegatedMultiply) return -product;
    if constexpr (operation == MultiplyAdd) return d + product;
    if constexpr (operation == NegatedMultiplyAdd) return d - product;
    if constexpr (operation == MultiplySubtract) return product - d;
    // Not the same as -(d + product) when the terms cancel: for d = 1 and product = -1 this gives
    // +0, like Element::multiplyAdd, and the other -0.
    if constexpr (operation == NegatedMultiplySubtract) return -d - product;
}

// The form that doesn't truncate rounds as the host's control register says.
template <bool towardsZero>
std::int32_t toInteger(float m) { return towardsZero ? _mm_cvttss_si32(_mm_set_ss(m)) : _mm_cvtss_si32(_mm_set_ss(m)); }
template <bool towardsZero>
std::int32_t toInteger(double m) { return towardsZero ? _mm_cvttsd_si32(_mm_set_sd(m)) : _mm_cvtsd_si32(_mm_set_sd(m)); }
float squareRoot(float m) { return _mm_cvtss_f32(_mm_sqrt_ss(_mm_set_ss(m))); }
// Both halves hold the same number, so the unused one can't raise a flag of its own.
double squareRoot(double m) { return _mm_cvtsd_f64(_mm_sqrt_pd(_mm_set1_pd(m))); }

// Returns 0 when the instruction is done, or 1 before anything has been written, so that it can
// still be executed in another way.
template <class Format, Operation operation>
std::uint32_t QUORIN_HOST_CALL calculateOrdinary(CoreStateRuvel *core, std::uint32_t instruction)
{
    using Value = typename Format::Value;
    using Number = std::conditional_t<Format::width == 64, double, float>;
    constexpr std::uint32_t isHard = 1, modes = ~(flushesToZero | hasDefaultNaN);
    // Any vector length, stride, trap or rounding mode other than 0 is refused. FPEXC must already
    // look as calculateElements leaves it after a scalar without exceptions, with all three
    // iteration bits set, so nothing has to be written to it here.
    if (core->fpscrControl & modes || (core->fpexc & (Left | allCauses | iterations)) != iterations)
        return isHard;

    const auto placeAt = [=](unsigned low, unsigned extra) {
        const unsigned number = registerAt<Format>(instruction, low, extra);
        return Format::width == 64 ? core->packedDRegister(number) : core->packedSRegister(number);
    };
    const auto readFrom = [](const std::byte *from, auto value) { return std::memcpy(&value, from, sizeof value), value; };
    const auto finish = [](std::byte *to, auto result) { return std::memcpy(to, &result, sizeof result), 0u; };
    const auto number = [](Value pattern) { return checked(std::bit_cast<Number>(pattern)); };
    // Results of conversions to single or integer go to a single register even when the operand is
    // a double, so its number has to be decoded separately.
    std::byte *const to = placeAt(12, 22), *const toSingle = core->packedSRegister(singleAt(instruction, 12, 22));
    const Value d = readFrom(to, Value{}), m = operation == CompareWithZero || operation == CompareWithZeroSignalling ? 0 : readFrom(placeAt(0, 5), Value{});

    // Comes before the test of m, since the source is an integer and its pattern says nothing
    // about being ordinary.
    if constexpr (operation == FromUnsigned || operation == FromSigned) {
        using Integer = std::conditional_t<operation == FromSigned, std::int32_t, std::uint32_t>;
        return finish(to, static_cast<Number>(readFrom(core->packedSRegister(singleAt(instruction, 0, 5)), Integer{})));
    } else if constexpr (operation >= Copy && operation <= Negate) {
        // Works on the bits alone, so NaNs, infinities and denormals are fine here and no flag can
        // arise.
        return finish(to, operation == Copy ? m : operation == Absolute ? Format::magnitude(m) : Format::negated(m));
    } else if (!isOrdinary<Format>(m)) {
        return isHard;
    } else if constexpr (operation == SquareRoot) {
        // Also refuses -0, whose sign bit is set.
        return Format::isNegative(m) ? isHard : finish(to, squareRoot(number(m)));
    } else if constexpr (operation >= Compare && operation <= CompareWithZeroSignalling) {
        // With both operands ordinary there are no NaNs, so the signalling and the quiet
        // comparisons do the same.
        if (!isOrdinary<Format>(d))
            return isHard;
        core->fpscrStatus = (core->fpscrStatus & 0x0FFFFFFF) | relation<Format>(d, m) << 28;
        return 0;
    } else if constexpr (operation == OtherPrecision && Format::width == 32) {
        return finish(core->packedDRegister(bits(instruction, 15, 12)), static_cast<double>(number(m)));
    } else if constexpr (operation == OtherPrecision) {
        constexpr int nearLimit = 64; // singles have exponents up to 127
        // Zero needs a test of its own, because its biased exponent of 0 looks like a very small
        // number.
        const bool fits = std::abs(Format::exponent(m) - Format::bias) < nearLimit || Format::isZero(m);
        return fits ? finish(toSingle, static_cast<float>(number(m))) : isHard;
    } else if constexpr (operation >= ToUnsigned) {
        // Magnitudes below 2^30 stay within 32 signed bits after any rounding, so the host's
        // signed conversion serves the unsigned forms too, once negative numbers are excluded.
        constexpr int certainlyFits = Format::bias + 30;
        const bool fits = Format::exponent(m) < certainlyFits && (operation >= ToSigned || !Format::isNegative(m));
        return fits ? finish(toSingle, toInteger<operation == ToUnsignedTowardsZero || operation == ToSignedTowardsZero>(number(m))) : isHard;
    } else {
        const Value n = readFrom(placeAt(16, 7), Value{});
        // The old d is an operand of the four multiply-adds and merely overwritten by the others,
        // so it may be anything there.
        const bool areOrdinary = isOrdinary<Format>(n) && (operation > NegatedMultiplySubtract || isOrdinary<Format>(d));
        return areOrdinary && !(operation == Divide && Format::isZero(m)) ? finish(to, ofTwo<operation>(number(d), number(n), number(m))) : isHard;
    }
}

template <class Format>
DovoriaUnit::OrdinaryRoutine findOrdinary(Operation operation)
{
    // Builds one table per format with a routine for each operation in the order of the
    // enumeration. The last entry, for None, is null, so undefined instructions have no routine.
    return [=]<std::size_t... i>(std::index_sequence<i...>) {
        constexpr DovoriaUnit::OrdinaryRoutine routines[] = {calculateOrdinary<Format, static_cast<Operation>(i)>..., nullptr};
        return routines[static_cast<std::size_t>(operation)];
    }(std::make_index_sequence<static_cast<std::size_t>(None)>{});
}

// --- Traces

constexpr kq::EnumName states[] = {{0, "Ok"}, {1, "Undef"}, {2, "Abort"}, {3, "More"}, {4, "First"}, {5, "Next"}, {6, "Busy"}, {7, "Trap"}, {8, "TrapToMonitor"}, {255, "None"}};
// The values must match the numbers in the table of state names above.
enum State : std::uint8_t { Ok = 0, Undef = 1, More = 3, First = 4, NoState = 255 };
constexpr kq::TraceField beatFields[] = {
    {"OPCODE", "The 32 bit Dovo instruction opcode.", kq::FieldKind::Unsigned, 4},
    {"DATA", "The 32 or 64 bit input or output data (Dovoria_INST and Dovo_INST_BEAT both need to be monitored to see all data).", kq::FieldKind::Unsigned, 8},
    {"CPSTATE_IN", "Input coprocessor state.", kq::FieldKind::Enumeration, 1, 0, states},
    {"CPSTATE", "Output coprocessor state.", kq::FieldKind::Enumeration, 1, 0, states},
    {"MNEMO", "Mnemonic of the instruction.", kq::FieldKind::Text, 0, 16},
};

}

DovoriaUnit::DovoriaUnit(CoreStateRuvel &core)
    : core(core)
    , firstBeats(core, "Dovoria_INST",
                 "Called exactly once for every Dovoria instruction (for Dovo load/store instructions this is the first beat of potentially multiple beats)")
    , otherBeats(core, "Dovoria_INST_BEAT", "Called for the 2nd and all following beats of Dovo load/store instructions which have more than one beat")
{
}

void DovoriaUnit::writeInstruction(std::uint32_t value, std::uint32_t which)
{
    // The first register always reads back as an unconditional data instruction: the mask drops
    // the condition, bits 27 to 24, 11 to 9 and 4, and fixed values replace them, so writing 0
    // stores 0xEE000A00. The second keeps every bit.
    instructions[which] = which ? value : (value & 0x00FFF1EF) | 0xEE000A00;
}

void DovoriaUnit::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("fpinst", &instructions[0]);
    serializer.field("fpinst2", &instructions[1]);
}

// --- Calculations

DovoriaUnit::OrdinaryRoutine DovoriaUnit::findOrdinaryRoutine(std::uint32_t instruction)
{
    // The choice depends on operation and precision alone. The routine finds its registers in the
    // instruction that it gets with each call.
    const Operation operation = decode(instruction).operation;
    return isDouble(instruction) ? findOrdinary<DoublePrecision>(operation) : findOrdinary<SinglePrecision>(operation);
}

void DovoriaUnit::calculate(std::uint32_t instruction)
{
    isDouble(instruction) ? calculateElements<DoublePrecision>(instruction) : calculateElements<SinglePrecision>(instruction);
    // Fires after the calculation, also when an element was left to software.
    firstBeats.fire(instruction, std::uint64_t{0}, NoState, Ok, decode(instruction).name);
}

template <class Format>
void DovoriaUnit::calculateElements(std::uint32_t instruction)
{
    using Value = typename Format::Value;
    constexpr bool isWide = sizeof(Value) == 8;
    // Vectors stay within a bank of 8 singles or 4 doubles, which occupy the same storage.
    constexpr unsigned bank = isWide ? 4 : 8, registers = isWide ? 16 : 32;
    const Operation operation = decode(instruction).operation;
    unsigned d = registerAt<Format>(instruction, 12, 22), n = registerAt<Format>(instruction, 16, 7), m = registerAt<Format>(instruction, 0, 5);

    // Elements see the registers as they were before the instruction.
    std::array<std::uint32_t, 32> before;
    // The copy is needed because results are written at once, and a later element may name a
    // register that an earlier one has overwritten.
    for (unsigned i = 0; i < before.size(); ++i)
        before[i] = core.readSRegister(i, CoreState::RegisterLayout::AArch32);
    const auto single = [&](unsigned place) { return before[place]; };
    const auto read = [&](unsigned place) -> Value {
        if constexpr (isWide)
            return std::uint64_t{before[2 * place + 1]} << 32 | before[2 * place];
        else
            return before[place];
    };
    const auto write = [&](unsigned place, Value value) {
        if constexpr (isWide)
            core.writeDRegister(place, value, CoreState::RegisterLayout::AArch32);
        else
            core.writeSRegister(place, value, CoreState::RegisterLayout::AArch32);
    };
    const auto writeSingle = [&](std::uint32_t value) { core.writeSRegister(singleAt(instruction, 12, 22), value, CoreState::RegisterLayout::AArch32); };

    std::uint32_t control = core.getFpscr(), exceptions = core.fpexc & ~allCauses;
    // A destination in the first bank makes the whole instruction scalar. If just m lies there,
    // every element uses the same m: with length 4, d = 8, n = 16 and m = 0, register 0 is added
    // to 16 up to 19.
    const bool isScalar = operation >= Compare, isVector = !isScalar && d >= bank, isSecondScalar = m < bank;
    const unsigned length = isVector ? bits(control, 18, 16) + 1 : 1, stride = control & strideBits ? 2 : 1;
    // Wraps around within the bank: from single register 15 with stride 1 it goes to 15 / 8 * 8 +
    // 16 % 8 = 8.
    const auto next = [=](unsigned place) { return place / bank * bank + (place + stride) % bank; };
    for (unsigned element = 0; element < length; ++element) {
        const std::uint32_t controlBefore = control;
        // For the first of four elements this gives 4 - 0 - 2 = 2. For the last one the
        // subtraction wraps to -1, which the mask turns into 7, the value that calculateOrdinary
        // expects.
        exceptions = (exceptions & ~iterations) | ((length - element - 2) << 8 & iterations);
        Element<Format> unit(core, control, exceptions);
        const auto finish = [&](Value value) {
            if (!unit.isLeft())
                write(d, value);
        };
        // With the NotExact trap enabled the element isn't even tried, not so much as a copy.
        if (control >> toTrap & NotExact) {
            exceptions |= Left;
        } else {
            switch (operation) {
            // The three copying operations bypass Element, so NaNs and denormals pass without
            // flags or causes.
            case Copy: write(d, read(m)); break;
            case Absolute: write(d, Format::magnitude(read(m))); break;
            case Negate: write(d, Format::negated(read(m))); break;
            case Multiply:
            case NegatedMultiply: finish(unit.multiply(operation == NegatedMultiply, read(n), read(m))); break;
            case Add:
            case Subtract: finish(unit.add(operation == Subtract, read(n), read(m))); break;
            case Divide: finish(unit.divide(read(n), read(m))); break;
            case SquareRoot: finish(unit.squareRoot(read(m))); break;
            case Compare:
            case CompareSignalling: unit.compare(operation == CompareSignalling, read(d), read(m)); break;
            case CompareWithZero:
            case CompareWithZeroSignalling: unit.compare(operation == CompareWithZeroSignalling, read(d), 0); break;
            case OtherPrecision:
                if (const std::uint64_t value = unit.convert(read(m)); !unit.isLeft()) {
                    if constexpr (isWide)
                        writeSingle(static_cast<std::uint32_t>(value));
                    else
                        core.writeDRegister(bits(instruction, 15, 12), value, CoreState::RegisterLayout::AArch32);
                }
                break;
            case FromUnsigned:
            case FromSigned: finish(unit.fromInteger(operation == FromSigned, single(singleAt(instruction, 0, 5)))); break;
            case ToUnsigned:
            case ToUnsignedTowardsZero:
            case ToSigned:
            case ToSignedTowardsZero:
                // Asks for OfOperand instead of isLeft, so that an integer is also written when
                // the Invalid trap leaves the operation to software.
                if (const std::uint32_t value = unit.toInteger(operation >= ToSigned, operation == ToUnsignedTowardsZero || operation == ToSignedTowardsZero, read(m));
                    !(exceptions & OfOperand))
                    writeSingle(value);
                break;
            // Of the operations that decode can name, the four multiply-adds are the ones without
            // a case of their own. The instruction has to be a defined one.
            default: finish(unit.multiplyAdd(operation, read(d), read(n), read(m))); break;
            }
        }
        if (exceptions & Left) {
            // FPINST gets the instruction with the registers of this element, so that software can continue from there.
            const auto field = [](unsigned place, unsigned low, unsigned extra) { return isWide ? place << low : place >> 1 << low | (place & 1) << extra; };
            const bool isExtension = operation >= Copy;
            // Removes the condition and the register fields that are filled in anew. Extensions
            // keep the first operand's field, because it holds their operation number.
            const std::uint32_t kept = isWide ? (isExtension ? 0x0FBF0FC0 : 0x0FB00F40) : isExtension ? 0x0FBF0FD0 : 0x0FB00F50;
            instructions[0] = 0xE0000000 | (instruction & kept) | field(d, 12, 22) | field(m, 0, 5) | (isExtension ? 0 : field(n, 16, 7));
            // An operand may have been flushed before another one stopped the element. As the
            // element isn't done, the Denormal flag goes back to what it was before.
            control = (control & ~std::uint32_t{Denormal}) | (controlBefore & Denormal);
            // Earlier elements keep their results, and the iteration bits tell software how many
            // are still to be done.
            break;
        }
        d = next(d);
        n = next(n);
        m = isSecondScalar ? m : next(m);
        static_assert(registers % bank == 0);
    }
    // Holds the flags of all elements that were calculated, also of those before one that was
    // left.
    core.writeFpscrStatus(control);
    if (exceptions != core.fpexc)
        core.writeFpexc(exceptions);
}

// --- Traces

DovoriaUnit::Trace::Trace(CoreStateRuvel &core, const char *name, const char *description)
    : EventSourceBase(name, description, beatFields)
    , core(core)
{
}

void DovoriaUnit::Trace::activationChanged(bool)
{
    // Asked for when tracing is switched on as well as off, so that code cached under the former
    // setting doesn't stay in use.
    core.requestCodeCacheFlush();
}

void DovoriaUnit::publishTraceSources(kq::ComponentTrace &registry)
{
    registry.addTraceSource(&firstBeats);
    registry.addTraceSource(&otherBeats);
}

// Also serves traceTransfer, which shows the register's contents with a move. Numbers without a
// case read as 0.
std::uint32_t DovoriaUnit::readSystemRegister(std::uint32_t number) const
{
    const CoreFeatures &features = core.features;
    switch (number) {
    case 0: return features.fpsid;
    case 1: return core.getFpscr();
    case 6: return features.mvfr1;
    case 7: return features.mvfr0;
    case 8: return core.fpexc;
    case 9:
    case 10: return instructions[number - 9];
    default: return 0;
    }
}

namespace {

bool isLoad(std::uint32_t instruction) { return instruction >> 20 & 1; }
// Loads and stores, and moves of two words
bool isLong(std::uint32_t instruction) { return bits(instruction, 27, 25) == 6; }
// Requires bits 24, 23 and 21 to be clear and bit 22 to be set, so these have to be told apart
// before bit 22 is read as part of a register number.
bool isPair(std::uint32_t instruction) { return isLong(instruction) && bits(instruction, 24, 21) == 2; }
// Means something for loads and stores alone: an offset without writing back the base. All other
// forms transfer several registers.
bool isSingle(std::uint32_t instruction) { return bits(instruction, 24, 24) && !bits(instruction, 21, 21); }

std::string nameOf(std::uint32_t instruction)
{
    constexpr struct {
        std::uint32_t word;
        const char *names[2];
    } moves[] = {{0, {"FMSR", "FMRS"}}, {0x000100, {"FMDLR", "FMRDL"}}, {0x200100, {"FMDHR", "FMRDH"}}, {0xE00000, {"FMXR", "FMRX"}}};
    const bool isWide = isDouble(instruction);
    if (isPair(instruction)) {
        constexpr const char *names[] = {"FMSRR", "FMDRR", "FMRRS", "FMRRD"};
        return names[isLoad(instruction) * 2 + isWide];
    }
    if (isLong(instruction)) {
        const std::uint32_t direction = bits(instruction, 24, 23);
        // Transfers of several registers need exactly one of bits 24 and 23. A transfer of one
        // register may have both.
        if (!isSingle(instruction) && (direction == 0 || direction == 3))
            return "UNDEFINED";
        // For doubles, an odd word count, seen in bit 0, marks the X form.
        return std::string(isLoad(instruction) ? "FLD" : "FST") + (isSingle(instruction) ? (isWide ? "D" : "S") : !isWide ? "MS" : instruction & 1 ? "MX" : "MD");
    }
    if (!bits(instruction, 4, 4))
        return decode(instruction).name;
    // Bits 23 to 21 and bit 8 select the move, and the direction then selects its name: 0x200100
    // with bit 20 set is FMRDH.
    for (const auto &[word, names] : moves)
        if ((instruction & 0xE00100) == word)
            return names[isLoad(instruction)];
    return "UNDEFINED";
}

}

// Takes the data from the registers, so for a load or a move into the unit it has to run after the
// transfer.
void DovoriaUnit::traceTransfer(std::uint32_t instruction)
{
    // A long transfer can count past the last register. Such words show as 0.
    const auto word = [&](unsigned place) { return place < 32 ? core.readSRegister(place, CoreState::RegisterLayout::AArch32) : 0; };
    const bool isWide = isDouble(instruction);
    const std::string name = nameOf(instruction);
    if (isPair(instruction)) {
        const unsigned first = isWide ? 2 * bits(instruction, 3, 0) : singleAt(instruction, 0, 5);
        return firstBeats.fire(instruction, std::uint64_t{word(first + 1)} << 32 | word(first), NoState, Ok, name.c_str());
    }
    if (isLong(instruction)) {
        const unsigned first = isWide ? 2 * bits(instruction, 15, 12) : singleAt(instruction, 12, 22);
        // Counts words, and thus beats. A single double has two, and for several doubles the
        // lowest bit is dropped, so a count of 5 gives 4 beats. With a count of 0 no event is
        // fired.
        const unsigned count = isSingle(instruction) ? 1 + isWide : isWide ? instruction & 0xFE : instruction & 0xFF;
        // Each beat's output state leads to the next: a double goes from First to More on the
        // first source and from More to Ok on the other.
        for (unsigned beat = 0; beat < count; ++beat)
            (beat ? otherBeats : firstBeats).fire(instruction, std::uint64_t{word(first + beat)}, beat ? More : First, beat + 1 < count ? More : Ok, name.c_str());
        return;
    }
    constexpr std::uint32_t ofSystem = 7;
    const std::uint32_t kind = bits(instruction, 23, 21), system = bits(instruction, 19, 16);
    // For a move of half a double the kind is 0 for the low and 1 for the high word, so the high
    // half of double 3 is word 7.
    const unsigned place = isWide ? 2 * system + kind : singleAt(instruction, 16, 7);
    firstBeats.fire(instruction, std::uint64_t{kind != ofSystem ? word(place) : readSystemRegister(system)}, NoState, Ok, name.c_str());
}

void DovoriaUnit::traceRefusal(std::uint32_t instruction)
{
    constexpr std::uint32_t deniesCoprocessor = 1;
    // Nothing is reported while this bit is set.
    if (core.fpAccessTrapWord & deniesCoprocessor)
        return;
    const auto word = [&](unsigned low) { return std::uint64_t{core.r[bits(instruction, low + 3, low)]}; };
    const bool isMove = isPair(instruction) || (!isLong(instruction) && bits(instruction, 4, 4)), hasBeats = isLong(instruction) && !isMove;
    // Just moves into the unit have their data at hand, in core registers. A pair takes its high
    // word from the register at bit 16 and its low word from the one at bit 12. Everything else
    // reports 0.
    const std::uint64_t data = !isMove || isLoad(instruction) ? 0 : (isPair(instruction) ? word(16) << 32 : 0) | word(12);
    // One event stands for the whole instruction, even if it would have had several beats.
    firstBeats.fire(instruction, data, hasBeats ? First : NoState, Undef, nameOf(instruction).c_str());
}
