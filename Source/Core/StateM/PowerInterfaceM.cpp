#include "Core/StateM/PowerInterfaceM.h"

#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/DebugUnitM.h"
#include "Framework/SerializationInterface.h"

#include <utility>

PowerInterfaceM::PowerInterfaceM(CoreStateM &core, std::uint32_t lineCount)
    : core(core)
    , lineCount(lineCount)
{
    ports.enable.setValue.addBehaviour<&PowerInterfaceM::onEnable>(this);
    ports.power.prequest.addBehaviour<&PowerInterfaceM::onRequest>(this);
    ports.quiescence.prequest.addBehaviour<&PowerInterfaceM::onQuiescence>(this);
}

void PowerInterfaceM::reset()
{
    lowestStates = {};
    sleepEnds();
}

// --- Wake-up controller

void PowerInterfaceM::onEnable(kq::Signal::State level)
{
    core.eventTrace.signalChanged(EventTraceM::WakeUpEnable, level == kq::Signal::Set);
    isEnabled = level == kq::Signal::Set;
    ports.enabled.drive(isEnabled);
}

void PowerInterfaceM::deepSleepBegins(bool forEvent)
{
    sleepsForInterrupt = !forEvent;
    if (!isEnabled || !lineCount)
        return ports.enabled.drive(false);
    // An interrupt that only PRIMASK masks also ends a wait for interrupts, though the core doesn't take it.
    const auto wakesUp = [&](std::uint32_t exception) { return forEvent ? core.exceptions.canPreempt(exception) : core.exceptions.canWake(exception); };
    areLinesDriven = true;
    const bool isMonitored = !core.debug->isHaltingEnabled() && core.debug->isMonitorEnabled();
    const bool fixed[fixedLines] = {sleepsForInterrupt, true, isMonitored};
    bool watchesInterrupts = false;
    for (std::uint32_t line = 0; line < lineCount; ++line) {
        const std::uint32_t exception = mexception::FirstInterrupt + line - fixedLines;
        const bool wakes = line < fixedLines ? fixed[line] : core.exceptions.isEnabled(exception) && wakesUp(exception);
        watchesInterrupts |= wakes && line >= fixedLines;
        ports.lines[line].drive(wakes);
    }
    driveMasks(watchesInterrupts, isMonitored, true, forEvent);
}

void PowerInterfaceM::driveMasks(bool interrupts, bool monitor, bool others, bool event)
{
    ports.sleeps.drive(others);
    ports.masksInterrupts.drive(interrupts);
    ports.masksMonitor.drive(monitor);
    ports.masksNmi.drive(others);
    ports.masksEvent.drive(event);
}

void PowerInterfaceM::sleepEnds()
{
    sleepsForInterrupt = false;
    ports.enabled.drive(false);
    if (!std::exchange(areLinesDriven, false))
        return;
    for (std::uint32_t line = 0; line < lineCount; ++line)
        ports.lines[line].drive(false);
    driveMasks(false, false, false, false);
}

// --- Power controller

// The core can only be switched off while it waits for an interrupt in deep sleep, and if software permits that. Switching it on resets it.
kq::PChannel::presp_t PowerInterfaceM::onRequest(std::uint32_t request)
{
    constexpr std::uint32_t stateBits = 15, mayBeOff = 3;
    const std::uint32_t wanted = request & stateBits;
    if (wanted == powerState)
        return kq::PChannel::Accept;
    if (wanted == On) {
        off = false;
        core.requestReset(CoreStateM::PowerOnReset);
    } else if (wanted == Off && sleepsForInterrupt && core.getRunState() == CoreRunState::StandbyWfi && lowestStates[0] & mayBeOff) {
        off = true;
        core.setRunState(CoreRunState::Shutdown);
    } else {
        return kq::PChannel::Deny;
    }
    powerState = wanted;
    ports.power.pactive(1u << wanted);
    core.wakeScheduler();
    return kq::PChannel::Accept;
}

void PowerInterfaceM::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("power");
    serializer.field("wic_enabled", &isEnabled);
    serializer.field("wic_driven", &areLinesDriven);
    serializer.field("sleeps_for_interrupt", &sleepsForInterrupt);
    serializer.field("off", &off);
    serializer.field("state", &powerState);
    serializer.field("core_lowest", &lowestStates[0]);
    serializer.field("debug_lowest", &lowestStates[1]);
    serializer.end_object("power");
}
