#pragma once

#include "Cache/Latencies.h"

#include <string_view>

namespace cache {

// By the end of its parameter's name: "hit_latency" and so on. Null when there is none of that name.
std::uint64_t Latencies::*findLatency(std::string_view name);

}
