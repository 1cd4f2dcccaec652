#pragma once

#include "Registry/ParameterRow.h"

#include <span>

// The parameters of 64-bit clusters are divided into groups. Each group belongs to one kind of part: the cluster, a core or a thread.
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
    // These aren't offered by any model
    UnlistedCluster,
    UnlistedCore,
    CoreIdentification,
};

// Throws std::out_of_range if there is no such group.
std::span<const ParameterRow> getParameterGroup(ParameterGroupId id);
