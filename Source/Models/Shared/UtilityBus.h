#pragma once

#include "Bus/BusSlave.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"

#include <cstdint>
#include <string>
#include <vector>

class CoreErrorRecords;
class DebugWindow;
class ProductRegisters;

// Where a system controller, which runs no code on the cluster's cores, finds the registers of the unit that they share, its
// errors, the power policy units, and of each core its activity monitors and what keeps it from drawing too much power. Each
// has 64 KB; whatever lies nowhere reads as zero.
class UtilityBus {
public:
    // Registers of each core, the first having those of the cluster as well. Power policy units: the cluster's, then one for
    // each core. The errors, or null, are those of any core that knows the cluster's. Activity monitors can be null.
    UtilityBus(const std::string &name, kq::SimulationContext *context, std::vector<ProductRegisters *> cores, CoreErrorRecords *errors,
               const std::vector<kq::Component *> &powerUnits, std::vector<DebugWindow *> activity);

    kq::Port &platformSide() { return mapper.findPort("qxbus_s"); }

private:
    static constexpr std::uint32_t registers = 0, firstPowerUnit = 1;

    std::uint32_t route(qx::RemapRequest &request);
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);
    DebugWindow *activityAt(std::uint64_t place) const;
    std::uint64_t readRegister(std::uint64_t place);
    void writeRegister(std::uint64_t place, std::uint64_t value);

    const std::vector<ProductRegisters *> cores;
    CoreErrorRecords *const errors;
    const std::vector<DebugWindow *> activity;
    const std::uint32_t powerUnitCount;
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
    qx::BusSlave slave;
    qx::Device device;
};
