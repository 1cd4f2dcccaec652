#include "Debug/AttachedDebugger.h"
#include "Guest/GuestProgram.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace zorvane;

namespace {

constexpr std::uint32_t secureMonitorSpace = 0;

// Waits in a loop until a word in memory isn't zero, calls a function that stores a sum, and exits with that.
class WaitingProgram : public GuestProgram {
public:
    static constexpr std::uint64_t word = 0x4000, function = 0x400;
    std::uint64_t loop, behindLoop, afterCall;

    WaitingProgram()
    {
        mov(9, word);
        mov(6, 1);
        loop = here();
        addConstant(5, 5, 1);
        load(3, 9);
        branchIfZero(3, loop);
        behindLoop = here();
        call(function);
        afterCall = here();
        load(4, 9);
        exit(4);
        at(function);
        add(4, 3, 6);
        store(4, 9);
        ret();
    }
};

std::string modelOf(Oski &target)
{
    OskiTargetFeatures_t features;
    target.OskiGetTargetFeatures(&features);
    return features.targetName;
}

}

TEST(CoreOski, ARunningProgramIsStoppedChangedAndEndsRight)
{
    const WaitingProgram program;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    AttachedDebugger debugger(machine);
    EXPECT_EQ(modelOf(debugger.target), "QOR_Sarnv8-A_MP");

    debugger.start();
    debugger.stop();
    const std::uint64_t pc = debugger.target.OskiGetPC();
    EXPECT_GE(pc, program.loop);
    EXPECT_LT(pc, program.behindLoop);
    EXPECT_EQ(debugger.read("X9"), program.word);

    // It goes on where it is told.
    const std::uint32_t atFunction = debugger.breakAt(program.function);
    const std::uint64_t value = 30;
    debugger.writeMemory(secureMonitorSpace, program.word, &value, sizeof value);
    EXPECT_EQ(debugger.go(), atFunction);
    EXPECT_EQ(debugger.target.OskiGetPC(), program.function);
    EXPECT_EQ(debugger.read("X30"), program.afterCall);
    EXPECT_EQ(debugger.read("X3"), value);
    debugger.write("X6", 12);

    EXPECT_EQ(debugger.step(), 0u);
    EXPECT_EQ(debugger.read("X4"), 42u) << "the instruction at the breakpoint is executed, once";
    EXPECT_EQ(debugger.readMemory(secureMonitorSpace, program.word), value);
    EXPECT_EQ(debugger.step(2), 0u);
    EXPECT_EQ(debugger.target.OskiGetPC(), program.afterCall);
    EXPECT_EQ(debugger.readMemory(secureMonitorSpace, program.word), 42u);

    debugger.letGo();
    const host::Machine::Result result = debugger.finish();
    EXPECT_EQ(result.end, host::Machine::Result::Exited);
    EXPECT_EQ(result.exitCode, 42);
}
