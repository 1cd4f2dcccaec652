#include "Framework/CheckedField.h"
#include "Framework/SerializedObjects.h"
#include "VGIC/GIC.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>
#include <string>

// Checkpoints of the interrupt controller have the layout of its registers: words with a field for each interrupt, repeated for every
// core.

using cp::SerializationInterface;

namespace {

// The states of an interrupt, by the names that checkpoints have for them. With "_LVL", it is pending only because its line is high.
constexpr const char *stateNames[] = {"INACTIVE", "PENDING", "PENDING_LVL", "ACTIVE", "ACTIVEPENDING", "ACTIVEPENDING_LVL"};
enum { Pending = 1, PendingByLevel = 2, Active = 3 };

// Saves or restores fields of equal width, packed into an array of words. get(number) and set(number, value) access one field.
template <class Get, class Set>
void packedField(SerializationInterface &serializer, const std::string &name, unsigned fields, unsigned width, const Get &get, const Set &set)
{
    const unsigned perWord = 32 / width;
    serializer.start_array(name.c_str(), nullptr);
    for (unsigned first = 0; first < fields; first += perWord) {
        const unsigned end = std::min(first + perWord, fields);
        std::uint32_t word = 0;
        for (unsigned number = first; number < end; ++number)
            word |= static_cast<std::uint32_t>(get(number)) << (number - first) * width;
        fieldBy(serializer, nullptr, word, [&](std::uint32_t value) {
            for (unsigned number = first; number < end; ++number)
                set(number, value >> (number - first) * width & ((1u << width) - 1));
        });
    }
    serializer.end_array(name.c_str());
}

}

void GIC::serialize(SerializationInterface &serializer)
{
    serializer.start_array("CPU Interfaces", nullptr);
    for (unsigned core = 0; core < interfaces.size(); ++core) {
        serializer.start_object(nullptr);
        serializeCore(core, serializer);
        serializer.end_object(nullptr);
    }
    serializer.end_array("CPU Interfaces");
    serializeShared(serializer);
    for (unsigned word = 0; word < waiting.size(); ++word)
        noteWaiting(word);
}

void GIC::serializeCore(unsigned core, SerializationInterface &serializer)
{
    const auto total = static_cast<unsigned>(privateInterrupts + shared.size());
    Interface &interface = interfaces[core];
    serializer.field("GICC_CTLR_S", &interface.control);
    fieldAs<std::uint32_t>(serializer, "GICC_PMR", interface.priorityMask);
    constexpr auto isBinaryPoint = [](std::uint32_t value) { return value < 8; };
    cp::checkedField<std::uint32_t>(serializer, "GICC_BPR_S", interface.binaryPoint[0], isBinaryPoint);
    cp::checkedField<std::uint32_t>(serializer, "GICC_BPR_NS", interface.binaryPoint[1], isBinaryPoint);
    serializer.field("GICC_APR0", &interface.activePriorities[0]);
    serializer.field("GICC_NSAPR0", &interface.activePriorities[1]);
    serializer.field("LEGACYIRQ", &interface.bypassIrq);
    serializer.field("LEGACYFIQ", &interface.bypassFiq);
    serializer.field("IRQCPU", &interface.outputs.irq);
    serializer.field("FIQCPU", &interface.outputs.fiq);
    serializer.field("IRQOUT", &interface.outputs.wakeIrq);
    serializer.field("FIQOUT", &interface.outputs.wakeFiq);
    if (style.isVersion2) {
        guests[core]->serialize(serializer);
        noteGuestOutputs(core);
    } else {
        serializeStarted(interface.started, serializer);
    }
    arrayField(serializer, "ACTIVE_SGI_SRC", interface.activeSources);

    const auto bits = [&](const char *name, unsigned width, bool Interrupt::*field) {
        packedField(
            serializer, name, total, width, [&](unsigned id) { return (interruptOf(core, id).*field ? 1 : 0) << (width - 1); },
            [&](unsigned id, std::uint32_t value) { interruptOf(core, id).*field = value != 0; });
    };
    bits("GICD_IGROUPR", 1, &Interrupt::group1);
    bits("GICD_ISENABLER", 1, &Interrupt::enabled);
    bits("GICD_ICFGRn", 2, &Interrupt::isEdge);
    packedField(
        serializer, "GICD_IPRIORITYR0-7", privateInterrupts, 8, [&](unsigned id) { return interface.interrupts[id].priority; },
        [&](unsigned id, std::uint32_t value) { interface.interrupts[id].priority = static_cast<std::uint8_t>(value); });
    packedField(
        serializer, "GICD_SPENDSGIR", softwareInterrupts, 8, [&](unsigned id) { return interface.interrupts[id].sources; },
        [&](unsigned id, std::uint32_t value) { interface.interrupts[id].sources = static_cast<std::uint8_t>(value); });
    serializer.start_array("FSM", nullptr);
    for (unsigned id = 0; id < total; ++id) {
        Interrupt &interrupt = interruptOf(core, id);
        const unsigned pending = interrupt.latched ? Pending : interrupt.isPending() ? PendingByLevel : 0;
        fieldBy(serializer, nullptr, std::string(stateNames[pending + (interrupt.active ? Active : 0)]), [&](const std::string &name) {
            const auto found = std::ranges::find(stateNames, name);
            if (found == std::end(stateNames))
                throw std::runtime_error("Invalid fsmState \"" + name + '"');
            const auto state = found - stateNames;
            interrupt.active = state >= Active;
            interrupt.latched = state % Active == Pending;
            interrupt.noticedLevel = state % Active == PendingByLevel;
        });
    }
    serializer.end_array("FSM");
    serializer.start_array("PPIs", nullptr);
    for (unsigned id = softwareInterrupts; id < privateInterrupts; ++id)
        serializeLine(interface.interrupts[id], serializer);
    serializer.end_array("PPIs");
}

// Bit 0 is the level of the input line. Bit 1 is set if the interrupt's noticedLevel differs from that. Only latched and edge-triggered
// interrupts need bit 1, as the state of others ("FSM") tells noticedLevel. It has no effect while they are so, but counts again when the
// latch is cleared or software makes the interrupt level-sensitive.
void GIC::serializeLine(Interrupt &interrupt, SerializationInterface &serializer)
{
    const bool isHidden = interrupt.latched || interrupt.isEdge;
    fieldBy(serializer, nullptr, std::uint32_t{interrupt.line} | std::uint32_t{isHidden && interrupt.noticedLevel != interrupt.line} << 1, [&](std::uint32_t value) {
        interrupt.line = value & 1;
        if (isHidden)
            interrupt.noticedLevel = value == 1 || value == 2;
    });
}

void GIC::serializeStarted(std::vector<Started> &started, SerializationInterface &serializer)
{
    elementObjectsField<Started>(serializer, "ACTIVE_STACK", started, [&](Started &one) {
        serializer.field("id", &one.id);
        serializer.field("priority", &one.priority);
        serializer.field("group1", &one.group1);
    });
}

void GIC::serializeShared(SerializationInterface &serializer)
{
    const auto count = static_cast<unsigned>(shared.size());
    fieldAs<std::uint32_t>(serializer, "GICD_CTLR_S", enabledGroups);
    const auto bytes = [&](const std::string &name, std::uint8_t Interrupt::*field) {
        packedField(
            serializer, name, count, 8, [&](unsigned number) { return shared[number].*field; },
            [&](unsigned number, std::uint32_t value) { shared[number].*field = static_cast<std::uint8_t>(value); });
    };
    bytes("GICD_ISTARGETSR", &Interrupt::targets);
    bytes("GICD_IPRIORITYR8-" + std::to_string((privateInterrupts + count) / 4), &Interrupt::priority);
    serializer.start_array("IRQS", nullptr);
    for (Interrupt &interrupt : shared)
        serializeLine(interrupt, serializer);
    serializer.end_array("IRQS");
    serializer.field("CFGSDISABLE", &isLocked);
    if (serializer.has("IN_RESET")) // older checkpoints lack it
        serializer.field("IN_RESET", &isInReset);
    else
        isInReset = false;
}

void GICVirtualInterface::serialize(SerializationInterface &serializer)
{
    arrayField(serializer, "GICH_LRn", lists);
    serializer.field("GICH_HCR", &control);
    serializer.field("GICV_CTLR", &guestControl);
    serializer.field("GICV_PMR", &priorityMask);
    arrayField(serializer, "GICV_BPR", binaryPoint);
    binaryPoint = {std::clamp(binaryPoint[0], +smallestBinaryPoint, 7u), std::clamp(binaryPoint[1], smallestBinaryPoint + 1, 7u)};
    serializer.field("GICV_APR0", &activePriorities);
    serializer.field("VIRQCPU", &outputs.irq);
    serializer.field("VFIQCPU", &outputs.fiq);
    serializer.field("MAINTENANCE", &outputs.maintenance);
}
