#include "CodeGen/Compiler.h"
#include "Core/Component/PointerAuthentication.h"
#include "Core/StateRuvel/CoreStateRuvel.h"

// Pointer authentication: the core's unit PointerAuthentication computes and checks the codes.

using namespace x64;

using WhichKey = PointerAuthentication::WhichKey;

namespace {

PointerAuthentication *unitOf(const CoreStateRuvel &core)
{
    return core.find<PointerAuthentication>();
}

void QUORIN_HOST_CALL raiseAuthenticationException(CoreState *core, std::uint32_t failureSyndrome)
{
    core->asCoreStateRuvel()->find<PointerAuthentication>()->raiseException(failureSyndrome);
}

void QUORIN_HOST_CALL returnToAddress(CoreState *core, std::uint64_t address)
{
    core->asCoreStateRuvel()->exceptionReturnToAddress(address);
}

} // namespace

// Stores the result, which is in rax, unless the unit asks for an exception.
void Compiler::finishAuthentication(Reg rd, std::uint32_t failureSyndrome)
{
    CGLabel exception;
    code.cmp(variable(&unitOf(ruvel())->outcome), 0);
    code.jump(HostCondition::NotEqual, exception);
    store(rd, rax);
    cold.bind(exception);
    raise(cold, &raiseAuthenticationException, failureSyndrome);
}

void Compiler::addPointerAuthCode(Reg rd, Reg pointer, Reg modifier, WhichKey key)
{
    load(rcx, pointer);
    load(rdx, modifier);
    code.callHost(hostRoutine<&PointerAuthentication::sign>, unitOf(ruvel()), rcx, rdx, key);
    finishAuthentication(rd, 0);
}

void Compiler::authenticatePointer(Reg rd, Reg pointer, Reg modifier, WhichKey key, bool isCombined,
                                   std::uint32_t failureSyndrome)
{
    constexpr auto authenticate = hostRoutine<&PointerAuthentication::authenticate>;
    PointerAuthentication *const unit = unitOf(ruvel());
    load(r12, pointer);
    load(rdx, modifier);
    if (unit->isTraced()) {
        callUnit(authenticate, unit, r12, rdx, key, isCombined);
        code.mov(rax, rcx);
    } else {
        code.callHost(authenticate, unit, r12, rdx, key, isCombined);
    }
    finishAuthentication(rd, failureSyndrome);
}

void Compiler::stripPointerAuthCode(Reg rd, bool isData)
{
    load(rcx, rd);
    code.callHost(hostRoutine<&PointerAuthentication::strip>, unitOf(ruvel()), rcx, isData);
    store(rd, rax);
}

void Compiler::genericPointerAuthCode(Reg rd, Reg value, Reg modifier)
{
    load(rcx, value);
    load(rdx, modifier);
    code.callHost(hostRoutine<&PointerAuthentication::genericCode>, unitOf(ruvel()), rcx, rdx);
    finishAuthentication(rd, 0);
}

void Compiler::exceptionReturnToRegister64(Reg target)
{
    load(rdx, target);
    raise(code, &returnToAddress, rdx);
}
