/*
 * Lists the registers of EL2 as data: each row joins a name and encoding with access rules, the
 * state or unit behind the register, and the condition under which a core has it. The small
 * functions ahead of the table are such conditions, for cases that need more than one feature or a
 * flag of their own. Nothing is created here; hypervisorRegisters hands the rows to the code that
 * builds the registers. Some names occur in two rows with opposite conditions, so conditions have
 * to be changed in pairs.
 */
#include "Core/SystemRegisters/Table/RegisterFields.h"
#include "Memory/VMSA/TranslationRegisters.h"

namespace registerTable {

namespace {

using Mmu = VMSA;
using Regime = vmsa::TranslationRegisters;

// False if AArch32 is limited to EL0, where max32BitEL is 0: DACR32_EL2, IFSR32_EL2 and
// FPEXC32_EL2 serve AArch32 at EL1 or above.
bool hasAArch32System(const CoreFeatures &features) { return features.max32BitEL >= 1; }
// Below debug level 4, a core with EL2 lacks CONTEXTIDR_EL2, as the other condition in that row is
// for cores without EL2.
bool hasContextIdOfEL2(const CoreFeatures &features) { return features.hasEL2 && features.debug.level >= 4; } // for breakpoints

// Goes together with secureOnly in each row that uses it: SDER32_EL2, VSTTBR_EL2 and VSTCR_EL2.
constexpr Rule *noSecureEL2 = trap<&LevelAccessControls::undefIfNoSecureEl2>;

bool hasRegistersInMemory(const CoreFeatures &features) { return features.hasVncrEL2; }
bool hasExtendedConfiguration(const CoreFeatures &features) { return features.hasHcrxEL2; }

bool hasSecureEL2AndAArch32(const CoreFeatures &features) { return features.hasSecureEL2 && features.max32BitEL >= 1; }
// Keeps TTBR0_EL2 and VTTBR_EL2 off version 8-R cores with EL2. TCR_EL2 and VTCR_EL2 do not use
// this condition.
bool hasEL2WithTables(const CoreFeatures &features) { return features.hasEL2 && !features.isVersion8R; }
// Applies to VSTTBR_EL2 alone; VSTCR_EL2 depends on hasSecureEL2 only.
bool hasSecureEL2WithTables(const CoreFeatures &features) { return features.hasSecureEL2 && !features.isVersion8R; }

// A 2 as the last template argument selects EL2's entry where state is kept per level, as for esr,
// far and vbar. Masks limit what a register holds: ~0xFFF for VNCR_EL2 clears bits 0 to 11, so
// 0x80001234 becomes 0x80001000. Two rows may share an encoding only if their conditions exclude
// each other, as hasEL2 and hasNoEL2 do for VMPIDR_EL2 and VPIDR_EL2. In the rows for hasNoEL2,
// the null setter means that these two cannot be changed.
constexpr Row rows[] = {
    {"VMPIDR_EL2", "Virtualization Multiprocessor ID", {3, 4, 0, 0, 5}, {el2}, keptBits<0xFF41FFFFFF, &State::vmpidr>, hasEL2},
    {"VPIDR_EL2", "Virtualization Processor ID", {3, 4, 0, 0, 0}, {el2}, kept<&State::vpidr>, hasEL2},
    {"SCTLR_EL2", "Control EL2", {3, 4, 1, 0, 0}, {el2}, unit<&State::getSctlr, &State::writeSctlrOfLevel, 2>, zeroWithoutEL2, sctlrEL2Fields},
    {"CPTR_EL2", "Hyp CoPro Trap", {3, 4, 1, 1, 2}, {el2, tcpacEl3}, unit<&State::readCptrEl2, &State::writeCptrEl2>, zeroWithoutEL2},
    {"HCR_EL2", "Hyp Configuration", {3, 4, 1, 1, 0}, {el2}, unit<&State::hcr, &State::writeHcrEl2>, zeroWithoutEL2, hcrFields},
    {"HCRX_EL2", "Hyp Extended Configuration", {3, 4, 1, 2, 2}, {el2, toEL3WhenClear<&State::scr, Scr::HXEn>}, lateBits<lateRegister::Hcrx, &ControlRegisterResets::hcrx, &State::hcrxWritten, false>, hasExtendedConfiguration, hcrxFields},
    {"HSTR_EL2", "Hyp System Trap", {3, 4, 1, 1, 3}, {el2}, keptBits<&ControlRegisterResets::hstr, &State::hstr>, zeroWithoutEL2},
    {"MDCR_EL2", "Hyp Debug Ctrl", {3, 4, 1, 1, 1}, {el2, tdaEl3}, unit<&State::hdcr, &State::writeHDCR>, zeroWithoutEL2},
    {"SDER32_EL2", "Secure Debug Enable Register (EL2)", {3, 4, 1, 3, 1}, {secureOnly, el2, noSecureEL2, tdaEl3}, unit<&State::getSder, &State::writeSder>, hasSecureEL2AndAArch32},
    {"TTBR0_EL2", "Translation table base 0 (EL2)", {3, 4, 2, 0, 0}, {el2}, ofRegime<&Regime::ttbr0, 2>, {hasEL2WithTables, hasNoEL2}},
    {"TTBR1_EL2", "TTBR1_EL2", {3, 4, 2, 0, 1}, {el2}, ofRegime<&Regime::ttbr1, 2>, {hasHost, hasNoEL2ButHost}},
    {"VNCR_EL2", "Virtual nested control register", {3, 4, 2, 2, 0}, {el2}, keptBits<~0xFFFull, &State::vncr>, hasRegistersInMemory},
    {"VTTBR_EL2", "Virtualization translation table base", {3, 4, 2, 1, 0}, {el2}, unit<&Mmu::getVTTBR, &Mmu::setVTTBR>, {hasEL2WithTables, hasNoEL2}, {}, true},
    {"VTCR_EL2", "Virtualization Translation Control", {3, 4, 2, 1, 2}, {el2}, unit<&Mmu::getVTCR, &Mmu::setVTCR>, zeroWithoutEL2},
    {"VSTTBR_EL2", "Secure Virtualization Translation Table Base", {3, 4, 2, 6, 0}, {secureOnly, el2, noSecureEL2}, unit<&Mmu::getVSTTBR, &Mmu::setVSTTBR>, hasSecureEL2WithTables},
    {"VSTCR_EL2", "Secure Virtualization Translation Control", {3, 4, 2, 6, 2}, {secureOnly, el2, noSecureEL2}, unit<&Mmu::getVSTCR, &Mmu::setVSTCR>, hasSecureEL2},
    {"TCR_EL2", "Translation control (EL2)", {3, 4, 2, 0, 2}, {el2}, ofRegime<&Regime::tcr, 2>, zeroWithoutEL2},
    {"AFSR0_EL2", "Auxiliary fault status 0 (EL2)", {3, 4, 5, 1, 0}, {el2}, constant<0>},
    {"AFSR1_EL2", "Auxiliary fault status 1 (EL2)", {3, 4, 5, 1, 1}, {el2}, constant<0>},
    {"ESR_EL2", "Exception syndrome (EL2)", {3, 4, 5, 2, 0}, {el2}, kept<&State::esr, 2>, zeroWithoutEL2},
    {"FAR_EL2", "Fault address (EL2)", {3, 4, 6, 0, 0}, {el2}, kept<&State::far, 2>, zeroWithoutEL2},
    {"HPFAR_EL2", "Hypervisor IPA fault address", {3, 4, 6, 0, 4}, {el2}, keptBits<&ControlRegisterResets::hpfar, &State::hpfar>, zeroWithoutEL2},
    {"MAIR_EL2", "Memory attribute indirection (EL2)", {3, 4, 10, 2, 0}, {el2}, ofRegime<&Regime::mair, 2>, zeroWithoutEL2},
    {"CONTEXTIDR_EL2", "CONTEXTIDR_EL2", {3, 4, 13, 0, 1}, {el2}, unit<&VMSA::readContextId, &VMSA::writeContextId, 2>, {hasContextIdOfEL2, hasNoEL2ButHost}, {}, true},
    {"VBAR_EL2", "Vector base address (EL2)", {3, 4, 12, 0, 0}, {el2}, keptBits<&ControlRegisterResets::vbarEL2, &State::vbar, 2>, zeroWithoutEL2},
    {"TPIDR_EL2", "EL2 software thread ID", {3, 4, 13, 0, 2}, {el2}, kept<&State::tpidr, 2>, zeroWithoutEL2},
    {"AMAIR_EL2", "Auxiliary memory attribute indirection (EL2)", {3, 4, 10, 3, 0}, {el2}, ofRegime<&Regime::amair, 2>, zeroWithoutEL2},
    {"HACR_EL2", "Hyp Auxiliary Control", {3, 4, 1, 1, 7}, {el2}, constant<0>},

    // What AArch32 guests have of their own
    {"DACR32_EL2", "Domain access control", {3, 4, 3, 0, 0}, {el2}, unit<&Mmu::getDACR, &Mmu::setDACR, 1u>, hasAArch32System},
    {"IFSR32_EL2", "Instruction fault status (EL2)", {3, 4, 5, 0, 1}, {el2}, unit<&State::ifsr, &State::writeIfsr, 1u>, hasAArch32System},
    {"FPEXC32_EL2", "Floating-point exception control", {3, 4, 5, 3, 0}, {el2, trap<&LevelAccessControls::cptrEl2TfpTrap>, trap<&LevelAccessControls::cptrEl3TfpTrap>}, unit<&State::fpexc, &State::writeFpexcMasked>, hasAArch32System},
    // On cores without EL2, EL3 reads the core's own identification here.
    {"VMPIDR_EL2", "Virtualization Multiprocessor ID", {3, 4, 0, 0, 5}, {el2}, unit<&State::readMpidr, nullptr>, hasNoEL2},
    {"VPIDR_EL2", "Virtualization Processor ID", {3, 4, 0, 0, 0}, {el2}, unit<&State::readMidr, nullptr>, hasNoEL2},
};

}

// The span takes its length from the array, so a new row needs no other change here. constinit has
// it initialised at compile time, so static initialisers elsewhere can use it in any order.
constinit const std::span<const Row> hypervisorRegisters = rows;

}
