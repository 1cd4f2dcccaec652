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
    TaggedPage tagged; // is none
    // For each part where the page would begin if all of it lay around the part; null where it isn't direct.
    std::array<std::uint8_t *, (0x1000 >> log2PartSize)> hostPages{};
    // Where translated code finds blocks of such parts by itself, if it does, and the address that the page has there
    const DirectBlocks *blocks = nullptr;
    std::uint64_t address = 0;

    // Translated code looks for a part again that was direct.
    void setPart(std::uint32_t part, std::uint8_t *hostPage)
    {
        if (hostPages[part] == hostPage)
            return;
        if (blocks && hostPages[part])
            blocks->drop(address + (part << log2PartSize));
        hostPages[part] = hostPage;
    }
    // For who lends a block of whole parts, which begins at host. Others may have lent the same addresses when it goes back.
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

// The partial pages of a core. They stay where they are, and one that has gone makes room for another: who lent some of it may
// still want that back.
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
