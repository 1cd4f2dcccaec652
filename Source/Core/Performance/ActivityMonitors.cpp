/*
 * Derives the counters from running counts that the core, its timer and the performance events
 * keep, so nothing here runs when an event happens. A counter stores a base, and a read adds the
 * running count to it while the counter is counting. Code that changes whether or what a counter
 * counts, yet keeps its value, therefore reads the value first, makes the change and writes the
 * value back, as enable, writeEvent and coreSleeps do. A reset is bracketed by hold: coreStops
 * freezes the values and reset releases them against the counts of that moment.
 */
#include "Core/Performance/ActivityMonitors.h"

#include "Core/Performance/PerformanceEvents.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/Timer/TimerComponent.h"
#include "Features/CoreFeatures.h"
#include "Framework/Bits.h"
#include "Framework/SerializationInterface.h"
#include "Memory/VMSA/VMSA.h"

namespace {

// The events of the first group. systemTicks are those of the system counter, which aren't counted while the core sleeps.
constexpr std::uint32_t instructions = 0x08, cycles = 0x11, systemTicks = 0x4004, memoryStalls = 0x4005;
constexpr std::uint32_t hidesAuxiliary = 1 << 17; // the auxiliary counters then read as zero below the highest exception level

// EL0 depends on the enable bit as it is at the time of the access, hence the reference to the
// monitors instead of a copy of the bit.
class UserAccess final : public SystemRegisterAccessControl {
public:
    explicit UserAccess(ActivityMonitors &monitor)
        : monitor(monitor)
    {
    }
    AccessOutcome checkRead(bool, unsigned level) override { return check(level); }
    AccessOutcome checkWrite(bool, unsigned level) override { return check(level); }

private:
    AccessOutcome check(unsigned level) { return level || monitor.readUserEnable() ? AccessOutcome::Allowed : AccessOutcome::TrapToEl1; }

    ActivityMonitors &monitor;
};

class WriteAccess final : public SystemRegisterAccessControl {
public:
    explicit WriteAccess(const CoreFeatures &features)
        : highest(features.hasEL3 ? 3 : features.hasEL2 ? 2 : 1)
    {
    }
    AccessOutcome checkWrite(bool, unsigned level) override { return level == highest ? AccessOutcome::Allowed : AccessOutcome::Undefined; }

private:
    const unsigned highest;
};

}

ActivityMonitors::ActivityMonitors(CoreStateRuvel &core)
    : userAccess(std::make_unique<UserAccess>(*this))
    , writeAccess(std::make_unique<WriteAccess>(core.features))
    , core(core)
{
    // The position in this list is the counter's index. The system counter's ticks have to stay at
    // index 1, which constantCounter names and isCounting tests.
    constexpr std::uint32_t architected[counterCount] = {cycles, systemTicks, instructions, memoryStalls};
    for (std::uint32_t index = 0; index < counterCount; ++index)
        counters[Architected][index].number = architected[index];
    sleep.setValue.addBehaviour<&ActivityMonitors::coreSleeps>(this);
    kq::connectPorts(core.ports.standbyWfi, sleep);
    kq::connectPorts(core.ports.standbyWfe, sleep);
    stop.setValue.addBehaviour<&ActivityMonitors::coreStops>(this);
    kq::connectPorts(core.ports.inReset, stop);
}

void ActivityMonitors::reset(bool powerOn)
{
    // Before anything is cleared, a hold from coreStops or a halted core ends here. Counters that
    // survive the reset go on from their frozen values.
    hold(false);
    const ActivityMonitorFeatures &features = core.features.activityMonitors;
    // Fixed events are chosen ahead of the early return, since a counter needs its event even when
    // its contents outlast the reset.
    for (std::uint32_t index = 0; index < mostAuxiliary; ++index)
        if (features.fixedEvents[index])
            choose(counters[Auxiliary][index], features.fixedEvents[index]);
    // With Never, even a power-on reset leaves the contents alone. Without Always, a warm reset
    // does.
    if (features.resets == ActivityMonitorFeatures::Never || (!powerOn && features.resets != ActivityMonitorFeatures::Always))
        return;
    control = 0;
    enabled = {};
    isUserAllowed = false;
    for (auto &group : counters)
        for (Counter &counter : group)
            counter.value = counter.offset = 0;
    for (std::uint32_t index = 0; index < mostAuxiliary; ++index)
        if (!features.fixedEvents[index])
            choose(counters[Auxiliary][index], 0);
    tellOfRefills();
}

void ActivityMonitors::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("amu");
    serializer.field("amcr_el0", &control);
    serializer.field("amcntenset0_el0", &enabled[Architected]);
    serializer.field("amcntenset1_el0", &enabled[Auxiliary]);
    serializer.field("amuserenr_el0", &isUserAllowed);
    serializer.field("is_held", &isHeld);
    laterField(serializer, "is_asleep", isAsleep);
    for (const Group group : {Architected, Auxiliary}) {
        const char *const name = group == Architected ? "counters" : "auxiliary_counters";
        serializer.start_array(name, nullptr);
        for (std::uint32_t index = 0; index < sizeOf(group); ++index) {
            Counter &counter = counters[group][index];
            // The value is saved as the bare base, so it only makes sense together with the
            // running counts of the same moment.
            serializer.field(nullptr, &counter.number);
            serializer.field(nullptr, &counter.value);
            serializer.field(nullptr, &counter.offset);
            // Only the number is stored. The pointer to the event is looked up again from it,
            // which changes nothing when saving.
            choose(counter, counter.number);
        }
        serializer.end_array(name);
    }
    tellOfRefills();
    serializer.end_object("amu");
}

std::uint32_t ActivityMonitors::sizeOf(std::uint32_t group) const
{
    return group == Architected ? counterCount : core.features.activityMonitors.auxiliaryCounters;
}

std::uint32_t ActivityMonitors::readConfiguration()
{
    constexpr std::uint32_t haltsWithDebuggers = 1 << 24, wide = 63 << 8, twoGroups = 1 << 28;
    // The lowest bits hold the number of counters minus one: 3 with the first group alone, 4 + 16
    // - 1 = 19 with a full second group.
    return (sizeOf(Auxiliary) ? twoGroups : 0) | haltsWithDebuggers | wide | (counterCount + sizeOf(Auxiliary) - 1);
}

std::uint32_t ActivityMonitors::readAuxiliaryGroup()
{
    // One bit for each existing counter, so 3 counters give (1 << 3) - 1 = 7.
    return core.features.activityMonitors.auxiliaryOffsets << 16 | ((1u << sizeOf(Auxiliary)) - 1);
}

void ActivityMonitors::writeControl(std::uint64_t value)
{
    control = value & (haltsWithCore | (core.features.hasActivityOffsets ? hidesAuxiliary : 0));
}

void ActivityMonitors::choose(Counter &counter, std::uint32_t number)
{
    counter.number = number;
    // Number 0 means no event. Without an event the number still reads back, but the counter adds
    // nothing unless happened handles its number itself.
    counter.event = number ? findPerformanceEvent(number, core.features) : nullptr;
    if (counter.event)
        askFor(*counter.event, core);
}

void ActivityMonitors::writeEvent(std::uint64_t number, std::uint32_t index)
{
    if (core.features.activityMonitors.fixedEvents[index])
        return;
    // The value has to be read while the old event is still chosen. If it is 50 and the new event
    // has already happened 1000 times, the base becomes 50 - 1000, wrapped, and the next read
    // starts at 50 again.
    const std::uint64_t value = valueOf(Auxiliary, index);
    choose(counters[Auxiliary][index], number & 0xFFFF);
    writeCounter(value, Auxiliary, index);
    tellOfRefills();
}

void ActivityMonitors::tellOfRefills() const
{
    bool areCounted = false;
    // An event that is chosen but not enabled doesn't count here, which is why enable also calls
    // this method.
    for (std::uint32_t index = 0; index < sizeOf(Auxiliary); ++index)
        areCounted |= hasBit(enabled[Auxiliary], index) && counters[Auxiliary][index].event && isTlbRefill(*counters[Auxiliary][index].event);
    core.mmu->setTlbSizeSeen(this, areCounted);
}

std::uint64_t ActivityMonitors::happened(const Counter &counter) const
{
    if (counter.number == systemTicks)
        return core.timer ? core.timer->getSystemCount() : 0;
    // Cycles and instructions share one source, so a cycle passes for each instruction.
    if (counter.number == cycles || counter.number == instructions)
        return core.instructionCount;
    // Read misses of the data cache stand for the stalls.
    if (counter.number == memoryStalls)
        return core.events[CountedEvent::DataCacheReadMiss];
    return counter.event ? countOf(*counter.event, core) : 0;
}

std::uint64_t ActivityMonitors::valueOf(std::uint32_t group, std::uint32_t index) const
{
    const Counter &counter = counters[group][index];
    return counter.value + (isCounting(group, index) ? happened(counter) : 0);
}

// Whether software reads the counters with their offsets subtracted. That is so for guests, if their hypervisor and EL3 have enabled it.
bool ActivityMonitors::subtractsOffsets() const
{
    return core.features.hasActivityOffsets && core.isBelowEnabledEL2() && !core.isHostRegime() && hasBit(core.hcr.applied, Hcr::AMVOFFEN)
           && (!core.features.hasEL3 || hasBit(core.scr, Scr::AMVOFFEN));
}

std::uint64_t ActivityMonitors::readCounter(std::uint32_t group, std::uint32_t index)
{
    const unsigned highest = core.features.hasEL3 ? 3 : core.features.hasEL2 ? 2 : 1;
    if (group == Auxiliary && control & hidesAuxiliary && core.exceptionLevel != highest)
        return 0;
    // A guest with an offset of 200 reads 300 where valueOf gives 500. The subtraction wraps if
    // the offset is larger.
    return valueOf(group, index) - (subtractsOffsets() ? counters[group][index].offset : 0);
}

void ActivityMonitors::writeCounter(std::uint64_t value, std::uint32_t group, std::uint32_t index)
{
    Counter &counter = counters[group][index];
    // Reverses valueOf: a running count is taken off here and added again there. The base may wrap
    // below zero, which the unsigned addition undoes.
    counter.value = value - (isCounting(group, index) ? happened(counter) : 0);
}

bool ActivityMonitors::isCounting(std::uint32_t group, std::uint32_t index) const
{
    return hasBit(enabled[group], index) && !isHeld && !(isAsleep && group == Architected && index == constantCounter);
}

void ActivityMonitors::enable(std::uint64_t set, std::uint32_t group)
{
    // All values are read under the old set and written back under the new one. A counter with
    // base 40 at count 1000 is stored as 1040 when disabled. Enabled again at count 1500, its base
    // becomes 1040 - 1500, so it still reads 1040 and the 500 events between are left out.
    std::array<std::uint64_t, mostAuxiliary> values;
    for (std::uint32_t index = 0; index < sizeOf(group); ++index)
        values[index] = valueOf(group, index);
    // Bits of counters that don't exist are dropped.
    enabled[group] = set & ((1u << sizeOf(group)) - 1);
    for (std::uint32_t index = 0; index < sizeOf(group); ++index)
        writeCounter(values[index], group, index);
    tellOfRefills();
}

void ActivityMonitors::coreSleeps(kq::Signal::State level)
{
    const std::uint64_t value = valueOf(Architected, constantCounter);
    isAsleep = level == kq::Signal::Set;
    writeCounter(value, Architected, constantCounter);
}

// Stops the counters before a reset, as the core then counts its instructions from 0 again.
void ActivityMonitors::coreStops(kq::Signal::State level)
{
    // The end of the reset signal does nothing here, as reset itself releases the counters.
    if (level == kq::Signal::Set)
        hold(true);
}

void ActivityMonitors::hold(bool isToBeHeld)
{
    if (isToBeHeld == isHeld)
        return;
    // The set is copied because enable(0) overwrites it. isHeld changes while nothing is enabled,
    // so no value depends on it at that moment. Enabling the set again keeps the bits readable for
    // software during a hold, while isCounting still answers false.
    const std::array<std::uint32_t, 2> counting = enabled;
    for (const Group group : {Architected, Auxiliary})
        enable(0, group);
    isHeld = isToBeHeld;
    for (const Group group : {Architected, Auxiliary})
        enable(counting[group], group);
}
