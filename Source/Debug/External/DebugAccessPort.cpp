/*
 * Runs a debug tool's function on a scheduler thread and carries out its reads and writes on two
 * buses. The constructor sets up the access ports and offers the interface in a registry, where
 * the tool finds it and sets its function; the thread started at init then calls that function.
 * Reads and writes share one routine that checks, regroups and repeats transfers. Events read
 * memory through the same port, and waiting for one alternates polls with simulated time.
 */
#include "Debug/External/DebugAccessPort.h"

#include "Debug/External/DebugAccessEvents.h"
#include "Framework/ParameterMap.h"

#include <algorithm>
#include <bit>

// Lets a debug tool in the same process access the platform's buses. The tool's function runs on a thread of the simulation.

namespace {

constexpr const char *interfaceName = "DebugAccessPortInterface";

}

DebugAccessPort::DebugAccessPort(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters)
    : ComponentWithSchedulerAccess(instanceName, context)
    , name(instanceName)
    , registry(context, "DebugAccessPortRegistry")
{
    for (std::uint32_t number = 0; number < accessPorts; ++number) {
        AccessPort &port = ports[number];
        const std::string prefix = "ap" + std::to_string(number);
        port.romAddress = parameters.getUint64(prefix + "_rom_base_address");
        port.hasRom = parameters.getBool(prefix + "_has_debug_rom");
        port.setsSignal = parameters.getBool(prefix + "_set_paddrdbg31");
        port.transactions = std::make_unique<qx::TransactionGenerator>(port.bus);
        publishPeerPortIndexed("ap_qxbus_m", port.bus, number);
    }
    publishPeerPort("clock", clock);
    publishPeerPort("paddrdbg31", fromOutside);
    control.init.addBehaviour<&DebugAccessPort::init>(this);
    if (registry) {
        registry->setErrorContext("You need a newer release of the tool to work with this trace plugin.\n");
        registry->RegisterInterface(interfaceName, 1, this);
    }
}

DebugAccessPort::~DebugAccessPort()
{
    // The thread runs code of this object, so it goes first, before the interface is withdrawn and
    // the members are destroyed.
    thread.reset();
    if (registry)
        registry->UnregisterInterface(interfaceName);
}

zorvane::CAInterface *DebugAccessPort::ObtainInterface(const char *wanted, std::uint32_t revision, std::uint32_t *found)
{
    return registry ? registry->ObtainInterface(wanted, revision, found) : nullptr;
}

// --- The tool's thread

void DebugAccessPort::setProcessFunction(Process newProcess, void *newArgument)
{
    // The thread reads both fields once, after its first wait, so it doesn't call a function that
    // is set later.
    process = newProcess;
    argument = newArgument;
}

void DebugAccessPort::init()
{
    thread.reset(requireScheduler().createThread("DebugAccessPort", &runner));
    thread->start();
}

void DebugAccessPort::run()
{
    wait(0);
    if (process)
        process(*this, argument);
}

void DebugAccessPort::wait(std::uint64_t ticks)
{
    // Ticks become seconds by the clock's rate, then scheduler ticks, with the fraction cut off:
    // 50 ticks at 100 MHz are 0.5 microseconds. Without a clock, or with a rate of 0, the time to
    // advance is 0.
    kq::v1_scheduler::FrequencySource *const source = clock.getClock();
    const double rate = source ? source->getValidFrequencyHz() : 0;
    const double seconds = rate > 0 ? static_cast<double>(ticks) / rate : 0;
    requireScheduler().advance(static_cast<std::uint64_t>(seconds / requireScheduler().secondsPerTick()));
}

bool DebugAccessPort::waitForEvent(Event &event, std::uint64_t maxTicks)
{
    constexpr std::uint64_t longestStep = 4096;
    // The steps double from 1 up to 4096, so early events are noticed soon and long waits need few
    // polls. The last step is cut to the time left: 10 ticks are waited as 1, 2, 4 and 3.
    for (std::uint64_t step = 1; maxTicks; step = std::min(step * 2, longestStep)) {
        // The cast requires an event made by one of the create functions below. No list is passed
        // in, so values from an earlier round aren't reused.
        if (static_cast<DebugAccessEvent &>(event).poll(true, nullptr))
            return true;
        step = std::min(step, maxTicks);
        wait(step);
        maxTicks -= step;
    }
    return false;
}

// --- Accesses

// Transfers narrow items in pairs or fours where their number is a multiple of that (6 bytes as 3 halfwords), and 64-bit items in halves.
// The width is in bits.
template <class Transfer>
bool DebugAccessPort::access(std::uint32_t number, std::uint32_t width, std::uint32_t count, const Attributes &attributes, const Transfer &transfer)
{
    constexpr std::uint32_t widest = 32;
    constexpr std::uint64_t pause = 10;
    // Refused before anything reaches the bus: unknown port numbers, ports without a connected
    // bus, and widths other than 8, 16, 32 and 64.
    if (number >= accessPorts || ports[number].bus.doReadAccess.isUnbound() || !std::has_single_bit(width) || width < 8 || width > 2 * widest)
        return false;
    // 16 bytes become 8 halfwords, then 4 words. An odd count ends the widening, and a count of 0
    // keeps its width.
    for (; width < widest && count % 2 == 0 && count; width *= 2)
        count /= 2;
    if (width > widest) {
        width = widest;
        count *= 2;
    }
    qx::MemoryAttributes bits;
    bits.attributes = (attributes.isPrivileged ? qx::MemoryAttributes::Privileged : 0u) | (attributes.isNonSecure ? qx::MemoryAttributes::NonSecure : 0u)
                      | (attributes.isInstruction ? qx::MemoryAttributes::Instruction : 0u)
                      | (attributes.hasExtendedSecurity ? qx::MemoryAttributes::ExtendedSecurity : 0u);
    AccessPort &port = ports[number];
    for (;;) {
        // The signal is set anew for each attempt and cleared before the pause, so that accesses
        // by others during the pause don't seem to come from outside.
        if (port.setsSignal)
            fromOutside.drive(true);
        const qx::Tx_Result result = transfer(*port.transactions, bits, std::countr_zero(width / 8), count);
        if (port.setsSignal)
            fromOutside.drive(false);
        // Only these two results lead to another attempt, which repeats the whole transfer from
        // its first item after a pause in simulated time.
        if (result != qx::Tx_Result::NotReady && result != qx::Tx_Result::ResetOccurred)
            return result == qx::Tx_Result::Ok;
        wait(pause);
    }
}

bool DebugAccessPort::read(std::uint32_t number, std::uint64_t address, std::uint32_t width, std::uint32_t count, void *buffer, const Attributes &attributes)
{
    return access(number, width, count, attributes, [&](qx::TransactionGenerator &port, const qx::MemoryAttributes &bits, int log2Size, std::uint32_t beats) {
        return port.read(bits, address, {buffer, log2Size, beats});
    });
}

bool DebugAccessPort::write(std::uint32_t number, std::uint64_t address, std::uint32_t width, std::uint32_t count, const void *buffer,
                            const Attributes &attributes)
{
    return access(number, width, count, attributes, [&](qx::TransactionGenerator &port, const qx::MemoryAttributes &bits, int log2Size, std::uint32_t beats) {
        return port.write(bits, address, {const_cast<void *>(buffer), log2Size, beats}); // a write doesn't change the buffer
    });
}

// --- Events

DebugAccessPort::Event *DebugAccessPort::createMatchCondition(std::uint32_t number, std::uint64_t address, std::uint32_t width, std::uint64_t value,
                                                              std::uint64_t mask, const Attributes &attributes)
{
    // The event keeps a reference to this port and reads through it when polled, so it must not be
    // polled once the port is gone.
    return new MatchCondition(*this, {number, address, width, value, mask, attributes});
}

DebugAccessPort::Event *DebugAccessPort::createMatchAll(Event *const *events, std::size_t count)
{
    // The pointers are copied, so the array may go after the call, but the events must exist
    // whenever the combination is polled or reset.
    return new CombinedEvent(CombinedEvent::All, events, count);
}

DebugAccessPort::Event *DebugAccessPort::createMatchAny(Event *const *events, std::size_t count)
{
    return new CombinedEvent(CombinedEvent::Any, events, count);
}

DebugAccessPort::Event *DebugAccessPort::createMatchAnyReadOnce(Event *const *events, std::size_t count)
{
    return new CombinedEvent(CombinedEvent::AnyReadOnce, events, count);
}
