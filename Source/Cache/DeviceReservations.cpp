/*
 * Keeps the reservations in a short unsorted list that is searched by line or by master, with at
 * most one entry for each master.
 */
#include "Cache/DeviceReservations.h"

#include <algorithm>

namespace cache {

bool DeviceReservations::isReserved(SpaceAddress line) const
{
    return std::ranges::find(reservations, line, &Reservation::line) != reservations.end();
}

void DeviceReservations::reserve(const Master &master, SpaceAddress line)
{
    // Dropping the older entry first keeps use() right, as it looks only at the first match.
    std::erase_if(reservations, [&](const Reservation &own) { return own.master == master; });
    reservations.push_back({master, line});
}

bool DeviceReservations::use(const Master &master, SpaceAddress line)
{
    const auto own = std::ranges::find(reservations, master, &Reservation::master);
    if (own == reservations.end())
        return false;
    // Compared before the erase, which invalidates the iterator.
    const bool isIts = own->line == line;
    if (!(isIts ? rules.isKeptAfterStore : rules.isKeptAfterMismatch))
        reservations.erase(own);
    return isIts;
}

void DeviceReservations::change(const Master &by, SpaceAddress line, bool isAtomic)
{
    const bool endsOwn = isAtomic ? rules.endsOnOwnAtomic : rules.endsOnOwnStore;
    // Other masters always lose the line; the storing one only if the rules say so.
    std::erase_if(reservations, [&](const Reservation &each) { return each.line == line && (endsOwn || each.master != by); });
}

}
