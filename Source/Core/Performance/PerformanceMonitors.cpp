#include "Core/Performance/PerformanceMonitors.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/Performance/BranchRecords.h"
#include "Core/Performance/PerformanceEvents.h"
#include "Core/Performance/StatisticalProfilerUnit.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/State/CoreWarnings.h"
#include "Core/State/InstructionSampler.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Framework/CheckedField.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <bit>
#include <stdexcept>
#include <utility>

namespace {

// PMCR
constexpr std::uint32_t countersOn = 1 << 0, resetEvents = 1 << 1, resetCycles = 1 << 2, everySixtyFour = 1 << 3, notWhenProhibited = 1 << 5,
    longCycles = 1 << 6, longEvents = 1 << 7, freezeOnOverflow = 1 << 9;
constexpr std::uint64_t freezeWithProfiler = std::uint64_t{1} << 32;
// Only a cycle counter that overflows after 32 bits can count every 64th cycle.
constexpr bool countsEverySixtyFour(std::uint32_t control) { return (control & (everySixtyFour | longCycles)) == everySixtyFour; }

// MDCR_EL2
constexpr unsigned hypervisorsOn = 7, notInHypervisor = 17, noCyclesInHypervisor = 23, longHypervisors = 26, hypervisorsFreeze = 29, hypervisorsFreezeWithProfiler = 36;
// MDCR_EL2 or MDCR_EL3
constexpr unsigned countThreads = 28;
// MDCR_EL3
constexpr unsigned countSecure = 17, noCyclesWhenSecure = 23, noCyclesInMonitor = 34, notInMonitor = 35;

// DBGAUTHSTATUS: what the platform lets debuggers watch
constexpr unsigned nonSecureWatched = 2, secureWatched = 6;

// PMUSERENR
constexpr std::uint32_t forAll = 1 << 0, forIncrements = 1 << 1, forCycles = 1 << 2, forCounters = 1 << 3;

// PMEVTYPER. Its other filters are in isAllowed()
constexpr unsigned realmHypervisor = 20, inTransactions = 23, allThreads = 25;

constexpr std::uint32_t firstOf64Bits = 3, longCountersVersion = 6, freezingVersion = 7;
constexpr std::uint32_t cpuCycles = 0x11; // the event

// A rule for EL0, which needs one of the permissions `toRead` to read, and one of `toWrite` to write.
PerformanceMonitors::Rule userRule(const PerformanceMonitors &monitor, std::uint32_t toRead, std::uint32_t toWrite)
{
    class Access final : public SystemRegisterAccessControl {
    public:
        Access(const PerformanceMonitors &monitor, std::uint32_t toRead, std::uint32_t toWrite)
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
            return level > 0 || monitor.readUserPermissions() & needed ? AccessOutcome::Allowed : AccessOutcome::TrapToEl1;
        }

        const PerformanceMonitors &monitor;
        const std::uint32_t toRead, toWrite;
    };
    return std::make_unique<Access>(monitor, toRead, toWrite);
}

// A rule that asks the monitor about the counter that PMSELR selects, or always about the same one.
template <class Check>
PerformanceMonitors::Rule counterRule(const Check &check)
{
    class Access final : public SystemRegisterAccessControl {
    public:
        explicit Access(const Check &check)
            : check(check)
        {
        }
        AccessOutcome checkRead(bool, unsigned) override { return check(); }
        AccessOutcome checkWrite(bool, unsigned) override { return check(); }

    private:
        const Check check;
    };
    return std::make_unique<Access>(check);
}

}

PerformanceMonitors::PerformanceMonitors(CoreStateRuvel &core, const std::string &instanceName, kq::SimulationContext *context)
    : OverflowWaiter(instanceName + ".overflow_timer", context)
    , userAccess(userRule(*this, forAll, forAll))
    , userCycleAccess(userRule(*this, forAll | forCycles, forAll))
    , userIncrementAccess(userRule(*this, forAll | forIncrements, forAll | forIncrements))
    , userCounterAccess(userRule(*this, forAll | forCounters, forAll))
    , userSelectionAccess(userRule(*this, forAll | forCounters, forAll | forCounters))
    , selectionExists(counterRule([this] { return checkExistence(selected); }))
    , typeSelectionExists(counterRule([this] { return selected == cycles ? AccessOutcome::Allowed : checkExistence(selected); }))
    , selectionIsOwn(counterRule([this] { return checkOwner(selected); }))
    , core(core)
{
    for (std::uint32_t index = 0; index < maxEventCounters; ++index)
        ownCounters[index] = counterRule([this, index] { return checkOwner(index); });
    core.traces->onOverflowListeners = [this] { contextChanged(); };
}

void PerformanceMonitors::connect(kq::ClockSignal &)
{
    connectTo(*core.scheduler);
}

// The values and overflows of event counters survive a reset.
void PerformanceMonitors::reset(bool)
{
    profiler = core.find<StatisticalProfilerUnit>();
    advance();
    control = core.features.max32BitEL < 0 ? longCycles : 0;
    enabled = interruptsEnabled = selected = userPermissions = 0;
    overflowed &= ~(1u << cycles);
    counters[cycles].value = 0;
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        counters[index].type = core.features.eventFilters & 1u << realmHypervisor;
        chooseEvent(index);
    }
    updateCounters();
    reportOverflows();
}

void PerformanceMonitors::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("pmu");
    serializer.field("pmcr_el0", &control);
    serializer.field("pmcntenset_el0", &enabled);
    serializer.field("pmintenset_el1", &interruptsEnabled);
    serializer.field("pmovsset_el0", &overflowed);
    cp::checkedField(serializer, "pmselr_el0", selected, [](std::uint32_t number) { return number < 32; });
    serializer.field("pmuserenr_el0", &userPermissions);
    std::size_t known = core.events.words.size(); // fewer in older checkpoints
    serializer.start_array("events", &known);
    if (known > core.events.words.size())
        throw std::runtime_error("there aren't " + std::to_string(known) + " events");
    for (std::uint64_t &word : std::span(core.events.words).first(known))
        serializer.field(nullptr, &word);
    serializer.end_array("events");
    serializer.start_array("counters", nullptr);
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        Counter &counter = counters[index];
        serializer.start_object(nullptr);
        serializer.field("value", &counter.value);
        serializer.field("type", &counter.type);
        serializer.field("is_counting", &counter.isCounting);
        serializer.field("seen", &counter.seen);
        laterField(serializer, "uncommitted", counter.uncommitted);
        serializer.end_object(nullptr);
        chooseEvent(index);
    }
    serializer.end_array("counters");
    overflowTimer.serialize("overflow_timer", &serializer);
    serializer.field("overflow_due", &overflowDue);
    tellOfRefills();
    serializer.end_object("pmu");
}

// --- Whose counters they are

// Accesses to missing counters are UNDEFINED on cores with fine-grained traps, and have no effect on others.
AccessOutcome PerformanceMonitors::checkExistence(std::uint32_t index) const
{
    return core.features.hasFgt && index >= core.features.eventCounterCount ? AccessOutcome::Undefined : AccessOutcome::Allowed;
}

AccessOutcome PerformanceMonitors::checkOwner(std::uint32_t index) const
{
    return core.features.hasFgt && !hasBit(visibleCounters(), index) ? AccessOutcome::TrapToEl2 : AccessOutcome::Allowed;
}

std::uint32_t PerformanceMonitors::guestCounters() const
{
    const std::uint32_t all = core.features.eventCounterCount, guests = core.hdcr.written & 31;
    return core.features.hasEL2 && (guests != 0 || core.features.canLeaveGuestsNoCounters) ? std::min(guests, all) : all;
}

std::uint32_t PerformanceMonitors::allCounters() const
{
    return ((1u << core.features.eventCounterCount) - 1) | 1u << cycles;
}

std::uint32_t PerformanceMonitors::visibleCounters() const
{
    return view == OfGuest || (view == OfCore && core.isBelowEnabledEL2()) ? ((1u << guestCounters()) - 1) | 1u << cycles : allCounters();
}

std::uint32_t PerformanceMonitors::checkedSelection() const
{
    const std::uint32_t visible = visibleCounters();
    if (!hasBit(visible, selected))
        warn(core, UnpredictableWarning::EventCounterOutOfRange, selected, 0, std::popcount(visible) - 1);
    if (warnsOfNoCounters && core.isBelowEnabledEL2() && !core.features.canLeaveGuestsNoCounters && !(core.hdcr.written & 31))
        warn(core, UnpredictableWarning::GuestsWithoutCounters);
    return selected;
}

bool PerformanceMonitors::isLong(std::uint32_t index) const
{
    if (index == cycles)
        return control & longCycles;
    if (core.features.pmuVersion < longCountersVersion)
        return false;
    return isHypervisors(index) ? hasBit(core.hdcr.written, longHypervisors) : control & longEvents;
}

// Whether a counter counts the overflows of the one before it, as those with odd numbers can.
bool PerformanceMonitors::isChained(std::uint32_t index) const
{
    constexpr std::uint32_t chain = 0x1E;
    const PerformanceEvent *const event = counters[index].event;
    return index % 2 == 1 && index != cycles && event && event->number == chain;
}

// Whether a counter stands still because another one of the same owner has overflowed, or because the buffer of samples is full. The owner
// chooses both.
bool PerformanceMonitors::isFrozen(std::uint32_t index) const
{
    if (index == cycles || core.features.pmuVersion < freezingVersion)
        return false;
    if (profiler && profiler->freezesMonitors()
        && (isHypervisors(index) ? hasBit(core.hdcr.written, hypervisorsFreezeWithProfiler) : (control & freezeWithProfiler) != 0))
        return true;
    return stopsAtOverflow(isHypervisors(index)) && hasOverflowed(isHypervisors(index));
}

bool PerformanceMonitors::hasOverflowed(bool isHypervisor) const
{
    const std::uint32_t guests = (1u << guestCounters()) - 1;
    return overflowed & ~(1u << cycles) & (isHypervisor ? ~guests : guests);
}

bool PerformanceMonitors::stopsAtOverflow(bool isHypervisor) const
{
    return core.features.pmuVersion >= freezingVersion && (isHypervisor ? hasBit(core.hdcr.written, hypervisorsFreeze) : (control & freezeOnOverflow) != 0);
}

// Whether events of the current state may not be counted. For Secure software, EL3 decides that, and if EL1 is in AArch32, SDER can allow
// it for applications. Before version 8, the platform must allow it, too.
bool PerformanceMonitors::isClosed() const
{
    constexpr unsigned watchesApplications = 1; // SDER32_EL3.SUNIDEN
    const CoreFeatures &features = core.features;
    const bool inMonitor = core.exceptionLevel == 3, isSecure = features.hasEL3 && !core.nonSecure;
    const bool mayBeOpen = !features.debug.isClassic || hasBit(core.debugBackend->getAuthenticationStatus(), nonSecureWatched);
    if (!isSecure)
        return !mayBeOpen;
    const std::uint64_t monitor = core.readMdcrEl3();
    const bool countsBelowMonitor = !inMonitor && features.pmuVersion >= freezingVersion && hasBit(monitor, notInMonitor);
    const bool countsApplications = mayBeOpen && core.exceptionLevel == 0 && !core.isEL1AArch64() && hasBit(core.getEffectiveSder(), watchesApplications);
    return !hasBit(monitor, countSecure) && !countsBelowMonitor && !countsApplications;
}

bool PerformanceMonitors::isProhibited(std::uint32_t index) const
{
    constexpr std::uint32_t version82 = 5; // of the debug architecture
    const CoreFeatures &features = core.features;
    const std::uint64_t hypervisor = core.hdcr.written, monitor = core.readMdcrEl3();
    const bool inMonitor = core.exceptionLevel == 3, isSecure = features.hasEL3 && !core.nonSecure;
    const bool isForbidden = isClosed() || (core.exceptionLevel == 2 && !isHypervisors(index) && hasBit(hypervisor, notInHypervisor))
                             || (inMonitor && features.pmuVersion >= freezingVersion && hasBit(monitor, notInMonitor) && !isHypervisors(index));
    // Before version 8.2, a platform that lets debuggers watch Secure software permits counting everywhere.
    const bool stopped = isForbidden && !(features.debug.level < version82 && hasBit(core.debugBackend->getAuthenticationStatus(), secureWatched));
    if (index != cycles)
        return stopped;
    if (stopped && control & notWhenProhibited)
        return true;
    return (features.pmuVersion >= longCountersVersion
            && ((isSecure && hasBit(monitor, noCyclesWhenSecure)) || (core.exceptionLevel == 2 && hasBit(hypervisor, noCyclesInHypervisor))))
           || (features.pmuVersion >= freezingVersion && inMonitor && hasBit(monitor, noCyclesInMonitor));
}

bool PerformanceMonitors::isSwitchedOn(std::uint32_t index) const
{
    return isHypervisors(index) ? hasBit(core.hdcr.written, hypervisorsOn) : control & countersOn;
}

bool PerformanceMonitors::isAllowed(std::uint32_t index) const
{
    if (!isSwitchedOn(index) || core.isHalted || isProhibited(index) || isFrozen(index)) // a halted core only executes instructions of a debugger
        return false;

    // Each security state has a filter bit that inverts the meaning of the exception level's bit, for this state alone. Secure EL0 and EL1
    // have none.
    const std::uint32_t filter = counters[index].type;
    if (hasBit(filter, inTransactions) && core.transactionDepth == 0)
        return false;
    const bool notEL1 = hasBit(filter, 31), notEL0 = hasBit(filter, 30), inHypervisor = hasBit(filter, 27);
    const bool isRealm = core.isRealm(), isNonSecure = core.nonSecure && !isRealm;
    switch (core.exceptionLevel) {
    case 0:
        return notEL0 == ((isNonSecure && hasBit(filter, 28)) || (isRealm && hasBit(filter, 21)));
    case 1:
        return notEL1 == ((isNonSecure && hasBit(filter, 29)) || (isRealm && hasBit(filter, 22)));
    case 2:
        return inHypervisor != ((isRealm && hasBit(filter, realmHypervisor)) || (!core.nonSecure && hasBit(filter, 24)));
    default:
        return core.isAArch64State() ? notEL1 == hasBit(filter, 26) : !notEL1;
    }
}

// Whether the counter includes the events of the core's other threads. Cycles and instructions never do.
bool PerformanceMonitors::countsAllThreads(std::uint32_t index) const
{
    const bool isOwn = counters[index].event->plus >> static_cast<unsigned>(CountedEvent::Instruction) & 1;
    const bool isEnabled = core.features.threadMonitoring != 1 || hasBit(core.features.hasEL3 ? core.readMdcrEl3() : std::uint64_t{core.hdcr.written}, countThreads);
    return isEnabled && !isOwn && hasBit(counters[index].type, allThreads);
}

void PerformanceMonitors::tellOfRefills() const
{
    bool areCounted = false;
    for (std::uint32_t left = enabled; left; left &= left - 1) {
        const auto index = static_cast<std::uint32_t>(std::countr_zero(left));
        areCounted |= isSwitchedOn(index) && counters[index].event && isTlbRefill(*counters[index].event);
    }
    core.mmu->setTlbSizeSeen(this, areCounted);
    for (CoreStateRuvel *const thread : otherThreads)
        thread->mmu->setTlbSizeSeen(this, areCounted);
}

void PerformanceMonitors::chooseEvent(std::uint32_t index)
{
    const std::uint32_t chosen = counters[index].type & 0xFFFF;
    const std::uint32_t number = index == cycles || std::ranges::find(tickEvents, chosen) != tickEvents.end() ? cpuCycles : chosen;
    const PerformanceEvent *const event = counters[index].event = findPerformanceEvent(number, core.features);
    if (!event)
        return;
    askFor(*event, core);
    if (hasBit(counters[index].type, allThreads))
        for (CoreStateRuvel *thread : otherThreads)
            askFor(*event, *thread);
}

void PerformanceMonitors::updateCounters()
{
    advance();
    tellOfRefills();
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        Counter &counter = counters[index];
        const bool wasCounting = std::exchange(counter.isCounting, hasBit(enabled, index) && isAllowed(index));
        if (counter.isCounting && !wasCounting)
            counter.seen = happened(index);
    }
    setTimer();
}

// --- Counting

bool PerformanceMonitors::countsTime(std::uint32_t index) const
{
    return index == cycles ? core.features.countsTrueCycles : (counters[index].type & 0xFFFF) == cpuCycles;
}

std::uint64_t PerformanceMonitors::happened(std::uint32_t index) const
{
    const Counter &counter = counters[index];
    if (!counter.event)
        return 0;
    std::uint64_t total = countsTime(index) ? core.scheduler->countCycles() : countOf(*counter.event, core);
    if (countsAllThreads(index))
        for (const CoreStateRuvel *thread : otherThreads)
            total += countOf(*counter.event, *thread);
    return index == cycles && countsEverySixtyFour(control) ? total / 64 : total;
}

std::uint64_t PerformanceMonitors::countOverflows(std::uint32_t index, std::uint64_t amount) const
{
    const std::uint64_t value = counters[index].value;
    return isLong(index) ? value + amount < value : ((value & 0xFFFFFFFF) + amount) >> 32;
}

bool PerformanceMonitors::isSeenFromOutside() const
{
    return view != OfCore || core.isInDebugAccess();
}

std::uint64_t PerformanceMonitors::unseenEvents(std::uint32_t index) const
{
    const Counter &counter = counters[index];
    if (!counter.isCounting)
        return 0;
    if (isChained(index))
        return countOverflows(index - 1, unseenEvents(index - 1));
    const std::uint64_t now = happened(index);
    return now > counter.seen ? now - counter.seen : 0;
}

void PerformanceMonitors::add(std::uint32_t index, std::uint64_t amount)
{
    Counter &counter = counters[index];
    if (core.transactionDepth && forgetsFailures(index)) {
        counter.uncommitted += amount;
        return;
    }
    const std::uint64_t overflows = countOverflows(index, amount);
    counter.value += amount;
    if (index != cycles && core.features.pmuVersion < longCountersVersion)
        counter.value &= 0xFFFFFFFF;
    if (overflows == 0)
        return;
    overflowed |= 1u << index;
    core.traces->fire(CoreTrace::PmuCounterOverflow, index, counter.type & 0xFFFF, hasBit(interruptsEnabled, index));
    if (onOverflow && hasBit(awaitedOverflows(), index))
        onOverflow(index);
    if (!isLong(index) && index != cycles && counters[index + 1].isCounting && isChained(index + 1))
        add(index + 1, overflows);
    reportOverflows();
}

void PerformanceMonitors::advance()
{
    if (core.sampler)
        core.sampler->look(); // brings its own count of instructions up to date
    const std::uint32_t before = overflowed;
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        Counter &counter = counters[index];
        std::uint64_t amount = core.transactionDepth ? 0 : std::exchange(counter.uncommitted, 0);
        if (counter.isCounting) {
            // After a cold reset, the core counts its instructions from 0.
            const std::uint64_t now = happened(index), seen = std::exchange(counter.seen, now);
            amount += now > seen ? now - seen : 0;
        }
        if (amount)
            add(index, amount);
    }
    if (overflowed != before)
        for (std::uint32_t index = 0; index < maxEventCounters; ++index)
            counters[index].isCounting &= !isFrozen(index);
}

bool PerformanceMonitors::forgetsFailures(std::uint32_t index) const
{
    constexpr std::uint16_t events[] = {0x00, 0x06, 0x07, 0x08};
    const PerformanceEvent *const event = counters[index].event;
    return event && std::ranges::find(events, event->number) != std::end(events);
}

void PerformanceMonitors::transactionBegins()
{
    if (enabled)
        advance();
}

void PerformanceMonitors::transactionFails()
{
    if (!enabled)
        return;
    advance();
    for (Counter &counter : counters)
        counter.uncommitted = 0;
}

std::uint32_t PerformanceMonitors::awaitedOverflows() const
{
    return watched | (control & countersOn ? interruptsEnabled : 0);
}

void PerformanceMonitors::interruptsChanged()
{
    updateCounters();
    for (std::uint32_t i = 0; onOverflow && i < counters.size(); ++i)
        if (const std::uint32_t index = (cycles + i) % counters.size(); hasBit(overflowed & awaitedOverflows(), index))
            onOverflow(index);
    reportOverflows();
}

void PerformanceMonitors::reportOverflows()
{
    const std::uint32_t guests = ((1u << guestCounters()) - 1) | 1u << cycles, waiting = overflowed & interruptsEnabled;
    interrupt.drive((control & countersOn && waiting & guests) || (hasBit(core.hdcr.written, hypervisorsOn) && waiting & ~guests));
    if (core.branchRecords)
        core.branchRecords->contextChanged();
}

bool PerformanceMonitors::isAwaited(std::uint32_t index) const
{
    const bool isHypervisor = isHypervisors(index);
    return hasBit(interruptsEnabled | watched, index) || core.traces->isActive(CoreTrace::PmuCounterOverflow)
           || (index != cycles && (stopsAtOverflow(isHypervisor) || (core.branchRecords && core.branchRecords->stopsAtOverflow(isHypervisor))));
}

std::uint64_t PerformanceMonitors::eventsLeft(std::uint32_t index) const
{
    const std::uint64_t left = isLong(index) ? 0 - counters[index].value : (1ull << 32) - (counters[index].value & 0xFFFFFFFF);
    return isChained(index) ? eventsLeft(index - 1) + ((left - 1) << 32) : left;
}

std::uint64_t PerformanceMonitors::instructionsToOverflow() const
{
    std::uint64_t next = 0;
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        const Counter &counter = counters[index];
        if (!counter.isCounting || !isAwaited(index))
            continue;
        const PerformanceEvent *const event = counters[isChained(index) ? index - 1 : index].event;
        if (!event || event->plus == 0)
            continue;
        // One instruction can cause several of the events that the counter includes. The overflow is expected at the earliest possible
        // instruction.
        const std::uint64_t most = sizeOf(event->plus);
        const std::uint64_t left = eventsLeft(index), instructions = index == cycles && countsEverySixtyFour(control) ? left * 64 : (left + most - 1) / most;
        next = next && instructions ? std::min(next, instructions) : next + instructions;
    }
    return next;
}

bool PerformanceMonitors::isOverflowDue() const
{
    return core.instructionCount >= overflowDue;
}

void PerformanceMonitors::overflowIsPossible()
{
    for (std::uint32_t index = 0; index < counters.size(); ++index)
        if (counters[index].isCounting && isAwaited(index) && countOverflows(index, unseenEvents(index)))
            return; // the turn ends, so that the timer finds the overflow at its time
    advance();
    waitForOverflow();
}

// While the core sleeps, it only counts events of other threads and, with timing annotation, cycles. If there are neither, the timer is set
// again when the core wakes up.
std::uint64_t PerformanceMonitors::onTimer()
{
    advance();
    bool goesOn = !otherThreads.empty();
    for (std::uint32_t index = 0; index < counters.size(); ++index)
        goesOn |= core.scheduler->annotatesTime() && counters[index].isCounting && countsTime(index);
    return core.scheduler->isAsleep() && !goesOn ? 0 : waitForOverflow();
}

// Ends the core's turn at the next overflow, because the timer belongs to the platform, which only sees time pass between turns. Returns
// the cycles until then, or 0 if no overflow is awaited.
std::uint64_t PerformanceMonitors::waitForOverflow()
{
    constexpr std::uint64_t never = ~0ull;
    // The end of the turn would abort a transaction each time it is tried: overflows within one are reported after it.
    const std::uint64_t instructions = core.transactionDepth ? 0 : instructionsToOverflow();
    overflowDue = instructions ? core.instructionCount + instructions : never;
    return core.scheduler->endTurnAfterInstructions(instructions);
}

// --- Registers

std::uint64_t PerformanceMonitors::readPMCR()
{
    return identification | control | static_cast<std::uint32_t>(std::popcount(core.features.countsReservedCounters ? allCounters() : visibleCounters()) - 1) << 11;
}

void PerformanceMonitors::writePMCR(std::uint64_t value)
{
    advance();
    const bool canProhibit = core.features.pmuVersion < firstOf64Bits || core.features.hasEL2 || core.features.hasEL3;
    std::uint64_t writable = countersOn | 1 << 4 | (canProhibit ? notWhenProhibited : 0);
    if (core.features.max32BitEL >= 0)
        writable |= everySixtyFour | (core.features.pmuVersion >= firstOf64Bits ? longCycles : 0);
    if (core.features.pmuVersion >= longCountersVersion)
        writable |= longEvents;
    if (core.features.pmuVersion >= freezingVersion)
        writable |= freezeOnOverflow | (profiler && core.features.statisticalProfilingLevel >= 3 ? freezeWithProfiler : 0);
    control = mergeBits(control, value, writable);
    counters[cycles].seen = happened(cycles);
    if (value & resetEvents)
        for (std::uint32_t index = 0; index < maxEventCounters; ++index)
            if (hasBit(visibleCounters(), index))
                counters[index].value = 0;
    if (value & resetCycles)
        counters[cycles].value = 0;
    interruptsChanged();
}

void PerformanceMonitors::writeCountEnableSet(std::uint64_t set)
{
    enabled |= set & visibleCounters();
    updateCounters();
}

void PerformanceMonitors::writeCountEnableClear(std::uint64_t set)
{
    enabled &= ~(set & visibleCounters());
    updateCounters();
}

void PerformanceMonitors::writeInterruptEnableSet(std::uint64_t set)
{
    advance();
    interruptsEnabled |= set & visibleCounters();
    interruptsChanged();
}

void PerformanceMonitors::writeInterruptEnableClear(std::uint64_t set)
{
    advance();
    interruptsEnabled &= ~(set & visibleCounters());
    interruptsChanged();
}

std::uint32_t PerformanceMonitors::readOverflowStatus()
{
    if (isSeenFromOutside()) {
        std::uint32_t all = overflowed;
        for (std::uint32_t index = 0; index < counters.size(); ++index)
            all |= (countOverflows(index, unseenEvents(index)) != 0) << index;
        return all & visibleCounters();
    }
    advance();
    return overflowed & visibleCounters();
}

void PerformanceMonitors::writeOverflowSet(std::uint64_t set)
{
    advance();
    overflowed |= set & visibleCounters();
    interruptsChanged();
}

void PerformanceMonitors::writeOverflowClear(std::uint64_t set)
{
    advance();
    overflowed &= ~(set & visibleCounters());
    updateCounters(); // frozen counters go on
    reportOverflows();
    if (onAllSeen && !(overflowed & awaitedOverflows()))
        onAllSeen();
}

void PerformanceMonitors::watchOverflows(std::uint32_t set)
{
    advance();
    watched = set;
    interruptsChanged();
}

void PerformanceMonitors::writeUserPermissions(std::uint64_t value)
{
    userPermissions = value & (core.features.pmuVersion < firstOf64Bits ? forAll : forAll | forIncrements | forCycles | forCounters);
}

void PerformanceMonitors::writeSoftwareIncrement(std::uint64_t set)
{
    const std::uint32_t before = overflowed;
    for (std::uint32_t index = 0; index < maxEventCounters; ++index) {
        if (!hasBit(set & visibleCounters(), index))
            continue;
        if (counters[index].isCounting && (counters[index].type & 0xFFFF) == 0)
            add(index, 1);
        for (const CoreStateRuvel *const thread : otherThreads)
            thread->find<PerformanceMonitors>()->countIncrementOfThread(index);
        core.traces->fire(CoreTrace::PmuSwinc, index);
    }
    if (overflowed != before)
        updateCounters(); // the overflow may freeze others
}

void PerformanceMonitors::countIncrementOfThread(std::uint32_t index)
{
    if (counters[index].isCounting && (counters[index].type & 0xFFFF) == 0 && countsAllThreads(index))
        add(index, 1);
}

std::uint64_t PerformanceMonitors::readCounter(std::uint32_t index)
{
    if (!hasBit(visibleCounters(), index))
        return 0;
    // The other counters needn't be brought up to date, unless this one depends on them.
    const Counter &counter = counters[index];
    if (core.transactionDepth && forgetsFailures(index))
        return counter.value;
    if (isSeenFromOutside()) {
        const std::uint64_t value = counter.value + unseenEvents(index);
        return index != cycles && core.features.pmuVersion < longCountersVersion ? value & 0xFFFFFFFF : value;
    }
    if (!isChained(index) && !stopsAtOverflow(isHypervisors(index))) {
        if (core.sampler)
            core.sampler->look();
        const std::uint64_t amount = unseenEvents(index);
        if (countOverflows(index, amount) == 0)
            return counter.value + amount;
    }
    advance();
    return counter.value;
}

void PerformanceMonitors::writeCounter(std::uint64_t value, std::uint32_t index)
{
    if (!hasBit(visibleCounters(), index))
        return;
    advance();
    const bool isWide = index == cycles || core.features.pmuVersion >= longCountersVersion;
    counters[index].value = isWide ? value : value & 0xFFFFFFFF;
    updateCounters();
}

void PerformanceMonitors::writeEventType(std::uint64_t value, std::uint32_t index)
{
    if (!hasBit(visibleCounters(), index))
        return;
    advance();
    const std::uint32_t event = index == cycles ? 0 : core.features.pmuVersion < firstOf64Bits ? 0xFF : core.features.pmuVersion >= 4 ? 0xFFFF : 0x3FF;
    counters[index].type = value & ((core.features.eventFilters & ~(index == cycles ? 1u << allThreads : 0)) | event);
    chooseEvent(index);
    counters[index].seen = happened(index);
    updateCounters();
}

std::uint64_t PerformanceMonitors::readCommonEvents(std::uint32_t index) const
{
    const CoreFeatures &features = core.features;
    const std::uint64_t all = features.announcesAllEvents ? ~std::uint64_t{0} : 0;
    const std::uint64_t common = features.commonEvents[index] & (presentPerformanceEvents(0, features) >> 32 * index | all);
    const std::uint64_t extended = features.extendedEvents[index] & (presentPerformanceEvents(0x4000, features) >> 32 * index | all);
    return (common & 0xFFFFFFFF) | extended << 32;
}
