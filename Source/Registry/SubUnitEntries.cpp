#include "Registry/SubUnitEntries.h"

const ComponentDescription tlbDescription{"TlbOski", "tlb", "TLB - instruction, data or unified", "Other"}, cacheDescription{"QXCache", "", "QX Cache", "Bus"},
    coupledMemoryDescription{"TCM_Oski", "tcm", "Tightly Coupled Memory", "Other"};
static const ComponentDescription interruptController{"gic_iri", "gic_iri", "GIC IRI internal to cluster", "Peripheral"};

static void addForEachCore(ModelParts &parts, std::uint32_t coreCount, const ComponentDescription &component, const char *name)
{
    for (std::uint32_t core = 0; core < coreCount; ++core)
        parts.push_back({component, "cpu" + std::to_string(core) + "." + name, {}});
}

void addInstructionTlbEntries(ModelParts &parts, std::uint32_t coreCount)
{
    addForEachCore(parts, coreCount, tlbDescription, "itlb");
}

void addUnifiedTlbEntries(ModelParts &parts, std::uint32_t coreCount)
{
    addForEachCore(parts, coreCount, tlbDescription, "utlb");
}

void addDataTlbEntries(ModelParts &parts, std::uint32_t coreCount)
{
    addForEachCore(parts, coreCount, tlbDescription, "dtlb");
}

void addInterruptControllerEntry(ModelParts &parts)
{
    parts.push_back({interruptController, "gic_iri", {}});
}

void addCacheEntries(ModelParts &parts, std::uint32_t coreCount)
{
    for (const char *shared : {"l3_cache", "l2_cache"})
        parts.push_back({cacheDescription, shared, {}});
    for (const char *own : {"l2cache", "l1dcache", "l1icache"})
        addForEachCore(parts, coreCount, cacheDescription, own);
}
