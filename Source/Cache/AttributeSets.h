#pragma once

#include "Cache/AllocationPolicy.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <map>

namespace cache {

// A set of attributes, with what a cache makes of each access that has them.
struct KnownAttributes : qx::MemoryAttributes {
    KnownAttributes() = default;
    KnownAttributes(const qx::MemoryAttributes &attributes, std::size_t number, const AllocationPolicy &policy)
        : MemoryAttributes(attributes)
        , number(static_cast<std::uint16_t>(std::min<std::size_t>(number, lastNumber)))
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
        isUsual = isNormal && isKeptWhenRead && isKeptWhenWritten && !isWrittenThrough && isShareable();
    }

    bool isShareable() const
    {
        const std::uint32_t shareability = attributes & ShareabilityMask;
        return shareability == InnerShareable || shareability == OuterShareable;
    }
    qx::TransactionKind classOf(qx::TransactionKind kind) const { return kinds[static_cast<std::size_t>(kind)]; }

    bool isNormal = false, isCacheable = false, isKeptWhenRead = false, isKeptWhenWritten = false, isWrittenThrough = false;
    bool isUsual = false; // kept by all caches, whoever reads or writes, and shared between them
    static constexpr std::uint16_t lastNumber = 0xFFFF; // shared by all sets that come later
    std::uint16_t number = 0; // in the order in which the cache has met them
    const KnownAttributes *whenWrittenBack = nullptr; // the attributes for writing back a line that was read with these

private:
    std::array<qx::TransactionKind, static_cast<std::size_t>(qx::TransactionKind::Count)> kinds{};
};

// One copy of each set of attributes that a cache has met, of which there are few: equal ones have the same address.
class AttributeSets {
public:
    explicit AttributeSets(const AllocationPolicy &policy);

    const KnownAttributes &keep(const qx::MemoryAttributes &attributes)
    {
        constexpr std::uint32_t spread = 0x9E3779B1;
        const KnownAttributes *&known = recent[(attributes.attributes ^ attributes.masterId << 5) * spread >> (32 - log2Recent)];
        return *known == attributes ? *known : *(known = &find(attributes));
    }
    void policyChanged()
    {
        for (auto &[attributes, known] : all)
            known.heed(policy);
    }

private:
    const KnownAttributes &find(const qx::MemoryAttributes &attributes);

    static constexpr unsigned log2Recent = 6;

    const AllocationPolicy &policy;
    std::map<qx::MemoryAttributes, KnownAttributes> all;
    std::array<const KnownAttributes *, std::size_t{1} << log2Recent> recent;
};

}
