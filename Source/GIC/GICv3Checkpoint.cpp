#include "Framework/CheckedField.h"
#include "Framework/SerializedObjects.h"
#include "GIC/GICv3IRI.h"

#include <algorithm>

// How the units of the interrupt controller are saved to checkpoints. Units that exchange messages each restore their own state, and send
// none, since the other unit and the memory may not be restored yet.

using cp::SerializationInterface;

namespace GICv3 {

namespace {

void serializeAttributes(SerializationInterface &serializer, const char *name, qx::MemoryAttributes &attributes)
{
    serializer.start_object(name);
    serializer.field("attributes", &attributes.attributes);
    serializer.field("master_id", &attributes.masterId);
    serializer.field("user_flags", &attributes.userWord);
    serializer.field("extended_id", &attributes.extendedId);
    serializer.end_object(name);
}

void serializePartition(SerializationInterface &serializer, const char *name, qx::MemoryPartition &partition)
{
    serializer.start_object(name);
    serializer.field("PARTID", &partition.id);
    serializer.field("PMG", &partition.group);
    serializer.end_object(name);
}

void serializeOrder(SerializationInterface &serializer, MessageOrder &order)
{
    fieldAs<std::uint32_t>(serializer, "kind", order.kind);
    for (const auto &[name, value] : {std::pair{"core", &order.core}, {"id", &order.id}, {"other_core", &order.otherCore}, {"new_id", &order.newId}, {"doorbell", &order.doorbell}, {"id_bits", &order.idBits}})
        serializer.field(name, value);
    for (const auto &[name, value] : {std::pair{"vpt", &order.guest.pendingTable}, {"properties", &order.properties}, {"address", &order.address}, {"old_address", &order.oldAddress}})
        serializer.field(name, value);
    for (const auto &[name, value] : {std::pair{"rings", &order.rings}, {"first_or_last", &order.isFirstOrLast}, {"empty", &order.isEmpty}, {"sgi_enabled", &order.settings.isEnabled},
                                      {"sgi_group1", &order.settings.isGroup1}, {"sgi_nmi", &order.settings.isNonMaskable}})
        serializer.field(name, value);
    serializer.field("vpe", &order.guest.number);
    serializer.field("sgi_priority", &order.settings.priority);
}

}

void GICv3IRI::serialize(const char *, SerializationInterface *serializer)
{
    distributor.serialize(*serializer);
    if (errorRecords)
        errorRecords->serialize(*serializer);
    objectsField(*serializer, "ITS", translationServices, [&](const auto &service) { service->serialize(*serializer); });
    objectsField(*serializer, "Consolidators", consolidators, [&](const auto &consolidator) { consolidator->serialize(*serializer); });
    if (faultManagement && serializer->has("fmu"))
        faultManagement->serialize(*serializer);
    if (!checkers.empty() && serializer->has("ProtocolCheckers"))
        objectsField(*serializer, "ProtocolCheckers", distributor.getRedistributors(), [&](const auto &core) { checkers.at(core.get())->serialize(*serializer); });
}

void DistributorInterruptSet::serialize(const char *name, SerializationInterface &serializer)
{
    objectsField(serializer, name, interrupts, [&](DistributorInterrupt &interrupt) {
        serializer.field("group", &interrupt.isGroup1);
        serializer.field("grp_mod", &interrupt.isSecureGroup1);
        serializer.field("is_active", &interrupt.isActive);
        serializer.field("LockedDown", &interrupt.isLocked);
        serializer.field("NMI", &interrupt.isNonMaskable);
        serializer.field("AckCtl", &interrupt.goesToOne);
        serializer.field("GICv2Targets", &interrupt.targets);
        serializer.field("GICv2Sources", &interrupt.senders);
        serializer.field("ProhibitedClassTarget", &interrupt.prohibitedClasses);
        serializer.field("priority", &interrupt.priority);
        serializer.field("Enable", &interrupt.isEnabled);
        serializer.field("NSAccess", &interrupt.nonSecureAccess);
        serializer.field("EdgeTriggered", &interrupt.isEdgeTriggered);
        serializer.field("PendingForReg", &interrupt.isLatched);
        serializer.field("SignalState", &interrupt.line);
        serializer.field("SPISetState", &interrupt.isHeldByMessage);
    });
}

void ErrorRecords::serialize(SerializationInterface &serializer)
{
    serializer.start_object("ras");
    serializer.field("ERR0CTLR", &control);
    serializer.field("open_to_non_secure", &isOpenToNonSecure);
    objectsField(serializer, "records", records, [&](ras::Record &record) {
        serializer.field("ERRSTATUS", &record.status);
        serializer.field("ERRADDR", &record.address);
        for (const auto &[name, misc] : {std::pair{"ERRMISC0", &record.misc[0]}, {"ERRMISC1", &record.misc[1]}, {"ERRMISC2", &record.misc[2]}, {"ERRMISC3", &record.misc[3]}})
            serializer.field(name, misc);
    });
    serializer.end_object("ras");
}

void FaultManagementUnit::serialize(SerializationInterface &serializer)
{
    serializer.start_object("fmu");
    objectsField(serializer, "records", records, [&](Record &record) {
        serializer.field("ERRFR", &record.features);
        serializer.field("ERRCTLR", &record.control);
        serializer.field("ERRSTATUS", &record.status);
        serializer.field("ERRSTATUS_EXT", &record.block);
    });
    arrayField(serializer, "enabled_mechanisms", enabled);
    serializer.field("fault_requests", &faults.records);
    serializer.field("error_requests", &errors.records);
    fieldAs<std::uint32_t>(serializer, "lock", lock);
    serializer.field("other_half", &otherHalf);
    serializer.field("PINGCTLR", &pingControl);
    serializer.field("PINGNOW", &pingNow);
    serializer.field("PINGMASK", &pingMask);
    serializer.end_object("fmu");
}

void ProtocolChecker::serialize(SerializationInterface &serializer)
{
    for (const auto &[name, ids] : {std::pair{"offered", &offered}, {"offered_to_guest", &offeredToGuest}})
        elementsField<std::uint32_t>(serializer, name, *ids, [&](std::uint32_t &id) { serializer.field(nullptr, &id); });
    objectsField(serializer, "awaited", awaited, [&](Awaited &answer) {
        serializer.field("pending", &answer.isPending);
        serializer.field("id", &answer.id);
    });
    serializer.field("has_begun", &hasBegun);
    serializer.field("are_s", &settings.isSecureRouted);
    serializer.field("are_ns", &settings.isNonSecureRouted);
}

void Distributor::serialize(SerializationInterface &serializer)
{
    const auto core = [&](const char *name, auto &redistributor) {
        const auto found = std::ranges::find(redistributors, redistributor, [](const auto &r) { return r.get(); });
        const std::uint32_t number = found - redistributors.begin();
        fieldBy(serializer, name, number, [&](std::uint32_t value) { redistributor = value < redistributors.size() ? redistributors[value].get() : nullptr; });
    };
    serializer.field("GICD_CTLR", &control);
    serializer.field("CFGSDISABLE", &isLocked);
    serializer.field("GICD_SAC", &accessControl);
    serializer.field("GICD_SAC_locked", &isTestAccessFixed);
    interrupts.serialize("InterruptConfigSPI", serializer);
    extendedInterrupts.serialize("InterruptConfigESPI", serializer);
    objectsField(serializer, "Routes", destinations, [&](Destination &destination) {
        serializer.field("Route", &destination.route.affinity);
        serializer.field("RouteToAny", &destination.route.toAny);
        core("PendingDest", destination.offeredTo);
        serializer.field("IsAsk", &destination.isAsked);
        core("LastAcceptedDest", destination.lastTaker);
        cp::checkedField(serializer, "DispatchedTo", destination.chip, [this](std::uint8_t chip) { return chip == ChipLink::nobody || (link && chip < ChipLink::maxChips); });
        destination.isTaken &= destination.chip != ChipLink::nobody;
        if (destination.chip != ChipLink::nobody) {
            serializer.field("IsTakenThere", &destination.isTaken);
            serializeInterrupt(serializer, destination.given);
        }
    });
    if (serializer.has("absent_inputs"))
        elementsField<std::uint32_t>(serializer, "absent_inputs", absentInputs, [&](std::uint32_t &id) { serializer.field(nullptr, &id); });
    monitor.status.serialize(serializer);
    if (link)
        link->serialize(serializer);
    if (!serializer.is_saving())
        guestHosts.clear(); // each redistributor enters its guest again
    objectsField(serializer, "Redistributors", redistributors, [&](const auto &redistributor) { redistributor->serialize(serializer); });
}

void ChipLink::serialize(SerializationInterface &serializer)
{
    serializer.start_object("CCRoutingController");
    cp::checkedField(serializer, "chip_id", number, [](std::uint32_t chip) { return chip < maxChips; });
    fieldBy(serializer, "state", static_cast<std::uint32_t>(state), [this](std::uint32_t value) { state = static_cast<State>(value); });
    serializer.field("rt_owner", &tableOwner);
    serializer.field("becoming_disconnected", &isLeaving);
    objectsField(serializer, "chips", chips, [&](Chip &chip) {
        serializer.field("online", &chip.isOnline);
        serializer.field("first_block", &chip.firstBlock);
        serializer.field("blocks", &chip.blocks);
        serializer.field("address", &chip.address);
    });
    elementsField<std::uint32_t>(serializer, "received_spis", guests, [&](std::uint32_t &id) { serializer.field(nullptr, &id); });
    serializer.end_object("CCRoutingController");
}

void Redistributor::serialize(SerializationInterface &serializer)
{
    interrupts.serialize("InterruptConfig", serializer);
    extendedInterrupts.serialize("InterruptConfigExtPPI", serializer);
    arrayField(serializer, "OfferedSGIs", offeredAs);
    monitor.status.serialize(serializer);
    serializer.field("GICR_CTLR", &control);
    serializer.field("GICR_FCTLR", &functions);
    serializer.field("GICR_CLASSR", &coreClass);
    serializer.field("CPUActive", &isCoreActive);
    serializer.field("RDPD", &isPoweredDown);
    serializer.field("AXIMasterID", &masterId);
    serializePartition(serializer, "GICR_PARTIDR", partition);
    serializer.field("wake_asked", &wakeAsked);
    messages.serialize(serializer);
    waiting.serialize(serializer);
    if (configuration.hasVirtualMessages)
        guests.serialize(serializer);
    serializeGroups(serializer, "enabled_cpu", enabledByCPU);
    cp::checkedField<std::uint32_t>(serializer, "PowerState", power, [](std::uint32_t state) { return state <= WakingUp; });
    serializer.field("Sleep", &sleeps);
    serializer.field("OutstandingDownstreamWrite", &settingsSent);
    serializer.field("NeedDownstreamWriteSettings", &settingsNeeded);
    serializer.field("has_security", &hadSecurity);
    serializer.field("wake_request", &wakeRequested);
    serializer.field("id_length", &idLength);
    serializer.field("virtual_id_length", &virtualIdLength);
}

void LPITableHandler::serialize(SerializationInterface &serializer)
{
    serializer.field("EnableLPIs", &enabled);
    serializer.field("GICR_PROPBASER", &propertiesTable);
    serializer.field("GICR_PENDBASER", &pendingTable);
    serializeAttributes(serializer, "property_attributes", propertiesAttributes);
    serializeAttributes(serializer, "pending_attributes", pendingAttributes);
    const auto bytesField = [&](const char *name, auto &bytes) {
        elementObjectsField<std::pair<std::uint32_t, std::uint8_t>>(serializer, name, bytes, [&](auto &entry) {
            serializer.field("index", &entry.first);
            serializer.field("value", &entry.second);
        });
    };
    bytesField("PendingLPIs", pending);
    bytesField("Properties", known);
}

void PendingInterruptTrackingSystem::serialize(SerializationInterface &serializer)
{
    const auto transfer = [&](const char *name, QueuedInterrupt &queued) {
        serializer.start_object(name);
        serializeInterrupt(serializer, queued.interrupt);
        fieldAs<bool>(serializer, "is_set", queued.type);
        serializer.end_object(name);
    };
    std::vector<QueuedInterrupt> all;
    for (const Queue &queue : queues)
        all.insert(all.end(), queue.begin(), queue.end());
    elementsField<QueuedInterrupt>(serializer, "PITS", all, [&](QueuedInterrupt &queued) { transfer(nullptr, queued); });
    if (!serializer.is_saving()) {
        waiting.clear();
        queues = {};
        for (const QueuedInterrupt &queued : all)
            insert(queued);
    }
    transfer("LastSet", lastSet);
    serializer.field("Offers", &offers);
    serializer.field("InterruptInClearing", &clearing);
}

void InterruptTranslationService::serialize(SerializationInterface &serializer)
{
    if (serializer.has("DelayedOrders"))
        elementObjectsField<MessageOrder>(serializer, "DelayedOrders", orders, [&](MessageOrder &order) { serializeOrder(serializer, order); });
    else // older checkpoints: all orders had been carried out
        orders.clear();
    serializer.field("GITS_CTLR", &control);
    serializer.field("GITS_FCTLR", &functions);
    serializer.field("Stalled", &isStalled);
    serializer.field("Retry", &hasRetried);
    serializer.field("GITS_CBASER", &queue);
    for (const auto &[name, offset] : {std::pair{"GITS_CWRITER", &writeOffset}, {"GITS_CREADR", &readOffset}}) // multiples of a command's size, or reading would miss the end of the queue
        cp::checkedField(serializer, name, *offset, [](std::uint32_t value) { return value % sizeof(Words) == 0; });
    arrayField(serializer, "GITS_BASER", tables);
    serializer.field("GITS_STATUSR", &errors);
    serializer.field("GITS_UMSIR", &wrongMessage);
    serializePartition(serializer, "GITS_PARTIDR", partition);
    elementObjectsField<std::pair<std::uint32_t, Device>>(serializer, "Devices", devices, [&](auto &device) {
        serializer.field("id", &device.first);
        serializer.field("event_bits", &device.second.eventBits);
        serializer.field("table", &device.second.table);
    });
    elementObjectsField<std::pair<std::pair<std::uint64_t, std::uint32_t>, Event>>(serializer, "Events", events, [&](auto &event) {
        serializer.field("table", &event.first.first);
        serializer.field("id", &event.first.second);
        serializer.field("interrupt", &event.second.interrupt);
        serializer.field("collection", &event.second.target);
        serializer.field("virtual", &event.second.isForGuest);
        serializer.field("doorbell", &event.second.doorbell);
    });
    elementObjectsField<std::pair<std::uint16_t, Guest>>(serializer, "VCPUs", guests, [&](auto &guest) {
        serializer.field("id", &guest.first);
        serializer.field("vpt", &guest.second.pendingTable);
        serializer.field("core", &guest.second.core);
        serializer.field("id_bits", &guest.second.idBits);
    });
    elementObjectsField<std::pair<std::uint16_t, std::uint64_t>>(serializer, "Collections", collections, [&](auto &collection) {
        serializer.field("id", &collection.first);
        serializer.field("core", &collection.second);
    });
}

void Consolidator::serialize(SerializationInterface &serializer)
{
    serializer.field("GMSI_CTLR", &isEnabled);
    serializer.field("GMSI_DISTBASER", &distributor);
    arrayField(serializer, "GMSI_ICFGR", edges);
    arrayField(serializer, "GMSI_GROUPR", nonSecures);
    arrayField(serializer, "levels", levels);
}

void ResidentProcessor::serialize(SerializationInterface &serializer)
{
    serializer.start_object("VLPIs");
    serializer.field("GICR_VPROPBASER", &table);
    serializer.field("GICR_VPENDBASER", &control);
    serializer.field("VSGIPENDR", &queried);
    serializer.field("Resident", &isResident);
    serializer.field("ResidentVPE", &resident.number);
    serializer.field("ResidentVPT", &resident.pendingTable);
    serializer.field("ResidentProperties", &resident.properties);
    cp::checkedField(serializer, "ResidentIDBits", resident.idBits, [this](unsigned bits) { return bits <= configuration.idBits; });
    serializer.field("PendingLast", &leftInterrupts);
    serializeGroups(serializer, "VirtualEnables", enabled);
    waiting.serialize(serializer);
    serializer.end_object("VLPIs");
    if (serializer.is_saving())
        return;
    attributes = core.attributesOf(table);
    if (isResident)
        core.guestChanged(resident.pendingTable, true);
}

}
