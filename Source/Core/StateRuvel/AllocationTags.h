#pragma once

#include <cstdint>
#include <random>

struct CoreFeatures;

namespace cp {
class SerializationInterface;
}

// How a core chooses the tags of addresses, their bits 59 to 56 (FEAT_MTE): GCR_EL1, which excludes tags, and the source of
// random ones behind RGSR_EL1.
class AllocationTags {
public:
    explicit AllocationTags(const CoreFeatures &features);

    static constexpr unsigned shift = 56;
    static std::uint32_t of(std::uint64_t address) { return address >> shift & 15; }
    static std::uint64_t insert(std::uint64_t address, std::uint64_t tag)
    {
        return (address & ~(std::uint64_t{15} << shift)) | (tag & 15) << shift;
    }

    std::uint32_t readGcr() const { return excluded | usesGenerator << 16; }
    void writeGcr(std::uint64_t value);
    std::uint32_t readRgsr() const { return last | seed << 8; }
    void writeRgsr(std::uint64_t value);
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // The tag so many steps after another one, counting those alone that neither GCR_EL1 nor the mask excludes; 0 when all
    // are excluded.
    std::uint32_t choose(std::uint32_t start, std::uint32_t steps, std::uint32_t alsoExcluded = 0) const;
    // Goes on from the last one.
    std::uint32_t chooseRandom(std::uint32_t alsoExcluded);

private:
    std::uint32_t draw();
    void reseed();

    const bool isDeterministic;
    std::uint32_t excluded = 0; // a bit for each tag
    bool usesGenerator = false; // else the architecture's sequence
    std::uint32_t last = 0;
    std::uint32_t seed = 0;
    std::mt19937 generator;
};
