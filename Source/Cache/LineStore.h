#pragma once

#include "Bus/AddressRange.h"
#include "Bus/TransactionAttributes.h"
#include "Cache/AttributeSets.h"
#include "Cache/Geometry.h"

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <emmintrin.h>
#include <memory>
#include <span>
#include <vector>

namespace cache {

// An address together with its physical address space: bit 63 Non-secure, bit 62 root or realm.
class SpaceAddress {
public:
    SpaceAddress() = default;
    SpaceAddress(std::uint64_t address, bool nonSecure, bool isExtended)
        : bits((address & addressMask) | std::uint64_t{nonSecure} << 63 | std::uint64_t{isExtended} << 62)
    {
    }
    SpaceAddress(std::uint64_t address, const qx::MemoryAttributes &attributes)
        : SpaceAddress(address, attributes.attributes & qx::MemoryAttributes::NonSecure, attributes.attributes & qx::MemoryAttributes::ExtendedSecurity)
    {
    }

    static SpaceAddress fromValue(std::uint64_t value)
    {
        SpaceAddress result;
        result.bits = value;
        return result;
    }

    std::uint64_t address() const { return bits & addressMask; }
    bool isNonSecure() const { return bits >> 63; }
    // 0 Secure, 1 Non-secure, 2 root, 3 realm
    std::uint32_t space() const { return (bits >> 62 & 1) << 1 | bits >> 63; }
    std::uint64_t value() const { return bits; }
    SpaceAddress alignedTo(std::uint32_t size) const
    {
        SpaceAddress result = *this;
        result.bits &= ~std::uint64_t{size - 1};
        return result;
    }
    // The same address in the other security state.
    SpaceAddress inOtherState() const
    {
        SpaceAddress result = *this;
        result.bits ^= std::uint64_t{1} << 63;
        return result;
    }
    bool operator==(const SpaceAddress &) const = default;

private:
    static constexpr std::uint64_t addressMask = (std::uint64_t{1} << 56) - 1;
    std::uint64_t bits = 0;
};

inline constexpr KnownAttributes noAttributes;

struct Line {
    bool isValid = false;
    bool isUnique = false;  // no other cache has it
    bool isDirty = false;   // memory doesn't have what it holds
    std::uint8_t grants = 0; // how masters have got direct access: in the answer to a read or a write, or noted in their PartialPages
    bool isWatched = false; // a master wants to be told of the next write
    bool isMixed = false;   // was accessed with other attributes than its own; trace tools hear of each further access
    SpaceAddress address;
    const KnownAttributes *attributes = &noAttributes; // of the access that brought it
    std::uint8_t *data = nullptr; // its place in the store

    static constexpr std::uint8_t grantedToRead = 1, grantedToWrite = 2, noted = 4, notedByMore = 8;
    std::uint32_t shareability() const { return attributes->attributes & qx::MemoryAttributes::ShareabilityMask; }
    bool isShareable() const { return attributes->isShareable(); }
};

// Copies all or part of a line. For a whole line of the usual length, the compiler needs no call.
inline void copyBytes(void *to, const void *from, std::size_t size)
{
    if (constexpr std::size_t usual = 64; size == usual)
        std::memcpy(to, from, usual);
    else
        std::memcpy(to, from, size);
}

// Lines by set and way, with their data.
class LineStore {
public:
    LineStore() { resize({}); }
    void resize(const Geometry &geometry);
    const Geometry &getGeometry() const { return geometry; }

    std::uint32_t size() const { return static_cast<std::uint32_t>(lines.size()); }
    Line &operator[](std::uint32_t index) { return lines[index]; }
    std::uint32_t indexOf(const Line &line) const { return static_cast<std::uint32_t>(&line - lines.data()); }
    std::uint8_t *dataOf(const Line &line) { return line.data; }

    // Null when no line holds the address.
    Line *find(SpaceAddress address)
    {
        const SpaceAddress wanted = address.alignedTo(geometry.lineLength);
        const std::uint8_t mark = markOf(address);
        std::uint32_t first = firstOf(address), group = 0;
        do {
            for (std::uint32_t candidates = waysMarked(first, group, mark); candidates; candidates &= candidates - 1)
                if (Line &line = lines[first + std::countr_zero(candidates)]; line.address == wanted)
                    return &line;
            first += groupSize;
        } while (++group < groupsOfSet);
        return nullptr;
    }
    // The lines, valid or not, among which is the one for this address
    std::span<Line> placesFor(SpaceAddress address) { return std::span(lines).subspan(firstOf(address), geometry.ways); }
    // False only if no line holds the address; a quick test that can also be true without one.
    bool mayHold(SpaceAddress address) const
    {
        const std::uint32_t first = firstOf(address);
        return groupsOfSet > 1 || waysMarked(first, 0, markOf(address));
    }
    // The line that probably holds the address, or null when none does. It is prefetched in the host.
    Line *guess(SpaceAddress address)
    {
        const std::uint32_t first = firstOf(address);
        for (std::uint32_t group = 0; group < groupsOfSet; ++group)
            if (const std::uint32_t candidates = waysMarked(first + group * groupSize, group, markOf(address))) {
                const std::uint32_t index = first + group * groupSize + std::countr_zero(candidates);
                __builtin_prefetch(&lines[index]);
                __builtin_prefetch(data[0].bytes + (std::size_t{index} << log2LineLength));
                return &lines[index];
            }
        return nullptr;
    }
    // Checks the result of guess(), and searches if that is a wrong line. Null stays null.
    Line *confirm(Line *guessed, SpaceAddress address)
    {
        const bool isRight = !guessed || (guessed->isValid && guessed->address == address.alignedTo(geometry.lineLength));
        return isRight ? guessed : find(address);
    }
    // Whether its address belongs to its set, as it must before it is valid.
    bool isInPlace(const Line &line) const { return indexOf(line) / geometry.ways == setOf(line.address); }
    // From now on the line is found by its address, or not at all.
    void validate(Line &line) { setValid(line, true); }
    void invalidate(Line &line) { setValid(line, false); }
    // Null if there is no such set or way.
    Line *at(std::uint32_t set, std::uint32_t way);
    // The line to give up for an address: an invalid one if there is any. If all allowed ways are locked, the lowest unlocked one is used.
    Line &chooseVictim(SpaceAddress address, std::uint32_t allowedWays = ~0u)
    {
        if (allowedWays != ~0u || !areWaysAlike)
            return chooseAmong(address, allowedWays);
        const std::uint32_t first = firstOf(address), free = waysMarked(first, 0, 0);
        const std::uint32_t chosen = wayMask ? selector & wayMask : selector % geometry.ways; // a power of two needs no slow division
        ++selector;
        return lines[first + (free ? std::countr_zero(free) : chosen)];
    }
    // Locks ways, a bit for each: they take no new lines, also after resize(). If all are locked, the first one still takes lines.
    void lockWays(std::uint32_t mask)
    {
        locks = mask;
        lockedWays = geometry.ways < 32 ? mask & ((1u << geometry.ways) - 1) : mask;
        areWaysAlike = !lockedWays && geometry.ways <= groupSize;
    }
    std::uint32_t getLocks() const { return locks; }

    std::uint32_t selector = 0; // counts victims, and so decides among valid lines

private:
    // Each valid line has a mark of one byte, which follows from its address, others 0: the host compares those of 16 ways at once.
    static constexpr std::uint32_t groupSize = 16;

    // A line of the usual length fills one cache line of the host.
    struct alignas(64) HostLine {
        std::uint8_t bytes[64];
    };

    std::uint32_t setOf(SpaceAddress address) const
    {
        const std::uint32_t set = static_cast<std::uint32_t>(address.value() >> log2LineLength) & setMask;
        return set < geometry.sets ? set : set - geometry.sets; // the number of sets needn't be a power of two
    }
    std::uint32_t firstOf(SpaceAddress address) const { return setOf(address) * geometry.ways; }
    std::uint8_t markOf(SpaceAddress address) const
    {
        const std::uint64_t above = address.value() >> log2SetsEnd;
        return static_cast<std::uint8_t>(above ^ above >> 7) | 0x80;
    }
    // The ways of a group whose mark is this one, a bit for each. "first" is the group's first line.
    std::uint32_t waysMarked(std::uint32_t first, std::uint32_t group, std::uint8_t mark) const
    {
        const __m128i all = _mm_loadu_si128(reinterpret_cast<const __m128i *>(&marks[first]));
        const std::uint32_t marked = _mm_movemask_epi8(_mm_cmpeq_epi8(all, _mm_set1_epi8(static_cast<char>(mark))));
        return group + 1 < groupsOfSet ? marked : marked & lastGroup;
    }
    Line &chooseAmong(SpaceAddress address, std::uint32_t allowedWays);
    void setValid(Line &line, bool isValid)
    {
        line.isValid = isValid;
        marks[indexOf(line)] = isValid ? markOf(line.address) : 0;
    }

    Geometry geometry;
    std::uint32_t setMask = 0, groupsOfSet = 0; // 0 without lines
    std::uint32_t lastGroup = 0; // a bit for each way of a set's last group
    unsigned log2LineLength = 6, log2SetsEnd = 6; // the bits of an address that select a set
    std::vector<Line> lines;
    std::vector<std::uint8_t> marks; // by line, with some after the last: a whole group is read at once
    std::unique_ptr<HostLine[]> data;
    std::uint32_t locks = 0, lockedWays = 0; // as requested, and those of the ways that exist
    bool areWaysAlike = false; // none is locked, and they fit into one group
    std::uint32_t wayMask = 0; // the number of ways less 1, if it is a power of two; else 0
};

}
