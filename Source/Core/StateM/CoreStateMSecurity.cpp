#include "Core/StateM/CoreStateM.h"

#include "Core/State/CoreWarnings.h"
#include "Core/StateM/BranchCacheM.h"
#include "Features/CoreFeatures.h"
#include "Memory/PMSA/PMSA.h"

#include <array>
#include <utility>

// Calls between the security states. Non-secure code enters Secure code at gateways. When Secure code calls a Non-secure function, the
// return address stays on the Secure stack, and LR gets a code that leads back to it.

using msecurity::NonSecure;
using msecurity::Secure;

namespace {

constexpr std::uint32_t exceptionNumberMask = 0x1FF, hiddenException = 1; // Non-secure functions see this exception number instead of the real one
constexpr std::uint32_t secureFloatingPointInUse = 1 << 20; // a bit of the saved status
constexpr std::uint8_t upwards[] = {0, 1};
constexpr std::uint32_t hiddenRegisters = 0xFEFA125A; // the signature of hidden registers on the stack, without its lowest bit

}

void CoreStateM::secureGateway()
{
    const auto address = static_cast<std::uint32_t>(pc);
    if (itWord)
        eventTrace.gatewayInBlock();
    if (!features.hasSecurityExtension || !protection->isSecureCode(address)) { // SG has no effect in Non-secure memory
        advanceItState();
        return setPC(address + 4);
    }
    if (securityState == NonSecure) {
        if (!mayEnterGateway(address))
            return raiseSecureFault(InvalidEntry);
        if (const std::uint32_t fault = checkReentry())
            return raise(fault, address);
        r[14] &= ~1u;
        writtenRegisters[14] = 1;
        secureFloatingPoint = false;
        if (branches)
            branches->discard(BranchCacheM::Gateway);
        setSecurityState(Secure);
        events.addIfAsked(CountedEvent::SecureEntry);
    }
    itWord = 0;
    setPC(address + 4);
}

// Whether Non-secure code may enter Secure code at this gateway. After a branch it always may, otherwise as the core's settings say.
bool CoreStateM::mayEnterGateway(std::uint32_t address)
{
    constexpr std::uint32_t kind = 3;
    const std::uint32_t last = std::exchange(straightEnd, 0);
    if ((last & ~kind) != address || !last)
        return true;
    warn(*this, UnpredictableWarning::SequentialSecurityChange);
    return settings.straightEntry != MProfileSettings::Never && (last & kind) >= settings.straightEntry;
}

// Returns the fault that keeps Non-secure code from entering, or 0. From version 8.1 on, software can forbid to enter while Secure code of
// another thread is interrupted: the top of the Secure thread's stack then has the signature of registers that the exception has hidden.
std::uint32_t CoreStateM::checkReentry()
{
    if (!features.mProfile.hasVersion8_1 || isHandlerMode())
        return 0;
    const bool isPrivileged = isPrivilegedIn(Secure);
    std::uint32_t top = 0;
    memory->setTranslationContext(false, isPrivileged, false);
    securityState = Secure;
    const std::uint32_t fault = popWord(stackPointer(stackOf(Secure, false)), top, {DataAccess, PreciseBus});
    securityState = NonSecure;
    updatePrivilege();
    if (fault)
        return fault;
    const bool isLeft = (top & ~1u) == hiddenRegisters || !(control[Secure] & UseProcessStack);
    return banked[Secure].configuration & NoThreadReentry && isLeft ? noteSecureFault(InvalidEntry) : 0;
}

void CoreStateM::branchToState(std::uint32_t target, std::uint32_t returnAddress, bool isReturn)
{
    if (target & 1 || target >= firstReturnCode) {
        if (returnAddress) {
            r[14] = returnAddress;
            writtenRegisters[14] = 1;
        }
        return guardsCode && !isReturn ? branchToGuardedCode(target) : branchSpecially(target);
    }
    if (returnAddress) {
        const std::array<std::uint32_t, 2> words{returnAddress, exceptionNumber | (secureFloatingPoint ? secureFloatingPointInUse : 0)};
        const std::uint32_t oldStack = r[13];
        if (const std::uint32_t fault = pushWords(activeStack, oldStack - 8, words, upwards)) {
            r[13] = oldStack;
            return raise(fault, static_cast<std::uint32_t>(pc));
        }
        r[14] = functionReturn;
        writtenRegisters[13] = writtenRegisters[14] = 1;
        if (isHandlerMode())
            setExceptionNumber(hiddenException);
    }
    secureFloatingPoint = false;
    if (branches)
        branches->discard(BranchCacheM::StateChange);
    setPC(target);
    setSecurityState(NonSecure);
    events.addIfAsked(CountedEvent::NonSecureCall);
    if (guardsCode && !isReturn)
        expectTarget();
}

void CoreStateM::returnFromFunction()
{
    const msecurity::State caller = securityState;
    const auto address = static_cast<std::uint32_t>(pc);
    if (branches)
        branches->discard(BranchCacheM::FunctionReturn);
    setSecurityState(Secure);
    std::array<std::uint32_t, 2> words;
    std::uint32_t fault = 0;
    for (std::uint32_t i = 0; i < words.size() && !fault; ++i)
        fault = popWord(r[13] + i * 4, words[i]);
    const std::uint32_t number = words[1] & exceptionNumberMask;
    if (!fault && (isHandlerMode() ? exceptionNumber != hiddenException || !number : number != 0))
        fault = noteUsageFault(InvalidPc, Secure);
    if (fault) {
        setSecurityState(caller);
        return raise(fault, address);
    }
    r[13] += 8;
    writtenRegisters[13] = 1;
    traceBranch(words[0], IsIndirectBranch | IsReturnBranch);
    setExceptionNumber(number);
    secureFloatingPoint = features.hasFloatingPoint() && words[1] & secureFloatingPointInUse;
    updateCoprocessorAccessSummary();
    itWord = 0;
    setPC(words[0]);
    setT32State(true);
}

std::uint32_t CoreStateM::testTarget(std::uint32_t address, std::uint32_t options)
{
    constexpr std::uint32_t otherState = 2, unprivileged = 1;
    const msecurity::State state = options & otherState ? NonSecure : securityState;
    const bool isPrivileged = !(options & unprivileged) && isPrivilegedIn(state, isHandlerMode());
    return protection->testTarget(address, state, isPrivileged);
}
