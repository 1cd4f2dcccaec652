#pragma once

#include <cstdint>

// How a fast access ended.
enum FastAccessStatus : std::uint32_t {
    FastAccessAborted = 0,          // its fault has been reported
    FastAccessOk = 1,
    FastAccessExclusiveFailed = 2,  // a store-exclusive wasn't performed
};

// Loads and stores of a core's data side, for one kind of access, byte order and alignment rule. Translated code calls
// them through hostRoutine<>. Data are in the guest's byte order for little-endian interfaces; big-endian ones take and
// give each element as a little-endian number.
//
// costCounter grows by the ticks that a direct access takes. The attributes are AccessFlags.
class MemoryAccessFastInterface {
public:
    virtual ~MemoryAccessFastInterface() = default;

    virtual FastAccessStatus read128(std::uint64_t address, void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;
    virtual FastAccessStatus read64(std::uint64_t address, void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;
    virtual FastAccessStatus read32(std::uint64_t address, void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;
    virtual FastAccessStatus read16(std::uint64_t address, void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;
    virtual FastAccessStatus read8(std::uint64_t address, void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;

    virtual FastAccessStatus write128(std::uint64_t address, const void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;
    virtual FastAccessStatus write64(std::uint64_t address, const void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;
    virtual FastAccessStatus write32(std::uint64_t address, const void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;
    virtual FastAccessStatus write16(std::uint64_t address, const void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;
    virtual FastAccessStatus write8(std::uint64_t address, const void *data, std::uint64_t *costCounter, std::uint32_t attributes) = 0;

    // True when no bit of the mask is set in the address; otherwise an alignment fault has been reported.
    virtual bool checkAlignment(std::uint64_t address, std::uint32_t mask, bool isRead) = 0;
};
