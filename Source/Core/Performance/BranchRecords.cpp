/*
 * Keeps the latest branches and exceptions of a core in a ring, which registers show by age, the
 * newest first. contextChanged condenses level, permissions and settings into isProhibited and
 * core.recordsBranches, and has to run whenever one of them changes. Branches and exceptions then
 * pass their filters, add builds the record and insert stores it. Register writes go to written
 * first and reach settings through the core's late registers, whereas flags that the recorder
 * changes itself go to both. An overflow of the performance monitors can pause recording, which
 * also takes a timestamp.
 */
#include "Core/Performance/BranchRecords.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/Performance/PerformanceMonitors.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/Timer/TimerComponent.h"
#include "Features/CoreFeatures.h"
#include "Framework/Bits.h"
#include "Framework/CheckedField.h"
#include "Framework/SerializedObjects.h"

#include <algorithm>
#include <bit>
#include <string>
#include <utility>

namespace {

// BRBCR_ELx
constexpr unsigned recordEL0 = 0, recordLevel = 1, countCycles = 3, freezeOnOverflow = 8, recordReturns = 22, recordExceptions = 23;
constexpr std::uint64_t controlBits = 0xC0007B;

// BRBFCR_EL1
constexpr unsigned lastFailed = 6, paused = 7, refuses = 16, bank = 28;
constexpr std::uint64_t functionBits = 0x307F0080;

// BRBINF<n>_EL1
constexpr unsigned inTransaction = 16, behindFailure = 17;
constexpr std::uint64_t informationBits = 0x7FFF00003FE3;
// This bit lies just above the 14 bits that a cycle count can fill from bit 32 on.
constexpr std::uint64_t cyclesAreUnknown = std::uint64_t{1} << 46;
constexpr std::uint32_t bankSize = 32;

constexpr unsigned lateNumber = 57; // of these registers in core.lateRegisters; no constant of lateRegister has it

// Registers whose changes are reported to trace tools. Of the bank's records, these are the newest and the oldest.
enum Update : std::uint32_t { Function, Timestamp, Newest, Oldest = Newest + 3 };

std::string nameOfOldest(const char *prefix, std::uint32_t size)
{
    // A bank shows at most 32 records: a size of 64 gives the suffix 31, a size of 8 gives 7.
    return prefix + std::to_string(std::min(size, bankSize) - 1) + "_EL1";
}

class MonitorsPermission final : public SystemRegisterAccessControl {
public:
    explicit MonitorsPermission(const CoreStateRuvel &core)
        : core(core)
    {
    }
    AccessOutcome checkRead(bool, unsigned level) override { return check(level); }
    AccessOutcome checkWrite(bool, unsigned level) override { return check(level); }

private:
    AccessOutcome check(unsigned level) const
    {
        // With EL3, levels below it need 3 here, or 1 in the non-secure state. A value of 2 traps
        // them, though contextChanged still lets their branches be recorded.
        const std::uint64_t allowed = core.readMdcrEl3() >> 32 & 3;
        const bool mayUse = level == 3 || !core.features.hasEL3 || allowed == 3 || (allowed == 1 && core.nonSecure);
        return mayUse ? AccessOutcome::Allowed : AccessOutcome::TrapToEl3;
    }

    const CoreStateRuvel &core;
};

}

BranchRecords::BranchRecords(CoreStateRuvel &core)
    : access(std::make_unique<MonitorsPermission>(core))
    , core(core)
    , size(core.features.branchRecordCount)
    , updates(core, 0x130, {"BRBFCR_EL1", "BRBTS_EL1", "BRBINF0_EL1", "BRBSRC0_EL1", "BRBTGT0_EL1",
                             nameOfOldest("BRBINF", size), nameOfOldest("BRBSRC", size), nameOfOldest("BRBTGT", size)})
{
    // Runs when written values take effect. Until then, recording goes by the old settings.
    core.lateRegisters.define(lateNumber, [this] {
        settings = written;
        contextChanged();
        if (monitor)
            monitor->contextChanged(); // recording may now depend on the moment of an overflow
    });
}

// From version 1.1 on, a warm reset keeps the records, and only stops recording.
void BranchRecords::reset(bool powerOn)
{
    monitor = core.find<PerformanceMonitors>();
    const bool isKept = !powerOn && core.features.branchRecordBufferLevel == 2;
    // When the buffer is kept, only the two bits that request recording are cleared. The other
    // choices survive.
    for (std::uint64_t &control : settings.controls)
        control = isKept ? control & ~(bit(recordEL0) | bit(recordLevel)) : 0;
    if (!isKept)
        settings.function = 0;
    // Both copies have to agree after a reset, otherwise an earlier register write could still
    // come through.
    written = settings;
    timestamp = 0;
    contextChanged();
}

void BranchRecords::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("branch_records");
    serializer.field("brbcr_el1", &settings.controls[1]);
    serializer.field("brbcr_el2", &settings.controls[2]);
    serializer.field("brbfcr_el1", &settings.function);
    serializer.field("brbts_el1", &timestamp);
    serializer.field("brbinfinj_el1", &injectedInformation);
    serializer.field("brbsrcinj_el1", &injectedSource);
    serializer.field("brbtgtinj_el1", &injectedTarget);
    // next is used as an index without another check, so a loaded place has to lie within the
    // records.
    cp::checkedField(serializer, "next", next, [this](std::uint32_t place) { return place < records.size(); });
    serializer.field("cycles_seen", &cyclesSeen);
    serializer.field("counts_cycles", &countsCycles);
    serializer.field("cycles_unknown", &cyclesUnknown);
    objectsField(serializer, "records", records, [&](Record &record) {
        serializer.field("information", &record.information);
        serializer.field("source", &record.source);
        serializer.field("target", &record.target);
    });
    serializer.field("is_prohibited", &isProhibited);
    serializer.field("records_branches", &core.recordsBranches);
    serializer.end_object("branch_records");
    // State that has no "written" object is taken to have no write pending. If the object exists,
    // its values replace these.
    if (!serializer.is_saving())
        written = settings;
    if (serializer.has("written")) {
        serializer.start_object("written");
        serializer.field("brbcr_el1", &written.controls[1]);
        serializer.field("brbcr_el2", &written.controls[2]);
        serializer.field("brbfcr_el1", &written.function);
        serializer.end_object("written");
    }
    core.mayRecordBranches |= core.recordsBranches; // read when code is translated
}

// --- What is recorded

void BranchRecords::contextChanged()
{
    const std::uint32_t level = core.exceptionLevel;
    const std::uint64_t permissions = core.readMdcrEl3();
    const std::uint64_t allowed = core.features.hasEL3 ? permissions >> 32 & 3 : 3;
    const bool isAllowed = allowed >= 2 || (allowed == 1 && core.nonSecure);
    // EL3 is recorded only if these two bits differ, and only from buffer level 2 on.
    const bool inMonitor = core.features.branchRecordBufferLevel == 2 && hasBit(permissions, 38) != hasBit(permissions, 37);
    // While a host runs at EL2 with TGE set, its EL0 programs obey the EL2 register, not that of
    // EL1.
    const bool underHost = core.isEL2Enabled() && core.isTgeSet();
    const bool isWanted = level == 0   ? hasBit(settings.controls[underHost ? 2 : 1], recordEL0)
                          : level == 3 ? inMonitor
                                       : hasBit(settings.controls[level], recordLevel);
    // The permission isn't applied to EL3, which inMonitor has already decided.
    isProhibited = core.isHalted || !isWanted || (level != 3 && !isAllowed);

    const bool counts = hasBit(settings.controls[1], countCycles) && (!core.features.hasEL2 || hasBit(settings.controls[2], countCycles)) && !isProhibited;
    // Cycles passed uncounted since the last record, so the next record can't give a true distance
    // and is marked unknown.
    if (counts && !countsCycles)
        cyclesUnknown = true;
    countsCycles = counts;

    // setControl accepts freezeOnOverflow only if there is a monitor, so the pointer is used only
    // after stopsAtOverflow has found that bit.
    const auto hasOverflowed = [this](bool isHypervisor) { return stopsAtOverflow(isHypervisor) && monitor->hasOverflowed(isHypervisor); };
    // The test for an existing pause keeps the timestamp of the first overflow, as this method
    // runs again at later changes.
    if (!isProhibited && !hasBit(settings.function, paused) && (hasOverflowed(false) || hasOverflowed(true)))
        pause();
    core.recordsBranches = !isProhibited && !hasBit(settings.function, paused);
    // The first time recording starts, existing translated code has to go, because translation
    // reads mayRecordBranches. The flag then stays set, so later starts need no flush.
    if (core.recordsBranches && !std::exchange(core.mayRecordBranches, true))
        core.requestCodeCacheFlush();
}

bool BranchRecords::isRecordable(Type type) const
{
    // Indexed by the type's number and ending at 8, so the table is only for the types that
    // branchTaken forms.
    constexpr std::uint8_t filters[] = {17, 18, 21, 20, 0, 19, 0, 0, 22}; // bits of BRBFCR_EL1
    // The refuses bit turns the filters round. While it is clear, a type needs its filter bit set;
    // while it is set, the filter bit excludes the type. With refuses set and no filter bits, all
    // these branches are recorded.
    return !isProhibited && !hasBit(settings.function, paused) && hasBit(settings.function, refuses) != hasBit(settings.function, filters[type]);
}

bool BranchRecords::isExceptionRecordable(Type type) const
{
    const std::uint32_t level = core.exceptionLevel;
    if (core.isHalted || hasBit(settings.function, paused))
        return false;
    // Below EL3, isProhibited isn't considered here, since the callers may still record the one
    // side that is allowed. The level is the current one: the target's for a taken exception, the
    // origin's for a return.
    return level == 3 ? !isProhibited : hasBit(settings.controls[level == 2 ? 2 : 1], type == ExceptionReturn ? recordReturns : recordExceptions);
}

void BranchRecords::branchTaken(std::uint64_t from, std::uint64_t to, std::uint32_t kind)
{
    if (monitor && monitor->isOverflowDue())
        monitor->contextChanged(); // otherwise it would notice the overflow only after this branch
    const bool isCall = kind & CoreState::IsBranchWithLink;
    // The order of the tests matters if several flags are set: a return that is also indirect
    // counts as a return.
    const Type type = kind & CoreState::IsReturnBranch        ? Return
                      : kind & CoreState::IsIndirectBranch    ? (isCall ? IndirectCall : Indirect)
                      : kind & CoreState::IsConditionalBranch ? Conditional
                                                                  : (isCall ? DirectCall : Direct);
    if (isRecordable(type))
        add(type, Both, from, to);
}

BranchRecords::Type BranchRecords::typeOf(std::uint64_t syndrome)
{
    // Bits 26 to 31 hold the exception class. A syndrome of 0x92000000 gives 36, a data fault.
    switch (syndrome >> 26 & 63) {
    case 13:
    case 32:
    case 33:
        return InstructionFault;
    case 17:
    case 18:
    case 19:
    case 21:
    case 22:
    case 23:
        return Call;
    case 28:
    case 36:
    case 37:
        return DataFault;
    case 34:
    case 38:
        return Alignment;
    case 47:
        return SError;
    case 48:
    case 49:
    case 50:
    case 51:
    case 56:
    case 60:
        return InstructionDebug;
    case 52:
    case 53:
        return DataDebug;
    default:
        return Trap;
    }
}

void BranchRecords::exceptionBegins()
{
    // Has to run before the level changes. exceptionTaken and exceptionReturned compare this state
    // of the origin with isProhibited, which by then describes the target.
    wasProhibited = isProhibited;
    recordsReturn = isExceptionRecordable(ExceptionReturn);
}

void BranchRecords::exceptionTaken(std::uint64_t from, std::uint64_t to, std::uint32_t vector)
{
    const std::uint32_t kind = vector & 3;
    // Only IRQ and FIQ are known from the vector. For the others, the syndrome register of the new
    // level must already be written.
    const Type type = kind == 1 ? Irq : kind == 2 ? Fiq : typeOf(core.readEsr(core.exceptionLevel));
    // An exception from a prohibited level to an allowed one shows only its target, and the
    // opposite way only its source. If both are prohibited, nothing is recorded.
    if (isExceptionRecordable(type) && !(isProhibited && wasProhibited))
        add(type, isProhibited ? SourceOnly : wasProhibited ? TargetOnly : Both, from, to);
}

void BranchRecords::exceptionReturned(std::uint64_t from, std::uint64_t to)
{
    // Whether returns are wanted was decided at the origin, by exceptionBegins, as the level has
    // changed since.
    if (recordsReturn && !(isProhibited && wasProhibited))
        add(ExceptionReturn, isProhibited ? SourceOnly : wasProhibited ? TargetOnly : Both, from, to);
}

void BranchRecords::halted(std::uint64_t address)
{
    // contextChanged clears recordsBranches for a halted core, so this has to be called before it
    // sees the halt, and restarted after it sees the core run again.
    if (core.recordsBranches)
        add(Halt, SourceOnly, address, 0);
}

void BranchRecords::restarted(std::uint64_t address)
{
    if (core.recordsBranches)
        add(Restart, TargetOnly, 0, address);
}

// The cycles since the last record, as a floating-point number with 8 significant bits.
std::uint64_t BranchRecords::takeCycleCount()
{
    if (!countsCycles)
        return cyclesAreUnknown;
    // The starting point moves even if the result is unknown, so the following record can be
    // measured from here.
    const std::uint64_t now = core.scheduler->countCycles(), cycles = now - std::exchange(cyclesSeen, now);
    if (std::exchange(cyclesUnknown, false))
        return cyclesAreUnknown;
    const auto length = static_cast<unsigned>(std::bit_width(cycles));
    // Up to 255 the count is exact. For 1000, length is 10, so the exponent is 3 and the mantissa
    // 1000 >> 2 = 250, which stands for 250 << (3 - 1) = 1000. Lower bits are lost: 1003 gives the
    // same result.
    return (length <= 8 ? cycles : std::uint64_t{length - 7} << 8 | cycles >> (length - 8)) << 32;
}

void BranchRecords::add(Type type, Valid valid, std::uint64_t from, std::uint64_t to)
{
    // The level belongs to the target and the transaction to the source, so each stays 0 if its
    // side isn't recorded.
    const std::uint64_t level = valid & TargetOnly ? core.exceptionLevel : 0, isTransactional = valid & SourceOnly && core.transactionDepth;
    const std::uint64_t followsFailure = hasBit(settings.function, lastFailed);
    // Only the first record after a failed transaction carries the mark, so the flag is cleared as
    // soon as it is used.
    if (followsFailure) {
        changeFunction(bit(lastFailed), false);
        updates.report(Function, settings.function);
    }
    insert({takeCycleCount() | followsFailure << behindFailure | isTransactional << inTransaction | std::uint64_t{type} << 8 | level << 6 | valid,
            valid & SourceOnly ? from : 0, valid & TargetOnly ? to : 0});
    core.events.add(CountedEvent::BranchRecorded);
    core.traces->fire(CoreTrace::BrbFiltrate);
}

void BranchRecords::insert(const Record &record)
{
    // next is the place to be filled, which holds the oldest record once the ring is full.
    records[next] = record;
    next = (next + 1) % size;
    if (!updates.isWatched())
        return;
    // The reported registers depend on the selected bank: with bank 1, index 0 is the record of
    // age 32. Places without a valid record aren't reported.
    for (const auto &[first, index] : {std::pair{Newest, 0u}, std::pair{Oldest, std::min(size, bankSize) - 1}}) {
        const Record *const shown = find(index);
        if (!shown || !(shown->information & Both))
            continue;
        updates.report(first, shown->information);
        updates.report(first + 1, shown->source);
        updates.report(first + 2, shown->target);
    }
}

bool BranchRecords::stopsAtOverflow(bool isHypervisor) const
{
    return hasBit(settings.controls[isHypervisor ? 2 : 1], freezeOnOverflow);
}

void BranchRecords::pause()
{
    changeFunction(bit(paused), true);
    constexpr unsigned source = 5;
    // A choice other than 0 in the EL2 register wins over that of EL1. Choice 1 subtracts the
    // virtual offset, 2 the physical one, and the rest give the plain system count.
    const std::uint64_t chosen = core.features.hasEL2 && (settings.controls[2] >> source & 3) ? settings.controls[2] >> source & 3 : settings.controls[1] >> source & 3;
    TimerComponent &timer = *core.timer;
    timestamp = timer.getSystemCount() - (chosen == 1 ? timer.getCNTVOFF() : chosen == 2 ? timer.physicalOffset : 0);
    updates.report(Function, settings.function);
    updates.report(Timestamp, timestamp);
}

void BranchRecords::transactionFailed()
{
    // A failure where recording is prohibited leaves no mark, so later records don't reveal it.
    if (isProhibited)
        return;
    changeFunction(bit(lastFailed), true);
    updates.report(Function, settings.function);
}

// --- Registers

void BranchRecords::setControl(std::uint64_t value, std::uint32_t level)
{
    // The overflow bit can't be set without performance monitors, which contextChanged relies on.
    core.lateRegisters.write(lateNumber, [&] { written.controls[level] = value & (controlBits | (monitor ? bit(freezeOnOverflow) : 0)); });
}

void BranchRecords::setFunction(std::uint64_t value)
{
    core.lateRegisters.write(lateNumber, [&] { written.function = value & (functionBits | (core.transactions ? bit(lastFailed) : 0)); });
}

void BranchRecords::changeFunction(std::uint64_t flag, bool isSet)
{
    // If only settings changed, a register write still pending would copy the old flag back from
    // written.
    for (Settings *const each : {&settings, &written})
        each->function = isSet ? each->function | flag : each->function & ~flag;
}

void BranchRecords::setInjectedInformation(std::uint64_t value)
{
    injectedInformation = value & (informationBits | (core.transactions ? bit(inTransaction) | bit(behindFailure) : 0));
}

const BranchRecords::Record *BranchRecords::find(std::uint32_t index) const
{
    // With 64 records, bank 1 and index 3, age is 35. If next is 10, the place is (10 + 64 - 1 -
    // 35) % 64 = 38. Adding size first keeps the unsigned difference from wrapping. An age beyond
    // the buffer gives null, which the three readers turn into 0.
    const std::uint32_t age = index + bankSize * (settings.function >> bank & 3);
    return age < size ? &records[(next + size - 1 - age) % size] : nullptr;
}

std::uint64_t BranchRecords::information(std::uint32_t index) const
{
    const Record *const record = find(index);
    return record ? record->information : 0;
}

std::uint64_t BranchRecords::source(std::uint32_t index) const
{
    const Record *const record = find(index);
    return record ? record->source : 0;
}

std::uint64_t BranchRecords::target(std::uint32_t index) const
{
    const Record *const record = find(index);
    return record ? record->target : 0;
}

void BranchRecords::inject()
{
    const std::uint64_t valid = injectedInformation & Both;
    if (valid == 0)
        return invalidate();
    // Injected records go past the filters and add, so they keep the cycle count that software
    // gave and don't raise the BranchRecorded event. An address whose side isn't valid is stored
    // as 0.
    insert({injectedInformation, valid & SourceOnly ? injectedSource : 0, valid & TargetOnly ? injectedTarget : 0});
}
