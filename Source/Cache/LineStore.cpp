#include "Cache/LineStore.h"

#include <algorithm>
#include <bit>

namespace cache {

void LineStore::resize(const Geometry &newGeometry)
{
    geometry = newGeometry;
    log2LineLength = std::bit_width(geometry.lineLength - 1);
    setMask = geometry.sets ? std::bit_ceil(geometry.sets) - 1 : 0;
    log2SetsEnd = log2LineLength + std::bit_width(setMask);
    lines.assign(std::size_t{geometry.sets} * geometry.ways, {});
    groupsOfSet = geometry.sets ? (geometry.ways + groupSize - 1) / groupSize : 0;
    lastGroup = geometry.sets ? (1u << ((geometry.ways - 1) % groupSize + 1)) - 1 : 0;
    wayMask = std::has_single_bit(geometry.ways) ? geometry.ways - 1 : 0;
    marks.assign(lines.size() + groupSize, 0);
    data.reset(new HostLine[((lines.size() << log2LineLength) + sizeof(HostLine) - 1) / sizeof(HostLine)]);
    for (std::size_t index = 0; index < lines.size(); ++index)
        lines[index].data = data[0].bytes + (index << log2LineLength);
    lockWays(locks);
}

Line *LineStore::at(std::uint32_t set, std::uint32_t way)
{
    return set < geometry.sets && way < geometry.ways ? &lines[set * geometry.ways + way] : nullptr;
}

Line &LineStore::chooseAmong(SpaceAddress address, std::uint32_t allowedWays)
{
    const std::uint32_t all = geometry.ways < 32 ? (1u << geometry.ways) - 1 : ~0u;
    const std::uint32_t unlocked = ~lockedWays & all ? ~lockedWays & all : 1;
    const std::uint32_t open = unlocked & allowedWays ? unlocked & allowedWays : unlocked & -unlocked;
    const std::uint32_t first = setOf(address) * geometry.ways;
    std::uint32_t chosen = selector++ % (open == all ? std::min(geometry.ways, 32u) : std::popcount(open));
    Line *victim = nullptr;
    for (std::uint32_t way = 0; way < geometry.ways; ++way) {
        const bool isCounted = way < 32; // further ways only take a line while they are empty
        if (isCounted ? !(open >> way & 1) : allowedWays != ~0u)
            continue;
        if (!lines[first + way].isValid)
            return lines[first + way];
        if (isCounted && chosen-- == 0)
            victim = &lines[first + way];
    }
    return *victim;
}

}
