#include "Bus/QXBusLogger.h"

#include "Framework/Version.h"

namespace qx {

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;

// By transaction kind
constexpr EnumName operations[] = {
    {0, "ReadNoSnoop"}, {1, "ReadOnce"}, {2, "ReadClean"}, {3, "ReadShared"}, {4, "ReadNotSharedDirty"}, {5, "ReadUnique"},
    {6, "CleanShared"}, {7, "CleanInvalid"}, {8, "MakeInvalid"}, {9, "CleanUnique"}, {10, "MakeUnique"}, {11, "WriteNoSnoop"},
    {12, "PseudoWriteOnce"}, {13, "WriteUnique"}, {14, "WriteLineUnique"}, {15, "WriteBack"}, {16, "WriteClean"}, {17, "Evict"},
    {18, "Default"}, {19, "MemoryBarrier"}, {20, "SynchronisationBarrier"}, {21, "NoOperation"}, {22, "DebugRead"}, {23, "DebugWrite"},
};

enum Response : std::uint8_t { Okay, ExclusiveOkay, SlaveError, DecodeError };
constexpr EnumName responses[] = {{Okay, "OK"}, {ExclusiveOkay, "EXOKAY"}, {SlaveError, "SLVERR"}, {DecodeError, "DECERR"}};

constexpr std::uint16_t mostBytes = 2048;

constexpr TraceField
    address{"PADDR", "Physical address of access", FieldKind::Unsigned, 8},
    size{"ACCESS_SIZE", "Log2 of access size (i.e. 0=byte, 1=halfword, 2=word, 3=doubleword ...)", FieldKind::Unsigned, 1},
    beats{"NUMBER_OF_BEATS", "The number of data transfers (beats) in this burst", FieldKind::Unsigned, 2},
    masterId{"MASTER_ID", "The AXI Master ID", FieldKind::Unsigned, 4},
    attributes{"ATTR",
               "Transaction Attributes: [12] Instruction fetch [11] Non-secure, [10] Privileged, [9:8] shareability domain (0=nsh, 1=ish, "
               "2=osh, 3=system), [7:4] outer memory attributes, [3:0] inner memory attributes ([7]/[3] Allocate (Other Allocate when read), "
               "[6]/[2] Allocate (Other Allocate when write), [5]/[1] Modifiable, [4]/[0] Bufferable). All other bits are implementation defined",
               FieldKind::Unsigned, 4},
    operation{"ACE", "Encodes the ACE operation", FieldKind::Enumeration, 1, 0, operations},
    response{"RESPONSE", "Whether the transaction was successful, or an error occurred", FieldKind::Enumeration, 1, 0, responses},
    userFlags{"USER_FLAGS", "Core specific additional signals", FieldKind::Unsigned, 4},
    extendedId{"EXTENDED_ID", "The Extended ID", FieldKind::Unsigned, 8},
    latency{"LATENCY", "Time downstream (ticks)", FieldKind::Unsigned, 4},
    data{"DATA", "The data transferred", FieldKind::Unsigned, 0, mostBytes};

constexpr TraceField startFields[] = {address, size, beats, masterId, attributes, operation, userFlags, extendedId, data};
constexpr TraceField endFields[] = {address, size, beats, masterId, attributes, operation, response, userFlags, extendedId, latency, data};

Response responseOf(Tx_Result result, const MemoryAttributes &attributes)
{
    switch (result) {
    case Tx_Result::Ok:
        return attributes.attributes & MemoryAttributes::Exclusive ? ExclusiveOkay : Okay;
    case Tx_Result::ExclusiveAbort:
        return Okay;
    case Tx_Result::SlaveError:
        return SlaveError;
    default:
        return DecodeError;
    }
}

} // namespace

QXBusLogger::AccessSource::AccessSource(QXBusLogger &logger, const char *name, std::span<const TraceField> fields)
    : EventSourceBase(name, "Trace access at this point in the QXBus hierarchy", fields), logger(logger)
{
}

QXBusLogger::QXBusLogger(const std::string &instanceName, kq::SimulationContext *context, bool tracesDebug)
    : Component(instanceName, context)
    , tracesDebug(tracesDebug)
    , traces("QXBusLogger", quorinVersion)
    , reads(*this, "READ_ACCESS", endFields)
    , writes(*this, "WRITE_ACCESS", endFields)
    , readStarts(*this, "READ_ACCESS_START", startFields)
    , writeStarts(*this, "WRITE_ACCESS_START", startFields)
{
    for (AccessSource *source : {&reads, &writes, &readStarts, &writeStarts})
        traces.addTraceSource(source);
    registerOskiInterface("", &traces);
    Component::control.populateOskiMap.addBehaviour<&QXBusLogger::populateOskiMap>(this);

    auto *mapper = new QXBusMapper(colonQualifiedName("mapper"), context, 1, {});
    addChild(mapper);
    mapper->findPort("control").connectTo(control);
    slavePort.connectTo(mapper->findPort("qxbus_s"));
    mapper->findPort("qxbus_m").connectTo(masterPort);
    control.remap.addBehaviour<&QXBusLogger::remap>(this);
    publishPeerPort("qxbus_s", slavePort);
    publishPeerPort("qxbus_m", masterPort);
}

// Routes that exist already don't lead here: the masters look for new ones.
void QXBusLogger::activationChanged()
{
    const bool wanted = reads.isActive() || writes.isActive() || readStarts.isActive() || writeStarts.isActive();
    if (wanted == isWanted)
        return;
    isWanted = wanted;
    control.allBusMapChanging();
}

std::uint32_t QXBusLogger::remap(RemapRequest &request)
{
    request.noPageTranslation = true;
    request.allowDirectAccess = true;
    const bool isDebug = request.attributes.attributes & MemoryAttributes::Debug;
    if (isWanted && (!isDebug || tracesDebug))
        request.intermediary = this;
    return 0;
}

Tx_Result QXBusLogger::interceptRead(std::uint64_t address, TransactionRecord &record, Continuation &next)
{
    return observe(readStarts, reads, false, address, record, next);
}

Tx_Result QXBusLogger::interceptWrite(std::uint64_t address, TransactionRecord &record, Continuation &next)
{
    return observe(writeStarts, writes, true, address, record, next);
}

Tx_Result QXBusLogger::observe(AccessSource &start, AccessSource &end, bool isWrite, std::uint64_t address, TransactionRecord &record,
                               Continuation &next)
{
    if (record.count == 0) // only asks for direct access
        return next.forward(address, record);

    const MemoryAttributes by = next.getAttributes();
    const std::uint8_t *const moved = record.data;
    const auto log2Size = static_cast<std::uint8_t>(record.log2Size);
    const auto kind = static_cast<std::uint8_t>(record.requestKind);
    const std::uint32_t count = record.count;
    const std::uint8_t nothing = 0;
    const auto bytes = [&](bool isKnown) {
        return moved && isKnown ? kq::TraceBytes{moved, static_cast<std::uint32_t>(record.beatSize() * count)} : kq::TraceBytes{&nothing, 1};
    };
    const std::uint64_t before = record.elapsedTicks;
    start.fire(address, log2Size, count, by.masterId, by.attributes, kind, by.getUserFlags(), by.extendedId, bytes(isWrite));
    const Tx_Result result = next.forward(address, record);
    end.fire(address, log2Size, count, by.masterId, by.attributes, kind, responseOf(result, by), by.getUserFlags(), by.extendedId,
             static_cast<std::uint32_t>(record.elapsedTicks - before), bytes(true));
    return result;
}

} // namespace qx
