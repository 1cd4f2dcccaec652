#pragma once

#include "Bus/PartitionLabels.h"

namespace kq {
class Component;
class ParameterMap;
}

// Where transactions carry partitions, as "output_attributes" says it. Nowhere when the text has mistakes, which are reported.
qx::PartitionLabels readPartitionLabels(const kq::ParameterMap &cluster, bool hasRealms, kq::Component &reporter);
