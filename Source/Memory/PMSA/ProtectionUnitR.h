#pragma once

#include "Memory/PMSA/PowerOfTwoRegion.h"
#include "Memory/VMSA/ProtectionMap.h"

#include <cstdint>
#include <functional>
#include <vector>

namespace cp {
class SerializationInterface;
}
namespace vmsa {
class TranslationRegisters;
}

// The memory protection unit of a 32-bit R-profile core. SCTLR enables it, and decides whether privileged software can use the default map
// where there is no region.
class ProtectionUnitR final : public vmsa::ProtectionMap {
public:
    // SCTLR comes from "registers". If the smallest region has 256 bytes, smaller ones that software asks for are enlarged to that.
    ProtectionUnitR(std::uint32_t regionCount, std::uint32_t smallestRegion, const vmsa::TranslationRegisters &registers);

    Area areaAt(std::uint64_t address, bool isData) const override;
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // Called when the attributes or permissions of these addresses may have changed
    std::function<void(std::uint64_t first, std::uint64_t last)> onChange;

    std::uint32_t readType() const { return regionCount << 8; } // MPUIR
    std::uint32_t readNumber() const { return number; }         // RGNR
    void writeNumber(std::uint32_t value) { number = value & (regions.size() - 1); }
    // DRBAR, DRSR and DRACR, of the selected region
    std::uint32_t readBase() const { return regions[number].base; }
    void writeBase(std::uint32_t value) { change(&PowerOfTwoRegion::base, ~0u, value & ~(smallestRegion - 1)); }
    std::uint32_t readSize() const { return regions[number].attributes & 0xFFFF; }
    void writeSize(std::uint32_t value) { change(&PowerOfTwoRegion::attributes, 0xFFFF, value & 0xFF3F); }
    std::uint32_t readAccess() const { return regions[number].attributes >> 16; }
    void writeAccess(std::uint32_t value) { change(&PowerOfTwoRegion::attributes, 0xFFFF0000, (value & 0x173F) << 16); }

private:
    void change(std::uint32_t PowerOfTwoRegion::*field, std::uint32_t mask, std::uint32_t value); // of the selected region
    PowerOfTwoRegion::Extent extentOf(PowerOfTwoRegion region) const;
    Area defaultAreaAt(std::uint32_t address, bool isData) const;

    const vmsa::TranslationRegisters &registers;
    const std::uint32_t regionCount, smallestRegion;
    std::vector<PowerOfTwoRegion> regions; // as many as a number can select; those from regionCount on keep what is written, but protect nothing
    std::uint32_t number = 0;
};
