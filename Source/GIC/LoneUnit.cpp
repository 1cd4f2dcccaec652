/*
 * Puts a consolidator or a translation service on the bus as a component of its own. LoneUnit
 * takes reads and writes from the bus, works out who makes them and hands them to access().
 * Traffic in the other direction goes through memory: the consolidator writes its messages there,
 * and the translation service reaches the redistributors by reading and writing their registers.
 * It has no other link to the cores, so a core's number is simply the upper part of its
 * redistributor's address.
 */
#include "GIC/LoneUnit.h"

#include "Framework/SimulationContext.h"
#include "Framework/Version.h"

#include <cstring>

namespace GICv3 {

// Wires the ports before anything can arrive: bus accesses go to read() and write(), whose
// template argument tells debuggers' accesses from ordinary ones, and both reset inputs end in
// resetByPort(). The checkpoint harness has to exist before this unit is added to it and its
// interface is registered.
LoneUnit::LoneUnit(const std::string &instanceName, kq::SimulationContext *context, const char *typeName, std::uint64_t size, bool hasSecurity, const kq::ParameterMap &parameters)
    : Component(instanceName, context)
    , hasSecurity(hasSecurity)
    , parameters(parameters)
    , slave(colonQualifiedName("bus_slave"), context, size, 3)
    , traces(typeName, quorinVersion)
    , view(getHierarchicalName(), context ? context->getHostComponent() : nullptr, traces, typeName)
{
    kq::connectPorts(slave.findPort("device"), device);
    device.read.addBehaviour<&LoneUnit::read<false>>(this);
    device.debugRead.addBehaviour<&LoneUnit::read<true>>(this);
    device.write.addBehaviour<&LoneUnit::write<false>>(this);
    device.debugWrite.addBehaviour<&LoneUnit::write<true>>(this);
    publishPeerPort("qxbus_s", slave.findPort("qxbus_s"));
    publishPeerPort("qxbus_m", memory.port);
    publishPeerPort("reset", resetInput);
    publishPeerPort("po_reset", powerOnResetInput);
    resetInput.setValue.addBehaviour<&LoneUnit::resetByPort>(this);
    powerOnResetInput.setValue.addBehaviour<&LoneUnit::resetByPort>(this);
    control.reset.addBehaviour<&LoneUnit::reset>(this);
    control.populateOskiMap.addBehaviour<&LoneUnit::populateOskiMap>(this);
    checkpoint = CheckpointHarness::make(view, "KORVEX_CHECKPOINTING_TEST_GICV3", [this] { forget(); });
    checkpoint->add(*this, nullptr, &savedParameters);
    view.registerInterface("CheckpointInterface0", 0, checkpoint.get());
    registerOskiInterface("", &view);
}

// An access without attributes is treated as one with default attributes. A unit without two
// security states sees each access as secure, whatever its NonSecure bit says.
qx::RegisterAccess LoneUnit::describe(const qx::MemoryAttributes *attributes, bool isDebugger) const
{
    const qx::MemoryAttributes given = attributes ? *attributes : qx::MemoryAttributes{};
    const bool isNonSecure = given.attributes & qx::MemoryAttributes::NonSecure;
    return {.requester = given.masterId, .security = isNonSecure && hasSecurity ? nonSecure : secure,
            .isPrivileged = (given.attributes & qx::MemoryAttributes::Privileged) != 0, .isDebugger = isDebugger};
}

template <bool isDebugger>
qx::Tx_Result LoneUnit::read(qx::ReadTransaction transaction)
{
    const auto bytes = static_cast<unsigned>(transaction.record->beatSize());
    std::uint64_t value = 0;
    // If the access is refused, the transaction's data stays untouched.
    if (!access(false, static_cast<std::uint32_t>(transaction.address), bytes, value, describe(transaction.attributes, isDebugger)))
        return qx::Tx_Result::SlaveError;
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

template <bool isDebugger>
qx::Tx_Result LoneUnit::write(qx::WriteTransaction transaction)
{
    const auto bytes = static_cast<unsigned>(transaction.record->beatSize());
    // Starts as 0 so that the upper bytes are defined when a beat is narrower than 8 bytes.
    std::uint64_t value = 0;
    std::memcpy(&value, transaction.record->data, bytes);
    return access(true, static_cast<std::uint32_t>(transaction.address), bytes, value, describe(transaction.attributes, isDebugger)) ? qx::Tx_Result::Ok : qx::Tx_Result::SlaveError;
}

// --- The consolidator

LoneConsolidator::LoneConsolidator(const std::string &instanceName, kq::SimulationContext *context, const Consolidator::Settings &settings, std::uint32_t implementation, bool hasSecurity)
    : LoneUnit(instanceName, context, "GICv3Consolidator", Consolidator::frameSize, hasSecurity, {{"itline-count", std::to_string(settings.inputs)}, {"BaseINTID", std::to_string(settings.firstInterrupt)}})
    , consolidator(settings, implementation, hasSecurity,
                   [this](std::uint64_t address, std::uint32_t value, const qx::MemoryAttributes &attributes) { return memory.write(address, value, attributes); })
{
    // Gives each input its own indexed port, so with 16 inputs the indices run from 0 to 15,
    // whatever the first interrupt is.
    for (std::uint32_t line = 0; line < settings.inputs; ++line)
        publishPeerPortIndexed("interruptLine", consolidator.getInputs()[line], line);
    consolidator.getMonitor().publishEvents(show(consolidator, "GMSI Registers", "GICv3_GMSI"), UnitEvent::ConsolidatorInputChanged, UnitEvent::MessageOutOfRange);
}

// --- The translation service

namespace {

// A redistributor at 0x2F100000 is core 0x2F10, and shifting back gives the address again. This
// works as long as frames start at multiples of 64 KB.
constexpr unsigned pageShift = 16; // cores are numbered by the address of their first frame, without these lower bits

}

LoneTranslationService::LoneTranslationService(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters)
    : LoneUnit(instanceName, context, "GICv3InterruptTranslationService", 0x20000, parameters.getBool("has-two-security-states"), parameters)
    , configuration(parameters, [this](const std::string &text, bool isError) { message(text, isError ? Error : Warning); })
    , settings(parameters)
    , service(configuration, settings, memory, *this,
              {[](std::uint64_t target) { return std::optional(static_cast<std::uint32_t>(target >> pageShift)); }, [](std::uint32_t core) { return std::uint64_t{core} << pageShift; }}, others, router)
{
    // Problems in the settings become messages of this component, as errors or warnings.
    settings.checkTables([this](const std::string &text, bool isError) { message(text, isError ? Error : Warning); }, configuration.hasVirtualMessages);
    kq::ComponentTrace &traces = show(service, "GITS Registers (" + getName() + ")", "GICv3_ITS");
    service.getMonitor().publishEvents(traces, UnitEvent::RegisterUpdated, UnitEvent::SharedInputChanged);
    service.getMonitor().publishEvents(traces, UnitEvent::CommandInt, UnitEvent::CommandVSGI);
}

bool LoneTranslationService::takesMessages(std::uint32_t core) const
{
    // Bit 0 is EnableLPIs. If the register can't be read, the core counts as taking no messages.
    // The cast is needed because this method is const while reading through memory isn't.
    return const_cast<ControllerTables &>(memory).read<std::uint32_t>(std::uint64_t{core} << pageShift).value_or(0) & 1; // GICR_CTLR
}

// Turns an order into writes to the registers of the redistributor of order.core. Whether these
// writes succeed isn't looked at.
void LoneTranslationService::carryOut(const MessageOrder &order)
{
    // Both values belong in the upper half of a 64-bit register. A guest's pending table at
    // 0x80010000 becomes 0x8001 in bits 32 and up; its low 16 bits are dropped.
    const std::uint64_t guest = order.guest.pendingTable >> pageShift << 32, other = std::uint64_t{order.otherCore} << 32;
    const auto write = [this, core = std::uint64_t{order.core} << pageShift](std::uint32_t offset, std::uint64_t value) { memory.write(core + offset, value); };
    switch (order.kind) {
    case MessageOrder::Set:
        return write(0x40, order.id); // GICR_SETLPIR
    case MessageOrder::Clear:
        return write(0x48, order.id);
    case MessageOrder::Reload:
        // Id 0 is no message of a device, so it stands for all messages of the core, which have a
        // register of their own. Move and ReloadForGuest follow the same rule.
        return order.id ? write(0xA0, order.id) : write(0xB0, 0);
    case MessageOrder::Move: // first has the new core's redistributor read their properties again, as it may remember old ones
        // The reload goes to order.otherCore, but the move itself is then written to order.core,
        // which holds the pending messages until now.
        carryOut({MessageOrder::Reload, order.otherCore, order.id});
        return order.id ? write(0x100, other | order.id) : write(0x110, other);
    case MessageOrder::SetForGuest:
        // Up to 16 event bits, everything fits into one write: id 0x2001 with doorbell 0x2005
        // gives 0x20052001 in the lower half, below the guest.
        if (settings.eventBits <= 16)
            return write(0x20040, guest | (order.doorbell & 0xFFFF) << 16 | (order.id & 0xFFFF));
        // Wider ids leave no room for the guest, so its table is written first, to a register
        // chosen by the service's number: number 2 uses 0x20190. The second write names only
        // doorbell and id, and so relies on the first.
        write(0x20180 + 8 * service.number(), order.guest.pendingTable);
        return write(0x20280, std::uint64_t{order.doorbell} << 32 | order.id);
    case MessageOrder::ClearForGuest:
        return write(0x20048, guest | order.id);
    case MessageOrder::ReloadForGuest:
        return order.id ? write(0x200A0, guest | order.id) : write(0x200B0, guest);
    default: // the other orders are those of version 4.1, which this service doesn't have
        return;
    }
}

}
