#include "Registry/ParameterGroups.h"

#include <iterator>
#include <stdexcept>
#include <string>

namespace {

#include "Registry/ParameterGroups/Architecture.inc"
#include "Registry/ParameterGroups/Classic.inc"
#include "Registry/ParameterGroups/Cluster.inc"
#include "Registry/ParameterGroups/Core.inc"
#include "Registry/ParameterGroups/Multiprocessor.inc"
#include "Registry/ParameterGroups/RProfile.inc"
#include "Registry/ParameterGroups/Unlisted.inc"
#include "Registry/ParameterGroups/Version9.inc"

// Indexed by ParameterGroupId.
constexpr std::span<const ParameterRow> groups[] = {
    clusterCommon,      l2Cache,        l3MpamPortions,  l3MpamBwAllocation,
    l3MpamMonitors,     multiprocessor, rasAndAborts,    coreArchitecture,
    clusterR,           coreCommon,     multiThread,     threadReset,
    coreAArch64Options, coreR,          clusterRevision, pyxenCluster,
    pyxenInterconnect,  pyxenMinimal,   version9,        classicCluster,
    classicCore,        unlistedCluster, unlistedCore,   coreIdentification,
};

}

std::span<const ParameterRow> getParameterGroup(ParameterGroupId id)
{
    const auto index = static_cast<std::size_t>(id);
    if (index >= std::size(groups))
        throw std::out_of_range("there is no parameter group " + std::to_string(index));
    return groups[index];
}
