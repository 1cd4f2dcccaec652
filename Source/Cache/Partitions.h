#pragma once

#include "Bus/PartitionLabels.h"
#include "Framework/SerializationInterface.h"

#include <array>
#include <cstdint>
#include <map>

namespace cache {

class LineStore;

// Cache partitioning (MPAM): which ways each partition may fill, and how many lines it has. Each physical address space has partitions of
// its own.
class Partitions {
public:
    static constexpr std::uint32_t spaces = 4; // 0 Secure, 1 Non-secure, 2 root, 3 realm

    // Bitmaps have as many bits as their space has portions, at most 32. The labels tell which partition an access belongs to.
    Partitions(qx::PartitionLabels labels, const std::array<std::uint32_t, spaces> &portions);

    // Bit n stands for way n. A partition without a bitmap has none of the portions that others claim.
    void setPortions(std::uint32_t space, std::uint32_t id, std::uint32_t bitmap);
    std::uint32_t getPortions(std::uint32_t space, std::uint32_t id) const;
    void resetPortions();
    // The ways that an access may fill
    std::uint32_t waysFor(const qx::MemoryAttributes &attributes) const;

    struct Filter {
        std::uint32_t id = 0, group = 0;
        bool matchesId = false, matchesGroup = false;
    };
    void serialize(cp::SerializationInterface &serializer);

    std::uint32_t countLines(LineStore &lines, std::uint32_t space, const Filter &filter) const;

private:
    struct Space {
        std::uint32_t all = 0, unclaimed = 0;
        std::map<std::uint32_t, std::uint32_t> bitmaps; // by partition
    };

    static void findUnclaimed(Space &space);

    const qx::PartitionLabels labels;
    std::array<Space, spaces> portions;
};

}
