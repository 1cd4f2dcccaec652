#include "Core/Component/Core.h"
#include "Guest/LeveledProgram.h"
#include "Random/Effort.h"

#include <gtest/gtest.h>

#include <optional>
#include <random>
#include <vector>

// Loops that are executed often are translated once more. They must do what they did before: while somebody listens to the core,
// there are no such translations.

namespace {

constexpr std::uint64_t start = 0x20000, memory = 0x40000, memorySize = 0x8000, results = 0x50000, resultSize = 0x400;
constexpr unsigned base = 16, moving = 17, counter = 18, limit = 19; // X registers besides X0 to X15, which instructions use

// Instructions with the bits that may be anything.
constexpr struct {
    std::uint32_t word, random;
} instructions[] = {
    {0x11000000, 0xE03FFDEF}, // ADD, SUB with a constant
    {0x0B000000, 0xE00F7DEF}, // ... with a register
    {0x0B206000, 0xC00F8DEF},
    {0x0A000000, 0xE0EF7DEF}, // AND, ORR, EOR
    {0x92400000, 0xE03F1DEF},
    {0x2A0503E5, 0}, {0x53007CA5, 0}, // MOV W5, W5 and LSR W5, W5, #0: the upper half goes
    {0x52800000, 0x801FFFEF}, // MOVZ
    {0x93400000, 0x403FFDEF}, // bit fields
    {0x1AC02000, 0x800F0DEF}, // shifts by a register
    {0x1B000000, 0x800FBDEF}, // MADD, MSUB
    {0x9BA00000, 0x000FBDEF}, // UMADDL, UMSUBL
    {0x1A800000, 0xC00F75EF}, // CSEL and its like, of seven conditions
    {0x3A400000, 0xC00F71EF}, // CCMN, CCMP
    {0x39000000 | base << 5, 0xC07FFC0F}, // loads and stores
    {0xF8000400 | moving << 5, 0x0047F80F},
    {0x29005000 | base << 5, 0x805F800F}, // pairs with X20
    {0x3D800000 | base << 5, 0x0047FC1F},
    {0xFD000000 | base << 5, 0x007FFC1F},
    {0x1E600800, 0x001F33FF}, // FMUL, FDIV, FADD, FSUB
    {0x4E60D400, 0x00BF03FF}, // FADD, FSUB of vectors
    {0x6E60DC00, 0x001F03FF}, // FMUL of vectors
    {0x4EE08400, 0x201F03FF}, // ADD, SUB of vectors
    {0x9E620000, 0x000001FF}, // SCVTF
};

GuestProgram makeProgram(std::mt19937 &random)
{
    TranslatedProgram program;
    program.set({3, 0, 1, 0, 2}, 3 << 20); // floating point is allowed
    program.isb();
    program.branch(start);
    program.at(start);
    for (std::uint64_t at = 0; at < memorySize; at += 8)
        program.data(memory + at, random() % 4 ? 0x3FF0000000000000 + (std::uint64_t{random()} << 20) : random());
    for (unsigned reg = 0; reg < 16; ++reg)
        program.mov(reg, random() % 2 ? random() : random() % 8);
    program.mov(base, memory);
    const bool countsDown = random() % 2; // and leaves the condition flags alone
    const std::uint64_t iterations = 1200 + random() % 500;
    program.mov(counter, countsDown ? iterations : 0);
    program.mov(limit, iterations);
    for (unsigned reg = 0; reg < 32; ++reg)
        program.word(0x3DC00000 | reg << 10 | base << 5 | reg);
    program.word(0xF100001F | (random() & 0xFFDE0)); // condition flags of other code
    const std::uint64_t head = program.here();
    program.mov(moving, memory + memorySize / 2);
    for (unsigned left = 1 + random() % 16; left; --left) {
        if (random() % 4 == 0)
            program.word(0x54000040 | (random() % 14)); // the next one is left out
        const auto &instruction = instructions[random() % std::size(instructions)];
        program.word(instruction.word | (random() & instruction.random));
    }
    const auto distance = [&] { return ((head - program.here()) / 4 & 0x7FFFF) << 5; };
    if (countsDown) {
        program.word(0xD1000400 | counter << 5 | counter);
        program.word(0xB5000000 | distance() | counter);
    } else {
        program.addConstant(counter, counter, 1);
        program.word(0xEB00001F | limit << 16 | counter << 5);
        program.word(0x54000001 | distance());
    }

    program.mov(base, results);
    for (unsigned reg = 0; reg < 16; ++reg)
        program.word(0xF8008400 | base << 5 | reg);
    for (unsigned reg = 0; reg < 32; ++reg)
        program.word(0x3C810400 | base << 5 | reg);
    program.word(0xD53B4200); // the condition flags into X0
    program.store(0, base);
    program.exit(31);
    return program;
}

struct Outcome {
    std::uint64_t instructions;
    std::vector<std::uint64_t> data = std::vector<std::uint64_t>((memorySize + resultSize) / 8);
    bool operator==(const Outcome &) const = default;
};

Outcome run(const GuestProgram &program, bool isWatched)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    std::optional<host::TraceListener> listener;
    if (isWatched)
        listener.emplace(*machine.getCore().getTraceRegistry().FindTraceSource("EXCEPTION"), [](const host::TraceEvent &) {});
    EXPECT_EQ(machine.run(1'000'000).end, host::Machine::Result::Exited);
    Outcome outcome{machine.instructionCount()};
    machine.read(memory, outcome.data.data(), memorySize);
    machine.read(results, &outcome.data[memorySize / 8], resultSize);
    return outcome;
}

} // namespace

TEST(RandomLoops, DoTheSameAsBeforeTheyWereTranslatedAgain)
{
    for (const unsigned seed : randomSeeds(200)) {
        std::mt19937 random(seed);
        const GuestProgram program = makeProgram(random);
        ASSERT_EQ(run(program, false), run(program, true)) << "seed " << seed;
    }
}
