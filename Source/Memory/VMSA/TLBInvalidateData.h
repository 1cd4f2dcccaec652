#pragma once

#include "Memory/VMSA/AttributeConflicts.h"
#include "Memory/VMSA/VMSATLB.h"

// One TLB maintenance operation, decoded, as the cores of a shareability domain pass it on.
struct TLBInvalidateData {
    TLBInvalidateRequest request{};
    bool stage1 = true;
    bool stage2 = false; // the request's addresses are intermediate ones where only this is set
    bool lastLevelOnly = false; // tables stay valid
};

// Hands what one core does to the others.
class BroadcastTlbMaintenance {
public:
    virtual void broadcastTlbInvalidate(const TLBInvalidateData &data) = 0;
    // Also to this one
    virtual void broadcastUse(const AttributeConflicts::Use &use) = 0;
    // Somebody begins or ceases to compare these.
    virtual void comparisonChanged() = 0;

protected:
    ~BroadcastTlbMaintenance() = default;
};
