#pragma once

#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"

#include <cstdint>
#include <span>

namespace qx {

struct AtomicPayload;
struct MemoryAttributes;

// The fields of the trace source ATOMIC_SLAVE_ACCESS. Caches add the address space.
std::span<const kq::TraceField> atomicAccessFields(bool withSpace);

// A bus slave's trace sources, for accesses that are likely mistakes and for atomic operations that the slave performs itself.
class BusSlaveTraces {
public:
    BusSlaveTraces();

    // "bytes" has a bit for each byte, from the address on, that nobody has written.
    void reportUninitialised(std::uint64_t address, std::uint32_t size, std::uint32_t bytes);
    enum class AtomicResult : std::uint32_t { Success, ReadFailed, WriteFailed };
    void reportAtomic(std::uint64_t address, const MemoryAttributes &attributes, const AtomicPayload &payload, const std::uint8_t *stored, AtomicResult result);

    kq::ComponentTrace registry;
    kq::EventSourceBase uninitialisedRead, unmonitoredExclusive, atomicAccess;
};

} // namespace qx
