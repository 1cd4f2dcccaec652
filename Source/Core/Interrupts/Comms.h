#pragma once

#include "Core/Interrupts/Command.h"
#include "Framework/Port.h"

namespace GICv3 {

// Whether interrupts of each security state are routed by affinity.
struct GICSetting_t {
    bool isSecureRouted, isNonSecureRouted;
};

// The link between a redistributor and the CPU interface of its core. Each side binds the behaviour that brings it messages.
class Comms : public kq::Port {
public:
    Comms();

    // Does nothing while nobody is connected.
    void send(const Command &command);
    bool isConnected() { return !sendTowardsTopLevel.isUnconnected() && !sendTowardsCPU.isUnconnected(); }

    // The length of a message, and its bytes.
    kq::PeerConnector<void(std::uint8_t, const std::uint8_t *)> sendTowardsCPU, sendTowardsTopLevel;
    // The core's side tells the master number by which the bus knows the core, and asks for settings.
    kq::PeerConnector<void(std::uint32_t)> setAXIMasterID;
    kq::PeerConnector<void(GICSetting_t &)> getGICv3Settings;
    // The controller's side asks for the core's affinity.
    kq::PeerConnector<std::uint32_t()> getAffinity;
};

}
