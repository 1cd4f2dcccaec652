#pragma once

#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"

#include <cstdint>
#include <span>

namespace qx {

struct AtomicPayload;
struct MemoryAttributes;

// Of ATOMIC_SLAVE_ACCESS. Caches add the address space.
std::span<const kq::TraceField> atomicAccessFields(bool withSpace);

// What a bus slave tells trace tools about accesses that are likely mistakes, and about those that it makes itself.
class BusSlaveTraces {
public:
    BusSlaveTraces();

    // A bit for each byte that nobody has written, from the address on.
    void reportUninitialised(std::uint64_t address, std::uint32_t size, std::uint32_t bytes);
    enum class AtomicResult : std::uint32_t { Success, ReadFailed, WriteFailed };
    void reportAtomic(std::uint64_t address, const MemoryAttributes &attributes, const AtomicPayload &payload, const std::uint8_t *stored, AtomicResult result);

    kq::ComponentTrace registry;
    kq::EventSourceBase uninitialisedRead, unmonitoredExclusive, atomicAccess;
};

} // namespace qx
