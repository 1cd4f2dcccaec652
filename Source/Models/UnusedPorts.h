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

class CpuProfile;
namespace kq {
class Component;
}

// Ports of a 64-bit cluster that platforms connect although nothing in the model depends on them: clocks, outputs of units that it
// lacks, and inputs that only tests of the hardware use.
class UnusedPorts {
public:
    // The profile has the names of a product's ports.
    UnusedPorts(kq::Component &cluster, const CpuProfile *profile);
    // Those that a unit of the cluster would have published by now.
    void publishOfMissingUnits(kq::Component &cluster, bool areOfSecondGeneration);
    // Arrays of outputs are as long as for the largest cluster.
    void publishOfMissingCores(kq::Component &cluster, std::initializer_list<const char *> names, std::uint32_t cores);

    // The same of real-time clusters, whose interrupt controller and buses have inputs for the largest one, too
    void publishOfRealTimeUnits(kq::Component &cluster, const CpuProfile *profile);

private:
    kq::ClockSignal peripheralClock;
    kq::PChannel powerChannel;
    PeripheralPort::Ports peripheralPort;
    std::deque<kq::Signal> signals;
    std::deque<kq::ValuePort> values;
    std::deque<kq::ValuePort64> addresses;
    std::deque<qx::Bus> buses;
    GICv3::Comms exportedInterrupts;
};
