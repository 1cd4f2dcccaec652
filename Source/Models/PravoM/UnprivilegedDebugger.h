#pragma once

#include <cstdint>

// How a debugger that has no more rights than unprivileged code sees registers on the private peripheral bus.
enum class UnprivilegedView : std::uint8_t {
    Refused,
    Open,
    WritesRefused,
    WritesIgnored,
    Hidden, // reads as zero, and ignores writes
};

// The offset counts from 0xE0000000.
UnprivilegedView viewOfUnprivilegedDebugger(std::uint32_t offset);
