#include "Cache/Cache.h"

// How lines that masters share move between caches while nobody watches them and nothing costs time. Whatever comes needs room on each
// level, so that most misses move several. It all comes to the same as the requests of CacheRequests.cpp, in half the time.

namespace cache {

using Kind = qx::TransactionKind;

void Cache::reviewPlainness()
{
    const bool isFree = !(latencies.hit | latencies.miss | latencies.snoop | latencies.snoopedDataPerByte) && areTransfersFree();
    isPlain = isFree && !configuration.linesAhead && !allowedWays && !reservedWays && domain.level <= 1 && !CacheMessages::areWanted(1);
}

// What read() and write() do for a master.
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

// For a master here, or a cache above that keeps a copy. Null when it can't be had; the answer says why.
Line *Cache::bring(std::uint32_t port, const KnownAttributes &attributes, SpaceAddress address, Purpose purpose, Answer &answer)
{
    const bool toWrite = purpose != Purpose::Read;
    Line &line = makeRoomFor(address);
    answer = fetch(port, attributes, address, purpose == Purpose::Overwrite ? nullptr : line.data, toWrite);
    if (answer.result != Result::Ok)
        return nullptr;
    install(line, attributes, address, answer.response & ACE::PassDirty, toWrite || !(answer.response & ACE::IsShared));
    report(Work::Refill, attributes);
    return &line;
}

// From the other caches above, or from below. Without a place for them the data stay where they are: nobody will see them.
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

// To a cache above, which keeps it; if that is going to write, as the only one.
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
        noteEviction(line);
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

// What a cache above gives up.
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

// To a cache above that has the line already, as the only one from now on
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
        writeSnoopedBack(Kind::WriteBack, request, snooped.get());
    tellBelow(Kind::CleanUnique, request);
    return request.ticks;
}

// Through a cache that keeps nothing, to memory or on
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
