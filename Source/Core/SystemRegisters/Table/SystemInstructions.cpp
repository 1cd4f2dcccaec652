#include "Core/SystemRegisters/Table/RegisterRow.h"

#include "Memory/DataSide/MemoryAccessInterface.h"
#include "Memory/VMSA/MaintenanceOperations.h"

#include <functional>
#include <string>

namespace registerTable {

namespace {

// Performs an operation of a unit when it is written; it can't be read.
class SystemInstruction final : public RuvelSystemRegister {
public:
    using Operation = std::function<AccessOutcome(std::uint64_t operand, bool nonSecure)>;

    SystemInstruction(SystemRegisterAccessList access, Operation operation)
        : RuvelSystemRegister(std::move(access))
        , operation(std::move(operation))
    {
    }

    AccessOutcome read(CoreState &, std::uint64_t &value, std::uint32_t) override
    {
        value = 0;
        return AccessOutcome::Allowed;
    }
    // The security state is that below EL3.
    AccessOutcome write(CoreState &core, std::uint64_t value, std::uint32_t) override { return operation(value, core.scr & 1); }

private:
    Operation operation;
};

// DCZID_EL0: how much DC ZVA zeroes, and whether it may be used now.
class ZeroIdentification final : public RuvelSystemRegister {
public:
    ZeroIdentification(SystemRegisterAccessList access, std::uint32_t blockSize, RuvelSystemRegister &instruction)
        : RuvelSystemRegister(std::move(access))
        , blockSize(blockSize)
        , instruction(instruction)
    {
    }

    AccessOutcome read(CoreState &core, std::uint64_t &value, std::uint32_t) override
    {
        const bool prohibited = instruction.checkWrite(core.nonSecure, core.currentLevelByte) != AccessOutcome::Allowed;
        value = prohibited << 4 | blockSize;
        return AccessOutcome::Allowed;
    }
    AccessOutcome write(CoreState &, std::uint64_t, std::uint32_t) override { return AccessOutcome::Allowed; }
    unsigned getWidth() const override { return 32; }

private:
    std::uint32_t blockSize;
    RuvelSystemRegister &instruction;
};

RuvelSystemRegister &define(const RegisterUnits &units, const std::string &name, const char *description,
                            SysRegEncoding encoding, std::initializer_list<Rule *> rules, SystemInstruction::Operation operation)
{
    return units.registers.addRuvelRegister(
        name, description, encoding.key(), std::make_shared<SystemInstruction>(accessList(units, {rules.begin(), rules.size()}), std::move(operation)));
}

// Instructions are numbered by the lowest exception level that has them.
Rule *levelOf(unsigned op1)
{
    return op1 == 0 ? el1Write : op1 == 4 ? el2Write : el3Write;
}

constexpr Rule *noEL2 = trap<&RuvelAccessControls::el3UndefIfNoEl2ForNsBitState>;

void defineTlbMaintenance(const RegisterUnits &units)
{
    const CoreFeatures &features = units.features;
    for (const TlbiOperation &row : tlbiOperations) {
        if ((row.isRange && !features.hasTlbRanges) || (row.scope == TlbiOperation::OuterShareable && !features.hasOuterShareableTlbMaintenance))
            continue;
        Rule *const scopeTrap = row.scope == TlbiOperation::InnerShareable ? ttlbis :
            row.scope == TlbiOperation::OuterShareable                     ? ttlbos :
                                                                             nullptr;
        const bool ofEL1 = row.op1 == 0;
        const auto defineAt = [&](unsigned crn, const char *suffix) {
            define(units, std::string("TLBI ") + row.name + suffix, "TLB maintenance", {1, row.op1, crn, row.crm, row.op2},
                   {levelOf(row.op1), ofEL1 ? ttlb : nullptr, ofEL1 ? scopeTrap : nullptr,
                    row.target == TlbiOperation::El2 ? noEL2 : nullptr},
                   [&mmu = units.mmu, &row](std::uint64_t operand, bool nonSecure) {
                       mmu.maintainTlb(row, operand, nonSecure, false);
                       return AccessOutcome::Allowed;
                   });
        };
        defineAt(8, "");
        // Nothing waits for slow accesses here: both forms do the same.
        if (features.hasXs)
            defineAt(9, "NXS");
    }
}

void defineAddressTranslation(const RegisterUnits &units)
{
    constexpr Rule *atTrap = trap<&RuvelAccessControls::hcrAtTrap>;
    for (const AtOperation &row : atOperations) {
        if (row.obeysPan && !units.features.translatesWithPan)
            continue;
        define(units, std::string("AT ") + row.name, "Address translation", {1, row.op1, 7, row.crm, row.op2},
               {levelOf(row.op1), row.op1 == 0 ? atTrap : nullptr, row.op1 == 4 ? noEL2 : nullptr},
               [&mmu = units.mmu, &row](std::uint64_t address, bool nonSecure) {
                   return mmu.translateAddress(row, address, nonSecure) ? AccessOutcome::Allowed
                                                                        : AccessOutcome::Refused;
               });
    }
}

// Memory always holds what a cache would, and translated code is compared with memory before it is used again: only
// the traps of these instructions can be seen.
void defineCacheMaintenance(const RegisterUnits &units)
{
    constexpr Rule *uci = trap<&RuvelAccessControls::sctlrUciEl0Trap>, *rctx = trap<&RuvelAccessControls::sctlrEnRctxEl0Trap>;
    // As the identification says
    const std::uint64_t persistenceLevel = units.identification.aa64isar1 & 15;
    const bool hasTagInstructions = units.features.memoryTaggingSupportLevel >= 1, hasTags = units.features.memoryTaggingSupportLevel >= 2;
    const bool restrictsPrediction = units.identification.aa64isar1 >> 40 & 15;
    const struct {
        const char *name;
        const char *description;
        SysRegEncoding encoding;
        std::initializer_list<Rule *> access;
        bool exists = true;
    } rows[] = {
        {"IC IALLUIS", "Invalidate all ICaches to PoU inner shareable", {1, 0, 7, 1, 0}, {el1Write, tpu, ticab}},
        {"IC IALLU", "Invalidate all ICaches to PoU", {1, 0, 7, 5, 0}, {el1Write, tpu, tocu}},
        {"IC IVAU", "Invalidate ICache by MVA to PoU", {1, 3, 7, 5, 1}, {el0Write, uci, tpu, tocu}},
        {"DC IVAC", "Invalidate DCache by MVA to PoC", {1, 0, 7, 6, 1}, {el1Write, tpc}},
        {"DC ISW", "Invalidate DCache by Set/Way", {1, 0, 7, 6, 2}, {el1Write, tsw}},
        {"DC CSW", "Clean DCache by Set/Way", {1, 0, 7, 10, 2}, {el1Write, tsw}},
        {"DC CISW", "C+I DCache by Set/Way", {1, 0, 7, 14, 2}, {el1Write, tsw}},
        {"DC CVAU", "Clean DCache by MVA to PoU", {1, 3, 7, 11, 1}, {el0Write, uci, tpu, tocu}},
        {"DC CVAC", "Clean DCache by MVA to PoC", {1, 3, 7, 10, 1}, {el0Write, uci, tpc}},
        {"DC CIVAC", "C+I DCache by MVA to PoC", {1, 3, 7, 14, 1}, {el0Write, uci, tpc}},
        {"DC CGVAC", "Clean DCache Allocation tags by MVA to PoC", {1, 3, 7, 10, 3}, {el0Write, uci, tpc}, hasTagInstructions},
        {"DC CIGVAC", "C+I DCache Allocation tags by MVA to PoC", {1, 3, 7, 14, 3}, {el0Write, uci, tpc}, hasTagInstructions},
        {"DC CGDVAC", "Clean DCache Data+Allocation tags by MVA to PoC", {1, 3, 7, 10, 5}, {el0Write, uci, tpc}, hasTagInstructions},
        {"DC CIGDVAC", "C+I DCache Data+Allocation tags by MVA to PoC", {1, 3, 7, 14, 5}, {el0Write, uci, tpc}, hasTagInstructions},
        {"DC IGVAC", "Invalidate DCache Allocation tags by MVA to PoC", {1, 0, 7, 6, 3}, {el1Write, tpc}, hasTags},
        {"DC IGSW", "Invalidate DCache Allocation tags by Set/Way", {1, 0, 7, 6, 4}, {el1Write, tsw}, hasTags},
        {"DC CGSW", "Clean DCache Allocation tags by Set/Way", {1, 0, 7, 10, 4}, {el1Write, tsw}, hasTags},
        {"DC CIGSW", "C+I DCache Allocation tags by Set/Way", {1, 0, 7, 14, 4}, {el1Write, tsw}, hasTags},
        {"DC IGDVAC", "Invalidate DCache Data+Allocation tags by MVA to PoC", {1, 0, 7, 6, 5}, {el1Write, tpc}, hasTags},
        {"DC IGDSW", "Invalidate DCache Data+Allocation tags by Set/Way", {1, 0, 7, 6, 6}, {el1Write, tsw}, hasTags},
        {"DC CGDSW", "Clean DCache Data+Allocation tags by Set/Way", {1, 0, 7, 10, 6}, {el1Write, tsw}, hasTags},
        {"DC CIGDSW", "C+I DCache Data+Allocation tags by Set/Way", {1, 0, 7, 14, 6}, {el1Write, tsw}, hasTags},
        {"DC CVAP", "Clean DCache by MVA to PoP", {1, 3, 7, 12, 1}, {el0Write, uci, tpc}, persistenceLevel >= 1},
        {"DC CVADP", "Clean DCache by MVA to PoDP", {1, 3, 7, 13, 1}, {el0Write, uci, tpc}, persistenceLevel >= 2},
        // Nothing is predicted.
        {"CFP RCTX", "Control Flow Prediction Restriction by Context", {1, 3, 7, 3, 4}, {el0Write, rctx}, restrictsPrediction},
        {"DVP RCTX", "Data Value Prediction Restriction by Context", {1, 3, 7, 3, 5}, {el0Write, rctx}, restrictsPrediction},
        {"CPP RCTX", "Cache Prefetch Prediction Restriction by Context", {1, 3, 7, 3, 7}, {el0Write, rctx}, restrictsPrediction},
    };
    for (auto &row : rows) {
        if (!row.exists)
            continue;
        define(units, row.name, row.description, row.encoding, row.access,
               [](std::uint64_t, bool) { return AccessOutcome::Allowed; });
    }
}

void defineZeroing(const RegisterUnits &units)
{
    constexpr Rule *dze = trap<&RuvelAccessControls::sctlrDzeEl0Trap>, *tdz = trap<&RuvelAccessControls::hcrTdzWriteTrap>;
    RuvelSystemRegister &instruction =
        define(units, "DC ZVA", "Data Cache Zero", {1, 3, 7, 4, 1}, {el0Write, dze, tdz}, [&memory = units.memory](std::uint64_t address, bool) {
            return memory.getSlowMemoryAccess()->zeroBlock(address) ? AccessOutcome::Allowed : AccessOutcome::Refused;
        });
    if (units.features.memoryTaggingSupportLevel) {
        const auto fillTags = [&units](const char *name, const char *description, std::uint32_t op2, bool zeroes) {
            define(units, name, description, {1, 3, 7, 4, op2}, {el0Write, dze, tdz}, [&state = units.state, zeroes](std::uint64_t address, bool) {
                return state.fillTagBlock(address, AllocationTags::of(address), zeroes) ? AccessOutcome::Allowed : AccessOutcome::Refused;
            });
        };
        fillTags("DC GVA", "Data Cache Set Allocation Tags", 3, false);
        fillTags("DC GZVA", "Data Cache Set Allocation Tags and Zero Data", 4, true);
    }
    units.registers.addRuvelRegister("DCZID_EL0", "Data Cache Zero ID", SysRegEncoding{3, 3, 0, 0, 7}.key(),
                                     std::make_shared<ZeroIdentification>(accessList(units, {}, el0Read), units.features.zeroBlockSize, instruction));
}

}

void defineSystemInstructions(const RegisterUnits &units)
{
    defineZeroing(units);
    defineTlbMaintenance(units);
    defineAddressTranslation(units);
    defineCacheMaintenance(units);
}

}
