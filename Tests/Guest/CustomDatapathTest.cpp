// Tests instructions of the M profile that a plug-in defines (custom datapath extension, CX1 to VCX3).

#include "Core/Component/Core.h"
#include "Framework/CustomDatapath.h"
#include "Guest/MProfileProgram.h"
#include "Host/Machine.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

namespace {

// A plug-in whose operations add up all their operands. An operation that writes the flags gets them from the lowest bits of the sum.
struct Sum final : kq::CustomDatapath {
    std::uint8_t getCoprocessors() override { return 1 << 2; }
    bool compute(const kq::CustomOperation &operation, std::uint64_t &result) override
    {
        constexpr unsigned refused = 7, flags = 15;
        result = operation.immediate + (operation.accumulates ? operation.oldValue : 0);
        for (unsigned i = 0; i < operation.sources; ++i)
            result += operation.operand[i];
        if (operation.registers == kq::CustomOperation::General && operation.destination == flags)
            result <<= 28;
        return operation.immediate != refused;
    }
};

struct SumPlugin final : kq::CorePlugin<kq::CustomDatapath> {
    SumPlugin(const char *name, const char *source) : name(name), source(source) {}
    const char *getName() override { return name; }
    const char *getSource() override { return source; }
    kq::CustomDatapath *create(const char *) override { return new Sum; }
    void destroy(kq::CustomDatapath *datapath) override { delete datapath; }
    const char *const name, *const source;
};

const host::Settings customized{{"has_cde", "1"}, {"cde_impl_name", "sum"}};
constexpr unsigned usageFault = 6;

// R0, R1 and R2 are 3, 10 and 20. A usage fault ends the program with its cause as exit code.
struct Program : MProfileProgram {
    Program()
    {
        constexpr std::uint32_t coprocessorAccess = 0xE000ED88, coprocessor2 = 3 << 4, floatingPoint = 15 << 20;
        handler(usageFault, 0x600, [&] { exitWithCause(2); });
        write(handlerControl, 7 << 16);
        write(coprocessorAccess, coprocessor2 | floatingPoint);
        mov(0, 3);
        mov(1, 10);
        mov(2, 20);
    }
};

}

TEST(CustomDatapath, CalculatesWithAllKindsOfRegisters)
{
    const struct {
        const char *instructions;
        std::initializer_list<std::uint16_t> code;
        int result;
    } cases[] = {
        {"cx1 p2, r0, #5", {0xEE00, 0x0205}, 5},
        {"cx1a p2, r0, #5", {0xFE00, 0x0205}, 8},
        {"cx1 p2, r0, #64", {0xEE00, 0x0280}, 64},
        {"cx1 p2, r0, #7", {0xEE00, 0x0207}, 1}, // the plug-in refuses the operand 7, so that the instruction is undefined
        {"cx2a p2, r0, r1, #5", {0xFE41, 0x0205}, 18},
        {"cx3 p2, r0, r1, r2, #1", {0xEE81, 0x2210}, 31},
        {"cx1 p2, apsr_nzcv, #4; it eq; addeq r0, #1", {0xEE00, 0xF204, 0xBF08, 0x3001}, 4},
        {"cx1da p2, r0, r1, #2; adds r0, r1", {0xFE00, 0x0242, 0x1840}, 15},
        {"vmov s1, r1; vcx1a p2, s1, #5; vmov r0, s1", {0xEE00, 0x1A90, 0xFC60, 0x0205, 0xEE10, 0x0A90}, 15},
        {"vmov d1, r0, r1; vcx2 p2, d2, d1, #1; vmov r1, r0, d2", {0xEC41, 0x0B11, 0xED30, 0x2211, 0xEC50, 0x1B12}, 10},
        {"vcx1 p2, d16, #5", {0xED60, 0x0205}, 1}, // a register that the core lacks
        {"vmov s1, r1; vmov s2, r2; vcx3 p2, s0, s1, s2, #1; vmov r0, s0", {0xEE00, 0x1A90, 0xEE01, 0x2A10, 0xEC80, 0x0291, 0xEE10, 0x0A10}, 31},
        // With these registers and constants, other coprocessors would have an UNPREDICTABLE load relative to the PC.
        {"vmov s0, r1; vcx2 p2, s0, s0, #63; vmov r0, s0", {0xEE00, 0x1A10, 0xEC3F, 0x0290, 0xEE10, 0x0A10}, 73},
        {"vmov s30, r2; vcx3 p2, s0, s30, s30, #6; vmov r0, s0", {0xEE0F, 0x2A10, 0xECBF, 0x020F, 0xEE10, 0x0A10}, 46},
    };
    SumPlugin plugin("sum", "here");
    for (const auto &[instructions, code, result] : cases) {
        Program program;
        program.code(code);
        program.exit(0);
        host::Machine machine("QOR_Pravo-Plovo", customized);
        program.loadInto(machine);
        ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        bool isNamed = false;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("INST"), [&](const host::TraceEvent &event) {
            isNamed |= std::string(event.text("DISASS")).find("CX") != std::string::npos;
        });
        EXPECT_EQ(machine.run(10'000).exitCode, result) << instructions;
        EXPECT_TRUE(isNamed) << instructions;
    }
}

TEST(CustomDatapath, ToolsSeeItsResults)
{
    SumPlugin plugin("sum", "here");
    Program program;
    program.code({0xFE00, 0x0242}); // cx1da p2, r0, r1, #2
    program.exit(0);
    host::Machine machine("QOR_Pravo-Plovo", customized);
    program.loadInto(machine);
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    std::string changes;
    const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("VALDO_REG"), [&](const host::TraceEvent &event) {
        changes += event.text("NAME") + "=" + std::to_string(event.number("VALUE")) + " ";
    });
    EXPECT_EQ(machine.run(10'000).exitCode, 5);
    EXPECT_NE(changes.find("R0=5 R1=10 "), std::string::npos) << changes;
}

TEST(CustomDatapath, ChangesTheBytesOfVectorsThatABlockChooses)
{
    SumPlugin plugin("sum", "here");
    constexpr std::pair<std::uint16_t, int> words[] = {{0x0A10, 0x01030103}, {0x0A90, 0x01010101}}; // vmov r0, s0 or s1
    for (const auto &[word, result] : words) {
        Program program;
        program.mov(0, 0x01010101);
        program.code({0xEEA0, 0x0B10}); // vdup.32 q0, r0
        program.mov(0, 0x02020202);
        program.code({0xEEA2, 0x0B10}); // vdup.32 q1, r0
        program.mov(0, 5);
        program.code({0xEEED, 0x0A10}); // vmsr p0, r0
        program.code({0xFE71, 0x0F4D}); // vpst
        program.code({0xFC30, 0x0242}); // vcx2at p2, q0, q1, #0
        program.code({0xEE10, word});
        program.exit(0);
        host::Machine machine("QOR_Pravo-Plovo", customized);
        program.loadInto(machine);
        ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        EXPECT_EQ(machine.run(10'000).exitCode, result) << word;
    }
}

// The instruction is undefined, but on one model it has made the program a user of the floating-point unit by then. The exception therefore
// saves floating-point registers, too, which bit 4 of LR shows by being 0.
TEST(CustomDatapath, MayGetTheFloatingPointUnitReady)
{
    SumPlugin plugin("sum", "here");
    for (const auto &[model, returnCode] : {std::pair("QOR_Pravo-Pelko", 0xE9), std::pair("QOR_Pravo-Plovo", 0xF9)}) {
        Program program;
        program.handler(usageFault, 0x600, [&] {
            program.code({0x4670}); // mov r0, lr
            program.exit(0);
        });
        program.code({0xED00, 0x0205});
        host::Machine machine(model, customized);
        program.loadInto(machine);
        ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
        EXPECT_EQ(machine.run(10'000).exitCode & 0xFF, returnCode) << model;
    }
}

// The model asks for the plug-in "sum", which isn't there. It lists the others, and goes on without the instructions.
TEST(CustomDatapath, IsMissingWithoutAPluginOfItsName)
{
    constexpr int noCoprocessor = 8;
    SumPlugin b("b", "q"), a("a", "p"), same("a", "r");
    Program program;
    program.code({0xEE00, 0x0205}); // cx1 p2, r0, #5
    program.exit(0);
    host::Machine machine("QOR_Pravo-Plovo", customized);
    program.loadInto(machine);
    testing::internal::CaptureStderr();
    for (SumPlugin *const plugin : {&b, &a, &same})
        kq::registerPlugin(*machine.getModel().getSimulationContext(), *plugin);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "CDE implementation \"a\" (from r) conflicts with \"a\" (from p)\n");
    testing::internal::CaptureStderr();
    EXPECT_EQ(machine.run(10'000).exitCode, noCoprocessor);
    const std::string text = testing::internal::GetCapturedStderr();
    EXPECT_NE(text.find("Could not resolve the CDE implementation \"sum\" for "), std::string::npos) << text;
    EXPECT_NE(text.find("are: \n * \"a\" (from p)\n * \"b\" (from q)\nCDE support will be disabled for "), std::string::npos) << text;
}
