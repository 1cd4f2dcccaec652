#pragma once

#include "Core/Timer/CounterComponent.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"
#include "Models/ClusterUnit.h"

#include <cstdint>
#include <string>
#include <vector>

class CoreStateRuvel;
class ProductRegisters;
class Cluster;

// The performance monitor of the unit that the cores of a cluster share. It counts the unit's cycles and what its cache does. The cluster's
// registers keep which counters are enabled and which have overflowed. Each core reads the cycles at its own simulated time.
class ClusterMonitor final : public ClusterUnit {
public:
    explicit ClusterMonitor(Cluster &cluster);

    void interconnect(kq::ClockSignal &coreClock) override { clock.connectClock(coreClock); }
    // Comes after the reset of the cluster's registers.
    void reset() override;
    void registersReset() override { reset(); }
    void serialize(cp::SerializationInterface &serializer) override;

private:
    enum Event : std::uint16_t { Cycles = 0x11, MemoryErrors = 0x1A, Overflows = 0x1E, Allocations = 0x29, Refills = 0x2A, Accesses = 0x2B };
    static constexpr unsigned cycleCounter = 31;
    struct Counter {
        std::uint64_t value = 0;
        std::uint32_t type = 0;
    };

    void serve(const char *name, std::uint64_t (ClusterMonitor::*read)(), void (ClusterMonitor::*written)(std::uint64_t));
    void controlWritten(std::uint64_t value);
    void enablesWritten(std::uint64_t);
    std::uint64_t readCycles();
    void setCycles(std::uint64_t value);
    std::uint64_t readCount();
    void setCount(std::uint64_t value);
    std::uint64_t readType();
    void setType(std::uint64_t value);

    Counter *selected();
    // Sets the monitor to the core's time, before the core reads or changes it.
    void takeTimeOf(CoreStateRuvel &core);
    // Cycles that aren't counted yet.
    std::uint64_t passed() const { return now > counted ? now - counted : 0; }
    void update();
    void count(Event event, std::uint64_t times);
    void add(unsigned index, std::uint64_t times);
    std::uint64_t ticksToOverflow() const;
    void waitForOverflow();
    void overflow(unsigned index);
    void driveInterrupt();
    void onTime();

    ProductRegisters &registers;
    const bool isOfLirra;
    const std::string prefix; // of the registers' names
    const std::uint64_t counterMask; // some counters have more than 32 bits, but overflow by their lower half
    const std::vector<CoreStateRuvel *> cores;
    CounterComponent clock;
    std::vector<Counter> counters;
    std::uint64_t cycles = 0;
    std::uint64_t now = 0;     // the clock's count for the core that accesses the monitor
    std::uint64_t counted = 0; // the counters include the cycles up to this count
    std::uint32_t enabled = 0; // a bit for each counter
    kq::Signal interrupt; // "clusterpmuirq", "pmuirq_cluster"

    trace_source_t<std::uint32_t, std::uint32_t, bool> overflowed;
};
