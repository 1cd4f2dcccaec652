#pragma once

#include "Memory/PMSA/PowerOfTwoRegion.h"
#include "Memory/VMSA/MemoryAttributes.h"

#include <cstdint>
#include <vector>

class CoreFeatures;
namespace cp {
class SerializationInterface;
}

// A memory protection unit of an M-profile core: its registers, and what they say about an address. A default map says what
// lies where; regions can say something else. From version 8 on, a region ends anywhere and mustn't overlap another one.
class ProtectionUnitM {
public:
    static constexpr std::uint32_t granule = 32; // at whose multiples regions begin and end

    // What an address is, and who may do what there: Permission bits as for an MMU.
    struct Area {
        enum : std::uint32_t { Background = 0xBB, DefaultMap = 0xDD, Overlap = 0xEE, Nothing = 0xFF }; // in place of a region's number
        bool hasRegion() const { return region < 128; }

        MemoryAttributes attributes;
        std::uint8_t permissions = 0;
        bool isMapped = true; // some region or the default map says something about it
        std::uint32_t region = DefaultMap;
        std::uint32_t sizeLog2 = 0; // of the region or of its part, for trace tools; 0 where it can be any

        bool operator==(const Area &) const = default;
    };

    ProtectionUnitM(const CoreFeatures &features, std::uint32_t regionCount);

    void reset();
    Area areaAt(std::uint32_t address) const;
    bool isEnabled() const;
    // Up to where everything is as at the address: behind it, a region begins or ends.
    std::uint64_t edgeBehind(std::uint64_t address) const;
    // HardFault, NMI or code that masks faults runs: MPU_CTRL may switch the unit off for them.
    void setNegativePriority(bool negative) { negativePriority = negative; }
    // An input signal takes the unit away from software, as of the core's next start.
    void setDisabled(bool disable) { disableInput = disable; }
    void coreStarts() { disabled = disableInput; }
    // What decides at each address, beside the regions; 0 while the unit is off
    std::uint32_t getMode() const { return isEnabled() ? control : 0; }
    // Grows with each change of a register that isn't of a region. Those say something else of some addresses only.
    std::uint32_t getGeneration() const { return generation; }
    struct Range {
        std::uint64_t begin, end;
    };
    // Calls apply(range) for what has changed since the last time.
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
    // These two can be of one of the three regions behind the selected one, in whose group of four they are.
    std::uint32_t readMpuRbar(std::uint32_t alias = 0) const;
    void writeMpuRbar(std::uint32_t value, std::uint32_t alias = 0);
    std::uint32_t readMpuRasrOrRlar(std::uint32_t alias = 0) const;
    void writeMpuRasrOrRlar(std::uint32_t value, std::uint32_t alias = 0);
    std::uint32_t readMpuMair(std::uint32_t index) const { return attributeBytes[index]; }
    void writeMpuMair(std::uint32_t value, std::uint32_t index);

    void serialize(cp::SerializationInterface &serializer);

private:
    // From version 8 on, the attributes have a limit in place of a size.
    using Region = PowerOfTwoRegion;
    using Extent = Region::Extent;

    Extent extentOf(const Region &region) const; // empty unless it is enabled
    void findExtents();
    void write(std::uint32_t Region::*field, std::uint32_t value, std::uint32_t region);
    Area describe(std::uint32_t region, std::uint32_t address) const;
    Area describeVersion8(std::uint32_t region, std::uint32_t address) const;
    // Where a register write or read goes: beyond the last region when there is none.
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
