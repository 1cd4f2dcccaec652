/*
 * Passes instructions to attached coprocessors and turns their answers into a result or an
 * exception. execute finds the coprocessor by the number in the instruction, asks isAllowed
 * whether the core may use it now, and translates the status. add and remove keep the writable
 * bits of CPACR and NSACR in step with what is attached.
 */
#include "Core/StateRuvel/CoprocessorsAR.h"

#include "Core/Debug/DebugEvent.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/ControlRegisterResets.h"

static constexpr std::uint32_t systemCoprocessors = 14; // this one and 15 belong to the core

CoprocessorsAR::CoprocessorsAR(CoreStateRuvel &core, ControlRegisterResets &registers)
    : Coprocessors(core)
    , core(core)
    , registers(registers)
    , ownAccess(registers.cpacr.writable)
    , ownNonSecureAccess(registers.nsacr.writable)
{
}

void CoprocessorsAR::add(Coprocessor *coprocessor, std::uint32_t number)
{
    if (number < systemCoprocessors)
        Coprocessors::add(coprocessor, number);
    updateAccess();
}

void CoprocessorsAR::remove(Coprocessor *coprocessor, std::uint32_t number)
{
    Coprocessors::remove(coprocessor, number);
    updateAccess();
}

void CoprocessorsAR::updateAccess()
{
    // Starts from the core's own bits each time, because the loop only adds bits and those of a
    // removed coprocessor would stay. Number 10 adds bits 21 and 20 to CPACR and bit 10 to NSACR.
    registers.cpacr.writable = ownAccess;
    registers.nsacr.writable = ownNonSecureAccess;
    for (std::uint32_t number = 0; number < systemCoprocessors; ++number)
        if (coprocessors[number]) {
            registers.cpacr.writable |= 3u << number * 2;
            registers.nsacr.writable |= 1u << number;
        }
}

bool CoprocessorsAR::isPrivileged() { return core.exceptionLevel != 0; }
bool CoprocessorsAR::isNonSecure() { return core.nonSecure; }

bool CoprocessorsAR::isAllowed(std::uint32_t number)
{
    constexpr std::uint32_t privileged = 1, everybody = 3;
    // Two bits for each coprocessor: for number 10, 0x00100000 gives 1, which shuts out EL0. The
    // values 0 and 2 refuse everybody.
    const std::uint32_t access = core.cpacrEffective >> number * 2 & 3;
    return (access == everybody || (access == privileged && isPrivileged())) && (!core.nonSecure || core.readNsacr() >> number & 1);
}

// The syndrome of the instruction, as decoders make it
static std::uint32_t trapSyndrome(std::uint32_t instruction, bool isA32)
{
    constexpr std::uint32_t ofAccess = 0x07u << 26, ofMemory = 0x06u << 26, longInstruction = 1 << 25, hasCondition = 1 << 24, always = 14, literal = 4;
    const std::uint32_t condition = isA32 && instruction >> 28 != 15 ? instruction >> 28 : always, base = instruction >> 16 & 15;
    const std::uint32_t syndrome = longInstruction | (isA32 ? hasCondition | condition << 20 : 0);
    // Without P, U and W (bits 24, 23 and 21), an encoding of the load and store group moves two
    // registers, so it is reported as a register access. The A32 instruction 0xEE100A10, an MRC,
    // gives 0x1FE0000A: condition 14, coprocessor 10.
    if ((instruction & 0x0E000000) != 0x0C000000 || !(instruction & 0x01A00000))
        return ofAccess | syndrome | (instruction >> 8 & 15);
    // P becomes bit 1 and W bit 0, so a plain offset gives 2 and pre-indexing 3. With the PC as
    // base, 4 is added and the base field stays 0.
    const std::uint32_t mode = (instruction >> 24 & 1) << 1 | (instruction >> 21 & 1) | (base == 15 ? literal : 0);
    return ofMemory | syndrome | (instruction & 0xFF) << 12 | (mode < literal ? base << 5 : 0) | (instruction >> 23 & 1) << 4 | mode << 1 | (instruction >> 20 & 1);
}

bool CoprocessorsAR::execute(std::uint32_t instruction, bool &isDone)
{
    // In A32, 15 in bits 27 to 24 is SVC, so the second group accepts only 14.
    const bool isForThem = (instruction & 0x0E000000) == 0x0C000000 || (instruction & 0x0F000000) == 0x0E000000;
    const std::uint32_t number = numberIn(instruction);
    const Coprocessor::Status status = isForThem && coprocessors[number] && isAllowed(number) ? transfer(instruction) : Coprocessor::Undefined;
    isDone = status == Coprocessor::Done;
    switch (status) {
    case Coprocessor::Done: return true;
    case Coprocessor::Aborted: core.raiseDataAbort(4, 0); return true;
    case Coprocessor::TrapToEL2:
        if (!core.isBelowEnabledEL2())
            return false;
        [[fallthrough]];
    case Coprocessor::TrapToEL1:
    // The level is the distance from TrapToEL1 plus 1, so the three trap values have to be
    // consecutive.
    case Coprocessor::TrapToEL3: core.raiseTrapToLevel(status - Coprocessor::TrapToEL1 + 1, trapSyndrome(instruction, !core.getInstructionSetState())); return true;
    case Coprocessor::DebugTrap: return core.debugBackend && core.debugBackend->haltsFor(DebugEvent::SoftwareAccess);
    default: return false;
    }
}
