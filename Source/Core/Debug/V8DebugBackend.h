#pragma once

#include "Core/CoreUnit.h"
#include "Core/Debug/DebugEvent.h"
#include "Core/Debug/DebugStateSaver.h"
#include "Core/SystemRegisters/AccessControl.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

class CoreStateRuvel;
class DebugWindow;
struct DebugFeatures;

// The debug logic of a core of the A or R profile, also of versions before 8. The core's own software uses breakpoints, watchpoints,
// software steps and vector catches, the locks that an operating system holds while it saves the debug registers, and a channel to a
// debugger. An external debugger can halt the core, have it execute instructions, and use the same breakpoints; the registers that it sees
// are in Debug/External.
class V8DebugBackend final : public CoreUnit {
public:
    static constexpr std::uint32_t maxBreakpoints = 16;

    explicit V8DebugBackend(CoreStateRuvel &core);

    void reset(bool powerOn) override;
    // The platform's reset input for the debug logic. A debugger's settings are cleared when it is asserted, and again when it is released.
    // False if nothing was cleared.
    bool setDebugReset(bool isAsserted);
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // Whether debug exceptions of a kind are enabled in the core's current state; those of BRK always are. Points are breakpoints,
    // watchpoints and vector catches, which MDSCR must enable. Steps are only taken to a handler in AArch64.
    enum Kind { Points, Steps };
    bool areDebugExceptionsEnabled(Kind kind = Points) const;
    // Whether software single-steps the core in its current state.
    bool isSoftwareStepEnabled() const { return monitorControl & 1 && areDebugExceptionsEnabled(Steps); }
    bool hasWatchpoints();
    bool hasWatchpointIn(std::uint64_t address, std::uint32_t log2Size); // in the aligned block around the address
    // If a watchpoint matches, address becomes the one to report.
    bool matchesWatchpoint(std::uint64_t &address, std::uint32_t size, bool isWrite, std::uint32_t accessLevel);
    // Called when an AArch32 exception is taken to this offset in a vector table. True if software takes a vector catch there before the
    // handler runs; before version 8, the core can halt there instead.
    bool catchesVector(std::uint32_t vectorOffset);
    // Stores why the core takes a debug exception, for the handler.
    void setMethodOfEntry(DebugEvent event);

    void powerChanged(bool isOn);
    // Called when a reset begins or ends. The core's registers are reset later, when the core runs.
    void resetChanged(bool powerOn);
    // A power-on reset is over, but a debugger keeps the core from starting.
    void heldAfterPowerOn();

    // --- Signals from and to the platform, and the core's configuration
    enum class Input { Enable, SecureEnable, NonInvasiveEnable, SecureNonInvasiveEnable, RealmEnable, RootEnable, HaltRequest, RestartRequest,
                       HypEnable, HypNonInvasiveEnable, // of real-time cores without AArch64
                       OutsideAccess, SoftwareAccess }; // before version 8: debug registers on the bus are used by an external debugger, and open to software
    void setInput(Input input, bool asserted);
    struct {
        kq::Signal halted, channelInterrupt, received, sent; // "dbgack", "commirq", "commrx", "commtx"
        kq::Signal noPowerDown, powerUpRequest;              // "dbgnopwrdwn", "dbgpwrupreq"
    } ports;
    struct Options {
        bool isOverPowerDown = false; // debuggers request power by the ROM table, and catches by the cross triggers
        bool ignoresResetRequests = false;
        std::uint32_t instructionBuffer = 0; // how many instructions a debugger can send ahead of the core
        std::uint64_t unknownAddress = 0; // in breakpoints and watchpoints after a reset of the debug logic
        bool hasViewOfEachState = true; // Secure and Non-secure bus accesses see each other's writes only after a context synchronization
        bool hasLargeAddresses = false; // of 52 bits
        bool closedTrapsComeFirst = false; // traps to an EL3 closed to the debugger make an access UNDEFINED, before any other trap
    } options;
    void setRomAddress(std::uint64_t address); // takes effect when the debugger's settings are next reset
    void requestPower(bool isWanted);          // by a debugger, in the ROM table
    // Has synchronizeTriggers called at the next context synchronization.
    void delayTriggers() { lateWrites.push_back({LateWrite::Triggers}); }
    std::function<void()> synchronizeTriggers;
    // Which events a debugger wants to catch: EDECR, or the register of the cross triggers that has the same bits.
    const std::uint32_t *caughtEvents = &eventControl;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    // Where the core has registers on a debug bus; null without one.
    struct {
        DebugWindow *debug = nullptr, *crossTriggers = nullptr;
    } windows;

    // --- Halting
    void contextChanged() override;
    // Whether a debugger has the core halt after each instruction.
    bool isHaltingStepActive() const { return eventControl & HaltingStep && isHaltingAllowed(); }
    void stepDone();
    // Called between two instructions: halts the core if that was requested, and returns whether it did.
    bool takeHaltRequest();
    // Called whenever the core is about to run. While it is halted, executes a debugger's instruction, restarts the core or waits. False
    // when it isn't halted.
    bool serveDebugger();
    // Reports an event of the current instruction. False when it doesn't halt the core; otherwise the core will halt there, and
    // takes no exception.
    bool haltsFor(DebugEvent event);
    bool isAboutToHalt() const { return reportedEvent.has_value(); }
    bool masksInterrupts(std::uint32_t level); // whether a debugger masks those taken to this level
    // The debugger can't enter the Secure state.
    bool isSecureStateClosed() const { return transferStatus & SecureDebugDisabled; }
    bool isClosedToDebugger(std::uint32_t level) const { return level == 3 ? isSecureStateClosed() : level == 2 && transferStatus & HypDebugDisabled; }
    // An instruction of the debugger has raised an exception.
    void instructionFailed(bool isUndefined);
    // While catchesExceptions is set, levelEntered() has to be called after each exception and exception return.
    bool catchesExceptions = false;
    void levelEntered(bool byReturn);
    bool isHalted() const { return haltStatus != running; }
    void requestHalt(); // a debugger has written to DBGDRCR, before version 8
    bool isExecuting() const { return !instructions.empty(); } // instructions from the debugger
    // Whether the core halts when its software accesses breakpoints or watchpoints.
    bool trapsSoftwareAccess() const;

    // --- Registers of an external debugger. Those that change something when they are read have an operation without that.
    std::uint32_t getEDSCR() const;
    void setEDSCR(std::uint64_t value);
    void writeEDRCR(std::uint64_t value);
    void writeEDITR(std::uint64_t instruction);
    std::uint32_t takeSentWord();
    void giveWord(std::uint64_t value);
    std::uint32_t getEDECR() const { return eventControl; }
    void setEDECR(std::uint64_t value);
    std::uint32_t getEDESR() const { return pendingEvents & ~(Request | InputRequest); }
    void clearEDESR(std::uint64_t events) { pendingEvents &= ~events; }
    std::uint32_t getEDECCR() const { return exceptionCatch; }
    void setEDECCR(std::uint64_t value);
    std::uint32_t getEDPRSR() const;
    std::uint32_t readEDPRSR();
    // The OS lock closes the lower bits of EDPRCR to external debuggers, but not to software on the bus.
    std::uint32_t getEDPRCR(bool isExternal) const;
    void setEDPRCR(std::uint64_t value, bool isExternal);
    std::uint64_t getEDWAR() const { return watchedAddress; }
    // Without power none of these registers can be accessed, and most can't while the OS lock is set. Breakpoints, watchpoints and monitors
    // also need permission to debug or observe the core, and EL3 can close them to debuggers of some security states (0 Secure, 1
    // Non-secure, 2 Root, 3 Realm).
    bool isReachable() const { return isPowered() && !isDoubleLocked(); }
    bool isUnlocked() const { return !osLocked && isReachable(); }
    enum class Unit { Points, Monitors };
    bool isOpenTo(Unit unit, std::uint32_t securityState) const; // apart from locks
    // Tells debuggers in EDPRSR that one of them lacked permission.
    void noteRefusedAccess(Unit unit) { powerStatus |= unit == Unit::Points ? 1 << 8 : 1 << 10; }
    bool maySampleProgramCounter() const;
    // Only version 8.1 lets debuggers choose what is sampled along with the PC.
    bool hasExtendedSamples() const;
    bool choosesExtendedSamples() const;
    bool hasSampled = false; // since the last reset
    using MappedAccess = trace_source_t<std::uint64_t, std::uint8_t, bool, std::uint32_t, bool, std::uint8_t, trace_fixed_length_string<64>>;
    MappedAccess mappedWrites, mappedReads;
    // Whether the trace filters that software has set apply, which a debugger can override.
    bool isSelfHostedTraceEnabled() const;

    // --- Registers
    // Software has enabled single steps, which take effect at the next context synchronization.
    bool areStepsPostponed() const { return ~monitorControl & getMDSCR() & 1; }
    std::uint32_t getMDSCR() const;
    void setMDSCR(std::uint64_t value);
    // MDSCR in AArch32. Applications can read the first of these; nobody can write it.
    std::uint32_t getDBGDSCRint() const;
    std::uint32_t getDBGDSCRext() const;
    void writeSharedControl(std::uint32_t value, std::uint32_t bits); // a debugger writes these bits of MDSCR
    // Bits that exist before version 8: how a debugger transfers words and instructions, and whether it disables interrupts.
    static constexpr std::uint32_t ofDebuggers = 0x00302C00;
    std::uint32_t debuggersStatus = 0;
    static constexpr std::uint32_t LastCompleted = 1 << 24;
    std::uint32_t lastSeen = LastCompleted; // the flags of the channel, as debuggers have last read them
    void writeDBGDRCR(std::uint64_t commands); // before version 8
    void writeOSLAR(std::uint64_t value);
    void lock(bool isLocked);
    void writeDBGOSLAR(std::uint64_t value) { writeOSLAR(value == 0xC5ACCE55); }
    bool isLocked() const { return osLocked; }
    bool isDoubleLocked() const;
    bool isPowered() const;
    bool isOpenToSoftware = true, isUsedFromOutside = false; // inputs of the platform before version 8
    std::uint32_t getOSLSR() const; // also tells how the registers can be saved
    DebugStateSaver saver{*this};
    // Version 7.0 closes most registers to all while the OS lock is set and, after a loss of power, until the power status has been read.
    bool isOfVersion70() const;
    bool isClosedForSaving() const;
    std::uint32_t countBreakpoints() const;
    std::uint32_t countWatchpoints() const;
    bool canMatchContext(std::uint32_t breakpoint) const;
    std::uint32_t getOSDLR() const { return osDoubleLock; }
    void setOSDLR(std::uint64_t value);
    std::uint32_t getOSECCR() const { return osLocked ? exceptionCatch : 0; }
    void setOSECCR(std::uint64_t value);
    std::uint32_t getDBGPRCR() const { return powerControl & 1; }
    void setDBGPRCR(std::uint64_t value);
    std::uint64_t auxiliaryControl = 0; // EDACR, which only keeps what a debugger writes
    std::uint32_t getMDCCINT() const { return channelInterrupts; }
    void setMDCCINT(std::uint64_t value);
    std::uint32_t getDBGVCR() const { return vectorCatch; }
    void setDBGVCR(std::uint64_t value);
    std::uint64_t getMDRAR() const;
    std::uint32_t getAuthenticationStatus() const;

    // A write that waits for a context synchronization is read back by accesses of the same kind; others still read the old value.
    enum class View : std::uint8_t { Software, Bus, NonSecureBus };
    View view = View::Software; // the kind of the current access

    std::uint64_t getDBGBVR(std::uint32_t number) const { return seen(breakpoints[number]).value; }
    void setDBGBVR(std::uint64_t value, std::uint32_t number);
    std::uint32_t getDBGBCR(std::uint32_t number) const { return seen(breakpoints[number]).control; }
    void setDBGBCR(std::uint64_t value, std::uint32_t number);

    std::uint64_t getDBGWVR(std::uint32_t number) const { return seen(watchpoints[number]).value; }
    void setDBGWVR(std::uint64_t value, std::uint32_t number);
    std::uint32_t getDBGWCR(std::uint32_t number) const { return seen(watchpoints[number]).control; }
    void setDBGWCR(std::uint64_t value, std::uint32_t number);

    // The debug communications channel: the word that the core receives, and the one that it sends. Flags in MDSCR tell which of them are
    // full.
    std::uint32_t readDTRRX();
    void writeDTRTX(std::uint64_t value);
    std::uint64_t readDBGDTR();
    void writeDBGDTR(std::uint64_t value);
    std::uint32_t getMDCCSR() const { return monitorControl & (receiveFull | transmitFull); }
    std::uint32_t received = 0, sent = 0;
    void setReceived(std::uint64_t value);
    void setSent(std::uint64_t value);
    std::uint32_t watchpointFaultAddress = 0; // the instruction that made the access, in AArch32
    void setWatchpointFaultAddress(std::uint64_t value);

    std::uint32_t getClaimSet() const { return 0xFF; }
    void setClaimTags(std::uint64_t tags);
    std::uint32_t getClaimClear() const { return claimTags; }
    void clearClaimTags(std::uint64_t tags);

    // Traps accesses of EL0 to the channel (MDSCR.TDCC), and software's accesses to breakpoints for an external debugger (EDSCR.TDA).
    const std::unique_ptr<SystemRegisterAccessControl> userChannelTrap, softwareAccessTrap;
    // The access rule for registers of the channel other than its data: the given one, which some cores lift while they are halted.
    SystemRegisterAccessControl *ruleOfChannel(SystemRegisterAccessControl *rule);
    // A rule for registers that are UNDEFINED while the function returns true.
    SystemRegisterAccessControl &makeRule(std::function<bool()> isUndefined);

private:
    static constexpr std::uint32_t transmitFull = 1u << 29, receiveFull = 1u << 30;
    static constexpr std::uint32_t keepsPower = 1, resetRequest = 2, holdsInReset = 4, wantsPower = 8; // DBGPRCR; from version 8 on, EDPRCR can't hold the core

    struct PointRegisters {
        std::uint64_t value = 0;
        std::uint32_t control = 0;
    };
    // A breakpoint or a watchpoint.
    struct Point : PointRegisters {
        PointRegisters written{}; // what holds from the next context synchronization on
        View writer = View::Software;
        std::vector<std::uint32_t> installed{}; // the identifiers of this breakpoint in DebuggerImpl

        bool isEnabled() const { return control & 1; }
        bool isLinked() const { return control >> 20 & 1; }
        std::uint32_t partner() const { return control >> 16 & 15; }
    };
    const PointRegisters &seen(const Point &point) const { return point.writer == view ? point.written : point; }
    PointRegisters &write(Point &point)
    {
        point.writer = view;
        return point.written;
    }
    // Numbers of registers for trace tools, the first of each kind. Add the number of the breakpoint or watchpoint, or the index in
    // tracedWords.
    enum TracedRegister : std::uint32_t { BreakpointValue = 0x180, BreakpointControl = 0x190, WatchpointValue = 0x1A0, WatchpointControl = 0x1B0, VectorCatches = 0x1C0, Status, FirstWord,
                                          UpperBreakpointValue = 0x1D0, UpperWatchpointValue = 0x1E0 };
    struct TracedWord {
        const char *name, *nameBefore8; // null where it doesn't exist
        std::uint32_t (*read)(const V8DebugBackend &debug);
    };
    static const TracedWord tracedWords[10];
    using TracedValues = std::array<std::uint32_t, std::extent_v<decltype(tracedWords)>>;
    TracedValues readTracedWords() const;
    TracedValues reportedWords{};
    void reportRegister(std::uint32_t reg, std::uint64_t value) const;
    void reportChange(const PointRegisters &before, const PointRegisters &now, std::uint32_t value, std::uint32_t upperValue, std::uint32_t control) const;
    void reportChanges();
    void reportStatus(); // separate from the others, as software can change it often
    std::uint32_t reportedStatus = 0;
    // The levels and security states that a point is for, as its control register selects them.
    struct StateSelection;

    // --- Who may be debugged
    bool isAArch32Kernel() const; // a kernel in AArch32, or its applications
    bool isSecure() const;        // false where there is only one security state
    std::uint32_t exceptionLevel() const; // Secure modes of an AArch32 EL3 count as EL1
    std::uint32_t targetLevel() const;    // the one that takes debug exceptions
    bool isRoutedToEL2() const;
    bool isKernelDebugEnabled() const;
    bool isEnabledFrom(std::uint32_t level) const;
    bool canControlReset(bool isExternal) const { return isOfVersion70() || (isReachable() && !(isExternal && osLocked)); }
    struct LateWrite {
        enum Effect : std::uint8_t { OsLock, SoftwareControl, DebuggerControl, Receipt, Transmission, PowerDown, Breakpoint, Watchpoint, VectorCatch, Triggers, effects };
        Effect effect;
        std::uint32_t number = 0; // of the breakpoint or watchpoint
        PointRegisters registers{};
    };
    // Carries the write out now or, if isDelayed, at the next context synchronization.
    void takeEffect(bool isDelayed, const LateWrite &write);
    void carryOut(const LateWrite &write);
    void completeWrites();
    void serializeWrites(cp::SerializationInterface &serializer);
    void serializeRequests(cp::SerializationInterface &serializer);
    // Updates the channel's flags when the core has read or written a word: at once while it is halted, otherwise as late as other writes.
    void transfer(LateWrite::Effect effect);
    void setClassicStatus(std::uint64_t value);
    bool hasOneState() const; // a single security state; only before version 8
    bool isSecureInvasiveEnabled() const { return authentication.invasive && (authentication.secureInvasive || hasOneState()); }
    bool isEveryStateOpen() const;
    bool isSecureWatched() const;
    bool hasHypEnables() const;
    bool isHypOpen() const { return authentication.invasive && authentication.hypInvasive; }
    bool isInHyp() const;
    bool isNonSecureWatched() const;
    bool isHypWatched() const;
    bool isHaltingAllowed() const; // in the current state
    bool isHaltingEnabled() const; // for events that software can take itself
    bool isPointEnabled() const { return isHaltingEnabled() || areDebugExceptionsEnabled(); }
    // A breakpoint or a watchpoint matches: the core halts, or software takes an exception.
    void reportPoint(DebugEvent event, std::uint32_t number);

    // --- Halting
    void noteHaltRequest();
    std::optional<DebugEvent> findHaltRequest() const;
    void halt(DebugEvent event);
    void restart();
    void warnOfUnclearedStatus() const;
    void execute(std::uint32_t instruction);
    void fail(std::uint32_t reasons);
    void transferWord(bool isStore);
    void updateChannelSignals();
    void setPowerControl(std::uint32_t value);
    void requestReset();
    bool isHoldWanted() const; // a debugger holds the core in its next reset
    void updateHold(bool wasWanted);
    void noteReset(bool powerOn);
    void forgetSettings();
    void clearRegisters();
    bool hasForgotten = false; // the core has yet to start after a reset whose effect on the settings is already complete
    bool isExceptionCaught(bool onEntry, bool onReturn) const;
    bool isLevelCaught() const;
    bool isStepDue() const;

    // --- Breakpoints, watchpoints and vectors
    std::uint32_t breakpointType(std::uint32_t number) const; // only types that this core supports
    bool isAddressMismatch(std::uint32_t number) const;
    bool matchesState(const Point &point, std::uint32_t level, bool isBreakpoint) const;
    static std::uint32_t bytesOf(const Point &breakpoint) { return breakpoint.control >> 5 & 15; } // the bytes that it selects in a word
    bool isT32() const;
    bool selectsBytes(const Point &breakpoint, std::uint64_t place) const;
    bool matchesAddress(std::uint32_t number) const;
    std::uint64_t extendAddress(std::uint64_t value) const;
    std::uint64_t differenceOf(const Point &point, std::uint64_t address) const; // only the bits that are compared
    bool matchesContext(std::uint32_t number) const;
    bool matchesPartner(const Point &point) const;
    // Plants the checks that the breakpoint needs into translated code, or takes them out.
    void install(std::uint32_t number);
    void setBreakpoint(std::uint32_t number, const PointRegisters &registers);
    void setWatchpoint(std::uint32_t number, const PointRegisters &registers);
    void catchVectors(std::uint32_t vectors);
    bool isOfAddress(std::uint32_t number) const;
    bool isHere(std::uint32_t number) const;
    bool matchesBreakpoint(std::uint32_t number);
    bool isHiddenByVector() const; // a breakpoint at the PC, by a vector catch there
    bool isHiddenByBreakpoint();   // a vector catch at the PC, by a breakpoint there
    bool covers(const Point &watchpoint, std::uint64_t byte) const;
    void noteWatchedAddress(std::uint64_t address);
    // Warn of settings that the architecture leaves unpredictable.
    void warnOfState(const Point &point, bool isBreakpoint) const;
    void warnOfWatchpoint(const Point &watchpoint) const;
    void warnOfOldPoint(std::uint64_t written, std::uint32_t number, bool isBreakpoint) const; // before version 8
    std::uint32_t withPartner(std::uint32_t control, bool isOfBreakpoint) const;
    bool isCaughtForEver(std::uint32_t vector) const; // the abort that reports the catch would be caught, too
    bool isVectorCaught(std::uint32_t offset, std::uint32_t firstBit) const;
    std::optional<std::uint32_t> findCaughtVector() const; // the vector at the PC, as four times the number of its bit in DBGVCR
    void reportVector(std::uint32_t vector) { events.fire(3, vector); }

    CoreStateRuvel &core;
    const DebugFeatures &features;
    std::uint32_t monitorControl = 0; // MDSCR; with the method of entry, which AArch32 sees
    // Bits written to MDSCR that have no effect yet. Only the writer, software or the debugger, already reads them.
    struct WaitingBits {
        std::uint32_t value = 0, mask = 0;

        std::uint32_t shownIn(std::uint32_t present) const { return (present & ~mask) | (value & mask); }
        void add(std::uint64_t written, std::uint32_t bits)
        {
            value = (value & ~bits) | (static_cast<std::uint32_t>(written) & bits);
            mask |= bits;
        }
        void apply(std::uint32_t &present, std::uint32_t bits = ~0u)
        {
            present = (present & ~(mask & bits)) | (value & mask & bits);
            mask &= ~bits;
        }
    } softwareControl, debuggerControl;
    std::vector<LateWrite> lateWrites;
    std::uint32_t claimTags = 0;
    std::uint32_t channelInterrupts = 0, exceptionCatch = 0, osDoubleLock = 0, powerControl = 0;
    bool staysPowered = false; // the core keeps its power: the bit of powerControl that is in effect
    bool isPowerWanted = false; // by a debugger, in the ROM table
    bool isInDebugReset = false;
    std::uint32_t vectorCatch = 0, caughtVectors = 0; // DBGVCR, and what has taken effect of it
    bool osLocked = true;
    struct {
        bool invasive = false, secureInvasive = false, nonInvasive = false, secureNonInvasive = false, realm = false, root = false,
             hypInvasive = false, hypNonInvasive = false;
    } authentication; // input signals

    // The first four as in EDECR and EDESR
    enum EventBits : std::uint32_t { OsUnlock = 1, Reset = 2, HaltingStep = 4, Exception = 8, Request = 16, InputRequest = 32 };
    enum TransferBits : std::uint32_t { // of EDSCR, for the debugger alone
        InstructionOverrun = 1u << 28,
        HasAdvanced = 1u << 25,
        AcceptsInstruction = 1u << 24,
        MemoryAccess = 1u << 20, // the channel transfers words to and from memory
        SecureDebugDisabled = 1u << 16,
        HypDebugDisabled = 1u << 15,
    };
    static constexpr std::uint32_t running = 2; // the haltStatus of a running core; that of a halted core tells the reason
    std::uint32_t haltStatus = running, transferStatus = HasAdvanced;
    std::uint32_t eventControl = 0, pendingEvents = 0;
    std::uint32_t powerStatus = 0; // sticky bits of EDPRSR
    bool knowsReset = false;       // powerStatus already shows the reset that the core is in
    std::uint64_t watchedAddress = 0;
    bool haltRequested = false, restartInput = false, restartRequested = false;
    std::optional<DebugEvent> reportedEvent;  // by the current instruction
    std::deque<std::uint32_t> instructions;   // that the core is to execute
    std::uint64_t romAddress, nextRomAddress;
    trace_source_t<std::uint8_t, std::uint32_t> events;
    trace_source_t<> ignoredResetRequest;
    trace_source_t<bool> powerChanges;
    std::array<Point, maxBreakpoints> breakpoints, watchpoints;
    std::optional<std::uint32_t> vectorPoint; // the breakpoint that checks all instructions for caught vectors
    std::vector<std::unique_ptr<SystemRegisterAccessControl>> ownRules;
};
