#pragma once

#include <cstdint>

// An instruction, or half of one, on its way from memory to a decoder. It doesn't cross a page.
struct FetchRequest {
    std::uint64_t address = 0;
    std::uint32_t size = 0;            // bytes
    std::uint64_t value = 0;           // what was fetched, little-endian
    bool nonSecure = false;
    bool isGuarded = false;            // for what no translated page holds: see TranslationHolder
    std::uint64_t time = 0;            // that it took, in ticks
};
