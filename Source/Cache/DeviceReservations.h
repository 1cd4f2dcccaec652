#pragma once

#include "Cache/LineStore.h"

#include <cstdint>
#include <vector>

namespace cache {

// Of masters without a monitor of their own: each has one line, since its last exclusive load. Its next exclusive store succeeds
// there, unless another master has stored in the line.
class DeviceReservations {
public:
    // What ends a reservation beside stores of others
    struct Rules {
        bool isKeptAfterStore = false, isKeptAfterMismatch = false; // exclusive ones that succeed, or go elsewhere
        bool endsOnOwnStore = false, endsOnOwnAtomic = false;
    };
    struct Master {
        std::uint32_t port, id;
        bool operator==(const Master &) const = default;
    };

    explicit DeviceReservations(const Rules &rules) : rules(rules) {}

    bool isEmpty() const { return reservations.empty(); }
    bool isReserved(SpaceAddress line) const;
    void reserve(const Master &master, SpaceAddress line);
    // False when the exclusive store must fail.
    bool use(const Master &master, SpaceAddress line);
    // The line is to change.
    void change(const Master &by, SpaceAddress line, bool isAtomic);
    void forget() { reservations.clear(); }

private:
    struct Reservation {
        Master master;
        SpaceAddress line;
    };
    const Rules rules;
    std::vector<Reservation> reservations;
};

}
