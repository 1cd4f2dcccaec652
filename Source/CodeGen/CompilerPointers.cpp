#include "CodeGen/Compiler.h"
#include "Core/StateRuvel/CoreStateRuvel.h"

// Pointer authentication: the core state does the work.

using namespace x64;

using WhichKey = PointerAuthentication::WhichKey;

namespace {

void QUORIN_HOST_CALL raiseAuthenticationException(CoreStateTran *core, std::uint32_t failureSyndrome)
{
    core->asCoreStateRuvel()->raiseAuthenticationException(failureSyndrome);
}

void QUORIN_HOST_CALL returnToAddress(CoreStateTran *core, std::uint64_t address)
{
    core->asCoreStateRuvel()->exceptionReturnToAddress(address);
}

} // namespace

// The result is in rax.
void Compiler::finishAuthentication(Reg rd, std::uint32_t failureSyndrome)
{
    CGLabel exception;
    code.cmp(variable(&ruvel().authenticationOutcome), 0);
    code.jump(HostCondition::NotEqual, exception);
    store(rd, rax);
    cold.bind(exception);
    raise(cold, &raiseAuthenticationException, failureSyndrome);
}

void Compiler::addPointerAuthCode(Reg rd, Reg pointer, Reg modifier, WhichKey key)
{
    load(rcx, pointer);
    load(rdx, modifier);
    code.callHost(hostRoutine<&CoreStateRuvel::signPointer>, &ruvel(), rcx, rdx, key);
    finishAuthentication(rd, 0);
}

void Compiler::authenticatePointer(Reg rd, Reg pointer, Reg modifier, WhichKey key, bool isCombined,
                                   std::uint32_t failureSyndrome)
{
    load(rcx, pointer);
    load(rdx, modifier);
    code.callHost(hostRoutine<&CoreStateRuvel::authenticatePointer>, &ruvel(), rcx, rdx, key, isCombined);
    finishAuthentication(rd, failureSyndrome);
}

void Compiler::stripPointerAuthCode(Reg rd, bool isData)
{
    load(rcx, rd);
    code.callHost(hostRoutine<&CoreStateRuvel::stripPointer>, &ruvel(), rcx, isData);
    store(rd, rax);
}

void Compiler::genericPointerAuthCode(Reg rd, Reg value, Reg modifier)
{
    load(rcx, value);
    load(rdx, modifier);
    code.callHost(hostRoutine<&CoreStateRuvel::genericPointerCode>, &ruvel(), rcx, rdx);
    finishAuthentication(rd, 0);
}

void Compiler::exceptionReturnToRegister64(Reg target)
{
    load(rdx, target);
    raise(code, &returnToAddress, rdx);
}
