/*
 * Forwards messages both ways. send() turns what a link's port hands over into a bus write with
 * beats of one byte, and serve() takes such writes from the bus and passes them to the port of the
 * link that the master number selects. A write of a single byte counts as a piece of a message:
 * receiveByte() collects the pieces until the length that lengthOf() gives is reached, then uses
 * receive() like a message that came in one write. The side given to the constructor decides which
 * port of a link faces which way.
 */
#include "GIC/CommsBridge.h"

#include "Framework/TraceFields.h"
#include "Framework/Version.h"

#include <algorithm>
#include <utility>

// Carries the messages between an interrupt controller and CPU interfaces over a bus. Each is a write, whose master number is that of the
// core's link.

namespace GICv3 {

namespace {

using kq::TraceField;
using kq::fields::number;
// The ports take a message's length as one byte, so nothing longer than this can be delivered.
constexpr std::size_t longestMessage = 255;
// target is wider than source because the master number of an incoming write may be any number,
// while source is the index of one of the 256 links.
constexpr TraceField source = number("INDEX", 1, "Index of GICv3Comms connection that message came in on."),
                     target = number("INDEX", 4, "Index of GICv3Comms connection that the message should have been sent to (based on AXI master ID)."),
                     messageLength = number("LENGTH", 1, "Message length in bytes."), packetLength = number("LENGTH", 1, "Number bytes in data packet."),
                     firstByte = number("DATA_0", 1, "First byte of the packet (normally data type)."),
                     data{"DATA", "The message data.", kq::FieldKind::Unsigned, 0, 256};

// The fields must stand in the order in which fire() is given the values. The event for packets
// that are too big has a wider LENGTH of its own, as the lengths it reports are above 255.
struct EventRow {
    const char *name, *description;
    std::vector<TraceField> fields;
};
// In the order of Event
const EventRow rows[] = {
    {"GICv3CommsQXBus_ProcessedMessage", "Processed message from connected GICv3Comms port.", {source, messageLength, data}},
    {"GICv3CommsQXBus_FailedMessage", "Processed message from connected GICv3Comms port and sent out, but QXBus transaction failed.", {source, messageLength, data}},
    {"GICv3CommsQXBus_ReceiveAXIMasterID", "DISPLAY Received AXI master ID %{MASTER_ID:x} for connection %{INDEX}.", {source, number("MASTER_ID", 4, "Master ID value recieved.")}},
    {"ArchMsg.Warning.GICv3CommsQXBus_PacketTooBig",
     "DISPLAY Received incoming QXBus packet that is too large to be sent over GICv3Comms connection (length = %{LENGTH}, data[0] (packet type) = 0x%{DATA_0:x}, index/master ID = %{INDEX})",
     {target, number("LENGTH", 4, "Number bytes in data packet."), firstByte}},
    {"ArchMsg.Warning.GICv3CommsQXBus_UnknownDestination",
     "DISPLAY Received incoming QXBus packet that indicates that it should be sent to an unconnected destination (index/master ID = %{INDEX}, length = %{LENGTH}, data[0] (packet type) = "
     "0x%{DATA_0:x}).",
     {target, packetLength, firstByte, data}},
    {"GICv3CommsQXBus_SentViaGICv3Comms", "Packet received via QXBus and sent via GICv3 Comms to connected distributor/CPU.", {target, packetLength, data}},
};

}

CommsBridge::CommsBridge(const std::string &instanceName, kq::SimulationContext *context, Side side)
    : Component(instanceName, context)
    , side(side)
    , traces(side == AtController ? "GICv3CommsQXBus" : "QXBusGICv3Comms", quorinVersion)
{
    const std::string suffix = side == AtController ? "_s" : "_m";
    for (std::uint32_t link = 0; link < links; ++link) {
        // At the controller, send() gets what goes towards the CPU interfaces; at the cores, what
        // goes towards the top level. receive() uses the opposite port of the same link.
        wayOut(comms[link]).addOwnedBehaviour<&CommsBridge::send>(this, link);
        if (side == AtController)
            masterIds[link].setValue.addOwnedBehaviour<&CommsBridge::relayMasterId>(this, link);
        else
            comms[link].setAXIMasterID.addOwnedBehaviour<&CommsBridge::relayMasterId>(this, link);
        publishPeerPortIndexed("distributor" + suffix, comms[link], link);
        publishPeerPortIndexed("axi_master_id" + suffix, masterIds[link], link);
    }
    in.doReadAccess.addBehaviour<&CommsBridge::access<qx::AccessRead>>(this);
    in.doWriteAccess.addBehaviour<&CommsBridge::access<qx::AccessWrite>>(this);
    publishPeerPort("qxbus_s", in);
    publishPeerPort("qxbus_m", out);

    // The value of an Event picks both the row here and the source that the methods fire, so a new
    // event needs its row at the same place.
    for (unsigned event = 0; event < eventCount; ++event)
        traces.addOwnedTraceSource(events[event] = new kq::EventSourceBase(rows[event].name, rows[event].description, rows[event].fields));
    registerOskiInterface("", &traces);
    control.populateOskiMap.addBehaviour<&CommsBridge::populateOskiMap>(this);
}

// Tells the controller the number that a core has as a master of the system's bus. It goes through ports of its own.
void CommsBridge::relayMasterId(std::uint32_t link, std::uint32_t id)
{
    events[MasterIdReceived]->fire(link, id);
    // The number goes from masterIds to comms at the controller and the other way at the cores.
    // The cast gives both arms the same type, so that next can refer to either.
    auto &next = side == AtController ? static_cast<kq::PeerConnector<void(std::uint32_t)> &>(comms[link].setAXIMasterID) : masterIds[link].setValue;
    if (!next.isUnconnected())
        next(id);
}

// The sender gets no answer if the bus refuses the write: the result only chooses which event is
// traced.
void CommsBridge::send(std::uint32_t link, std::uint8_t length, const std::uint8_t *bytes)
{
    std::array<std::uint8_t, longestMessage> copy;
    std::copy_n(bytes, length, copy.begin());
    // With beats of 2^0 = 1 byte, count is the length in bytes, so a message of any length fits
    // without padding and the receiver can tell its exact length.
    const qx::Tx_Result result = generator.write({.masterId = link}, 0, {.data = copy.data(), .log2Size = 0, .count = length});
    events[result == qx::Tx_Result::Ok ? Processed : Failed]->fire(link, length, kq::TraceBytes{bytes, length});
}

// --- From the bus

template <class Access>
qx::Tx_Result CommsBridge::access(qx::DownstreamRequest<Access> *request)
{
    if constexpr (std::is_same_v<Access, qx::AccessRead>)
        return reads.answer(*request);
    else
        return writes.answer(*request);
}

qx::Tx_Result CommsBridge::serve(qx::DownstreamRequest<qx::AccessRead> &)
{
    return qx::Tx_Result::SlaveError; // the bridge's address only takes messages
}

qx::Tx_Result CommsBridge::serve(qx::DownstreamRequest<qx::AccessWrite> &request)
{
    qx::TransactionRecord &record = *request.record;
    record.clearGrant();
    const std::uint32_t link = request.channel->attributes.masterId;
    const std::uint64_t length = record.length();
    // Must come before the code below, which reads the first byte.
    if (length == 0)
        return qx::Tx_Result::NoTransfer;
    const qx::Tx_Result result = length == 1 ? receiveByte(link, *record.data) : receive(link, record.data, length);
    // A message is taken or refused as a whole, so each beat gets the same result.
    if (record.beatResponses)
        std::fill_n(record.beatResponses, record.count, static_cast<std::uint8_t>(result));
    record.index = record.count;
    return result;
}

// The length of a message to this side, by its first byte. Register writes are longer: their second byte says by how much, and the caller
// adds that.
unsigned CommsBridge::lengthOf(std::uint8_t firstByte) const
{
    // The index is the low four bits of the first byte. Kinds with a 0 have no length here;
    // receiveByte() takes them as messages of one byte.
    constexpr std::uint8_t towardsController[16] = {0, 4, 0, 4, 2, 2, 4, 8, 2, 2, 0, 2}, towardsCores[16] = {0, 6, 0, 6, 2, 0, 6, 6, 2, 2, 2, 0};
    const unsigned kind = firstByte & 15;
    if (side == AtCores)
        return towardsCores[kind];
    // Bit 6 adds two bytes to the kinds that otherwise have 4: 0x01 gives 4 and 0x41 gives 6, but
    // 0x47 stays at 8.
    const bool hasLongId = towardsController[kind] == 4 && firstByte >> 6 & 1;
    return towardsController[kind] + (hasLongId ? 2 : 0);
}

qx::Tx_Result CommsBridge::receiveByte(std::uint32_t link, std::uint8_t byte)
{
    // Nothing is outstanding, so this byte starts a message. At least one byte is expected, as the
    // decrement below would wrap around from 0.
    if (missing == 0) {
        parts.clear();
        missing = std::max(lengthOf(byte), 1u);
    }
    constexpr unsigned write = Command::UpstreamWrite;
    // Tested before the byte is stored, so a size of 1 means that this is the second byte. Its
    // upper four bits are the extra length: 0x40 adds 4 bytes.
    if (parts.size() == 1 && (parts.front() & 15) == write)
        missing += byte >> 4;
    parts.push_back(byte);
    if (--missing)
        return qx::Tx_Result::Ok;
    const std::vector<std::uint8_t> message = std::move(parts); // moved: an answer may come before the receiver returns
    return receive(link, message.data(), message.size());
}

qx::Tx_Result CommsBridge::receive(std::uint32_t link, const std::uint8_t *bytes, std::uint64_t length)
{
    // A message that comes in one write drops an unfinished one, so that the next single byte
    // starts afresh instead of being added to the old bytes.
    missing = 0;
    if (length > longestMessage) {
        events[TooBig]->fire(link, length, *bytes);
        return qx::Tx_Result::SlaveError;
    }
    const kq::TraceBytes traced{bytes, static_cast<std::uint32_t>(length)};
    // The range is tested first, since the master number comes from the bus and would otherwise
    // index beyond comms.
    if (link >= links || wayIn(comms[link]).isUnconnected()) {
        events[UnknownDestination]->fire(link, length, *bytes, traced);
        return qx::Tx_Result::SlaveError;
    }
    // The receiver runs before the event is fired, so what it traces itself comes ahead of
    // Delivered.
    wayIn(comms[link])(static_cast<std::uint8_t>(length), bytes);
    events[Delivered]->fire(link, length, traced);
    return qx::Tx_Result::Ok;
}

}
