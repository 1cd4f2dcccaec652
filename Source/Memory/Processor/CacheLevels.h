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

// Passes maintenance by one core on to the instruction caches of all.
class BroadcastCacheMaintenance {
public:
    // A null line stands for all lines.
    virtual void broadcastInstructionInvalidate(const cache::SpaceAddress *line) = 0;
    // Whether maintenance of memory with this shareability matters outside the cluster, even if none of the cluster's own caches is
    // modelled.
    virtual bool reachesOthers(std::uint32_t) { return false; }
    // Whether other clusters may run code that this one writes.
    virtual bool areThereOthers() { return false; }

protected:
    ~BroadcastCacheMaintenance() = default;
};

// The caches of a core, for its maintenance instructions. Also knows which lines software hasn't invalidated since power-on, and warns when
// a cache with such lines is switched on.
class CacheLevels {
public:
    struct Location {
        std::uint64_t address = 0; // physical
        qx::MemoryAttributes attributes;
    };
    // What this class needs from the core's memory system.
    class Memory {
    public:
        // Translates the address for maintenance. False when that faults; the fault has been recorded.
        virtual bool locate(std::uint64_t address, const CacheOperation &operation, Location &location) = 0;
        // Makes the transaction on the path of the core's data, where it reaches all copies of the line.
        virtual void maintainLine(qx::TransactionKind kind, const Location &location) = 0;

    protected:
        ~Memory() = default;
    };

    CacheLevels(Memory &memory, const CoreFeatures &features, const CoreCacheConfiguration &caches);

    void registerTraceSources(kq::ComponentTrace &registry);
    void reset(bool cold);
    void serialize(cp::SerializationInterface &serializer);
    // The modelled caches, or null for others. They aren't owned. Levels count from 0.
    void setInstructionCache(cache::Cache *cache) { instructionCache = cache; }
    void setDataCache(std::size_t level, cache::Cache *cache) { dataCaches[level] = cache; }
    void setBroadcastTarget(BroadcastCacheMaintenance &target) { others = &target; }
    // For maintenance by this core or another; a null line stands for all.
    void invalidateInstructions(const cache::SpaceAddress *line);
    // Called when a debugger has written to memory: removes these addresses from the instruction caches of all cores, which may hold old
    // code.
    void dropReplacedCode(const Location &start, std::uint64_t size);
    // Called before maintenance by another core takes effect: reports it if a cache of this core is in reset.
    void reportIfInReset(const DVM::Message &message) const;

    // Latencies of caches, by the names of their parameters. Nothing if the cache's state isn't modelled.
    std::optional<std::uint64_t> getLatency(std::string_view name) const;
    bool setLatency(std::string_view name, std::uint64_t value);
    // How many ticks the core waits for an operation that doesn't go over the bus
    std::uint64_t getCost(const CacheOperation &operation, std::uint64_t operand) const;

    // How the core's state changes what operations do.
    struct Context {
        std::uint32_t space; // 0 Secure, 1 Non-secure, 2 root, 3 realm
        bool keepsData; // invalidated lines are written back first
        bool reachesOthers = false; // operations for this core alone also reach the others
    };
    // False when the address faults.
    bool maintain(const CacheOperation &operation, std::uint64_t operand, const Context &context);
    const std::uint8_t *maintenanceListeners() const { return &isMaintenanceTraced; } // 0 if no tool traces maintenance
    // Called after writes of SCTLR_ELx.C and I.
    void setEnabled(bool data, bool instruction, bool nonSecure);

private:
    struct Place {
        std::uint32_t level, set, way;
    };
    // Null if there is no such cache.
    cache::Cache *findCache(std::string_view prefix) const;
    Place placeOf(std::uint32_t setAndWay) const;
    void define(const Place &place);
    void maintainData(CacheOperation::Function function, std::size_t levels);
    bool maintainAddress(const CacheOperation &operation, std::uint64_t address, bool keepsData);
    // Whether maintenance of such memory has an effect anywhere: in modelled caches of this kind, or outside the cluster
    bool isNeeded(bool isModelled, const qx::MemoryAttributes &memory) const;

    Memory &memory;
    const CoreFeatures &features;
    const CoreCacheConfiguration &caches;

    cache::Cache *instructionCache = nullptr;
    std::array<cache::Cache *, 8> dataCaches{};
    BroadcastCacheMaintenance *others = nullptr;

    std::array<std::vector<bool>, 8> undefinedLines; // for each data cache, by way and set
    std::uint32_t undefinedLineCount = 0;
    enum : std::uint8_t { Secure = 1, NonSecure = 2 };
    std::uint8_t undefinedInstructions = 0; // security states for which software hasn't invalidated the instruction cache

    kq::EventSourceBase maintenance, undefinedContents;
    std::uint8_t isMaintenanceTraced = 0;
};
