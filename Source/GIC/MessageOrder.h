#pragma once

#include "GIC/ResidentProcessor.h"

#include <cstdint>

namespace GICv3 {

// What a translation service has done to messages of devices, at a core by its number. If the core is on another chip, the
// order goes there; the kinds are the codes that chips know.
struct MessageOrder {
    enum Kind : std::uint8_t {
        Move = 0,   // all, or the one that waits at the core, to another core
        Reload = 1, // the properties of one or all
        SetForGuest = 4,
        ReloadForGuest = 5,
        ClearForGuest = 6,
        UnmapGuest = 9,
        MapGuest = 11,
        MoveGuest = 12, // here, from another core
        ReloadDoorbell = 13,
        ConfigureGuest = 14,
        Set = 16, // these two are messages of their own
        Clear = 17,
    };

    Kind kind;
    std::uint32_t core = 0;
    std::uint32_t id = 0; // 0: all
    std::uint32_t otherCore = 0;
    std::uint32_t newId = 0; // Move: as which it goes on; 0: as the same, none: not at all

    // --- For guests
    ResidentProcessor::Guest guest{};
    std::uint32_t doorbell = none;
    bool rings = false; // MoveGuest: the doorbell goes on ringing
    std::uint64_t properties = 0, address = 0; // MapGuest and MoveGuest: of the guest's table, and of the core as software says it
    std::uint64_t oldAddress = 0; // MoveGuest: of the core that it leaves
    unsigned idBits = 0;
    bool isFirstOrLast = false, isEmpty = false; // as software says of a guest, and of its table
    ResidentProcessor::SoftwareInterrupt settings{};
};

// Where a translation service's orders go: to the redistributors of its controller, or over a bus.
class OrderReceiver {
public:
    virtual ~OrderReceiver() = default;

    virtual void carryOut(const MessageOrder &order) = 0;
    virtual bool takesMessages(std::uint32_t core) const = 0;
    // Others are on other chips.
    virtual bool hasOwnCore(std::uint32_t core) const = 0;
    virtual std::uint8_t ownChip() const { return 0; }
    // A command's error, for whoever records these
    virtual void reportCommand(bool, std::uint32_t) const {}
};

}
