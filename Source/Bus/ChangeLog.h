#pragma once

#include <array>
#include <bitset>
#include <cstdint>

namespace qx {

// A cache's notes of code that may have changed since cores read it through the cache. Cores look here when a change begins to matter to
// them, and remember how many notes they have read.
class ChangeLog {
public:
    void follow(std::uint64_t address)
    {
        std::uint32_t &region = regions[placeOf(address)];
        if (region != regionOf(address)) {
            mayChange(region * regionSize + address % regionSize); // the block that had this place can't be followed any more
            region = regionOf(address);
        }
        followed.set(placeOf(address));
    }
    bool isFollowed(std::uint64_t address) const { return followed[placeOf(address)] && regions[placeOf(address)] == regionOf(address); }
    void mayChange(std::uint64_t address)
    {
        if (!isFollowed(address))
            return;
        followed.reset(placeOf(address)); // further changes don't matter until the code is read again
        latest[count++ % latest.size()] = address;
    }
    void allMayChange() { count += latest.size() + 1; }

    std::uint64_t getCount() const { return count; }
    // Visits the notes after the first ones. False when some of them have been overwritten: then any code may have changed.
    template <class Visit> bool visitAfter(std::uint64_t first, Visit &&visit) const
    {
        if (count - first > latest.size())
            return false;
        for (; first != count; ++first)
            visit(latest[first % latest.size()]);
        return true;
    }

private:
    static constexpr std::uint64_t blockSize = 0x400; // of the pieces in which code is read
    static constexpr std::size_t places = 1 << 17;
    static constexpr std::uint64_t regionSize = blockSize * places;
    static std::size_t placeOf(std::uint64_t address) { return address / blockSize % places; }
    static std::uint32_t regionOf(std::uint64_t address) { return static_cast<std::uint32_t>(address / regionSize); }

    std::bitset<places> followed;
    std::array<std::uint32_t, places> regions{}; // for each place, the region whose block has it
    std::array<std::uint64_t, 1024> latest{};
    std::uint64_t count = 0;
};

} // namespace qx
