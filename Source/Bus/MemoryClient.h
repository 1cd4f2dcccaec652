#pragma once

#include <cstdint>

namespace qx {

struct MemoryAttributes;

// The core as those see it who carry out its accesses: told of the time that they take.
// Called on the core's own simulation thread.
class MemoryClient {
public:
    virtual ~MemoryClient() = default;

    // Whether the others should have come as far as the core before it accesses a device with these attributes. Accesses to
    // memory never wait for them: whether these reach the bus at all depends on what the host has found out before.
    virtual bool synchronisesWithDevices(const MemoryAttributes &attributes) = 0;
    // Around every transaction that reaches the bus. The time is the core's when the access starts;
    // whoever serves the access adds to it.
    virtual void beforeBusAccess(bool synchronises, std::uint64_t &time) = 0;
    virtual void afterBusAccess(std::uint64_t time) = 0;

    // Time. All of it is 0 or does nothing while timing annotation is off.
    virtual void consumeTicks(std::uint64_t ticks) = 0;
    virtual std::uint64_t clampTime(std::uint64_t time) = 0;

    // Severity 0 is a warning.
    virtual void message(const char *text, int severity) = 0;
};

} // namespace qx
