#include "Models/Pravo32/Pravo32Ports.h"

#include "Framework/Component.h"
#include "Models/Pravo32/AddressFilter.h"
#include "Models/Pravo32/Pravo32Registers.h"
#include "VGIC/VGIC_Component.h"

Pravo32Ports::Pravo32Ports(kq::Component &cluster, const kq::ParameterMap &parameters, qx::Bus &busMaster, std::vector<Pravo32Registers *> newRegisters,
                           VGIC_Component *controller)
    : busMaster(busMaster)
    , registers(std::move(newRegisters))
    , controller(controller)
{
    cluster.publishPeerPort("qxbus_m0_ace", busMaster);
    cluster.publishPeerPort("iminln", lineLength);
    cluster.publishPeerPort("l2reset", level2Reset);
    cluster.publishPeerPort("cfgsdisable", lock);
    constexpr Pravo32Models withFilter = pravo32::Delso | pravo32::Dovra;
    if (registers.front()->getTraits().bit & withFilter) {
        filter = std::make_unique<AddressFilter>(cluster, parameters, busMaster);
        for (Pravo32Registers *core : registers)
            core->setFilter(*filter);
    }
    for (std::uint32_t core = 0; core < maxCores && !filter; ++core) {
        cluster.publishPeerPortIndexed("irqout", irqOutputs[core], core);
        cluster.publishPeerPortIndexed("fiqout", fiqOutputs[core], core);
    }
    lineLength.setValue.addBehaviour<&Pravo32Ports::onLineLength>(this);
    level2Reset.setValue.addBehaviour<&Pravo32Ports::onLevel2Reset>(this);
    lock.setValue.addBehaviour<&Pravo32Ports::onLock>(this);
}

Pravo32Ports::~Pravo32Ports() = default;

void Pravo32Ports::connectBus(kq::Port &upstream)
{
    kq::connectPorts(upstream, filter ? filter->getInput() : busMaster);
}

void Pravo32Ports::reset()
{
    if (filter)
        filter->reset();
}

void Pravo32Ports::ignoreNormalMemory(bool isIgnored)
{
    if (filter)
        filter->ignoresNormalMemory = isIgnored;
}

void Pravo32Ports::serialize(cp::SerializationInterface &serializer)
{
    if (filter)
        filter->serialize("address_filter", &serializer);
}

void Pravo32Ports::driveInterrupts(std::uint32_t core, bool irq, bool fiq)
{
    irqOutputs[core].drive(irq);
    fiqOutputs[core].drive(fiq);
}

void Pravo32Ports::onLineLength(kq::Signal::State level)
{
    for (Pravo32Registers *core : registers)
        core->setLongLines(level == kq::Signal::Set);
}

// The interrupt controller lies there, too.
void Pravo32Ports::onLevel2Reset(kq::Signal::State level)
{
    if (controller)
        controller->setResetInput(level == kq::Signal::Set);
}

void Pravo32Ports::onLock(kq::Signal::State level)
{
    if (controller)
        controller->setLocked(level == kq::Signal::Set);
}
