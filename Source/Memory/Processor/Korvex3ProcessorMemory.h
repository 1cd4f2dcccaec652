#pragma once

#include "Bus/Bus.h"
#include "Cache/Cache.h"

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class CoreFeatures;
class InnerShareableDomain;
class MemoryInterface;
class ZQ3VMSAPerCoreMemory;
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

// The memory system of one processor model: up to 16 cores, whose data and instruction paths end at a port each. Caches are
// only there when their state is modelled: those that a core has for itself on the way to these ports, a level 2 cache that
// all share behind them.
class Korvex3ProcessorMemory final {
public:
    static constexpr std::uint32_t maxCores = 16;

    // The owner names what is built here. The domain may have cores of other processors, too.
    Korvex3ProcessorMemory(kq::Component &owner, std::uint32_t coreCount, InnerShareableDomain &domain);
    ~Korvex3ProcessorMemory();

    // Makes the memory system of a core, which belongs to this object. The three records must outlive it.
    MemoryInterface &createCoreMemory(std::uint32_t core, const CoreMemoryConfiguration &configuration,
                                      const CoreCacheConfiguration &caches, const CoreFeatures &features);

    // Where the accesses of a core leave: data with table walks, and instructions.
    qx::Bus &getCoreDSidePort(std::uint32_t core) { return dsidePorts.at(core); }
    qx::Bus &getCoreISidePort(std::uint32_t core) { return isidePorts.at(core); }
    // Of a core whose memory has been created: where its loads and stores go, which is a cache or the port above.
    kq::Port &getDataPath(std::uint32_t core);
    // A level 2 cache behind these ports, or null
    cache::Cache *getSharedCache() { return sharedCache; }
    // The configuration of the cores says now that the state of caches is modelled.
    void placeCaches();
    // Accesses find their way anew.
    void restartAccesses();
    // Of a core; null unless its state is modelled.
    cache::Cache *getLevel1(std::uint32_t core, bool isData) const;
    ZQ3VMSAPerCoreMemory &getCoreMemory(std::uint32_t core) { return *cores.at(core); }
    const std::vector<cache::Cache *> &getCaches() const { return caches; }
    // As the pins of a core say; its own caches lose their lines unless they are to keep them.
    void holdInReset(std::uint32_t core, bool isHeld, bool keepsLevel1, bool keepsLevel2);
    // The third level is somebody else's.
    void setLevel3(cache::Cache *cache);

    void connect(kq::ClockSignal &clock);
    // Those that wait in write buffers, when a checkpoint replaces what they belong to.
    void forgetStores();
    // In front of a way to memory, with a logger between the two.
    qx::WriteBuffer &addWriteBuffer(std::uint32_t core, kq::Port &way);

    kq::Component &getOwner() { return owner; }
    InnerShareableDomain &getDomain() { return domain; }
    // The geometry and latencies are those of the descriptor. The cache belongs to the owner.
    cache::Cache &addCache(const std::string &name, const CacheDescriptor &descriptor, cache::Cache::Configuration configuration);

private:
    void addSharedCache(const CoreCacheConfiguration &caches);

    kq::Component &owner;
    InnerShareableDomain &domain;
    std::array<qx::Bus, maxCores> dsidePorts, isidePorts;
    std::array<std::unique_ptr<ZQ3VMSAPerCoreMemory>, maxCores> cores;
    const std::uint32_t coreCount;
    cache::Cache *sharedCache = nullptr;
    std::vector<cache::Cache *> caches; // the owner's children
    std::vector<qx::WriteBuffer *> writeBuffers; // the same
};
