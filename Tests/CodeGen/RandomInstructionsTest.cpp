/*
 * Translates blocks of 200 random words for each instruction set and enters them at each
 * instruction that has an entry. Results aren't compared: a test passes if translation and
 * execution come to an end without failing.
 */
#include "CodeGen/WordTranslator.h"

#include <gtest/gtest.h>

#include <random>

namespace {

void withVectorsAndAArch32(CoreFeatures &features)
{
    WordTranslator::withVectors(features);
    WordTranslator::withAArch32(features);
}

// Translates and executes random words. Each must do something or be undefined, and translated code must always return.
void translateAndLeave(InstructionSet set)
{
    std::mt19937 random(1);
    WordTranslator translator(withVectorsAndAArch32, set);
    auto &state = translator.machine.core.state;
    // Random branches can form endless loops. When the first allowance is used up, this requests a
    // stop and grants 100 more instructions.
    translator.machine.refill = [&] { return state.runFlags |= RunFlag::Stop, 100; };
    for (unsigned round = 0; round < 1000; ++round) {
        std::vector<std::uint32_t> words(200);
        for (std::uint32_t &word : words) {
            word = static_cast<std::uint32_t>(random());
            // In T32, a first halfword below 0xE800 is a whole instruction, so the other half is
            // dropped.
            if (set == InstructionSet::T32 && word >> 16 < 0xE800)
                word >>= 16;
        }
        const std::vector<std::uint64_t> addresses = translator.translate(words);
        for (unsigned i = 0; i < words.size(); ++i) {
            if (!translator.machine.entry(addresses[i]))
                continue; // this instruction is in an IT block, which can't be entered here
            SCOPED_TRACE(testing::Message() << std::hex << words[i] << " in round " << std::dec << round);
            // Instructions that ran before may have changed the instruction set, the exception
            // level or the trap setting.
            translator.machine.enter(set);
            state.fpAccessTrapWord = 0;
            translator.machine.run(addresses[i]);
        }
    }
}

TEST(RandomInstructions, AreTranslatedAndLeftInA64) { translateAndLeave(InstructionSet::A64); }
TEST(RandomInstructions, AreTranslatedAndLeftInA32) { translateAndLeave(InstructionSet::A32); }
TEST(RandomInstructions, AreTranslatedAndLeftInT32) { translateAndLeave(InstructionSet::T32); }

} // namespace
