#pragma once

#include "Core/State/CoreState.h"
#include "Core/StateAR/BankedRegisters.h"
#include "Core/StateAR/RegistersOfEachReset.h"
#include "Core/StateAR/SplitRegister.h"
#include "Features/ControlRegisterBits.h"
#include "Features/ControlRegisterResets.h"

#include <memory>

struct FaultInfo;

// Input signals of a core.
enum class CoreSignal : std::uint32_t {
    Fiq,
    Irq,
    VirtualFiq,
    VirtualIrq,
    NmiFiq,
    NmiIrq,
    NmiVirtualFiq,
    NmiVirtualIrq,
    Reset,
    SystemError,
    VirtualSystemError,
    Abort, // asynchronous external abort
    Debug, // external debug request
    Halt,
    OsUnlockCatch,
    PowerOnReset,
    SystemPowerOnReset,
    DebugReset,
    ResetHold,
    InterruptMask, // FIQ and IRQ count as masked
    Cp15SDisable,
    Cp15SDisable2,
};

// Where an exception is taken.
struct ExceptionRoute {
    std::uint32_t level; // 1 to 3
    // To EL2 or EL3 from below because a control says so: AArch32 then uses the Hyp trap vector or Monitor mode.
    bool routed = false;
    bool syndromeSuppressed = false; // AArch32 Hyp mode gets a syndrome that only tells the instruction's length
};

// One that probably leads nowhere: to where it was raised, or to vectors at 0, which nobody has set.
struct StrayException {
    std::uint64_t pc, handler;
    std::uint32_t vectorOffset;
    bool isAArch64; // the handler
};

class CoreErrorRecords;
// State of a core with exception levels: the registers that steer the core itself, the AArch32 processor modes, the
// signals that wait, and where each exception goes.
//
// Registers with an AArch64 and an AArch32 name are held once. Writes with wide consequences are stored at once and
// applied at the next synchronisation point.
class CoreStateAR : public CoreState, public RegistersOfEachReset {
public:
    CoreStateAR(std::string instanceName, const CoreFeatures &features);
    ~CoreStateAR() override;

    void registerTraceSources() override;

    // --- Security state and exception levels
    // Level 3 is always Secure; on leaving it the Secure configuration decides. Interrupts are to be routed anew then, once
    // the new masks are known too.
    void setSecurityState(bool nonSecure, std::uint32_t level);
    std::uint32_t levelOfMode(std::uint32_t mode) const;
    bool isSecureEL2Enabled() const;
    bool isEL2EnabledIn(bool nonSecure) const;
    // Below EL3, and distinct from Non-secure
    bool isRealm() const { return hasBit(scr, Scr::NSE) && hasBit(scr, Scr::NS); }
    // False while SCR_EL3 says nothing sensible about the levels below.
    bool isWorldChosen() const { return !hasBit(scr, Scr::NSE) || hasBit(scr, Scr::NS); }
    bool isEL2Enabled() const { return isEL2EnabledIn(nonSecure); }
    // The core runs below EL2, and EL2 is there for the current security state.
    bool isBelowEnabledEL2() const { return currentLevelByte < 2 && isEL2Enabled(); }
    bool isTgeSet() const { return hasBit(hcr.applied, Hcr::TGE); }
    bool isEL3AArch64() const { return el3IsAArch64; }
    // The core takes a debug exception before its next instruction, which is that of a vector.
    void catchVector()
    {
        vectorCatchPending = true;
        runFlags |= RunFlag::PendingWork;
    }

    // --- System control registers
    enum Bank : std::uint32_t { SecureBank, NonSecureBank, HypBank }; // EL3, EL1 and EL2 in AArch64
    static constexpr std::uint32_t levelOfBank(std::uint32_t bank) { return bank == SecureBank ? 3 : bank; }
    // DFAR and IFAR: Secure state shares those of Hyp mode.
    SplitRegister &faultAddresses(std::uint32_t bank) { return far[bank == SecureBank ? 2 : 1]; }
    void writeFaultAddresses(std::uint64_t value, std::uint32_t bank) { faultAddresses(bank) = value; }
    // The AArch32 write. What isn't banked changes in both copies, and Non-secure code can't change it.
    void writeSCTLR(std::uint32_t value, std::uint32_t bank);
    std::uint32_t readSCTLR(std::uint32_t bank) const { return sctlr[bank].low; }
    void writeHSCTLR(std::uint64_t value);
    std::uint64_t readHSCTLR() const { return sctlr[HypBank]; }
    // Makes the register of the current regime the one in effect, with all that follows.
    virtual void updateCurrentSCTLR() = 0;
    // The same after a change of level or security state alone, with what decides about floating point.
    virtual void enterLevel() = 0;

    SplitRegister sctlr[3];
    SplitRegister currentSctlr; // in effect

    // --- Hypervisor and Secure configuration
    void writeHCR(std::uint64_t value);
    void writeHDCR(std::uint64_t value);
    void writeHCPTR(std::uint32_t value);
    std::uint32_t readHCPTR() const;
    void writeKXECR(std::uint32_t value) { kestrixConfiguration = value & 1; }
    void writeKXEHBR(std::uint32_t value) { kestrixHandlers = value & ~3u; }
    std::uint32_t isBranchToJTrapped();
    virtual bool isBarrierComplete() const { return true; } // what a DSB waits for
    void writeSCR(std::uint64_t value);
    // VCR and VIR of cores without Hyp mode: the monitor takes interrupts for Non-secure software, and gives it others.
    void writeMaskOverrides(std::uint32_t value);
    void writeMonitorsInterrupts(std::uint32_t value);

    PostponedRegister hcr;   // HCR_EL2; HCR and HCR2
    PostponedRegister hdcr;  // MDCR_EL2, HDCR
    PostponedRegister hcptr; // CPTR_EL2, HCPTR

    // --- Vector bases of AArch32
    std::uint32_t readVBAR(std::uint32_t bank) const { return vbar[bank].low; }
    void writeVBAR(std::uint32_t value, std::uint32_t bank);
    void writeMVBAR(std::uint32_t value);

    std::uint32_t mvbar = 0;
    // Where SCTLR.VE is set: asks an interrupt controller for the handler of an IRQ. Empty for most cores.
    std::function<std::uint32_t()> askForHandler;
    // For a host that wants to say why its guest has failed. Empty for most.
    std::function<void(const StrayException &)> strayExceptionTaken;
    // Of the handler in the table that a mode uses.
    std::uint32_t vectorAddress(std::uint32_t mode, std::uint32_t offset) const;

    // --- Identification
    // As seen from the current level: a hypervisor can give others to those below it.
    std::uint32_t readMidr() const;
    std::uint64_t readMpidr() const;

    std::uint64_t mpidr = 0;
    std::uint64_t vmpidr = 0;
    std::uint32_t vpidr = 0;

    // --- AArch32 program status and registers
    static constexpr unsigned bigEndianCodeBit = 31;
    static constexpr unsigned nonMaskableFiqBit = 27; // of SCTLR: software can't mask FIQs
    std::uint32_t getCPSR() const;
    // Checks a new mode first. False when it was refused: the rest is written, and the illegal-state bit set.
    bool writeCPSR(std::uint32_t value, std::uint32_t mask);
    virtual void writeCPSRMasked(std::uint32_t value, std::uint32_t mask) = 0;
    virtual bool isModeChangeAllowed(std::uint32_t cpsr);
    void reportRegister(unsigned number, std::uint32_t before) override;
    bool isModeImplemented(std::uint32_t mode) const { return banked.isModeValid(mode); }
    void setItState(std::uint32_t cpsr);
    // The next instruction takes an Illegal Execution state exception.
    void setIllegalState(bool on);
    void setDataEndianness(bool big);

    // Instructions that read and write status, also that of other modes, by the selector of their operations.
    std::uint32_t isBankedRegisterAllowed(std::uint32_t selector);
    void refuseBankedRegister(std::uint32_t selector, std::uint32_t instructionSize);
    // What the destination holds at present, it may keep.
    std::uint32_t readStatusRegister(std::uint32_t selector, std::uint32_t present);
    void writeStatusRegister(std::uint32_t value, std::uint32_t selector);
    void changeProcessorState(std::uint32_t value, std::uint32_t mask);

    // Exception returns of AArch32, and the state that they need in memory.
    void exceptionReturn32(std::uint32_t address);
    void exceptionReturn32To(std::uint32_t address, std::uint32_t status);
    // SRS: the words to store, and the stack pointer of the mode; 0 when that can't be used now.
    std::uint32_t beginReturnState(std::uint32_t mode, std::uint32_t *words);
    void writeStackPointerOfMode(std::uint32_t value, std::uint32_t mode);
    bool hasSpsr() const { return getCurrentMode() != UserMode && getCurrentMode() != SystemMode; }

    BankedRegisters banked;
    // Of any mode, and tells trace tools.
    void writeBanked(RegisterRecord &record, std::uint32_t value);

    // Instructions that load or store registers of User mode from another mode. Each register of the list, where bit n stands
    // for Rn, has a word in the transfer buffer.
    void readUserRegisters(std::uint32_t list);
    void writeUserRegisters(std::uint32_t list);
    // What they do in a mode that uses the same registers, or has no status to return to.
    enum TransferOutcome : std::uint32_t { TransferAllowed, TransferUndefined, TransferSkipped };
    std::uint32_t userRegisterOutcome(std::uint32_t isReturn);

    // --- Input signals
    // Sampled by reset().
    struct ResetInputs {
        bool highVectors, kestoExceptions, bigEndianExceptions, noCryptography, nonMaskableFiq, bigEndianCode;
    } resetInputs{};
    void signalAsserted(CoreSignal signal) { drive(signal, true); }
    void signalReleased(CoreSignal signal) { drive(signal, false); }
    // A test bench keeps an input at a level, whatever drives it, until it lets go of that level.
    void forceSignal(CoreSignal signal, bool level, bool isForced);
    // An input that is ignored stays as it is.
    void ignoreSignal(CoreSignal signal, bool isIgnored);
    // Past all that
    void setSignal(CoreSignal signal, bool asserted);
    void signalAsyncAbort() override;
    CoreErrorRecords *errorRecords = nullptr; // null without any
    bool anyResetAsserted() const;
    // FIQ, virtual FIQ, IRQ and virtual IRQ, in the lowest bits
    bool isHeldInPowerOnReset() const { return inputs.powerOnReset || inputs.systemPowerOnReset; }
    std::uint32_t getInterruptInputs() const { return inputs.fiq | inputs.virtualFiq << 1 | inputs.irq << 2 | inputs.virtualIrq << 3; }

    // --- Running and waiting
    bool treatsWfiAsNop = false, treatsWfeAsNop = false;
    enum class WfeChoice : std::uint8_t { Usual, NeverWaits, AlwaysWaits } wfeChoice = WfeChoice::Usual; // of a test bench
    bool runUntilStop() override;
    // Gives registers their first values, unless a reset is still asserted. Otherwise a core does so when it next runs.
    void leaveReset();
    bool isHeldInReset() const { return resetPending; }
    bool takePendingEvent() override;
    std::uint32_t executeWFI() override;
    std::uint32_t executeWFE() override;

    // --- Exceptions that an instruction raises
    void raiseUndefinedInstruction(std::uint32_t) override { raiseUndefined(0); }
    std::uint32_t trapsDivisionByZero() override;
    void raiseDivideByZero(std::uint32_t size) override { raiseUndefinedInstruction(size); }
    void raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseHypervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    std::uint32_t isSecureMonitorCallTrapped();
    void raiseSecureMonitorCall(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseTrapToLevel(std::uint32_t level, std::uint32_t syndrome) override;
    void raiseWaitTrap(std::uint32_t returnOffset, std::uint32_t syndrome);
    void raiseIllegalState(std::uint32_t returnOffset) override;
    enum CallType : std::uint8_t { SupervisorCall, HypervisorCall, SecureMonitorCall };
    void traceCall(CallType type, std::uint32_t syndrome) const;
    void raiseCoprocessorTrap(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseDataAbort(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raisePrefetchAbort() override;

protected:
    void reportStrayException(const StrayException &exception) const
    {
        if ((exception.handler == exception.pc || exception.handler == exception.vectorOffset) && strayExceptionTaken)
            strayExceptionTaken(exception);
    }
    std::uint32_t getTracedStatus() const override { return getCPSR(); }
    bool isHvcUndefined() const;
    void skipCall(std::uint32_t size); // one that does nothing
    bool isSmcUndefined() const;
    void raiseUndefined(std::uint32_t syndrome);

    // --- Where exceptions go
    ExceptionRoute routeUndefined() const;
    ExceptionRoute routeToLevel(std::uint32_t level) const;
    ExceptionRoute routeWaitTrap(bool isWfe) const;
    ExceptionRoute routeSupervisorCall() const;
    ExceptionRoute routeHypervisorCall() const;
    ExceptionRoute routeAbort(const FaultInfo &fault) const;
    void recordError(const FaultInfo &fault);
    // EL3 gets them as an exception of their own; others go where aborts do.
    bool isGranuleException(const FaultInfo &fault) const;
    // Of a physical interrupt or asynchronous abort, by the controls of EL3 and EL2.
    ExceptionRoute routeAsynchronous(bool toEL3, bool toEL2) const;

    // --- Taking them, here to AArch32. The address that the exception returns to is the PC plus the offset.
    enum class AbortKind { Prefetch, Data, SError };
    virtual void takeUndefined(ExceptionRoute route);
    virtual void takeCall(ExceptionRoute route, std::uint32_t returnOffset);
    virtual void takeAbort(ExceptionRoute route, AbortKind kind);
    virtual void takeInterrupt(ExceptionRoute route, bool isFiq);

    virtual void switchRegisterBank(std::uint32_t oldMode, std::uint32_t newMode) = 0;

    // What follows from writes, at a synchronisation point.
    virtual void applyHCR();
    virtual void applySCR();
    void applyHCPTR();
    void applyHDCR();

    // The Secure configuration in effect.
    struct ScrFlags {
        bool ns, irq, fiq, ea, hce, smd, eel2, ease;
    } scrFlags{};

    // Who takes interrupts, and what can be taken now.
    virtual void updateInterruptRouting() = 0;
    virtual void evaluateInterrupts() = 0;
    void enterReset();

    bool el3IsAArch64 = false;
    std::uint32_t pendingSyndrome = 0; // of the exception that is being taken

    bool amo = false, imo = false, fmo = false; // asynchronous aborts, IRQs and FIQs go to EL2

    struct Inputs {
        bool fiq, irq, virtualFiq, virtualIrq, abort, systemError, virtualAbort, interruptMask;
        struct {
            bool fiq, irq, virtualFiq, virtualIrq;
        } nonMaskable;
        bool reset, powerOnReset, systemPowerOnReset, debugReset, resetHold;
    } inputs{};
    struct Ready {
        bool fiq, irq, abort, virtualFiq, virtualIrq, virtualAbort;
    } ready{};
    // What a hypervisor has for the code that runs now, masked or not.
    struct VirtualInterrupts {
        bool fiq, irq, abort;
    };
    VirtualInterrupts pendingVirtualInterrupts() const;
    void serializeChoices(cp::SerializationInterface &serializer); // of a test bench, for inputs
    // Where there is no Hyp mode, Non-secure software can't change the masks of FIQs and aborts unless Monitor mode lets it.
    std::uint32_t lockedMasks() const;
    bool hasOnlyMonitorMode() const;
    // What a guest learns of an error that its hypervisor gives it.
    // Each forgets an error that waits, describes it as the last fault, and returns its syndrome.
    virtual std::uint32_t takeError() = 0;
    virtual std::uint32_t takeVirtualError() = 0;
    bool resetPending = false;
    bool inReset = false;
    bool isPowerOnReset = false; // the one that the core is in

    bool vectorCatchPending = false; // a debug exception comes before the handler of the last one

    // Time passes for a core that takes the same exception over and over.
    void endSlice();

    // Of the current AArch32 instruction set.
    CoreStateContext *chooseExecutionContext();

    // Trace tools hear of all registers that an exception writes, also of those that get the values that they had. Some stand for
    // those of three levels, for the saved status of all modes, or for two copies.
    enum TracedRegister : std::uint32_t {
        TracedEsr = 0, TracedSpsr = 3, TracedElr = 6, TracedFar = 9, TracedHpfar = 12, TracedSpsrOfModes = 14, TracedElrHyp = 21, TracedDfsr = 24,
        TracedDfar = 26, TracedIfsr = 28, TracedIfar = 30, TracedHsr = 32, TracedHdfar = 33, TracedHifar = 34, TracedHpfar32 = 35,
    };
    void tellWritten(TracedRegister first, std::uint32_t number = 0) { writtenByException |= std::uint64_t{1} << (first + number); }
    std::uint64_t writtenByException = 0;

private:
    void drive(CoreSignal signal, bool asserted);
    void enterMode(std::uint32_t mode, std::uint32_t vectorOffset, std::uint32_t returnOffset);
    void recordAbortFault(ExceptionRoute route);
    enum class BankedAccess { Allowed, Ignored, Undefined, Trapped };
    BankedAccess judgeBankedAccess(std::uint32_t selector);
    std::uint32_t *findSubstitute(std::uint32_t selector, bool isRead);
    std::uint32_t stackModeFor(std::uint32_t mode) const; // of SRS
    void traceBanked(const RegisterRecord &record, std::uint32_t value, std::uint32_t before);
    bool isWaitTrapped(bool isWfe) const;
    bool eventSparesTrap();
    // Lets time pass until somebody wakes the core.
    void idle();

    // Signals by their numbers: what drives them says so, a test bench has them low or high, or leaves them as they are.
    struct {
        std::uint32_t driven, forced[2], ignored;
    } bench{};
    CoreStateContext *contexts32[4] = {}; // by the T and J bits of the CPSR
};
