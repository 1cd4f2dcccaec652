#include "Core/StateM/Vector/Arithmetic.h"
#include "Core/StateM/Vector/FloatingElements.h"

// Instructions of the vector extension (Ovalin) that set the predicates (VPR), which select bytes of vectors: comparisons, VCTP for the end
// of an array, and those that begin a VPT block, whose instructions only change selected bytes. Also VPSEL, which takes each byte from one of
// two vectors, as the predicates say.

namespace {

// For each condition, the results of a comparison for which it holds. From the lowest bit: less, equal, greater, unordered (with a NaN).
constexpr std::uint8_t relations[] = {
    0b0010, // equal
    0b1101, // not equal
    0b1110, // higher or same
    0b1100, // higher
    0b0110, // greater or equal
    0b1001, // less
    0b0100, // greater
    0b1011, // less or equal
};

// The number of the instruction's condition. For the first four, integers are unsigned.
template <Second second>
std::uint32_t conditionOf(const VectorExecution &execution)
{
    return execution.bit(12) << 2 | execution.bit(second == Second::Vector ? 0 : 5) << 1 | execution.bit(7);
}

// Sets the predicates of the current beats.
void writePredicates(const VectorExecution &execution, std::uint32_t bytes)
{
    std::uint32_t &predicates = execution.unit.predicates;
    const std::uint32_t compared = VectorUnit::bytesOf(execution.beat, execution.end);
    predicates = (predicates & ~compared) | (bytes & compared);
}

void beginBlock(VectorExecution &execution)
{
    execution.unit.beginBlock(execution.beat, execution.end, execution.bit(22) << 3 | execution.bits(15, 13));
    execution.isOutsideBlocks = true;
}

template <class Element, class Relation>
std::uint32_t compareElements(const VectorExecution &execution, std::uint32_t condition, const Relation &relation)
{
    constexpr std::uint32_t elementBytes = (1u << sizeof(Element)) - 1;
    constexpr std::size_t perBeat = VectorUnit::beatBytes / sizeof(Element);
    std::uint32_t bytes = 0;
    for (std::size_t i = execution.beat * perBeat; i < execution.end * perBeat; ++i)
        if (relations[condition] >> (relation(i) + 1) & 1)
            bytes |= elementBytes << i * sizeof(Element);
    return bytes & execution.active;
}

// VCMP, or VPT, which begins a VPT block. An earlier block doesn't limit which elements VPT compares, but the end of a loop's array does.
template <Second second, bool beginsBlock>
std::uint32_t compare(VectorExecution &execution)
{
    if (beginsBlock)
        execution.active = execution.unit.activeBytes(execution.beat, execution.end, false);
    const std::uint32_t condition = conditionOf<second>(execution);
    withElement(execution.bits(21, 20), condition < 4, [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n()), b = readSecond<second, Element>(execution);
        writePredicates(execution, compareElements<Element>(execution, condition, [&](std::size_t i) { return (a[i] > b[i]) - (a[i] < b[i]); }));
    });
    if (beginsBlock)
        beginBlock(execution);
    return VectorUnit::Finished;
}

template <Second second, bool beginsBlock>
std::uint32_t compareFloating(VectorExecution &execution)
{
    if (beginsBlock)
        execution.active = execution.unit.activeBytes(execution.beat, execution.end, false);
    withFormat(execution, !execution.bit(28), [&](const auto &floating) {
        using Value = typename std::decay_t<decltype(floating)>::Value;
        const auto a = execution.read<Value>(execution.n()), b = readSecond<second, Value>(execution);
        writePredicates(execution, compareElements<Value>(execution, conditionOf<second>(execution), [&](std::size_t i) {
            return floating.calculate(execution.isActive<Value>(i), [&] { return floating.compare(a[i], b[i]); });
        }));
    });
    if (beginsBlock)
        beginBlock(execution);
    return VectorUnit::Finished;
}

std::uint32_t beginBlockOnly(VectorExecution &execution)
{
    beginBlock(execution);
    return VectorUnit::Finished;
}

std::uint32_t invertPredicates(VectorExecution &execution)
{
    writePredicates(execution, ~execution.unit.predicates & execution.active);
    return VectorUnit::Finished;
}

// VCTP: selects as many elements as a general register says, which is what is left of an array.
std::uint32_t selectFirst(VectorExecution &execution)
{
    const std::uint32_t size = execution.bits(21, 20), count = execution.general(execution.bits(19, 16));
    const std::uint32_t bytes = count > 16u >> size ? 0xFFFF : (1u << (count << size)) - 1;
    writePredicates(execution, bytes & execution.active);
    return VectorUnit::Finished;
}

// VPSEL
std::uint32_t mergeVectors(VectorExecution &execution)
{
    const auto chosen = execution.read<std::uint8_t>(execution.n()), others = execution.read<std::uint8_t>(execution.m());
    execution.write(execution.d(), others);
    execution.writeBytes(execution.d(), chosen.data(), execution.active & execution.unit.predicates);
    return VectorUnit::Finished;
}

constexpr OvalinFunction *toVector = compare<Second::Vector, false>, *toScalar = compare<Second::Scalar, false>;
constexpr OvalinFunction *toVectorForBlock = compare<Second::Vector, true>, *toScalarForBlock = compare<Second::Scalar, true>;

constexpr OvalinRow rows[] = {
    {OvalinEncoding::VCMP_i_T1, toVector},
    {OvalinEncoding::VCMP_i_T2, toVector},
    {OvalinEncoding::VCMP_i_T3, toVector},
    {OvalinEncoding::VCMP_i_T4, toScalar},
    {OvalinEncoding::VCMP_i_T5, toScalar},
    {OvalinEncoding::VCMP_i_T6, toScalar},
    {OvalinEncoding::VPT_T1, toVectorForBlock},
    {OvalinEncoding::VPT_T2, toVectorForBlock},
    {OvalinEncoding::VPT_T3, toVectorForBlock},
    {OvalinEncoding::VPT_T4, toScalarForBlock},
    {OvalinEncoding::VPT_T5, toScalarForBlock},
    {OvalinEncoding::VPT_T6, toScalarForBlock},
    {OvalinEncoding::VCMP_f_T1, compareFloating<Second::Vector, false>},
    {OvalinEncoding::VCMP_f_T2, compareFloating<Second::Scalar, false>},
    {OvalinEncoding::VPT_f_T1, compareFloating<Second::Vector, true>},
    {OvalinEncoding::VPT_f_T2, compareFloating<Second::Scalar, true>},
    {OvalinEncoding::VPST_T1, beginBlockOnly},
    {OvalinEncoding::VPNOT_T1, invertPredicates},
    {OvalinEncoding::VPSEL_T1, mergeVectors},
    {OvalinEncoding::VCTP_T1, selectFirst},
};

}

std::span<const OvalinRow> vectorComparisons() { return rows; }
