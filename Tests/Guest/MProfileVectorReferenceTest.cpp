// Compares the vector instructions of the M profile with a simple model of them in C++ (VectorReference), on random words, registers and
// memory.

#include "Guest/MProfileProgram.h"
#include "Guest/VectorReference.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <random>
#include <vector>

namespace {

constexpr std::uint32_t memoryAt = 0x100000, memorySize = 0x2000, middle = memoryAt + memorySize / 2, statesAt = 0x200000, stateDistance = 512;

// Registers before or after an instruction. The guest program loads them from memory, executes the instruction, and stores them there.
struct State {
    std::array<std::uint32_t, 14> general{}; // R0 to R12, and LR
    std::uint32_t status = 0, predicates = 0;
    std::array<std::uint32_t, 32> words{};
    bool operator==(const State &) const = default;
};

struct Case {
    const OvalinInstruction *instruction;
    std::uint32_t word;
    State before, after;
};

class Cases {
public:
    Cases(std::uint32_t seed, int perRow)
        : random(seed)
        , perRow(perRow)
        , memory(memorySize)
    {
        for (std::uint8_t &byte : memory)
            byte = static_cast<std::uint8_t>(random());
        memoryBefore = memory;
#define OVALIN(name, mask, value, ...) add(mask, value);
#include "Translator/OvalinInstructions.inc"
    }

    const std::vector<Case> &all() const { return cases; }

    void loadInto(host::Machine &machine, std::uint32_t interruptEvery) const
    {
        constexpr std::uint32_t codeAt = 0x40000, sysTick = 0xE000E010;
        MProfileProgram program;
        program.handler(15, 0x600, [&] { program.returnToCaller(); });
        program.write(MProfileProgram::systemControl + 0xD88, 0xF << 20);
        if (interruptEvery) {
            program.write(sysTick + 4, interruptEvery - 1);
            program.write(sysTick, 7);
        }
        program.branchTo(codeAt | 1);
        program.at(codeAt);
        const auto word = [&](std::uint32_t instruction) { program.code({static_cast<std::uint16_t>(instruction >> 16), static_cast<std::uint16_t>(instruction)}); };
        for (std::uint32_t i = 0; i < cases.size(); ++i) {
            program.mov(0, statesAt + i * stateDistance);
            program.code({0x4685});             // mov sp, r0
            word(0xF10D0140);                   // add r1, sp, #64
            word(0xEC910A20);                   // vldmia r1, {s0-s31}
            word(0xF8DD0038);                   // ldr r0, [sp, #56]
            word(0xEEE10A10);                   // vmsr fpscr, r0
            word(0xF8DD003C);                   // ldr r0, [sp, #60]
            word(0xEEEC0A10);                   // vmsr vpr, r0
            word(0xE89D5FFF);                   // ldmia sp, {r0-r12, lr}
            word(cases[i].word);
            word(0xE88D5FFF);                   // stmia sp, {r0-r12, lr}
            word(0xEEF10A10);                   // vmrs r0, fpscr
            word(0xEEFC1A10);                   // vmrs r1, vpr
            word(0xE9CD010E);                   // strd r0, r1, [sp, #56]
            word(0xF10D0140);
            word(0xEC810A20);                   // vstmia r1, {s0-s31}
        }
        program.mov(0, 0x20000);
        program.code({0x4685});
        program.mov(0, 7);
        program.exit(0);
        program.loadInto(machine);
        machine.write(memoryAt, memoryBefore.data(), memorySize);
        for (std::uint32_t i = 0; i < cases.size(); ++i)
            machine.write(statesAt + i * stateDistance, &cases[i].before, sizeof(State));
    }

    void compare(host::Machine &machine) const
    {
        for (std::uint32_t i = 0; i < cases.size(); ++i) {
            const auto &[instruction, word, before, expected] = cases[i];
            State state;
            machine.read(statesAt + i * stateDistance, &state, sizeof state);
            EXPECT_EQ(state.general, expected.general) << instruction->name << std::hex << " " << word;
            EXPECT_EQ(state.status, expected.status) << instruction->name << std::hex << " " << word;
            EXPECT_EQ(state.predicates, expected.predicates) << instruction->name << std::hex << " " << word << " " << before.predicates;
            EXPECT_EQ(state.words, expected.words) << instruction->name << std::hex << " " << word << " " << before.predicates;
        }
        std::vector<std::uint8_t> after(memorySize);
        machine.read(memoryAt, after.data(), memorySize);
        EXPECT_EQ(after, memory);
    }

private:
    static bool isAllowed(const OvalinInstruction &row, std::uint32_t word)
    {
        const auto holds = [word](const OvalinRule *rule) { return rule && rule->holds(word, false); };
        return !(word & row.undefinedBits) && !holds(row.isUndefined) && (word & row.fixedMask) == row.fixedValue && std::ranges::none_of(row.unpredictable, holds);
    }

    // Instructions that access memory at the stack pointer aren't tested: the guest program needs it to find the registers' values.
    static bool usesStackPointer(const OvalinInstruction &row, std::uint32_t word)
    {
        const std::string_view name = row.name;
        return isAccess(row) && (word >> 16 & 0xF) == 13 && !name.ends_with("v_T5") && !name.ends_with("v_T6");
    }
    static bool isAccess(const OvalinInstruction &row)
    {
        const std::string_view name = row.name;
        return name.starts_with("VLD") || name.starts_with("VST");
    }

    void add(std::uint32_t mask, std::uint32_t value)
    {
        for (int found = 0, tries = 0; found < perRow && tries < 2000; ++tries) {
            const std::uint32_t word = value | (random() & ~mask);
            const OvalinInstruction *const row = findOvalinInstruction(word);
            if (!row || !VectorReference::knows(*row) || row->value != value || !isAllowed(*row, word) || usesStackPointer(*row, word))
                continue;
            ++found;
            add({row, word, stateFor(*row, word), {}});
        }
    }

    void add(Case test)
    {
        VectorReference reference;
        std::ranges::copy(test.before.general, reference.general);
        std::swap(reference.general[13], reference.general[14]);
        reference.status = test.before.status;
        reference.predicates = test.before.predicates;
        std::ranges::copy(test.before.words, reference.words);
        reference.memory = &memory;
        reference.memoryAt = memoryAt;
        reference.execute(*test.instruction, test.word);
        std::swap(reference.general[13], reference.general[14]);
        // In a loop with a tail, LR counts the elements that are left. If the instruction changes LR, its result depends on how many beats
        // the core executes at once.
        constexpr std::size_t link = 13;
        if (!isAccess(*test.instruction) && (test.before.status >> 16 & 7) < 4 && reference.general[link] != test.before.general[link])
            return;
        std::copy_n(reference.general, 14, test.after.general.begin());
        test.after.status = reference.status;
        test.after.predicates = reference.predicates;
        std::ranges::copy(reference.words, test.after.words.begin());
        cases.push_back(test);
    }

    // A random number. Half of them are at the ends of the ranges of bytes, halfwords or words.
    std::uint32_t number()
    {
        constexpr std::uint32_t ends[] = {0, 1, 0x7F, 0x80, 0xFF, 0x7FFF, 0x8000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x80808080, 0x7F7F7F7F, 0x80008000};
        return random() % 2 ? ends[random() % std::size(ends)] : static_cast<std::uint32_t>(random());
    }

    State stateFor(const OvalinInstruction &row, std::uint32_t word)
    {
        const std::string_view name = row.name;
        State state;
        std::ranges::generate(state.general, [&] { return number(); });
        std::ranges::generate(state.words, [&] { return number(); });
        state.predicates = random() % 3 ? random() & 0xFFFFFF : 0;
        state.status = (random() % 3 ? 4u : random() % 4) << 16 | random() % 16 << 28;
        if (random() % 2)
            state.general[13] = random() % 20;
        if (name.find("DUP_") != name.npos)
            state.status = 4 << 16; // no loop with a tail, whose count in LR these instructions may change
        if (name == "VIDUP_T1" || name == "VDDUP_T1") { // these count through a circular buffer, and need a place in it
            const std::uint32_t step = 1u << ((word >> 7 & 1) << 1 | (word & 1)), size = 1 + random() % 9;
            const std::size_t counter = word >> 16 & 0xE, end = (word & 0xE) + 1;
            state.general[counter == 14 ? 13 : counter] = random() % size * step;
            state.general[end] = size * step;
        }
        if (isAccess(row)) {
            for (std::uint32_t &value : state.general)
                value = middle + random() % 64 * 8;
            const bool hasAddresses = name.ends_with("v_T5") || name.ends_with("v_T6");
            const std::size_t vector = hasAddresses ? word >> 17 & 7 : word >> 1 & 7;
            if (name.find("_v_") != name.npos)
                for (std::size_t i = 0; i < 4; ++i)
                    state.words[vector * 4 + i] = hasAddresses ? middle + random() % 64 * 8 : (random() & 0x18181818);
            // Offsets of more than a byte would lead out of the memory.
            if (name.find("_v_") != name.npos && !hasAddresses)
                for (std::size_t i = 0; i < 4; ++i)
                    state.words[vector * 4 + i] &= (word >> 7 & 3) == 0 ? ~0u : (word >> 7 & 3) == 1 ? 0x00FF00FF : 0xFF;
        }
        return state;
    }

    std::mt19937 random;
    const int perRow; // cases for each row of the table of instructions
    std::vector<std::uint8_t> memory, memoryBefore;
    std::vector<Case> cases;
};

} // namespace

// A vector instruction has four beats, of which a core executes some at once. Results mustn't depend on their number, nor on interrupts
// between beats.
TEST(MProfileVectorReference, AgreesAboutAllInstructions)
{
    const struct {
        const char *beatsPerTick;
        std::uint32_t interruptEvery;
    } runs[] = {{"4", 0}, {"4", 3}, {"2", 0}, {"2", 3}, {"1", 0}, {"1", 3}, {"1", 4}};
    std::uint32_t seed = 0;
    for (const auto &[beatsPerTick, interruptEvery] : runs) {
        SCOPED_TRACE(std::string(beatsPerTick) + " beats, interrupts every " + std::to_string(interruptEvery));
        const Cases cases(++seed, interruptEvery ? 2 : 12); // fewer cases with interrupts, which take longer
        host::Machine machine("QOR_Pravo-Plovo", {{"MVE", "2"}, {"BEATS_PER_TICK", beatsPerTick}});
        if (interruptEvery)
            machine.setSliceLength(1);
        cases.loadInto(machine, interruptEvery);
        ASSERT_EQ(MProfileProgram::outcome(machine.run(10'000'000)), "7");
        cases.compare(machine);
        if (HasFailure())
            return;
    }
}
