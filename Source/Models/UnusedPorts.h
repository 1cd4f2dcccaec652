#pragma once

#include "Bus/Bus.h"
#include "Core/Interrupts/Comms.h"
#include "Framework/ClockSignal.h"
#include "Framework/PChannel.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Models/Shared/PeripheralPort.h"

#include <cstdint>
#include <deque>
#include <initializer_list>

class QorRuvelCluster;

// Ports of a 64-bit cluster that platforms connect although nothing in the model depends on them: clocks, outputs of units that it
// lacks, and inputs that only tests of the hardware use.
class UnusedPorts {
public:
    explicit UnusedPorts(QorRuvelCluster &cluster);
    // Those that a unit of the cluster would have published by now.
    void publishOfMissingUnits(QorRuvelCluster &cluster);
    // Arrays of outputs are as long as for the largest cluster.
    void publishOfMissingCores(kq::Component &cluster, std::initializer_list<const char *> names, std::uint32_t cores);

private:
    // Their interrupt controller and buses have inputs for the largest cluster, too.
    void publishOfRealTimeUnits(QorRuvelCluster &cluster);

    kq::ClockSignal peripheralClock;
    kq::PChannel powerChannel;
    PeripheralPort::Ports peripheralPort;
    std::deque<kq::Signal> signals;
    std::deque<kq::ValuePort> values;
    std::deque<kq::ValuePort64> addresses;
    std::deque<qx::Bus> buses;
    GICv3::Comms exportedInterrupts;
};
