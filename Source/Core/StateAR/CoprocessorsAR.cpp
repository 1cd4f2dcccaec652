/*
 * Keeps the writable masks of CPACR and NSACR in step with the coprocessors that are attached, and
 * decides whether an instruction reaches one of them. Attaching or detaching goes through the base
 * class first, because the masks are then rebuilt from its table. An instruction is passed on when
 * its encoding, the table and both access registers agree.
 */
#include "Core/StateAR/CoprocessorsAR.h"

#include "Core/StateAR/CoreStateAR.h"
#include "Features/ControlRegisterResets.h"

static constexpr std::uint32_t systemCoprocessors = 14; // and 15

CoprocessorsAR::CoprocessorsAR(CoreStateAR &core, ControlRegisterResets &registers)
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
    // Starting from the core's own masks drops the fields of a coprocessor that has gone.
    registers.cpacr.writable = ownAccess;
    registers.nsacr.writable = ownNonSecureAccess;
    for (std::uint32_t number = 0; number < systemCoprocessors; ++number)
        if (coprocessors[number]) {
            // Number 10 gives bits 20 and 21 here and bit 10 in NSACR.
            registers.cpacr.writable |= 3u << number * 2;
            registers.nsacr.writable |= 1u << number;
        }
}

bool CoprocessorsAR::isPrivileged() { return core.currentLevelByte != 0; }
bool CoprocessorsAR::isNonSecure() { return core.nonSecure; }

bool CoprocessorsAR::isAllowed(std::uint32_t number)
{
    // Values 0 and 2 refuse everybody.
    constexpr std::uint32_t privileged = 1, everybody = 3;
    const std::uint32_t access = core.cpacrEffective >> number * 2 & 3;
    return (access == everybody || (access == privileged && isPrivileged())) && (!core.nonSecure || core.readNsacr() >> number & 1);
}

Coprocessor::Status CoprocessorsAR::execute(std::uint32_t instruction)
{
    const bool isForThem = (instruction & 0x0E000000) == 0x0C000000 || (instruction & 0x0F000000) == 0x0E000000;
    const std::uint32_t number = numberIn(instruction);
    return isForThem && coprocessors[number] && isAllowed(number) ? transfer(instruction) : Coprocessor::Undefined;
}
