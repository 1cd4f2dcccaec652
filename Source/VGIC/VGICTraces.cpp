/*
 * Defines the trace events of the controller and fires them for tools. The constructor makes one
 * source for each row of a table and gives the offsets in register accesses readable names; addTo
 * then registers the sources. A GIC::Frame or GICSeverity becomes an event by a mere cast or sum,
 * so the table, Event and those two enumerations have to keep the same order.
 */
#include "VGIC/VGICTraces.h"

#include "Framework/ComponentTrace.h"
#include "Framework/TraceFields.h"
#include "VGIC/VGICRegisters.h"

#include <vector>

namespace {

using kq::TraceField;
using kq::fields::boolean;
using kq::fields::number;

constexpr TraceField text(std::uint16_t size) { return {"message", "The message from the VGIC", kq::FieldKind::Text, 0, size}; }

constexpr TraceField sequence = number("sequence_id", 4, "Each successive message is labeled with an increasing number");
constexpr TraceField core = number("cpu_id", 1, "The CPU id."), legacyCore = number("cpu_id", 1, "The CPU id.  There is one legacy IRQ/FIQ per core.");
constexpr TraceField state = boolean("state", "The state of the signal"), inputState = boolean("state", "The state of the SPI signal");

constexpr kq::EnumName directions[] = {{0, "Write"}, {1, "Read"}};
// In the order of the values that fireAccess passes. It stands above the rows because both are
// built at run time in the order of their definitions, and the rows copy it.
const std::vector<TraceField> access = {
    number("cpu_id", 1, "The CPU that is making the request"),
    {"offset", "Register within interface, top bit indicates NS state", kq::FieldKind::Enumeration, 2},
    number("data", 4, "The data in the access aligned to the LSB."),
    {"is_read", "Is the access a read?", kq::FieldKind::Enumeration, 1, 0, directions},
    number("size_in_bytes", 1, "The size of the access in bytes."),
    number("offset_in_word", 1, "The offset of the access in the word."),
};
// Index of "offset" in the fields of an access, counted from 0.
constexpr std::uint32_t offsetField = 1;

// The position of a row is its Event.
const struct {
    const char *name, *description;
    std::vector<TraceField> fields;
} rows[] = {
    {"vgic_physical_register_access", "Physical interface accesses on the VGIC", access},
    {"vgic_distributor_register_access", "Distributor interface accesses on the VGIC", access},
    {"vgic_hypervisor_register_access", "Hypervisor interface register accesses", access},
    {"vgic_virtual_machine_register_access", "Virtual machine interface register accesses", access},
    {"debug_out", "Debug trace from the VGIC model, this contains implementation detail that is unlikely to be generally useful.", {sequence, text(200)}},
    {"gic_log_warnings_out", "Warnings from the VGIC model", {sequence, text(400)}},
    {"gic_log_errors_out", "Errors from the VGIC model", {sequence, text(400)}},
    {"gic_log_fatal_out", "Fatal error from the VGIC model", {text(800)}},
    {"vgic_legacy_fiq_in", "The legacy FIQ input signal into the VGIC.", {legacyCore, state}},
    {"vgic_legacy_irq_in", "The legacy IRQ input signal into the VGIC.", {legacyCore, state}},
    {"vgic_spi", "Shared Peripheral Interrupt signal changed",
     {number("id", 2, "The interrupt id this will generate.  SPIs start at ID 32 and so you will only see ids of >= 32"), inputState}},
    {"vgic_reset", "The reset pin on the VGIC has been changed.", {inputState}},
    {"vgic_cfgsdisable", "The VGIC CFGSDISABLE pin has changed its state, this (un)locks down some configuration registers.", {state}},
    {"vgic_irq_out", "The IRQ output signal to the core.", {core, state}},
    {"vgic_fiq_out", "The FIQ output signal to the core.", {core, state}},
    {"vgic_wakeup_irq", "The wakeup IRQ signal.", {core, state}},
    {"vgic_wakeup_fiq", "The wakeup FIQ signal.", {core, state}},
    {"vgic_virq_out", "The VIRQ output signal to the core.", {core, state}},
    {"vgic_vfiq_out", "The VFIQ output signal to the core.", {core, state}},
    {"vgic_virtual_maintenance_interrupt", "The VGIC is signaling that it needs software help from the hypervisor to maintain theVGIC interfaces.", {core, state}},
};
// Finds a missing or surplus row, but not two that have changed places.
static_assert(std::size(rows) == VGICTraces::Count);

// The offset field holds the address of a word with the security state in bit 15. A Non-secure
// access to the byte at 0x401 is reported as 0x8400, with 1 as its offset in the word.
constexpr std::uint32_t nonSecure = 0x8000, offsetMask = 0x7FFC;

}

VGICTraces::VGICTraces(const GICStyle &style)
{
    for (unsigned event = 0; event < Count; ++event)
        sources[event] = std::make_unique<kq::EventSourceBase>(rows[event].name, rows[event].description, rows[event].fields);
    // All cores have the same registers.
    for (const VGICRegisterGroup &group : VGICRegisterGroup::listAll(style, 0))
        for (const VGICRegister &reg : group.registers) {
            // The Non-secure bit of a register's id, as Builder::add sets it.
            constexpr std::uint32_t nonSecureId = 1u << 27;
            kq::EventSourceBase &source = *sources[static_cast<unsigned>(group.frame)];
            const std::uint32_t offset = reg.id & offsetMask;
            // A register that both states share gets two names: GICC_PMR is s-GICC_PMR at 0x0004
            // and ns-GICC_PMR at 0x8004. GICC_CTLR_NS belongs to one state and gets just
            // ns-GICC_CTLR_NS at 0x8000.
            if (!reg.isOfOneState || !(reg.id & nonSecureId))
                source.addFieldEnumValue(offsetField, offset, ("s-" + reg.name).c_str());
            if (!reg.isOfOneState || reg.id & nonSecureId)
                source.addFieldEnumValue(offsetField, offset | nonSecure, ("ns-" + reg.name).c_str());
        }
}

void VGICTraces::addTo(kq::ComponentTrace &registry)
{
    for (const auto &source : sources)
        registry.addTraceSource(source.get());
}

void VGICTraces::fireText(GICSeverity severity, const std::string &text)
{
    // Each severity counts its own messages from 0, so sequence numbers of warnings and errors are
    // unrelated.
    sources[eventOf(severity)]->fire(textNumbers[static_cast<unsigned>(severity)]++, text);
}

void VGICTraces::fireAccess(GIC::Frame frame, const GIC::Access &access, unsigned offset, unsigned bytes, std::uint32_t value, bool isRead)
{
    fire(static_cast<Event>(frame), access.core, (offset & offsetMask) | (access.nonSecure ? nonSecure : 0), value, isRead, bytes, offset % 4);
}
