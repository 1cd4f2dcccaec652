#pragma once

#include "Core/StateAR/CoreStateAR.h"
#include "Core/SystemRegisters/AccessControl.h"

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <random>

class AllocationTags;
struct CacheOperation;
enum FaultStatus : std::uint32_t;
class CGLabel;
class FineGrainedTraps;
class HostArgument;
namespace GICv3 {
class CPUInterface;
}
class BranchRecords;
class RuvelAccessControls;
class TimerComponent;
class Transactions;

// State of a core that can run AArch64: its registers for each exception level, PSTATE, the exceptions that it takes
// to AArch64, and the host code for what only this state knows.
//
// Register functions with a level fit the register tables, which bind the level: 1 is EL1. Entry 0 of the ELR and SPSR
// arrays is no register.
class CoreStateRuvel : public CoreStateAR {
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

    // --- Execution states
    // How the highest exception level comes out of power-on resets. Returns false where it must be AArch32, true where
    // it must be AArch64.
    bool setResetRegisterWidth(bool aarch64);
    bool isConfiguredForAArch64() const { return resetWidthAArch64; }
    void writeRvbar(std::uint64_t value);
    // RMR: how the highest level comes out of the next warm reset, which software can ask for.
    std::uint32_t readRmr() const { return nextResetAArch64 | warmReset.isRequested << 1; }
    void writeRmr(std::uint64_t value);
    // --- What a test bench decides, where there are ForcedEvents. Interrupts have the bits that these have for them.
    void forcedEventsChanged();
    void forceInterrupt(std::uint32_t wanted); // the first of those that wait, or have done so since the last exception
    void endForcedInterrupt();
    void setInterruptInputs(std::uint32_t mask, bool asserted); // as waitingInterrupts() has them
    bool takeForcedException(); // before an instruction
    std::uint32_t takeableInterrupts(bool ignoresMasks) const;
    std::uint32_t waitingInterrupts() const;

    // PSTATE.SSBS after a reset, where the core has it.
    bool ssbsReset = false;
    // Whoever sets it forgets what has been translated.
    bool cryptographyDisabled = false;
    bool hasBigEndianCode = false;
    std::uint64_t readRvbar() const { return rvbar; }

    bool isAArch64State() const final { return aarch64; }
    bool isAArch32State() const final { return !aarch64; }
    std::uint32_t getInstructionSetState() const final;
    CoreStateContext *getTranslationContext() override;
    std::uint64_t getCurrentPC() const final { return pc; }
    void setPC(std::uint64_t address) override;

    bool isEL1AArch64() const;
    bool isEL2AArch64() const;
    // Whether a level uses AArch64; for level 0, whether the current mode does.
    bool registerWidthOfLevel(std::uint32_t level) const;
    // Software of AArch32 has done without IT blocks of several instructions.
    bool isItDisabled() const { return itDisabled; }
    bool startsNonSecure() const { return resetNonSecure; }

    // --- Registers as translated code addresses them
    void *getRegisterAddress(RegisterId id) override;
    void *getRegisterAddressForWrite(RegisterId id) override;
    void *getNarrowRegisterAddress(RegisterId id) override;
    void *getVectorRegisterAddress(RegisterId id) override;
    void *getVectorUpperAddress(RegisterId id) override;
    HotRegisterBlock getHotRegisterBlock(unsigned width) override;
    int coreRegisterIndex(RegisterId id) const override;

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

    // --- Processor state
    // How a value lays out PSTATE: as SPSR_ELx does for AArch64, or as the AArch32 CPSR.
    enum class PstateLayout { AArch32, AArch64 };
    std::uint32_t getPstateAsSpsr() const;
    // Writes the masked bits, with all that follows from them.
    void writePstate(std::uint32_t value, std::uint32_t mask, PstateLayout layout);
    // The same for a saved value, whose mode must be a legal target. If it isn't, the mode stays as it is, the
    // illegal-state bit is set, and the answer is false.
    bool restorePstateFromSpsr(std::uint32_t value, std::uint32_t mask);
    bool isLegalTargetMode(std::uint32_t value) const;
    // MSR to PSTATE fields, each at its place in SPSR.
    void writePstateFields(std::uint64_t value, std::uint64_t mask);
    void writePstateField(std::uint64_t value, std::uint64_t mask); // by an instruction of its own

    void writeFpcr(std::uint64_t value);
    void writeFpsr(std::uint64_t value);
    // With an AArch64 EL3 nothing keeps Non-secure code from the floating-point unit but the traps.
    std::uint32_t readNsacr() const override { return el3IsAArch64 ? 0xC00 : nsacr; }

    // --- System registers. Writes change the bits that the core implements.
    std::uint64_t getSctlr(std::uint32_t level) const { return sctlr[bankOf(level)]; }
    void writeSctlr(std::uint64_t value, std::uint32_t level);
    std::uint32_t readCptrEl2() const;
    void writeCptrEl2(std::uint64_t value);
    std::uint32_t readCptrEl3() const { return cptrEL3.written.low; }
    void writeCptrEl3(std::uint64_t value);
    void writeDfsr(std::uint32_t value, std::uint32_t bank);
    void writeIfsr(std::uint32_t value, std::uint32_t bank);
    std::uint64_t readMdcrEl3() const { return el3IsAArch64 ? mdcrEL3 : mdcrEL3 & bitsOfSdcr; }
    void writeMdcrEl3(std::uint64_t value);
    static constexpr std::uint64_t bitsOfSdcr = 0x18BEC000; // what an AArch32 EL3 has of it
    std::uint64_t mdcrEL3 = 0;
    PostponedRegister cptrEL3;

    void synchronizeProfiling(); // PSB CSYNC
    void synchronizeTrace();     // TSB CSYNC

    // --- Errors that an error synchronisation barrier (ESB) deferred; a guest of EL2 has its own
    void deferErrors();
    std::uint64_t readDisr() const;
    void writeDisr(std::uint64_t value);

    // EL2 runs a host hypervisor (HCR_EL2.E2H); its regime, with that of its applications, applies to the current level.
    bool hasHostExtension() const { return hostExtension; }
    bool isHostRegime() const { return hostRegime; }
    // At EL1, a hypervisor that is to believe that it runs at EL2 (HCR_EL2.NV).
    bool isGuestHypervisor() const { return guestHypervisor; }

    // --- Registers that lie in memory for a guest hypervisor (HCR_EL2.NV2), in the page at VNCR_EL2. Some do so with
    // HCR_EL2.NV1 set, others with it clear.
    enum NestedCondition : std::uint8_t { WithNV1 = 1, WithoutNV1 = 2, WithAnyNV1 = 3 };
    bool isInMemory(NestedCondition condition) const { return nestedRegisters & condition; }
    // HCR_EL2.NV1 hides what exceptions to EL1 saved, and its vectors, unless it puts them into memory.
    bool isSavedStateHidden() const { return hidesSavedState; }
    bool showsNestedRegistersAsTheyAre = false; // to debuggers

    // The rules that access lists of AArch64 system registers are made of.
    RuvelAccessControls &accessControls() { return *controls; }

    std::uint64_t getHcrxInEffect() const { return hcrx; }
    // What the operation is on this core, with the permissions that it needs where the core is.
    CacheOperation withWriteChecks(CacheOperation operation) const;
    bool losesCleanedLines = false; // from data caches, up to where all agree
    std::uint32_t readIsr() const;
    std::uint32_t getSder() const { return sder.written.low; }
    std::uint32_t getEffectiveSder() const { return sder.applied.low; }
    void writeSder(std::uint32_t value);
    std::mt19937_64 randomNumbers;
    // Of some products they come from a device, which can fail.
    std::function<std::optional<std::uint64_t>(bool isReseeded)> externalRandomNumbers;
    bool isBarrierComplete() const override;
    void raiseUndefinedInstruction(std::uint32_t size) override;

    // Null where the core has none.
    const std::unique_ptr<FineGrainedTraps> fineGrainedTraps;
    AllocationTags *const tags; // null where the core has none
    TimerComponent *timer = nullptr;
    GICv3::CPUInterface *interruptInterface = nullptr;
    BranchRecords *branchRecords = nullptr;
    Transactions *transactions = nullptr;
    void recordBranch(std::uint64_t target, std::uint32_t kind);

    // --- Branch target identification
    std::uint8_t branchType = 0; // PSTATE.BTYPE: what the last instruction was, if an indirect branch
    std::uint8_t acceptedBranchType = 0; // what trace tools still see of it when its target begins
    void acceptBranchType();
    // An indirect branch led to an instruction of a guarded page; a bit for each type of branch that may lead there, and
    // bit 4 if type 3 may where software allows it. Then, the exception.
    std::uint32_t isBranchTargetRefused(std::uint32_t allowedTypes);
    void raiseBranchTargetException();

    // --- Software steps (MDSCR_EL1.SS)
    void contextSynchronization() final;
    bool takeSoftwareStep() override;
    void endSoftwareStep() override;
    // For trace tools, around what changes system registers that no instruction names.
    void rememberRegisters() override;
    void reportChangedRegisters() override;

    // --- Debug state: the core stands still, and executes what an external debugger gives it. Exceptions of such instructions
    // change the level and its syndrome, but don't lead to a handler.
    void enterDebugState();
    void leaveDebugState();
    // The debugger wants something, or masks other interrupts. Safe on any simulation thread.
    void debugRequestsChanged();
    // Two halfwords in AArch32, the first one in the lower half; before version 8, an A32 instruction.
    void executeInDebugState(std::uint32_t instruction);
    bool mayEnterInDebugState(std::uint32_t level) const; // by DCPS1 to DCPS3
    void enterInDebugState(std::uint32_t level);
    void returnInDebugState(); // by DRPS
    void forgetSavedState(std::uint32_t level);
    std::uint64_t restartAddress = 0; // DLR_EL0
    std::uint64_t restartStatus = 0;  // DSPSR_EL0
    // Exceptions of the debugger's instructions leave these unknown until it writes them.
    enum RestartPart : std::uint32_t { AddressPart = 1, StatusPart = 2 };
    std::uint32_t unknownRestartParts = AddressPart | StatusPart;
    std::uint32_t unknownSavedStates = 0; // SPSR_ELx, by level

    // --- Exceptions
    void raiseHalt(std::uint32_t returnOffset, std::uint32_t comment);
    void raiseWithSyndrome(std::uint32_t syndrome) override;
    void raiseBreakpoint(std::uint32_t returnOffset, std::uint32_t comment) override;
    void raiseFPAccessTrap(std::uint32_t returnOffset, std::uint32_t accessMask, std::uint32_t syndrome) override;
    std::uint64_t accessSyndrome = 0; // of a data abort, besides what the fault says
    void raiseFpExceptionTrap(); // an instruction has raised floating-point exceptions that trap
    void raisePCAlignmentFault(bool traceBranch) override;
    void raiseSPAlignmentFault();
    std::uint32_t isExceptionReturnTrapped(); // a hypervisor emulates those of its guest
    void dataSynchronizationBarrier(std::uint32_t domain, std::uint32_t type) override;
    bool waitsAtSynchronizationBarriers() const override;
    // A hypervisor doesn't let its guest mask all interrupts.
    std::uint32_t isAllInterruptMaskTrapped() { return isBelowEnabledEL2() && hasBit(hcrx, 6); }
    // Until the virtual count reaches a value
    std::uint32_t executeWFIT(std::uint64_t count);
    std::uint32_t executeWFET(std::uint64_t count);
    void raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void exceptionReturn() override;
    void exceptionReturnToAddress(std::uint64_t address) { exceptionReturnTo(address, spsr[currentLevelByte]); }
    void exceptionReturnTo(std::uint64_t address, std::uint64_t status) override;

    // --- Host code for MRS and MSR. The key is the register's encoding, as in SysRegEncoding.
    // The check leaves an access outcome in ecx: 0 when the access may go on. The transfer does too, and has the value
    // in r12. Each returns which outcomes its code can leave: bit 1 for 1, bit 2 for 2, bits 3 to 11 for 7 to 15.
    // undefinedAlways alone means that there is nothing to call but the UNDEFINED exception.
    static constexpr std::uint32_t undefinedAlways = 0x10000;
    // The bits of fpAccessTrapWord that concern every floating-point instruction.
    static constexpr std::uint32_t floatingPointReasons = 0x1FFE1;
    std::uint32_t emitSpecialRegisterReadCheck(CodeGen &, std::uint32_t key);
    std::uint32_t emitSpecialRegisterRead(CodeGen &, std::uint32_t key);
    // Reads into r12 what is only a field of the core state; jumps away if somebody listens. False, with nothing written, for
    // other registers.
    bool emitQuietRegisterRead(CodeGen &, std::uint32_t key, CGLabel &heard);
    // Writes r12 where that changes nothing else, and jumps away if it does or somebody listens; false as above. Changes rax.
    bool emitQuietRegisterWrite(CodeGen &, std::uint32_t key, CGLabel &heard);
    // The same for the interrupt masks of PSTATE.
    bool emitQuietMaskWrite(CodeGen &, const HostArgument &value, std::uint64_t mask, CGLabel &heard);
    std::uint32_t emitSpecialRegisterWriteCheck(CodeGen &, std::uint32_t key);
    std::uint32_t emitSpecialRegisterWrite(CodeGen &, std::uint32_t key);

    bool hasSpecialRegister(std::uint32_t key) const;
    // As MRS would read it now, without its checks.
    std::uint64_t peekSpecialRegister(std::uint32_t key);
    // The register that an access comes to, where hypervisors have others than those that they name.
    std::uint32_t reachedSpecialRegister(std::uint32_t key) const;

    // MSR (immediate), and whatever else writes PSTATE fields.
    void emitWritePstateFieldsCall(CodeGen &, HostRegister value, std::uint64_t mask);
    void emitWritePstateFieldsImmediateCall(CodeGen &, std::uint64_t value, std::uint64_t mask);
    // Zero flag clear: the stack pointer in the register is misaligned, and the current level checks that.
    void emitTestMaskWord(CodeGen &, HostRegister stackPointer);
    void emitStoreRegister32(CodeGen &, RegisterId, HostRegister from) override;

protected:
    void traceInstruction(std::uint32_t opcode, std::uint32_t size) override;
    std::uint32_t getTracedStatus() const override { return getPstateAsSpsr() | acceptedBranchType << 10; }
    void traceFpSystemRegister(FpSystemRegister id, std::uint32_t value, std::uint32_t old, std::uint32_t mask) override;
    void nameSystemRegisters();
    void applySCR() override;
    void applyHCR() override;
    void updateCurrentSCTLR() final;
    void updateCoprocessorAccessSummary() final;
    void enterLevel() final;
    std::uint32_t getFpTrapsInAArch32() const;
    void updateInterruptRouting() final;
    void evaluateInterrupts() final;
    void evaluateWaitingInterrupts();
    std::uint8_t hasWaitingInterrupts = true; // else their masks matter to nobody

    void writeCPSRMasked(std::uint32_t value, std::uint32_t mask) override { writePstate(value, mask, PstateLayout::AArch32); }
    bool isModeChangeAllowed(std::uint32_t cpsr) override;
    void switchRegisterBank(std::uint32_t oldMode, std::uint32_t newMode) final;

    void takeUndefined(ExceptionRoute route) override;
    void takeCall(ExceptionRoute route, std::uint32_t returnOffset) override;
    void takeAbort(ExceptionRoute route, AbortKind kind) override;
    void takeInterrupt(ExceptionRoute route, bool isFiq) override;

    enum class ExceptionKind : std::uint32_t { Synchronous, Irq, Fiq, SError }; // in the order of their vectors
    // A transaction fails instead of an exception being taken.
    bool failsTransaction(ExceptionKind kind, bool isDebugEvent = false);
    void takeExceptionAArch64(std::uint32_t level, ExceptionKind kind, std::uint64_t preferredReturn, bool hasFaultAddress = false);

private:
    // The register that stands for a level's regime; applications of a host hypervisor have that of EL2.
    Bank bankOf(std::uint32_t level) const;
    std::uint64_t &stackPointerOf(std::uint32_t mode);
    void changeRegisterFile(std::uint32_t oldMode, std::uint32_t newMode); // to or from AArch32
    std::uint32_t getVectorCategory(std::uint32_t level) const;
    bool isPanSetOnEntry(std::uint32_t level) const;
    std::uint32_t completeSyndrome() const;
    void recordFaultAddress(std::uint32_t level);
    void recordFaultAddress(std::uint64_t address, std::uint32_t level);
    void updateTagChecks();

    void updateHostRegime();
    void deriveLevelControls();
    void followCurrentSctlr();
    void deriveFpAccess();
    bool isKnownTargetMode(std::uint32_t mode); // the same as isLegalTargetMode()
    bool isDataBigEndian() const;
    void updateSoftwareStep();
    void writeDebugPstate();
    void executeClassicInDebugState(std::uint32_t instruction);
    bool isFpTrappedByEL1() const;
    bool isFpTrappedByEL2() const;
    void resetControlRegisters(bool powerOn);
    // With a pattern, what has no value of its own after a reset.
    void fillRegisters(std::uint64_t pattern);
    // After their values were stored without the effects of writes.
    void applyControlRegisters();
    void followSCR(); // without its effect on timers: those of a restored core are as they were
    void serializeRegisters(cp::SerializationInterface &serializer);
    void serializeControlRegisters(cp::SerializationInterface &serializer);
    void serializeAArch32Registers(cp::SerializationInterface &serializer);
    void serializeFloatingPoint(cp::SerializationInterface &serializer);
    void serializeInputs(cp::SerializationInterface &serializer);
    // By the masks of a level that takes an interrupt; ordinarily there is one for each kind.
    bool isMasked(bool isNonMaskable, std::uint32_t level, bool ordinaryMask) const;
    // Whether a physical interrupt can be taken now; a core that waits is woken even if it can't.
    bool evaluatePhysical(ExceptionRoute route, bool masked, bool overridable, EventSource source);
    bool mayTake(ExceptionRoute route, bool masked, bool overridable) const;
    void limitInterrupts();
    // The same for one that a hypervisor has for its guest.
    bool evaluateVirtual(bool masked, EventSource source);
    decltype(Inputs::nonMaskable) nonMaskableInterrupts() const; // with those that a hypervisor makes up
    std::uint32_t takeError() override;
    std::uint32_t takeVirtualError() override;
    FaultInfo &describeError(FaultStatus status);
    bool Inputs::*errorTaken = &Inputs::abort; // the last one

    // --- MRS and MSR of registers that the state holds itself, not the table of system registers
    std::uint32_t emitSpecialRegisterCheck(CodeGen &, std::uint32_t key);
    std::uint64_t *specialRegisterStorage(std::uint32_t key);
    std::uint32_t *aarch32SpsrStorage(std::uint32_t key);
    void emitSpecialRegisterAddress(CodeGen &, std::uint32_t key);
    void emitStoreSpecialRegister(CodeGen &, std::uint32_t key);
    void emitSpecialRegisterValue(CodeGen &, std::uint32_t key);
    void emitReportSpecialRegister(CodeGen &, std::uint32_t key, bool isRead);
    std::uint32_t emitHypervisorRegisterCheck(CodeGen &, std::uint32_t key);
    bool mayLieInMemory(std::uint32_t key) const;
    void emitVncrAccess(CodeGen &, std::uint32_t key, bool isRead, CGLabel &done);

    bool seesVirtualErrors() const { return amo && !isTgeSet() && isBelowEnabledEL2(); }
    bool hidesErrors() const;

    // --- Execution states
    bool aarch64 = true;           // the current one
    bool resetWidthAArch64 = true; // by configuration, for power-on resets
    bool nextResetAArch64 = true;  // software may choose for the next warm reset
    bool resetNonSecure = false;
    std::uint32_t resetLevel = 3;

    // --- Registers of the exception levels
    std::uint64_t spEL[4] = {};    // but for the stack pointer in use, which lives in sp
    std::vector<std::uint64_t> systemRegistersBefore; // an exception, for trace tools
    std::uint64_t elr[4] = {};
    std::uint64_t spsr[4] = {};
    std::uint64_t rvbar = 0;
    std::uint64_t hcrx = 0; // HCRX_EL2 in effect
    void applyHCRX();

    // --- PSTATE fields that only AArch64 has
    std::uint8_t userAccessOverride = 0;
    std::uint8_t tagCheckOverride = 0;
    std::uint8_t allInterruptMask = 0;

    // --- What the control registers come to at the current level
    std::uint8_t daifAccess = 0;          // EL0 may change the interrupt masks
    std::uint32_t stackAlignmentMask = 0;
    bool itDisabled = false;              // as T32 code has been translated
    std::uint8_t hostExtension = 0;       // HCR_EL2.E2H
    std::uint8_t hostRegime = 0;
    std::uint8_t guestHypervisor = 0;
    std::uint8_t nestedRegisters = 0;     // the NestedCondition that holds
    std::uint8_t hidesSavedState = 0;
    // The same for levels that the core was in: it goes back and forth between a few.
    struct KnownLevel {
        std::uint64_t version = 0; // of the control registers
        SplitRegister sctlr;
        std::uint64_t hypervisorControls = 0; // HCR_EL2 in effect
        std::uint32_t fpAccessTraps = 0, stackAlignmentMask = 0;
        std::uint8_t daifAccess = 0, hostRegime = 0, guestHypervisor = 0, nestedRegisters = 0, hidesSavedState = 0;
        std::uint32_t legalTargets = 0; // of exception returns: a bit for each mode that was found to be one
    };
    std::array<KnownLevel, 32> knownLevels;
    KnownLevel &currentLevel() { return knownLevels[currentLevelByte | nonSecure << 2 | isRealm() << 3 | aarch64 << 4]; }
    std::uint64_t controlsVersion = 1;

    const std::uint64_t spsrWritable;
    std::unique_ptr<RuvelAccessControls> controls;
    CoreStateContext *a64Context = nullptr;

    struct WarmReset final : AsyncCallback {
        explicit WarmReset(CoreStateRuvel &core) : core(core) {}
        void run() override;

        CoreStateRuvel &core;
        bool isRequested = false;
    } warmReset{*this};
};
