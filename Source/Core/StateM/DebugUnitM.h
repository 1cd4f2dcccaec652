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
enum class BreakpointAnswer : std::uint32_t;
namespace cp {
class SerializationInterface;
}

// The debug logic inside an M-profile core: registers by which debuggers halt and restart it, breakpoints (the flash patch unit), and
// watchpoints (DWT). The core's own software can set these, too. A debug event halts the core if a debugger has asked for that and the
// input signals permit it. Otherwise it can cause an exception, the DebugMonitor.
class DebugUnitM {
public:
    struct Configuration {
        bool hasHalting = false; // an external debugger can halt the core
        std::uint32_t breakComparators = 0, watchComparators = 0;
        std::uint32_t literalComparators = 0; // further comparators, which replace words of data
        bool replacesCode = false;            // the breakpoint comparators can replace words of code
        std::vector<std::uint8_t> watchIdentifiers{}; // from version 8 on: what each comparator can do
        bool hasInstrumentation = false;              // see InstrumentationTraceM
        std::uint32_t instrumentationPorts = 32;
        bool hasWatchTrace = true; // watchpoints can send trace packets, if there is instrumentation
        bool hasCycleCounter = false, hasProfileCounters = false; // see WatchCountersM
        bool hasTracePort = false;
        std::uint32_t watchRevision = 0; // from 1 on, comparators of values have masks
        bool hasUnprivileged = false; // software can open unprivileged code to debuggers that have no other rights
    };

    explicit DebugUnitM(CoreStateM &core);
    // Called once, before the core is reset.
    void configure(const Configuration &newConfiguration);
    const Configuration &getConfiguration() const { return configuration; }

    // A debugger's settings survive a reset, unless the power was off.
    void reset(bool isPowerOn);
    void serialize(cp::SerializationInterface &serializer);

    struct {
        kq::Signal enable, enableNonInvasive, enableSecure, enableSecureNonInvasive; // "dbgen", "niden", "spiden", "spniden"
        kq::Signal request, halted;                                                  // "edbgrq"
        // Debuggers use these to restart several cores at once: each core answers the request, and goes on when it is released.
        kq::Signal restart, restarted; // "dbgrestart", "dbgrestarted"
        kq::ValuePort match;           // "cmpmatch": the comparator that has matched last
    } ports;

    // --- Debug events, as DFSR reports them
    enum Cause : std::uint32_t { HaltRequest = 1, Breakpoint = 2, Watchpoint = 4, VectorCatch = 8, ExternalRequest = 16, CounterOverflow = 32 };
    enum class Response { None, Halted, Monitor };
    // Records the cause. Halts the core, or returns that the DebugMonitor has to be taken. Trace tools learn which comparator has matched.
    // couldMonitor: the DebugMonitor could be called before the instruction, which may have changed that.
    Response respondTo(Cause cause, std::optional<std::uint32_t> comparator = {}, bool couldMonitor = false);
    // The same for events that come behind an instruction: the DebugMonitor becomes pending instead.
    void report(Cause cause, std::optional<std::uint32_t> comparator = {}, bool couldMonitor = false);
    // Reports a halt request while the input is asserted.
    void lookAtRequest()
    {
        if (requested)
            reportRequest();
    }
    // An exception has been taken.
    void exceptionTaken(std::uint32_t number, msecurity::State state);
    void handlerBegins();
    void resetTaken();
    // A performance counter has overflowed, for which software wants a debug event.
    void countersOverflowed();
    // Whether the platform's inputs permit observation of what the core executes now.
    bool mayLook() const;
    // The inputs have changed, or the security state or privilege on which permissions depend.
    void permissionsChanged();
    // The security state and privilege with which an external debugger accesses memory, which can be less than it wanted. None if the access
    // isn't permitted.
    struct OutsideAccess {
        msecurity::State state;
        bool isPrivileged;
    };
    std::optional<OutsideAccess> admit(std::uint32_t address, OutsideAccess wanted) const;
    std::function<void()> onAdmissionChange; // called when admit() may answer differently, so that nobody relies on old answers
    bool isHalted() const { return halted; }
    bool isHaltingEnabled() const { return control & 1; } // whether a debugger has enabled it
    bool isMonitorEnabled() const; // whether software has enabled it for what the core executes now
    // The numbers by which debuggers of the simulation catch exceptions (see DebuggerImpl::catchException()). From Entries on, and again from
    // Returns on, come any interrupt, the exceptions from NMI on and, OfNonSecure further, the same of the Non-secure state. Each interrupt
    // also has a number of its own.
    enum CatchNumber : std::uint32_t { ResetRequest = 0, Entries = 118, LockupEntry = 129, Returns = 140, LockupExit = 151, OfNonSecure = 12, InterruptEntries = 256 };

    // --- Single steps, for an external debugger or the DebugMonitor's handler
    // Called when the core's execution priority or security state has changed.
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
    // How many cycles pass from this value of the cycle counter until a comparator matches; 0 if none waits for a value.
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
    // Called with the words of code or of data that software wants replaced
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
        std::uint32_t valueMask = 0; // bits that aren't compared
        std::optional<std::uint32_t> point; // its number in the core's list of breakpoints
        // Of the last instruction that it has matched: how many the core had executed before, and whether the DebugMonitor could be called
        std::optional<std::uint64_t> matchedAt;
        bool couldMonitor = false;
    };
    struct Break {
        std::uint32_t value = 0;
        std::vector<std::uint32_t> points;
    };

    // Whether the Secure state may be debugged or observed: software can replace the inputs.
    bool isSecureAllowed() const;
    bool isSecureObserved() const;
    bool isAllowed(msecurity::State state) const; // whether the inputs permit debugging
    // Whether debuggers may debug unprivileged code of a state, even if the inputs deny debugging.
    bool isUnprivilegedOpen(msecurity::State state) const;
    // What debuggers see of a state's registers while the core is halted
    enum class View { Nothing, OfUnprivileged, Everything };
    View viewOf(msecurity::State state) const;
    // Whether debuggers have access to that alone. While the core is halted, this is as it was when it halted.
    bool isRestricted(msecurity::State state) const { return halted ? restrictions[state] : isOnlyOpenInPart(state); }
    bool isOnlyOpenInPart(msecurity::State state) const;
    bool mayTransferFloatingPoint() const;
    void transferOpenControl(std::uint32_t index, bool isWrite);
    bool canHalt(msecurity::State state) const;
    bool maySeeSecure() const; // S_SDE
    // Whether an event can cause the DebugMonitor: at the current execution priority, or at any.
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

    std::uint32_t numberOf(const Watch &watch) const { return static_cast<std::uint32_t>(&watch - watches.data()); }
    bool waitsForCycles(const Watch &watch) const;
    // What a comparator does when it matches
    enum class Effect : std::uint8_t { None, Notes, Event, SendsMatch, SendsPc, SendsAddress, SendsValue, SendsPcAndValue };
    Effect effectOf(const Watch &watch) const;
    void match(Watch &watch, EventTraceM::Comparison comparison);
    void sendPackets(Effect effect, std::uint32_t comparator, std::uint64_t pc);
    // Whether a comparator of version 8 can do what its register says.
    bool isUsable(const Watch &watch) const;
    static bool isPair(const Watch &first, const Watch &second);
    bool isUsablePair(const Watch &first, const Watch &second) const;
    void watchesChanged();
    // Enters the comparators into the core's list of breakpoints: all at once, because some use the values of others. Permissions are
    // looked at when one matches, so that no call is needed when they change.
    void armWatches();
    void armWatch(Watch &watch);
    BreakpointAnswer reachInstruction(Watch &watch, Watch *limit);
    void updateInterruptMask();
    void tellOfMonitor(Cause cause) const; // tells trace tools why the DebugMonitor is raised
    void updateAdmission();
    void armBreak(Break &breakpoint);
    void patch();
    bool isWatching(const Watch &watch) const;
    std::uint32_t *registerFor(std::uint32_t selector);

    CoreStateM &core;
    Configuration configuration;
    bool enabled = true; // by the input "dbgen"
    bool secureEnabled = true;
    bool nonInvasiveEnabled = true, secureNonInvasiveEnabled = true;
    bool requested = false;
    bool hasRestarted = true;
    bool halted = false;
    // As it was when the core halted
    bool seesSecure = false;
    std::array<bool, 2> restrictions{};
    std::uint32_t control = 0;                  // the part of DHCSR that debuggers write
    bool wasReset = true, hasExecuted = false, wentOn = false; // since DHCSR was last read, but for reads by debuggers of the simulation
    std::uint32_t authentication = 0, nonSecureAuthentication = 0; // DAUTHCTRL
    std::uint32_t bankSelection = 0;            // DSCSR
    bool breaksEnabled = false;
    std::uint32_t replacements = 0; // address of the words that replace others
    std::vector<Watch> watches;
    std::array<std::uint64_t, countedMatches> matchCounts{};
    std::vector<Break> breaks;
    std::uint32_t admission = 0; // the state on which admit() depends
    std::uint64_t restartCount = 0; // how many instructions the core had executed when a debugger restarted it
};
