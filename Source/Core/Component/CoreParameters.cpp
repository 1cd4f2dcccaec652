#include "Core/Component/CoreParameters.h"

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"

#include <algorithm>

namespace {

const struct Row {
    const char *name;
    std::int64_t (*get)(Core &);
    void (*set)(Core &, std::uint64_t);
} rows[] = {
    {"min_sync_level", [](Core &core) -> std::int64_t { return core.getScheduler().getSyncLevel(); },
     [](Core &core, std::uint64_t value) { core.getScheduler().setSyncLevel(static_cast<std::uint32_t>(std::min<std::uint64_t>(value, 3))); }},
    {"cpi_mul", [](Core &core) -> std::int64_t { return core.getScheduler().getCpiMul(); },
     [](Core &core, std::uint64_t value) { core.getScheduler().setCpiMul(static_cast<std::int32_t>(value)); }},
    {"cpi_div", [](Core &core) -> std::int64_t { return core.getScheduler().getCpiDiv(); },
     [](Core &core, std::uint64_t value) { core.getScheduler().setCpiDiv(static_cast<std::int32_t>(value)); }},
    {"clock_multiplier", [](Core &core) -> std::int64_t { return core.getScheduler().getClockMultiplier(); },
     [](Core &core, std::uint64_t value) { core.getScheduler().setClockMultiplier(static_cast<std::uint32_t>(value)); }},
    {"clock_divider", [](Core &core) -> std::int64_t { return core.getScheduler().getClockDivider(); },
     [](Core &core, std::uint64_t value) { core.getScheduler().setClockDivider(static_cast<std::uint32_t>(value)); }},
    {"Korvex-MaxLatency", [](Core &core) -> std::int64_t { return core.getState().getMaxLatency(); },
     [](Core &core, std::uint64_t value) { core.getState().setMaxLatency(static_cast<std::uint32_t>(value)); }},
    {"Korvex-TicksPerCall", [](Core &core) { return static_cast<std::int64_t>(core.getScheduler().getTicksPerCall()); },
     [](Core &core, std::uint64_t value) { core.getScheduler().setTicksPerCall(value); }},
};

const Row *find(const std::string &name)
{
    const auto found = std::ranges::find(rows, name, &Row::name);
    return found == std::end(rows) ? nullptr : found;
}

} // namespace

CoreParameters::CoreParameters(Core &core, std::span<const ParameterRow> descriptions, const kq::ParameterMap &initValues,
                               kq::Port &debugPort, kq::Component &owner)
    : ComponentRuntimeParameters(descriptions, initValues, debugPort, owner)
    , core(core)
{
}

bool CoreParameters::getRuntimeValue(const std::string &name, std::int64_t &number, std::string &)
{
    const Row *row = find(name);
    if (row)
        number = row->get(core);
    return row;
}

bool CoreParameters::set(Core &core, const std::string &name, std::uint64_t value)
{
    const Row *row = find(name);
    if (row)
        row->set(core, value);
    return row;
}

bool CoreParameters::setRuntimeValue(const std::string &name, std::int64_t number, const std::string &)
{
    return set(core, name, static_cast<std::uint64_t>(number));
}
