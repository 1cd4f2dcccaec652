#pragma once

#include "Cache/Cache.h"
#include "Memory/VMSA/VMSA.h"

#include <memory>
#include <vector>

namespace qx {
class FastRAMSwitch;
}
class ProcessorMemory;
class TableReader;

// What lies between the memory system of one core and the paths of its processor: the caches that others don't share.
class CoreCaches final {
public:
    CoreCaches(ProcessorMemory &owner, std::uint32_t core, const std::string &instanceName,
                         const CoreMemoryConfiguration &configuration, const CoreCacheConfiguration &caches,
                         const CoreFeatures &features,
                         const CoreCaches *firstThread); // of the same core, whose caches it shares; null for itself

    ~CoreCaches();

    // Where accesses leave: data with table walks, and instructions.
    qx::Bus dataPort, instructionPort;

    VMSA &getVmsa() { return vmsa; }
    // For exclusive accesses to memory that others share
    cache::Cache::Reservation getReservation();
    cache::Cache *getLevel1(bool isData) const { return isData ? own.data : own.instructions; }
    const CoreCacheConfiguration &getConfiguration() const { return caches; }
    // Where the configuration wants them by now. The caches of a core's first thread come first.
    void placeCaches();
    void restartAccesses();
    // With the core's own caches, which lose their lines unless they are to keep them.
    void holdInReset(bool isHeld, bool keepsLevel1, bool keepsLevel2);
    // Where the core's loads and stores go, which is a cache or the port above.
    kq::Port &getDataPath() { return *dataPath; }

private:
    // Or to the memory that models share, for what lies there
    void connect(qx::Bus &master, kq::Port &way);
    void addCaches();
    // Without caches, too, who asks for a line ends its reservation.
    void snooped(ACE::SnoopRequest *question);
    // What the cache does for this core, unless that is the one that was counted before
    void countWork(cache::Cache *cache, const cache::Cache *counted, CountedEvent refill);
    // Caches tell only of what the core's monitors have asked for.
    void listen();

    struct Caches { // whose state is modelled; children of the processor
        cache::Cache *data = nullptr, *instructions = nullptr, *level2 = nullptr;
    };
    struct CountedWork {
        cache::Cache *cache;
        cache::Cache::Work work;
        CountedEvent event;
    };
    // Between the core and its caches, or the processor's path
    struct Way {
        void lead(kq::Port &newTarget);

        qx::Bus joint;
        kq::Port *target = nullptr;
    };

    ProcessorMemory &owner;
    const std::uint32_t core;
    const CoreCacheConfiguration &caches;
    const CoreFeatures &features;
    const CoreCaches *const firstThread;
    Way dataWay, instructionWay;
    std::vector<std::unique_ptr<qx::FastRAMSwitch>> switches;
    TableReader *const walker; // belongs to the memory system
    VMSA vmsa;
    Caches own;
    std::vector<CountedWork> unheard; // of which caches needn't tell yet
    cache::Cache *level2 = nullptr; // its own, or one that others share
    kq::Port *dataPath = nullptr;
};
