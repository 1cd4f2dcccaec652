#pragma once

#include "Bus/Bus.h"
#include "Core/Interrupts/Comms.h"
#include "Framework/ClockSignal.h"
#include "Framework/PChannel.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Models/ClusterUnit.h"
#include "Models/Shared/PeripheralPort.h"

#include <deque>

class Cluster;

// Ports of a 64-bit cluster that platforms connect although nothing in the model depends on them: clocks, inputs for tests of the hardware,
// and ports of units and cores that only other or larger clusters have.
class UnusedPorts final : public ClusterUnit {
public:
    // To be created after all units that publish ports, as it only adds those that are missing.
    explicit UnusedPorts(Cluster &cluster);

private:
    std::deque<kq::ClockSignal> clocks;
    std::deque<kq::PChannel> powerChannels;
    std::deque<kq::Signal> signals;
    std::deque<kq::ValuePort> values;
    std::deque<qx::Bus> buses;
    std::deque<GICv3::Comms> interruptPorts;
    PeripheralPort::Ports peripheralPort;
};
