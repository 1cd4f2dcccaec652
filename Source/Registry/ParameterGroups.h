#pragma once

#include "Registry/ParameterRow.h"

#include <span>

// The parameters of the 64-bit clusters come in groups; each group belongs to one level of a model.
enum class ParameterGroupId {
    ClusterCommon,
    L2Cache,
    L3MpamPortions,
    L3MpamBwAllocation,
    L3MpamMonitors,
    Multiprocessor,
    RasAndAborts,
    CoreArchitecture,
    ClusterR,
    CoreCommon,
    MultiThread,
    ThreadReset,
    CoreAArch64Options,
    CoreR,
    ClusterRevision,
    PyxenCluster,
    PyxenInterconnect,
    PyxenMinimal,
    Version9,
    ClassicCluster,
    ClassicCore,
    // Offered by no model
    UnlistedCluster,
    UnlistedCore,
    CoreIdentification,
};

// Throws std::out_of_range for a number that is no group.
std::span<const ParameterRow> getParameterGroup(ParameterGroupId id);
