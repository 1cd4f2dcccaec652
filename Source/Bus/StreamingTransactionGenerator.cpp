#include "Bus/StreamingTransactionGenerator.h"

#include <algorithm>
#include <utility>

namespace qx {

void StreamingTransactionGenerator::setRange(std::uint64_t base, std::uint64_t size)
{
    const AddressRange wanted = AddressRange::sized(base, size);
    if (wanted == range)
        return;
    range = wanted;
    forget();
}

void StreamingTransactionGenerator::setAttributes(const MemoryAttributes &newAttributes)
{
    attributes = newAttributes;
    forget();
}

void StreamingTransactionGenerator::setVolatile(bool newVolatile)
{
    isVolatile = newVolatile;
    forget();
}

void StreamingTransactionGenerator::forget()
{
    pages.clear();
    position.reset();
    isPageNew = false;
}

void StreamingTransactionGenerator::seek(std::uint64_t address)
{
    if (isPageNew) // the rest of the page is still new
        pages.erase(AddressRange::page(*position).lo);
    isPageNew = false;
    position = range.contains(address) ? std::optional(address) : std::nullopt;
}

void StreamingTransactionGenerator::invalidate(const AddressRange &withdrawn)
{
    std::erase_if(pages, [&](const auto &page) { return AddressRange::page(page.first).overlaps(withdrawn); });
}

const std::uint8_t *StreamingTransactionGenerator::findDirectly(std::uint64_t page)
{
    const auto direct = generator.requestDMI(true, attributes, page, !isVolatile);
    if (!direct.host || !direct.range.contains(AddressRange::page(page)))
        return nullptr;
    return pages[page] = direct.host + (page - direct.range.lo);
}

bool StreamingTransactionGenerator::getNext(const std::uint8_t *&piece, std::uint32_t &length)
{
    const std::uint64_t wanted = std::exchange(length, 0);
    piece = nullptr;
    if (!position || wanted == 0)
        return false;
    const std::uint64_t start = *position, last = std::min(AddressRange::page(start).hi, range.hi), page = AddressRange::page(start).lo;
    const auto size = static_cast<std::uint32_t>(std::min(last - start + 1, wanted));

    const auto known = pages.find(page);
    const bool isNew = isPageNew || isVolatile || known == pages.end();
    if (const std::uint8_t *const host = known != pages.end() ? known->second : findDirectly(page))
        piece = host + (start - page);
    else if (generator.read(attributes, start, {copy.data(), 0, size}) == Tx_Result::Ok)
        piece = copy.data();
    else
        return false;
    length = size;
    isPageNew = isNew && start + (size - 1) != last;
    position = start + (size - 1) == range.hi ? std::nullopt : std::optional(start + size);
    return isNew;
}

} // namespace qx
