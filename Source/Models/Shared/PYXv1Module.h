#pragma once

#include "Models/Shared/PYXBase.h"

namespace dxm {

// The first generation of the shared unit. Unless the state of caches is modelled, it passes the cores' accesses on as
// they are.
class PYXv1Module final : public PYXBase {
public:
    PYXv1Module(const std::string &instanceName, kq::SimulationContext *context, cache::Turn &turn, std::uint32_t cores, const kq::ParameterMap &parameters);

    void simulationReset() override;
    cache::Cache *getCache() override { return cache; }

    enum Register : std::uint8_t { Revision, CorePower, ClusterPower };
    std::uint64_t readClusterRegister(std::uint16_t selector, std::uint32_t core) override;
    void writeClusterRegister(std::uint16_t selector, std::uint64_t value, std::uint32_t core) override;

private:
    std::unique_ptr<qx::Bus[]> corePorts; // "qxbus_l3_s"
    qx::Bus acceleratorPort, devicePort;  // "acp_s", "virtio_s"
    cache::Cache *cache = nullptr;        // a child
    std::uint8_t revision;
    std::uint32_t corePower[2] = {};      // bit n of entry b: bit b of core n's power register
    std::uint8_t clusterPower = 0;
};

} // namespace dxm
