#pragma once

#include "Cache/Latencies.h"

#include <string_view>

namespace cp {
class SerializationInterface;
}

namespace cache {

// Finds a latency by the end of its parameter's name, such as "hit_latency". Null when there is none of that name.
std::uint64_t Latencies::*findLatency(std::string_view name);

// Saves or restores all latencies with such a name, since these can change while the platform runs.
void serialize(Latencies &latencies, cp::SerializationInterface &serializer);

}
