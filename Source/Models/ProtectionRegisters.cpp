// The registers of the protection units (MPUs) that version 8-R cores have at EL1 and EL2.

#include "Models/ProtectionRegisters.h"

#include "Core/SystemRegisters/Table/AArch32Row.h"
#include "Memory/PMSA/ProtectionUnit8.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <bit>
#include <functional>

using namespace registerTable;

namespace {

using Unit = ProtectionUnit8;

template <class Value>
struct Functions {
    std::function<Value()> get;
    std::function<void(Value)> set; // empty: writes change nothing
};

class Register64 final : public RuvelSystemRegister {
public:
    Register64(SystemRegisterAccessList access, Functions<std::uint64_t> functions) : RuvelSystemRegister(std::move(access)), functions(std::move(functions)) {}

    AccessOutcome read(CoreState &, std::uint64_t &value, std::uint32_t) override
    {
        value = functions.get();
        return AccessOutcome::Allowed;
    }
    AccessOutcome write(CoreState &, std::uint64_t value, std::uint32_t) override
    {
        if (functions.set)
            functions.set(value);
        return AccessOutcome::Allowed;
    }

private:
    const Functions<std::uint64_t> functions;
};

class Register32 final : public SystemRegister<std::uint32_t> {
public:
    Register32(const SystemRegisterAccessList &access, Functions<std::uint32_t> functions) : SystemRegister(access, access), functions(std::move(functions)) {}

    std::uint32_t getValue(std::uint32_t) override { return functions.get(); }
    AccessOutcome setValue(std::uint32_t value, std::uint32_t) override
    {
        if (functions.set)
            functions.set(value);
        return AccessOutcome::Allowed;
    }

private:
    const Functions<std::uint32_t> functions;
};

// Allows EL1 only the registers of what it uses at the moment: its protection unit or translation tables.
class RegimeRule final : public SystemRegisterAccessControl {
public:
    RegimeRule(const VMSA &mmu, bool isOfTables) : mmu(mmu), isOfTables(isOfTables) {}

    AccessOutcome checkRead(bool, unsigned level) override
    {
        return level >= 2 || mmu.hasTablesAtEL1() == isOfTables ? AccessOutcome::Allowed : AccessOutcome::Undefined;
    }
    AccessOutcome checkWrite(bool nonSecure, unsigned level) override { return checkRead(nonSecure, level); }

private:
    const VMSA &mmu;
    const bool isOfTables;
};

struct RegimeRules final : CoreUnit {
    explicit RegimeRules(const VMSA &mmu) : tables(mmu, true), regions(mmu, false) {}
    RegimeRule tables, regions;
};

// Defines the registers of one exception level. Those of the other have the same encodings, but for opc1.
class Definition {
public:
    Definition(const RegisterUnits &units, unsigned level)
        : units(units), unit(*units.mmu.getRegionsOfLevel(level)), opc1(level == 2 ? 4 : 0), suffix(level == 2 ? "_EL2" : "_EL1"), prefix(level == 2 ? "H" : "")
        , access{level == 2 ? el2 : el1, level == 2 ? nullptr : tvm, level == 2 ? nullptr : trvm}
        , identification{level == 2 ? el2Read : el1Read, level == 2 ? nullptr : tid1}
    {
    }

    void define64() const
    {
        units.registers.addRuvelRegister("MPUIR" + std::string(suffix), "Memory protection", SysRegEncoding{3, opc1, 0, 0, 4}.key(),
                                         std::make_shared<Register64>(accessList(units, identification), Functions<std::uint64_t>{[u = &unit] { return u->getRegionCount(); }, {}}));
        add64("PRENR", 6, 1, 1, {[u = &unit] { return u->readEnables(); }, [u = &unit](std::uint64_t value) { u->writeEnables(value); }});
        add64("PRSELR", 6, 2, 1, {[u = &unit] { return u->readSelection(); }, [u = &unit](std::uint64_t value) { u->writeSelection(value); }});
        // PRBAR and PRLAR access the selected region. With a number, they access the region of that number among the same aligned 16.
        for (unsigned number = 0; number < 16; ++number) {
            const auto regionOf = [u = &unit, number] { return number ? (u->readSelection() & 0xF0) | number : u->readSelection(); };
            const std::string text = number ? std::to_string(number) : "";
            add64("PRBAR" + text, 6, 8 + number / 2, number % 2 * 4,
                  {[u = &unit, regionOf] { return u->readBase(regionOf()); }, [u = &unit, regionOf](std::uint64_t value) { u->writeBase(value, regionOf()); }});
            add64("PRLAR" + text, 6, 8 + number / 2, number % 2 * 4 + 1,
                  {[u = &unit, regionOf] { return u->readLimit(regionOf()); }, [u = &unit, regionOf](std::uint64_t value) { u->writeLimit(value, regionOf()); }});
        }
    }

    void define32() const
    {
        const bool isOfEL2 = opc1 != 0;
        const auto describe = [u = &unit, isOfEL2] { return u->getRegionCount() << (isOfEL2 ? 0 : 8); };
        units.registers.addRegister32(prefix + std::string("MPUIR"), {0, opc1, 0, 4}, std::make_shared<Register32>(accessList(units, identification), Functions<std::uint32_t>{describe, {}}));
        const std::uint32_t selectable = std::bit_ceil(std::max(unit.getRegionCount(), 1u)) - 1;
        add32("PRSELR", {6, opc1, 2, 1}, {[u = &unit] { return u->readSelection(); }, [u = &unit, selectable](std::uint32_t value) { u->writeSelection(value & selectable); }});
        if (isOfEL2)
            add32("PRENR", {6, opc1, 1, 1},
                  {[u = &unit] { return static_cast<std::uint32_t>(u->readEnables()); }, [u = &unit](std::uint32_t value) { u->writeEnables(value); }});
        addRegion32("", 3, 0, opc1, [u = &unit] { return u->readSelection(); });
        // Regions from 16 on have the next opc1.
        for (unsigned number = 0; number < unit.getRegionCount(); ++number)
            addRegion32(std::to_string(number), 8 + number / 2 % 8, number % 2 * 4, opc1 + number / 16, [number] { return number; });
    }

private:
    void add64(const std::string &name, unsigned crn, unsigned crm, unsigned op2, Functions<std::uint64_t> functions) const
    {
        const SysRegEncoding encoding{3, opc1, crn, crm, op2};
        units.registers.addRuvelRegister(name + suffix, "Memory protection", encoding.key(), std::make_shared<Register64>(accessList(units, access), std::move(functions)));
    }
    void add32(const std::string &name, Cp15Encoding encoding, Functions<std::uint32_t> functions) const
    {
        units.registers.addRegister32(prefix + name, encoding, std::make_shared<Register32>(accessList(units, access), std::move(functions)));
    }
    void addRegion32(const std::string &number, unsigned crm, unsigned opc2, unsigned regionOpc1, const std::function<std::uint32_t()> &regionOf) const
    {
        add32("PRBAR" + number, {6, regionOpc1, crm, opc2},
              {[u = &unit, regionOf] { return u->readBase32(regionOf()); }, [u = &unit, regionOf](std::uint32_t value) { u->writeBase32(value, regionOf()); }});
        add32("PRLAR" + number, {6, regionOpc1, crm, opc2 + 1},
              {[u = &unit, regionOf] { return u->readLimit32(regionOf()); }, [u = &unit, regionOf](std::uint32_t value) { u->writeLimit32(value, regionOf()); }});
    }

    const RegisterUnits &units;
    Unit &unit;
    const unsigned opc1;
    const char *const suffix, *const prefix;
    const std::array<Rule *, 3> access;
    const std::array<Rule *, 2> identification;
};

}

// For cores whose EL1 can have either translation tables or a protection unit.
static void separateRegimes(const RegisterUnits &units)
{
    RegimeRules &rules = units.state.addUnit<RegimeRules>(units.mmu);
    constexpr std::uint32_t nonSecureBank = 1;
    const auto guard = [&](Cp15Encoding encoding, RegimeRule &rule) {
        if (SystemRegister<std::uint32_t> *const reg = units.registers.findRegister32(encoding))
            reg->addAccessRule(rule, nonSecureBank);
    };
    for (const Cp15Encoding encoding : {Cp15Encoding{2, 0, 0, 0}, {2, 0, 0, 1}, {2, 0, 0, 2}, {3, 0, 0, 0}}) // TTBR0 and 1, TTBCR, DACR
        guard(encoding, rules.tables);
    for (const unsigned crm : {3u, 5u, 6u, 7u}) // TLB maintenance
        for (unsigned opc2 = 0; opc2 < 8; ++opc2)
            guard({8, 0, crm, opc2}, rules.tables);
    for (const unsigned opc1 : {0u, 1u})
        if (SystemRegister<std::uint64_t> *const reg = units.registers.findRegister64({opc1, 2}))
            reg->addAccessRule(rules.tables, nonSecureBank);
    for (const Cp15Encoding encoding : {Cp15Encoding{0, 0, 0, 4}, {6, 0, 2, 1}, {6, 0, 3, 0}, {6, 0, 3, 1}}) // MPUIR, PRSELR, PRBAR, PRLAR
        guard(encoding, rules.regions);

    units.registers.forEachRuvelRegister([&](std::uint32_t key, RuvelSystemRegister &reg) {
        const auto [op0, op1, crn, crm, op2] = SysRegEncoding::fromKey(key);
        const bool isTTBR1 = crn == 2 && crm == 0 && op2 == 1, isOfRegions = (crn == 6 && (crm == 1 || crm == 2 || crm >= 8)) || (crn == 0 && crm == 0 && op2 == 4);
        if (op0 == 3 && op1 == 0 && (isTTBR1 || isOfRegions))
            reg.addAccessRule(isTTBR1 ? rules.tables : rules.regions);
    });
}

// Removes the AArch32 registers and maintenance instructions of tables. EL2 never uses any, for itself or for its guest.
static void removeTables(const RegisterUnits &units, bool canTranslate)
{
    SysCoproc &registers = units.registers;
    constexpr unsigned maintenance = 8, all = 0, ofAddress = 1, ofGuests = 4, ofLastLevel = 5;
    if (units.features.max32BitEL >= 2) {
        for (const Cp15Encoding64 encoding : {Cp15Encoding64{4, 2}, {6, 2}}) // HTTBR and VTTBR
            registers.removeRegister64(encoding);
        for (const Cp15Encoding encoding : {Cp15Encoding{2, 4, 0, 2}, {2, 4, 1, 2}}) // HTCR and VTCR
            registers.removeRegister32(encoding);
        for (const unsigned crm : {3u, 7u})
            for (const unsigned opc2 : {all, ofAddress})
                registers.removeRegister32({maintenance, 4, crm, opc2});
        for (const unsigned crm : {0u, 4u}) // by intermediate address
            for (const unsigned opc2 : {ofAddress, ofLastLevel})
                registers.removeRegister32({maintenance, 4, crm, opc2});
    }
    if (canTranslate || units.features.max32BitEL < 1)
        return;
    for (const unsigned opc1 : {0u, 1u})
        registers.removeRegister64({opc1, 2});
    for (const Cp15Encoding encoding : {Cp15Encoding{2, 0, 0, 0}, {2, 0, 0, 1}, {2, 0, 0, 2}, {2, 0, 0, 3}, {3, 0, 0, 0}}) // TTBR0 and 1, TTBCR and 2, DACR
        registers.removeRegister32(encoding);
    for (const unsigned crm : {3u, 5u, 6u, 7u}) {
        for (unsigned opc2 = 0; opc2 < 8; ++opc2)
            registers.removeRegister32({maintenance, 0, crm, opc2});
        for (const unsigned opc2 : {ofGuests, ofLastLevel})
            registers.removeRegister32({maintenance, 4, crm, opc2});
    }
}

void defineProtectionRegisters(const RegisterUnits &units, bool canTranslate)
{
    removeTables(units, canTranslate);
    VMSA *const mmu = &units.mmu;
    for (unsigned level = 1; level <= (units.features.hasEL2 ? 2 : 1); ++level) {
        const Definition definition(units, level);
        if (units.features.hasAArch64)
            definition.define64();
        if (units.features.max32BitEL >= static_cast<int>(level))
            definition.define32();
    }
    constexpr SysRegEncoding secondTables{3, 0, 2, 0, 1}; // TTBR1_EL1, which no software can access if EL1 can't use tables
    if (canTranslate)
        separateRegimes(units);
    else if (RuvelSystemRegister *const reg = units.registers.findRuvelRegister(secondTables.key()))
        reg->addAccessRule(fromLevels<never>);
    if (units.features.max32BitEL >= 1) {
        const auto describe = [mmu, state = &units.state, value = static_cast<std::uint32_t>(units.identification.mmfr0)] {
            constexpr std::uint32_t tables = 0xF, regions = 0x100F0;
            return state->exceptionLevel >= 2 ? value : mmu->hasTablesAtEL1() ? value & ~regions : value & ~tables;
        };
        units.registers.addRegister32("ID_MMFR0", {0, 0, 1, 4}, std::make_shared<Register32>(accessList(units, std::array{el1Read, tid3}), Functions<std::uint32_t>{describe, {}}));
    }
    if (!units.features.hasEL2)
        return;
    const std::uint64_t chooses = canTranslate ? 1 : 0;
    if (units.features.hasAArch64)
        units.registers.addRuvelRegister("VSCTLR_EL2", "Virtualization System Control Register", SysRegEncoding{3, 4, 2, 0, 0}.key(),
                                         std::make_shared<Register64>(accessList(units, std::array{el2}),
                                                                      Functions<std::uint64_t>{[mmu] { return mmu->getVSCTLR(); }, [mmu](std::uint64_t value) {
                                                                          constexpr std::uint64_t vmid = std::uint64_t{0xFFFF} << 48;
                                                                          mmu->setVSCTLR(value & (vmid | mmu->hasTablesAtEL1()));
                                                                      }}));
    if (units.features.max32BitEL >= 2)
        units.registers.addRegister32("VSCTLR", {2, 4, 0, 0},
                                      std::make_shared<Register32>(accessList(units, std::array{el2}), Functions<std::uint32_t>{
                                          [mmu] {
                                              const std::uint64_t value = mmu->getVSCTLR();
                                              return static_cast<std::uint32_t>((value >> 48 & 0xFF) << 16 | (value & 7));
                                          },
                                          [mmu, chooses](std::uint32_t value) { mmu->setVSCTLR((value & (6 | chooses)) | std::uint64_t{value >> 16 & 0xFF} << 48); }}));
}
