#include "Cache/LineStore.h"

#include <algorithm>
#include <bit>

namespace cache {

void LineStore::resize(const Geometry &newGeometry)
{
    geometry = newGeometry;
    log2LineLength = std::bit_width(geometry.lineLength - 1);
    setMask = geometry.sets ? std::bit_ceil(geometry.sets) - 1 : 0;
    lines.assign(std::size_t{geometry.sets} * geometry.ways, {});
    addresses.assign(lines.size(), nothing);
    data.reset(new std::uint8_t[lines.size() * geometry.lineLength]);
}

std::uint32_t LineStore::firstOfSet(SpaceAddress address) const
{
    std::uint32_t set = static_cast<std::uint32_t>(address.address() >> log2LineLength) & setMask;
    if (set >= geometry.sets) // the number of sets isn't a power of two
        set -= geometry.sets;
    return set * geometry.ways;
}

Line *LineStore::find(SpaceAddress address)
{
    if (lines.empty())
        return nullptr;
    const std::uint64_t wanted = address.alignedTo(geometry.lineLength).value();
    const std::uint32_t first = firstOfSet(address);
    for (std::uint32_t index = first; index != first + geometry.ways; ++index)
        if (addresses[index] == wanted)
            return &lines[index];
    return nullptr;
}

Line *LineStore::at(std::uint32_t set, std::uint32_t way)
{
    return set < geometry.sets && way < geometry.ways ? &lines[set * geometry.ways + way] : nullptr;
}

Line &LineStore::chooseVictim(SpaceAddress address, std::uint32_t allowedWays)
{
    const std::uint32_t all = geometry.ways < 32 ? (1u << geometry.ways) - 1 : ~0u;
    const std::uint32_t unlocked = ~lockedWays & all ? ~lockedWays & all : 1;
    const std::uint32_t open = unlocked & allowedWays ? unlocked & allowedWays : unlocked & -unlocked;
    const std::uint32_t first = firstOfSet(address);
    std::uint32_t chosen = selector++ % (open == all ? std::min(geometry.ways, 32u) : std::popcount(open));
    Line *victim = nullptr;
    for (std::uint32_t way = 0; way < geometry.ways; ++way) {
        const bool isCounted = way < 32; // those beyond are only filled
        if (isCounted ? !(open >> way & 1) : allowedWays != ~0u)
            continue;
        if (addresses[first + way] == nothing)
            return lines[first + way];
        if (isCounted && chosen-- == 0)
            victim = &lines[first + way];
    }
    return *victim;
}

}
