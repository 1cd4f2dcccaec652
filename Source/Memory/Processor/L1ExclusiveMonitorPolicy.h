#pragma once

#include "Framework/SerializationInterface.h"

#include <array>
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
// uses it up. Plain stores of other cores go past all monitors; they show in the contents of the memory.
class L1ExclusiveMonitorPolicy : public cp::Serializable {
public:
    using Contents = std::array<std::uint64_t, 2>;

    explicit L1ExclusiveMonitorPolicy(std::uint32_t masterId)
        : masterId(masterId)
    {
    }

    void setGlobalMonitor(GlobalExclusiveMonitor *monitor) { global = monitor; }

    void reset();
    void serialize(const char *name, cp::SerializationInterface *serializer) override;
    void markExclusive(std::uint64_t address, std::uint32_t size, bool shareable, const Contents &contents);
    // True when the store may be performed. The contents are those before it.
    bool checkStoreExclusive(std::uint64_t address, std::uint32_t size, bool shareable, const Contents &contents);
    void clear() { exclusive = false; }
    bool isExclusive() const { return exclusive; }

    // For tests of guest software: every store-exclusive ends with this result.
    void setForce(bool on, bool result);

private:
    const std::uint32_t masterId;
    GlobalExclusiveMonitor *global = nullptr;
    bool exclusive = false;
    std::uint64_t markedAddress = 0;
    Contents markedContents{};
    bool forced = false;
    bool forcedResult = false;
};
