#pragma once

#include "Core/CoreUnit.h"
#include "Core/SystemRegisters/AccessControl.h"
#include "Framework/Bits.h"
#include "Framework/ClockTimer.h"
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

// The performance monitors of a 64-bit core: counters of events that a program chooses, and one of cycles. They look at
// what the core counts by itself (EventCounts), so that counting costs next to nothing while instructions run.
//
// A hypervisor keeps the last event counters for itself; software below it sees the others only.
class PerformanceMonitors final : public CoreUnit {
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
    // Of the counter that PMSELR names.
    std::uint64_t readSelectedCounter() { return readCounter(checkedSelection()); }
    void writeSelectedCounter(std::uint64_t value) { writeCounter(value, checkedSelection()); }
    std::uint32_t readSelectedType() { return readEventType(checkedSelection()); }
    void writeSelectedType(std::uint64_t value) { writeEventType(value, checkedSelection()); }
    std::uint64_t readCommonEvents(std::uint32_t index) const; // PMCEID0, PMCEID1
    std::uint32_t getSelection() const { return selected; }
    void setSelection(std::uint64_t value) { selected = value & 31; }
    std::uint32_t readUserPermissions() const { return userPermissions; } // PMUSERENR
    void writeUserPermissions(std::uint64_t value);

    // While one exists, all counters are seen, whatever the core does, unless those of the hypervisor are closed to debuggers.
    class View {
    public:
        explicit View(PerformanceMonitors &monitor, bool isOfGuest = false) : monitor(monitor) { monitor.view = isOfGuest ? OfGuest : OfAll; }
        ~View() { monitor.view = OfCore; }
        View(const View &) = delete;

    private:
        PerformanceMonitors &monitor;
    };

    // Threads of one core can count what all of them do.
    void addThread(CoreStateRuvel &other) { otherThreads.push_back(&other); }

    // What EL0 needs in PMUSERENR for most registers, for the cycles, for software increments, for the event counters
    // and for choosing one.
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;
    const Rule userAccess, userCycleAccess, userIncrementAccess, userCounterAccess, userSelectionAccess;
    // PMSELR must name a counter, or the cycles where those have such a register; and one that isn't a hypervisor's.
    const Rule selectionExists, typeSelectionExists, selectionIsOwn;
    // The same about the counter with a number.
    SystemRegisterAccessControl &isOwn(std::uint32_t index) const { return *ownCounters[index]; }

    // Those of instructions, loads, stores and software increments only count what a transaction has done once it is committed.
    void transactionBegins();
    void transactionFails();

    kq::Signal interrupt;

    // How many event counters are the guest's.
    std::uint32_t guestCounters() const;
    // That there are, whoever may use them
    std::uint32_t allCounters() const;
    // Event counters of the guest, or of its hypervisor, that nobody has cleared since.
    bool hasOverflowed(bool isHypervisor) const;
    // A counter may overflow with this instruction, and somebody waits for that.
    bool isOverflowDue() const;
    bool warnsOfNoCounters = true; // that a hypervisor leaves to its guest
    // Some products look at overflows for themselves, also where no interrupt is wanted: of these counters, in time. They hear
    // of those that there are again when software changes what it waits for.
    void watchOverflows(std::uint32_t set);
    void restoreWatched(std::uint32_t set) { watched = set; } // the rest of what it leads to has been restored
    std::function<void(std::uint32_t counter)> onOverflow;
    std::function<void()> onAllSeen; // software has cleared those that somebody waited for
    // ... or have other numbers for ticks of the clock.
    std::span<const std::uint32_t> tickEvents;

private:
    static constexpr std::uint32_t cycles = 31;

    struct Counter {
        std::uint64_t value = 0;
        std::uint32_t type = 0; // the event, and the levels at which it counts
        bool isCounting = false;
        std::uint64_t seen = 0; // of its event, when the value was last brought up to date
        std::uint64_t uncommitted = 0; // of a transaction: still to be added, unless that fails
        const PerformanceEvent *event = nullptr; // null: never happens
    };

    AccessOutcome checkExistence(std::uint32_t index) const;
    AccessOutcome checkOwner(std::uint32_t index) const;
    bool isHypervisors(std::uint32_t index) const { return index != cycles && index >= guestCounters(); }
    // Those that the core's level may use.
    std::uint32_t visibleCounters() const;
    // That of PMSELR; trace tools hear of one that there isn't.
    std::uint32_t checkedSelection() const;
    bool isLong(std::uint32_t index) const; // overflows after 64 bits
    bool isChained(std::uint32_t index) const;
    bool isFrozen(std::uint32_t index) const;
    bool stopsAtOverflow(bool isHypervisor) const;
    bool isClosed() const;
    bool isProhibited(std::uint32_t index) const;
    bool isAllowed(std::uint32_t index) const;
    bool countsAllThreads(std::uint32_t index) const;
    void countIncrementOfThread(std::uint32_t index);
    void chooseEvent(std::uint32_t index);
    // How often a counter's event has happened since the core started.
    std::uint64_t happened(std::uint32_t index) const;
    // By how much a counter is behind. Who looks from outside sees what it will be: to bring it up to date can interrupt the program.
    std::uint64_t unseenEvents(std::uint32_t index) const;
    bool isSeenFromOutside() const;
    void add(std::uint32_t index, std::uint64_t amount);
    std::uint64_t countOverflows(std::uint32_t index, std::uint64_t amount) const; // if that is added
    bool forgetsFailures(std::uint32_t index) const;
    // Brings the values up to date.
    void advance();
    void updateCounters();
    // Tells those who wait for overflows that they have changed, or whether they interrupt.
    void reportOverflows();
    std::uint32_t awaitedOverflows() const; // the counters with which somebody waits for one
    void interruptsChanged(); // or who else waits
    // An interrupt or a freeze depends on the moment at which it overflows.
    bool isAwaited(std::uint32_t index) const;
    // Events until a counter overflows.
    std::uint64_t eventsLeft(std::uint32_t index) const;
    // The fewest instructions after which an overflow may change something; 0 when nothing waits for one.
    std::uint64_t instructionsToOverflow() const;
    std::uint64_t waitForOverflow();
    std::uint64_t onTimer();

    CoreStateRuvel &core;
    const StatisticalProfilerUnit *profiler = nullptr;
    std::vector<CoreStateRuvel *> otherThreads;
    std::array<Rule, maxEventCounters> ownCounters;
    // Counters overflow unseen until somebody looks, but an interrupt must come in time.
    kq::ClockTimer64 overflowTimer;
    std::array<Counter, maxEventCounters + 1> counters;
    std::uint32_t identification = 0; // the upper half of PMCR
    std::uint64_t control = 0;
    enum : std::uint8_t { OfCore, OfAll, OfGuest } view = OfCore;
    std::uint32_t enabled = 0;
    std::uint32_t interruptsEnabled = 0;
    std::uint32_t overflowed = 0;
    std::uint32_t watched = 0;
    std::uint64_t overflowDue = 0; // at this count of instructions, or later
    std::uint32_t selected = 0;
    std::uint32_t userPermissions = 0;
};
