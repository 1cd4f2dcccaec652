#pragma once

#include <cstdint>
#include <string_view>

namespace Icodec {

// The result of encoding. With a warning there is a word, with an error (bits 31-28) there is none. Bits 19-16 of a warning are 1 for
// deprecated and 2 for UNPREDICTABLE; the lower halfword has the reason. ResultNames.inc has all codes.
using Result = std::uint32_t;

constexpr bool isError(Result result)
{
    return result >> 28;
}

// "*Illegal*EncodeError" if the code has no name.
const char *resultName(Result result);

// The error for a missing feature, by the feature's name.
Result missingFeatureResult(std::string_view feature);

} // namespace Icodec
