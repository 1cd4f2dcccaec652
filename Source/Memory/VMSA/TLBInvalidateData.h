#pragma once

#include "Memory/VMSA/VMSATLB.h"

// One TLB maintenance operation, decoded, as the cores of a shareability domain pass it on.
struct TLBInvalidateData {
    TLBInvalidateRequest request{};
    bool stage1 = true;
    bool stage2 = false; // if only this is set, the request's addresses are intermediate ones
    bool lastLevelOnly = false; // cached tables stay valid
    bool isForOuter = false; // the outer shareable domain is meant, too
};
