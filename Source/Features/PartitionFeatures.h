#pragma once

#include "Bus/PartitionLabels.h"

#include <cstdint>

// A core's support for memory system resource partitioning (FEAT_MPAM).
struct PartitionFeatures {
    enum Version : std::uint8_t { None, V1_0, V0_1, V1_1 };
    Version version = None;
    std::uint32_t maxId = 0xFFFF, maxGroup = 0xFF;
    bool hasVirtualIds = false;             // hypervisors can map their guests' partition numbers to real ones
    std::uint32_t lastMapping = 0;          // number of the last mapping register; each maps four numbers
    bool canTrapIdentification = false;
    bool canIgnoreSecurePartitions = false; // MPAM3_EL3.SDEFLT
    bool canForceNonSecure = false, isAlwaysNonSecure = false;
    bool hasAlternativeSpaces = false;
    qx::PartitionLabels labels;
};
