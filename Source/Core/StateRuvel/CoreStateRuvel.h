#pragma once

#include "Core/Debug/DebugState.h"
#include "Core/State/CoreState.h"
#include "Core/StateRuvel/BankedRegisters.h"
#include "Core/StateRuvel/InputSignals.h"
#include "Core/StateRuvel/RegistersOfEachReset.h"
#include "Core/StateRuvel/SplitRegister.h"
#include "Features/ControlRegisterBits.h"
#include "Features/ControlRegisterResets.h"
#include "Framework/EventSource.h"

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <vector>

class AllocationTags;
class BranchRecords;
struct CacheOperation;
class CoreErrorRecords;
struct FaultInfo;
enum FaultStatus : std::uint32_t;
class FineGrainedTraps;
namespace GICv3 {
class CPUInterface;
}
class LevelAccessControls;
class TimerComponent;
class Transactions;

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

// State of a core with exception levels: its registers for each of them, PSTATE, and the exceptions that it takes, in AArch64 and
// in the modes of AArch32.
//
// Registers with an AArch64 and an AArch32 name are held once. Writes with wide consequences are stored at once and
// applied at the next synchronisation point. Register functions with a level fit the register tables, which bind the level: 1 is
// EL1. Entry 0 of the ELR and SPSR arrays is no register.
class CoreStateRuvel : public CoreState, public RegistersOfEachReset {
public:
    CoreStateRuvel(std::string instanceName, const CoreFeatures &features);
    ~CoreStateRuvel() override;

    CoreStateRuvel *asCoreStateRuvel() override { return this; }
    void registerTraceSources() override;
    // Puts every register that the state holds to its reset value; takeReset() then starts the core at the reset vector.
    void reset(bool enableFp, bool powerOn) override;
    void resetFpState(bool enableFp) override;
    void takeReset() override;
    void serializeReset(cp::SerializationInterface &serializer, bool enableFp) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // --- Parts with a business of their own
    InputSignals inputs{*this};
    DebugState debugState{*this};
    CoreErrorRecords *errorRecords = nullptr; // null without any, as all of these
    const std::unique_ptr<FineGrainedTraps> fineGrainedTraps;
    AllocationTags *const tags;
    TimerComponent *timer = nullptr;
    GICv3::CPUInterface *interruptInterface = nullptr;
    std::uint32_t unansweredMessages = 0; // of the interface: a DSB waits until its redistributor has acknowledged them
    BranchRecords *branchRecords = nullptr;
    void recordBranch(std::uint64_t target, std::uint32_t kind);
    Transactions *transactions = nullptr;
    // The rules that access lists of AArch64 system registers are made of.
    LevelAccessControls &accessControls() { return *controls; }

    // --- Execution states
    // How the highest exception level comes out of power-on resets. Returns false where it must be AArch32, true where
    // it must be AArch64.
    bool setResetRegisterWidth(bool aarch64);
    bool isConfiguredForAArch64() const { return resetWidthAArch64; }
    std::uint64_t readRvbar() const { return rvbar; }
    void writeRvbar(std::uint64_t value);
    // RMR: how the highest level comes out of the next warm reset, which software can ask for.
    std::uint32_t readRmr() const { return nextResetAArch64 | warmReset.isRequested << 1; }
    void writeRmr(std::uint64_t value);
    bool startsNonSecure() const { return resetNonSecure; }
    bool ssbsReset = false; // PSTATE.SSBS after a reset, where the core has it
    // Sampled by reset().
    struct ResetInputs {
        bool highVectors, kestoExceptions, bigEndianExceptions, noCryptography, nonMaskableFiq, bigEndianCode;
    } resetInputs{};
    // Whoever sets it forgets what has been translated.
    bool cryptographyDisabled = false;
    bool hasBigEndianCode = false;

    bool isAArch64State() const final { return aarch64; }
    bool isAArch32State() const final { return !aarch64; }
    std::uint32_t getInstructionSetState() const final;
    CoreStateContext *getTranslationContext() override;
    std::uint64_t getCurrentPC() const final { return pc; }
    void setPC(std::uint64_t address) override;

    bool isEL1AArch64() const;
    bool isEL2AArch64() const;
    bool isEL3AArch64() const { return el3IsAArch64; }
    // Whether a level uses AArch64; for level 0, whether the current mode does.
    bool registerWidthOfLevel(std::uint32_t level) const;
    // Software of AArch32 has done without IT blocks of several instructions.
    bool isItDisabled() const { return itDisabled; }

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
    bool isBelowEnabledEL2() const { return exceptionLevel < 2 && isEL2Enabled(); }
    bool isTgeSet() const { return hasBit(hcr.applied, Hcr::TGE); }

    // --- Registers as translated code addresses them
    void *getRegisterAddress(RegisterId id) override;
    void *getRegisterAddressForWrite(RegisterId id) override;
    void *getNarrowRegisterAddress(RegisterId id) override;
    void *getVectorRegisterAddress(RegisterId id) override;
    HotRegisterBlock getHotRegisterBlock(unsigned width) override;
    int coreRegisterIndex(RegisterId id) const override;
    void emitStoreRegister32(CodeGen &, RegisterId, HostRegister from) override;

    // --- Registers as debuggers and semihosting see them, in either execution state: X0 to X30, then these
    enum RegisterIndex : std::uint32_t {
        IndexSp = 31, IndexSpEL0, IndexSpEL1, IndexSpEL2, IndexSpEL3,
        IndexElrEL1, IndexElrEL2, IndexElrEL3, IndexSpsrEL1, IndexSpsrEL2, IndexSpsrEL3,
        IndexPc, IndexElr, IndexPstate, IndexSpsr,
    };
    // The X register that is R0 to R14 of an AArch32 mode, or 31 for R15. Monitor mode has none of its own.
    static std::uint32_t indexOfAArch32Register(RegisterBank bank, std::uint32_t number);
    // While AArch32 code runs: the register that stands for this one, or null when it is stored itself.
    std::uint32_t *findAArch32Register(std::uint32_t index);
    std::uint64_t readRegisterByIndex(std::uint32_t index) override;
    void writeRegisterByIndex(std::uint32_t index, std::uint64_t value) override;

    std::uint64_t readStackPointer(std::uint32_t level) const;
    void writeStackPointer(std::uint64_t value, std::uint32_t level);
    std::uint64_t readElr(std::uint32_t level) const { return elr[level]; }
    void writeElr(std::uint64_t value, std::uint32_t level) { elr[level] = value; }
    std::uint64_t readSpsr(std::uint32_t level) const { return spsr[level]; }
    void writeSpsr(std::uint64_t value, std::uint32_t level);
    std::uint64_t readEsr(std::uint32_t level) const { return esr[level]; }
    std::uint64_t readFar(std::uint32_t level) const { return far[level]; }
    void writeVbar(std::uint64_t value, std::uint32_t level) { vbar[level] = value; }

    std::uint64_t spEL[4] = {}; // but for the stack pointer in use, which lives in sp
    std::uint64_t elr[4] = {};
    std::uint64_t spsr[4] = {};
    const std::uint64_t spsrWritable;
    // Where a core goes on that an external debugger has halted.
    std::uint64_t restartAddress = 0; // DLR_EL0
    std::uint64_t restartStatus = 0;  // DSPSR_EL0

    // --- Registers of the AArch32 modes
    BankedRegisters banked;
    // Of any mode, and tells trace tools.
    void writeBanked(RegisterRecord &record, std::uint32_t value);
    void reportRegister(unsigned number, std::uint32_t before) override;
    bool isModeImplemented(std::uint32_t mode) const { return banked.isModeValid(mode); }
    bool hasSpsr() const { return getCurrentMode() != UserMode && getCurrentMode() != SystemMode; }

    // --- Processor state
    // How a value lays out PSTATE: as SPSR_ELx does for AArch64, or as the AArch32 CPSR.
    enum class PstateLayout { AArch32, AArch64 };
    std::uint32_t getPstateAsSpsr() const;
    // Writes the masked bits, with all that follows from them.
    void writePstate(std::uint32_t value, std::uint32_t mask, PstateLayout layout);
    // All of it, as debuggers do: in any mode that the core has. For others, the mode stays as it is.
    void replacePstate(std::uint32_t value, PstateLayout layout);
    // Whether the core can ever be in the mode, of either width.
    bool hasMode(std::uint32_t mode) const;
    // The same for a saved value, whose mode must be a legal target. If it isn't, the mode stays as it is, the
    // illegal-state bit is set, and the answer is false.
    bool restorePstateFromSpsr(std::uint32_t value, std::uint32_t mask);
    bool isLegalTargetMode(std::uint32_t value) const;
    // MSR to PSTATE fields, each at its place in SPSR.
    void writePstateFields(std::uint64_t value, std::uint64_t mask);
    void writePstateField(std::uint64_t value, std::uint64_t mask); // by an instruction of its own

    std::uint32_t getCPSR() const;
    void emitLoadCPSR(CodeGen &, HostRegister to); // without IT and IL. Changes rax.
    // By an instruction of AArch32: checks a new mode first. False when it was refused: the rest is written, and the illegal-state
    // bit set.
    bool writeCPSR(std::uint32_t value, std::uint32_t mask);
    // The next instruction takes an Illegal Execution state exception.
    void setIllegalState(bool on);

    void writeFpcr(std::uint64_t value);
    void writeFpsr(std::uint64_t value);

    // PSTATE fields that only AArch64 has
    std::uint8_t userAccessOverride = 0;
    std::uint8_t tagCheckOverride = 0;
    std::uint8_t allInterruptMask = 0;
    std::uint8_t branchType = 0; // PSTATE.BTYPE: what the last instruction was, if an indirect branch
    std::uint8_t acceptedBranchType = 0; // what trace tools still see of it when its target begins
    void acceptBranchType();
    // The target of an indirect branch saves its type when it takes an exception itself, though that has been accepted by then.
    struct {
        std::uint64_t address = 0;
        std::int64_t budget = 0; // at its beginning
        std::uint8_t type = 0;
    } branchTarget;
    std::uint32_t getSavedBranchType() const;

    // --- System control registers. Writes change the bits that the core implements.
    enum Bank : std::uint32_t { SecureBank, NonSecureBank, HypBank }; // EL3, EL1 and EL2 in AArch64
    static constexpr std::uint32_t levelOfBank(std::uint32_t bank) { return bank == SecureBank ? 3 : bank; }
    static constexpr unsigned bigEndianCodeBit = 31;
    static constexpr unsigned nonMaskableFiqBit = 27; // of SCTLR: software can't mask FIQs
    std::uint64_t getSctlr(std::uint32_t level) const { return sctlr[bankOf(level)]; }
    void writeSctlr(std::uint64_t value, std::uint32_t level);
    // The AArch32 write. What isn't banked changes in both copies, and Non-secure code can't change it.
    void writeSCTLR(std::uint32_t value, std::uint32_t bank);
    std::uint32_t readSCTLR(std::uint32_t bank) const { return sctlr[bank].low; }
    void writeHSCTLR(std::uint64_t value);
    std::uint64_t readHSCTLR() const { return sctlr[HypBank]; }

    SplitRegister sctlr[3];
    SplitRegister currentSctlr; // in effect

    // --- Secure and hypervisor configuration
    void writeScrEl3(std::uint64_t value);
    void writeHcrEl2(std::uint64_t value);
    void writeHDCR(std::uint64_t value);
    void writeHCPTR(std::uint32_t value);
    std::uint32_t readHCPTR() const;
    std::uint32_t readCptrEl2() const;
    void writeCptrEl2(std::uint64_t value);
    std::uint32_t readCptrEl3() const { return cptrEL3.written.low; }
    void writeCptrEl3(std::uint64_t value);
    std::uint64_t readMdcrEl3() const { return el3IsAArch64 ? mdcrEL3 : mdcrEL3 & bitsOfSdcr; }
    void writeMdcrEl3(std::uint64_t value);
    static constexpr std::uint64_t bitsOfSdcr = 0x18BEC000; // what an AArch32 EL3 has of it
    std::uint32_t getSder() const { return sder.written.low; }
    std::uint32_t getEffectiveSder() const { return sder.applied.low; }
    void writeSder(std::uint32_t value);
    std::uint64_t getHcrxInEffect() const { return hcrx; }
    // Non-secure code sees only what NSACR grants.
    std::uint32_t readCpacr() const;
    void writeCpacr(std::uint32_t value);
    void writeCpacrEl1(std::uint32_t value);
    // With an AArch64 EL3 nothing keeps Non-secure code from the floating-point unit but the traps.
    std::uint32_t readNsacr() const { return el3IsAArch64 ? 0xC00 : nsacr; }
    void writeNsacr(std::uint32_t value);
    void writeKXECR(std::uint32_t value) { kestrixConfiguration = value & 1; }
    void writeKXEHBR(std::uint32_t value) { kestrixHandlers = value & ~3u; }
    // VCR and VIR of cores without Hyp mode: the monitor takes interrupts for Non-secure software, and gives it others.
    void writeMaskOverrides(std::uint32_t value);
    void writeMonitorsInterrupts(std::uint32_t value);

    std::uint32_t cpacr = 0;
    std::uint32_t cpacrEffective = 0; // as of the last synchronisation point
    std::uint32_t nsacr = 0;
    PostponedRegister hcr;   // HCR_EL2; HCR and HCR2
    PostponedRegister hdcr;  // MDCR_EL2, HDCR
    PostponedRegister hcptr; // CPTR_EL2, HCPTR
    PostponedRegister cptrEL3;
    std::uint64_t mdcrEL3 = 0;
    std::uint64_t hcrx = 0;  // HCRX_EL2 in effect

    // --- What they come to at the current level. Translated code looks at it.
    struct LevelControls {
        std::uint32_t stackAlignmentMask = 0;
        std::uint8_t daifAccess = 0;      // EL0 may change the interrupt masks
        std::uint8_t hostRegime = 0;      // the level belongs to a host hypervisor
        std::uint8_t guestHypervisor = 0; // at EL1, a hypervisor that is to believe that it runs at EL2 (HCR_EL2.NV)
        std::uint8_t nestedRegisters = 0; // the NestedCondition that holds
        std::uint8_t hidesSavedState = 0; // HCR_EL2.NV1: what exceptions to EL1 saved, and its vectors, unless they are in memory
    } here;
    // EL2 runs a host hypervisor (HCR_EL2.E2H); its regime, with that of its applications, applies to the current level.
    std::uint8_t hostExtension = 0;
    bool hasHostExtension() const { return hostExtension; }
    bool isHostRegime() const { return here.hostRegime; }
    // Registers that lie in memory for a guest hypervisor (HCR_EL2.NV2), in the page at VNCR_EL2. Some do so with
    // HCR_EL2.NV1 set, others with it clear.
    enum NestedCondition : std::uint8_t { WithNV1 = 1, WithoutNV1 = 2, WithAnyNV1 = 3 };
    bool isInMemory(NestedCondition condition) const { return here.nestedRegisters & condition; }
    bool showsNestedRegistersAsTheyAre = false; // to debuggers

    // --- Vectors, and what exceptions leave
    std::uint32_t readVBAR(std::uint32_t bank) const { return vbar[bank].low; }
    void writeVBAR(std::uint32_t value, std::uint32_t bank);
    void writeMVBAR(std::uint32_t value);
    std::uint32_t mvbar = 0;
    // Of the handler in the table that an AArch32 mode uses.
    std::uint32_t vectorAddress(std::uint32_t mode, std::uint32_t offset) const;
    // Where SCTLR.VE is set: asks an interrupt controller for the handler of an IRQ. Empty for most cores.
    std::function<std::uint32_t()> askForHandler;
    // For a host that wants to say why its guest has failed. Empty for most.
    std::function<void(const StrayException &)> strayExceptionTaken;

    void writeDfsr(std::uint32_t value, std::uint32_t bank);
    void writeIfsr(std::uint32_t value, std::uint32_t bank);
    // DFAR and IFAR: Secure state shares those of Hyp mode.
    SplitRegister &faultAddresses(std::uint32_t bank) { return far[bank == SecureBank ? 2 : 1]; }
    void writeFaultAddresses(std::uint64_t value, std::uint32_t bank) { faultAddresses(bank) = value; }

    // --- Identification
    // As seen from the current level: a hypervisor can give others to those below it.
    std::uint32_t readMidr() const;
    std::uint64_t readMpidr() const;

    std::uint64_t mpidr = 0;
    std::uint64_t vmpidr = 0;
    std::uint32_t vpidr = 0;

    // --- Random numbers. Of some products they come from a device, which can fail.
    std::mt19937_64 randomNumbers;
    std::function<std::optional<std::uint64_t>(bool isReseeded)> externalRandomNumbers;

    // --- Caches
    // What the operation is on this core, with the permissions that it needs where the core is.
    CacheOperation withWriteChecks(CacheOperation operation) const;
    bool losesCleanedLines = false; // from data caches, up to where all agree

    // --- Resets, by signals or software
    void enterReset(); // when an input has changed
    // Gives registers their first values, unless a reset is still asserted. Otherwise a core does so when it next runs.
    void leaveReset();
    bool isHeldInReset() const { return resetPending; }
    bool anyResetAsserted() const;
    bool isHeldInPowerOnReset() const { return inputs[CoreSignal::PowerOnReset] || inputs[CoreSignal::SystemPowerOnReset]; }

    // --- Interrupts and errors
    // Finds out which level takes interrupts, and what can be taken now.
    void updateInterruptRouting();
    void evaluateInterrupts();
    bool takePendingEvent() override;
    bool takeFirstEvent();
    void signalAsyncAbort() override;
    std::uint32_t readIsr() const;
    std::uint8_t hasWaitingInterrupts = true; // else their masks matter to nobody
    // As bits: FIQ, virtual FIQ, IRQ, virtual IRQ, SError and virtual SError, from the lowest one
    std::uint32_t waitingInterrupts() const;
    std::uint32_t takeableInterrupts(bool ignoresMasks) const;
    std::uint32_t getInterruptInputs() const; // but for errors
    // A debugger wants something, or masks other interrupts. Safe on any simulation thread.
    void debugRequestsChanged();
    // Errors that an error synchronisation barrier (ESB) deferred; a guest of EL2 has its own
    void deferErrors();
    std::uint64_t readDisr() const;
    void writeDisr(std::uint64_t value);

    // --- What a test bench decides, where there are ForcedEvents
    void forcedEventsChanged();
    void forceInterrupt(std::uint32_t wanted); // the first of those that wait, or have done so since the last exception
    bool takeForcedException(); // before an instruction
    enum class WfeChoice : std::uint8_t { Usual, NeverWaits, AlwaysWaits } wfeChoice = WfeChoice::Usual;

    // --- Running and waiting
    bool runUntilStop() override;
    bool treatsWfiAsNop = false, treatsWfeAsNop = false;
    std::uint32_t executeWFI() override;
    std::uint32_t executeWFE() override;
    // Whether this instruction, by the count of them, is a WFE that will be trapped unless an event comes in time.
    bool isTrapDelayed(std::uint64_t instruction) const { return delayedTrap.instruction == instruction && delayedTrap.left > 0 && !eventRegister; }
    void passTrapDelay(); // as far as the turn goes
    // Until the virtual count reaches a value
    std::uint32_t executeWFIT(std::uint64_t count);
    std::uint32_t executeWFET(std::uint64_t count);
    void dataSynchronizationBarrier(std::uint32_t domain, std::uint32_t type) override;
    bool waitsAtSynchronizationBarriers() const override;
    void synchronizeProfiling(); // PSB CSYNC
    void synchronizeTrace();     // TSB CSYNC

    // --- Software steps (MDSCR_EL1.SS), and what else synchronisation brings
    void contextSynchronization() final;
    bool takeSoftwareStep(); // takes its exception; false while the instruction is still to come
    void endSoftwareStep() override;
    // For trace tools, around what changes system registers that no instruction names.
    void rememberRegisters() override;
    void reportChangedRegisters() override;

    // --- Whether instructions are trapped
    std::uint32_t isBranchToJTrapped();
    std::uint32_t isSecureMonitorCallTrapped();
    std::uint32_t isExceptionReturnTrapped(); // a hypervisor emulates those of its guest
    // A hypervisor doesn't let its guest mask all interrupts.
    std::uint32_t isAllInterruptMaskTrapped() { return isBelowEnabledEL2() && hasBit(hcrx, 6); }
    // An indirect branch led to an instruction of a guarded page; a bit for each type of branch that may lead there, and
    // bit 4 if type 3 may where software allows it.
    std::uint32_t isBranchTargetRefused(std::uint32_t allowedTypes);
    std::uint32_t trapsDivisionByZero() override;

    // --- Exceptions that an instruction raises
    void raiseUndefinedInstruction(std::uint32_t size) override;
    void raiseDivideByZero(std::uint32_t size) override { raiseUndefinedInstruction(size); }
    void raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseHypervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome);
    void raiseSecureMonitorCall(std::uint32_t returnOffset, std::uint32_t syndrome);
    void raiseTrapToLevel(std::uint32_t level, std::uint32_t syndrome);
    void raiseWaitTrap(std::uint32_t returnOffset, std::uint32_t syndrome);
    void raiseIllegalState(std::uint32_t returnOffset) override;
    void raiseCoprocessorTrap(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raiseDataAbort(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    std::uint64_t accessSyndrome = 0; // of a data abort, besides what the fault says
    void raisePrefetchAbort() override;
    void raiseBranchTargetException();
    void raiseHalt(std::uint32_t returnOffset, std::uint32_t comment);
    void raiseBreakpoint(std::uint32_t returnOffset, std::uint32_t comment) override;
    // The bits of fpAccessTrapWord that concern every floating-point instruction.
    static constexpr std::uint32_t floatingPointReasons = 0x1FFE1;
    void raiseFPAccessTrap(std::uint32_t returnOffset, std::uint32_t accessMask, std::uint32_t syndrome) override;
    void raiseFpExceptionTrap(); // an instruction has raised floating-point exceptions that trap
    void raisePCAlignmentFault();
    void raiseSPAlignmentFault();
    // The core takes a debug exception before its next instruction, which is that of a vector.
    void catchVector()
    {
        vectorCatchPending = true;
        runFlags |= RunFlag::PendingWork;
    }
    bool isPanSetOnEntry(std::uint32_t level) const;

    // --- Exception returns
    void exceptionReturn();
    void exceptionReturnToAddress(std::uint64_t address) { exceptionReturnTo(address, spsr[exceptionLevel]); }
    void exceptionReturnTo(std::uint64_t address, std::uint64_t status);
    void exceptionReturn32(std::uint32_t address);
    void exceptionReturn32To(std::uint32_t address, std::uint32_t status);

    void raiseUndefined(std::uint32_t syndrome); // to the level that gets undefined instructions

private:
    void traceInstruction(std::uint32_t opcode, std::uint32_t size) override;
    std::uint32_t getTracedStatus() const override { return getPstateAsSpsr() | acceptedBranchType << 10; }
    void traceFpSystemRegister(FpSystemRegister id, std::uint32_t value, std::uint32_t old, std::uint32_t mask) override;
    void nameSystemRegisters();

    // --- What follows from writes, at a synchronisation point
    // The register that stands for a level's regime; applications of a host hypervisor have that of EL2.
    Bank bankOf(std::uint32_t level) const;
    // Makes the register of the current regime the one in effect, with all that follows.
    void updateCurrentSCTLR();
    // The same after a change of level or security state alone, with what decides about floating point.
    void enterLevel();
    void deriveLevelControls();
    void followCurrentSctlr();
    void applyHCR();
    void applySCR();
    void followSCR(); // without its effect on timers: those of a restored core are as they were
    void applyHCPTR();
    void applyHDCR();
    void applyHCRX();
    void updateHostRegime();
    void updateTagChecks();
    void updateCoprocessorAccessSummary() override;
    void deriveFpAccess();
    // What AArch32 can deny besides everything: vectors, D16 to D31, and the identification registers. The first is UNDEFINED, the
    // second a matter for the hypervisor.
    std::uint32_t getFpDeniedInAArch32() const;
    std::uint32_t getFpTrapsInAArch32() const;
    bool isFpTrappedByEL1() const;
    bool isFpTrappedByEL2() const;
    void resetControlRegisters(bool powerOn);
    // With a pattern, what has no value of its own after a reset.
    void fillRegisters(std::uint64_t pattern);
    // After their values were stored without the effects of writes.
    void applyControlRegisters();
    void serializeRegisters(cp::SerializationInterface &serializer);
    void serializeControlRegisters(cp::SerializationInterface &serializer);
    void serializeAArch32Registers(cp::SerializationInterface &serializer);
    void serializeFloatingPoint(cp::SerializationInterface &serializer);
    void serializeInputs(cp::SerializationInterface &serializer);

    // --- Modes
    CoreStateContext *chooseExecutionContext(); // of the current AArch32 instruction set
    void setItState(std::uint32_t cpsr);
    void setDataEndianness(bool big);
    bool isDataBigEndian() const;
    bool isModeChangeAllowed(std::uint32_t cpsr);
    bool isKnownTargetMode(std::uint32_t mode); // the same as isLegalTargetMode()
    // Where there is no Hyp mode, Non-secure software can't change the masks of FIQs and aborts unless Monitor mode lets it.
    std::uint32_t lockedMasks() const;
    // With non-maskable FIQs, software can only end what an exception has begun.
    std::uint32_t lockedMasks(std::uint32_t newStatus) const;
    bool hasOnlyMonitorMode() const;
    std::uint64_t &stackPointerOf(std::uint32_t mode);
    void switchRegisterBank(std::uint32_t oldMode, std::uint32_t newMode);
    void changeRegisterFile(std::uint32_t oldMode, std::uint32_t newMode); // to or from AArch32
    void traceBanked(const RegisterRecord &record, std::uint32_t value, std::uint32_t before);
    bool describeRegisters(CoreTrace source, const std::function<void(kq::TraceValues)> &report);
    void updateSoftwareStep();

    // --- Running and waiting
    bool isBarrierComplete() const; // what a DSB waits for
    std::uint32_t levelOfWaitTrap(bool isWfe) const; // 0: none
    std::int64_t delayOfWaitTrap() const; // as turns count
    struct {
        std::uint64_t instruction = 0; // the last WFE that was to be trapped, by the count of instructions
        std::int64_t left = 0;         // of its delay
    } delayedTrap;
    // Lets time pass until somebody wakes the core.
    void idle();

    // --- Interrupts and errors
    // What a hypervisor has for the code that runs now, masked or not.
    struct VirtualInterrupts {
        bool fiq, irq, abort;
    };
    VirtualInterrupts pendingVirtualInterrupts() const;
    struct UrgentInterrupts {
        bool fiq, irq, virtualFiq, virtualIrq;
    };
    UrgentInterrupts nonMaskableInterrupts() const; // with those that a hypervisor makes up
    void evaluateWaitingInterrupts();
    // By the masks of a level that takes an interrupt; ordinarily there is one for each kind.
    bool isMasked(bool isNonMaskable, std::uint32_t level, bool ordinaryMask) const;
    // Whether a physical interrupt can be taken now; a core that waits is woken even if it can't.
    bool evaluatePhysical(ExceptionRoute route, bool masked, bool overridable, EventSource source);
    bool mayTake(ExceptionRoute route, bool masked, bool overridable) const;
    // The same for one that a hypervisor has for its guest.
    bool evaluateVirtual(bool masked, EventSource source);
    void limitInterrupts();
    void endForcedInterrupt();
    // Each forgets an error that waits, describes it as the last fault, and returns its syndrome.
    std::uint32_t takeError();
    std::uint32_t takeVirtualError();
    FaultInfo &describeError(FaultStatus status);
    void recordError(const FaultInfo &fault);
    bool seesVirtualErrors() const { return amo && !isTgeSet() && isBelowEnabledEL2(); }
    bool hidesErrors() const;

    // --- Where exceptions go
    ExceptionRoute routeUndefined() const; // and whatever else no level wants in particular
    ExceptionRoute routeAbort(const FaultInfo &fault) const;
    // EL3 gets them as an exception of their own; others go where aborts do.
    bool isGranuleException(const FaultInfo &fault) const;
    // Of a physical interrupt or asynchronous abort, by the controls of EL3 and EL2.
    ExceptionRoute routeAsynchronous(bool toEL3, bool toEL2) const;

    // --- Taking them
    void skipCall(std::uint32_t size); // one that does nothing
    enum class AbortKind { Prefetch, Data, SError };
    void takeUndefined(ExceptionRoute route, std::uint32_t syndrome);
    void takeCall(ExceptionRoute route, std::uint32_t returnOffset, std::uint32_t syndrome);
    void takeAbort(ExceptionRoute route, AbortKind kind, std::uint32_t syndrome);
    void takeInterrupt(ExceptionRoute route, bool isFiq);
    void takeSystemError(ExceptionRoute route, bool isVirtual);
    enum class ExceptionKind : std::uint32_t { Synchronous, Irq, Fiq, SError }; // in the order of their vectors
    // A transaction fails instead of an exception being taken.
    bool failsTransaction(ExceptionKind kind, bool isDebugEvent = false);
    void beginException(); // whatever state takes it
    // The mode is the one that takes it if neither Hyp nor Monitor mode does.
    void enterMode(ExceptionRoute route, std::uint32_t mode, std::uint32_t vectorOffset, std::uint32_t returnOffset, std::uint32_t syndrome = 0);
    void recordAbortFault(ExceptionRoute route);
    void takeExceptionAArch64(std::uint32_t level, ExceptionKind kind, std::uint64_t preferredReturn, std::uint32_t syndrome = 0, bool hasFaultAddress = false);
    void recordFaultAddress(std::uint32_t level);
    void recordFaultAddress(std::uint64_t address, std::uint32_t level);
    // Trace tools hear of all registers that an exception writes, also of those that get the values that they had. Some stand for
    // those of three levels, for the saved status of all modes, or for two copies.
    enum TracedRegister : std::uint32_t {
        TracedEsr = 0, TracedSpsr = 3, TracedElr = 6, TracedFar = 9, TracedHpfar = 12, TracedSpsrOfModes = 14, TracedElrHyp = 21, TracedDfsr = 24,
        TracedDfar = 26, TracedIfsr = 28, TracedIfar = 30, TracedHsr = 32, TracedHdfar = 33, TracedHifar = 34, TracedHpfar32 = 35,
    };
    void tellWritten(TracedRegister first, std::uint32_t number = 0) { writtenByException |= std::uint64_t{1} << (first + number); }

    std::uint64_t writtenByException = 0;
    std::vector<std::uint64_t> systemRegistersBefore; // an exception, for trace tools
    bool vectorCatchPending = false; // a debug exception comes before the handler of the last one

    // --- Execution states
    bool aarch64 = true;           // the current one
    bool el3IsAArch64 = false;
    bool resetWidthAArch64 = true; // by configuration, for power-on resets
    bool nextResetAArch64 = true;  // software may choose for the next warm reset
    bool resetNonSecure = false;
    std::uint32_t resetLevel = 3;
    std::uint64_t rvbar = 0;
    bool resetPending = false;
    bool inReset = false;
    bool isPowerOnReset = false;   // the one that the core is in
    bool itDisabled = false;       // as T32 code has been translated
    struct WarmReset final : AsyncCallback {
        explicit WarmReset(CoreStateRuvel &core) : core(core) {}
        void run() override;

        CoreStateRuvel &core;
        bool isRequested = false;
    } warmReset{*this};

    // The Secure configuration in effect.
    struct ScrFlags {
        bool ns, irq, fiq, ea, hce, smd, eel2, ease;
    } scrFlags{};
    bool amo = false, imo = false, fmo = false; // asynchronous aborts, IRQs and FIQs go to EL2
    struct Ready {
        bool fiq, irq, abort, virtualFiq, virtualIrq, virtualAbort;

        bool any() const { return fiq || irq || abort || virtualFiq || virtualIrq || virtualAbort; }
    } ready{};

    // What control registers came to at levels that the core was in: it goes back and forth between a few.
    struct KnownLevel {
        std::uint64_t version = 0; // of the control registers
        SplitRegister sctlr;
        std::uint64_t hypervisorControls = 0; // HCR_EL2 in effect
        std::uint32_t fpAccessTraps = 0;
        LevelControls controls;
        std::uint32_t legalTargets = 0; // of exception returns: a bit for each mode that was found to be one
    };
    std::array<KnownLevel, 32> knownLevels;
    KnownLevel &currentLevel() { return knownLevels[exceptionLevel | nonSecure << 2 | isRealm() << 3 | aarch64 << 4]; }
    std::uint64_t controlsVersion = 1;

    std::unique_ptr<LevelAccessControls> controls;
    CoreStateContext *a64Context = nullptr;
    CoreStateContext *contexts32[4] = {}; // by the T and J bits of the CPSR
};
