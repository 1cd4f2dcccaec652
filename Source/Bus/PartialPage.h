#pragma once

#include "Bus/DirectBlocks.h"

#include <array>
#include <cstdint>
#include <deque>
#include <vector>

namespace qx {

// A page whose allocation tags are checked: an access with the right ones may go to host memory.
struct TaggedPage {
    std::uint8_t *hostPage = nullptr;
    const std::uint8_t *tags = nullptr; // a byte for each 16 bytes
};

// A page of which only parts may go to host memory: lines of a cache, or what protection regions leave of it.
struct PartialPage {
    static constexpr unsigned log2PartSize = 5;
    TaggedPage tagged; // has no host page: this is how translated code knows a partial page
    // For each part its place in the host minus its offset in the page; null where it isn't direct.
    std::array<std::uint8_t *, (0x1000 >> log2PartSize)> hostPages{};
    // The table in which translated code finds whole blocks of parts, if it uses one, and the page's address there
    const DirectBlocks *blocks = nullptr;
    std::uint64_t address = 0;

    // A part that was direct loses its block in that table.
    void setPart(std::uint32_t part, std::uint8_t *hostPage)
    {
        if (hostPages[part] == hostPage)
            return;
        if (blocks && hostPages[part])
            blocks->drop(address + (part << log2PartSize));
        hostPages[part] = hostPage;
    }
    // Called by a LineLender, for a block of whole parts that begins at host. takeBack only closes parts that still lead there: another
    // lender may have lent the same addresses meanwhile.
    void lend(std::uint32_t offset, std::uint32_t size, std::uint8_t *host)
    {
        for (std::uint32_t part = offset >> log2PartSize; part < (offset + size) >> log2PartSize; ++part)
            setPart(part, host - offset);
        if (blocks && size == blocks->size())
            blocks->add({address + offset, reinterpret_cast<std::uintptr_t>(host) - (address + offset)});
    }
    void takeBack(std::uint32_t offset, std::uint32_t size, const std::uint8_t *host)
    {
        for (std::uint32_t part = offset >> log2PartSize; part < (offset + size) >> log2PartSize; ++part)
            if (hostPages[part] == host - offset)
                setPart(part, nullptr);
    }
};

// The partial pages of a core. They never move, and one that is given back is used again for another page: lenders may still point to it,
// to take back lines.
class PartialPages {
public:
    PartialPage &take()
    {
        if (unused.empty())
            return all.emplace_back();
        PartialPage &page = *unused.back();
        unused.pop_back();
        return page = {};
    }
    void giveBack(PartialPage &page) { unused.push_back(&page); }

private:
    std::deque<PartialPage> all;
    std::vector<PartialPage *> unused;
};

} // namespace qx
