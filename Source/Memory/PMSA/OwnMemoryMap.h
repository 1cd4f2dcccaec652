#pragma once

#include "Memory/VMSA/ProtectionMap.h"

#include <cstdint>
#include <memory>

struct CoreMemoryConfiguration;
class TightlyCoupledMemories;

// What a protection unit says, but that the memories of the core itself are Normal memory everywhere: the coupled ones where
// they are switched on, and the flash.
class OwnMemoryMap final : public vmsa::ProtectionMap {
public:
    // The coupled memories may come later. Those that a hypervisor finds can be others than its guests do.
    OwnMemoryMap(const ProtectionMap &unit, const std::unique_ptr<TightlyCoupledMemories> &coupled, const CoreMemoryConfiguration &configuration, bool isForHypervisor);

    Area areaAt(std::uint64_t address, bool isData) const override;

private:
    const ProtectionMap &unit;
    const std::unique_ptr<TightlyCoupledMemories> &coupled;
    const CoreMemoryConfiguration &configuration;
    const bool isForHypervisor;
};
