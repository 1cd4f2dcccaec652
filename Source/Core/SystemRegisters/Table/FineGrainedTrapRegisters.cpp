#include "Core/SystemRegisters/Table/RegisterRow.h"

#include <algorithm>
#include <string_view>

namespace registerTable {

namespace {

using Traps = FineGrainedTraps;

enum Accesses { ReadsOnly, WritesOnly, Both };

// Which registers a bit traps: the one of that name, or all whose names begin with a text.
struct RegisterTrap {
    unsigned bit;
    const char *field;
    Accesses accesses;
    std::string_view beginning = {};
};

constexpr RegisterTrap registerTraps[] = {
    {0, "AFSR0_EL1", Both},
    {1, "AFSR1_EL1", Both},
    {2, "AIDR_EL1", ReadsOnly},
    {3, "AMAIR_EL1", Both},
    {4, "APDAKeyHiLo_EL1", Both, "APDAKey"},
    {5, "APDBKeyHiLo_EL1", Both, "APDBKey"},
    {6, "APGAKeyHiLo_EL1", Both, "APGAKey"},
    {7, "APIAKeyHiLo_EL1", Both, "APIAKey"},
    {8, "APIBKeyHiLo_EL1", Both, "APIBKey"},
    {9, "CCSIDR_EL1", ReadsOnly},
    {10, "CLIDR_EL1", ReadsOnly},
    {11, "CONTEXTIDR_EL1", Both},
    {12, "CPACR_EL1", Both},
    {13, "CSSELR_EL1", Both},
    {14, "CTR_EL0", ReadsOnly},
    {15, "DCZID_EL0", ReadsOnly},
    {16, "ESR_EL1", Both},
    {17, "FAR_EL1", Both},
    {18, "ISR_EL1", ReadsOnly},
    {19, "LORC_EL1", Both},
    {20, "LOREA_EL1", Both},
    {21, "LORID_EL1", ReadsOnly},
    {22, "LORN_EL1", Both},
    {23, "LORSA_EL1", Both},
    {24, "MAIR_EL1", Both},
    {25, "MIDR_EL1", ReadsOnly},
    {26, "MPIDR_EL1", ReadsOnly},
    {27, "PAR_EL1", Both},
    {28, "REVIDR_EL1", ReadsOnly},
    {29, "SCTLR_EL1", Both},
    {30, "SCXTNUM_EL1", Both},
    {31, "SCXTNUM_EL0", Both},
    {32, "TCR_EL1", Both},
    {33, "TPIDR_EL1", Both},
    {34, "TPIDRRO_EL0", Both},
    {35, "TPIDR_EL0", Both},
    {36, "TTBR0_EL1", Both},
    {37, "TTBR1_EL1", Both},
    {38, "VBAR_EL1", Both},
    {40, "ERRIDR_EL1", ReadsOnly},
    {41, "ERRSELR_EL1", Both},
    {42, "ERXFR_EL1", ReadsOnly},
    {43, "ERXCTLR_EL1", Both},
    {44, "ERXSTATUS_EL1", Both},
    {45, "ERXMISCn_EL1", Both, "ERXMISC"},
    {49, "ERXADDR_EL1", Both},
};

constexpr RegisterTrap debugTraps[] = {
    {0, "DBGBCRn_EL1", Both, "DBGBCR"},
    {1, "DBGBVRn_EL1", Both, "DBGBVR"},
    {2, "DBGWCRn_EL1", Both, "DBGWCR"},
    {3, "DBGWVRn_EL1", Both, "DBGWVR"},
    {4, "MDSCR_EL1", Both},
    {5, "DBGCLAIM", Both, "DBGCLAIM"},
    {6, "DBGAUTHSTATUS_EL1", ReadsOnly},
    {7, "DBGPRCR_EL1", Both},
    {8, "OSLAR_EL1", WritesOnly},
    {9, "OSLSR_EL1", ReadsOnly},
    {10, "OSECCR_EL1", Both},
    {11, "OSDLR_EL1", Both},
    {12, "PMEVCNTRn_EL0", Both, "PMEVCNTR"},
    {13, "PMEVTYPERn_EL0", Both, "PMEVTYPER"},
    {14, "PMCCFILTR_EL0", Both},
    {15, "PMCCNTR_EL0", Both},
    {16, "PMCNTEN", Both, "PMCNTEN"},
    {17, "PMINTEN", Both, "PMINTEN"},
    {18, "PMOVS", Both, "PMOVS"},
    {19, "PMSELR_EL0", Both},
    {20, "PMSWINC_EL0", WritesOnly},
    {21, "PMCR_EL0", WritesOnly},
    {22, "PMMIR_EL1", ReadsOnly},
    {57, "PMUSERENR_EL0", Both},
    {58, "PMCEIDN_EL0", ReadsOnly, "PMCEID"},
};

constexpr RegisterTrap activityTraps[] = {
    {0, "AMCNTEN0", ReadsOnly, "AMCNTEN"},
    {1, "AMEVCNTR00_EL0", ReadsOnly},
    {2, "AMEVCNTR01_EL0", ReadsOnly},
    {3, "AMEVCNTR02_EL0", ReadsOnly},
    {4, "AMEVCNTR03_EL0", ReadsOnly},
};

constexpr RegisterTrap interruptTraps[] = {
    {39, "ICC_IGRPENn_EL1", Both, "ICC_IGRPEN"},
};

constexpr RegisterTrap acceleratorTraps[] = {
    {50, "nACCDATA_EL1", Both, "ACCDATA_EL1"},
};

// By their bits.
constexpr const char *instructionTraps[] = {
    "IC IALLUIS", "IC IALLU", "IC IVAU", "DC IVAC", "DC ISW", "DC CSW", "DC CISW", "DC CVAU", "DC CVAP", "DC CVADP",
    "DC CIVAC", "DC ZVA", "AT S1E1R", "AT S1E1W", "AT S1E0R", "AT S1E0W", "AT S1E1RP", "AT S1E1WP", "TLBI VMALLE1OS",
    "TLBI VAE1OS", "TLBI ASIDE1OS", "TLBI VAAE1OS", "TLBI VALE1OS", "TLBI VAALE1OS", "TLBI RVAE1OS", "TLBI RVAAE1OS",
    "TLBI RVALE1OS", "TLBI RVAALE1OS", "TLBI VMALLE1IS", "TLBI VAE1IS", "TLBI ASIDE1IS", "TLBI VAAE1IS",
    "TLBI VALE1IS", "TLBI VAALE1IS", "TLBI RVAE1IS", "TLBI RVAAE1IS", "TLBI RVALE1IS", "TLBI RVAALE1IS", "TLBI RVAE1",
    "TLBI RVAAE1", "TLBI RVALE1", "TLBI RVAALE1", "TLBI VMALLE1", "TLBI VAE1", "TLBI ASIDE1", "TLBI VAAE1",
    "TLBI VALE1", "TLBI VAALE1", "CFP RCTX", "DVP RCTX", "CPP RCTX", "ERET", "SVC from EL0", "SVC from EL1",
};

constexpr bool trapsWhenClear(std::string_view field)
{
    return field.starts_with('n');
}

// A field that says whether something is trapped.
void addTrap(RuvelSystemRegister &reg, std::string field, unsigned bit, const std::string &description)
{
    std::ranges::replace(field, ' ', '_');
    const char *const values = trapsWhenClear(field) ? "Trap enabled,Trap disabled" : "Trap disabled,Trap enabled";
    reg.addField({std::move(field), bit, 1, "Trap " + description + " to EL2", values});
}

void guardRegisters(const RegisterUnits &units, std::span<const RegisterTrap> traps, RuvelSystemRegister &readRegister,
                    RuvelSystemRegister &writeRegister, Traps::Register reads, Traps::Register writes)
{
    Traps &unit = *units.state.fineGrainedTraps;
    for (const RegisterTrap &trap : traps) {
        const bool isInverted = trapsWhenClear(trap.field);
        const std::string trapped = trap.field + isInverted;
        if (trap.accesses != WritesOnly) {
            unit.implement(reads, trap.bit, isInverted);
            addTrap(readRegister, trap.field, trap.bit, "read accesses to " + trapped);
        }
        if (trap.accesses != ReadsOnly) {
            unit.implement(writes, trap.bit, isInverted);
            addTrap(writeRegister, trap.field, trap.bit, "write accesses to " + trapped);
        }
        SystemRegisterAccessControl &rule = unit.makeRule(reads, writes, trap.bit);
        units.registers.forEachRuvelRegister([&](std::uint32_t, RuvelSystemRegister &reg) {
            const std::string_view name = reg.getName();
            if (trap.beginning.empty() ? name == trap.field : name.starts_with(trap.beginning))
                reg.addAccessRule(rule);
        });
    }
}

void guardInstructions(const RegisterUnits &units, RuvelSystemRegister &trapRegister)
{
    Traps &unit = *units.state.fineGrainedTraps;
    for (unsigned bit = 0; bit < std::size(instructionTraps); ++bit) {
        unit.implement(Traps::Instructions, bit);
        addTrap(trapRegister, instructionTraps[bit], bit, instructionTraps[bit]);
        SystemRegisterAccessControl &rule = unit.makeRule(Traps::Instructions, Traps::Instructions, bit);
        units.registers.forEachRuvelRegister([&](std::uint32_t, RuvelSystemRegister &reg) {
            if (reg.getName() == instructionTraps[bit])
                reg.addAccessRule(rule);
        });
    }
}

template <Traps::Register reg>
RuvelSystemRegister &defineTraps(const RegisterUnits &units, const char *name, const char *description, SysRegEncoding encoding)
{
    return defineRegister(name, description, encoding, {el2, trap<&RuvelAccessControls::scrFgtEnTrap>},
                          unit<&Traps::get, &Traps::set, reg>, units);
}

}

void defineFineGrainedTraps(const RegisterUnits &units)
{
    if (!units.state.fineGrainedTraps)
        return;
    auto &reads = defineTraps<Traps::Reads>(units, "HFGRTR_EL2", "Hypervisor Fine-grained Read Trap Register", {3, 4, 1, 1, 4});
    auto &writes = defineTraps<Traps::Writes>(units, "HFGWTR_EL2", "Hypervisor Fine-grained Write Trap Register", {3, 4, 1, 1, 5});
    auto &instructions = defineTraps<Traps::Instructions>(units, "HFGITR_EL2", "Hypervisor Fine-grained Instruction Trap Register", {3, 4, 1, 1, 6});
    auto &debugReads = defineTraps<Traps::DebugReads>(units, "HDFGRTR_EL2", "Hypervisor Debug Fine-grained Read Trap Register", {3, 4, 3, 1, 4});
    auto &debugWrites = defineTraps<Traps::DebugWrites>(units, "HDFGWTR_EL2", "Hypervisor Debug Fine-grained Write Trap Register", {3, 4, 3, 1, 5});
    guardRegisters(units, registerTraps, reads, writes, Traps::Reads, Traps::Writes);
    if (units.state.interruptInterface)
        guardRegisters(units, interruptTraps, reads, writes, Traps::Reads, Traps::Writes);
    if (units.features.acceleratorSupportLevel == 3)
        guardRegisters(units, acceleratorTraps, reads, writes, Traps::Reads, Traps::Writes);
    guardRegisters(units, debugTraps, debugReads, debugWrites, Traps::DebugReads, Traps::DebugWrites);
    if (units.state.activityMonitor) {
        auto &activityReads = defineTraps<Traps::ActivityReads>(units, "HAFGRTR_EL2", "Hypervisor Activity Monitors Fine-grained Read Trap Register", {3, 4, 3, 1, 6});
        // Who is trapped can't write these registers anyway.
        guardRegisters(units, activityTraps, activityReads, activityReads, Traps::ActivityReads, Traps::ActivityReads);
    }
    guardInstructions(units, instructions);
}

}
