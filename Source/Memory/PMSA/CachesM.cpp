#include "Memory/PMSA/CachesM.h"

#include "Features/CoreCacheConfiguration.h"
#include "Memory/PMSA/PMSA.h"

#include <cstring>

// The level 1 caches of an M-profile core. They only exist as far as the configuration wants their state modelled.

CachesM::CachesM(kq::Component &owner, PMSA &memory, const CoreFeatures &features, const CoreCacheConfiguration &caches)
    : owner(owner)
    , memory(memory)
    , caches(caches)
    , turn(owner.getSimulationContext())
    , levels(*this, features, caches)
{
    levels.setBroadcastTarget(*this);
    turn.onRefusedLine = [&memory](std::uint32_t, const cache::SpaceAddress &line, qx::Tx_Result) { memory.lineWasRefused(line); };
    addModelled();
}

void CachesM::addModelled()
{
    const auto add = [&](const char *name, const CacheDescriptor &descriptor, cache::Cache::Configuration configuration) {
        configuration.geometry = descriptor.geometry();
        configuration.policy.writesThrough = true;
        auto *const cache = new cache::Cache(owner.colonQualifiedName(name), owner.getSimulationContext(), turn, configuration);
        owner.addChild(cache);
        return cache;
    };
    if (caches.modelsDataCaches && !data)
        data = add("core0.l1dcache", caches.dataCaches[0], {});
    if (caches.modelsInstructionCaches && !instructions)
        instructions = add("core0.l1icache", caches.instructionCaches[0], {.isAsked = false, .policy = {.allocatesOnWrite = false, .isAlwaysBuffered = true}});
    levels.setDataCache(0, data);
    levels.setInstructionCache(instructions);
}

std::uint32_t CachesM::readMemory(bool isData, std::uint32_t place) const
{
    using Attributes = qx::MemoryAttributes;
    cache::Cache *const cache = isData ? data : instructions;
    if (!cache)
        return 0;
    constexpr std::uint32_t ofLine = 1, wordInLine = 7 << 2, anySet = 0x3FF, clean = 1 << 25;
    cache::LineStore &lines = cache->getLines();
    const cache::Line *const line = lines.at(place >> 5 & anySet & (lines.getGeometry().sets - 1), place >> (isData ? 30 : 31));
    if (!line || !line->isValid)
        return line && isData && !(place & ofLine) ? clean : 0;
    if (place & ofLine) {
        std::uint32_t word;
        std::memcpy(&word, lines.dataOf(*line) + (place & wordInLine), sizeof word);
        return word;
    }
    const auto address = static_cast<std::uint32_t>(line->address.address());
    const auto isCached = [&](unsigned shift) { return (line->attributes->attributes >> shift & (Attributes::ReadAllocate | Attributes::WriteAllocate)) != 0; };
    if (!isData)
        return 1 << 21 | address >> 11;
    return (line->isDirty ? 0 : clean) | isCached(0) << 24 | isCached(Attributes::outerShift) << 23 | 1 << 22 | address >> 10;
}

void CachesM::maintain(const CacheOperation &operation, std::uint32_t operand, bool isNonSecure)
{
    turn.doWhenFree([=, this] { levels.maintain(operation, operand, {.space = isNonSecure, .keepsData = isNonSecure && cleansForNonSecure}); });
}

void CachesM::reset(bool cold)
{
    levels.reset(cold);
    for (cache::Cache *const cache : {data, instructions})
        if (cache && cold)
            cache->reset();
}

void CachesM::serialize(cp::SerializationInterface &serializer)
{
    levels.serialize(serializer);
    for (const auto &[name, cache] : {std::pair("data_cache", data), std::pair("instruction_cache", instructions)}) {
        if (!cache)
            continue;
        if (!serializer.has(name)) { // a checkpoint from before the cache was modelled
            cache->forget();
            continue;
        }
        serializer.start_object(name);
        cache->serialize(serializer);
        serializer.end_object(name);
    }
}

bool CachesM::locate(std::uint64_t address, const CacheOperation &, CacheLevels::Location &location)
{
    location.address = address;
    location.attributes.attributes = memory.isNonSecureOnBus(memory.isSecureData(static_cast<std::uint32_t>(address)) ? msecurity::Secure : msecurity::NonSecure) ? +qx::MemoryAttributes::NonSecure : 0;
    return true;
}

// Maintenance reaches no caches but the core's own.
void CachesM::maintainLine(qx::TransactionKind kind, const CacheLevels::Location &location)
{
    data->maintainAddress({.cleans = kind != qx::TransactionKind::MakeInvalid, .invalidates = kind != qx::TransactionKind::CleanShared},
                          cache::SpaceAddress(location.address, location.attributes));
}
