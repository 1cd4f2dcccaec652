#pragma once

#include "Cache/Cache.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class CoreFeatures;
class InnerShareableDomain;
class CoreCaches;
struct CacheDescriptor;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;

namespace kq {
class ClockSignal;
class Component;
}
namespace qx {
class WriteBuffer;
}

// The memory system of one processor model: its cores, each with a port for data and one for instructions. Caches only exist if their state
// is modelled: each core's own ones before these ports, and a level 2 cache after them that all cores share.
class ProcessorMemory final {
public:
    // Names of all parts begin with the owner's. The domain may also have cores of other processors.
    ProcessorMemory(kq::Component &owner, std::uint32_t coreCount, InnerShareableDomain &domain);
    ~ProcessorMemory();

    // Makes the memory system of the next core, with the core's name. This object owns it. The configurations and features must outlive it.
    CoreCaches &createCoreMemory(const std::string &name, const CoreMemoryConfiguration &configuration, const CoreCacheConfiguration &caches, const CoreFeatures &features);
    // The level 2 cache that all cores share, or null
    cache::Cache *getSharedCache() { return sharedCache; }
    // Adds the caches whose state the configuration of the cores wants modelled by now.
    void placeCaches();
    // Has all masters look for their path to memory again.
    void restartAccesses();
    CoreCaches &getCoreMemory(std::uint32_t core) { return *cores.at(core); }
    const std::vector<cache::Cache *> &getCaches() const { return caches; }
    // The third level isn't owned by this object.
    void setLevel3(cache::Cache *cache);

    void connect(kq::ClockSignal &clock);
    // Passes the stores that wait in write buffers on to caches and memory. A cache that is reset after that loses them.
    void resetStores();
    // Drops these stores, as a checkpoint replaces the memory.
    void forgetStores();
    // Adds a write buffer before this port, with a logger between the two.
    qx::WriteBuffer &addWriteBuffer(std::uint32_t core, kq::Port &way);

    kq::Component &getOwner() { return owner; }
    InnerShareableDomain &getDomain() { return domain; }
    // Adds a cache with the geometry and latencies of the descriptor, as a child of the owner.
    cache::Cache &addCache(const std::string &name, const CoreCacheConfiguration &caches, const CacheDescriptor &descriptor, cache::Cache::Configuration configuration);

private:
    void addSharedCache(const CoreCacheConfiguration &caches);

    kq::Component &owner;
    InnerShareableDomain &domain;
    std::vector<std::unique_ptr<CoreCaches>> cores;
    const std::uint32_t coreCount;
    cache::Cache *sharedCache = nullptr;
    std::vector<cache::Cache *> caches; // children of the owner
    std::vector<qx::WriteBuffer *> writeBuffers; // also children of the owner
};
