// What small kernels of M-profile cores do all the time, in nanoseconds for one turn of a loop: exceptions, task switches, and accesses to
// pages that a region of the MPU divides.

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Guest/MProfileProgram.h"

#include <benchmark/benchmark.h>

#include <functional>

namespace {

constexpr std::uint32_t space = MProfileProgram::systemControl, handlerCode = 0x2000, data = 0xA000;
constexpr unsigned supervisorCall = 11, pendSv = 14;

void regionOf32Bytes(MProfileProgram &program, std::uint32_t address)
{
    constexpr std::uint32_t number = space + 0xD98, base = space + 0xD9C, attributes = space + 0xDA0, control = space + 0xD94, onWithDefaultMap = 5;
    program.write(number, 0);
    program.write(base, address);
    program.write(attributes, 3 << 24 | 1 << 28 | 4 << 1 | 1);
    program.write(control, onWithDefaultMap);
    program.code({0xF3BF, 0x8F6F}); // isb
}

// One measured loop. "prepare" writes the guest's code before the loop, "repeat" the loop's body.
struct Task {
    std::function<void(MProfileProgram &)> prepare, repeat;
};
const Task systemCall{[](MProfileProgram &program) { program.handler(supervisorCall, handlerCode, [&] { program.returnToCaller(); }); },
                      [](MProfileProgram &program) { program.svc(); }};
const Task pendingSwitch{[](MProfileProgram &program) {
                             program.handler(pendSv, handlerCode, [&] { program.returnToCaller(); });
                             program.mov(4, space + 0xD04);
                             program.mov(5, 1 << 28);
                         },
                         [](MProfileProgram &program) { program.store(5, 4); }};
const Task codeBesideRegion{[](MProfileProgram &program) { regionOf32Bytes(program, program.here() + 0x100 - program.here() % 32); },
                            [](MProfileProgram &program) { program.code({0x3001, 0x3001, 0x3001, 0x3001}); }}; // adds r0, #1
const Task loadBesideRegion{[](MProfileProgram &program) {
                                regionOf32Bytes(program, data + 0x200);
                                program.mov(4, data);
                            },
                            [](MProfileProgram &program) {
                                program.load(0, 4);
                                program.store(0, 4);
                            }};
// A region moves from page to page, as when a kernel guards the stack of the next task.
const Task regionChange{[](MProfileProgram &program) {
                            regionOf32Bytes(program, data);
                            program.mov(4, space + 0xD9C);
                            program.mov(5, data);
                            program.mov(3, data + 0x1000);
                        },
                        [](MProfileProgram &program) {
                            program.store(3, 4);
                            program.load(0, 5);
                            program.store(5, 4);
                            program.load(0, 5);
                        }};
// The region that guards a stack moves within a page; software then accesses four words of that page.
const Task guardMoves{[](MProfileProgram &program) {
                          regionOf32Bytes(program, data + 0x200);
                          program.mov(4, space + 0xD9C);
                          program.mov(5, data);
                          program.mov(3, data + 0x400);
                          program.mov(2, data + 0x200);
                      },
                      [](MProfileProgram &program) {
                          for (const unsigned guard : {3u, 2u}) {
                              program.store(guard, 4);
                              for (const std::uint16_t word : {0, 8, 16, 31})
                                  program.code({static_cast<std::uint16_t>(0x6828 | word << 6), static_cast<std::uint16_t>(0x6028 | word << 6)}); // ldr, str r0, [r5, #...]
                          }
                      }};
// The MPU is switched off and on again, as kernels do around changes of its regions. Software then accesses eight pages.
const Task unitOffAndOn{[](MProfileProgram &program) {
                            regionOf32Bytes(program, data);
                            program.mov(1, 5);
                            program.mov(2, 0x1000);
                            program.mov(4, space + 0xD94);
                            program.mov(5, 0x30000);
                        },
                        [](MProfileProgram &program) {
                            program.mov(0, 0);
                            program.store(0, 4);
                            program.store(1, 4);
                            program.code({0xF3BF, 0x8F6F, 0x462E}); // isb; mov r6, r5
                            for (unsigned page = 0; page < 8; ++page)
                                program.code({0x6837, 0x6037, 0x18B6}); // ldr r7, [r6]; str r7, [r6]; adds r6, r6, r2
                        }};
// Both the program and the handler calculate with floating-point registers, so that the core has to save and restore them.
const Task systemCallWithFloats{[](MProfileProgram &program) {
                                    program.write(space + 0xD88, 0xF << 20); // CPACR
                                    program.handler(supervisorCall, handlerCode, [&] { program.code({0xEE70, 0x0A20, 0x4770}); }); // vadd.f32 s1, s0, s1; bx lr
                                },
                                [](MProfileProgram &program) { program.code({0xEE70, 0x0A20, 0xDF00}); }};
// The guest reads a counter: that of the system timer, or that of cycles.
template <std::uint32_t address>
const Task unitRegister{[](MProfileProgram &program) { program.mov(4, address); }, [](MProfileProgram &program) { program.load(0, 4); }};

void run(benchmark::State &state, const Task &task)
{
    MProfileProgram program;
    program.mov(0, 0);
    program.code({0x4680}); // mov r8, r0
    task.prepare(program);
    const std::uint32_t start = program.here();
    task.repeat(program);
    program.code({0xF108, 0x0801}); // add r8, r8, #1
    program.code({static_cast<std::uint16_t>(0xE000 | ((start - program.here() - 4) / 2 & 0x7FF))});

    host::Machine machine("QOR_Pravo-Oskel", {});
    program.loadInto(machine);
    const auto turns = [&] { return machine.getCore().getState().r[8]; };
    machine.run(100'000);
    const std::uint32_t before = turns();
    for ([[maybe_unused]] auto _ : state)
        machine.run(5'000'000);
    state.counters["each"] = benchmark::Counter(turns() - before, benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

} // namespace

BENCHMARK_CAPTURE(run, systemCall, systemCall);
BENCHMARK_CAPTURE(run, pendingSwitch, pendingSwitch);
BENCHMARK_CAPTURE(run, codeBesideRegion, codeBesideRegion);
BENCHMARK_CAPTURE(run, loadBesideRegion, loadBesideRegion);
BENCHMARK_CAPTURE(run, regionChange, regionChange);
BENCHMARK_CAPTURE(run, guardMoves, guardMoves);
BENCHMARK_CAPTURE(run, unitOffAndOn, unitOffAndOn);
BENCHMARK_CAPTURE(run, systemCallWithFloats, systemCallWithFloats);
BENCHMARK_CAPTURE(run, timerRegister, unitRegister<space + 0x18>);
BENCHMARK_CAPTURE(run, cycleCounter, unitRegister<0xE0001004>);
