#pragma once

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

// The clock of a core: how fast it goes, who has stopped it, what instructions take, and how many cycles there have been.
//
// Ticks are the host's. A core's turn counts instructions or, where time is annotated, ticks: what something takes of the turn is its cost.
class CoreClock {
public:
    // The observer hears when the frequency changes, and then has the clock read it.
    CoreClock(double secondsPerTick, kq::v1_scheduler::FrequencyObserver &observer);
    ~CoreClock();

    // ---- Its source is the platform's clock, behind a divider of the core's own
    void createDivider(const std::string &name, kq::SimulationContext *context, std::uint32_t newMultiplier, std::uint32_t newDivisor);
    void connect(kq::ClockSignal &platform);
    void disconnect();
    kq::v1_scheduler::FrequencySource *getSource() const { return source; } // null before the start, and once it is disconnected
    kq::Port &getOutput() const;                                            // for timers that count the core's own cycles
    std::uint32_t getMultiplier() const { return multiplier; }
    std::uint32_t getDivisor() const { return divisor; }
    void setMultiplier(std::uint32_t value) { setRatio(value, divisor); }
    void setDivisor(std::uint32_t value) { setRatio(multiplier, value); }

    // ---- How it goes
    double getFrequency() const { return frequency; } // in Hz
    bool hasNewFrequency() const;
    // It stands while anybody wants it to.
    enum Stopper : std::uint8_t { ByInput = 1, ByDebugger = 2 };
    bool isStopped() const { return stoppers != 0; }
    bool isStopped(Stopper who) const { return stoppers & who; }
    bool isRunning() const { return !isStopped() && frequency != 0; }

    // ---- What instructions take
    static constexpr std::int64_t mostTicks = 100'000'000'000'000'000;
    bool annotatesTime() const { return isAnnotated; }
    // Cycles per instruction are a fraction, which counts once time is annotated.
    std::int32_t getCpiMul() const { return isAnnotated ? cpiMul : 1; }
    std::int32_t getCpiDiv() const { return isAnnotated ? cpiDiv : 1; }
    std::int64_t ticksForCycles(double count) const;
    std::int64_t ticksForInstructions(std::uint64_t count) const;
    std::int64_t instructionsIn(std::uint64_t ticks) const;
    std::int64_t costOf(std::uint64_t instructions) const;
    std::int64_t costOfTime(std::uint64_t ticks) const;
    std::uint64_t ticksForCost(std::int64_t cost) const;
    // Plug-ins can make instructions faster than the settings say. True if none has been so fast.
    bool noteTicks(std::int64_t ofInstruction);
    void forgetFastest() { leastTicks = ticksForInstructions(1); }
    // If all are like the fastest one
    std::int64_t leastCostOf(std::uint64_t instructions) const;
    std::uint64_t leastCyclesFor(std::uint64_t instructions) const;

    // ---- Cycles as software counts them, at whatever rate the clock went: each as long as an instruction, or one for each while time isn't annotated.
    // The core has come to this time, and has executed so many instructions.
    std::uint64_t countCycles(std::uint64_t time, std::uint64_t instructions);

    // ---- Changes. CoreScheduler makes them: it knows the time that the core has reached, until which cycles have the length of before, and what
    // else depends on the clock.
    void start(std::uint64_t time); // whoever had stopped it
    void setStopped(bool stopped, Stopper who, std::uint64_t time);
    void readFrequency(std::uint64_t time);
    void setCyclesPerInstruction(std::int32_t mul, std::int32_t div, std::uint64_t time); // 0 leaves a part as it is
    void annotateTime(bool on, std::uint64_t time, std::uint64_t instructions);

    void serialize(cp::SerializationInterface &serializer);

private:
    void setRatio(std::uint32_t newMultiplier, std::uint32_t newDivisor);
    void countUntil(std::uint64_t time);
    void endCycle(std::uint64_t time);
    void calculate();
    double greatestHaste() const;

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
    std::int64_t leastTicks = 1; // of the instructions that have been translated

    std::uint64_t cycles = 0; // while time isn't annotated: beside one for each instruction
    std::uint64_t countedUntil = 0;
};
