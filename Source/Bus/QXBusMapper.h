#pragma once

#include "Bus/Bus.h"
#include "Bus/LegacyTransactionForwarder.h"
#include "Bus/QXBusMapperControl.h"
#include "Bus/RemapTransactionIntermediary.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"
#include "Framework/ParameterMap.h"
#include "Framework/Signal.h"

#include <deque>
#include <map>
#include <memory>
#include <tuple>

namespace qx {

// Sends what arrives at "qxbus_s" on to one of its "qxbus_m" ports, as the controller at "control" decides for each page.
// Without a controller everything goes to the first. "reset" is a signal.
class QXBusMapper : public kq::Component, private BusMasterObserver {
public:
    // With more than one master port they are published as an array. Parameters, each "forward" by default:
    //     handling_of_dvm_messages_from_upstream, handling_of_dvm_messages_from_downstream: or "terminate"
    //     handling_of_upstream_snoop_requests: or "terminate", or "handle" by the controller
    //     handling_of_upstream_busmapchanged: or "use_remapdecisiongroup", for buses that have loops
    QXBusMapper(const std::string &instanceName, kq::SimulationContext *context, std::uint32_t masterPorts, const kq::ParameterMap &parameters);

private:
    enum class Handling { Forward, Terminate, Handle, UseDecisionGroup };

    template <class Access> Tx_Result access(DownstreamRequest<Access> *request);
    template <class Access> Tx_Result refuseLoop(DownstreamRequest<Access> &request);
    template <class Access> Tx_Result route(DownstreamRequest<Access> &request);
    template <class Access> void apply(RemapRequest &remap, const MemoryAttributes &before, DownstreamRequest<Access> &request);
    template <class Access> ChannelHandler<Access> &handlerFor(const RemapRequest &remap, std::uint32_t port, const DownstreamRequest<Access> &request);
    void invalidate(const AddressRange &range) override;
    void routeChanged(bool master, bool interconnect, bool slave) override { deadlock.fire(master, interconnect, slave); }
    void busMapChanged(std::uint64_t start, std::uint64_t size);
    void setReset(bool asserted);
    void visitBelow(DVM::DownstreamVisitor *visitor);
    void visitAbove(DVM::UpstreamVisitor *visitor);

    // A port towards memory, and the channels of accesses that intermediaries send on through it.
    struct MasterPort {
        Bus bus;
        std::unique_ptr<ChannelBusMaster> channels; // made when first needed
        bool isFanOutReported = false;
    };
    struct Interposed {
        std::uint64_t page; // first, so that direct access to a page ends without a search among the channels of all others
        RemapTransactionIntermediary *intermediary = nullptr;
        std::uint64_t argument = 0;
        std::uint32_t port = 0;
        auto operator<=>(const Interposed &) const = default;
    };
    template <class Access> using Handlers = std::map<Interposed, ChannelHandler<Access>>;

    Bus slavePort;
    std::deque<MasterPort> masterPorts;
    std::tuple<Handlers<AccessRead>, Handlers<AccessWrite>> handlers;
    QXBusMapperControl controller;
    kq::Signal reset;
    RemapDecisionGroup decisions;
    LegacyTransactionForwarder forwarder;
    kq::ComponentTrace traces;
    kq::EventSourceBase activeInReset, deadlock;

    Handling busMapChangedHandling;
    bool remappedSinceMapChange = false; // addresses may differ between the two sides
    bool resetAsserted = false, knowsReset = false, hasBeenUsed = false;
    std::uint32_t requestsWithin = 0; // requests in progress, each made while the one before is served
    bool isLoopReported = false;
    bool isVisitedBelow = false, isVisitedAbove = false; // a visitor is on the way, and comes here again if the bus has a loop
};

} // namespace qx
