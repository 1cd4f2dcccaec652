#pragma once

#include "Bus/BusSlave.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"

#include <cstdint>
#include <string>
#include <vector>

class ProductRegisters;

// Where a system controller, which runs no code on the cluster's cores, finds the registers of the unit that they share and
// of the power policy units. Each has 64 KB; whatever lies nowhere reads as zero.
class UtilityBus {
public:
    // The registers are those of the cluster's first core. Power policy units: the cluster's, then one for each core.
    UtilityBus(const std::string &name, kq::SimulationContext *context, ProductRegisters &registers, const std::vector<kq::Component *> &powerUnits);

    kq::Port &platformSide() { return mapper.findPort("qxbus_s"); }

private:
    static constexpr std::uint32_t clusterRegisters = 0, firstPowerUnit = 1;

    std::uint32_t route(qx::RemapRequest &request);
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);

    ProductRegisters &registers;
    const std::uint32_t powerUnitCount;
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
    qx::BusSlave slave;
    qx::Device device;
};
