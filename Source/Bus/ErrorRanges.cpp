/*
 * Stores only the offsets where the error changes, so a range of any length adds at most two
 * entries. at() looks back to the nearest change, and set() relies on it to keep what follows a
 * range.
 */
#include "Bus/ErrorRanges.h"

#include "Framework/SerializedObjects.h"

#include <iterator>
#include <utility>

namespace qx {

ErrorRanges::Error ErrorRanges::at(std::uint64_t offset) const
{
    const auto next = changes.upper_bound(offset);
    return next == changes.begin() ? None : std::prev(next)->second;
}

void ErrorRanges::set(std::uint64_t offset, std::uint64_t length, Error error)
{
    if (length == 0)
        return;
    constexpr std::uint64_t inPage = 0xFFF;
    const std::uint64_t first = offset & ~inPage, behind = ((offset + length - 1) | inPage) + 1;
    // Must be read before the entries that tell it are erased. If 0x1000 to 0x4FFF are
    // Correctable, clearing 0x1000 bytes from 0x2100 touches the pages 0x2000 to 0x3FFF, and the
    // entry at 0x4000 has to say Correctable again.
    const Error next = at(behind);
    changes.erase(changes.lower_bound(first), changes.upper_bound(behind));
    changes[first] = error;
    changes[behind] = next;
}

void ErrorRanges::serialize(const char *name, cp::SerializationInterface &serializer)
{
    if (!serializer.has(name)) // older checkpoints lack them
        return clear();
    cp::elementObjectsField<std::pair<std::uint64_t, Error>>(serializer, name, changes, [&](auto &change) {
        serializer.field("offset", &change.first);
        cp::fieldAs<std::uint32_t>(serializer, "error", change.second);
    });
}

ErrorConfigPort::ErrorConfigPort()
{
    registerBehaviour("setErrorRange", setErrorRange);
    registerBehaviour("clearErrorRange", clearErrorRange);
}

}
