#include "Core/StateM/PerformanceUnitM.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/Performance/PerformanceEvents.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/DebugUnitM.h"
#include "Core/StateM/InstrumentationTraceM.h"
#include "Core/StateM/MemoryPortsM.h"
#include "Core/StateM/WatchCountersM.h"
#include "Framework/Bits.h"
#include "Framework/SerializedObjects.h"
#include "Memory/PMSA/TightlyCoupledMemories.h"
#include "Translator/OvalinInstructions.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace {

using E = CountedEvent;

constexpr EventSet only(E event) { return EventSet{0} | event; }
constexpr EventSet vectorAccesses = E::VectorLoad | E::VectorStore, structureAccesses = E::VectorLoadOfStructures | E::VectorStoreOfStructures;

constexpr std::uint32_t softwareIncrement = 0, cpuCycles = 0x11, chain = 0x1E, firstMatch = 0x118, firstAccess = 0x4007;

// In order of their numbers. Most events of vectors also have the next number, which includes instructions that were executed
// speculatively: here there are none.
constexpr PerformanceEvent events[] = {
    {softwareIncrement, "SW_INCR", 0},
    {0x04, "L1D_CACHE", E::Load | E::Store},
    {0x06, "LD_RETIRED", only(E::Load)},
    {0x07, "ST_RETIRED", only(E::Store)},
    {0x08, "INST_RETIRED", only(E::Instruction)},
    {0x09, "EXC_TAKEN", only(E::ExceptionTaken)},
    {0x0A, "EXC_RETURN", only(E::ExceptionReturn)},
    {0x0C, "PC_WRITE_RETIRED", E::DirectBranch | E::IndirectBranch},
    {0x0D, "BR_IMMED_RETIRED", E::DirectBranch | E::SkippedDirectBranch},
    {0x0E, "BR_RETURN_RETIRED", only(E::Return)},
    {0x0F, "UNALIGNED_LDST_RETIRED", only(E::UnalignedAccess)},
    {cpuCycles, "CPU_CYCLES", only(E::Instruction)}, // each instruction takes one
    {0x1B, "INST_SPEC", only(E::Instruction)},
    {chain, "CHAIN", 0}, // overflows of the counter below
    {0x21, "BR_RETIRED", E::DirectBranch | E::SkippedDirectBranch | E::IndirectBranch},
    {0x3A, "OP_RETIRED", only(E::Instruction)},
    {0x100, "LE_RETIRED", only(E::LoopEnd)},
    {0x101, "LE_SPEC", only(E::LoopEnd)},
    {0x104, "BF_RETIRED", only(E::BranchFuture)},
    {0x105, "BF_SPEC", only(E::BranchFuture)},
    {0x108, "LE_CANCEL", only(E::LoopForgotten)},
    {0x109, "BF_CANCEL", only(E::AnnouncementForgotten)},
    {0x114, "SE_CALL_S", only(E::SecureEntry)},
    {0x115, "SE_CALL_NS", only(E::NonSecureCall)},
    {firstMatch, "DWT_CMPMATCH0", 0}, // counted by the comparators themselves
    {0x119, "DWT_CMPMATCH1", 0},
    {0x11A, "DWT_CMPMATCH2", 0},
    {0x11B, "DWT_CMPMATCH3", 0},
    {0x11C, "DWT_CMPMATCH4", 0},
    {0x11D, "DWT_CMPMATCH5", 0},
    {0x11E, "DWT_CMPMATCH6", 0},
    {0x11F, "DWT_CMPMATCH7", 0},
    {0x200, "MVE_INST_RETIRED", only(E::VectorInstruction)},
    {0x204, "MVE_FP_RETIRED", only(E::FloatVectorInstruction)},
    {0x208, "MVE_FP_HP_RETIRED", only(E::HalfVectorInstruction)},
    {0x20C, "MVE_FP_SP_RETIRED", only(E::FloatVectorInstruction), only(E::HalfVectorInstruction)},
    {0x214, "MVE_FP_MAC_RETIRED", only(E::FloatVectorProductSum)},
    {0x224, "MVE_INT_RETIRED", only(E::VectorInstruction), only(E::FloatVectorInstruction)},
    {0x228, "MVE_INT_MAC_RETIRED", only(E::VectorProductSum)},
    {0x238, "MVE_LDST_RETIRED", vectorAccesses},
    {0x23C, "MVE_LD_RETIRED", only(E::VectorLoad)},
    {0x240, "MVE_ST_RETIRED", only(E::VectorStore)},
    {0x25C, "MVE_LDST_MULTI_RETIRED", structureAccesses},
    {0x260, "MVE_LD_MULTI_RETIRED", only(E::VectorLoadOfStructures)},
    {0x264, "MVE_ST_MULTI_RETIRED", only(E::VectorStoreOfStructures)},
    {0x2A0, "MVE_VREDUCE_RETIRED", only(E::VectorReduction)},
    {0x2A4, "MVE_VREDUCE_FP_RETIRED", only(E::FloatVectorReduction)},
    {0x2A8, "MVE_VREDUCE_INT_RETIRED", only(E::VectorReduction), only(E::FloatVectorReduction)},
    {0x2B8, "MVE_PRED", only(E::PredicatedVectorInstruction)},
    {firstAccess, "ITCM_ACCESS", 0}, // counted by the memories
    {firstAccess + 1, "DTCM_ACCESS", 0},
};
static_assert(std::ranges::is_sorted(events, {}, &PerformanceEvent::number));

const PerformanceEvent *findEvent(std::uint32_t number)
{
    constexpr std::uint32_t firstOfVectors = 0x200, lastWithSecond = 0x2A9;
    if (number >= firstOfVectors && number <= lastWithSecond)
        number &= ~1u;
    const auto event = std::ranges::lower_bound(events, number, {}, &PerformanceEvent::number);
    return event != std::end(events) && event->number == number ? event : nullptr;
}

bool isMatch(const PerformanceEvent &event) { return event.number - firstMatch < DebugUnitM::countedMatches; }

}

PerformanceUnitM::PerformanceUnitM(CoreStateM &core, std::uint32_t counterCount, const std::string &instanceName, kq::SimulationContext *context)
    : OverflowWaiter(instanceName + ".pmu_overflow_timer", context)
    , core(core)
    , counterCount(std::min(counterCount, mostCounters))
    , allCounters(((1u << this->counterCount) - 1) | 1u << cycles)
{
    core.traces->onOverflowListeners = [this] {
        if (enabled)
            updateCounters();
    };
    counters[cycles].event = findEvent(cpuCycles);
}

void PerformanceUnitM::connectClock()
{
    connectTo(*core.scheduler);
}

void PerformanceUnitM::reset()
{
    control = enabled = interrupts = overflowed = passedTraceSteps = 0;
    isFrozen = false;
    for (Counter &counter : counters)
        counter = {.event = &counter == &counters[cycles] ? counter.event : nullptr};
    for (std::uint32_t index = 0; index < counterCount; ++index)
        chooseEvent(index);
    updateCounters();
}

void PerformanceUnitM::serialize(cp::SerializationInterface &serializer)
{
    advance();
    serializer.start_object("pmu");
    serializer.field("ctrl", &control);
    serializer.field("cntenset", &enabled);
    serializer.field("intenset", &interrupts);
    serializer.field("ovsset", &overflowed);
    serializer.field("frozen", &isFrozen);
    objectsField(serializer, "counters", counters, [&](auto &counter) {
        serializer.field("value", &counter.value);
        serializer.field("type", &counter.type);
    });
    overflowTimer.serialize("overflow_timer", &serializer);
    serializer.end_object("pmu");
    if (serializer.is_saving())
        return;
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        if (index < counterCount)
            chooseEvent(index);
        Counter &counter = counters[index];
        counter.isCounting = hasBit(enabled, index) && isAllowed(index);
        counter.seen = happened(counter);
    }
}

// --- Events

void PerformanceUnitM::chooseEvent(std::uint32_t index)
{
    Counter &counter = counters[index];
    counter.event = findEvent(counter.type);
    if (counter.event)
        askFor(*counter.event, core);
    CoupledMemoryGate *const memory = counter.event ? memoryOf(*counter.event) : nullptr;
    if (memory && memory->countAccesses())
        core.runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::LookOnce; // code that is being executed was fetched before its accesses were counted
}

// The memory whose accesses an event counts; null for other events, and if there is no such memory.
CoupledMemoryGate *PerformanceUnitM::memoryOf(const PerformanceEvent &event) const
{
    const std::uint32_t index = event.number - firstAccess;
    TightlyCoupledMemories *const memories = core.memoryPorts->memories;
    return index < 2 && memories ? memories->getGate(index) : nullptr;
}

EventSet PerformanceUnitM::eventsOf(OvalinEncoding encoding, std::uint32_t word)
{
    using enum OvalinEncoding;
    const OvalinInstruction &row = *std::ranges::find(getOvalinInstructions(), encoding, &OvalinInstruction::encoding);
    const std::string_view name = row.name;
    EventSet set = only(E::VectorInstruction);
    const bool isReduction = std::ranges::any_of(std::array{"V_T", "V_f", "DAV"}, [=](const char *part) { return name.find(part) != name.npos; });
    const bool multiplies = std::ranges::any_of(std::array{"VMUL", "VMLA", "VMLS", "VFMA", "VCMUL", "VCMLA"}, [=](const char *start) { return name.starts_with(start); });
    const bool isFloat = row.group == OvalinGroup::FloatVector;
    if (isFloat) {
        // The bit that selects the format depends on the kind of instruction, and has the opposite meaning for complex numbers.
        constexpr std::uint32_t sizeMask = 0x00B30000;
        const bool isHalf = encoding == VCVT_xs_T1                            ? !hasBit(word, 9)
            : encoding == VCADD_af_T1 || encoding == VCMLA_af_T1              ? !hasBit(word, 20)
            : encoding == VCMUL_af_T1                                         ? !hasBit(word, 28)
            : (row.mask & sizeMask) == sizeMask && hasBit(row.mask, 28)       ? (word >> 18 & 3) == 1
            : hasBit(row.mask, 28)                                            ? hasBit(word, 20)
                                                                              : hasBit(word, 28);
        set = set | E::FloatVectorInstruction;
        if (isHalf)
            set = set | E::HalfVectorInstruction;
    }
    if (multiplies)
        set = set | (isFloat ? E::FloatVectorProductSum : E::VectorProductSum);
    if (isReduction)
        set = isFloat ? set | E::VectorReduction | E::FloatVectorReduction : set | E::VectorReduction;
    if (name.starts_with("VLD"))
        set = name[3] == 'R' ? set | E::Load | E::VectorLoad : set | E::Load | E::VectorLoad | E::VectorLoadOfStructures;
    if (name.starts_with("VST"))
        set = name[3] == 'R' ? set | E::Store | E::VectorStore : set | E::Store | E::VectorStore | E::VectorStoreOfStructures;
    return set;
}

std::uint64_t PerformanceUnitM::happened(const Counter &counter) const
{
    if (!counter.event)
        return 0;
    if (const CoupledMemoryGate *const memory = memoryOf(*counter.event))
        return memory->getAccessCount();
    return isMatch(*counter.event) ? core.debug->getMatchCount(counter.event->number - firstMatch) : countOf(*counter.event, core);
}

// --- Counting

bool PerformanceUnitM::isAllowed(std::uint32_t index) const
{
    if (!(control & Enable) || !(core.registers.debugControl & CoreStateM::TraceEnable))
        return false;
    if (index == cycles)
        return !(control & NoSecureCycles && core.isSecure());
    return !isFrozen && (counters[index].type == softwareIncrement || core.debug->mayLook());
}

void PerformanceUnitM::add(std::uint32_t index, std::uint64_t amount)
{
    constexpr std::uint32_t tracedCounters = 8, traceStep = 256;
    Counter &counter = counters[index];
    const unsigned width = index == cycles ? 32 : 16;
    const std::uint64_t total = counter.value + amount, overflows = total >> width;
    if (index < tracedCounters && total / traceStep != counter.value / traceStep)
        passedTraceSteps |= 1u << index;
    counter.value = static_cast<std::uint32_t>(total & ((std::uint64_t{1} << width) - 1));
    if (!overflows)
        return;
    overflowed |= 1u << index;
    core.traces->fire(CoreTrace::PmuCounterOverflow, index, counter.type, hasBit(interrupts, index));
    if (index != cycles) {
        const bool isChained = index % 2 == 0 && index + 1 < counterCount && counters[index + 1].type == chain && counters[index + 1].isCounting;
        if (isChained)
            add(index + 1, overflows);
        isFrozen |= (control & FreezeOnOverflow) != 0;
    }
    if (hasBit(interrupts, index))
        core.debug->countersOverflowed();
}

void PerformanceUnitM::advance()
{
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        Counter &counter = counters[index];
        if (!counter.isCounting)
            continue;
        const std::uint64_t now = happened(counter), seen = std::exchange(counter.seen, now);
        if (now > seen)
            add(index, now - seen);
    }
    if (isFrozen)
        for (std::uint32_t index = 0; index < counterCount; ++index)
            counters[index].isCounting = false;
    if (const std::uint32_t passed = std::exchange(passedTraceSteps, 0); passed && control & TraceOnOverflow)
        core.instrumentation->send(InstrumentationTraceM::CounterOverflow, 0x1D, passed);
}

void PerformanceUnitM::updateCounters()
{
    advance();
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        Counter &counter = counters[index];
        const bool wasCounting = std::exchange(counter.isCounting, hasBit(enabled, index) && isAllowed(index));
        if (counter.isCounting && !wasCounting)
            counter.seen = happened(counter);
    }
    setTimer();
}

// Whether the event is counted by memories or comparators themselves.
bool PerformanceUnitM::isCountedElsewhere(const PerformanceEvent &event) const
{
    return isMatch(event) || memoryOf(event);
}

// How many events are left until a counter has an effect; 0 if it can have none.
std::uint64_t PerformanceUnitM::eventsLeft(std::uint32_t index) const
{
    const Counter &counter = counters[index];
    if (!counter.isCounting || !counter.event)
        return 0;
    const bool isTraced = control & TraceOnOverflow && index < 8, isAwaited = hasBit(interrupts, index) || core.traces->isActive(CoreTrace::PmuCounterOverflow) || (control & FreezeOnOverflow && index != cycles)
        || (index % 2 == 0 && counters[index + 1].type == chain && hasBit(interrupts, index + 1));
    if (!(isTraced || isAwaited) || !(counter.event->plus || isCountedElsewhere(*counter.event)))
        return 0;
    const std::uint64_t size = isTraced ? 256 : index == cycles ? std::uint64_t{1} << 32 : 1 << 16;
    return size - counter.value % size;
}

// After how many instructions, at the least, a counter can have an effect; 0 if none can.
std::uint64_t PerformanceUnitM::instructionsToLook() const
{
    std::uint64_t next = 0;
    for (std::uint32_t index = 0; index < counters.size(); ++index) {
        const std::uint64_t left = eventsLeft(index);
        if (!left)
            continue;
        // How many of the events one instruction can cause. Memories and comparators may count rarely: turns don't become very short for them.
        constexpr std::uint64_t mostElsewhere = 16, shortestElsewhere = 100;
        const bool isElsewhere = isCountedElsewhere(*counters[index].event);
        const std::uint64_t most = isElsewhere ? mostElsewhere : sizeOf(counters[index].event->plus);
        const std::uint64_t instructions = std::max((left + most - 1) / most, isElsewhere ? shortestElsewhere : 1);
        next = next ? std::min(next, instructions) : instructions;
    }
    return next;
}

// While the core sleeps, it only counts accesses that others make to its memories. If it doesn't count these, the timer is set again when the
// core wakes up.
std::uint64_t PerformanceUnitM::onTimer()
{
    const bool goesOn = std::ranges::any_of(counters, [this](const Counter &counter) { return counter.isCounting && counter.event && memoryOf(*counter.event); });
    const std::uint64_t delay = waitForOverflow();
    return core.scheduler->isAsleep() && !goesOn ? 0 : delay;
}

void PerformanceUnitM::overflowIsPossible()
{
    for (std::uint32_t index = 0; index < counters.size(); ++index)
        if (const std::uint64_t left = eventsLeft(index); left && happened(counters[index]) >= counters[index].seen + left)
            return; // the turn ends, so that the timer finds this at its time
    waitForOverflow();
}

// Ends the core's turn at the next overflow, because the timer belongs to the platform, which only sees time pass between turns.
std::uint64_t PerformanceUnitM::waitForOverflow()
{
    advance();
    return core.scheduler->endTurnAfterInstructions(instructionsToLook());
}

// --- Registers

std::uint32_t PerformanceUnitM::valueOf(std::uint32_t index)
{
    advance();
    return counters[index].value;
}

std::uint64_t PerformanceUnitM::readCounter(const Access &access)
{
    core.counters->warnOfConflict(true);
    return valueOf(access.index);
}

void PerformanceUnitM::setValue(std::uint32_t index, std::uint64_t value)
{
    advance();
    counters[index].value = static_cast<std::uint32_t>(index == cycles ? value : value & 0xFFFF);
    updateCounters();
}

void PerformanceUnitM::writeType(std::uint64_t value, const Access &access)
{
    advance();
    counters[access.index].type = value & 0x1FFFF;
    chooseEvent(access.index);
    counters[access.index].seen = happened(counters[access.index]);
    updateCounters();
}

void PerformanceUnitM::changeSet(std::uint32_t &set, std::uint64_t value)
{
    set = static_cast<std::uint32_t>(value) & allCounters;
    updateCounters();
}

std::uint64_t PerformanceUnitM::readOverflows()
{
    advance();
    return overflowed;
}

void PerformanceUnitM::setOverflows(std::uint64_t set)
{
    advance();
    isFrozen |= control & FreezeOnOverflow && set & allCounters & ~(1u << cycles);
    changeSet(overflowed, overflowed | set);
    if (set & interrupts)
        core.debug->countersOverflowed();
}

void PerformanceUnitM::clearOverflows(std::uint64_t set)
{
    advance();
    overflowed &= ~static_cast<std::uint32_t>(set);
    isFrozen &= (overflowed & ~(1u << cycles)) != 0;
    updateCounters();
}

void PerformanceUnitM::increment(std::uint64_t set)
{
    for (std::uint32_t index = 0; index < counterCount; ++index)
        if (hasBit(set, index) && counters[index].isCounting && counters[index].type == softwareIncrement)
            add(index, 1);
    updateCounters();
}

void PerformanceUnitM::writeControl(std::uint64_t value)
{
    constexpr std::uint32_t writable = Enable | NoSecureCycles | FreezeOnOverflow | TraceOnOverflow;
    advance();
    control = value & writable;
    if (value & ResetEvents)
        for (std::uint32_t index = 0; index < counterCount; ++index)
            counters[index].value = 0;
    if (value & ResetCycles)
        counters[cycles].value = 0;
    updateCounters();
}
