/*
 * Describes the registers of an interrupt controller in tables and turns them into named groups
 * that debuggers can read and write. listAll and listOldNames run a Builder over the tables: begin
 * opens a group for a frame and a core, and add fills the group opened last. Each register gets an
 * id that packs core, security state and offset; addTo installs functions that unpack it at each
 * access and call the controller. VGICTraces takes its names for offsets from listAll, so a
 * changed row shows up in the traces too.
 */
#include "VGIC/VGICRegisters.h"

#include "Debug/PeripheralView.h"

#include <algorithm>

namespace {

using Access = zorvane::OskiAccess;
constexpr auto rw = Access::ReadWrite, ro = Access::ReadOnly, wo = Access::WriteOnly;

// An id has the core in bits 28 to 31, the Non-secure state in bit 27 and the offset in the low 16
// bits: GICC_CTLR_NS of core 2 is 0x28000000. VGICTraces has its own constant for bit 27, so the
// two must change together.
constexpr unsigned coreShift = 28;
constexpr std::uint32_t nonSecureBit = 1u << 27, offsetMask = 0xFFFF;

// A register of Both is listed once, with the Non-secure bit clear, so debuggers reach it as
// Secure software would.
enum Bank : std::uint8_t { Both, Secure, NonSecure };

struct Row {
    const char *name, *description;
    unsigned offset;
    Access access;
    Bank bank = Both;
};

constexpr Row interfaceRows[] = {
    {"GICC_CTLR_S", "[S] CPU Interface Control", 0x00, rw, Secure},
    {"GICC_CTLR_NS", "[N] CPU Interface Control", 0x00, rw, NonSecure},
    {"GICC_PMR", "Priority Mask Register", 0x04, rw},
    {"GICC_BPR_S", "[S] Binary Point Register", 0x08, rw, Secure},
    {"GICC_BPR_N", "[N] Binary Point Register", 0x08, rw, NonSecure},
    {"GICC_IAR", "Interrupt Acknowledge", 0x0C, ro},
    {"GICC_EOIR", "End of Interrupt", 0x10, wo},
    {"GICC_RPR", "Running Priority", 0x14, ro},
    {"GICC_HPPIR", "Highest Priority Pending Interrupt", 0x18, ro},
    {"GICC_ABPR", "Aliased Non-Secure Binary Point", 0x1C, rw},
    {"GICC_AIAR", "Aliased Interrupt Acknowledge", 0x20, ro},
    {"GICC_AEOIR", "Aliased End of Interrupt", 0x24, wo},
    {"GICC_AHPPIR", "Aliased Highest Priority Pending Interrupt", 0x28, ro},
    {"GICC_APR0", "Active Priority Register 0", 0xD0, rw},
    {"GICC_APR1", "Active Priority Register 1", 0xD4, rw},
    {"GICC_APR2", "Active Priority Register 2", 0xD8, rw},
    {"GICC_APR3", "Active Priority Register 3", 0xDC, rw},
    {"GICC_NSAPR0", "Non Secure Active Priority Register 0", 0xE0, rw},
    {"GICC_NSAPR1", "Non Secure Active Priority Register 1", 0xE4, rw},
    {"GICC_NSAPR2", "Non Secure Active Priority Register 2", 0xE8, rw},
    {"GICC_NSAPR3", "Non Secure Active Priority Register 3", 0xEC, rw},
    {"GICC_IIDR", "CPU Interface Implementation ID", 0xFC, ro},
    {"GICC_DIR", "Deactivate Interrupt", 0x1000, wo},
};

constexpr Row hypervisorRows[] = {
    {"GICH_HCR", "Hypervisor Control Register", 0x00, rw},
    {"GICH_VTR", "VGIC Type Register", 0x04, ro},
    {"GICH_VMCR", "Virtual Machine Control Register", 0x08, rw},
    {"GICH_MISR", "Maintenance Interrupt Status Register", 0x10, ro},
    {"GICH_EISR0", "EOI Interrupt Status Register 0", 0x20, ro},
    {"GICH_EISR1", "EOI Interrupt Status Register 1", 0x24, ro},
    {"GICH_ELRSR0", "Empty List Register Status Register 0", 0x30, ro},
    {"GICH_ELRSR1", "Empty List Register Status Register 1", 0x34, ro},
    {"GICH_APR0", "Active Priorities Register", 0xF0, rw},
};

constexpr Row guestRows[] = {
    {"GICV_CTLR", "VM Control Register", 0x00, rw},
    {"GICV_PMR", "VM Priority Mask Register", 0x04, rw},
    {"GICV_BPR", "VM Binary Point Register", 0x08, rw},
    {"GICV_IAR", "VM Interrupt Acknowledge Register", 0x0C, ro},
    {"GICV_EOIR", "VM End of Interrupt Register", 0x10, wo},
    {"GICV_RPR", "VM Running Priority Register", 0x14, ro},
    {"GICV_HPPIR", "VM Highest Priority Pending Interrupt Register", 0x18, ro},
    {"GICV_ABPR", "VM Aliased Binary Point Register", 0x1C, rw},
    {"GICV_AIAR", "VM Aliased Interrupt Acknowledge Register", 0x20, ro},
    {"GICV_AEOIR", "VM Aliased End of Interrupt Register", 0x24, wo},
    {"GICV_AHPPIR", "VM Aliased Highest Priority Pending Interrupt Register", 0x28, ro},
    {"GICV_APR0", "Active Priority Register 0", 0xD0, rw},
    {"GICV_NSAPR0", "NS Active Priority Register 0", 0xE0, rw},
    {"GICV_IIDR", "VM CPU Interface Identification Register", 0xFC, ro},
    {"GICV_DIR", "VM Deactivate Interrupt Register", 0x1000, wo},
};

constexpr Row distributorRows[] = {
    {"GICD_CTLR_S", "Distributor Control Register", 0x000, rw, Secure},
    {"GICD_CTLR_NS", "Distributor Control Register", 0x000, rw, NonSecure},
    {"GICD_TYPER", "Interrupt Controller Type", 0x004, ro},
    {"GICD_IIDR", "Distributor Implementer ID", 0x008, ro},
};
constexpr Row distributorIdentification[] = {
    {"GICD_PIDR0", "Peripheral ID 0", 0xFE0, ro},
    {"GICD_PIDR1", "Peripheral ID 1", 0xFE4, ro},
    {"GICD_PIDR2", "Peripheral ID 2", 0xFE8, ro},
    {"GICD_PIDR3", "Peripheral ID 3", 0xFEC, ro},
    {"GICD_PIDR4", "Peripheral ID 4", 0xFD0, ro},
    {"GICD_PIDR5", "Peripheral ID 5", 0xFD4, ro},
    {"GICD_PIDR6", "Peripheral ID 6", 0xFD8, ro},
    {"GICD_PIDR7", "Peripheral ID 7", 0xFDC, ro},
    {"GICD_CIDR0", "Tesvar ID 0", 0xFF0, ro},
    {"GICD_CIDR1", "Tesvar ID 1", 0xFF4, ro},
    {"GICD_CIDR2", "Tesvar ID 2", 0xFF8, ro},
    {"GICD_CIDR3", "Tesvar ID 3", 0xFFC, ro},
};

// Registers with a field for each interrupt. Those of private interrupts exist once for each core.
struct Family {
    const char *name, *description;
    // The width is in bits for one interrupt, so a register holds 32 / width fields.
    unsigned offset, width;
    Access access = rw;
    unsigned interrupts = ~0u; // how many have a field, from 0 on
};
constexpr Family families[] = {
    {"GICD_IGROUPR", "Interrupt Security", 0x080, 1},
    {"GICD_ISENABLER", "Interrupt Enable Set Register", 0x100, 1},
    {"GICD_ICENABLER", "Interrupt Enable Clear Register", 0x180, 1},
    {"GICD_ISPENDR", "Interrupt Pending Set Register", 0x200, 1},
    {"GICD_ICPENDR", "Interrupt Pending Clear Register", 0x280, 1},
    {"GICD_ISACTIVER", "Interrupt Set-Active Registers", 0x300, 1},
    {"GICD_ICACTIVER", "Interrupt Clear-Active Registers", 0x380, 1},
    {"GICD_IPRIORITYR", "Interrupt Priority", 0x400, 8},
    {"GICD_ITARGETSR", "Interrupt Target", 0x800, 8},
    {"GICD_ICFGR", "Interrupt Configuration", 0xC00, 2},
};
constexpr Row privateInputs = {"GICD_PPISR", "Private Peripheral Interrupt Status Register", 0xD00, ro};
constexpr Family sharedInputs = {"GICD_SPISR", "Shared Peripheral Interrupt Status Register", 0xD04, 1, ro};
constexpr Family senderFamilies[] = {
    {"GICD_CPENDSGIR", "SGI Clear Pending Register", 0xF10, 8, rw, GIC::softwareInterrupts},
    {"GICD_SPENDSGIR", "SGI Set Pending Register", 0xF20, 8, rw, GIC::softwareInterrupts},
};
constexpr unsigned sendOffset = 0xF00;

constexpr Row oldInterfaceRows[] = {
    {"ICCICR_S", "[S] CPU Interface Control", 0x00, rw, Secure},
    {"ICCICR_N", "[N] CPU Interface Control", 0x00, rw, NonSecure},
    {"ICCPMR", "Priority Mask Register", 0x04, rw},
    {"ICCBPR_S", "[S] Binary Point Register", 0x08, rw, Secure},
    {"ICCBPR_N", "[N] Binary Point Register", 0x08, rw, NonSecure},
    {"ICCIAR", "Interrupt Acknowledge", 0x0C, ro},
    {"ICCEOIR", "End of Interrupt", 0x10, wo},
    {"ICCRPR", "Running Priority", 0x14, ro},
    {"ICCHPIR", "Highest Pending Interrupt", 0x18, ro},
    {"ICCABPR", "Aliased Non-Secure Binary Point", 0x1C, rw},
    {"ICCIIDR", "CPU Interface Implementation ID", 0xFC, ro},
};
constexpr Row oldDistributorRows[] = {
    {"ICDDCR", "Distributor Control Register", 0x000, rw},
    {"ICDICTR", "Interrupt Controller Type", 0x004, ro},
    {"ICDIIDR", "Distributor Implementer ID", 0x008, ro},
};
// Marks rather than counts: Builder::add replaces them with the number of interrupts in the style,
// for allShared without the private ones.
constexpr unsigned allShared = ~0u, all = ~0u - 1;
// Registers with the first and the last of their interrupts in their names, as ICDISR_0_31.
struct Range {
    const char *name, *description;
    // The offset is that of the register for the interrupt "first", not for interrupt 0, which is
    // why the row that begins at 16 has 0x410. Each register takes 4 bytes and covers perRegister
    // interrupts.
    unsigned offset, first, count, perRegister;
    Access access = rw;
};
constexpr Range oldRanges[] = {
    {"ICDISR", "Interrupt Security", 0x080, 0, all, 32},
    {"ICDISER", "Enable Set Register", 0x100, 0, all, 32},
    {"ICDICER", "Enable Clear Register", 0x180, 0, all, 32},
    {"ICDISPR", "Pending Set Register", 0x200, 0, all, 32},
    {"ICDICPR", "Pending Clear Register", 0x280, 0, all, 32},
    {"ICDABR", "Active Status Register", 0x300, 0, all, 32, ro},
    {"ICDIPR", "Priority level (SGI)", 0x400, 0, 16, 4},
    {"ICDIPR", "Priority level (PPI)", 0x410, 16, 16, 4},
    {"ICDIPR", "Priority level (SPI)", 0x420, 32, allShared, 4},
    {"ICDIPTR", "SPI Target", 0x800, 0, all, 4},
    {"ICDICFR", "Interrupt Configuration", 0xC00, 0, all, 16},
};
constexpr Row oldPrivateInputs = {"ICPPISR", "PPI Status Register", 0xD00, ro};
constexpr Range oldSharedInputs = {"ICSPISR", "SPI Status", 0xD04, 0, allShared, 32, ro};
constexpr Row oldSend = {"ICDSGIR", "Software Triggered Interrupt", sendOffset, wo};

// --- From rows to registers

enum class Extent : std::uint8_t { OfOneCore, Shared, All };

// Collects groups in the order of the calls to begin. The style is held by reference and has to
// outlive the builder.
struct Builder {
    std::vector<VGICRegisterGroup> groups{};
    const GICStyle &style;
    unsigned core = 0;

    // Has to come before the first add, which writes to groups.back(); that is undefined while the
    // list is empty. All registers added until the next begin take this core.
    void begin(std::string name, GIC::Frame frame, unsigned ofCore)
    {
        groups.push_back({std::move(name), frame, {}});
        core = ofCore;
    }
    void add(std::string name, std::string description, unsigned offset, Access access, Bank bank = Both)
    {
        groups.back().registers.push_back({std::move(name), std::move(description), core << coreShift | (bank == NonSecure ? nonSecureBit : 0) | offset, access, bank != Both});
    }
    void add(const Row &row) { add(row.name, row.description, row.offset, row.access, row.bank); }
    void add(std::span<const Row> rows)
    {
        for (const Row &row : rows)
            add(row);
    }
    // Lists the part of a family that extent asks for, counting in bits. With 64 interrupts of 8
    // bits, the private ones end at bit 256 and all of them at 512: OfOneCore gives the registers
    // 0 to 7, Shared 8 to 15 and All 0 to 15. Number 8 of GICD_IPRIORITYR is at 0x400 + 256 / 8 =
    // 0x420.
    void add(const Family &family, Extent extent)
    {
        const unsigned count = std::min(family.interrupts, style.interrupts), ofCore = std::min(count, GIC::privateInterrupts) * family.width;
        const unsigned end = extent == Extent::OfOneCore ? ofCore : count * family.width;
        for (unsigned place = extent == Extent::Shared ? ofCore : 0; place < end; place += 32) {
            const std::string number = std::to_string(place / 32);
            add(family.name + number, family.description + (' ' + number), family.offset + place / 8, family.access);
        }
    }
    // Names each register by its first and last interrupt. If a style had 40 interrupts, ICDISR
    // would become ICDISR_0_31 at 0x080 and ICDISR_32_39 at 0x084, because the last name stops at
    // the last interrupt there is.
    void add(const Range &range)
    {
        // For allShared the style needs at least the private interrupts, or the unsigned
        // difference wraps to a huge count.
        const unsigned count = range.count == all ? style.interrupts : range.count == allShared ? style.interrupts - GIC::privateInterrupts : range.count;
        unsigned offset = range.offset;
        for (unsigned first = range.first; first < range.first + count; first += range.perRegister, offset += 4) {
            const std::string from = std::to_string(first), to = std::to_string(std::min(first + range.perRegister, range.first + count) - 1);
            add(range.name + ('_' + from) + '_' + to, range.description + (' ' + from) + '-' + to, offset, range.access);
        }
    }
    void addFamilies(Extent extent)
    {
        for (const Family &family : families)
            add(family, extent);
        if (style.showsInputs) {
            add(privateInputs);
            add(sharedInputs, extent);
        }
    }
    // Adds nothing for Extent::Shared: software interrupts are private, so the private part of
    // these families is already the whole.
    void addSenders(Extent extent)
    {
        for (const Family &family : senderFamilies)
            add(family, extent);
    }
};

}

// For one core, gives its private and shared registers together in groups with plain names. For
// all cores, the shared distributor registers form one group and the private ones a group for each
// core, with the core's number in its name.
std::vector<VGICRegisterGroup> VGICRegisterGroup::listAll(const GICStyle &style, std::optional<unsigned> only)
{
    Builder builder{.style = style};
    const unsigned first = only.value_or(0), end = only ? *only + 1 : style.cores;
    const auto forEachCore = [&](const char *name, GIC::Frame frame, const auto &addRegisters) {
        for (unsigned core = first; core < end; ++core) {
            builder.begin(only ? name : name + (" -- " + std::to_string(core)), frame, core);
            addRegisters();
        }
    };
    forEachCore("VGIC Physical CPU Interface", GIC::Frame::Interface, [&] { builder.add(interfaceRows); });

    const Extent extent = only ? Extent::All : Extent::Shared;
    // Shared registers need some core in their ids too; it is core 0 if all cores are listed.
    builder.begin("VGIC Distributor", GIC::Frame::Distributor, first);
    builder.add(distributorRows);
    builder.addFamilies(extent);
    // In the list of all cores this register comes with each core's own group instead, so that its
    // id tells which core sends.
    if (only)
        builder.add("GICD_SGIR", "Software Generated Interrupt Register", sendOffset, wo);
    builder.addSenders(extent);
    builder.add(distributorIdentification);
    if (!only)
        forEachCore("VGIC Distributor", GIC::Frame::Distributor, [&] {
            builder.add("GICD_SGIR", "Software Triggered Interrupt", sendOffset, wo);
            builder.addFamilies(Extent::OfOneCore);
            builder.addSenders(Extent::OfOneCore);
        });

    forEachCore("VGIC VCPU Hypervisor view", GIC::Frame::Hypervisor, [&] {
        builder.add(hypervisorRows);
        for (unsigned number = 0; number < style.listRegisters; ++number)
            builder.add("GICH_LR" + std::to_string(number), "List Register " + std::to_string(number), 0x100 + 4 * number, rw);
    });
    forEachCore("VGIC VCPU Virtual Machine view", GIC::Frame::Guest, [&] { builder.add(guestRows); });
    // A member of a local object isn't moved by itself on return, so without std::move all the
    // groups would be copied.
    return std::move(builder.groups);
}

// Builds the ids just as listAll does, so addTo works for both kinds of list without knowing which
// one it has.
std::vector<VGICRegisterGroup> VGICRegisterGroup::listOldNames(const GICStyle &style, unsigned core)
{
    Builder builder{.style = style};
    builder.begin("GIC_Core", GIC::Frame::Interface, core);
    builder.add(oldInterfaceRows);
    builder.begin("GIC_Dist", GIC::Frame::Distributor, core);
    builder.add(oldDistributorRows);
    for (const Range &range : oldRanges)
        builder.add(range);
    builder.add(oldPrivateInputs);
    builder.add(oldSharedInputs);
    builder.add(oldSend);
    // These names count by address: ICPIDR0 is at 0xFD0, where listAll has GICD_PIDR4, while its
    // GICD_PIDR0 is at 0xFE0.
    for (unsigned number = 0; number < 8; ++number)
        builder.add("ICPIDR" + std::to_string(number), "Peripheral ID " + std::to_string(number), 0xFD0 + 4 * number, ro);
    for (unsigned number = 0; number < 4; ++number)
        builder.add("ICCIDR" + std::to_string(number), "Tesvar ID " + std::to_string(number), 0xFF0 + 4 * number, ro);
    return std::move(builder.groups);
}

// All registers of the group share one pair of functions, which tell them apart by the id they are
// given. They keep a reference to the controller, so it has to live as long as the view may call
// them.
void VGICRegisterGroup::addTo(kq::OskiBase &view, GIC &controller) const
{
    // The last value marks the access as a debugger's.
    const auto describe = [](std::uint32_t id) { return GIC::Access{id >> coreShift, (id & nonSecureBit) != 0, true}; };
    auto functions = std::make_shared<kq::OskiBase::RegisterFunctions>();
    // The frame is copied under its own name because using the member directly would capture
    // "this", and the callers' groups are temporaries that are gone when a debugger reads.
    functions->read = [=, &controller, frame = frame](std::uint32_t id, std::uint64_t *words) {
        std::uint32_t value = 0;
        // The result is ignored; if the controller leaves the value alone, the debugger sees 0.
        controller.read(frame, id & offsetMask, 4, value, describe(id));
        *words = value;
        return zorvane::OskiStatusOk;
    };
    functions->write = [=, &controller, frame = frame](std::uint32_t id, const std::uint64_t *words) {
        controller.write(frame, id & offsetMask, 4, static_cast<std::uint32_t>(*words), describe(id));
        return zorvane::OskiStatusOk;
    };
    for (const VGICRegister &reg : registers)
        view.AddRegister({.name = reg.name, .description = reg.description, .groups = name, .id = reg.id, .access = reg.access, .functions = functions});
}

// Leaves a function in the view rather than the registers, which are listed once it is called with
// a debugger. The core and the choice of names are copied, but the controller is kept by reference
// and must still exist then.
void VGICRegisterGroup::addTo(PeripheralView &view, GIC &controller, unsigned core, bool byOldNames)
{
    view.units.push_back([=, &controller](kq::OskiBase &debugger) {
        const GICStyle &style = controller.getStyle();
        for (const VGICRegisterGroup &group : byOldNames ? listOldNames(style, core) : listAll(style, core))
            group.addTo(debugger, controller);
    });
}
