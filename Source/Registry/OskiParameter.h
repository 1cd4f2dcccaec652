#pragma once

#include <cstddef>
#include <cstdint>

namespace zorvane {

enum class ParameterType : std::uint32_t { None = 0, String = 1, Bool = 2, Integer = 3 };

// The description of a parameter in the debug interface, with a fixed layout. Models only store ParameterRow, and make this record when a
// host asks for it.
struct OskiParameterInfo_t {
    static constexpr std::size_t textSize = 1024; // includes the terminating zero

    std::uint32_t id = 0; // position in its list
    char name[textSize] = {};
    ParameterType dataType = ParameterType::None; // None marks the empty record after the last
    char description[textSize] = {};
    std::uint32_t isRunTime = 0; // can be changed while the model runs
    std::uint32_t reserved = 0;
    std::int64_t minimum = 0;
    std::int64_t maximum = 0;
    std::int64_t defaultValue = 0;
    char defaultString[textSize] = {};
};
static_assert(sizeof(OskiParameterInfo_t) == 3112);

// Copies a text to a field of fixed size. Longer texts are cut; null becomes an empty text.
void copyText(char (&field)[OskiParameterInfo_t::textSize], const char *text);

} // namespace zorvane
