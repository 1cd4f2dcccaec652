// How much faster loops over arrays are with vector instructions of the M profile: each loop is also written without them, for one element
// after another.

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Guest/MProfileProgram.h"

#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

namespace {

constexpr std::uint32_t length = 1024, first = 0x9000, second = 0xB000, result = 0xD000;

// The body of a loop. R0 and R1 point to the current elements of two source arrays, R2 to that of the results, and R4 is a sum.
struct Kernel {
    std::uint32_t size; // log2 of an element's bytes
    std::vector<std::uint32_t> ofVectors; // words of the loop with vectors
    std::vector<std::uint16_t> ofElements; // halfwords of the loop without vectors
};
// sum += a * b
const Kernel products8{0, {0xECB01E10, 0xECB13E10, 0xFEF04F22}, {0xF810, 0x5B01, 0xF811, 0x6B01, 0xFB05, 0x4406}};
const Kernel products16{1, {0xECB01E88, 0xECB13E88, 0xFEF04E22}, {0xF830, 0x5B02, 0xF831, 0x6B02, 0xFB05, 0x4406}};
// c = the greater of a and b, by a comparison
const Kernel greater32{2, {0xECB01F04, 0xECB13F04, 0xFE211F02, 0xFE310F03, 0xECA21F04},
                       {0xF850, 0x5B04, 0xF851, 0x6B04, 0x42B5, 0xBFB8, 0x4635, 0xF842, 0x5B04}};
// c = a < b ? a : a - b, by a VPT block
const Kernel differences32{2, {0xECB01F04, 0xECB13F04, 0xFE611F02, 0xFF200842, 0xECA21F04},
                           {0xF850, 0x5B04, 0xF851, 0x6B04, 0x42B5, 0xBFA8, 0x1BAD, 0xF842, 0x5B04}};
// c = the greater of a and b, of half precision
const Kernel greaterHalves{1, {0xECB01E88, 0xECB13E88, 0xFE311F02, 0xFE310F03, 0xECA21E88}, {}};
// c = a * b * 2 of fractions, rounded
const Kernel fractions16{1, {0xECB01E88, 0xECB13E88, 0xFF100B42, 0xECA21E88},
                         {0xF930, 0x5B02, 0xF931, 0x6B02, 0xFB15, 0xF506, 0xF505, 0x4580, 0x13ED, 0xF305, 0x050F, 0xF822, 0x5B02}};

void run(benchmark::State &state, const Kernel &kernel, bool usesVectors)
{
    MProfileProgram program;
    program.write(MProfileProgram::systemControl + 0xD88, 0xF << 20); // CPACR
    program.mov(8, 0);
    const std::uint32_t again = program.here();
    program.mov(0, first);
    program.mov(1, second);
    program.mov(2, result);
    program.mov(3, length);
    const auto instruction = [&](std::uint32_t word) { program.code({static_cast<std::uint16_t>(word >> 16), static_cast<std::uint16_t>(word)}); };
    if (usesVectors)
        instruction(0xF003E001 | kernel.size << 20); // dlstp lr, r3
    const std::uint32_t loop = program.here();
    if (usesVectors) {
        for (const std::uint32_t word : kernel.ofVectors)
            instruction(word);
        const std::uint32_t distance = program.here() + 4 - loop;
        instruction(0xF01FC001 | (distance >> 2 & 0x3FF) << 1 | (distance >> 1 & 1) << 11); // letp lr, loop
    } else {
        for (const std::uint16_t halfword : kernel.ofElements)
            program.code({halfword});
        program.code({0x3B01}); // subs r3, #1
        program.branchIf(MProfileProgram::NotEqual, loop);
    }
    program.code({0xF108, 0x0801}); // add r8, r8, #1
    program.code({static_cast<std::uint16_t>(0xE000 | ((again - program.here() - 4) / 2 & 0x7FF))});

    host::Machine machine("QOR_Pravo-Plovo", {{"MVE", "2"}});
    program.loadInto(machine);
    std::vector<std::uint16_t> numbers(3 * 4096);
    for (std::size_t i = 0; i < numbers.size(); ++i)
        numbers[i] = static_cast<std::uint16_t>(i * 40503) & 0xBFFF; // no NaN
    machine.write(first, numbers.data(), numbers.size() * 2);
    const auto turns = [&] { return machine.getCore().getState().r[8]; };
    machine.run(1'000'000);
    const std::uint32_t before = turns();
    for ([[maybe_unused]] auto _ : state)
        machine.run(5'000'000);
    state.SetItemsProcessed(static_cast<std::int64_t>(turns() - before) * length);
}

} // namespace

#define BOTH_WAYS(kernel) \
    BENCHMARK_CAPTURE(run, kernel##_vectors, kernel, true); \
    BENCHMARK_CAPTURE(run, kernel##_elements, kernel, false)

BOTH_WAYS(products8);
BOTH_WAYS(products16);
BOTH_WAYS(greater32);
BOTH_WAYS(differences32);
BOTH_WAYS(fractions16);
BENCHMARK_CAPTURE(run, greaterHalves_vectors, greaterHalves, true);
