/*
 * Builds the trace sources of an M-profile core and fires their events. The constructor gives each
 * source its fields and the names of their values, as far as the core's features need them, and
 * registerTraceSources() offers the sources to a registry. Later calls turn what happens in the
 * core into events, whose values fire() takes by position: they have to come in the order in which
 * the constructor has added the fields, and with matching sizes. Of a lock-up, the cause is kept
 * between calls and saved in checkpoints, so that later cycles can report it again.
 */
#include "Core/StateM/EventTraceM.h"

#include "Core/Debug/DebugEventNames.h"
#include "Core/StateM/CoreStateM.h"
#include "Framework/ComponentTrace.h"
#include "Framework/SerializationInterface.h"

#include <string>
#include <vector>

// Trace sources that only M-profile cores have: for exceptions and their reasons, lock-ups, input signals and debug events.

using kq::EnumName;
using kq::FieldKind;

namespace {

// The numbers are those of EventTraceM::Phase, which has no enumerators for 1 and 4.
constexpr EnumName phases[] = {{0, "RAISE"}, {1, "DERIVED"}, {2, "ESCALATING"}, {3, "ESCALATED"}, {4, "EXCEPTION_RETURN"}, {5, "ACTIVATE"}, {6, "DEACTIVATE"}};
// Numbered like EventTraceM::Reason. The enumeration skips 1, 8 and 9, so its own numbering has to
// be kept in step by hand.
constexpr EnumName reasonNames[] = {
    {0, "UNSPECIFIED"}, {1, "SIGNAL"}, {2, "NOT_ENABLED"}, {3, "INSUFF_PRIO"}, {4, "FAULT_NOT_IN_ARCH"}, {5, "NOT_FPCCR_xxRDY"},
    {6, "EXC_RETURN_THREAD_BUT_STACKED_IPSR_NZ"}, {7, "EXC_RETURN_HANDLER_BUT_STACKED_IPSR_Z"}, {8, "FNC_RETURN_THREAD_BUT_STACKED_IPSR_NZ"},
    {9, "FNC_RETURN_HANDLER_BUT_STACKED_IPSR_Z"}, {10, "NOT_ACTIVE"}, {11, "INVALID_EXCRETURN"},
};
// The number is the distance in bits from the first bit of CFSR. HFSR begins at 32, so its bit 1
// (vector table read) is 33 and its bit 30 (escalation) is 62; DFSR begins at 64. SFSR lies 188
// bytes behind CFSR, and 188 * 8 = 1504, so its bit 3 is 1507. 32 would be bit 0 of HFSR and
// serves as "no cause".
constexpr EnumName causes[] = {
    {0, "MPU or Execute Never (XN) memory map access violation on an instruction fetch"},
    {1, "Data access violation"},
    {2, "Reserved"},
    {3, "Derived MemManage fault occurred on exception return"},
    {4, "Derived MemManage fault occurred on exception entry"},
    {5, "Derived MemManage fault occurred on lazy Dovo stacking"},
    {6, "Reserved"},
    {7, "Reserved Not-Valid"},
    {8, "Bus fault on an instruction prefetch has occurred"},
    {9, "Precise data access error has occurred"},
    {10, "Imprecise data access error has occurred"},
    {11, "Derived bus fault has occurred on exception return"},
    {12, "Derived bus fault has occurred on exception entry"},
    {13, "Bus fault occurred during FP lazy state preservation"},
    {14, "Reserved"},
    {15, "Reserved Not-Valid"},
    {16, "Undefined Instruction Usage fault"},
    {17, "Instruction executed with invalid EPSR.T or EPSR.IT field"},
    {18, "An integrity check error has occurred on EXC_RETURN"},
    {19, "Coprocessor access error has occurred"},
    {20, "Stack overflow event has occurred"},
    {21, "Reserved"},
    {22, "Reserved"},
    {23, "Reserved"},
    {24, "Unaligned access error has occurred"},
    {25, "Divide by zero error has occurred"},
    {26, "Reserved"},
    {27, "Reserved"},
    {28, "Reserved"},
    {29, "Reserved"},
    {30, "Reserved"},
    {31, "Reserved"},
    {32, "NO_FSR_BIT"},
    {33, "Vector table read fault has occurred"},
    {62, "Fault has been escalated to a HardFault exception"},
    {63, "Debug event has occurred"},
    {64, "HALTED"},
    {65, "BKPT"},
    {66, "DWTTRAP"},
    {67, "VCATCH"},
    {68, "EXTERNAL"},
    {1504, "SecureFault Invalid entry point"},
    {1505, "SecureFault Invalid integrity signature"},
    {1506, "SecureFault Invalid exception return"},
    {1507, "SecureFault SAU violation"},
    {1508, "SecureFault invalid transition"},
    {1509, "SecureFault Lazy state preservation error"},
    {1510, "Reserved Not-Valid"},
    {1511, "SecureFault Lazy state error"},
};
// exceptionChanged() derives these from the flag ofNonSecure: 1 if it is set.
constexpr EnumName states[] = {{0, "SECURE"}, {1, "NONSECURE"}};
// stacking() passes its bool "ends" as the number, so false is the start.
constexpr EnumName stackingPhases[] = {{0, "STACKING_START"}, {1, "STACKING_END"}};
constexpr EnumName frameNames[] = {{0, "PushStack"}, {1, "PreserveFPState"}, {2, "VLSTM"}, {3, "PushCalleeStack"}};
constexpr EnumName contextChanges[] = {{0, "End"}, {1, "ExecuteFPCheck_NewFPContext"}, {2, "PreserveFPState"}};
constexpr EnumName lockupCauses[] = {
    {0, "NOT_IN_LOCKUP"}, {1, "SYNC_FAULT"}, {2, "VECTOR_ABORT"}, {3, "UNSTACKING"}, {4, "Dovo_STACKING"}, {5, "DERIVED_NMI"},
    {6, "SVC"}, {7, "BKPT"}, {8, "PREFETCH_ABORT"}, {9, "DATA_ABORT"}, {10, "DERIVED_PRIORITY"},
};
// The first two are the values of isHandlerMode() as a number; 2 is what lockupChanged() uses for
// a lock-up.
constexpr EnumName modeNames[] = {{0, "thread"}, {1, "handler"}, {2, "lockup"}};
// In the order of EventTraceM::Signal, whose enumerators number themselves from 0. A signal
// inserted in one of the two lists shifts all later ones, so both must change together.
constexpr EnumName signalNames[] = {
    {0, "poreset"}, {1, "sysreset"}, {2, "intnmi"}, {3, "edbgrq"}, {4, "dbgen"}, {5, "niden"}, {6, "spiden"}, {7, "spniden"}, {8, "cpuwait"},
    {9, "dbgrestart"}, {10, "bigend"}, {11, "fpudisable"}, {12, "mpudisable"}, {13, "pmuenable"}, {14, "wakeupen"}, {15, "locksau"}, {16, "locksmpu"},
    {17, "locknsmpu"}, {18, "locknsvtor"}, {19, "locksvtaircr"}, {20, "etmreset"}, {21, "wicenreq"}, {22, "initpahben"}, {23, "lockpahb"},
    {24, "locktcm"}, {25, "lockdtgu"}, {26, "lockitgu"}, {27, "lockdcaic"},
};
// It fits the 2 bytes of the field VECTOR and lies far above the last interrupt, 16 + 495 = 511.
constexpr std::uint32_t ofLockup = 0xFFFF; // stands for a lock-up where trace fields have the number of an exception
constexpr EnumName comparisons[] = {{0, "InstructionAddress"}, {1, "DataAddress"}, {2, "DataValue"}, {3, "CycleCount"}};

// The size is in bytes and has to fit the integer that fire() gets for the field, such as 1 for a
// std::uint8_t and 4 for a std::uint32_t.
void addChoice(kq::EventSourceBase &source, const char *name, const char *description, std::uint16_t size, std::span<const EnumName> names)
{
    source.addField(kq::TraceField{name, description, FieldKind::Enumeration, size, 0, names});
}

}

// The list is built at the first call and shared by all cores, so it names every possible
// interrupt. Callers pick those of their core with hasException().
std::span<const EnumName> exceptionsOfMProfile()
{
    constexpr unsigned firstInterrupt = 16, interrupts = 496;
    // Owns the characters to which the list below points. Pointers are taken only after this
    // vector is complete: a short string may hold its characters within itself, so growth of the
    // vector would move them.
    static const auto interruptNames = [] {
        std::vector<std::string> texts;
        for (unsigned i = 0; i < interrupts; ++i)
            texts.push_back("EXT_INT" + std::to_string(i));
        return texts;
    }();
    // Must stay behind interruptNames, on whose c_str() pointers it depends. Numbers without a
    // name here, such as 8 or 13, get no entry.
    static const auto names = [] {
        std::vector<EnumName> list{{1, "RESET"}, {2, "NMI"}, {3, "HARDFAULT"}, {4, "MEMMANAGE"}, {5, "BUSFAULT"}, {6, "USGFAULT"}, {7, "SECUREFAULT"},
                                   {11, "SVCALL"}, {12, "DEBUG_MONITOR"}, {14, "PENDSV"}, {15, "SYSTICK"}};
        for (unsigned i = 0; i < interrupts; ++i)
            list.push_back({firstInterrupt + i, interruptNames[i].c_str()});
        list.push_back({ofLockup, "LOCKUP"});
        return list;
    }();
    return names;
}

// For numbers other than that of SecureFault, this is a check of the range: with 32 interrupts, 47
// passes and 48 doesn't. Reserved numbers below 16 pass as well, but exceptionsOfMProfile()
// doesn't list them. The number of a lock-up passes for every core.
bool hasException(const CoreFeatures &features, std::uint32_t number)
{
    return number == mexception::SecureFault ? features.hasSecurityExtension
                                             : number < mexception::FirstInterrupt + features.mProfile.interruptCount || number == ofLockup;
}

EventTraceM::EventTraceM(const CoreStateM &core)
    : core(core)
    , reasons("INFO_EXCEPTION_REASON", "Provide information of real cause of exception.")
    , frames("INFO_STACKING", "Provide information of real cause of exception.")
    , contexts("INFO_FP_CONTEXT", "Inform when ExecuteFPCheck writes CONTROL.FPCA and FPSCR etc.")
    , lockups("LOCKUP_CYCLE", "This event is triggered if the core enters or stays in the lock-up state.")
    , modes("MODE_CHANGE", "Mode change.")
    , signals("SIGNAL", "External signal state change.")
    , matches("DWT_MATCH", "DWT comparator matches")
    , debugEvents("DEBUG_EVENT", "Hardware debug support event.")
    , gateways("ArchMsg.Warning.sg_in_it_block", "Qor recommends that software does not place SG (security gate instruction) inside an IT instruction block.")
    , missingCiphers("ArchMsg.warning_missing_crypto_plugin", "QARMA algorithm selected for PAC but Crypto plugin is missing. Using IMPLEMENTATION DEFINED algorithm.")
    , unpredictableAccesses("ArchMsg.warning_unpred_system_register_access",
                            "DISPLAY Unpredictable %{IS_WRITE:(read|write)} access to system register offset %{OFFSET}")
    , counterConflicts("ArchMsg.warning_pmu_and_dwt", "DISPLAY Counters of the DWT and of the PMU are used at the same time")
{
    addChoice(reasons, "PHASE", "What we are doing with the exception.", 1, phases);
    addChoice(reasons, "REASONS", "Why we are doing it.", 1, reasonNames);
    reasons.addField("PC", "The location where the exception occurred.", FieldKind::Unsigned, 4);
    const std::uint32_t vector = reasons.addField("VECTOR", "The exception that occurred.", FieldKind::Enumeration, 2);
    // VECTOR starts without names and gets those of the exceptions that this core has, unlike the
    // fields with a fixed table.
    for (const EnumName &exception : exceptionsOfMProfile())
        if (hasException(core.features, exception.value))
            reasons.addFieldEnumValue(vector, exception.value, exception.name);
    addChoice(reasons, "FaultCause", "Which bit of which V7M/V8M-mainline FSR/HFSR would have been set.", 4, causes);
    // vector + 1 is the field FaultCause, which therefore has to be added directly after VECTOR.
    // The value is 64 + 5 = 69, bit 5 of DFSR.
    if (core.features.mProfile.hasVersion8_1)
        reasons.addFieldEnumValue(vector + 1, OfDebugEvent + 5, "PMU");
    // This has to stay the last field of the source, as exceptionChanged() appends its value under
    // the same condition.
    if (core.features.hasSecurityExtension)
        addChoice(reasons, "SecurityState", "Privacy State of exception", 1, states);
    addChoice(frames, "PHASE", "Are we starting or ending a sequence of stack writes.", 1, stackingPhases);
    addChoice(frames, "REASONS", "Why we are doing it.", 1, frameNames);
    addChoice(contexts, "WHAT", "What we are doing.", 1, contextChanges);
    addChoice(lockups, "CAUSE", "What causes the lockup?.", 1, lockupCauses);
    addChoice(modes, "MODE", "The new mode.", 1, modeNames);
    addChoice(modes, "OLD_MODE", "The old mode.", 1, modeNames);
    modes.addField("CORE_NUM", "Core number in a multi processor.", FieldKind::Unsigned, 1);
    addChoice(signals, "SIGNAL", "Signal that changed", 1, signalNames);
    signals.addField("STATE", "Signal asserted state", FieldKind::Boolean, 1);
    addChoice(matches, "TYPE", "DWT comparator configuration", 1, comparisons);
    addChoice(debugEvents, "EVENT", "Description of event", 1, debugEventNames);
    debugEvents.addField("VALUE", "data value", FieldKind::Unsigned, 4);
    unpredictableAccesses.addField("IS_WRITE", "Write Not Read", FieldKind::Unsigned, 1);
    unpredictableAccesses.addField("OFFSET", "Register Offset", FieldKind::Unsigned, 4);
    counterConflicts.addField("PMU", "The counter that is read belongs to the PMU", FieldKind::Boolean, 1);
    // Follows TYPE, because comparatorMatched() passes the number of the comparator second.
    matches.addField("NUM", "DWT comparator number", FieldKind::Unsigned, 4);
}

// The sources belong to this object and are registered by address, so it has to stay where it is
// while the registry uses them.
void EventTraceM::registerTraceSources(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *const source : {&reasons, &lockups, &debugEvents, &modes, &signals, &matches, &gateways, &frames, &unpredictableAccesses, &counterConflicts})
        registry.addTraceSource(source);
    // The two sources below are left out for cores without the feature that they report on, so
    // tools don't find them there.
    if (core.features.mProfile.signsReturnAddresses)
        registry.addTraceSource(&missingCiphers);
    if (core.features.hasFloatingPoint())
        registry.addTraceSource(&contexts);
}

void EventTraceM::exceptionChanged(Phase phase, std::uint32_t exception, Reason reason, std::uint32_t cause)
{
    const auto pc = static_cast<std::uint32_t>(core.getCurrentPC());
    // numberOf() removes the flag of the Non-secure state, which the event reports in a field of
    // its own.
    const auto number = static_cast<std::uint16_t>(mexception::numberOf(exception));
    // The number of values must equal the number of fields, which the constructor has chosen by
    // the same feature: six with the Security Extension, else five.
    if (core.features.hasSecurityExtension)
        reasons.fire(std::uint8_t{phase}, std::uint8_t{reason}, pc, number, cause, static_cast<std::uint8_t>((exception & mexception::ofNonSecure) != 0));
    else
        reasons.fire(std::uint8_t{phase}, std::uint8_t{reason}, pc, number, cause);
}

// Reports that the core has entered or left a lock-up, as a change of its mode.
void EventTraceM::lockupChanged(bool isLockedUp)
{
    constexpr std::uint8_t lockedUp = 2;
    // The mode is read at the time of the call. For a core in handler mode, entering reports 2 as
    // the new mode and 1 as the old one, and leaving reports them the other way round.
    const std::uint8_t own = core.isHandlerMode();
    modes.fire(isLockedUp ? lockedUp : own, isLockedUp ? own : lockedUp, static_cast<std::uint8_t>(core.coreNumber));
}

// Keeps the cause for reportLockupCycle(). The first LOCKUP_CYCLE comes before the MODE_CHANGE.
void EventTraceM::lockupEntered(LockupCause cause)
{
    lockupCause = cause;
    lockups.fire(std::uint8_t{cause});
    lockupChanged(true);
}

// Reports another cycle of the lock-up. Returns whether a trace tool listens, and so wants the next ones, too.
bool EventTraceM::reportLockupCycle()
{
    lockups.fire(std::uint8_t{lockupCause});
    return lockups.isActive();
}

// The stored cause stays as it is; the next lockupEntered() replaces it.
void EventTraceM::lockupLeft()
{
    lockupChanged(false);
}

void EventTraceM::serialize(cp::SerializationInterface &serializer)
{
    // Without the field, lockupCause keeps its present value.
    if (serializer.has("lockup_cause")) // older checkpoints lack it
        fieldAs<std::uint8_t>(serializer, "lockup_cause", lockupCause);
}
