#include "Memory/PMSA/OwnMemoryMap.h"

#include "Features/CoreMemoryConfiguration.h"
#include "Memory/PMSA/TightlyCoupledMemories.h"

OwnMemoryMap::OwnMemoryMap(const ProtectionMap &unit, const std::unique_ptr<TightlyCoupledMemories> &coupled, const CoreMemoryConfiguration &configuration, bool isForHypervisor)
    : unit(unit)
    , coupled(coupled)
    , configuration(configuration)
    , isForHypervisor(isForHypervisor)
{
}

vmsa::ProtectionMap::Area OwnMemoryMap::areaAt(std::uint64_t address, bool isData) const
{
    Area area = unit.areaAt(address, isData);
    vmsa::UniformBlock block(address, area.sizeLog2);
    const auto contains = [&](std::uint64_t base, std::uint64_t size) {
        if (size == 0)
            return false;
        block.endAt(base);
        block.endAt(base + size);
        return address - base < size;
    };
    if (contains(configuration.flash.base, configuration.flash.size) && !area.attributes.isNormal())
        area.attributes = MemoryAttributes::normal(MemoryAttributes::NonCacheable, area.attributes.shareability);
    for (std::size_t memory = 0; coupled && memory < coupled->count(); ++memory) {
        const TightlyCoupledMemories::Window &window = coupled->getWindow(memory);
        const bool isEnabled = isForHypervisor ? window.isEnabledForHypervisor : window.isEnabled;
        if (!isEnabled || !contains(window.base, coupled->getSize(memory)))
            continue;
        area.attributes = MemoryAttributes::normal(MemoryAttributes::NonCacheable, MemoryAttributes::NonShareable);
        area.keepsShareability = true;
    }
    area.sizeLog2 = block.getSizeLog2();
    return area;
}
