#include "Debug/AttachedDebugger.h"

#include <fstream>
#include <iterator>
#include <random>

using namespace zorvane;

// Steps, breakpoints and watched accesses at random places must not change what a program does.
TEST(Interference, ProgramsDontNoticeADebugger)
{
    constexpr std::uint64_t turns = 200, stepLimit = 2000; // less than the programs are long
    for (const char *name : {"integer", "many"}) {
        const std::string file = std::string(QUORIN_ROOT "/Guests/") + name;
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        machine.load(file + ".elf");
        AttachedDebugger debugger(machine);
        debugger.startStopped();
        std::mt19937 random(1);
        std::vector<std::uint64_t> places;
        std::uint64_t executed = 0;
        for (std::uint64_t turn = 0; turn < turns; ++turn) {
            places.push_back(debugger.target.OskiGetPC());
            const std::uint64_t place = places[random() % places.size()];
            OskiBptRequest_t request = AttachedDebugger::at(OskiBptProgram, place);
            if (random() % 2) {
                request = AttachedDebugger::at(OskiBptMemory, debugger.read("SP") - 64, 256);
                request.trigger = 1 + random() % 3;
            }
            const std::uint32_t id = debugger.setBreakpoint(request);
            const std::uint64_t count = 1 + random() % stepLimit, before = executed;
            const std::uint32_t hit = debugger.step(count);
            debugger.target.OskiGetInstructionCount(&executed);
            if (!hit) {
                EXPECT_EQ(executed - before, count) << name;
            } else if (request.type == OskiBptProgram) {
                EXPECT_EQ(debugger.target.OskiGetPC(), place) << name;
            }
            EXPECT_EQ(debugger.target.OskiBptClear(id), OskiStatusOk);
        }
        debugger.letGo();
        const std::string result = "exit " + std::to_string(debugger.finish().exitCode) + "\n";
        std::ifstream expected(file + ".txt");
        EXPECT_EQ(debugger.output + result, std::string(std::istreambuf_iterator<char>(expected), {})) << name;
    }
}
