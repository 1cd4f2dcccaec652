#pragma once

#include <cstddef>
#include <cstdint>

namespace zorvane {

enum class ParameterType : std::uint32_t { None = 0, String = 1, Bool = 2, Integer = 3 };

// A parameter's description as the debug interface passes it: the layout is fixed. Models keep a ParameterRow and make
// the record when a host asks for it.
struct OskiParameterInfo_t {
    static constexpr std::size_t textSize = 1024; // with the terminating zero

    std::uint32_t id = 0; // position in its list
    char name[textSize] = {};
    ParameterType dataType = ParameterType::None; // None marks the empty record behind the last
    char description[textSize] = {};
    std::uint32_t isRunTime = 0; // can be changed while the model runs
    std::uint32_t reserved = 0;
    std::int64_t minimum = 0;
    std::int64_t maximum = 0;
    std::int64_t defaultValue = 0;
    char defaultString[textSize] = {};
};
static_assert(sizeof(OskiParameterInfo_t) == 3112);

// Fills a fixed text field; a longer text is cut. Null counts as empty.
void copyText(char (&field)[OskiParameterInfo_t::textSize], const char *text);

} // namespace zorvane
