#pragma once

#include "Core/CoreUnit.h"
#include "Core/State/CoreStateEmitters.h"
#include "Core/State/SyncLevel.h"
#include "Core/State/CoreStatePorts.h"
#include "Core/State/InstructionSampler.h"
#include "Framework/LateRegisters.h"

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <typeinfo>
#include <utility>
#include <vector>

class CompilationCache;
class CoreCodeBlockAllocator;
class CoreExtensions;
class CoreScheduler;
class ArchitecturalDebugBackend;
class DebuggerImpl;
struct ForcedEvents;
class InstructionPrinter;
class MemoryInterface;
class SemiHostTrapInterface;
enum class InstructionSet : std::uint32_t;
enum class SyncReason : std::uint32_t;
namespace cp {
class SerializationInterface;
}
namespace kq {
class ComponentTrace;
}

// Registers with wide consequences, by what follows from them. At a synchronisation point it comes in this order.
namespace syncuniq {

enum Key : unsigned {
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

// The architectural state of one core, the same for all profiles, and how the core runs and waits.
// It belongs to the core's simulation thread.
class CoreState : public CoreStateEmitters {
public:
    CoreState(std::string instanceName, const CoreFeatures &features);
    ~CoreState() override;

    const std::string &getInstanceName() const { return instanceName; }
    // Once, when the core's features are final and before the first reset: declares the trace sources, creates the
    // instruction-set contexts, and makes whatever else needs the finished configuration.
    virtual void registerTraceSources();
    virtual void publishTraceSources(kq::ComponentTrace &registry);

    // --- Neighbours, none of them owned; the core component sets them before the first reset
    CoreScheduler *scheduler = nullptr;
    MemoryInterface *memory = nullptr; // by attachMemory()
    DebuggerImpl *debugger = nullptr;
    ArchitecturalDebugBackend *debugBackend = nullptr;
    SemiHostTrapInterface *semihosting = nullptr;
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

    // A reset of the whole core: its memory system, its registers and its units.
    void restart(bool powerOn);
    bool startsWithFloatingPoint = false; // by configuration, after power-on resets

    // --- Reset. Profiles reset their own registers and call these.
    // enableFp: as if software had enabled the floating-point unit.
    virtual void reset(bool enableFp, bool clearCount);
    virtual void resetFpState(bool enableFp);
    // Every reset begins with it.
    virtual void takeReset();
    // A program that has ended holds the core no longer: a reset is asked for.
    void forgetEnd();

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
    void executeSlice();
    // After an instruction that ran outside translated code.
    void countInstructionAndTick();
    bool sliceRunning = false;
    // The last instruction ran alone, and in a block the core would look neither at the time nor for interrupts behind it.
    bool isWithinBlock = false;

    // --- General registers as semihosting and debuggers number them; a profile knows more of them
    virtual std::uint64_t readRegisterByIndex(std::uint32_t index) = 0;
    virtual void writeRegisterByIndex(std::uint32_t index, std::uint64_t value) = 0;

    // An asynchronous external abort waits in the memory system's saved fault record.
    virtual void signalAsyncAbort() = 0;

    // How the core has come out of reset, which says what other values mean. One that is restored is reset like that.
    virtual void serializeReset(cp::SerializationInterface &serializer, bool enableFp);
    // The whole state, in a checkpoint.
    virtual void serialize(cp::SerializationInterface &serializer) = 0;

    // --- Wake-up
    void sendEvent(EventSource source);
    void signalWfiWakeup(std::uint32_t reason);
    void raiseImpreciseAbort();
    // What the core then sees: at once, unless it has DelayedCauses.
    void takeEvent();
    void takeWakeup();
    void setLocalEvent() override;
    void pulseEventLine() override;
    void passSlice() override;
    bool hasCompanions = false; // other cores of the cluster
    void clearEventRegister();
    // An input signal has changed: interrupts are evaluated before the next block.
    void signalsChanged() { runFlags |= RunFlag::SignalsChanged; }

    // The scheduler reports each quantum and each synchronisation.
    void firePeriodicTrace();
    void fireSyncTrace(std::int64_t localTime, std::int64_t localQuantum, std::uint32_t reason);

    // Translated code reports each instruction when it starts, if anybody listens. What is only known when it is done comes
    // right before the next one, or when translated code is left.
    bool tracesInstructions() const;
    void traceInstruction(std::uint32_t opcode, std::uint32_t size) override;
    void finishInstructionTrace();
    // One that can't be fetched, before its exception. Cores of the M profile tell of none.
    void traceUnfetchedInstruction(std::uint32_t size);
    // As the current instruction set reads it.
    void printInstruction(std::uint64_t address, std::uint32_t opcode, std::uint32_t itState, std::span<char> text);
    // Whether a plug-in executes the instruction in place of the core, and whether there may be such instructions.
    bool isForPlugin(InstructionSet set, std::uint64_t address, std::uint32_t opcode, std::uint8_t size) const;
    bool hasPluginInstructions() const;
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
    // A write to R0 to R14, in AArch32 and on M-profile cores.
    virtual void reportRegister(unsigned number, std::uint32_t before);
    void traceBeforeAccess(std::uint32_t isStore) override;
    void traceAccess(std::uint64_t address, std::uint32_t access, std::uint32_t response, const void *data) override;
    void prefetch(std::uint64_t address, std::uint32_t operation) override;
    void traceAtomic(std::uint64_t address, const void *loaded) override;
    // Memory that one instruction has zeroed or given tags.
    void reportBlock(CoreTrace source, std::uint64_t address, std::uint32_t size, bool isDone, std::uint32_t tag = 0);
    void traceFailedAccess();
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

    // --- Deferred work
    LateRegisters lateRegisters; // by syncuniq::Key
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
    void attachMemory(MemoryInterface &memory);
    void requestCodeCacheFlush() { runFlags |= RunFlag::FlushCodeCache; }
    // Never while translated code runs.
    void flushTranslations();
    // What an instruction takes from the slice.
    std::uint64_t getInstructionCost() const;
    // The slice is used up; returns what there is to go on with.
    std::int64_t checkSlice();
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

    // --- Synchronisation
    void dataSynchronizationBarrier(std::uint32_t domain, std::uint32_t type) override;
    void dataMemoryBarrier(std::uint32_t domain, std::uint32_t type) override;
    // Whether there is anything to do at a DMB, and at a DSB. When that changes, all code is translated anew.
    bool waitsAtMemoryBarriers() const;
    virtual bool waitsAtSynchronizationBarriers() const;
    void instructionSynchronizationBarrier() override;
    void contextSynchronization() override;

    void semihostingCall(std::uint32_t size) override;
    std::uint32_t isBreakpointHit(std::uint32_t id) override;
    void breakpointHook(std::uint32_t answer) override;

    // Software has the core execute one instruction, and then take an exception.
    bool softwareStepActive = false;
    // Takes that exception; false while the instruction is still to come.
    virtual bool takeSoftwareStep() { return false; }
    virtual void endSoftwareStep() { }

    // --- Coprocessor access control
    // Non-secure code sees only what NSACR grants.
    std::uint32_t readCpacr() const;
    void writeCpacr(std::uint32_t value);
    virtual std::uint32_t readNsacr() const { return nsacr; }
    void writeNsacr(std::uint32_t value);

    std::uint32_t cpacr = 0;
    std::uint32_t cpacrEffective = 0; // as of the last synchronisation point
    std::uint32_t nsacr = 0;
    std::uint64_t scr = 0; // SCR_EL3, SCR

    // While a debugger reads or writes through the core nothing may consume time or have side effects.
    bool isInDebugAccess() const { return debugAccess; }
    void setInDebugAccess(bool access) { debugAccess = access; }

    // Tells the platform the exception level, the security state and the mode.
    void driveOutputSignals();
    CoreStatePorts ports;

    bool eventRegister = false;
    bool wfiWakePending = false;

protected:
    // The part of a checkpoint that is the same for all profiles: how the core runs.
    void serializeBaseState(cp::SerializationInterface &serializer);

    // Where others must see what the core does in the order of time; a core that keeps no time of its own goes on.
    void synchronizeTime(SyncReason reason, bool skip = false);

    // What trace tools call the CPSR or XPSR, and the mode.
    virtual std::uint32_t getTracedStatus() const = 0;
    virtual std::uint32_t getTracedMode() const { return getCurrentMode(); }
    // What the core itself writes when it takes an exception or returns: registers that have changed in between are reported.
    virtual void rememberRegisters() {}
    virtual void reportChangedRegisters() {}
    std::uint32_t registersBefore[16] = {}; // R0 to R14 when the instruction started, or the exception

protected:
    void hostArithmeticChanged() override;

private:
    void synchronizeAtBarrier(SyncReason reason);
    bool tracesExceptions() const;
    void beginExceptionTrace();
    void endExceptionTrace();
    void reportWrittenRegisters();
    void reportStatus();
    void onEventLine(kq::Signal::State state);
    void traceEvent(std::uint32_t reason);

    std::string instanceName;
    CoreRunState runState = CoreRunState::Unknown;
    bool debugAccess = false;
    bool eventLineSet = false;
    std::uint32_t maxLatency = 1024;
    bool isStoppingAnywhere = false;

    std::shared_ptr<CoreCodeBlockAllocator> blocks; // with the memory system: who goes last takes it along
    std::vector<std::unique_ptr<CoreStateContext>> contexts;
    CoreStateContext *executionContext = nullptr;

    std::unique_ptr<InstructionPrinter> instructionPrinter; // made when first wanted
    bool instructionTraced = false;
    unsigned exceptionTraces = 0; // that exist
    std::uint32_t statusBefore = 0;
    std::vector<AsyncCallback *> asyncCallbacks;
};
