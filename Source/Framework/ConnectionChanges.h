#pragma once

#include <atomic>
#include <cstdint>

namespace kq {

// Grows whenever directed connectors are connected, disconnected or given something to call, anywhere in the process. Who remembers what it
// has found through its ports looks again then.
inline std::atomic<std::uint64_t> connectionChanges = 0;

}
