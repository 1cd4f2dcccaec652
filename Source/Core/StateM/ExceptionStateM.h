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

// Some exceptions exist in each security state. The Non-secure ones have this bit besides their number.
constexpr std::uint32_t ofNonSecure = 0x200;
constexpr std::uint32_t numberOf(std::uint32_t exception) { return exception & 0x1FF; }

}

// Which exceptions are enabled, pending and active, their priorities, and the execution priority, which an exception has to exceed to
// interrupt the core. Lower values are more urgent; those below 0 are fixed.
class ExceptionStateM {
public:
    static constexpr std::int32_t noPriority = 1024; // the execution priority of Thread mode without masks

    // hasFaults: MemManage, BusFault and UsageFault can be enabled, and BASEPRI and FAULTMASK exist.
    ExceptionStateM(const CoreFeatures &features, bool hasFaults);

    // Resets everything but the input signals.
    void reset();

    std::uint32_t getExceptionCount() const { return exceptionCount; }
    std::uint32_t getInterruptCount() const { return getExceptionCount() - mexception::FirstInterrupt; }

    // The exception that this number means for a security state.
    std::uint32_t identify(std::uint32_t number, msecurity::State state) const;
    // The security state that handles an exception.
    msecurity::State getTarget(std::uint32_t exception) const { return at(exception).target; }
    // Only for interrupts, and for SysTick if there is only one.
    void setTarget(std::uint32_t number, msecurity::State state);
    // The same permanently: software can't change it.
    void fixTarget(std::uint32_t number, msecurity::State state);
    // Orders pending exceptions by group priority before whole priority. That only matters between security states with different groups.
    bool comparesGroupsFirst = false;

    // --- A single exception. Those that don't exist ignore writes, and read as inactive.
    bool isEnabled(std::uint32_t exception) const { return at(exception).enabled && !isHeldBack(exception); }
    void setEnabled(std::uint32_t exception, bool enabled);
    bool isPending(std::uint32_t exception) const { return at(exception).pending; }
    void setPending(std::uint32_t exception, bool pending);
    // Makes an exception pending even if a test bench holds it back.
    void inject(std::uint32_t exception);
    bool isActive(std::uint32_t exception) const { return at(exception).active; }
    void setActive(std::uint32_t exception, bool active);
    // The input line of an interrupt or of NMI. While it is asserted, the exception becomes pending again whenever it has ended.
    void setInput(std::uint32_t number, bool asserted);
    bool isInputSet(std::uint32_t number) const { return at(number).inputAsserted; }
    std::uint8_t getPriority(std::uint32_t exception) const { return static_cast<std::uint8_t>(at(exception).priority); }
    void setPriority(std::uint32_t exception, std::uint8_t priority);
    // The priority without its subpriority, which decides whether an exception can interrupt another one.
    std::int32_t getGroupPriority(std::uint32_t exception) const;

    // Whether the first of two exceptions is taken before the second: by whole priority, then by number, then the Secure one.
    bool precedes(std::uint32_t first, std::uint32_t second) const;

    // --- All exceptions. These functions return 0 if there is none.
    std::uint32_t highestPending() const;
    // As registers show it: including exceptions that a test bench holds back
    std::uint32_t highestShownPending() const;
    std::uint32_t highestActive() const;
    std::uint32_t getActiveCount() const { return static_cast<std::uint32_t>(active.size()); }
    void clearAllActive();
    // Masks PendSV, SysTick and interrupts of these security states for a debugger. The exceptions' registers don't show that.
    void holdBackInterrupts(std::array<bool, 2> ofStates) { heldBack = ofStates; }
    bool isShownEnabled(std::uint32_t exception) const { return at(exception).enabled; }
    // For test benches: from their next request on, exceptions with this number, of either state, are pending in registers but not taken.
    void holdBack(std::uint32_t number, bool on);
    bool isShownPending(std::uint32_t exception) const { return at(exception).pending || at(exception).isRequested; }
    bool canPreempt(std::uint32_t exception) const { return getGroupPriority(exception) < executionPriority; }
    // Whether an exception could interrupt the core if PRIMASK were clear. Such exceptions end a sleep.
    bool canWake(std::uint32_t exception) const { return getGroupPriority(exception) < calculateExecutionPriority(true); }
    std::int32_t getExecutionPriority() const { return executionPriority; }
    // Whether the core handles HardFault or NMI in this state, or runs with FAULTMASK set.
    bool isPriorityNegative(msecurity::State state) const;

    // --- Masks. Translated code reads PRIMASK and BASEPRI in place: that's why their functions return references.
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
    // Whether the Non-secure state handles NMI and BusFault, and has a HardFault of its own.
    bool isNonSecureHandlingFaults() const { return nonSecureHandlesFaults; }
    void letNonSecureHandleFaults(bool on);

    void serialize(cp::SerializationInterface &serializer);

    kq::ValuePort priorityPort; // the execution priority
    std::function<void()> onNegativePriority; // isPriorityNegative() may have changed
    std::function<void(std::uint32_t exception)> onPending; // the exception has become pending, but may be masked or disabled
    std::function<void(std::uint32_t exception)> onCleared; // the exception is no longer pending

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
        bool isHeldBack = false, isRequested = false; // by a test bench, see holdBack(); requested meanwhile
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
    bool comesBefore(std::uint32_t first, std::uint32_t second) const; // as precedes(), but obeys comparesGroupsFirst
    std::int32_t calculateExecutionPriority(bool ignorePrimask) const;
    void refresh();

    const std::uint32_t exceptionCount;
    const std::uint8_t priorityMask;
    const bool hasFaults;
    const std::uint32_t bankedExceptions; // exceptions that both security states have, a bit for each number
    std::vector<Entry> entries;           // by number, followed by the Non-secure ones of those that both states have
    std::vector<std::uint32_t> pending, active; // numbers, in the order in which the exceptions became so
    Masks masks[2];
    std::array<bool, 2> heldBack{}; // by a debugger, see holdBackInterrupts()
    bool securePrioritized = false;
    bool nonSecureHandlesFaults = false;
    std::int32_t executionPriority = noPriority;
};
