#pragma once

#include "Bus/RemapDecisionGroup.h"

#include <optional>
#include <utility>
#include <vector>

namespace qx {

class RemapTransactionIntermediary;

// An access that a bus mapper asks its controller about. The controller answers with the number of a master port and may
// change how the access goes on. The answer holds for the 4 KiB page, if it doesn't say more, until something that it depends on changes.
class RemapRequest {
public:
    RemapRequest(std::uint64_t address, bool isRead, bool transfersNoData, MemoryAttributes &attributes)
        : address(address), isRead(isRead), transfersNoData(transfersNoData), attributes(attributes), targetPage(address)
    {
    }

    const std::uint64_t address;
    const bool isRead;
    const bool transfersNoData; // only asks for direct access

    // --- What the controller may change
    MemoryAttributes &attributes;
    // Whether changed attributes hold as long as the answer does. If not, each access is decided anew, and none is direct.
    bool keepsAttributes = false;
    std::uint64_t targetPage; // where the page lies downstream
    bool noPageTranslation = false; // the answer holds for all addresses, and changes none
    AddressRange sameAnswer; // or for this range, which contains the page, and whose addresses stay the same
    // The answer holds for reads and writes, so that one may grant direct access for the other.
    bool allowDirectAccess = false;
    // How requests to caches change, besides what follows when attributes stop or start being coherent.
    bool onceKindsWhenCoherent = false;
    bool cleanKindsTable = false; // invalidations write back first
    std::optional<Tx_Result> completion; // the access ends here with this result
    // Gets the accesses to this page before they go on. It has to live as long as the mapper.
    RemapTransactionIntermediary *intermediary = nullptr;
    std::uint64_t intermediaryArgument = 0;

    // The answer holds until the group is invalidated.
    void dependOn(RemapDecisionGroup &group) { dependencies.emplace_back(&group, group.token()); }

    std::vector<std::pair<RemapDecisionGroup *, RemapDecisionGroup::Token>> dependencies;
};

} // namespace qx
