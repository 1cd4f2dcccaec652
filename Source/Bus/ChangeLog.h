#pragma once

#include <array>
#include <bitset>
#include <cstdint>

namespace qx {

// What cores have read as code through a cache, and where it notes what may have changed since. They look here when it matters to
// them, and remember how far they have come.
class ChangeLog {
public:
    explicit ChangeLog(bool isOfOnlyCache) : isOfOnlyCache(isOfOnlyCache) {}
    const bool isOfOnlyCache; // on the way of the code: who finds a page again gets what it holds by then

    void follow(std::uint64_t address)
    {
        std::uint32_t &region = regions[placeOf(address)];
        if (region != regionOf(address)) {
            mayChange(region * regionSize + address % regionSize); // nobody follows that block any more
            region = regionOf(address);
        }
        followed.set(placeOf(address));
    }
    bool isFollowed(std::uint64_t address) const { return followed[placeOf(address)] && regions[placeOf(address)] == regionOf(address); }
    void mayChange(std::uint64_t address)
    {
        if (!isFollowed(address))
            return;
        followed.reset(placeOf(address)); // until it is read again
        latest[count++ % latest.size()] = address;
    }
    void allMayChange() { count += latest.size() + 1; }

    std::uint64_t getCount() const { return count; }
    // Visits the addresses behind the first ones. False when some of them are forgotten: anything may have changed.
    template <class Visit> bool visitAfter(std::uint64_t first, Visit &&visit) const
    {
        if (count - first > latest.size())
            return false;
        for (; first != count; ++first)
            visit(latest[first % latest.size()]);
        return true;
    }

private:
    static constexpr std::uint64_t blockSize = 0x400; // by which code is read
    static constexpr std::size_t places = 1 << 17;
    static constexpr std::uint64_t regionSize = blockSize * places;
    static std::size_t placeOf(std::uint64_t address) { return address / blockSize % places; }
    static std::uint32_t regionOf(std::uint64_t address) { return static_cast<std::uint32_t>(address / regionSize); }

    std::bitset<places> followed;
    std::array<std::uint32_t, places> regions{}; // one block of each has the place
    std::array<std::uint64_t, 1024> latest{};
    std::uint64_t count = 0;
};

} // namespace qx
