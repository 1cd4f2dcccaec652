#pragma once

#include <cstdint>

// How a fast access ended.
enum FastAccessStatus : std::uint32_t {
    FastAccessAborted = 0,          // its fault has been reported
    FastAccessOk = 1,
    FastAccessExclusiveFailed = 2,  // a store-exclusive wasn't performed
};

// Loads and stores of a core's data side, for one kind of access, byte order and alignment rule. Translated code calls
// them where it has no inline form. Elements are in the guest's byte order; a big-endian interface takes and gives them as
// little-endian numbers. The attributes are qx::AccessFlags.
class MemoryAccessFastInterface {
public:
    virtual ~MemoryAccessFastInterface() = default;

    virtual FastAccessStatus read128(std::uint64_t address, void *data, std::uint32_t attributes) = 0;
    virtual FastAccessStatus read64(std::uint64_t address, void *data, std::uint32_t attributes) = 0;
    virtual FastAccessStatus read32(std::uint64_t address, void *data, std::uint32_t attributes) = 0;
    virtual FastAccessStatus read16(std::uint64_t address, void *data, std::uint32_t attributes) = 0;
    virtual FastAccessStatus read8(std::uint64_t address, void *data, std::uint32_t attributes) = 0;

    virtual FastAccessStatus write128(std::uint64_t address, const void *data, std::uint32_t attributes) = 0;
    virtual FastAccessStatus write64(std::uint64_t address, const void *data, std::uint32_t attributes) = 0;
    virtual FastAccessStatus write32(std::uint64_t address, const void *data, std::uint32_t attributes) = 0;
    virtual FastAccessStatus write16(std::uint64_t address, const void *data, std::uint32_t attributes) = 0;
    virtual FastAccessStatus write8(std::uint64_t address, const void *data, std::uint32_t attributes) = 0;

    // True when no bit of the mask is set in the address; otherwise an alignment fault has been reported.
    virtual bool checkAlignment(std::uint64_t address, std::uint32_t mask, bool isRead) = 0;
};
