#include "CodeGen/Compiler.h"

#include "Core/StateM/CoreStateM.h"

// What only the M profile has.

using namespace x64;

// Exceptions end with a branch to where no code is.
void Compiler::branchToRegisterM()
{
    constexpr std::int32_t firstReturnCode = -0x10000000;
    CGLabel special;
    code.test(r12d, 1);
    code.jump(HostCondition::Zero, special);
    code.cmp(r12d, firstReturnCode);
    code.jump(HostCondition::AboveOrEqual, special);
    cold.bind(special);
    raise(cold, hostRoutine<&CoreStateTran::branchSpecially>, r12d);
    code.and_(r12d, ~1);
    code.jump(singleInstruction ? stubs.leave : stubs.proceed);
}

void Compiler::checkDivisor(Reg rm)
{
    CGLabel isZero, divide;
    load(ecx, rm);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, isZero);
    code.bind(divide);

    cold.bind(isZero);
    storePosition(cold, currentPc);
    cold.callHost(hostRoutine<&CoreStateTran::trapsDivisionByZero>, core());
    cold.mov(ecx, eax);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.test(ecx, ecx);
    cold.jump(HostCondition::Zero, divide);
    raise(cold, hostRoutine<&CoreStateTran::raiseDivideByZero>);
}

void Compiler::prepareFloatingPoint(std::uint32_t accessMask)
{
    CGLabel look, ready;
    state.emitTestAccessTrapBits(code, accessMask | CoreStateDovo::contextCheck);
    code.jump(HostCondition::NotZero, look);
    code.bind(ready);

    cold.bind(look);
    cold.mov(r12d, ecx);
    storePosition(cold, currentPc);
    cold.callHost(hostRoutine<&CoreStateTran::prepareFloatingPoint>, core(), r12d);
    cold.mov(ecx, eax);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.test(ecx, ecx);
    cold.jump(HostCondition::Zero, ready);
    raise(cold, hostRoutine<&CoreStateTran::raiseFPAccessTrap>, currentSize, ecx, 0u);
}

void Compiler::moveFloatingPointContext(bool isLoad, Reg rn)
{
    load(r12d, rn);
    storePosition(code, currentPc);
    code.callHost(hostRoutine<&CoreStateM::moveFloatingPointContext>, static_cast<CoreStateM *>(&state), isLoad, r12d);
    code.mov(ecx, eax);
    state.emitLoadSchedulerWords(code, isA64());
    CGLabel fails;
    code.test(ecx, ecx);
    code.jump(HostCondition::NotZero, fails);
    cold.bind(fails);
    raise(cold, hostRoutine<&CoreStateTran::raiseFPAccessTrap>, currentSize, ecx, 0u);
}

void Compiler::absentCoprocessor()
{
    raise(code, hostRoutine<&CoreStateTran::raiseCoprocessorTrap>, currentSize, 0u);
}

void Compiler::readSpecialRegister(Reg rd, std::uint32_t number)
{
    callCore(hostRoutine<&CoreStateTran::readSpecialRegister>, number);
    store(rd, ecx);
}

void Compiler::writeSpecialRegister(Reg rn, std::uint32_t selector)
{
    constexpr std::uint32_t foreignStackPointer = 0x98;
    load(r12d, rn);
    callCore(hostRoutine<&CoreStateTran::writeSpecialRegister>, selector, r12d);
    if ((selector & 0xFF) != foreignStackPointer)
        return;
    CGLabel isBelow;
    code.test(ecx, ecx);
    code.jump(HostCondition::NotZero, isBelow);
    cold.bind(isBelow);
    raise(cold, hostRoutine<&CoreStateTran::raiseStackOverflow>);
}

void Compiler::changeInterruptMasks(bool disable, std::uint32_t masks)
{
    callCore(hostRoutine<&CoreStateTran::changeInterruptMasks>, disable, masks);
}

// --- Version 8

void Compiler::refuseBelowStackLimit(HostRegister newStackPointer)
{
    CGLabel isBelow;
    code.cmp(newStackPointer, variable(&state.stackLimit));
    code.jump(HostCondition::Below, isBelow);
    cold.bind(isBelow);
    raise(cold, hostRoutine<&CoreStateTran::raiseStackOverflow>);
}

void Compiler::checkStackLimit(std::int32_t offset)
{
    load(ecx, {guest::r13});
    code.add(ecx, offset);
    refuseBelowStackLimit(ecx);
}

void Compiler::secureGateway()
{
    raise(code, hostRoutine<&CoreStateTran::secureGateway>);
}

void Compiler::invalidEntry()
{
    raise(code, hostRoutine<&CoreStateTran::raiseInvalidEntry>);
}

void Compiler::branchToState(bool link, Reg target)
{
    endItBlock();
    load(r12d, target);
    raise(code, hostRoutine<&CoreStateTran::branchToState>, r12d, link ? static_cast<std::uint32_t>(nextPc()) | 1 : 0u);
}

void Compiler::testTarget(Reg rd, Reg rn, std::uint32_t options)
{
    load(r12d, rn);
    callCore(hostRoutine<&CoreStateTran::testTarget>, r12d, options);
    store(rd, ecx);
}
