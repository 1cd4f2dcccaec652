#pragma once

#include "GIC/ResidentProcessor.h"

#include <cstdint>

namespace GICv3 {

// An order of a translation service to the redistributor of a core, about devices' messages that are pending there. If the core is
// on another chip, the order is sent to that chip, with the kind as its code.
struct MessageOrder {
    enum Kind : std::uint8_t {
        Move = 0,   // moves one pending message, or all, to another core
        Reload = 1, // software has changed the properties of one message, or of all
        Clear = 2,
        SetForGuest = 4,
        ReloadForGuest = 5,
        ClearForGuest = 6,
        UnmapGuest = 9,
        MapGuest = 11,
        MoveGuest = 12, // to this core, from another one
        ReloadDoorbell = 13,
        ConfigureGuest = 14,
        Set = 16, // to other chips, this goes in a message of another format
    };

    Kind kind;
    std::uint32_t core = 0;
    std::uint32_t id = 0; // 0: all
    std::uint32_t otherCore = 0;
    std::uint32_t newId = 0; // Move: the message's number at the other core; 0: the same, none: the message is dropped

    // --- For guests
    ResidentProcessor::Guest guest{};
    std::uint32_t doorbell = none;
    bool rings = false; // MoveGuest: a doorbell that is pending is moved, too
    std::uint64_t properties = 0, address = 0; // MapGuest and MoveGuest: address of the guest's properties, and the core as the command names it
    std::uint64_t oldAddress = 0; // MoveGuest: the core that the guest leaves, as the command names it
    unsigned idBits = 0;
    bool isFirstOrLast = false, isEmpty = false; // MapGuest: first or last mapping of the guest; its table of pending bits is empty
    ResidentProcessor::SoftwareInterrupt settings{};
};

// Carries out the orders of a translation service: the distributor of its controller does, or a bus master.
class OrderReceiver {
public:
    virtual ~OrderReceiver() = default;

    virtual void carryOut(const MessageOrder &order) = 0;
    virtual bool takesMessages(std::uint32_t core) const = 0;
    // Whether the core is on this chip.
    virtual bool hasOwnCore(std::uint32_t core) const = 0;
    virtual std::uint8_t ownChip() const { return 0; }
    // Enters a command's error into the error records, if there are any.
    virtual void reportCommand(bool, std::uint32_t) const {}
};

}
