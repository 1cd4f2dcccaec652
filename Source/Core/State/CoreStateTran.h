#pragma once

#include "Bus/AtomicPayload.h"
#include "Core/State/CoreStateDovo.h"
#include "Core/State/EventCounts.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/State/RunControl.h"
#include "Core/State/CoreSchedulerCoreState.h"

class CoreFeatures;
class CoreStateContext;
class CoreStateRuvel;
class SysCoproc;
class UnpredictablePolicy;

// What decoders, translators and translated code use of a core: words that generated code addresses directly, and
// operations that it calls, as far as all profiles have them: it calls those of one profile where that has them. The address of
// this object is the first argument of each such call.
class CoreStateTran : public CoreStateDovo {
public:
    explicit CoreStateTran(const CoreFeatures &features);

    const CoreFeatures &features;

    // Null unless the core can run AArch64.
    virtual CoreStateRuvel *asCoreStateRuvel() { return nullptr; }

    // Null until registerTraceSources().
    std::unique_ptr<CoreTraceSources> traces;

    // --- Words that translated code holds in host registers or addresses by itself
    CoreSchedulerCoreState quantum;
    std::uint64_t instructionCount = 0;
    EventCounts events;
    std::uint8_t recordsBranches = 0;    // BranchRecords wants to know of each; heeded by code translated while mayRecordBranches
    bool mayRecordBranches = false;
    std::uint64_t countBase = 0;         // while translated code runs: instructions executed and ticks left
    std::uint64_t codePage = 0;          // where the page of A64 code that runs is in guest memory: see emitLoadCodeAddress
    std::uint64_t loadedValue = 0;       // what an instruction has loaded and still needs after an access or a call
    std::uint32_t exclusiveAccessFlag = 0; // the last instruction of a software step was a load-exclusive
    bool instructionStepped = false;       // there is such an instruction, and no exception since
    std::uint32_t stackLimit = 0;        // M profile: below it no instruction may put the stack pointer
    std::uint8_t currentLevelByte = 3;   // exception level
    std::uint8_t debugStateByte = 0;     // halted in debug state
    std::uint8_t coreNumber = 0;         // in the cluster
    std::uint8_t transactionDepth = 0;   // 0 outside transactions
    std::uint8_t debuggerStep = 0;       // one instruction runs at a debugger's request
    std::uint8_t wentStraight = 0;       // see OpTranslator
    std::uint8_t runsAlone = 0;          // each instruction: the run is about to reach its limit
    alignas(16) std::byte vectorCopies[10][16] = {}; // of host registers, while a memory access calls C++
    alignas(16) std::byte transferBuffer[128] = {}; // between translated code and the routines that it calls

    // --- Instruction set and time
    // The context of the current instruction set, made current: it translates and runs the code at the PC.
    virtual CoreStateContext *getTranslationContext() = 0;
    // Bit 0 T32, bit 1 Kestrix; 4 in AArch64.
    virtual std::uint32_t getInstructionSetState() const = 0;
    std::uint32_t getCurrentMode() const { return cpsrWord & 31; }
    virtual std::uint64_t getCurrentPC() const = 0;
    virtual void setPC(std::uint64_t address) = 0;
    bool hasPendingWork() const { return runFlags & (RunFlag::SignalsChanged | RunFlag::PendingWork); }

    // --- Exceptions that an instruction raises. The PC is the address of the instruction; afterwards it is where the
    // guest goes on. A return offset is added to the PC to give the address that the exception returns to in AArch32;
    // syndromes have the layout of ESR.
    virtual void raiseUndefinedInstruction(std::uint32_t returnOffset) = 0;
    virtual void raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome) = 0;
    virtual void raiseHypervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome) = 0;
    virtual void raiseSecureMonitorCall(std::uint32_t returnOffset, std::uint32_t syndrome) = 0;
    virtual void raiseTrapToLevel(std::uint32_t level, std::uint32_t syndrome) = 0;
    virtual void raiseWithSyndrome(std::uint32_t) {}
    virtual void raiseIllegalState(std::uint32_t) {}
    virtual void raiseBreakpoint(std::uint32_t returnOffset, std::uint32_t comment) = 0;
    virtual void raiseCoprocessorTrap(std::uint32_t returnOffset, std::uint32_t syndrome) = 0;
    // accessMask: the bits of fpAccessTrapWord that stopped the instruction.
    virtual void raiseFPAccessTrap(std::uint32_t returnOffset, std::uint32_t accessMask, std::uint32_t syndrome) = 0;
    // The memory system has described the fault.
    virtual void raiseDataAbort(std::uint32_t returnOffset, std::uint32_t syndrome) = 0;
    virtual void raisePrefetchAbort() = 0;
    virtual void raisePCAlignmentFault(bool) {}
    // What a breakpoint has to say to the instruction at the PC, a BreakpointAnswer; then, what follows unless it may go on.
    virtual std::uint32_t isBreakpointHit(std::uint32_t id) = 0;
    virtual void breakpointHook(std::uint32_t answer) = 0;
    virtual void exceptionReturn() = 0;
    virtual void exceptionReturnTo(std::uint64_t address, std::uint64_t status) = 0;

    virtual std::uint32_t trapsDivisionByZero() { return 0; }
    virtual void raiseDivideByZero(std::uint32_t) {} // its size

    // Takes a pending interrupt or asynchronous exception; false when there is none to take.
    virtual bool takePendingEvent() = 0;

    // --- Reports of translated code to trace tools, about the instruction at the PC
    enum BranchKind : std::uint32_t { IsConditionalBranch = 1, IsBranchWithLink = 2, IsIndirectBranch = 4, IsReturnBranch = 8, ExchangesSet = 16 };
    virtual void traceInstruction(std::uint32_t, std::uint32_t) {} // its opcode and size
    void traceBranch(std::uint64_t target, std::uint32_t kind);
    void traceSkippedBranch(std::uint64_t target);
    void warnRecursiveBranch() { traces->fire(CoreTrace::RecursiveBranch, pc); }
    void traceHalt(std::uint32_t immediate);
    // Bytes in bits 7:0, of an element in bits 15:8; from bit 20 on, the trace's number for the kind of access
    enum AccessKind : std::uint32_t {
        IsLoad = 0,
        IsWithoutResult = 1 << 15, // of an atomic operation: it only stores for the core
        IsStore = 1 << 16,
        IsUnprivileged = 1 << 17,
        IsOrdered = 1 << 18,
        IsOfVector = 1 << 19,
        IsExclusive = 1 << 20,
        IsAtomicOperation = 3 << 20, // the first of them
        IsSwap = 11 << 20,
        IsComparison = 12 << 20,
        IsComparedStore = 13 << 20,
        AnyAtomicAccess = 15 << 20,
    };
    // The transfer buffer has what an atomic operation stores, and what it expects from this element on.
    static constexpr unsigned expectedElement = 4;
    enum AccessResponse : std::uint32_t { AccessAborted, AccessDone, ExclusiveFailed };
    void traceStoredRange(std::uint64_t address, std::uint32_t bytes) { traces->fire(CoreTrace::StoredRange, address, address + bytes - 1); }
    virtual void traceBeforeAccess(std::uint32_t /*isStore*/) {}
    virtual void prefetch(std::uint64_t /*address*/, std::uint32_t /*operation, as PRFM has it*/) {}
    // The address, an AccessKind, an AccessResponse and the data.
    virtual void traceAccess(std::uint64_t, std::uint32_t, std::uint32_t, const void *) {}
    // Of an access that is about to raise an abort, when it is traced. A load has no data then.
    struct {
        std::uint64_t address;
        std::uint32_t kind; // 0 for others
    } failedAccess = {};
    // Of an atomic access that is traced: its operation as the trace numbers it, its bytes, and its operands. Whoever reports
    // it gives what was loaded, or null before the access.
    struct {
        std::uint32_t operation = 0;
        std::uint32_t bytes = 0; // 0 when there is none
        bool compares = false, hasResult = false;
        std::uint64_t operand[2] = {}, expected[2] = {};
    } atomicAccess;
    qx::AtomicUpdate atomicUpdate;
    virtual void traceAtomic(std::uint64_t /*address*/, const void * /*loaded*/) {}

    // Runs the call that a semihosting instruction of this size asks for, and goes on behind the instruction.
    virtual void semihostingCall(std::uint32_t size) = 0;

    // --- Floating-point registers. AArch64 has one S and one D register in each vector register, AArch32 packs them.
    enum class RegisterLayout { Current, AArch32, AArch64 };
    std::uint32_t readSRegister(unsigned number, RegisterLayout layout = RegisterLayout::Current);
    std::uint64_t readDRegister(unsigned number, RegisterLayout layout = RegisterLayout::Current);
    void writeSRegister(unsigned number, std::uint32_t value, RegisterLayout layout = RegisterLayout::Current);
    void writeDRegister(unsigned number, std::uint64_t value, RegisterLayout layout = RegisterLayout::Current);
    // The result of an instruction, of 2, 4 or 8 bytes. In AArch64 the rest of the register becomes zero, or that of
    // another one while software asks for it (FPCR.NEP).
    void writeScalarResult(unsigned place, std::uint64_t value, unsigned bytes, unsigned mergedPlace);
    // For trace tools, before and after an instruction writes vector registers that follow each other, or D registers in
    // AArch32: a bit for each byte.
    void rememberVectorRegisters(unsigned first, unsigned count);
    void reportDoubleWrites(unsigned first, unsigned count, std::uint32_t writtenBytes);
    void reportQuadWrites(unsigned first, unsigned count, std::uint32_t writtenBytes);
    void reportExecution(CoreTrace source) { traces->fire(source); }

    // --- Waiting and synchronisation
    // These two return 0 when the core waited or is to wait, 1 when the instruction is complete, 2 when it traps.
    virtual std::uint32_t executeWFI() = 0;
    virtual std::uint32_t executeWFE() = 0;
    virtual void setLocalEvent() = 0;  // SEVL
    virtual void pulseEventLine() = 0; // SEV
    virtual void passSlice() = 0;      // YIELD: the time that the core may run passes without it
    // Barriers, with the domain and the type that the instructions name.
    virtual void dataSynchronizationBarrier(std::uint32_t domain, std::uint32_t type) = 0;
    virtual void dataMemoryBarrier(std::uint32_t domain, std::uint32_t type) = 0;
    virtual void instructionSynchronizationBarrier() = 0;
    // A context synchronisation event that isn't a barrier, such as an exception return.
    virtual void contextSynchronization() = 0;

    SysCoproc *sysCoproc = nullptr;
    UnpredictablePolicy *unpredictablePolicy = nullptr;

protected:
    void traceFpSystemRegister(FpSystemRegister id, std::uint32_t value, std::uint32_t old, std::uint32_t mask) override;
    void traceRaisedFlags(std::uint32_t raised) override;

private:
    bool isWideLayout(RegisterLayout layout) const;
    void writeWideRegister(unsigned number, std::uint64_t low);
    std::uint64_t rememberedVectors[32][2] = {};
};
