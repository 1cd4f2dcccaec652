#pragma once

#include "Framework/EventSource.h"

// The events that a core's trace source DEBUG_EVENT reports.
inline constexpr kq::EnumName debugEventNames[] = {
    {0, "HaltingDebugState"}, {1, "HitWatchPoint"}, {2, "HitBreakPoint"}, {3, "HitVectorCatch"}, {4, "DBGEN"}, {5, "EDBGREQ"},
    {6, "SPIDEN"}, {7, "NIDEN"}, {8, "PIDEN"}, {9, "PNIDEN"}, {10, "SPNIDEN"}, {11, "PADDRDBG31"}, {12, "DBGSWENABLE"}, {13, "DBGRESTART"},
    {14, "HIDEN"}, {15, "HNIDEN"}, {16, "HitExceptionCatch"}, {17, "RLPIDEN"}, {18, "RTPIDEN"},
};
