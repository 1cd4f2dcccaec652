#pragma once

#include "Memory/PMSA/PowerOfTwoRegion.h"
#include "Memory/VMSA/MemoryAttributes.h"

#include <cstdint>
#include <vector>

class CoreFeatures;
namespace cp {
class SerializationInterface;
}

// A memory protection unit of an M-profile core: its registers, and what they say about an address. A default map has attributes for all
// addresses, which regions replace. From version 8 on, a region can have any size, and mustn't overlap another one.
class ProtectionUnitM {
public:
    static constexpr std::uint32_t granule = 32; // regions begin and end at its multiples

    // The attributes and permissions of an address. Permissions have the bits that are used for an MMU.
    struct Area {
        enum : std::uint32_t { Background = 0xBB, DefaultMap = 0xDD, Overlap = 0xEE, Nothing = 0xFF }; // stand for a region's number if there is none
        bool hasRegion() const { return region < 128; }

        MemoryAttributes attributes;
        std::uint8_t permissions = 0;
        bool isMapped = true; // a region or the default map has the address
        std::uint32_t region = DefaultMap;
        std::uint32_t sizeLog2 = 0; // size of the region, or of its part, for trace tools; 0 if it isn't a power of two

        bool operator==(const Area &) const = default;
    };

    ProtectionUnitM(const CoreFeatures &features, std::uint32_t regionCount);

    void reset();
    Area areaAt(std::uint32_t address) const;
    bool isEnabled() const;
    // The next address at which a region begins or ends. Within a page, areaAt() gives the same up to there.
    std::uint64_t edgeBehind(std::uint64_t address) const;
    // Whether HardFault, NMI or code that masks faults runs. MPU_CTRL can switch the unit off for these.
    void setNegativePriority(bool negative) { negativePriority = negative; }
    // An input signal disables the unit, so that software can't use it. Takes effect when the core next starts.
    void setDisabled(bool disable) { disableInput = disable; }
    void coreStarts() { disabled = disableInput; }
    // Everything but the regions that decides about accesses; 0 while the unit is off
    std::uint32_t getMode() const { return isEnabled() ? control : 0; }
    // Grows when a register changes that may concern all addresses, unlike those of a region.
    std::uint32_t getGeneration() const { return generation; }
    struct Range {
        std::uint64_t begin, end;
    };
    // Calls apply(range) for all addresses whose regions have changed since the last call.
    template <class Apply> void takeChanges(Apply &&apply)
    {
        for (const Range &range : changes)
            apply(range);
        changes.clear();
    }

    std::uint32_t readMpuType() const { return disabled ? 0 : static_cast<std::uint32_t>(regions.size()) << 8; }
    std::uint32_t readMpuCtrl() const { return control; }
    void writeMpuCtrl(std::uint32_t value);
    std::uint32_t readMpuRnr() const { return regionNumber; }
    void writeMpuRnr(std::uint32_t value);
    // alias: 0 for the selected region, 1 to 3 for another one in the same group of four.
    std::uint32_t readMpuRbar(std::uint32_t alias = 0) const;
    void writeMpuRbar(std::uint32_t value, std::uint32_t alias = 0);
    std::uint32_t readMpuRasrOrRlar(std::uint32_t alias = 0) const;
    void writeMpuRasrOrRlar(std::uint32_t value, std::uint32_t alias = 0);
    std::uint32_t readMpuMair(std::uint32_t index) const { return attributeBytes[index]; }
    void writeMpuMair(std::uint32_t value, std::uint32_t index);

    void serialize(cp::SerializationInterface &serializer);

private:
    // From version 8 on, "attributes" has the region's limit in place of its size.
    using Region = PowerOfTwoRegion;
    using Extent = Region::Extent;

    Extent extentOf(const Region &region) const; // empty if the region isn't enabled
    void findExtents();
    void write(std::uint32_t Region::*field, std::uint32_t value, std::uint32_t region);
    Area describe(std::uint32_t region, std::uint32_t address) const;
    Area describeVersion8(std::uint32_t region, std::uint32_t address) const;
    // The region whose registers are accessed. The number can be beyond the last region.
    std::uint32_t select(std::uint32_t alias) const;

    const CoreFeatures &features;
    const bool hasLimits; // version 8
    std::vector<Region> regions;
    std::vector<Extent> extents; // of the regions
    std::uint32_t control = 0;
    std::uint32_t regionNumber = 0;
    std::uint32_t attributeBytes[2] = {}; // MPU_MAIR0 and MPU_MAIR1
    bool negativePriority = false;
    bool disabled = false, disableInput = false;
    std::uint32_t generation = 0;
    std::vector<Range> changes;
};
