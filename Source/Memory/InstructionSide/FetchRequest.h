#pragma once

#include <cstdint>

namespace qx {
class MemoryMapping;
}

// An instruction, or half of one, that is fetched from memory for a decoder. It doesn't cross a page.
struct FetchRequest {
    std::uint64_t address = 0;
    std::uint32_t size = 0;            // in bytes
    std::uint64_t value = 0;           // what was fetched, little-endian
    bool nonSecure = false;
    bool isGuarded = false;            // only set if the instruction isn't from a translated page: see TranslationHolder
    std::uint64_t time = 0;            // how long the fetch took, in ticks
    qx::MemoryMapping *refusal = nullptr; // set if the address was just translated in vain: the fetch then faults without another attempt
};
