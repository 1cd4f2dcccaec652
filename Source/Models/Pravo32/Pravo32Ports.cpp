#include "Models/Pravo32/Pravo32Ports.h"

#include "Core/Component/CoreExtensions.h"
#include "Core/Component/ProcessorCore.h"
#include "Core/StateRuvel/CoprocessorsAR.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Framework/ParameterMap.h"
#include "Memory/CoreMemory.h"
#include "Memory/Processor/CoreCaches.h"
#include "Models/Cluster.h"
#include "Models/Pravo32/AddressFilter.h"
#include "Models/Pravo32/CoupledMemoryPorts.h"
#include "Models/Pravo32/DebugPorts.h"
#include "Models/Pravo32/Pravo32Registers.h"
#include "Models/Pravo32/PrivatePeripherals.h"
#include "Models/Pravo32/QualdoMonitor.h"
#include "Models/Pravo32/SplitLock.h"
#include "Models/Pravo32/TestBenchTimers.h"
#include "VGIC/GICWindows.h"
#include "VGIC/VGIC_Component.h"

#include <algorithm>
#include <cstdlib>

using namespace product;

namespace {

struct UnusedPort {
    Products models;
    const char *name;
    std::uint32_t count = 0; // 0: one, without a number in its name
};
constexpr UnusedPort unusedSignalPorts[] = {
    {Bluvo | Qualdo, "initram"}, {Qualdo, "dmairq"}, {Qualdo, "dmasirq"}, {Bluvo | Qualdo, "dmaexterrirq"},
    {dimors, "set_exc", 4}, {dimors, "trickbox_step", 4},
    // Ports of units around the cores that single cores lack
    {DabroUP | BexilUP, "wdresetreq", 1}, {DabroUP | BexilUP, "wdreset", 1}, {DabroUP | BexilUP, "periphreset"}, {DabroUP | BexilUP, "filteren"}, {DabroUP | BexilUP, "scureset"},
};
constexpr UnusedPort unusedValuePorts[] = {
    {~(lambros | Qualdo), "cache_validation_control"},
    {lidvos, "fpuflags", 4}, {lidvos, "cfgitcmsz", 4}, {lidvos, "cfgdtcmsz", 4},
    {DabroUP | BexilUP, "pwrctli", 1}, {DabroUP | BexilUP, "pwrctlo", 1}, {DabroUP | BexilUP, "filterstart"}, {DabroUP | BexilUP, "filterend"},
};
constexpr const char *signalsOfSecondCore[] = {"slsplit", "slreset", "val_irq[1]", "val_fiq[1]", "val_reset[1]"};

}

Pravo32Ports::Pravo32Ports(Cluster &cluster, const Pravo32Traits &traits, VGIC_Component *controller)
    : cluster(cluster)
    , traits(traits)
    , model(traits.bit)
    , cores(cluster.getMembers())
{
    const kq::ParameterMap &parameters = cluster.getParameters();
    constexpr Products withFilter = Delso | Dovra;
    if (model & withFilter) {
        filter = std::make_unique<AddressFilter>(cluster, parameters, cluster.busMaster);
        cluster.toMemory = BusWay(filter->getInput());
        for (const ClusterCore &core : cores)
            core.registers32->setFilter(*filter);
    }
    if (model & (withSnoopControl | lidvos))
        createPeripherals(*controller);

    const bool areSeveral = model & (dimors | BexilMP);
    for (std::uint32_t core = 0; core < (areSeveral ? maxCores : model == BexilUP ? 1 : 0); ++core) {
        const auto publish = [&](const char *name, qx::Bus &port) {
            areSeveral ? cluster.publishPeerPortIndexed(name, port, core) : cluster.publishPeerPort(name, port);
        };
        publish("core_d_qxbus_out", dataOutputs[core]);
        publish("l1_dcache_qxbus_in", dataInputs[core]);
        if (core < cores.size())
            kq::connectPorts(dataInputs[core], cores[core].memory.getDataPath());
    }
    if (traits.hasVirtualization()) {
        cluster.publishPeerPort("qxbus_m0_ace", cluster.busMaster);
        cluster.publishPeerPort("iminln", lineLength);
        if (model == Bofra)
            cluster.publishPeerPort("axierrirq", level2Error);
        lineLength.setValue.addBehaviour<&Pravo32Ports::onLineLength>(this);
        auto &onRefusedLine = cluster.getDomain().getTurn().onRefusedLine;
        onRefusedLine = [this, tellCore = std::move(onRefusedLine)](std::uint32_t master, const cache::SpaceAddress &line, qx::Tx_Result result) {
            tellCore(master, line, result);
            this->onRefusedLine();
        };
    }
    if (model & (Bluvo | Lambro | Lefto | Qualdo))
        publishHandlerPorts();
    if (model & (Bluvo | Qualdo)) {
        publishCoprocessorPort();
        publishControlInputs();
    }
    if (traits.hasCoupledMemories())
        coupledMemories = std::make_unique<CoupledMemoryPorts>(cluster, model);
    if (model == Lefto) {
        cluster.publishPeerPortIndexed("event", *cluster.unpublishPort("event"), 0);
        cluster.publishPeerPortIndexed("event", secondEvent, 1);
    }
    if (model == Lefto && cores.size() == 2) {
        kq::connectPorts(secondEvent, cores[1].state.ports.event);
        splitLock = std::make_unique<SplitLock>(cluster, parameters, cores[1].state);
        splitLock->onChange = [this](bool isSplit) {
            for (const ClusterCore &core : cores)
                core.registers32->setSplit(isSplit);
        };
    }
    if (DebugPorts::existOn(model))
        debug = std::make_unique<DebugPorts>(cluster, model);
    publishOverflowOutputs();
    if (model == Qualdo)
        counters = std::make_unique<QualdoMonitor>(cluster, cores.front().state, cores.front().systemRegisters);
    if (model & (dabros | lidvos) && parameters.isOn("IS_VALIDATION")) {
        timers = std::make_unique<TestBenchTimers>(cluster, cluster.listStates());
        for (std::uint32_t core = 0; core < cores.size(); ++core)
            timers->listenTo(cores[core].systemRegisters, core);
    }
    if (PreloadEngine *const engine = cores.front().registers32->getPreloadEngine(); engine && model == Bluvo) {
        cluster.publishPeerPort("dmasirq", engine->interrupts[0]);
        cluster.publishPeerPort("dmairq", engine->interrupts[1]);
    }
    publishUnused();
    changeDevicePorts();
    for (std::uint32_t core = 0; core < maxCores && traits.interruptController; ++core) {
        cluster.publishPeerPortIndexed("irqout", irqOutputs[core], core);
        cluster.publishPeerPortIndexed("fiqout", fiqOutputs[core], core);
    }
    if (controller)
        controller->onOutputs = [this, toCores = std::move(controller->onOutputs)](unsigned core, const GIC::Outputs &outputs) {
            toCores(core, outputs);
            irqOutputs[core].drive(outputs.irq);
            fiqOutputs[core].drive(outputs.fiq);
        };
}

void Pravo32Ports::publishUnused()
{
    const auto publish = [&](const auto &rows, auto &ports) {
        for (const auto &[models, name, count] : rows) {
            if (!(models & model))
                continue;
            if (!count)
                cluster.publishPeerPort(name, ports.emplace_back());
            for (std::uint32_t index = 0; index < count; ++index)
                cluster.publishPeerPortIndexed(name, ports.emplace_back(), index);
        }
    };
    publish(unusedSignalPorts, unusedSignals);
    publish(unusedValuePorts, unusedValues);
    if (model == Lambro)
        cluster.publishPeerPort("cfgee", cluster.findPort("cfgend0"));
    if (model == Lefto && cores.size() == 1) { // Platforms for two cores connect these, too.
        for (const char *const name : signalsOfSecondCore)
            cluster.publishPeerPort(name, unusedSignals.emplace_back());
        cluster.publishPeerPort("qxbus_s[1]", unusedBus);
    }
    if (model & (DabroUP | BexilUP)) {
        for (const char *const name : {"periphbase", "acp_s", "virtio_s"}) // ports of the unit that joins cores
            cluster.unpublishPort(name);
        cluster.publishPeerPort("qxbus_m1", unusedBus);
        cluster.publishPeerPort("periphclk_in", unusedClock);
    }
}

void Pravo32Ports::publishOverflowOutputs()
{
    constexpr const char *names[] = {"val_irq", "val_fiq", "val_reset"};
    const bool hasNumbers = model == Lefto;
    for (std::uint32_t core = 0; core < cores.size(); ++core)
        if (OverflowOutputs *const outputs = cores[core].registers32->getOverflowOutputs())
            for (std::size_t output = 0; output < std::size(names); ++output)
                cluster.publishPeerPort(hasNumbers ? std::string(names[output]) + '[' + std::to_string(core) + ']' : names[output], outputs->ports[output]);
}

void Pravo32Ports::publishHandlerPorts()
{
    for (std::uint32_t core = 0; core < (model == Lefto ? 2 : 1); ++core) {
        HandlerPorts &ports = handlerPorts[core];
        if (model == Lefto) {
            cluster.publishPeerPortIndexed("vic_addr", ports.address, core);
            cluster.publishPeerPortIndexed("vic_ack", ports.acknowledge, core);
        } else {
            cluster.publishPeerPort("vic_addr", ports.address);
            cluster.publishPeerPort("vic_ack", ports.acknowledge);
        }
        ports.address.setValue.addBehaviour<&HandlerPorts::onAddress>(&ports);
        if (core < cores.size())
            cores[core].state.askForHandler = [&ports] {
                ports.acknowledge.drive(true);
                const std::uint32_t handler = ports.handler; // read first: once this interrupt is acknowledged, the port has the next one's handler
                ports.acknowledge.drive(false);
                return handler;
            };
    }
}

void Pravo32Ports::publishCoprocessorPort()
{
    const ClusterCore &core = cores.front();
    auto &coprocessors = core.state.addUnit<CoprocessorsAR>(core.state, core.features.controlRegisters);
    core.state.extensions->coprocessors = &coprocessors;
    cluster.publishPeerPort("coproc_bus", coprocessors.port);
}

void Pravo32Ports::publishControlInputs()
{
    for (std::uint32_t input = 0; input < controlInputs.size(); ++input) {
        cluster.publishPeerPort(input ? "ubitinit" : "bigendinit", controlInputs[input]);
        controlInputs[input].setValue.addOwnedBehaviour<&Pravo32Ports::onControlInput>(this, input);
    }
}

void Pravo32Ports::onControlInput(std::uint32_t input, kq::Signal::State level)
{
    const std::uint32_t bit = 1u << (input ? Sctlr32::U : Sctlr32::B);
    std::uint64_t &control = cores.front().features.controlRegisters.sctlr.value;
    const bool isSet = level == kq::Signal::Set || traits.control.value & bit;
    control = isSet ? control | bit : control & ~std::uint64_t{bit};
}

void Pravo32Ports::createPeripherals(VGIC_Component &controller)
{
    const kq::ParameterMap &parameters = cluster.getParameters();
    const auto findSwitches = [&]() -> std::uint32_t {
        if (!(model & lidvos))
            return model == DabroMP ? 0x79 : 1;
        const kq::ParameterMap core = parameters.subset("cpu0");
        const bool hasCaches = core.getUint32("dcache-size") || core.getUint32("icache-size");
        return 0x68 | hasCaches;
    };
    const std::uint32_t errorSwitches = !(model & lidvos) || !parameters.getBool("ecc_on") ? 0 : model == Lidvo ? 4 : 0x1F0004;
    const SnoopControlUnit::Kind kind{.isOfRProfile = (model & lidvos) != 0, .switches = findSwitches(), .errorSwitches = errorSwitches, .fastPorts = model == Lonka ? maxCores : 0};
    peripherals = std::make_unique<PrivatePeripherals>(cluster, parameters, model, kind, cluster.busMaster, cluster.listStates(), controller);
    cluster.placePages(*peripherals);
    cluster.toMemory = BusWay(peripherals->getSnoopControl().getInput());
    for (std::uint32_t core = 0; core < cores.size(); ++core) {
        const kq::ParameterMap own = parameters.subset("cpu" + std::to_string(core));
        SnoopControlUnit &snoopControl = peripherals->getSnoopControl();
        snoopControl.setCoherent(core, own.getBool("SMPnAMP"));
        const CacheDescriptor &cache = cores[core].caches.dataCaches[0];
        snoopControl.setCacheSize(core, cache.present() ? cache.sets * cache.ways * (4u << cache.lineLengthCode) : 0);
        snoopControl.masters.push_back(&cores[core].state.memory->getBusMasterId());
        snoopControl.setPowerStatusAtReset(core, own.getUint32("POWERCTLI"));
        kq::connectPorts(coherency[core], cluster.findPort("smpnamp", core));
        cores[core].registers32->onCoherency = [this, &snoopControl, core](bool isCoherent) {
            snoopControl.setCoherent(core, isCoherent);
            coherency[core].drive(isCoherent);
        };
    }
}

void Pravo32Ports::changeDevicePorts()
{
    if (model & (DabroMP | BexilMP)) {
        sharing = std::make_unique<qx::QXBusMapper>(cluster.colonQualifiedName("internal_shareability_remapper"), cluster.getSimulationContext(), 1, kq::ParameterMap());
        sharingControl.remap.addBehaviour<&Pravo32Ports::share>(this);
        kq::connectPorts(sharing->findPort("control"), sharingControl);
        cluster.placeBefore("virtio_s", sharing->findPort("qxbus_s"), sharing->findPort("qxbus_m"));
    }
    if (peripherals)
        cluster.placePagesForDevices(*peripherals);
    else if (GICWindows *const pages = cluster.getInterruptPages())
        cluster.placePagesForDevices(*pages);
}

std::uint32_t Pravo32Ports::share(qx::RemapRequest &request)
{
    std::uint32_t &attributes = request.attributes.attributes;
    attributes = (attributes & ~std::uint32_t{qx::MemoryAttributes::ShareabilityMask}) | qx::MemoryAttributes::OuterShareable;
    request.allowDirectAccess = true;
    return 0;
}

Pravo32Ports::~Pravo32Ports() = default;

void Pravo32Ports::interconnect(kq::ClockSignal &coreClock)
{
    if (peripherals)
        peripherals->interconnect(coreClock);
    if (counters)
        counters->interconnect(coreClock);
    if (timers)
        timers->interconnect(coreClock);
}

void Pravo32Ports::peripheralBaseChanged(std::uint64_t address)
{
    if (peripherals)
        peripherals->addPlace(address);
    if (model & withSnoopControl)
        return; // on these products, CBAR is only changed by software
    for (const ClusterCore &core : cores)
        core.registers32->setPeripheralBase(address);
}

void Pravo32Ports::resetInputChanged(std::uint32_t core)
{
    if (coupledMemories)
        coupledMemories->placeByVectors(core);
}

void Pravo32Ports::reset()
{
    for (std::size_t core = 0; core < cores.size(); ++core)
        if (!dataOutputs[core].doReadAccess.isUnbound()) {
            qx::Bus &port = *cores[core].state.memory->getBusPort(true);
            port.disconnectAll();
            port.connectTo(dataOutputs[core]);
        }
    if (peripherals)
        peripherals->reset();
    if (filter)
        filter->reset();
    if (splitLock)
        splitLock->reset();
}

void Pravo32Ports::coreResetChanged(std::uint32_t, bool isHeld)
{
    if (splitLock && !isHeld)
        splitLock->resetReleased();
}

bool Pravo32Ports::setOption(std::string_view name, const char *value)
{
    const bool isOn = std::string_view(value) == "1";
    if (name == "PERIPH_PORT_ISSCMP") {
        if (filter)
            filter->ignoresNormalMemory = isOn;
    } else if (name == "HAS_KESTRIX" && traits.hasOptionalKestrix()) {
        for (const ClusterCore &core : cores) {
            core.features.isKestrixOff = !isOn;
            core.state.requestCodeCacheFlush();
        }
    } else if (name == "REPORT_UNIMPLEMENTED_EVENTS_IN_PMCEID0") {
        for (const ClusterCore &core : cores)
            core.features.announcesAllEvents = isOn;
    } else {
        return setOptionOfRProfile(name, value);
    }
    return true;
}

bool Pravo32Ports::setOptionOfRProfile(std::string_view name, const char *value)
{
    if (model & lambros) {
        const auto number = static_cast<std::uint32_t>(std::strtoll(value, nullptr, 0));
        return std::ranges::all_of(cores, [&](const ClusterCore &core) { return core.registers32->setBuildOption(name, number); });
    }
    if (!(model & lidvos))
        return false;
    const bool isOn = std::string_view(value) != "0";
    if (name == "ETM_CTI_READ_VALUE") {
        debug->triggerValue = static_cast<std::uint32_t>(std::strtoll(value, nullptr, 10));
    } else if (name == "enable_mutation") {
        for (const ClusterCore &core : cores)
            core.registers32->showMutations(isOn);
    } else if (name == "MRP_PRESENT") {
        for (const ClusterCore &core : cores)
            core.registers32->setMrp(isOn);
    } else if (name == "ACP_PRESENT") { // without this port, the SCU of a single core lacks the bits for errors
        peripherals->getSnoopControl().hasErrorSwitches = isOn || cores.size() > 1;
    } else if (name == "INV_STREX") { // all store-exclusives fail from now on: "0" means those of core 0, all else those of core 1
        if (isOn < cores.size())
            cores[isOn].state.memory->forceStoreExclusives(false);
    } else {
        return false;
    }
    return true;
}

void Pravo32Ports::serialize(cp::SerializationInterface &serializer)
{
    if (filter)
        filter->serialize("address_filter", &serializer);
    if (peripherals)
        peripherals->serialize(serializer);
    if (coupledMemories)
        coupledMemories->serialize(serializer);
    if (splitLock)
        splitLock->serialize(serializer);
    if (debug)
        debug->serialize(serializer);
    if (counters)
        counters->serialize(serializer);
    if (timers)
        timers->serialize(serializer);
    if (traits.hasVirtualization() && serializer.has("options"))
        serializeOptions(serializer);
    if (model & (Bluvo | Qualdo))
        serializer.field("control_at_reset", &cores.front().features.controlRegisters.sctlr.value);
    if (cores.front().state.askForHandler && serializer.has("interrupt_handlers")) {
        serializer.start_array("interrupt_handlers", nullptr);
        for (HandlerPorts &ports : handlerPorts)
            serializer.field(nullptr, &ports.handler);
        serializer.end_array("interrupt_handlers");
    }
}

// Options that the platform has changed while the cluster ran
void Pravo32Ports::serializeOptions(cp::SerializationInterface &serializer)
{
    const auto option = [&](const char *field, const char *name, bool isOn) {
        cp::fieldBy(serializer, field, isOn, [&](bool wasOn) {
            if (wasOn != isOn)
                setOption(name, wasOn ? "1" : "0");
        });
    };
    const CoreFeatures &features = cores.front().features;
    serializer.start_object("options");
    option("peripheral_port_ignores_normal_memory", "PERIPH_PORT_ISSCMP", filter && filter->ignoresNormalMemory);
    option("has_kestrix", "HAS_KESTRIX", !features.isKestrixOff);
    option("announces_all_events", "REPORT_UNIMPLEMENTED_EVENTS_IN_PMCEID0", features.announcesAllEvents);
    serializer.end_object("options");
}

// The port's values are those of kq::Signal::State: 0 (Set) asks for lines of 64 bytes, anything else for 32.
void Pravo32Ports::onLineLength(std::uint32_t level)
{
    for (const ClusterCore &core : cores)
        core.registers32->setLongLines(level == kq::Signal::Set);
}

void Pravo32Ports::clusterResetChanged(bool isHeld)
{
    if (!isHeld)
        return;
    cores.front().registers32->resetLevel2();
    level2Error.drive(false);
}

void Pravo32Ports::onRefusedLine()
{
    cores.front().registers32->recordLevel2Error();
    level2Error.drive(true);
}

void Pravo32Ports::cachesModelled()
{
    for (const ClusterCore &core : cores)
        core.registers32->apply();
}
