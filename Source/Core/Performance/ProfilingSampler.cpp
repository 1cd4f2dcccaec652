/*
 * Picks instructions at intervals from those the core runs and records what each of them does.
 * SamplingInterval counts down to the next sample. ProfilingSampler feeds it with the growth of
 * core.instructionCount since seen, and lets the core run freely until a sample is near. Then
 * begin() and end() enclose a single instruction: in between, the trace events that arrive in
 * reported() fill the record, and end() hands it to the client and starts the next wait. The core
 * has one observer slot, which latestBranch holds shortly before a sample and the sampler itself
 * during one.
 */
#include "Core/Performance/ProfilingSampler.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/Timer/TimerComponent.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <utility>

// --- The interval

void SamplingInterval::set(std::uint32_t newInterval, bool withRandom)
{
    interval = newInterval;
    isRandom = withRandom;
}

// The next random number, from a shift register of 8 bits
void SamplingInterval::step()
{
    // The bit shifted out is fed back into bits 0, 1, 5 and 7: 2 becomes 1, and 1 becomes 0xA3. A
    // generator of 0 would stay 0.
    const std::uint32_t lowest = generator & 1;
    generator = ((generator >> 1) ^ lowest ^ lowest << 1 ^ lowest << 5) | lowest << 7;
}

void SamplingInterval::reload()
{
    // The random number is merged into the low 8 bits by OR, so it only lengthens the interval:
    // 0x1000 with a generator of 0xA3 gives 0x10A3. A separate random number is counted in
    // randomCount instead.
    count = interval | (isRandom && !isRandomSeparate ? generator & 0xFF : 0);
}

void SamplingInterval::restart()
{
    step();
    reload();
}

void SamplingInterval::resume(std::uint32_t newCount, std::uint32_t newRandomCount)
{
    count = newCount;
    randomCount = newRandomCount;
    // The phase isn't passed in but derived: a random count that hasn't run out means that the
    // interval itself has already passed.
    inRandomPhase = randomCount != 0;
}

std::uint64_t SamplingInterval::left() const
{
    // The count includes the instruction to be sampled, so with 5 another 4 pass first, and both 0
    // and 1 mean that the next one is sampled. With a separate random number, the minimum of 2
    // below keeps the result above 0 until the random phase, since a sample is only taken at the
    // end of that.
    if (!isRandomSeparate)
        return std::max(count, 1u) - 1;
    // The random number is only drawn when the interval has passed, so that the rest isn't known before.
    return inRandomPhase ? randomCount - 1 : std::max(count, 2u) - 1;
}

// Callers must not pass more than left(), or the counts wrap around.
void SamplingInterval::pass(std::uint64_t instructions)
{
    const auto passed = static_cast<std::uint32_t>(instructions);
    if (passed == 0)
        return;
    const std::uint32_t before = count;
    count -= passed;
    if (!isRandomSeparate) {
        // The generator steps once for each multiple of 256 that the count, less 1, falls below.
        // From 600 to 100 these are 599 / 256 - 99 / 256 = 2 steps.
        for (std::uint32_t steps = (before - 1) / 256 - (count - 1) / 256; steps; --steps)
            step();
    } else if (inRandomPhase) {
        randomCount -= passed;
    } else if (count <= 1) {
        // The next interval starts together with the random delay, not after it, so the delays
        // don't add up from sample to sample. The count goes on falling during this phase.
        inRandomPhase = true;
        reload();
        step();
        randomCount = generator & 0xFF;
    }
}

void SamplingInterval::take()
{
    if (isRandomSeparate) {
        // The sampled instruction itself belongs to the interval that is already running. In the
        // other mode, the new interval only starts here.
        --count;
        inRandomPhase = false;
    } else {
        reload();
    }
}

void SamplingInterval::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("interval", &interval);
    serializer.field("count", &count);
    serializer.field("random_count", &randomCount);
    serializer.field("generator", &generator);
    serializer.field("is_random", &isRandom);
    serializer.field("in_random_phase", &inRandomPhase);
}

// --- Finding the instruction

ProfilingSampler::ProfilingSampler(CoreStateRuvel &core, Client &client, bool isRandomSeparate)
    : Observer({CoreTrace::BraDir, CoreTrace::BraIndir, CoreTrace::ExceptionReturn, CoreTrace::BraDirFail, CoreTrace::BraIndirCcFail, CoreTrace::BraRetCcFail,
                CoreTrace::CcPass, CoreTrace::CcPassUnc, CoreTrace::CcFail, CoreTrace::CcFailUnc, CoreTrace::CoreLoads, CoreTrace::CoreStores,
                CoreTrace::MemtagLoadInst, CoreTrace::MemtagStoreInst, CoreTrace::NestedLoads, CoreTrace::NestedStores, CoreTrace::SuboptimalAccess, CoreTrace::Exception})
    , interval(isRandomSeparate)
    , core(core)
    , client(client)
{
}

void ProfilingSampler::start()
{
    isRunning = true;
    askForRefills();
    // Instructions that ran before the start must not count towards the interval.
    seen = core.instructionCount;
    waitForSample();
}

void ProfilingSampler::askForRefills()
{
    core.events.asked = core.events.asked | CountedEvent::DataCacheRefill;
    if (core.mmu->onAsk)
        core.mmu->onAsk();
}

void ProfilingSampler::stop()
{
    if (!isRunning)
        return;
    if (!isSampling) // a sample in progress has counted its instructions already
        passInstructions();
    isRunning = due = false;
    core.setStopsAnywhere(false);
    // Only latestBranch is removed. If the sampled instruction itself stops the sampler, the
    // sampler stays the observer until end() has finished that sample.
    if (core.traces->observer == &latestBranch)
        core.traces->observer = nullptr;
}

// If its block is long, translated code may run past the instruction to be sampled. Then the next one is sampled.
void ProfilingSampler::passInstructions()
{
    std::uint64_t passed = core.instructionCount - seen;
    seen = core.instructionCount;
    core.events.words[static_cast<std::size_t>(CountedEvent::SamplePopulation)] += passed;
    // One round may end the interval and the next one use up part of the random delay. With a
    // count of 5, 10 instructions passed and a random number of 20, the steps are 4 and 6, which
    // leaves a random count of 14. What exceeds the sampling point is dropped, though it still
    // counts as population.
    while (passed && interval.left()) {
        const std::uint64_t step = std::min(passed, interval.left());
        interval.pass(step);
        passed -= step;
    }
}

void ProfilingSampler::serialize(cp::SerializationInterface &serializer)
{
    // The optional is split into a value and a flag, and put together again from whatever these
    // hold after the calls, so the same code saves and restores.
    std::uint64_t target = latestBranch.target.value_or(0);
    bool hasTarget = latestBranch.target.has_value();
    interval.serialize(serializer);
    serializer.field("is_running", &isRunning);
    serializer.field("seen", &seen);
    serializer.field("margin", &margin);
    serializer.field("awaited", &awaited);
    serializer.field("has_previous_target", &hasTarget);
    serializer.field("previous_target", &target);
    latestBranch.target = hasTarget ? std::optional(target) : std::nullopt;
    if (isRunning)
        askForRefills();
}

void ProfilingSampler::look()
{
    if (!isRunning || due)
        return;
    // The margin must suffice for the next block, as translated code can only stop between blocks. For previous branch targets it should
    // contain a branch, too.
    const std::uint64_t least = contents.previousTargets ? 64 : 16;
    // The margin grows at once but shrinks by an eighth at a time. If the core ran 40 instructions
    // too far, a least margin of 16 gives 16 + 80 = 96; without excess, 96 then becomes 84. When
    // awaited is 0, there was no free run to measure.
    if (const std::uint64_t passed = core.instructionCount - seen; awaited && passed >= awaited)
        margin = std::max(least + 2 * (passed - awaited), margin - margin / 8);
    passInstructions();
    waitForSample();
}

// With 1000 instructions left and a margin of 64, the core runs freely for 936. After that it may
// stop anywhere, so that the sampling point can be met exactly.
void ProfilingSampler::waitForSample()
{
    const std::uint64_t left = interval.left();
    // A watched population makes every instruction due, so begin() must check again whether it is
    // really to be sampled.
    due = left == 0 || client.isPopulationWatched();
    const bool isNear = due || left <= margin;
    awaited = isNear ? 0 : left - margin;
    core.setStopsAnywhere(isNear);
    if (contents.previousTargets)
        core.traces->observer = isNear ? &latestBranch : nullptr;
    // Branches aren't observed during a free run, so a target from before it would no longer be
    // that of the latest branch.
    if (!isNear)
        latestBranch.target.reset();
    if (due) // only the run loop takes samples
        core.runFlags |= RunFlag::LeaveTranslatedCode;
    else if (isNear)
        core.runFlags |= RunFlag::LookOnce;
    if (!due)
        core.scheduler->pauseAfter(isNear ? left : awaited);
}

void ProfilingSampler::begin()
{
    client.instructionStarted();
    isSampling = interval.left() == 0;
    if (!isSampling)
        return;
    interval.take();
    client.sampleStarted();
    record = {};
    isSelected = true;
    record.pc = record.target = {core.getCurrentPC(), core.exceptionLevel, world};
    record.target.address = 0;
    if (contents.contextEL1)
        record.contextEL1 = core.mmu->readContextId(core.nonSecure);
    if (contents.contextEL2)
        record.contextEL2 = core.mmu->readContextId(2);
    if (contents.timestamp)
        record.timestamp = core.timer->getSystemCount() - (contents.hasPhysicalTime ? core.timer->physicalOffset : core.timer->getCNTVOFF());
    if (core.transactionDepth)
        record.events |= SampleRecord::Transactional;
    // Refills and cycles are only known as running totals. end() takes the difference to these.
    refills = core.events[CountedEvent::DataCacheRefill];
    startCycle = core.scheduler->countCycles();
    // This displaces latestBranch, so reported() has to pass branches on to it.
    core.traces->observer = this;
}

void ProfilingSampler::end()
{
    // This must come before look(), which does nothing while a sample is due.
    due = false;
    if (!std::exchange(isSampling, false))
        return look();
    core.traces->observer = nullptr;
    if (record.kind != SampleRecord::Branch && refills != core.events[CountedEvent::DataCacheRefill])
        record.events |= SampleRecord::DataRefill;
    // Branches, loads and stores were checked against the selection when they were noted. Only the
    // remaining kinds are left to check here.
    isSelected &= record.kind != SampleRecord::Other || selection.others;
    core.events.add(CountedEvent::SamplePopulation);
    record.latency = core.scheduler->countCycles() - startCycle;
    // The sampled instruction has just been added to the population and was taken from the
    // interval in begin(). Without this, passInstructions() would count it again.
    seen = core.instructionCount;
    client.sampleFinished(record, isSelected);
    if (isRunning)
        waitForSample();
}

// --- What the sampled instruction does

void ProfilingSampler::noteBranch(std::uint64_t target, bool isIndirect)
{
    record.kind = SampleRecord::Branch;
    isSelected &= selection.branches;
    record.target.address = target;
    record.isIndirect = isIndirect;
    if (contents.previousTargets)
        record.previousTarget = latestBranch.target;
}

// An exception return is reported twice: as such, and then like any branch.
void ProfilingSampler::LatestBranch::reported(CoreTrace id, kq::TraceValues values)
{
    const bool returns = id == CoreTrace::ExceptionReturn;
    // After an exception return there is no previous target until another branch is taken. The
    // flag makes the second report of the return clear the target as well.
    target = returns || hasReturned ? std::nullopt : std::optional(values.begin()[2].number);
    hasReturned = returns;
}

void ProfilingSampler::noteAccess(SampleRecord::Kind kind, kq::TraceValues values)
{
    enum { VirtualAddress = 2, PhysicalAddress, Exclusivity = 8, Response = 10, Space = 12, Ordering = 14, Registers, IsCompared, Tag }; // the event's fields
    const auto value = [&](unsigned field) { return values.begin()[field].number; };
    // Atomic instructions load and store. Before version 8.7, the part that isn't selected is ignored.
    const bool isWanted = kind == SampleRecord::Load ? selection.loads : selection.stores;
    if (!isWanted && core.features.statisticalProfilingLevel < 3)
        return;
    record.kind = kind;
    // An atomic instruction gets here for both its parts, so it is only selected if loads and
    // stores both are.
    isSelected &= isWanted;
    record.events |= SampleRecord::TranslationAccess | SampleRecord::DataAccess;
    const std::uint64_t address = value(VirtualAddress);
    if (contents.physicalAddresses && value(Response) && !record.physicalAddress && address <= record.dataAddress.value_or(address)) {
        record.physicalAddress = value(PhysicalAddress);
        record.physicalSpace = static_cast<PhysicalSpace>(value(Space) & 3);
    }
    // An instruction can make several accesses, and the lowest address describes it: after 0x1000,
    // one to 0x1008 changes nothing below. An equal address goes on, as with the store of an
    // atomic instruction after its load.
    if (address > record.dataAddress.value_or(address))
        return;
    constexpr std::uint64_t topByte = std::uint64_t{0xFF} << 56;
    // Bit 55 tells which half of the address space, and so which layout, applies. If the top byte
    // isn't ignored there, it is cleared: 0xFFFF800000001000 is recorded as 0x00FF800000001000.
    record.dataAddress = core.mmu->getPointerLayouts()[address >> 55 & 1].ignoresTopByteOfData ? address : address & ~topByte;
    record.isExclusive = value(Exclusivity) == 1;
    record.isAtomic = value(Exclusivity) > 2;
    record.isOrdered = value(Ordering) != 0 || (record.isAtomic && record.isOrdered); // an atomic instruction's load can be ordered, even if its store isn't
    record.isVector = value(Registers) != 0;
    record.comparedTag = value(IsCompared) ? std::optional(static_cast<std::uint8_t>(value(Tag))) : std::nullopt;
}

void ProfilingSampler::reported(CoreTrace id, kq::TraceValues values)
{
    const auto value = [&](unsigned field) { return values.begin()[field].number; };
    switch (id) {
    case CoreTrace::BraDir:
    case CoreTrace::BraIndir:
        if (record.kind != SampleRecord::Branch) // otherwise it belongs to an exception return, which has been noted
            noteBranch(value(2), id == CoreTrace::BraIndir);
        // This must follow noteBranch(), which still needs the target of the branch before this
        // one.
        return latestBranch.reported(id, values);
    case CoreTrace::ExceptionReturn:
        // Here the order is reversed: the target is cleared first, so that the return is recorded
        // without a previous one.
        latestBranch.reported(id, values);
        return noteBranch(value(2), true);
    case CoreTrace::BraDirFail:
    case CoreTrace::BraIndirCcFail:
    case CoreTrace::BraRetCcFail:
        // A branch that isn't taken doesn't go through noteBranch(), so its target address remains
        // 0.
        record.kind = SampleRecord::Branch;
        isSelected &= selection.branches;
        record.isConditional = true;
        record.events |= SampleRecord::NotTaken;
        return;
    case CoreTrace::CcPass:
    case CoreTrace::CcPassUnc:
        record.isConditional = true;
        return;
    case CoreTrace::CcFail:
    case CoreTrace::CcFailUnc:
        record.isConditional = true;
        record.events |= SampleRecord::NotTaken;
        return;
    case CoreTrace::CoreLoads:
    case CoreTrace::MemtagLoadInst:
        return noteAccess(SampleRecord::Load, values);
    case CoreTrace::CoreStores:
    case CoreTrace::MemtagStoreInst:
        return noteAccess(SampleRecord::Store, values);
    case CoreTrace::NestedLoads:
    case CoreTrace::NestedStores:
        noteAccess(id == CoreTrace::NestedLoads ? SampleRecord::Load : SampleRecord::Store, values);
        record.isRegisterInMemory = true;
        if (!contents.registersInMemory)
            record.dataAddress.reset();
        return;
    case CoreTrace::SuboptimalAccess:
        record.events |= SampleRecord::Misaligned;
        return;
    case CoreTrace::Exception:
        record.events |= SampleRecord::GeneratedException;
        if (value(0) == value(2)) // the exception returns to this instruction, which isn't complete
            record.events &= ~std::uint64_t{SampleRecord::Retired};
        return;
    default:
        return;
    }
}
