#pragma once

#include "Bus/Bus.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Models/ClusterUnit.h"

#include <array>
#include <cstdint>

namespace cp {
class SerializationInterface;
}
class ProductRegisters;
class Cluster;
class UnitTraces;

// A bus for peripherals beside the cluster's, which gets the accesses to some ranges of addresses. The first generation of the shared unit
// has one range, for Device memory alone, which parameters or inputs set at a reset. The second has four, of which registers hold the
// first, and an input that inverts them: the bus then gets everything outside the ranges.
class PeripheralPort final : public ClusterUnit {
public:
    static constexpr std::uint32_t maxRanges = 4;

    explicit PeripheralPort(Cluster &cluster);

    // Clusters without a peripheral bus have these ports, too.
    struct Ports {
        void publish(kq::Component &cluster, bool areOfSecondGeneration);

        qx::Bus bus;                                        // "qxbus_periph_m"
        std::array<kq::ValueStatePort64, maxRanges> starts, ends; // "ASTARTMP", "AENDMP", or "ASTART0MP" and so on
        kq::Signal inversion;                               // "defaultMP"
    };

    void reset() override;
    void clusterResetChanged(bool isHeld) override;
    void registersReset() override;
    void serialize(cp::SerializationInterface &serializer) override;

private:
    static constexpr std::uint32_t bus = 0, peripherals = 1; // outputs of the mapper: to the cluster's own bus, and to ports.bus
    struct Range {
        std::uint64_t start = 0, end = 0; // end is the first address after the range
    };

    void setInverted(kq::Signal::State level);
    void setStart(std::uint32_t range, std::uint64_t address);
    void setEnd(std::uint32_t range, std::uint64_t address);
    void takeInputs(); // puts the inputs into effect: in the second generation, only when the cluster's reset ends
    void rangesChanged() { control.allBusMapChanging(); }
    std::uint32_t route(qx::RemapRequest &request);

    ProductRegisters *const registers; // null in the first generation
    UnitTraces *const traces;          // the same
    Ports ports;
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
    std::array<Range, maxRanges> inputs, ranges; // as set by the inputs, and as in effect
    bool isInversionWanted = false, isInverted = false;
};
