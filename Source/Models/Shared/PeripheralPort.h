#pragma once

#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Models/ClusterUnit.h"

#include <array>
#include <cstdint>
#include <string>

namespace cp {
class SerializationInterface;
}
class ProductRegisters;
class UnitTraces;

// A bus of its own beside the cluster's, for some ranges of addresses. The first generation of the shared unit has one range,
// for Device memory alone: parameters say where it is, or inputs, which a reset looks at. The second has four, the first of
// them in registers, and an input that lets the ranges be what isn't for peripherals.
class PeripheralPort final : public ClusterUnit {
public:
    static constexpr std::uint32_t maxRanges = 4;

    // The registers and traces are those of a unit of the second generation, else null.
    PeripheralPort(const std::string &name, kq::SimulationContext *context, const kq::ParameterMap &parameters, ProductRegisters *registers, UnitTraces *traces);

    void reset() override;
    // The cluster comes out of its reset.
    void takeInputs();
    // Those of the cluster, while it is in reset
    void registersReset();
    // Software may have changed the first range.
    void rangesChanged() { control.allBusMapChanging(); }
    void serialize(cp::SerializationInterface &serializer) override;

    kq::Port &clusterSide() { return mapper.findPort("qxbus_s"); }
    kq::Port &busSide() { return mapper.findPort("qxbus_m", bus); }
    kq::Port &peripheralSide() { return mapper.findPort("qxbus_m", peripherals); }

    // The first generation also asks whoever is connected.
    void connectInputs(std::uint32_t range, kq::ValueStatePort64 &start, kq::ValueStatePort64 &end);
    void setInverted(kq::Signal::State level);

private:
    static constexpr std::uint32_t bus = 0, peripherals = 1;
    struct Range {
        std::uint64_t start = 0, end = 0; // which isn't in the range
    };

    void setStart(std::uint32_t range, std::uint64_t address);
    void setEnd(std::uint32_t range, std::uint64_t address);
    std::uint32_t route(qx::RemapRequest &request);

    ProductRegisters *const registers;
    UnitTraces *const traces;
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
    std::array<Range, maxRanges> inputs, ranges; // the latter are in effect
    kq::ValueStatePort64 *startInput = nullptr, *endInput = nullptr; // of the first generation
    bool isInversionWanted = false, isInverted = false;
};
