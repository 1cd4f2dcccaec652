#include "Core/State/Coprocessors.h"

#include "Bus/MemoryMapping.h"
#include "Core/State/CoreState.h"
#include "Memory/DataSide/MemoryAccessInterface.h"
#include "Memory/MemoryInterface.h"

static_assert(sizeof(Coprocessor) == 15 * sizeof(void *), "platforms fill it as a table");

namespace {

constexpr std::uint32_t programCounter = 15;

constexpr std::uint32_t field(std::uint32_t word, unsigned lowest, unsigned bits) { return word >> lowest & ((1u << bits) - 1); }

template <class Operation, class... Arguments>
std::uint32_t call(const Coprocessor &coprocessor, const Operation &operation, std::uint32_t instruction, Arguments... arguments)
{
    const std::uint32_t refusal = operation.check ? operation.check(coprocessor.context, instruction, Coprocessor::First) : +Coprocessor::Done;
    if (refusal != Coprocessor::Done)
        return refusal;
    return operation.perform ? operation.perform(coprocessor.context, instruction, arguments...) : +Coprocessor::Undefined;
}

}

CoprocessorBus::CoprocessorBus()
{
    registerBehaviour("addCoprocessor", addCoprocessor);
    registerBehaviour("removeCoprocessor", removeCoprocessor);
    registerBehaviour("accessIsPriv", accessIsPriv);
    registerBehaviour("accessIsNonSecure", accessIsNonSecure);
}

Coprocessors::Coprocessors(CoreState &core)
    : core(core)
{
    port.addCoprocessor.addBehaviour<&Coprocessors::add>(this);
    port.removeCoprocessor.addBehaviour<&Coprocessors::remove>(this);
    port.accessIsPriv.addBehaviour<&Coprocessors::isPrivileged>(this);
    port.accessIsNonSecure.addBehaviour<&Coprocessors::isNonSecure>(this);
}

std::uint32_t Coprocessors::valueOf(std::uint32_t reg) const
{
    const std::uint32_t distance = core.getInstructionSetState() ? 4 : 8;
    return reg == programCounter ? static_cast<std::uint32_t>(core.getCurrentPC()) + distance : core.r[reg];
}

Coprocessor::Status Coprocessors::transfer(std::uint32_t instruction)
{
    const bool areRegisters = field(instruction, 25, 1) || isTwoRegisterTransfer(instruction);
    const Coprocessor &coprocessor = *coprocessors[numberIn(instruction)];
    switch (const std::uint32_t status = areRegisters ? transferRegisters(coprocessor, instruction) : transferMemory(coprocessor, instruction)) {
    case Coprocessor::Nothing: return Coprocessor::Done;
    case Coprocessor::Done:
    case Coprocessor::Aborted: return static_cast<Coprocessor::Status>(status);
    default: return Coprocessor::Undefined;
    }
}

std::uint32_t Coprocessors::transferRegisters(const Coprocessor &coprocessor, std::uint32_t instruction)
{
    const std::uint32_t first = field(instruction, 12, 4), second = field(instruction, 16, 4);
    const bool reads = field(instruction, 20, 1);
    std::uint32_t values[2] = {};
    if (field(instruction, 25, 1)) {
        if (!field(instruction, 4, 1))
            return call(coprocessor, coprocessor.operate, instruction);
        if (!reads)
            return call(coprocessor, coprocessor.write, instruction, std::uint64_t{valueOf(first)});
        const std::uint32_t status = call(coprocessor, coprocessor.read, instruction, &values[0]);
        if (status == Coprocessor::Done && first == programCounter)
            core.setNZCV(values[0]);
        else if (status == Coprocessor::Done)
            core.r[first] = values[0];
        return status;
    }
    if (!field(instruction, 22, 1))
        return Coprocessor::Undefined;
    if (!reads)
        return call(coprocessor, coprocessor.writeTwo, instruction, valueOf(first), valueOf(second));
    const std::uint32_t status = call(coprocessor, coprocessor.readTwo, instruction, &values[0], &values[1]);
    if (status == Coprocessor::Done) {
        core.r[first] = values[0];
        core.r[second] = values[1];
    }
    return status;
}

std::uint32_t Coprocessors::transferMemory(const Coprocessor &coprocessor, std::uint32_t instruction)
{
    const std::uint32_t base = field(instruction, 16, 4), distance = field(instruction, 0, 8) * 4;
    const std::uint32_t start = base == programCounter ? valueOf(base) & ~3u : core.r[base];
    const std::uint32_t moved = field(instruction, 23, 1) ? start + distance : start - distance;
    std::uint32_t address = field(instruction, 24, 1) ? moved : start, value = 0;

    MemoryAccessSlowInterface &memory = *core.memory->getSlowMemoryAccess();
    const bool isLoad = field(instruction, 20, 1);
    std::uint32_t status = isLoad ? call(coprocessor, coprocessor.load, instruction, std::uint64_t{0}, +Coprocessor::Nothing)
                                  : call(coprocessor, coprocessor.store, instruction, &value, +Coprocessor::First);
    if (status == Coprocessor::Undefined || status == Coprocessor::Nothing)
        return status;
    for (std::uint32_t phase = Coprocessor::First;; phase = Coprocessor::Next, address += 4) {
        if ((isLoad ? memory.read32(address, &value, qx::AccessFlags::aligned) : memory.write32(address, &value, qx::AccessFlags::aligned)) != 1)
            return Coprocessor::Aborted;
        if (isLoad)
            status = coprocessor.load.perform(coprocessor.context, instruction, value, phase);
        const bool goesOn = status == Coprocessor::More;
        if (goesOn && !isLoad)
            status = coprocessor.store.perform(coprocessor.context, instruction, &value, Coprocessor::Next);
        if (status == Coprocessor::Undefined)
            return status;
        if (!goesOn)
            break;
    }
    if (field(instruction, 21, 1) && base != programCounter)
        core.r[base] = moved;
    return Coprocessor::Done;
}
