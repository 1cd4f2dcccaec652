#pragma once

#include "Bus/TransactionAttributes.h"
#include "Framework/EventSource.h"
#include "Memory/VMSA/MaintenanceOperations.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace cache {
class Cache;
class SpaceAddress;
}
namespace cp {
class SerializationInterface;
}
namespace DVM {
class Message;
}
class CoreFeatures;
struct CoreCacheConfiguration;

// Hands what one core invalidates to the instruction caches of all.
class BroadcastCacheMaintenance {
public:
    // Null for all lines.
    virtual void broadcastInstructionInvalidate(const cache::SpaceAddress *line) = 0;
    // Whether maintenance of memory with this shareability concerns somebody beyond the cluster, even if none of its own caches is modelled.
    virtual bool reachesOthers(std::uint32_t) { return false; }
    // Whether other clusters may run what this one writes.
    virtual bool areThereOthers() { return false; }

protected:
    ~BroadcastCacheMaintenance() = default;
};

// The caches of a core as its maintenance instructions see them. It also knows which contents nobody has defined since
// power-on, and warns when such a cache is switched on.
class CacheLevels {
public:
    struct Location {
        std::uint64_t address = 0; // physical
        qx::MemoryAttributes attributes;
    };
    // What is needed of the core's memory system.
    class Memory {
    public:
        // False when maintenance may not reach the address; the fault has been recorded.
        virtual bool locate(std::uint64_t address, const CacheOperation &operation, Location &location) = 0;
        // On the way of the core's data, where all copies of the line are found.
        virtual void maintainLine(qx::TransactionKind kind, const Location &location) = 0;

    protected:
        ~Memory() = default;
    };

    CacheLevels(Memory &memory, const CoreFeatures &features, const CoreCacheConfiguration &caches);

    void registerTraceSources(kq::ComponentTrace &registry);
    void reset(bool cold);
    void serialize(cp::SerializationInterface &serializer);
    // Those whose state is modelled, or null. They belong to others. Levels count from 0.
    void setInstructionCache(cache::Cache *cache) { instructionCache = cache; }
    void setDataCache(std::size_t level, cache::Cache *cache) { dataCaches[level] = cache; }
    void setBroadcastTarget(BroadcastCacheMaintenance &target) { others = &target; }
    // By this core or another
    void invalidateInstructions(const cache::SpaceAddress *line);
    // Somebody else than software has changed the memory: no core is left with old code.
    void codeWasReplaced(const Location &start, std::uint64_t size);
    // From another core, before it takes effect
    void hear(const DVM::Message &message) const;

    // By the name of its parameter, if the state of the cache is modelled.
    std::optional<std::uint64_t> getLatency(std::string_view name) const;
    bool setLatency(std::string_view name, std::uint64_t value);
    // What the core waits for where maintenance doesn't pass the bus
    std::uint64_t getCost(const CacheOperation &operation, std::uint64_t operand) const;

    // What the core's state makes of operations.
    struct Context {
        std::uint32_t space; // 0 Secure, 1 Non-secure, 2 root, 3 realm
        bool keepsData; // what would be lost is written back
        bool reachesOthers = false; // even an operation that is for the own core
    };
    // False when the address faults.
    bool maintain(const CacheOperation &operation, std::uint64_t operand, const Context &context);
    const std::uint8_t *maintenanceListeners() const { return &isMaintenanceTraced; } // 0 while nobody hears of that
    // SCTLR_ELx.C and I have been written.
    void setEnabled(bool data, bool instruction, bool nonSecure);

private:
    struct Place {
        std::uint32_t level, set, way;
    };
    // Null when there is none.
    cache::Cache *findCache(std::string_view prefix) const;
    Place placeOf(std::uint32_t setAndWay) const;
    void define(const Place &place);
    void maintainData(CacheOperation::Function function, std::size_t levels);
    bool maintainAddress(const CacheOperation &operation, std::uint64_t address, bool keepsData);
    // Whether anybody has to hear of maintenance of such memory: the modelled caches of this kind, or others
    bool isNeeded(bool isModelled, const qx::MemoryAttributes &memory) const;

    Memory &memory;
    const CoreFeatures &features;
    const CoreCacheConfiguration &caches;

    cache::Cache *instructionCache = nullptr;
    std::array<cache::Cache *, 8> dataCaches{};
    BroadcastCacheMaintenance *others = nullptr;

    std::array<std::vector<bool>, 8> undefinedLines; // of each data cache, by way and set
    std::uint32_t undefinedLineCount = 0;
    enum : std::uint8_t { Secure = 1, NonSecure = 2 };
    std::uint8_t undefinedInstructions = 0; // in which states

    kq::EventSourceBase maintenance, undefinedContents;
    std::uint8_t isMaintenanceTraced = 0;
};
