#pragma once

#include <cstdint>

// What a debugger finds in the private peripheral bus that may see no more than unprivileged code does.
enum class UnprivilegedView : std::uint8_t {
    Refused,
    Open,
    WritesRefused,
    WritesIgnored,
    Hidden, // reads as zero, and ignores writes
};

// By the offset from 0xE0000000.
UnprivilegedView viewOfUnprivilegedDebugger(std::uint32_t offset);
