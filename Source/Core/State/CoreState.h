#pragma once

#include "Bus/AtomicPayload.h"
#include "Core/CoreUnit.h"
#include "Core/State/CoreStatePorts.h"
#include "Core/State/EventCounts.h"
#include "Core/State/FloatingPointState.h"
#include "Core/State/InstructionSampler.h"
#include "Core/State/RunControl.h"
#include "Core/State/TurnWords.h"
#include "Core/State/SyncLevel.h"
#include "Framework/LateRegisters.h"

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <typeinfo>
#include <utility>
#include <vector>

class CodeGen;
class CoreCodeBlockAllocator;
class CoreExtensions;
class CoreFeatures;
class CoreMemory;
class CoreScheduler;
class CoreStateContext;
class CoreStateRuvel;
enum class CoreTrace : std::uint8_t;
class CoreTraceSources;
class DebuggerImpl;
struct ForcedEvents;
enum class HostCondition : std::uint8_t;
struct HostRegister;
class InstructionPrinter;
enum class InstructionSet : std::uint32_t;
class SemiHost;
enum class SyncReason : std::uint32_t;
class SysCoproc;
class UnpredictablePolicy;
class V8DebugBackend;
class VMSA;
namespace cp {
class SerializationInterface;
}
namespace kq {
class ComponentTrace;
}

// Registers with wide consequences, by what follows from them. At a synchronisation point it comes in this order.
namespace lateRegister {

enum Number : unsigned {
    Sctlr = 2,
    Hsctlr = 4,
    Hcr = 5,
    Hcrx = 6,
    AcceleratorData = 7,
    Cpacr = 9,
    Hcptr = 10,
    Hdcr = 11,
    CptrEl3 = 12,
    Scr = 14,
    PointerKeys = 25,
    Sder = 30,
    Profiling = 31,
    PartitionMappings = 51,
    TraceBuffer = 55,
    PatchSelection = 58,
};

}

// What all profiles have of a core: how it runs and waits, words that translated code addresses directly, operations that it calls,
// and host code that reads and writes the registers. The address of this object is the first argument of each such call; what only
// one profile has, its class declares.
//
// It belongs to the core's simulation thread.
class CoreState : public FloatingPointState {
public:
    CoreState(std::string instanceName, const CoreFeatures &features);
    ~CoreState() override;

    const CoreFeatures &features;
    const std::string &getInstanceName() const { return instanceName; }
    // Null unless the core has exception levels.
    virtual CoreStateRuvel *asCoreStateRuvel() { return nullptr; }
    // Once, when the core's features are final and before the first reset: declares the trace sources, creates the
    // instruction-set contexts, and makes whatever else needs the finished configuration.
    virtual void registerTraceSources();
    virtual void publishTraceSources(kq::ComponentTrace &registry);
    // Null until registerTraceSources().
    std::unique_ptr<CoreTraceSources> traces;

    // --- Words that translated code holds in host registers or addresses by itself
    TurnWords turn;
    std::uint64_t instructionCount = 0;
    EventCounts events;
    std::uint8_t recordsBranches = 0;    // BranchRecords wants to know of each; heeded by code translated while mayRecordBranches
    bool mayRecordBranches = false;
    std::uint64_t countBase = 0;         // while translated code runs: instructions executed and ticks left
    std::uint64_t loadedValue = 0;       // what an instruction has loaded and still needs after an access or a call
    std::uint32_t exclusiveAccessFlag = 0; // the last instruction of a software step was a load-exclusive
    bool instructionStepped = false;       // there is such an instruction, and no exception since
    std::uint64_t scr = 0;               // SCR_EL3, SCR
    std::uint32_t stackLimit = 0;        // M profile: below it no instruction may put the stack pointer
    std::uint8_t exceptionLevel = 3;
    std::uint8_t isHalted = 0;           // in debug state
    std::uint8_t coreNumber = 0;         // in the cluster
    std::uint8_t transactionDepth = 0;   // 0 outside transactions
    std::uint8_t debuggerStep = 0;       // one instruction runs at a debugger's request
    std::uint8_t wentStraight = 0;       // see OpTranslator
    std::uint8_t runsAlone = 0;          // each instruction: the run is about to reach its limit
    alignas(16) std::byte vectorCopies[10][16] = {}; // of host registers, while a memory access calls C++
    alignas(16) std::byte transferBuffer[128] = {}; // between translated code and the routines that it calls

    // --- Neighbours, none of them owned; the core component sets them before the first reset
    SysCoproc *sysCoproc = nullptr;
    UnpredictablePolicy *unpredictablePolicy = nullptr;
    CoreScheduler *scheduler = nullptr;
    CoreMemory *memory = nullptr; // by attachMemory()
    DebuggerImpl *debugger = nullptr;
    VMSA *mmu = nullptr;                    // the memory system again; null on cores of the M profile
    V8DebugBackend *debugBackend = nullptr; // the same
    SemiHost *semihosting = nullptr;
    InstructionSampler *sampler = nullptr; // where the core has one
    ForcedEvents *forced = nullptr;        // the same
    CoreExtensions *extensions = nullptr;  // they know instructions that the core doesn't, and those of coprocessors

    // --- Units that come with features
    template <class Unit, class... Arguments>
    Unit &addUnit(Arguments &&...arguments)
    {
        auto unit = std::make_unique<Unit>(std::forward<Arguments>(arguments)...);
        Unit &added = *unit;
        units.push_back(std::move(unit));
        if constexpr (!std::is_same_v<decltype(&Unit::contextChanged), void (CoreUnit::*)()>)
            contextFollowers.push_back(&added);
        return added;
    }
    // Null where the core has none. For what is built once: who needs a unit while the core runs keeps the answer.
    template <class Unit>
    Unit *find() const
    {
        for (const auto &unit : units) // mostly enough, and much faster than to try casts
            if (typeid(*unit) == typeid(Unit))
                return dynamic_cast<Unit *>(unit.get());
        for (const auto &unit : units)
            if (const auto found = dynamic_cast<Unit *>(unit.get()))
                return found;
        return nullptr;
    }
    std::vector<std::unique_ptr<CoreUnit>> units;
    std::vector<CoreUnit *> contextFollowers; // the units that have something to do in contextChanged()

    // --- Reset. Profiles reset their own registers and call these.
    // Of the whole core: its memory system, its registers and its units.
    void restart(bool powerOn);
    bool startsWithFloatingPoint = false; // by configuration, after power-on resets
    // enableFp: as if software had enabled the floating-point unit.
    virtual void reset(bool enableFp, bool clearCount);
    virtual void resetFpState(bool enableFp);
    // Every reset begins with it.
    virtual void takeReset();
    // A program that has ended holds the core no longer: a reset is asked for.
    void forgetEnd();

    // --- Instruction set
    // The context of the current instruction set, made current: it translates and runs the code at the PC.
    virtual CoreStateContext *getTranslationContext() = 0;
    // Bit 0 T32, bit 1 Kestrix; 4 in AArch64.
    virtual std::uint32_t getInstructionSetState() const = 0;
    std::uint32_t getCurrentMode() const { return cpsrWord & 31; }
    virtual std::uint64_t getCurrentPC() const = 0;
    virtual void setPC(std::uint64_t address) = 0;

    // --- Run state
    CoreRunState getRunState() const { return runState; }
    // Drives the standby outputs and wakes the scheduler as the change demands.
    void setRunState(CoreRunState state);
    void setRunStateRaw(CoreRunState state) { runState = state; }
    // Ends the wait of an idle core.
    void wakeScheduler();
    // Waits in standby while the core has to; false when it can't run now.
    virtual bool runUntilStop() { return true; }
    // Runs the current instruction-set context until something makes it leave.
    void execute();
    // After an instruction that ran outside translated code.
    void countInstructionAndTick();
    bool isStepping = false;
    // The last instruction ran alone, and in a block the core would look neither at the time nor for interrupts behind it.
    bool isWithinBlock = false;

    // --- General registers as semihosting and debuggers number them; a profile knows more of them
    virtual std::uint64_t readRegisterByIndex(std::uint32_t index) = 0;
    virtual void writeRegisterByIndex(std::uint32_t index, std::uint64_t value) = 0;

    // --- Floating-point registers. AArch64 has one S and one D register in each vector register, AArch32 packs them.
    enum class RegisterLayout { Current, AArch32, AArch64 };
    std::uint32_t readSRegister(unsigned number, RegisterLayout layout = RegisterLayout::Current);
    std::uint64_t readDRegister(unsigned number, RegisterLayout layout = RegisterLayout::Current);
    void writeSRegister(unsigned number, std::uint32_t value, RegisterLayout layout = RegisterLayout::Current);
    void writeDRegister(unsigned number, std::uint64_t value, RegisterLayout layout = RegisterLayout::Current);
    // The result of an instruction, of 2, 4 or 8 bytes. In AArch64 the rest of the register becomes zero, or that of
    // another one while software asks for it (FPCR.NEP).
    void writeScalarResult(unsigned place, std::uint64_t value, unsigned bytes, unsigned mergedPlace);

    // --- Checkpoints
    // How the core has come out of reset, which says what other values mean. One that is restored is reset like that.
    virtual void serializeReset(cp::SerializationInterface &serializer, bool enableFp);
    // The whole state, in a checkpoint.
    virtual void serialize(cp::SerializationInterface &serializer) = 0;

    // --- Exceptions that an instruction raises. The PC is the address of the instruction; afterwards it is where the
    // guest goes on. A return offset is added to the PC to give the address that the exception returns to in AArch32;
    // syndromes have the layout of ESR.
    virtual void raiseUndefinedInstruction(std::uint32_t returnOffset) = 0;
    virtual void raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome) = 0;
    virtual void raiseIllegalState(std::uint32_t size) = 0;
    virtual void raiseBreakpoint(std::uint32_t returnOffset, std::uint32_t comment) = 0;
    virtual void raiseCoprocessorTrap(std::uint32_t returnOffset, std::uint32_t syndrome) = 0;
    // accessMask: the bits of fpAccessTrapWord that stopped the instruction.
    virtual void raiseFPAccessTrap(std::uint32_t returnOffset, std::uint32_t accessMask, std::uint32_t syndrome) = 0;
    // The memory system has described the fault.
    virtual void raiseDataAbort(std::uint32_t returnOffset, std::uint32_t syndrome) = 0;
    virtual void raisePrefetchAbort() = 0;
    virtual std::uint32_t trapsDivisionByZero() = 0;
    virtual void raiseDivideByZero(std::uint32_t size) = 0;

    // What a breakpoint has to say to the instruction at the PC, a BreakpointAnswer; then, what follows unless it may go on.
    std::uint32_t isBreakpointHit(std::uint32_t id);
    virtual void breakpointHook(std::uint32_t answer);
    // Runs the call that a semihosting instruction of this size asks for, and goes on behind the instruction.
    void semihostingCall(std::uint32_t size);

    // --- Interrupts and events
    // An input signal has changed: interrupts are evaluated before the next block.
    void signalsChanged() { runFlags |= RunFlag::SignalsChanged; }
    bool hasPendingWork() const { return runFlags & (RunFlag::SignalsChanged | RunFlag::PendingWork); }
    // Takes a pending interrupt or asynchronous exception; false when there is none to take.
    virtual bool takePendingEvent() = 0;
    // An asynchronous external abort waits in the memory system's saved fault record.
    virtual void signalAsyncAbort() = 0;
    void raiseImpreciseAbort();
    void sendEvent(EventSource source);
    void signalWfiWakeup(std::uint32_t reason);
    // What the core then sees: at once, unless it has DelayedCauses.
    void takeEvent();
    void takeWakeup();
    void clearEventRegister();
    bool eventRegister = false;
    bool wfiWakePending = false;
    bool hasCompanions = false; // other cores of the cluster

    // --- Waiting and synchronisation
    // These two return 0 when the core waited or is to wait, 1 when the instruction is complete, 2 when it traps.
    virtual std::uint32_t executeWFI() = 0;
    virtual std::uint32_t executeWFE() = 0;
    void setLocalEvent();  // SEVL
    void pulseEventLine(); // SEV
    void useUpTurn();      // YIELD: the time that the core may run passes without it
    void endTurn();        // other cores go on before the next instruction
    bool endsTurnsInLocks = false; // behind each load-exclusive, to find out what software makes of stores that fail
    // Barriers, with the domain and the type that the instructions name.
    virtual void dataSynchronizationBarrier(std::uint32_t domain, std::uint32_t type);
    void dataMemoryBarrier(std::uint32_t domain, std::uint32_t type);
    // Whether there is anything to do at a DMB, and at a DSB. When that changes, all code is translated anew.
    bool waitsAtMemoryBarriers() const;
    virtual bool waitsAtSynchronizationBarriers() const;
    virtual void instructionSynchronizationBarrier();
    // A context synchronisation event that isn't a barrier, such as an exception return.
    virtual void contextSynchronization();

    // Software has the core execute one instruction, and then take an exception.
    bool softwareStepActive = false;
    virtual void endSoftwareStep() = 0;

    // --- Deferred work
    LateRegisters lateRegisters; // by lateRegister::Number
    void applyLateWrites();

    // Work for the next instruction boundary. The callback must live until it has run or was cancelled.
    class AsyncCallback {
    public:
        virtual ~AsyncCallback() = default;
        virtual void run() = 0;
    };
    void postponeAsyncCallback(AsyncCallback *callback);
    void runAsyncCallbacks();
    void cancelAsyncCallback(AsyncCallback *callback);

    // --- Translated code
    // Creates the context that runs an instruction set; the state owns it.
    CoreStateContext *addInstructionSetContext(InstructionSet instructionSet);
    void selectExecutionContext(CoreStateContext *context);
    CoreStateContext *currentContext() const { return executionContext; }
    CoreCodeBlockAllocator &codeBlocks();
    void attachMemory(CoreMemory &memory);
    void requestCodeCacheFlush() { runFlags |= RunFlag::FlushCodeCache; }
    // Never while translated code runs.
    void flushTranslations();
    // What an instruction takes from the turn.
    std::uint64_t getInstructionCost() const;
    // The turn is used up; returns what there is to go on with.
    std::int64_t checkTurn();
    // The next instruction is to run alone, between the other two.
    bool isSampleDue() const { return sampler && sampler->isDue(); }
    void beginSample() { sampler->begin(); }
    void endSample() { sampler->end(); }
    // Translated code looks at the time before each instruction while the sampler wants it to; it has translations of its own
    // for that.
    void setStopsAnywhere(bool on);
    bool stopsAnywhere() const { return isStoppingAnywhere; }
    // The most instructions that a block may hold, 1 to 1024; anything else means 1024.
    void setMaxLatency(std::uint32_t instructions);
    std::uint32_t getMaxLatency() const { return maxLatency; }
    SyncLevel syncLevel{[this] { requestCodeCacheFlush(); }};
    // Whether a plug-in executes the instruction in place of the core, or one that is undefined, and whether there may be such instructions.
    bool isForPlugin(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::uint8_t size, bool isUndefined) const;
    bool hasPluginInstructions() const;

    // --- Host code for registers. One without storage in the view reads as zero; a write to it is dropped.
    //
    // rax and r10 may change in any of the following unless they are operands, others only where it says so.
    void emitLoadRegister64(CodeGen &, HostRegister to, RegisterId);
    void emitLoadRegister32(CodeGen &, HostRegister to, RegisterId);
    void emitStoreRegister64(CodeGen &, RegisterId, HostRegister from);
    virtual void emitStoreRegister32(CodeGen &, RegisterId, HostRegister from);

    // As the extended-register instructions do it, from the 64-bit view.
    enum class Extend : std::uint8_t { None, ZeroByte, ZeroHalf, ZeroWord, SignByte, SignHalf, SignWord };
    void emitLoadRegisterExtended(CodeGen &, HostRegister to, RegisterId, Extend);

    // Bits 63:0 (half 0) or 127:64 (half 1) of a vector register.
    void emitLoadVectorHalf64(CodeGen &, HostRegister to, RegisterId, unsigned half);
    void emitStoreQRegisterHigh(CodeGen &, RegisterId, HostRegister from);

    // --- ... for condition flags. The first group takes them from the host's flags, which don't survive.
    void emitStoreNZCVAdd(CodeGen &);
    void emitStoreNZCVSub(CodeGen &); // the guest's carry is the opposite of the host's borrow
    void emitStoreFlags(CodeGen &, std::uint32_t which); // of HostFlagN, HostFlagZ and HostBorrow, from the host's carry; the others stay
    void emitSetNZCV(CodeGen &, unsigned nzcv);
    // Between the flags and bits 31:28 of a register, whose other bits read as zero. Storing changes the register.
    void emitLoadNZCV(CodeGen &, HostRegister to);
    void emitStoreNZCV(CodeGen &, HostRegister from);
    // The host's carry flag becomes the opposite of the guest's.
    void emitBorrowToHost(CodeGen &);

    // Tests one of the 16 conditions. Returns the host condition under which it passes.
    HostCondition emitTestCondition(CodeGen &, unsigned condition);
    // The same while the host's flags are the guest's, but for a borrow in place of the carry, as they are behind emitStoreNZCVAdd, emitStoreNZCVSub
    // and this:
    void emitFlagsToHost(CodeGen &);
    static HostCondition emitTestHostFlags(CodeGen &, unsigned condition);

    // --- ... for other program status
    // Into the lowest bits.
    void emitLoadGe(CodeGen &, HostRegister to);
    void emitStoreGe(CodeGen &, HostRegister from); // in the bits where the CPSR has them, the others zero
    void emitSetQFlag(CodeGen &);
    void emitSetItState(CodeGen &, unsigned itState);
    void emitLoadFpscr(CodeGen &, HostRegister to);
    void emitLoadFpscrStatus(CodeGen &, HostRegister to);
    // Leaves the zero flag clear when a reason in the mask denies the instruction; ecx holds the reasons.
    void emitTestAccessTrapBits(CodeGen &, std::uint32_t mask);

    // --- ... for addresses. A64 code names those of the guest by their distance from the page that it was translated from:
    // processes that have the page at different addresses can share it. Flags and other registers stay as they are. Both addresses
    // are those of the translation: the wanted one, and that of an instruction in the page whose code is written.
    void emitLoadCodeAddress(CodeGen &, HostRegister to, std::uint64_t address, std::uint64_t instruction);
    // Before code of the page that the guest address in r12 lies in. Changes r12 and the flags.
    void emitEnterCodePage(CodeGen &);

    // --- ... for what translated code keeps in host registers: the tick budget, from which the instruction count follows, the
    // floating-point flags, and some of the guest's general registers, which lie elsewhere in AArch32. The code changes rax
    // and the flags.
    void emitLoadSchedulerWords(CodeGen &, bool isAArch64);
    // Pays what the code owes. The flags say "greater" as long as it may go on: there is time left, and no run flag set.
    void emitCompareTime(CodeGen &);
    void emitStoreSchedulerWords(CodeGen &, bool isAArch64);
    // The guest's registers alone.
    void emitLoadPinnedRegisters(CodeGen &, bool isAArch64);
    void emitStorePinnedRegisters(CodeGen &, bool isAArch64);
    // What code keeps for a while in xmm6 to xmm15, which host calls change.
    void emitLoadVectorCopies(CodeGen &);
    void emitStoreVectorCopies(CodeGen &);

    // --- For trace tools: instructions
    // Translated code reports each one when it starts, if anybody listens. What is only known when it is done comes
    // right before the next one, or when translated code is left.
    bool tracesInstructions() const;
    // Else it suffices to report those that end in the next page, and to note the others, for the exceptions that they raise.
    bool tellsOfEachInstruction() const;
    void emitNoteInstruction(CodeGen &);
    virtual void traceInstruction(std::uint32_t opcode, std::uint32_t size);
    void finishInstructionTrace();
    // One that can't be fetched, before its exception. Cores of the M profile tell of none.
    void traceUnfetchedInstruction(std::uint32_t size);
    // As the current instruction set reads it.
    void printInstruction(std::uint64_t address, std::uint32_t opcode, std::uint32_t itState, std::span<char> text);
    enum BranchKind : std::uint32_t { IsConditionalBranch = 1, IsBranchWithLink = 2, IsIndirectBranch = 4, IsReturnBranch = 8, ExchangesSet = 16 };
    void traceBranch(std::uint64_t target, std::uint32_t kind);
    void traceSkippedBranch(std::uint64_t target);
    void warnRecursiveBranch();
    void traceHalt(std::uint32_t immediate);
    void reportExecution(CoreTrace source);

    // --- ... registers
    // A write to R0 to R14, in AArch32 and on M-profile cores.
    virtual void reportRegister(unsigned number, std::uint32_t before);
    // Before and after an instruction writes vector registers that follow each other, or D registers in AArch32: a bit for each
    // byte.
    void rememberVectorRegisters(unsigned first, unsigned count);
    void reportDoubleWrites(unsigned first, unsigned count, std::uint32_t writtenBytes);
    void reportQuadWrites(unsigned first, unsigned count, std::uint32_t writtenBytes);

    // --- ... accesses to memory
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
    void traceStoredRange(std::uint64_t address, std::uint32_t bytes);
    void traceBeforeAccess(std::uint32_t isStore);
    void prefetch(std::uint64_t address, std::uint32_t operation); // as PRFM has it
    // With an AccessKind and an AccessResponse.
    void traceAccess(std::uint64_t address, std::uint32_t access, std::uint32_t response, const void *data);
    // Of an access that is about to raise an abort, when it is traced. A load has no data then.
    struct {
        std::uint64_t address;
        std::uint32_t kind; // 0 for others
    } failedAccess = {};
    void traceFailedAccess();
    // Of an atomic access that is traced: its operation as the trace numbers it, its bytes, and its operands. Whoever reports
    // it gives what was loaded, or null before the access.
    struct {
        std::uint32_t operation = 0;
        std::uint32_t bytes = 0; // 0 when there is none
        bool compares = false, hasResult = false;
        std::uint64_t operand[2] = {}, expected[2] = {};
    } atomicAccess;
    qx::AtomicUpdate atomicUpdate;
    void traceAtomic(std::uint64_t address, const void *loaded);
    // Memory that one instruction has zeroed or given tags.
    void reportBlock(CoreTrace source, std::uint64_t address, std::uint32_t size, bool isDone, std::uint32_t tag = 0);
    // The record of an access, as all sources of accesses have it; data are in the order of memory.
    struct AccessRecord {
        std::uint64_t address;
        const void *data;
        std::uint8_t size, elementSize;
        std::uint8_t kind = 0; // the number of the LOCK field
        bool isUnprivileged = false;
        bool isOrdered = false;
        bool isOfVector = false;
        std::uint8_t response = AccessDone;
        bool isOfEL2 = false; // the address, else it is one that the core uses now
    };
    void reportAccess(CoreTrace source, const AccessRecord &access);

    // --- ... and others
    // While one exists, the core takes an exception or returns from one. Trace tools see the beginning, what the core changes,
    // and the end; an instruction that raises the exception is over before.
    class ExceptionTrace {
    public:
        explicit ExceptionTrace(CoreState &core)
            : core(core), isWanted(core.tracesExceptions())
        {
            if (isWanted)
                core.beginExceptionTrace();
        }
        ~ExceptionTrace()
        {
            if (isWanted)
                core.endExceptionTrace();
        }
        ExceptionTrace(const ExceptionTrace &) = delete;
        ExceptionTrace &operator=(const ExceptionTrace &) = delete;

    private:
        CoreState &core;
        const bool isWanted;
    };
    // The scheduler reports each quantum and each synchronisation.
    void firePeriodicTrace();
    void fireSyncTrace(std::int64_t localTime, std::int64_t localQuantum, std::uint32_t reason);

    // While a debugger reads or writes through the core nothing may consume time or have side effects.
    bool isInDebugAccess() const { return debugAccess; }
    void setInDebugAccess(bool access) { debugAccess = access; }

    CoreStatePorts ports;

protected:
    // The part of a checkpoint that is the same for all profiles: how the core runs.
    void serializeBaseState(cp::SerializationInterface &serializer);

    // What trace tools call the CPSR or XPSR, and the mode.
    virtual std::uint32_t getTracedStatus() const = 0;
    virtual std::uint32_t getTracedMode() const { return getCurrentMode(); }
    // What the core itself writes when it takes an exception or returns: registers that have changed in between are reported.
    virtual void rememberRegisters() {}
    virtual void reportChangedRegisters() {}
    std::uint32_t registersBefore[16] = {}; // R0 to R14 when the instruction started, or the exception

    void hostArithmeticChanged() override;
    void traceFpSystemRegister(FpSystemRegister id, std::uint32_t value, std::uint32_t old, std::uint32_t mask) override;
    void traceRaisedFlags(std::uint32_t raised) override;

private:
    template <class Visit> void forEachPinnedRegister(bool isAArch64, Visit &&visit);
    bool tracesExceptions() const;
    void beginExceptionTrace();
    void endExceptionTrace();
    void reportWrittenRegisters();
    void reportStatus();
    void onEventLine(kq::Signal::State state);
    void traceEvent(std::uint32_t reason);
    bool isWideLayout(RegisterLayout layout) const;
    void writeWideRegister(unsigned number, std::uint64_t low);

    std::string instanceName;
    CoreRunState runState = CoreRunState::Unknown;
    bool debugAccess = false;
    bool eventLineSet = false;
    std::uint32_t maxLatency = 1024;
    bool isStoppingAnywhere = false;
    std::uint64_t rememberedVectors[32][2] = {};

    std::shared_ptr<CoreCodeBlockAllocator> blocks; // with the memory system: who goes last takes it along
    std::vector<std::unique_ptr<CoreStateContext>> contexts;
    CoreStateContext *executionContext = nullptr;

    std::unique_ptr<InstructionPrinter> instructionPrinter; // made when first wanted
    bool instructionTraced = false;
    unsigned exceptionTraces = 0; // that exist
    std::uint32_t statusBefore = 0;
    std::vector<AsyncCallback *> asyncCallbacks;
};
