#include "Models/QorSarnv7M.h"

#include "Core/Component/ProcessorCore.h"
#include "Core/StateM/CoreStateM.h"
#include "Framework/ParameterMap.h"

#include <cstring>

namespace {

constexpr std::uint32_t pageSize = 4096;
enum MapperPort : std::uint32_t { ToBus, ToControlSpace };

using Source = SystemControlSpace::Source;

Source sourceOf(const qx::MemoryAttributes *attributes, bool isDebugger)
{
    if (isDebugger || !attributes)
        return Source::Debugger;
    return attributes->attributes & qx::MemoryAttributes::Privileged ? Source::Privileged : Source::Unprivileged;
}

}

QorSarnv7M::QorSarnv7M(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters,
                       const MProfileFeatures &features, std::uint32_t architectureVersion, CoreFactory makeCore)
    : ProcessorComponent(instanceName, context, parameters)
    , mapper(colonQualifiedName("busdecoder"), context, 2, {})
    , slave(colonQualifiedName("pravo_orvik_ppb_bus_slave"), context, SystemControlSpace::size, 2)
{
    configure(parameters, features, architectureVersion);
    addCore("", makeCore(*this, coreInstanceName("", 0), getClusterConfiguration().cores[0]));
    readCoreConfigSignals(0, parameters);
    ProcessorCore &processor = getCore(0);
    processor.createState();
    core = dynamic_cast<CoreStateM *>(&processor.getState());
    processor.createDebugBackend();
    memory = std::make_unique<ZQ3_PMSA_PravoM>(getHierarchicalName(), getCoreFeatures(0), getCoreMemoryConfig(0));
    processor.attachMemory(*memory);
    if (features.hasBitBand)
        bitBand.emplace(*memory);
    if (features.hasSysTick)
        timer = std::make_unique<SysTickTimer>(*core, getHierarchicalName(), context);
    controlSpace.emplace(*core, *memory, timer.get());
    core->controlSpace = &*controlSpace;

    processor.addSavedState(*this);

    connectPrivateBus();
    publishFeaturePort();
    publishPorts();
}

QorSarnv7M::~QorSarnv7M()
{
    destroyCores();
}

void QorSarnv7M::configure(const kq::ParameterMap &parameters, const MProfileFeatures &profile, std::uint32_t architectureVersion)
{
    CoreFeatures &features = getCoreFeatures(0);
    features.profile = CoreFeatures::MProfile;
    features.architectureVersion = architectureVersion;
    features.mProfile = profile;
    features.busMasterIdOverride = true;
    features.busMasterIdOverrideValue = parameters.getUint32("master_id");
    features.max32BitEL = 1;
    features.hasA32 = features.hasEL2 = features.hasEL3 = features.hasSecurityExtension = false;
    getCoreMemoryConfig(0).physicalAddressBits = 32;
}

// --- The way from the core to the bus and to its own registers

void QorSarnv7M::connectPrivateBus()
{
    kq::connectPorts(*memory->getBusPort(true), mapper.findPort("qxbus_s"));
    kq::connectPorts(*memory->getBusPort(false), busMaster);
    kq::connectPorts(mapper.findPort("qxbus_m", ToBus), busMaster);
    kq::connectPorts(mapper.findPort("qxbus_m", ToControlSpace), slave.findPort("qxbus_s"));
    kq::connectPorts(mapper.findPort("control"), mapperControl);
    kq::connectPorts(slave.findPort("device"), device);
    mapperControl.remap.addBehaviour<&QorSarnv7M::route>(this);
    device.read.addBehaviour<static_cast<qx::Tx_Result (QorSarnv7M::*)(qx::ReadTransaction)>(&QorSarnv7M::read)>(this);
    device.debugRead.addBehaviour<&QorSarnv7M::debugRead>(this);
    device.write.addBehaviour<static_cast<qx::Tx_Result (QorSarnv7M::*)(qx::WriteTransaction)>(&QorSarnv7M::write)>(this);
    device.debugWrite.addBehaviour<&QorSarnv7M::debugWrite>(this);
}

std::uint32_t QorSarnv7M::route(qx::RemapRequest &request)
{
    const std::uint64_t offset = request.address - SystemControlSpace::base;
    if (offset >= SystemControlSpace::size) {
        if (bitBand && BitBand::contains(request.address))
            request.intermediary = &*bitBand;
        else
            request.allowDirectAccess = true;
        return ToBus;
    }
    request.targetPage = offset & ~std::uint64_t{pageSize - 1};
    return ToControlSpace;
}

qx::Tx_Result QorSarnv7M::read(qx::ReadTransaction transaction) { return read(transaction, false); }
qx::Tx_Result QorSarnv7M::debugRead(qx::ReadTransaction transaction) { return read(transaction, true); }
qx::Tx_Result QorSarnv7M::write(qx::WriteTransaction transaction) { return write(transaction, false); }
qx::Tx_Result QorSarnv7M::debugWrite(qx::WriteTransaction transaction) { return write(transaction, true); }

qx::Tx_Result QorSarnv7M::read(const qx::ReadTransaction &transaction, bool isDebugger)
{
    const auto bytes = static_cast<std::uint32_t>(transaction.record->beatSize());
    std::uint32_t value = 0;
    if (!controlSpace->read(static_cast<std::uint32_t>(transaction.address), bytes, value, sourceOf(transaction.attributes, isDebugger)))
        return qx::Tx_Result::SlaveError;
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result QorSarnv7M::write(const qx::WriteTransaction &transaction, bool isDebugger)
{
    const auto bytes = static_cast<std::uint32_t>(transaction.record->beatSize());
    std::uint32_t value = 0;
    std::memcpy(&value, transaction.record->data, bytes);
    const bool written = controlSpace->write(static_cast<std::uint32_t>(transaction.address), bytes, value, sourceOf(transaction.attributes, isDebugger));
    return written ? qx::Tx_Result::Ok : qx::Tx_Result::SlaveError;
}

// --- Ports

void QorSarnv7M::publishPorts()
{
    publishPeerPort("clk_in", getClockInPort());
    publishPeerPort("qxbus_m", busMaster);
    publishPeerPort("event", core->ports.event);
    publishPeerPort("sysresetreq", core->portsM.systemResetRequest);
    publishPeerPort("sysreset", systemReset);
    publishPeerPort("poreset", powerOnReset);
    publishPeerPort("sleeping", sleeping);
    publishPeerPort("sleepdeep", core->portsM.sleepDeep);
    for (std::uint32_t number = 0; number < interruptInputs; ++number) {
        publishPeerPortIndexed("intisr", interrupts[number], number);
        interrupts[number].setValue.addOwnedBehaviour<&QorSarnv7M::onInterrupt>(this, number);
    }
    publishPeerPort("lockup", core->portsM.lockup);
    publishPeerPort("currpri", core->exceptions.priorityPort);
    publishPeerPort("intnmi", nmi);
    publishPeerPort("stclk", tickClock);
    publishPeerPort("stcalib", tickCalibration);

    kq::connectPorts(core->ports.standbyWfi, sleeping);
    kq::connectPorts(core->ports.standbyWfe, sleeping);
    nmi.setValue.addBehaviour<&QorSarnv7M::onNmi>(this);
    systemReset.setValue.addBehaviour<&QorSarnv7M::onReset>(this);
    powerOnReset.setValue.addBehaviour<&QorSarnv7M::onReset>(this);
    if (timer)
        tickCalibration.setValue.addBehaviour<&SysTickTimer::setCalibration>(timer.get());
}

void QorSarnv7M::interconnectHook()
{
    if (timer)
        timer->connectClocks(getClockInPort(), tickClock);
}

void QorSarnv7M::serialize(const char *, cp::SerializationInterface *serializer)
{
    controlSpace->serialize(*serializer);
    if (timer)
        timer->serialize(*serializer);
}

void QorSarnv7M::onInterrupt(std::uint32_t number, kq::Signal::State level)
{
    core->setExceptionInput(mexception::FirstInterrupt + number, level == kq::Signal::Set);
}

void QorSarnv7M::onNmi(kq::Signal::State level)
{
    core->setExceptionInput(mexception::Nmi, level == kq::Signal::Set);
}

void QorSarnv7M::onReset(kq::Signal::State level)
{
    core->setResetInput(level == kq::Signal::Set);
}
