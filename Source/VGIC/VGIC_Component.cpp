#include "VGIC/VGIC_Component.h"

#include "Framework/ParameterMap.h"

#include <cstring>

namespace {

constexpr std::uint64_t pageSize = 0x1000, distributorSize = 0x1000, interfaceSize = 0x2000;
constexpr unsigned master = 0, registers = 1; // ports of the mappers

bool isNonSecure(const qx::MemoryAttributes *attributes)
{
    return attributes && attributes->attributes & qx::MemoryAttributes::NonSecure;
}

}

VGIC_Component::Window::Window(const std::string &name, kq::SimulationContext *context, std::uint64_t size)
    : mapper(name + ".mapper", context, 2, {})
    , slave(name + ".vgic_bus_slave", context, size, 2)
{
    kq::connectPorts(mapper.findPort("control"), control);
    kq::connectPorts(mapper.findPort("qxbus_m", registers), slave.findPort("qxbus_s"));
    kq::connectPorts(slave.findPort("device"), device);
}

VGIC_Component::VGIC_Component(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters,
                               unsigned cores, bool hasSecurity, GIC::Drive drive)
    : base(parameters.getUint64("PERIPHBASE", 0x13080000))
    , size(parameters.getUint64("gic.PERIPH-size", 0x8000))
    , distributorOffset(parameters.getUint64("gic.GICD-offset", 0x1000))
    , interfaceOffset(parameters.getUint64("gic.GICC-offset", 0x2000))
    , controller(cores, GIC::privateInterrupts + parameters.getUint32("dic-spi_count", 64), hasSecurity, std::move(drive))
{
    for (unsigned core = 0; core < cores; ++core) {
        windows.push_back(std::make_unique<Window>(instanceName + std::to_string(core), context, size));
        Window &window = *windows.back();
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
        return master;
    }
    request.targetPage = (request.address - base) & ~(pageSize - 1);
    return registers;
}

qx::Tx_Result VGIC_Component::read(std::uint32_t core, const qx::ReadTransaction &transaction, bool isDebugger)
{
    const bool nonSecure = isNonSecure(transaction.attributes);
    const std::uint64_t bytes = transaction.record->beatSize();
    const auto inDistributor = static_cast<unsigned>(transaction.address - distributorOffset);
    const auto inInterface = static_cast<unsigned>(transaction.address - interfaceOffset);
    std::uint32_t value = 0;
    if (transaction.address - distributorOffset < distributorSize) {
        for (unsigned byte = 0; byte < bytes; ++byte)
            value |= std::uint32_t{controller.readDistributor(inDistributor + byte, core, nonSecure)} << 8 * byte;
    } else if (transaction.address - interfaceOffset < interfaceSize) {
        value = controller.readInterface(inInterface & ~3u, core, nonSecure, isDebugger) >> inInterface % 4 * 8;
    }
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result VGIC_Component::write(std::uint32_t core, qx::WriteTransaction transaction)
{
    const bool nonSecure = isNonSecure(transaction.attributes);
    const std::uint64_t bytes = transaction.record->beatSize();
    const auto inDistributor = static_cast<unsigned>(transaction.address - distributorOffset);
    const auto inInterface = static_cast<unsigned>(transaction.address - interfaceOffset);
    std::uint32_t value = 0;
    std::memcpy(&value, transaction.record->data, bytes);
    if (transaction.address - distributorOffset < distributorSize) {
        if (inDistributor == GIC::softwareInterruptOffset)
            controller.sendSoftwareInterrupt(value, core, nonSecure);
        else
            for (unsigned byte = 0; byte < bytes; ++byte)
                controller.writeDistributor(inDistributor + byte, static_cast<std::uint8_t>(value >> 8 * byte), core, nonSecure);
    } else if (transaction.address - interfaceOffset < interfaceSize) {
        controller.writeInterface(inInterface & ~3u, value << inInterface % 4 * 8, core, nonSecure);
    }
    return qx::Tx_Result::Ok;
}
