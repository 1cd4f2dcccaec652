/*
 * Executes coprocessor instructions by calling the functions that a platform has put in a
 * Coprocessor table. The port fills the array of 16 slots, and transfer picks a slot by the number
 * in the instruction. It then either moves values between core registers and the coprocessor, or
 * moves words between memory and the coprocessor one at a time. Each function answers with a
 * status that steers the next step, and transfer reduces the final one to Done, Aborted or an
 * exception.
 */
#include "Core/State/Coprocessors.h"

#include "Bus/MemoryMapping.h"
#include "Core/State/CoreState.h"
#include "Core/State/CoreTraceSources.h"
#include "Memory/CoreMemory.h"
#include "Memory/DataSide/MemoryAccess.h"

// One context pointer and seven operations of two pointers each make 15.
static_assert(sizeof(Coprocessor) == 15 * sizeof(void *), "platforms fill it as a table");

namespace {

constexpr std::uint32_t programCounter = 15;

// The width must be below 32, or the shift would be undefined. field(0xABCD, 4, 8) gives 0xBC.
constexpr std::uint32_t field(std::uint32_t word, unsigned lowest, unsigned bits) { return word >> lowest & ((1u << bits) - 1); }

// Aborted isn't included, so callers have to test for it separately.
constexpr bool isException(std::uint32_t status)
{
    return status == Coprocessor::Undefined || (status >= Coprocessor::TrapToEL1 && status <= Coprocessor::TrapToEL3) || status == Coprocessor::DebugTrap;
}

template <class Operation>
std::uint32_t ask(const Coprocessor &coprocessor, const Operation &operation, std::uint32_t instruction)
{
    // A missing function makes the instruction UNDEFINED, while a missing check means that it is
    // allowed.
    if (!operation.perform)
        return Coprocessor::Undefined;
    return operation.check ? operation.check(coprocessor.context, instruction, Coprocessor::First) : +Coprocessor::Done;
}

template <class Operation, class... Arguments>
std::uint32_t call(const Coprocessor &coprocessor, const Operation &operation, std::uint32_t instruction, Arguments... arguments)
{
    const std::uint32_t refusal = ask(coprocessor, operation, instruction);
    // The function runs only after the check returns Done. An abort makes no sense from a check,
    // so it becomes Undefined; an abort from the function itself is passed on to the caller.
    return refusal == Coprocessor::Done ? operation.perform(coprocessor.context, instruction, arguments...) : refusal == Coprocessor::Aborted ? +Coprocessor::Undefined : refusal;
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
    // These members are virtual, so calls through the port reach the profile's overrides.
    port.addCoprocessor.addBehaviour<&Coprocessors::add>(this);
    port.removeCoprocessor.addBehaviour<&Coprocessors::remove>(this);
    port.accessIsPriv.addBehaviour<&Coprocessors::isPrivileged>(this);
    port.accessIsNonSecure.addBehaviour<&Coprocessors::isNonSecure>(this);
}

std::uint32_t Coprocessors::valueOf(std::uint32_t reg) const
{
    // The program counter reads ahead of the current instruction: at 0x8000 its value is 0x8004 if
    // the instruction set state is nonzero, and 0x8008 otherwise.
    const std::uint32_t distance = core.getInstructionSetState() ? 4 : 8;
    return reg == programCounter ? static_cast<std::uint32_t>(core.getCurrentPC()) + distance : core.r[reg];
}

static void writeRegister(CoreState &core, std::uint32_t number, std::uint32_t value)
{
    core.r[number] = value;
    core.writtenRegisters[number] = 1;
}

Coprocessor::Status Coprocessors::transfer(std::uint32_t instruction)
{
    // MCRR and MRRC have bit 25 clear like LDC and STC, so without the second test they would be
    // executed as memory accesses.
    const bool areRegisters = field(instruction, 25, 1) || isTwoRegisterTransfer(instruction);
    const Coprocessor &coprocessor = *coprocessors[numberIn(instruction)];
    const std::uint32_t status = areRegisters ? transferRegisters(coprocessor, instruction) : transferMemory(coprocessor, instruction);
    // Nothing also completes the instruction. An MRC that gets it leaves its register unchanged,
    // because transferRegisters writes results only for Done.
    if (status == Coprocessor::Done || status == Coprocessor::Nothing)
        return Coprocessor::Done;
    // A status that means nothing at this point, such as More, ends as Undefined.
    return status == Coprocessor::Aborted || isException(status) ? static_cast<Coprocessor::Status>(status) : Coprocessor::Undefined;
}

// Executes CDP, MCR, MRC, MCRR and MRRC for a coprocessor of the platform. Only MCR can end in a data abort:
// if another function returns Aborted, the instruction is UNDEFINED.
std::uint32_t Coprocessors::transferRegisters(const Coprocessor &coprocessor, std::uint32_t instruction)
{
    const std::uint32_t first = field(instruction, 12, 4), second = field(instruction, 16, 4);
    const bool reads = field(instruction, 20, 1), isSingle = field(instruction, 25, 1);
    std::uint32_t values[2] = {}, status = Coprocessor::Undefined;
    // Bit 4 tells CDP from MCR and MRC. For CDP, every result but Done becomes Undefined, traps
    // included.
    if (isSingle && !field(instruction, 4, 1)) {
        const bool isDone = coprocessor.operate.perform && coprocessor.operate.perform(coprocessor.context, instruction) == Coprocessor::Done;
        return isDone ? Coprocessor::Done : Coprocessor::Undefined;
    }
    // Returned without the conversion below, which is how an abort from MCR gets through.
    if (isSingle && !reads)
        return call(coprocessor, coprocessor.write, instruction, std::uint64_t{valueOf(first)});
    if (isSingle)
        status = call(coprocessor, coprocessor.read, instruction, &values[0]);
    else if (field(instruction, 22, 1))
        status = reads ? call(coprocessor, coprocessor.readTwo, instruction, &values[0], &values[1])
                       : call(coprocessor, coprocessor.writeTwo, instruction, valueOf(first), valueOf(second));
    // Registers are written only after success, so a refused read leaves both as they were.
    if (status != Coprocessor::Done || !reads)
        return status == Coprocessor::Aborted ? +Coprocessor::Undefined : status;
    // MRC to register 15 sets the condition flags instead of the program counter. With two
    // registers, a value meant for register 15 is dropped.
    if (first != programCounter)
        writeRegister(core, first, values[0]);
    else if (isSingle)
        core.setNZCV(values[0]);
    if (!isSingle && second != programCounter)
        writeRegister(core, second, values[1]);
    return Coprocessor::Done;
}

std::uint32_t Coprocessors::transferMemory(const Coprocessor &coprocessor, std::uint32_t instruction)
{
    const std::uint32_t base = field(instruction, 16, 4), distance = field(instruction, 0, 8) * 4;
    // As a base, the program counter is rounded down to a word.
    const std::uint32_t start = base == programCounter ? valueOf(base) & ~3u : core.r[base];
    const std::uint32_t moved = field(instruction, 23, 1) ? start + distance : start - distance;
    // Bit 24 selects the moved address, and bit 21 below writes it back. With base 0x1000, an
    // offset field of 3 and bit 23 set, moved is 0x100C; with bit 24 clear, the transfer starts at
    // 0x1000 and the base can still become 0x100C.
    const std::uint32_t address = field(instruction, 24, 1) ? moved : start;
    const bool isLoad = field(instruction, 20, 1);
    // Done is 0, so any other answer ends the instruction before memory is touched.
    if (const std::uint32_t refusal = isLoad ? ask(coprocessor, coprocessor.load, instruction) : ask(coprocessor, coprocessor.store, instruction))
        return refusal == Coprocessor::Aborted ? +Coprocessor::Undefined : refusal;
    const std::uint32_t status = isLoad ? loadWords(coprocessor, instruction, address) : storeWords(coprocessor, instruction, address);
    // Returning before the write-back keeps the base register intact, so the instruction can be
    // executed again after the exception.
    if (status == Coprocessor::Aborted || isException(status))
        return status;
    if (field(instruction, 21, 1) && base != programCounter)
        writeRegister(core, base, moved);
    return Coprocessor::Done;
}

std::uint32_t Coprocessors::loadWords(const Coprocessor &coprocessor, std::uint32_t instruction, std::uint32_t address)
{
    const auto give = [&](std::uint32_t word, std::uint32_t phase) { return coprocessor.load.perform(coprocessor.context, instruction, word, phase); };
    // This call only asks whether data is wanted, with a word of 0 that stands for nothing. Unless
    // the answer is Nothing or an exception, one word is read; further words need More. Answers of
    // More, More and Done therefore read two words.
    std::uint32_t status = give(0, Coprocessor::Nothing), phase = Coprocessor::First;
    while (!isException(status) && (phase == Coprocessor::First ? status != Coprocessor::Nothing : status == Coprocessor::More)) {
        std::uint32_t word = 0;
        // Words already given to the coprocessor aren't taken back when a later one fails.
        if (!accessWord(address, word, true, phase == Coprocessor::First))
            return Coprocessor::Aborted;
        status = give(word, phase);
        phase = Coprocessor::Next;
        address += 4;
    }
    return isException(status) ? status : +Coprocessor::Done;
}

std::uint32_t Coprocessors::storeWords(const Coprocessor &coprocessor, std::uint32_t instruction, std::uint32_t address)
{
    std::uint32_t word = 0, phase = Coprocessor::First;
    while (true) {
        // The coprocessor supplies the word first, and its status then decides about that word and
        // the next. Done on the first call still stores one word, while Nothing stores none.
        const std::uint32_t status = coprocessor.store.perform(coprocessor.context, instruction, &word, phase);
        // The word of this call is discarded, but earlier ones are already in memory.
        if (isException(status))
            return status;
        if (phase == Coprocessor::First && status == Coprocessor::Nothing)
            return Coprocessor::Done;
        if (!accessWord(address, word, false, phase == Coprocessor::First))
            return Coprocessor::Aborted;
        if (status != Coprocessor::More)
            return Coprocessor::Done;
        phase = Coprocessor::Next;
        address += 4;
    }
}

// Transfers one word for LDC or STC. Trace tools are only told of the first one.
bool Coprocessors::accessWord(std::uint32_t address, std::uint32_t &value, bool isLoad, bool isFirst)
{
    MemoryAccess &memory = core.memory->getMemoryAccess();
    constexpr std::uint32_t flags = qx::AccessFlags::aligned, words = 4 | 4 << 8;
    const bool isDone = isLoad ? memory.read(address, value, flags) : memory.write(address, value, flags);
    // The access itself is complete here, so tracing can't change its result.
    if (!isFirst || !core.traces->isActive(isLoad ? CoreTrace::CoreLoads : CoreTrace::CoreStores))
        return isDone;
    const std::uint32_t access = words | (isLoad ? CoreState::IsLoad : CoreState::IsStore);
    // Traced after the access, so that for a load value holds the word from memory. A failed
    // access is only noted in failedAccess.
    if (isDone)
        core.traceAccess(address, access, CoreState::AccessDone, &value);
    else
        core.failedAccess = {address, access};
    return isDone;
}
