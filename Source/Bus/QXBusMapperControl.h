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
    // Answers of remap that are no port numbers. Any other number that no port has refuses the access too.
    static constexpr std::uint32_t refuse = 0xffffffff;
    static constexpr std::uint32_t discard = 0xfffffffe; // succeeds without effect; reads give zero

    QXBusMapperControl();

    // --- Implemented by the controller
    kq::SlaveConnector<std::uint32_t(RemapRequest &)> remap;
    // A snoop, and whether it is a debug one, on its way up; see the mapper's parameters.
    kq::SlaveConnector<void(ACE::SnoopRequest *, bool)> handleSnoopRequest;

    // --- Implemented by the mapper
    // The controller decides differently from now on.
    kq::MasterConnector<void()> allBusMapChanging;
    kq::MasterConnector<void(ACE::SnoopRequest *, bool)> injectSnoopRequest;
    kq::MasterConnector<void()> reset;
    // Masters that an intermediary has let through directly ask it again, for these addresses behind the mapper.
    kq::MasterConnector<void(AddressRange)> withdrawDirectAccess;
};

} // namespace qx
