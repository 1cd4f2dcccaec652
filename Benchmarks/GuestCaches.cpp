// What loads and stores cost while the state of caches is modelled, in nanoseconds each.

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Guest/InterruptedProgram.h"
#include "Host/Machine.h"

#include <benchmark/benchmark.h>

namespace {

constexpr std::uint32_t load = 0xF8636822, store = 0xF8236822; // x2 at x1 + x3
constexpr unsigned atOnce = 8;

// The guest accesses the cache lines of an area of 2^log2Size bytes in turn, again and again. The area may be a single line.
void withCaches(benchmark::State &state, std::uint32_t access, unsigned log2Size)
{
    TranslatedProgram program;
    program.mov(1, 0x400000);
    program.mov(3, 0);
    program.mov(21, 0);
    const std::uint64_t start = program.here();
    for (unsigned i = 0; i < atOnce; ++i) {
        program.word(access);
        program.addConstant(3, 3, 64);
        program.word(0x92400063 | (log2Size - 1) << 10); // and x3, x3, #size - 1
    }
    program.addConstant(21, 21, 1);
    program.branch(start);
    host::Machine machine("QOR_Sarnv8-A_MP", {{"dcache-state_modelled", "1"}, {"icache-state_modelled", "1"}});
    program.loadInto(machine);
    const auto accesses = [&] { return machine.getCore().getState().x[21] * atOnce; };
    machine.run(1'000'000);
    const std::uint64_t before = accesses();
    for ([[maybe_unused]] auto _ : state)
        machine.run(2'000'000);
    state.counters["each"] = benchmark::Counter(static_cast<double>(accesses() - before), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

constexpr unsigned oneLine = 6, beyondLevel1 = 16, beyondLevel2 = 21;

} // namespace

BENCHMARK_CAPTURE(withCaches, loadHit, load, oneLine);
BENCHMARK_CAPTURE(withCaches, storeHit, store, oneLine);
BENCHMARK_CAPTURE(withCaches, loadFromLevel2, load, beyondLevel1);
BENCHMARK_CAPTURE(withCaches, storeToLevel2, store, beyondLevel1);
BENCHMARK_CAPTURE(withCaches, loadFromMemory, load, beyondLevel2);
BENCHMARK_CAPTURE(withCaches, storeToMemory, store, beyondLevel2);
