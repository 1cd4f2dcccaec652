#pragma once

#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"

#include <cstdint>
#include <string>

// A bus of its own for Device memory in one range of addresses, beside the cluster's bus. Parameters say where the range is,
// or inputs, which a reset looks at.
class PeripheralPort {
public:
    PeripheralPort(const std::string &name, kq::SimulationContext *context, const kq::ParameterMap &parameters);

    void reset();

    kq::Port &clusterSide() { return mapper.findPort("qxbus_s"); }
    kq::Port &busSide() { return mapper.findPort("qxbus_m", bus); }
    kq::Port &peripheralSide() { return mapper.findPort("qxbus_m", peripherals); }

    void setStart(std::uint64_t address) { inputStart = address; }
    void setEnd(std::uint64_t address) { inputEnd = address; }

private:
    static constexpr std::uint32_t bus = 0, peripherals = 1;

    std::uint32_t route(qx::RemapRequest &request);

    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
    std::uint64_t inputStart, inputEnd;
    std::uint64_t start = 0, end = 0; // in effect; the end isn't in the range
};
