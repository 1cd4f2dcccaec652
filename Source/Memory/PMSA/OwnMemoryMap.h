#pragma once

#include "Memory/VMSA/ProtectionMap.h"

#include <cstdint>
#include <memory>

struct CoreMemoryConfiguration;
class TightlyCoupledMemories;

// What a protection unit says of addresses, except that memories of the core itself are always Normal memory: tightly coupled ones that are
// enabled, and the flash.
class OwnMemoryMap final : public vmsa::ProtectionMap {
public:
    // The coupled memories may be made later. A hypervisor can have others enabled than its guests.
    OwnMemoryMap(const ProtectionMap &unit, const std::unique_ptr<TightlyCoupledMemories> &coupled, const CoreMemoryConfiguration &configuration, bool isForHypervisor);

    Area areaAt(std::uint64_t address, bool isData) const override;
    bool hasRegions() const override { return unit.hasRegions(); }

private:
    const ProtectionMap &unit;
    const std::unique_ptr<TightlyCoupledMemories> &coupled;
    const CoreMemoryConfiguration &configuration;
    const bool isForHypervisor;
};
