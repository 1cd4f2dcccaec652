// The time, in nanoseconds, of one turn of loops that do little but change the state of the processor, and of loops that run while a
// debugger, a watchpoint or a trace listener observes the core.

#include "Core/Component/Core.h"
#include "Framework/TraceListener.h"
#include "Guest/InterruptedProgram.h"

#include <benchmark/benchmark.h>

#include <initializer_list>

namespace {

constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1}, mdscr{2, 0, 0, 2, 2}, dbgwvr0{2, 0, 0, 0, 6}, dbgwcr0{2, 0, 0, 0, 7}, oslar{2, 0, 1, 0, 4},
    pmcr{3, 3, 9, 12, 0}, pmcntenset{3, 3, 9, 12, 1}, pmccntr{3, 3, 9, 13, 0}, cntvct{3, 3, 14, 0, 2};
constexpr SysRegEncoding eventCount(unsigned n) { return {3, 3, 14, 8, n}; }
constexpr SysRegEncoding eventType(unsigned n) { return {3, 3, 14, 12, n}; }
constexpr std::uint64_t data = 0x9000;

// Reports the time of one turn of the program's loop, which executes "length" instructions.
void measure(benchmark::State &state, host::Machine &machine, std::uint64_t length, std::uint64_t instructions = 5'000'000)
{
    if (const auto result = machine.run(instructions); result.end != host::Machine::Result::LimitReached)
        state.SkipWithError(result.message.c_str());
    for ([[maybe_unused]] auto _ : state)
        machine.run(instructions);
    const double turns = static_cast<double>(state.iterations() * instructions) / static_cast<double>(length);
    state.counters["each"] = benchmark::Counter(turns, benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

void run(benchmark::State &state, const GuestProgram &program, std::uint64_t length, const host::Settings &settings = {}, std::uint64_t instructions = 5'000'000)
{
    host::Machine machine("QOR_Sarnv8-A_MP", settings);
    program.loadInto(machine);
    measure(state, machine, length, instructions);
}

void loop(benchmark::State &state, std::initializer_list<std::uint32_t> before, std::initializer_list<std::uint32_t> words, const host::Settings &settings = {})
{
    GuestProgram program;
    for (const std::uint32_t word : before)
        program.word(word);
    const std::uint64_t start = program.here();
    for (const std::uint32_t word : words)
        program.word(word);
    program.branch(start);
    run(state, program, words.size() + 1, settings);
}

void systemCall(benchmark::State &state)
{
    LeveledProgram program;
    program.goToEL0();
    const std::uint64_t start = program.here();
    program.svc(0);
    program.branch(start);
    program.at(vectorsEL1 + fromLowerLevel);
    program.eret();
    run(state, program, 3);
}

// Short runs show what it costs to start and to end one. Each executes exactly as many instructions as were asked for.
void shortRun(benchmark::State &state)
{
    GuestProgram program;
    program.addConstant(0, 0, 1);
    program.branch(0);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    measure(state, machine, 1'000, 1'000);
}

// The guest reads a counter while five event counters count.
void readCounter(benchmark::State &state, SysRegEncoding counter)
{
    LeveledProgram program({{mdcrEL3, 1 << 17}});
    for (unsigned i = 0; i < 5; ++i)
        program.set(eventType(i), 6 + i);
    program.set(pmcntenset, 0x8000001F);
    program.set(pmcr, 1);
    program.isb();
    const std::uint64_t start = program.here();
    program.mrs(0, counter);
    program.branch(start);
    run(state, program, 2);
}

// The guest has a watchpoint at other bytes of the page that it accesses.
void besideWatchpoint(benchmark::State &state)
{
    constexpr std::uint64_t bothLevelsAndKinds = 0x1FFF, enabled = 1 << 15 | 1 << 13;
    constexpr std::uint32_t unmaskDebugExceptions = 0xD50348FF;
    TranslatedProgram program;
    program.set(oslar, 0);
    program.set(dbgwvr0, data + 0x800);
    program.set(dbgwcr0, bothLevelsAndKinds);
    program.set(mdscr, enabled);
    program.isb();
    program.mov(1, data);
    program.word(unmaskDebugExceptions);
    const std::uint64_t start = program.here();
    program.load(0, 1);
    program.store(0, 1);
    program.branch(start);
    run(state, program, 3);
}

// Reports the time of one increment of a word that two cores increment in turn. Each executes "hint" whenever it looks whether its turn has
// come, and "signal" when it has written. Without a hint, a core waits for many more instructions. The simulator skips most of them, but
// counts them: such a run needs more instructions for as many turns.
void handOver(benchmark::State &state, std::uint64_t instructions, std::uint32_t hint, std::uint32_t signal,
              std::uint32_t load = 0xC8DFFC22 /* ldar x2, [x1] */)
{
    TranslatedProgram program;
    program.mrs(0, mpidr);
    program.extract(0, 0, 0, 8);
    program.mov(1, data);
    const std::uint64_t wait = program.here() + 4;
    program.branch(wait + 4);
    program.word(hint);
    program.word(load);
    program.word(0x92400043);                                                // and x3, x2, #1
    program.word(0xEB00007F);                                                // cmp x3, x0
    program.word(0x54000001 | ((wait - program.here()) / 4 & 0x7FFFF) << 5); // b.ne
    program.addConstant(2, 2, 1);
    program.word(0xC89FFC22); // stlr x2, [x1]
    program.word(signal);
    program.branch(wait + 4);

    host::Machine machine("QOR_Sarnv8-A_MP", {{"NUM_CORES", "2"}});
    program.loadInto(machine);
    machine.run(instructions);
    const auto turns = [&] {
        std::uint64_t count = 0;
        machine.read(data, &count, sizeof count);
        return static_cast<double>(count);
    };
    const double before = turns();
    for ([[maybe_unused]] auto _ : state)
        machine.run(instructions);
    state.counters["each"] = benchmark::Counter(turns() - before, benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

// Reports the time of one instruction. A trace listener receives these fields of each event, or all fields if none are given.
void traced(benchmark::State &state, const char *source, std::initializer_list<const char *> fields)
{
    GuestProgram program;
    program.addConstant(0, 0, 1);
    program.add(1, 1, 0);
    program.subtract(2, 1, 0);
    program.branch(0);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    const kq::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource(source), [](const kq::TraceEvent &) {}, fields);
    measure(state, machine, 1, 100'000);
}

// The guest writes eight bytes to "/dev/null" by a semihosting call.
void writeBySemihosting(benchmark::State &state)
{
    constexpr std::uint64_t nowhere = 0x6C756E2F7665642F, end = 0x6C; // "/dev/null"
    constexpr std::uint64_t block = 0x8000, opening = 0x8100, name = 0x8200;
    constexpr std::uint32_t call = 0xD45E0000; // hlt #0xF000
    GuestProgram program;
    program.data(block + 8, data);
    program.data(block + 16, 8);
    program.data(opening, name);
    program.data(opening + 8, 4); // to write
    program.data(opening + 16, 9);
    program.data(name, nowhere);
    program.data(name + 8, end);
    program.mov(0, 1);
    program.mov(1, opening);
    program.word(call);
    program.mov(1, block);
    program.store(0, 1);
    const std::uint64_t start = program.here();
    program.mov(0, 5);
    program.word(call);
    program.branch(start);
    run(state, program, 3, {}, 30'000);
}

// The guest calls functions in turn, each of which lies on a page of its own. The more there are, the fewer of them are found in the tables
// of recent branch targets and pages.
void callManyPages(benchmark::State &state)
{
    constexpr std::uint64_t first = 0x100000, distance = 0x1000;
    const auto count = static_cast<std::uint64_t>(state.range(0));
    GuestProgram program;
    program.mov(3, first + distance * count);
    program.mov(4, first);
    const std::uint64_t start = program.here();
    program.word(0xAA0403E1); // mov x1, x4
    const std::uint64_t next = program.here();
    program.word(0xD63F0020);                                                // blr x1
    program.word(0x91400421);                                                // add x1, x1, #4096
    program.word(0xEB03003F);                                                // cmp x1, x3
    program.word(0x54000001 | ((next - program.here()) / 4 & 0x7FFFF) << 5); // b.ne
    program.branch(start);
    for (std::uint64_t i = 0; i < count; ++i) {
        program.at(first + i * distance);
        program.addConstant(0, 0, 1);
        program.ret();
    }
    run(state, program, 6);
}

void changeEndianness(benchmark::State &state)
{
    constexpr std::uint32_t code[] = {0xF1010200, 0xF1010000, 0xEAFFFFFC}; // setend be; setend le; b 0
    host::Machine machine("QOR_Sarnv8-A_MP", {{"cpu0.CONFIG64", "0"}});
    machine.write(0, code, sizeof code);
    measure(state, machine, 3);
}

void systemCallOfAArch32(benchmark::State &state)
{
    constexpr std::uint64_t vectors = 0x1000, supervisorCall = 8;
    constexpr std::uint32_t code[] = {0xE3A00A01, 0xEE0C0F10, 0xF1020010, 0xEF000000, 0xEAFFFFFD}; // vectors to VBAR, cps #16; svc #0; b
    constexpr std::uint32_t handler = 0xE1B0F00E;                                                  // movs pc, lr
    host::Machine machine("QOR_Sarnv8-A_MP", {{"cpu0.CONFIG64", "0"}});
    machine.write(0, code, sizeof code);
    machine.write(vectors + supervisorCall, &handler, sizeof handler);
    measure(state, machine, 3);
}

constexpr std::uint32_t nop = 0xD503201F, yield = 0xD503203F, waitForEvent = 0xD503205F, sendEvent = 0xD503209F,
                        loadExclusive = 0xC85FFC22; // ldaxr x2, [x1]

} // namespace

BENCHMARK(systemCall);
BENCHMARK(systemCallOfAArch32);
BENCHMARK_CAPTURE(loop, dmb, {}, {0xD5033BBF});
BENCHMARK_CAPTURE(loop, dsb, {}, {0xD5033F9F});
BENCHMARK_CAPTURE(loop, isb, {}, {0xD5033FDF});
BENCHMARK_CAPTURE(loop, maskInterrupts, {}, {0xD53B4220, 0xD50342DF, 0xD51B4220}); // mrs x0, daif; msr daifset, #2; msr daif, x0
BENCHMARK_CAPTURE(loop, restoreReturnState, {}, {0xD5184020, 0xD5184000, 0xD5184100}); // msr elr_el1, x0; msr spsr_el1, x0; msr sp_el0, x0
BENCHMARK_CAPTURE(loop, allowSpeculation, {}, {0xD503413F, 0xD503403F}, {{"pstate_ssbs_type", "2"}}); // msr ssbs, #1; msr ssbs, #0
BENCHMARK_CAPTURE(loop, changeRounding, {}, {0xD26A0000, 0xD51B4400}); // eor x0, x0, #0x400000; msr fpcr, x0
BENCHMARK_CAPTURE(loop, signAndAuthenticate, {0xD53E1000, 0xB2610000, 0xD51E1000, 0xD5033FDF}, {0xD503233F, 0xD50323BF}, {{"has_qor_v8-3", "1"}});
BENCHMARK(changeEndianness);
BENCHMARK_CAPTURE(handOver, silently, 100'000'000, nop, nop);
BENCHMARK_CAPTURE(handOver, yielding, 1'000'000, yield, nop);
BENCHMARK_CAPTURE(handOver, waiting, 1'000'000, waitForEvent, sendEvent);
BENCHMARK_CAPTURE(handOver, waitingForStore, 1'000'000, waitForEvent, nop, loadExclusive);
BENCHMARK(shortRun);
BENCHMARK_CAPTURE(readCounter, events, eventCount(2));
BENCHMARK_CAPTURE(readCounter, cycles, pmccntr);
BENCHMARK_CAPTURE(readCounter, time, cntvct);
BENCHMARK(besideWatchpoint);
BENCHMARK(writeBySemihosting);
BENCHMARK_CAPTURE(traced, instructions, "INST", {});
BENCHMARK_CAPTURE(traced, instructionsWithoutText, "INST", {"PC", "OPCODE"});
BENCHMARK_CAPTURE(traced, starts, "INST_START", {});
BENCHMARK_CAPTURE(traced, nothing, "EXCEPTION_RAISE", {});
BENCHMARK(callManyPages)->Arg(64)->Arg(2'000)->Arg(10'000);
