/*
 * Ties parameter names to members of Latencies in one table, which serves both the search by name
 * and saving.
 */
#include "Cache/LatencyNames.h"

#include "Framework/SerializationInterface.h"

namespace cache {

static constexpr struct {
    const char *name;
    std::uint64_t Latencies::*latency;
} names[] = {
    {"hit_latency", &Latencies::hit},
    {"miss_latency", &Latencies::miss},
    {"read_latency", &Latencies::readPerByte},
    {"read_access_latency", &Latencies::readPerAccess},
    {"write_latency", &Latencies::writePerByte},
    {"write_access_latency", &Latencies::writePerAccess},
    {"snoop_issue_latency", &Latencies::snoop},
    {"snoop_data_transfer_latency", &Latencies::snoopedDataPerByte},
    {"maintenance_latency", &Latencies::maintenance},
};

// Needs an exact match; the bus widths have no row, so they are neither found nor saved.
std::uint64_t Latencies::*findLatency(std::string_view name)
{
    for (const auto &row : names)
        if (row.name == name)
            return row.latency;
    return nullptr;
}

void serialize(Latencies &latencies, cp::SerializationInterface &serializer)
{
    // The names also label the saved fields, so renaming a row affects restoring.
    for (const auto &row : names)
        serializer.field(row.name, &(latencies.*row.latency));
}

}
