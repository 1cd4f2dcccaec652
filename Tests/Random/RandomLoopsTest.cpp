#include "Core/Component/Core.h"
#include "Guest/LeveledProgram.h"
#include "Random/Effort.h"

#include <gtest/gtest.h>

#include <optional>
#include <random>
#include <span>
#include <vector>

// A loop that is executed often gets a second translation as a whole, which must do the same as the first. The test runs random loops, and
// compares with a run in which a tool listens to the core: there are no second translations then.

namespace {

constexpr std::uint64_t start = 0x20000, memory = 0x40000, memorySize = 0x8000, results = 0x50000, resultSize = 0x400, loops = 16;
constexpr unsigned base = 16, moving = 17, counter = 18, limit = 19; // numbers of X registers; the random instructions use X0 to X15

// An instruction word, and a mask of the bits that are replaced by random ones.
struct Instruction {
    std::uint32_t word, random;
};
constexpr Instruction instructions[] = {
    {0x11000000, 0xE03FFDEF}, // ADD, SUB with a constant
    {0x0B000000, 0xE00F01EF}, // ... with a register
    {0x0B000000, 0xE00F7DEF},
    {0x0B200000, 0xE00FEDEF}, // ... of which a part is extended
    {0x0A000000, 0xE0EF7DEF}, // AND, ORR, EOR
    {0x92400000, 0xE03F1DEF},
    {0x2A0003E0, 0x800F000F}, // MOV
    {0x2A0503E5, 0}, {0x2A4503E5, 0}, {0x53007CA5, 0}, {0x138500A5, 0}, // W5 to itself, in four ways that all clear the upper half of X5
    {0x3100001F, 0xC03FFDE0}, // CMN, CMP
    {0x2B00001F, 0xC00F01E0},
    {0x6A00001F, 0x800F01E0}, // TST
    {0x52800000, 0x801FFFEF}, // MOVZ
    {0xF2800000, 0x007FFFEF}, // MOVK
    {0x10000000, 0xE0FFFFEF}, // ADR, ADRP
    {0x93400000, 0x403FFDEF}, // bit fields
    {0x13000000, 0x401F7DEF},
    {0xB3400000, 0x003FFDEF}, // BFM
    {0x13800000, 0x000F7DEF}, // EXTR
    {0x93C00000, 0x000FFDEF},
    {0x1AC02000, 0x800F0DEF}, // shifts by a register
    {0x1B000000, 0x800FBDEF}, // MADD, MSUB
    {0x9B200000, 0x008FBDEF}, // SMADDL, SMSUBL, UMADDL, UMSUBL
    {0x9B407C00, 0x008F01EF}, // SMULH, UMULH
    {0x1A800000, 0xC00F75EF}, // CSEL and its like, with the conditions EQ to VC
    {0x1A9F07E0, 0x8000700F}, // CSET
    {0x3A400000, 0xC00F71EF}, // CCMN, CCMP
    {0x39000000 | base << 5, 0xC07FFC0F}, // loads and stores
    {0x3900001F | base << 5, 0xC03FFC00}, // ... of XZR
    {0x38205800 | counter << 16 | base << 5, 0xC040A00F}, // ... with the loop's counter as index
    {0xF8000400 | moving << 5, 0x0047F80F},
    {0xC8DFFC00 | base << 5, 0x0000000F}, // LDAR
    {0x39800000 | base << 5, 0x407FFC0F}, // loads of signed numbers
    {0xB9800000 | base << 5, 0x003FFC0F},
    {0x29005000 | base << 5, 0x805F800F}, // pairs with X20
    {0x69405000 | base << 5, 0x001F800F}, // ... of signed numbers
    {0xAD005000 | base << 5, 0x005F800F}, // ... with V20
    {0x3D800000 | base << 5, 0x0047FC1F},
    {0x3CA05800 | counter << 16 | base << 5, 0x0040A01F},
    {0xFD000000 | base << 5, 0x007FFC1F},
    {0x1E200800, 0x005F33FF}, // FMUL, FDIV, FADD, FSUB
    {0x1E61C000, 0x000003FF}, // FSQRT
    {0x1E604000, 0x000003FF}, // FMOV
    {0x9E660000, 0x000101EF},
    {0x4E20D400, 0x00FF03FF}, // FADD, FSUB of vectors
    {0x6E60DC00, 0x001F23FF}, // FMUL, FDIV of vectors
    {0x4E60CC00, 0x009F03FF}, // FMLA, FMLS of vectors
    {0x4E208400, 0x20DF03FF}, // ADD, SUB of vectors
    {0x0E208400, 0x209F03FF},
    {0x1E220000, 0x804001FF}, // SCVTF
};
constexpr Instruction branches[] = { // branches over the next instruction
    {0x54000040, 7}, {0x54000048, 5}, {0x5400004A, 1}, // B.cond
    {0x34000040, 0x8100000F}, // CBZ, CBNZ
    {0x36000040, 0x81F8000F}, // TBZ, TBNZ
};

// Writes a loop of random instructions. Afterwards it stores all registers at "results".
void addLoop(GuestProgram &program, std::mt19937 &random, std::uint64_t results)
{
    for (unsigned reg = 0; reg < 16; ++reg)
        program.mov(reg, random() % 2 ? std::uint64_t{random()} << 32 | random() : random() % 8);
    program.mov(base, memory);
    const bool countsDown = random() % 2; // and ends with CBNZ, which leaves the condition flags alone; others end with a comparison
    const std::uint64_t iterations = 1200 + random() % 500;
    program.mov(counter, countsDown ? iterations : 0);
    program.mov(limit, iterations);
    for (unsigned reg = 0; reg < 32; ++reg)
        program.word(0x3DC00000 | reg << 10 | base << 5 | reg);
    program.word(0xD51B443F);                     // clears FPSR
    program.word(0xF100001F | (random() & 0xFFDE0)); // a comparison that sets the condition flags at random before the loop
    const std::uint64_t head = program.here();
    program.mov(moving, memory + memorySize / 2);
    const auto addOneOf = [&](std::span<const Instruction> choice) {
        const Instruction &chosen = choice[random() % choice.size()];
        program.word(chosen.word | (random() & chosen.random));
    };
    for (unsigned left = 1 + random() % (random() % 4 ? 12 : 48); left; --left) {
        if (random() % 4 == 0)
            addOneOf(branches);
        addOneOf(instructions);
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
    for (const std::uint32_t read : {0xD53B4200, 0xD53B4420}) { // stores NZCV and FPSR
        program.word(read);
        program.word(0xF8008400 | base << 5);
    }
}

GuestProgram makeProgram(std::mt19937 &random)
{
    TranslatedProgram program;
    program.set({3, 0, 1, 0, 2}, 3 << 20); // lets EL1 use floating point
    program.isb();
    program.branch(start);
    program.at(start);
    constexpr std::uint64_t infinity = 0x7FF0000000000000;
    for (std::uint64_t at = 0; at < memorySize; at += 8)
        program.data(memory + at, random() % 4 ? 0x3FF0000000000000 + (std::uint64_t{random()} << 20) : random() % 4 ? random() : infinity);
    for (unsigned loop = 0; loop < loops; ++loop)
        addLoop(program, random, results + loop * resultSize);
    program.exit(31);
    return program;
}

struct Outcome {
    std::uint64_t instructions;
    std::vector<std::uint64_t> data = std::vector<std::uint64_t>((memorySize + loops * resultSize) / 8);
    bool operator==(const Outcome &) const = default;
};

Outcome run(const GuestProgram &program, bool isWatched)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    std::optional<host::TraceListener> listener;
    if (isWatched)
        listener.emplace(*machine.getCore().getTraceRegistry().FindTraceSource("EXCEPTION"), [](const host::TraceEvent &) {});
    EXPECT_EQ(machine.run(3'000'000).end, host::Machine::Result::Exited);
    Outcome outcome{machine.instructionCount()};
    machine.read(memory, outcome.data.data(), memorySize);
    machine.read(results, &outcome.data[memorySize / 8], loops * resultSize);
    return outcome;
}

} // namespace

TEST(RandomLoops, DoTheSameAsBeforeTheyWereTranslatedAgain)
{
    for (const unsigned seed : randomSeeds(100)) {
        std::mt19937 random(seed);
        const GuestProgram program = makeProgram(random);
        ASSERT_EQ(run(program, false), run(program, true)) << "seed " << seed;
    }
}
