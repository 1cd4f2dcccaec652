#pragma once

#include "Bus/RegisterFrame.h"
#include "Core/State/CoreState.h"
#include "Core/StateM/EventTraceM.h"
#include "Core/StateM/ExceptionStateM.h"
#include "Core/StateM/MProfileSettings.h"
#include "Features/CoreFeatures.h"
#include "Framework/ValuePort.h"

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

class BranchCacheM;
class CGLabel;
class CoprocessorsM;
class DebugUnitM;
class InstrumentationTraceM;
class ErrorRecordsM;
class PMSA;
class MemoryPortsM;
class PerformanceUnitM;
class PowerInterfaceM;
class RegisterTraceM;
class SystemControlSpace;
class VectorUnit;
class WatchCountersM;

// Signals that only cores of the M profile have.
struct CoreStateMPorts {
    kq::Signal lockup;
    kq::Signal sleepDeep;
    kq::Signal systemResetRequest; // while software asks for a reset
    kq::ValuePort floatingPointExceptions; // their flags, as in FPSCR
    kq::ValuePort exceptionNumber;         // of the current one, or 0
    kq::Signal nonSecure;                  // the current state
};

// State of an M-profile core: two stack pointers, exceptions that save and restore registers by themselves, and the
// registers that control all this. With the Security Extension most of it exists twice.
//
// The core is privileged (exception level 1) or not (level 0); it only knows T32.
class CoreStateM final : public CoreState {
public:
    CoreStateM(std::string instanceName, const CoreFeatures &features);
    ~CoreStateM() override;

    void registerTraceSources() override;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    void reset(bool enableFp, bool clearCount) override;
    // Reads the stack pointer and the address of the first instruction from the vector table.
    void takeReset() override;

    // Versions 7 and later without the baseline restriction: faults with a priority of their own, and masks by priority.
    bool isMainline() const { return features.architectureVersion == ArchitectureVersion::V7 || features.isV8MProfileVariant2(); }
    bool isHandlerMode() const { return exceptionNumber != 0; }
    bool isPrivileged() const { return exceptionLevel != 0; }
    bool isPrivilegedIn(msecurity::State state) const { return isPrivilegedIn(state, isHandlerMode()); }
    msecurity::State floatingPointOwner() const; // whose the registers of that unit are
    bool isPreserving = false;                   // these, for a program that was interrupted
    // The state whose registers say that code of a state mustn't use a coprocessor
    std::optional<msecurity::State> whoDeniesCoprocessor(std::uint32_t number, msecurity::State state, bool privileged) const;
    void writeApsr(std::uint32_t value, bool flags, bool greaterOrEqual);
    bool hasReservedContext(msecurity::State state) const { return floatingPoint[state].control & ContextReserved; }

    ExceptionStateM exceptions;
    CoreStateMPorts portsM;
    MProfileSettings settings;
    SystemControlSpace *controlSpace = nullptr; // which is reset with the core
    const std::unique_ptr<DebugUnitM> debug;
    const std::unique_ptr<InstrumentationTraceM> instrumentation;
    EventTraceM eventTrace{*this};
    const std::unique_ptr<RegisterTraceM> registerTrace;
    const std::unique_ptr<VectorUnit> vectors; // null without them
    const std::unique_ptr<BranchCacheM> branches; // null without the instructions that it is for
    std::unique_ptr<WatchCountersM> counters;
    std::unique_ptr<PerformanceUnitM> monitors; // null without them
    std::unique_ptr<MemoryPortsM> memoryPorts;
    std::unique_ptr<PowerInterfaceM> power;
    std::unique_ptr<CoprocessorsM> coprocessors;
    std::unique_ptr<ErrorRecordsM> errorRecords; // null before version 8.1
    bool mayWakeUp = true; // from sleep
    // The core has changed its security state, or who may look at it.
    void updateCounting();

    // --- Registers
    CoreStateContext *getTranslationContext() override;
    std::uint32_t getInstructionSetState() const override { return 1; }
    std::uint64_t getCurrentPC() const override { return pc; }
    void setPC(std::uint64_t address) override;
    // R0 to R14, then these
    enum RegisterIndex : std::uint32_t {
        IndexPc = 15, IndexXpsr,
        IndexMsp, IndexPsp, IndexMspLimit, IndexPspLimit, IndexPrimask, IndexBasepri, IndexFaultmask, IndexControl, // of the Secure state
        IndexPrivilegedKey, IndexUserKey = IndexPrivilegedKey + 4, // four words each, which sign return addresses
        IndexOfNonSecure = 16, // what to add for the same of the Non-secure state
        IndexFpscr = 64, IndexS0,
    };
    std::uint64_t readRegisterByIndex(std::uint32_t index) override;
    void writeRegisterByIndex(std::uint32_t index, std::uint64_t value) override;

    // MRS, MSR and CPS, by the number that the instructions name; bits 11 and 10 of a write select parts of the APSR
    std::uint32_t readSpecialRegister(std::uint32_t number);
    // Writes code that reads it by itself, or jumps away to ask; false, with nothing written, for most registers.
    bool emitQuietRead(CodeGen &, HostRegister to, std::uint32_t number, CGLabel &ask) const;
    enum SpecialRegisterAnswer : std::uint32_t { RegisterWritten, StackOverflows }; // the latter is to be raised
    std::uint32_t writeSpecialRegister(std::uint32_t number, std::uint32_t value);
    void changeInterruptMasks(bool disable, std::uint32_t masks);

    // --- Registers in memory
    enum SystemControl : std::uint32_t { SleepOnExit = 1 << 1, SleepDeep = 1 << 2, SleepDeepIsSecure = 1 << 3, SendEventOnPend = 1 << 4 }; // SCR
    enum Configuration : std::uint32_t { // CCR
        NonBaseThreadEnable = 1 << 0,
        UserSetPending = 1 << 1,
        TrapUnaligned = 1 << 3,
        TrapDivideByZero = 1 << 4,
        IgnoreBusFaults = 1 << 8, // of data accesses at a negative priority
        AlignStack = 1 << 9,
        IgnoreStackLimit = 1 << 10, // at a negative priority
        NoThreadReentry = 1 << 20,  // of Secure code, through a gateway
    };
    enum ConfigurableFault : std::uint32_t { // CFSR
        InstructionAccess = 1 << 0,
        DataAccess = 1 << 1,
        MemManageUnstacking = 1 << 3,
        MemManageStacking = 1 << 4,
        MemManagePreserving = 1 << 5, // floating-point registers
        MemManageAddressValid = 1 << 7,
        InstructionBus = 1 << 8,
        PreciseBus = 1 << 9,
        ImpreciseBus = 1 << 10,
        BusUnstacking = 1 << 11,
        BusStacking = 1 << 12,
        BusPreserving = 1 << 13,
        BusAddressValid = 1 << 15,
        BusFaults = 0xFF00, // all of them: there is only one BusFault
        UndefinedInstruction = 1 << 16,
        InvalidState = 1 << 17,
        InvalidPc = 1 << 18,
        NoCoprocessor = 1 << 19,
        StackOverflow = 1 << 20,
        Unaligned = 1 << 24,
        DivideByZero = 1 << 25,
    };
    enum HardFaultStatus : std::uint32_t { VectorTable = 1 << 1, Forced = 1 << 30, DebugEvent = 1u << 31 }; // HFSR
    enum SecureFaultStatus : std::uint32_t { // SFSR
        InvalidEntry = 1 << 0,
        InvalidSignature = 1 << 1,
        InvalidReturn = 1 << 2,
        AttributionViolation = 1 << 3,
        InvalidTransition = 1 << 4,
        LazyPreservation = 1 << 5, // of floating-point registers
        SecureAddressValid = 1 << 6,
        LazyStateError = 1 << 7,
    };
    enum DebugControl : std::uint32_t { MonitorEnable = 1 << 16, TraceEnable = 1 << 24 }; // DEMCR
    struct SharedRegisters {
        std::uint32_t hardFaultStatus = 0;
        std::uint32_t debugFaultStatus = 0;
        std::uint32_t busFaultAddress = 0;
        std::uint32_t auxiliaryFaultStatus = 0;
        std::uint32_t secureFaultStatus = 0;
        std::uint32_t secureFaultAddress = 0;
        std::uint32_t debugControl = 0;
        std::uint32_t nonSecureCoprocessors = 0; // NSACR: what the Non-secure state may use
        std::uint32_t coprocessorPower = 0;      // CPPWR: whose state may be lost, so that nobody may use them
    } registers;
    struct BankedRegisters {
        std::uint32_t vectorTable = 0; // VTOR
        std::uint32_t systemControl = 0;
        std::uint32_t configuration = 0;
        std::uint32_t auxiliaryControl = 0;
        std::uint32_t faultStatus = 0; // that of the BusFault is in the Secure one
        std::uint32_t memManageAddress = 0;
        std::uint32_t coprocessorAccess = 0; // CPACR
        bool hasFixedTiming = false;         // AIRCR.DIT, which makes no difference
    } banked[2];
    void writeConfiguration(msecurity::State state, std::uint32_t value);
    void writeCoprocessorAccess(std::uint64_t value, const qx::RegisterAccess &access);
    void writeNonSecureCoprocessors(std::uint64_t value);
    std::uint64_t readCoprocessorPower(const qx::RegisterAccess &access) const;
    std::uint32_t coprocessorFields() const; // of those registers that have two bits for each
    void writeCoprocessorPower(std::uint64_t value, const qx::RegisterAccess &access);
    enum FloatingPointControl : std::uint32_t { // FPCCR: what held when a frame got a place for registers to be written later
        ContextReserved = 1 << 0,
        ReservedUnprivileged = 1 << 1,
        OwnedBySecure = 1 << 2, // the registers, whether saved or not
        ReservedInThread = 1 << 3,
        HardFaultReady = 1 << 4,
        MemManageReady = 1 << 5,
        BusFaultReady = 1 << 6,
        SecureFaultReady = 1 << 7,
        DebugMonitorReady = 1 << 8,
        BelowStackLimit = 1 << 9, // so nothing is written
        UsageFaultReady = 1 << 10,
        SaveAll = 1 << 26,          // of Secure code
        ClearingIsSecure = 1 << 27, // only Secure code changes the next one
        ClearOnReturn = 1 << 28,
        LazinessIsSecure = 1 << 29, // only Secure code changes the next one
        PreserveLazily = 1 << 30,
        PreserveAutomatically = 1u << 31,
    };
    static constexpr std::uint32_t floatingPointModes = 0x07C00000; // of FPSCR, which each program begins with anew
    struct FloatingPointRegisters {
        std::uint32_t control = 0;
        std::uint32_t address = 0;       // FPCAR: the place
        std::uint32_t defaultStatus = 0; // FPDSCR: the modes that programs begin with
    } floatingPoint[2];
    std::uint64_t readFloatingPointControl(const qx::RegisterAccess &access) const;
    void writeFloatingPointControl(std::uint64_t value, const qx::RegisterAccess &access);
    // What software has changed already, and takes effect with an exception or a barrier for instructions
    struct DelayedUpdate {
        std::uint32_t offset, bytes, value; // of a register in memory; 0 bytes are the mask of faults
        msecurity::State state;
        bool isPrivileged;
    };
    void delayUpdate(const DelayedUpdate &update) { delayedUpdates.push_back(update); }
    DelayedUpdate *findWaitingFaultmask(msecurity::State state); // null when none waits
    void applyDelayedUpdates();
    void instructionSynchronizationBarrier() override;
    // Software has written to the memory protection unit: that takes effect with the next instruction.
    void updateProtection();
    void requestSystemReset(bool request);
    // With the next instruction too.
    void clearActiveExceptions();
    // A power-on reset ends what debuggers have set, too.
    enum ResetKind : std::uint32_t { NoReset, SystemReset, PowerOnReset };
    // One of the core alone, before its next instruction
    void requestReset(ResetKind kind);
    // Software may keep them from the platform.
    void driveFpExceptionFlags() override;
    std::uint32_t getExceptionNumber() const { return exceptionNumber; }
    msecurity::State getSecurityState() const { return securityState; }
    void setSecurityState(msecurity::State state);
    // That in which a core goes on that sleeps now
    msecurity::State getAwakeState() const { return sleepingReturn ? returnState(sleepingReturn) : securityState; }
    bool isSecure() const { return features.hasSecurityExtension && securityState == msecurity::Secure; }
    bool isLockedUp() const { return lockedUp; }
    bool isFloatingPointActive() const { return floatingPointActive; }
    std::uint32_t getFloatingPointUse() const { return std::uint32_t{floatingPointActive} | std::uint32_t{secureFloatingPoint} << 1; }
    // The exception that comes before the next instruction, or 0
    std::uint32_t takableException() const;
    // What is in memory, without effects
    std::uint32_t peek(std::uint32_t address, std::uint32_t bytes);
    // The halfword of code there, and below it the next one. None where the bus has nothing.
    std::optional<std::uint32_t> peekCode(std::uint32_t address);

    // --- Input signals
    void setExceptionInput(std::uint32_t number, bool asserted);
    // A test bench makes an exception pending, or what it escalates to.
    void injectException(std::uint32_t exception);
    void setResetInput(ResetKind kind, bool asserted);
    void signalAsyncAbort() override;
    // The next instruction finds out that an access has failed.
    void signalBusFault(std::uint32_t address);
    bool floatingPointDisableInput = false; // counts with the next reset
    std::array<std::uint32_t, 2> vectorTableAfterReset; // of each state
    // After a reset the core doesn't begin as long as it has to wait.
    void setWaiting(bool waits);

    // The exceptions, their masks or their priorities have changed: one may have to be taken, or end a wait.
    void updatePendingException();

    // --- Debug
    // Nobody finds a core in Debug state that sleeps or is locked up: the program goes on from there as if it had been woken.
    void enterDebugState();
    void leaveDebugState();
    void breakpointHook(std::uint32_t answer) override;
    void endSoftwareStep() override;

    // --- Running and waiting
    bool runUntilStop() override;
    bool takePendingEvent() override;
    std::uint32_t executeWFI() override;
    std::uint32_t executeWFE() override;
    void serialize(cp::SerializationInterface &serializer) override;

    // --- Exceptions of instructions
    void secureGateway(); // the Non-secure state may enter the Secure one here, which it mustn't elsewhere
    // Where the Non-secure state has gone on without a branch, which may lead it to a gateway; in the lowest bits, the least
    // MProfileSettings::StraightEntry that allows that
    std::uint32_t straightEnd = 0;
    // A load is about to put the stack pointer below its limit: whether that is a fault.
    std::uint32_t isLoadLimited(std::uint32_t word);
    // BXNS and BLXNS: to the Non-secure state when bit 0 of the target is clear. Only a call has a return address.
    void branchToState(std::uint32_t target, std::uint32_t returnAddress, bool isReturn);
    // What may be done with data at an address; the options are bits 7 and 6 of TT.
    std::uint32_t testTarget(std::uint32_t address, std::uint32_t options);
    void raiseInvalidEntry() { raiseSecureFault(InvalidEntry); }
    void raiseStackOverflow() { raiseUsageFault(StackOverflow); }
    void raiseUndefinedInstruction(std::uint32_t size) override;
    void raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t) override;
    void raiseIllegalState(std::uint32_t) override { raiseUsageFault(InvalidState); }
    void raiseBreakpoint(std::uint32_t returnOffset, std::uint32_t comment) override;
    void raiseCoprocessorTrap(std::uint32_t size, std::uint32_t) override; // which may be there after all
    // Before a floating-point instruction, with the bits of fpAccessTrapWord that concern it. What remains goes to
    // raiseFPAccessTrap().
    std::uint32_t prepareFloatingPoint(std::uint32_t reasons);
    void raiseFPAccessTrap(std::uint32_t, std::uint32_t reasons, std::uint32_t) override;
    // VLSTM and VLLDM. The answer is a reason for raiseFPAccessTrap(), or 0.
    std::uint32_t moveFloatingPointContext(bool load, std::uint32_t address);
    // Shifts of version 8.1, by number of their OvalinEncoding
    void shiftLong(std::uint32_t encoding, std::uint32_t word);
    // The code of a return address, and whether it is right; without the enable the old one stays, and is.
    std::uint32_t signAddress(std::uint32_t address, std::uint32_t modifier, std::uint32_t old);
    std::uint32_t isSignatureRight(std::uint32_t address, std::uint32_t modifier, std::uint32_t signature);
    // What VMRS and VMSR know beside FPSCR
    std::uint32_t readVectorStatus(std::uint32_t number);
    void writeVectorStatus(std::uint32_t number, std::uint32_t value);
    // VLDR and VSTR of these, and VSCCLRM. The answer is a reason for raiseFPAccessTrap(), or 0.
    std::uint32_t moveVectorStatus(std::uint32_t word);
    // What a vector, or one of these, loads or stores at an address
    template <class Element>
    void traceElement(std::uint32_t direction, std::uint32_t address, Element value, bool isDone)
    {
        traceAccess(address, direction | IsOfVector | sizeof value | sizeof value << 8, isDone ? AccessDone : AccessAborted, &value);
    }
    std::uint32_t clearSecureFloatingPoint(std::uint32_t word);
    std::uint32_t trapsDivisionByZero() override { return current().configuration & TrapDivideByZero; }
    void raiseDivideByZero(std::uint32_t) override { raiseUsageFault(DivideByZero); }
    void raiseDataAbort(std::uint32_t returnOffset, std::uint32_t syndrome) override;
    void raisePrefetchAbort() override;
    // A branch to an address that isn't one of T32 code: the return from an exception, or a mistake.
    void branchSpecially(std::uint32_t target);
    // Calls and jumps through registers have to lead to an instruction that says so, while the current state has that checked.
    std::uint8_t guardsCode = 0;
    void branchToGuardedCode(std::uint32_t target);
    void expectTarget(); // where the core is now

    // By a routine that executes an instruction
    void writeGeneral(unsigned number, std::uint32_t value)
    {
        r[number] = value;
        writtenRegisters[number] = 1;
    }

    // --- What comes next belongs to the last instruction, for trace tools
    bool isSavedBranchAhead() const; // which costs no instruction
    bool isVectorUnderWay() const;   // since a turn has ended between its beats

private:
    // Branches there don't lead to code: they end exceptions, and calls of the Non-secure state.
    static constexpr std::uint32_t firstReturnCode = 0xF0000000, functionReturn = 0xFEFFFFFF;

    enum Control : std::uint32_t { Unprivileged = 1, UseProcessStack = 2, FloatingPointActive = 4, SecureFloatingPointActive = 8,
                                   GuardPrivileged = 1 << 4, GuardUnprivileged = 1 << 5,
                                   SignPrivileged = 1 << 6, SignUnprivileged = 1 << 7 };
    // The others are those of the Non-secure state in the same order.
    enum StackPointer : std::uint32_t { Main, Process, StackPointers = 4 };

    BankedRegisters &current() { return banked[securityState]; }

    void raiseUsageFault(std::uint32_t cause);
    void raiseSecureFault(std::uint32_t cause);
    // Takes a fault or a call, or what it escalates to; the address is where the guest goes on after it. Exceptions are
    // named as ExceptionStateM does.
    void raise(std::uint32_t exception, std::uint32_t returnAddress);
    std::uint32_t escalate(std::uint32_t exception, EventTraceM::LockupCause causeOfLockup = EventTraceM::SynchronousFault);
    bool canTake(std::uint32_t exception) const { return exceptions.isEnabled(exception) && exceptions.canPreempt(exception); }
    std::uint32_t noteUsageFault(std::uint32_t cause, msecurity::State state, EventTraceM::Reason reason = EventTraceM::Unspecified);
    std::uint32_t noteBusFault(std::uint32_t cause);
    std::uint32_t noteSecureFault(std::uint32_t cause);
    // Notes what the memory system says about an access that failed; returns the exception that it causes. The causes are
    // those to note when the memory protection unit or the bus refused it.
    struct FaultCauses {
        std::uint32_t protection, bus;
    };
    std::uint32_t classifyFault(const FaultCauses &causes);
    bool noteFaultAddress(std::uint32_t &addressRegister, std::uint32_t address); // unless an earlier one stays
    void pendBusFault(std::uint32_t cause);
    bool mayEnterHere(std::uint32_t address);
    // Whether a gateway may let a thread into Secure code that another one has left by an exception; else the fault.
    std::uint32_t checkReentry();
    std::uint32_t escalateToHardFault(std::uint32_t exception);

    void enter(std::uint32_t exception, std::uint32_t returnAddress);
    // Which of two to take: saving registers for the first caused the second.
    std::uint32_t chooseDerived(std::uint32_t exception, std::uint32_t fault);
    void noteException(std::uint32_t number, msecurity::State state, std::uint32_t change);
    void takeHandler(std::uint32_t exception, std::uint32_t returnCode, bool isChained);
    std::uint32_t makeReturnCode() const;
    // These return the exception that they cause.
    std::uint32_t pushFrame(std::uint32_t returnAddress);
    std::uint32_t hideRegisters(msecurity::State target, std::uint32_t &returnCode, bool isChained);
    // False when the access faults. One that is watched happens at once: there is no instruction to execute again.
    bool readStack(std::uint32_t address, std::uint32_t &word);
    bool writeStack(std::uint32_t address, std::uint32_t word);
    template <class Access>
    bool reachStack(const Access &access);
    // Whether nobody wants to see each word of a frame, so that it can be one access.
    bool hasQuietStack(bool isStore) const;
    std::uint32_t pushWords(std::uint32_t stack, std::uint32_t frame, std::span<const std::uint32_t> words, std::span<const std::uint8_t> order);
    std::uint32_t popWord(std::uint32_t address, std::uint32_t &word, const FaultCauses &causes = {MemManageUnstacking, BusUnstacking});
    bool canHoldStack(std::uint32_t address) const;
    bool readVector(std::uint32_t exception, std::uint32_t &value);
    void returnFromException(std::uint32_t returnCode);
    std::uint32_t checkReturnCode(std::uint32_t &returnCode);
    void completeReturn(std::uint32_t returnCode); // unless another handler is due, or the core sleeps first
    void returnTo(std::uint32_t returnCode);
    msecurity::State returnState(std::uint32_t returnCode) const;
    void popFrame(std::uint32_t returnCode);
    std::uint32_t popHiddenRegisters(std::uint32_t frame, std::uint32_t returnCode);
    void failReturn(std::uint32_t fault, std::uint32_t returnCode);
    void loseRegisters(std::uint32_t returnCode);
    void returnFromFunction();
    // Where a locked-up core is depends on its version, and before 8 on what has locked it up.
    std::uint32_t lockupAddress() const;
    void enterLockup(std::uint32_t address, EventTraceM::LockupCause cause, bool isException = true);
    void lockUp(EventTraceM::LockupCause cause);
    void leaveLockup();
    void fetchResetVectors();
    // The instruction behind the one that gives up privileges still accesses memory with them: whether the one that has failed may
    // try again.
    bool retryWithPrivileges();
    void beginRetry();
    std::uint64_t privilegesEnd = 0; // by the count of instructions
    bool retriesWithPrivileges = false;
    void sleep(CoreRunState state);
    void endSleep();
    bool isInReset() const { return systemResetHeld || powerOnResetHeld; }

    // --- Floating point. Frames are written and read above the general registers; the answers are exceptions.
    std::uint32_t prepareForUndefined(std::uint32_t word);
    void updateCoprocessorAccessSummary() override;
    void hostArithmeticChanged() override; // as the control word of floating point
    std::optional<msecurity::State> whoDeniesFloatingPoint(msecurity::State state, bool privileged) const;
    bool hasFloatingPointContext() const;
    std::uint32_t hiddenFloatingPointControl(msecurity::State state) const;
    void changeFloatingPointControl(msecurity::State state, std::uint32_t mask, std::uint32_t value);
    std::uint32_t storeFloatingPointContext(std::uint32_t address);
    std::uint32_t loadFloatingPointContext(std::uint32_t address);
    bool savesAllRegisters() const;
    static std::uint32_t floatingPointFrameSize(bool savesAll);
    static std::span<const std::uint8_t> floatingPointOrder(const MProfileSettings::FrameOrder &order, bool isDownwards);
    bool writeFloatingPointFrame(std::uint32_t address, bool savesAll);
    void clearFloatingPoint(bool all);
    void fillFloatingPoint(std::uint32_t value);
    void reserveFloatingPoint(std::uint32_t address, bool checkLimit);
    std::uint32_t pushFloatingPoint(std::uint32_t address, bool savesAll);
    std::uint32_t popFloatingPoint(std::uint32_t address, bool privileged, bool savesAll, const FaultCauses &causes);
    std::uint32_t preserveFloatingPoint();
    bool isCallerWithoutFloatingPoint() const;
    std::uint32_t useFloatingPoint();
    std::uint32_t lookAtCallersFloatingPoint();
    void serializeFloatingPoint(cp::SerializationInterface &serializer);
    bool floatingPointActive = false; // CONTROL.FPCA: the program has used the unit since it began or was interrupted
    bool secureFloatingPoint = false; // CONTROL.SFPA: and that was Secure code
    bool floatingPointDisabled = false;
    std::uint32_t floatingPointFault = 0; // why an instruction of the unit can't go on

    std::uint32_t getProgramStatus() const;
    void writeProgramStatus(std::uint32_t value);
    std::uint32_t getTracedStatus() const override { return getProgramStatus(); }
    void reportRegister(unsigned number, std::uint32_t before) override;
    void reportStackPointer(std::uint32_t which, std::uint32_t before);
    std::uint32_t getTracedMode() const override { return isHandlerMode(); }
    void rememberRegisters() override;
    void reportChangedRegisters() override;
    void reportStackAccess(std::uint32_t address, std::uint32_t word, bool isStore, bool succeeds);
    void setT32State(bool on);
    // Of a state whose stack is to be used in Thread or Handler mode
    std::uint32_t stackOf(msecurity::State state, bool isHandler) const;
    std::uint32_t &stackPointer(std::uint32_t which) { return which == activeStack ? r[13] : stackPointers[which]; }
    // Where no limit applies, 0.
    std::uint32_t getStackLimit(std::uint32_t which) const;
    void updateStackLimit() { stackLimit = getStackLimit(activeStack); }
    void selectStackPointer();
    bool isPrivilegedIn(msecurity::State state, bool isHandler) const { return isHandler || !(control[state] & Unprivileged); }
    void updatePrivilege();
    void setExceptionNumber(std::uint32_t number);
    void changeExceptionNumber(std::uint32_t number); // for a debugger
    // Something is pending that ends a wait, even if PRIMASK keeps the core from taking it.
    bool hasWakingException() const;
    std::uint32_t readBankedRegister(std::uint32_t number, msecurity::State state);
    void writeBankedRegister(std::uint32_t number, msecurity::State state, std::uint32_t value);
    bool hasSpecialRegister(std::uint32_t number, msecurity::State state) const;
    std::uint32_t changeSpecialRegister(std::uint32_t number, msecurity::State state, std::uint32_t value);
    void changeFaultmask(bool disable);
    void writeSecureFloatingPoint(std::uint32_t controlRegister);

    // What can't happen during the access that causes it.
    class DeferredWrites final : public AsyncCallback {
    public:
        explicit DeferredWrites(CoreStateM &core) : core(core) {}
        void run() override;
        bool clearsActive = false;

    private:
        CoreStateM &core;
    } deferredWrites{*this};

    std::vector<DelayedUpdate> delayedUpdates;
    msecurity::State securityState = msecurity::Secure;
    std::uint32_t stackPointers[StackPointers] = {}; // but for the one in use, which is R13
    std::uint32_t stackPointersBefore[StackPointers] = {}; // when the exception started
    std::uint32_t stackLimits[StackPointers] = {};
    std::uint32_t activeStack = Main;
    std::uint32_t control[2] = {};       // Unprivileged and UseProcessStack
    std::uint32_t signatureKeys[2][2][4] = {}; // of each state, for privileged code and then for other
    std::uint32_t exceptionNumber = 0;   // IPSR
    std::uint32_t sleepingReturn = 0;    // the core sleeps before it completes this return from an exception
    std::array<std::uint32_t, 16> registersAsleep{}; // what R0 to R14 were then
    bool awaitsTarget = false;           // EPSR.B: a branch to guarded code comes before the next instruction
    void checkTarget();
    bool lockedUp = false, locksUpInHandler = false;
    bool systemResetHeld = false, powerOnResetHeld = false;
    ResetKind resetPending = NoReset;
    bool waitsAfterReset = false;
    bool vectorsPending = false; // the core starts with what the vector table says, but for what a debugger has written
    bool stackPointerGiven = false, pcGiven = false;
    std::uint32_t pcBeforeReset = 0; // for traces
    PMSA *protection = nullptr;
    CoreStateContext *context = nullptr;
};
