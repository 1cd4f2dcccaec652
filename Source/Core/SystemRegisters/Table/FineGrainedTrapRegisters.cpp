/*
 * Defines the EL2 registers that hold fine-grained trap bits and describes those bits to
 * debuggers. Tables of bits feed addFields(), which skips a bit unless isAlwaysShown() or the
 * core's FineGrainedTraps accepts it, and turns the rest into named fields.
 * defineFineGrainedTraps() creates the registers through defineTraps(), and with EL2 present their
 * reads and writes go to that same FineGrainedTraps. showTraceTraps() adds the trace bits to the
 * two debug registers afterwards, so it needs them to be defined already.
 */
#include "Core/SystemRegisters/Table/RegisterRow.h"

#include <algorithm>

namespace registerTable {

namespace {

using Traps = FineGrainedTraps;

// A trap bit with its name for debuggers, and the register or instruction that it traps. Some bits trap while they are clear:
// debuggers show their names with an "n" in front.
struct Bit {
    // Position in the trap register, and also the number by which FineGrainedTraps is asked about
    // the bit.
    unsigned number;
    // Becomes the field's name once spaces are underscores: "DC ZVA" turns into DC_ZVA.
    const char *name;
    // A text given here is used as it stands, so it has to say "to EL2" itself where that is
    // wanted. Bit 55 of instructionBits yields just "Trap BRB INJ".
    const char *trapped = nullptr; // null: the name and " to EL2"
    // The default can copy trapped because members are initialised in the order of their
    // declaration. Only bit 61 of debugBits has a separate text, which leaves out the numbered
    // BRBINF, BRBSRC and BRBTGT registers for writes.
    const char *trappedWrites = trapped;
};

// Serves both HFGRTR_EL2 and HFGWTR_EL2, so it also lists read-only registers such as MIDR_EL1.
// For writes, addFields() drops those unless the core implements the bit.
constexpr Bit registerBits[] = {
    {0, "AFSR0_EL1"}, {1, "AFSR1_EL1"}, {2, "AIDR_EL1"}, {3, "AMAIR_EL1"}, {4, "APDAKeyHiLo_EL1", "APDAKeyHi/Lo_EL1 to EL2"},
    {5, "APDBKeyHiLo_EL1", "APDBKeyHi/Lo_EL1 to EL2"}, {6, "APGAKeyHiLo_EL1", "APGAKeyHi/Lo_EL1 to EL2"}, {7, "APIAKeyHiLo_EL1", "APIAKeyHi/Lo_EL1 to EL2"}, {8, "APIBKeyHiLo_EL1", "APIBKeyHi/Lo_EL1 to EL2"}, {9, "CCSIDR_EL1"},
    {10, "CLIDR_EL1"}, {11, "CONTEXTIDR_EL1"}, {12, "CPACR_EL1"}, {13, "CSSELR_EL1"}, {14, "CTR_EL0"},
    {15, "DCZID_EL0"}, {16, "ESR_EL1"}, {17, "FAR_EL1"}, {18, "ISR_EL1"}, {19, "LORC_EL1"}, {20, "LOREA_EL1"},
    {21, "LORID_EL1"}, {22, "LORN_EL1"}, {23, "LORSA_EL1"}, {24, "MAIR_EL1"}, {25, "MIDR_EL1"}, {26, "MPIDR_EL1"},
    {27, "PAR_EL1"}, {28, "REVIDR_EL1"}, {29, "SCTLR_EL1"}, {30, "SCXTNUM_EL1"}, {31, "SCXTNUM_EL0"}, {32, "TCR_EL1"},
    {33, "TPIDR_EL1"}, {34, "TPIDRRO_EL0"}, {35, "TPIDR_EL0"}, {36, "TTBR0_EL1"}, {37, "TTBR1_EL1"}, {38, "VBAR_EL1"},
    {39, "ICC_IGRPENn_EL1", "ICC_IGRPEN<n>_EL1 to EL2"}, {40, "ERRIDR_EL1"}, {41, "ERRSELR_EL1"}, {42, "ERXFR_EL1"}, {43, "ERXCTLR_EL1"},
    {44, "ERXSTATUS_EL1"}, {45, "ERXMISCn_EL1", "ERXMISC<n>_EL1 to EL2"}, {46, "ERXPFGF_EL1"}, {47, "ERXPFGCTL_EL1"},
    {48, "ERXPFGCDN_EL1"}, {49, "ERXADDR_EL1"}, {50, "ACCDATA_EL1"},
};

// Debuggers show no field for bit 54, which traps DC CVAC.
constexpr Bit instructionBits[] = {
    {0, "IC IALLUIS"}, {1, "IC IALLU"}, {2, "IC IVAU"}, {3, "DC IVAC"}, {4, "DC ISW"}, {5, "DC CSW"}, {6, "DC CISW"},
    {7, "DC CVAU"}, {8, "DC CVAP"}, {9, "DC CVADP"}, {10, "DC CIVAC"}, {11, "DC ZVA"}, {12, "AT S1E1R"},
    {13, "AT S1E1W"}, {14, "AT S1E0R"}, {15, "AT S1E0W"}, {16, "AT S1E1RP"}, {17, "AT S1E1WP"},
    {18, "TLBI VMALLE1OS"}, {19, "TLBI VAE1OS"}, {20, "TLBI ASIDE1OS"}, {21, "TLBI VAAE1OS"}, {22, "TLBI VALE1OS"},
    {23, "TLBI VAALE1OS"}, {24, "TLBI RVAE1OS"}, {25, "TLBI RVAAE1OS"}, {26, "TLBI RVALE1OS"}, {27, "TLBI RVAALE1OS"},
    {28, "TLBI VMALLE1IS"}, {29, "TLBI VAE1IS"}, {30, "TLBI ASIDE1IS"}, {31, "TLBI VAAE1IS"}, {32, "TLBI VALE1IS"},
    {33, "TLBI VAALE1IS"}, {34, "TLBI RVAE1IS"}, {35, "TLBI RVAAE1IS"}, {36, "TLBI RVALE1IS"}, {37, "TLBI RVAALE1IS"},
    {38, "TLBI RVAE1"}, {39, "TLBI RVAAE1"}, {40, "TLBI RVALE1"}, {41, "TLBI RVAALE1"}, {42, "TLBI VMALLE1"},
    {43, "TLBI VAE1"}, {44, "TLBI ASIDE1"}, {45, "TLBI VAAE1"}, {46, "TLBI VALE1"}, {47, "TLBI VAALE1"},
    {48, "CFP RCTX"}, {49, "DVP RCTX"}, {50, "CPP RCTX"}, {51, "ERET", "ERET/ERETAA/ERETAB to EL2"}, {52, "SVC from EL0"}, {53, "SVC from EL1"},
    {55, "BRBINJ", "BRB INJ"}, {56, "BRBIALL", "BRB IALL"},
};

// Scripts for debuggers may rely on the texts, so the misspelt PVMOSCLR_EL0 and PVMOSSET_EL0 stay.
constexpr Bit debugBits[] = {
    {0, "DBGBCRn_EL1", "DBGBCR<0-15>_EL1 to EL2"}, {1, "DBGBVRn_EL1", "DBGBVR<0-15>_EL1 to EL2"}, {2, "DBGWCRn_EL1", "DBGWCR<0-15>_EL1 to EL2"}, {3, "DBGWVRn_EL1", "DBGWVR<0-15>_EL1 to EL2"}, {4, "MDSCR_EL1"}, {5, "DBGCLAIM", "DBGCLAIMCLR_EL1 and DBGCLAIMSET_EL1 to EL2"},
    {6, "DBGAUTHSTATUS_EL1"}, {7, "DBGPRCR_EL1"}, {8, "OSLAR_EL1"}, {9, "OSLSR_EL1"}, {10, "OSECCR_EL1"},
    {11, "OSDLR_EL1"}, {12, "PMEVCNTRn_EL0"}, {13, "PMEVTYPERn_EL0", "PMEVTYPER<0-30>_EL0 and PMXEVTYPER_EL0 to EL2"}, {14, "PMCCFILTR_EL0"}, {15, "PMCCNTR_EL0"},
    {16, "PMCNTEN", "PMCNTENCLR_EL1 and PMCNTENSET_EL1 to EL2"}, {17, "PMINTEN", "PMINTENCLR_EL1 and PMINTENSET_EL1 to EL2"}, {18, "PMOVS", "PVMOSCLR_EL0 and PVMOSSET_EL0 to EL2"}, {19, "PMSELR_EL0"}, {20, "PMSWINC_EL0"}, {21, "PMCR_EL0"},
    {22, "PMMIR_EL1"}, {23, "PMBLIMITR_EL1"}, {24, "PMBPTR_EL1"}, {25, "PMBSR_EL1"}, {26, "PMSCR_EL1"}, {27, "PMSEVFR_EL1"},
    {28, "PMSFCR_EL1"}, {29, "PMSICR_EL1"}, {30, "PMSIDR_EL1"}, {31, "PMSIRR_EL1"}, {32, "PMSLATFR_EL1"}, {49, "TRFCR_EL1"},
    {50, "TRBBASER_EL1"}, {51, "TRBIDR_EL1"}, {52, "TRBLIMITR_EL1"}, {53, "TRBMAR_EL1"}, {54, "TRBPTR_EL1"}, {55, "TRBSR_EL1"},
    {56, "TRBTRG_EL1"}, {57, "PMUSERENR_EL0"}, {58, "PMCEIDn_EL0"}, {59, "BRBIDR", "BRBIDR0_EL1"}, {60, "BRBCTL", "BRBCR_EL1 and BRBFCR_EL1"},
    {61, "BRBDATA", "BRBINF<n>_EL1, BRBINFINJ_EL1, BRBSRC<n>_EL1, BRBSRCINJ_EL1, BRBTGT<n>_EL1, BRBTGTINJ_EL1 and BRBTS_EL1",
     "BRBINFINJ_EL1, BRBSRCINJ_EL1, BRBTGTINJ_EL1 and BRBTS_EL1"},
    {62, "PMSNEVFR_EL1"}, {63, "PMBIDR_EL1"},
};

// The bits for registers of trace units
constexpr Bit traceBits[] = {
    {33, "TRC", "multiple Trace registers to EL2"}, {34, "TRCAUTHSTATUS"}, {35, "TRCAUXCTLR"}, {36, "TRCCLAIM"}, {37, "TRCCNTVRn"},
    {40, "TRCIDRn", "TRCIDR<0-13> to EL2"}, {41, "TRCIMSPECn", "TRCIMSPEC<0-7> to EL2"}, {42, "TRCOSLAR"}, {43, "TRCOSLSR"}, {44, "TRCPRGCTLR"},
    {45, "TRCSEQSTR"}, {46, "TRCSSCSRn", "TRCSSCSR<0-7> to EL2"}, {47, "TRCSTATR"}, {48, "TRCVICTLR"},
};

// From bit 18 on, counters and their type registers alternate: AMEVCNTR1<n> has bit 18 + 2n and
// AMEVTYPER1<n> has bit 19 + 2n, so n = 15 gives 48 and 49.
constexpr Bit activityBits[] = {
    {0, "AMCNTEN0", "AMCNTENCLR0_EL0 and AMCNTENSET0_EL0 to EL2"}, {1, "AMEVCNTR00_EL0"}, {2, "AMEVCNTR01_EL0"}, {3, "AMEVCNTR02_EL0"}, {4, "AMEVCNTR03_EL0"},
    {17, "AMCNTEN1", "AMCNTENCLR1_EL0 and AMCNTENSET1_EL0 to EL2"},
    {18, "AMEVCNTR10_EL0"}, {19, "AMEVTYPER10_EL0"}, {20, "AMEVCNTR11_EL0"}, {21, "AMEVTYPER11_EL0"}, {22, "AMEVCNTR12_EL0"}, {23, "AMEVTYPER12_EL0"},
    {24, "AMEVCNTR13_EL0"}, {25, "AMEVTYPER13_EL0"}, {26, "AMEVCNTR14_EL0"}, {27, "AMEVTYPER14_EL0"}, {28, "AMEVCNTR15_EL0"}, {29, "AMEVTYPER15_EL0"},
    {30, "AMEVCNTR16_EL0"}, {31, "AMEVTYPER16_EL0"}, {32, "AMEVCNTR17_EL0"}, {33, "AMEVTYPER17_EL0"}, {34, "AMEVCNTR18_EL0"}, {35, "AMEVTYPER18_EL0"},
    {36, "AMEVCNTR19_EL0"}, {37, "AMEVTYPER19_EL0"}, {38, "AMEVCNTR110_EL0"}, {39, "AMEVTYPER110_EL0"}, {40, "AMEVCNTR111_EL0"}, {41, "AMEVTYPER111_EL0"},
    {42, "AMEVCNTR112_EL0"}, {43, "AMEVTYPER112_EL0"}, {44, "AMEVCNTR113_EL0"}, {45, "AMEVTYPER113_EL0"}, {46, "AMEVCNTR114_EL0"}, {47, "AMEVTYPER114_EL0"},
    {48, "AMEVCNTR115_EL0"}, {49, "AMEVTYPER115_EL0"},
};

// In HFGRTR_EL2 and HFGWTR_EL2, debuggers also see the trap bits of registers that the core lacks, except those for writes of read-only
// registers. In the other trap registers, that only holds for AMCNTEN1 in HAFGRTR_EL2 and
// TRCIDRn in HDFGWTR_EL2.
constexpr bool isAlwaysShown(Traps::Register reg, unsigned number)
{
    // The set bits are numbers from registerBits: 2, 9, 10, 14, 15, 18, 21, 25, 26, 28, 40, 42 and
    // 46. CLIDR_EL1 has number 10, whose bit is set, so HFGWTR_EL2 does not always show it;
    // ESR_EL1 has 16, whose bit is clear, so it is shown. A read-only register that is added to
    // registerBits needs its bit here too.
    constexpr std::uint64_t readOnly = 0x45001624c604; // AIDR_EL1, CCSIDR_EL1 and so on
    // 17 is AMCNTEN1 in activityBits. 40 is TRCIDRn in traceBits and missing from debugBits, so
    // that case matters only once showTraceTraps() runs.
    constexpr unsigned auxiliaryCounters = 17, traceIdentification = 40;
    return reg == Traps::Reads || (reg == Traps::Writes && !(readOnly >> number & 1)) || (reg == Traps::ActivityReads && number == auxiliaryCounters)
           || (reg == Traps::DebugWrites && number == traceIdentification);
}

// The text in trapped starts each description, before the register's name. It is empty for
// instructions, which are neither read nor written.
template <Traps::Register reg>
void addFields(RuvelSystemRegister &trapRegister, const Traps &unit, std::span<const Bit> bits, const std::string &trapped)
{
    for (const Bit &bit : bits) {
        if (!isAlwaysShown(reg, bit.number) && !unit.isImplemented(reg, bit.number))
            continue;
        const bool whenClear = unit.trapsWhenClear(reg, bit.number);
        // A copy, as the description below still needs the name with its spaces.
        std::string field = bit.name;
        std::ranges::replace(field, ' ', '_');
        const char *const meant = reg == Traps::Writes || reg == Traps::DebugWrites ? bit.trappedWrites : bit.trapped;
        // The first text belongs to the value 0 and the second to 1, hence the swap for bits that
        // trap while they are clear. For bit 16 of registerBits in HFGRTR_EL2, the description
        // becomes "Trap read accesses to ESR_EL1 to EL2".
        trapRegister.addField({whenClear ? "n" + field : field, bit.number, 1, "Trap " + trapped + (meant ? meant : bit.name + std::string(" to EL2")),
                               whenClear ? "Trap enabled,Trap disabled" : "Trap disabled,Trap enabled"});
    }
}

// The template argument selects what get() and set() reach as well as the filter and texts of the
// fields, so each caller has to pass the name, encoding and bits that belong to it.
template <Traps::Register reg>
void defineTraps(const RegisterUnits &units, const char *name, const char *description, SysRegEncoding encoding, std::span<const Bit> bits,
                 const std::string &trapped)
{
    if (!units.features.hasEL2) { // EL3 can access the registers even without EL2
        // This path does not touch units.state.fineGrainedTraps and adds no fields.
        defineRegister(name, description, encoding, {el2}, constant<0>, units);
        return;
    }
    // While FGTEn in SCR_EL3 is clear, accesses from EL2 trap to EL3.
    RuvelSystemRegister &trapRegister = defineRegister(name, description, encoding, {el2, toEL3WhenClear<&State::scr, Scr::FGTEn>},
                                                       registerTable::unit<&Traps::get, &Traps::set, reg>, units);
    // A core with both hasFgt and hasEL2 must have its FineGrainedTraps before its registers are
    // defined, since the pointer is dereferenced here.
    addFields<reg>(trapRegister, *units.state.fineGrainedTraps, bits, trapped);
}

// The trailing spaces matter, because addFields() appends the register's name directly.
constexpr const char *reads = "read accesses to ", *writes = "write accesses to ";
// Named, unlike the other encodings, because showTraceTraps() finds the two registers again by
// these keys.
constexpr SysRegEncoding debugReadTraps{3, 4, 3, 1, 4}, debugWriteTraps{3, 4, 3, 1, 5};

}

void defineFineGrainedTraps(const RegisterUnits &units)
{
    if (!units.features.hasFgt)
        return;
    defineTraps<Traps::Reads>(units, "HFGRTR_EL2", "Hypervisor Fine-grained Read Trap Register", {3, 4, 1, 1, 4}, registerBits, reads);
    defineTraps<Traps::Writes>(units, "HFGWTR_EL2", "Hypervisor Fine-grained Write Trap Register", {3, 4, 1, 1, 5}, registerBits, writes);
    defineTraps<Traps::Instructions>(units, "HFGITR_EL2", "Hypervisor Fine-grained Instruction Trap Register", {3, 4, 1, 1, 6}, instructionBits, "");
    defineTraps<Traps::DebugReads>(units, "HDFGRTR_EL2", "Hypervisor Debug Fine-grained Read Trap Register", debugReadTraps, debugBits, reads);
    defineTraps<Traps::DebugWrites>(units, "HDFGWTR_EL2", "Hypervisor Debug Fine-grained Write Trap Register", debugWriteTraps, debugBits, writes);
    // The other trap registers become the constant 0 on a core without EL2, whereas this one is
    // not defined there at all.
    if (units.features.hasEL2 && units.features.hasActivityMonitors && units.features.activityMonitors.hasRegisters)
        defineTraps<Traps::ActivityReads>(units, "HAFGRTR_EL2", "Hypervisor Activity Monitors Fine-grained Read Trap Register", {3, 4, 3, 1, 6}, activityBits, reads);
}

}

// Call this after defineFineGrainedTraps(), on a core with hasFgt: the results of both lookups are
// dereferenced at once. isImplemented() is asked during this call, not when the registers were
// defined. A second call would pass the same fields to addField() again.
void showTraceTraps(SysCoproc &registers, const FineGrainedTraps &traps)
{
    using namespace registerTable;
    addFields<Traps::DebugReads>(*registers.findRuvelRegister(debugReadTraps.key()), traps, traceBits, reads);
    addFields<Traps::DebugWrites>(*registers.findRuvelRegister(debugWriteTraps.key()), traps, traceBits, writes);
}
