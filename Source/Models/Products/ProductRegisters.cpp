/*
 * Gives a core the registers that its product has beyond the architecture's, and keeps their
 * values. defineRegisters walks the product's tables and makes a cell for each value, in the
 * core's own store or in one shared by a cluster or level 2. The AArch64 and AArch32 register
 * objects of a row refer to the same cell and pass through read and write, while gates look at
 * ACTLR_EL2 and ACTLR_EL3 at each access. Services attached to cells carry writes on to other
 * units. They find cells by name, so they can be connected only after the tables are defined.
 */
#include "Models/Products/ProductRegisters.h"

#include "Core/Component/PowerChannel.h"
#include "Core/Component/PowerMitigation.h"
#include "Core/Errors/CoreErrorRecords.h"
#include "Framework/ParameterMap.h"
#include "Memory/VMSA/MaintenanceOperations.h"
#include "Memory/VMSA/VMSA.h"
#include "Models/Configuration/ArchitectureOptions.h"

#include <algorithm>
#include <array>

using namespace registerTable;

namespace {

constexpr std::uint64_t coherencyBit = 1 << 6;

// Products name these registers differently; serve ignores the names that a product lacks. reset
// goes through the same lists.
constexpr std::array mitigationControls{"IMP_CPUMPMMCR_EL3", "IMP_CPUPPMCR2_EL3"}, mitigationThresholds{"IMP_CPUMPMMTUNE_EL3", "IMP_CPUPPMCR6_EL3"};

// Lets lower exception levels write a register only if a bit of ACTLR_EL2 and of ACTLR_EL3 permits it.
class Gate final : public SystemRegisterAccessControl {
public:
    // EL2 alone can open a register only on products that say so, and not for registers of a
    // shared unit, which still need EL3's permission.
    Gate(const ProductRegisters &registers, const CoreStateRuvel &state, unsigned bit, bool isOfSharedUnit = false)
        : registers(registers)
        , state(state)
        , bit(bit)
        , isForEL2ToOpen(registers.getProduct().get(&Product::isEL2Sovereign) && !isOfSharedUnit)
    {
    }

    AccessOutcome checkRead(bool, unsigned level) override
    {
        // Reads at EL1 heed EL2's bit alone, and only where the product's gatesOfReads includes
        // it.
        if (level == 1 && guardsReads && !isOpen(2))
            return AccessOutcome::TrapToEl2;
        if (level > 0 || state.features.isVersion8R)
            return AccessOutcome::Allowed;
        // An EL0 read that comes this far isn't allowed whatever the bits are; they only choose
        // the level that takes the trap.
        return !isOpen(2) ? AccessOutcome::TrapToEl1 : isOpen(3) ? AccessOutcome::TrapToEl2 : AccessOutcome::TrapToEl3;
    }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override
    {
        const bool hasEL3 = state.features.hasEL3;
        // The highest level that exists has nobody above it to ask.
        if (level == 3 || (level == 2 && !hasEL3))
            return AccessOutcome::Allowed;
        if (level == 0 && state.features.isVersion8R)
            return isOpen(2) ? AccessOutcome::TrapToEl2 : AccessOutcome::TrapToEl1;
        if (level == 0)
            return AccessOutcome::Undefined;
        // Secure EL1 has an EL2 above it only while Secure EL2 is enabled. Otherwise its writes
        // depend on EL3's bit alone.
        if (level == 1 && (nonSecure || !hasEL3 || state.isSecureEL2Enabled())) {
            if (!isOpen(2))
                return AccessOutcome::TrapToEl2;
            // With the bit set in ACTLR_EL2 but clear in ACTLR_EL3, a Non-secure EL1 write
            // succeeds here, where on other products it goes on to trap to EL3.
            if (isForEL2ToOpen)
                return AccessOutcome::Allowed;
        }
        return isOpen(3) ? AccessOutcome::Allowed : AccessOutcome::TrapToEl3;
    }

private:
    bool isOpen(unsigned level) const { return registers.gates(level) >> bit & 1; }

    const ProductRegisters &registers;
    const CoreStateRuvel &state;
    const unsigned bit;
    const bool isForEL2ToOpen; // to a Non-secure EL1, without EL3's permission
    // Its initialiser uses registers and bit, so it must stay declared after them.
    const bool guardsReads = registers.getProduct().get(&Product::gatesOfReads) >> bit & 1;
};

// The same for the registers of an activity monitor, where reads need both permissions, too. One of the bits forbids instead of permitting.
class MonitorGate final : public SystemRegisterAccessControl {
public:
    MonitorGate(const ProductRegisters &registers, unsigned bit) : registers(registers), bit(bit) {}

    AccessOutcome checkRead(bool nonSecure, unsigned level) override
    {
        // EL2 is asked before EL3, so if both forbid the access, EL2 gets the trap. Secure
        // accesses skip EL2's bit.
        if (level < 2 && nonSecure && isClosed(2))
            return AccessOutcome::TrapToEl2;
        return level < 3 && isClosed(3) ? AccessOutcome::TrapToEl3 : AccessOutcome::Allowed;
    }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override { return checkRead(nonSecure, level); }

private:
    static constexpr unsigned forbidding = 30;
    // An ordinary bit closes the gate while it is 0, bit 30 while it is 1. For bit 4, a value of
    // 0x10 gives 1 == false, so the gate is open; for bit 30, 0x40000000 gives 1 == true, so it is
    // closed.
    bool isClosed(unsigned level) const { return (registers.gates(level) >> bit & 1) == (bit == forbidding); }

    const ProductRegisters &registers;
    const unsigned bit;
};

// Lets applications read activity monitors only while allowsMonitoring says so, and leaves their
// writes undefined. One object serves the whole core, in place of monitorUserGoesHere.
class MonitorUser final : public SystemRegisterAccessControl {
public:
    explicit MonitorUser(const ProductRegisters &registers) : registers(registers) {}

    AccessOutcome checkRead(bool, unsigned level) override
    {
        return level > 0 || registers.allowsMonitoring() ? AccessOutcome::Allowed : AccessOutcome::TrapToEl1;
    }
    AccessOutcome checkWrite(bool, unsigned level) override { return level > 0 ? AccessOutcome::Allowed : AccessOutcome::Undefined; }

private:
    const ProductRegisters &registers;
};

// The AArch64 side of a row. It keeps references to the row and the cell, so neither may move or
// go away once the register is added.
class StoredRegister final : public RuvelSystemRegister {
public:
    StoredRegister(SystemRegisterAccessList access, ProductRegisters &ofCore, const ProductRegister &row, ProductRegisters::Cell &cell)
        : RuvelSystemRegister(std::move(access)), ofCore(ofCore), row(row), cell(cell)
    {
    }

    AccessOutcome read(CoreState &, std::uint64_t &value, std::uint32_t) override
    {
        value = ofCore.read(cell);
        if (row.isOfSharedUnit && ofCore.onUnitAccess)
            ofCore.onUnitAccess({row.name, false, false, value});
        return AccessOutcome::Allowed;
    }
    AccessOutcome write(CoreState &, std::uint64_t value, std::uint32_t) override
    {
        ofCore.write(row, cell, value);
        // The listener gets the value as software wrote it, before masking, and is told whether
        // the register ignores writes, which a mask of 0 means.
        if (row.isOfSharedUnit && ofCore.onUnitAccess)
            ofCore.onUnitAccess({row.name, true, cell.mask == 0, value});
        return AccessOutcome::Allowed;
    }
    unsigned getWidth() const override { return row.width; }

private:
    ProductRegisters &ofCore;
    const ProductRegister &row;
    ProductRegisters::Cell &cell;
};

// The AArch32 side of a row, 32 or 64 bits wide, with separate rules for Secure and Non-secure
// software. Unless the register is banked, both use the cell that the AArch64 side has.
template <class Value>
class ClassicRegister final : public SystemRegister<Value> {
public:
    ClassicRegister(SystemRegisterAccessList secure, SystemRegisterAccessList nonSecure, ProductRegisters &ofCore, const ProductRegister &row,
                    ProductRegisters::Cell &cell)
        : SystemRegister<Value>(std::move(secure), std::move(nonSecure)), ofCore(ofCore), row(row), cell(cell)
    {
    }

    Value getValue(std::uint32_t bank) override
    {
        const std::uint64_t value = ofCore.read(cellOf(bank));
        // An address keeps its bits 31 to 18 in place and shows those from bit 32 up at the
        // bottom: 0x122C040000 reads as 0x2C040012.
        return static_cast<Value>(row.isAddress ? (value & 0xFFFC0000) | value >> 32 : value);
    }
    AccessOutcome setValue(Value value, std::uint32_t bank) override
    {
        ofCore.write(row, cellOf(bank), value);
        return AccessOutcome::Allowed;
    }
    // A secureCopy that is null or empty means there is no second cell; define treats the empty
    // one as a register closed to Secure software.
    bool isBanked() const override { return row.classic.secureCopy && *row.classic.secureCopy; }

private:
    // Bank 0 is the Secure one. The copy is looked up at the access, so its row may come later in
    // the tables, but it must be defined on the same product.
    ProductRegisters::Cell &cellOf(std::uint32_t bank) { return bank == 0 && isBanked() ? *ofCore.findCell(row.classic.secureCopy) : cell; }

    ProductRegisters &ofCore;
    const ProductRegister &row;
    ProductRegisters::Cell &cell;
};

// Whether the register exists already, as the first definition counts. One without an AArch64 encoding is looked up by that of AArch32.
bool isDefined(const ProductRegister &row, const SysCoproc &registers)
{
    if (row.encoding.op0)
        return registers.findRuvelRegister(row.encoding.key());
    return row.classic.mcr ? registers.findRegister32(*row.classic.mcr) != nullptr : registers.findRegister64(*row.classic.mcrr) != nullptr;
}

}

// The rule for monitor users and the gates refer back to this object, so it must stay at its
// address.
ProductRegisters::ProductRegisters(const Product &product, const kq::ParameterMap &parameters, const SharedCells &shared)
    : product(product)
    , parameters(parameters)
    , shared(shared)
    , monitorUserRule(std::make_unique<MonitorUser>(*this))
{
}

ProductRegisters::~ProductRegisters() = default;

ProductRegisters::Cell *ProductRegisters::findCell(std::string_view name)
{
    // The core's own cells come first, so a name found there hides the same name in a shared
    // store.
    for (RegisterCells *const place : {&cells, &shared.ofCluster, &shared.ofLevel2})
        if (Cell *const cell = place->find(name))
            return cell;
    return nullptr;
}

std::size_t ProductRegisters::selected(const Cell &cell) const
{
    // Only registers with several slots follow the patch selector. The selection may lie beyond
    // the last slot, which read and write have to check.
    return cell.values.size() > 1 ? selectedPatch : 0;
}

void ProductRegisters::serve(std::string_view name, Service service)
{
    // Replaces reader and writer together, so a second call for the same name drops what the first
    // one set.
    if (Cell *const cell = findCell(name))
        cell->service = std::move(service);
}

std::uint64_t ProductRegisters::read(const Cell &cell) const
{
    // A variable given to show takes precedence over a service, and a service over the stored
    // value. Bits outside the mask read as zero from such a variable.
    if (cell.place)
        return *cell.place & cell.mask;
    if (cell.service.read)
        return cell.service.read(*core);
    const std::size_t slot = selected(cell);
    // A selection beyond the last slot reads as zero.
    return slot < cell.values.size() ? cell.values[slot] : 0;
}

void ProductRegisters::write(const ProductRegister &row, Cell &cell, std::uint64_t value)
{
    const std::size_t slot = selected(cell);
    // The first two slots can have a mask of their own.
    const std::uint64_t mask = slot < 2 && row.firstSlotsMask ? row.firstSlotsMask : cell.mask;
    // Such a write has no effects at all: neither the units below nor the service hear of it.
    if (slot >= cell.values.size() || mask == 0)
        return;
    std::uint64_t &stored = cell.values[slot];
    // Kept for services that have to put back bits which software may not change.
    cell.replaced = stored;
    // With 0xD stored, a mask of 0x6 and 0x3 written, Replace gives 0x2, Merge 0xB, Set 0xF and
    // Clear 0xC.
    switch (row.write) {
    case ProductRegister::Replace: stored = value & mask; break;
    case ProductRegister::Merge: stored = (stored & ~mask) | (value & mask); break;
    case ProductRegister::Set: stored |= value & mask; break;
    case ProductRegister::Clear: stored &= ~value; break;
    }
    // Reads take the value from this place, so the write has to reach it, too.
    if (cell.place)
        *cell.place = stored;
    if (row.drivesCoherency)
        coherency.drive((stored & coherencyBit) != 0);
    if (row.allowsPowerDown)
        powerChannel->allowPowerDown(stored & 1);
    // The service comes last and gets the value as software wrote it. One that needs the masked
    // result finds it in the cell, which is up to date by now.
    if (cell.service.written)
        cell.service.written(value, *core);
}

void ProductRegisters::show(std::string_view name, std::uint64_t &value)
{
    // The cell keeps only the address, so the variable has to outlive it.
    if (Cell *const cell = findCell(name))
        cell->place = &value;
}

std::uint64_t ProductRegisters::readByName(std::string_view name) const
{
    const Cell *const cell = findCell(name);
    return cell ? read(*cell) : 0;
}

bool ProductRegisters::isWritable(std::string_view name) const
{
    const Cell *const cell = findCell(name);
    return cell && cell->mask;
}

void ProductRegisters::writeByName(std::string_view name, std::uint64_t value)
{
    Cell *const cell = findCell(name);
    // How a write combines with the old value stands in the row and not in the cell, hence the
    // search through the tables. It has the same effects as software's write but passes no access
    // rules; an unknown name does nothing.
    for (const auto &table : product.getAll(&Product::registers))
        if (const auto row = std::ranges::find(table, name, &ProductRegister::name); cell && row != table.end())
            return write(*row, *cell, value);
}

void ProductRegisters::reset()
{
    // Only this core's cells are reset. Those shared by a cluster or level 2 keep their values.
    cells.reset(ProductRegister::Reset);
    selectedPatch = 0;
    // Resetting a cell doesn't call its service, so the power mitigation unit is told the reset
    // values here.
    for (const auto &names : {mitigationControls, mitigationThresholds})
        for (const char *const name : names)
            if (const Cell *const cell = findCell(name); cell && cell->service.written)
                cell->service.written(cell->values[0], *core);
    // The core is coherent after a reset if its product starts that way or if the control
    // register's reset value has the bit set.
    coherency.drive(product.get(&Product::startsCoherent) || (coherencyControl && coherencyControl->values[0] & coherencyBit));
}

// These registers permit lower exception levels to access others. After a reset they don't.
void ProductRegisters::defineAuxiliaryControl(const RegisterUnits &units)
{
    static constexpr auto row = [](const char *name, const char *description, SysRegEncoding encoding, std::array<Rule *, 5> access) {
        return ProductRegister{.name = name, .description = description, .encoding = encoding, .access = access};
    };
    // These must be static, because the register objects keep references to them after this method
    // returns.
    static constexpr ProductRegister ofEL1 = row("ACTLR_EL1", "Auxiliary Control EL1", {3, 0, 1, 0, 1}, {el1, tacr}),
                                     ofEL2 = row("ACTLR_EL2", "Auxiliary Control EL2", {3, 4, 1, 0, 1}, {el2}),
                                     ofEL3 = row("ACTLR_EL3", "Auxiliary Control EL3", {3, 6, 1, 0, 1}, {el3});
    const auto define = [&](const ProductRegister &row, Cell &cell) {
        units.registers.addRuvelRegister(row.name, row.description, row.encoding.key(),
                                         std::make_shared<StoredRegister>(accessList(units, row.access), *this, row, cell));
    };
    // With a mask of 0, ACTLR_EL1 reads as zero and ignores writes.
    define(ofEL1, cells.add("ACTLR_EL1", 0, 0, ProductRegister::Reset));
    // The product's gates serve as the mask, so only bits that guard something can be set. The
    // pointer stays in use for as long as the core runs.
    gatesOfEL2 = &cells.add("ACTLR_EL2", product.get(&Product::gates), 0, ProductRegister::Reset);
    define(ofEL2, *gatesOfEL2);
    gatesOfEL3 = &cells.add("ACTLR_EL3", product.get(&Product::gates), 0, ProductRegister::Reset);
    define(ofEL3, *gatesOfEL3);
}

SystemRegisterAccessControl *ProductRegisters::gateFor(const ProductRegister &row, const CoreStateRuvel &state)
{
    if (row.ofActivityMonitor)
        return addMonitorGate(row.gate);
    // gateRules owns the rule, while access lists hold only its address. That address stays valid
    // when gateRules grows, since just the owning pointers move.
    return row.gate < 0 ? nullptr : gateRules.emplace_back(std::make_unique<Gate>(*this, state, row.gate, row.isOfSharedUnit)).get();
}

SystemRegisterAccessControl *ProductRegisters::addMonitorGate(unsigned bit)
{
    return gateRules.emplace_back(std::make_unique<MonitorGate>(*this, bit)).get();
}

void ProductRegisters::define(const ProductRegister &row, const RegisterUnits &units, const ProductRegister::Context &context)
{
    // A shared store may already have the cell from another core or from an earlier row with the
    // same valueOf. It is then reused, and the mask, reset value and slots of its first definition
    // stay in force.
    RegisterCells &owner = row.keep == ProductRegister::OfCluster ? shared.ofCluster : row.keep == ProductRegister::OfLevel2 ? shared.ofLevel2 : cells;
    const char *const cellName = row.valueOf ? row.valueOf : row.name;
    Cell *cell = owner.find(cellName);
    if (!cell)
        cell = &owner.add(cellName, row.mask, row.resetValue ? row.resetValue(context) : row.reset, row.keep, row.slots);
    // Several rows can share a cell, so a later one must not take the mark away.
    cell->showsPeripheralBase |= row.showsPeripheralBase;
    if (row.drivesCoherency)
        coherencyControl = cell;

    SystemRegisterAccessControl *const gate = gateFor(row, units.state);
    // AArch32 has the same rules, but for the trap, which not all registers heed there.
    const auto rules = [&](bool isTrapped) {
        SystemRegisterAccessList list;
        for (Rule *rule : row.access)
            if (rule && (isTrapped || rule != tidcp))
                list.add(rule == gateGoesHere ? gate : rule == monitorUserGoesHere ? monitorUserRule.get() : rule(units));
        // Unless the row marks a place for the gate, it follows the other rules.
        if (std::ranges::find(row.access, &gateGoesHere) == row.access.end())
            list.add(gate);
        return list;
    };
    // Rows made by classic have no op0 and so get no AArch64 register.
    if (row.encoding.op0)
        units.registers.addRuvelRegister(row.name, row.description, row.encoding.key(), std::make_shared<StoredRegister>(rules(true), *this, row, *cell));

    const ProductRegister::Classic &classic = row.classic;
    if (!hasAArch32(units.features))
        return;
    // CPUACTLR_EL1 becomes CPUACTLR, for example. A name without _EL is kept whole, as find then
    // returns npos.
    const std::string name = classic.name ? classic.name : std::string(row.name).substr(0, std::string_view(row.name).find("_EL"));
    // Secure software is spared the tidcp rule even where Non-secure software heeds it. A lockable
    // register also gets the secure lock.
    const auto secureRules = [&] {
        if (classic.secureCopy && !*classic.secureCopy)
            return SystemRegisterAccessList{&fromLevels<never>};
        SystemRegisterAccessList list = rules(false);
        if (classic.isLockable)
            list.add(units.registers.secureLock.get());
        return list;
    };
    // A row can have both encodings; the two registers then share the cell.
    if (classic.mcrr)
        units.registers.addRegister64(name, *classic.mcrr,
                                      std::make_shared<ClassicRegister<std::uint64_t>>(secureRules(), rules(classic.isTrapped), *this, row, *cell));
    if (classic.mcr)
        units.registers.addRegister32(name, *classic.mcr,
                                      std::make_shared<ClassicRegister<std::uint32_t>>(secureRules(), rules(classic.isTrapped), *this, row, *cell));
}

// Corrects what software writes: some bits are a hypervisor's alone, and a measurement excludes the other selections.
void ProductRegisters::limitRealTimeRegisters(const CoreStateRuvel &state)
{
    constexpr std::uint64_t isMeasuring = 0x10, ofMeasurement = 0x17, ofHypervisor32 = 4;
    // The service runs after write has stored the value, so it corrects the cell in place.
    // Registers that the product lacks are skipped.
    const auto correct = [this](const char *name, auto corrected) {
        if (Cell *const cell = findCell(name))
            serve(name, {.read = nullptr, .written = [this, cell, corrected](std::uint64_t, CoreStateRuvel &) {
                      std::uint64_t &value = cell->values[selected(*cell)];
                      value = corrected(value, cell->replaced);
                  }});
    };
    // Writing 0x1F starts a measurement and leaves 0x17, while 0x0F has bit 4 clear and stays as
    // it is.
    correct("IMP_INTMONR", [](std::uint64_t value, std::uint64_t) { return value & isMeasuring ? value & ofMeasurement : value; });
    // Below EL2 the bit is cleared, whereas leaveToHypervisor keeps its old value.
    correct("IMP_BPCTLR", [&state](std::uint64_t value, std::uint64_t) { return state.exceptionLevel < 2 ? value & ~ofHypervisor32 : value; });
    const auto leaveToHypervisor = [&](const char *name, std::uint64_t bits) {
        // If 0x300 is stored under the bits 0x300 and EL1 writes 0x1, the result is 0x301.
        correct(name, [&state, bits](std::uint64_t value, std::uint64_t before) { return state.exceptionLevel < 2 ? (value & ~bits) | (before & bits) : value; });
    };
    // Reads ask the core for its interrupt inputs each time instead of using the cell.
    serve("IMP_TESTR0", {.read = [](const CoreStateRuvel &state) { return std::uint64_t{state.getInterruptInputs()}; }, .written = nullptr});
    leaveToHypervisor("IMP_BPCTLR_EL1", 0x300);
    leaveToHypervisor("IMP_CPUPCR_EL1", 0x100);
}

// Defines everything in a fixed order: first the core state that services receive, then the
// auxiliary control registers, whose gates guard the others, then the tables, and at last whatever
// looks up cells by name.
void ProductRegisters::defineRegisters(const RegisterUnits &units, bool isCoherent)
{
    // Every reset of the core resets its registers.
    class ResetWithCore final : public CoreUnit {
    public:
        ResetWithCore(ProductRegisters &registers, CoreStateRuvel &state)
            : registers(registers)
            , state(state)
        {
        }
        void reset(bool) override
        {
            registers.reset();
            // Copies the CPSR as it is at this point of the reset, and only in a mode that has an
            // SPSR.
            if (registers.product.get(&Product::savesStatusAtReset) && !state.isAArch64State() && state.hasSpsr())
                state.banked.spsr = state.getCPSR();
        }

    private:
        ProductRegisters &registers;
        CoreStateRuvel &state;
    };
    core = &units.state;
    units.state.addUnit<ResetWithCore>(*this, units.state);
    powerChannel = units.state.find<PowerChannel>();
    defineAuxiliaryControl(units);
    const ProductRegister::Context context{parameters, units.features.midr, shared.coresOfCluster, shared.coresAtLevel2, isCoherent, complain};
    // A row is skipped if its encoding is taken, so the architecture's registers and earlier rows
    // win over later ones. Rows without a condition exist.
    for (const auto &table : product.getAll(&Product::registers))
        for (const ProductRegister &row : table)
            if (!isDefined(row, units.registers) && (!row.exists || row.exists(context)))
                define(row, units, context);
    defineMonitorViews(units);
    defineErrorViews(units);
    defineCacheInstruction(units);
    monitorPermission = findCell("CPUAMUSERENR_EL0");
    connectPatches(units);
    // Without this unit the registers merely store what is written.
    if (PowerMitigation *const mitigation = units.state.find<PowerMitigation>()) {
        for (const char *name : mitigationControls)
            serve(name, {.read = nullptr, .written = [mitigation](std::uint64_t value, CoreStateRuvel &) { mitigation->setControl(value); }});
        for (const char *name : mitigationThresholds)
            serve(name, {.read = nullptr, .written = [mitigation](std::uint64_t value, CoreStateRuvel &) { mitigation->setThresholds(value); }});
    }
    connectRandomNumbers(units);
    if (product.get(&Product::isRProfile))
        limitRealTimeRegisters(units.state);
    // The status shows the last mode that software has asked for.
    if (Cell *const status = product.get(&Product::unit) == SharedUnit::Mesko ? findCell("CLUSTERPWRSTAT_EL1") : nullptr)
        serve("CLUSTERPWRDN_EL1", {.read = nullptr, .written = [status](std::uint64_t wanted, CoreStateRuvel &) { status->values[0] = wanted & 3; }});
}

void ProductRegisters::connectPatches(const RegisterUnits &units)
{
    // The first of these names that the product has becomes the selector.
    for (const char *const name : {"CPUPSELR_EL3", "IMP_CPUPSELR_EL3", "IMP_CPUPSELR_EL1"})
        if (!patchSelector)
            patchSelector = findCell(name);
    if (patchSelector) {
        constexpr const char *selectsAtOnce = "cpuselr_el3_sync_immediate";
        // A selection takes effect at once unless the parameter is given and false.
        const bool isLate = parameters.contains(selectsAtOnce) && !parameters.getBool(selectsAtOnce);
        const auto select = [this] { selectedPatch = patchSelector->values[0]; };
        units.state.lateRegisters.define(lateRegister::PatchSelection, select);
        // Sets only the writer and leaves the cell's reader alone. A late selection has nothing to
        // do at the write itself, hence the empty function; select then runs when the late
        // register takes effect.
        patchSelector->service.written = [isLate, select](std::uint64_t, CoreStateRuvel &state) {
            if (isLate)
                state.lateRegisters.write(lateRegister::PatchSelection, [] {});
            else
                select();
        };
    }

    // Applies the patches that firmware has written to these registers, from the next context synchronisation on. On products without patch
    // actions, the registers have no effect.
    class Patcher final : public CoreUnit, public InstructionPatches {
    public:
        // The three registers are used without a check, so a product with patch actions has to
        // define them all under the same prefix.
        Patcher(const ProductRegisters &registers, CoreStateRuvel &state, const ActionBits &actions, const std::string &prefix)
            : InstructionPatches(actions, registers.report)
            , state(state)
            , control(*registers.findCell(prefix + "CPUPCR_EL3"))
            , opcode(*registers.findCell(prefix + "CPUPOR_EL3"))
            , mask(*registers.findCell(prefix + "CPUPMR_EL3"))
        {
        }
        void contextChanged() override
        {
            std::vector<InstructionPatches::Register> now;
            // The slots of the three registers with the same number make up one patch, so all
            // three need equally many.
            for (std::size_t slot = 0; slot < control.values.size(); ++slot)
                now.push_back({control.values[slot], opcode.values[slot], mask.values[slot]});
            // Code already translated may hold instructions from before the patches, so it is
            // discarded when load reports true.
            if (load(now, state.isEL3AArch64()))
                state.requestCodeCacheFlush();
        }

    private:
        CoreStateRuvel &state;
        const Cell &control, &opcode, &mask;
    };
    // The prefix follows from whether the product has the control register under its plain name.
    if (const auto *const actions = product.get(&Product::patchActions); actions && parameters.getBool("instruction_patching"))
        patcher = &units.state.addUnit<Patcher>(*this, units.state, *actions, findCell("CPUPCR_EL3") ? "" : "IMP_");
}

// Defines fault injection for products with registers of their own for it, which access the architecture's.
void ProductRegisters::defineErrorViews(const RegisterUnits &units)
{
    constexpr int gateBit = 5;
    // This looks for a cell from the tables, so it has to run after they are defined.
    if (!findCell("ERXPFGFR_EL1") || !units.state.errorRecords)
        return;
    const auto define = [&](const std::string &name, SysRegEncoding encoding, Create *create) {
        SystemRegisterAccessList access = accessList(units, std::array{el1, tidcp});
        // The gate comes after the other rules, as it does in define for most rows.
        access.add(gateRules.emplace_back(std::make_unique<Gate>(*this, units.state, gateBit)).get());
        units.registers.addRuvelRegister(name, name + " Register", encoding.key(), create(std::move(access), units));
    };
    using Errors = CoreErrorRecords;
    // These two have no cells, as their values belong to the error records.
    define("ERXPFGCTLR_EL1", {3, 0, 15, 2, 1}, unit<&Errors::readInjection, &Errors::writeInjection>);
    define("ERXPFGCDNR_EL1", {3, 0, 15, 2, 2}, unit<&Errors::readCountdown, &Errors::writeCountdown>);
}

// Cleans and invalidates all data caches; in AArch32 those up to a level.
void ProductRegisters::defineCacheInstruction(const RegisterUnits &units)
{
    // An operation rather than a register: writing starts it, the value saying up to which level,
    // and reading gives 0.
    class Classic final : public SystemRegister<std::uint32_t> {
    public:
        Classic(const SystemRegisterAccessList &access, VMSA &mmu) : SystemRegister(access, access), mmu(mmu) {}
        std::uint32_t getValue(std::uint32_t) override { return 0; }
        AccessOutcome setValue(std::uint32_t value, std::uint32_t) override
        {
            mmu.maintainLevels(CacheOperation::CleanInvalidate, mmu.upTo(value));
            return AccessOutcome::Allowed;
        }

    private:
        VMSA &mmu;
    };
    constexpr const char *name = "C+I DCache all Set/Way by level";
    if (!product.get(&Product::cleansAllCaches))
        return;
    // Here the written value is ignored and every level is maintained. An op0 of 1 is the encoding
    // space of system instructions.
    units.registers.addRuvelRegister("DC CIALL", name, SysRegEncoding{1, 1, 15, 14, 0}.key(),
                                     std::make_shared<UnitRegister64>(
                                         accessList(units, std::array{el1, tidcp, el1Write}), 64, &units.mmu, [](void *) -> std::uint64_t { return 0; },
                                         [](void *mmu, std::uint64_t) { static_cast<VMSA *>(mmu)->maintainLevels(CacheOperation::CleanInvalidate, VMSA::Levels::Every); }));
    if (hasAArch32(units.features))
        units.registers.addRegister32(name, Cp15Encoding{15, 1, 14, 0}, std::make_shared<Classic>(accessList(units, std::array{el1Write}), units.mmu));
}

// Random numbers come from a device with 32 bytes for each core: a number at offset 0, and at offset 16 one of a newly seeded generator.
void ProductRegisters::connectRandomNumbers(const RegisterUnits &units)
{
    // Some products have these names with a prefix.
    const auto find = [&](const std::string &name) {
        const Cell *const cell = findCell(name);
        return cell ? cell : findCell("IMP_" + name);
    };
    const Cell *const base = find("CPURNDBR_EL3"), *const number = find("CPURNDPEID_EL3");
    if (!base || !number || !units.features.hasEL3 || !resolveOptionalFeature(units.features.architectureVersion >= ArchitectureVersion::V8_5, parameters, "has_external_rndr"))
        return;
    // Keeps the cells instead of their values, so that what firmware writes later counts at the
    // next random number.
    units.state.externalRandomNumbers = [base, number, &mmu = units.mmu](bool isReseeded) {
        // A base of 0x50000000 and core number 3 give 0x50000060, or 0x50000070 for a reseeded
        // number. Up to 2048 cores with 32 bytes each fill the 64 KiB below the base bits exactly,
        // so the sum can't carry into them.
        constexpr std::uint64_t baseBits = 0xFFFFFFFF0000, numberBits = 0x7FF;
        return mmu.readDevice((base->values[0] & baseBits) + (number->values[0] & numberBits) * 32 + (isReseeded ? 16 : 0));
    };
}

void ProductRegisters::serialize(const char *, cp::SerializationInterface *serializer)
{
    serializer->start_object("product_registers");
    cells.serialize(*serializer);
    // Cores share these cells, so only the first of them saves and restores them.
    if (shared.isFirstAtLevel2)
        shared.ofLevel2.serialize(*serializer);
    if (shared.isFirstOfCluster)
        shared.ofCluster.serialize(*serializer);
    // While a late selection is pending, the selection in force differs from the selector's value,
    // so it is saved by itself. A saved state without it falls back to the selector.
    if (patchSelector && serializer->has("selected_patch"))
        fieldAs<std::uint64_t>(*serializer, "selected_patch", selectedPatch);
    else if (patchSelector)
        selectedPatch = patchSelector->values[0];
    serializer->end_object("product_registers");
    // Patches are derived from the cells, so they have to be loaded again once a restore has
    // replaced those.
    if (!serializer->is_saving() && patcher)
        patcher->contextChanged();
}
