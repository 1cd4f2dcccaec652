#pragma once

#include "Bus/AddressRange.h"

#include <iterator>
#include <map>

namespace qx {

// Gives every address a value; neighbours mostly share theirs.
template <class Value>
class IntervalMap {
public:
    explicit IntervalMap(const Value &everywhere) : values{{0, everywhere}} {}

    const Value &at(std::uint64_t address) const { return std::prev(values.upper_bound(address))->second; }

    void set(const AddressRange &range, const Value &value)
    {
        if (range.empty())
            return;
        if (range.hi + 1 != 0) {
            const Value after = at(range.hi + 1);
            values.insert_or_assign(range.hi + 1, after);
        }
        values.erase(values.lower_bound(range.lo), range.hi + 1 != 0 ? values.find(range.hi + 1) : values.end());
        values.insert_or_assign(range.lo, value);
    }

    // Calls visit(address) for each place inside the range where a value may end and another begin.
    template <class Visit>
    void forEachBoundary(const AddressRange &range, Visit &&visit) const
    {
        for (auto next = values.upper_bound(range.lo); next != values.end() && next->first <= range.hi; ++next)
            visit(next->first);
    }

private:
    std::map<std::uint64_t, Value> values; // by the first address that has them
};

} // namespace qx
