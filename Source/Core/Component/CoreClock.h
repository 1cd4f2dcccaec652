#pragma once

#include "Framework/TickRatio.h"

#include <cstdint>
#include <memory>
#include <string>

namespace cp {
class SerializationInterface;
}
namespace kq {
class ClockDivider;
class ClockSignal;
class Port;
class SimulationContext;
namespace v1_scheduler {
class FrequencyObserver;
class FrequencySource;
} // namespace v1_scheduler
} // namespace kq

// The clock of a core: its frequency, whether it is stopped, the time that instructions take, and the count of cycles.
//
// Ticks are those of the host's scheduler. Usually, the length of a core's turn is counted in instructions. With timing annotation it is
// counted in ticks, as instructions can take different times. The cost of an instruction is what it takes of the turn: 1, or a number of
// ticks.
class CoreClock {
public:
    // The observer is notified when the frequency changes, and then calls readFrequency().
    CoreClock(double secondsPerTick, kq::v1_scheduler::FrequencyObserver &observer);
    ~CoreClock();

    // ---- Source: the platform's clock, through a divider that belongs to the core
    void createDivider(const std::string &name, kq::SimulationContext *context, std::uint32_t newMultiplier, std::uint32_t newDivisor);
    void connect(kq::ClockSignal &platform);
    void disconnect();
    kq::v1_scheduler::FrequencySource *getSource() const { return source; } // null before the start, and once it is disconnected
    kq::Port &getOutput() const;                                            // for timers that count the core's own cycles
    std::uint32_t getMultiplier() const { return multiplier; }
    std::uint32_t getDivisor() const { return divisor; }
    // The divider then notifies the observer of the new frequency.
    void setMultiplier(std::uint32_t value) { setRatio(value, divisor); }
    void setDivisor(std::uint32_t value) { setRatio(multiplier, value); }

    // ---- Frequency and stops
    double getFrequency() const { return frequency; } // in Hz
    bool hasNewFrequency() const;
    // The clock stands still while at least one of these stops it.
    enum Stopper : std::uint8_t { ByInput = 1, ByDebugger = 2 };
    bool isStopped() const { return stoppers != 0; }
    bool isStopped(Stopper who) const { return stoppers & who; }
    bool isRunning() const { return !isStopped() && frequency != 0; }

    // ---- Time and cost of instructions
    static constexpr std::int64_t mostTicks = 100'000'000'000'000'000; // longer times and costs are cut to this, so that sums don't overflow
    bool annotatesTime() const { return isAnnotated; }
    // Cycles per instruction, a fraction; 1 unless time is annotated.
    std::int32_t getCpiMul() const { return isAnnotated ? cpiMul : 1; }
    std::int32_t getCpiDiv() const { return isAnnotated ? cpiDiv : 1; }
    std::int64_t ticksForCycles(double count) const;   // cycles of the clock, not those that software counts
    std::uint64_t cyclesIn(std::uint64_t ticks) const; // whole ones of the clock
    std::int64_t ticksForInstructions(std::uint64_t count) const;
    std::int64_t instructionsIn(std::uint64_t ticks) const;
    std::int64_t costOf(std::uint64_t instructions) const;
    std::int64_t costOfTime(std::uint64_t ticks) const;
    std::uint64_t ticksForCost(std::int64_t cost) const;
    // Notes the time of an instruction, which a plug-in can make shorter than the clock would. True if no instruction was so fast before.
    bool noteTicks(std::int64_t ofInstruction);
    void forgetFastest() { leastTicks = ticksForInstructions(1); }
    // The least that instructions can take: all of them could be as fast as the fastest one so far.
    std::int64_t leastCostOf(std::uint64_t instructions) const;
    std::uint64_t leastCyclesFor(std::uint64_t instructions) const; // cycles of the clock

    // ---- Cycles as software counts them. With timing annotation, each is as long as an instruction usually takes, which needn't be one
    // cycle of the clock; otherwise there is one for each instruction. time is what the core has reached, instructions what it has executed
    // until then.
    std::uint64_t countCycles(std::uint64_t time, std::uint64_t instructions);

    // ---- Changes. CoreScheduler makes them, as it knows the time that the core has reached: cycles until then keep their length. It also
    // updates what else depends on the clock.
    void start(std::uint64_t time); // ends a debugger's stop, but not one by the input
    void setStopped(bool stopped, Stopper who, std::uint64_t time);
    void readFrequency(std::uint64_t time);
    void setCyclesPerInstruction(std::int32_t mul, std::int32_t div, std::uint64_t time); // 0 leaves that part unchanged
    void annotateTime(bool on, std::uint64_t time, std::uint64_t instructions);

    void serialize(cp::SerializationInterface &serializer);

private:
    void setRatio(std::uint32_t newMultiplier, std::uint32_t newDivisor);
    void countUntil(std::uint64_t time);
    void endCycle(std::uint64_t time);
    void calculate();
    double greatestSpeedup() const;

    const double secondsPerTick;
    kq::v1_scheduler::FrequencyObserver &observer;
    std::unique_ptr<kq::ClockDivider> divider;
    kq::v1_scheduler::FrequencySource *source = nullptr;
    std::uint32_t multiplier = 1;
    std::uint32_t divisor = 1;
    double frequency = 1;
    std::uint8_t stoppers = 0;

    bool isAnnotated = false;
    std::int32_t cpiMul = 1;
    std::int32_t cpiDiv = 1;
    double instructionsPerTick = 1;
    double ticksPerInstruction = 1;
    kq::TickRatio instructionsToTicks; // without annotation
    std::int64_t leastTicks = 1; // of the fastest instruction that has been translated

    // With timing annotation, the number of cycles so far. Without it, that number minus the number of instructions: 0 unless time was
    // annotated before. It wraps around if there were fewer cycles than instructions.
    std::uint64_t cycles = 0;
    std::uint64_t countedUntil = 0;
};
