#include "Core/StateAR/CoreStateAR.h"

#include "Translator/CoreFeatures.h"

namespace {

constexpr std::uint32_t modeBits = 0x1F;
constexpr std::uint32_t illegalStateBit = 1u << 20;
constexpr std::uint32_t thumbBit = 1u << 5;
constexpr std::uint32_t itBits = 0x0600FC00;

// What User mode can't change: the mode, the interrupt masks and J; J can't be written at all.
constexpr std::uint32_t userWritable = 0xFEFFFE20;
constexpr std::uint32_t privilegedWritable = 0xFEFFFFFF;

}

std::uint32_t CoreStateAR::getCPSR() const
{
    constexpr std::uint32_t inWord = 0x080F03FF;
    return (cpsrWord & inWord) | getNZCV() | speculativeStoreBypassSafe << 23 | privilegedAccessNever << 22
           | dataIndependentTiming << 21 | illegalState << 20 | itWord;
}

bool CoreStateAR::writeCPSR(std::uint32_t value, std::uint32_t mask)
{
    mask &= currentLevelByte == 0 && !debugStateByte ? userWritable : privilegedWritable;
    const std::uint32_t next = (cpsrWord & ~mask) | (value & mask);
    const bool allowed = !(mask & modeBits) || (next & modeBits) == getCurrentMode() || isModeChangeAllowed(next);
    if (!allowed) {
        setIllegalState(true);
        mask &= ~(illegalStateBit | modeBits);
    }
    writeCPSRMasked(value, mask);
    return allowed;
}

bool CoreStateAR::isModeChangeAllowed(std::uint32_t cpsr)
{
    const std::uint32_t mode = cpsr & modeBits;
    if (mode == MonitorMode && nonSecure)
        return false;
    if (mode == HypMode && (currentLevelByte < 2 || !scrFlags.ns))
        return false;
    return isModeImplemented(mode);
}

void CoreStateAR::setItState(std::uint32_t cpsr)
{
    const std::uint32_t state = cpsr & thumbBit ? cpsr & itBits : 0;
    if (state == itWord)
        return;
    itWord = state;
    runFlags |= RunFlag::LeaveTranslatedCode;
}
