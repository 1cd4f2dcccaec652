/*
 * Builds a core's system registers from tables of rows and adds them to its register collection.
 * defineSystemRegisters() drives it: it goes through the tables, lets the core's units add theirs,
 * and then defines instructions, AArch32 registers, traps and the encodings that are left over.
 * For each row, define() checks whether the core has the register, turns the row's rules into an
 * access list and creates the register. Reserved identification registers take the same path with
 * a constant zero.
 */
#include "Core/SystemRegisters/RegisterTable.h"

#include "Core/SystemRegisters/Table/RegisterRow.h"

#include <algorithm>

using namespace registerTable;

namespace {

// Creates the AArch64 register of a row if the core has it. Some registers that a core lacks read as zero.
void define(const Row &row, const RegisterUnits &units)
{
    // Without an "exists" function the register is on every core. "isZero" is asked only if the
    // register is missing.
    const auto [exists, isZero] = row.presence;
    if (exists && !exists(units.features)) {
        // The replacement row has no presence condition, so the recursion ends after one step. It
        // keeps only the first access rule, which means that such a row needs at least one.
        if (isZero && isZero(units.features))
            define({row.name, row.description, row.encoding, {row.access.front()}, constant<0>, {}, row.fields}, units);
        return;
    }
    const auto created = row.create(accessList(units, row.access), units);
    const auto [op0, op1, crn, crm, op2] = row.encoding;
    // Encodings that this version of the architecture still reserves are left to defineReservedIdentification().
    if (std::uint64_t value = 0; op0 == 3 && op1 == 0 && crn == 0 && crm >= 4 && std::string_view(row.name) != "Reserved") {
        // The register is read before it is added, because its value decides: with a value other
        // than 0 it stays even if the version still reserves the encoding. Rows named "Reserved"
        // skip this test, or those from defineReservedIdentification() would be dropped here as
        // well.
        created->read(units.state, value, row.encoding.key());
        if (isReserved(units.features, crm, op2, value))
            return;
    }
    RuvelSystemRegister &reg = units.registers.addRuvelRegister(row.name, row.description, row.encoding.key(), created);
    if (row.contextChanging)
        reg.markContextChanging();
    for (const Field &field : row.fields) {
        if (!field.exists || field.exists(units.features))
            reg.addField({field.name, field.lsb, field.width, field.description, field.values});
    }
}

// The long name of an identification register: "Processor Features 0" for "ID_PFR0_EL1"
std::string longNameOf(std::string_view name)
{
    constexpr std::pair<std::string_view, const char *> kinds[] = {
        {"ID_PFR", "Processor Features "}, {"ID_DFR", "Debug Features "}, {"ID_AFR", "Auxiliary Features "}, {"ID_MMFR", "Memory Model Features "},
        {"ID_ISAR", "Instruction Features "}, {"MVFR", "Media and Dovo Feature "},
    };
    // The character after the prefix is taken as the number, so "ID_ISAR5_EL1" becomes
    // "Instruction Features 5". A name that matches must therefore go on after its prefix.
    for (const auto &[kind, description] : kinds)
        if (name.starts_with(kind))
            return description + std::string(1, name[kind.size()]);
    return std::string(name);
}

// Identification registers of AArch32 on cores without it, and reserved ones, which read as zero.
void defineReservedIdentification(const RegisterUnits &units)
{
    // Rows stand for CRm 1 to 3 and columns for opcode 2: ID_MMFR4_EL1 in the second row, seventh
    // column, is CRm 2 and opcode 6.
    constexpr const char *aarch32Names[3][8] = {
        {"ID_PFR0_EL1", "ID_PFR1_EL1", "ID_DFR0_EL1", "ID_AFR0_EL1", "ID_MMFR0_EL1", "ID_MMFR1_EL1", "ID_MMFR2_EL1", "ID_MMFR3_EL1"},
        {"ID_ISAR0_EL1", "ID_ISAR1_EL1", "ID_ISAR2_EL1", "ID_ISAR3_EL1", "ID_ISAR4_EL1", "ID_ISAR5_EL1", "ID_MMFR4_EL1", "ID_ISAR6_EL1"},
        {"MVFR0_EL1", "MVFR1_EL1", "MVFR2_EL1", "Reserved", "ID_PFR2_EL1", "ID_DFR1_EL1", "ID_MMFR5_EL1", "Reserved"},
    };
    for (unsigned crm = 1; crm < 8; ++crm) {
        for (unsigned op2 = 0; op2 < 8; ++op2) {
            // The test for CRm comes first because the array has no rows for CRm 4 to 7, which are
            // all reserved here.
            const char *const name = crm <= 3 && !isReserved(units.features, crm, op2, 0) ? aarch32Names[crm - 1][op2] : "Reserved";
            const bool isTrapped = std::string_view(name) != "Reserved" || units.features.trapsReservedIdentification;
            // accessList() skips the null rule, so no tid3 trap applies then. The string from
            // longNameOf() lives until define() returns.
            define({name, longNameOf(name).c_str(), {3, 0, 0, crm, op2}, {idTrap, el1Read, isTrapped ? tid3 : nullptr}, constant<0>}, units);
        }
    }
    // The trap stands before the rule that refuses all levels, so that a trapped access isn't
    // simply undefined.
    SystemRegisterAccessList access{units.state.accessControls().reservedIdentificationTrap.get(), &fromLevels<never>};
    units.registers.setReservedIdentification(std::make_shared<ConstantRegister64>(std::move(access), 0));
}

// Defines how IMPLEMENTATION DEFINED encodings behave that have no register when software accesses them; models can add theirs before or
// after this. A hypervisor can trap them all the same; accesses that aren't trapped are UNDEFINED or, on some cores, read as zero.
void defineImplementationDefined(const RegisterUnits &units)
{
    const CoreFeatures &features = units.features;
    const bool forEL0 = features.implementationDefinedIsZero && features.el0HasImplementationDefined;
    SystemRegisterAccessList access{userTrap<Sctlr::TIDCP>(units)};
    // The place of the el1 rule decides who handles EL0. Before the tidcp rule it keeps EL0's
    // accesses from the hypervisor's trap; if tidcpTrapsEl0 is set, it is left out here. With none
    // of these features, the order is user trap, el1, tidcp, never.
    if (!forEL0 && !features.tidcpTrapsEl0)
        access.add(el1(units));
    access.add(tidcp(units));
    if (!features.implementationDefinedIsZero)
        access.add(&fromLevels<never>);
    else if (!forEL0)
        access.add(el1(units));
    const auto zero32 = [](const SystemRegisterAccessList &rules) {
        return std::make_shared<SystemRegisterStored<std::uint32_t>>(rules, rules, 0, true);
    };
    const SystemRegisterAccessList ofC15{forEL0 ? nullptr : el1(units)};
    units.registers.setImplementationDefined32(zero32(access), features.implementationDefinedIsZero ? zero32(ofC15) : nullptr);
    // The list is moved only now, since zero32() above still copies it.
    units.registers.setImplementationDefinedRegister(std::make_shared<ConstantRegister64>(std::move(access), 0));
}

}

bool registerTable::isReserved(const CoreFeatures &features, unsigned crm, unsigned op2, std::uint64_t value)
{
    using enum ArchitectureVersion;
    // The value has to stay above each real version, as the comparison below is a plain "less
    // than".
    constexpr ArchitectureVersion always{0xFF}; // reserved in all versions so far
    constexpr struct {
        unsigned crm, op2;
        ArchitectureVersion version;
    } later[] = {{2, 6, V8_2}, {2, 7, V8_2}, {3, 4, V8_5}, {3, 5, V8_6}, {3, 6, always}, {6, 2, always}, {7, 2, V8_2}};
    const auto found = std::ranges::find_if(later, [&](const auto &row) { return row.crm == crm && row.op2 == op2; });
    // Encodings that aren't in the list are never reserved, nor is a register with a value. CRm 3
    // with opcode 4 and value 0 is reserved on version 8.4, but not on 8.5.
    return !value && found != std::end(later) && features.architectureVersion < found->version;
}

void registerTable::defineRows(std::span<const Row> rows, const RegisterUnits &units)
{
    for (const Row &row : rows)
        define(row, units);
}

RuvelSystemRegister &registerTable::defineRegister(const std::string &name, const std::string &description, SysRegEncoding encoding,
                                                   std::initializer_list<Rule *> rules, Create *create, const RegisterUnits &units)
{
    // Unlike define(), this asks for no presence condition and adds no fields. The caller gets the
    // register back and can complete it.
    return units.registers.addRuvelRegister(name, description, encoding.key(),
                                            create(accessList(units, {rules.begin(), rules.size()}), units));
}

SystemRegisterAccessList registerTable::accessList(const RegisterUnits &units, std::span<Rule *const> rules, Rule *first)
{
    // Rules are added in the order given, with "first" in front. Null entries are allowed, so that
    // a row can leave out a rule depending on the core.
    SystemRegisterAccessList access;
    if (first)
        access.add(first(units));
    for (Rule *rule : rules) {
        if (rule)
            access.add(rule(units));
    }
    return access;
}

void defineSystemRegisters(const RegisterUnits &units)
{
    for (const auto table : {identificationRegisters, controlRegisters, translationRegisters, exceptionRegisters,
                             threadRegisters, hypervisorRegisters})
        defineRows(table, units);
    for (const auto &unit : units.state.units)
        unit->defineRegisters(units);
    defineSystemInstructions(units);
    defineAArch32Registers(units);
    defineFineGrainedTraps(units);
    defineHostRegisters(units);
    defineNestedRegisters(units);
    // This comes after the tables, whose rows leave still reserved encodings to it.
    defineReservedIdentification(units);
    defineImplementationDefined(units);
}
