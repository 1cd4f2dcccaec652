#include "Registry/SubUnitEntries.h"

static constexpr ComponentDescription tlb{"TlbOski", "tlb", "TLB - instruction, data or unified", "Other"};
static constexpr ComponentDescription cache{"QXCache", "", "QX Cache", "Bus"};

static void addForEachCore(TargetInfoEntries &entries, std::uint32_t coreCount, const ComponentDescription &component, const char *name)
{
    for (std::uint32_t core = 0; core < coreCount; ++core)
        entries.push_back(std::make_unique<TargetInfoEntry>(component, "cpu" + std::to_string(core) + "." + name));
}

void addInstructionTlbEntries(TargetInfoEntries &entries, std::uint32_t coreCount)
{
    addForEachCore(entries, coreCount, tlb, "itlb");
}

void addDataTlbEntries(TargetInfoEntries &entries, std::uint32_t coreCount)
{
    addForEachCore(entries, coreCount, tlb, "dtlb");
}

void addCacheEntries(TargetInfoEntries &entries, std::uint32_t coreCount)
{
    for (const char *shared : {"l3_cache", "l2_cache"})
        entries.push_back(std::make_unique<TargetInfoEntry>(cache, shared));
    for (const char *own : {"l2cache", "l1dcache", "l1icache"})
        addForEachCore(entries, coreCount, cache, own);
}
