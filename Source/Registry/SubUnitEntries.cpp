#include "Registry/SubUnitEntries.h"

static const ComponentDescription tlb{"TlbOski", "tlb", "TLB - instruction, data or unified", "Other"};
static const ComponentDescription cache{"QXCache", "", "QX Cache", "Bus"};

static const ComponentDescription interruptController{"gic_iri", "gic_iri", "GIC IRI internal to cluster", "Peripheral"};

static void addForEachCore(ModelParts &parts, std::uint32_t coreCount, const ComponentDescription &component, const char *name)
{
    for (std::uint32_t core = 0; core < coreCount; ++core)
        parts.push_back({component, "cpu" + std::to_string(core) + "." + name, {}});
}

void addInstructionTlbEntries(ModelParts &parts, std::uint32_t coreCount)
{
    addForEachCore(parts, coreCount, tlb, "itlb");
}

void addUnifiedTlbEntries(ModelParts &parts, std::uint32_t coreCount)
{
    addForEachCore(parts, coreCount, tlb, "utlb");
}

void addDataTlbEntries(ModelParts &parts, std::uint32_t coreCount)
{
    addForEachCore(parts, coreCount, tlb, "dtlb");
}

void addInterruptControllerEntry(ModelParts &parts)
{
    parts.push_back({interruptController, "gic_iri", {}});
}

void addCacheEntries(ModelParts &parts, std::uint32_t coreCount)
{
    for (const char *shared : {"l3_cache", "l2_cache"})
        parts.push_back({cache, shared, {}});
    for (const char *own : {"l2cache", "l1dcache", "l1icache"})
        addForEachCore(parts, coreCount, cache, own);
}
