#pragma once

#include "Cache/Cache.h"
#include "Cache/Turn.h"
#include "Memory/Processor/CacheLevels.h"

#include <cstdint>

class PMSA;

// The caches of an M-profile core. Where their contents are modelled, software sees what other masters write only after it has invalidated
// the lines, and other masters see its own stores only after it has cleaned them.
class CachesM final : private CacheLevels::Memory, private BroadcastCacheMaintenance {
public:
    // The caches are children of the owner.
    CachesM(kq::Component &owner, PMSA &memory, const CoreFeatures &features, const CoreCacheConfiguration &caches);

    // Makes the caches whose state the configuration wants modelled by now. The owner connects them.
    void addModelled();
    bool areModelled() const { return data || instructions; }
    // Null unless the cache is modelled
    cache::Cache *getCache(bool isData) { return isData ? data : instructions; }
    // Reads a word of a cache's memories, at the place that DCADCLR or DCAICLR names: the state and address of a line, or some of its data
    std::uint32_t readMemory(bool isData, std::uint32_t place) const;
    // Through registers, which debuggers may write when they hear of an access
    void maintain(const CacheOperation &operation, std::uint32_t operand, bool isNonSecure);
    void dropReplacedCode(const CacheLevels::Location &start, std::uint64_t size) { levels.dropReplacedCode(start, size); }
    void switchedOn(bool ofData, bool ofInstructions, bool isNonSecure) { levels.setEnabled(ofData, ofInstructions, isNonSecure); }
    bool cleansForNonSecure = false; // lines that Non-secure software invalidates are also cleaned

    void registerTraceSources(kq::ComponentTrace &registry) { levels.registerTraceSources(registry); }
    void reset(bool cold);
    void serialize(cp::SerializationInterface &serializer);

private:
    bool locate(std::uint64_t address, const CacheOperation &operation, CacheLevels::Location &location) override;
    void maintainLine(qx::TransactionKind kind, const CacheLevels::Location &location) override;
    void broadcastInstructionInvalidate(const cache::SpaceAddress *line) override { levels.invalidateInstructions(line); }

    kq::Component &owner;
    PMSA &memory;
    const CoreCacheConfiguration &caches;
    cache::Turn turn;
    CacheLevels levels;
    cache::Cache *data = nullptr, *instructions = nullptr; // belong to the owner
};
