#pragma once

#include "Features/SecurityStateM.h"
#include "Framework/ValuePort.h"

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

class CoreFeatures;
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
    SecureFault = 7,
    SvCall = 11,
    DebugMonitor = 12,
    PendSv = 14,
    SysTick = 15,
    FirstInterrupt = 16,
};

// Of some exceptions, each security state has one. That of the Non-secure state has this bit besides its number.
constexpr std::uint32_t ofNonSecure = 0x200;
constexpr std::uint32_t numberOf(std::uint32_t exception) { return exception & 0x1FF; }

}

// Which exceptions are enabled, pending and active, how urgent each is, and how urgent what the core does now is. A lower
// priority value is more urgent; those below 0 are fixed.
class ExceptionStateM {
public:
    static constexpr std::int32_t noPriority = 1024; // of a core that runs nothing but its program

    // hasFaults: MemManage, BusFault and UsageFault can be enabled, and BASEPRI and FAULTMASK exist.
    ExceptionStateM(const CoreFeatures &features, bool hasFaults);

    // Everything but the input signals.
    void reset();

    std::uint32_t getExceptionCount() const { return exceptionCount; }
    std::uint32_t getInterruptCount() const { return getExceptionCount() - mexception::FirstInterrupt; }

    // The exception of that number that a state can have.
    std::uint32_t identify(std::uint32_t number, msecurity::State state) const;
    // The state that handles it.
    msecurity::State getTarget(std::uint32_t exception) const { return at(exception).target; }
    // Only of interrupts, and of a SysTick that is there only once.
    void setTarget(std::uint32_t number, msecurity::State state);
    // For good
    void fixTarget(std::uint32_t number, msecurity::State state);
    // Of exceptions that are pending, the one with the more urgent group comes first, then the more urgent one.
    bool comparesGroupsFirst = false;

    // --- One exception. What doesn't exist ignores writes and reads as inactive.
    bool isEnabled(std::uint32_t exception) const { return at(exception).enabled && !isHeldBack(exception); }
    void setEnabled(std::uint32_t exception, bool enabled);
    bool isPending(std::uint32_t exception) const { return at(exception).pending; }
    void setPending(std::uint32_t exception, bool pending);
    // Also when a test bench holds it back
    void inject(std::uint32_t exception);
    bool isActive(std::uint32_t exception) const { return at(exception).active; }
    void setActive(std::uint32_t exception, bool active);
    // The line of an interrupt or of NMI: as long as it is set, the exception becomes pending again when it has ended.
    void setInput(std::uint32_t number, bool asserted);
    bool isInputSet(std::uint32_t number) const { return at(number).inputAsserted; }
    std::uint8_t getPriority(std::uint32_t exception) const { return static_cast<std::uint8_t>(at(exception).priority); }
    void setPriority(std::uint32_t exception, std::uint8_t priority);
    // What decides whether it can interrupt another one: without the subpriority.
    std::int32_t getGroupPriority(std::uint32_t exception) const;

    // Of two that are pending, the first is to be taken first.
    bool precedes(std::uint32_t first, std::uint32_t second) const;

    // --- All together. 0 when there is none.
    std::uint32_t highestPending() const;
    // As software sees it: among those, too, that a test bench holds back
    std::uint32_t highestShownPending() const;
    std::uint32_t highestActive() const;
    std::uint32_t getActiveCount() const { return static_cast<std::uint32_t>(active.size()); }
    void clearAllActive();
    // A debugger keeps PendSV, SysTick and interrupts of these states from the core. Their registers show nothing of it.
    void holdBackInterrupts(std::array<bool, 2> ofStates) { heldBack = ofStates; }
    bool isShownEnabled(std::uint32_t exception) const { return at(exception).enabled; }
    // Test benches hold back one exception of both states, from the next request for it on. Only its registers show the request.
    void holdBack(std::uint32_t number, bool on);
    bool isShownPending(std::uint32_t exception) const { return at(exception).pending || at(exception).isRequested; }
    bool canPreempt(std::uint32_t exception) const { return getGroupPriority(exception) < executionPriority; }
    // The same if PRIMASK were clear, which wakes a core that waits.
    bool canWake(std::uint32_t exception) const { return getGroupPriority(exception) < calculateExecutionPriority(true); }
    std::int32_t getExecutionPriority() const { return executionPriority; }
    // HardFault, NMI or code that masks faults runs in that state.
    bool isPriorityNegative(msecurity::State state) const;

    // --- Masks, which translated code reads where they are
    const bool &getPrimask(msecurity::State state) const { return masks[state].primask; }
    void setPrimask(msecurity::State state, bool on);
    bool getFaultmask(msecurity::State state) const { return masks[state].faultmask; }
    void setFaultmask(msecurity::State state, bool on);
    const std::uint8_t &getBasepri(msecurity::State state) const { return masks[state].basepri; }
    void setBasepri(msecurity::State state, std::uint8_t priority);
    std::uint32_t getPriorityGrouping(msecurity::State state) const { return masks[state].grouping; }
    void setPriorityGrouping(msecurity::State state, std::uint32_t value);

    // --- How the security states share the exceptions: AIRCR.PRIS and AIRCR.BFHFNMINS
    bool isSecurePrioritized() const { return securePrioritized; }
    void prioritizeSecure(bool on);
    // The Non-secure state handles NMI and BusFault, and has a HardFault of its own.
    bool isNonSecureHandlingFaults() const { return nonSecureHandlesFaults; }
    void letNonSecureHandleFaults(bool on);

    void serialize(cp::SerializationInterface &serializer);

    kq::ValuePort priorityPort; // the execution priority
    std::function<void()> onNegativePriority; // isPriorityNegative() may have changed
    std::function<void(std::uint32_t exception)> onPending; // it has become pending, but may be masked or disabled
    std::function<void(std::uint32_t exception)> onCleared; // it isn't pending any more

private:
    struct Entry {
        bool exists = false;
        bool enabled = false;
        bool pending = false;
        bool active = false;
        bool inputAsserted = false;
        std::int16_t priority = 0;
        msecurity::State target = msecurity::Secure;
        bool isTargetFixed = false;
        bool isHeldBack = false, isRequested = false;
    };
    struct Masks {
        std::uint32_t grouping = 0;
        std::int32_t groupMask = 0;
        bool primask = false;
        bool faultmask = false;
        std::uint8_t basepri = 0;
    };

    std::uint32_t indexOf(std::uint32_t exception) const;
    const Entry &at(std::uint32_t exception) const { return entries[indexOf(exception)]; }
    Entry *find(std::uint32_t exception);
    bool isHeldBack(std::uint32_t exception) const { return mexception::numberOf(exception) >= mexception::PendSv && heldBack[at(exception).target]; }
    std::int32_t rank(std::int32_t priority, msecurity::State state) const;
    bool comesBefore(std::uint32_t first, std::uint32_t second) const; // of those that are pending
    std::int32_t calculateExecutionPriority(bool ignorePrimask) const;
    void refresh();

    const std::uint32_t exceptionCount;
    const std::uint8_t priorityMask;
    const bool hasFaults;
    const std::uint32_t bankedExceptions; // a bit for each number that both states have
    std::vector<Entry> entries;           // by number, then those that the Non-secure state has for itself
    std::vector<std::uint32_t> pending, active; // in the order in which they became so
    Masks masks[2];
    std::array<bool, 2> heldBack{};
    bool securePrioritized = false;
    bool nonSecureHandlesFaults = false;
    std::int32_t executionPriority = noPriority;
};
