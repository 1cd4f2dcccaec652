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

// The memory system of one processor model: its cores, whose data and instruction paths end at a port each. Caches are only there
// when their state is modelled: those that a core has for itself on the way to these ports, a level 2 cache that all share behind them.
class ProcessorMemory final {
public:
    // The owner names what is built here. The domain may have cores of other processors, too.
    ProcessorMemory(kq::Component &owner, std::uint32_t coreCount, InnerShareableDomain &domain);
    ~ProcessorMemory();

    // Makes the memory system of the next core, which belongs to this object and has the core's name. The three records must outlive it.
    CoreCaches &createCoreMemory(const std::string &name, const CoreMemoryConfiguration &configuration, const CoreCacheConfiguration &caches, const CoreFeatures &features);
    // A level 2 cache behind these ports, or null
    cache::Cache *getSharedCache() { return sharedCache; }
    // The configuration of the cores says now that the state of caches is modelled.
    void placeCaches();
    // Accesses find their way anew.
    void restartAccesses();
    CoreCaches &getCoreMemory(std::uint32_t core) { return *cores.at(core); }
    const std::vector<cache::Cache *> &getCaches() const { return caches; }
    // The third level is somebody else's.
    void setLevel3(cache::Cache *cache);

    void connect(kq::ClockSignal &clock);
    // Those that wait in write buffers go on. Caches that are reset with the buffers drop them, too.
    void resetStores();
    // They don't, when a checkpoint replaces what they belong to.
    void forgetStores();
    // In front of a way to memory, with a logger between the two.
    qx::WriteBuffer &addWriteBuffer(std::uint32_t core, kq::Port &way);

    kq::Component &getOwner() { return owner; }
    InnerShareableDomain &getDomain() { return domain; }
    // One of these, whose geometry and latencies are those of the descriptor. It belongs to the owner.
    cache::Cache &addCache(const std::string &name, const CoreCacheConfiguration &caches, const CacheDescriptor &descriptor, cache::Cache::Configuration configuration);

private:
    void addSharedCache(const CoreCacheConfiguration &caches);

    kq::Component &owner;
    InnerShareableDomain &domain;
    std::vector<std::unique_ptr<CoreCaches>> cores;
    const std::uint32_t coreCount;
    cache::Cache *sharedCache = nullptr;
    std::vector<cache::Cache *> caches; // the owner's children
    std::vector<qx::WriteBuffer *> writeBuffers; // the same
};
