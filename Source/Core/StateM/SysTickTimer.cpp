#include "Core/StateM/SysTickTimer.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/StateM/CoreStateM.h"

#include <algorithm>

namespace {

constexpr std::uint32_t countBits = 0xFFFFFF, noReference = 1u << 31;
constexpr std::uint64_t never = ~std::uint64_t{0};

}

SysTickTimer::SysTickTimer(CoreStateM &core, std::uint32_t exception, const std::string &instanceName, kq::SimulationContext *context)
    : core(core)
    , exception(exception)
    , coreCounter(instanceName + ".SysTickClock", context)
    , referenceCounter(instanceName + ".SysTickRefClock", context)
    , calibration(core.settings.tickCalibration[(exception & mexception::ofNonSecure) != 0])
{
    coreCounter.port.signalUpdate.addBehaviour<&SysTickTimer::clockIsThere>(this);
    referenceCounter.port.signalUpdate.addBehaviour<&SysTickTimer::clockIsThere>(this);
}

void SysTickTimer::connectClocks(kq::ClockSignal &coreClock, kq::ClockSignal &reference)
{
    coreCounter.connectClock(coreClock);
    referenceCounter.connectClock(reference);
    referenceClock = &reference;
}

void SysTickTimer::reset()
{
    control = calibration & noReference ? std::uint32_t{CoreClock} : 0;
    reload = 0;
    running = false;
}

std::uint64_t SysTickTimer::now(CounterComponent &counter)
{
    return counter.getCounterValue(core.scheduler->getTimeAhead());
}

// --- Counting

void SysTickTimer::start()
{
    if (!(control & Enable) || running || paused || (!reload && !held))
        return;
    running = true;
    period = held ? 0 : std::uint64_t{reload} + 1;
    zeroCount = now(source()) + (held ? held : period);
    if (!(control & CoreClock) && referenceClock)
        referenceClock->reportMistake(); // the platform needn't connect it until software counts it
    update();
}

void SysTickTimer::stop()
{
    held = readCurrent();
    running = false;
    awaitNext();
}

void SysTickTimer::pause(bool on)
{
    paused = on;
    if (on && running)
        stop();
    start();
}

// Both timers share one request to end the core's turn, and that has been used up. It is made anew even if this timer no longer waits for a
// tick, since the other one may.
void SysTickTimer::clockIsThere()
{
    if (!catchUp(true))
        awaitNext();
}

bool SysTickTimer::catchUp(bool canRaise)
{
    if (!running)
        return false;
    const std::uint64_t count = now(source());
    if (count < zeroCount && !isAwaited())
        return false;
    if (count >= zeroCount) {
        control |= CountFlag;
        if (control & TickInterrupt && canRaise) {
            if (!core.exceptions.isPending(exception))
                core.eventTrace.exceptionChanged(EventTraceM::Raised, exception);
            core.exceptions.setPending(exception, true);
            core.updatePendingException();
        }
        period = std::uint64_t{reload} + 1;
        zeroCount += ((count - zeroCount) / period + 1) * period;
        if (!reload) {
            running = false;
            held = 0;
        }
    }
    awaitNext();
    return true;
}

// The exceptions have to come in time: the core's turn ends at the next one of both timers.
void SysTickTimer::awaitNext()
{
    if (isAwaited())
        source().requestSignalUpdate(zeroCount);
    core.scheduler->endTurnWhenHostHasWaited(std::min(timeToException(), other ? other->timeToException() : never), Turn::ByTimer);
}

// While the exception is pending already, another one changes nothing.
bool SysTickTimer::isAwaited() const
{
    return running && control & TickInterrupt && !core.exceptions.isPending(exception);
}

std::uint64_t SysTickTimer::timeToException()
{
    return isAwaited() ? source().timeUntil(zeroCount) : never;
}

// --- Registers

std::uint32_t SysTickTimer::readControl(bool isDebugger)
{
    update();
    const std::uint32_t value = control;
    if (!isDebugger)
        control &= ~CountFlag;
    return value;
}

void SysTickTimer::writeControl(std::uint32_t value)
{
    if (running)
        stop();
    const std::uint32_t clock = (calibration & noReference ? ~0u : value) & CoreClock;
    control = (control & CountFlag) | (value & (Enable | TickInterrupt)) | clock;
    start();
}

// The new value is used the next time that the timer starts again.
void SysTickTimer::writeReload(std::uint32_t value)
{
    const bool beginsNow = running && !readCurrent();
    reload = value & countBits;
    if (beginsNow) {
        running = false;
        held = 0;
    }
    start();
}

std::uint32_t SysTickTimer::readCurrent()
{
    update();
    if (!running)
        return held;
    const std::uint64_t left = zeroCount - now(source());
    return left == period ? 0 : static_cast<std::uint32_t>(left);
}

// Writing any value clears the count, and the timer starts again.
void SysTickTimer::writeCurrent()
{
    update();
    running = false;
    held = 0;
    control &= ~CountFlag;
    start();
}

void SysTickTimer::setCalibration(std::uint32_t inputs)
{
    calibration = (inputs >> 24 & 3) << 30 | (inputs & countBits);
    if (calibration & noReference && !(control & CoreClock))
        writeControl(control | CoreClock);
}
