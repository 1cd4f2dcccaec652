#include "Core/Component/RuntimeSettings.h"

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>

namespace {

const struct Row {
    const char *name;
    std::int64_t (*get)(Core &);
    void (*set)(Core &, std::uint64_t);
} rows[] = {
    {"min_sync_level", [](Core &core) -> std::int64_t { return core.getState().syncLevel.getMinimum(); },
     [](Core &core, std::uint64_t value) { core.getState().syncLevel.setMinimum(static_cast<std::uint32_t>(std::min<std::uint64_t>(value, SyncLevel::EachInstruction))); }},
    {"cpi_mul", [](Core &core) -> std::int64_t { return core.getScheduler().getClock().getCpiMul(); },
     [](Core &core, std::uint64_t value) { core.getScheduler().setCyclesPerInstruction(static_cast<std::int32_t>(value), 0); }},
    {"cpi_div", [](Core &core) -> std::int64_t { return core.getScheduler().getClock().getCpiDiv(); },
     [](Core &core, std::uint64_t value) { core.getScheduler().setCyclesPerInstruction(0, static_cast<std::int32_t>(value)); }},
    {"clock_multiplier", [](Core &core) -> std::int64_t { return core.getScheduler().getClock().getMultiplier(); },
     [](Core &core, std::uint64_t value) { core.getScheduler().getClock().setMultiplier(static_cast<std::uint32_t>(value)); }},
    {"clock_divider", [](Core &core) -> std::int64_t { return core.getScheduler().getClock().getDivisor(); },
     [](Core &core, std::uint64_t value) { core.getScheduler().getClock().setDivisor(static_cast<std::uint32_t>(value)); }},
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

std::optional<std::uint64_t> getRuntimeSetting(Core &core, const std::string &name)
{
    if (const Row *row = find(name))
        return static_cast<std::uint64_t>(row->get(core));
    VMSA *const mmu = core.getState().mmu;
    return mmu ? mmu->getLatency(name) : std::nullopt;
}

bool setRuntimeSetting(Core &core, const std::string &name, std::uint64_t value)
{
    if (const Row *row = find(name))
        return row->set(core, value), true;
    VMSA *const mmu = core.getState().mmu;
    return mmu && mmu->setLatency(name, value);
}
