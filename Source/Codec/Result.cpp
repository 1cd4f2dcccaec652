#include "Codec/Result.h"

#include <algorithm>
#include <iterator>

namespace Icodec {

namespace {

constexpr struct NamedResult {
    Result code;
    const char *name;
} namedResults[] = {
#include "Codec/ResultNames.inc"
};
static_assert(std::is_sorted(std::begin(namedResults), std::end(namedResults),
                             [](const NamedResult &left, const NamedResult &right) { return left.code < right.code; }));

} // namespace

const char *resultName(Result result)
{
    const NamedResult *found
        = std::lower_bound(std::begin(namedResults), std::end(namedResults), result,
                           [](const NamedResult &named, Result code) { return named.code < code; });
    return found != std::end(namedResults) && found->code == result ? found->name : "*Illegal*EncodeError";
}

Result missingFeatureResult(std::string_view feature)
{
    constexpr std::string_view prefix = "iee_hasxxx_";
    for (const NamedResult &named : namedResults) {
        const std::string_view name = named.name;
        if (name.starts_with(prefix) && name.substr(prefix.size()) == feature)
            return named.code;
    }
    return 0x20000000;
}

} // namespace Icodec
