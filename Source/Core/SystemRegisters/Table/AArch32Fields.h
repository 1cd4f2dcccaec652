#pragma once

#include "Core/SystemRegisters/Table/RegisterFields.h"

// The fields that debuggers show of registers that only AArch32 has, or has in another form. Users' scripts know their names and texts,
// also odd ones such as "CLIDR_CTYPE8" for LoUIS: don't correct them.
namespace registerTable {

inline constexpr Field midr32Fields[] = {
    {"REVISION", 0, 4, "Revision"}, {"PART", 4, 12, "Primary Part Number"}, {"ARCH", 16, 4, "Architecture"},
    {"VARIANT", 20, 4, "Variant"}, {"IMP", 24, 8, "Implementor"},
};

inline constexpr Field ctr32Fields[] = {
    {"IminLine", 0, 4, "IminLine"}, {"L1Ip", 14, 2, "L1Ip"}, {"DminLine", 16, 4, "DminLine"},
};

// On cores with a wide cache index, CCSIDR has no room for the number of sets, which is in CCSIDR2.
inline constexpr Guard *hasWideCacheIndex = has<&CoreFeatures::hasWideCacheIndex>;
inline bool hasNarrowCacheIndex(const CoreFeatures &features) { return !features.hasWideCacheIndex; }

inline constexpr Field ccsidr32Fields[] = {
    {"LINESIZE", 0, 3, "Log2 number of words in cache line - 2"},
    {"ASSOCIATIVITY", 3, 10, "Associativity - 1", "", hasNarrowCacheIndex},
    {"ASSOCIATIVITY", 3, 21, "Associativity - 1", "", hasWideCacheIndex},
    {"NUMSETS", 13, 15, "Number of sets - 1", "", hasNarrowCacheIndex},
    {"WA", 28, 1, "Write-allocation", "", hasNarrowCacheIndex},
    {"RA", 29, 1, "Read-allocation", "", hasNarrowCacheIndex},
    {"WB", 30, 1, "Write-back", "", hasNarrowCacheIndex},
    {"WT", 31, 1, "Write-through", "", hasNarrowCacheIndex},
};

inline constexpr Field clidr32Fields[] = {
    {"CTYPE1", 0, 3, "CLIDR_CTYPE1"}, {"CTYPE2", 3, 3, "CLIDR_CTYPE2"}, {"CTYPE3", 6, 3, "CLIDR_CTYPE3"},
    {"CTYPE4", 9, 3, "CLIDR_CTYPE4"}, {"CTYPE5", 12, 3, "CLIDR_CTYPE5"}, {"CTYPE6", 15, 3, "CLIDR_CTYPE6"},
    {"CTYPE7", 18, 3, "CLIDR_CTYPE7"}, {"LoUIS", 21, 3, "CLIDR_CTYPE8"}, {"LoC", 24, 3, "CLIDR_LoC"},
    {"LoU", 27, 3, "CLIDR_LoU"}, {"ICB", 30, 2, "CLIDR_ICB"},
};

inline constexpr Field csselr32Fields[] = {
    {"InD", 0, 1, "CSSELR_InD"}, {"LEVEL", 1, 3, "CSSELR_LEVEL"},
};

inline constexpr Field sctlr32Fields[] = {
    {"M", 0, 1, "MMU enable"}, {"A", 1, 1, "Alignment checking enable"}, {"C", 2, 1, "Cache enable"},
    {"C15BEN", 5, 1, "CP15 barrier enable"}, {"THEE", 6, 1, "Kestrix enable"}, {"ITD", 7, 1, "IT instruction disable"},
    {"SED", 8, 1, "SETEND disable"}, {"I", 12, 1, "Instruction cache enable"}, {"V", 13, 1, "High vector enable"},
    {"WXN", 19, 1, "Writeable implies execute never"}, {"EE", 25, 1, "Exception endianness"},
    {"TRE", 28, 1, "TEX remap enable"}, {"AFE", 29, 1, "Access flag enable"}, {"TE", 30, 1, "Kesto exception enable"},
};

inline constexpr Field cpacr32Fields[] = {
    {"cp0", 0, 2, "CPACR_cp0"}, {"cp1", 2, 2, "CPACR_cp1"}, {"cp2", 4, 2, "CPACR_cp2"}, {"cp3", 6, 2, "CPACR_cp3"}, {"cp4", 8, 2, "CPACR_cp4"},
    {"cp5", 10, 2, "CPACR_cp5"}, {"cp6", 12, 2, "CPACR_cp6"}, {"cp7", 14, 2, "CPACR_cp7"}, {"cp8", 16, 2, "CPACR_cp8"}, {"cp9", 18, 2, "CPACR_cp9"},
    {"cp10", 20, 2, "CPACR_cp10"}, {"cp11", 22, 2, "CPACR_cp11"}, {"cp12", 24, 2, "CPACR_cp12"}, {"cp13", 26, 2, "CPACR_cp13"}, {"D32DIS", 30, 1, "Disable use of D16-D31"},
    {"ASEDIS", 31, 1, "Disable advanced SIMD"},
};

inline constexpr Field nsacrFields[] = {
    {"CP0", 0, 1, "NSACR_CP0"}, {"CP1", 1, 1, "NSACR_CP1"}, {"CP2", 2, 1, "NSACR_CP2"}, {"CP3", 3, 1, "NSACR_CP3"}, {"CP4", 4, 1, "NSACR_CP4"},
    {"CP5", 5, 1, "NSACR_CP5"}, {"CP6", 6, 1, "NSACR_CP6"}, {"CP7", 7, 1, "NSACR_CP7"}, {"CP8", 8, 1, "NSACR_CP8"}, {"CP9", 9, 1, "NSACR_CP9"},
    {"CP10", 10, 1, "NSACR_CP10"}, {"CP11", 11, 1, "NSACR_CP11"}, {"CP12", 12, 1, "NSACR_CP12"}, {"CP13", 13, 1, "NSACR_CP13"},
    {"NSD32DIS", 14, 1, "Disable use of D16-D31 in non-secure state"},
    {"NSASEDIS", 15, 1, "Disable advanced SIMD in non-secure state"},
};

inline constexpr Field scr32Fields[] = {
    {"NS", 0, 1, "SCR_NS"}, {"IRQ", 1, 1, "SCR_IRQ"}, {"FIQ", 2, 1, "SCR_FIQ"}, {"EA", 3, 1, "SCR_EA"}, {"FW", 4, 1, "SCR_FW"},
    {"AW", 5, 1, "SCR_AW"}, {"nET", 6, 1, "SCR_nET"}, {"SCD", 7, 1, "SCR_SCD"}, {"HCE", 8, 1, "SCR_HCE"},
    {"SIF", 9, 1, "SCR_SIF"},
    {"TERR", 15, 1, "SCR_TERR", "", has<&CoreFeatures::rasVersion>},
};

inline constexpr Field sderFields[] = {
    {"SUIDEN", 0, 1, "SDER_SUIDEN"}, {"SUNIDEN", 1, 1, "SDER_SUNIDEN"},
};

inline constexpr Field hcr2Fields[] = {
    {"CD", 0, 1, "Stage2 data cache disable"}, {"ID", 1, 1, "Stage2 instruction cache disable"},
};

inline constexpr Field ttbr0Fields[] = {
    {"IRGN[1]", 0, 1, "TTBR0_IRGN[1]"}, {"S", 1, 1, "TTBR0_S"}, {"RGN", 3, 2, "TTBR0_RGN"}, {"NOS", 5, 1, "TTBR0_NOS"},
    {"IRGN[0]", 6, 1, "TTBR0_IRGN[0]"}, {"TTB0", 7, 25, "TTBR0_TTB0"}, {"CnP", 0, 1, "TTBR0_CnP"},
    {"BADDR", 1, 47, "TTBR0_BADDR"}, {"ASID", 48, 8, "TTBR0_ASID"},
};

inline constexpr Field ttbr1Fields[] = {
    {"IRGN[1]", 0, 1, "TTBR1_IRGN[1]"}, {"S", 1, 1, "TTBR1_S"}, {"RGN", 3, 2, "TTBR1_RGN"}, {"NOS", 5, 1, "TTBR1_NOS"},
    {"IRGN[0]", 6, 1, "TTBR1_IRGN[0]"}, {"TTB1", 7, 25, "TTBR1_TTB1"}, {"CnP", 0, 1, "TTBR1_CnP"},
    {"BADDR", 1, 47, "TTBR1_BADDR"}, {"ASID", 48, 8, "TTBR1_ASID"},
};

inline constexpr Field ttbcrFields[] = {
    {"TTBC", 0, 3, "TTBC"},
};

inline constexpr Field dacrFields[] = {
    {"D0", 0, 2, "DACR_D0"}, {"D1", 2, 2, "DACR_D1"}, {"D2", 4, 2, "DACR_D2"}, {"D3", 6, 2, "DACR_D3"}, {"D4", 8, 2, "DACR_D4"},
    {"D5", 10, 2, "DACR_D5"}, {"D6", 12, 2, "DACR_D6"}, {"D7", 14, 2, "DACR_D7"}, {"D8", 16, 2, "DACR_D8"},
    {"D9", 18, 2, "DACR_D9"}, {"D10", 20, 2, "DACR_D10"}, {"D11", 22, 2, "DACR_D11"}, {"D12", 24, 2, "DACR_D12"},
    {"D13", 26, 2, "DACR_D13"}, {"D14", 28, 2, "DACR_D14"}, {"D15", 30, 2, "DACR_D15"},
};

inline constexpr Field dfsrFields[] = {
    {"FS[0:3]", 0, 4, "Fault Status bits [0:3]"}, {"DOMAIN", 4, 4, "Domain"}, {"FS[4]", 10, 1, "Fault Status bit [4]"},
    {"WnR", 11, 1, "Write not Read"}, {"ExT", 12, 1, "ExT"},
};

inline constexpr Field ifsrFields[] = {
    {"FS[0:3]", 0, 4, "Fault Status bits [3:0]"}, {"FS[4]", 10, 1, "Fault Status bit [4]"}, {"ExT", 12, 1, "ExT"},
};

inline constexpr Field prrrFields[] = {
    {"TR0", 0, 2, "PRRR_TR0"}, {"TR1", 2, 2, "PRRR_TR1"}, {"TR2", 4, 2, "PRRR_TR2"}, {"TR3", 6, 2, "PRRR_TR3"},
    {"TR4", 8, 2, "PRRR_TR4"}, {"TR5", 10, 2, "PRRR_TR5"}, {"TR6", 12, 2, "PRRR_TR6"}, {"TR7", 14, 2, "PRRR_TR7"},
    {"DS0", 16, 1, "PRRR_DS0"}, {"DS1", 17, 1, "PRRR_DS1"}, {"NS0", 18, 1, "PRRR_NS0"}, {"NS1", 19, 1, "PRRR_NS1"},
    {"OS0", 24, 1, "PRRR_OS0"}, {"OS1", 25, 1, "PRRR_OS1"}, {"OS2", 26, 1, "PRRR_OS2"}, {"OS3", 27, 1, "PRRR_OS3"},
    {"OS4", 28, 1, "PRRR_OS4"}, {"OS5", 29, 1, "PRRR_OS5"}, {"OS6", 30, 1, "PRRR_OS6"}, {"OS7", 31, 1, "PRRR_OS7"},
};

inline constexpr Field nmrrFields[] = {
    {"IR0", 0, 2, "NMRR_IR0"}, {"IR1", 2, 2, "NMRR_IR1"}, {"IR2", 4, 2, "NMRR_IR2"}, {"IR3", 6, 2, "NMRR_IR3"},
    {"IR4", 8, 2, "NMRR_IR4"}, {"IR5", 10, 2, "NMRR_IR5"}, {"IR6", 12, 2, "NMRR_IR6"}, {"IR7", 14, 2, "NMRR_IR7"},
    {"OR0", 16, 2, "NMRR_OR0"}, {"OR1", 18, 2, "NMRR_OR1"}, {"OR2", 20, 2, "NMRR_OR2"}, {"OR3", 22, 2, "NMRR_OR3"},
    {"OR4", 24, 2, "NMRR_OR4"}, {"OR5", 26, 2, "NMRR_OR5"}, {"OR6", 28, 2, "NMRR_OR6"}, {"OR7", 30, 2, "NMRR_OR7"},
};

// Of MAIR0 and AMAIR0
inline constexpr Field lowerAttributes[] = {
    {"Attr0", 0, 8, "Attr0"}, {"Attr1", 8, 8, "Attr1"}, {"Attr2", 16, 8, "Attr2"}, {"Attr3", 24, 8, "Attr3"},
};

// Of MAIR1 and AMAIR1
inline constexpr Field upperAttributes[] = {
    {"Attr4", 0, 8, "Attr4"}, {"Attr5", 8, 8, "Attr5"}, {"Attr6", 16, 8, "Attr6"}, {"Attr7", 24, 8, "Attr7"},
};

inline constexpr Field isr32Fields[] = {
    {"FIQ_PENDING", 6, 1, "ISR_FIQ_PENDING"}, {"IRQ_PENDING", 7, 1, "ISR_IRQ_PENDING"}, {"EXT_ABORT", 8, 1, "ISR_ABT_PENDING"},
};

}
