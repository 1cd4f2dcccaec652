/*
 * Gives the exception level that owns the unit records of sampled instructions in a memory buffer.
 * Register writes and changes of the core's state lead to contextChanged, which starts and stops
 * two nested states: profiling, which holds working copies of the buffer's pointer and limit, and
 * sampling, which runs the sampler. The sampler calls back when a sample starts and when it
 * finishes; a finished one is counted, filtered, encoded and written to the buffer. A full buffer
 * or a fault ends both states through stopForService, which sets a bit in PMBSR and raises the
 * interrupt until software clears that bit.
 */
#include "Core/Performance/StatisticalProfilerUnit.h"

#include "Bus/MemoryFaultInfo.h"
#include "Core/Performance/PerformanceMonitors.h"
#include "Core/StateRuvel/CurrentWorld.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Framework/Bits.h"
#include "Framework/ComponentTrace.h"
#include "Framework/SerializationInterface.h"
#include "Memory/CoreMemory.h"

namespace {

// PMSCR_EL1 and PMSCR_EL2
constexpr unsigned profileEL0 = 0, profileLevel = 1, withContext = 3, withPhysicalAddresses = 4, withTimestamp = 5, withPhysicalTime = 6;
// PMSICR: the lower half has the count of the interval, the bits from this one on that of its random part
constexpr unsigned randomCount = 56;
// PMSFCR
constexpr unsigned filterEvents = 0, filterType = 1, filterLatency = 2, filterExcluded = 3, ofBranches = 16, ofLoads = 17, ofStores = 18;
// PMBLIMITR
constexpr unsigned bufferEnabled = 0, freezesWithBuffer = 5;
constexpr std::uint64_t fillMode = 6, discardMode = 4;
// PMBSR
constexpr unsigned needsService = 17, externalAbort = 18, dataLost = 19, faultClass = 26;
// Covers the class in bits 26 to 31, the three flags from bit 17 on and the status in bits 0 to 5.
// Bit 16 is not among them, so stopForService leaves it as it was.
constexpr std::uint64_t statusOfFault = 0xFC0E003F, bufferFull = 1;
// Classes of faults, as in ESR_ELx
enum : std::uint64_t { GranuleFault = 0x1E, FirstStageFault = 0x24, SecondStageFault = 0x25 };

// Bits of absent features are left out and so stay zero, which lets other code test them without
// asking for the feature again: passesFilters looks at filterExcluded, bit 3 of PMSFCR, which is
// writable from level 3 on.
std::uint64_t writableBits(unsigned index, const CoreFeatures &features, std::uint64_t limitMask)
{
    using Unit = StatisticalProfilerUnit;
    const std::uint32_t level = features.statisticalProfilingLevel;
    switch (index) {
    case Unit::PMSCR_EL1:
    case Unit::PMSCR_EL2:
        return features.enhancedCounterVirtualizationLevel ? 0xFB : 0x7B;
    case Unit::PMSICR:
        return features.profiling.hasSeparateRandomInterval ? 0xFF000000FFFFFFFF : 0xFFFFFFFF;
    case Unit::PMSIRR:
        return 0xFFFFFF01;
    case Unit::PMSFCR:
        return level >= 3 ? 0x7000F : 0x70007;
    case Unit::PMSEVFR:
    case Unit::PMSNEVFR:
        return (level >= 3 ? 0xEA : 0xAA) | (level >= 2 ? 0x60800 : 0) | (features.tmeImplementationType ? 0x10000 : 0) | features.profiling.ownEvents;
    case Unit::PMSLATFR:
        return 0xFFF;
    case Unit::PMBLIMITR:
        return limitMask | (level >= 3 ? 0x27 : 7);
    case Unit::PMBSR:
        return 0xFC0F003F;
    default:
        return ~std::uint64_t{0};
    }
}

}

// The names given to updates must follow the order of Register, because a register's index plus
// 0x140 is its number for trace tools. PMBIDR_EL1 comes after them, at index RegisterCount: it has
// no entry in registers and is computed.
StatisticalProfilerUnit::StatisticalProfilerUnit(CoreStateRuvel &core)
    : core(core)
    , ownership(core, {.isUsable = 12, .isOfRealm = 11, .isGuests = 12})
    , largestRecord(std::uint64_t{1} << core.features.profiling.log2LargestRecord)
    , limitMask(~std::uint64_t{0} << core.features.log2SmallestGranule)
    , updates(core, 0x140, {"PMSCR_EL1", "PMSCR_EL2", "PMSICR_EL1", "PMSIRR_EL1", "PMSFCR_EL1", "PMSEVFR_EL1",
                             core.features.statisticalProfilingLevel >= 3 ? "PMSNEVFR_EL1" : "", "PMSLATFR_EL1", "PMBLIMITR_EL1", "PMBPTR_EL1", "PMBSR_EL1", "PMBIDR_EL1"})
    , sampler(core, *this, core.features.profiling.hasSeparateRandomInterval)
    , population("SBP_SAMPLE_POP", "DISPLAY Operation which might be sampled by statistical profiling")
    , started("SBP_SAMPLE_START", "DISPLAY Statistical profiling of an operation started")
    , ended("SBP_SAMPLE_END", "DISPLAY Statistical profiling of an operation ended")
    , taken("SBP_SAMPLE_TAKEN", "DISPLAY Operation sampled by statistical profiling after filtering")
    , collided("SBP_SAMPLE_COLLISION", "DISPLAY Statistical profiling samples collided ") // never fires: each sample is written before the next one
    , recorded("SBP_SAMPLE_RECORDED",
               "DISPLAY Operation sampled by statistical profiling has been written to the buffer at %{BUFFER_ADDRESS} with size %{SIZE} and data %{DATA}",
               {{"BUFFER_ADDRESS", "Virtual Address of start of buffer write"}, {"SIZE", "Size of sample written to buffer, in bytes"}, {"DATA", "Data written to the buffer"}})
    , discarded("SBP_SAMPLE_DISCARDED", "DISPLAY Operation discarded by statistical profiling unit when configured in discard mode.",
                {{"BUFFER_POINTER", "Value of buffer pointer"}, {"SIZE", "Size of sample, in bytes"}, {"DATA", "Data discarded"}})
{
    // Runs for software's writes when they take effect. The performance monitors are told as well,
    // since freezesMonitors depends on PMBLIMITR and PMBSR, which may have been written.
    core.lateRegisters.define(lateRegister::Profiling, [this] {
        updates.reportWritten(registers);
        contextChanged();
        if (monitor)
            monitor->contextChanged();
    });
    constexpr unsigned trapsSampler = 14, allowsExcludedEvents = 36;
    samplerAccess = ownership.makeRule(trapsSampler, true);
    bufferAccess = ownership.makeRule(12, false);
    // PMSNEVFR has a rule of its own: on a core with EL3, accesses from lower levels trap there
    // unless the bit in MDCR_EL3 is set.
    excludedEventsAccess = std::make_unique<SystemRegisterAccessControls::GenericSystemRegisterAccessControl>([&core](bool, unsigned level) {
        const bool isAllowed = level == 3 || !core.features.hasEL3 || hasBit(core.readMdcrEl3(), allowsExcludedEvents);
        return isAllowed ? AccessOutcome::Allowed : AccessOutcome::TrapToEl3;
    });
    core.sampler = &sampler;
    sampler.contents.previousTargets = core.features.profiling.hasPreviousTargets;
}

void StatisticalProfilerUnit::publishTraceSources(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *source : std::initializer_list<kq::EventSourceBase *>{&population, &started, &ended, &taken, &collided, &recorded, &discarded})
        registry.addTraceSource(source);
}

void StatisticalProfilerUnit::reset(bool powerOn)
{
    // The pointer is null until the first reset, which is why its users test it.
    monitor = core.find<PerformanceMonitors>();
    sampler.stop();
    // Cleared directly, since stopProfiling would write the pointer and the interval's count back
    // to PMBPTR and PMSICR, which a warm reset leaves alone.
    isProfiling = isSampling = false;
    pointer = limit = 0;
    if (powerOn) {
        const std::uint64_t unknown = core.features.scrambleUnknownsAtReset ? core.features.registerResetData : 0;
        for (unsigned index = 0; index < RegisterCount; ++index)
            update(static_cast<Register>(index), unknown & writableBits(index, core.features, limitMask));
    }
    // Filtering by events, once turned on, thus asks for retired instructions even if software has
    // not written this register.
    update(PMSEVFR, registers[PMSEVFR] | SampleRecord::Retired);
    // With the buffer disabled, contextChanged starts nothing, and just brings the interrupt in
    // line with PMBSR.
    update(PMBLIMITR, registers[PMBLIMITR] & ~bit(bufferEnabled));
    contextChanged();
}

void StatisticalProfilerUnit::serialize(cp::SerializationInterface &serializer)
{
    // In the order of Register, as the loop uses one index for both.
    static constexpr const char *names[] = {"pmscr_el1", "pmscr_el2", "pmsicr", "pmsirr", "pmsfcr", "pmsevfr", "pmsnevfr", "pmslatfr", "pmblimitr", "pmbptr", "pmbsr"};
    serializer.start_object("statistical_profiling");
    for (unsigned index = 0; index < RegisterCount; ++index)
        serializer.field(names[index], &registers[index]);
    serializer.field("filter_control", &filters.control);
    serializer.field("filter_events", &filters.events);
    serializer.field("filter_excluded_events", &filters.excludedEvents);
    serializer.field("filter_latency", &filters.leastLatency);
    serializer.field("is_profiling", &isProfiling);
    serializer.field("is_sampling", &isSampling);
    serializer.field("pointer", &pointer);
    serializer.field("limit", &limit);
    sampler.serialize(serializer);
    // A state without this field gets the line's level from PMBSR, so that the next contextChanged
    // doesn't drive a line that has not changed.
    if (serializer.has("interrupt"))
        serializer.field("interrupt", &isInterruptRaised);
    else
        isInterruptRaised = hasBit(registers[PMBSR], needsService);
    serializer.end_object("statistical_profiling");
    // The sampler's selection follows from filters.control, so it is derived again from the
    // restored value.
    chooseOperations();
}

bool StatisticalProfilerUnit::freezesMonitors() const
{
    return core.features.statisticalProfilingLevel >= 3 && hasBit(registers[PMBLIMITR], bufferEnabled) && hasBit(registers[PMBLIMITR], freezesWithBuffer)
        && hasBit(registers[PMBSR], needsService);
}

// --- The profiling and the profiled exception levels

bool StatisticalProfilerUnit::mayProfile(const Owner &owner) const
{
    // needsService keeps profiling off after stopForService, until software has cleared it.
    return hasBit(registers[PMBLIMITR], bufferEnabled) && !hasBit(registers[PMBSR], needsService) && ownership.isPresent(owner);
}

// Depends on isProfiling, so contextChanged has to call it after starting or stopping the
// profiling. Samples come from the owner's world, at its level or below. With TGE set, EL0 belongs
// to the hypervisor, and an owner at EL1 gets nothing from it.
bool StatisticalProfilerUnit::maySample(const Owner &owner) const
{
    const std::uint32_t level = core.exceptionLevel;
    const bool isOfHypervisor = core.isEL2Enabled() && core.isTgeSet();
    if (!isProfiling || core.isHalted || level > owner.level || (isOfHypervisor && owner.level < 2) || currentWorld(core) != owner.world)
        return false;
    // EL0 below a hypervisor with TGE set obeys bit 0 of PMSCR_EL2, and other EL0 code bit 0 of
    // PMSCR_EL1. EL1 and EL2 obey bit 1 of their own register.
    const bool byHypervisor = level == 2 || (level == 0 && isOfHypervisor);
    return hasBit(registers[byHypervisor ? PMSCR_EL2 : PMSCR_EL1], level == 0 ? profileEL0 : profileLevel);
}

void StatisticalProfilerUnit::contextChanged()
{
    // Comes before the early return, so that clearing needsService lowers the line even while the
    // buffer is disabled.
    raiseInterrupt(hasBit(registers[PMBSR], needsService));
    if (updates.isWatched())
        updates.reportComputed(RegisterCount, readBufferIdentification());
    // There is no sampling without profiling, so in this case nothing is left to stop.
    if (!isProfiling && !hasBit(registers[PMBLIMITR], bufferEnabled))
        return;
    const Owner owner = ownership.getOwner();
    const bool profiles = mayProfile(owner);
    if (isProfiling && !profiles)
        stopProfiling();
    else if (profiles && !isProfiling)
        startProfiling();
    const bool samples = maySample(owner);
    if (isSampling && !samples)
        stopSampling();
    if (samples && !isSampling)
        startSampling();
}

// The working copies stay in use until profiling stops, so a new address in PMBLIMITR doesn't move
// the buffer meanwhile. The mask drops the control bits: with granules of 4 KB, 0x80002001 gives a
// limit of 0x80002000.
void StatisticalProfilerUnit::startProfiling()
{
    isProfiling = true;
    pointer = registers[PMBPTR];
    limit = registers[PMBLIMITR] & limitMask;
}

// Hands the pointer back to software: PMBPTR then tells where the next record would go, and
// startProfiling continues from there.
void StatisticalProfilerUnit::stopProfiling()
{
    if (isSampling)
        stopSampling();
    isProfiling = false;
    update(PMBPTR, pointer);
}

void StatisticalProfilerUnit::startSampling()
{
    filters = {registers[PMSFCR], registers[PMSEVFR], registers[PMSNEVFR], registers[PMSLATFR]};
    chooseOperations();
    constexpr std::uint32_t isRandom = 1, intervalBits = 0xFFFFFF00;
    // PMSIRR has the interval in bits 8 to 31 and the choice of a random part in bit 0: 0x1001
    // gives 0x1000 with a random part.
    sampler.interval.set(static_cast<std::uint32_t>(registers[PMSIRR]) & intervalBits, registers[PMSIRR] & isRandom);
    // Must be set before the test for room below: otherwise stopProfiling would skip stopSampling,
    // and the sampler would go on running.
    isSampling = true;
    // Continues an interval that a system call has interrupted, or whose count the kernel has kept for the process.
    if (const std::uint64_t left = registers[PMSICR])
        sampler.interval.resume(static_cast<std::uint32_t>(left), static_cast<std::uint32_t>(left >> randomCount));
    else
        sampler.interval.restart();
    sampler.start();
    // Reports a buffer without room for one record now, not after the first interval. When samples
    // are discarded, stopForService does nothing, and sampling goes on.
    if (!hasRoom())
        stopForService(bufferFull);
}

// Keeps the rest of the interval in the layout that startSampling reads: a count of 0x1234 with a
// random count of 0x56 becomes 0x5600000000001234. If software then writes zero, the next start
// begins a new interval.
void StatisticalProfilerUnit::stopSampling()
{
    isSampling = false;
    sampler.stop();
    update(PMSICR, sampler.interval.getCount() | std::uint64_t{sampler.interval.getRandomCount()} << randomCount);
}

void StatisticalProfilerUnit::chooseOperations()
{
    // Other operations have no bit of their own, so they are selected just while the type filter
    // is off. With the filter on, bit 17 alone selects loads and nothing else.
    const std::uint64_t control = filters.control, all = !hasBit(control, filterType);
    sampler.selection = {.branches = all || hasBit(control, ofBranches), .loads = all || hasBit(control, ofLoads), .stores = all || hasBit(control, ofStores), .others = all != 0};
}

// Runs at the start of each sample, so a change of PMSCR applies from the next sample on, whereas
// the filters wait until sampling starts again.
void StatisticalProfilerUnit::chooseContents()
{
    const Owner owner = ownership.getOwner();
    sampler.world = currentWorld(core);
    const std::uint64_t guests = registers[PMSCR_EL1], hypervisors = registers[PMSCR_EL2];
    const bool hasEL2 = core.isEL2EnabledIn(owner.world != PhysicalSpace::Secure);
    // With EL2 in use, the hypervisor has to permit the choice, and an owner at EL1 has to make it
    // in PMSCR_EL1 too. An owner at EL2 needs its own bit alone.
    const auto isAllowed = [&](unsigned choice) {
        return hasEL2 ? hasBit(hypervisors, choice) && (owner.level == 2 || hasBit(guests, choice)) : hasBit(guests, choice);
    };
    ProfilingSampler::Contents &contents = sampler.contents;
    // Left out at EL2 and with TGE set, where the hypervisor or its own programs run and not a
    // guest.
    contents.contextEL1 = hasBit(guests, withContext) && !(hasEL2 && (core.exceptionLevel == 2 || core.isTgeSet()));
    contents.contextEL2 = hasEL2 && hasBit(hypervisors, withContext);
    contents.registersInMemory = owner.level == 2 && hasBit(hypervisors, profileLevel);
    contents.timestamp = hasBit(owner.level == 2 ? hypervisors : guests, withTimestamp);
    contents.hasPhysicalTime = isAllowed(withPhysicalTime);
    contents.physicalAddresses = isAllowed(withPhysicalAddresses);
}

// --- Samples

void StatisticalProfilerUnit::sampleStarted()
{
    chooseContents();
    core.events.add(CountedEvent::SampleStarted);
    started.fire();
}

bool StatisticalProfilerUnit::discards() const
{
    // The level is tested because software can set the mode's bits at lower levels too. While this
    // returns true, finished samples aren't written, and stopForService has no effect.
    return (core.forced && core.forced->discardsSamples) || (core.features.statisticalProfilingLevel >= 3 && (registers[PMBLIMITR] & fillMode) == discardMode);
}

// Counts events on its way: a slow sample is counted even if its events fail, and one with the
// right events even if it was too fast. Passing takes both.
bool StatisticalProfilerUnit::passesFilters(const SampleRecord &record)
{
    const bool isSlow = !hasBit(filters.control, filterLatency) || record.latency >= filters.leastLatency;
    if (isSlow)
        core.events.add(CountedEvent::SampleOfLatency);
    const bool excludes = hasBit(filters.control, filterExcluded);
    // The record needs all the wanted events: if 0x82 is wanted, a record with 0x02 lacks 0x80 and
    // fails. One excluded event is enough to reject it. With both filters on, an event that is
    // wanted and excluded lets nothing pass.
    const bool hasEvents = !hasBit(filters.control, filterEvents)
                           || ((filters.events & ~record.events) == 0 && !(excludes && filters.events & filters.excludedEvents));
    if (!hasEvents || (excludes && filters.excludedEvents & record.events))
        return false;
    core.events.add(CountedEvent::SampleOfEvent);
    return isSlow;
}

void StatisticalProfilerUnit::sampleFinished(const SampleRecord &record, bool isSelected)
{
    if (isSelected)
        core.events.add(CountedEvent::SampleOfOperation);
    // passesFilters has to come first, because it also counts events for operations that aren't
    // selected; the other order would skip it for them.
    const bool isTaken = passesFilters(record) && isSelected;
    if (isTaken) {
        core.events.add(CountedEvent::SampleTaken);
        taken.fire();
    }
    if (record.kind != SampleRecord::Other)
        core.events.add(record.kind == SampleRecord::Branch ? CountedEvent::SampledBranch : record.kind == SampleRecord::Load ? CountedEvent::SampledLoad : CountedEvent::SampledStore);
    // Limits the latency to 65535 or 4095, by the width of the counters. It is a lambda so that
    // nothing is encoded unless the bytes are used.
    const auto encode = [&] { return record.encode(core.features.profiling.hasWideCounters ? 0xFFFF : 0xFFF); };
    if (discards()) {
        if (discarded.isActive()) {
            const std::vector<std::uint8_t> bytes = encode();
            const auto size = static_cast<std::uint32_t>(bytes.size());
            discarded.fire(pointer, size, {size, bytes.data()});
        }
    } else if (isTaken && isProfiling) {
        // Not done once profiling has stopped, since the pointer has then been handed back to
        // software in PMBPTR.
        writeToBuffer(encode());
    }
    ended.fire();
}

// --- The buffer

void StatisticalProfilerUnit::writeToBuffer(std::vector<std::uint8_t> bytes)
{
    const std::uint64_t alignment = std::uint64_t{1} << core.features.profiling.buffer.log2Alignment;
    constexpr std::uint64_t isMisaligned = 0x21;
    // Padding keeps an aligned pointer aligned, so this finds one that software has set wrongly,
    // such as 0x1008 for an alignment of 64. Nothing is written then.
    if (pointer % alignment)
        return stopForService(FirstStageFault << faultClass | isMisaligned);
    // Needed although the room is tested after each write: a full buffer doesn't stop sampling
    // while samples are discarded, and software may leave that mode in the meantime.
    if (!hasRoom())
        return stopForService(bufferFull);
    const auto size = static_cast<std::uint32_t>(bytes.size());
    recorded.fire(pointer, size, {size, bytes.data()});
    // With an alignment of 64, 43 bytes become (43 + 63) & ~63 = 64.
    bytes.resize((bytes.size() + alignment - 1) & ~(alignment - 1)); // fills the record up with zeroes to an aligned size
    if (const auto fault = core.memory->writeBuffer(ownership.getOwner().inMemory(), pointer, bytes.data(), static_cast<std::uint32_t>(bytes.size())))
        return reportFault(*fault);
    pointer += bytes.size();
    recordWritten.drive(true);
    recordWritten.drive(false);
    // Tested at once, so that the interrupt comes with the record that fills the buffer and not
    // with the next sample. With a limit of 0x2000 and records of up to 64 bytes, 0x1FC0 still has
    // room, but 0x2000 does not.
    if (!hasRoom())
        stopForService(bufferFull);
}

void StatisticalProfilerUnit::reportFault(const FaultInfo &fault)
{
    constexpr std::uint32_t faultStatus = 0x3F;
    // A granule protection fault of the access itself is reported by its stage; the other granule
    // faults have a class of their own.
    const bool isOfTable = fault.isGranuleFault() && fault.status != ABT_GRANULE_PROTECTION_FAULT;
    const std::uint64_t exception = isOfTable ? GranuleFault : fault.stage == 2 ? SecondStageFault : FirstStageFault;
    // Compared before the pointer is overwritten: a fault beyond the record's start means that
    // part of it may be in memory, which is reported as lost data.
    const bool isExternal = fault.isExternalAbort(), isPartial = fault.address != pointer;
    pointer = fault.address;
    stopForService(exception << faultClass | std::uint64_t{isExternal} << externalAbort | std::uint64_t{isPartial} << dataLost | (fault.getSyndrome(0) & faultStatus));
}

// The status replaces the one before. A full buffer gives 0x20001 if PMBSR was zero: needsService,
// and 1 as the status. Profiling stops first, so that PMBPTR is up to date when the interrupt
// rises. The monitors are told last, as they may have to freeze now.
void StatisticalProfilerUnit::stopForService(std::uint64_t status)
{
    if (discards())
        return;
    stopProfiling();
    update(PMBSR, (registers[PMBSR] & ~statusOfFault) | bit(needsService) | status);
    raiseInterrupt(true);
    if (monitor)
        monitor->contextChanged();
}

// Records go to memory as soon as their samples finish, so PMBPTR is all that can lag behind.
void StatisticalProfilerUnit::synchronize()
{
    if (isProfiling)
        update(PMBPTR, pointer);
}

void StatisticalProfilerUnit::raiseInterrupt(bool on)
{
    // Drives the line on changes alone, so callers may repeat the same level, as contextChanged
    // does.
    if (std::exchange(isInterruptRaised, on) != on)
        interrupt.drive(on);
}

// --- Registers

void StatisticalProfilerUnit::update(Register index, std::uint64_t value)
{
    // Reported at once, unlike software's writes, which wait for the callback that the constructor
    // defines.
    registers[index] = value;
    updates.report(index, value);
}

void StatisticalProfilerUnit::write(std::uint64_t value, Register index)
{
    core.lateRegisters.write(lateRegister::Profiling, [&] {
        // The mask keeps software from setting bits that the core lacks.
        registers[index] = mergeBits(registers[index], value, writableBits(index, core.features, limitMask));
        updates.softwareWrote(index);
    });
}

std::uint64_t StatisticalProfilerUnit::readIdentification() const
{
    constexpr std::uint64_t filtersAndArchitecturalInstructions = 15, counters12 = 2, counters16 = 3;
    const ProfilingFeatures &features = core.features.profiling;
    // Software uses each filter that it finds here, and some products announce more than there is.
    const std::uint64_t present = features.hasPreviousTargets ? 0x1FFFF7F : core.features.statisticalProfilingLevel >= 3 ? 0xFFFF7F : 0xFFF3F;
    // A product's own value takes precedence, but loses the bits of absent features: below level
    // 3, without previous targets, the mask 0xFFF3F removes bit 6.
    if (features.identification)
        return features.identification & present;
    // Used when no value is given. Records of up to 64 bytes, for example, put 6 into the field at
    // bit 12.
    return filtersAndArchitecturalInstructions | std::uint64_t{features.hasSeparateRandomInterval} << 5
           | std::uint64_t{core.features.statisticalProfilingLevel >= 3} << 6 | features.intervalCode << 8 | features.log2LargestRecord << 12
           | (features.hasWideCounters ? counters16 : counters12) << 16 | std::uint64_t{features.hasPreviousTargets} << 24;
}

// Bit 4 depends on who owns the buffer and on the core's state, which is why contextChanged
// reports this register as a computed one. An alignment of 64 bytes with access prohibited reads
// 0x16, if the unit doesn't manage flags.
std::uint64_t StatisticalProfilerUnit::readBufferIdentification() const
{
    const BufferFeatures &buffer = core.features.profiling.buffer;
    return buffer.log2Alignment | std::uint64_t{ownership.isProhibited()} << 4 | std::uint64_t{buffer.managesFlags} << 5;
}
