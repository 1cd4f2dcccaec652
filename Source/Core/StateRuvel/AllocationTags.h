#pragma once

#include "Core/CoreUnit.h"

#include <cstdint>
#include <random>

class CoreStateRuvel;
enum class CoreTrace : std::uint8_t;

// Allocation tags (FEAT_MTE): each 16 bytes of tagged memory have a tag, and so do addresses, in bits 59 to 56. The core chooses tags at
// random, by the state in RGSR_EL1; GCR_EL1 excludes some.
class AllocationTags final : public CoreUnit {
public:
    explicit AllocationTags(CoreStateRuvel &core);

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
    void reset(bool powerOn) override;
    void serialize(cp::SerializationInterface &serializer) override;

    static constexpr std::uint32_t compared = 16; // set in traces beside a tag that was compared with that of an address

    // Whether EL2 and EL3 let the current level use tags.
    bool arePermitted() const;

    // --- Called by translated code. Loads and stores return 0 after a fault.
    std::uint64_t insertRandom(std::uint64_t address, std::uint64_t excluded);
    std::uint64_t move(std::uint64_t address, std::uint64_t distance, std::uint32_t steps);
    // Loads put the register's new value into "loaded": the old value with a tag inserted, or the tags of a block.
    std::uint32_t load(std::uint64_t address, std::uint64_t oldValue);
    std::uint32_t loadBlock(std::uint64_t address);
    std::uint64_t loaded = 0;
    // Stores the tag of "source" for one or two times 16 bytes, which may also be zeroed.
    std::uint32_t store(std::uint64_t address, std::uint64_t source, std::uint32_t count, bool zeroes);
    std::uint32_t storeBlock(std::uint64_t address, std::uint64_t source);
    // Store one tag for the whole block that DC ZVA would zero. The first is STZGM, which also zeroes it; the second DC GVA, or DC GZVA.
    std::uint32_t storeZeroedBlock(std::uint64_t address, std::uint64_t tag);
    std::uint32_t fillBlock(std::uint64_t address, std::uint64_t tag, bool zeroes);
    // Writes the tags of "count" times 16 bytes. If the level can't use tags, the store changes nothing, but may still fault.
    bool write(std::uint64_t address, const std::uint8_t *values, std::uint32_t count, std::uint32_t flags = 0);

    // Returns the tag that is so many steps after "start". Tags that GCR_EL1 or alsoExcluded excludes don't count as steps; 0 if all are
    // excluded.
    std::uint32_t choose(std::uint32_t start, std::uint32_t steps, std::uint32_t alsoExcluded = 0) const;
    // A debugger can fix the choice: bit 4 is set then, and the lower bits have the tag.
    void force(std::uint32_t choice) { forced = choice; }
    // Chooses a tag a random number of steps after the last one.
    std::uint32_t chooseRandom(std::uint32_t alsoExcluded);
    // Whether the current level can read and write tags.
    bool areUsable() const;

private:
    std::uint32_t forced = 0;
    bool read(std::uint64_t address, std::uint8_t *values, std::uint32_t count);
    bool zero(std::uint64_t address, std::uint32_t count); // "count" times 16 bytes, whatever their tags
    bool storeZeroes(std::uint64_t address, std::uint32_t count); // the same, traced as stores
    bool writeQuietly(std::uint64_t address, const std::uint8_t *values, std::uint32_t count, std::uint32_t flags);
    bool areStored(std::uint64_t address) const; // whether the memory has tags; for traces
    void trace(CoreTrace source, std::uint64_t address, const std::uint8_t *values, std::uint32_t count, bool isDone);
    std::uint32_t draw();
    void reseed();

    CoreStateRuvel &core;
    const bool isDeterministic;
    std::uint32_t excluded = 0; // excluded tags, with a bit for each
    bool usesGenerator = false; // otherwise the architecture's pseudo-random sequence is used
    std::uint32_t last = 0;
    std::uint32_t seed = 0;
    std::mt19937 generator; // checkpoints keep its position
};
