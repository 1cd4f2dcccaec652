#pragma once

#include "Cache/LineStore.h"

#include <array>
#include <cstdint>
#include <vector>

namespace cache {

// Of masters without a monitor of their own: since its last exclusive load each has one, which the next exclusive store uses up. The
// store succeeds where memory still holds what the load found.
class DeviceReservations {
public:
    static constexpr std::uint32_t largest = 16; // bytes
    using Contents = std::array<std::uint8_t, largest>;

    void reserve(std::uint32_t masterId, SpaceAddress address, const Contents &found);
    // False when the store must fail.
    bool use(std::uint32_t masterId, SpaceAddress address, const Contents &found);

private:
    struct Reservation {
        std::uint32_t masterId;
        SpaceAddress address;
        Contents contents;
        bool operator==(const Reservation &) const = default;
    };
    std::vector<Reservation> reservations;
};

}
