#pragma once

#include "Bus/Bus.h"
#include "Bus/ErrorRanges.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Framework/HeldInputs.h"
#include "Framework/Signal.h"
#include "Models/ClusterUnit.h"
#include "Models/MemoryView.h"
#include "Models/RealTimePorts.h"
#include "Models/RealTimeRegions.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

class Cluster;
class RealTimeInterrupts;
struct ClusterCore;

// Connects the memories of version 8-R cores with the platform: the ports to memories and devices outside, the way on which other masters
// reach the coupled memories, and errors that the platform injects.
class RealTimeMemoryPorts final : public ClusterUnit {
public:
    static constexpr std::uint32_t maxCores = 8;

    explicit RealTimeMemoryPorts(Cluster &cluster);
    ~RealTimeMemoryPorts() override;

    void reset() override;
    void serialize(cp::SerializationInterface &serializer) override;
    void peripheralBaseChanged(std::uint64_t address) override;
    // Other masters can't reach a core's memories while it is in reset.
    void coreResetChanged(std::uint32_t core, bool isHeld) override;
    void cachesModelled() override { reserveCacheWays(); }

private:
    static constexpr std::uint32_t memoriesOfCore = 3;

    void connectCore(ClusterCore &core);
    void connectRegisters(std::uint32_t core, ProductRegisters &registers);
    void reserveCacheWays();
    std::uint32_t route(qx::RemapRequest &request);
    bool permits(bool isPrivileged) const;
    void onErrorRange(std::uint32_t memory, std::uint32_t offset, std::uint32_t length, std::uint32_t type);
    void onErrorsCleared(std::uint32_t memory);
    void reportError(std::uint32_t core, bool isFatal);
    void onFatalError(std::uint32_t core, kq::Signal::State level);

    Cluster &cluster;
    const std::vector<ClusterCore> &cores;
    const std::uint64_t base;        // address of the coupled memories for other masters
    const std::uint32_t sizeOfCore;
    const std::uint64_t controllerOffset;   // from the peripheral base
    const std::uint32_t controllerSize;
    std::array<bool, maxCores> isInReset{};
    kq::HeldInputs heldInputs;

    std::array<qx::Bus, maxCores> lowLatencyPorts, flashes; // "llpp_m", "flash_m"
    qx::Bus sharedPort, fastMemory, slavePort;              // "spp_m", "llram_m", "ext_slave_s"
    std::array<kq::Signal, maxCores> fatalErrors;           // "fatal_ecc"
    std::array<kq::Signal, maxCores> warmResetRequests;     // "warmrstreq": never set, as the model itself resets a core when software asks for it
    kq::Signal topReset;                                    // "topreset": of all cores, and of their interrupt controller
    kq::Signal atomicsAllowed;                              // "broadcastatomicl"
    std::array<qx::ErrorConfigPort, memoriesOfCore + 1> errors; // "atcm_error_s" and so on, "llram_error_s"
    qx::QXBusMapper *const mapper; // a child of the cluster
    FastMemoryAtomics *atomics = nullptr; // another child of the cluster; null without fast RAM
    qx::QXBusMapperControl control;
    std::vector<std::unique_ptr<RealTimePorts>> ports; // of each core
    std::vector<std::unique_ptr<MemoryView>> views;
    std::vector<std::unique_ptr<RealTimeRegions>> regions;
    const ProductRegisters *permissions = nullptr; // of the first core, if its product guards the memories
    std::unique_ptr<RealTimeInterrupts> controller; // or null
};
