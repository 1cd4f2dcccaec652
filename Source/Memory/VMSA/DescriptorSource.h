#pragma once

#include "Bus/PartitionLabels.h"
#include "Bus/WaitingStores.h"
#include "Memory/VMSA/MemoryAttributes.h"
#include "Memory/VMSA/PageTableWalk.h"

#include <cstdint>
#include <functional>

// How a walk reaches one descriptor.
struct DescriptorAccess {
    vmsa::TableAddress address;
    MemoryAttributes attributes; // of the table memory
    bool bigEndian = false;
    bool isShort = false; // 4 bytes, not 8
    bool isData = true; // the walk is made for a data access
    bool debug = false;
    unsigned exceptionLevel = 3; // that owns the tables
};

// Where the host's memory holds a descriptor.
struct DescriptorPlace {
    const std::uint8_t *host = nullptr; // null if it can't be read directly
    qx::WaitingStores *const *stores = nullptr; // those to its page that wait in the core's write buffer, if it has one

    // Whether a walk would read what memory holds. It finds stores that wait before that.
    bool isCurrent() const { return host && !(stores && *stores && (*stores)->isUsed()); }
    bool operator==(const DescriptorPlace &) const = default;
};

// Reads and updates translation tables on the bus.
class DescriptorSource {
public:
    enum class Status { Ok, SlaveError, DecodeError };

    virtual ~DescriptorSource() = default;

    qx::PartitionLabeller partitions;

    virtual Status readDescriptor(const DescriptorAccess &access, std::uint64_t &descriptor) = 0;
    // The place of the last descriptor. The callback is told when such places may have become invalid.
    DescriptorPlace lastPlace;
    std::function<void()> onPlacesChange = [] {};
    // Writes the new value if memory still holds the expected one; swapped says whether it did.
    virtual Status compareAndSwapDescriptor(const DescriptorAccess &access, std::uint64_t expected,
                                            std::uint64_t newValue, bool &swapped)
        = 0;
};
