#include "Memory/Processor/Korvex3ProcessorMemory.h"

#include "Framework/Component.h"
#include "Memory/Processor/ZQ3VMSAPerCoreMemory.h"

#include <algorithm>
#include <stdexcept>

namespace {

constexpr std::uint64_t blockMask = 63;

}

Korvex3ProcessorMemory::Korvex3ProcessorMemory(kq::Component &owner, std::uint32_t coreCount)
    : owner(owner)
{
    if (coreCount == 0 || coreCount > maxCores)
        throw std::invalid_argument("a processor has 1 to 8 cores, not " + std::to_string(coreCount));
    for (std::uint32_t core = 0; core < coreCount; ++core) {
        const std::string name = "core[" + std::to_string(core) + "].";
        dsidePorts[core].setName(name + "dside");
        dsidePorts[core].setParent(&owner);
        isidePorts[core].setName(name + "iside");
        isidePorts[core].setParent(&owner);
    }
    // Without a level that all cores share, accelerators take the way of the first one.
    virtioPort.connectTo(dsidePorts[0]);
    acpPort.connectTo(dsidePorts[0]);
}

Korvex3ProcessorMemory::~Korvex3ProcessorMemory() = default;

MemoryInterface &Korvex3ProcessorMemory::createCoreMemory(std::uint32_t core,
                                                          const CoreMemoryConfiguration &configuration,
                                                          const CoreCacheConfiguration &caches,
                                                          const CoreFeatures &features)
{
    const std::string name = owner.getHierarchicalName() + ".cpu" + std::to_string(core);
    cores.at(core) = std::make_unique<ZQ3VMSAPerCoreMemory>(*this, core, name, configuration, caches, features);
    return cores[core]->getVmsa();
}

kq::Port *Korvex3ProcessorMemory::findPort(const std::string &name)
{
    const struct {
        const char *name;
        kq::Port *port;
    } ports[] = {
        {"virtio_s", &virtioPort},
        {"acp_s", &acpPort},
        {"broadcastinner", &broadcastInnerPort},
        {"broadcastouter", &broadcastOuterPort},
        {"broadcastcachemaint", &broadcastCacheMaintPort},
        {"l2flushreq", &l2FlushReqPort},
        {"l2flushdone", &l2FlushDonePort},
    };
    for (const auto &entry : ports)
        if (name == entry.name)
            return entry.port;
    return nullptr;
}

void Korvex3ProcessorMemory::broadcastTlbInvalidate(const ZQ3VMSAPerCoreMemory &source, const TLBInvalidateData &data)
{
    for (const auto &core : cores)
        if (core && core.get() != &source)
            core->getVmsa().invalidateTlbLocal(data);
}

// --- Exclusive reservations

Korvex3ProcessorMemory::Reservation &Korvex3ProcessorMemory::reservationOf(std::uint32_t masterId)
{
    const auto known = std::ranges::find(reservations, masterId, &Reservation::masterId);
    if (known != reservations.end())
        return *known;
    Reservation &free = *std::ranges::find(reservations, false, &Reservation::valid);
    free.masterId = masterId;
    return free;
}

void Korvex3ProcessorMemory::mark(std::uint32_t masterId, std::uint64_t address, std::uint32_t)
{
    reservationOf(masterId) = {masterId, address & ~blockMask, true};
}

bool Korvex3ProcessorMemory::check(std::uint32_t masterId, std::uint64_t address, std::uint32_t)
{
    const Reservation &reservation = reservationOf(masterId);
    return reservation.valid && reservation.block == (address & ~blockMask);
}

void Korvex3ProcessorMemory::commit(std::uint32_t, std::uint64_t address, std::uint32_t)
{
    for (Reservation &reservation : reservations)
        if (reservation.block == (address & ~blockMask))
            reservation.valid = false;
}

void Korvex3ProcessorMemory::serialize(const char *, cp::SerializationInterface *serializer)
{
    serializer->start_array("global_monitor", nullptr);
    for (Reservation &reservation : reservations) {
        serializer->start_object(nullptr);
        serializer->field("master_id", &reservation.masterId);
        serializer->field("address", &reservation.block);
        fieldAs<std::uint8_t>(*serializer, "state", reservation.valid);
        serializer->end_object(nullptr);
    }
    serializer->end_array("global_monitor");
}
