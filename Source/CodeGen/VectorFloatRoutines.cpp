/*
 * Executes vector instructions element by element on the bits of the numbers. A routine first sets
 * up VectorModes, then takes an arithmetic unit from the context, copies the source registers into
 * arrays and hands a calculation to Result, which commits the exceptions after each element and
 * writes the destination last. A return value of 1 means that the instruction trapped and wrote
 * nothing, 0 that the result is in place. Instructions that work in one format are structs with a
 * static execute, to which executeInFormat adds the choice of the format; conversions and products
 * that widen have functions of their own.
 */
#include "CodeGen/VectorRoutines.h"
#include "Core/State/CoreState.h"
#include "FloatingPoint/OperationsInMode.h"

#include <algorithm>
#include <cstring>

// Routines that execute vector instructions on floating-point numbers as the guest does. The elements raise their exceptions one after the
// other; the first that traps ends the instruction before anything is written.

namespace {

using enum VectorTwoSource;

constexpr unsigned bytesOfRegister = 16;

// Vectors of AArch32 are computed in modes of their own: with default NaNs, flushed to zero, to nearest and without traps.
class VectorModes {
public:
    // The pointer stays null in AArch64 state, which turns both the constructor and the destructor
    // into no-ops: the guest's own modes apply there.
    explicit VectorModes(CoreState &core)
        : context(core.isAArch64State() ? nullptr : core.fpContext.get())
    {
        if (!context)
            return;
        context->DN = context->FZ = true;
        context->RMode = Rounding::TiesToEven;
        context->trapEnables = 0;
        // Has to follow the changes of the modes and to come before a routine reads currentScalar,
        // so that the unit it gets fits them.
        context->selectImplementation();
    }
    // The constructor saves no old values; the core sets up its context again here. As the object
    // is a local variable of the routine, this happens after the result has been written or the
    // trap noted, on every way out.
    ~VectorModes()
    {
        if (context)
            context->core.updateFpContext();
    }
    // The destructor of a copy would end the modes while the first object still relies on them.
    VectorModes(const VectorModes &) = delete;
    VectorModes &operator=(const VectorModes &) = delete;

private:
    FloatingPointContext *const context;
};

// A full register whatever the type: 8 halves, 4 singles or 2 doubles. Elements that nobody writes
// are zeros.
template <class Value>
struct Elements {
    Value of[bytesOfRegister / sizeof(Value)] = {};

    Value &operator[](unsigned i) { return of[i]; }
    Value operator[](unsigned i) const { return of[i]; }
};

// Copies the register, so a destination that is also a source can be written without harm to the
// calculation. With firstByte = 8 the upper half starts at element 0 and zeros follow it.
// firstByte mustn't exceed 16, because the length is an unsigned difference.
template <class Value>
Elements<Value> readElements(CoreState &core, unsigned place, unsigned firstByte = 0)
{
    Elements<Value> elements;
    std::memcpy(elements.of, core.vectorPlace(place) + firstByte, bytesOfRegister - firstByte);
    return elements;
}

// The result of an instruction. each() calculates its elements and writes them, or returns 1 with nothing written if one of them traps.
template <class Value>
class Result {
public:
    Result(CoreState &core, const VectorOperands &operands)
        : core(core)
        , operands(operands)
    {
    }

    template <class Calculation>
    std::uint32_t each(unsigned count, Calculation &&calculation)
    {
        // Stopping at the first trap keeps later elements from raising exceptions. The break alone
        // doesn't decide the outcome: finishFpInstruction is called in both cases, and its answer
        // determines whether the result is written.
        for (unsigned i = 0; i < count; ++i) {
            elements[i] = static_cast<Value>(calculation(i));
            if (core.fpContext->commitExceptionFlags())
                break;
        }
        if (core.finishFpInstruction())
            return 1;
        // Entry 0 is only a filler, because a merge of 0 takes the other branch below. A merge of
        // 2, for example, passes on the register n.
        const std::uint8_t mergeRegisters[] = {0, operands.d, operands.n, operands.m}; // in the order of MergeRegister
        // A merged result is a scalar, so only element 0 counts. Otherwise the length is given in
        // bytes: two singles are 8.
        if (operands.merge)
            core.writeScalarResult(operands.d, elements[0], sizeof(Value), mergeRegisters[operands.merge]);
        else
            vector::writeResult(core, operands, reinterpret_cast<const std::byte *>(elements.of), count * sizeof(Value));
        return 0;
    }

private:
    CoreState &core;
    // Only a reference: the operands must outlive this object. They do, since they are parameters
    // of the routine that creates it.
    const VectorOperands &operands;
    Elements<Value> elements;
};

// --- Results in the format of the sources

// Some operations always round to nearest while FPCR.AH is set.
template <class Format>
FloatingPointOperations<Format> &roundingAlternately(FloatingPointOperations<Format> &unit)
{
    // The other unit comes from the same context and differs in its rounding, so RMode itself
    // remains as it is for the operations that follow.
    return unit.context.AH ? unit.context.scalarWith(Rounding::TiesToEven).template of<Format>() : unit;
}

// Calculates one element; AcrossLanes and the pairwise operations use it too, with 0 for d. The
// order of n and m matters even for sums, as it can decide which NaN is the result.
template <class Format>
typename Format::Value calculate(FloatingPointOperations<Format> &unit, VectorTwoSource operation, typename Format::Value d,
                                 typename Format::Value n, typename Format::Value m)
{
    switch (operation) {
    case Add: return unit.add(n, m);
    case Subtract: return unit.sub(n, m);
    case Multiply: return unit.mul(n, m);
    case MultiplyExtended: return unit.mulX(n, m);
    case Divide: return unit.div(n, m);
    case MultiplyAdd: return unit.mulAdd(n, m, d);
    // Negating a factor instead of the product leaves a single rounding for d - n * m. The
    // operations rounded twice below calculate the product first, round it, and only then negate
    // or add it.
    case MultiplySubtract: return unit.mulAdd(unit.negated(n), m, d);
    case TwiceRoundedMultiplyAdd: return unit.add(unit.mul(n, m), d);
    case TwiceRoundedMultiplySubtract: return unit.add(unit.negated(unit.mul(n, m)), d);
    case AbsoluteDifference: return unit.absolute(unit.sub(n, m));
    case Maximum: return unit.max(n, m);
    case Minimum: return unit.min(n, m);
    case MaximumNumber: return unit.maxNumber(n, m);
    case MinimumNumber: return unit.minNumber(n, m);
    case Equal: return unit.compareEqual(n, m);
    case Greater: return unit.greater(n, m);
    case GreaterOrEqual: return unit.greaterOrEqual(n, m);
    // Compares magnitudes: n = -3 is greater than m = 2 here, since 3 > 2.
    case AbsoluteGreater: return unit.greater(unit.absolute(n), unit.absolute(m));
    case AbsoluteGreaterOrEqual: return unit.greaterOrEqual(unit.absolute(n), unit.absolute(m));
    case ReciprocalStep: return roundingAlternately(unit).recipStepFusedAlt(n, m);
    case ReciprocalSquareRootStep: return roundingAlternately(unit).rsqrtStepFusedAlt(n, m);
    case TwiceRoundedReciprocalStep: return unit.recipStep(n, m);
    case TwiceRoundedReciprocalSquareRootStep: return unit.rsqrtStep(n, m);
    default: return d; // only on integers
    }
}

template <class Format>
struct TwoSource {
    using Value = typename Format::Value;

    static std::uint32_t execute(CoreState &core, const VectorOperands &operands)
    {
        const auto operation = static_cast<VectorTwoSource>(operands.operation);
        // Depends on the modes, so it is read for each instruction and not kept.
        auto &unit = core.fpContext->currentScalar->of<Format>();
        const auto d = readElements<Value>(core, operands.d), n = readElements<Value>(core, operands.n);
        auto m = readElements<Value>(core, operands.m);
        const unsigned count = operands.count;
        Result<Value> result(core, operands);

        // Relies on the order of the enumerators: those from ComplexMultiplyAdd0 to ComplexAdd270
        // have to be the complex operations and nothing else.
        if (operation >= ComplexMultiplyAdd0 && operation <= ComplexAdd270) {
            // The index selects a complex number, that is, a pair of elements. With index 1,
            // elements 2 and 3 of the register are repeated: m becomes 2, 3, 2, 3. The register is
            // read anew for each element, so the ones replaced in m already don't disturb this.
            if (operands.second == VectorOperands::Element)
                for (unsigned i = count; i-- > 0;)
                    m[i] = readElements<Value>(core, operands.m)[2 * operands.index + i % 2];
            // Clearing the lowest bit gives the real part of the pair: i = 3 is the imaginary part
            // of the number that starts at element 2.
            return result.each(count, [&](unsigned i) { return calculateComplex(unit, operation, d[i], n, m, i & ~1u, i % 2); });
        }
        // The value may be a reference into the array that is being filled. That does no harm, as
        // the element it refers to is only overwritten with itself.
        if (operands.second == VectorOperands::Element)
            std::fill_n(m.of, count, m[operands.index]);
        // withinPairs returns another operation only for pairwise instructions. Their source is n
        // followed by m: with four elements, i = 1 combines n[2] and n[3], and i = 2 combines m[0]
        // and m[1].
        if (const VectorTwoSource ofPair = withinPairs(operation); ofPair != operation) {
            const auto source = [&](unsigned i) { return i < count ? n[i] : m[i - count]; };
            return result.each(count, [&](unsigned i) { return calculate(unit, ofPair, 0, source(2 * i), source(2 * i + 1)); });
        }
        return result.each(count, [&](unsigned i) { return calculate(unit, operation, d[i], n[i], m[i]); });
    }

    // Calculates one part of a complex number. Each is a pair of elements, the real part and the imaginary one. The second source is
    // rotated by the angle in the operation's name.
    static Value calculateComplex(FloatingPointOperations<Format> &unit, VectorTwoSource operation, Value d, const Elements<Value> &n,
                                  const Elements<Value> &m, unsigned real, bool isImaginary)
    {
        const unsigned imaginary = real + 1;
        switch (operation) {
        // Multiplying m by i swaps its parts and negates the new real one. For n = 1 + 2i and m =
        // 3 + 4i the sum is (1 - 4) + (2 + 3)i = -3 + 5i.
        case ComplexAdd90:
            return isImaginary ? unit.add(n[imaginary], m[real]) : unit.add(n[real], unit.negated(m[imaginary]));
        case ComplexAdd270:
            return isImaginary ? unit.add(n[imaginary], unit.negated(m[real])) : unit.add(n[real], m[imaginary]);
        // A step uses only one part of n; the steps for 0 and 90 degrees together add the whole
        // product. For (1 + 2i)(3 + 4i) the first adds 3 and 4i, the second -8 and 6i, which makes
        // -5 + 10i. The steps for 180 and 270 degrees subtract the product in the same way.
        case ComplexMultiplyAdd0: return unit.mulAdd(n[real], isImaginary ? m[imaginary] : m[real], d);
        case ComplexMultiplyAdd90: return unit.mulAdd(n[imaginary], isImaginary ? m[real] : unit.negated(m[imaginary]), d);
        case ComplexMultiplyAdd180: return unit.mulAdd(n[real], unit.negated(isImaginary ? m[imaginary] : m[real]), d);
        default: return unit.mulAdd(n[imaginary], isImaginary ? unit.negated(m[real]) : m[imaginary], d);
        }
    }
};

template <class Format>
struct AcrossLanes {
    using Value = typename Format::Value;

    static std::uint32_t execute(CoreState &core, const VectorOperands &operands)
    {
        auto &unit = core.fpContext->currentScalar->of<Format>();
        const auto n = readElements<Value>(core, operands.n);
        // The whole reduction is one element for each(), so the exceptions of its steps are
        // committed together.
        return Result<Value>(core, operands).each(1, [&](unsigned) {
            return combine(unit, static_cast<VectorTwoSource>(operands.operation), n.of, operands.count);
        });
    }

    // Combines the results of both halves: the order decides which of several NaNs is the result.
    static Value combine(FloatingPointOperations<Format> &unit, VectorTwoSource operation, const Value *elements, unsigned count)
    {
        // Ends the recursion. The count has to be a power of two: 0 would never get here, and with
        // 3 an element would be lost in the division.
        if (count == 1)
            return *elements;
        // Four elements are combined as (0, 1) with (2, 3). The lower half has a statement of its
        // own, because C++ doesn't fix the order in which the arguments of a call are evaluated.
        const Value lower = combine(unit, operation, elements, count / 2);
        return calculate(unit, operation, 0, lower, combine(unit, operation, elements + count / 2, count / 2));
    }
};

template <class Format>
struct OneSource {
    using Value = typename Format::Value;

    static std::uint32_t execute(CoreState &core, const VectorOperands &operands)
    {
        auto &unit = core.fpContext->currentScalar->of<Format>();
        const auto n = readElements<Value>(core, operands.n);
        return Result<Value>(core, operands).each(operands.count, [&](unsigned i) {
            return calculate(unit, static_cast<VectorOneSource>(operands.operation), n[i]);
        });
    }

    // Within this struct the name hides the calculation with two sources.
    static Value calculate(FloatingPointOperations<Format> &unit, VectorOneSource operation, Value n)
    {
        using enum VectorOneSource;
        // RoundExact uses the same mode as RoundCurrentMode and differs only in the last argument,
        // which is true here and false there.
        const auto round = [&](Rounding rounding) { return unit.roundToIntegral(n, rounding, true); };
        switch (operation) {
        case Absolute: return unit.absolute(n);
        case Negate: return unit.negated(n);
        // Swapped operands express "less than or equal". Negating the result of n > 0 instead
        // would make the comparison true for a NaN. The constant 0 is the bit pattern of +0, which
        // equals -0 in comparisons.
        case IsNegativeOrZero: return unit.greaterOrEqual(0, n);
        case IsNegative: return unit.greater(0, n);
        case IsZero: return unit.compareEqual(n, 0);
        case IsPositiveOrZero: return unit.greaterOrEqual(n, 0);
        case IsPositive: return unit.greater(n, 0);
        case RoundToNearestEven: return round(Rounding::TiesToEven);
        case RoundToNearestAway: return round(Rounding::TiesAway);
        case RoundUp: return round(Rounding::TowardsPlus);
        case RoundDown: return round(Rounding::TowardsMinus);
        case RoundTowardsZero: return round(Rounding::TowardsZero);
        case RoundCurrentMode: return round(unit.context.RMode);
        case RoundExact: return unit.roundToIntegral(n, unit.context.RMode, false);
        case ReciprocalEstimate: return unit.recipEstimate(n);
        case ReciprocalExponent: return unit.recipExponent(n);
        case ReciprocalSquareRootEstimate: return unit.rsqrtEstimate(n);
        case SquareRoot: return unit.sqrt(n);
        default: return n; // only on integers
        }
    }
};

template <class Format>
struct RoundBounded {
    using Value = typename Format::Value;

    static std::uint32_t execute(CoreState &core, const VectorOperands &operands)
    {
        auto &unit = core.fpContext->currentScalar->of<Format>();
        const auto n = readElements<Value>(core, operands.n);
        const Rounding rounding = operands.rounding(unit.context.RMode);
        return Result<Value>(core, operands).each(operands.count, [&](unsigned i) {
            // The index names no element here; it carries the bound for the rounded number.
            return unit.roundToIntegralBounded(n[i], rounding, static_cast<unsigned>(operands.index));
        });
    }
};

// --- Integers and fixed-point numbers of the same size

template <class Format>
struct ToFixed {
    using Value = typename Format::Value;

    static std::uint32_t execute(CoreState &core, const VectorOperands &operands)
    {
        // The conversions below take no rounding argument, so the mode is chosen with the unit.
        auto &unit = core.fpContext->scalarWith(operands.rounding(Rounding::TowardsZero)).of<Format>();
        const auto n = readElements<Value>(core, operands.n);
        // The index holds the number of fraction bits: with 4 of them, 1.5 becomes 24.
        const auto fractionBits = static_cast<unsigned>(operands.index);
        return Result<Value>(core, operands).each(operands.count, [&](unsigned i) -> Value {
            // A signed result keeps its bits in the cast to Value: -1 is stored as 0xFFFF in a
            // half. The function has to match the width of the element, because out-of-range
            // numbers depend on it.
            const bool isSigned = operands.isSigned();
            if constexpr (sizeof(Value) == 2)
                return isSigned ? static_cast<Value>(unit.toFixedS16(n[i], fractionBits)) : unit.toFixedU16(n[i], fractionBits);
            else if constexpr (sizeof(Value) == 4)
                return isSigned ? static_cast<Value>(unit.toFixedS32(n[i], fractionBits)) : unit.toFixedU32(n[i], fractionBits);
            else
                return isSigned ? static_cast<Value>(unit.toFixedS64(n[i], fractionBits)) : unit.toFixedU64(n[i], fractionBits);
        });
    }
};

template <class Format>
struct FromFixed {
    using Value = typename Format::Value;

    static std::uint32_t execute(CoreState &core, const VectorOperands &operands)
    {
        using Signed = std::make_signed_t<Value>;
        using Unsigned = std::conditional_t<sizeof(Value) == 2, std::uint32_t, Value>;
        auto &unit = core.fpContext->currentScalar->of<Format>();
        const auto n = readElements<Value>(core, operands.n);
        const auto fractionBits = static_cast<unsigned>(operands.index);
        return Result<Value>(core, operands).each(operands.count, [&](unsigned i) {
            // Halves are widened to 32 bits before the conversion. The cast to Signed has to come
            // first, so that the sign is extended: 0xFFFF is -1 if signed and 65535 if not.
            return operands.isSigned() ? unit.fromFixed(std::make_signed_t<Unsigned>{static_cast<Signed>(n[i])}, fractionBits)
                                       : unit.fromFixed(Unsigned{n[i]}, fractionBits);
        });
    }
};

template <template <class> class Instruction>
std::uint32_t QUORIN_HOST_CALL executeInFormat(CoreState *core, VectorOperands operands)
{
    // Needs a name: a temporary object would be destroyed at the end of this line, and its modes
    // with it.
    const VectorModes modes(*core);
    // The size is the binary logarithm of the bytes in an element: 1 for halves, 2 for singles.
    switch (operands.size) {
    case 1: return Instruction<HalfPrecision>::execute(*core, operands);
    case 2: return Instruction<SinglePrecision>::execute(*core, operands);
    default: return Instruction<DoublePrecision>::execute(*core, operands);
    }
}

// --- Between formats: "size" is that of the narrower one

template <class From, class To, class Convert>
std::uint32_t convertElements(CoreState &core, const VectorOperands &operands, Convert &&convert)
{
    // Only a widening conversion reads the upper half: four halves from byte 8 on become n[0] to
    // n[3]. A narrowing one reads its source from the first byte whatever upperHalf says.
    const bool fromUpperHalf = operands.upperHalf && sizeof(From) < sizeof(To);
    const auto n = readElements<From>(core, operands.n, fromUpperHalf ? bytesOfRegister / 2 : 0);
    return Result<To>(core, operands).each(operands.count, [&](unsigned i) { return convert(n[i]); });
}

std::uint32_t QUORIN_HOST_CALL executeConversion(CoreState *core, VectorOperands operands)
{
    const VectorModes modes(*core);
    using Half = std::uint16_t;
    using Single = std::uint32_t;
    using Double = std::uint64_t;
    FloatingPointContext &context = *core->fpContext;
    const Rounding rounding = operands.rounding(context.RMode);
    // The shape Long widens, anything else narrows. Since size is that of the narrower format, 1
    // stands for halves and singles, and otherwise singles and doubles are converted. The rounding
    // mode is passed only when narrowing, as the wider format can represent the numbers of the
    // narrower one exactly.
    if (operands.getShape() == VectorShape::Long) {
        if (operands.size == 1)
            return convertElements<Half, Single>(*core, operands, [&](Half n) { return context.convertF16ToF32(n, false); });
        return convertElements<Single, Double>(*core, operands, [&](Single n) { return context.convertF32ToF64(n); });
    }
    if (operands.size == 1)
        return convertElements<Single, Half>(*core, operands, [&](Single n) { return context.convertF32ToF16(n, rounding, false); });
    return convertElements<Double, Single>(*core, operands, [&](Double n) { return context.convertF64ToF32(n, rounding); });
}

std::uint32_t QUORIN_HOST_CALL executeConversionToBFloat16(CoreState *core, VectorOperands operands)
{
    const VectorModes modes(*core);
    FloatingPointContext &context = *core->fpContext;
    // Takes RMode directly, after VectorModes has set it to nearest for AArch32.
    return convertElements<std::uint32_t, std::uint16_t>(
        *core, operands, [&](std::uint32_t n) { return context.convertF32ToBF16(n, context.RMode); });
}

// --- Singles from products of halves, or of BFloat16 numbers, which are the upper halves of singles

std::uint32_t QUORIN_HOST_CALL multiplyHalves(CoreState *core, VectorOperands operands)
{
    const VectorModes modes(*core);
    auto &unit = core->fpContext->currentScalar->of<SinglePrecision>();
    // The upper half of the elements in use, which isn't always that of the register: four
    // products start at byte 8, but two start at byte 4.
    const unsigned count = operands.count, firstByte = operands.upperHalf ? 2 * count : 0;
    const bool subtracts = static_cast<VectorTwoSource>(operands.operation) == MultiplySubtract;
    const auto d = readElements<std::uint32_t>(*core, operands.d);
    const auto n = readElements<std::uint16_t>(*core, operands.n, firstByte);
    const bool byElement = operands.second == VectorOperands::Element;
    // An index counts from the start of the register, so upperHalf mustn't move the source in that
    // case.
    const auto m = readElements<std::uint16_t>(*core, operands.m, byElement ? 0 : firstByte);
    // No conversion: that would keep denormals and quieten NaNs, of which the calculation has to choose one.
    const auto widened = [&context = unit.context](std::uint16_t half) -> std::uint32_t {
        // Builds the NaN by hand: the fraction moves up by 13 bits, from 10 to 23. 0x7D01 becomes
        // 0x7FA02000, in which the quiet bit is still clear, so mulAdd sees a signalling NaN.
        if (HalfPrecision::isNaN(half))
            return SinglePrecision::infinity | std::uint32_t{HalfPrecision::sign(half)} << 16 | std::uint32_t{HalfPrecision::fraction(half)} << 13;
        // With FZ16 a denormal is replaced by a zero of the same sign before it is widened: 0x8001
        // becomes 0x8000.
        return context.convertF16ToF32(context.FZ16 && HalfPrecision::isDenormal(half) ? HalfPrecision::sign(half) : half, true);
    };
    return Result<std::uint32_t>(*core, operands).each(count, [&](unsigned i) {
        const std::uint32_t first = widened(n[i]), second = widened(m[byElement ? static_cast<unsigned>(operands.index) : i]);
        // The product of two widened halves is added without a rounding of its own, as mulAdd is
        // fused; hence the sign is changed in a factor.
        return unit.mulAdd(subtracts ? unit.negated(first) : first, second, d[i]);
    });
}

std::uint32_t QUORIN_HOST_CALL multiplyBFloat16(CoreState *core, VectorOperands operands)
{
    const VectorModes modes(*core);
    const auto operation = static_cast<VectorTwoSource>(operands.operation);
    auto &unit = core->fpContext->currentScalar->of<SinglePrecision>();
    // Dot products and matrix products are calculated by this unit, the plain multiply-add by the
    // other one.
    auto &sums = unit.context.currentBf16->of<SinglePrecision>();
    const auto d = readElements<std::uint32_t>(*core, operands.d);
    const auto n = readElements<std::uint16_t>(*core, operands.n), m = readElements<std::uint16_t>(*core, operands.m);
    const auto single = [](std::uint16_t value) { return std::uint32_t{value} << 16; };
    // Adds two neighbouring products to sum; first and second are the positions of the lower
    // BFloat16 number of each pair. With EBF both products go into one operation, otherwise they
    // are calculated separately and then added. The old sum comes last either way.
    const auto addPair = [&](std::uint32_t sum, unsigned first, unsigned second) {
        const std::uint32_t n0 = single(n[first]), n1 = single(n[first + 1]), m0 = single(m[second]), m1 = single(m[second + 1]);
        const std::uint32_t products = unit.context.EBF ? sums.sumOfProducts(n0, n1, m0, m1, true) : sums.addQuiet(sums.mulQuiet(n0, m0), sums.mulQuiet(n1, m1));
        return sums.addQuiet(sum, products);
    };
    const bool byElement = operands.second == VectorOperands::Element;
    const auto index = static_cast<unsigned>(operands.index);
    return Result<std::uint32_t>(*core, operands).each(operands.count, [&](unsigned i) {
        switch (operation) {
        // The index selects a pair, not a single number: index 1 multiplies by m[2] and m[3] for
        // each i.
        case BFloat16DotProduct: return addPair(d[i], 2 * i, 2 * (byElement ? index : i));
        case BFloat16MatrixMultiply: {
            // Both sources hold two groups of four numbers, and the result is a matrix of two by
            // two. For i = 1, row is 0 and column is 4: n[0] to n[3] are multiplied by m[4] to
            // m[7], in two pairs.
            const unsigned row = i / 2 * 4, column = i % 2 * 4;
            return addPair(addPair(d[i], row, column), row + 2, column + 2);
        }
        default: {
            // Takes the even or the odd numbers: i = 3 reads n[6] or n[7]. Unlike in the dot
            // product, the index selects a single number.
            const unsigned own = 2 * i + (operation == BFloat16MultiplyAddOdd), other = byElement ? index : own;
            const std::uint32_t a = single(n[own]), b = single(m[other]);
            return unit.context.AH ? roundingAlternately(unit).mulAddAlt(a, b, d[i]) : unit.mulAdd(a, b, d[i]);
        }
        }
    });
}

std::uint32_t QUORIN_HOST_CALL executeTwoSource(CoreState *core, VectorOperands operands)
{
    // The shape has to be checked first: a widening multiply-add has the same operation as an
    // ordinary one and would otherwise be calculated in a single format.
    if (operands.getShape() == VectorShape::Long)
        return multiplyHalves(core, operands);
    const auto operation = static_cast<VectorTwoSource>(operands.operation);
    // Relies on the BFloat16 operations being next to each other in the enumeration. The functions
    // called here set up VectorModes themselves.
    if (operation >= BFloat16DotProduct && operation <= BFloat16MultiplyAddOdd)
        return multiplyBFloat16(core, operands);
    return executeInFormat<TwoSource>(core, operands);
}

}

// These are addresses of functions and thus constants, set before any dynamic initialization runs.
const VectorRoutine vector::floatOneSource = executeInFormat<OneSource>;
const VectorRoutine vector::floatTwoSource = executeTwoSource;
const VectorRoutine vector::floatAcrossLanes = executeInFormat<AcrossLanes>;
const VectorRoutine vector::floatToFixed = executeInFormat<ToFixed>;
const VectorRoutine vector::fixedToFloat = executeInFormat<FromFixed>;
const VectorRoutine vector::roundBounded = executeInFormat<RoundBounded>;
const VectorRoutine vector::convertPrecision = executeConversion;
const VectorRoutine vector::convertToBFloat16 = executeConversionToBFloat16;
