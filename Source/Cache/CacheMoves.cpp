#include "Cache/Cache.h"

// Shortcuts for shareable lines that move between caches while nothing is traced and accesses take no time. They have the same effect as
// the requests of CacheRequests.cpp, in half the time. Most misses move several lines, since a new line evicts another one on each level.

namespace cache {

using Kind = qx::TransactionKind;

void Cache::reviewShortcuts()
{
    const bool isFree = !(latencies.hit | latencies.miss | latencies.snoop | latencies.snoopedDataPerByte) && areTransfersFree();
    mayTakeShortcuts = isFree && !configuration.linesAhead && !allowedWays && !reservedWays && domain.level <= 1 && !CacheMessages::areWanted(1);
}

// Reads or writes a master's data in one line, as read() and write() do.
template <class Access>
Line *Cache::use(std::uint32_t port, const KnownAttributes &attributes, SpaceAddress address, std::uint8_t *data, std::uint32_t size, Answer &answer)
{
    constexpr bool isRead = std::is_same_v<Access, qx::AccessRead>;
    if (!isRead && changes)
        changes->mayChange(address.address());
    Line *line = lines.find(address);
    ++(line ? hits : misses);
    if (!line) {
        if (isRead)
            report(Work::ReadMiss, attributes);
        const Purpose purpose = isRead ? Purpose::Read : size < configuration.geometry.lineLength ? Purpose::Write : Purpose::Overwrite;
        line = bring(port, attributes, address.alignedTo(configuration.geometry.lineLength), purpose, answer);
        if (!line)
            return nullptr;
    }
    report(Work::Access, attributes);
    std::uint8_t *const place = line->data + (address.address() - line->address.address());
    if constexpr (isRead) {
        copyBytes(data, place, size);
    } else {
        if (!line->isUnique)
            answer.ticks += makeUnique(*line, port, attributes);
        if (line->isWatched)
            revokeGrants(*line);
        copyBytes(place, data, size);
        line->isDirty = true;
    }
    return line;
}

// Reads a line into this cache. Null when that fails; the answer says why.
Line *Cache::bring(std::uint32_t port, const KnownAttributes &attributes, SpaceAddress address, Purpose purpose, Answer &answer)
{
    const bool toWrite = purpose != Purpose::Read;
    Line &line = makeRoomFor(address);
    line.address = address; // where debuggers write meanwhile: writeCopies()
    answer = fetch(port, attributes, address, purpose == Purpose::Overwrite ? nullptr : line.data, toWrite);
    if (answer.result != Result::Ok)
        return nullptr;
    install(line, attributes, address, answer.response & ACE::PassDirty, toWrite || !(answer.response & ACE::IsShared));
    report(Work::Refill, attributes);
    return &line;
}

// Reads a line from the other caches above, or from below. Null for data if the caller is going to overwrite the whole line.
Cache::Answer Cache::fetch(std::uint32_t port, const KnownAttributes &attributes, SpaceAddress address, std::uint8_t *data, bool toWrite)
{
    const Kind kind = toWrite ? Kind::ReadUnique : Kind::ReadShared;
    std::uint8_t *const place = data ? data : snooped.get();
    std::uint64_t ticks = 0;
    if (configuration.upstreamPorts > 1) {
        Request request{port, kind, attributes, address, place, configuration.geometry.lineLength};
        const std::uint8_t answer = askOthers(kind, request, place);
        if (answer & ACE::DataTransfer && toWrite && !(answer & ACE::WasUnique))
            tellBelow(Kind::CleanUnique, request);
        if (answer & (ACE::DataTransfer | ACE::Error))
            return {answer & ACE::Error ? Result::SlaveError : Result::Ok, answer, request.ticks};
        ticks = request.ticks;
    }
    const Neighbour<qx::AccessRead> *const next = findQuietNext<qx::AccessRead>(attributes, address);
    Answer answer = next ? next->cache->supply(next->port, *next->attributesThere, address, data, toWrite)
                         : transferBelow<qx::AccessRead>(kind, attributes, address, place, configuration.geometry.lineLength);
    answer.ticks += ticks;
    return answer;
}

// Gives a line to a cache above: as the only copy if that cache is going to write.
Cache::Answer Cache::supply(std::uint32_t port, const KnownAttributes &attributes, SpaceAddress address, std::uint8_t *data, bool toWrite)
{
    if (!lines.size())
        return pass<qx::AccessRead>(port, toWrite ? Kind::ReadUnique : Kind::ReadShared, attributes, address, data, configuration.geometry.lineLength);
    report(Work::Access, attributes);
    Line *line = lines.find(address);
    ++(line ? hits : misses);
    Answer answer;
    if (toWrite) {
        if (changes)
            changes->mayChange(address.address());
        if (!line)
            return fetch(port, attributes, address, data, true);
        if (!line->isUnique)
            answer.ticks = makeUnique(*line, port, attributes);
        if (data)
            copyBytes(data, line->data, configuration.geometry.lineLength);
        answer.response = ACE::DataTransfer | (line->isDirty ? ACE::PassDirty : 0);
        line->isDirty = false;
        revokeGrants(*line);
        lines.invalidate(*line);
        return answer;
    }
    if (!line) {
        report(Work::ReadMiss, attributes);
        line = bring(port, attributes, address, Purpose::Read, answer);
        if (!line)
            return answer;
    }
    copyBytes(data, line->data, configuration.geometry.lineLength);
    setUnique(*line, false);
    answer.response = ACE::DataTransfer | ACE::IsShared;
    return answer;
}

Line &Cache::makeRoomFor(SpaceAddress address)
{
    Line &line = lines.chooseVictim(address);
    if (line.isValid) {
        report(Work::Eviction, *line.attributes);
        giveUp(line);
    }
    return line;
}

void Cache::giveUp(Line &line)
{
    revokeGrants(line);
    if (line.isDirty) {
        const KnownAttributes &attributes = *line.attributes->whenWrittenBack;
        const Neighbour<qx::AccessWrite> *const next = findQuietNext<qx::AccessWrite>(attributes, line.address);
        if (!next)
            return writeBack(line, false);
        const Result result = next->cache->takeIn(next->port, *next->attributesThere, line.address, line.data);
        line.isDirty = false;
        lines.invalidate(line);
        if (result != Result::Ok)
            reportLateAbort(line.address, attributes.masterId, result);
    } else {
        lines.invalidate(line);
    }
}

// Takes a dirty line that a cache above evicts.
qx::Tx_Result Cache::takeIn(std::uint32_t port, const KnownAttributes &attributes, SpaceAddress address, std::uint8_t *data)
{
    if (!lines.size())
        return pass<qx::AccessWrite>(port, Kind::WriteBack, attributes, address, data, configuration.geometry.lineLength).result;
    Line *line = lines.find(address);
    if (line) {
        ++hits;
        if (line->isDirty || line->isUnique)
            traceMixedAttributes(*line);
    } else {
        ++misses;
        line = &makeRoomFor(address);
        install(*line, attributes, address, false, false);
    }
    report(Work::Access, attributes);
    copyBytes(line->data, data, configuration.geometry.lineLength);
    line->isDirty = true;
    return Result::Ok;
}

// Makes a cache above that has a copy of the line its only owner. Returns how many ticks that takes.
std::uint64_t Cache::yield(std::uint32_t port, const KnownAttributes &attributes, SpaceAddress address)
{
    if (!lines.size())
        return pass<qx::AccessRead>(port, Kind::CleanUnique, attributes, address, nullptr, 0).ticks;
    if (changes)
        changes->mayChange(address.address());
    Line *const line = lines.find(address);
    const bool isOnlyOne = line && line->isUnique;
    if (line) {
        report(Work::Cleaning, *line->attributes);
        report(Work::Invalidation, *line->attributes);
        giveUp(*line);
    }
    Request request{port, Kind::CleanUnique, attributes, address, nullptr, 0};
    if (!isOnlyOne && askAbove(Kind::CleanInvalid, request, snooped.get()) & ACE::PassDirty)
        writeSnoopedBack(Kind::WriteBack, request);
    tellBelow(Kind::CleanUnique, request);
    return request.ticks;
}

// For a cache that isn't modelled, and so keeps no lines: passes a request on to memory or to the next cache.
template <class Access>
Cache::Answer Cache::pass(std::uint32_t port, Kind kind, const KnownAttributes &attributes, SpaceAddress address, std::uint8_t *data, std::uint32_t size)
{
    constexpr bool isRead = std::is_same_v<Access, qx::AccessRead>;
    std::uint8_t *const place = size && !data ? snooped.get() : data;
    if (isAnybodyElseAbove(port))
        return answerNeighbour<Access>(port, kind, attributes, address, place, size);
    misses += kind == Kind::ReadUnique || kind == Kind::WriteBack;
    if (isRead && size)
        report(Work::Access, attributes);
    std::uint8_t *const host = memory.find<Access>(kind, attributes, address.address());
    if (!host) [[unlikely]]
        return transferFurther<Access>(kind, attributes, address, place, size);
    if (data)
        copyBytes(isRead ? data : host, isRead ? host : data, size);
    return {};
}

template Line *Cache::use<qx::AccessRead>(std::uint32_t, const KnownAttributes &, SpaceAddress, std::uint8_t *, std::uint32_t, Answer &);
template Line *Cache::use<qx::AccessWrite>(std::uint32_t, const KnownAttributes &, SpaceAddress, std::uint8_t *, std::uint32_t, Answer &);

}
