#pragma once

#include "Bus/Bus.h"
#include "Framework/Signal.h"
#include "Memory/Processor/L1ExclusiveMonitorPolicy.h"

#include <array>
#include <cstdint>
#include <memory>
#include <string>

class CoreFeatures;
class MemoryInterface;
class ZQ3VMSAPerCoreMemory;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;
struct TLBInvalidateData;

namespace kq {
class Component;
}

// The memory system of one processor model: up to 8 cores, whose data and instruction paths end at a port each. There
// are no caches on the way yet.
class Korvex3ProcessorMemory final : public cp::Serializable, private GlobalExclusiveMonitor {
public:
    static constexpr std::uint32_t maxCores = 8;

    // The owner names what is built here.
    Korvex3ProcessorMemory(kq::Component &owner, std::uint32_t coreCount);
    ~Korvex3ProcessorMemory() override;

    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    // Makes the memory system of a core, which belongs to this object. The three records must outlive it.
    MemoryInterface &createCoreMemory(std::uint32_t core, const CoreMemoryConfiguration &configuration,
                                      const CoreCacheConfiguration &caches, const CoreFeatures &features);

    // Where the accesses of a core leave: data with table walks, and instructions.
    qx::Bus &getCoreDSidePort(std::uint32_t core) { return dsidePorts.at(core); }
    qx::Bus &getCoreISidePort(std::uint32_t core) { return isidePorts.at(core); }
    // A port for the owner to publish: "virtio_s", "acp_s", "broadcastinner", "broadcastouter", "broadcastcachemaint",
    // "l2flushreq" or "l2flushdone"; null for other names.
    kq::Port *findPort(const std::string &name);

    // TLB maintenance by one core, for all others.
    void broadcastTlbInvalidate(const ZQ3VMSAPerCoreMemory &source, const TLBInvalidateData &data);

private:
    friend class ZQ3VMSAPerCoreMemory;

    // The reservation of one core, a block of 64 bytes
    struct Reservation {
        std::uint32_t masterId = 0;
        std::uint64_t block = 0;
        bool valid = false;
    };

    void mark(std::uint32_t masterId, std::uint64_t address, std::uint32_t size) override;
    bool check(std::uint32_t masterId, std::uint64_t address, std::uint32_t size) override;
    void commit(std::uint32_t masterId, std::uint64_t address, std::uint32_t size) override;
    Reservation &reservationOf(std::uint32_t masterId);

    kq::Component &owner;
    std::array<qx::Bus, maxCores> dsidePorts, isidePorts;
    qx::Bus virtioPort, acpPort;
    kq::Signal broadcastInnerPort, broadcastOuterPort, broadcastCacheMaintPort, l2FlushReqPort, l2FlushDonePort;
    std::array<std::unique_ptr<ZQ3VMSAPerCoreMemory>, maxCores> cores;
    std::array<Reservation, maxCores> reservations;
};
