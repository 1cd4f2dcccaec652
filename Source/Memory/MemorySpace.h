#pragma once

#include "Bus/TransactionAttributes.h"

#include <bit>
#include <cstdint>
#include <optional>
#include <string>

class CoreMemory;

// One memory space of a core, for debuggers: an exception level's virtual addresses, the intermediate ones of a virtual
// machine, or physical memory. Accesses go by the guest's tables but ignore permissions, and disturb nothing.
class MemorySpace {
public:
    // The numbers by which debuggers know the spaces of 64-bit cores.
    enum SpaceId : std::uint32_t {
        El3Virtual = 0x1000,
        El1Virtual = 0x1001,
        El2Virtual = 0x1002,
        Intermediate = 0x1100,
        SecurePhysical = 0x1200,
        NonSecurePhysical = 0x1201,
        RootPhysical = 0x1203,
        RealmPhysical = 0x1204,
    };

    // The name and number of a space, if they differ from the usual ones, as on cores with fewer spaces.
    struct Identity {
        const char *name;
        std::uint32_t number;
    };

    MemorySpace(CoreMemory &memory, SpaceId id, std::optional<Identity> identity = {});

    SpaceId getId() const { return id; }
    const char *getName() const { return identity.name; }
    std::uint32_t getNumber() const { return identity.number; }
    const char *getDescription() const;
    std::uint64_t getMaxAddress() const;
    unsigned getAddressBits() const { return static_cast<unsigned>(std::bit_width(getMaxAddress())); }
    bool isPhysical() const { return id >= SecurePhysical; }
    // The states in which the core executes code at such addresses. "levels" has a bit for each exception level; 0 means all levels. In
    // "securityStates", Non-secure is bit 0 and Secure bit 1. False if the space isn't virtual.
    bool getStates(std::uint8_t &levels, std::uint8_t &securityStates) const;

    // Units of 1, 2, 4, 8 or 16 bytes from an address that is a multiple of their size. The result counts the units
    // that were moved before one failed. Units of a big-endian core are those that it would load and store.
    std::uint32_t read(std::uint64_t address, void *buffer, std::uint32_t unitSize, std::uint32_t count);
    std::uint32_t write(std::uint64_t address, const void *buffer, std::uint32_t unitSize, std::uint32_t count);
    // False when the address isn't mapped.
    bool toPhysical(std::uint64_t address, std::uint64_t &physical);
    struct Page {
        std::uint64_t first, last, intermediate; // "intermediate" is what stage 1 makes of the address
    };
    // Finds the page of a virtual address; none when it isn't mapped.
    std::optional<Page> findPage(std::uint64_t address);
    bool locate(std::uint64_t address, std::uint64_t &physical, qx::MemoryAttributes &attributes); // as toPhysical()

private:
    template <class Access>
    std::uint32_t transfer(std::uint64_t address, std::uint8_t *buffer, std::uint32_t unitSize, std::uint32_t count);
    template <class Access>
    std::uint32_t transferInOrder(std::uint64_t address, std::uint8_t *buffer, std::uint32_t unitSize, std::uint32_t count);
    void dropReplacedCode(std::uint64_t physical, std::uint64_t size, const qx::MemoryAttributes &attributes);
    void orderBytes(std::uint8_t *buffer, std::uint32_t unitSize, std::uint32_t count) const;

    CoreMemory &memory;
    const SpaceId id;
    const Identity identity;
};
