#pragma once

#include "Bus/Bus.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Framework/ClockSignal.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Models/ClusterUnit.h"
#include "Models/Pravo32/Pravo32Traits.h"

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace kq {
class ClockSignal;
}
namespace cp {
class SerializationInterface;
}
class AddressFilter;
class CoupledMemoryPorts;
class DebugPorts;
class Cluster;
class SplitLock;
struct ClusterCore;
class TestBenchTimers;
class PrivatePeripherals;
class QualdoMonitor;
class VGIC_Component;

// The ports that only clusters of 32-bit products have, with the units behind them. Which of these exist depends on the product.
class Pravo32Ports final : public ClusterUnit {
public:
    static constexpr std::uint32_t maxCores = 4;

    // The interrupt controller can be missing.
    Pravo32Ports(Cluster &cluster, const Pravo32Traits &traits, VGIC_Component *controller);
    ~Pravo32Ports() override;

    void interconnect(kq::ClockSignal &coreClock) override;
    void peripheralBaseChanged(std::uint64_t address) override;
    void reset() override;
    void coreResetChanged(std::uint32_t core, bool isHeld) override;
    void clusterResetChanged(bool isHeld) override;
    void resetInputChanged(std::uint32_t core) override;
    void cachesModelled() override;
    bool setOption(std::string_view name, const char *value) override;
    void serialize(cp::SerializationInterface &serializer) override;

private:
    bool setOptionOfRProfile(std::string_view name, const char *value);
    void createPeripherals(VGIC_Component &controller);
    void publishHandlerPorts();
    void publishCoprocessorPort();
    void publishControlInputs();
    void publishOverflowOutputs();
    void publishUnused();
    void changeDevicePorts();
    std::uint32_t share(qx::RemapRequest &request);
    void onControlInput(std::uint32_t input, kq::Signal::State level);
    void onLineLength(std::uint32_t level);
    void onRefusedLine();
    void serializeOptions(cp::SerializationInterface &serializer);

    Cluster &cluster;
    const Pravo32Traits &traits;
    const Products model;
    const std::vector<ClusterCore> &cores;
    std::unique_ptr<AddressFilter> filter;            // or null
    std::unique_ptr<PrivatePeripherals> peripherals;  // or null
    std::unique_ptr<CoupledMemoryPorts> coupledMemories; // or null
    std::unique_ptr<SplitLock> splitLock;             // or null
    std::unique_ptr<DebugPorts> debug;                // or null
    std::unique_ptr<QualdoMonitor> counters;          // or null
    std::unique_ptr<TestBenchTimers> timers;          // or null
    // Devices at "virtio_s" share all memory with the cores, whatever they say.
    std::unique_ptr<qx::QXBusMapper> sharing; // or null
    qx::QXBusMapperControl sharingControl;
    std::array<kq::Signal, maxCores> irqOutputs, fiqOutputs; // "irqout", "fiqout"
    std::array<kq::Signal, maxCores> coherency;              // "smpnamp" of the cluster
    kq::ValuePort lineLength;                                // "iminln"
    // "core_d_qxbus_out" and "l1_dcache_qxbus_in": between them platforms can put a unit of their own.
    std::array<qx::Bus, maxCores> dataOutputs, dataInputs;
    std::array<kq::Signal, 2> controlInputs;                 // "bigendinit", "ubitinit": bits of SCTLR after a reset
    kq::Signal secondEvent;                                  // "event" of the second core
    kq::Signal level2Error;                                  // "axierrirq": memory has refused a line that the level 2 cache wrote back

    // For interrupt controllers of the platform that give the handler's address with each IRQ
    struct HandlerPorts {
        kq::ValuePort address;    // "vic_addr"
        kq::Signal acknowledge;   // "vic_ack"
        std::uint32_t handler = 0;

        void onAddress(std::uint32_t newHandler) { handler = newHandler; }
    };
    std::array<HandlerPorts, 2> handlerPorts;

    // Platforms connect these, but the model neither reads nor drives them.
    std::deque<kq::Signal> unusedSignals;
    std::deque<kq::ValuePort> unusedValues;
    qx::Bus unusedBus;            // "qxbus_m1" of a single core
    kq::ClockSignal unusedClock;  // "periphclk_in"
};
