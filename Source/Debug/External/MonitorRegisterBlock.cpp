/*
 * Serves a core's performance monitors through a table of rows, whose accessors lead to the
 * monitors, the software lock or this block. During an access the frame reports to onAccess(),
 * which remembers a closed register; wasOpen() then takes that mark and turns the access into a
 * refusal. Samples flow in one direction: reading the lower half of PMPCSR makes takeSample() fill
 * the sampled fields, the context registers return those fields, and takeSnapshot() copies them
 * together with the counters. A debugger therefore has to read PMPCSR before the context registers
 * that belong to it.
 */
#include "Debug/External/MonitorRegisterBlock.h"

#include "Core/Debug/V8DebugBackend.h"
#include "Core/Performance/PerformanceMonitors.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Debug/External/ClosedRegister.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"
#include "Memory/VMSA/VMSA.h"

#include <utility>

// The performance monitors of a core as debuggers on the debug bus find them, with samples of the PC.

namespace {

using Block = MonitorRegisterBlock;
using Monitor = PerformanceMonitors;
using qx::constant, qx::get, qx::Merging;
// Hides qx::set in the rows below. PMLAR names qx::set explicitly, since the key has to be
// writable while the software lock is still closed.
template <auto member>
constexpr auto set = setIfUnlocked<member>;

// The cycle counter's number, right after event counters 0 to 30, so that the same accessors serve
// both kinds.
constexpr std::uint32_t cycles = 31;

// Whether registers can be accessed: the operating system can lock them, and EL3 can refuse Non-secure debuggers.
bool isOpen(const Block &block, const qx::RegisterAccess &access)
{
    // The simulation's own debugger skips both checks. For others, the lock of the operating
    // system closes registers whatever the security of the access.
    return access.isDebugger || (block.debug.isUnlocked() && block.debug.isOpenTo(V8DebugBackend::Unit::Monitors, access.security));
}

// Whether EL2 has its own field in the authentication status, and is closed to external debuggers.
bool hidesHypervisor(const Block &block, const qx::RegisterAccess &access)
{
    // The field has two bits: 0x800 means there but closed, which hides EL2; 0xC00 means open, and
    // 0 that there is no such field, and neither hides anything. Accesses by software are not
    // restricted here.
    constexpr std::uint32_t isThere = 2 << 10, isWatched = 1 << 10;
    return access.requester == DebugWindow::ExternalDebugger && !access.isDebugger && (block.debug.getAuthenticationStatus() & (isThere | isWatched)) == isThere;
}

constexpr auto authentication = [](Block &block, const qx::RegisterAccess &) -> std::uint64_t {
    // Keeps bits 3:2, 7:6 and 11:10, and with realm management also 15:14 and 27:26. The others
    // read as zero, even if the backend sets them.
    return block.debug.getAuthenticationStatus() & (block.core.features.hasRealmManagement ? 0xC00CCCC : 0xCCC);
};

// Ignores the number, which it takes to fit the column of predicates in the rows; other callers
// pass 0.
bool samples(const Block &block, unsigned) { return block.core.features.debug.samplesInMonitors(); }
// The rows reserve 31 places; those from the core's own count upwards don't exist.
bool hasCounter(const Block &block, unsigned number) { return number < block.core.features.eventCounterCount; }

// Each 64-bit word of events is split over two registers that aren't neighbours: PMCEID0 and
// PMCEID2 are the halves of word 0, PMCEID1 and PMCEID3 those of word 1.
template <unsigned index, unsigned shift>
constexpr auto commonEvents = [](Block &block, const qx::RegisterAccess &) { return block.monitor.readCommonEvents(index) >> shift & 0xFFFFFFFF; };

constexpr auto peripheralByte = [](Block &block, const qx::RegisterAccess &access) { return block.peripheralId >> 8 * access.index & 0xFF; };
// PMCIDR0 to PMCIDR3 read as 0D, 90, 05 and B1, lowest byte first.
constexpr auto componentByte = [](Block &, const qx::RegisterAccess &access) -> std::uint64_t { return 0xB105900D >> 8 * access.index & 0xFF; };

// With 6 counters, 32-bit support and a version below 7 this gives 0x1FF06; without 32-bit
// support, 0x17F06. A debugger that may not see EL2 gets the guest's count instead, in line with
// the view that read() sets up.
constexpr auto configuration = [](Block &block, const qx::RegisterAccess &access) -> std::uint64_t {
    constexpr std::uint32_t wideCounters = 0x3F00, cycleCounter = 1 << 14, divider = 1 << 15, exportsEvents = 1 << 16, freezesOnOverflow = 1 << 21;
    const CoreFeatures &has = block.core.features;
    const std::uint32_t count = hidesHypervisor(block, access) ? block.monitor.guestCounters() : has.eventCounterCount;
    return wideCounters | cycleCounter | exportsEvents | (has.max32BitEL >= 0 ? divider : 0) | (has.pmuVersion >= 7 ? freezesOnOverflow : 0) | count;
};

// Numbers of the sampled registers in traces of register updates; registers that the core writes itself have lower ones.
constexpr std::uint32_t counterSample = 0x100;
// Ties the trace number, the name and the field of a sample together: the constructor registers
// the names and sample() fires the values from this one list. PMCID1SR can share 0x100 with PMPCSR
// because they go to different trace sources, of 32 and 64 bits.
constexpr struct {
    std::uint32_t number;
    const char *name;
    std::uint32_t Block::*value;
} contextSamples[] = {{0x100, "PMCID1SR", &Block::sampledContext}, {0x101, "PMVIDSR", &Block::sampledMachine}, {0x102, "PMCID2SR", &Block::sampledContextEL2}};

// PMCR only has these bits on the bus; the core's own register has more.
constexpr std::uint64_t ofControl = 0xFF;

// Rows without isOpen, such as samples, snapshots, lock and identification, stay readable while
// the operating system has locked the monitors. Merging::Zero matters for registers that set or
// clear bits: both of a pair read back the whole mask, so filling up a narrow write from the
// current value would make PMCNTENCLR_EL0 disable counters that the write didn't name. PMPCSR and
// PMCID1SR appear at two places each with the same accessors, so a read of PMPCSR at either place
// replaces the sample seen at both.
constexpr qx::FrameRow<Block> rows[] = {
    {0x000, "PMEVCNTR#_EL0", get<&Monitor::readCounter>, set<&Monitor::writeCounter>, {.count = 31, .bytes = 8, .exists = hasCounter, .isOpen = isOpen}},
    {0x0F8, "PMCCNTR_EL0", get<&Monitor::readCounter>, set<&Monitor::writeCounter>, {.first = cycles, .bytes = 8, .isOpen = isOpen}},
    {0x200, "PMPCSR", get<&Block::sample>, nullptr, {.bytes = 8, .exists = samples}},
    {0x208, "PMCID1SR", get<&Block::sampledContext>, nullptr, {.exists = samples}},
    {0x20C, "PMVIDSR", get<&Block::sampledMachine>, nullptr, {.exists = samples}},
    {0x220, "PMPCSR", get<&Block::sample>, nullptr, {.bytes = 8, .exists = samples}},
    {0x228, "PMCID1SR", get<&Block::sampledContext>, nullptr, {.exists = samples}},
    {0x22C, "PMCID2SR", get<&Block::sampledContextEL2>, nullptr, {.exists = samples}},
    {0x400, "PMEVTYPER#_EL0", get<&Monitor::readEventType>, set<&Monitor::writeEventType>, {.count = 31, .exists = hasCounter, .isOpen = isOpen}},
    {0x47C, "PMCCFILTR_EL0", get<&Monitor::readEventType>, set<&Monitor::writeEventType>, {.first = cycles, .isOpen = isOpen}},
    {0x600, "PMPCSSR", [](Block &block, const qx::RegisterAccess &) { return block.snapshot.programCounter; }, nullptr, {.bytes = 8, .exists = samples}},
    {0x608, "PMCIDSSR", [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.snapshot.context; }, nullptr},
    {0x60C, "PMCID2SSR", [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.snapshot.contextEL2; }, nullptr},
    {0x610, "PMSSSR", [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.snapshot.isMissing; }, nullptr},
    {0x614, "PMOVSSR", [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.snapshot.overflows; }, nullptr},
    {0x618, "PMCCNTSR", [](Block &block, const qx::RegisterAccess &) { return block.snapshot.cycles; }, nullptr, {.bytes = 8}},
    {0x620, "PMEVCNTSR#", get<&Block::readSnapshotCounter>, nullptr, {.count = 31, .bytes = 8, .exists = hasCounter}},
    {0x6F0, "PMSSCR", constant<0>, set<&Block::takeSnapshot>, {.merging = Merging::Zero}},
    {0xC00, "PMCNTENSET_EL0", get<&Monitor::readCountEnable>, set<&Monitor::writeCountEnableSet>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0xC20, "PMCNTENCLR_EL0", get<&Monitor::readCountEnable>, set<&Monitor::writeCountEnableClear>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0xC40, "PMINTENSET_EL1", get<&Monitor::readInterruptEnable>, set<&Monitor::writeInterruptEnableSet>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0xC60, "PMINTENCLR_EL1", get<&Monitor::readInterruptEnable>, set<&Monitor::writeInterruptEnableClear>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0xC80, "PMOVSCLR_EL0", get<&Monitor::readOverflowStatus>, set<&Monitor::writeOverflowClear>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0xCA0, "PMSWINC_EL0", constant<0>, set<&Monitor::writeSoftwareIncrement>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0xCC0, "PMOVSSET_EL0", get<&Monitor::readOverflowStatus>, set<&Monitor::writeOverflowSet>, {.merging = Merging::Zero, .isOpen = isOpen}},
    {0xE00, "PMCFGR", configuration, nullptr, {.isOpen = isOpen}},
    {0xE04, "PMCR_EL0", [](Block &block, const qx::RegisterAccess &) { return block.monitor.readPMCR() & ofControl; }, set<&Monitor::writePMCR>, {.writable = ofControl, .isOpen = isOpen}},
    {0xE20, "PMCEID0", commonEvents<0, 0>, nullptr, {.isOpen = isOpen}},
    {0xE24, "PMCEID1", commonEvents<1, 0>, nullptr, {.isOpen = isOpen}},
    {0xE28, "PMCEID2", commonEvents<0, 32>, nullptr, {.isOpen = isOpen}},
    {0xE2C, "PMCEID3", commonEvents<1, 32>, nullptr, {.isOpen = isOpen}},
    {0xE40, "PMMIR", [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.core.features.machineIdentification; }, nullptr, {.isOpen = isOpen}},
    {0xFA8, "PMDEVAFF", [](Block &block, const qx::RegisterAccess &) { return block.core.mpidr; }, nullptr, {.bytes = 8}},
    {0xFB0, "PMLAR", nullptr, qx::set<&SoftwareLock::writeKey>, {.merging = Merging::Zero}},
    {0xFB4, "PMLSR", get<&SoftwareLock::readStatus>, nullptr},
    {0xFB8, "PMAUTHSTATUS", authentication, nullptr},
    {0xFBC, "PMDEVARCH", constant<0x47702A16>, nullptr},
    {0xFC8, "PMDEVID", [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return samples(block, 0); }, nullptr},
    {0xFCC, "PMDEVTYPE", constant<0x16>, nullptr},
    {0xFD0, "PMPIDR#", peripheralByte, nullptr, {.count = 4, .first = 4}},
    {0xFE0, "PMPIDR#", peripheralByte, nullptr, {.count = 4}},
    {0xFF0, "PMCIDR#", componentByte, nullptr, {.count = 4}},
};

}

// The core must already have its debug backend, which is dereferenced here. The last argument of
// the frame makes this block the observer of its accesses.
MonitorRegisterBlock::MonitorRegisterBlock(CoreStateRuvel &core, PerformanceMonitors &monitor, std::uint64_t peripheralId, bool hasSoftwareLock)
    : core(core)
    , monitor(monitor)
    , debug(*core.debugBackend)
    , peripheralId(peripheralId)
    , lock(hasSoftwareLock)
    , frame(*this, rows, this)
{
    // Without sampling the PMPCSR rows don't exist, so these trace numbers need no names.
    if (!samples(*this, 0))
        return;
    (*core.traces)[CoreTrace::SysregUpdate64]->addFieldEnumValue(0, counterSample, "PMPCSR");
    for (const auto &[number, name, value] : contextSamples)
        (*core.traces)[CoreTrace::SysregUpdate32]->addFieldEnumValue(0, number, name);
}

void MonitorRegisterBlock::onAccess(const qx::FrameEvent &event)
{
    // The qualified name is needed because the variable hides the function. The mark below is
    // or-ed, so a later open register in the same access can't erase an earlier closed one.
    const bool isClosed = ::isClosed<Block>(*this, rows, event);
    metClosedRegister |= isClosed;
    // With the debug logic unlocked, isOpen() can only have failed because EL3 closes the monitors
    // to this security; just that kind of refusal is noted, and not for software that the software
    // lock keeps out.
    if (isClosed && debug.isUnlocked() && lock.isOpenTo(event.access))
        debug.noteRefusedAccess(V8DebugBackend::Unit::Monitors);
}

// Called after an access. False if it met a register that is closed now.
bool MonitorRegisterBlock::wasOpen()
{
    // Taking the mark also clears it, so that one refusal doesn't spoil the next access.
    return !std::exchange(metClosedRegister, false);
}

void MonitorRegisterBlock::serialize(cp::SerializationInterface &serializer)
{
    // The live counters belong to the monitors and aren't saved here. The last sample has to be,
    // because reading the upper half of PMPCSR or taking a snapshot uses it without renewing it.
    serializer.field("pmlar", &lock.key);
    serializer.field("pmpcsr", &sampledCounter);
    serializer.field("pmcid1sr", &sampledContext);
    serializer.field("pmcid2sr", &sampledContextEL2);
    serializer.field("pmvidsr", &sampledMachine);
    serializer.field("pmpcssr", &snapshot.programCounter);
    serializer.field("pmccntsr", &snapshot.cycles);
    serializer.field("pmcidssr", &snapshot.context);
    serializer.field("pmcid2ssr", &snapshot.contextEL2);
    serializer.field("pmovssr", &snapshot.overflows);
    serializer.field("pmsssr", &snapshot.isMissing);
    arrayField(serializer, "pmevcntsr", snapshot.counters);
}

bool MonitorRegisterBlock::read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const Access &access)
{
    // A named object, so that it lasts until the function returns: the accessors that the frame
    // calls have to run under this view.
    const PerformanceMonitors::View view(monitor, hidesHypervisor(*this, access));
    // The frame has to go first, as it is during its access that onAccess() sets the mark that
    // wasOpen() checks.
    const bool isAccepted = frame.read(offset, bytes, value, access) && wasOpen();
    // Replaces whatever the accessor gave: at offset 0xE00 the reader gets 0xDEADBEEF, at 0xE02
    // 0xDEAD.
    if (!isAccepted)
        value = refusedRead(offset);
    return isAccepted;
}

bool MonitorRegisterBlock::write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const Access &access)
{
    const PerformanceMonitors::View view(monitor, hidesHypervisor(*this, access));
    return frame.write(offset, bytes, value, access) && wasOpen();
}

std::uint64_t MonitorRegisterBlock::sample(const Access &access)
{
    // Shifting the accessed bits down and up again by 32 drops the lower half; if that changes
    // them, the lower half was read. Bits 0xFFFFFFFF become 0 and start a new sample, while
    // 0xFFFFFFFF00000000 stays the same and gets the rest of the last one. Two 32-bit reads must
    // thus begin with the lower half.
    constexpr unsigned upperHalf = 4;
    // Reading the lower half takes a new sample, to which the upper half belongs. Software that hasn't unlocked the unit gets the last
    // sample.
    if (!access.isDebugger && access.bits >> upperHalf * 8 << upperHalf * 8 != access.bits && lock.isOpenTo(access)) {
        // Has to come before the traces, which report the fields it fills.
        takeSample();
        core.traces->fire(CoreTrace::SysregUpdate64, counterSample, sampledCounter, 0, core.nonSecure != 0);
        for (const auto &[number, name, value] : contextSamples)
            core.traces->fire(CoreTrace::SysregUpdate32, number, this->*value, 0, core.nonSecure != 0);
    }
    return sampledCounter;
}

void MonitorRegisterBlock::takeSample()
{
    constexpr std::uint64_t none = 0xFFFFFFFF, addressBits = (std::uint64_t{1} << 56) - 1;
    constexpr unsigned ofLevel = 61, isTransactional = 60, isExtended = 59, isNonSecure = 63;
    // These values remain if the sample is refused below: a PC of 0xFFFFFFFF and contexts of zero,
    // rather than those of an earlier sample.
    sampledContext = sampledContextEL2 = sampledMachine = 0;
    sampledCounter = none;
    // Exchanged before the checks, so a refused attempt also counts as the first one.
    const bool isFirst = !std::exchange(debug.hasSampled, true);
    if (!debug.maySampleProgramCounter() || (isFirst && core.features.debug.ignoresFirstSample))
        return;
    const bool hasEL2 = core.isEL2Enabled();
    constexpr std::uint32_t bankOfEL2 = 2;
    sampledContextEL2 = hasEL2 ? core.mmu->readContextId(bankOfEL2) : 0;
    // In the host regime EL2's context is the current one. Otherwise the comparison serves as the
    // bank's number: 1 below EL3, 0 at EL3.
    sampledContext = hasEL2 && core.isHostRegime() ? sampledContextEL2 : core.mmu->readContextId(core.exceptionLevel < 3);
    sampledMachine = core.isBelowEnabledEL2() ? core.mmu->getVirtualisation().getVmid() : 0;
    // Realm and Root share one bit in the sample; the exception level, which is 3 just for Root,
    // tells them apart.
    const bool isRealm = core.isRealm() && core.exceptionLevel < 3, isRoot = core.exceptionLevel == 3 && core.features.hasRealmManagement;
    // Non-secure EL1 at 0x80001000, outside a transaction and not in Realm state, gives
    // 0xA000000080001000: bit 63 for Non-secure and 1 in the level's field from bit 61. Address
    // bits from 56 up are cut off to make room for these fields.
    sampledCounter = (core.getCurrentPC() & addressBits) | std::uint64_t{core.exceptionLevel} << ofLevel | std::uint64_t{core.nonSecure != 0} << isNonSecure
                     | std::uint64_t{isRealm || isRoot} << isExtended | std::uint64_t{core.transactionDepth != 0} << isTransactional;
}

// Copies all counters, and the last sample of the PC: a snapshot takes no new one.
void MonitorRegisterBlock::takeSnapshot(std::uint64_t command)
{
    // Bit 0 is the request; writes without it leave the previous snapshot intact.
    if (!(command & 1))
        return;
    // Replaces the whole snapshot, so nothing of an older one remains in counters that the loop
    // below doesn't reach. PMSSSR reads as 0 from here on.
    snapshot = {.programCounter = sampledCounter, .cycles = monitor.readCounter(cycles), .context = sampledContext, .contextEL2 = sampledContextEL2,
                .overflows = monitor.readOverflowStatus(), .isMissing = 0};
    for (std::uint32_t counter = 0; counter < core.features.eventCounterCount; ++counter)
        snapshot.counters[counter] = monitor.readCounter(counter);
}
