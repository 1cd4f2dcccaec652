#include "CodeGen/VectorRoutines.h"

#include "Core/State/CoreStateTran.h"

#include <algorithm>
#include <bit>
#include <cstring>

// Vector instructions on integers. An element is computed as a number that is wide enough for every intermediate result,
// and is cut to its size at the end.

namespace {

using enum VectorTwoSource;

constexpr unsigned bytesOfRegister = 16;
constexpr std::uint32_t saturationFlag = 1u << 27;

template <class Element, class Number>
void convertElements(Number *to, const std::byte *from, unsigned count)
{
    for (unsigned i = 0; i < count; ++i) {
        Element element;
        std::memcpy(&element, from + i * sizeof element, sizeof element);
        to[i] = element;
    }
}

template <class Number>
void readElements(Number *to, const std::byte *from, unsigned size, bool isSigned, unsigned count)
{
    switch (2 * size + isSigned) {
    case 0: return convertElements<std::uint8_t>(to, from, count);
    case 1: return convertElements<std::int8_t>(to, from, count);
    case 2: return convertElements<std::uint16_t>(to, from, count);
    case 3: return convertElements<std::int16_t>(to, from, count);
    case 4: return convertElements<std::uint32_t>(to, from, count);
    case 5: return convertElements<std::int32_t>(to, from, count);
    case 6: return convertElements<std::uint64_t>(to, from, count);
    case 7: return convertElements<std::int64_t>(to, from, count);
    }
}

// The reciprocal of a number from 256 to 511, as the first 9 bits behind the point.
std::uint32_t estimateReciprocal(std::uint32_t a)
{
    return ((1u << 19) / (2 * a + 1) + 1) / 2;
}

// The same of the square root, for a number from 128 to 511.
std::uint32_t estimateReciprocalSquareRoot(std::uint32_t a)
{
    a = a < 256 ? 2 * a + 1 : 2 * (a | 1);
    std::uint32_t b = 512;
    while (std::uint64_t{a} * (b + 1) * (b + 1) < 1u << 28)
        ++b;
    return (b + 1) / 2;
}

// An instruction at work. The number has at least twice the bits of the widest operand.
template <class Number>
class IntegerInstruction {
public:
    IntegerInstruction(CoreStateTran &core, const VectorOperands &operands)
        : core(core)
        , operands(operands)
        , count(operands.count)
        , isSigned(operands.isSigned())
        , sourceSize(operands.size + operands.widensFirst())
        , resultSize(operands.size + operands.widensResult())
        , sourceWidth(8u << sourceSize)
        , resultWidth(8u << resultSize)
        , resultIsSigned(isSigned)
    {
    }

    void twoSource()
    {
        const auto operation = static_cast<VectorTwoSource>(operands.operation);
        switch (operation) {
        case DotProduct: case MixedSignDotProduct: case MatrixMultiply: case MixedSignMatrixMultiply:
            sumProducts(operation);
            return finish();
        default:
            break;
        }
        const VectorTwoSource ofEach = withinPairs(operation);
        if (ofEach != operation) {
            readPairs();
        } else {
            readFirst(operands.widensFirst());
            readSecond();
        }
        readDestination();
        calculate(ofEach);
        finish();
    }

    void acrossLanes()
    {
        const std::byte *const source = core.vectorPlace(operands.n);
        Number elements[bytesOfRegister];
        readElements(elements, source, operands.size, isSigned, count);
        const unsigned sources = count;
        count = 1;
        n[0] = elements[0];
        for (unsigned i = 1; i < sources; ++i) {
            m[0] = elements[i];
            calculate(static_cast<VectorTwoSource>(operands.operation));
            n[0] = result[0];
        }
        result[0] = n[0];
        finish();
    }

    // The source has the other kind of sign.
    void saturatingAccumulate()
    {
        readDestination();
        readElements(n, core.vectorPlace(operands.n), operands.size, !isSigned, count);
        each([&](Number d, Number n, Number) { return saturated(d + n); });
        finish();
    }

    void oneSource()
    {
        using enum VectorOneSource;
        const auto operation = static_cast<VectorOneSource>(operands.operation);
        if (operation == AddPairs || operation == AccumulatePairs) {
            Number elements[bytesOfRegister];
            readElements(elements, core.vectorPlace(operands.n), operands.size, isSigned, 2 * count);
            for (unsigned i = 0; i < count; ++i)
                n[i] = elements[2 * i] + elements[2 * i + 1];
        } else {
            readFirst(operands.widensFirst());
        }
        readDestination();
        const unsigned width = sourceWidth;
        const auto bits = [&](Number n) { return static_cast<std::uint64_t>(n) << (64 - width); };
        switch (operation) {
        case CountLeadingSigns:
            return all([&](Number n) { return std::min<int>(std::countl_zero(bits(n) ^ bits(n) << 1), width - 1); });
        case CountLeadingZeros:
            return all([&](Number n) { return std::min<int>(std::countl_zero(bits(n)), width); });
        case CountOnes: return all([&](Number n) { return std::popcount(bits(n)); });
        case Not: return all([](Number n) { return ~n; });
        case ReverseBits:
            return all([](Number n) {
                unsigned reversed = 0;
                for (unsigned bit = 0; bit < 8; ++bit)
                    reversed |= (static_cast<unsigned>(n) >> bit & 1) << (7 - bit);
                return reversed;
            });
        case SaturatingAbsolute: return all([&](Number n) { return saturated(n < 0 ? -n : n); });
        case SaturatingNegate: return all([&](Number n) { return saturated(-n); });
        case Absolute: return all([](Number n) { return n < 0 ? -n : n; });
        case Negate: return all([](Number n) { return -n; });
        case IsNegativeOrZero: return all([](Number n) { return -(n <= 0); });
        case IsNegative: return all([](Number n) { return -(n < 0); });
        case IsZero: return all([](Number n) { return -(n == 0); });
        case IsPositiveOrZero: return all([](Number n) { return -(n >= 0); });
        case IsPositive: return all([](Number n) { return -(n > 0); });
        case ReciprocalEstimate:
            return all([](Number n) {
                const auto value = static_cast<std::uint32_t>(n);
                return value >> 31 ? estimateReciprocal(value >> 23) << 23 : ~0u;
            });
        case ReciprocalSquareRootEstimate:
            return all([](Number n) {
                const auto value = static_cast<std::uint32_t>(n);
                return value >> 30 ? estimateReciprocalSquareRoot(value >> 23) << 23 : ~0u;
            });
        case AddPairs: return all([](Number n) { return n; });
        case AccumulatePairs:
            each([](Number d, Number n, Number) { return d + n; });
            return finish();
        default: return; // a shift, or only on floating-point numbers
        }
    }

private:
    template <class Calculation>
    void each(Calculation &&calculation)
    {
        for (unsigned i = 0; i < count; ++i)
            result[i] = calculation(d[i], n[i], m[i]);
    }
    template <class Calculation>
    void all(Calculation &&calculation)
    {
        for (unsigned i = 0; i < count; ++i)
            result[i] = static_cast<Number>(calculation(n[i]));
        finish();
    }

    // --- Operands
    const std::byte *source(unsigned place, bool isWide) const
    {
        return core.vectorPlace(place) + (operands.upperHalf && !isWide ? bytesOfRegister / 2 : 0);
    }
    void readFirst(bool isWide)
    {
        readElements(n, source(operands.n, isWide), operands.size + isWide, isSigned, count);
    }
    void readSecond()
    {
        switch (operands.second) {
        case VectorOperands::Vector:
            readElements(m, source(operands.m, operands.widensSecond()), operands.size + operands.widensSecond(), isSigned, count);
            break;
        case VectorOperands::Element: {
            const unsigned offset = static_cast<unsigned>(operands.index) << operands.size;
            readElements(m, core.vectorPlace(operands.m) + offset, operands.size, isSigned, 1);
            std::fill_n(m, count, m[0]);
            break;
        }
        default:
            std::fill_n(m, count, operands.index);
        }
    }
    void readDestination()
    {
        readElements(d, core.vectorPlace(operands.d), resultSize, isSigned, count);
    }
    // Of both sources, one behind the other
    void readPairs()
    {
        Number elements[2 * bytesOfRegister];
        readElements(elements, core.vectorPlace(operands.n), operands.size, isSigned, count);
        readElements(elements + count, core.vectorPlace(operands.m), operands.size, isSigned, count);
        for (unsigned i = 0; i < count; ++i) {
            n[i] = elements[2 * i];
            m[i] = elements[2 * i + 1];
        }
    }

    // --- Calculations
    Number saturated(Number value)
    {
        const Number lowest = resultIsSigned ? -(Number{1} << (resultWidth - 1)) : 0;
        const Number highest = (Number{1} << (resultWidth - resultIsSigned)) - 1;
        hasSaturated |= value < lowest || value > highest;
        return std::clamp(value, lowest, highest);
    }

    Number shifted(Number value, Number by, bool rounds) const
    {
        const int amount = static_cast<std::int8_t>(by), width = static_cast<int>(sourceWidth);
        if (amount >= 0)
            return amount < static_cast<int>(resultWidth) ? value << amount : 0;
        // Beyond the width of an element, the amount makes no difference.
        const int right = std::min(-amount, width + 1);
        return (value + (rounds ? Number{1} << (right - 1) : 0)) >> right;
    }

    Number shiftedAndSaturated(Number value, Number by, bool rounds)
    {
        // No bits are left that could tell that the result is too large.
        if (static_cast<std::int8_t>(by) >= static_cast<int>(sourceWidth) && value != 0)
            return saturated(value < 0 ? -(Number{1} << resultWidth) : Number{1} << resultWidth);
        return saturated(shifted(value, by, rounds));
    }

    // The destination keeps the bits that the shift leaves free.
    Number inserted(Number d, Number n, Number by) const
    {
        const int amount = static_cast<int>(by);
        const Number ones = (Number{1} << resultWidth) - 1;
        n &= ones;
        if (amount >= 0)
            return n << amount | (d & ((Number{1} << amount) - 1));
        return n >> -amount | (d & ~(ones >> -amount));
    }

    static Number multipliedWithoutCarry(Number a, Number b)
    {
        Number product = 0;
        for (unsigned bit = 0; bit < 8; ++bit)
            product ^= b >> bit & 1 ? a << bit : 0;
        return product;
    }

    // The upper half of a doubled product on top of a number of that half
    Number doubledHigh(Number addend, Number product, bool rounds)
    {
        const Number half = rounds ? Number{1} << (resultWidth - 1) : 0;
        return saturated(((addend << resultWidth) + 2 * product + half) >> resultWidth);
    }

    void calculate(VectorTwoSource operation)
    {
        const unsigned width = operands.getShape() == VectorShape::Narrow ? sourceWidth / 2 : sourceWidth;
        const Number half = Number{1} << (width - 1);
        switch (operation) {
        case And: return each([](Number, Number n, Number m) { return n & m; });
        case AndNot: return each([](Number, Number n, Number m) { return n & ~m; });
        case Or: return each([](Number, Number n, Number m) { return n | m; });
        case OrNot: return each([](Number, Number n, Number m) { return n | ~m; });
        case Xor: return each([](Number, Number n, Number m) { return n ^ m; });

        case Add: return each([](Number, Number n, Number m) { return n + m; });
        case Subtract: return each([](Number, Number n, Number m) { return n - m; });
        case SaturatingAdd: return each([&](Number, Number n, Number m) { return saturated(n + m); });
        case SaturatingSubtract: return each([&](Number, Number n, Number m) { return saturated(n - m); });
        case HalvingAdd: return each([](Number, Number n, Number m) { return (n + m) >> 1; });
        case HalvingSubtract: return each([](Number, Number n, Number m) { return (n - m) >> 1; });
        case RoundingHalvingAdd: return each([](Number, Number n, Number m) { return (n + m + 1) >> 1; });
        case AddHighHalf: return each([=](Number, Number n, Number m) { return (n + m) >> width; });
        case SubtractHighHalf: return each([=](Number, Number n, Number m) { return (n - m) >> width; });
        case RoundingAddHighHalf: return each([=](Number, Number n, Number m) { return (n + m + half) >> width; });
        case RoundingSubtractHighHalf: return each([=](Number, Number n, Number m) { return (n - m + half) >> width; });
        case AbsoluteDifference: return each([](Number, Number n, Number m) { return n < m ? m - n : n - m; });
        case AccumulateAbsoluteDifference: return each([](Number d, Number n, Number m) { return d + (n < m ? m - n : n - m); });
        case Maximum: return each([](Number, Number n, Number m) { return std::max(n, m); });
        case Minimum: return each([](Number, Number n, Number m) { return std::min(n, m); });

        case TestBits: return each([](Number, Number n, Number m) { return -Number{(n & m) != 0}; });
        case Equal: return each([](Number, Number n, Number m) { return -Number{n == m}; });
        case Greater: return each([](Number, Number n, Number m) { return -Number{n > m}; });
        case GreaterOrEqual: return each([](Number, Number n, Number m) { return -Number{n >= m}; });

        case SaturatingShiftToUnsigned: case SaturatingRoundingShiftToUnsigned:
            resultIsSigned = false;
            [[fallthrough]];
        case SaturatingShift: case SaturatingRoundingShift: {
            const bool rounds = operation == SaturatingRoundingShift || operation == SaturatingRoundingShiftToUnsigned;
            return each([=, this](Number, Number n, Number m) { return shiftedAndSaturated(n, m, rounds); });
        }
        case Shift: return each([this](Number, Number n, Number m) { return shifted(n, m, false); });
        case RoundingShift: return each([this](Number, Number n, Number m) { return shifted(n, m, true); });
        case AccumulateShifted: return each([this](Number d, Number n, Number m) { return d + shifted(n, m, false); });
        case AccumulateRoundingShifted: return each([this](Number d, Number n, Number m) { return d + shifted(n, m, true); });
        case InsertShifted: return each([this](Number d, Number n, Number m) { return inserted(d, n, m); });

        case Multiply: return each([](Number, Number n, Number m) { return n * m; });
        case MultiplyAdd: return each([](Number d, Number n, Number m) { return d + n * m; });
        case MultiplySubtract: return each([](Number d, Number n, Number m) { return d - n * m; });
        case PolynomialMultiply: return each([](Number, Number n, Number m) { return multipliedWithoutCarry(n, m); });
        case DoublingMultiply: return each([&](Number, Number n, Number m) { return saturated(2 * n * m); });
        case DoublingMultiplyAdd: return each([&](Number d, Number n, Number m) { return saturated(d + saturated(2 * n * m)); });
        case DoublingMultiplySubtract: return each([&](Number d, Number n, Number m) { return saturated(d - saturated(2 * n * m)); });
        case DoublingMultiplyHigh: return each([&](Number, Number n, Number m) { return doubledHigh(0, n * m, false); });
        case RoundingDoublingMultiplyHigh: return each([&](Number, Number n, Number m) { return doubledHigh(0, n * m, true); });
        case RoundingDoublingMultiplyAddHigh: return each([&](Number d, Number n, Number m) { return doubledHigh(d, n * m, true); });
        case RoundingDoublingMultiplySubtractHigh: return each([&](Number d, Number n, Number m) { return doubledHigh(d, -(n * m), true); });
        default: return; // only on floating-point numbers
        }
    }

    // Each sum is one of products of bytes: of the four in its own place, or of a row of n and a row of m, which are two
    // rows of eight.
    void sumProducts(VectorTwoSource operation)
    {
        const bool isMatrix = operation == MatrixMultiply || operation == MixedSignMatrixMultiply;
        const bool isMixed = operation == MixedSignDotProduct || operation == MixedSignMatrixMultiply;
        const unsigned length = isMatrix ? 8 : 4;
        Number first[bytesOfRegister], second[bytesOfRegister];
        readElements(first, core.vectorPlace(operands.n), 0, isSigned, bytesOfRegister);
        readElements(second, core.vectorPlace(operands.m), 0, isSigned != isMixed, bytesOfRegister);
        readDestination();
        for (unsigned i = 0; i < count; ++i) {
            const unsigned row = isMatrix ? i / 2 : i;
            const unsigned column = isMatrix ? i % 2 : operands.second == VectorOperands::Element ? unsigned(operands.index) : i;
            result[i] = d[i];
            for (unsigned j = 0; j < length; ++j)
                result[i] += first[row * length + j] * second[column * length + j];
        }
    }

    void finish()
    {
        std::byte bytes[bytesOfRegister] = {};
        for (unsigned i = 0; i < count; ++i) {
            const auto element = static_cast<std::uint64_t>(result[i]);
            std::memcpy(bytes + (i << resultSize), &element, std::size_t{1} << resultSize);
        }
        vector::writeResult(core, operands, bytes, count << resultSize);
        if (hasSaturated)
            core.accumulateFpscrStatus(saturationFlag);
    }

    CoreStateTran &core;
    const VectorOperands &operands;
    unsigned count;
    const bool isSigned;
    const unsigned sourceSize, resultSize, sourceWidth, resultWidth;
    bool resultIsSigned;
    bool hasSaturated = false;
    Number d[bytesOfRegister] = {}, n[bytesOfRegister] = {}, m[bytesOfRegister] = {}, result[bytesOfRegister];
};

template <auto ofBytes, auto ofWords>
std::uint32_t QUORIN_HOST_CALL execute(CoreStateTran *core, VectorOperands operands)
{
    if (operands.size < 2) {
        IntegerInstruction<std::int64_t> instruction(*core, operands);
        (instruction.*ofBytes)();
    } else {
        IntegerInstruction<__int128> instruction(*core, operands);
        (instruction.*ofWords)();
    }
    return 0;
}

}

namespace vector {

#define ROUTINE(name) \
    const VectorRoutine name = execute<&IntegerInstruction<std::int64_t>::name, &IntegerInstruction<__int128>::name>;
ROUTINE(oneSource)
ROUTINE(twoSource)
ROUTINE(acrossLanes)
ROUTINE(saturatingAccumulate)
#undef ROUTINE

void writeResult(CoreStateTran &core, const VectorOperands &operands, const std::byte *elements, unsigned bytes)
{
    std::byte *const to = core.vectorPlace(operands.d);
    const bool isNarrow = operands.getShape() == VectorShape::Narrow;
    std::memcpy(to + (isNarrow && operands.upperHalf ? bytesOfRegister / 2 : 0), elements, bytes);
    if (operands.clearsRest)
        std::memset(to + bytes, 0, bytesOfRegister - bytes);
}

void QUORIN_HOST_CALL shuffle(CoreStateTran *core, VectorOperands operands, const std::uint8_t *selector)
{
    std::byte sources[2 * bytesOfRegister], result[bytesOfRegister];
    std::memcpy(sources, core->vectorPlace(operands.n), bytesOfRegister);
    std::memcpy(sources + bytesOfRegister, core->vectorPlace(operands.m), bytesOfRegister);
    for (unsigned i = 0; i < bytesOfRegister; ++i)
        result[i] = selector[i] < sizeof sources ? sources[selector[i]] : std::byte{};
    std::memcpy(core->vectorPlace(operands.d), result, operands.count);
}

void QUORIN_HOST_CALL shuffleBoth(CoreStateTran *core, VectorOperands operands, const std::uint8_t *first, const std::uint8_t *second)
{
    VectorOperands ofFirst = operands, ofSecond = operands;
    ofFirst.n = ofSecond.n = operands.d;
    ofFirst.m = ofSecond.m = ofSecond.d = operands.n;
    std::byte old[bytesOfRegister], result[bytesOfRegister];
    std::memcpy(old, core->vectorPlace(operands.d), operands.count);
    shuffle(core, ofFirst, first);
    std::memcpy(result, core->vectorPlace(operands.d), operands.count);
    std::memcpy(core->vectorPlace(operands.d), old, operands.count);
    shuffle(core, ofSecond, second);
    std::memcpy(core->vectorPlace(operands.d), result, operands.count);
}

void QUORIN_HOST_CALL lookUp(CoreStateTran *core, VectorOperands operands)
{
    // In AArch32 both the tables and the results are D registers.
    const unsigned bytesOfTable = core->isAArch64State() ? bytesOfRegister : bytesOfRegister / 2;
    const unsigned bytes = operands.clearsRest ? bytesOfRegister / 2 : bytesOfTable;
    std::byte result[bytesOfRegister];
    std::memcpy(result, core->vectorPlace(operands.d), sizeof result);
    for (unsigned i = 0; i < bytes; ++i) {
        const auto index = std::to_integer<unsigned>(core->vectorPlace(operands.m)[i]);
        if (index < operands.count * bytesOfTable)
            result[i] = core->vectorPlace((operands.n + index / bytesOfTable * bytesOfTable / 4) % 128)[index % bytesOfTable];
        else if (!operands.index)
            result[i] = {};
    }
    writeResult(*core, operands, result, bytes);
}

namespace {

template <class Copy>
void forEachOfStructures(CoreStateTran &core, const VectorOperands &operands, Copy &&copy)
{
    const unsigned size = 1u << operands.size, perRegister = (operands.clearsRest ? 8u : 16u) / size;
    for (unsigned i = 0; i < perRegister; ++i)
        for (unsigned member = 0; member < operands.count; ++member)
            copy(core.vectorRegister((operands.d / 4 + member) % 32) + i * size, (i * operands.count + member) * size, size);
}

}

void QUORIN_HOST_CALL loadStructures(CoreStateTran *core, VectorOperands operands, const std::byte *memory)
{
    forEachOfStructures(*core, operands,
                        [=](std::byte *element, unsigned offset, unsigned size) { std::memcpy(element, memory + offset, size); });
    if (operands.clearsRest)
        for (unsigned member = 0; member < operands.count; ++member)
            std::memset(core->vectorRegister((operands.d / 4 + member) % 32) + 8, 0, 8);
}

void QUORIN_HOST_CALL storeStructures(CoreStateTran *core, VectorOperands operands, std::byte *memory)
{
    forEachOfStructures(*core, operands,
                        [=](std::byte *element, unsigned offset, unsigned size) { std::memcpy(memory + offset, element, size); });
}

}
