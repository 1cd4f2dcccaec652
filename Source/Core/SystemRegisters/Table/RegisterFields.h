#pragma once

#include "Core/SystemRegisters/Table/RegisterRow.h"

// The fields that debuggers show of identification and control registers. Bits without a row are only shown in the register's whole value.
namespace registerTable {

template <auto field, unsigned level = 1>
bool has(const CoreFeatures &features)
{
    return features.*field >= level;
}

template <ArchitectureVersion version>
bool isFrom(const CoreFeatures &features)
{
    return features.architectureVersion >= version;
}
template <ArchitectureVersion version>
bool isBefore(const CoreFeatures &features)
{
    return !isFrom<version>(features);
}

inline bool hasContextNumbers(const CoreFeatures &features) { return features.hasSoftwareContextNumbers(); }
inline bool hasAuthentication(const CoreFeatures &features) { return features.hasPointerAuthentication || features.hasGenericAuthentication; }

// --- Identification

inline constexpr Field idMmfr3Fields[] = {
    {"PAN", 16, 4, "Privileged Access Never", "Not supported,Supported,Supported and new ATS1CPRP and ATS1CPWP instructions supported", isFrom<ArchitectureVersion::V8_2>},
};

inline constexpr Field idMmfr4Fields[] = {
    {"AC2", 4, 4, "ACTLR2 and HACTLR2", "Not supported,Supported"},
    {"RAS", 0, 4, "RAS: SError interrupt generation due to an external abort on speculative reads", "Not supported,Supported", isFrom<ArchitectureVersion::V8_2>},
    {"XNX", 8, 4, "EL0/EL1 execute control distinction at stage 2", "Not supported,Supported", isFrom<ArchitectureVersion::V8_2>},
    {"CnP", 12, 4, "Common not Private translations", "Not supported,Supported", isFrom<ArchitectureVersion::V8_2>},
    {"HAD", 16, 4, "Hierarchical Attribute Disables", "Not supported,Supported,Supported and hardware allcoation supported", isFrom<ArchitectureVersion::V8_2>},
    {"LSM", 20, 4, "LSMAOE and nTLSMD controls", "Not supported,Supported", isFrom<ArchitectureVersion::V8_2>},
};

inline constexpr Field idMmfr5Fields[] = {
    {"ETS", 0, 4, "Enhanced Translation Synchronization", "Not supported,Supported"},
    {"nTLBPA", 4, 4, "Non-coherent caches as intermediate caching of translation table walk", "Not supported,Supported"},
};

inline constexpr Field pfr0Fields[] = {
    {"EL0", 0, 4, "EL0 Exception handling", "Not Implemented,AArch64 only,AArch64 or AArch32"},
    {"EL1", 4, 4, "EL1 Exception handling", "Not Implemented,AArch64 only,AArch64 or AArch32"},
    {"EL2", 8, 4, "EL2 Exception handling", "Not Implemented,AArch64 only,AArch64 or AArch32"},
    {"EL3", 12, 4, "EL3 Exception handling", "Not Implemented,AArch64 only,AArch64 or AArch32"},
    {"FP", 16, 4, "Floating point support", "Implemented,,,,,,,,,,,,,,,Not Implemented"},
    {"ASIMD", 20, 4, "Advanced SIMD support", "Implemented,,,,,,,,,,,,,,,Not Implemented"},
    {"RAS", 28, 4, "RAS Extension support", "Not Implemented,Version 1,Version 1.1"},
    {"RME", 52, 4, "RME Extension support", "Not Implemented,Implemented", has<&CoreFeatures::hasRealmManagement>},
    {"CSV2", 56, 4, "Speculative Execution",
     "No disclosure on speculative execution,Restriction on speculative execution(SCXTNUM_ELx unsupported),Restriction on speculative execution(SCXTNUM_ELx supported)",
     has<&CoreFeatures::speculationRestrictionLevel>},
    {"CSV3", 60, 4, "Speculative data loaded", "No disclosure on speculative data loaded,Restriction on speculative data loaded", has<&CoreFeatures::restrictsSpeculativeData>},
};

inline constexpr Field pfr1Fields[] = {
    {"SSBS", 4, 4, "Speculative Store Bypassing",
     "No mechanism to control the use of Speculative Store Bypassing,PSTATE.SSBS mechanism to mark regions that are Speculative Store Bypassing Safe",
     has<&CoreFeatures::pstateSsbsType>},
    {"MTE", 8, 4, "Memory Tagging Extension", "Not Implemented,Instructions and registers only implemented,Implemented", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"NMI", 36, 4, "AARCH64 Non-Maskable Interrupt", "Not Implemented,Implemented", has<&CoreFeatures::hasNmi>},
};

inline constexpr Field isar1Fields[] = {
    {"DPB", 0, 4, "DC CVAP, DC CVADP", "Not supported,CVAP Supported, Both CVAP CVADP Supported", isFrom<ArchitectureVersion::V8_2>},
};

inline constexpr Field isar2Fields[] = {
    {"WFxT", 0, 4, "Whether WFET and WFIT are supported", "0: Not supported,1: Reserved,2: Supported and the register number is reported in the ESR_ELx on exceptions", has<&CoreFeatures::hasWfetAndWfit>},
    {"RPRES", 4, 4, "Bits of mantissa for Reciprocal and Reciprocal Square Root estimates when FPCR.AH=1", "8-bits,12-bits", has<&CoreFeatures::hasExtendedRecipEstimate>},
    {"GPA3", 8, 4, "QARMA3 generic code authentication algorithm implemented flag", "Not supported, Supported", has<&CoreFeatures::announcesQarma3>},
    {"APA3", 12, 4, "QARMA3 address authentication algorithm implemented flag", "Not supported,Supported", has<&CoreFeatures::announcesQarma3>},
    {"MOPS", 16, 4, "QORv8.8 memory operation standard instructions implemented flag", "Not supported, Supported", has<&CoreFeatures::mopsOption>},
    {"BC", 20, 4, "Hinted Conditional Branches", "0: Not Supported,1: Supported", has<&CoreFeatures::hasBc>},
    {"PAC_FRAC", 24, 4, "Pointer authentication ConstPacField flag value", "Not supported, Supported", has<&CoreFeatures::hasConstantCodeField>},
};

inline constexpr Field mmfr0Fields[] = {
    {"PAR", 0, 4, "Physical address range", "4GBytes,64GBytes,1TByte,4TBytes,16TBytes,256Tbytes", isBefore<ArchitectureVersion::V8_2>},
    {"PAR", 0, 4, "Physical address range", "4GBytes,64GBytes,1TByte,4TBytes,16TBytes,256Tbytes,4PBytes", isFrom<ArchitectureVersion::V8_2>},
    {"ASIDS", 4, 4, "Number of ASID bits", "8,Reserved,16"},
    {"ENDIAN", 8, 4, "BigEndain configuration supported", "Not Supported,Supported"},
    {"SECURE", 12, 4, "Secure vs Non-secure Memory distinction", "Not supported,Supported"},
    {"FGT", 56, 4, "Fine-grained Virtualization Traps Extension", "Not Implemented,Implemented", has<&CoreFeatures::hasFgt>},
};

inline constexpr Field mmfr1Fields[] = {
    {"VH", 8, 4, "Virtualisation Host Extensions", "Not supported,Supported"},
    {"ETS", 36, 4, "Enhanced Translation Synchronization", "Not supported,Supported"},
    {"XNX", 28, 4, "EL0/EL1 execute control distinction at stage 2", "Not supported,Supported", isFrom<ArchitectureVersion::V8_2>},
    {"PAN", 20, 4, "Privileged Access Never", "Not supported,Supported,Supported and new AT S1E1RP and AT S1E1WP instructions supported", isFrom<ArchitectureVersion::V8_2>},
    {"nTLBPA", 48, 4, "Non-coherent caches as intermediate caching of translation table walk", "Not supported,Supported"},
    {"TIDCP1", 52, 4, "Indicates whether SCTLR_EL1.TIDCP and SCTLR_EL2.TIDCP is implemented in AArch64 state", "Not supported, Supported", has<&CoreFeatures::hasTidcp1>},
};

inline constexpr Field mmfr2Fields[] = {
    {"CnP", 0, 4, "Common not Private translations", "Not supported,Supported"},
    {"UAO", 4, 4, "User Access Override", "Not supported,Supported"},
    {"LSM", 8, 4, "LSMAOE and nTLSMD controls", "Not supported,Supported"},
    {"VA_SIZE", 16, 4, "Supported virtual address size", "48,52"},
    {"NV", 24, 4, "Nested virtualization", "Not Supported,Supported,Supported with registers in memory"},
    {"IDS", 36, 4, "Read accesses to the feature ID space are reported using EC=0x18", "Not Supported,Supported"},
    {"FWB", 40, 4, "Stage2 control of memory types and cacheability", "Not Supported,Supported"},
};

inline constexpr Field ccsidrFields[] = {
    {"LINESIZE", 0, 3, "Log2 number of words in cache line - 2"},
    {"ASSOCIATIVITY", 3, 10, "Associativity - 1"},
    {"NUMSETS", 13, 15, "Number of sets - 1"},
    {"WA", 28, 1, "Write-allocation"},
    {"RA", 29, 1, "Read-allocation"},
    {"WB", 30, 1, "Write-back"},
    {"WT", 31, 1, "Write-through"},
};

inline constexpr Field ccsidr2Fields[] = {
    {"NUMSETS", 0, 24, "Number of sets - 1"},
};

inline constexpr Field clidrFields[] = {
    {"CTYPE1", 0, 3, "CLIDR_CTYPE1"},
    {"CTYPE2", 3, 3, "CLIDR_CTYPE2"},
    {"CTYPE3", 6, 3, "CLIDR_CTYPE3"},
    {"CTYPE4", 9, 3, "CLIDR_CTYPE4"},
    {"CTYPE5", 12, 3, "CLIDR_CTYPE5"},
    {"CTYPE6", 15, 3, "CLIDR_CTYPE6"},
    {"CTYPE7", 18, 3, "CLIDR_CTYPE7"},
    {"CTYPE8", 21, 3, "CLIDR_CTYPE8"},
    {"LoC", 24, 3, "CLIDR_LoC"},
    {"LoU", 27, 3, "CLIDR_LoU"},
    {"ICB", 30, 3, "CLIDR_ICB"},
    {"Ttype1", 33, 2, "Ttype1"},
    {"Ttype2", 35, 2, "Ttype2"},
    {"Ttype3", 37, 2, "Ttype3"},
    {"Ttype4", 39, 2, "Ttype4"},
    {"Ttype5", 41, 2, "Ttype5"},
    {"Ttype6", 43, 2, "Ttype6"},
    {"Ttype7", 45, 2, "Ttype7"},
};

inline constexpr Field gmidFields[] = {
    {"BS", 0, 3, "Block Size"},
};

inline constexpr Field csselrFields[] = {
    {"InD", 0, 1, "CSSELR_InD"},
    {"LEVEL", 1, 3, "CSSELR_LEVEL"},
    {"TnD", 4, 1, "CSSELR_TnD"},
};

inline constexpr Field rgsrFields[] = {
    {"SEED", 8, 16, "Seed"},
    {"TAG", 0, 4, "Tag"},
};

inline constexpr Field gcrFields[] = {
    {"Exclude", 0, 16, "Exclude"},
    {"RRND", 16, 1, "Random tag value generation determinism"},
};

inline constexpr Field tfsrFields[] = {
    {"TF0", 0, 1, "Tag Check fail using TTBR0_ELx occurred"},
    {"TF1", 1, 1, "Tag Check fail using TTBR1_ELx occurred"},
};

// --- Control

inline constexpr Field sctlrEL1Fields[] = {
    {"M", 0, 1, "MMU enable"},
    {"A", 1, 1, "Alignment checking enable"},
    {"C", 2, 1, "Cache enable"},
    {"SA", 3, 1, "Stack alignment check enable"},
    {"SA0", 4, 1, "Stack alignment check enable for EL0"},
    {"C15BEN", 5, 1, "CP15 barrier enable"},
    {"THEE", 6, 1, "Kesto-EE enable"},
    {"ITD", 7, 1, "IT instruction disable"},
    {"SED", 8, 1, "SETEND disable"},
    {"UMA", 9, 1, "User Mask Access enable"},
    {"EnRCTX", 10, 1, "Trap prediction restriction", "", has<&CoreFeatures::hasPredictionRestriction>},
    {"I", 12, 1, "Instruction cache enable"},
    {"DZE", 14, 1, "Data cache zero enable"},
    {"UCT", 15, 1, "User CTR access enable"},
    {"WXN", 19, 1, "Writeable implies execute never"},
    {"TSCXT", 20, 1, "Software context number access control", "", hasContextNumbers},
    {"EOE", 24, 1, "EL0 big endian config"},
    {"EE", 25, 1, "EL1 big endian config"},
    {"UCI", 26, 1, "User cache operation enable"},
    {"MSCEn", 33, 1, "EL0 access control to CPY* & SET* instructions", "", has<&CoreFeatures::mopsOption>},
    {"DSSBS", 44, 1, "Speculative Store Bypass Safe", "", has<&CoreFeatures::pstateSsbsType>},
    {"ATA", 43, 1, "EL1 access control to Allocation Tags", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"ATA0", 42, 1, "EL0 access control to Allocation Tags", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"TCF", 40, 2, "EL1 Loads/Stores tag check failure effect control", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"TCF0", 38, 2, "EL0 Loads/Stores tag check failure effect control", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"ITFSB", 37, 1, "Controls the auto-synchronisaton of Tag Check fails into TFSRE0_EL1 and TFSR_EL1", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"TMT0", 50, 1, "Forces a trivial implementation of TME at EL0", "", has<&CoreFeatures::tmeImplementationType>},
    {"TMT", 51, 1, "Forces a trivial implementation of TME at EL1", "", has<&CoreFeatures::tmeImplementationType>},
    {"TME0", 52, 1, "Controls TSTART trapping from EL0 to EL1", "", has<&CoreFeatures::tmeImplementationType>},
    {"TME", 53, 1, "Controls TSTART trapping from EL1 to EL1", "", has<&CoreFeatures::tmeImplementationType>},
    {"EnASR", 54, 1, "Controls accelerator atomic ST64BV instruction trapping from EL0 to EL1", "", has<&CoreFeatures::acceleratorSupportLevel, 2>},
    {"EnAS0", 55, 1, "Controls accelerator atomic ST64BV0 instruction trapping from EL0 to EL1", "", has<&CoreFeatures::acceleratorSupportLevel, 3>},
    {"EnALS", 56, 1, "Controls accelerator atomic ST64B/LD64B instruction trapping from EL0 to EL1", "", has<&CoreFeatures::acceleratorSupportLevel>},
};

inline constexpr Field sctlrEL2Fields[] = {
    {"M", 0, 1, "MMU enable"},
    {"A", 1, 1, "Alignment checking enable"},
    {"C", 2, 1, "Cache enable"},
    {"SA", 3, 1, "Stack alignment check enable"},
    {"I", 12, 1, "Instruction cache enable"},
    {"WXN", 19, 1, "Writeable implies execute never"},
    {"EE", 25, 1, "big endian config"},
    {"DSSBS", 44, 1, "Speculative Store Bypass Safe", "", has<&CoreFeatures::pstateSsbsType>},
    {"TSCXT", 20, 1, "Software context number access control", "", hasContextNumbers},
    {"MSCEn", 33, 1, "EL0 access control to CPY* & SET* instructions", "", has<&CoreFeatures::mopsOption>},
    {"ATA", 43, 1, "EL2 access control to Allocation Tags", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"ATA0", 42, 1, "EL0 access control to Allocation Tags", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"TCF", 40, 2, "EL2 Loads/Stores tag check failure effect control", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"TCF0", 38, 2, "EL0 Loads/Stores tag check failure effect control", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"ITFSB", 37, 1, "Controls the auto-synchronisaton of Tag Check fails into TFSRE0_EL1, TFSR_EL1 and TFSR_EL2", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"TMT0", 50, 1, "When HCR_EL2.{E2H, TGE} is {1,1}, forces a trivial implementation of TME at EL0", "", has<&CoreFeatures::tmeImplementationType>},
    {"TMT", 51, 1, "Forces a trivial implementation of TME at EL2", "", has<&CoreFeatures::tmeImplementationType>},
    {"TME0", 52, 1, "Controls TSTART trapping from EL0 to EL2", "", has<&CoreFeatures::tmeImplementationType>},
    {"TME", 53, 1, "Controls TSTART trapping from EL2 to EL2", "", has<&CoreFeatures::tmeImplementationType>},
    {"EnASR", 54, 1, "Controls accelerator atomic ST64BV instruction trapping from EL0 to EL2", "", has<&CoreFeatures::acceleratorSupportLevel, 2>},
    {"EnAS0", 55, 1, "Controls accelerator atomic ST64BV0 instruction trapping from EL0 to EL2", "", has<&CoreFeatures::acceleratorSupportLevel, 3>},
    {"EnALS", 56, 1, "Controls accelerator atomic ST64B/LD64B instruction trapping from EL0 to EL2", "", has<&CoreFeatures::acceleratorSupportLevel>},
};

inline constexpr Field sctlrEL3Fields[] = {
    {"M", 0, 1, "MMU enable"},
    {"A", 1, 1, "Alignment checking enable"},
    {"C", 2, 1, "Cache enable"},
    {"SA", 3, 1, "Stack alignment check enable"},
    {"I", 12, 1, "Instruction cache enable"},
    {"WXN", 19, 1, "Writeable implies execute never"},
    {"EE", 25, 1, "big endian config"},
    {"DSSBS", 44, 1, "Speculative Store Bypass Safe", "", has<&CoreFeatures::pstateSsbsType>},
    {"ATA", 43, 1, "EL3 access control to Allocation Tags", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"TCF", 40, 2, "EL3 Loads/Stores tag check failure effect control", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"ITFSB", 37, 1, "Controls the auto-synchronisaton of Tag Check fails into TFSRE0_EL1 and TFSR_ELx", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"TMT", 51, 1, "Forces a trivial implementation of TME at EL3", "", has<&CoreFeatures::tmeImplementationType>},
    {"TME", 53, 1, "Controls TSTART trapping from EL3 to EL3", "", has<&CoreFeatures::tmeImplementationType>},
};

inline constexpr Field hcrFields[] = {
    {"CD", 32, 1, "Stage2 data cache disable"},
    {"ID", 33, 1, "Stage2 instruction cache disable"},
    {"E2H", 34, 1, "Host Virtualisation enable", "", has<&CoreFeatures::hasVirtualizationHostExtensions>},
    {"TERR", 36, 1, "RAS: Trap Error record accesses", "", has<&CoreFeatures::rasVersion>},
    {"TEA", 37, 1, "RAS: Route synchronous external aborts to EL2", "", has<&CoreFeatures::rasVersion>},
    {"APK", 40, 1, "enable pointer authentication registers", "", hasAuthentication},
    {"API", 41, 1, "enable pointer authentication instructions", "", hasAuthentication},
    {"FWB", 46, 1, "Stage2 control of memory types and cacheability", "", has<&CoreFeatures::hasStage2ForcedWriteBack>},
    {"GPF", 48, 1, "Controls the reporting of Granule protection faults at EL0/1/2", "", has<&CoreFeatures::hasRealmManagement>},
    {"ATA", 56, 1, "Access control to Allocation Tags at EL2, EL1 and EL0", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"DCT", 57, 1, "Tagging control of addresses", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"EnSCXT", 53, 1, "Software context number access control", "", hasContextNumbers},
    {"TME", 39, 1, "Enables the AArch64 TSTART, TCOMMIT, TTEST and TCANCEL instructions at EL0 and EL1", "", has<&CoreFeatures::tmeImplementationType>},
};

inline constexpr Field hcrxFields[] = {
    {"EnAS0", 0, 1, "Controls accelerator atomic ST64BV0 instruction trapping from EL1 to EL2"},
    {"EnALS", 1, 1, "Controls accelerator atomic ST64B/LD64B instruction trapping from EL1 to EL2"},
    {"EnASR", 2, 1, "Controls accelerator atomic ST64BV instruction trapping from EL1 to EL2"},
    {"FnXS", 3, 1, "FnXS"},
    {"FGTnXS", 4, 1, "FGTnXS"},
    {"TALLINT", 6, 1, "TALLINT"},
    {"MCE2", 10, 1, "Controls MOPS (CPY* and SET*) exception trapping from EL1 to EL2", "", has<&CoreFeatures::mopsOption>},
    {"MSCEn", 11, 1, "Enables the MOPS (CPY* and SET*) instructions at EL0 and EL1", "", has<&CoreFeatures::mopsOption>},
};

inline constexpr Field scrFields[] = {
    {"APK", 16, 1, "enable pointer authentication registers", "", hasAuthentication},
    {"API", 17, 1, "enable pointer authentication instructions", "", hasAuthentication},
    {"ATA", 26, 1, "Access control to Allocation Tags at all exception levels", "", has<&CoreFeatures::memoryTaggingSupportLevel>},
    {"EnSCXT", 25, 1, "Disable SCXTNUM register access trap to EL3", "", hasContextNumbers},
    {"FGTEn", 27, 1, "Access control for Fine-grained Virtualization Traps control registers", "", has<&CoreFeatures::hasFgt>},
    {"HXEn", 38, 1, "Control EL2 Accesses to HCRX_EL2", "", has<&CoreFeatures::hasHcrxEL2>},
    {"ADEn", 37, 1, "Traps EL1 Direct accesses to ACCDATA_EL1 to EL3; unless it is trapped to EL2 by the HCRX_EL2.ADEn bit", "", has<&CoreFeatures::acceleratorSupportLevel, 3>},
    {"EnAS0", 36, 1, "Controls accelerator atomic ST64BV0 instruction trapping from EL0/EL1/EL2 to EL3", "", has<&CoreFeatures::acceleratorSupportLevel, 3>},
    {"TME", 34, 1, "Enables the AArch64 TSTART, TCOMMIT, TTEST and TCANCEL instructions at EL0, EL1 and EL2", "", has<&CoreFeatures::tmeImplementationType>},
    {"NSE", 62, 1, "Selects the security state of EL2 and lower Exception levels", "", has<&CoreFeatures::hasRealmManagement>},
    {"GPF", 48, 1, "Controls the reporting of Granule protection faults at EL0/1/2", "", has<&CoreFeatures::hasRealmManagement>},
    {"ECVEn", 28, 1, "Access control to Enhanced counter virtualization registers", "", has<&CoreFeatures::enhancedCounterVirtualizationLevel>},
    {"TRNDR", 40, 1, "Controls the trapping of RNDR and RNDRRS registers", "", has<&CoreFeatures::hasRandomNumberTrap>},
};

}
