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

// Registers whose writes have effects on other parts of the core, by number. At a synchronisation point, writes take effect in this order.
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

// What cores of all profiles have in common: how they run and wait, words that translated code addresses directly, operations that it
// calls, and host code that reads and writes the registers. The address of this object is the first argument of each such call. What only
// one profile has is in its own class.
//
// Only used on the core's simulation thread.
class CoreState : public FloatingPointState {
public:
    CoreState(std::string instanceName, const CoreFeatures &features);
    ~CoreState() override;

    const CoreFeatures &features;
    const std::string &getInstanceName() const { return instanceName; }
    // Null unless the core has exception levels.
    virtual CoreStateRuvel *asCoreStateRuvel() { return nullptr; }
    // Called once, when the core's features are final and before the first reset: declares the trace sources, creates the instruction-set
    // contexts, and makes whatever else needs the finished configuration.
    virtual void registerTraceSources();
    virtual void publishTraceSources(kq::ComponentTrace &registry);
    // Null before registerTraceSources().
    std::unique_ptr<CoreTraceSources> traces;

    // --- Words that translated code holds in host registers, or reads and writes by their addresses
    TurnWords turn;
    std::uint64_t instructionCount = 0;
    EventCounts events;
    std::uint8_t recordsBranches = 0;    // BranchRecords wants to know of each branch; only checked by code that was translated while mayRecordBranches was set
    bool mayRecordBranches = false;
    std::uint64_t countBase = 0;         // while translated code runs: instructionCount plus the ticks that are left
    std::uint64_t loadedValue = 0;       // value that an instruction has loaded, and still needs after another access or a call
    std::uint32_t exclusiveAccessFlag = 0; // the last instruction that was executed in a software step was a load-exclusive
    bool instructionStepped = false;       // an instruction was executed in a software step, and no exception taken since
    std::uint64_t scr = 0;               // SCR_EL3, SCR
    std::uint32_t stackLimit = 0;        // M profile: no instruction may set the stack pointer to a lower address
    std::uint8_t exceptionLevel = 3;
    std::uint8_t isHalted = 0;           // in debug state
    std::uint8_t coreNumber = 0;         // number in the cluster
    std::uint8_t transactionDepth = 0;   // 0 outside transactions
    std::uint8_t debuggerStep = 0;       // one instruction runs at a debugger's request
    std::uint8_t skippedTimeCheck = 0;   // see OpTranslator::skippedTimeCheck()
    std::uint8_t runsAlone = 0;          // each instruction runs alone, because the run is about to reach its limit
    alignas(16) std::byte vectorCopies[10][16] = {}; // of xmm6 to xmm15, while a memory access calls C++
    alignas(16) std::byte transferBuffer[128] = {}; // for data between translated code and the routines that it calls

    // --- Other parts of the core, which aren't owned; the core component sets them before the first reset
    SysCoproc *sysCoproc = nullptr;
    UnpredictablePolicy *unpredictablePolicy = nullptr;
    CoreScheduler *scheduler = nullptr;
    CoreMemory *memory = nullptr; // set by attachMemory()
    DebuggerImpl *debugger = nullptr;
    VMSA *mmu = nullptr;                    // the same object as "memory"; null on cores of the M profile
    V8DebugBackend *debugBackend = nullptr; // null on cores of the M profile
    SemiHost *semihosting = nullptr;
    InstructionSampler *sampler = nullptr; // null on cores without one
    ForcedEvents *forced = nullptr;        // null on cores without forced events
    CoreExtensions *extensions = nullptr;  // instructions of plug-ins, and of coprocessors

    // --- Units that only some cores have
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
    // Null if the core has no such unit. Slow: code that needs the unit while the core runs keeps the pointer.
    template <class Unit>
    Unit *find() const
    {
        for (const auto &unit : units) // finds most units, and is much faster than casts
            if (typeid(*unit) == typeid(Unit))
                return dynamic_cast<Unit *>(unit.get());
        for (const auto &unit : units)
            if (const auto found = dynamic_cast<Unit *>(unit.get()))
                return found;
        return nullptr;
    }
    std::vector<std::unique_ptr<CoreUnit>> units;
    std::vector<CoreUnit *> contextFollowers; // the units that override contextChanged()

    // --- Reset
    // Resets the whole core: its memory system, its registers and its units.
    void restart(bool powerOn);
    bool startsWithFloatingPoint = false; // the configuration enables floating point after power-on resets
    // Profiles override this to reset their own registers, too. enableFp: as if software had enabled the floating-point unit.
    virtual void reset(bool enableFp, bool clearCount);
    virtual void resetFpState(bool enableFp);
    // Called by each reset. Profiles start the core at its reset vector here.
    virtual void takeReset();
    // Lets the core run again after a program has ended, as a reset is requested.
    void forgetEnd();

    // --- Instruction set
    // Selects and returns the context of the current instruction set, which translates and runs the code at the PC.
    virtual CoreStateContext *getTranslationContext() = 0;
    // Bit 0: T32, bit 1: Kestrix; 4: AArch64.
    virtual std::uint32_t getInstructionSetState() const = 0;
    std::uint32_t getCurrentMode() const { return cpsrWord & 31; }
    virtual std::uint64_t getCurrentPC() const = 0;
    virtual void setPC(std::uint64_t address) = 0;

    // --- Run state
    CoreRunState getRunState() const { return runState; }
    // Changes the state, and drives the standby outputs and wakes the scheduler where that is needed.
    void setRunState(CoreRunState state);
    void setRunStateRaw(CoreRunState state) { runState = state; }
    // Ends the wait of an idle core.
    void wakeScheduler();
    // Waits in standby as long as the core has to. False when the core can't run now.
    virtual bool runUntilStop() { return true; }
    // Runs the current instruction-set context until something makes it leave.
    void execute();
    // To be called after an instruction that was executed outside translated code.
    void countInstructionAndTick();
    bool isStepping = false;
    // The last instruction ran alone (see runsAlone), but from within a block of translated code, where neither time nor interrupts would
    // be checked after it.
    bool isWithinBlock = false;

    // --- General registers, by the numbers that semihosting and debuggers use. Profiles have more registers with such numbers.
    virtual std::uint64_t readRegisterByIndex(std::uint32_t index) = 0;
    virtual void writeRegisterByIndex(std::uint32_t index, std::uint64_t value) = 0;

    // --- Floating-point registers. AArch64 has one S and one D register in each vector register, AArch32 packs them.
    enum class RegisterLayout { Current, AArch32, AArch64 };
    std::uint32_t readSRegister(unsigned number, RegisterLayout layout = RegisterLayout::Current);
    std::uint64_t readDRegister(unsigned number, RegisterLayout layout = RegisterLayout::Current);
    void writeSRegister(unsigned number, std::uint32_t value, RegisterLayout layout = RegisterLayout::Current);
    void writeDRegister(unsigned number, std::uint64_t value, RegisterLayout layout = RegisterLayout::Current);
    // Writes the result of an instruction, of 2, 4 or 8 bytes. In AArch64, the rest of the register becomes zero, or with FPCR.NEP that of
    // the register at mergedPlace.
    void writeScalarResult(unsigned place, std::uint64_t value, unsigned bytes, unsigned mergedPlace);

    // --- Checkpoints
    // Saves how the core has come out of reset, on which the meaning of other values depends. A restored core is reset in the same way
    // first.
    virtual void serializeReset(cp::SerializationInterface &serializer, bool enableFp);
    // Saves or restores the whole state.
    virtual void serialize(cp::SerializationInterface &serializer) = 0;

    // --- Exceptions that an instruction raises. The PC is the address of the instruction; afterwards it is where the
    // guest goes on. A return offset is added to the PC to give the address that the exception returns to in AArch32;
    // syndromes have the layout of ESR.
    virtual void raiseUndefinedInstruction(std::uint32_t returnOffset) = 0;
    // "call" is the syndrome, but with the whole number of the call, which has 24 bits in A32.
    virtual void raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t call) = 0;
    virtual void raiseIllegalState(std::uint32_t size) = 0;
    virtual void raiseBreakpoint(std::uint32_t returnOffset, std::uint32_t comment) = 0;
    // accessMask: the bits of fpAccessTrapWord that stopped the instruction.
    virtual void raiseFPAccessTrap(std::uint32_t returnOffset, std::uint32_t accessMask, std::uint32_t syndrome) = 0;
    // The memory system has recorded the fault.
    virtual void raiseDataAbort(std::uint32_t returnOffset, std::uint32_t syndrome) = 0;
    virtual void raisePrefetchAbort() = 0;
    virtual std::uint32_t trapsDivisionByZero() = 0;
    virtual void raiseDivideByZero(std::uint32_t size) = 0;

    // Whether a breakpoint stops the instruction at the PC: returns a BreakpointAnswer. Unless the instruction can go on, that is passed to
    // breakpointHook().
    std::uint32_t isBreakpointHit(std::uint32_t id);
    virtual void breakpointHook(std::uint32_t answer);
    // Makes the call that a semihosting instruction of this size requests. The core then goes on after the instruction.
    void semihostingCall(std::uint32_t size);

    // --- Interrupts and events
    // An input signal has changed: interrupts are evaluated before the next block.
    void signalsChanged() { runFlags |= RunFlag::SignalsChanged; }
    bool hasPendingWork() const { return runFlags & (RunFlag::SignalsChanged | RunFlag::PendingWork); }
    // Takes a pending interrupt or asynchronous exception; false when there is none to take.
    virtual bool takePendingEvent() = 0;
    // An asynchronous external abort has arrived. The memory system has recorded the fault.
    virtual void signalAsyncAbort() = 0;
    void raiseImpreciseAbort();
    void sendEvent(EventSource source);
    void signalWfiWakeup(std::uint32_t reason);
    // The event or wake-up reaches the core, and ends its wait. sendEvent() and signalWfiWakeup() call these at once, or through
    // DelayedCauses if the core's features name a delay.
    void takeEvent();
    void takeWakeup();
    void clearEventRegister();
    bool eventRegister = false;
    bool wfiWakePending = false;
    bool hasCompanions = false; // the cluster has other cores

    // --- Waiting and synchronisation
    // These two return 0 if the core has waited or has to wait, 1 if the instruction is complete, and 2 if it traps.
    virtual std::uint32_t executeWFI() = 0;
    virtual std::uint32_t executeWFE() = 0;
    void setLocalEvent();  // SEVL
    void pulseEventLine(); // SEV
    void useUpTurn();      // YIELD: the rest of the turn passes without instructions
    void endTurn();        // other cores run before the next instruction
    bool endsTurnsInLocks = false; // the turn ends after load-exclusives, to test how software copes with store-exclusives that fail
    // Barriers, with the domain and type from the instruction.
    virtual void dataSynchronizationBarrier(std::uint32_t domain, std::uint32_t type);
    void dataMemoryBarrier(std::uint32_t domain, std::uint32_t type);
    // Whether a DMB, or a DSB, has anything to do. When that changes, all code is translated again.
    bool waitsAtMemoryBarriers() const;
    virtual bool waitsAtSynchronizationBarriers() const;
    virtual void instructionSynchronizationBarrier();
    // A context synchronisation event that isn't a barrier, such as an exception return.
    virtual void contextSynchronization();

    // A software step: the core executes one instruction, and then takes an exception.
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
    // Not allowed while translated code runs.
    void flushTranslations();
    // How many ticks of the turn an instruction takes.
    std::uint64_t getInstructionCost() const;
    // Called when the turn has no ticks left. Returns how many the core may use next.
    std::int64_t checkTurn();
    // Whether the sampler wants the next instruction to run alone, between beginSample() and endSample().
    bool isSampleDue() const { return sampler && sampler->isDue(); }
    void beginSample() { sampler->begin(); }
    void endSample() { sampler->end(); }
    // Whether translated code checks the time before each instruction, as the sampler sometimes needs. There are separate translations for
    // that.
    void setStopsAnywhere(bool on);
    bool stopsAnywhere() const { return isStoppingAnywhere; }
    // The most instructions that a block may hold, 1 to 1024; anything else means 1024.
    void setMaxLatency(std::uint32_t instructions);
    std::uint32_t getMaxLatency() const { return maxLatency; }
    SyncLevel syncLevel{[this] { requestCodeCacheFlush(); }};
    // Whether a plug-in executes the instruction: one of the core's own, or with isUndefined, one that the core doesn't have. And whether
    // there may be any such instructions.
    bool isForPlugin(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::uint8_t size, bool isUndefined) const;
    bool hasPluginInstructions() const;

    // --- Writers of host code for registers. A register that isn't stored in the wanted view reads as zero, and ignores writes.
    //
    // All of these may change rax and r10, unless they are operands. Other registers only change where a comment says so.
    void emitLoadRegister64(CodeGen &, HostRegister to, RegisterId);
    void emitLoadRegister32(CodeGen &, HostRegister to, RegisterId);
    void emitStoreRegister64(CodeGen &, RegisterId, HostRegister from);
    virtual void emitStoreRegister32(CodeGen &, RegisterId, HostRegister from);

    // Loads the 64-bit view, extended in the way of instructions with an extended register.
    enum class Extend : std::uint8_t { None, ZeroByte, ZeroHalf, ZeroWord, SignByte, SignHalf, SignWord };
    void emitLoadRegisterExtended(CodeGen &, HostRegister to, RegisterId, Extend);

    // Bits 63:0 (half 0) or 127:64 (half 1) of a vector register.
    void emitLoadVectorHalf64(CodeGen &, HostRegister to, RegisterId, unsigned half);
    void emitStoreQRegisterHigh(CodeGen &, RegisterId, HostRegister from);

    // --- ... for condition flags. The first three store the host's flags, which are lost.
    void emitStoreNZCVAdd(CodeGen &);
    void emitStoreNZCVSub(CodeGen &); // the guest's carry is the opposite of the host's borrow
    void emitStoreFlags(CodeGen &, std::uint32_t which); // which: HostFlagN, HostFlagZ and HostBorrow, the latter from the host's carry; other flags stay as they are
    void emitSetNZCV(CodeGen &, unsigned nzcv);
    // Move the flags to or from bits 31:28 of a register. Its other bits read as zero. Storing changes the register.
    void emitLoadNZCV(CodeGen &, HostRegister to);
    void emitStoreNZCV(CodeGen &, HostRegister from);
    // The host's carry flag becomes the opposite of the guest's.
    void emitBorrowToHost(CodeGen &);

    // Tests one of the 16 conditions. Returns the host condition that holds if it passes.
    HostCondition emitTestCondition(CodeGen &, unsigned condition);
    // emitTestHostFlags() tests a condition in the host's flags. These must be the guest's, with a borrow in place of the carry, as they
    // are after emitStoreNZCVAdd(), emitStoreNZCVSub() and emitFlagsToHost().
    void emitFlagsToHost(CodeGen &);
    static HostCondition emitTestHostFlags(CodeGen &, unsigned condition);

    // --- ... for other parts of the program status
    // To the lowest bits of the register.
    void emitLoadGe(CodeGen &, HostRegister to);
    void emitStoreGe(CodeGen &, HostRegister from); // from a register with these bits at their places in the CPSR, and zeros elsewhere
    void emitSetQFlag(CodeGen &);
    void emitSetItState(CodeGen &, unsigned itState);
    void emitLoadFpscr(CodeGen &, HostRegister to);
    void emitLoadFpscrStatus(CodeGen &, HostRegister to);
    // Tests whether a reason in the mask denies the instruction: then the zero flag is clear, and ecx has the reasons.
    void emitTestAccessTrapBits(CodeGen &, std::uint32_t mask);

    // --- ... for addresses of A64 code. These are computed from the current page's guest address, so that processes can share translations
    // if they have the page at different addresses. Both arguments are addresses at the time of translation: the wanted one, and that of an
    // instruction in the page whose code is written. Flags and other registers stay as they are.
    void emitLoadCodeAddress(CodeGen &, HostRegister to, std::uint64_t address, std::uint64_t instruction);
    // Notes the page of the guest address in r12, before its code runs. Changes r12 and the flags.
    void emitEnterCodePage(CodeGen &);

    // --- ... for what translated code keeps in host registers: the tick budget, which also gives the instruction count, the floating-point
    // flags, and some general registers of the guest, which differ in AArch32 and AArch64. Changes rax and the flags.
    void emitLoadSchedulerWords(CodeGen &, bool isAArch64);
    // Pays the ticks that the code owes. The flags then say "greater" if the code may go on: the turn has time left, and no run flag is
    // set.
    void emitCompareTime(CodeGen &);
    void emitStoreSchedulerWords(CodeGen &, bool isAArch64);
    // Only the guest's general registers.
    void emitLoadPinnedRegisters(CodeGen &, bool isAArch64);
    void emitStorePinnedRegisters(CodeGen &, bool isAArch64);
    // The copies of vector registers in xmm6 to xmm15, which calls of host functions change.
    void emitLoadVectorCopies(CodeGen &);
    void emitStoreVectorCopies(CodeGen &);

    // --- For trace tools: instructions
    // If a tool listens, translated code reports each instruction when it starts. What is only known at the instruction's end is reported
    // just before the next one, or when translated code is left.
    bool tracesInstructions() const;
    // Whether a tool wants a report of each instruction. Otherwise, translated code only reports those that extend into the next page. For
    // the others it just notes, by emitNoteInstruction(), that an instruction has begun, in case it raises an exception.
    bool reportsEachInstruction() const;
    void emitNoteInstruction(CodeGen &);
    virtual void traceInstruction(std::uint32_t opcode, std::uint32_t size);
    void finishInstructionTrace();
    // Reports an instruction that can't be fetched, before its exception. Cores of the M profile don't.
    void traceUnfetchedInstruction(std::uint32_t size);
    // Disassembles an instruction of the current instruction set.
    void printInstruction(std::uint64_t address, std::uint32_t opcode, std::uint32_t itState, std::span<char> text);
    enum BranchKind : std::uint32_t { IsConditionalBranch = 1, IsBranchWithLink = 2, IsIndirectBranch = 4, IsReturnBranch = 8, ExchangesSet = 16 };
    void traceBranch(std::uint64_t target, std::uint32_t kind);
    void traceSkippedBranch(std::uint64_t target);
    void warnRecursiveBranch();
    void traceHalt(std::uint32_t immediate);
    void reportExecution(CoreTrace source);

    // --- ... registers
    // Reports a write to R0 to R14, in AArch32 and on M-profile cores.
    virtual void reportRegister(unsigned number, std::uint32_t before);
    // The first is called before an instruction writes successive vector registers (in AArch32, D registers), one of the others afterwards.
    // writtenBytes has a bit for each byte of a register.
    void rememberVectorRegisters(unsigned first, unsigned count);
    void reportDoubleWrites(unsigned first, unsigned count, std::uint32_t writtenBytes);
    void reportQuadWrites(unsigned first, unsigned count, std::uint32_t writtenBytes);

    // --- ... accesses to memory
    // How an access is described: its size in bits 7:0, that of an element in bits 15:8, and from bit 20 on the trace's number for the kind
    // of access
    enum AccessKind : std::uint32_t {
        IsLoad = 0,
        IsWithoutResult = 1 << 15, // for an atomic operation whose old value isn't wanted: the core only sees a store
        IsStore = 1 << 16,
        IsUnprivileged = 1 << 17,
        IsOrdered = 1 << 18,
        IsOfVector = 1 << 19,
        IsExclusive = 1 << 20,
        IsAtomicOperation = 3 << 20, // the numbers of atomic operations begin here
        IsSwap = 11 << 20,
        IsComparison = 12 << 20,
        IsComparedStore = 13 << 20,
        AnyAtomicAccess = 15 << 20,
    };
    // The transfer buffer begins with the values that an atomic operation stores. From this element on, it has those that it expects.
    static constexpr unsigned expectedElement = 4;
    enum AccessResponse : std::uint32_t { AccessAborted, AccessDone, ExclusiveFailed };
    void traceStoredRange(std::uint64_t address, std::uint32_t bytes);
    void traceBeforeAccess(std::uint32_t isStore);
    void prefetch(std::uint64_t address, std::uint32_t operation); // "operation" is that of PRFM
    // "access" is made of AccessKind, "response" is an AccessResponse.
    void traceAccess(std::uint64_t address, std::uint32_t access, std::uint32_t response, const void *data);
    // If accesses are traced: the one that is about to raise an abort. A load has no data then.
    struct {
        std::uint64_t address;
        std::uint32_t kind; // 0 if there is none
    } failedAccess = {};
    void traceFailedAccess();
    // If atomic accesses are traced: the number of the operation in traces, its size in bytes, and its operands. traceAtomic() is given the
    // loaded value, or null before the access.
    struct {
        std::uint32_t operation = 0;
        std::uint32_t bytes = 0; // 0 if there is no such access
        bool compares = false, hasResult = false;
        std::uint64_t operand[2] = {}, expected[2] = {};
    } atomicAccess;
    qx::AtomicUpdate atomicUpdate;
    void traceAtomic(std::uint64_t address, const void *loaded);
    // Reports that one instruction has zeroed a block of memory, or given it tags.
    void reportBlock(CoreTrace source, std::uint64_t address, std::uint32_t size, bool isDone, std::uint32_t tag = 0);
    // What all trace sources of accesses report. Data are in the order of memory.
    struct AccessRecord {
        std::uint64_t address;
        const void *data;
        std::uint8_t size, elementSize;
        std::uint8_t kind = 0; // as in the trace's field LOCK
        bool isUnprivileged = false;
        bool isOrdered = false;
        bool isOfVector = false;
        std::uint8_t response = AccessDone;
        bool isOfEL2 = false; // the address is one of EL2's; otherwise one of the current translation regime
    };
    void reportAccess(CoreTrace source, const AccessRecord &access);

    // --- ... and others
    // Such an object lives while the core takes an exception or returns from one. Trace tools see the beginning, the registers that the
    // core changes, and the end. An instruction that raises the exception ends before that.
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
    // Called by the scheduler, for each quantum and each synchronisation.
    void firePeriodicTrace();
    void fireSyncTrace(std::int64_t localTime, std::int64_t localQuantum, std::uint32_t reason);

    // While a debugger accesses registers or memory through the core, nothing may take time or have side effects.
    bool isInDebugAccess() const { return debugAccess; }
    void setInDebugAccess(bool access) { debugAccess = access; }

    CoreStatePorts ports;

protected:
    // The part of a checkpoint that is the same for all profiles: how the core runs.
    void serializeBaseState(cp::SerializationInterface &serializer);

    // The CPSR or XPSR, and the mode, as traces have them.
    virtual std::uint32_t getTracedStatus() const = 0;
    virtual std::uint32_t getTracedMode() const { return getCurrentMode(); }
    // Called before and after an exception or a return from one: the second reports the registers that the core has changed in between.
    virtual void rememberRegisters() {}
    virtual void reportChangedRegisters() {}
    std::uint32_t registersBefore[16] = {}; // R0 to R14 at the start of the instruction or the exception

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

    std::shared_ptr<CoreCodeBlockAllocator> blocks; // shared with the memory system: the last user frees them
    std::vector<std::unique_ptr<CoreStateContext>> contexts;
    CoreStateContext *executionContext = nullptr;

    std::unique_ptr<InstructionPrinter> instructionPrinter; // made at the first use
    bool instructionTraced = false;
    unsigned exceptionTraces = 0; // number of ExceptionTrace objects
    std::uint32_t statusBefore = 0;
    std::vector<AsyncCallback *> asyncCallbacks;
};
