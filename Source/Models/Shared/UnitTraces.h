#pragma once

#include "Framework/TraceSource.h"
#include "Models/ClusterUnit.h"

#include <cstdint>

class Cluster;

// What the shared unit of the second generation tells trace tools of its registers, its utility bus and its peripheral port.
class UnitTraces final : public ClusterUnit {
public:
    explicit UnitTraces(Cluster &cluster);

    using Name = trace_fixed_length_string<64>;
    trace_source_t<bool, std::uint32_t, std::uint64_t, std::uint64_t> peripheralRange;
    trace_source_t<bool> inversion;
    trace_source_t<Name, std::uint32_t, bool, std::uint64_t> registerRead;
    trace_source_t<Name, std::uint32_t, std::uint64_t, bool, std::uint64_t> registerWritten;
    trace_source_t<Name> writeIgnored;
    trace_source_t<std::uint64_t, bool, trace_fixed_length_string<128>> utilityRefused;
    trace_source_t<std::uint64_t, bool, bool, trace_fixed_length_string<32>, bool, std::uint32_t> utilityAccess;
};
