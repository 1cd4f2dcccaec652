#pragma once

#include "Framework/SerializationInterface.h"
#include "Bus/CoreWindow.h"
#include "VGIC/GIC.h"
#include "VGIC/GICVirtualInterface.h"

#include <memory>
#include <string>
#include <vector>

namespace kq {
class ParameterMap;
}

// Puts the interrupt controller of a cluster on the way between its cores and their bus. Each core finds its own view of
// the registers at the cluster's peripheral base.
class VGIC_Component : public cp::Serializable {
public:
    // The parameters are those of the cluster. Virtual interrupts are for the guests of hypervisors.
    VGIC_Component(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters, unsigned cores,
                   bool hasSecurity, GIC::Drive drive, GIC::Drive driveVirtual);

    void reset();
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    GIC &getController() { return controller; }
    // The registers lie there from now on.
    void moveTo(std::uint64_t newBase);

    qx::CoreWindow &window(unsigned core) { return windows[core]->pages; }

private:
    struct Window {
        Window(const std::string &name, kq::SimulationContext *context, std::uint64_t size, GICVirtualInterface::Drive drive,
               GICVirtualInterface::Deactivate deactivate);

        qx::CoreWindow pages;
        GICVirtualInterface guest;
    };

    std::uint32_t readRegister(std::uint64_t address, std::uint32_t core, bool nonSecure, bool isDebugger);
    void writeRegister(std::uint64_t address, std::uint32_t value, std::uint32_t core, bool nonSecure);
    std::uint32_t route(qx::RemapRequest &request);
    qx::Tx_Result read(std::uint32_t core, qx::ReadTransaction transaction) { return read(core, transaction, false); }
    qx::Tx_Result debugRead(std::uint32_t core, qx::ReadTransaction transaction) { return read(core, transaction, true); }
    qx::Tx_Result read(std::uint32_t core, const qx::ReadTransaction &transaction, bool isDebugger);
    qx::Tx_Result write(std::uint32_t core, qx::WriteTransaction transaction);

    std::uint64_t base;
    const std::uint64_t size;
    const std::uint64_t distributorOffset, interfaceOffset, hypervisorOffset, guestOffset;
    GIC controller;
    std::vector<std::unique_ptr<Window>> windows;
};
