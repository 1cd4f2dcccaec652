#include "Registry/UnbuiltUnits.h"

#include <algorithm>
#include <iterator>

static constexpr UnbuiltUnit units[] = {
    {"cpu0.etm-present", "0", "a trace unit comes with a plug-in"},
};

static constexpr std::string_view withoutEffect[] = {
    "stage1_tlb_size",                    // the TLB of both stages has all that one for the first alone could have
    "memory.l2_cache.is_inner_shareable", // caches of a cluster are coherent with each other in any case
    "stage1_walkcache_size",              // Lefto walks no tables
    "stage2_walkcache_size",
    // For registers that only some products have
    "CPUCFR",
    "cpuselr_el3_sync_immediate",
};

const UnbuiltUnit *findUnbuiltUnit(const std::string &parameter)
{
    const std::size_t dot = parameter.find('.');
    const std::string name = parameter.starts_with("cpu") && dot != std::string::npos ? "cpu0" + parameter.substr(dot) : parameter;
    const auto found = std::ranges::find(units, name, &UnbuiltUnit::parameter);
    return found == std::end(units) ? nullptr : found;
}

static constexpr std::string_view withoutEffectOnRealTimeCores[] = {
    "memory.scu_present",             // caches are coherent without a unit for it, too
    "bus_protection_enable_at_reset", // nothing disturbs what passes a bus
    // Coupled memories answer at once.
    "tcm.a.wait", "tcm.b.wait", "tcm.c.wait", "itcm_wait", "dtcm_wait",
    "tcm.a.stretch_clk", "tcm.b.stretch_clk", "tcm.c.stretch_clk", "itcm_stretch_clk", "dtcm_stretch_clk",
};

bool isWithoutEffect(std::string_view parameter)
{
    if (parameter.starts_with("cpu") && parameter.find('.') != parameter.npos)
        parameter.remove_prefix(parameter.find('.') + 1);
    return std::ranges::find(withoutEffect, parameter) != std::end(withoutEffect)
        || std::ranges::find(withoutEffectOnRealTimeCores, parameter) != std::end(withoutEffectOnRealTimeCores);
}
