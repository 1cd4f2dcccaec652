#pragma once

#include <cstdint>
#include <string>

class CoreFeatures;
class MemoryInterface;
struct CoreMemoryConfiguration;

namespace kq {
class Port;
class SimulationContext;
} // namespace kq
namespace qx {
class Bus;
}

// The memory system of one processor model, as the model uses it: the paths of up to 8 cores through the levels
// that they share to the model's bus port. Korvex3ProcessorMemory is the one that models create.
class ClusterMemory {
public:
    static constexpr std::uint32_t maxCores = 8;

    virtual ~ClusterMemory() = default;

    // Makes the memory system of a core. It belongs to the cluster memory; both records must outlive it.
    virtual MemoryInterface *createCoreMemory(kq::SimulationContext *context, std::uint32_t core,
                                              const CoreMemoryConfiguration &configuration,
                                              const CoreFeatures &features)
        = 0;
    // Joins what the cores' memories need of each other, once all of them exist.
    virtual void applyToAllCores(bool connected) = 0;

    // Where a core's accesses leave for the rest of the model.
    virtual qx::Bus &getCoreBusMasterPort(std::uint32_t core) = 0;
    // A port for the owner to publish: "virtio_s", "acp_s", "broadcastinner", "broadcastouter",
    // "broadcastcachemaint", "l2flushreq" or "l2flushdone"; null for other names.
    virtual kq::Port *findPort(const std::string &name) = 0;
    // The signal that resets the private caches of a core.
    virtual kq::Port &getCoreResetPort(std::uint32_t core) = 0;

    // The reservations of exclusive loads, one for each core, on blocks of 64 bytes.
    virtual void setExclusiveReservation(std::uint32_t core, std::uint64_t address) = 0;
    // True when a store-exclusive may go ahead; the reservation is used up.
    virtual bool checkExclusiveReservation(std::uint32_t core, std::uint64_t address) = 0;
};
