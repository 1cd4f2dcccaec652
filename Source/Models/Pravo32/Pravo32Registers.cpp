#include "Models/Pravo32/Pravo32Registers.h"

#include "Core/SystemRegisters/Table/AArch32Row.h"
#include "Framework/ParameterMap.h"
#include "Models/Pravo32/AddressFilter.h"

#include <algorithm>

using namespace registerTable;

// One that keeps what is written to it, unless it has operations of its own.
struct Pravo32Registers::Row {
    enum Keep : std::uint8_t { Reset, SurvivesReset, OfCluster };

    Pravo32Models models;
    const char *name;
    Cp15Encoding encoding;
    std::array<Rule *, 3> secure, nonSecure; // who may access the copy of each security state
    struct Value {
        std::uint32_t writable = 0;
        std::uint32_t reset = 0;
        std::uint32_t (*resetValue)(const Context &) = nullptr; // in place of "reset"
        std::uint32_t (*writableBits)(const Context &) = nullptr; // in place of "writable"
        Keep keep = Reset;
        bool isBanked = false;
        bool isSecure = false; // writes from Non-secure state change nothing,
        struct Opened {
            std::uint8_t bit;
            std::uint32_t writable;
        };
        Opened opened[2] = {}; // but what bits of NSACR allow them to
        std::uint32_t ownBits = 0;    // of each security state, whose others are common: it can write no more when it's Non-secure
        std::uint32_t neededAccess = 0; // bits of NSACR without which the register is undefined for Non-secure software
        bool drivesCoherency = false; // bit 6: the core takes part in it
        std::uint32_t (Pravo32Registers::*ownRead)(std::uint32_t bank) const = nullptr;
        void (Pravo32Registers::*ownWrite)(std::uint32_t value, std::uint32_t bank) = nullptr;
    } value = {};
};

namespace {

using Registers = Pravo32Registers;
using Row = Pravo32Registers::Row;
using namespace pravo32;

constexpr Rule *el0WriteEL3 = shared<&SharedAccessControls::readEL0WriteEL3>, *el1WriteEL3 = shared<&SharedAccessControls::readEL1WriteEL3>, *noAccess = shared<&SharedAccessControls::noAccess>,
               *secureLock = shared<&SharedAccessControls::secureLock>, *tidcp = hyp<&HypTrapControls::tidcp>;

std::uint32_t level2Control(const Registers::Context &context)
{
    if (context.model == Bofra)
        return (context.cores - 1) << 24;
    return (context.cores - 1) << 24 | context.parameters.getUint32("l2-tag-slice") << 12 | context.parameters.getUint32("l2-data-slice") << 10
        | context.parameters.getBool("internal_vgic") << 23;
}

// Four bits for each core, two of which say that it isn't there
std::uint32_t snoopControl(const Registers::Context &context)
{
    std::uint32_t value = context.cores & 3;
    for (std::uint32_t core = context.cores; core < 4; ++core)
        value |= 3u << (16 + 4 * core);
    return value;
}

std::uint32_t coherencyOfCores(const Registers::Context &context)
{
    std::uint32_t bits = 0;
    for (std::uint32_t core = 0; core < context.cores; ++core)
        bits |= 4u << (16 + 4 * core);
    return bits;
}

// What a single core doesn't broadcast can't be switched on.
std::uint32_t auxiliaryControlOfDabro(const Registers::Context &context)
{
    return context.cores > 1 ? 0x1CF : 0x1CE;
}

std::uint32_t powerControl(const Registers::Context &context)
{
    return context.model == DabroMP ? 0x200 : 0;
}

// Four bits for the lowest level that can read, counted down from 4, and four for writes. Another one stands for writes that an
// input of the core forbids Secure software.
using AccessWord = std::uint16_t;

#include "Models/Pravo32/Pravo32Registers.inc"

class EmptyRegister final : public SystemRegister<std::uint32_t> {
public:
    EmptyRegister(const SysCoproc &registers, AccessWord secure, AccessWord nonSecure)
        : SystemRegister({}, {}), registers(registers), secure(secure), nonSecure(nonSecure)
    {
        view.isHidden = true;
    }

    std::uint32_t getValue(std::uint32_t) override { return 0; }
    AccessOutcome setValue(std::uint32_t, std::uint32_t) override { return AccessOutcome::Allowed; }
    AccessOutcome checkRead(std::uint32_t, bool isNonSecure, unsigned level) override { return check((isNonSecure ? nonSecure : secure) >> 4 & 15, level); }
    AccessOutcome checkWrite(std::uint32_t bank, bool isNonSecure, unsigned level) override
    {
        if (secure & 0x100 && bank == 0 && registers.cp15sDisable)
            return AccessOutcome::Undefined;
        return check((isNonSecure ? nonSecure : secure) & 15, level);
    }

private:
    static AccessOutcome check(unsigned code, unsigned level) { return code + level >= 4 ? AccessOutcome::Allowed : AccessOutcome::Undefined; }

    const SysCoproc &registers;
    const AccessWord secure, nonSecure;
};

class StoredRegister final : public SystemRegister<std::uint32_t> {
public:
    StoredRegister(const RegisterUnits &units, Registers &owner, const Row &row)
        : SystemRegister(accessList(units, row.secure), accessList(units, row.nonSecure)), owner(owner), row(row)
    {
    }

    std::uint32_t getValue(std::uint32_t bank) override { return owner.read(row, bank); }
    AccessOutcome setValue(std::uint32_t value, std::uint32_t bank) override
    {
        owner.write(row, value, bank);
        return AccessOutcome::Allowed;
    }
    AccessOutcome checkRead(std::uint32_t bank, bool isNonSecure, unsigned level) override
    {
        return isNonSecure && !owner.isOpen(row) ? AccessOutcome::Undefined : SystemRegister::checkRead(bank, isNonSecure, level);
    }
    AccessOutcome checkWrite(std::uint32_t bank, bool isNonSecure, unsigned level) override
    {
        return isNonSecure && !owner.isOpen(row) ? AccessOutcome::Undefined : SystemRegister::checkWrite(bank, isNonSecure, level);
    }
    bool isBanked() const override { return row.value.isBanked; }

private:
    Registers &owner;
    const Row &row;
};

}

Pravo32Registers::Pravo32Registers(const Pravo32Traits &traits, const kq::ParameterMap &parameters, std::uint32_t cores, Pravo32Registers *first)
    : traits(traits)
    , first(first ? *first : *this)
    , hasLongLines(parameters.getBool("IMINLN"))
{
    const Context context{parameters, cores, traits.bit};
    for (const Row &row : rows) {
        const std::uint32_t reset = row.value.resetValue ? row.value.resetValue(context) : row.value.reset;
        cells.push_back({&row, row.value.writableBits ? row.value.writableBits(context) : row.value.writable, reset, {reset, reset}});
    }
    setPeripheralBase(parameters.getUint64("PERIPHBASE"));
}

void Pravo32Registers::defineRegisters(const RegisterUnits &units, const kq::ParameterMap &core)
{
    class ResetWithCore final : public CoreUnit {
    public:
        explicit ResetWithCore(Pravo32Registers &registers) : registers(registers) {}
        void reset(bool) override { registers.reset(); }

    private:
        Pravo32Registers &registers;
    };
    state = &units.state;
    coprocessor = &units.registers;
    state->addUnit<ResetWithCore>(*this);

    if (!traits.hasVirtualization())
        removeVirtualization(units.registers);
    for (const auto &[models, crn, opc1, firstCrm, lastCrm, opc2] : missing)
        for (unsigned crm = firstCrm; crm <= lastCrm && models & traits.bit; ++crm)
            for (unsigned number = 0; number < 8; ++number)
                if (opc2 >> number & 1)
                    units.registers.removeRegister32({crn, opc1, crm, number});
    for (const Cp15Encoding64 encoding : wideOfVersion8)
        units.registers.removeRegister64(encoding);

    for (const Row &row : rows)
        if (row.models & traits.bit)
            units.registers.addRegister32(row.name, row.encoding, std::make_shared<StoredRegister>(units, *this, row));

    defineEmptyEncodings(units.registers);
    if (traits.bit == Dimor)
        for (const auto &[name, opc1] : {std::pair("CPUMERRSR", 0u), std::pair("L2MERRSR", 1u)}) // no error has ever happened
            units.registers.addRegister64(name, {opc1, 15}, fixed<0, std::uint64_t>(accessList(units, std::array{el1}), units));

    // Where debuggers on the core find its debug registers
    constexpr std::uint32_t isValid = 3;
    const auto addDebugAddress = [&](const char *name, unsigned number, std::uint32_t address) {
        const SystemRegisterAccessList access = accessList(units, std::array{el0Read});
        units.registers.addRegister32(name, {number, 0, 0, 0, 14}, std::make_shared<SystemRegisterStored<std::uint32_t>>(access, access, address, true));
        units.registers.addRegister64(name, {0, number, 14}, std::make_shared<SystemRegisterStored<std::uint64_t>>(access, access, address, true));
    };
    addDebugAddress("DBGDRAR", 1, core.getUint32("DBGROMADDR") | (core.getBool("DBGROMADDRV") ? isValid : 0));
    addDebugAddress("DBGDSAR", 2, core.getUint32("DBGSELFADDR") | (core.getBool("DBGSELFADDRV") ? isValid : 0));
}

// Hyp mode's registers, the generic timer and everything of 64 bits
void Pravo32Registers::removeVirtualization(SysCoproc &registers)
{
    constexpr unsigned ofHyp = 4, ofTimer = 14;
    for (unsigned crn = 0; crn < 16; ++crn)
        for (unsigned crm = 0; crm < 16; ++crm) {
            registers.removeRegister64({crn, crm});
            for (unsigned opc2 = 0; opc2 < 8; ++opc2) {
                registers.removeRegister32({crn, ofHyp, crm, opc2});
                registers.removeRegister32({ofTimer, 0, crm, opc2});
            }
        }
}

void Pravo32Registers::defineEmptyEncodings(SysCoproc &registers)
{
    for (const auto &[models, crn, opc1, crms, opc2s, secure, nonSecure] : emptyEncodings) {
        if (!(models & traits.bit))
            continue;
        const auto empty = std::make_shared<EmptyRegister>(registers, secure, nonSecure);
        for (unsigned crm = 0; crm < 16; ++crm)
            for (unsigned opc2 = 0; opc2 < 8; ++opc2)
                if (crms >> crm & opc2s >> opc2 & 1 && !registers.findRegister32({crn, opc1, crm, opc2}))
                    registers.addRegister32("RAZ/WI", {crn, opc1, crm, opc2}, empty);
    }
}

void Pravo32Registers::reset()
{
    nonSecureAccess = 0;
    for (Cell &cell : cells)
        if (cell.row->value.keep == Row::Reset)
            cell.values[0] = cell.values[1] = cell.reset;
}

Pravo32Registers::Cell &Pravo32Registers::cellOf(const Row &row)
{
    return (row.value.keep == Row::OfCluster ? first : *this).cells[&row - rows];
}

bool Pravo32Registers::isOpen(const Row &row) const
{
    return (row.value.neededAccess & ~nonSecureAccess) == 0;
}

std::uint32_t Pravo32Registers::read(const Row &row, std::uint32_t bank)
{
    return row.value.ownRead ? (this->*row.value.ownRead)(bank) : cellOf(row).values[row.value.isBanked ? bank : 0];
}

void Pravo32Registers::write(const Row &row, std::uint32_t value, std::uint32_t bank)
{
    if (row.value.ownWrite)
        return (this->*row.value.ownWrite)(value, bank);
    Cell &cell = cellOf(row);
    std::uint32_t writable = cell.writable;
    if (row.value.isSecure && state->nonSecure) {
        writable = row.value.ownBits;
        for (const auto &[bit, opened] : row.value.opened)
            writable |= nonSecureAccess >> bit & 1 ? cell.writable & opened : 0;
    }
    std::uint32_t &stored = cell.values[row.value.isBanked ? bank : 0];
    stored = (stored & ~writable) | (value & writable);
    if (const std::uint32_t own = row.value.ownBits) {
        std::uint32_t &other = cell.values[1 - bank];
        other = (other & own) | (stored & ~own);
    }
    if (row.value.drivesCoherency && onCoherency)
        onCoherency(stored >> 6 & 1);
}

std::uint32_t Pravo32Registers::readCacheType(std::uint32_t) const
{
    return traits.cacheType + (hasLongLines && traits.bit & (Dimor | delsos));
}

void Pravo32Registers::setPeripheralBase(std::uint64_t address)
{
    const std::uint32_t window = traits.hasVirtualization() ? 0x8000 : 0x2000;
    peripheralBase = (address & ~std::uint64_t{window - 1} & 0xFFFFFFFF) | (address >> 32 & 0xFF);
}

std::uint32_t Pravo32Registers::readNonSecureAccess(std::uint32_t) const
{
    return static_cast<std::uint32_t>(state->readNsacr());
}

void Pravo32Registers::writeNonSecureAccess(std::uint32_t value, std::uint32_t)
{
    constexpr std::uint32_t locked = 7 << 16;
    if (traits.bit & delsos && coprocessor->cp15sDisable)
        value = (value & ~locked) | (nonSecureAccess & locked);
    nonSecureAccess = value;
    state->writeNsacr(value);
}

std::uint32_t Pravo32Registers::readFilterStart(std::uint32_t bank) const { return filter->getWindow(bank).start; }
std::uint32_t Pravo32Registers::readFilterEnd(std::uint32_t bank) const { return filter->getWindow(bank).end; }

void Pravo32Registers::writeFilterStart(std::uint32_t value, std::uint32_t bank)
{
    filter->setWindow(bank, {value & 0xFFFFF001, filter->getWindow(bank).end});
}

void Pravo32Registers::writeFilterEnd(std::uint32_t value, std::uint32_t bank)
{
    filter->setWindow(bank, {filter->getWindow(bank).start, value & 0xFFFFF000});
}

void Pravo32Registers::serialize(const char *, cp::SerializationInterface *serializer)
{
    serializer->start_object("product_registers");
    for (Cell &cell : cells) {
        if (!(cell.row->models & traits.bit) || cell.writable == 0)
            continue;
        serializer->start_array(cell.row->name, nullptr);
        for (std::uint32_t &value : cell.values)
            serializer->field(nullptr, &value);
        serializer->end_array(cell.row->name);
    }
    serializer->field("non_secure_access", &nonSecureAccess);
    serializer->field("peripheral_base", &peripheralBase);
    serializer->field("has_long_lines", &hasLongLines);
    serializer->end_object("product_registers");
}
