#include "CodeGen/IntegerVectors.h"

#include <array>
#include <cstring>
#include <type_traits>

// Routines that execute vector instructions on integers, and those that move bytes and elements. They work on any host;
// findFasterIntegerRoutine() finds others for hosts with AVX2. VectorRoutines.h says what each one does.

namespace {

// Finds the routine for an instruction on integers, and calls it.
template <VectorRoutine (*find)(const VectorOperands &)>
std::uint32_t QUORIN_HOST_CALL executeAny(CoreState *core, VectorOperands operands)
{
    return find(operands)(core, operands);
}

}

namespace vector {

const VectorRoutine oneSource = executeAny<findOneSource>;
const VectorRoutine twoSource = executeAny<findTwoSource>;
const VectorRoutine acrossLanes = executeAny<findAcrossLanes>;
const VectorRoutine saturatingAccumulate = executeAny<findSaturatingAccumulate>;

VectorRoutine findFasterIntegerRoutine(VectorRoutine general, const VectorOperands &operands)
{
    static const bool hasAvx2 = __builtin_cpu_supports("avx2");
    return hasAvx2 ? findFasterIntegerRoutineForAvx2(general, operands) : nullptr;
}

void writeResult(CoreState &core, const VectorOperands &operands, const std::byte *elements, unsigned bytes)
{
    storeResult(core, operands, loadFirst(elements, bytes), bytes);
}

void QUORIN_HOST_CALL shuffle(CoreState *core, VectorOperands operands, const std::uint8_t *selector)
{
    std::byte sources[2 * bytesOfRegister], result[bytesOfRegister];
    std::memcpy(sources, core->vectorPlace(operands.n), bytesOfRegister);
    std::memcpy(sources + bytesOfRegister, core->vectorPlace(operands.m), bytesOfRegister);
    for (unsigned i = 0; i < bytesOfRegister; ++i)
        result[i] = selector[i] < sizeof sources ? sources[selector[i]] : std::byte{};
    std::memcpy(core->vectorPlace(operands.d), result, operands.count);
}

void QUORIN_HOST_CALL shuffleBoth(CoreState *core, VectorOperands operands, const std::uint8_t *first, const std::uint8_t *second)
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

void QUORIN_HOST_CALL lookUp(CoreState *core, VectorOperands operands)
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

using Registers = std::array<std::byte *, 4>; // one for each member

// Move structures between memory, where the elements of their members take turns, and a register for each member. The lengths are
// constants, so that the compiler unrolls the loops.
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
void moveStructures(CoreState &core, const VectorOperands &operands, Byte *memory)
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

// Whole registers are moved, even if only their lower halves count: a load then clears the upper ones, and a store puts them after the
// bytes that go to memory.
void QUORIN_HOST_CALL loadStructures(CoreState *core, VectorOperands operands, std::byte *memory)
{
    moveStructures<const std::byte>(*core, operands, memory);
    if (operands.clearsRest)
        for (unsigned member = 0; member < operands.count; ++member)
            std::memset(core->vectorRegister((operands.d / 4 + member) % 32) + 8, 0, 8);
}

void QUORIN_HOST_CALL storeStructures(CoreState *core, VectorOperands operands, std::byte *memory)
{
    moveStructures(*core, operands, memory);
}

}
