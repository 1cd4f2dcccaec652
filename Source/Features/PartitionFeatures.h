#pragma once

#include "Bus/PartitionLabels.h"

#include <cstdint>

// What a core has of resource partitioning (FEAT_MPAM).
struct PartitionFeatures {
    enum Version : std::uint8_t { None, V1_0, V0_1, V1_1 };
    Version version = None;
    std::uint32_t maxId = 0xFFFF, maxGroup = 0xFF;
    bool hasVirtualIds = false;             // hypervisors give their guests numbers of their own
    std::uint32_t lastMapping = 0;          // of the registers that hold four of them each
    bool canTrapIdentification = false;
    bool canIgnoreSecurePartitions = false; // MPAM3_EL3.SDEFLT
    bool canForceNonSecure = false, isAlwaysNonSecure = false;
    bool hasAlternativeSpaces = false;
    qx::PartitionLabels labels;
};
