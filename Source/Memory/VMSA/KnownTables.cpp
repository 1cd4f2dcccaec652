#include "Memory/VMSA/KnownTables.h"

#include <algorithm>

namespace vmsa {

KnownTables::Way &KnownTables::wayTo(const Start &start, std::uint64_t address)
{
    constexpr unsigned smallestRegionLog2 = 21, pageLog2 = 12;
    return ways[(address >> smallestRegionLog2 ^ start.table >> pageLog2) % ways.size()];
}

LastTable KnownTables::find(const Start &start, std::uint64_t address)
{
    const Way &way = wayTo(start, address);
    const auto end = way.steps.begin() + static_cast<std::ptrdiff_t>(way.count);
    if (!way.count || way.region != address >> way.table.regionSizeLog2 || way.start != start || !std::all_of(way.steps.begin(), end, [](const WalkStep &step) { return step.isUnchanged(); }))
        return {};
    steps.assign(way.steps.begin(), end);
    return way.table;
}

void KnownTables::add(const Start &start, std::uint64_t address, const LastTable &table, std::size_t count)
{
    if (isWayLost)
        return;
    Way &way = wayTo(start, address);
    way = {start, address >> table.regionSizeLog2, table, count, {}};
    std::copy_n(steps.begin(), count, way.steps.begin());
}

} // namespace vmsa
