#include "Core/StateM/Vector/Arithmetic.h"
#include "Translator/ModifiedImmediate.h"

// Constants, sequences, and moves between vectors and general registers.

namespace {

// --- Constants

template <auto combination>
std::uint32_t useConstant(VectorExecution &execution)
{
    const std::uint32_t byte = execution.bit(28) << 7 | execution.bits(18, 16) << 4 | execution.bits(3, 0);
    const std::uint64_t constant = decodeModifiedImmediate(execution.bit(5), execution.bits(11, 8), byte, false);
    auto words = execution.read<std::uint64_t>(execution.d());
    for (std::uint64_t &word : words)
        word = combination(word, constant);
    execution.write(execution.d(), words);
    return VectorUnit::Finished;
}

using Words = std::uint64_t;
constexpr auto replace = [](Words, Words constant) { return constant; };
constexpr auto replaceInverted = [](Words, Words constant) { return ~constant; };
constexpr auto set = [](Words old, Words constant) { return old | constant; };
constexpr auto clear = [](Words old, Words constant) { return old & ~constant; };

// --- General registers

std::uint32_t duplicate(VectorExecution &execution)
{
    const std::uint32_t size = execution.bit(22) ? 0 : execution.bit(5) ? 1 : 2;
    return withUnsigned(size, [&](auto element) {
        using Element = decltype(element);
        Lanes<Element> result;
        result.fill(static_cast<Element>(execution.general(execution.bits(15, 12))));
        execution.write(execution.n(), result);
    });
}

// VIDUP, VDDUP, VIWDUP and VDWDUP: write a sequence of numbers that are a step apart. It begins with the value of a general register, which
// then gets the number after the last one, so that the sequence also goes on after an exception between two beats. With wraps, the numbers
// go round a ring buffer, whose size is in another register. If the buffer's size or the first number isn't a multiple of the step, or that
// number isn't below the size, most cores take the instruction as UNDEFINED; on the others, the numbers can go past the buffer's end.
template <bool isDescending, bool wraps>
std::uint32_t fillWithSequence(VectorExecution &execution)
{
    const std::uint32_t step = 1u << (execution.bit(7) << 1 | execution.bit(0));
    const unsigned counter = execution.n() * 2;
    std::uint32_t next = execution.general(counter);
    const std::uint32_t end = wraps ? execution.general(execution.bits(3, 1) * 2 + 1) : 0;
    if (wraps && !execution.core.settings.fillsPastBuffers && (end % step || next % step || next >= end))
        return VectorUnit::Undefined;
    return withUnsigned(execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        constexpr std::size_t perBeat = VectorUnit::beatBytes / sizeof(Element);
        Lanes<Element> result{};
        for (std::size_t i = execution.beat * perBeat; i < execution.end * perBeat; ++i) {
            result[i] = static_cast<Element>(next);
            if (isDescending)
                next = (wraps && next == 0 ? end : next) - step;
            else
                next = wraps && next + step == end ? 0 : next + step;
        }
        execution.setGeneral(counter, next);
        execution.write(execution.d(), result);
    });
}

// The element that VMOV copies from or to a general register. Predicates don't prevent that, and VMOV doesn't count as an instruction of a
// VPT block, which isOutsideBlocks tells the caller.
struct Lane {
    unsigned bytes, place;
};
Lane laneOf(const VectorExecution &execution)
{
    const std::uint32_t part = execution.bits(22, 21), rest = execution.bits(6, 5), word = execution.bit(16) << 1 | (part & 1);
    if (part & 2)
        return {1, word * 4 + rest};
    if (rest & 1)
        return {2, word * 4 + (rest & 2)};
    return {4, word * 4};
}
bool isInBeats(const VectorExecution &execution, unsigned place) { return place / 4 >= execution.beat && place / 4 < execution.end; }

std::uint32_t insertElement(VectorExecution &execution)
{
    const Lane lane = laneOf(execution);
    const std::uint32_t value = execution.general(execution.bits(15, 12));
    if (isInBeats(execution, lane.place)) {
        std::memcpy(execution.core.vectorRegister(execution.n()) + lane.place, &value, lane.bytes);
        execution.noteWrite(execution.n(), ((1u << lane.bytes) - 1) << lane.place);
    }
    execution.isOutsideBlocks = true;
    return VectorUnit::Finished;
}

std::uint32_t extractElement(VectorExecution &execution)
{
    const Lane lane = laneOf(execution);
    std::uint32_t value = 0;
    std::memcpy(&value, execution.core.vectorRegister(execution.n()) + lane.place, lane.bytes);
    if (!execution.bit(23) && lane.bytes < 4)
        value = lane.bytes == 1 ? static_cast<std::uint32_t>(static_cast<std::int8_t>(value)) : static_cast<std::uint32_t>(static_cast<std::int16_t>(value));
    if (isInBeats(execution, lane.place))
        execution.setGeneral(execution.bits(15, 12), value);
    execution.isOutsideBlocks = true;
    return VectorUnit::Finished;
}

// VMOV between two general registers and two words of a vector: 0 and 2, or 1 and 3.
template <bool toVector>
std::uint32_t moveTwoWords(VectorExecution &execution)
{
    const unsigned registers[] = {execution.bits(3, 0), execution.bits(19, 16)};
    auto words = execution.read<std::uint32_t>(execution.d());
    for (unsigned i = 0; i < std::size(registers); ++i) {
        const unsigned word = i * 2 + execution.bit(4);
        if (!isInBeats(execution, word * 4))
            continue;
        if (toVector)
            words[word] = execution.general(registers[i]);
        else
            execution.setGeneral(registers[i], words[word]);
    }
    if (toVector)
        execution.writeBytes(execution.d(), words.data(), 0xFFFF);
    execution.isOutsideBlocks = true;
    return VectorUnit::Finished;
}

constexpr OvalinRow rows[] = {
    {OvalinEncoding::VMOV_i_T1, useConstant<replace>},
    {OvalinEncoding::VMVN_i_T1, useConstant<replaceInverted>},
    {OvalinEncoding::VORR_i_T1, useConstant<set>},
    {OvalinEncoding::VBIC_i_T1, useConstant<clear>},
    {OvalinEncoding::VDUP_T1, duplicate},
    {OvalinEncoding::VIDUP_T1, fillWithSequence<false, true>}, // VIWDUP
    {OvalinEncoding::VIDUP_T2, fillWithSequence<false, false>},
    {OvalinEncoding::VDDUP_T1, fillWithSequence<true, true>}, // VDWDUP
    {OvalinEncoding::VDDUP_T2, fillWithSequence<true, false>},
    {OvalinEncoding::VMOV_rs_T1, insertElement},
    {OvalinEncoding::VMOV_sr_T1, extractElement},
    {OvalinEncoding::VMOV_rrv_T1, moveTwoWords<false>},
    {OvalinEncoding::VMOV_vrr_T1, moveTwoWords<true>},
};

}

std::span<const OvalinRow> vectorMoves() { return rows; }
