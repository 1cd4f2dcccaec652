#pragma once

#include "Cache/AllocationPolicy.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>

namespace cache {

// A set of attributes, with what a cache makes of each access that has them.
struct KnownAttributes : qx::MemoryAttributes {
    KnownAttributes() = default;
    KnownAttributes(const qx::MemoryAttributes &attributes, const AllocationPolicy &policy) : MemoryAttributes(attributes)
    {
        for (std::size_t kind = 0; kind < kinds.size(); ++kind)
            kinds[kind] = qx::lookupAccessClass(static_cast<qx::TransactionKind>(kind), attributes);
        heed(policy);
    }
    void heed(const AllocationPolicy &policy)
    {
        isNormal = policy.isNormal(*this);
        isCacheable = policy.isCacheable(*this);
        isKeptWhenRead = policy.keepsWhatIsRead(*this);
        isKeptWhenWritten = policy.keepsWhatIsWritten(*this);
        isWrittenThrough = policy.isWriteThrough(*this);
    }

    bool isShareable() const
    {
        const std::uint32_t shareability = attributes & ShareabilityMask;
        return shareability == InnerShareable || shareability == OuterShareable;
    }
    qx::TransactionKind classOf(qx::TransactionKind kind) const { return kinds[static_cast<std::size_t>(kind)]; }

    bool isNormal = false, isCacheable = false, isKeptWhenRead = false, isKeptWhenWritten = false, isWrittenThrough = false;
    const KnownAttributes *whenWrittenBack = nullptr; // of a line that was brought with these

private:
    std::array<qx::TransactionKind, static_cast<std::size_t>(qx::TransactionKind::Count)> kinds{};
};

// One copy of each set of attributes that a cache has met, of which there are few: equal ones have the same address.
class AttributeSets {
public:
    explicit AttributeSets(const AllocationPolicy &policy);

    const KnownAttributes &keep(const qx::MemoryAttributes &attributes)
    {
        const std::uint32_t word = attributes.attributes;
        const KnownAttributes *&known = recent[(word >> 10 ^ word >> 1 ^ attributes.masterId << 3) % recent.size()];
        return *known == attributes ? *known : *(known = &find(attributes));
    }
    void policyChanged()
    {
        for (auto &[attributes, known] : all)
            known.heed(policy);
    }
    template <class Visit> void forEach(Visit &&visit) const
    {
        for (const auto &[attributes, known] : all)
            visit(known);
    }

private:
    const KnownAttributes &find(const qx::MemoryAttributes &attributes);

    const AllocationPolicy &policy;
    std::map<qx::MemoryAttributes, KnownAttributes> all;
    std::array<const KnownAttributes *, 32> recent;
};

}
