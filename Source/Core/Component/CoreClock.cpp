#include "Core/Component/CoreClock.h"

#include "Framework/CheckedField.h"
#include "Framework/ClockDivider.h"

#include <algorithm>
#include <cmath>

namespace {

std::int64_t nearest(double value)
{
    constexpr std::int64_t most = CoreClock::mostTicks;
    return value >= static_cast<double>(most) ? most : static_cast<std::int64_t>(value + 0.5);
}

} // namespace

CoreClock::CoreClock(double secondsPerTick, kq::v1_scheduler::FrequencyObserver &observer)
    : secondsPerTick(secondsPerTick)
    , observer(observer)
{
    calculate();
}

CoreClock::~CoreClock()
{
    disconnect();
}

// ---- Source: the platform's clock, always through the core's own divider

void CoreClock::createDivider(const std::string &name, kq::SimulationContext *context, std::uint32_t newMultiplier, std::uint32_t newDivisor)
{
    multiplier = newMultiplier;
    divisor = newDivisor;
    divider = std::make_unique<kq::ClockDivider>(name, context, multiplier, divisor);
}

void CoreClock::connect(kq::ClockSignal &platform)
{
    kq::connectPorts(platform, divider->findPort("clk_in"));
}

void CoreClock::disconnect()
{
    if (source)
        source->removeObserver(&observer);
    source = nullptr;
}

kq::Port &CoreClock::getOutput() const
{
    return divider->findPort("clk_out");
}

void CoreClock::setRatio(std::uint32_t newMultiplier, std::uint32_t newDivisor)
{
    multiplier = newMultiplier;
    divisor = newDivisor;
    divider->setRate(multiplier, divisor);
}

// ---- Changes

void CoreClock::start(std::uint64_t time)
{
    endCycle(time);
    stoppers &= ByInput;
    source = divider->getOutputClock();
    source->addObserver(&observer);
}

void CoreClock::setStopped(bool stopped, Stopper who, std::uint64_t time)
{
    endCycle(time);
    stoppers = static_cast<std::uint8_t>(stopped ? stoppers | who : stoppers & ~who);
}

bool CoreClock::hasNewFrequency() const
{
    return source && source->getFrequencyHz() != frequency;
}

void CoreClock::readFrequency(std::uint64_t time)
{
    endCycle(time);
    frequency = source->getFrequencyHz();
    calculate();
}

void CoreClock::setCyclesPerInstruction(std::int32_t mul, std::int32_t div, std::uint64_t time)
{
    endCycle(time);
    cpiMul = mul ? mul : cpiMul;
    cpiDiv = div ? div : cpiDiv;
    calculate();
}

void CoreClock::annotateTime(bool on, std::uint64_t time, std::uint64_t instructions)
{
    const std::uint64_t count = countCycles(time, instructions);
    isAnnotated = on;
    cycles = isAnnotated ? count : count - instructions;
    countedUntil = time;
    calculate();
}

void CoreClock::calculate()
{
    const double period = frequency == 0 ? 0 : 1 / frequency;
    instructionsPerTick = static_cast<double>(getCpiDiv()) / getCpiMul() * secondsPerTick * frequency;
    ticksPerInstruction = static_cast<double>(getCpiMul()) / getCpiDiv() * period / secondsPerTick;
    // Each instruction of an annotated program takes at least one tick, however long the host's ticks are. Otherwise no other thread would
    // ever run.
    if (isAnnotated && instructionsPerTick > 1)
        instructionsPerTick = ticksPerInstruction = 1;
    instructionsToTicks = kq::TickRatio(ticksPerInstruction);
    forgetFastest();
}

// ---- What instructions take. Their cost is their part of the core's turn, which is counted in instructions, or in ticks with timing
// annotation.

std::int64_t CoreClock::ticksForCycles(double count) const
{
    return frequency == 0 ? 0 : nearest(count / frequency / secondsPerTick);
}

std::uint64_t CoreClock::cyclesIn(std::uint64_t ticks) const
{
    return static_cast<std::uint64_t>(static_cast<double>(ticks) * frequency * secondsPerTick);
}

std::int64_t CoreClock::ticksForInstructions(std::uint64_t count) const
{
    return nearest(static_cast<double>(count) * ticksPerInstruction);
}

std::int64_t CoreClock::instructionsIn(std::uint64_t ticks) const
{
    return nearest(static_cast<double>(ticks) * instructionsPerTick);
}

std::int64_t CoreClock::costOf(std::uint64_t instructions) const
{
    return isAnnotated ? ticksForInstructions(instructions) : static_cast<std::int64_t>(std::min<std::uint64_t>(instructions, mostTicks));
}

// Rounds up, so that a turn of this length reaches the time.
std::int64_t CoreClock::costOfTime(std::uint64_t ticks) const
{
    return nearest(std::ceil(static_cast<double>(ticks) * (isAnnotated ? 1 : instructionsPerTick)));
}

// Any cost takes at least one tick. Otherwise no other thread would ever run beside a fast core.
std::uint64_t CoreClock::ticksForCost(std::int64_t cost) const
{
    if (cost <= 0 || isAnnotated)
        return static_cast<std::uint64_t>(std::max<std::int64_t>(cost, 0));
    return std::max<std::uint64_t>(instructionsToTicks.convert(static_cast<std::uint64_t>(cost)), 1);
}

bool CoreClock::noteTicks(std::int64_t ofInstruction)
{
    const bool isNew = ofInstruction < leastTicks;
    leastTicks = std::min(leastTicks, ofInstruction);
    return isNew;
}

double CoreClock::greatestSpeedup() const
{
    return leastTicks < ticksForInstructions(1) ? ticksPerInstruction / static_cast<double>(leastTicks) : 1;
}

std::int64_t CoreClock::leastCostOf(std::uint64_t instructions) const
{
    if (!isAnnotated)
        return costOf(instructions); // avoids a division, as each turn calls this twice
    return nearest(static_cast<double>(costOf(instructions)) / greatestSpeedup());
}

std::uint64_t CoreClock::leastCyclesFor(std::uint64_t instructions) const
{
    const double count = std::ceil(static_cast<double>(instructions) * getCpiMul() / getCpiDiv() / greatestSpeedup());
    return count < 0x1p64 ? static_cast<std::uint64_t>(count) : ~std::uint64_t{0};
}

// ---- Cycles

std::uint64_t CoreClock::countCycles(std::uint64_t time, std::uint64_t instructions)
{
    if (!isAnnotated)
        return instructions + cycles;
    countUntil(time);
    return cycles;
}

void CoreClock::countUntil(std::uint64_t time)
{
    if (time <= countedUntil || !isRunning())
        return;
    const auto length = static_cast<std::uint64_t>(std::max<std::int64_t>(ticksForInstructions(1), 1));
    const std::uint64_t passed = (time - countedUntil) / length;
    cycles += passed;
    countedUntil += passed * length;
}

// Counts the cycles up to this time. From then on, they have another length, or the clock stands still.
void CoreClock::endCycle(std::uint64_t time)
{
    if (!isAnnotated)
        return;
    countUntil(time);
    countedUntil = std::max(countedUntil, time);
}

void CoreClock::serialize(cp::SerializationInterface &serializer)
{
    // Checkpoints with a 0 for one of these four are refused, as the parameters of the same names can't be 0 either: time would stand still.
    constexpr auto isAtLeastOne = [](std::int64_t value) { return value >= 1; };
    std::uint32_t savedMultiplier = multiplier, savedDivisor = divisor;
    cp::checkedField(serializer, "clock_multiplier", savedMultiplier, isAtLeastOne);
    cp::checkedField(serializer, "clock_divider", savedDivisor, isAtLeastOne);
    if (savedMultiplier != multiplier || savedDivisor != divisor)
        setRatio(savedMultiplier, savedDivisor);
    cp::checkedField(serializer, "cpi_mul", cpiMul, isAtLeastOne);
    cp::checkedField(serializer, "cpi_div", cpiDiv, isAtLeastOne);
    if (serializer.has("cycles")) {
        serializer.field("cycles", &cycles);
        serializer.field("cycles_counted_until", &countedUntil);
    }
    if (!serializer.is_saving())
        calculate();
}
