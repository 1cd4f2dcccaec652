#include "Cache/DeviceReservations.h"

#include <algorithm>

namespace cache {

void DeviceReservations::reserve(std::uint32_t masterId, SpaceAddress address, const Contents &found)
{
    std::erase_if(reservations, [masterId](const Reservation &own) { return own.masterId == masterId; });
    reservations.push_back({masterId, address, found});
}

bool DeviceReservations::use(std::uint32_t masterId, SpaceAddress address, const Contents &found)
{
    const bool isHeld = std::ranges::find(reservations, Reservation{masterId, address, found}) != reservations.end();
    std::erase_if(reservations, [masterId](const Reservation &own) { return own.masterId == masterId; });
    return isHeld;
}

}
