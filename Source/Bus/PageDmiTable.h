#pragma once

#include <cstdint>
#include <vector>

namespace qx {

// The parts of a page that may be accessed directly, where that isn't all of it. Offsets are those in the page, 0 to 4095.
class PageDmiTable {
public:
    struct Grant {
        std::uint32_t first;
        std::uint32_t last; // included
        std::uint8_t *host; // the place of the first byte
        std::uint32_t costPerByte;
    };

    void fillRange(const Grant &grant);
    void clearRange(std::uint32_t first, std::uint32_t last);
    bool empty() const { return grants.empty(); }

    // Null when the offset has none.
    const Grant *find(std::uint32_t offset) const;
    // Calls copy(host, size, cost) for each piece of the range, in order; false when a part has no grant.
    template <class Copy> bool forRange(std::uint32_t offset, std::uint32_t size, Copy &&copy) const
    {
        while (size != 0) {
            const Grant *grant = find(offset);
            if (!grant)
                return false;
            const std::uint32_t piece = size < grant->last + 1 - offset ? size : grant->last + 1 - offset;
            copy(grant->host + (offset - grant->first), piece, grant->costPerByte);
            offset += piece;
            size -= piece;
        }
        return true;
    }

private:
    std::vector<Grant> grants; // by offset, without overlap
};

} // namespace qx
