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

// Where firmware writes text and numbers for trace tools (ITM): each of its ports can be switched on, and becomes packets of the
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
    // What other units have to tell, where software wants that
    void forward(Packet packet, std::uint8_t header, std::uint32_t payload);
    // An exception begins, ends, or another program goes on.
    enum Change : std::uint32_t { Entered = 1, Exited = 2, Returned = 3 };
    void traceException(std::uint32_t number, Change change);

    // --- Registers. Unprivileged code may use the ports that nobody keeps from it.
    using Access = qx::RegisterAccess;
    std::uint64_t readPort(const Access &) const { return 1; } // always ready
    void writePort(std::uint64_t value, const Access &access);
    void writePrivilegedPorts(std::uint64_t value);
    void enablePorts(std::uint64_t value, const Access &access);
    std::array<std::uint32_t, mostPorts / 32> enabledPorts{};
    std::uint32_t privilegedPorts = 0; // a bit for eight of them
    std::uint32_t control = 0;

private:
    const CoreStateM &core;
    trace_source_t<Packet, std::uint8_t, std::uint32_t> trace;
};
