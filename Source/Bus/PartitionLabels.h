#pragma once

#include "Bus/TransactionAttributes.h"

#include <cstdint>
#include <string_view>
#include <vector>

namespace qx {

// Resource partitioning (MPAM): whom an access counts for.
struct MemoryPartition {
    std::uint16_t id = 0;
    std::uint8_t group = 0; // for monitors
    std::uint8_t space = 0; // its lowest bit: Non-secure

    // As software writes them: too large a number is 0, and one of a partition takes the group with it.
    static MemoryPartition fromRegister(std::uint32_t value, std::uint16_t maxId, std::uint8_t maxGroup);
    std::uint32_t toRegister() const { return id | std::uint32_t{group} << 16; }
};

// Who knows whom the accesses of a core count for, by exception level.
class PartitionSource {
public:
    virtual MemoryPartition partitionOf(unsigned level, bool isData) const = 0;

protected:
    ~PartitionSource() = default;
};

// Transactions have no place for a partition. A parameter says which bits of other attributes carry it:
//     ExtendedID[62:55]=MPAM_PMG, ExtendedID[54:39]=MPAM_PARTID, ExtendedID[38]=MPAM_NS
class PartitionLabels {
public:
    PartitionLabels() = default;
    // Throws std::runtime_error, which shows the mistake.
    explicit PartitionLabels(std::string_view assignments);

    void apply(MemoryAttributes &attributes, const MemoryPartition &partition) const;
    // Whom they say that an access counts for
    MemoryPartition read(const MemoryAttributes &attributes) const;

private:
    struct Label {
        unsigned target, targetLsb, source, sourceLsb, width;
    };
    std::vector<Label> labels;
};

// Puts them on the accesses of a core, once somebody knows its partitions.
struct PartitionLabeller {
    const PartitionSource *source = nullptr;
    const PartitionLabels *labels = nullptr;

    void label(MemoryAttributes &attributes, unsigned level, bool isData) const
    {
        if (source)
            labels->apply(attributes, source->partitionOf(level, isData));
    }
};

}
