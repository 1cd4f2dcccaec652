#pragma once

#include "Framework/CAInterface.h"

#include <cstddef>
#include <cstdint>

namespace kq {
class Signal;
}

namespace TRBE {

class TraceBufferRegistryInterface;

// The trace buffer of one core, for trace units from elsewhere. They find it in the registry "TRBURegistryInterface".
// The order of the operations is fixed.
class TraceBufferInterface {
public:
    virtual ~TraceBufferInterface() = default;

    virtual TraceBufferRegistryInterface *getRegistry() = 0;
    // Returns how many bytes it has taken: all of them, also those that the buffer has no use for.
    virtual std::size_t writeTraceData(const std::uint8_t *data, std::size_t size) = 0;
    virtual kq::Signal &getInterruptPort() = 0;
    virtual kq::Signal &getEnablePort() = 0;          // set while the buffer takes data
    virtual kq::Signal &getSynchronizationPort() = 0; // a pulse: software waits for what has been traced
    virtual kq::Signal &getTriggerHandshakePort() = 0; // set when a trigger is due; the trace unit answers by clearing it
    virtual kq::Signal &getTriggerPort() = 0;         // set by the trace unit
};

// All trace buffers of a simulation.
class TraceBufferRegistryInterface : public zorvane::CAInterface {
public:
    virtual std::uint32_t getNumberOfUnits() = 0;
    virtual TraceBufferInterface *getUnit(std::uint32_t index) = 0;
    virtual void addUnit(TraceBufferInterface *unit) = 0;
    virtual void removeUnit(TraceBufferInterface *unit) = 0;
};

}
