#include "CodeGen/VectorRoutines.h"

#include "Core/State/CoreStateTran.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <type_traits>

// Vector instructions on integers, written with the compiler's own vectors: it finds instructions of the host for them, or does
// without.

namespace {

using enum VectorTwoSource;

constexpr unsigned bytesOfRegister = 16;
constexpr std::uint32_t saturationFlag = 1u << 27;

template <unsigned width>
using Signed = std::conditional_t<width == 8, std::int8_t, std::conditional_t<width == 16, std::int16_t, std::conditional_t<width == 32, std::int32_t, std::conditional_t<width == 64, std::int64_t, __int128>>>>;
template <unsigned width>
using Unsigned = std::conditional_t<width == 128, unsigned __int128, std::make_unsigned_t<Signed<std::min(width, 64u)>>>;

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

// An instruction at work, whose widest elements have "width" bits. Its numbers have twice as many, which are enough for every
// intermediate result, and are cut to the size of an element at the end. Beyond the last element they are zero: that saturates nothing.
template <unsigned width, bool isSigned>
class IntegerInstruction {
public:
    IntegerInstruction(CoreStateTran &core, const VectorOperands &operands)
        : core(core)
        , operands(operands)
        , sourceWidth(8u << (operands.size + operands.widensFirst()))
        , resultWidth(8u << (operands.size + operands.widensResult()))
    {
    }

    void twoSource()
    {
        const auto operation = static_cast<VectorTwoSource>(operands.operation);
        if (withinPairs(operation) != operation)
            return combinePairs(withinPairs(operation));
        const Numbers n = read(source(operands.n, operands.widensFirst()), sourceWidth), m = readSecond();
        const auto readDestination = [this] { return read(core.vectorPlace(operands.d), resultWidth); };
        const Number one = 1, half = one << (resultWidth - 1);
        switch (operation) {
        case And: return write(n & m);
        case AndNot: return write(n & ~m);
        case Or: return write(n | m);
        case OrNot: return write(n | ~m);
        case Xor: return write(n ^ m);

        case Add: return write(n + m);
        case Subtract: return write(n - m);
        case SaturatingAdd: return writeSaturated(n + m);
        case SaturatingSubtract: return writeSaturated(n - m);
        case HalvingAdd: return write((n + m) >> 1);
        case HalvingSubtract: return write((n - m) >> 1);
        case RoundingHalvingAdd: return write((n + m + one) >> 1);
        case AddHighHalf: return write((n + m) >> resultWidth);
        case SubtractHighHalf: return write((n - m) >> resultWidth);
        case RoundingAddHighHalf: return write((n + m + half) >> resultWidth);
        case RoundingSubtractHighHalf: return write((n - m + half) >> resultWidth);
        case AbsoluteDifference: return write(absolute(n - m));
        case AccumulateAbsoluteDifference: return write(readDestination() + absolute(n - m));
        case Maximum: return write(choose(n < m, m, n));
        case Minimum: return write(choose(m < n, m, n));

        case TestBits: return write(Numbers((n & m) != 0));
        case Equal: return write(Numbers(n == m));
        case Greater: return write(Numbers(n > m));
        case GreaterOrEqual: return write(Numbers(n >= m));

        case SaturatingShift: return writeSaturated(shiftedFar(n, m, false));
        case SaturatingRoundingShift: return writeSaturated(shiftedFar(n, m, true));
        case SaturatingShiftToUnsigned: return writeSaturated(shiftedFar(n, m, false), false);
        case SaturatingRoundingShiftToUnsigned: return writeSaturated(shiftedFar(n, m, true), false);
        case Shift: return write(shifted(n, m, false));
        case RoundingShift: return write(shifted(n, m, true));
        case AccumulateShifted: return write(readDestination() + shifted(n, m, false));
        case AccumulateRoundingShifted: return write(readDestination() + shifted(n, m, true));
        case InsertShifted: return write(inserted(readDestination(), n));

        case Multiply: return write(product(n, m));
        case MultiplyAdd: return write(wrapping(readDestination()) + wrapping(product(n, m)));
        case MultiplySubtract: return write(wrapping(readDestination()) - wrapping(product(n, m)));
        case PolynomialMultiply: {
            Numbers sum = {};
            for (unsigned bit = 0; bit < 8; ++bit)
                sum ^= n << bit & -(m >> bit & 1);
            return write(sum);
        }
        case DoublingMultiply: return writeSaturated(product(n, m) * 2);
        case DoublingMultiplyAdd: return writeSaturated(readDestination() + saturated(product(n, m) * 2));
        case DoublingMultiplySubtract: return writeSaturated(readDestination() - saturated(product(n, m) * 2));
        // The upper half of a doubled product, or of one on top of a number of that half
        case DoublingMultiplyHigh: return writeSaturated(product(n, m) >> (width - 1));
        case RoundingDoublingMultiplyHigh: return writeSaturated((product(n, m) + (one << (width - 2))) >> (width - 1));
        case RoundingDoublingMultiplyAddHigh:
            return writeSaturated((readDestination() * (one << (width - 1)) + product(n, m) + (one << (width - 2))) >> (width - 1));
        case RoundingDoublingMultiplySubtractHigh:
            return writeSaturated((readDestination() * (one << (width - 1)) - product(n, m) + (one << (width - 2))) >> (width - 1));
        default: return; // only on floating-point numbers
        }
    }

    // In whichever order
    void acrossLanes()
    {
        const auto operation = static_cast<VectorTwoSource>(operands.operation);
        Number elements[2 * lanes] = {}; // twice as many where the sum is wider
        const std::byte *const from = core.vectorPlace(operands.n);
        const Numbers lower = read(from, sourceWidth, lanes), upper = sourceWidth < width ? read(from + bytesOfRegister / 2, sourceWidth, lanes) : Numbers{};
        std::memcpy(elements, &lower, sizeof lower);
        std::memcpy(elements + lanes, &upper, sizeof upper);
        Number result = elements[0];
        for (unsigned i = 1; i < operands.count; ++i)
            result = static_cast<Number>(operation == Maximum ? std::max(result, elements[i]) : operation == Minimum ? std::min(result, elements[i]) : result + elements[i]);
        write(Numbers{result}, 1);
    }

    // The source has the other kind of sign.
    void saturatingAccumulate()
    {
        using Element = std::conditional_t<isSigned, Unsigned<width>, Signed<width>>;
        writeSaturated(read(core.vectorPlace(operands.d), width) + firstOf(operands.count, readAs<Element>(core.vectorPlace(operands.n))));
    }

    void oneSource()
    {
        using enum VectorOneSource;
        const auto operation = static_cast<VectorOneSource>(operands.operation);
        if (operation == AddPairs || operation == AccumulatePairs) {
            if constexpr (width > 8) { // The two are one number of twice the width.
                const Numbers pairs = readAs<Signed<width>>(core.vectorPlace(operands.n)), ones = all((Number{1} << width / 2) - 1);
                constexpr unsigned above = 3 * width / 2;
                const Numbers first = isSigned ? pairs << above >> above : pairs & ones, second = isSigned ? pairs >> width / 2 : pairs >> width / 2 & ones;
                write(operation == AddPairs ? first + second : first + second + read(core.vectorPlace(operands.d), width));
            }
            return;
        }
        const Numbers n = read(core.vectorPlace(operands.n), width);
        switch (operation) {
        case CountLeadingSigns:
            return write(each(n, [](auto value) {
                const auto withSign = static_cast<Signed<width>>(value);
                return std::countl_zero(static_cast<Unsigned<width>>(withSign ^ withSign >> 1)) - 1;
            }));
        case CountLeadingZeros: return write(each(n, [](auto value) { return std::countl_zero(value); }));
        case CountOnes: return write(each(n, [](auto value) { return std::popcount(value); }));
        case Not: return write(~n);
        case ReverseBits: {
            const Numbers byPairs = (n & 0x0F) << 4 | (n >> 4 & 0x0F), bySingle = (byPairs & 0x33) << 2 | (byPairs >> 2 & 0x33);
            return write((bySingle & 0x55) << 1 | (bySingle >> 1 & 0x55));
        }
        case SaturatingAbsolute: return writeSaturated(absolute(n));
        case SaturatingNegate: return writeSaturated(-n);
        case Absolute: return write(absolute(n));
        case Negate: return write(-n);
        case IsNegativeOrZero: return write(Numbers(n <= 0));
        case IsNegative: return write(Numbers(n < 0));
        case IsZero: return write(Numbers(n == 0));
        case IsPositiveOrZero: return write(Numbers(n >= 0));
        case IsPositive: return write(Numbers(n > 0));
        case ReciprocalEstimate:
            return write(each(n, [](std::uint32_t value) { return value >> 31 ? estimateReciprocal(value >> 23) << 23 : ~0u; }));
        case ReciprocalSquareRootEstimate:
            return write(each(n, [](std::uint32_t value) { return value >> 30 ? estimateReciprocalSquareRoot(value >> 23) << 23 : ~0u; }));
        default: return; // a shift, or only on floating-point numbers
        }
    }

private:
    using Number = Signed<2 * width>;
    static constexpr unsigned lanes = 8 * bytesOfRegister / width;
    using Numbers [[gnu::vector_size(lanes * sizeof(Number)), gnu::aligned(bytesOfRegister)]] = Number;
    using Halves [[gnu::vector_size(bytesOfRegister)]] = Signed<width>;
    using WrappingNumbers [[gnu::vector_size(lanes * sizeof(Number)), gnu::aligned(bytesOfRegister)]] = Unsigned<2 * width>;

    // --- Operands
    const std::byte *source(unsigned place, bool isWide) const
    {
        return core.vectorPlace(place) + (operands.upperHalf && !isWide ? bytesOfRegister / 2 : 0);
    }
    template <class Element>
    static Numbers readAs(const std::byte *from)
    {
        using Elements [[gnu::vector_size(lanes * sizeof(Element))]] = Element;
        Elements elements;
        std::memcpy(&elements, from, sizeof elements);
        if constexpr (sizeof(Element) * 8 < width) // The compiler is good at doubling.
            return __builtin_convertvector(__builtin_convertvector(elements, Halves), Numbers);
        else
            return __builtin_convertvector(elements, Numbers);
    }
    static Numbers firstOf(unsigned count, Numbers numbers)
    {
        for (unsigned i = count; i < lanes; ++i)
            numbers[i] = 0;
        return numbers;
    }
    static Numbers read(const std::byte *from, unsigned elementWidth, unsigned count)
    {
        if constexpr (width > 8)
            if (elementWidth < width)
                return firstOf(count, readAs<std::conditional_t<isSigned, Signed<width / 2>, Unsigned<width / 2>>>(from));
        return firstOf(count, readAs<std::conditional_t<isSigned, Signed<width>, Unsigned<width>>>(from));
    }
    Numbers read(const std::byte *from, unsigned elementWidth) const { return read(from, elementWidth, operands.count); }
    Numbers readSecond() const
    {
        const unsigned elementWidth = 8u << (operands.size + operands.widensSecond());
        if (operands.second == VectorOperands::Vector)
            return read(source(operands.m, operands.widensSecond()), elementWidth);
        Number value = operands.index;
        if (operands.second == VectorOperands::Element) { // which may be the last one: what follows isn't read
            std::uint64_t element = 0;
            std::memcpy(&element, core.vectorPlace(operands.m) + (static_cast<unsigned>(operands.index) << operands.size), std::size_t{1} << operands.size);
            const unsigned above = 64 - (8u << operands.size);
            value = isSigned ? static_cast<Number>(static_cast<std::int64_t>(element << above) >> above) : static_cast<Number>(element);
        }
        return firstOf(operands.count, all(value));
    }

    // --- Calculations
    template <class Value>
    static Numbers all(Value value) { return Numbers{} + static_cast<Number>(value); }
    static Numbers choose(Numbers where, Numbers chosen, Numbers otherwise) { return (chosen & where) | (otherwise & ~where); }
    static Numbers absolute(Numbers numbers) { return choose(numbers < 0, -numbers, numbers); }
    static WrappingNumbers wrapping(Numbers numbers) { return WrappingNumbers(numbers); }
    static Numbers product(Numbers a, Numbers b) { return Numbers(wrapping(a) * wrapping(b)); }
    template <class Calculation>
    static Numbers each(Numbers numbers, Calculation &&calculation)
    {
        for (unsigned i = 0; i < lanes; ++i)
            numbers[i] = static_cast<Number>(calculation(static_cast<Unsigned<width>>(numbers[i])));
        return numbers;
    }

    // Of the elements of both sources, one behind the other
    void combinePairs(VectorTwoSource operation)
    {
        using Element = std::conditional_t<isSigned, Signed<width>, Unsigned<width>>;
        Element elements[2 * lanes], first[lanes], second[lanes];
        std::memcpy(elements, core.vectorPlace(operands.n), bytesOfRegister);
        std::memcpy(elements + operands.count, core.vectorPlace(operands.m), bytesOfRegister);
        for (unsigned i = 0; i < lanes; ++i) {
            first[i] = elements[2 * i];
            second[i] = elements[2 * i + 1];
        }
        const auto place = [](const Element *of) { return reinterpret_cast<const std::byte *>(of); };
        const Numbers n = readAs<Element>(place(first)), m = readAs<Element>(place(second));
        write(operation == Maximum ? choose(n < m, m, n) : operation == Minimum ? choose(m < n, m, n) : n + m);
    }

    // What an element of the result can hold
    Numbers saturated(Numbers numbers, bool resultIsSigned = isSigned)
    {
        const Number one = 1;
        const Numbers lowest = all(resultIsSigned ? -(one << (resultWidth - 1)) : 0), highest = all((one << (resultWidth - resultIsSigned)) - one);
        const Numbers held = choose(numbers < lowest, lowest, choose(numbers > highest, highest, numbers)), changes = held ^ numbers;
        std::uint64_t parts[sizeof changes / 8];
        std::memcpy(parts, &changes, sizeof parts);
        hasSaturated |= (parts[0] | parts[1] | parts[2] | parts[3]) != 0;
        return held;
    }

    // To the left, or to the right where the amount is negative: the lowest byte of an element. Beyond the width, that makes no difference.
    Numbers shifted(Numbers numbers, Numbers by, bool rounds) const
    {
        constexpr Number most = width;
        const Numbers amounts = by << (2 * width - 8) >> (2 * width - 8);
        const Numbers left = choose(amounts < 0, Numbers{}, amounts & (width - 1)), right = choose(amounts > 0, Numbers{}, choose(amounts < -most - 1, all(most + 1), -amounts));
        const Numbers half = rounds ? all(1) << right >> 1 : Numbers{};
        return ((numbers << left) + half) >> right & ~Numbers(amounts >= most);
    }
    // Where no bits would be left that could tell that the result is too large, the sign alone does.
    Numbers shiftedFar(Numbers numbers, Numbers by, bool rounds) const
    {
        const Numbers amounts = by << (2 * width - 8) >> (2 * width - 8);
        const Numbers beyond = (Numbers(numbers < 0) - Numbers(numbers > 0)) * (Number{1} << width);
        return choose(amounts >= Number{width}, beyond, shifted(numbers, by, rounds));
    }
    // By the same amount everywhere. The destination keeps the bits that the shift leaves free.
    Numbers inserted(Numbers d, Numbers n) const
    {
        const int amount = operands.index;
        const Number ones = (Number{1} << width) - 1;
        const Number kept = amount >= 0 ? (Number{1} << amount) - 1 : ~(ones >> -amount);
        n &= ones;
        return (amount >= 0 ? n << amount : n >> -amount) | (d & kept);
    }

    // --- Results
    void write(Numbers numbers) { write(numbers, operands.count); }
    template <class Kind>
    void write(Kind numbers) { write(Numbers(numbers), operands.count); }
    void writeSaturated(Numbers numbers, bool resultIsSigned = isSigned)
    {
        write(saturated(numbers, resultIsSigned));
        if (hasSaturated)
            core.accumulateFpscrStatus(saturationFlag);
    }
    void write(Numbers numbers, unsigned count)
    {
        if constexpr (width > 8)
            if (resultWidth < width)
                return writeAs<Unsigned<width / 2>>(numbers, count);
        writeAs<Unsigned<width>>(numbers, count);
    }
    template <class Element>
    void writeAs(Numbers numbers, unsigned count)
    {
        using Elements [[gnu::vector_size(lanes * sizeof(Element))]] = Element;
        Elements elements;
        if constexpr (sizeof(Element) * 8 < width)
            elements = __builtin_convertvector(__builtin_convertvector(numbers, Halves), Elements);
        else
            elements = __builtin_convertvector(numbers, Elements);
        alignas(bytesOfRegister) std::byte bytes[bytesOfRegister] = {};
        std::memcpy(bytes, &elements, sizeof elements);
        vector::writeResult(core, operands, bytes, count * sizeof(Element));
    }

    CoreStateTran &core;
    const VectorOperands &operands;
    const unsigned sourceWidth, resultWidth;
    bool hasSaturated = false;
};

// Each sum is one of products of bytes: of the four in its own place, or of a row of n and a row of m, which are two rows of eight.
template <class First, class Second>
void sumProducts(CoreStateTran &core, const VectorOperands &operands)
{
    const auto operation = static_cast<VectorTwoSource>(operands.operation);
    const bool isMatrix = operation == MatrixMultiply || operation == MixedSignMatrixMultiply;
    First n[bytesOfRegister];
    Second m[bytesOfRegister];
    std::uint32_t sums[4];
    std::memcpy(n, core.vectorPlace(operands.n), sizeof n);
    std::memcpy(m, core.vectorPlace(operands.m), sizeof m);
    std::memcpy(sums, core.vectorPlace(operands.d), sizeof sums);
    const auto addProducts = [&](std::uint32_t &sum, unsigned first, unsigned second, unsigned length) {
        std::int32_t added = 0;
        for (unsigned j = 0; j < length; ++j)
            added += n[first + j] * m[second + j];
        sum += static_cast<std::uint32_t>(added);
    };
    if (operands.second == VectorOperands::Element)
        for (unsigned i = 0; i < 4; ++i)
            addProducts(sums[i], 4 * i, 4 * static_cast<unsigned>(operands.index), 4);
    else if (isMatrix)
        for (unsigned i = 0; i < 4; ++i)
            addProducts(sums[i], i / 2 * 8, i % 2 * 8, 8);
    else
        for (unsigned i = 0; i < 4; ++i)
            addProducts(sums[i], 4 * i, 4 * i, 4);
    std::byte bytes[bytesOfRegister];
    std::memcpy(bytes, sums, sizeof sums);
    vector::writeResult(core, operands, bytes, operands.count * sizeof *sums);
}

void sumProducts(CoreStateTran &core, const VectorOperands &operands)
{
    const auto operation = static_cast<VectorTwoSource>(operands.operation);
    const bool isMixed = operation == MixedSignDotProduct || operation == MixedSignMatrixMultiply;
    if (operands.isSigned())
        isMixed ? sumProducts<std::int8_t, std::uint8_t>(core, operands) : sumProducts<std::int8_t, std::int8_t>(core, operands);
    else
        isMixed ? sumProducts<std::uint8_t, std::int8_t>(core, operands) : sumProducts<std::uint8_t, std::uint8_t>(core, operands);
}

template <class Execute>
void withWidth(CoreStateTran &core, const VectorOperands &operands, Execute &&execute)
{
    const unsigned widest = operands.size + (operands.getShape() != VectorShape::Same);
    const auto withSign = [&]<unsigned width> {
        if (operands.isSigned())
            execute(IntegerInstruction<width, true>(core, operands));
        else
            execute(IntegerInstruction<width, false>(core, operands));
    };
    switch (widest) {
    case 0: return withSign.template operator()<8>();
    case 1: return withSign.template operator()<16>();
    case 2: return withSign.template operator()<32>();
    default: return withSign.template operator()<64>();
    }
}

std::uint32_t QUORIN_HOST_CALL executeTwoSource(CoreStateTran *core, VectorOperands operands)
{
    const auto operation = static_cast<VectorTwoSource>(operands.operation);
    if (operation >= DotProduct && operation <= MixedSignMatrixMultiply)
        sumProducts(*core, operands);
    else
        withWidth(*core, operands, [](auto instruction) { instruction.twoSource(); });
    return 0;
}

std::uint32_t QUORIN_HOST_CALL executeOneSource(CoreStateTran *core, VectorOperands operands)
{
    withWidth(*core, operands, [](auto instruction) { instruction.oneSource(); });
    return 0;
}

std::uint32_t QUORIN_HOST_CALL executeAcrossLanes(CoreStateTran *core, VectorOperands operands)
{
    withWidth(*core, operands, [](auto instruction) { instruction.acrossLanes(); });
    return 0;
}

std::uint32_t QUORIN_HOST_CALL executeSaturatingAccumulate(CoreStateTran *core, VectorOperands operands)
{
    withWidth(*core, operands, [](auto instruction) { instruction.saturatingAccumulate(); });
    return 0;
}

}

namespace vector {

const VectorRoutine oneSource = executeOneSource;
const VectorRoutine twoSource = executeTwoSource;
const VectorRoutine acrossLanes = executeAcrossLanes;
const VectorRoutine saturatingAccumulate = executeSaturatingAccumulate;

void writeResult(CoreStateTran &core, const VectorOperands &operands, const std::byte *elements, unsigned bytes)
{
    std::byte *const to = core.vectorPlace(operands.d);
    const bool isNarrow = operands.getShape() == VectorShape::Narrow;
    if (bytes == bytesOfRegister) {
        std::memcpy(to, elements, bytesOfRegister);
        return;
    }
    if (bytes == bytesOfRegister / 2)
        std::memcpy(to + (isNarrow && operands.upperHalf ? bytesOfRegister / 2 : 0), elements, bytesOfRegister / 2);
    else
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

using Registers = std::array<std::byte *, 4>; // of the members

// Between elements that take turns and those of each member. The lengths are fixed, and the loops soon gone.
template <unsigned members, class Element>
void loadMembers(const Registers &registers, const std::byte *memory)
{
    constexpr unsigned lanes = bytesOfRegister / sizeof(Element);
    Element elements[members * lanes], ofMember[lanes];
    std::memcpy(elements, memory, sizeof elements);
    for (unsigned member = 0; member < members; ++member) {
        for (unsigned i = 0; i < lanes; ++i)
            ofMember[i] = elements[i * members + member];
        std::memcpy(registers[member], ofMember, sizeof ofMember);
    }
}

template <unsigned members, class Element>
void storeMembers(const Registers &registers, std::byte *memory)
{
    constexpr unsigned lanes = bytesOfRegister / sizeof(Element);
    Element elements[members * lanes], ofMember[lanes];
    for (unsigned member = 0; member < members; ++member) {
        std::memcpy(ofMember, registers[member], sizeof ofMember);
        for (unsigned i = 0; i < lanes; ++i)
            elements[i * members + member] = ofMember[i];
    }
    std::memcpy(memory, elements, sizeof elements);
}

template <unsigned members, class Byte>
void moveMembers(const Registers &registers, Byte *memory, unsigned size)
{
    const auto move = [&]<class Element>(Element) {
        if constexpr (std::is_const_v<Byte>)
            loadMembers<members, Element>(registers, memory);
        else
            storeMembers<members, Element>(registers, memory);
    };
    switch (size) {
    case 0: return move(std::uint8_t{});
    case 1: return move(std::uint16_t{});
    case 2: return move(std::uint32_t{});
    default: return move(std::uint64_t{});
    }
}

template <class Byte>
void moveStructures(CoreStateTran &core, const VectorOperands &operands, Byte *memory)
{
    Registers registers{};
    for (unsigned member = 0; member < operands.count; ++member)
        registers[member] = core.vectorRegister((operands.d / 4 + member) % 32);
    switch (operands.count) {
    case 1: return moveMembers<1>(registers, memory, operands.size);
    case 2: return moveMembers<2>(registers, memory, operands.size);
    case 3: return moveMembers<3>(registers, memory, operands.size);
    default: return moveMembers<4>(registers, memory, operands.size);
    }
}

}

// Registers of which only half counts take the other one along: it is cleared, or lies behind what goes to memory.
void QUORIN_HOST_CALL loadStructures(CoreStateTran *core, VectorOperands operands, const std::byte *memory)
{
    moveStructures(*core, operands, memory);
    if (operands.clearsRest)
        for (unsigned member = 0; member < operands.count; ++member)
            std::memset(core->vectorRegister((operands.d / 4 + member) % 32) + 8, 0, 8);
}

void QUORIN_HOST_CALL storeStructures(CoreStateTran *core, VectorOperands operands, std::byte *memory)
{
    moveStructures(*core, operands, memory);
}

}
