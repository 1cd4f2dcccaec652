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

// The debug logic of a 64-bit core. The core's own software uses breakpoints, watchpoints, software steps and vector catches,
// the locks that an operating system holds while it saves these registers, and a channel to a debugger. An external debugger
// can halt the core, have it execute instructions, and use the same breakpoints; what it sees is in Debug/External.
class V8DebugBackend final : public CoreUnit {
public:
    static constexpr std::uint32_t maxBreakpoints = 16;

    explicit V8DebugBackend(CoreStateRuvel &core);

    void reset(bool powerOn) override;
    // An input of the platform: what debuggers have set is cleared when it is asserted, and again when it is released. Answers
    // whether it was.
    bool setDebugReset(bool isAsserted);
    void defineRegisters(const RegisterUnits &units) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // Whether debug exceptions may be taken from where the core is; those of BRK always are. Steps need no permission of
    // their own, but a handler in AArch64.
    enum Kind { Points, Steps };
    bool areDebugExceptionsEnabled(Kind kind = Points) const;
    // Software runs single instructions of the present level.
    bool isSoftwareStepEnabled() const { return monitorControl & 1 && areDebugExceptionsEnabled(Steps); }
    bool hasWatchpoints();
    bool hasWatchpointIn(std::uint64_t address, std::uint32_t log2Size); // the aligned block around it
    // Of an access that is watched, the address becomes the one to report.
    bool matchesWatchpoint(std::uint64_t &address, std::uint32_t size, bool isWrite, std::uint32_t accessLevel);
    // An AArch32 exception has been taken to this place in a table of vectors: its handler is to be debugged first.
    bool catchesVector(std::uint32_t vectorOffset);
    // Why the core takes a debug exception, for its handler.
    void setMethodOfEntry(DebugEvent event);

    void powerChanged(bool isOn);
    // A reset has begun or ended. The core's registers follow when it runs.
    void resetChanged(bool powerOn);
    // A power-on reset is over, but a debugger keeps the core from starting.
    void heldAfterPowerOn();

    // --- What the platform says, and hears
    enum class Input { Enable, SecureEnable, NonInvasiveEnable, SecureNonInvasiveEnable, RealmEnable, RootEnable, HaltRequest, RestartRequest,
                       HypEnable, HypNonInvasiveEnable, // of real-time cores without AArch64
                       OutsideAccess, SoftwareAccess }; // before version 8: the bus is an external debugger's, and software may use it
    void setInput(Input input, bool asserted);
    struct {
        kq::Signal halted, channelInterrupt, received, sent; // "dbgack", "commirq", "commrx", "commtx"
        kq::Signal noPowerDown, powerUpRequest;              // "dbgnopwrdwn", "dbgpwrupreq"
    } ports;
    struct Options {
        bool isOverPowerDown = false; // debuggers ask for power by the table of debug units, and for catches by the cross triggers
        bool ignoresResetRequests = false;
        std::uint32_t instructionBuffer = 0; // how many a debugger can send ahead of the core
        std::uint64_t unknownAddress = 0; // that breakpoints and watchpoints have after a reset of the debug logic
        bool hasViewOfEachState = true; // what one writes on the bus is old to the other until the next context synchronization
        bool hasLargeAddresses = false; // of 52 bits
        bool closedTrapsComeFirst = false; // to an EL3 that the debugger can't enter: the access is UNDEFINED, wherever else it would trap
    } options;
    void setRomAddress(std::uint64_t address); // for the next reset of a debugger's settings
    void requestPower(bool isWanted);          // by the table of debug units
    // Of the cross triggers, which want to hear when the core synchronizes.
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
    // Whether the core is to stop behind each instruction.
    bool isHaltingStepActive() const { return eventControl & HaltingStep && isHaltingAllowed(); }
    void stepDone();
    // Between two instructions: halts the core if somebody wants that, and answers whether it did.
    bool takeHaltRequest();
    // What a halted core does instead of running a turn. False when it isn't halted.
    bool serveDebugger();
    // Reports an event of the current instruction. False when it doesn't halt the core; otherwise the core will halt there, and
    // takes no exception.
    bool haltsFor(DebugEvent event);
    bool isAboutToHalt() const { return reportedEvent.has_value(); }
    bool masksInterrupts(std::uint32_t level); // of those that go to this level
    // The debugger may not enter the Secure state.
    bool isSecureStateClosed() const { return transferStatus & SecureDebugDisabled; }
    bool isClosedToDebugger(std::uint32_t level) const { return level == 3 ? isSecureStateClosed() : level == 2 && transferStatus & HypDebugDisabled; }
    // An instruction of the debugger has raised an exception.
    void instructionFailed(bool isUndefined);
    // The core has got to its exception level by an exception or a return. Told only while somebody catches that.
    bool catchesExceptions = false;
    void levelEntered(bool byReturn);
    bool isHalted() const { return haltStatus != running; }
    void requestHalt(); // by a debugger's register, where there is one for that
    bool isExecuting() const { return !instructions.empty(); } // what a debugger has sent
    // Software of the core touches breakpoints or watchpoints.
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
    std::uint32_t getEDPRCR() const;
    void setEDPRCR(std::uint64_t value);
    std::uint64_t getEDWAR() const { return watchedAddress; }
    // None of those that the core has can be used without its power, and most not while the operating system has locked them.
    // Breakpoints, watchpoints and monitors are only for those who may debug or watch the core, and EL3 can keep debuggers of some
    // security states from them. The states are counted as buses do.
    bool isReachable() const { return isPowered() && !isDoubleLocked(); }
    bool isUnlocked() const { return !osLocked && isReachable(); }
    enum class Unit { Points, Monitors };
    bool isOpenTo(Unit unit, std::uint32_t securityState) const; // apart from locks
    void noteRefusedAccess() { powerStatus |= 1 << 8; }
    bool maySampleProgramCounter() const;
    // Version 8.1 alone lets debuggers choose what else is sampled with it.
    bool hasExtendedSamples() const;
    bool choosesExtendedSamples() const;
    bool hasSampled = false; // since the last reset
    using MappedAccess = trace_source_t<std::uint64_t, std::uint8_t, bool, std::uint32_t, bool, std::uint8_t, trace_fixed_length_string<64>>;
    MappedAccess mappedWrites, mappedReads;
    // Whether software gets its trace, although a debugger can override the filters that software has set.
    bool isSelfHostedTraceEnabled() const;

    // --- Registers
    // Software has enabled steps, but not synchronized that.
    bool areStepsPostponed() const { return ~monitorControl & getMDSCR() & 1; }
    std::uint32_t getMDSCR() const;
    void setMDSCR(std::uint64_t value);
    // As AArch32 sees them: the first for applications, which can't write it.
    std::uint32_t getDBGDSCRint() const;
    std::uint32_t getDBGDSCRext() const;
    void writeSharedControl(std::uint32_t value, std::uint32_t bits); // of it, by a debugger
    // Before version 8, it also says how a debugger gives words and instructions, and what it keeps from the program.
    static constexpr std::uint32_t ofDebuggers = 0x00302C00;
    std::uint32_t debuggersStatus = 0;
    static constexpr std::uint32_t LastCompleted = 1 << 24;
    std::uint32_t lastSeen = LastCompleted; // the flags of the channel, as debuggers have last read them
    void writeDBGDRCR(std::uint64_t commands); // from then, too
    void writeOSLAR(std::uint64_t value);
    void lock(bool isLocked);
    void writeDBGOSLAR(std::uint64_t value) { writeOSLAR(value == 0xC5ACCE55); }
    bool isLocked() const { return osLocked; }
    bool isDoubleLocked() const;
    bool isPowered() const;
    bool isOpenToSoftware = true, isUsedFromOutside = false; // as the platform says; before version 8
    std::uint32_t getOSLSR() const; // also tells how the registers can be saved
    DebugStateSaver saver{*this};
    // The first version 7 keeps everybody from most registers while they are locked, and after a loss of power until somebody has
    // read that it happened.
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

    // Writes that wait for a context synchronization are read back where they were made: elsewhere the old values still are.
    enum class View : std::uint8_t { Software, Bus, NonSecureBus };
    View view = View::Software; // of whoever accesses the registers now

    std::uint64_t getDBGBVR(std::uint32_t number) const { return seen(breakpoints[number]).value; }
    void setDBGBVR(std::uint64_t value, std::uint32_t number);
    std::uint32_t getDBGBCR(std::uint32_t number) const { return seen(breakpoints[number]).control; }
    void setDBGBCR(std::uint64_t value, std::uint32_t number);

    std::uint64_t getDBGWVR(std::uint32_t number) const { return seen(watchpoints[number]).value; }
    void setDBGWVR(std::uint64_t value, std::uint32_t number);
    std::uint32_t getDBGWCR(std::uint32_t number) const { return seen(watchpoints[number]).control; }
    void setDBGWCR(std::uint64_t value, std::uint32_t number);

    // The channel: what the core receives, and what it sends. A flag of MDSCR says which of them is full.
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

    // EL0 may not use the channel (MDSCR.TDCC); and an external debugger wants to see who touches breakpoints (EDSCR.TDA).
    const std::unique_ptr<SystemRegisterAccessControl> userChannelTrap, softwareAccessTrap;
    // The rule as it holds for registers that belong to the channel but don't carry its data.
    SystemRegisterAccessControl *ruleOfChannel(SystemRegisterAccessControl *rule);
    // One for registers that are UNDEFINED at times.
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
        std::vector<std::uint32_t> installed{}; // their numbers among all breakpoints of the core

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
    // For trace tools, by the numbers that they know registers by: from there on for each breakpoint or watchpoint, or for the
    // words below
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
    void reportStatus(); // which software can change often
    std::uint32_t reportedStatus = 0;
    // The levels and security states that a point is for, as its control register selects them.
    struct StateSelection;

    // --- Who may be debugged
    bool isAArch32Kernel() const; // AArch32 code that isn't below a kernel or a hypervisor of AArch64
    bool isSecure() const;        // where that differs from Non-secure
    std::uint32_t exceptionLevel() const; // Secure modes of an AArch32 EL3 count as EL1
    std::uint32_t targetLevel() const;    // that takes debug exceptions
    bool isRoutedToEL2() const;
    bool isKernelDebugEnabled() const;
    bool isEnabledFrom(std::uint32_t level) const;
    bool canControlReset() const { return isOfVersion70() || (!osLocked && !isDoubleLocked() && isPowered()); } // from outside
    struct LateWrite {
        enum Effect : std::uint8_t { OsLock, SoftwareControl, DebuggerControl, Receipt, Transmission, PowerDown, Breakpoint, Watchpoint, VectorCatch, Triggers, effects };
        Effect effect;
        std::uint32_t number = 0; // of the breakpoint or watchpoint
        PointRegisters registers{};
    };
    // Now, or at the next context synchronization.
    void takeEffect(bool isDelayed, const LateWrite &write);
    void carryOut(const LateWrite &write);
    void completeWrites();
    void serializeWrites(cp::SerializationInterface &serializer);
    void serializeRequests(cp::SerializationInterface &serializer);
    // While the core runs, its transfers are seen by a debugger as late as other writes.
    void transfer(LateWrite::Effect effect);
    void setClassicStatus(std::uint64_t value);
    bool hasOneState() const; // of security, before version 8
    bool isSecureInvasiveEnabled() const { return authentication.invasive && (authentication.secureInvasive || hasOneState()); }
    bool isEveryStateOpen() const;
    bool isSecureWatched() const;
    bool hasHypEnables() const;
    bool isHypOpen() const { return authentication.invasive && authentication.hypInvasive; }
    bool isInHyp() const;
    bool isNonSecureWatched() const;
    bool isHaltingAllowed() const; // in the present state
    bool isHaltingEnabled() const; // for events that software can take itself
    bool isPointEnabled() const { return isHaltingEnabled() || areDebugExceptionsEnabled(); }
    // A breakpoint or a watchpoint matches: the core halts, or software takes an exception.
    void reportPoint(DebugEvent event, std::uint32_t number);

    // --- Halting
    void noteHaltRequest();
    std::optional<DebugEvent> findHaltRequest() const;
    void halt(DebugEvent event);
    void restart();
    void tellWhatIsLeft() const;
    void execute(std::uint32_t instruction);
    void fail(std::uint32_t reasons);
    void transferWord(bool isStore);
    void updateChannelSignals();
    void setPowerControl(std::uint32_t value);
    void requestReset();
    bool isHoldWanted() const; // of the core, in its next reset
    void updateHold(bool wasWanted);
    void noteReset(bool powerOn);
    void forgetSettings();
    void clearRegisters();
    bool hasForgotten = false; // all that the reset from which the core has yet to start was to clear
    bool isExceptionCaught(bool onEntry, bool onReturn) const;
    bool isLevelCaught() const;
    bool isStepDue() const;

    // --- Breakpoints, watchpoints and vectors
    std::uint32_t breakpointType(std::uint32_t number) const; // of those that this core has
    bool isAddressMismatch(std::uint32_t number) const;
    bool matchesState(const Point &point, std::uint32_t level, bool isBreakpoint) const;
    static std::uint32_t bytesOf(const Point &breakpoint) { return breakpoint.control >> 5 & 15; } // that it selects in a word
    bool isT32() const;
    bool selectsBytes(const Point &breakpoint, std::uint64_t place) const;
    bool matchesAddress(std::uint32_t number) const;
    std::uint64_t extendAddress(std::uint64_t value) const;
    std::uint64_t differenceOf(const Point &point, std::uint64_t address) const; // in bits that count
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
    bool isHiddenByVector() const;
    bool isHiddenByBreakpoint();
    bool covers(const Point &watchpoint, std::uint64_t byte) const;
    void noteWatchedAddress(std::uint64_t address);
    // What the architecture leaves open of such settings
    void warnOfState(const Point &point, bool isBreakpoint) const;
    void warnOfWatchpoint(const Point &watchpoint) const;
    void warnOfOldPoint(std::uint64_t written, std::uint32_t number, bool isBreakpoint) const; // before version 8
    std::uint32_t withPartner(std::uint32_t control, bool isOfBreakpoint) const;
    bool isCaughtForEver(std::uint32_t vector) const;
    bool isVectorCaught(std::uint32_t offset, std::uint32_t firstBit) const;
    std::optional<std::uint32_t> findCaughtVector() const; // where the core is: its bit of DBGVCR, times 4
    void reportVector(std::uint32_t vector) { events.fire(3, vector); }

    CoreStateRuvel &core;
    const DebugFeatures &features;
    std::uint32_t monitorControl = 0; // MDSCR; with the method of entry, which AArch32 sees
    // Bits that have been written to it and have no effect yet: who wrote them reads them back.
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
    bool staysPowered = false; // what has taken effect of the latter
    bool isPowerWanted = false; // by the table of debug units
    bool isInDebugReset = false;
    std::uint32_t vectorCatch = 0, caughtVectors = 0; // DBGVCR, and what has taken effect of it
    bool osLocked = true;
    struct {
        bool invasive = false, secureInvasive = false, nonInvasive = false, secureNonInvasive = false, realm = false, root = false,
             hypInvasive = false, hypNonInvasive = false;
    } authentication; // input signals

    enum EventBits : std::uint32_t { OsUnlock = 1, Reset = 2, HaltingStep = 4, Exception = 8, Request = 16, InputRequest = 32 }; // of EDECR and EDESR, but for the last ones
    enum TransferBits : std::uint32_t { // of EDSCR, for the debugger alone
        InstructionOverrun = 1u << 28,
        HasAdvanced = 1u << 25,
        AcceptsInstruction = 1u << 24,
        MemoryAccess = 1u << 20, // the channel leads to memory
        SecureDebugDisabled = 1u << 16,
        HypDebugDisabled = 1u << 15,
    };
    static constexpr std::uint32_t running = 2; // otherwise the reason why the core has halted
    std::uint32_t haltStatus = running, transferStatus = HasAdvanced;
    std::uint32_t eventControl = 0, pendingEvents = 0;
    std::uint32_t powerStatus = 0; // sticky bits of EDPRSR
    bool knowsReset = false;       // they show the one that the core is in
    std::uint64_t watchedAddress = 0;
    bool haltRequested = false, restartInput = false, restartRequested = false;
    std::optional<DebugEvent> reportedEvent;  // by the current instruction
    std::deque<std::uint32_t> instructions;   // that the core is to execute
    std::uint64_t romAddress, nextRomAddress;
    trace_source_t<std::uint8_t, std::uint32_t> events;
    trace_source_t<> ignoredResetRequest;
    trace_source_t<bool> powerChanges;
    std::array<Point, maxBreakpoints> breakpoints, watchpoints;
    std::optional<std::uint32_t> vectorPoint; // checks all instructions for those at vectors
    std::vector<std::unique_ptr<SystemRegisterAccessControl>> ownRules;
};
