// Connects the tightly coupled memories, fast RAM, flash and device ports of version 8-R cores with the platform.

#include "Models/RealTimeMemoryPorts.h"

#include "Core/CoreUnit.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Framework/SerializedObjects.h"
#include "Memory/PMSA/TightlyCoupledMemories.h"
#include "Memory/Processor/CoreCaches.h"
#include "Memory/VMSA/VMSA.h"
#include "Models/Cluster.h"
#include "Models/FastMemoryAtomics.h"
#include "Models/MemoryErrorTraces.h"
#include "Models/Products/ProductRegisters.h"
#include "Models/RealTimeInterrupts.h"

#include <bit>

// A reset of a core resets its ports to devices. Other masters may lose the permission to reach its memories, so their accesses are routed
// anew.
class PortReset final : public CoreUnit {
public:
    // The unit keeps references only. Both objects belong to RealTimeMemoryPorts, which must
    // therefore live as long as the core can still reset its units.
    PortReset(RealTimePorts &ports, qx::QXBusMapperControl &ofOthers) : ports(ports), ofOthers(ofOthers) {}
    void reset(bool) override
    {
        ports.resetDevicePorts();
        ofOthers.allBusMapChanging();
    }

private:
    RealTimePorts &ports;
    qx::QXBusMapperControl &ofOthers;
};

// Ports that have no register to enable them are enabled after a reset.
static RealTimePorts::Places placePorts(const kq::ParameterMap &cluster, const kq::ParameterMap &core, bool hasRegisters)
{
    RealTimePorts::Places places;
    // The names bind by position and by reference, so the assignments below write into places. A
    // changed order of the elements there would give ports each other's addresses without an
    // error. Ports that the cluster lacks keep what default construction gave them.
    auto &[lowLatencyPort, sharedPort, fastMemory, flash] = places;
    // This port's place comes from the parameters of the single core, so it can differ between
    // cores. The shared port and the fast RAM are placed by the cluster's parameters and lie at
    // the same addresses for every core.
    if (cluster.getBool("has_llpp"))
        lowLatencyPort = {core.getUint64("llpp.base"), core.getUint32("llpp.size"), !hasRegisters, true};
    if (cluster.getBool("has_spp"))
        sharedPort = {cluster.getUint64("spp.base"), cluster.getUint32("spp.size"), !hasRegisters, false};
    if (cluster.getBool("memory.has_llram"))
        fastMemory = {cluster.getUint64("memory.llram_base"), cluster.getUint32("memory.llram_size"), cluster.getBool("memory.llram_enable_at_reset"),
                      !cluster.getBool("memory.llram_shared") || cluster.getBool("BROADCASTATOMIC"), cluster.getBool("memory.llram_shared")};
    // Base and size are common to the cluster, but each core decides for itself whether its flash
    // port is enabled after a reset.
    if (cluster.getBool("has_flash"))
        flash = {cluster.getUint64("memory.flash_base"), cluster.getUint32("memory.flash_size"), core.getBool("flash.enable"), false};
    return places;
}

// Outputs of the mapper for other masters: the fast RAM, then the memories of each core
static constexpr std::uint32_t toFastMemory = 0, toFirstMemory = 1;
static constexpr const char *permissionRegister = "IMP_SLAVEPCTLR";

// Order matters here: the mapper and the filter for atomics have to exist before connectCore uses
// them, and the ports of the cores before the interrupt controller's registers are connected to
// them. The mapper gets 1 + 3 * 8 = 25 outputs, whatever the number of cores.
RealTimeMemoryPorts::RealTimeMemoryPorts(Cluster &cluster)
    : cluster(cluster)
    , cores(cluster.getMembers())
    , base(cluster.getParameters().getUint64("memory.ext_slave_base"))
    , sizeOfCore(cluster.getParameters().getUint32("memory.ext_slave_size_per_core"))
    , controllerOffset(cluster.getParameters().getUint64("gic_iri.reg-offset"))
    , controllerSize(cluster.getParameters().getUint32("gic_iri.periph-size"))
    , mapper(new qx::QXBusMapper(cluster.colonQualifiedName("ExternalSlaveMapper"), cluster.getSimulationContext(), toFirstMemory + memoriesOfCore * maxCores, {}))
{
    const kq::ParameterMap &parameters = cluster.getParameters();
    // These ports are published for the maximum of eight cores, even if the cluster has fewer. The
    // surplus ones are never connected to a core.
    for (std::uint32_t core = 0; core < maxCores; ++core) {
        cluster.publishPeerPortIndexed("llpp_m", lowLatencyPorts[core], core);
        cluster.publishPeerPortIndexed("flash_m", flashes[core], core);
        cluster.publishPeerPortIndexed("fatal_ecc", fatalErrors[core], core);
        cluster.publishPeerPortIndexed("warmrstreq", warmResetRequests[core], core);
    }
    cluster.publishPeerPort("topreset", topReset);
    // The level is passed on, not just the edge: the cores that the cluster really has stay in
    // power-on reset while the input is set and leave it when it is cleared.
    topReset.setValue.addBehaviour<[](Cluster *all, kq::Signal::State level) {
        for (std::uint32_t core = 0; core < all->getNumCores(); ++core)
            all->holdInPowerOnReset(core, Cluster::OfAllCores, level == kq::Signal::Set);
    }>(&cluster);
    cluster.publishPeerPort("broadcastatomicl", atomicsAllowed);
    // The function walks the ports that exist when it is called, so it also reaches those that
    // connectCore adds further down.
    heldInputs.add("broadcastatomicl", atomicsAllowed, true, [this](bool areAllowed) {
        for (const auto &own : ports)
            own->allowAtomics(areAllowed);
    });
    cluster.publishPeerPort("spp_m", sharedPort);
    cluster.publishPeerPort("llram_m", fastMemory);
    cluster.publishPeerPort(cluster.nameOfPort("ext_slave_s"), slavePort);
    // The position of a name is the number of its memory in onErrorRange and onErrorsCleared. 0 to
    // 2 are the coupled memories of a core; 3, which equals memoriesOfCore, stands for the fast
    // RAM and has to stay last.
    constexpr const char *errorPorts[] = {"atcm_error_s", "btcm_error_s", "ctcm_error_s", "llram_error_s"};
    for (std::uint32_t memory = 0; memory < errors.size(); ++memory) {
        cluster.publishPeerPort(errorPorts[memory], errors[memory]);
        errors[memory].setErrorRange.addOwnedBehaviour<&RealTimeMemoryPorts::onErrorRange>(this, memory);
        errors[memory].clearErrorRange.addOwnedBehaviour<&RealTimeMemoryPorts::onErrorsCleared>(this, memory);
    }

    cluster.addChild(mapper);
    // Through this connection the mapper asks route where an access goes, and learns by
    // allBusMapChanging that earlier answers no longer hold. Whatever changes an answer of route
    // has to announce it this way.
    kq::connectPorts(mapper->findPort("control"), control);
    control.remap.addBehaviour<&RealTimeMemoryPorts::route>(this);
    kq::connectPorts(slavePort, mapper->findPort("qxbus_s"));
    // Other masters leave by the same bus as the cores' own ports to the fast RAM, so both reach
    // the same memory outside.
    kq::connectPorts(mapper->findPort("qxbus_m", toFastMemory), fastMemory);
    if (parameters.getBool("memory.has_llram") && !parameters.getUint32("memory.llram_size"))
        cluster.message("LLRAM was enabled, but llram_size is set to zero. Disabled LLRAM now.", kq::Component::Warning);
    if (parameters.getBool("memory.has_llram")) {
        // This has to precede connectCore, which copies the pointer into the ports of each core. A
        // filter created later would leave them with null.
        atomics = new FastMemoryAtomics(cluster.colonQualifiedName("llram_atomic_filter"), cluster.getSimulationContext());
        cluster.addChild(atomics);
        kq::connectPorts(atomics->memory, fastMemory);
        atomics->onWatch = [this] {
            for (const auto &own : ports)
                own->routesChanged();
        };
    }
    for (ClusterCore &core : cluster.getMembers())
        connectCore(core);
    // The level 1 caches may not exist yet. In that case only the checks of the register are
    // installed now, and cachesModelled calls the method again later.
    reserveCacheWays();
    if (!RealTimeInterrupts::isWanted(parameters))
        return;
    controller = std::make_unique<RealTimeInterrupts>(cluster);
    // Otherwise the controller still exists and delivers interrupts, but the cores' ports to its
    // registers stay unconnected.
    if (RealTimeInterrupts::hasReachableRegisters(parameters, cores.size()))
        for (const auto &own : ports)
            kq::connectPorts(own->controllerPort, controller->registers());
}

// It is defined here because the header only declares RealTimeInterrupts, and a unique_ptr needs
// the complete type to delete its object.
RealTimeMemoryPorts::~RealTimeMemoryPorts() = default;

// Has to be called once for each core in the order of their numbers: it appends to ports, which
// other methods index by core number.
void RealTimeMemoryPorts::connectCore(ClusterCore &member)
{
    const std::uint32_t core = member.number;
    const auto onError = [this, core](bool isFatal) { reportError(core, isFatal); };
    fatalErrors[core].setValue.addOwnedBehaviour<&RealTimeMemoryPorts::onFatalError>(this, core);
    const std::string name = "cpu" + std::to_string(core);
    // The vector holds pointers, so this reference stays valid when later cores make the vector
    // grow. The functions and units below that keep it depend on that.
    RealTimePorts &own = *ports.emplace_back(std::make_unique<RealTimePorts>(cluster, name, placePorts(cluster.getParameters(), cluster.getParameters().subset(name), member.registers)));
    kq::connectPorts(own.ports[RealTimePorts::LowLatencyPort], lowLatencyPorts[core]);
    kq::connectPorts(own.ports[RealTimePorts::SharedPort], sharedPort);
    kq::connectPorts(own.ports[RealTimePorts::FastMemory], fastMemory);
    kq::connectPorts(own.ports[RealTimePorts::Flash], flashes[core]);
    own.atomics = atomics;
    if (atomics)
        cores[core].state.mmu->setFarUpdates([&own](std::uint64_t address) { return own.isFastMemory(address); });
    own.onError = onError;
    cores[core].state.addUnit<PortReset>(own, control);
    member.data.insert(own.coreSide(true), own.busSide(true));
    member.instructions.insert(own.coreSide(false), own.busSide(false));
    // This comes before the return for cores without coupled memories, as they need the registers
    // for their other ports, too. It also needs the entry in ports that was added above.
    if (member.registers)
        connectRegisters(core, *member.registers);
    TightlyCoupledMemories *const memories = cores[core].state.memory->getCoupledMemories();
    if (!memories)
        return;
    memories->onError = onError;
    for (std::uint32_t memory = 0; memory < memories->count(); ++memory)
        if (memories->getSize(memory)) {
            // The number has to agree with what route returns: memory 1 of core 2 is at output 1 +
            // 3 * 2 + 1 = 8.
            kq::connectPorts(mapper->findPort("qxbus_m", toFirstMemory + memoriesOfCore * core + memory), memories->memoryPort(memory));
            memories->hideFromDebuggers(memory);
            views.push_back(std::make_unique<MemoryView>(cluster, "cpu" + std::to_string(core) + ".tcm" + std::to_string(memory), memories->contents(memory)));
        }
}

// Connects the registers that show and enable a core's memories and ports. On some products, a register of the first core also permits
// masters outside to reach the memories.
void RealTimeMemoryPorts::connectRegisters(std::uint32_t core, ProductRegisters &registers)
{
    regions.push_back(std::make_unique<RealTimeRegions>(cores[core].state, registers, *ports[core], cluster.getParameters().subset("cpu" + std::to_string(core))));
    if (core != 0 || !registers.findCell(permissionRegister))
        return;
    permissions = &registers;
    // route reads the register only when it is asked, so a write has to discard the routes that
    // were decided with the former value.
    registers.serve(permissionRegister, {.read = nullptr, .written = [this](std::uint64_t, CoreStateRuvel &) { control.allBusMapChanging(); }});
}

bool RealTimeMemoryPorts::permits(bool isPrivileged) const
{
    // 3 admits all accesses, 1 only privileged ones, and 0 and 2 none. Without such a register
    // everything is admitted, as if it contained 3.
    const std::uint64_t permission = permissions ? permissions->readByName(permissionRegister) : 3;
    return permission == 3 || (permission == 1 && isPrivileged);
}

// A register reserves ways of a core's caches for the flash: no more than there are, and only before the caches are enabled.
void RealTimeMemoryPorts::reserveCacheWays()
{
    const kq::ParameterMap &parameters = cluster.getParameters();
    // An empty range means that no ways are reserved. Writes to the register are checked
    // nevertheless.
    const qx::AddressRange flash = parameters.isOn("l1cache_has_rsvd_flash_ways") && parameters.isOn("has_flash")
                                       ? qx::AddressRange::sized(parameters.getUint64("memory.flash_base"), parameters.getUint32("memory.flash_size"))
                                       : qx::AddressRange();
    for (const ClusterCore &core : cores) {
        // Within this loop the name hides the member control, which belongs to the mapper.
        ProductRegisters::Cell *const control = core.registers ? core.registers->findCell("IMP_CSCTLR") : nullptr;
        if (!control)
            continue;
        // When this runs, the cell already contains the new value, and replaced the one before it.
        // The function keeps a reference to the core, so the cluster's vector must not move its
        // elements afterwards.
        core.registers->serve("IMP_CSCTLR", {.read = nullptr, .written = [&core, control](std::uint64_t, CoreStateRuvel &state) {
            constexpr std::uint64_t enabled = 1 << Sctlr::C | 1 << Sctlr::I, defaultCacheable = 1 << Hcr::DC;
            // Caching counts as enabled if either cache is on in SCTLR at exception level 1 or 2,
            // or if HCR makes memory cacheable by default.
            const bool isTooLate = (state.getSctlr(1) | state.getSctlr(2)) & enabled || state.hcr.written & defaultCacheable;
            const auto accepted = [&](std::uint64_t field, const CacheDescriptor &cache) {
                // Each field is judged alone. If 0x305 is written and both caches have four ways,
                // the 5 for data is too much and the former field stays, while the 3 for
                // instructions, found with a shift of 8, is accepted.
                const unsigned shift = std::countr_zero(field);
                return (isTooLate || (control->values[0] & field) >> shift > cache.geometry().ways ? control->replaced : control->values[0]) & field;
            };
            // Both fields are computed from the written value before it is overwritten. All bits
            // outside them become zero.
            control->values[0] = accepted(0x7, core.caches.dataCaches[0]) | accepted(0x700, core.caches.instructionCaches[0]);
        }});
        // The cache gets a function instead of a number, so it can read the accepted count from
        // the register at any time, and a later write needs no new reservation.
        for (const bool isData : {true, false})
            if (cache::Cache *const cache = flash.empty() ? nullptr : core.memory.getLevel1(isData))
                cache->reserveWays(flash, [control, shift = isData ? 0 : 8] { return static_cast<std::uint32_t>(control->values[0] >> shift & 7); });
    }
}

void RealTimeMemoryPorts::peripheralBaseChanged(std::uint64_t address)
{
    // The registers of the controller move along with the peripheral base. Clusters without a
    // controller have nothing to place.
    for (const auto &own : ports)
        if (controller)
            own->placeController(address + controllerOffset, controllerSize);
}

// Each core has its own part of the addresses, and each of its memories a megabyte there.
std::uint32_t RealTimeMemoryPorts::route(qx::RemapRequest &request)
{
    constexpr std::uint32_t sizeOfMemory = 0x100000, inPage = 0xFFF;
    // The subtraction is unsigned: an address below the base wraps to a huge offset, which fails
    // the comparison with the upper limit. One comparison thus checks both ends.
    const std::uint64_t offset = request.address - base;
    request.allowDirectAccess = true;
    // A size of zero means that there is no such window, and the test also prevents a division by
    // zero. The product is computed in 64 bits so that it can't overflow.
    if (sizeOfCore && offset < std::uint64_t{sizeOfCore} * cores.size()) {
        // With 0x400000 for each core, offset 0x512345 belongs to core 1 and is 0x112345 there:
        // memory 1, offset 0x12345. The target page is then 0x12000, and the output 1 + 3 * 1 + 1
        // = 5.
        const auto core = static_cast<std::uint32_t>(offset / sizeOfCore), inCore = static_cast<std::uint32_t>(offset % sizeOfCore);
        const std::uint32_t memory = inCore / sizeOfMemory, inMemory = inCore % sizeOfMemory;
        const TightlyCoupledMemories *const memories = cores[core].state.memory->getCoupledMemories();
        // The order protects the later tests: memories is checked before it is used, and the
        // number of the memory before its size is read. The gap between the end of a memory and
        // the next megabyte is refused as well.
        if (!permits(request.attributes.attributes & qx::MemoryAttributes::Privileged) || !memories || memory >= memories->count() || inMemory >= memories->getSize(memory) || isInReset[core]
            || memories->failsAt(memory, inMemory))
            return qx::QXBusMapperControl::refuse;
        request.targetPage = inMemory & ~inPage;
        return toFirstMemory + memoriesOfCore * core + memory;
    }
    // The fast RAM has the same place for every core, so that of the first one serves. Neither the
    // permission register nor a core's reset matters for it.
    const RealTimePorts::Place &place = ports.front()->getPlace(RealTimePorts::FastMemory);
    return request.address - place.base < place.size ? toFastMemory : qx::QXBusMapperControl::refuse;
}

void RealTimeMemoryPorts::coreResetChanged(std::uint32_t core, bool isHeld)
{
    // Numbers beyond the array are ignored, and a state that doesn't change causes no new routing.
    if (core >= maxCores || isInReset[core] == isHeld)
        return;
    // The new state is stored before the announcement, because route may be asked again from then
    // on and has to see it.
    isInReset[core] = isHeld;
    control.allBusMapChanging();
}

// --- Errors

// The platform lets a range of a memory fail: of the fast RAM, or of this coupled memory in every core.
void RealTimeMemoryPorts::onErrorRange(std::uint32_t memory, std::uint32_t offset, std::uint32_t length, std::uint32_t type)
{
    const auto error = static_cast<qx::ErrorRanges::Error>(type);
    // For the fast RAM, each core's port keeps its own copy of the ranges. Cores without coupled
    // memories are passed over.
    for (std::uint32_t core = 0; core < cores.size(); ++core)
        if (memory == memoriesOfCore)
            ports[core]->setErrors(offset, length, error);
        else if (TightlyCoupledMemories *const memories = cores[core].state.memory->getCoupledMemories())
            memories->setErrors(memory, offset, length, error);
    // route refuses addresses that fail, so routes that were granted before have to be given up.
    control.allBusMapChanging();
}

void RealTimeMemoryPorts::onErrorsCleared(std::uint32_t memory)
{
    for (std::uint32_t core = 0; core < cores.size(); ++core)
        if (memory == memoriesOfCore)
            ports[core]->clearErrors();
        else if (TightlyCoupledMemories *const memories = cores[core].state.memory->getCoupledMemories())
            memories->clearErrors(memory);
    // Addresses that route refused because of the errors can be reached again only after it is
    // asked anew.
    control.allBusMapChanging();
}

void RealTimeMemoryPorts::reportError(std::uint32_t core, bool isFatal)
{
    if (!isFatal)
        return cores[core].state.find<MemoryErrorTraces>()->report(false);
    // A fatal error is a pulse. As the signal is cleared at once, the next error raises it again.
    fatalErrors[core].drive(kq::Signal::Set);
    fatalErrors[core].drive(kq::Signal::Clear);
}

// The platform can report errors, too.
void RealTimeMemoryPorts::onFatalError(std::uint32_t core, kq::Signal::State level)
{
    // Only the rising level counts, so a pulse gives one report.
    if (level == kq::Signal::Set)
        cores[core].state.find<MemoryErrorTraces>()->report(true);
}

// ---

void RealTimeMemoryPorts::reset()
{
    // Only the cores' ports are reset. Injected levels and the record of which cores are in reset
    // are not touched here, as they follow inputs from outside.
    for (const auto &own : ports)
        own->reset();
}

void RealTimeMemoryPorts::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_array("real_time_ports", nullptr);
    // The ports are stored by position, so a checkpoint has to be loaded into a cluster with the
    // same number of cores.
    for (const auto &own : ports)
        own->serialize(serializer);
    serializer.end_array("real_time_ports");
    if (!serializer.has("real_time_inputs")) // older checkpoints
        return;
    heldInputs.serialize("real_time_inputs", serializer);
    cp::arrayField(serializer, "memories_in_reset", isInReset);
    objectsField(serializer, "fast_memory_errors", ports, [&](const auto &own) {
        own->getErrors().serialize("ranges", serializer);
        if (!serializer.is_saving())
            own->routesChanged();
    });
    // Loading may have changed which cores are in reset without coreResetChanged being called, so
    // the mapper has to ask again.
    if (!serializer.is_saving())
        control.allBusMapChanging();
}
