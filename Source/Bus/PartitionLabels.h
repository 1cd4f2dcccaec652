#pragma once

#include "Bus/TransactionAttributes.h"

#include <cstdint>
#include <string_view>
#include <vector>

namespace qx {

// Resource partitioning (MPAM): the partition that an access belongs to.
struct MemoryPartition {
    std::uint16_t id = 0;
    std::uint8_t group = 0; // the performance monitoring group
    std::uint8_t space = 0; // bit 0: Non-secure

    // Reads a register's value. A group that is too large becomes 0; a partition that is too large becomes 0 together with its group.
    static MemoryPartition fromRegister(std::uint32_t value, std::uint16_t maxId, std::uint8_t maxGroup);
    std::uint32_t toRegister() const { return id | std::uint32_t{group} << 16; }
};

// Tells the partition of a core's accesses, by exception level.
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
    // Throws std::runtime_error, whose text shows each mistake.
    explicit PartitionLabels(std::string_view assignments);

    void apply(MemoryAttributes &attributes, const MemoryPartition &partition) const;
    // The partition in an access's attributes
    MemoryPartition read(const MemoryAttributes &attributes) const;

private:
    struct Label {
        unsigned target, targetLsb, source, sourceLsb, width;
    };
    std::vector<Label> labels;
};

// Writes a core's partition into the attributes of its accesses, if there is a source.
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
