#include "Translator/TimedInstructions.h"

#include "Translator/Decoder.h"

#include <bit>
#include <cstring>
#include <iterator>

// Finds instructions whose time matters to other components, or that show how far these have come. With annotated time, a core waits for
// the others before it executes one.

namespace {

// DSB, DMB and ISB. All instruction sets number them alike, from 4 on.
TimedInstruction barrier(std::uint32_t number)
{
    constexpr SyncReason reasons[] = {SyncReason::DataSynchronizationBarrier, SyncReason::DataMemoryBarrier, SyncReason::InstructionSynchronizationBarrier};
    return number - 4 < std::size(reasons) ? TimedInstruction{reasons[number - 4]} : TimedInstruction{};
}

// WFE and WFI, by their numbers as hints
TimedInstruction wait(std::uint32_t number)
{
    return number == 2 ? TimedInstruction{SyncReason::WaitForEvent} : number == 3 ? TimedInstruction{SyncReason::WaitForInterrupt} : TimedInstruction{};
}

// An access to a register of a timer. Writes may change the timer's interrupt, and reads of its control register show it.
TimedInstruction timerRegister(bool isRead, bool isControl)
{
    return {SyncReason::Timer, !isRead || isControl};
}

constexpr std::uint32_t timers = 14, control = 1; // CRn or CRm, and op2

TimedInstruction findA64(std::uint32_t word)
{
    const std::uint32_t crm = extractBits(word, 11, 8), op2 = extractBits(word, 7, 5);
    if ((word & 0xFFFFF01F) == 0xD503301F)
        return barrier(op2 == 1 ? 4 : op2); // DSB with nXS is a DSB, too
    if ((word & 0xFFFFFF1F) == 0xD503201F)
        return wait(op2);
    if ((word & 0xFFFFFFC0) == 0xD5031000) // WFET and WFIT
        return wait(2 + testBit(word, 5));
    if ((word & 0xFFD00000) == 0xD5100000 && extractBits(word, 15, 12) == timers && crm < 8)
        return timerRegister(testBit(word, 21), op2 == control && crm >= 2);
    return {};
}

// Accesses to system registers and the old encodings of barriers (coprocessor 15). A32 and T32 only differ in the condition.
TimedInstruction findCoprocessorAccess(std::uint32_t word)
{
    constexpr std::uint32_t maintenance = 7;
    const std::uint32_t crn = extractBits(word, 19, 16), crm = extractBits(word, 3, 0), op2 = extractBits(word, 7, 5);
    const bool isRead = testBit(word, 20);
    if ((word & 0x0FE00F00) == 0x0C400F00) // two registers
        return crm == timers ? timerRegister(isRead, false) : TimedInstruction{};
    if ((word & 0x0F000F10) != 0x0E000F10)
        return {};
    if (crn == timers && crm < 8)
        return timerRegister(isRead, op2 == control && crm >= 2);
    if (crn != maintenance || isRead)
        return {};
    return crm == 5 && op2 == 4 ? barrier(6) : crm == 10 ? barrier(op2) : TimedInstruction{};
}

TimedInstruction findA32(std::uint32_t word)
{
    if ((word & 0xFFFFFF00) == 0xF57FF000)
        return barrier(extractBits(word, 7, 4));
    if ((word & 0x0FFFFFF8) == 0x0320F000)
        return wait(word & 7);
    return word >> 28 == 15 ? TimedInstruction{} : findCoprocessorAccess(word);
}

TimedInstruction findT32(std::uint32_t word)
{
    if ((word & 0xFFFFFF00) == 0xF3BF8F00)
        return barrier(extractBits(word, 7, 4));
    if ((word & 0xFFFFFF8F) == 0xBF00)
        return wait(extractBits(word, 7, 4));
    if ((word & 0xFFFFFFF8) == 0xF3AF8000)
        return wait(word & 7);
    return word >> 28 == 14 ? findCoprocessorAccess(word) : TimedInstruction{};
}

} // namespace

TimedInstruction findTimedInstruction(InstructionSet instructionSet, std::uint32_t word)
{
    return instructionSet == InstructionSet::A64 ? findA64(word) : instructionSet == InstructionSet::A32 ? findA32(word) : findT32(word);
}

TimedInstruction findTimedInstructionAt(InstructionSet instructionSet, const std::uint8_t *place)
{
    constexpr std::uint32_t firstOfLong = 0xE800, halfword = 0xFFFF;
    std::uint32_t word;
    std::memcpy(&word, place, sizeof word);
    if (instructionSet != InstructionSet::A64 && instructionSet != InstructionSet::A32)
        word = (word & halfword) < firstOfLong ? word & halfword : std::rotl(word, 16);
    return findTimedInstruction(instructionSet, word);
}
