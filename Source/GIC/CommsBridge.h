#pragma once

#include "Bus/DownstreamRequestEndpoint.h"
#include "Bus/LegacyTransactionForwarder.h"
#include "Bus/TransactionGenerator.h"
#include "Core/Interrupts/Comms.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ValuePort.h"

#include <array>
#include <vector>

namespace GICv3 {

// Carries the messages between an interrupt controller and CPU interfaces over a bus, for platforms that connect them that way.
// There is one bridge at each end: "qxbus_m" of one leads to "qxbus_s" of the other. Each message is a bus write, whose master
// number is the index of the core's link.
class CommsBridge final : public kq::Component {
public:
    enum Side { AtController, AtCores };
    CommsBridge(const std::string &instanceName, kq::SimulationContext *context, Side side);

private:
    static constexpr std::uint32_t links = 256;
    enum Event { Processed, Failed, MasterIdReceived, TooBig, UnknownDestination, Delivered, eventCount };

    template <class Access>
    struct Endpoint final : qx::DownstreamRequestEndpoint<Access> {
        explicit Endpoint(CommsBridge &bridge) : bridge(bridge) {}
        qx::Tx_Result handle(qx::DownstreamRequest<Access> &request) override { return bridge.serve(request); }
        CommsBridge &bridge;
    };
    qx::Tx_Result serve(qx::DownstreamRequest<qx::AccessRead> &request);
    qx::Tx_Result serve(qx::DownstreamRequest<qx::AccessWrite> &request);
    template <class Access>
    qx::Tx_Result access(qx::DownstreamRequest<Access> *request); // has "reads" or "writes" answer it

    auto &wayOut(Comms &link) { return side == AtController ? link.sendTowardsCPU : link.sendTowardsTopLevel; }
    auto &wayIn(Comms &link) { return side == AtController ? link.sendTowardsTopLevel : link.sendTowardsCPU; }
    void send(std::uint32_t link, std::uint8_t length, const std::uint8_t *bytes);
    void relayMasterId(std::uint32_t link, std::uint32_t id);
    qx::Tx_Result receive(std::uint32_t link, const std::uint8_t *bytes, std::uint64_t length);
    qx::Tx_Result receiveByte(std::uint32_t link, std::uint8_t byte);
    unsigned lengthOf(std::uint8_t firstByte) const;

    const Side side;
    std::array<Comms, links> comms;
    std::array<kq::ValuePort, links> masterIds; // relay the number that a core has as a master of the system's bus; no message has it
    std::vector<std::uint8_t> parts;            // bytes received so far of a message that comes byte by byte
    unsigned missing = 0;                       // bytes of that message that are still to come

    qx::Bus out, in;
    qx::TransactionGenerator generator{out};
    Endpoint<qx::AccessRead> reads{*this};
    Endpoint<qx::AccessWrite> writes{*this};
    qx::LegacyTransactionForwarder forwarder{in};

    kq::ComponentTrace traces;
    std::array<kq::EventSourceBase *, eventCount> events; // owned by the registry
};

}
