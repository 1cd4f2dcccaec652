#pragma once

#include "Framework/CAInterface.h"

#include <cstddef>
#include <cstdint>

namespace kq {
class Signal;
}

namespace TRBE {

class TraceBufferRegistryInterface;

// The trace buffer of one core, for trace units outside this library. They find it in the registry "TRBURegistryInterface". The order of
// the functions is part of the binary interface.
class TraceBufferInterface {
public:
    virtual ~TraceBufferInterface() = default;

    virtual TraceBufferRegistryInterface *getRegistry() = 0;
    // Returns how many bytes have been taken. That is always all of them, even if the buffer drops them.
    virtual std::size_t writeTraceData(const std::uint8_t *data, std::size_t size) = 0;
    virtual kq::Signal &getInterruptPort() = 0;
    virtual kq::Signal &getEnablePort() = 0;          // set while the buffer takes data
    virtual kq::Signal &getSynchronizationPort() = 0; // a pulse: software waits until everything traced has been written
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
