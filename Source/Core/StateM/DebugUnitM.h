#pragma once

#include "Bus/RegisterFrame.h"
#include "Core/StateM/EventTraceM.h"
#include "Features/SecurityStateM.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Memory/PMSA/FlashPatch.h"

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

class CoreStateM;
namespace cp {
class SerializationInterface;
}

// What an M-profile core has in itself for debuggers: registers with which they halt it and go on, breakpoints (the flash patch
// unit) and watchpoints (DWT) that its own software can set too. A debug event halts the core where a debugger has asked for
// that and the input signals allow it; otherwise it can become an exception, the DebugMonitor.
class DebugUnitM {
public:
    struct Configuration {
        bool hasHalting = false; // by an external debugger
        std::uint32_t breakComparators = 0, watchComparators = 0;
        std::uint32_t literalComparators = 0; // of data that are found elsewhere
        bool replacesCode = false;            // the other ones can do that with code
        std::vector<std::uint8_t> watchIdentifiers{}; // what each can compare, from version 8 on
        bool hasInstrumentation = false;              // see InstrumentationTraceM
        std::uint32_t instrumentationPorts = 32;
        bool hasWatchTrace = true; // with instrumentation
        bool hasCycleCounter = false, hasProfileCounters = false; // see WatchCountersM
        bool hasTracePort = false;
        std::uint32_t watchRevision = 0; // From 1 on, comparators of values have masks.
        bool hasUnprivileged = false; // Software can open its unprivileged code to debuggers that may see no more.
    };

    explicit DebugUnitM(CoreStateM &core);
    // Once, before the core is reset.
    void configure(const Configuration &newConfiguration);
    const Configuration &getConfiguration() const { return configuration; }

    // What a debugger has set outlives a reset unless the power has been off.
    void reset(bool isPowerOn);
    void serialize(cp::SerializationInterface &serializer);

    struct {
        kq::Signal enable, enableNonInvasive, enableSecure, enableSecureNonInvasive; // "dbgen", "niden", "spiden", "spniden"
        kq::Signal request, halted;                                                  // "edbgrq"
        // Debuggers let several cores go on together: each is told so, and goes on when the signal ends.
        kq::Signal restart, restarted; // "dbgrestart", "dbgrestarted"
        kq::ValuePort match;           // the comparator that has matched last: "cmpmatch"
    } ports;

    // --- Debug events, as DFSR reports them
    enum Cause : std::uint32_t { HaltRequest = 1, Breakpoint = 2, Watchpoint = 4, VectorCatch = 8, ExternalRequest = 16, CounterOverflow = 32 };
    enum class Response { None, Halted, Monitor };
    // Notes the cause and halts the core, or says that the DebugMonitor is to be taken.
    Response respondTo(Cause cause);
    // The same for events that don't belong to an instruction: the DebugMonitor becomes pending.
    void report(Cause cause);
    // The input counts as long as it is set.
    void lookAtRequest()
    {
        if (requested)
            reportRequest();
    }
    // An exception has been taken.
    void exceptionTaken(std::uint32_t number, msecurity::State state);
    void handlerBegins();
    void resetTaken();
    // Of performance monitors, where software wants to hear of it
    void countersOverflowed();
    // Others may see what the core executes now.
    bool mayLook() const;
    // What the core executes is another's business now, or the inputs have changed.
    void permissionsChanged();
    // As whom a debugger outside accesses memory. None where it mustn't.
    struct OutsideAccess {
        msecurity::State state;
        bool isPrivileged;
    };
    std::optional<OutsideAccess> admit(std::uint32_t address, OutsideAccess wanted) const;
    std::function<void()> onAdmissionChange;
    bool isHalted() const { return halted; }
    bool isHaltingEnabled() const { return control & 1; } // by a debugger
    bool isMonitorEnabled() const; // by software, for what the core executes
    // By what numbers debuggers know the exceptions that they catch: an interrupt, then those from NMI on. Those of the
    // Non-secure state follow. Each interrupt has a number of its own, too.
    enum CatchNumber : std::uint32_t { ResetRequest = 0, Entries = 118, LockupEntry = 129, Returns = 140, LockupExit = 151, OfNonSecure = 12, InterruptEntries = 256 };

    // --- Single steps, for an external debugger or the DebugMonitor's handler
    // The priority or the state of what the core executes has changed.
    void updateStepping();
    void stepDone();

    // --- Registers
    using Access = qx::RegisterAccess;
    std::uint64_t readHaltingControl(const Access &access); // DHCSR
    void writeHaltingControl(std::uint64_t value, const Access &access);
    void transferRegister(std::uint64_t selector); // DCRSR
    std::uint64_t readMonitorControl(const Access &access) const; // DEMCR
    void writeMonitorControl(std::uint64_t value, const Access &access);
    void changeMonitor(std::uint64_t value); // DSCEMCR
    std::uint64_t readAuthenticationControl(const Access &access) const; // DAUTHCTRL
    void writeAuthenticationControl(std::uint64_t value, const Access &access);
    std::uint64_t readAuthenticationStatus() const;
    std::uint64_t readSecurityControl() const; // DSCSR
    void writeSecurityControl(std::uint64_t value, const Access &access);
    std::uint32_t transferred = 0; // DCRDR

    // --- Comparators
    static constexpr std::uint32_t countedMatches = 8;
    std::uint64_t getMatchCount(std::uint32_t comparator) const { return matchCounts[comparator]; }
    // From a count of cycles to the next that a comparator waits for; 0 when none does.
    std::uint32_t cyclesToMatch(std::uint32_t from) const;
    void cyclesPassed(std::uint32_t from, std::uint32_t to);
    std::uint32_t getWatchCount() const { return static_cast<std::uint32_t>(watches.size()); }
    std::uint32_t getBreakCount() const { return static_cast<std::uint32_t>(breaks.size()); }
    std::uint64_t readWatchValue(const Access &access) const { return watches[access.index].value; }
    void writeWatchValue(std::uint64_t value, const Access &access);
    std::uint64_t readWatchMask(const Access &access) const { return watches[access.index].mask; }
    void writeWatchMask(std::uint64_t value, const Access &access);
    std::uint64_t readWatchValueMask(const Access &access) const { return watches[access.index].valueMask; }
    void writeWatchValueMask(std::uint64_t value, const Access &access);
    std::uint64_t readWatchFunction(const Access &access);
    void writeWatchFunction(std::uint64_t value, const Access &access);
    std::uint64_t readProgramCounterSample() const;
    // Code or data that software has had replaced
    std::function<void(bool areData, std::vector<FlashPatch::Word>)> onPatched;
    std::uint64_t readReplacements() const { return replacements; } // FP_REMAP
    void writeReplacements(std::uint64_t value);
    std::uint64_t readBreakControl() const; // FP_CTRL
    void writeBreakControl(std::uint64_t value);
    std::uint64_t readBreak(const Access &access) const { return breaks[access.index].value; }
    void writeBreak(std::uint64_t value, const Access &access);

private:
    struct Watch {
        std::uint32_t value = 0, mask = 0, function = 0;
        std::uint32_t valueMask = 0; // bits that don't count
        std::optional<std::uint32_t> point; // in the core's list
    };
    struct Break {
        std::uint32_t value = 0;
        std::vector<std::uint32_t> points;
    };

    bool isSecureAllowed() const;
    bool isAllowed(msecurity::State state) const; // by the inputs
    // Debuggers may see what unprivileged code of that state does, whatever the inputs say.
    bool isUnprivilegedOpen(msecurity::State state) const;
    // They see only that now; while the core is halted, what they saw when it did.
    bool isRestricted(msecurity::State state) const { return halted ? restrictions[state] : isOnlyOpenInPart(state); }
    bool isOnlyOpenInPart(msecurity::State state) const;
    bool mayTransferFloatingPoint() const;
    bool canHalt(msecurity::State state) const;
    bool maySeeSecure() const; // S_SDE
    // At the priority of what the core executes, or some time
    bool canMonitor(bool isNow = true) const;
    void reportRequest();
    void halt();
    void resume();
    void leaveHalt();
    void updateMonitorTarget();
    void onEnable(kq::Signal::State level);
    void onSecureEnable(kq::Signal::State level);
    void onNonInvasive(kq::Signal::State level);
    void onSecureNonInvasive(kq::Signal::State level);
    void onRequest(kq::Signal::State level);
    void onRestart(kq::Signal::State level);
    void setRestarted(bool on);

    bool waitsForCycles(const Watch &watch) const;
    bool isEvent(const Watch &watch) const; // else it is only noted and traced
    void noteMatch(Watch &watch, EventTraceM::Comparison comparison);
    bool traceMatch(const Watch &watch, std::uint64_t pc);
    void traceAccess(const Watch &watch);
    // Whether a comparator of version 8 can do what its register says.
    bool isUsable(const Watch &watch) const;
    static bool isPair(const Watch &first, const Watch &second);
    bool isUsablePair(const Watch &first, const Watch &second) const;
    void watchesChanged();
    void armWatches(); // which depend on each other
    void armWatch(Watch &watch);
    void matchAccess(Watch &watch, bool isValue);
    void updateInterruptMask();
    void updateAdmission();
    void armBreak(Break &breakpoint);
    void patch();
    bool isWatching(const Watch &watch) const;
    std::uint32_t *registerFor(std::uint32_t selector);

    CoreStateM &core;
    Configuration configuration;
    bool enabled = true; // by the input
    bool secureEnabled = true;
    bool nonInvasiveEnabled = true, secureNonInvasiveEnabled = true;
    bool requested = false;
    bool hasRestarted = true;
    bool halted = false;
    // As of the halt
    bool seesSecure = false;
    std::array<bool, 2> restrictions{};
    std::uint32_t control = 0;                  // DHCSR: what debuggers write
    bool wasReset = true, hasExecuted = false, wentOn = false; // since they last looked
    std::uint32_t authentication = 0, nonSecureAuthentication = 0; // DAUTHCTRL
    std::uint32_t bankSelection = 0;            // DSCSR
    bool breaksEnabled = false;
    std::uint32_t replacements = 0; // where the words lie that replace others
    std::vector<Watch> watches;
    std::array<std::uint64_t, countedMatches> matchCounts{};
    std::vector<Break> breaks;
    // Where a debugger has let the core go on: the breakpoint there doesn't count.
    std::uint32_t admission = 0; // what that depends on
    std::uint64_t passedPc = ~std::uint64_t{0}, passedCount = 0;
};
