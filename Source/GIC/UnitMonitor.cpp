/*
 * Describes trace events and the names of their field values in tables, makes trace sources from a
 * range of these descriptions, and watches register accesses. publishEvents() builds the sources
 * from eventRows and keeps them in events under the number of their UnitEvent. onAccess() lets the
 * base class see an access first, records certain refusals in hasRefused, passes the access to the
 * monitor in next, if there is one, and may then fire an event of its own. Rows and UnitEvent
 * values are joined by position alone, so their orders have to agree.
 */
#include "GIC/UnitMonitor.h"

#include "Framework/ComponentTrace.h"
#include "Framework/TraceFields.h"

#include <vector>

// The trace sources of all units of an interrupt controller. UnitEvents.inc lists them.

namespace GICv3 {

namespace {

using kq::TraceField;
using kq::fields::boolean;
using kq::fields::choice;
using kq::fields::number;

// In both helpers the length is the last member and the one before it stays 0. text() takes 30
// unless told otherwise; bytes() has no default, so each use has to give a length.
constexpr TraceField text(const char *name, const char *description, std::uint16_t length = 30) { return {name, description, kq::FieldKind::Text, 0, length}; }
constexpr TraceField bytes(const char *name, const char *description, std::uint16_t length) { return {name, description, kq::FieldKind::Unsigned, 0, length}; }

// Types of messages between chips
constexpr kq::EnumName messageTypes[] = {
    {0, "type_CC_LPI_REQ"},  {1, "type_CC_LPI_ACK"},  {2, "type_CC_LPI_CMD_REQ"}, {3, "type_CC_LPI_CMD_ACK"}, {4, "type_CC_REG_WRITE"},
    {5, "type_CC_REG_WACK"}, {6, "type_CC_REG_READ"}, {7, "type_CC_REG_RDATA"},   {8, "type_CC_SPI"},         {9, "type_CC_SGI"},
    {10, "type_CC_PTB"},     {11, "type_CC_STAT"},    {12, "type_CC_SPI_DEACT"},  {13, "type_CC_VSGI"},
};
constexpr kq::EnumName interruptOperations[] = {
    {0, "subop_GENERATE"}, {1, "subop_ACK"},        {2, "subop_UPDATE"}, {3, "subop_DEACT_NOTIFY"},
    {4, "subop_RETURN"},   {5, "subop_RETURN_ACK"}, {6, "subop_DEACT"},  {7, "subop_DEACT_ACK"},
};

// Messages between redistributors and cores: upstream from the cores, downstream to them
constexpr kq::EnumName upstreamCommands[] = {{8, "UpstreamWrite"}}, upstreamRegisters[] = {{0, "PhysicalInterfaceEnables"}, {1, "VirtualInterfaceEnables"}, {2, "PriorityChanged"}};
// Commands and registers have the same numbers in both directions but other names: 8 is
// UpstreamWrite above and DownstreamWrite here. A field therefore needs the table of its own
// direction.
constexpr kq::EnumName downstreamCommands[] = {{8, "DownstreamWrite"}}, downstreamRegisters[] = {{0, "Settings"}};
// The system registers through which software on a core generates SGIs: for group 0, for group 1
// of its own security state, and for group 1 of the other one.
constexpr kq::EnumName sgiRegisters[] = {{0, "ICC_SGI0R_EL1"}, {1, "ICC_SGI1R_EL1"}, {2, "ICC_ASGI1R_EL1"}};

// Commands of translation services
constexpr kq::EnumName commandTypes[] = {
    {0x1, "ITSCommandType_MOVI"}, {0x3, "ITSCommandType_INT"}, {0x4, "ITSCommandType_CLEAR"}, {0x5, "ITSCommandType_SYNC"},
    {0x8, "ITSCommandType_MAPD"}, {0x9, "ITSCommandType_MAPC"}, {0xa, "ITSCommandType_MAPVI"}, {0xb, "ITSCommandType_MAPI"},
    {0xc, "ITSCommandType_INV"}, {0xd, "ITSCommandType_INVALL"}, {0xe, "ITSCommandType_MOVALL"}, {0xf, "ITSCommandType_DISCARD"},
    {0x21, "ITSCommandType_VMOVI"}, {0x22, "ITSCommandType_VMOVP"}, {0x23, "ITSCommandType_VSGI"}, {0x25, "ITSCommandType_VSYNC"},
    {0x29, "ITSCommandType_VMAPP"}, {0x2a, "ITSCommandType_VMAPVI"}, {0x2b, "ITSCommandType_VMAPI"}, {0x2c, "ITSCommandType_VINV"},
    {0x2d, "ITSCommandType_VINVALL"}, {0x2e, "ITSCommandType_INVDB"}, {0x2f, "ITSCommandType_VCLR"},
};
// Apart from the first three, a code is 0x01, the command's number in commandTypes, and a reason:
// 0x010801 is command 0x08, MAPD, with reason 0x01, device out of range. A reason doesn't mean the
// same for every command: 0x13 is PROCNUM_OOR for VMAPP but VIRTUALID_OOR for VMAPVI. Names must
// thus be looked up by the whole code, and a new command needs rows of its own.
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
// Some numbers match the last byte of commandErrors, such as 1, 4, 5 and 9, but others don't: an
// invalid ITE is 10 here and 0x10 there, and PHYSICALID_OOR is 12 here and 0x06 there. The two
// tables can't stand in for each other.
constexpr kq::EnumName requestErrors[] = {
    {0, "InterruptRequestError_NO_ERROR"}, {1, "InterruptRequestError_DEVICE_OOR"},
    {4, "InterruptRequestError_UNMAPPED_DEVICE"}, {5, "InterruptRequestError_ID_OOR"},
    {9, "InterruptRequestError_UNMAPPED_COLLECTION"}, {10, "InterruptRequestError_ITE_INVALID"},
    {11, "InterruptRequestError_LPI_OFF"}, {12, "InterruptRequestError_PHYSICALID_OOR"},
    {13, "InterruptRequestError_TGT_OOR"}, {14, "InterruptRequestError_CHIP_OFFLINE_OOR"},
};
// Operations that translation services send to redistributors
constexpr kq::EnumName routingKinds[] = {
    {0, "VSGISet"}, {1, "VSGIClear"}, {2, "VSGIConfig"}, {3, "VMAPP"}, {4, "VMOVP"}, {5, "VMOVPperform"},
    {6, "SetLPI"}, {7, "ClrLPI"}, {8, "InvLPI"}, {9, "InvAllLPI"}, {10, "MovLPI"}, {11, "MovAllLPI"},
    {12, "VSetLPI"}, {13, "VSetLPIL"}, {14, "VClrLPI"}, {15, "VInvLPI"}, {16, "VInvAllLPI"}, {17, "VSrc"},
    {18, "VDest"}, {19, "VMovLPI"}, {20, "VPID"}, {21, "ITSSync"}, {22, "VMovDest"}, {23, "INVDB"},
    {68, "MChipVMOVP_Src"}, {69, "MChipVMOVP_Dst"}, {128, "VPEHostUpdate"}, {129, "LPIEnabledUpdate"},
};
// Ready-made fields that rows of eventRows can name. They have to stay above that table: objects
// in one file are initialised in the order of their definitions, and a row copies its fields when
// it is built.
const TraceField tableIndex = number("BASER_INDEX", 4, "Index of the BASER register that should have been provisioned."),
                 tableType = choice("BASER_TYPE", 4, "The type of the BASER register that needs to have been provisioned.", tableTypes),
                 storedId = number("ID", 4, "ID being used to store information."),
                 tableUser = text("NAME", "Command or register name that caused device to be used.");

// The fields are in a vector because the rows differ in how many they have.
struct EventRow {
    const char *name, *description;
    std::vector<kq::TraceField> fields;
};
// The macro drops id, so nothing here checks that a row stands at the position of its enumerator;
// a row inserted or moved in the list without the same change to UnitEvent would give later events
// the wrong name and fields. All arguments after the description become the field list, which may
// be empty. The vectors are filled at program start, so publishEvents() must not run from the
// constructor of a static object in another file that may be initialised earlier.
const EventRow eventRows[] = {
#define EVENT(id, name, description, ...) {name, description, {__VA_ARGS__}},
#include "GIC/UnitEvents.inc"
#undef EVENT
};

}

// Publishes the events from first up to, but not including, end; an empty range does nothing.
// Entries of events outside the range are left as they are. A second call for the same range would
// create and register new sources and overwrite the pointers to the earlier ones.
void UnitMonitor::publishEvents(kq::ComponentTrace &registry, UnitEvent first, UnitEvent end)
{
    for (auto event = static_cast<unsigned>(first); event < static_cast<unsigned>(end); ++event) {
        // Bound by reference, so the row's vector isn't copied and the names refer to the table
        // itself, which lasts until the program ends.
        const auto &[name, description, fields] = eventRows[event];
        events[event] = new kq::EventSourceBase(name, description, fields);
        registry.addOwnedTraceSource(events[event]);
    }
}

void UnitMonitor::onAccess(const qx::FrameEvent &event)
{
    AccessMonitor::onAccess(event);
    using enum qx::FrameRefusal;
    // Once set, the flag stays set here, whatever later accesses do. A NotOpen refusal doesn't
    // count; it is dealt with below.
    hasRefused |= event.refusal == NoRegister || event.refusal == WriteOnly || event.refusal == ReadOnly;
    // The next monitor gets every access, refused or not, and gets it before RegisterNotOpen is
    // fired.
    if (next)
        next->onAccess(event);
    // Only refused writes are reported, not reads. isWanted() is asked last but before fire(), so
    // the register's name is fetched only when the event is wanted. event.reg is used without a
    // test, so a NotOpen refusal has to come with its register.
    if (event.refusal == qx::FrameRefusal::NotOpen && event.isWrite && isWanted(UnitEvent::RegisterNotOpen))
        fire(UnitEvent::RegisterNotOpen, event.value, event.reg->name());
}

// Has to ask next as well, because onAccess() passes it the same events: if only next compares
// values, the answer must still be true. The base class is asked first, and next only if that says
// no.
bool UnitMonitor::comparesValues() const
{
    return AccessMonitor::comparesValues() || (next && next->comparesValues());
}

}
