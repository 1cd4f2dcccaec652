#include "GIC/UnitMonitor.h"

#include "Framework/ComponentTrace.h"

#include <algorithm>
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
constexpr TraceField text(const char *name, const char *description, std::uint16_t length = 30) { return {name, description, kq::FieldKind::Text, 0, length}; }
constexpr TraceField bytes(const char *name, const char *description, std::uint16_t length) { return {name, description, kq::FieldKind::Unsigned, 0, length}; }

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

// What redistributors and cores say to each other
constexpr kq::EnumName upstreamCommands[] = {{8, "UpstreamWrite"}}, upstreamRegisters[] = {{0, "PhysicalInterfaceEnables"}, {1, "VirtualInterfaceEnables"}, {2, "PriorityChanged"}};
constexpr kq::EnumName downstreamCommands[] = {{8, "DownstreamWrite"}}, downstreamRegisters[] = {{0, "Settings"}};
constexpr kq::EnumName sgiRegisters[] = {{0, "ICC_SGI0R_EL1"}, {1, "ICC_SGI1R_EL1"}, {2, "ICC_ASGI1R_EL1"}};

// What translation services do
constexpr kq::EnumName commandTypes[] = {
    {0x1, "ITSCommandType_MOVI"}, {0x3, "ITSCommandType_INT"}, {0x4, "ITSCommandType_CLEAR"}, {0x5, "ITSCommandType_SYNC"},
    {0x8, "ITSCommandType_MAPD"}, {0x9, "ITSCommandType_MAPC"}, {0xa, "ITSCommandType_MAPVI"}, {0xb, "ITSCommandType_MAPI"},
    {0xc, "ITSCommandType_INV"}, {0xd, "ITSCommandType_INVALL"}, {0xe, "ITSCommandType_MOVALL"}, {0xf, "ITSCommandType_DISCARD"},
    {0x21, "ITSCommandType_VMOVI"}, {0x22, "ITSCommandType_VMOVP"}, {0x23, "ITSCommandType_VSGI"}, {0x25, "ITSCommandType_VSYNC"},
    {0x29, "ITSCommandType_VMAPP"}, {0x2a, "ITSCommandType_VMAPVI"}, {0x2b, "ITSCommandType_VMAPI"}, {0x2c, "ITSCommandType_VINV"},
    {0x2d, "ITSCommandType_VINVALL"}, {0x2e, "ITSCommandType_INVDB"}, {0x2f, "ITSCommandType_VCLR"},
};
constexpr kq::EnumName commandErrors[] = {
    {0x000000, "ITSCommandError_NO_ERROR"}, {0x888888, "ITSCommandError_IGNORED"}, {0xFFFFFF, "ITSCommandError_UNKNOWN"},
    {0x010801, "ITSCommandError_MAPD_DEVICE_OOR"}, {0x010802, "ITSCommandError_MAPD_ITTSIZE_OOR"}, {0x010903, "ITSCommandError_MAPC_COLLECTION_OOR"},
    {0x010B01, "ITSCommandError_MAPI_DEVICE_OOR"}, {0x010B03, "ITSCommandError_MAPI_COLLECTION_OOR"}, {0x010B04, "ITSCommandError_MAPI_UNMAPPED_DEVICE"},
    {0x010B05, "ITSCommandError_MAPI_ID_OOR"}, {0x010A01, "ITSCommandError_MAPVI_DEVICE_OOR"}, {0x010A03, "ITSCommandError_MAPVI_COLLECTION_OOR"},
    {0x010A04, "ITSCommandError_MAPVI_UNMAPPED_DEVICE"}, {0x010A05, "ITSCommandError_MAPVI_ID_OOR"}, {0x010A06, "ITSCommandError_MAPVI_PHYSICALID_OOR"},
    {0x010101, "ITSCommandError_MOVI_DEVICE_OOR"}, {0x010103, "ITSCommandError_MOVI_COLLECTION_OOR"}, {0x010104, "ITSCommandError_MOVI_UNMAPPED_DEVICE"},
    {0x010105, "ITSCommandError_MOVI_ID_OOR"}, {0x010107, "ITSCommandError_MOVI_UNMAPPED_INTERRUPT"}, {0x010108, "ITSCommandError_MOVI_ID_IS_VIRTUAL"},
    {0x010109, "ITSCommandError_MOVI_UNMAPPED_COLLECTION"}, {0x010F01, "ITSCommandError_DISCARD_DEVICE_OOR"}, {0x010F04, "ITSCommandError_DISCARD_UNMAPPED_DEVICE"},
    {0x010F05, "ITSCommandError_DISCARD_ID_OOR"}, {0x010F07, "ITSCommandError_DISCARD_UNMAPPED_INTERRUPT"}, {0x010C01, "ITSCommandError_INV_DEVICE_OOR"},
    {0x010C04, "ITSCommandError_INV_UNMAPPED_DEVICE"}, {0x010C05, "ITSCommandError_INV_ID_OOR"}, {0x010C07, "ITSCommandError_INV_UNMAPPED_INTERRUPT"},
    {0x010C10, "ITSCommandError_INV_ITE_INVALID"}, {0x010D03, "ITSCommandError_INVALL_COLLECTION_OOR"}, {0x010D09, "ITSCommandError_INVALL_UNMAPPED_COLLECTION"},
    {0x010301, "ITSCommandError_INT_DEVICE_OOR"}, {0x010304, "ITSCommandError_INT_UNMAPPED_DEVICE"}, {0x010305, "ITSCommandError_INT_ID_OOR"},
    {0x010307, "ITSCommandError_INT_UNMAPPED_INTERRUPT"}, {0x010310, "ITSCommandError_INT_ITE_INVALID"}, {0x010501, "ITSCommandError_CLEAR_DEVICE_OOR"},
    {0x010504, "ITSCommandError_CLEAR_UNMAPPED_DEVICE"}, {0x010505, "ITSCommandError_CLEAR_ID_OOR"}, {0x010507, "ITSCommandError_CLEAR_UNMAPPED_INTERRUPT"},
    {0x010510, "ITSCommandError_CLEAR_ITE_INVALID"}, {0x012206, "ITSCommandError_VMOVP_PHYSICALID_OOR"}, {0x012906, "ITSCommandError_VMAPP_PHYSICALID_OOR"},
    {0x012911, "ITSCommandError_VMAPP_VCPU_OOR"}, {0x012912, "ITSCommandError_VMAPP_VPTSIZE_OOR"}, {0x012913, "ITSCommandError_VMAPP_PROCNUM_OOR"},
    {0x012B01, "ITSCommandError_VMAPI_DEVICE_OOR"}, {0x012B11, "ITSCommandError_VMAPI_VCPU_OOR"}, {0x012B04, "ITSCommandError_VMAPI_UNMAPPED_DEVICE"},
    {0x012B05, "ITSCommandError_VMAPI_ID_OOR"}, {0x012B06, "ITSCommandError_VMAPI_PHYSICALID_OOR"}, {0x012A01, "ITSCommandError_VMAPVI_DEVICE_OOR"},
    {0x012A11, "ITSCommandError_VMAPVI_VCPU_OOR"}, {0x012A04, "ITSCommandError_VMAPVI_UNMAPPED_DEVICE"}, {0x012A05, "ITSCommandError_VMAPVI_ID_OOR"},
    {0x012A13, "ITSCommandError_VMAPVI_VIRTUALID_OOR"}, {0x012A06, "ITSCommandError_VMAPVI_PHYSICALID_OOR"}, {0x012D11, "ITSCommandError_VINVALL_VCPU_OOR"},
    {0x012D14, "ITSCommandError_VINVALL_VCPU_INVALID"}, {0x012511, "ITSCommandError_VSYNC_VCPU_OOR"}, {0x012514, "ITSCommandError_VSYNC_VCPU_INVALID"},
    {0x012211, "ITSCommandError_VMOVP_VCPU_OOR"}, {0x012214, "ITSCommandError_VMOVP_VCPU_INVALID"}, {0x012101, "ITSCommandError_VMOVI_DEVICE_OOR"},
    {0x012103, "ITSCommandError_VMOVI_VCPU_OOR"}, {0x012105, "ITSCommandError_VMOVI_ID_OOR"}, {0x012107, "ITSCommandError_VMOVI_UNMAPPED_INTERRUPT"},
    {0x012115, "ITSCommandError_VMOVI_ID_IS_PHYSICAL"}, {0x012116, "ITSCommandError_VMOVI_ITEVCPU_INVALID"}, {0x012117, "ITSCommandError_VMOVI_CMDVCPU_INVALID"},
    {0x012311, "ITSCommandError_VSGI_VCPU_OOR"}, {0x012E11, "ITSCommandError_INVDB_VCPU_OOR"},
};
constexpr kq::EnumName tableTypes[] = {
    {0, "GITS_BASER_type_Unimplemented"}, {1, "GITS_BASER_type_Devices"}, {2, "GITS_BASER_type_VirtualProcessors"},
    {3, "GITS_BASER_type_PhysicalProcessors"}, {4, "GITS_BASER_type_InterruptCollections"},
};
constexpr kq::EnumName requestErrors[] = {
    {0, "InterruptRequestError_NO_ERROR"}, {1, "InterruptRequestError_DEVICE_OOR"},
    {4, "InterruptRequestError_UNMAPPED_DEVICE"}, {5, "InterruptRequestError_ID_OOR"},
    {9, "InterruptRequestError_UNMAPPED_COLLECTION"}, {10, "InterruptRequestError_ITE_INVALID"},
    {11, "InterruptRequestError_LPI_OFF"}, {12, "InterruptRequestError_PHYSICALID_OOR"},
    {13, "InterruptRequestError_TGT_OOR"}, {14, "InterruptRequestError_CHIP_OFFLINE_OOR"},
};
constexpr kq::EnumName routingKinds[] = {
    {0, "VSGISet"}, {1, "VSGIClear"}, {2, "VSGIConfig"}, {3, "VMAPP"}, {4, "VMOVP"}, {5, "VMOVPperform"},
    {6, "SetLPI"}, {7, "ClrLPI"}, {8, "InvLPI"}, {9, "InvAllLPI"}, {10, "MovLPI"}, {11, "MovAllLPI"},
    {12, "VSetLPI"}, {13, "VSetLPIL"}, {14, "VClrLPI"}, {15, "VInvLPI"}, {16, "VInvAllLPI"}, {17, "VSrc"},
    {18, "VDest"}, {19, "VMovLPI"}, {20, "VPID"}, {21, "ITSSync"}, {22, "VMovDest"}, {23, "INVDB"},
    {68, "MChipVMOVP_Src"}, {69, "MChipVMOVP_Dst"}, {128, "VPEHostUpdate"}, {129, "LPIEnabledUpdate"},
};
const TraceField tableIndex = number("BASER_INDEX", 4, "Index of the BASER register that should have been provisioned."),
                 tableType = named("BASER_TYPE", 4, "The type of the BASER register that needs to have been provisioned.", tableTypes),
                 storedId = number("ID", 4, "ID being used to store information."),
                 tableUser = text("NAME", "Command or register name that caused device to be used.");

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
    {"WritePort", "Trace write to a GICv3 memory-mapped register acting as imp def port.",
     {offset, number("FIRST_BYTE_IN_BURST", 1, "First byte written in the burst"), nonSecureAccess, writtenName}},
    {"ReadWriteOnlyReg", "DISPLAY GICv3 write-only register %{REG_NAME} attempting to be read.", {offset, readName}},
    {"WriteReadOnlyReg", "DISPLAY GICv3 read-only register %{REG_NAME} attempting to be written with value %{VALUE}.", {offset, written, writtenName}},
    {"ReadReserved", "DISPLAY GICv3 reserved location attempting to be read.", {offset}},
    {"WriteReserved", "DISPLAY GICv3 reserved location attempting to be written with value %{VALUE}.", {offset, written}},
    // Tools look for these, but no register ignores accesses that way.
    {"ReadIgnored", "DISPLAY GICv3 attempting to read location but ignored and RAZ.", {offset}},
    {"WriteIgnored", "DISPLAY GICv3 location attempting to be written with value %{VALUE} but ignored.", {offset, written}},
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
    return (sources[Write] && (sources[Write]->isActive() || sources[Write64]->isActive())) || (next && next->comparesValues());
}

void UnitMonitor::onAccess(const qx::FrameEvent &event)
{
    status.onAccess(event);
    if (next)
        next->onAccess(event);
    if (sources[Read])
        traceAccess(event);
}

void UnitMonitor::onPortWrite(std::uint32_t offset, std::uint8_t firstByte, bool isNonSecure, const char *reg) const
{
    if (sources[WritePort])
        sources[WritePort]->fire(offset, firstByte, isNonSecure, reg);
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
    case qx::FrameRefusal::NotOpen:
        if (event.isWrite && isWanted(UnitEvent::RegisterNotOpen))
            fire(UnitEvent::RegisterNotOpen, event.value, event.reg->name());
        break;
    default:
        break;
    }
    // Who listens to words alone hears of both halves of longer accesses.
    kq::EventSourceBase &wordSource = *sources[event.isWrite ? Write : Read], &longSource = *sources[event.isWrite ? Write64 : Read64];
    const bool isLong = event.bytes == 8 && longSource.isActive();
    kq::EventSourceBase &source = isLong ? longSource : wordSource;
    if (!source.isActive())
        return;
    const bool isBanked = event.reg->isBanked && affinityOf;
    const std::uint32_t affinity = isBanked ? affinityOf(event.access.requester) : 0;
    const auto level = [affinity](unsigned number) { return affinity >> 8 * number & 0xFF; };
    const std::string name = event.reg->name();
    const auto fire = [&](std::uint64_t where, std::uint64_t value, std::uint64_t after, const std::string &reg) {
        if (event.isWrite)
            source.fire(where, value, event.reg->canRead ? after : value, isNonSecure, isBanked, level(3), level(2), level(1), level(0), reg);
        else
            source.fire(where, value, isNonSecure, isBanked, level(3), level(2), level(1), level(0), reg);
    };
    if (isLong || event.reg->bytes < 8)
        return fire(place, event.value, event.after, name);
    const auto wordOf = [](std::uint64_t value, bool isUpper) { return isUpper ? value >> 32 : value & 0xFFFFFFFF; };
    for (std::uint64_t where = place; where < place + std::max(event.bytes, 4u); where += 4) {
        const bool isUpper = where & 4;
        fire(where, event.bytes == 8 ? wordOf(event.value, isUpper) : event.value, wordOf(event.after, isUpper), name + (isUpper ? " (hi)" : " (lo)"));
    }
}

}
