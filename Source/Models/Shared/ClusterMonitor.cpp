// The performance monitor of the unit that the cores of a cluster share: counts cycles and what the level 3 cache does.

#include "Models/Shared/ClusterMonitor.h"

#include "Cache/Cache.h"
#include "Core/Component/CoreScheduler.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Framework/SerializedObjects.h"
#include "Models/Cluster.h"
#include "Models/Products/ProductRegisters.h"
#include "Models/Shared/PYXModule.h"

#include <algorithm>
#include <utility>

ClusterMonitor::ClusterMonitor(Cluster &cluster)
    : registers(*cluster.getMembers().front().registers)
    , isOfLirra(cluster.getUnitTraces())
    , prefix(isOfLirra ? "IMP_CLUSTERPM" : "CLUSTERPM")
    , counterMask(isOfLirra ? ~std::uint64_t{0} : 0xFFFFFFFF)
    , cores(cluster.listStates())
    , clock(cluster.colonQualifiedName("monitor.clock"), cluster.getSimulationContext())
    , counters(registers.readByName(prefix + "CR_EL1") >> 11 & 31)
    , overflowed("PMU_COUNTER_OVERFLOW", "PMU counter overflow.",
                 {{"INDEX", "Counter index (as selected by PMSELR)."}, {"EVENT_ID", "Event Identifier"}, {"INTERRUPT", "Is interrupt enabled on overflow for this counter"}})
{
    for (const char *const enables : {"CNTENSET_EL1", "OVSSET_EL1"})
        if (ProductRegisters::Cell *const cell = registers.findCell(prefix + enables))
            cell->mask = 1u << cycleCounter | ((1u << counters.size()) - 1);
    clock.port.signalUpdate.addBehaviour<&ClusterMonitor::onTime>(this);
    serve("CR_EL1", nullptr, &ClusterMonitor::controlWritten);
    for (const char *const enables : {"CNTENSET_EL1", "INTENSET_EL1", "OVSSET_EL1"})
        serve(enables, nullptr, &ClusterMonitor::enablesWritten);
    serve("CCNTR_EL1", &ClusterMonitor::readCycles, &ClusterMonitor::setCycles);
    serve("XEVCNTR_EL1", &ClusterMonitor::readCount, &ClusterMonitor::setCount);
    serve("XEVTYPER_EL1", &ClusterMonitor::readType, &ClusterMonitor::setType);
    using enum cache::Cache::Work;
    if (cache::Cache *const cache = cluster.getSharedUnit().getCache())
        cache->addListener({Access, Refill}, [this](cache::Cache::Work work, std::uint32_t times) {
            if (work == Access)
                count(Accesses, times);
            else if (work == Refill)
                for (const auto event : {Refills, Allocations})
                    count(event, times);
        });
    cluster.getSharedErrorRecords().onError = [this] { count(MemoryErrors, 1); };
    cluster.getSharedUnit().getTraces().addTraceSource(&overflowed);
    cluster.publishPeerPort("clusterpmuirq", interrupt);
    cluster.publishPeerPort("pmuirq_cluster", interrupt);
}

void ClusterMonitor::serve(const char *name, std::uint64_t (ClusterMonitor::*read)(), void (ClusterMonitor::*written)(std::uint64_t))
{
    ProductRegisters::Service service;
    if (read)
        service.read = [this, read](CoreStateRuvel &core) {
            takeTimeOf(core);
            return (this->*read)();
        };
    service.written = [this, written](std::uint64_t value, CoreStateRuvel &core) {
        takeTimeOf(core);
        (this->*written)(value);
    };
    registers.serve(prefix + name, std::move(service));
}

void ClusterMonitor::takeTimeOf(CoreStateRuvel &core)
{
    now = clock.getOwnCount(core.scheduler->getTimeAhead());
}

void ClusterMonitor::reset()
{
    now = clock.getCounterValue();
    enabled = 0;
    cycles = 0;
    std::ranges::fill(counters, Counter{});
    enablesWritten(0);
}

// --- Registers

void ClusterMonitor::controlWritten(std::uint64_t value)
{
    constexpr std::uint64_t clearsCounts = 1 << 1, clearsCycles = 1 << 2;
    update();
    const bool canClear = !isOfLirra;
    if (canClear && value & clearsCounts)
        for (Counter &counter : counters)
            counter.value = 0;
    if (canClear && value & clearsCycles)
        cycles = 0;
    enablesWritten(value);
}

void ClusterMonitor::enablesWritten(std::uint64_t)
{
    update();
    const bool isOn = registers.readByName(prefix + "CR_EL1") & 1;
    enabled = isOn ? static_cast<std::uint32_t>(registers.readByName(prefix + "CNTENSET_EL1")) : 0;
    waitForOverflow();
    driveInterrupt();
}

ClusterMonitor::Counter *ClusterMonitor::selected()
{
    const std::uint64_t index = registers.readByName(prefix + "SELR_EL1");
    return index < counters.size() ? &counters[index] : nullptr;
}

std::uint64_t ClusterMonitor::readCycles()
{
    return cycles + (enabled >> cycleCounter & 1 ? passed() : 0);
}

void ClusterMonitor::setCycles(std::uint64_t value)
{
    update();
    cycles = value;
    waitForOverflow();
}

std::uint64_t ClusterMonitor::readCount()
{
    const Counter *const counter = selected();
    if (!counter)
        return 0;
    const bool countsCycles = enabled >> (counter - &counters[0]) & 1 && (counter->type & 0xFFFF) == Cycles;
    return (counter->value + (countsCycles ? passed() : 0)) & counterMask;
}

void ClusterMonitor::setCount(std::uint64_t value)
{
    update();
    if (Counter *const counter = selected())
        counter->value = value & counterMask;
    waitForOverflow();
}

std::uint64_t ClusterMonitor::readType()
{
    const Counter *const counter = selected();
    return counter ? counter->type : 0;
}

void ClusterMonitor::setType(std::uint64_t value)
{
    constexpr std::uint32_t implemented = 0xA000FFFF; // the event, and in which states it counts
    update();
    if (Counter *const counter = selected())
        counter->type = value & implemented;
    waitForOverflow();
}

// --- Counting

void ClusterMonitor::update()
{
    const std::uint64_t more = passed();
    counted += more;
    if (enabled >> cycleCounter & 1) {
        cycles += more;
        if (cycles < more)
            overflow(cycleCounter);
    }
    count(Cycles, more);
}

void ClusterMonitor::count(Event event, std::uint64_t times)
{
    for (unsigned index = 0; index < counters.size(); ++index)
        if (enabled >> index & 1 && (counters[index].type & 0xFFFF) == event)
            add(index, times);
}

// Event counters overflow by their lower 32 bits, even if they have 64.
void ClusterMonitor::add(unsigned index, std::uint64_t times)
{
    std::uint64_t &value = counters[index].value;
    const std::uint64_t before = value >> 32;
    value += times;
    const auto overflows = static_cast<std::uint32_t>((value >> 32) - before); // right even if all 64 bits overflow
    value &= counterMask;
    if (!overflows)
        return;
    overflow(index);
    if (const unsigned next = index + 1; next % 2 && enabled >> next & 1 && (counters[next].type & 0xFFFF) == Overflows)
        add(next, overflows);
}

// Cycles until a counter of cycles overflows; 0 if none does in foreseeable time.
std::uint64_t ClusterMonitor::ticksToOverflow() const
{
    constexpr std::uint64_t foreseeable = std::uint64_t{1} << 40; // hours of simulated time
    const std::uint64_t cyclesLeft = -cycles;
    std::uint64_t ticks = enabled >> cycleCounter & 1 && cyclesLeft < foreseeable ? cyclesLeft : 0;
    for (unsigned index = 0; index < counters.size(); ++index) {
        const std::uint64_t left = (std::uint64_t{1} << 32) - (counters[index].value & 0xFFFFFFFF);
        if (enabled >> index & 1 && (counters[index].type & 0xFFFF) == Cycles && (ticks == 0 || left < ticks))
            ticks = left;
    }
    return ticks;
}

void ClusterMonitor::waitForOverflow()
{
    const std::uint64_t ticks = ticksToOverflow(), due = counted + ticks;
    if (ticks)
        clock.requestOnlySignalUpdate(due);
    else
        clock.cancelSignalUpdates();
    // Any of the cores may take the interrupt.
    for (CoreStateRuvel *const core : cores)
        if (ticks)
            core->scheduler->endTurnWhenHostHasWaited(clock.timeUntil(due), Turn::ByPeripheral);
        else
            core->scheduler->endTurnAfter(~std::uint64_t{0}, Turn::ByPeripheral);
}

void ClusterMonitor::onTime()
{
    now = clock.getCounterValue();
    update();
    waitForOverflow();
}

void ClusterMonitor::overflow(unsigned index)
{
    const std::uint32_t event = index == cycleCounter ? 0 : counters[index].type & 0xFFFF;
    overflowed.fire(index, event, registers.readByName(prefix + "INTENSET_EL1") >> index & 1);
    if (ProductRegisters::Cell *const overflows = registers.findCell(prefix + "OVSSET_EL1"))
        overflows->values[0] |= std::uint64_t{1} << index;
    driveInterrupt();
}

void ClusterMonitor::driveInterrupt()
{
    const bool isOn = registers.readByName(prefix + "CR_EL1") & 1;
    interrupt.drive(isOn && registers.readByName(prefix + "OVSSET_EL1") & registers.readByName(prefix + "INTENSET_EL1"));
}

void ClusterMonitor::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("monitor");
    clock.serialize("clock", &serializer);
    serializer.field("counted", &counted);
    serializer.field("cycles", &cycles);
    serializer.field("enabled", &enabled);
    objectsField(serializer, "counters", counters, [&](Counter &counter) {
        serializer.field("value", &counter.value);
        serializer.field("type", &counter.type);
    });
    serializer.end_object("monitor");
}
