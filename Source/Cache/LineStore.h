#pragma once

#include "Bus/AddressRange.h"
#include "Bus/TransactionAttributes.h"
#include "Cache/Geometry.h"

#include <cstdint>
#include <memory>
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
    // The same address as Secure and Non-secure software see it.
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

struct Line {
    bool isValid = false;
    bool isUnique = false;  // no other cache has it
    bool isDirty = false;   // memory doesn't have what it holds
    std::uint8_t grants = 0; // somebody may be using it directly: by an answer to a read, to a write
    bool isWatched = false; // and wants to be told of the next write
    SpaceAddress address;
    qx::MemoryAttributes attributes; // of the access that brought it

    static constexpr std::uint8_t grantedToRead = 1, grantedToWrite = 2;
    std::uint32_t shareability() const { return attributes.attributes & qx::MemoryAttributes::ShareabilityMask; }
    bool isShareable() const { return shareability() == qx::MemoryAttributes::InnerShareable || shareability() == qx::MemoryAttributes::OuterShareable; }
};

// Lines by set and way, with their data.
class LineStore {
public:
    void resize(const Geometry &geometry);
    const Geometry &getGeometry() const { return geometry; }

    std::uint32_t size() const { return static_cast<std::uint32_t>(lines.size()); }
    Line &operator[](std::uint32_t index) { return lines[index]; }
    std::uint32_t indexOf(const Line &line) const { return static_cast<std::uint32_t>(&line - lines.data()); }
    std::uint8_t *dataOf(const Line &line) { return &data[std::size_t{indexOf(line)} * geometry.lineLength]; }

    // Null when no line holds the address.
    Line *find(SpaceAddress address);
    // Has the host fetch what it needs of a line that will be asked for next.
    void expect(SpaceAddress address)
    {
        if (const Line *const line = find(address)) {
            __builtin_prefetch(line);
            __builtin_prefetch(dataOf(*line));
        }
    }
    // From now on the line is found by its address, or not at all.
    void validate(Line &line) { setValid(line, true); }
    void invalidate(Line &line) { setValid(line, false); }
    // Null beyond the geometry.
    Line *at(std::uint32_t set, std::uint32_t way);
    // The line to give up for an address: an invalid one if there is any. Who may use no open way gets the lowest one.
    Line &chooseVictim(SpaceAddress address, std::uint32_t allowedWays = ~0u);
    // A bit for each way that takes no new lines. One way always does.
    void lockWays(std::uint32_t mask) { lockedWays = mask; }

    std::uint32_t selector = 0; // counts victims, and so decides among valid lines

private:
    static constexpr std::uint64_t nothing = ~std::uint64_t{0}; // isn't the address of a line

    std::uint32_t firstOfSet(SpaceAddress address) const;
    void setValid(Line &line, bool isValid)
    {
        line.isValid = isValid;
        addresses[indexOf(line)] = isValid ? line.address.value() : nothing;
    }

    Geometry geometry;
    std::uint32_t setMask = 0;
    unsigned log2LineLength = 6;
    std::vector<Line> lines;
    std::vector<std::uint64_t> addresses; // of valid lines, side by side: a search reads little
    std::unique_ptr<std::uint8_t[]> data;
    std::uint32_t lockedWays = 0;
};

}
