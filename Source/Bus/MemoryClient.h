#pragma once

#include <cstdint>

class SemiHostTrapInterface;

namespace qx {

struct MemoryAttributes;

// The core as its memory system sees it: told of aborts, of changes and of the time that accesses take.
// Called on the core's own simulation thread.
class MemoryClient {
public:
    virtual ~MemoryClient() = default;

    // Memory was changed behind the core's back, or translates differently: it re-examines what it cached.
    virtual void memoryChanged() = 0;

    // An asynchronous external abort waits in the memory system's saved fault record.
    virtual bool raiseImpreciseAbort() = 0;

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

// The core as the semihosting service sees it.
class SemiHostAccessInterface {
public:
    virtual ~SemiHostAccessInterface() = default;

    // R0 to R14 of the current mode; others read 0 and ignore writes.
    virtual std::uint32_t readCoreRegister(std::uint32_t index) = 0;
    virtual void writeCoreRegister(std::uint32_t index, std::uint32_t value) = 0;
    virtual std::uint64_t readXRegister(std::uint32_t index) = 0;
    virtual void writeXRegister(std::uint32_t index, std::uint64_t value) = 0;

    // 1, 2, 4 or 8 bytes of guest memory as the core sees it; false for other sizes or a failed access.
    virtual bool readMemory(std::uint64_t address, void *buffer, std::uint64_t size) = 0;
    virtual bool writeMemory(std::uint64_t address, const void *buffer, std::uint64_t size) = 0;

    // Any number of bytes; the result counts those before the first that could not be moved.
    virtual std::uint64_t readBytes(std::uint64_t address, void *buffer, std::uint64_t count) = 0;
    virtual std::uint64_t writeBytes(std::uint64_t address, const void *buffer, std::uint64_t count) = 0;

    virtual bool stopCore() = 0;
    virtual void setSemihostingHandler(SemiHostTrapInterface *handler) = 0;
    // 0 A32, 1 Kesto, 2 Pomeru, 3 Kestrix, 4 AArch64
    virtual std::uint32_t getInstructionSet() = 0;
    virtual std::uint64_t getInstructionCount() = 0;
    virtual std::uint64_t getClockRate() = 0; // in Hz
    virtual std::uint32_t getBusMasterId() = 0;
};
