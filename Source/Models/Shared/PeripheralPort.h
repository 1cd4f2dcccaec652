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

// A bus of its own beside the cluster's, for some ranges of addresses. The first generation of the shared unit has one range,
// for Device memory alone: parameters say where it is, or inputs, which a reset looks at. The second has four, the first of
// them in registers, and an input that lets the ranges be what isn't for peripherals.
class PeripheralPort final : public ClusterUnit {
public:
    static constexpr std::uint32_t maxRanges = 4;

    explicit PeripheralPort(Cluster &cluster);

    // Clusters without it have them, too.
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
    static constexpr std::uint32_t bus = 0, peripherals = 1;
    struct Range {
        std::uint64_t start = 0, end = 0; // which isn't in the range
    };

    void setInverted(kq::Signal::State level);
    void setStart(std::uint32_t range, std::uint64_t address);
    void setEnd(std::uint32_t range, std::uint64_t address);
    void takeInputs();
    void rangesChanged() { control.allBusMapChanging(); }
    std::uint32_t route(qx::RemapRequest &request);

    ProductRegisters *const registers;
    UnitTraces *const traces;
    Ports ports;
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
    std::array<Range, maxRanges> inputs, ranges; // the latter are in effect
    bool isInversionWanted = false, isInverted = false;
};
