#include "Registry/UnbuiltUnits.h"

#include "Framework/ParameterMap.h"

#include <algorithm>
#include <iterator>

static constexpr UnbuiltUnit units[] = {
    {"has_debug_rom", "0", "there is no debug ROM yet"},
    {"error_record_feature_register", "", "there are no error records yet"},
    {"has_statistical_profiling", "0", "there is no profiling unit yet"},
    {"has_tme", "0", "there is no transactional memory yet"},
    {"has_trbe", "0", "there is no trace buffer yet"},
    {"has_brbe", "0", "there are no branch records yet"},
    {"has_rme", "0", "there is no granule protection yet"},
    {"cpu0.etm-present", "0", "there is no trace unit yet"},
    {"cpu0.crypto_aes", "0", "there is no plug-in for cryptographic instructions yet"},
    {"cpu0.crypto_sha1", "0", "there is no plug-in for cryptographic instructions yet"},
    {"cpu0.crypto_sha256", "0", "there is no plug-in for cryptographic instructions yet"},
};

const UnbuiltUnit *findUnbuiltUnit(const std::string &parameter)
{
    const std::size_t dot = parameter.find('.');
    const std::string name = parameter.starts_with("cpu") && dot != std::string::npos ? "cpu0" + parameter.substr(dot) : parameter;
    const auto found = std::ranges::find(units, name, &UnbuiltUnit::parameter);
    return found == std::end(units) ? nullptr : found;
}

void withoutUnbuiltUnits(kq::ParameterMap &parameters, std::uint32_t coreCount)
{
    const std::string firstCore = "cpu0.";
    for (const UnbuiltUnit &unit : units) {
        const std::string name = unit.parameter;
        if (!name.starts_with(firstCore)) {
            parameters.set(name, unit.value);
            continue;
        }
        for (std::uint32_t core = 0; core < coreCount; ++core)
            parameters.set("cpu" + std::to_string(core) + "." + name.substr(firstCore.size()), unit.value);
    }
}
