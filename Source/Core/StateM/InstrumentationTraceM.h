#pragma once

#include "Bus/RegisterFrame.h"
#include "Framework/TraceSource.h"

#include <array>
#include <cstdint>

class CoreStateM;
namespace cp {
class SerializationInterface;
}
namespace kq {
class ComponentTrace;
}

// The instrumentation trace unit (ITM), to which firmware writes text and numbers. What it writes to an enabled port becomes packets of the
// trace source "ITM", as the trace port of a chip would send them.
class InstrumentationTraceM {
public:
    static constexpr std::uint32_t mostPorts = 256;

    explicit InstrumentationTraceM(const CoreStateM &core);
    void registerTraceSources(kq::ComponentTrace &registry);
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    enum Packet : std::uint8_t { Extension = 4, Instrumentation = 5, ExceptionTrace = 7, ProgramCounter = 9, DataAddress, DataValue, Match, CounterOverflow };
    void send(Packet packet, std::uint8_t header, std::uint32_t payload);
    // Sends a packet of another unit, if software has enabled these
    void forward(Packet packet, std::uint8_t header, std::uint32_t payload);
    // An exception begins or ends, or an interrupted program goes on.
    enum Change : std::uint32_t { Entered = 1, Exited = 2, Returned = 3 };
    void traceException(std::uint32_t number, Change change);

    // --- Registers. Unprivileged code can use the ports that aren't reserved for privileged code.
    using Access = qx::RegisterAccess;
    std::uint64_t readPort(const Access &) const { return 1; } // 1: the port is always ready
    void writePort(std::uint64_t value, const Access &access);
    void writePrivilegedPorts(std::uint64_t value);
    void enablePorts(std::uint64_t value, const Access &access);
    std::array<std::uint32_t, mostPorts / 32> enabledPorts{};
    std::uint32_t privilegedPorts = 0; // a bit for each eight ports
    std::uint32_t control = 0;

private:
    const CoreStateM &core;
    trace_source_t<Packet, std::uint8_t, std::uint32_t> trace;
};
