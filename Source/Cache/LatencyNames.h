#pragma once

#include "Cache/Latencies.h"

#include <string_view>

namespace cp {
class SerializationInterface;
}

namespace cache {

// By the end of its parameter's name: "hit_latency" and so on. Null when there is none of that name.
std::uint64_t Latencies::*findLatency(std::string_view name);

// All that have such a name, which can change while the machine runs
void serialize(Latencies &latencies, cp::SerializationInterface &serializer);

}
