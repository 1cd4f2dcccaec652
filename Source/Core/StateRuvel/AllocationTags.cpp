#include "Core/StateRuvel/AllocationTags.h"

#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"

AllocationTags::AllocationTags(const CoreFeatures &features)
    : isDeterministic(features.deterministicRandomTags)
{
}

void AllocationTags::writeGcr(std::uint64_t value)
{
    excluded = value & 0xFFFF;
    usesGenerator = value >> 16 & 1;
    reseed();
}

void AllocationTags::writeRgsr(std::uint64_t value)
{
    last = value & 15;
    seed = value >> 8 & 0xFFFF;
    reseed();
}

void AllocationTags::reset()
{
    writeGcr(0);
    writeRgsr(0);
}

void AllocationTags::serialize(cp::SerializationInterface &serializer)
{
    std::uint32_t control = readGcr(), state = readRgsr();
    serializer.field("gcr_el1", &control);
    serializer.field("rgsr_el1", &state);
    if (serializer.is_saving())
        return;
    writeGcr(control);
    writeRgsr(state);
}

void AllocationTags::reseed()
{
    if (usesGenerator && !isDeterministic)
        generator.seed(seed);
}

std::uint32_t AllocationTags::draw()
{
    if (usesGenerator) {
        if (isDeterministic)
            return seed & 15;
        seed = 0;
        return static_cast<std::uint32_t>(generator()) & 15;
    }
    std::uint32_t tag = 0;
    for (unsigned bit = 0; bit < 4; ++bit) {
        const std::uint32_t top = (seed >> 5 ^ seed >> 3 ^ seed >> 2 ^ seed) & 1;
        seed = top << 15 | seed >> 1;
        tag |= top << bit;
    }
    return tag;
}

std::uint32_t AllocationTags::choose(std::uint32_t start, std::uint32_t steps, std::uint32_t alsoExcluded) const
{
    const std::uint32_t mask = excluded | alsoExcluded;
    if ((mask & 0xFFFF) == 0xFFFF)
        return 0;
    const auto nextAllowed = [mask](std::uint32_t tag) {
        while (mask >> tag & 1)
            tag = (tag + 1) & 15;
        return tag;
    };
    if (steps == 0)
        return nextAllowed(start);
    while (steps-- > 0)
        start = nextAllowed((start + 1) & 15);
    return start;
}

std::uint32_t AllocationTags::chooseRandom(std::uint32_t alsoExcluded)
{
    return last = choose(last, draw(), alsoExcluded);
}
