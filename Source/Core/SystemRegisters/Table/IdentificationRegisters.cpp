/*
 * Describes the registers by which software identifies a core, its features and its caches. Most
 * rows take a fixed value from IdentificationValues or call a getter of the core's state or memory
 * unit. Where that is not enough, a row names a function that builds a register object, such as
 * InstructionSets0 or DebugIdentification, whose reads adjust a stored value to the present state
 * of the core. CSSELR_EL1 is the exception among the rows, as it can be written.
 */
#include "Core/Component/TraceUnitSlot.h"
#include "Core/StateRuvel/Transactions.h"
#include "Core/SystemRegisters/CryptographicIdentification.h"
#include "Core/SystemRegisters/Table/RegisterFields.h"
#include "Features/ControlRegisterBits.h"

namespace registerTable {

namespace {

using Id = IdentificationValues;

// Needed for CTR_EL0, the one register here that EL0 may read.
constexpr Rule *uctTrap = userTrapWhenClear<Sctlr::UCT>;

// The numbers are the lowest bit and the width. A value of 0x410FD034 splits into IMP 0x41,
// VARIANT 0, ARCH 0xF, PART 0xD03 and REVISION 4.
constexpr Field midrFields[] = {
    {"REVISION", 0, 4, "Revision"},
    {"PART", 4, 12, "Primary Part Number"},
    {"ARCH", 16, 4, "Architecture"},
    {"VARIANT", 20, 4, "Variant"},
    {"IMP", 24, 8, "Implementor"},
};

constexpr Field ctrFields[] = {
    {"IminLine", 0, 4, "IminLine"},
    {"L1Ip", 14, 2, "L1Ip"},
    {"DminLine", 16, 4, "DminLine"},
    {"TminLine", 32, 6, "TminLine", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
};

// Level 1 is not enough: the architecture has GMID_EL1 only from FEAT_MTE2 on.
bool hasTags(const CoreFeatures &features) { return features.memoryTaggingSupportLevel >= 2; }

// A row can name a function like this as its source. It receives the access list made from the
// row's rules and has to pass it on to the register, which otherwise would lack them.
std::shared_ptr<RuvelSystemRegister> tagBlockSize(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<ConstantRegister64>(std::move(access), units.features.tagBlockSize);
}

// Firmware can disable transactions, and can announce random numbers that it provides itself by trapping their registers.
class InstructionSets0 final : public CryptographicIdentification {
public:
    using CryptographicIdentification::CryptographicIdentification;

    AccessOutcome read(CoreState &core, std::uint64_t &result, std::uint32_t key) override
    {
        // Bits 24 to 27 form the field for transactions, and bit 60 is the lowest bit of the field
        // for random numbers. With transactions denied and the trap enabled, 0x01211120 reads as
        // 0x1000000000211120.
        constexpr std::uint64_t transactions = 0xFull << 24, randomNumbers = 1ull << 60;
        const CoreStateRuvel &state = *core.asCoreStateRuvel();
        // Has to come first, as it fills in the result that the steps below change.
        const AccessOutcome outcome = CryptographicIdentification::read(core, result, key);
        // Without a transactions object, the identification value stays as it is.
        if (state.transactions && !state.transactions->arePermitted())
            result &= ~transactions;
        // Set even if the core has no such instruction, since the trap lets EL3 answer in its
        // place.
        if (state.features.hasRandomNumberTrap && hasBit(state.scr, Scr::TRNDR))
            result |= randomNumbers;
        return outcome;
    }
};

std::shared_ptr<RuvelSystemRegister> instructionSets0(SystemRegisterAccessList access, const RegisterUnits &units)
{
    // Each algorithm has a field of four bits: AES, SHA1 and SHA2 fill bits 4 to 15, and SHA3, SM3
    // and SM4 fill bits 32 to 43. The combined mask is 0xFFF0000FFF0.
    constexpr std::uint64_t aesAndSha = 0xFFF0, sha3Sm3AndSm4 = 0xFFF'0000'0000;
    return std::make_shared<InstructionSets0>(std::move(access), units.features, units.identification.aa64isar0, aesAndSha | sha3Sm3AndSm4);
}

// Computed at each read, as a plug-in can bring a trace unit later.
class DebugIdentification final : public RuvelSystemRegister {
public:
    DebugIdentification(SystemRegisterAccessList access, std::uint64_t value) : RuvelSystemRegister(std::move(access)), value(value) {}

    AccessOutcome read(CoreState &core, std::uint64_t &result, std::uint32_t) override
    {
        // The lowest bit of the field for the trace unit's version, in bits 4 to 7: 0x10305006
        // reads as 0x10305016 once there are trace registers.
        constexpr std::uint64_t hasTraceRegisters = 1 << 4;
        // Null on a core without a slot; the stored value is then returned unchanged.
        const TraceUnitSlot *const trace = core.find<TraceUnitSlot>();
        result = value | (trace && trace->hasRegisters() ? hasTraceRegisters : 0);
        return AccessOutcome::Allowed;
    }
    // A write that arrives here is dropped without an error.
    AccessOutcome write(CoreState &, std::uint64_t, std::uint32_t) override { return AccessOutcome::Allowed; }

private:
    const std::uint64_t value;
};

std::shared_ptr<RuvelSystemRegister> debugFeatures0(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<DebugIdentification>(std::move(access), units.identification.aa64dfr0);
}

std::shared_ptr<RuvelSystemRegister> cacheSets(SystemRegisterAccessList access, const RegisterUnits &units)
{
    // The upper half of what CCSIDR_EL1's row reads, with the same index 1, so both registers
    // describe the cache that CSSELR_EL1 selects. The register keeps a plain pointer to the memory
    // unit, which therefore has to outlive it. The null at the end means that there is no setter.
    return std::make_shared<UnitRegister64>(
        std::move(access), 32, &units.mmu, [](void *mmu) { return static_cast<VMSA *>(mmu)->readCcsidr(1) >> 32; }, nullptr);
}

// The numbers in fineReadTrap<> and fineTrap<> are those of registerBits in the fine-grained trap
// registers, such as 25 for MIDR_EL1, and must stay in step with them. A nullptr before the fields
// fills the place of the condition.
constexpr Row rows[] = {
    {"MIDR_EL1", "Main ID", {3, 0, 0, 0, 0}, {idTrap, el1Read, fineReadTrap<25>}, unit<&State::readMidr, nullptr>, nullptr, midrFields},
    {"CTR_EL0", "Cache Type", {3, 3, 0, 0, 1}, {el0Read, uctTrap, tid2, fineReadTrap<14>}, identification<&Id::ctr>, nullptr, ctrFields},
    {"MPIDR_EL1", "Multiprocessor Affinity", {3, 0, 0, 0, 5}, {idTrap, el1Read, fineReadTrap<26>}, unit<&State::readMpidr, nullptr>},

    {"ID_AA64PFR0_EL1", "AARCH64 Processor Features 0", {3, 0, 0, 4, 0}, {idTrap, el1Read, tid3}, identification<&Id::aa64pfr0>, nullptr, pfr0Fields},
    {"ID_AA64PFR1_EL1", "AARCH64 Processor Features 1", {3, 0, 0, 4, 1}, {idTrap, el1Read, tid3}, identification<&Id::aa64pfr1>, nullptr, pfr1Fields},
    {"ID_AA64DFR0_EL1", "AARCH64 Debug Features 0", {3, 0, 0, 5, 0}, {idTrap, el1Read, tid3}, debugFeatures0},
    {"ID_AA64DFR1_EL1", "AARCH64 Debug Features 1", {3, 0, 0, 5, 1}, {idTrap, el1Read, tid3}, constant<0>},
    {"ID_AA64AFR0_EL1", "AARCH64 Auxiliary Features 0", {3, 0, 0, 5, 4}, {idTrap, el1Read, tid3}, identification<&Id::aa64afr0>},
    {"ID_AA64AFR1_EL1", "AARCH64 Auxiliary Features 1", {3, 0, 0, 5, 5}, {idTrap, el1Read, tid3}, constant<0>},
    {"ID_AA64ISAR0_EL1", "AArch64 Instruction Set Attribute Register 0", {3, 0, 0, 6, 0}, {idTrap, el1Read, tid3}, instructionSets0},
    {"ID_AA64ISAR1_EL1", "AArch64 Instruction Set Attribute Register 1", {3, 0, 0, 6, 1}, {idTrap, el1Read, tid3}, identification<&Id::aa64isar1>, nullptr, isar1Fields},
    {"ID_AA64ISAR2_EL1", "AArch64 Instruction Set Attribute Register 2", {3, 0, 0, 6, 2}, {idTrap, el1Read, tid3}, identification<&Id::aa64isar2>, nullptr, isar2Fields},
    {"ID_AA64MMFR0_EL1", "AARCH64 Memory Features 0", {3, 0, 0, 7, 0}, {idTrap, el1Read, tid3}, identification<&Id::aa64mmfr0>, nullptr, mmfr0Fields},
    {"ID_AA64MMFR1_EL1", "AARCH64 Memory Features 1", {3, 0, 0, 7, 1}, {idTrap, el1Read, tid3}, identification<&Id::aa64mmfr1>, nullptr, mmfr1Fields},
    {"ID_AA64MMFR2_EL1", "AARCH64 Memory Features 2", {3, 0, 0, 7, 2}, {idTrap, el1Read, tid3}, identification<&Id::aa64mmfr2>, nullptr, mmfr2Fields},

    // Each security state of AArch32 has its own CSSELR. AArch64 uses the Non-secure one, which has index 1.
    {"CCSIDR_EL1", "Cache Size ID", {3, 1, 0, 0, 0}, {idTrap, el1Read, tid2, tid4, fineReadTrap<9>}, unit<&VMSA::readCcsidr, nullptr, 1u>, nullptr, ccsidrFields},
    {"CCSIDR2_EL1", "Cache Size ID Register 2", {3, 1, 0, 0, 2}, {idTrap, el1Read, tid2, tid4}, cacheSets, has<&CoreFeatures::hasSecondCacheSize>, ccsidr2Fields},
    {"CLIDR_EL1", "Cache Level ID", {3, 1, 0, 0, 1}, {idTrap, el1Read, tid2, tid4, fineReadTrap<10>}, identification<&Id::clidr>, nullptr, clidrFields},
    {"GMID_EL1", "Tag Granule ID Register", {3, 1, 0, 0, 4}, {idTrap, el1Read, tid5}, tagBlockSize, hasTags, gmidFields},
    {"AIDR_EL1", "Auxiliary ID", {3, 1, 0, 0, 7}, {idTrap, el1Read, tid1, fineReadTrap<2>}, identification<&Id::aidr>},
    {"CSSELR_EL1", "Cache Size Selection", {3, 2, 0, 0, 0}, {el1, tid2, tid4, fineTrap<13>}, unit<&VMSA::readCsselr, &VMSA::setCsselr, 1u>, nullptr, csselrFields},
};

}

// The array is local to this file, so this span is the way to its rows.
constinit const std::span<const Row> identificationRegisters = rows;

}
