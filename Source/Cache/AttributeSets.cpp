#include "Cache/AttributeSets.h"

namespace cache {

AttributeSets::AttributeSets(const AllocationPolicy &policy)
    : policy(policy)
{
    recent.fill(&find({}));
}

const KnownAttributes &AttributeSets::find(const qx::MemoryAttributes &attributes)
{
    const auto [place, isNew] = all.try_emplace(attributes, attributes, all.size(), policy);
    if (isNew) {
        qx::MemoryAttributes data = attributes;
        data.attributes = (data.attributes & ~qx::MemoryAttributes::Instruction) | qx::MemoryAttributes::Privileged;
        place->second.whenWrittenBack = &find(data);
    }
    return place->second;
}

}
