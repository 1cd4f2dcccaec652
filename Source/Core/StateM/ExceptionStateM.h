#pragma once

#include "Framework/ValuePort.h"

#include <cstdint>
#include <functional>
#include <vector>

struct MProfileFeatures;
namespace cp {
class SerializationInterface;
}

// The exceptions of an M-profile core by their numbers.
namespace mexception {

enum Number : std::uint32_t {
    None = 0,
    Reset = 1,
    Nmi = 2,
    HardFault = 3,
    MemManage = 4,
    BusFault = 5,
    UsageFault = 6,
    SvCall = 11,
    DebugMonitor = 12,
    PendSv = 14,
    SysTick = 15,
    FirstInterrupt = 16,
};

}

// Which exceptions are enabled, pending and active, how urgent each is, and how urgent what the core does now is. A lower
// priority value is more urgent; those below 0 are fixed.
class ExceptionStateM {
public:
    static constexpr std::int32_t noPriority = 1024; // of a core that runs nothing but its program

    // hasFaults: MemManage, BusFault and UsageFault can be enabled, and BASEPRI and FAULTMASK exist.
    ExceptionStateM(const MProfileFeatures &features, bool hasFaults);

    // Everything but the input signals.
    void reset();

    std::uint32_t getExceptionCount() const { return static_cast<std::uint32_t>(entries.size()); }
    std::uint32_t getInterruptCount() const { return getExceptionCount() - mexception::FirstInterrupt; }

    // --- One exception. What doesn't exist ignores writes and reads as inactive.
    bool isEnabled(std::uint32_t number) const { return at(number).enabled; }
    void setEnabled(std::uint32_t number, bool enabled);
    bool isPending(std::uint32_t number) const { return at(number).pending; }
    void setPending(std::uint32_t number, bool pending);
    bool isActive(std::uint32_t number) const { return at(number).active; }
    void setActive(std::uint32_t number, bool active);
    // The line of an interrupt or of NMI: as long as it is set, the exception becomes pending again when it has ended.
    void setInput(std::uint32_t number, bool asserted);
    bool isInputSet(std::uint32_t number) const { return at(number).inputAsserted; }
    std::uint8_t getPriority(std::uint32_t number) const { return static_cast<std::uint8_t>(at(number).priority); }
    void setPriority(std::uint32_t number, std::uint8_t priority);
    // What decides whether it can interrupt another one: without the subpriority.
    std::int32_t getGroupPriority(std::uint32_t number) const;

    // --- All together. 0 when there is none.
    std::uint32_t highestPending() const;
    std::uint32_t getActiveCount() const { return static_cast<std::uint32_t>(active.size()); }
    void clearAllActive();
    bool canPreempt(std::uint32_t number) const { return getGroupPriority(number) < executionPriority; }
    // The same if PRIMASK were clear, which wakes a core that waits.
    bool canWake(std::uint32_t number) const { return getGroupPriority(number) < calculateExecutionPriority(true); }
    std::int32_t getExecutionPriority() const { return executionPriority; }
    // HardFault, NMI or code that masks faults runs.
    bool isPriorityNegative() const;

    // --- Masks
    bool getPrimask() const { return primask; }
    void setPrimask(bool on);
    bool getFaultmask() const { return faultmask; }
    void setFaultmask(bool on);
    std::uint8_t getBasepri() const { return basepri; }
    void setBasepri(std::uint8_t priority);
    std::uint32_t getPriorityGrouping() const { return grouping; }
    void setPriorityGrouping(std::uint32_t value);

    void serialize(cp::SerializationInterface &serializer);

    kq::ValuePort priorityPort; // the execution priority
    std::function<void()> onNegativePriority; // isPriorityNegative() may have changed
    std::function<void()> onPending;          // an exception has become pending, maybe one that is masked or disabled

private:
    struct Entry {
        bool exists = false;
        bool enabled = false;
        bool pending = false;
        bool active = false;
        bool inputAsserted = false;
        std::int16_t priority = 0;
    };

    const Entry &at(std::uint32_t number) const { return number < entries.size() ? entries[number] : entries[0]; }
    Entry *find(std::uint32_t number) { return number < entries.size() && entries[number].exists ? &entries[number] : nullptr; }
    std::int32_t calculateExecutionPriority(bool ignorePrimask) const;
    void refresh();

    const std::uint8_t priorityMask;
    const bool hasFaults;
    std::vector<Entry> entries;
    std::vector<std::uint32_t> pending, active; // in the order in which they became so
    std::uint32_t grouping = 0;
    std::int32_t groupMask = 0;
    bool primask = false;
    bool faultmask = false;
    std::uint8_t basepri = 0;
    std::int32_t executionPriority = noPriority;
};
