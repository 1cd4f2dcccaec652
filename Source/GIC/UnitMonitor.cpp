#include "GIC/UnitMonitor.h"

#include "Framework/ComponentTrace.h"

#include <vector>

namespace GICv3 {

struct UnitMonitor::Row {
    const char *name, *description;
    std::vector<kq::TraceField> fields;
};

namespace {

using kq::TraceField;

constexpr TraceField number(const char *name, std::uint16_t size, const char *description) { return {name, description, kq::FieldKind::Unsigned, size}; }
constexpr TraceField boolean(const char *name, const char *description) { return {name, description, kq::FieldKind::Boolean, 1}; }
constexpr TraceField text(const char *name, const char *description) { return {name, description, kq::FieldKind::Text, 0, 30}; }

constexpr TraceField named(const char *name, std::uint16_t size, const char *description, std::span<const kq::EnumName> names) { return {name, description, kq::FieldKind::Enumeration, size, 0, names}; }

// What chips say to each other
constexpr kq::EnumName messageTypes[] = {
    {0, "type_CC_LPI_REQ"},  {1, "type_CC_LPI_ACK"},  {2, "type_CC_LPI_CMD_REQ"}, {3, "type_CC_LPI_CMD_ACK"}, {4, "type_CC_REG_WRITE"},
    {5, "type_CC_REG_WACK"}, {6, "type_CC_REG_READ"}, {7, "type_CC_REG_RDATA"},   {8, "type_CC_SPI"},         {9, "type_CC_SGI"},
    {10, "type_CC_PTB"},     {11, "type_CC_STAT"},    {12, "type_CC_SPI_DEACT"},  {13, "type_CC_VSGI"},
};
constexpr kq::EnumName interruptOperations[] = {
    {0, "subop_GENERATE"}, {1, "subop_ACK"},        {2, "subop_UPDATE"}, {3, "subop_DEACT_NOTIFY"},
    {4, "subop_RETURN"},   {5, "subop_RETURN_ACK"}, {6, "subop_DEACT"},  {7, "subop_DEACT_ACK"},
};

constexpr TraceField offset = number("OFFSET", 8, "Offset of address within the GICv3 module"), nonSecureAccess = boolean("NS", "Access is non-secure"),
                     banked = boolean("BANKED", "Whether the access is to a banked register"),
                     affinity3 = number("A3", 1, "Affinity level 3 (for banked registers)"), affinity2 = number("A2", 1, "Affinity level 2 (for banked registers)"),
                     affinity1 = number("A1", 1, "Affinity level 1 (for banked registers)"), affinity0 = number("A0", 1, "Affinity level 0 (for banked registers)"),
                     readName = text("REG_NAME", "Name of the register being read"), writtenName = text("REG_NAME", "Name of the register being written");
constexpr TraceField written = number("VALUE", 8, "Value written");
constexpr const char *newValue = "New value read back from the register; for write-only registers this will be equal to VALUE.";

struct EventRow {
    const char *name, *description;
    std::vector<kq::TraceField> fields;
};
const EventRow eventRows[] = {
#define EVENT(id, name, description, ...) {name, description, {__VA_ARGS__}},
#include "GIC/UnitEvents.inc"
#undef EVENT
};

}

const std::array<UnitMonitor::Row, UnitMonitor::sourceCount> UnitMonitor::rows{{
    {"Read", "Trace read from a GICv3 memory-mapped register.",
     {offset, number("VALUE", 4, "Value returned"), nonSecureAccess, banked, affinity3, affinity2, affinity1, affinity0, readName}},
    {"Write", "Trace write to a GICv3 memory-mapped register.",
     {offset, number("VALUE", 4, "Value written"), number("UPDATED_VALUE", 4, newValue), nonSecureAccess, banked, affinity3, affinity2, affinity1, affinity0, writtenName}},
    {"Read64", "Trace read from a GICv3 memory-mapped register.",
     {offset, number("VALUE", 8, "Value returned"), nonSecureAccess, banked, affinity3, affinity2, affinity1, affinity0, readName}},
    {"Write64", "Trace write to a GICv3 memory-mapped register.",
     {offset, written, number("UPDATED_VALUE", 8, newValue), nonSecureAccess, banked, affinity3, affinity2, affinity1, affinity0, writtenName}},
    {"ReadWriteOnlyReg", "DISPLAY GICv3 write-only register %{REG_NAME} attempting to be read.", {offset, readName}},
    {"WriteReadOnlyReg", "DISPLAY GICv3 read-only register %{REG_NAME} attempting to be written with value %{VALUE}.", {offset, written, writtenName}},
    {"ReadReserved", "DISPLAY GICv3 reserved location attempting to be read.", {offset}},
    {"WriteReserved", "DISPLAY GICv3 reserved location attempting to be written with value %{VALUE}.", {offset, written}},
}};

void UnitMonitor::publish(kq::ComponentTrace &registry, const std::string &prefix, AffinityOf askAffinity)
{
    affinityOf = std::move(askAffinity);
    for (unsigned i = 0; i < sourceCount; ++i) {
        const bool isWarning = i >= ReadWriteOnly;
        sources[i] = new kq::EventSourceBase((isWarning ? "ArchMsg.Warning." : "") + prefix + ".MemoryMapped_" + rows[i].name, rows[i].description, rows[i].fields);
        registry.addOwnedTraceSource(sources[i]);
    }
}

void UnitMonitor::publishEvents(kq::ComponentTrace &registry, UnitEvent first, UnitEvent end)
{
    for (auto event = static_cast<unsigned>(first); event < static_cast<unsigned>(end); ++event) {
        const auto &[name, description, fields] = eventRows[event];
        events[event] = new kq::EventSourceBase(name, description, fields);
        registry.addOwnedTraceSource(events[event]);
    }
}

bool UnitMonitor::comparesValues() const
{
    return sources[Write] && (sources[Write]->isActive() || sources[Write64]->isActive());
}

void UnitMonitor::onAccess(const qx::FrameEvent &event)
{
    status.onAccess(event);
    if (sources[Read])
        traceAccess(event);
}

void UnitMonitor::traceAccess(const qx::FrameEvent &event)
{
    const bool isNonSecure = event.access.security == nonSecure;
    const std::uint64_t place = event.offset & ~3u;
    switch (event.refusal) {
    case qx::FrameRefusal::NoRegister:
        if (event.isWrite)
            sources[WriteReserved]->fire(place, event.value);
        else
            sources[ReadReserved]->fire(place);
        return;
    case qx::FrameRefusal::WriteOnly:
        if (sources[ReadWriteOnly]->isActive())
            sources[ReadWriteOnly]->fire(place, event.reg->name());
        return;
    case qx::FrameRefusal::ReadOnly:
        if (sources[WriteReadOnly]->isActive())
            sources[WriteReadOnly]->fire(place, event.value, event.reg->name());
        return;
    default:
        break;
    }
    kq::EventSourceBase &source = *sources[event.isWrite ? event.bytes == 8 ? Write64 : Write : event.bytes == 8 ? Read64 : Read];
    if (!source.isActive())
        return;
    const bool isBanked = event.reg->isBanked && affinityOf;
    const std::uint32_t affinity = isBanked ? affinityOf(event.access.requester) : 0;
    const auto level = [affinity](unsigned number) { return affinity >> 8 * number & 0xFF; };
    const std::string name = event.reg->name();
    if (event.isWrite)
        source.fire(place, event.value, event.reg->canRead ? event.after : event.value, isNonSecure, isBanked, level(3), level(2), level(1), level(0), name);
    else
        source.fire(place, event.value, isNonSecure, isBanked, level(3), level(2), level(1), level(0), name);
}

}
