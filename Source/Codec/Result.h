#pragma once

#include <cstdint>
#include <string_view>

namespace Icodec {

// What an encoder says. Warnings come with a word, errors (bits 31-28) without one. Bits 19-16 of a warning are 1 for
// deprecated and 2 for UNPREDICTABLE; the lower halfword gives the reason. See ResultNames.inc for all codes.
using Result = std::uint32_t;

constexpr bool isError(Result result)
{
    return result >> 28;
}

// "*Illegal*EncodeError" for a code without a name.
const char *resultName(Result result);

// For the feature of this name.
Result missingFeatureResult(std::string_view feature);

} // namespace Icodec
