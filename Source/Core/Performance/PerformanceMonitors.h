#pragma once

#include "Core/Component/OverflowWaiter.h"
#include "Core/CoreUnit.h"
#include "Core/SystemRegisters/AccessControl.h"
#include "Framework/Bits.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

class CoreStateRuvel;
class StatisticalProfilerUnit;

struct PerformanceEvent;

// The performance monitors of a 64-bit core: counters of events that software selects, and one of cycles. They are calculated from what the
// core counts anyway (EventCounts), so that counting costs next to nothing while instructions run.
//
// A hypervisor can reserve the last event counters for itself. Software below it only sees the others.
class PerformanceMonitors final : public CoreUnit, OverflowWaiter {
public:
    static constexpr std::uint32_t maxEventCounters = 31;

    PerformanceMonitors(CoreStateRuvel &core, const std::string &instanceName, kq::SimulationContext *context);

    void reset(bool powerOn) override;
    void contextChanged() override
    {
        if (enabled)
            updateCounters();
    }
    void connect(kq::ClockSignal &clock) override;
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // --- Registers. Sets of counters have a bit for each event counter, and bit 31 for that of cycles.
    std::uint64_t readPMCR();
    void writePMCR(std::uint64_t value);
    std::uint32_t readCountEnable() { return enabled & visibleCounters(); }
    void writeCountEnableSet(std::uint64_t set);
    void writeCountEnableClear(std::uint64_t set);
    std::uint32_t readInterruptEnable() { return interruptsEnabled & visibleCounters(); }
    void writeInterruptEnableSet(std::uint64_t set);
    void writeInterruptEnableClear(std::uint64_t set);
    std::uint32_t readOverflowStatus();
    void writeOverflowSet(std::uint64_t set);
    void writeOverflowClear(std::uint64_t set);
    void writeSoftwareIncrement(std::uint64_t set);
    std::uint64_t readCounter(std::uint32_t index);
    void writeCounter(std::uint64_t value, std::uint32_t index);
    std::uint32_t readEventType(std::uint32_t index) { return hasBit(visibleCounters(), index) ? counters[index].type : 0; }
    void writeEventType(std::uint64_t value, std::uint32_t index);
    // The counter that PMSELR selects.
    std::uint64_t readSelectedCounter() { return readCounter(checkedSelection()); }
    void writeSelectedCounter(std::uint64_t value) { writeCounter(value, checkedSelection()); }
    std::uint32_t readSelectedType() { return readEventType(checkedSelection()); }
    void writeSelectedType(std::uint64_t value) { writeEventType(value, checkedSelection()); }
    std::uint64_t readCommonEvents(std::uint32_t index) const; // PMCEID0, PMCEID1
    std::uint32_t getSelection() const { return selected; }
    void setSelection(std::uint64_t value) { selected = value & 31; }
    std::uint32_t readUserPermissions() const { return userPermissions; } // PMUSERENR
    void writeUserPermissions(std::uint64_t value);

    // While an object of this class exists, all counters are accessible, whatever state the core is in, except for those of a hypervisor
    // that debuggers may not see.
    class View {
    public:
        explicit View(PerformanceMonitors &monitor, bool isOfGuest = false) : monitor(monitor) { monitor.view = isOfGuest ? OfGuest : OfAll; }
        ~View() { monitor.view = OfCore; }
        View(const View &) = delete;

    private:
        PerformanceMonitors &monitor;
    };

    // A counter can include the events of the core's other threads.
    void addThread(CoreStateRuvel &other) { otherThreads.push_back(&other); }

    // Rules for EL0, by its permissions in PMUSERENR: for most registers, for the cycle counter, for software increments, for event
    // counters, and for selecting one.
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;
    const Rule userAccess, userCycleAccess, userIncrementAccess, userCounterAccess, userSelectionAccess;
    // Rules for PMSELR: it must select a counter that exists (or the cycle counter, where that has such a register), and not one of a
    // hypervisor.
    const Rule selectionExists, typeSelectionExists, selectionIsOwn;
    // The rule that the counter with this number isn't a hypervisor's.
    SystemRegisterAccessControl &isOwn(std::uint32_t index) const { return *ownCounters[index]; }

    // Instructions, loads, stores and software increments within a transaction are only counted when it commits.
    void transactionBegins();
    void transactionFails();

    kq::Signal interrupt;

    // How many event counters a guest can use.
    std::uint32_t guestCounters() const;
    // All counters that the core has, whoever may use them
    std::uint32_t allCounters() const;
    // Whether an event counter of the guest, or of its hypervisor, has overflowed and the overflow hasn't been cleared.
    bool hasOverflowed(bool isHypervisor) const;
    // Whether a counter may overflow with this instruction, and its overflow has an effect.
    bool isOverflowDue() const;
    bool warnsOfNoCounters = true; // when a hypervisor leaves no event counters to its guest
    // For products that react to overflows themselves. onOverflow is called in time for these counters, even if they cause no interrupt. It
    // is called again for existing overflows when software enables or disables interrupts.
    void watchOverflows(std::uint32_t set);
    void restoreWatched(std::uint32_t set) { watched = set; } // when restoring a checkpoint: without any calls
    std::function<void(std::uint32_t counter)> onOverflow;
    std::function<void()> onAllSeen; // software has cleared all overflows that had an effect
    // Further event numbers by which some products count ticks of the clock.
    std::span<const std::uint32_t> tickEvents;

private:
    static constexpr std::uint32_t cycles = 31;

    struct Counter {
        std::uint64_t value = 0;
        std::uint32_t type = 0; // the event, and the levels at which it counts
        bool isCounting = false;
        std::uint64_t seen = 0; // the event's count when the value was last updated
        std::uint64_t uncommitted = 0; // counted within a transaction; added to the value unless that fails
        const PerformanceEvent *event = nullptr; // null: the event never happens
    };

    AccessOutcome checkExistence(std::uint32_t index) const;
    AccessOutcome checkOwner(std::uint32_t index) const;
    bool isHypervisors(std::uint32_t index) const { return index != cycles && index >= guestCounters(); }
    // The counters that the core's exception level may use.
    std::uint32_t visibleCounters() const;
    // The counter that PMSELR selects. Trace tools are told if it doesn't exist.
    std::uint32_t checkedSelection() const;
    bool isLong(std::uint32_t index) const; // overflows after 64 bits
    bool isChained(std::uint32_t index) const;
    bool isFrozen(std::uint32_t index) const; // by an overflow, or by the profiler's full buffer
    bool stopsAtOverflow(bool isHypervisor) const;
    bool isClosed() const; // the core's security state forbids counting
    bool isProhibited(std::uint32_t index) const; // the same for one counter, with what EL2 and EL3 forbid it
    bool isSwitchedOn(std::uint32_t index) const; // together with all others of the same owner
    bool isAllowed(std::uint32_t index) const; // whether the counter counts in the core's present state, if it is enabled
    void tellOfRefills() const; // of TLBs: to the memory of all threads, if any counter counts them
    bool countsAllThreads(std::uint32_t index) const;
    void countIncrementOfThread(std::uint32_t index);
    void chooseEvent(std::uint32_t index);
    bool countsTime(std::uint32_t index) const; // with timing annotation; others count instructions or events
    // How often a counter's event has happened since the core started.
    std::uint64_t happened(std::uint32_t index) const;
    // What a counter's value lacks. Reads from outside add it without an update, which could interrupt the program.
    std::uint64_t unseenEvents(std::uint32_t index) const;
    bool isSeenFromOutside() const;
    void add(std::uint32_t index, std::uint64_t amount);
    std::uint64_t countOverflows(std::uint32_t index, std::uint64_t amount) const; // when this amount is added
    bool forgetsFailures(std::uint32_t index) const; // doesn't count what happens in failed transactions
    // Updates the values of all counters.
    void advance();
    void updateCounters();
    // Drives the interrupt, and tells the branch recorder, after overflows or the enabled interrupts have changed.
    void reportOverflows();
    std::uint32_t awaitedOverflows() const; // the counters whose overflow causes an interrupt, or is watched
    void interruptsChanged(); // called when overflows were set, or when others than before cause an interrupt or are watched
    // Whether it matters at which moment a counter overflows: for an interrupt, or for other counters that it freezes.
    bool isAwaited(std::uint32_t index) const;
    // How many events are left until a counter overflows.
    std::uint64_t eventsLeft(std::uint32_t index) const;
    // After how many instructions, at the least, an overflow can have an effect; 0 if none has.
    std::uint64_t instructionsToOverflow() const;
    std::uint64_t waitForOverflow() override;
    void overflowIsPossible() override;
    std::uint64_t onTimer() override;

    CoreStateRuvel &core;
    const StatisticalProfilerUnit *profiler = nullptr;
    std::vector<CoreStateRuvel *> otherThreads;
    std::array<Rule, maxEventCounters> ownCounters;
    std::array<Counter, maxEventCounters + 1> counters;
    std::uint32_t identification = 0; // the upper half of PMCR
    std::uint64_t control = 0;
    enum : std::uint8_t { OfCore, OfAll, OfGuest } view = OfCore;
    std::uint32_t enabled = 0;
    std::uint32_t interruptsEnabled = 0;
    std::uint32_t overflowed = 0;
    std::uint32_t watched = 0;
    std::uint64_t overflowDue = 0; // the core's instruction count at which the next overflow can have an effect
    std::uint32_t selected = 0;
    std::uint32_t userPermissions = 0;
};
