#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Guest/LeveledProgram.h"
#include "Random/Effort.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <random>
#include <sstream>
#include <unistd.h>

// Programs of random words, in each instruction set and at each exception level. Whatever they do, the simulator survives
// it, and does it again: with a code cache that is always full, and from a checkpoint in between.

namespace {

using Machine = host::Machine;

enum class Kind { A64, A32, T32 };

constexpr std::uint64_t code = 0x4000, codeSize = 0x4000, dataStart = 0x10000, dataSize = 0x10000, vectorsOfAArch32 = 0x3000;

std::uint32_t randomWord(Kind kind, std::mt19937 &random)
{
    const std::uint32_t word = random();
    const unsigned choice = random() % 8;
    if (kind == Kind::A64)
        switch (choice) {
        case 0: return 0xD5000000 | (word & 0x3FFFFF);                        // system registers and instructions
        case 1: return 0x38000000 | (word & 0xC7FFFFFF);                      // loads and stores
        case 2: return 0x54000000 | (word & 0xF) | (word >> 20 & 0x3F) << 5;  // conditional branches, not far
        case 3: return 0x0A000000 | (word & 0xF5FFFFFF);                      // calculations
        case 4: return 0x0E000000 | (word & 0xF1FFFFFF);                      // vectors
        default: return word;
        }
    if (kind == Kind::A32)
        switch (choice) {
        case 0: return (word & 0x00FFF0EF) | 0xEE000F10; // MCR and MRC
        case 1: return (word & 0x006FFFFF) | 0xE1000000; // status
        case 2: return (word & 0x0F00003F) | 0x0A000000; // branches
        case 3: return word | 0xF0000000;
        default: return (word & 0x0FFFFFFF) | 0xE0000000;
        }
    switch (choice) {
    case 0: return (word & 0xF0EF00FF) | 0x0F10EE00;
    case 1: return (word & 0x2FFF007F) | 0x8000F380;
    default: return word;
    }
}

// From EL3 to the random words, with handlers that go on behind what they can't do.
GuestProgram makeProgram(Kind kind, unsigned level, std::mt19937 &random)
{
    GuestProgram program;
    const SysRegEncoding elr[] = {elrEL1, {3, 4, 4, 0, 1}, elrEL3};
    const std::uint64_t vectors[] = {vectorsEL1, vectorsEL2, vectorsEL3};
    for (unsigned i = 0; i < 3; ++i)
        for (unsigned vector = 0; vector < 16; ++vector) {
            program.at(vectors[i] + vector * 0x80);
            if (vector % 4 == 0) {
                program.mrs(17, elr[i]);
                program.addConstant(17, 17, 4);
                program.msr(elr[i], 17);
            }
            program.eret();
        }
    program.at(0);
    program.set(scrEL3, (random() & 1) | hypervisorCalls | lowerIsAArch64);
    program.set(hcrEL2, kind != Kind::A64 && level == 1 ? 0 : 1ull << 31);
    program.set(vbarEL1, kind != Kind::A64 && level == 1 ? vectorsOfAArch32 : vectorsEL1);
    program.set(vbarEL2, vectorsEL2);
    program.set(vbarEL3, vectorsEL3);
    program.set({3, 0, 1, 0, 2}, 3 << 20); // floating point
    program.set(elrEL3, code);
    const std::uint64_t modes[] = {0x3C0, 0x3C5, 0x3C9, 0x3CD};
    program.set(spsrEL3, kind == Kind::A64 ? modes[level] : (level ? 0x1D3 : 0x1D0) | (kind == Kind::T32) << 5);
    for (unsigned reg = 0; reg < 31; ++reg)
        program.mov(reg, dataStart + (random() & (dataSize - 8)));
    program.eret();
    for (unsigned vector = 0; vector < 8; ++vector) {
        program.at(vectorsOfAArch32 + 4 * vector);
        program.word(vector < 4 ? 0xE1B0F00E : 0xE25EF004); // movs pc, lr; subs pc, lr, #4
    }
    program.at(code);
    for (unsigned i = 0; i < codeSize / 4; ++i)
        program.word(randomWord(kind, random));
    return program;
}

// What a program could tell two runs apart by.
std::string stateOf(Machine &machine)
{
    std::ostringstream text;
    CoreState &state = machine.getCore().getState();
    text << "instructions " << machine.instructionCount() << std::hex << '\n';
    for (unsigned index = 0; index < 46; ++index)
        text << "register " << std::dec << index << std::hex << ' ' << state.readRegisterByIndex(index) << '\n';
    std::vector<std::uint64_t> memory((dataStart + dataSize) / 8);
    machine.read(0, memory.data(), memory.size() * 8);
    std::uint64_t sum = 0;
    for (const std::uint64_t word : memory)
        sum = (sum ^ word) * 0x9E3779B97F4A7C15 + (sum >> 29);
    text << "memory " << sum << '\n';
    return text.str();
}

// What such a program executes before the next barrier is open: the old code or the new.
bool hasChangedItself(Machine &machine, const GuestProgram &program)
{
    std::vector<std::uint8_t> memory(code + codeSize);
    machine.read(0, memory.data(), memory.size());
    bool result = false;
    program.forEachByte([&](std::uint64_t address, std::uint8_t byte) { result |= memory[address] != byte; });
    return result;
}

}

TEST(RandomPrograms, SurviveAndRepeatThemselves)
{
    constexpr struct {
        Kind kind;
        unsigned level;
    } states[] = {{Kind::A64, 0}, {Kind::A64, 1}, {Kind::A64, 2}, {Kind::A64, 3}, {Kind::A32, 0}, {Kind::A32, 1}, {Kind::T32, 0}, {Kind::T32, 1}};
    const auto directory = std::filesystem::temp_directory_path() / ("quorin-random-" + std::to_string(::getpid()));
    for (unsigned seed = 0; seed < randomCases(24); ++seed) {
        const auto [kind, level] = states[seed % std::size(states)];
        std::mt19937 random(seed);
        const GuestProgram program = makeProgram(kind, level, random);
        const std::uint64_t slice = 1 + random() % 10'000, first = 16 * slice + random() % 10'000, second = 16 * slice + random() % 20'000;
        SCOPED_TRACE("seed " + std::to_string(seed));
        std::string states[2];
        bool isOpen = false;
        for (const bool isDisturbed : {false, true}) {
            // Random calls of the host's services would do harm.
            const host::Settings settings{{"cpu0.semihosting-enable", "0"}, {"cpu0.max_code_cache_mb", isDisturbed ? "1" : "256"}};
            auto machine = std::make_unique<Machine>("QOR_Sarnv8-A_MP", settings);
            program.loadInto(*machine);
            machine->setSliceLength(slice);
            Machine::Result result = machine->run(first);
            if (result.end == Machine::Result::LimitReached) {
                if (isDisturbed) {
                    machine->save(directory);
                    machine = std::make_unique<Machine>("QOR_Sarnv8-A_MP", settings);
                    machine->restore(directory);
                }
                result = machine->run(second);
            }
            states[isDisturbed] = stateOf(*machine) + result.message;
            isOpen |= hasChangedItself(*machine, program);
        }
        if (!isOpen) {
            EXPECT_EQ(states[0], states[1]);
        }
    }
    std::filesystem::remove_all(directory);
}
