#include "Core/StateM/WatchCountersM.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/DebugUnitM.h"
#include "Core/StateM/PerformanceUnitM.h"
#include "Framework/SerializationInterface.h"

#include <utility>

WatchCountersM::WatchCountersM(CoreStateM &core, const std::string &instanceName, kq::SimulationContext *context)
    : core(core)
    , clock(instanceName + ".cycle_counter", context)
{
    clock.port.signalUpdate.addBehaviour<&WatchCountersM::onClock>(this);
}

void WatchCountersM::reset()
{
    control = offset = lastLook = 0;
    isCounting = false;
    profile = {};
}

void WatchCountersM::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("dwt_counters");
    clock.serialize("clock", &serializer);
    serializer.field("ctrl", &control);
    serializer.field("is_counting", &isCounting);
    serializer.field("offset", &offset);
    serializer.field("last_look", &lastLook);
    serializer.field("slept_since", &sleptSince);
    serializer.field("instructions_seen", &instructionsSeen);
    arrayField(serializer, "profile", profile);
    serializer.end_object("dwt_counters");
}

// --- Cycles

std::uint64_t WatchCountersM::now()
{
    return clock.getCounterValue(core.scheduler->getTimeAhead());
}

void WatchCountersM::updateCounting()
{
    const bool counts = control & CountCycles && core.registers.debugControl & CoreStateM::TraceEnable && !(control & NotWhenSecure && core.isSecure()) && !core.debug->isHalted();
    if (std::exchange(isCounting, counts) == counts)
        return;
    const auto time = static_cast<std::uint32_t>(now());
    offset += counts ? 0 - time : time;
    updateComparators();
}

// Warns if software uses these counters and the performance monitors at the same time, as it then gets wrong counts.
void WatchCountersM::warnOfConflict(bool areOfMonitors)
{
    constexpr std::uint32_t counting = 0x3E0001;
    if (control & counting && core.monitors && core.monitors->isEnabled())
        core.eventTrace.countersInConflict(areOfMonitors);
}

std::uint64_t WatchCountersM::readCycles()
{
    warnOfConflict(false);
    return countedCycles();
}

void WatchCountersM::writeCycles(std::uint64_t value)
{
    offset = static_cast<std::uint32_t>(value - (isCounting ? now() : 0));
    lastLook = static_cast<std::uint32_t>(value);
    updateComparators();
}

// Has the core's turn end when the next comparator matches the cycle count.
void WatchCountersM::updateComparators()
{
    if (!isCounting)
        return;
    const std::uint64_t time = now();
    const auto cycles = static_cast<std::uint32_t>(time + offset);
    const std::uint32_t distance = core.debug->cyclesToMatch(cycles);
    if (!distance)
        return;
    clock.requestSignalUpdate(time + distance);
    core.scheduler->endTurnWhenHostHasWaited(clock.timeUntil(time + distance), Turn::ByPeripheral);
}

void WatchCountersM::compareCycles()
{
    const std::uint32_t cycles = countedCycles();
    core.debug->cyclesPassed(std::exchange(lastLook, cycles), cycles);
}

void WatchCountersM::onClock()
{
    if (!isCounting)
        return;
    compareCycles();
    updateComparators();
}

// --- Profile counters: what the cycles were used for

bool WatchCountersM::counts(Profile counter) const
{
    return control & CountFirst << counter && core.registers.debugControl & CoreStateM::TraceEnable && core.debug->mayLook();
}

void WatchCountersM::count(Profile counter, std::uint64_t amount)
{
    if (counts(counter))
        profile[counter] += amount * perCount;
}

// Adds estimates for the instructions since the last call: the cycles that they took besides one each, and how many took none.
void WatchCountersM::advanceProfile()
{
    const std::uint64_t passed = core.instructionCount - std::exchange(instructionsSeen, core.instructionCount);
    if (!passed)
        return;
    constexpr struct {
        Profile counter;
        std::uint32_t factor, start;
    } rates[] = {{Instructions, 1, 5}, {Accesses, 1, 3}, {Folded, 3, 0}};
    for (const auto &[counter, factor, start] : rates)
        if (counts(counter))
            profile[counter] += passed * factor + start;
}

std::uint64_t WatchCountersM::readProfile(const qx::RegisterAccess &access)
{
    warnOfConflict(false);
    advanceProfile();
    return counts(static_cast<Profile>(access.index)) ? profile[access.index] / perCount & 0xFF : 0;
}

void WatchCountersM::writeProfile(std::uint64_t value, const qx::RegisterAccess &access)
{
    advanceProfile();
    profile[access.index] = (value & 0xFF) * perCount;
}

// --- DWT_CTRL

std::uint64_t WatchCountersM::readControl() const
{
    constexpr std::uint32_t noTrace = 1 << 27, noMatchSignals = 1 << 26, noCycles = 1 << 25, noProfile = 1 << 24;
    const DebugUnitM::Configuration &configuration = core.debug->getConfiguration();
    if (!core.isMainline()) // small cores don't show what they never have
        return core.debug->getWatchCount() << 28;
    return core.debug->getWatchCount() << 28 | (configuration.hasInstrumentation && configuration.hasWatchTrace ? 0 : noTrace) | (configuration.hasCycleCounter ? 0 : noCycles)
        | (configuration.hasProfileCounters ? 0 : noProfile | (core.features.isV8MProfile() ? 0 : noMatchSignals)) | control;
}

void WatchCountersM::writeControl(std::uint64_t value)
{
    constexpr std::uint32_t ofCycles = 0xFFF, ofProfile = 0x3E0000, ofTrace = 0x10000, ofSamples = 0x401000;
    const DebugUnitM::Configuration &configuration = core.debug->getConfiguration();
    const bool hasTrace = configuration.hasInstrumentation;
    const std::uint32_t writable = (configuration.hasCycleCounter ? ofCycles | (core.features.hasSecurityExtension ? +NotWhenSecure : 0) : 0)
        | (configuration.hasProfileCounters ? ofProfile : 0) | (hasTrace ? ofTrace : 0) | (hasTrace && configuration.hasCycleCounter ? ofSamples : 0);
    if (core.features.isV8MProfile() && !(core.registers.debugControl & CoreStateM::TraceEnable))
        return;
    advanceProfile();
    control = value & writable;
    for (unsigned counter = 0; counter < ProfileCount; ++counter)
        if (control & CountFirst << counter)
            profile[counter] = 0;
    updateCounting();
}
