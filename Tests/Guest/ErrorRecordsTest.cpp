// Tests the error records of A64 cores (RAS extension), in which software finds errors of memory, and can inject faults.

#include "Core/Component/Core.h"
#include "Core/Errors/CoreErrorRecords.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Guest/LeveledProgram.h"
#include "Guest/RegisterUpdateLog.h"

#include <gtest/gtest.h>

namespace {

constexpr SysRegEncoding erridr{3, 0, 5, 3, 0}, errselr{3, 0, 5, 3, 1}, erxctlr{3, 0, 5, 4, 1}, erxstatus{3, 0, 5, 4, 2}, erxaddr{3, 0, 5, 4, 3},
    erxpfgctl{3, 0, 5, 4, 5}, erxpfgcdn{3, 0, 5, 4, 6}, vbarEl3{3, 6, 12, 0, 0}, scrEl3{3, 6, 1, 1, 0};
constexpr std::uint64_t nowhere = 0x70000000; // an address to which nothing on the bus answers

// The second record has no features of its own. It belongs to the node of the first one, whose control register switches detection on for
// both. External aborts are recorded in the second.
const host::Settings errors{{"has_ras", "2"}, {"has_qor_v8-4", "1"}, {"number_of_error_records", "2"},
                            {"error_record_feature_register", R"([{"ED":2,"UI":2,"FI":2,"UE":1,"CFI":2,"CEC":2,"INJ":1}, {}])"},
                            {"pseudo_fault_generation_feature_register",
                             R"([{"OF":false,"UC":true,"UEU":false,"UER":true,"UEO":false,"DE":true,"CE":1,"CI":false,"ER":false,"PN":false,"AV":false,"MV":false,"SYN":false,"R":true}, {}])"},
                            {"ext_abort_so_read_ras_type", "4"}, {"ext_abort_so_read_ras_index", "1"}};

}

TEST(ErrorRecords, TellSoftwareOfAnExternalAbort)
{
    GuestProgram program;
    program.set(vbarEl3, 0x1000);
    program.set(errselr, 0);
    program.set(erxctlr, 1); // switches the detection of errors on
    program.mov(3, nowhere);
    program.load(4, 3);
    program.at(0x1200);
    program.set(errselr, 1);
    program.mrs(5, erxstatus);
    program.mov(6, 0xF0300012); // the expected status: an uncorrected, recoverable error, which was reported to the access
    program.subtract(5, 5, 6);
    program.mrs(6, erxaddr);
    program.subtract(6, 6, 3);
    program.add(5, 5, 6);
    program.mov(7, 1);
    program.branchIfZero(5, program.here() + 8);
    program.mov(7, 2);
    program.exit(7);
    host::Machine machine("QOR_Sarnv8-A_MP", errors);
    program.loadInto(machine);
    const RegisterUpdateLog log(machine);
    EXPECT_EQ(machine.run(1'000'000).exitCode, 1);
    EXPECT_EQ(log.values.at("ERXSTATUS_EL1"), 0xF0300012u) << "trace tools see it, too";
    EXPECT_EQ(log.values.at("ERXADDR_EL1"), nowhere);
}

// An abort on a translation table can come at once, or later as an SError.
TEST(ErrorRecords, TellSoftwareOfAbortsOnTables)
{
    for (const char *const isSynchronous : {"1", "0"}) {
        TranslatedProgram program;
        for (const std::uint64_t vector : {0x000, 0x180})
            program.exitWith(vectorsEL1 + fromSameLevel + vector, erxstatus, 20, 12);
        program.data(TranslatedProgram::level1 + 8, nowhere | TranslatedProgram::table);
        program.set(errselr, 0);
        program.set(erxctlr, 1);
        program.set(errselr, 1);
        program.word(0xD50344FF); // MSR DAIFClr, #4
        program.mov(9, TranslatedProgram::gigabyte);
        program.load(5, 9);
        program.branch(program.here());
        host::Settings settings = errors;
        settings.insert(settings.end(), {{"ext_abort_ttw_cacheable_read_is_sync", isSynchronous}, {"ext_abort_ttw_cacheable_read_ras_type", "4"},
                                         {"ext_abort_ttw_cacheable_read_ras_index", "1"}, {"ext_abort_fill_data", "0x200401"}});
        EXPECT_EQ(program.run(settings).exitCode, 0xF03) << isSynchronous;
    }
}

// Firmware takes the page that has failed out of use.
TEST(ErrorRecords, HoldPhysicalAddresses)
{
    using P = TranslatedProgram;
    constexpr std::uint32_t load = 0xF9400064, branch = 0xD61F0060; // ldr x4, [x3]; br x3
    const struct {
        const char *name, *isSynchronous;
        std::uint32_t instruction;
        std::uint64_t table;
    } cases[] = {
        {"load", "1", load, P::level2},
        {"load, reported later", "0", load, P::level2},
        {"fetch", "1", branch, P::level2},
        {"table", "1", load, nowhere},
    };
    for (const auto &[name, isSynchronous, instruction, table] : cases) {
        P program;
        for (const std::uint64_t vector : {0x000, 0x180})
            program.exitWith(vectorsEL1 + fromSameLevel + vector, erxaddr, 0, 31);
        program.data(P::level2, nowhere | P::memory);
        program.data(P::level1 + 8, table | P::table);
        program.set(errselr, 0);
        program.set(erxctlr, 1);
        program.word(0xD50344FF); // MSR DAIFClr, #4
        program.mov(3, P::gigabyte);
        program.word(instruction);
        program.branch(program.here());
        host::Settings settings = errors;
        settings.insert(settings.end(), {{"ext_abort_normal_cacheable_read_is_sync", isSynchronous}, {"ext_abort_normal_cacheable_read_ras_type", "4"},
                                         {"ext_abort_prefetch_ras_type", "4"}, {"ext_abort_ttw_cacheable_read_ras_type", "4"}});
        EXPECT_EQ(program.run(settings).exitCode, nowhere) << name;
    }
}

// Trace tools hear of the address at each error, even if it is the same as before.
TEST(ErrorRecords, TellTraceToolsOfEachAddress)
{
    constexpr std::uint64_t all = 0xFFFFFFFF;
    GuestProgram program;
    program.set(vbarEl3, 0x1000);
    program.set(errselr, 0);
    program.set(erxctlr, 1);
    program.mov(3, nowhere);
    program.load(4, 3);
    program.at(0x1200);
    program.addConstant(9, 9, 1);
    program.set(errselr, 1);
    program.set(erxstatus, all);
    program.mov(6, 2);
    program.subtract(6, 6, 9);
    program.branchIfZero(6, program.here() + 8);
    program.eret();
    program.exit(9);
    host::Machine machine("QOR_Sarnv8-A_MP", errors);
    program.loadInto(machine);
    Vrex::v1::TraceSource &updates = *machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_UPDATE64");
    unsigned addresses = 0;
    const host::TraceListener listener(updates, [&](const host::TraceEvent &event) {
        addresses += event.text("REG") == "ERXADDR_EL1";
    });
    EXPECT_EQ(machine.run(1'000'000).exitCode, 2);
    EXPECT_EQ(addresses, 2u);
}

TEST(ErrorRecords, TellTraceToolsAfterAResetOfRegistersThatThereAre)
{
    const host::Settings first{{"has_ras", "2"}, {"number_of_error_records", "1"}};
    host::Settings withInjection = first;
    withInjection.push_back({"error_record_feature_register", R"([{"ED":2,"INJ":1}])"});
    const struct {
        host::Settings settings;
        bool isNewer, injectsFaults;
    } cores[] = {{first, false, false}, {withInjection, false, true}, {errors, true, true}};
    for (const auto &[settings, isNewer, injectsFaults] : cores) {
        host::Machine machine("QOR_Sarnv8-A_MP", settings);
        const RegisterUpdateLog log(machine);
        machine.reset();
        EXPECT_TRUE(log.values.contains("ERXMISC1_EL1"));
        EXPECT_EQ(log.values.contains("ERXMISC2_EL1"), isNewer);
        EXPECT_EQ(log.values.contains("ERXMISC3_EL1"), isNewer);
        EXPECT_EQ(log.values.contains("ERXPFGCTL_EL1"), injectsFaults);
    }
}

// A countdown injects faults again and again. Each of them reaches EL3 as an SError.
TEST(ErrorRecords, LetSoftwareTryItsHandlers)
{
    GuestProgram program;
    program.set(vbarEl3, 0x1000);
    program.set(scrEl3, 0xC31 | 1 << 3 | 1 << 21); // SErrors are taken to EL3
    program.set(errselr, 0);
    program.set(erxctlr, 1);
    program.set(erxpfgcdn, 100);
    program.set(erxpfgctl, 1ull << 31 | 1 << 30 | 1 << 3);
    program.word(0xD50344FF); // MSR DAIFClr, #4
    program.branch(program.here());
    program.at(0x1380);
    program.addConstant(9, 9, 1);
    program.mrs(5, erxstatus);
    program.msr(erxstatus, 5);
    program.mov(6, 3);
    program.subtract(6, 6, 9);
    program.branchIfZero(6, program.here() + 8);
    program.eret();
    program.extract(5, 5, 20, 2);
    program.exit(5);
    EXPECT_EQ(program.run(errors).exitCode, 3);
}

// An injected fault isn't caused by an access. If it is uncorrected, its address is 0xFEE1DEAD.
TEST(ErrorRecords, KnowInjectedFaultsByTheirAddress)
{
    GuestProgram program;
    program.set(vbarEl3, 0x1000);
    program.set(scrEl3, 0xC31 | 1 << 3);
    program.set(errselr, 0);
    program.set(erxctlr, 1);
    program.set(erxpfgcdn, 100);
    program.set(erxpfgctl, 1ull << 31 | 1 << 3);
    program.word(0xD50344FF); // MSR DAIFClr, #4
    program.branch(program.here());
    program.at(0x1380);
    program.mrs(5, {3, 0, 5, 4, 3}); // ERXADDR_EL1
    program.exit(5);
    EXPECT_EQ(program.run(errors).exitCode & 0xFF, 0xAD);
}

// The fault comes after 120 ticks of 24 MHz, which are 500 instructions. The second instruction of the loop, which has three, reads the
// status.
TEST(ErrorRecords, InjectAFaultWhenItIsDue)
{
    GuestProgram program;
    program.set(errselr, 0);
    program.set(erxctlr, 1);
    program.set(erxpfgcdn, 120);
    program.mov(7, 0);
    program.set(erxpfgctl, 1ull << 31 | 1 << 6);
    const std::uint64_t loop = program.here();
    program.addConstant(7, 7, 1);
    program.mrs(5, erxstatus);
    program.branchIfZero(5, loop);
    program.exit(7);
    EXPECT_EQ(program.run(errors).exitCode, 168);
}

TEST(ErrorRecords, CountDownToFaultsOnlyWhereTheyCanInjectThem)
{
    GuestProgram program;
    program.set(errselr, 0);
    program.isb();
    program.set(erxpfgcdn, 5);
    program.mrs(5, erxpfgcdn);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, errors), "5");
    EXPECT_EQ(outcomeOf(program, {{"has_ras", "2"}, {"has_qor_v8-4", "1"}, {"number_of_error_records", "1"}}), "0");
}

TEST(ErrorRecords, RefuseWhatNoCoreCanHave)
{
    const struct { const char *features, *message; } cases[] = {
        {R"({"ED":1,"CEC":3})", "CEC value should be 0x0, 0x2 or 0x4"},
        {R"([{"ED":1},{"ED":1},{"ED":1}])", "exceeds (3) the number of error records (2)"},
        {R"({"ED":1,"Visibility":"Clu"})", "Visibility should have value"},
        {"[{", "format not correct"},
    };
    for (const auto &test : cases)
        try {
            host::Machine machine("QOR_Sarnv8-A_MP", {{"has_ras", "2"}, {"number_of_error_records", "2"}, {"error_record_feature_register", test.features}});
            ADD_FAILURE() << test.features;
        } catch (const std::exception &error) {
            EXPECT_TRUE(std::string(error.what()).find(test.message) != std::string::npos) << error.what();
        }
    EXPECT_THROW(host::Machine("QOR_Sarnv8-A_MP", {{"has_ras", "2"}, {"pseudo_fault_generation_feature_register", "[{}]"}}), std::runtime_error) << "without records";
}
