#include "Registry/ParameterGroups.h"

#include "Registry/ParameterRow.h"

#include <span>
#include <stdexcept>

namespace {

#include "Registry/ParameterGroups/Architecture.inc"
#include "Registry/ParameterGroups/Cluster.inc"
#include "Registry/ParameterGroups/Core.inc"
#include "Registry/ParameterGroups/Multiprocessor.inc"
#include "Registry/ParameterGroups/RProfile.inc"
#include "Registry/ParameterGroups/Unlisted.inc"
#include "Registry/ParameterGroups/Version9.inc"

// By ParameterGroupId.
constexpr std::span<const ParameterRow> groups[] = {
    clusterCommon,      l2Cache,        l3MpamPortions,  l3MpamBwAllocation,
    l3MpamMonitors,     multiprocessor, rasAndAborts,    coreArchitecture,
    clusterR,           coreCommon,     multiThread,     threadReset,
    coreAArch64Options, coreR,          clusterRevision, pyxenCluster,
    pyxenInterconnect,  pyxenMinimal,   version9,        unlistedCluster,
    unlistedCore,       coreIdentification,
};

std::vector<std::vector<OskiParameter>> makeGroups()
{
    std::vector<std::vector<OskiParameter>> lists;
    for (const auto rows : groups) {
        auto &list = lists.emplace_back();
        list.reserve(rows.size());
        for (const ParameterRow &row : rows)
            list.push_back(makeParameter(row));
    }
    return lists;
}

} // namespace

const std::vector<OskiParameter> &getParameterGroup(ParameterGroupId id)
{
    static const std::vector<std::vector<OskiParameter>> lists = makeGroups();
    return lists.at(static_cast<std::size_t>(id));
}
