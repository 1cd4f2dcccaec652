#pragma once

#include "Bus/TransactionAttributes.h"

#include <array>
#include <set>

namespace cache {

// One copy of each set of attributes, of which there are few: equal ones have the same address.
class AttributeSets {
public:
    const qx::MemoryAttributes *keep(const qx::MemoryAttributes &attributes)
    {
        const std::uint32_t word = attributes.attributes;
        const qx::MemoryAttributes *&known = recent[(word >> 10 ^ word >> 1 ^ attributes.masterId << 3) % recent.size()];
        if (!known || *known != attributes)
            known = &*all.insert(attributes).first;
        return known;
    }
    template <class Visit> void forEach(Visit &&visit) const
    {
        for (const qx::MemoryAttributes &attributes : all)
            visit(attributes);
    }

private:
    std::set<qx::MemoryAttributes> all;
    std::array<const qx::MemoryAttributes *, 32> recent{};
};

}
