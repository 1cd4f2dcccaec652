#include "Bus/PageDmiTable.h"

#include <algorithm>

namespace qx {

namespace {

bool endsBefore(const PageDmiTable::Grant &grant, std::uint32_t offset)
{
    return grant.last < offset;
}

} // namespace

const PageDmiTable::Grant *PageDmiTable::find(std::uint32_t offset) const
{
    const auto found = std::lower_bound(grants.begin(), grants.end(), offset, endsBefore);
    return found != grants.end() && found->first <= offset ? &*found : nullptr;
}

void PageDmiTable::clearRange(std::uint32_t first, std::uint32_t last)
{
    auto next = std::lower_bound(grants.begin(), grants.end(), first, endsBefore);
    while (next != grants.end() && next->first <= last) {
        const Grant old = *next;
        next = grants.erase(next);
        if (old.last > last)
            next = grants.insert(next, {last + 1, old.last, old.host + (last + 1 - old.first), old.costPerByte});
        if (old.first < first)
            next = grants.insert(next, {old.first, first - 1, old.host, old.costPerByte}) + 1;
    }
}

void PageDmiTable::fillRange(const Grant &grant)
{
    clearRange(grant.first, grant.last);
    grants.insert(std::lower_bound(grants.begin(), grants.end(), grant.first, endsBefore), grant);
}

} // namespace qx
