#include "Registry/UnbuiltUnits.h"

#include <algorithm>
#include <iterator>

static constexpr UnbuiltUnit units[] = {
    {"cpu0.etm-present", "0", "a trace unit comes with a plug-in"},
};

const UnbuiltUnit *findUnbuiltUnit(const std::string &parameter)
{
    const std::size_t dot = parameter.find('.');
    const std::string name = parameter.starts_with("cpu") && dot != std::string::npos ? "cpu0" + parameter.substr(dot) : parameter;
    const auto found = std::ranges::find(units, name, &UnbuiltUnit::parameter);
    return found == std::end(units) ? nullptr : found;
}
