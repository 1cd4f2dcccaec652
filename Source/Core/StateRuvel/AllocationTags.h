#pragma once

#include "Core/CoreUnit.h"

#include <cstdint>
#include <random>

class CoreStateRuvel;
enum class CoreTrace : std::uint8_t;

// Allocation tags (FEAT_MTE): each 16 bytes of tagged memory have one, and so do addresses, in their bits 59 to 56. The core
// chooses them with GCR_EL1, which excludes some, and the source of random ones behind RGSR_EL1.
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

    static constexpr std::uint32_t compared = 16; // for traces, beside a tag that has been compared with that of an address

    // Whether EL2 and EL3 let the level have tags.
    bool arePermitted() const;

    // --- For translated code. Loads and stores return 0 after a fault.
    std::uint64_t insertRandom(std::uint64_t address, std::uint64_t excluded);
    std::uint64_t move(std::uint64_t address, std::uint64_t distance, std::uint32_t steps);
    // They leave what the register becomes in loaded: one tag in the old value, or those of a block.
    std::uint32_t load(std::uint64_t address, std::uint64_t into);
    std::uint32_t loadBlock(std::uint64_t address);
    std::uint64_t loaded = 0;
    // The tag of an address, for one or two times 16 bytes, which may be zeroed.
    std::uint32_t store(std::uint64_t address, std::uint64_t source, std::uint32_t count, bool zeroes);
    std::uint32_t storeBlock(std::uint64_t address, std::uint64_t source);
    // One tag for the block that DC ZVA would zero, which is zeroed, too: as a store, or as maintenance of caches.
    std::uint32_t storeZeroedBlock(std::uint64_t address, std::uint64_t tag);
    std::uint32_t fillBlock(std::uint64_t address, std::uint64_t tag, bool zeroes);
    // Those of count times 16 bytes. Without a right to tags, a store still has its faults.
    bool write(std::uint64_t address, const std::uint8_t *values, std::uint32_t count, std::uint32_t flags = 0);

    // The tag so many steps after another one, counting those alone that neither GCR_EL1 nor the mask excludes; 0 when all
    // are excluded.
    std::uint32_t choose(std::uint32_t start, std::uint32_t steps, std::uint32_t alsoExcluded = 0) const;
    // A debugger can have one tag chosen always: bit 4, and the tag.
    void force(std::uint32_t choice) { forced = choice; }
    // Goes on from the last one.
    std::uint32_t chooseRandom(std::uint32_t alsoExcluded);

private:
    std::uint32_t forced = 0;
    // Whether the current level can read and write tags.
    bool areUsable() const;
    bool read(std::uint64_t address, std::uint8_t *values, std::uint32_t count);
    bool zero(std::uint64_t address, std::uint32_t count);
    bool storeZeroes(std::uint64_t address, std::uint32_t count);
    bool writeQuietly(std::uint64_t address, const std::uint8_t *values, std::uint32_t count, std::uint32_t flags);
    bool areStored(std::uint64_t address) const; // for traces
    void trace(CoreTrace source, std::uint64_t address, const std::uint8_t *values, std::uint32_t count, bool isDone);
    std::uint32_t draw();
    void reseed();

    CoreStateRuvel &core;
    const bool isDeterministic;
    std::uint32_t excluded = 0; // a bit for each tag
    bool usesGenerator = false; // else the architecture's sequence
    std::uint32_t last = 0;
    std::uint32_t seed = 0;
    std::mt19937 generator;
};
