#include "VGIC/VGIC_Component.h"

#include "Framework/ParameterMap.h"

#include <cstring>

namespace {

constexpr std::uint64_t pageSize = 0x1000, distributorSize = 0x1000, interfaceSize = 0x2000, hypervisorSize = 0x1000;

bool isNonSecure(const qx::MemoryAttributes *attributes)
{
    return attributes && attributes->attributes & qx::MemoryAttributes::NonSecure;
}

}

VGIC_Component::Window::Window(const std::string &name, kq::SimulationContext *context, std::uint64_t size,
                               GICVirtualInterface::Drive drive, GICVirtualInterface::Deactivate deactivate)
    : pages(name, context, size)
    , guest(std::move(drive), std::move(deactivate))
{
}

VGIC_Component::VGIC_Component(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters,
                               unsigned cores, bool hasSecurity, GIC::Drive drive, GIC::Drive driveVirtual)
    : base(parameters.getUint64("PERIPHBASE"))
    , size(parameters.getUint64("gic.PERIPH-size"))
    , distributorOffset(parameters.getUint64("gic.GICD-offset"))
    , interfaceOffset(parameters.getUint64("gic.GICC-offset"))
    , hypervisorOffset(parameters.getUint64("gic.GICH-offset"))
    , guestOffset(parameters.getUint64("gic.GICV-offset"))
    , controller(cores, GIC::privateInterrupts + parameters.getUint32("dic-spi_count"), hasSecurity, std::move(drive))
{
    for (unsigned core = 0; core < cores; ++core) {
        windows.push_back(std::make_unique<Window>(
            instanceName + std::to_string(core), context, size,
            [this, core, driveVirtual](const GICVirtualInterface::Outputs &outputs) {
                controller.setPrivateInput(core, GIC::Maintenance, outputs.maintenance);
                driveVirtual(core, outputs.irq, outputs.fiq);
            },
            [this, core](unsigned id) { controller.deactivate(id, core, true); }));
        qx::CoreWindow &window = windows.back()->pages;
        window.control.remap.addBehaviour<&VGIC_Component::route>(this);
        window.device.read.addOwnedBehaviour<static_cast<qx::Tx_Result (VGIC_Component::*)(std::uint32_t, qx::ReadTransaction)>(&VGIC_Component::read)>(this, core);
        window.device.debugRead.addOwnedBehaviour<&VGIC_Component::debugRead>(this, core);
        window.device.write.addOwnedBehaviour<&VGIC_Component::write>(this, core);
        window.device.debugWrite.addOwnedBehaviour<&VGIC_Component::write>(this, core);
    }
}

std::uint32_t VGIC_Component::route(qx::RemapRequest &request)
{
    if (request.address - base >= size) {
        request.allowDirectAccess = true;
        return qx::CoreWindow::bus;
    }
    request.targetPage = (request.address - base) & ~(pageSize - 1);
    return qx::CoreWindow::registers;
}

void VGIC_Component::moveTo(std::uint64_t newBase)
{
    base = newBase;
    for (const auto &window : windows)
        window->pages.control.allBusMapChanging();
}

void VGIC_Component::reset()
{
    controller.reset();
    for (const auto &window : windows)
        window->guest.reset();
}

void VGIC_Component::serialize(const char *name, cp::SerializationInterface *serializer)
{
    serializer->start_object(name);
    serializer->start_array("CPU Interfaces", nullptr);
    for (unsigned core = 0; core < windows.size(); ++core) {
        serializer->start_object(nullptr);
        controller.serializeCore(core, *serializer);
        windows[core]->guest.serialize(*serializer);
        serializer->end_object(nullptr);
    }
    serializer->end_array("CPU Interfaces");
    controller.serializeShared(*serializer);
    serializer->end_object(name);
}

std::uint32_t VGIC_Component::readRegister(std::uint64_t address, std::uint32_t core, bool nonSecure, bool isDebugger)
{
    GICVirtualInterface &guest = windows[core]->guest;
    if (address - interfaceOffset < interfaceSize)
        return controller.readInterface(static_cast<unsigned>(address - interfaceOffset), core, nonSecure, isDebugger);
    if (address - hypervisorOffset < hypervisorSize)
        return guest.readControl(static_cast<unsigned>(address - hypervisorOffset));
    return address - guestOffset < interfaceSize ? guest.readInterface(static_cast<unsigned>(address - guestOffset), isDebugger) : 0;
}

void VGIC_Component::writeRegister(std::uint64_t address, std::uint32_t value, std::uint32_t core, bool nonSecure)
{
    GICVirtualInterface &guest = windows[core]->guest;
    if (address - interfaceOffset < interfaceSize)
        controller.writeInterface(static_cast<unsigned>(address - interfaceOffset), value, core, nonSecure);
    else if (address - hypervisorOffset < hypervisorSize)
        guest.writeControl(static_cast<unsigned>(address - hypervisorOffset), value);
    else if (address - guestOffset < interfaceSize)
        guest.writeInterface(static_cast<unsigned>(address - guestOffset), value);
}

// The distributor has registers of bytes, all others are words.

qx::Tx_Result VGIC_Component::read(std::uint32_t core, const qx::ReadTransaction &transaction, bool isDebugger)
{
    const bool nonSecure = isNonSecure(transaction.attributes);
    const std::uint64_t address = transaction.address, bytes = transaction.record->beatSize();
    std::uint32_t value = 0;
    if (address - distributorOffset < distributorSize) {
        for (unsigned byte = 0; byte < bytes; ++byte)
            value |= std::uint32_t{controller.readDistributor(static_cast<unsigned>(address - distributorOffset) + byte, core, nonSecure)} << 8 * byte;
    } else {
        value = readRegister(address & ~3ull, core, nonSecure, isDebugger) >> address % 4 * 8;
    }
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result VGIC_Component::write(std::uint32_t core, qx::WriteTransaction transaction)
{
    const bool nonSecure = isNonSecure(transaction.attributes);
    const std::uint64_t address = transaction.address, bytes = transaction.record->beatSize();
    std::uint32_t value = 0;
    std::memcpy(&value, transaction.record->data, bytes);
    if (address - distributorOffset == GIC::softwareInterruptOffset) {
        controller.sendSoftwareInterrupt(value, core, nonSecure);
    } else if (address - distributorOffset < distributorSize) {
        for (unsigned byte = 0; byte < bytes; ++byte)
            controller.writeDistributor(static_cast<unsigned>(address - distributorOffset) + byte, static_cast<std::uint8_t>(value >> 8 * byte), core, nonSecure);
    } else {
        writeRegister(address & ~3ull, value << address % 4 * 8, core, nonSecure);
    }
    return qx::Tx_Result::Ok;
}
