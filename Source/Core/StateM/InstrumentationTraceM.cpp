/*
 * Filters port writes and exception events, and fires what passes as packets on one trace source.
 * Register writes decide which ports are enabled, which groups of eight ports are privileged, and
 * which control bits are set. Port writes go straight to send(), while exception events pass
 * forward() first, which asks for one more control bit. A packet that fails a check is dropped,
 * not kept for later.
 */
#include "Core/StateM/InstrumentationTraceM.h"

#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/DebugUnitM.h"
#include "Core/StateM/WatchCountersM.h"
#include "Framework/ComponentTrace.h"
#include "Framework/SerializationInterface.h"

// The instrumentation trace unit (ITM): what firmware writes to its ports becomes packets for trace tools.

namespace {

enum Control : std::uint32_t { Enabled = 1 << 0, ForwardsPackets = 1 << 3 };

// The numbers are the values of Packet, which send() fires as the packet type, so both have to
// change together.
constexpr kq::EnumName packetNames[] = {
    {0, "Synchronization packet"},
    {1, "Protocol : Overflow packet"},
    {2, "Protocol : Local timestamp packets"},
    {3, "Protocol : Global timestamp packets"},
    {4, "Protocol : Extension packet"},
    {5, "Source   : Instrumentation packet"},
    {6, "Hardware source : Event counter wrapping (DWT)"},
    {7, "Hardware source : Exception tracing"},
    {8, "Hardware source : PC sampling"},
    {9, "Hardware source : DWT Data trace PC value"},
    {10, "Hardware source : DWT Data trace address value"},
    {11, "Hardware source : DWT Data trace DATA value"},
    {13, "Hardware source : PMU overflow"},
};

}

InstrumentationTraceM::InstrumentationTraceM(const CoreStateM &core)
    : core(core)
    , trace("ITM", "Instrumentation Trace Macrocell.",
            {{"ITM_PACKET_TYPE", "ITM and DWT packets type.", packetNames}, {"PACKET_HEADER", "ITM Packet Header."}, {"PACKET_PAYLOAD", "ITM Packet Payload."}})
{
}

void InstrumentationTraceM::registerTraceSources(kq::ComponentTrace &registry)
{
    registry.addTraceSource(&trace);
}

void InstrumentationTraceM::reset()
{
    enabledPorts = {};
    privilegedPorts = control = 0;
}

void InstrumentationTraceM::send(Packet packet, std::uint8_t header, std::uint32_t payload)
{
    // Two switches have to be on: the unit's own enable bit and TraceEnable in the core's debug
    // register.
    if (control & Enabled && core.registers.debugControl & CoreStateM::TraceEnable)
        trace.fire(packet, header, payload);
}

void InstrumentationTraceM::forward(Packet packet, std::uint8_t header, std::uint32_t payload)
{
    if (control & ForwardsPackets)
        send(packet, header, payload);
}

// The payload holds the exception number in its low bits and the change from bit 12 on: entering
// exception 15 gives 0x100F.
void InstrumentationTraceM::traceException(std::uint32_t number, Change change)
{
    if (core.counters->tracesExceptions() && core.debug->mayLook())
        forward(ExceptionTrace, 0x0E, number | change << 12);
}

void InstrumentationTraceM::writePrivilegedPorts(std::uint64_t value)
{
    const std::uint32_t groups = core.debug->getConfiguration().instrumentationPorts / 8;
    // Keeps only the bits of groups that exist: 32 ports make 4 groups, so the shift by 60 leaves
    // the mask 0xF.
    privilegedPorts = value & ~std::uint64_t{0} >> (64 - groups);
}

void InstrumentationTraceM::enablePorts(std::uint64_t value, const Access &access)
{
    constexpr std::uint32_t groupsOfWord = 4, portsOfGroup = 8;
    const std::uint32_t groups = core.debug->getConfiguration().instrumentationPorts / portsOfGroup;
    std::uint32_t kept = 0;
    // Collects the bits that this write must not change: those of groups beyond the last port, and
    // for unprivileged code those of privileged groups. If privilegedPorts is 2, an unprivileged
    // write to word 0 keeps 0xFF00.
    for (std::uint32_t place = 0; place < groupsOfWord; ++place)
        if (const std::uint32_t group = access.index * groupsOfWord + place; group >= groups || (!access.isPrivileged && privilegedPorts >> group & 1))
            kept |= 0xFFu << place * portsOfGroup;
    std::uint32_t &ports = enabledPorts[access.index];
    ports = (ports & kept) | (static_cast<std::uint32_t>(value) & ~kept);
}

void InstrumentationTraceM::writePort(std::uint64_t value, const Access &access)
{
    constexpr std::uint32_t portsOfPage = 32;
    // Sizes of 1 and 2 bytes are their own code, and 4 bytes have code 3.
    const std::uint32_t port = access.index, sizeCode = access.bytes == 4 ? 3 : access.bytes;
    const bool isForbidden = !access.isPrivileged && privilegedPorts >> port / 8 & 1;
    if (!(enabledPorts[port / portsOfPage] >> port % portsOfPage & 1) || isForbidden || !core.debug->mayLook())
        return;
    // A packet only has room for the number within a page of 32 ports. Where there are more, another packet names the page first.
    if (core.debug->getConfiguration().instrumentationPorts > portsOfPage)
        send(Extension, static_cast<std::uint8_t>((port & 0xF1) | 0x10) >> 1, 0);
    // The cast cuts the port down to its low five bits: a word written to port 33 gives 0x0B, as
    // for port 1.
    send(Instrumentation, static_cast<std::uint8_t>(port << 3 | sizeCode), static_cast<std::uint32_t>(value));
}

void InstrumentationTraceM::serialize(cp::SerializationInterface &serializer)
{
    arrayField(serializer, "itm_ter", enabledPorts);
    serializer.field("itm_tpr", &privilegedPorts);
    serializer.field("itm_tcr", &control);
}
