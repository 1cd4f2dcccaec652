#include "Core/Component/Core.h"
#include "Core/Component/PointerAuthentication.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Guest/LeveledProgram.h"
#include "Registry/Product.h"
#include "With.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

// Software believes the identification registers: what they announce must work, and what works should be announced.

namespace {

enum Register : unsigned { PFR0, PFR1, DFR0, ISAR0, ISAR1, ISAR2, MMFR0, MMFR1, MMFR2, PMSIDR, Count };
constexpr SysRegEncoding identification[Count] = {
    {3, 0, 0, 4, 0}, {3, 0, 0, 4, 1}, {3, 0, 0, 5, 0}, {3, 0, 0, 6, 0}, {3, 0, 0, 6, 1}, {3, 0, 0, 6, 2}, {3, 0, 0, 7, 0}, {3, 0, 0, 7, 1}, {3, 0, 0, 7, 2}, {3, 0, 9, 9, 7},
};

struct Feature {
    const char *name;
    std::uint32_t instruction; // UNDEFINED without it
    Register reg;
    unsigned lsb, least;       // the field and the lowest value that announce it
    unsigned none = 0;         // the field's value where there is nothing
};

// x1 is the address of memory, x2 is zero.
constexpr Feature features[] = {
    {"half precision", 0x1EE02800, PFR0, 16, 1, 15},
    {"AESE", 0x4E284800, ISAR0, 4, 1},
    {"SHA1H", 0x5E280800, ISAR0, 8, 1},
    {"SHA256SU0", 0x5E282800, ISAR0, 12, 1},
    {"SHA512SU0", 0xCEC08000, ISAR0, 12, 2},
    {"EOR3", 0xCE000000, ISAR0, 32, 1},
    {"SM3SS1", 0xCE400000, ISAR0, 36, 1},
    {"SM4E", 0xCEC08400, ISAR0, 40, 1},
    {"CRC32B", 0x1AC04000, ISAR0, 16, 1},
    {"LDADD", 0xB8200020, ISAR0, 20, 2},
    {"TSTART", 0xD5233060, ISAR0, 24, 1},
    {"SQRDMLAH", 0x2E408400, ISAR0, 28, 1},
    {"SDOT", 0x0E809400, ISAR0, 44, 1},
    {"FMLAL", 0x0E20EC00, ISAR0, 48, 1},
    {"CFINV", 0xD500401F, ISAR0, 52, 1},
    {"AXFLAG", 0xD500405F, ISAR0, 52, 2},
    {"TLBI VMALLE1OS", 0xD508811F, ISAR0, 56, 1},
    {"TLBI RVAE1", 0xD5088621, ISAR0, 56, 2},
    {"RNDR", 0xD53B2400, ISAR0, 60, 1},
    {"DC CVAP", 0xD50B7C21, ISAR1, 0, 1},
    {"DC CVADP", 0xD50B7D21, ISAR1, 0, 2},
    {"PACIA", 0xDAC10000, ISAR1, 8, 1},
    {"FJCVTZS", 0x1E7E0000, ISAR1, 12, 1},
    {"FCADD", 0x2E80E400, ISAR1, 16, 1},
    {"LDAPR", 0xB8BFC020, ISAR1, 20, 1},
    {"LDAPUR", 0x99400020, ISAR1, 20, 2},
    {"PACGA", 0x9AC03000, ISAR1, 28, 1},
    {"FRINT32Z", 0x1E284000, ISAR1, 32, 1},
    {"SB", 0xD50330FF, ISAR1, 36, 1},
    {"CFP RCTX", 0xD50B7380, ISAR1, 40, 1},
    {"BFCVT", 0x1E634000, ISAR1, 44, 1},
    {"SMMLA", 0x4E80A400, ISAR1, 52, 1},
    {"TLBInXS VMALLE1", 0xD508971F, ISAR1, 56, 1},
    {"LD64B", 0xF83FD024, ISAR1, 60, 1},
    {"ST64BV", 0xF823B024, ISAR1, 60, 2},
    {"ACCDATA_EL1", 0xD538D0A0, ISAR1, 60, 3},
    {"WFET", 0xD503101F, ISAR2, 0, 2},
    {"SETP", 0x19C30441, ISAR2, 16, 1},
    {"BC.EQ", 0x54000030, ISAR2, 20, 1},
    {"ICC_SRE_EL3", 0xD53ECCA0, PFR0, 24, 1},
    {"ERRIDR_EL1", 0xD5385300, PFR0, 28, 1},
    {"VSTTBR_EL2", 0xD53C2600, PFR0, 36, 1},
    {"MPAM0_EL1", 0xD538A520, PFR0, 40, 1},
    {"AMCR_EL0", 0xD53BD200, PFR0, 44, 1},
    {"DIT", 0xD503405F, PFR0, 48, 1},
    {"SSBS", 0xD503403F, PFR1, 4, 2},
    {"IRG", 0x9ADF1000, PFR1, 8, 1},
    {"GMID_EL1", 0xD5390080, PFR1, 8, 2},
    {"ALLINT", 0xD5384300, PFR1, 36, 1},
    {"PMCR_EL0", 0xD53B9C00, DFR0, 8, 1},
    {"PMSCR_EL1", 0xD5389900, DFR0, 32, 1},
    {"TRFCR_EL1", 0xD5381220, DFR0, 40, 1},
    {"TRBIDR_EL1", 0xD5389BE0, DFR0, 44, 1},
    {"HFGRTR_EL2", 0xD53C1180, MMFR0, 56, 1},
    {"CNTPCTSS_EL0", 0xD53BE0A0, MMFR0, 60, 1},
    {"CNTPOFF_EL2", 0xD53CE0C0, MMFR0, 60, 2},
    {"CONTEXTIDR_EL2", 0xD53CD020, MMFR1, 8, 1},
    {"LORID_EL1", 0xD538A4E0, MMFR1, 16, 1},
    {"PAN", 0xD500409F, MMFR1, 20, 1},
    {"AT S1E1RP", 0xD5087901, MMFR1, 20, 2},
    {"HCRX_EL2", 0xD53C1240, MMFR1, 40, 1},
    {"UAO", 0xD500407F, MMFR2, 4, 1},
    {"CCSIDR2_EL1", 0xD5390040, MMFR2, 20, 1},
    {"VNCR_EL2", 0xD53C2200, MMFR2, 24, 2},
    {"PMSNEVFR_EL1", 0xD5389920, PMSIDR, 4, 1 << 2}, // filters for samples, by a bit each
    {"PMSDSFR_EL1", 0xD5389A80, PMSIDR, 4, 1 << 3},
};

constexpr std::uint64_t results = 0x10000, memory = 0x20000;
constexpr std::uint64_t undefined = 1 + 0, trapped = 1 + 0x18; // the latter for identification registers that aren't there

// Stores the identification registers, and after them for each feature what became of its instruction: one more than the
// class of the exception, or 0.
GuestProgram probe()
{
    constexpr SysRegEncoding esrEL3{3, 6, 5, 2, 0};
    constexpr std::uint64_t vectors = 0x8000;
    GuestProgram program;
    program.at(vectors + 0x200);
    program.mrs(21, esrEL3);
    program.extract(21, 21, 26, 6);
    program.addConstant(20, 21, 1);
    program.mrs(21, elrEL3);
    program.addConstant(21, 21, 4);
    program.msr(elrEL3, 21);
    program.eret();

    program.at(0);
    program.set(scrEL3, 1 | 1 << 18); // Non-secure, with a Secure EL2
    program.set(vbarEL3, vectors);
    program.mov(19, results);
    for (const SysRegEncoding &reg : identification) {
        program.mrs(20, reg);
        program.store(20, 19);
        program.addConstant(19, 19, 8);
    }
    for (const Feature &feature : features) {
        program.mov(1, memory);
        program.mov(2, 0);
        program.mov(20, 0);
        program.word(feature.instruction);
        program.store(20, 19);
        program.addConstant(19, 19, 8);
    }
    program.dsb();
    program.mov(5, 0);
    program.exit(5);
    return program;
}

}

TEST(Features, InstructionsAgreeWithTheirIdentification)
{
    struct Case {
        std::string name;
        host::Settings settings;
        std::string model = "QOR_Sarnv8-A_MP";
    };
    std::vector<Case> cores = {
        {"8.0", {}},
        {"8.1", {{"has_qor_v8-1", "1"}}},
        {"8.2", {{"has_qor_v8-2", "1"}}},
        {"8.3", {{"has_qor_v8-3", "1"}}},
        {"8.4", {{"has_qor_v8-4", "1"}}},
        {"8.5", {{"has_qor_v8-5", "1"}}},
        {"8.6", {{"has_qor_v8-6", "1"}}},
        {"8.7", {{"has_qor_v8-7", "1"}}},
        {"8.8", {{"has_qor_v8-8", "1"}}},
        {"8.0 with features of later versions",
         {{"has_pstate_pan", "2"}, {"has_dot_product", "2"}, {"has_fp16", "2"}, {"has_cfinv_rmif_setf", "2"}, {"has_axflag_xaflag", "2"}, {"has_rndr", "2"},
          {"has_speculation_barrier_inst", "2"}, {"has_tlbi_range", "2"}, {"has_xs", "2"}, {"has_bc", "2"}, {"has_mops_option", "2"}, {"has_lrcpc", "1"},
          {"has_wfet_and_wfit", "2"}, {"has_nmi", "2"}, {"memory_tagging_support_level", "1"}, {"advsimd_bf16_support_level", "1"}}},
        {"8.8 with all options",
         {{"has_qor_v8-8", "1"}, {"has_amu", "1"}, {"has_rndr", "1"}, {"memory_tagging_support_level", "3"}, {"qor_v8_7_accelerator_support_level", "3"},
          {"ecv_support_level", "2"}, {"pstate_ssbs_type", "2"}, {"has_ccidx", "1"}, {"GICDISABLE", "0"}}},
        {"8.8 without options",
         {{"has_qor_v8-8", "1"}, {"has_fp16", "0"}, {"has_nested_virtualization", "0"}, {"has_secure_el2", "0"},
          {"has_self_hosted_trace_extension", "0"}, {"has_pmu", "0"}}},
        {"8.8 without floating point", {{"has_qor_v8-8", "1"}, {"cpu0.dovo-present", "0"}}},
        {"9.2", {{"has_qor_v9-2", "1"}}, "QOR_Sarn-A_MP"},
        {"8.8 without vectors", {{"has_qor_v8-8", "1"}, {"cpu0.ase-present", "0"}}},
    };
    for (const Product *product : getProducts())
        if (product->name != std::string("QOR_Pravo-Fenwi") && !product->get(&Product::isRProfile) && product->get(&Product::generation) != ProductGeneration::Version7) // have no AArch64
            cores.push_back({product->name, {}, product->name});
    for (const Case &core : cores) {
        host::Machine machine(core.model, core.settings);
        probe().loadInto(machine);
        const auto result = machine.run(100'000);
        ASSERT_EQ(result.end, host::Machine::Result::Exited) << core.name << ": " << result.message;
        std::uint64_t values[Register::Count + std::size(features)];
        ASSERT_TRUE(machine.read(results, values, sizeof values));
        // Pointer authentication is announced in one of two registers, depending on the algorithm.
        values[ISAR1] |= (values[ISAR2] >> 12 & 15) << 8 | (values[ISAR2] >> 8 & 15) << 28;
        for (std::size_t i = 0; i < std::size(features); ++i) {
            const Feature &feature = features[i];
            const bool hasNoSecondCacheSize = std::string_view(core.name) == "QOR_Vindar" || std::string_view(core.name) == "QOR_Pravo-Jarlo";
            if (hasNoSecondCacheSize && std::string_view(feature.name) == "CCSIDR2_EL1")
                continue; // of AArch32, which they don't have
            const unsigned field = values[feature.reg] >> feature.lsb & 15;
            const bool isAnnounced = field >= feature.least && (!feature.none || field != feature.none), works = values[Register::Count + i] != undefined && values[Register::Count + i] != trapped;
            EXPECT_EQ(isAnnounced, works) << core.name << ": " << feature.name;
        }
    }
}

TEST(Features, BringTheirControlBits)
{
    constexpr SysRegEncoding hcrxEL2{3, 4, 1, 2, 2}, cptrEL2{3, 4, 1, 1, 2}, cptrEL3{3, 6, 1, 1, 2}, mdcrEL2{3, 4, 1, 1, 1}, mdcrEL3{3, 6, 1, 3, 1};
    const struct {
        const char *name;
        SysRegEncoding reg;
        unsigned lsb, width;
        host::Settings settings;
    } cases[] = {
        {"S2FWB", hcrEL2, 46, 1, {{"has_qor_v8-4", "1"}}},
        {"traps of error records", hcrEL2, 36, 2, {{"has_ras", "1"}}},
        {"traps of error records to EL3", scrEL3, 15, 1, {{"has_ras", "1"}}},
        {"traps of random numbers", scrEL3, 40, 1, {{"has_qor_v8-8", "1"}, {"has_rndr_trap", "1"}}},
        {"TLB maintenance without slow accesses", hcrxEL2, 3, 2, {{"has_qor_v8-7", "1"}}},
        {"prediction restriction by EL0", sctlrEL1, 10, 1, {{"has_qor_v8-5", "1"}}},
        {"implicit error synchronization", sctlrEL1, 21, 1, {{"has_qor_v8-2", "1"}}},
        {"exceptions without synchronization", sctlrEL1, 22, 1, {{"has_qor_v8-5", "1"}, {"has_non_context_synchronizing_exception_controls", "1"}}},
        {"a choice of allocation tags' caches", {3, 2, 0, 0, 0}, 4, 1, {{"has_qor_v8-5", "1"}, {"memory_tagging_support_level", "3"}}},
        {"traps of activity monitors", cptrEL2, 30, 1, {{"has_amu", "2"}}},
        {"traps of activity monitors to EL3", cptrEL3, 30, 1, {{"has_amu", "2"}}},
        {"traps of trace filters", mdcrEL2, 19, 1, {{"has_qor_v8-4", "1"}}},
        {"traps of trace filters to EL3", mdcrEL3, 19, 1, {{"has_qor_v8-4", "1"}}},
    };
    for (const auto &test : cases) {
        GuestProgram program;
        program.mov(1, ~0ull);
        program.msr(test.reg, 1);
        program.mrs(5, test.reg);
        program.msr(test.reg, 31);
        program.extract(5, 5, test.lsb, test.width);
        program.exit(5);
        const auto result = program.run(test.settings);
        EXPECT_EQ(result.exitCode & 0xFF, (1 << test.width) - 1) << test.name << result.message;
    }
}

// An application's read of these registers is trapped, so that the operating system can choose the answer.
TEST(Features, IdentificationRegistersTrapApplications)
{
    constexpr SysRegEncoding pfr0{3, 0, 0, 4, 0}, mpidr{3, 0, 0, 0, 5}, unallocated{3, 3, 0, 5, 2};
    constexpr unsigned undefined = 0, systemRegister = 0x18;
    const struct {
        const char *rule;
        const char *version;
        bool isApplication;
        SysRegEncoding reg;
        unsigned syndrome;
    } cases[] = {
        {"before version 8.4 they are UNDEFINED", "has_qor_v8-3", true, pfr0, undefined},
        {"features", "has_qor_v8-4", true, pfr0, systemRegister},
        {"affinity", "has_qor_v8-4", true, mpidr, systemRegister},
        {"what isn't allocated traps everybody", "has_qor_v8-4", false, unallocated, systemRegister},
        {"what isn't allocated is UNDEFINED before", "has_qor_v8-3", false, unallocated, undefined},
    };
    for (const auto &test : cases) {
        LeveledProgram program;
        program.exitWith(vectorsEL1 + (test.isApplication ? fromLowerLevel : fromSameLevel), esrEL1, 26, 6);
        if (test.isApplication)
            program.goToEL0();
        program.mrs(0, test.reg);
        EXPECT_EQ(outcomeOf(program, {{test.version, "1"}}), std::to_string(test.syndrome)) << test.rule;
    }
}

TEST(Features, AThirdCacheLevelWithoutASecondIsTheSecond)
{
    constexpr const char *unified = "4";
    GuestProgram program;
    program.mrs(5, {3, 1, 0, 0, 1}); // CLIDR_EL1
    program.extract(5, 5, 3, 6);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"l2cache-size", "0"}, {"l3cache-size", "0x100000"}}), unified);
}

TEST(Features, ChooseWhereTheCodesOfPointersAre)
{
    constexpr SysRegEncoding sctlrEL3{3, 6, 1, 0, 0}, isar1{3, 0, 0, 6, 1}, isar2{3, 0, 0, 6, 2};
    constexpr std::uint64_t keyIsEnabled = 1ull << 31, rangeBit = 1ull << 55;
    for (const bool isConstant : {false, true}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-8", "1"}, {"has_const_pac", isConstant ? "1" : "0"}, {"has_qarma3_pac", "1"}});
        SysCoproc &registers = machine.getCore().getSystemRegisters();
        registers.writeRuvelRegister(sctlrEL3.key(), keyIsEnabled);
        PointerAuthentication &codes = *machine.getCore().getState().asCoreStateRuvel()->find<PointerAuthentication>();
        const std::uint64_t pointer = codes.sign(rangeBit | 0x1000, 0, PointerAuthentication::InstructionA);
        EXPECT_EQ(pointer & rangeBit, isConstant ? rangeBit : 0);
        std::uint64_t first = 0, second = 0;
        registers.readRuvelRegister(isar1.key(), first);
        registers.readRuvelRegister(isar2.key(), second);
        EXPECT_EQ(first & 0xFF000FF0, 0u) << "another algorithm";
        EXPECT_EQ(second >> 8 & 15, 1u);
        EXPECT_NE(second >> 12 & 15, 0u);
        EXPECT_EQ(second >> 24 & 15, isConstant);
    }
}

// What an authentication gives, alone and combined with a branch: "*" the pointer, "-" another one, and "x" an exception. In the first version,
// whoever can have a wrong pointer signed can derive the code of the right one.
TEST(Features, RefusePointersWhoseCodesAreWrong)
{
    constexpr SysRegEncoding sctlrEL3{3, 6, 1, 0, 0}, tcrEL3{3, 6, 2, 0, 2};
    constexpr std::uint64_t keysAreEnabled = 1ull << 31 | 1 << 27, pointer = 0x1000, wrong = pointer | 1ull << 60, partOfCode = 1ull << 56, lastOfCode = 1ull << 62;
    const struct {
        host::Settings settings;
        std::string pointers; // signed; changed since; signed as a wrong one; the same, with one bit changed
    } versions[] = {
        {{}, "** -- -- **"},
        {{{"has_enhanced_pac", "1"}}, "** -- -- --"},
        {{{"enhanced_pac2_level", "1"}}, "** -- -- --"},
        {{{"enhanced_pac2_level", "2"}}, "** x- x- x-"},
        {{{"enhanced_pac2_level", "3"}}, "** xx xx xx"},
    };
    for (const auto &[settings, pointers] : versions) {
        host::Machine machine("QOR_Sarnv8-A_MP", with(settings, {{"has_qor_v8-3", "1"}}));
        SysCoproc &registers = machine.getCore().getSystemRegisters();
        registers.writeRuvelRegister(sctlrEL3.key(), keysAreEnabled);
        PointerAuthentication &codes = *machine.getCore().getRuvelState().find<PointerAuthentication>();
        const auto sign = [&](std::uint64_t any, PointerAuthentication::WhichKey key = PointerAuthentication::InstructionA) { return codes.sign(any, 0, key); };
        std::string found;
        for (const std::uint64_t given : {sign(pointer), sign(pointer) ^ partOfCode, sign(wrong), sign(wrong) ^ lastOfCode}) {
            found += found.empty() ? "" : " ";
            for (const bool isCombined : {false, true}) {
                const std::uint64_t result = codes.authenticate(given, 0, PointerAuthentication::InstructionA, isCombined);
                found += codes.outcome ? 'x' : result == pointer ? '*' : '-';
            }
        }
        EXPECT_EQ(found, pointers) << testing::PrintToString(settings);

        constexpr std::uint64_t onlyDataHasTags = 1 << 20 | 1 << 29, tag = 0x5Aull << 56;
        registers.writeRuvelRegister(tcrEL3.key(), onlyDataHasTags);
        EXPECT_EQ(sign(tag | pointer, PointerAuthentication::DataA) >> 56, tag >> 56);
        EXPECT_NE(sign(pointer) >> 56, 0u) << "the code of a pointer to instructions has the bits of the tag, too";
    }
}

// The base register gets the address that was loaded from, also where that was authenticated first.
TEST(Features, AuthenticatedLoadsCanMoveTheirBase)
{
    constexpr unsigned stackPointer = 31;
    constexpr std::uint32_t keyB = 1 << 23;
    LeveledProgram program;
    program.data(0x4010, 5);
    program.mov(5, 0x4000);
    program.word(0xF8202C00 | 5 << 5 | 6); // ldraa x6, [x5, #16]!
    program.addConstant(stackPointer, 5, 0);
    program.word(0xF83FEC00 | keyB | stackPointer << 5 | 7); // ldrab x7, [sp, #-16]!
    program.addConstant(8, stackPointer, 0);
    program.subtract(5, 5, 8);
    program.add(5, 5, 6);
    program.mov(9, 0x4010);
    program.word(0xF8200C00 | 1 << 11 | 9 << 5 | 9); // ldraa x9, [x9]!
    program.add(5, 5, 9);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-3", "1"}}), std::to_string(16 + 5 + 5));
}

TEST(Features, SignPointersWithKeysThatCount)
{
    constexpr SysRegEncoding keyLow{3, 0, 2, 1, 0}, sctlrEL3{3, 6, 1, 0, 0};
    constexpr std::uint64_t usesKeyA = 0x30C50830 | 1ull << 31;
    GuestProgram program;
    program.set(sctlrEL3, usesKeyA);
    program.isb();
    for (const unsigned signedPointer : {3, 4, 5}) {
        if (signedPointer == 4)
            program.set(keyLow, 7);
        if (signedPointer == 5)
            program.isb();
        program.mov(signedPointer, 0x1000);
        program.word(0xDAC103E0 | signedPointer); // pacia x, sp
    }
    program.mov(6, 0);
    for (const unsigned signedPointer : {4, 5}) {
        program.subtract(7, 3, signedPointer);
        program.branchIfZero(7, program.here() + 8);
        program.addConstant(6, 6, signedPointer);
    }
    program.exit(6);
    for (const bool isLate : {false, true})
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-3", "1"}, {"has_delayed_sysreg", isLate ? "1" : "0"}}), isLate ? "5" : "9");
}

TEST(Features, SignValuesWithAKeyOfTheirOwn)
{
    constexpr SysRegEncoding keyLow{3, 0, 2, 3, 0};
    GuestProgram program;
    program.mov(0, 42);
    program.mov(1, 0x1000);
    program.word(0x9AC13006); // pacga x6, x0, x1
    program.set(keyLow, 7);
    program.isb();
    program.word(0x9AC13007); // pacga x7, x0, x1
    program.mov(5, 0);
    program.subtract(6, 6, 7);
    program.branchIfZero(6, program.here() + 8);
    program.mov(5, 1);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-3", "1"}}), "1");
}

TEST(Features, CheckWhatTheyHaveSigned)
{
    constexpr SysRegEncoding keyLow[] = {{3, 0, 2, 1, 0}, {3, 0, 2, 1, 2}}, sctlrEL3{3, 6, 1, 0, 0};
    constexpr std::uint64_t usesKeys = 0x30C50830 | 3ull << 30;
    constexpr unsigned checks = 4; // a bit of the instruction's number
    for (const unsigned sign : {8, 10, 24, 25, 26, 27}) { // pacia1716, pacib1716, paciaz, paciasp, pacibz, pacibsp
        const auto hint = [](unsigned number) { return 0xD503201F | number << 5; };
        const unsigned pointer = sign < 16 ? 17 : 30;
        GuestProgram program;
        program.set(sctlrEL3, usesKeys);
        program.set(keyLow[sign >> 1 & 1], 7);
        program.isb();
        program.mov(pointer, 42);
        program.word(hint(sign));
        program.extract(6, pointer, 48, 16);
        program.word(hint(sign | checks));
        program.extract(7, pointer, 48, 16);
        program.mov(5, 1);
        program.branchIfZero(6, program.here() + 12);    // it wasn't signed
        program.branchUnlessZero(7, program.here() + 8); // or isn't the pointer again
        program.mov(5, 0);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-3", "1"}}), "0") << sign;
    }
}

// Software needs an ISB between an address translation instruction and a read of its result. Cores with late registers show where it
// forgot that.
TEST(Features, LateRegistersShowTranslationsBehindASynchronisation)
{
    constexpr SysRegEncoding par{3, 0, 7, 4, 0};
    constexpr std::uint64_t first = 0x5000, second = 0x6000;
    for (const bool isLate : {false, true}) {
        for (const bool hasBarrier : {true, false}) {
            TranslatedProgram program;
            for (const std::uint64_t address : {first, second}) {
                program.mov(1, address);
                program.word(0xD5087801); // at s1e1r, x1
                if (address == first || hasBarrier)
                    program.isb();
            }
            program.mrs(5, par);
            program.extract(5, 5, 12, 8);
            program.exit(5);
            EXPECT_EQ(outcomeOf(program, {{"has_delayed_sysreg", isLate ? "1" : "0"}}), isLate && !hasBarrier ? "5" : "6") << isLate << hasBarrier;
        }
    }
}

TEST(Features, ParametersShowInTheirIdentification)
{
    const struct {
        const char *what;
        host::Settings settings;
        SysRegEncoding reg;
        unsigned lsb, value;
    } cases[] = {
        {"ID_AA64MMFR0.TGran4 with 52 bits of addresses", {{"has_qor_v8-7", "1"}, {"PA_SIZE", "52"}, {"has_large_va", "2"}, {"has_52bit_address_with_4k", "2"}}, {3, 0, 0, 7, 0}, 28, 1},
        {"ID_MMFR3.Supersec", {{"has_supersections", "0"}}, {3, 0, 0, 1, 7}, 28, 15},
        {"ID_ISAR1.Endian", {}, {3, 0, 0, 2, 1}, 0, 1},
        {"ID_ISAR1.Endian with one order of bytes", {{"mixed_endian", "0"}}, {3, 0, 0, 2, 1}, 0, 0},
        {"ID_PFR0.RAS before version 8.4", {{"has_ras", "1"}, {"ras_frac", "1"}}, {3, 0, 0, 1, 0}, 28, 1},
        {"ID_AA64DFR0.DoubleLock", {{"has_qor_v8-4", "1"}, {"has_no_os_double_lock", "1"}}, {3, 0, 0, 5, 0}, 36, 15},
        {"ID_AA64DFR0.HPMN0 without counters", {{"has_qor_v8-8", "1"}, {"has_hpmn0", "1"}, {"has_pmu", "0"}}, {3, 0, 0, 5, 0}, 60, 0},
        {"ID_DFR1.HPMN0", {{"has_qor_v8-8", "1"}, {"has_hpmn0", "1"}}, {3, 0, 0, 3, 5}, 4, 1},
        {"ID_AA64PFR1.CSV2_frac without CSV2", {{"pfr1_csv2_frac", "1"}}, {3, 0, 0, 4, 1}, 32, 0},
        {"LORID_EL1.LR of 16 regions", {{"has_qor_v8-1", "1"}, {"num_loregions", "16"}, {"num_loregion_descriptors", "16"}}, {3, 0, 10, 4, 7}, 4, 1},
        {"ID_AA64PFR0.GIC", {{"GICDISABLE", "0"}}, {3, 0, 0, 4, 0}, 24, 1},
        {"ID_AA64PFR0.GIC of version 2", {{"GICDISABLE", "0"}, {"gicv3.gicv2-only", "1"}}, {3, 0, 0, 4, 0}, 24, 0},
        {"ID_PFR1.GIC of version 4.1", {{"GICDISABLE", "0"}, {"has-gicv4.1", "1"}}, {3, 0, 0, 1, 1}, 28, 3},
        {"ID_PFR2.RAS_frac", {{"has_ras", "1"}, {"ras_frac", "1"}}, {3, 0, 0, 3, 4}, 8, 1},
    };
    for (const auto &test : cases) {
        GuestProgram program;
        program.mrs(5, test.reg);
        program.extract(5, 5, test.lsb, 4);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, test.settings), std::to_string(test.value)) << test.what;
    }
}

TEST(Features, SecureHypervisorsNeverStartInAArch32)
{
    for (const char *const isSecure : {"0", "1"}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-4", "1"}, {"has_el3", "0"}, {"has_secure_el2", isSecure}, {"cpu0.CONFIG64", "0"}});
        EXPECT_EQ(machine.getCore().getState().isAArch64State(), *isSecure == '1');
    }
}

// Also where its version brings it, and no parameter.
TEST(Features, SpeculativeStoresBeginAsTheResetSays)
{
    constexpr SysRegEncoding vbarEL3{3, 6, 12, 0, 0}, spsrEL3{3, 6, 4, 0, 0};
    constexpr unsigned ssbs = 12;
    for (const int reset : {0, 1}) {
        GuestProgram program;
        program.exitWith(0x2200, spsrEL3, ssbs, 1);
        program.set(vbarEL3, 0x2000);
        program.svc(0);
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-5", "1"}, {"pstate_ssbs_reset", std::to_string(reset)}});
        program.loadInto(machine);
        EXPECT_EQ(machine.run(1000).exitCode, reset);
    }
}
