#pragma once

#include "Memory/VMSA/ProtectionMap.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>

class DefaultMemoryMap;
namespace cp {
class SerializationInterface;
}
namespace vmsa {
class TranslationRegisters;
}

// A memory protection unit of an R-profile core of version 8: that of EL1, or that of EL2, which also restricts what EL1 can access.
// Regions end at multiples of 64 bytes, and mustn't overlap.
class ProtectionUnit8 final : public vmsa::ProtectionMap {
public:
    static constexpr std::uint32_t maxRegions = 32;

    // The registers are those of the unit's exception level. For AArch64, "map" has the attributes of addresses without a region while
    // SCTLR_ELx.BR is set.
    ProtectionUnit8(bool decidesForGuests, std::uint32_t regionCount, unsigned addressBits, const vmsa::TranslationRegisters &registers, std::shared_ptr<const DefaultMemoryMap> map);

    Area areaAt(std::uint64_t address, bool isData) const override;
    bool hasRegions() const override;
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // Called when the attributes or permissions of these addresses may have changed
    std::function<void(std::uint64_t first, std::uint64_t last)> onChange;
    // Called for each enabled region that ends before it begins, once after each change: by reportEmptyRegions(), or when the unit is next
    // asked for an address.
    std::function<void(std::uint32_t region, std::uint64_t first, std::uint64_t last)> onEmptyRegion;
    void reportEmptyRegions() const;

    std::uint32_t getRegionCount() const { return regionCount; }
    std::uint32_t readSelection() const { return selection; } // PRSELR
    void writeSelection(std::uint64_t value);
    bool wrapsSelection = false; // numbers beyond the last region wrap around; otherwise such a selection is ignored
    bool ignoresRegions = false; // the unit answers as if it were off
    std::uint64_t readEnables() const; // PRENR: a bit for each region
    void writeEnables(std::uint64_t value);
    // PRBAR and PRLAR of a region, as AArch64 has them
    std::uint64_t readBase(std::uint32_t region) const { return region < regionCount ? regions[region].base : 0; }
    void writeBase(std::uint64_t value, std::uint32_t region) { write(&Region::base, value & baseBits, region); }
    std::uint64_t readLimit(std::uint32_t region) const { return region < regionCount ? regions[region].limit : 0; }
    void writeLimit(std::uint64_t value, std::uint32_t region) { write(&Region::limit, value & limitBits, region); }
    // The same for AArch32, whose fields lie one bit lower
    std::uint32_t readBase32(std::uint32_t region) const;
    void writeBase32(std::uint32_t value, std::uint32_t region);
    std::uint32_t readLimit32(std::uint32_t region) const { return static_cast<std::uint32_t>(readLimit(region)) & ~0x30u; }
    void writeLimit32(std::uint32_t value, std::uint32_t region) { writeLimit(value & ~0x30u, region); }

private:
    struct Region {
        std::uint64_t base = 0, limit = 0;

        bool isEnabled() const { return limit & 1; }
        bool isEmpty() const { return first() > last(); }
        std::uint64_t first() const { return base & ~std::uint64_t{63}; }
        std::uint64_t last() const { return limit | 63; }
        bool contains(std::uint64_t address) const { return address >= first() && address <= last(); }
    };
    void write(std::uint64_t Region::*field, std::uint64_t value, std::uint32_t region);
    std::uint64_t getControl() const; // the bits of SCTLR_ELx that matter here
    Area describe(const Region &region) const;
    Area defaultAreaAt(std::uint64_t address, bool isData, vmsa::UniformBlock &block) const;

    const std::uint32_t regionCount;
    const std::uint64_t baseBits, limitBits;
    const vmsa::TranslationRegisters &registers;
    const std::shared_ptr<const DefaultMemoryMap> map;
    std::array<Region, maxRegions> regions;
    std::uint32_t selection = 0;
    mutable bool isChecked = false; // empty regions have been reported since the last change
};
