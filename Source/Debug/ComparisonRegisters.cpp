/*
 * Offers a table of registers whose writes steer a core and whose reads report on it.
 * functionsOf() gives out a read and a write function that find a row by its place in the table; a
 * write keeps the value and then calls the row's function, if it has one. These functions act on
 * the core's signal inputs and run state, or on the ForcedEvents object that the core's state
 * points to. That object belongs to ComparisonRegisters, whose constructor links it, so it must
 * exist before a row that needs it is used.
 */
#include "Debug/ComparisonRegisters.h"

#include "Core/Component/Core.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/StateRuvel/AllocationTags.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"

#include <iterator>

// Registers by which a tool makes a core do what a hardware design does: take an interrupt at the same instruction, raise an exception, and so on.

using zorvane::OskiAccess;

namespace {

// The first of the controls is special by its place: setByteOrder recognizes it by its address and
// changes one more bit there. The row VAL_DISR_EL12 reads and writes deferredError.
constexpr SysRegEncoding deferredError{3, 0, 12, 1, 1}, controls[] = {{3, 0, 1, 0, 0}, {3, 4, 1, 0, 0}, {3, 6, 1, 0, 0}};

std::uint64_t read(Core &core, SysRegEncoding reg)
{
    // Zero is the result if debugReadRegister doesn't set the value.
    std::uint64_t value = 0;
    core.getSystemRegisters().debugReadRegister(reg.key(), value);
    return value;
}

bool hasTags(Core &core) { return core.getState().features.memoryTaggingSupportLevel != 0; }
// DISR_EL1 comes with the RAS extension, and names that end in _EL12 with the virtualization host
// extensions, so the alias needs both.
bool hasDeferredErrors(Core &core) { return core.getState().features.hasRasExtension && core.getState().features.hasVirtualizationHostExtensions; }

bool hasDebugRegisters(Core &core) { return core.getState().debugBackend; }

// Writing 1 keeps the signal at this level, whatever the platform drives. Any other value ends that.
template <CoreSignal signal, bool level>
void force(Core &core, std::uint64_t value)
{
    // The whole value is compared, not just bit 0: writing 3 ends the forcing as 0 does.
    core.getRuvelState().inputs.force(signal, level, value == 1);
}

// The written value doesn't matter, so writing 0 resets the core, too. The signal is low again on
// return: whatever reacts to it must do so when it changes.
template <CoreSignal signal>
void pulse(Core &core, std::uint64_t)
{
    core.getRuvelState().inputs.set(signal, true);
    core.getRuvelState().inputs.set(signal, false);
}

// The place of a signal here is its number in SIGNAL_INJECT and SIGNAL_OVERRIDE. Another order
// would change what the values written by tools mean, and the first four must stay those that can
// be ignored.
constexpr CoreSignal numberedSignals[] = {CoreSignal::Irq, CoreSignal::Fiq, CoreSignal::VirtualIrq, CoreSignal::VirtualFiq, CoreSignal::SystemError, CoreSignal::VirtualSystemError};

void injectSignal(Core &core, std::uint64_t value)
{
    // Bits 0 to 3 choose the signal and bit 4 its level: 0x12 raises VirtualIrq and 0x02 lowers
    // it. Numbers from 6 to 15 have no signal and do nothing.
    if (const std::uint64_t number = value & 15; number < std::size(numberedSignals))
        core.getRuvelState().inputs.set(numberedSignals[number], value >> 4 & 1);
}

void ignoreInput(Core &core, std::uint64_t value)
{
    constexpr std::uint64_t inputs = 4; // system errors can't be ignored
    // Works like injectSignal, but with bit 4 as the choice to ignore: 0x11 makes the core ignore
    // Fiq, and 0x01 ends that. The limit is below the size of numberedSignals, so the index is in
    // range.
    if (const std::uint64_t number = value & 15; number < inputs)
        core.getRuvelState().inputs.ignore(numberedSignals[number], value >> 4 & 1);
}

// With 1, WFE never waits; with 2, it always does.
void chooseWait(Core &core, std::uint64_t value)
{
    using enum CoreStateRuvel::WfeChoice;
    // There is an entry for each value of the two bits, so that the masked index can't leave the
    // array. 3 means the same as 0.
    constexpr CoreStateRuvel::WfeChoice choices[] = {Usual, NeverWaits, AlwaysWaits, Usual};
    core.getRuvelState().wfeChoice = choices[value & 3];
}

// INTERRUPT_PEND_SET uses this with true and INTERRUPT_PEND_CLR with false. The bits of the mask
// are in the order that the descriptions of these rows give.
template <bool areAsserted>
void setSignals(Core &core, std::uint64_t mask)
{
    core.getRuvelState().inputs.setInterrupts(static_cast<std::uint32_t>(mask), areAsserted);
}

std::uint64_t readSignals(Core &core) { return core.getRuvelState().pendingInterrupts(); }

void disableCryptography(Core &core, std::uint64_t value)
{
    CoreStateRuvel &state = core.getRuvelState();
    // Set in both places, so that the choice holds at once and isn't undone by the next reset.
    // Only bit 0 counts.
    state.resetInputs.noCryptography = state.cryptographyDisabled = value & 1;
    // Code in the cache may have been made while the other setting was in force.
    state.runFlags |= RunFlag::FlushCodeCache;
}

// Changes the byte order for resets to come and in the control registers as they are now.
// SET_ENDIANESS reads back only the former, so a later change of a control register by software
// doesn't show there.
void setByteOrder(Core &core, std::uint64_t value)
{
    constexpr std::uint64_t ofLevel = 1 << 25, ofEL0 = 1 << 24;
    core.getRuvelState().resetInputs.bigEndianExceptions = value & 1;
    for (const SysRegEncoding &control : controls) {
        // The other bits of each register are kept. If the registers were 0, writing 1 makes the
        // first 0x3000000, for its own level and EL0, and the others 0x2000000. The loop variable
        // must be a reference: the address of a copy would never equal that of the first element,
        // and EL0 would be left out.
        const std::uint64_t bits = &control == controls ? ofLevel | ofEL0 : ofLevel, others = read(core, control) & ~bits;
        core.getSystemRegisters().debugWriteRegister(control.key(), value & 1 ? others | bits : others);
    }
}

// The pointer isn't checked: a ComparisonRegisters object must have been built for this core's
// state.
ForcedEvents &forcedOf(Core &core) { return *core.getState().forced; }

// The value has the number of an exception, and whether it is added or removed.
template <std::uint16_t ForcedEvents::*kinds>
void chooseException(Core &core, std::uint64_t value)
{
    // Four bits can give numbers that aren't kinds; these are dropped, so that no bit without a
    // meaning gets into the set.
    const std::uint64_t number = value & 15;
    if (number >= ForcedEvents::KindCount)
        return;
    std::uint16_t &chosen = forcedOf(core).*kinds;
    // Clears the bit of this exception and then puts bit 4 of the value in its place, so that
    // repeated writes do no harm and the other exceptions stay chosen. From a set of 0b0101, 0x13
    // makes 0b1101, and 0x02 makes 0b0001.
    chosen = static_cast<std::uint16_t>((chosen & ~(1u << number)) | (value >> 4 & 1) << number);
    // Called after the change, so that the core sees the new set.
    core.getRuvelState().forcedEventsChanged();
}

// One function for all the plain switches, with the member as a template argument. Only bit 0
// counts: 3 switches on, 2 switches off.
template <bool ForcedEvents::*choice>
void choose(Core &core, std::uint64_t value)
{
    forcedOf(core).*choice = value & 1;
    core.getRuvelState().forcedEventsChanged();
}

// While the value is 1, a reset that software requests through RMR is delayed.
void keepReset(Core &core, std::uint64_t value)
{
    // 2 and 3 end the delay as 0 does. Bits above these two are ignored.
    forcedOf(core).keepsResetPending = (value & 3) == 1;
    core.getRuvelState().forcedEventsChanged();
}

// Bits above the six interrupts are cut off. If none is left, there is nothing to take and the
// core isn't told.
void takeInterrupt(Core &core, std::uint64_t value)
{
    if (value & 63)
        core.getRuvelState().forceInterrupt(value & 63);
}

// Whether something ends a wait, or would. Masked interrupts wake a core from WFI, but not from WFE.
bool isWoken(Core &core, bool isForEvent)
{
    const CoreStateRuvel &state = core.getRuvelState();
    // & binds more tightly than ||, so the first part asks whether a pending interrupt is among
    // those that count. The event register matters for WFE only, and is looked at here without
    // being cleared.
    return state.takeableInterrupts(!isForEvent) & state.pendingInterrupts() || (isForEvent && state.eventRegister);
}

// Reading may change the state: nothing tells the wait when the core goes on, so that is found out
// here from the instruction count. If the wait began at 100, a read at 100 still gives Done, but
// one at 101 gives HasStepped. As the wait is then no longer active, that answer stays until the
// next beginWait or endWait.
std::uint64_t getWaitState(Core &core)
{
    ForcedEvents::Wait &wait = forcedOf(core).wait;
    if (wait.isActive && core.getState().instructionCount != wait.begunAt) {
        wait.isActive = false;
        wait.state = ForcedEvents::HasStepped;
    }
    return wait.state;
}

// Bit 0 chooses WFE, otherwise it is WFI. If something would wake the core already, the wait is
// refused and doesn't become active. Otherwise Done means here that the core has begun to wait,
// not that the wait is over.
void beginWait(Core &core, std::uint64_t value)
{
    const bool isForEvent = value & 1, waits = !isWoken(core, isForEvent);
    ForcedEvents::Wait &wait = forcedOf(core).wait;
    wait.isActive = waits;
    // Kept for endWait, whose written value doesn't say which kind of wait it ends.
    wait.countsMasked = !isForEvent;
    wait.state = waits ? ForcedEvents::Done : ForcedEvents::Refused;
    wait.begunAt = core.getState().instructionCount;
}

void endWait(Core &core, std::uint64_t)
{
    // Called for its effect only: a wait that the core has stepped out of must not count as active
    // below.
    getWaitState(core);
    ForcedEvents::Wait &wait = forcedOf(core).wait;
    // Must be taken before the next line overwrites it, since the state depends on both the old
    // and the new value.
    const bool hasWaited = wait.isActive;
    wait.isActive = hasWaited && !isWoken(core, !wait.countsMasked);
    // After a WFI that began with nothing pending, endWait gives StillWaits and the wait goes on.
    // Once an interrupt is pending that counts for WFI, it gives Done, and another call then gives
    // DoesNotWait.
    wait.state = !hasWaited ? ForcedEvents::DoesNotWait : wait.isActive ? ForcedEvents::StillWaits : ForcedEvents::Done;
}

void chooseTag(Core &core, std::uint64_t value)
{
    // A core without AllocationTags has nothing to force; the register then just keeps the value.
    // Otherwise the number and the enabling bit are passed on together.
    if (AllocationTags *const tags = core.getState().find<AllocationTags>())
        tags->force(static_cast<std::uint32_t>(value));
}

template <ForcedEvents::Opcode ForcedEvents::*opcode, bool isWhole>
void giveOpcode(Core &core, std::uint64_t value)
{
    ForcedEvents::Opcode &given = forcedOf(core).*opcode;
    // For a 16-bit opcode only the lower half counts: 0x1234BF00 gives 0xBF00. FORCE_OPCODE16 and
    // FORCE_OPCODE32 fill the same member, so the later write replaces the earlier one.
    given.word = static_cast<std::uint32_t>(isWhole ? value : value & 0xFFFF);
    given.isWhole = isWhole;
    given.isGiven = true;
}

// The place of a row is its id, and also the place of its value in checkpoints. A new row belongs
// at the end: one put in between would give the values of older checkpoints to the wrong
// registers. A row without a read function gives back what was last written, even if the core has
// changed since then.
constexpr ComparisonRegisters::Row table[] = {
    {"WFX_OVERRIDE", 2, OskiAccess::WriteOnly, "Override WFx behaviour in ISSCompare environment", nullptr, chooseWait},
    {"RMR_OVERRIDE", 2, OskiAccess::WriteOnly, "Override RMR behaviour in ISSCompare environment", nullptr, keepReset},
    {"SIGNAL_INJECT", 5, OskiAccess::WriteOnly, "Inject/clear event in ISSCompare environment. bit[3:0](IRQ:0/FIQ:1/VIRQ:2/VFIQ:3/SEI:4/VSEI:5/RESERVED:6-15), bit[4](1: SET, 0: CLR)", nullptr, injectSignal},
    {"IRQ_FORCE_HI", 1, OskiAccess::WriteOnly, "Inject IRQ", nullptr, force<CoreSignal::Irq, true>},
    {"IRQ_FORCE_LO", 1, OskiAccess::WriteOnly, "Clear IRQ", nullptr, force<CoreSignal::Irq, false>},
    {"FIQ_FORCE_HI", 1, OskiAccess::WriteOnly, "Inject FIQ", nullptr, force<CoreSignal::Fiq, true>},
    {"FIQ_FORCE_LO", 1, OskiAccess::WriteOnly, "Clear FIQ", nullptr, force<CoreSignal::Fiq, false>},
    {"SEI_FORCE_HI", 1, OskiAccess::WriteOnly, "Inject SEI", nullptr, force<CoreSignal::SystemError, true>},
    {"SEI_FORCE_LO", 1, OskiAccess::WriteOnly, "Clear SEI", nullptr, force<CoreSignal::SystemError, false>},
    {"VIRQ_FORCE_HI", 1, OskiAccess::WriteOnly, "Inject VIRQ", nullptr, force<CoreSignal::VirtualIrq, true>},
    {"VIRQ_FORCE_LO", 1, OskiAccess::WriteOnly, "Clear VIRQ", nullptr, force<CoreSignal::VirtualIrq, false>},
    {"VFIQ_FORCE_HI", 1, OskiAccess::WriteOnly, "Inject VFIQ", nullptr, force<CoreSignal::VirtualFiq, true>},
    {"VFIQ_FORCE_LO", 1, OskiAccess::WriteOnly, "Clear VFIQ", nullptr, force<CoreSignal::VirtualFiq, false>},
    {"VSEI_FORCE_HI", 1, OskiAccess::WriteOnly, "Inject VSEI", nullptr, force<CoreSignal::VirtualSystemError, true>},
    {"VSEI_FORCE_LO", 1, OskiAccess::WriteOnly, "Clear VSEI", nullptr, force<CoreSignal::VirtualSystemError, false>},
    {"SIGNAL_OVERRIDE", 5, OskiAccess::WriteOnly, "enable/disable processor ports in ISSCompare environment. bit[3:0](IRQ:0/FIQ:1/VIRQ:2/VFIQ:3/RESERVED:4-15), bit[4](1: DISABLE, 0: ENABLE)", nullptr, ignoreInput},
    {"ABORT_DISABLE", 5, OskiAccess::WriteOnly, "Do not forward aborts to the core in ISSCompare environment. bit[3:0](SP alignment:0/alignment(data access):1/pointer authentication:2/BTI:3/Watchpoint:4/PC Misalignment:5/RAS pseudo fault:6/fetch error:7/Breakpoint:8/Tag check operation:9/External abort:10/Permission fault on instruction fetch from non root or secure PAS:11/RESERVED:12-15), bit[4](0: DISABLE, 1: ENABLE)", nullptr, chooseException<&ForcedEvents::prevented>},
    {"ABORT_FORCE", 5, OskiAccess::WriteOnly, "Force aborts in ISSCompare environment. bit[3:0](SP alignment:0/RESERVED:1/pointer authentication:2/BTI:3/Watchpoint:4/PC Misalignment:5/RESERVED:6/fetch error:7/Breakpoint:8/RESERVED:9-15), bit[4](0: DISABLE, 1: ENABLE)", nullptr, chooseException<&ForcedEvents::raised>},
    {"TRAP_IMPL_DEF", 1, OskiAccess::WriteOnly, "Force Implementation Defined trap to EL3 on CURRENT instruction", nullptr, choose<&ForcedEvents::trapsNext>},
    {"INTERRUPT_PEND_SET", 6, OskiAccess::WriteOnly, "Set raw interrupt state. Includes physical and virtual interrupts - 6 bits: vA A vI I vF F", nullptr, setSignals<true>},
    {"INTERRUPT_PEND_CLR", 6, OskiAccess::WriteOnly, "Clear raw interrupt state. Includes physical and virtual interrupts - 6 bits: vA A vI I vF F", nullptr, setSignals<false>},
    {"INTERRUPT_PEND_READ", 6, OskiAccess::ReadOnly, "Read raw interrupt state. Includes physical and virtual interrupts - 6 bits: vA A vI I vF F", readSignals},
    {"INTERRUPT_TAKE_IF_PENDING", 6, OskiAccess::WriteOnly, "Take interrupt if pending. Only one interrupt at time is allowed to be forced. Includes physical and virtual interrupts - 6 bits: vA A vI I vF F", nullptr, takeInterrupt},
    {"INTERRUPT_PEND_DONT_TAKE", 1, OskiAccess::ReadWrite, "Don't take pending interrupts if set. Bit[0](Unset:0, Set:1", nullptr, choose<&ForcedEvents::holdsInterrupts>},
    {"INTERRUPT_PEND_NO_IESB", 1, OskiAccess::ReadWrite, "Suppress IESBs on pending interrupts if set. Bit[0](Unset:0, Set:1", nullptr, choose<&ForcedEvents::hasNoErrorBarrier>},
    {"INTERRUPT_PEND_WFX_SLEEP", 1, OskiAccess::WriteOnly, "Start external sleep depending on the value of the pending interrupts. Bit[0](WFI: 0, WFE: 1)", nullptr, beginWait},
    {"INTERRUPT_PEND_WFX_WAKEUP", 1, OskiAccess::WriteOnly, "Wake up from external sleep depending on the value of the pending interrupts.", nullptr, endWait},
    {"INTERRUPT_PEND_WFX_STATUS", 8, OskiAccess::ReadOnly, "The result of attempting to sleep and wake up due to external sleep.", getWaitState},
    {"INTERRUPT_PEND_WFI_QUAL", 6, OskiAccess::ReadOnly, "Indicates which interrupts are WFI wakeup events - 6 bits: vA A vI I vF F", [](Core &core) -> std::uint64_t { return core.getRuvelState().takeableInterrupts(true); }},
    {"INTERRUPT_PEND_WFE_QUAL", 6, OskiAccess::ReadOnly, "Indicates which interrupts are WFE wakeup events -  6 bits: vA A vI I vF F", [](Core &core) -> std::uint64_t { return core.getRuvelState().takeableInterrupts(false); }},
    {"FORCE_WNR_FOR_ABORT_ON_ATOMICS", 2, OskiAccess::ReadWrite, "Force WnR in exception syndrome system register for atomic instructions (only for invalid memory mapping forced by ForceMMUResp).bit[1:0](Read:0, Write:1, Unset:2 (Defaut model behavior without any validation forcing)"},
    {"FORCE_IRG_TAG_GENERATION", 5, OskiAccess::ReadWrite, "bit[3:0] Forced Tag (Discarded when we are writing 0 on bit 4),bit[4](0: DISABLE, 1: ENABLE)", nullptr, chooseTag},
    {"INSERT_IESB_BEFORE_EXCEPTION", 1, OskiAccess::ReadWrite, "Set feature to insert an iesb before exception.1: feature is enabled, 0: feature is disabled", [](Core &core) -> std::uint64_t { return forcedOf(core).synchronizesErrorsFirst; }, choose<&ForcedEvents::synchronizesErrorsFirst>},
    {"SVE_WRITE_MEM_POTENTIAL_ACCESS_ON_STACK_ABORT", 1, OskiAccess::ReadWrite, "Enable trace SVE_WRITE_MEM_POTENTIAL_ACCESS on SP alignment fault.1: enable trace, 0: disable trace"},
    {"SET_CRYPTODISABLE", 1, OskiAccess::ReadWrite, "Set cryptodisable in CoreState.1: Crypto disabled, 0: Crypto enabled", [](Core &core) -> std::uint64_t { return core.getRuvelState().resetInputs.noCryptography; }, disableCryptography},
    {"SET_ENDIANESS", 1, OskiAccess::ReadWrite, "Set endianess in CoreState.1: big-endian, 0: little-endian", [](Core &core) -> std::uint64_t { return core.getRuvelState().resetInputs.bigEndianExceptions; }, setByteOrder},
    {"SET_RVBAR", 64, OskiAccess::ReadWrite, "Set the RVBAR address.bit[63:0] RVBAR address", [](Core &core) { return core.getRuvelState().readRvbar(); }, [](Core &core, std::uint64_t value) { core.getRuvelState().writeRvbar(value); }},
    {"FORCE_MEMTAG_LOADS_SET", 64, OskiAccess::ReadWrite, "Force tags on allocation tag loads instructions such as LDG/LDGMUsed at unit tb since there is no memory system and no memory tag otherwisethe model will always return 0 as allocation tag.", nullptr, [](Core &core, std::uint64_t value) { forcedOf(core).givesTags = true, forcedOf(core).givenTags = value, forcedOf(core).tagsTaken = 0; }, hasTags},
    {"FORCE_MEMTAG_LOADS_CLEAR", 1, OskiAccess::ReadWrite, "Clear the forced buffer for allocation tags.", nullptr, [](Core &core, std::uint64_t) { forcedOf(core).givesTags = false; }, hasTags},
    {"SOFTWARE_STEP_INACTIVE", 1, OskiAccess::ReadOnly, "Register to report if the Software Step state is Inactive or disabled.", [](Core &core) -> std::uint64_t { const auto *const debug = core.getState().debugBackend; return !debug || !debug->isSoftwareStepEnabled(); }},
    {"SOFTWARE_STEP_FORCE_INACTIVE", 1, OskiAccess::WriteOnly, "Register to clear the Software Step context CoreState variables to Inactive.", nullptr, [](Core &core, std::uint64_t) { core.getState().softwareStepActive = false; }},
    {"GET_PC_WITH_TBI", 64, OskiAccess::ReadOnly, "Get the value of PC modified with TBI.", [](Core &core) { return core.getState().getCurrentPC(); }},
    {"FORCE_SPE_DISCARD_MODE", 1, OskiAccess::ReadWrite, "Discard mode and do not raise maintenance interrupt on buffer fill for Statistical Profiling ExtensionFor SPE when the buffer is full a buffer management event is generated and an interrupt is raised.This register allows to discard the output, similarly to PMBLIMITR_EL1.F = 0b101: discard mode forced, 0: discard mode not forced", nullptr, choose<&ForcedEvents::discardsSamples>},
    {"WARM_RESET", 1, OskiAccess::WriteOnly, "Trigger warm reset.", nullptr, pulse<CoreSignal::Reset>},
    {"COLD_RESET", 1, OskiAccess::WriteOnly, "Trigger cold reset.", nullptr, pulse<CoreSignal::PowerOnReset>},
    {"ALLOW_PMU_CNT_REGS_RAW_ACCESS", 1, OskiAccess::WriteOnly, "If set, allows raw read/write of  PMINTENSET/CLR and PMCTENSET/CLR.1: allowed, 0: not allowed"},
    {"VAL_DISR_EL12", 64, OskiAccess::ReadWrite, "Fake register alias to DISR_EL1", [](Core &core) { return read(core, deferredError); }, [](Core &core, std::uint64_t value) { core.getSystemRegisters().debugWriteRegister(deferredError.key(), value); }, hasDeferredErrors},
    {"RAW_OSLOCK", 1, OskiAccess::ReadOnly, "Get raw (unsynched) value of OSLOCK", [](Core &core) -> std::uint64_t { const auto *const debug = core.getState().debugBackend; return debug && debug->isLocked(); }},
    {"FORCE_OPCODE16", 16, OskiAccess::WriteOnly, "Forced t16 opcode in single step.", nullptr, giveOpcode<&ForcedEvents::opcode, false>},
    {"FORCE_OPCODE32", 32, OskiAccess::WriteOnly, "Forced a32/t32 opcode in single step.", nullptr, giveOpcode<&ForcedEvents::opcode, true>},
    {"FORCE_OPCODE32_NEXT", 32, OskiAccess::WriteOnly, "Forced a32 next opcode in single step.", nullptr, giveOpcode<&ForcedEvents::nextOpcode, true>},
    {"FORCE_OPCODE_IN_DEBUG_STATE", 1, OskiAccess::WriteOnly, "Use FORCEOPCODE iss cmp bridge register also during debug.1: Enable, 0: Disable", nullptr, choose<&ForcedEvents::givesOpcodeInDebugState>},
    {"ENABLE_ED_RAW_WRITE", 1, OskiAccess::ReadWrite, "Enable writing raw values to external debug registers", nullptr, nullptr, hasDebugRegisters},
};
// The array of values has mostRows places and is indexed like the table, so a longer table would
// reach beyond its end.
static_assert(std::size(table) <= ComparisonRegisters::mostRows);

}

ComparisonRegisters::ComparisonRegisters(CoreState &core)
{
    // INSERT_IESB_BEFORE_EXCEPTION reads this member and not the kept value, so it shows the
    // core's configured behaviour before anything is written.
    forced.synchronizesErrorsFirst = core.features.synchronizesErrorsFirst;
    // The core's state points into this object, which must therefore stay at its address for as
    // long as that pointer is used.
    core.forced = &forced;
}

std::span<const ComparisonRegisters::Row> ComparisonRegisters::rows()
{
    return table;
}

// The functions hold this object and the core by reference, so both must outlive them. The id is
// used as an index without a check and must be less than the size of rows().
kq::OskiBase::RegisterFunctions ComparisonRegisters::functionsOf(Core &core)
{
    return {
        .read = [this, &core](std::uint32_t id, std::uint64_t *words) { return *words = table[id].read ? table[id].read(core) : values[id], zorvane::OskiStatusOk; },
        .write = [this, &core](std::uint32_t id, const std::uint64_t *words) {
            // Kept for every row, whether it has a write function or not, and not cut to the width
            // of the register.
            values[id] = *words;
            if (table[id].write)
                table[id].write(core, *words);
            return zorvane::OskiStatusOk;
        },
    };
}

// Restoring brings back the forced events and the kept values without calling the write functions.
// What those changed in the core itself, such as its inputs, isn't part of this.
void ComparisonRegisters::serialize(cp::SerializationInterface &serializer)
{
    forced.serialize(serializer);
    // The whole array is passed, with the places that no row uses, so its length doesn't depend on
    // the number of rows.
    cp::arrayField(serializer, "comparison_registers", values);
}
