#include "Cache/Partitions.h"

#include "Cache/LineStore.h"
#include "Framework/SerializedMap.h"

namespace cache {

Partitions::Partitions(qx::PartitionLabels labels, const std::array<std::uint32_t, spaces> &portionCounts)
    : labels(std::move(labels))
{
    for (std::uint32_t space = 0; space < spaces; ++space)
        portions[space].all = portions[space].unclaimed = portionCounts[space] < 32 ? (1u << portionCounts[space]) - 1 : ~0u;
}

void Partitions::setPortions(std::uint32_t space, std::uint32_t id, std::uint32_t bitmap)
{
    portions[space].bitmaps[id] = bitmap & portions[space].all;
    findUnclaimed(portions[space]);
}

void Partitions::findUnclaimed(Space &space)
{
    space.unclaimed = space.all;
    for (const auto &[owner, owned] : space.bitmaps)
        space.unclaimed &= ~owned;
}

std::uint32_t Partitions::getPortions(std::uint32_t space, std::uint32_t id) const
{
    const auto found = portions[space].bitmaps.find(id);
    return found == portions[space].bitmaps.end() ? 0 : found->second;
}

void Partitions::resetPortions()
{
    for (Space &space : portions) {
        space.bitmaps.clear();
        findUnclaimed(space);
    }
}

std::uint32_t Partitions::waysFor(const qx::MemoryAttributes &attributes) const
{
    const qx::MemoryPartition owner = labels.read(attributes);
    return portions[owner.space].unclaimed | getPortions(owner.space, owner.id);
}

std::uint32_t Partitions::countLines(LineStore &lines, std::uint32_t space, const Filter &filter) const
{
    std::uint32_t count = 0;
    for (std::uint32_t index = 0; index < lines.size(); ++index) {
        if (!lines[index].isValid)
            continue;
        const qx::MemoryPartition owner = labels.read(*lines[index].attributes);
        count += owner.space == space && (!filter.matchesId || owner.id == filter.id) && (!filter.matchesGroup || owner.group == filter.group);
    }
    return count;
}

void Partitions::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_array("cache_portions", nullptr);
    for (Space &space : portions) {
        cp::mapField(serializer, nullptr, space.bitmaps);
        findUnclaimed(space);
    }
    serializer.end_array("cache_portions");
}

}
