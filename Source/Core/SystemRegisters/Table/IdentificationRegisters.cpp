#include "Core/SystemRegisters/CryptographicIdentification.h"
#include "Core/SystemRegisters/Table/RegisterRow.h"

namespace registerTable {

namespace {

using Id = IdentificationValues;

constexpr Rule *uctTrap = trap<&RuvelAccessControls::sctlrUctEl0Trap>;

constexpr Field midrFields[] = {
    {"REVISION", 0, 4, "Revision"},
    {"PART", 4, 12, "Primary Part Number"},
    {"ARCH", 16, 4, "Architecture"},
    {"VARIANT", 20, 4, "Variant"},
    {"IMP", 24, 8, "Implementor"},
};

constexpr const char *states = "Not Implemented,AArch64 only,AArch64 or AArch32";
constexpr const char *presence = "Implemented,,,,,,,,,,,,,,,Not Implemented";
constexpr const char *support = "Not supported,Supported";

constexpr Field ctrFields[] = {
    {"CTR_EL0_IminLine", 0, 4, "IminLine"},
    {"CTR_EL0_L1Ip", 14, 2, "L1Ip"},
    {"CTR_EL0_DminLine", 16, 4, "DminLine"},
};

constexpr Field pfr0Fields[] = {
    {"EL0", 0, 4, "EL0 Exception handling", states},
    {"EL1", 4, 4, "EL1 Exception handling", states},
    {"EL2", 8, 4, "EL2 Exception handling", states},
    {"EL3", 12, 4, "EL3 Exception handling", states},
    {"FP", 16, 4, "Floating point support", presence},
    {"ASIMD", 20, 4, "Advanced SIMD support", presence},
};

constexpr Field mmfr0Fields[] = {
    {"PAR", 0, 4, "Physical address range", "4GBytes,64GBytes,1TByte,4TBytes,16TBytes,256Tbytes,4PBytes"},
    {"ASIDS", 4, 4, "Number of ASID bits", "8,Reserved,16"},
    {"ENDIAN", 8, 4, "BigEndain configuration supported", "Not Supported,Supported"},
    {"SECURE", 12, 4, "Secure vs Non-secure Memory distinction", support},
};

constexpr Field mmfr1Fields[] = {
    {"VH", 8, 4, "Virtualisation Host Extensions", support},
    {"ETS", 36, 4, "Enhanced Translation Synchronization", support},
    {"nTLBPA", 48, 4, "Non-coherent caches as intermediate caching of translation table walk", support},
};

constexpr Field ccsidrFields[] = {
    {"LINESIZE", 0, 3, "Log2 number of words in cache line - 2"},
    {"ASSOCIATIVITY", 3, 10, "Associativity - 1"},
    {"NUMSETS", 13, 15, "Number of sets - 1"},
    {"WA", 28, 1, "Write-allocation"},
    {"RA", 29, 1, "Read-allocation"},
    {"WB", 30, 1, "Write-back"},
    {"WT", 31, 1, "Write-through"},
};

constexpr Field csselrFields[] = {
    {"InD", 0, 1, "CSSELR_InD"},
    {"LEVEL", 1, 3, "CSSELR_LEVEL"},
    {"TnD", 4, 1, "CSSELR_TnD"},
};

constexpr Field gmidFields[] = {{"BS", 0, 4, "Log2 of the block size in words"}};

bool hasTags(const CoreFeatures &features) { return features.memoryTaggingSupportLevel >= 2; }

std::shared_ptr<RuvelSystemRegister> tagBlockSize(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<RuvelSystemRegisterConst>(std::move(access), units.features.tagBlockSize);
}

std::shared_ptr<RuvelSystemRegister> instructionSets0(SystemRegisterAccessList access, const RegisterUnits &units)
{
    constexpr std::uint64_t aesAndSha = 0xFFF0, sha3Sm3AndSm4 = 0xFFF'0000'0000;
    return std::make_shared<CryptographicIdentification>(std::move(access), units.features, units.identification.aa64isar0, aesAndSha | sha3Sm3AndSm4);
}

constexpr Row rows[] = {
    {"MIDR_EL1", "Main ID", {3, 0, 0, 0, 0}, {el1Read}, unit<&State::readMidr, nullptr>, nullptr, midrFields},
    {"CTR_EL0", "Cache Type", {3, 3, 0, 0, 1}, {el0Read, uctTrap, tid2}, identification<&Id::ctr>, nullptr, ctrFields},
    {"MPIDR_EL1", "Multiprocessor Affinity", {3, 0, 0, 0, 5}, {el1Read}, unit<&State::readMpidr, nullptr>},

    {"ID_AA64PFR0_EL1", "AArch64 Processor Feature Register 0", {3, 0, 0, 4, 0}, {el1Read, tid3}, identification<&Id::aa64pfr0>, nullptr, pfr0Fields},
    {"ID_AA64PFR1_EL1", "AArch64 Processor Feature Register 1", {3, 0, 0, 4, 1}, {el1Read, tid3}, identification<&Id::aa64pfr1>},
    {"ID_AA64DFR0_EL1", "AArch64 Debug Feature Register 0", {3, 0, 0, 5, 0}, {el1Read, tid3}, identification<&Id::aa64dfr0>},
    {"ID_AA64DFR1_EL1", "AArch64 Debug Feature Register 1", {3, 0, 0, 5, 1}, {el1Read, tid3}, constant<0>},
    {"ID_AA64AFR0_EL1", "AArch64 Auxiliary Feature Register 0", {3, 0, 0, 5, 4}, {el1Read, tid3}, identification<&Id::aa64afr0>},
    {"ID_AA64AFR1_EL1", "AArch64 Auxiliary Feature Register 1", {3, 0, 0, 5, 5}, {el1Read, tid3}, constant<0>},
    {"ID_AA64ISAR0_EL1", "AArch64 Instruction Set Feature Register 0", {3, 0, 0, 6, 0}, {el1Read, tid3}, instructionSets0},
    {"ID_AA64ISAR1_EL1", "AArch64 Instruction Set Feature Register 1", {3, 0, 0, 6, 1}, {el1Read, tid3}, identification<&Id::aa64isar1>},
    {"ID_AA64ISAR2_EL1", "AArch64 Instruction Set Feature Register 2", {3, 0, 0, 6, 2}, {el1Read, tid3}, identification<&Id::aa64isar2>},
    {"ID_AA64MMFR0_EL1", "AArch64 Memory Feature Register 0", {3, 0, 0, 7, 0}, {el1Read, tid3}, identification<&Id::aa64mmfr0>, nullptr, mmfr0Fields},
    {"ID_AA64MMFR1_EL1", "AArch64 Memory Feature Register 1", {3, 0, 0, 7, 1}, {el1Read, tid3}, identification<&Id::aa64mmfr1>, nullptr, mmfr1Fields},
    {"ID_AA64MMFR2_EL1", "AArch64 Memory Feature Register 2", {3, 0, 0, 7, 2}, {el1Read, tid3}, identification<&Id::aa64mmfr2>},

    {"CCSIDR_EL1", "Cache Size ID", {3, 1, 0, 0, 0}, {el1Read, tid2, tid4}, unit<&MemoryInterface::readCcsidr, nullptr>, nullptr, ccsidrFields},
    {"CLIDR_EL1", "Cache Level ID", {3, 1, 0, 0, 1}, {el1Read, tid2, tid4}, identification<&Id::clidr>},
    {"GMID_EL1", "Tag Granule ID Register", {3, 1, 0, 0, 4}, {el1Read, tid5}, tagBlockSize, hasTags, gmidFields},
    {"AIDR_EL1", "Auxiliary ID Register", {3, 1, 0, 0, 7}, {el1Read, tid1}, identification<&Id::aidr>},
    {"CSSELR_EL1", "Cache Size Selection", {3, 2, 0, 0, 0}, {el1, tid2, tid4}, unit<&MemoryInterface::readCsselr, &MemoryInterface::setCsselr, 1u>, nullptr, csselrFields},
};

}

constinit const std::span<const Row> identificationRegisters = rows;

}
