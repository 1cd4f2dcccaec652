#pragma once

#include "Bus/PartitionLabels.h"

namespace kq {
class Component;
class ParameterMap;
}

// The attribute bits in which transactions carry partition numbers, from the parameter "output_attributes". None when its text has
// mistakes, which are reported.
qx::PartitionLabels readPartitionLabels(const kq::ParameterMap &cluster, bool hasRealms, kq::Component &reporter);
