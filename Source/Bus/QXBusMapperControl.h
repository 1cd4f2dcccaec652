#pragma once

#include "Bus/RemapRequest.h"
#include "Framework/Port.h"

namespace ACE {
class SnoopRequest;
}

namespace qx {

// Joins a bus mapper to its controller: connect the mapper's port to the controller's.
class QXBusMapperControl : public kq::Port {
public:
    // Answers of remap that aren't port numbers. Any other number without a port refuses the access, too.
    static constexpr std::uint32_t refuse = 0xffffffff;
    static constexpr std::uint32_t discard = 0xfffffffe; // succeeds without effect; reads give zero

    QXBusMapperControl();

    // --- Implemented by the controller
    kq::SlaveConnector<std::uint32_t(RemapRequest &)> remap;
    // Gets snoop requests that travel towards the masters, if the mapper's parameters say "handle". The second argument is true for
    // debuggers' requests.
    kq::SlaveConnector<void(ACE::SnoopRequest *, bool)> handleSnoopRequest;

    // --- Implemented by the mapper
    // To be called when the controller's answers change: masters then ask again.
    kq::MasterConnector<void()> allBusMapChanging;
    kq::MasterConnector<void(ACE::SnoopRequest *, bool)> injectSnoopRequest;
    kq::MasterConnector<void()> reset;
    // Withdraws direct access that an intermediary has let through, for these addresses downstream of the mapper: it sees further accesses
    // again.
    kq::MasterConnector<void(AddressRange)> withdrawDirectAccess;
};

} // namespace qx
