/*
 * Counts a core's events for software and raises an interrupt when a chosen counter overflows.
 * Instructions aren't counted as they run: advance() adds those since its last call to the
 * counters with isCounting set, taking one cycle for each. Code that reads or replaces a count
 * therefore advances first. isCounting is worked out only in updateCounters(), which also sets
 * overflowTimer for the next overflow, so it has to run after a change to anything isAllowed()
 * looks at, including the core's level and security state.
 */
#include "Core/Performance/QorRuvelPMU.h"

#include "Core/StateAR/HypTrapControls.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"

#include <algorithm>
#include <utility>

namespace {

// PMCR
constexpr std::uint32_t countersOn = 1 << 0, resetEvents = 1 << 1, resetCycles = 1 << 2, notWhenProhibited = 1 << 5,
    longCycles = 1 << 6, longEvents = 1 << 7;

// PMUSERENR
constexpr std::uint32_t forAll = 1 << 0, forIncrements = 1 << 1, forCycles = 1 << 2, forCounters = 1 << 3;

constexpr std::uint32_t longCountersVersion = 6;

// EL0 needs one of these permissions to read, and one of those to write.
QorRuvelPMU::Rule userRule(const QorRuvelPMU &monitor, std::uint32_t toRead, std::uint32_t toWrite)
{
    class Access final : public SystemRegisterAccessControl {
    public:
        Access(const QorRuvelPMU &monitor, std::uint32_t toRead, std::uint32_t toWrite)
            : monitor(monitor)
            , toRead(toRead)
            , toWrite(toWrite)
        {
        }
        AccessOutcome checkRead(bool, unsigned level) override { return check(level, toRead); }
        AccessOutcome checkWrite(bool, unsigned level) override { return check(level, toWrite); }

    private:
        AccessOutcome check(unsigned level, std::uint32_t needed) const
        {
            // Levels above 0 need no permission. The bits are looked up at each access, so a
            // change applies from the next one.
            return level > 0 || monitor.userPermissions & needed ? AccessOutcome::Allowed : AccessOutcome::TrapToEl1;
        }

        const QorRuvelPMU &monitor;
        const std::uint32_t toRead, toWrite;
    };
    return std::make_unique<Access>(monitor, toRead, toWrite);
}

}

QorRuvelPMU::QorRuvelPMU(CoreStateRuvel &core, const std::string &instanceName, kq::SimulationContext *context)
    : userAccess(userRule(*this, forAll, forAll))
    , userCycleAccess(userRule(*this, forAll | forCycles, forAll))
    , userIncrementAccess(userRule(*this, forAll | forIncrements, forAll | forIncrements))
    , userCounterAccess(userRule(*this, forAll | forCounters, forAll))
    , userSelectionAccess(userRule(*this, forAll | forCounters, forAll | forCounters))
    , core(core)
    , overflowTimer(instanceName + ".overflow_timer", context)
{
    overflowTimer.timerCallback.signal.addBehaviour<&QorRuvelPMU::onTimer>(this);
}

void QorRuvelPMU::connectClock(kq::ClockSignal &clock)
{
    kq::connectPorts(clock, overflowTimer.findPort("clk_in"));
}

void QorRuvelPMU::reset()
{
    // Without 32-bit levels the long cycle counter is fixed on: writePMCR() doesn't let software
    // change the bit there.
    control = core.features.max32BitEL < 0 ? longCycles : 0;
    enabled = interruptsEnabled = overflowed = userPermissions = 0;
    instructionsCounted = core.instructionCount;
    updateCounters();
    updateInterrupt();
}

void QorRuvelPMU::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("pmu");
    serializer.field("pmcr_el0", &control);
    serializer.field("pmcntenset_el0", &enabled);
    serializer.field("pmintenset_el1", &interruptsEnabled);
    serializer.field("pmovsset_el0", &overflowed);
    serializer.field("pmselr_el0", &selected);
    serializer.field("pmuserenr_el0", &userPermissions);
    serializer.field("instructions_counted", &instructionsCounted);
    serializer.start_array("counters", nullptr);
    for (Counter &counter : counters) {
        serializer.start_object(nullptr);
        serializer.field("value", &counter.value);
        serializer.field("type", &counter.type);
        serializer.field("is_counting", &counter.isCounting);
        serializer.end_object(nullptr);
    }
    serializer.end_array("counters");
    overflowTimer.serialize("overflow_timer", &serializer);
    serializer.end_object("pmu");
}

// --- Which counters count

std::uint32_t QorRuvelPMU::allCounters() const
{
    return ((1u << core.features.eventCounterCount) - 1) | 1u << cycles;
}

QorRuvelPMU::Event QorRuvelPMU::eventOf(std::uint32_t index) const
{
    return index == cycles ? CpuCycles : static_cast<Event>(counters[index].type & 0xFFFF);
}

bool QorRuvelPMU::countsInstructions(std::uint32_t index) const
{
    const Event event = eventOf(index);
    return event == CpuCycles || event == InstructionRetired;
}

// The bits after which a counter overflows.
unsigned QorRuvelPMU::widthOf(std::uint32_t index) const
{
    return control & (index == cycles ? longCycles : longEvents) ? 64 : 32;
}

bool QorRuvelPMU::isAllowed(std::uint32_t index) const
{
    const CoreFeatures &features = core.features;
    const auto hypervisor = static_cast<std::uint32_t>(core.getMdcrEl2());
    // A hypervisor keeps the last event counters for itself.
    const bool isHypervisors = features.hasEL2 && index != cycles && index >= (hypervisor & 31);
    // With 6 event counters and 4 in the low bits, counters 4 and 5 are the hypervisor's and obey
    // bit 7 instead of countersOn.
    if (!(isHypervisors ? hasBit(hypervisor, 7) : control & countersOn))
        return false;

    constexpr unsigned secureToo = 17; // MDCR_EL3.SPME; before, a debugger's signals decided, which allow it
    const bool isSecure = features.hasEL3 && (core.currentLevelByte == 3 || !core.nonSecure);
    const bool isProhibited = isSecure && features.architectureVersion >= 82 && !hasBit(core.readMdcrEl3(), secureToo);
    // The cycle counter goes on in a prohibited state unless notWhenProhibited is set; event
    // counters stop.
    if (isProhibited && (index != cycles || control & notWhenProhibited))
        return false;

    const std::uint32_t filter = counters[index].type;
    const bool notEL1 = hasBit(filter, 31), notEL0 = hasBit(filter, 30);
    // In the non-secure state, bits 28 and 29 are compared with the EL0 and EL1 bits, and equal
    // bits mean counting. With 30 and 28 both set, EL0 is counted there but not in the secure
    // state. Level 2 works the other way round: it counts only if its bit is set.
    const bool isFilteredApart = features.hasEL3 && core.nonSecure;
    switch (core.currentLevelByte) {
    case 0:
        return isFilteredApart ? notEL0 == hasBit(filter, 28) : !notEL0;
    case 1:
        return isFilteredApart ? notEL1 == hasBit(filter, 29) : !notEL1;
    case 2:
        return hasBit(filter, 27);
    default:
        return notEL1 == hasBit(filter, 26);
    }
}

void QorRuvelPMU::updateCounters()
{
    // Must come before isCounting changes, as the instructions so far belong to the counters that
    // were counting until now.
    advance();
    for (std::uint32_t index = 0; index < counters.size(); ++index)
        counters[index].isCounting = hasBit(enabled, index) && isAllowed(index);
    if (const std::uint64_t delay = instructionsToInterrupt())
        overflowTimer.set(delay);
    else if (overflowTimer.isSet())
        overflowTimer.cancel();
}

// --- Counting

void QorRuvelPMU::add(std::uint32_t index, std::uint64_t amount)
{
    Counter &counter = counters[index];
    const unsigned width = widthOf(index);
    const std::uint64_t old = counter.value, top = width == 64 ? ~0ull : (1ull << width) - 1;
    counter.value += amount;
    if (index != cycles && core.features.pmuVersion < longCountersVersion)
        counter.value &= 0xFFFFFFFF;
    // Compares with the room that is left, because the sum could wrap at 64 bits. At width 32,
    // 0xFFFFFFF0 has room for 15: adding 15 doesn't overflow, adding 16 does.
    if (amount <= top - (old & top))
        return;
    overflowed |= 1u << index;
    // An even counter that overflows at 32 bits carries into the next one if that counts Chain
    // events. The next one is odd, so the carry ends there.
    if (width == 32 && index % 2 == 0 && counters[index + 1].isCounting && eventOf(index + 1) == Chain)
        add(index + 1, 1);
    updateInterrupt();
}

// For events that are reported as they happen. Cycles and retired instructions mustn't come this
// way, because advance() already adds them.
void QorRuvelPMU::addToAll(Event event, std::uint64_t amount)
{
    for (std::uint32_t index = 0; index < maxEventCounters; ++index)
        if (counters[index].isCounting && eventOf(index) == event)
            add(index, amount);
}

void QorRuvelPMU::advance()
{
    // With 1200 counted before and the core at 1500, this is 300, and the next call starts from
    // 1500.
    const std::uint64_t instructions = core.instructionCount - std::exchange(instructionsCounted, core.instructionCount);
    if (instructions == 0)
        return;
    for (std::uint32_t index = 0; index < counters.size(); ++index)
        if (counters[index].isCounting && countsInstructions(index))
            add(index, instructions);
}

void QorRuvelPMU::updateInterrupt()
{
    // The line is a level: it stays up until the overflow bit, its interrupt enable or countersOn
    // is cleared.
    interrupt.drive(control & countersOn && overflowed & interruptsEnabled);
}

// 0 when none is to come.
std::uint64_t QorRuvelPMU::instructionsToInterrupt() const
{
    std::uint64_t next = 0;
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        if (!counters[index].isCounting || !hasBit(interruptsEnabled, index) || !countsInstructions(index))
            continue;
        const std::uint64_t top = widthOf(index) == 64 ? ~0ull : 0xFFFFFFFF;
        // For 0xFFFFFF00 at width 32 this is 256. For 0 at width 64 it wraps to 0, which the next
        // line treats as no overflow to come instead of as the smallest distance.
        const std::uint64_t left = top - (counters[index].value & top) + 1;
        next = next && left ? std::min(next, left) : next + left;
    }
    return next;
}

std::uint64_t QorRuvelPMU::onTimer()
{
    // Adding the instructions is what sets the overflow bit and, through add(), raises the
    // interrupt.
    advance();
    return instructionsToInterrupt();
}

// --- Registers

std::uint64_t QorRuvelPMU::readPMCR()
{
    // Below EL2 only the counters that the hypervisor leaves are there.
    const std::uint32_t count = core.isBelowEnabledEL2() ? core.getMdcrEl2() & 31 : core.features.eventCounterCount;
    return control | count << 11;
}

void QorRuvelPMU::writePMCR(std::uint64_t value)
{
    // add() takes the width from control, so instructions until now must be added before it
    // changes. They must also come before the resets below, or they would land in the cleared
    // counters.
    advance();
    std::uint32_t writable = countersOn | 1 << 4 | notWhenProhibited;
    if (core.features.max32BitEL >= 0)
        writable |= longCycles;
    if (core.features.pmuVersion >= longCountersVersion)
        writable |= longEvents;
    control = mergeBits(control, value, writable);
    // The reset bits aren't writable, so they act once, from the written value, and never show up
    // in control.
    if (value & resetEvents)
        for (std::uint32_t index = 0; index < maxEventCounters; ++index)
            counters[index].value = 0;
    if (value & resetCycles)
        counters[cycles].value = 0;
    updateCounters();
    updateInterrupt();
}

void QorRuvelPMU::writeCountEnableSet(std::uint64_t set)
{
    // This may change before updateCounters() advances, since advance() goes by isCounting, which
    // still holds the old state.
    enabled |= set & allCounters();
    updateCounters();
}

void QorRuvelPMU::writeCountEnableClear(std::uint64_t set)
{
    enabled &= ~set;
    updateCounters();
}

void QorRuvelPMU::writeInterruptEnableSet(std::uint64_t set)
{
    interruptsEnabled |= set & allCounters();
    updateCounters();
    updateInterrupt();
}

void QorRuvelPMU::writeInterruptEnableClear(std::uint64_t set)
{
    interruptsEnabled &= ~set;
    updateCounters();
    updateInterrupt();
}

std::uint32_t QorRuvelPMU::readOverflowStatus()
{
    advance();
    return overflowed;
}

void QorRuvelPMU::writeOverflowSet(std::uint64_t set)
{
    advance();
    overflowed |= set & allCounters();
    updateInterrupt();
}

void QorRuvelPMU::writeOverflowClear(std::uint64_t set)
{
    // Without this, an overflow that has happened but isn't added yet would show up after the
    // clear.
    advance();
    overflowed &= ~set;
    updateInterrupt();
}

void QorRuvelPMU::writeSoftwareIncrement(std::uint64_t set)
{
    // Needs no advance(), which leaves counters of this event alone.
    for (std::uint32_t index = 0; index < maxEventCounters; ++index)
        if (hasBit(set, index) && counters[index].isCounting && eventOf(index) == SoftwareIncrement)
            add(index, 1);
}

std::uint64_t QorRuvelPMU::readCounter(std::uint32_t index)
{
    advance();
    return counters[index].value;
}

void QorRuvelPMU::writeCounter(std::uint64_t value, std::uint32_t index)
{
    // Instructions before the write must go to the old value. updateCounters() then finds the new
    // distance: 0xFFFFFFFF at width 32 overflows after one instruction.
    advance();
    const bool isLong = index == cycles || core.features.pmuVersion >= longCountersVersion;
    counters[index].value = isLong ? value : value & 0xFFFFFFFF;
    updateCounters();
}

void QorRuvelPMU::writeEventType(std::uint64_t value, std::uint32_t index)
{
    constexpr std::uint32_t filters = 0xFD000000;
    advance();
    // Before version 4 an event number has 10 bits, so 0x411 is stored as 0x011. The cycle counter
    // keeps only its filters.
    counters[index].type = value & (filters | (index == cycles ? 0 : core.features.pmuVersion >= 4 ? 0xFFFF : 0x3FF));
    updateCounters();
}
