#include "Core/Debug/V8DebugBackend.h"
#include "Features/ForcedEvents.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Memory/VMSA/VMSA.h"

#include <bit>
#include <iterator>
#include <utility>

// Exceptions and interrupts that a test bench dictates, to compare the core with the hardware design. The last two functions tell the test
// bench which interrupts are pending, and which the core would take. Without a test bench, the core doesn't use them.

void CoreStateRuvel::forcedEventsChanged()
{
    updateCurrentSCTLR();
    mmu->confineSecureFetches(hasBit(scr, Scr::SIF));
    memory->dropAllMappings();
    if (!forced->keepsResetPending && std::exchange(forced->hasPendingReset, false) && warmReset.isRequested)
        postponeAsyncCallback(&warmReset);
    evaluateInterrupts();
}

bool CoreStateRuvel::takeForcedException()
{
    constexpr std::uint32_t implementationDefined = 0x1Fu << 26 | 1u << 25;
    if (forced->interruptToTake)
        endForcedInterrupt(); // the wanted interrupt couldn't be taken: it is given up, and no longer keeps others from being taken
    if (isHalted)
        return false;
    if (std::exchange(forced->trapsNext, false) && features.hasEL3)
        raiseTrapToLevel(3, implementationDefined);
    else if (aarch64 && forced->raises(ForcedEvents::StackAlignment))
        raiseSPAlignmentFault();
    else if (aarch64 && forced->raises(ForcedEvents::BranchTarget))
        raiseBranchTargetException();
    else if (forced->raises(ForcedEvents::Breakpoint) || forced->raises(ForcedEvents::Fetch)) {
        memory->recordDebugEvent(pc);
        if (!forced->raises(ForcedEvents::Breakpoint))
            memory->faultInfo().status = ABT_EXTERN;
        else if (debugBackend)
            debugBackend->setMethodOfEntry(DebugEvent::Breakpoint);
        raisePrefetchAbort();
    } else
        return false;
    return true;
}

// The hardware design may have taken an interrupt that isn't pending any more: it is asserted again.
void CoreStateRuvel::forceInterrupt(std::uint32_t wanted)
{
    forced->interruptToTake = static_cast<std::uint8_t>(wanted);
    forced->revivedInterrupts = static_cast<std::uint8_t>(wanted & forced->recentInterrupts & ~pendingInterrupts());
    inputs.setInterrupts(forced->revivedInterrupts, true);
    forcedEventsChanged();
}

void CoreStateRuvel::endForcedInterrupt()
{
    forced->interruptToTake = 0;
    const std::uint8_t revived = std::exchange(forced->revivedInterrupts, std::uint8_t{0});
    inputs.setInterrupts(revived, false);
    forced->recentInterrupts &= static_cast<std::uint8_t>(~revived);
    evaluateInterrupts();
}

// Of the interrupts that can be taken, leaves those that the test bench allows: all, none, or only the first of the wanted ones.
void CoreStateRuvel::limitInterrupts()
{
    forced->recentInterrupts |= static_cast<std::uint8_t>(pendingInterrupts());
    const std::uint32_t wanted = forced->interruptToTake;
    bool mayTake = !forced->holdsInterrupts;
    std::uint32_t bit = 1;
    for (bool *const isReady : {&ready.fiq, &ready.virtualFiq, &ready.irq, &ready.virtualIrq, &ready.abort, &ready.virtualAbort}) {
        *isReady &= mayTake && (!wanted || wanted & bit);
        mayTake &= !(wanted && *isReady);
        bit <<= 1;
    }
}

// Which interrupts the core would take now if they were pending. With ignoresMasks, masked ones count, too: they end a WFI.
std::uint32_t CoreStateRuvel::takeableInterrupts(bool ignoresMasks) const
{
    using enum EventSource;
    const bool isGuest = isBelowEnabledEL2() && !isTgeSet();
    std::uint32_t takeable = 0, bit = 1;
    for (const auto &[source, canCome] : {std::pair{ExternalFiq, true}, {VirtualFiq, isGuest && fmo}, {ExternalIrq, true},
                                          {VirtualIrq, isGuest && imo}, {ExternalAbort, true}, {VirtualAbort, isGuest && amo}}) {
        const Reception reception = receptionOf(source);
        if (canCome && (ignoresMasks ? reception.level >= exceptionLevel : mayTake(source, reception)))
            takeable |= bit;
        bit <<= 1;
    }
    return takeable;
}

std::uint32_t CoreStateRuvel::pendingInterrupts() const
{
    constexpr std::uint32_t error = 1 << 4, virtualError = 1 << 5;
    return getInterruptInputs() | hasBit(hcr.applied, Hcr::VF) << 1 | hasBit(hcr.applied, Hcr::VI) << 3 | (inputs.anyError() ? error : 0)
           | (inputs[CoreSignal::VirtualSystemError] || hasBit(hcr.applied, Hcr::VSE) ? virtualError : 0);
}
