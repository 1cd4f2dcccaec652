#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Features/CoreFeatures.h"
#include "Memory/MemoryInterface.h"

using WhichKey = PointerAuthentication::WhichKey;

bool CoreStateRuvel::mayUseKey(WhichKey key)
{
    constexpr unsigned enables[] = {31, 30, 27, 13}; // of the system control register
    constexpr unsigned hcrApi = 41, scrApi = 17;
    authenticationOutcome = 0;
    if (key != PointerAuthentication::Generic && !hasBit(currentSctlr, enables[key]))
        return false;
    const bool isHostedProgram = currentLevelByte == 0 && hostExtension && isTgeSet();
    if (isBelowEnabledEL2() && !isHostedProgram && !hasBit(hcr.applied, hcrApi))
        authenticationOutcome = 2;
    else if (currentLevelByte < 3 && features.hasEL3 && !hasBit(scr, scrApi))
        authenticationOutcome = 3;
    return authenticationOutcome == 0;
}

std::uint64_t CoreStateRuvel::signPointer(std::uint64_t pointer, std::uint64_t modifier, WhichKey key)
{
    return mayUseKey(key) ? pointerAuthentication.sign(pointer, modifier, key, *memory) : pointer;
}

std::uint64_t CoreStateRuvel::authenticatePointer(std::uint64_t pointer, std::uint64_t modifier, WhichKey key,
                                                  bool isCombined)
{
    if (!mayUseKey(key))
        return pointer;
    const std::uint64_t result = pointerAuthentication.authenticate(pointer, modifier, key, *memory);
    authenticationOutcome = pointerAuthentication.faults(result, key, isCombined, *memory);
    return result;
}

std::uint64_t CoreStateRuvel::stripPointer(std::uint64_t pointer, bool isData)
{
    return pointerAuthentication.strip(pointer, isData, *memory);
}

std::uint64_t CoreStateRuvel::genericPointerCode(std::uint64_t value, std::uint64_t modifier)
{
    return mayUseKey(PointerAuthentication::Generic) ? pointerAuthentication.genericCode(value, modifier) : 0;
}

void CoreStateRuvel::raiseAuthenticationException(std::uint32_t failureSyndrome)
{
    constexpr std::uint32_t trapped = 0x26000000;
    if (authenticationOutcome > 1)
        raiseTrapToLevel(authenticationOutcome, trapped);
    else
        raiseWithSyndrome(failureSyndrome);
}
