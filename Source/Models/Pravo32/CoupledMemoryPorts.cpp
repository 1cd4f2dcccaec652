// Inputs that place the tightly coupled memories of 32-bit R-profile cores, and ports by which other masters access these memories.

#include "Models/Pravo32/CoupledMemoryPorts.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreCacheConfiguration.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Memory/CoreMemory.h"
#include "Memory/PMSA/TightlyCoupledMemories.h"
#include "Models/Pravo32/Pravo32Registers.h"

using namespace product;

static TightlyCoupledMemories &memoriesOf(const ClusterCore &core)
{
    return *core.state.memory->getCoupledMemories();
}

CoupledMemoryPorts::SlavePort::SlavePort(kq::Component &cluster, const std::string &name, std::uint32_t firstSelector, std::vector<const ClusterCore *> newCores)
    : firstSelector(firstSelector)
    , cores(std::move(newCores))
    , mapper(new qx::QXBusMapper(cluster.colonQualifiedName(name), cluster.getSimulationContext(), static_cast<std::uint32_t>(2 * cores.size()), {}))
{
    cluster.addChild(mapper);
    kq::connectPorts(bus, mapper->findPort("qxbus_s"));
    kq::connectPorts(mapper->findPort("control"), control);
    for (std::uint32_t index = 0; index < 2 * cores.size(); ++index)
        if (TightlyCoupledMemories &memories = memoriesOf(*cores[index / 2]); memories.getLargestSize(index % 2))
            kq::connectPorts(mapper->findPort("qxbus_m", index), memories.memoryPort(index % 2));
    control.remap.addBehaviour<&SlavePort::route>(this);
}

std::uint32_t CoupledMemoryPorts::SlavePort::route(qx::RemapRequest &request)
{
    constexpr std::uint32_t pageSize = 0x1000;
    const std::uint32_t index = (request.attributes.getUserFlags() & 15) - firstSelector;
    const bool isPrivileged = request.attributes.attributes & qx::MemoryAttributes::Privileged;
    const std::uint32_t size = index < 2 * cores.size() ? memoriesOf(*cores[index / 2]).getSize(index % 2) : 0;
    request.allowDirectAccess = true;
    if (size % pageSize) // The memory ends within a page: changed attributes have the bus ask for each access, not once for the page.
        request.attributes.userWord = ~request.attributes.userWord;
    const bool isAllowed = request.address < size && cores[index / 2]->registers32->admits(isPrivileged);
    return isAllowed ? index : qx::QXBusMapperControl::refuse;
}

CoupledMemoryPorts::CoupledMemoryPorts(Cluster &cluster, Products model)
    : model(model)
    , cores(cluster.getMembers())
{
    std::vector<const ClusterCore *> all;
    for (std::uint32_t core = 0; core < cores.size(); ++core) {
        TightlyCoupledMemories &memories = memoriesOf(cores[core]);
        const auto &configured = cores[core].caches.memories;
        bases.push_back({configured[0].base, configured[1].base});
        if (model & lambros)
            onPlaces(core, cluster.getParameters().subset("cpu" + std::to_string(core)).getBool("LOCZRAMA") ? kq::Signal::Set : kq::Signal::Clear);
        for (std::size_t memory = 0; memory < memories.count(); ++memory)
            if (memories.getSize(memory))
                views.push_back(std::make_unique<MemoryView>(cluster, (memory ? "dtcm" : "itcm") + std::to_string(core), memories.contents(memory)));
        all.push_back(&cores[core]);
    }
    if (model == Qualdo)
        return;
    if (model & lidvos) { // one port for all
        slavePorts.push_back(std::make_unique<SlavePort>(cluster, "tcm_slave_mapper", 0, all));
    } else {
        for (std::uint32_t core = 0; core < cores.size(); ++core) {
            slavePorts.push_back(std::make_unique<SlavePort>(cluster, "tcm_slave_mapper" + std::to_string(core), 1, std::vector{all[core]}));
            cores[core].registers32->onAdmission = [port = slavePorts.back().get()] { port->memoriesChanged(); };
        }
    }
    for (std::uint32_t port = 0; port < slavePorts.size(); ++port)
        if (model == Lefto)
            cluster.publishPeerPortIndexed("qxbus_s", slavePorts[port]->bus, port);
        else
            cluster.publishPeerPort("qxbus_s", slavePorts[port]->bus);
    publishInputs(cluster);
}

CoupledMemoryPorts::~CoupledMemoryPorts() = default;

void CoupledMemoryPorts::publishInputs(kq::Component &cluster)
{
    const std::uint32_t count = model == Lambro ? 1 : model & (Lefto | Lidvo) ? 2 : maxCores;
    const auto publish = [&](const char *name, kq::Port &port, std::uint32_t core) {
        if (model == Lambro)
            cluster.publishPeerPort(name, port);
        else
            cluster.publishPeerPortIndexed(name, port, core);
    };
    for (std::uint32_t core = 0; core < count; ++core) {
        for (std::uint32_t memory = 0; memory < (model & lidvos ? 1 : 2); ++memory) {
            constexpr const char *namesOfLambro[] = {"initrami", "initramd"}, *namesOfLefto[] = {"initrama", "initramb"};
            publish(model & lidvos ? "initram" : model == Lambro ? namesOfLambro[memory] : namesOfLefto[memory], enables[core][memory], core);
            if (core < cores.size())
                enables[core][memory].setValue.addOwnedBehaviour<&CoupledMemoryPorts::onEnable>(this, 2 * core + memory);
        }
        if (model & lidvos)
            continue;
        publish("cfgatcmsz", sizes[core][0], core);
        publish("cfgbtcmsz", sizes[core][1], core);
        publish("loczrama", places[core], core);
        if (core >= cores.size())
            continue;
        for (std::uint32_t memory = 0; memory < 2; ++memory)
            sizes[core][memory].setValue.addOwnedBehaviour<&CoupledMemoryPorts::onSize>(this, 2 * core + memory);
        places[core].setValue.addOwnedBehaviour<&CoupledMemoryPorts::onPlaces>(this, core);
    }
}

// Takes effect at the next reset.
void CoupledMemoryPorts::onEnable(std::uint32_t coreAndMemory, kq::Signal::State level)
{
    cores[coreAndMemory / 2].caches.memories[coreAndMemory % 2].isEnabledAtReset = level == kq::Signal::Set;
    placeByVectors(coreAndMemory / 2);
}

void CoupledMemoryPorts::placeByVectors(std::uint32_t core)
{
    CoreCacheConfiguration::CoupledMemory &memory = cores[core].caches.memories[0];
    if (model & lidvos)
        memory.base = memory.isEnabledAtReset && cores[core].state.resetInputs.highVectors ? 0xFFFF0000 : 0;
}

// Takes effect at once. The code is n for 512 * 2^n bytes, and 0 for no memory.
void CoupledMemoryPorts::onSize(std::uint32_t coreAndMemory, std::uint32_t code)
{
    memoriesOf(cores[coreAndMemory / 2]).setSize(coreAndMemory % 2, code && code < 23 ? 512u << code : 0);
    slavePorts[coreAndMemory / 2]->memoriesChanged();
}

void CoupledMemoryPorts::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_array("coupled_memories_at_reset", nullptr);
    for (const ClusterCore &core : cores)
        for (CoreCacheConfiguration::CoupledMemory &memory : core.caches.memories) {
            serializer.field(nullptr, &memory.base);
            serializer.field(nullptr, &memory.isEnabledAtReset);
        }
    serializer.end_array("coupled_memories_at_reset");
}

// Chooses which of the core's two memories begins at address 0, from the next reset on.
void CoupledMemoryPorts::onPlaces(std::uint32_t core, kq::Signal::State level)
{
    auto &memories = cores[core].caches.memories;
    const bool isFirst = level == kq::Signal::Set;
    memories[0].base = isFirst ? 0 : bases[core][0];
    memories[1].base = isFirst ? bases[core][1] : 0;
}
