#include "Core/State/CoreState.h"

#include "Core/Component/CoreScheduler.h"
#include "Disassembler/InstructionPrinter.h"
#include "Memory/CoreDebugMemoryInterface.h"
#include "Memory/MemoryInterface.h"

#include <algorithm>
#include <utility>

// What translated code has the core state tell trace tools about each instruction.

bool CoreState::tracesInstructions() const
{
    using enum CoreTrace;
    return std::ranges::any_of(std::initializer_list{InstStart, Inst, InstEnd, CoreRegs, CoreRegs64}, [&](CoreTrace id) { return traces->isActive(id); });
}

void CoreState::traceInstruction(std::uint32_t opcode, std::uint32_t size)
{
    finishInstructionTrace();
    instructionTraced = true;
    std::ranges::fill(writtenRegisters, std::uint8_t{0}); // by what nobody listened to
    std::ranges::copy(r, registersBefore);
    const bool isNonSecure = nonSecure != 0, inDebugState = debugStateByte != 0;
    traces->fire(CoreTrace::InstStart, pc, getCurrentMode(), getInstructionSetState(), isNonSecure, nonSecure, inDebugState);
    if (!traces->isActive(CoreTrace::Inst))
        return;

    kq::EventSourceBase &source = *(*traces)[CoreTrace::Inst];
    char text[256] = "";
    if (source.subscribedFieldMask() >> source.FindField("DISASS")->GetIndex() & 1) {
        if (!instructionPrinter)
            instructionPrinter = std::make_unique<InstructionPrinter>(features);
        instructionPrinter->print(static_cast<InstructionSet>(getInstructionSetState()), pc, opcode,
                                  getItState(), text, sizeof text);
    }
    const std::uint64_t localTime = scheduler ? scheduler->getTimeAhead() : 0;
    source.fire(pc, getCurrentMode(), getInstructionSetState(), isNonSecure, nonSecure, inDebugState, opcode, size, getItState(),
                instructionCount, localTime, scheduler ? scheduler->getHostTime() + localTime : 0, coreNumber, text);
}

void CoreState::finishInstructionTrace()
{
    if (!std::exchange(instructionTraced, false))
        return;
    constexpr unsigned stackPointer = 31, firstStackPointer = 32; // the latter as the trace numbers them, by level
    for (unsigned i = 0; i < std::size(writtenRegisters); ++i) {
        if (!writtenRegisters[i])
            continue;
        if (!isAArch64State()) {
            if (i < 15)
                reportRegister(i, registersBefore[i]);
            continue;
        }
        const bool isStackPointer = i == stackPointer;
        const unsigned level = cpsrWord & 1 ? currentLevelByte : 0;
        traces->fire(CoreTrace::CoreRegs64, isStackPointer ? firstStackPointer + level : i, isStackPointer ? sp : x[i], coreNumber);
    }
    traces->fire(CoreTrace::InstEnd);
}

void CoreState::reportRegister(unsigned number, std::uint32_t before)
{
    traces->fire(CoreTrace::CoreRegs, number, number, r[number], before, coreNumber);
}

// After the access, so that memory has the data.
void CoreState::traceAccess(std::uint64_t address, std::uint32_t access, std::uint32_t response)
{
    constexpr std::uint64_t pageMask = 0xFFF;
    std::uint8_t data[128] = {};
    const std::uint32_t size = access & 0x7F, elementSize = access >> 8 & 0x7F;
    const std::uint64_t last = address + size - 1;
    std::uint64_t physical = 0, physicalBehind = 0;
    CoreDebugMemoryInterface &space = memory->currentDebugInterface();
    space.toPhysical(address, physical);
    if ((address ^ last) & ~pageMask)
        space.toPhysical(last & ~pageMask, physicalBehind);
    space.read(address, data, 1, size);
    traces->fire(access & IsStore ? CoreTrace::CoreStores : CoreTrace::CoreLoads, size, elementSize, address, physical, nonSecure,
                 physicalBehind, nonSecure, kq::TraceBytes{data, size}, access >> 20, (access & IsUnprivileged) != 0, response, 0);
}
