#pragma once

#include "Features/SecurityStateM.h"
#include "Framework/EventSource.h"

#include <cstdint>
#include <span>
#include <utility>

class CoreStateM;
class CoreFeatures;
namespace cp {
class SerializationInterface;
}
namespace kq {
class ComponentTrace;
}

// The numbers and names of exceptions, for trace fields, and whether a core has one of them
std::span<const kq::EnumName> exceptionsOfMProfile();
bool hasException(const CoreFeatures &features, std::uint32_t number);

// Trace sources that only M-profile cores have: for the reasons of exceptions, accesses to the stack, and inputs.
class EventTraceM {
public:
    explicit EventTraceM(const CoreStateM &core);
    void registerTraceSources(kq::ComponentTrace &registry);

    // --- What happens to an exception, and why
    enum Phase : std::uint8_t { Raised, Escalating = 2, Escalated, Activated = 5, Deactivated };
    // ReturnToThreadWithNumber, ReturnToHandlerWithoutNumber: the IPSR on the stack doesn't fit the mode to which an exception returns.
    enum Reason : std::uint8_t {
        Unspecified, NotEnabled = 2, PriorityTooLow, NotInArchitecture, NotReadyForFloatingPoint, ReturnToThreadWithNumber, ReturnToHandlerWithoutNumber,
        NotActive = 10, InvalidReturnCode,
    };
    // A cause is a bit of a fault status register, numbered from the first bit of CFSR on as the registers lie in memory: HFSR follows CFSR,
    // then DFSR; SFSR is 188 bytes behind CFSR.
    enum Cause : std::uint32_t { OfConfigurableFault = 0, OfHardFault = 32, NoCause = 32, OfDebugEvent = 64, OfSecureFault = 1504 };
    // Exceptions are numbered as in ExceptionStateM.
    void exceptionChanged(Phase phase, std::uint32_t exception, Reason reason = Unspecified, std::uint32_t cause = NoCause);

    // --- Registers on the stack
    enum Frame : std::uint8_t {
        OfException,
        OfFloatingPoint,   // saved late, at the handler's first floating-point instruction
        OfVlstm,           // floating-point registers that the instruction VLSTM saves
        OfHiddenRegisters, // those of Secure code that a Non-secure handler mustn't see
    };
    void stacking(Frame frame, bool ends) { frames.fire(std::uint8_t{ends}, std::uint8_t{frame}); }
    enum ContextChange : std::uint8_t { ContextEnd, NewContext, ContextPreserved };
    void floatingPointChanged(ContextChange change) { contexts.fire(std::uint8_t{change}); }

    // --- Lock-up. The source MODE_CHANGE only reports its beginning and end, no other changes of the mode.
    enum LockupCause : std::uint8_t { NotLockedUp, SynchronousFault, VectorRefused, Unstacking, SupervisorCall = 6, BreakpointInstruction, LateError = 9, DerivedException };
    void lockupEntered(LockupCause cause);
    bool reportLockupCycle(); // reports another cycle of the lock-up; false if no trace tool watches
    void lockupLeft();
    void serialize(cp::SerializationInterface &serializer);

    // --- Inputs and comparators
    enum Signal : std::uint8_t {
        PowerOnReset, SystemReset, Nmi, DebugRequest, DebugEnable, NonInvasiveEnable, SecureEnable, SecureNonInvasiveEnable, Wait, Restart, BigEndian,
        FloatingPointDisable, ProtectionDisable, MonitorsEnable, WakeUpPermission, LockAttribution, LockSecureProtection, LockNonSecureProtection, LockNonSecureVectors, LockSecureVectors,
        TraceReset, WakeUpEnable, PeripheralPortEnable, LockPeripheralPort, LockCoupledMemories, LockDataBlocks, LockInstructionBlocks, LockCacheAccess,
    };
    void signalChanged(Signal signal, bool isSet) { signals.fire(std::uint8_t{signal}, isSet); }
    // By the numbers of DEBUG_EVENT
    enum DebugEvent : std::uint8_t { HaltingDebugState, HitWatchpoint, HitBreakpoint, HitVectorCatch, DebugEnabled, DebugRequested, NonInvasiveEnabled = 7, SecureEnabled, SecureNonInvasiveEnabled };
    void debugEvent(DebugEvent event, std::uint32_t value) { debugEvents.fire(std::uint8_t{event}, value); }
    enum Comparison : std::uint8_t { InstructionAddress, DataAddress, DataValue, CycleCount };
    void comparatorMatched(Comparison comparison, std::uint32_t number) { matches.fire(std::uint8_t{comparison}, number); }

    // --- What software shouldn't do
    void gatewayInBlock() { gateways.fire(); }
    void cipherMissing()
    {
        if (!std::exchange(isCipherMissed, true))
            missingCiphers.fire();
    }
    void registerAccessUnpredictable(bool isWrite, std::uint32_t number) { unpredictableAccesses.fire(std::uint8_t{isWrite}, number); }
    void countersInConflict(bool areOfMonitors) { counterConflicts.fire(areOfMonitors); }

private:
    void lockupChanged(bool isLockedUp);

    const CoreStateM &core;
    LockupCause lockupCause = NotLockedUp;
    bool isCipherMissed = false; // whether the warning has been given, which comes only once
    kq::EventSourceBase reasons, frames, contexts, lockups, modes, signals, matches, debugEvents, gateways, missingCiphers, unpredictableAccesses, counterConflicts;
};
