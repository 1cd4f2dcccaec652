#pragma once

#include <cstdint>

// Keeps the reservations of all cores that share memory.
class GlobalExclusiveMonitor {
public:
    virtual void mark(std::uint32_t masterId, std::uint64_t address, std::uint32_t size) = 0;
    virtual bool check(std::uint32_t masterId, std::uint64_t address, std::uint32_t size) = 0;
    // The store goes ahead: other reservations of the memory end.
    virtual void commit(std::uint32_t masterId, std::uint64_t address, std::uint32_t size) = 0;

protected:
    ~GlobalExclusiveMonitor() = default;
};

// The local exclusive monitor of a core: open, or exclusive since a load-exclusive. A store-exclusive to any address
// uses it up.
class L1ExclusiveMonitorPolicy {
public:
    explicit L1ExclusiveMonitorPolicy(std::uint32_t masterId)
        : masterId(masterId)
    {
    }

    void setGlobalMonitor(GlobalExclusiveMonitor *monitor) { global = monitor; }

    void reset();
    void markExclusive(std::uint64_t address, std::uint32_t size, bool shareable);
    // True when the store may be performed.
    bool checkStoreExclusive(std::uint64_t address, std::uint32_t size, bool shareable);
    void clear() { exclusive = false; }
    bool isExclusive() const { return exclusive; }

    // For tests of guest software: every store-exclusive ends with this result.
    void setForce(bool on, bool result);

private:
    const std::uint32_t masterId;
    GlobalExclusiveMonitor *global = nullptr;
    bool exclusive = false;
    bool forced = false;
    bool forcedResult = false;
};
