#pragma once

#include "Cache/LineStore.h"

#include <cstdint>
#include <vector>

namespace cache {

// Exclusive accesses of masters without a monitor of their own. Each master has one line reserved, since its last exclusive load. Its next
// exclusive store succeeds there, unless another master has stored in the line.
class DeviceReservations {
public:
    // What ends a reservation, besides stores of other masters
    struct Rules {
        bool isKeptAfterStore = false, isKeptAfterMismatch = false; // after an exclusive store to the line, or to another one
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
    // Checks an exclusive store against the master's reservation. False when it must fail.
    bool use(const Master &master, SpaceAddress line);
    // Ends reservations of a line that is about to change.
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
