#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Core/StateM/CoreStateM.h"
#include "Guest/LeveledProgram.h"
#include "Guest/MProfileProgram.h"
#include "Host/SavedFiles.h"
#include "Random/Effort.h"
#include "With.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <span>
#include <sstream>

// Runs programs of random words, in each instruction set and at each exception level. The simulator must not crash, and a second run must
// end in the same state, though it has a small code cache and goes on from a checkpoint in the middle.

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

// Code at EL3 that goes to the random words at the given level. Exception handlers skip what can't be executed.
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
    program.set({3, 0, 1, 0, 2}, 3 << 20); // lets the program use floating point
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

// Registers, memory and number of instructions as text, to compare two runs.
std::string stateOf(Machine &machine)
{
    std::ostringstream text;
    CoreState &state = machine.getCore().getState();
    text << "instructions " << machine.instructionCount() << std::hex << '\n';
    // Registers are asked for by numbers. For M-profile cores, the numbers have gaps after each group of registers.
    const auto isGap = [](unsigned index) { return index > CoreStateM::IndexControl && (index - CoreStateM::IndexMsp) % CoreStateM::IndexOfNonSecure > 7; };
    for (unsigned index = 0; index < 46; ++index)
        if (state.features.profile != CoreFeatures::MProfile || !isGap(index))
            text << "register " << std::dec << index << std::hex << ' ' << state.readRegisterByIndex(index) << '\n';
    std::vector<std::uint64_t> memory((dataStart + dataSize) / 8);
    machine.read(0, memory.data(), memory.size() * 8);
    std::uint64_t sum = 0;
    for (const std::uint64_t word : memory)
        sum = (sum ^ word) * 0x9E3779B97F4A7C15 + (sum >> 29);
    text << "memory " << sum << '\n';
    return text.str();
}

// The same for a core of the M profile. The handler for faults and the timer repairs the stack, and has the program go on at another place.
// Supervisor calls execute random words in Handler mode.
MProfileProgram makeProgramM(std::mt19937 &random)
{
    // Vectors and handlers lie far from where random stores mostly go.
    constexpr std::uint32_t vectors = 0x100000, handler = vectors + 0x400, ignored = vectors + 0x500, place = vectors + 0x3F0, stack = dataStart + dataSize / 2;
    constexpr unsigned hardFault = 3, supervisorCall = 11, systemTimer = 15, msp = 8, psp = 9, basePriority = 17;
    MProfileProgram program;
    for (unsigned vector = 2; vector < 0x38; ++vector)
        program.data(vectors + vector * 4, 1 | (vector == hardFault || vector == systemTimer ? handler : vector == supervisorCall ? code + (random() & (codeSize - 2)) : ignored));
    program.at(ignored);
    program.returnToCaller();
    program.at(handler);
    program.mov(0, stack);
    program.code({0xF01E, 0x0F04, 0xD102}); // tst lr, #4; bne
    program.msr(msp, 0);
    program.code({0xE001}); // b
    program.msr(psp, 0);
    program.mov(1, 0);
    program.msr(basePriority, 1);
    program.mov(1, place);
    program.code({0xB662, 0x680A, 0x3246, 0xF3C2, 0x020D, 0x600A}); // cpsie i; ldr r2, [r1]; adds r2, #0x46; ubfx r2, r2, #0, #14; str r2, [r1]
    program.mov(1, code);
    program.code({0x4411, 0x6181}); // add r1, r2; str r1, [r0, #24]
    program.mov(1, 1 << 24);
    program.code({0xF01E, 0x0F08, 0xBF08, 0x310B, 0x61C1, 0x4770}); // tst lr, #8; it eq; addeq r1, #11; str r1, [r0, #28]; bx lr

    program.at(MProfileProgram::codeStart);
    program.write(MProfileProgram::systemControl + 0xD88, random() & 1 ? 0xF << 20 : 0); // allows or forbids floating point
    program.write(MProfileProgram::systemControl + 0xD14, 0x200 | (random() & 1)); // returns to Thread mode from anywhere
    program.write(MProfileProgram::systemControl + 0xD08, vectors);
    program.write(MProfileProgram::systemControl + 0x14, 200 + random() % 2000); // the timer's period
    program.write(MProfileProgram::systemControl + 0x10, 7);
    program.mov(0, stack);
    program.msr(psp, 0);
    for (unsigned reg = 0; reg < 13; ++reg)
        program.mov(reg, reg >= 11 ? MProfileProgram::systemControl + (random() & 0xFFC) : dataStart + (random() & (dataSize - 4)));
    program.mov(10, code | 1);
    program.code({0x4750}); // bx r10
    program.at(code);
    for (unsigned i = 0; i < codeSize / 4; ++i) {
        std::uint32_t word = random();
        switch (random() % 8) {
        case 0: word = (word & 0xFFFF13FF) | 0xEC00; break; // coprocessors and vectors
        case 1: word = (word & 0xFFFF01FF) | 0xF800; break; // loads and stores
        case 2: word = (word & 0x2F1F007F) | 0x8000F380; break; // special registers and hints
        }
        // Instructions that mask faults are left out, since the next fault would end the program.
        const bool masksFaults = (word & 0xFFF0) == 0xB670 || (word >> 16 & 0xFFF0) == 0xB670 || ((word & 0xFFE0) == 0xF380 && (word >> 16 & 0x7F) == 19);
        program.code({static_cast<std::uint16_t>(masksFaults ? 0xBF00 : word), static_cast<std::uint16_t>(masksFaults ? 0xBF00 : word >> 16)});
    }
    return program;
}

struct RandomProgram {
    std::string model;
    host::Settings settings; // switch semihosting off, whose calls could do harm to the host
    std::vector<std::uint8_t> image;
};

// After a program has changed its own code, a core may execute the old or the new code until the next barrier. Two runs can't be compared
// then.
bool hasChangedItself(Machine &machine, const RandomProgram &program)
{
    std::vector<std::uint8_t> memory(codeSize);
    machine.read(code, memory.data(), memory.size());
    return !std::ranges::equal(memory, std::span(program.image).subspan(code));
}

void expectRepetition(const RandomProgram &program, const host::Settings &disturbance, std::mt19937 &random)
{
    const Directory directory;
    const std::uint64_t slice = 1 + random() % 10'000, first = 16 * slice + random() % 10'000, second = 16 * slice + random() % 20'000;
    std::string states[2];
    bool isOpen = false;
    for (const bool isDisturbed : {false, true}) {
        const host::Settings settings = isDisturbed ? with(program.settings, disturbance) : program.settings;
        auto machine = std::make_unique<Machine>(program.model, settings);
        machine->write(0, program.image.data(), program.image.size());
        machine->setSliceLength(slice);
        Machine::Result result = machine->run(first);
        if (result.end == Machine::Result::LimitReached) {
            if (isDisturbed) {
                machine->save(directory.name());
                machine = std::make_unique<Machine>(program.model, settings);
                machine->setSliceLength(slice);
                machine->restore(directory.name());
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

}

TEST(RandomPrograms, SurviveAndRepeatThemselves)
{
    constexpr struct {
        Kind kind;
        unsigned level;
    } states[] = {{Kind::A64, 0}, {Kind::A64, 1}, {Kind::A64, 2}, {Kind::A64, 3}, {Kind::A32, 0}, {Kind::A32, 1}, {Kind::T32, 0}, {Kind::T32, 1}};
    for (const unsigned seed : randomSeeds(24)) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        const auto [kind, level] = states[seed % std::size(states)];
        std::mt19937 random(seed);
        RandomProgram program{"QOR_Sarnv8-A_MP", {{"cpu0.semihosting-enable", "0"}}, {}};
        program.image = makeProgram(kind, level, random).bytes();
        expectRepetition(program, {{"cpu0.max_code_cache_mb", "1"}}, random);
    }
}

TEST(RandomPrograms, OfTheMProfileToo)
{
    constexpr const char *models[] = {"QOR_Pravo-Orvik", "QOR_Pravo-Ovrat", "QOR_Pravo-Plovo", "QOR_Lobrin"};
    for (const unsigned seed : randomSeeds(12)) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        std::mt19937 random(seed);
        RandomProgram program{models[seed % std::size(models)], {{"semihosting-enable", "0"}}, {}};
        program.image = makeProgramM(random).bytes();
        expectRepetition(program, {}, random);
    }
}
