#include "CodeGen/WordTranslator.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// Any word is a legal thing to execute: it does something or is UNDEFINED, and translated code is always left.
TEST(RandomInstructions, AreTranslatedAndLeft)
{
    std::mt19937 random(1);
    WordTranslator translator(WordTranslator::withVectors);
    translator.machine.core.state.fpAccessTrapWord = 0;
    auto &state = translator.machine.core.state;
    for (unsigned round = 0; round < 1000; ++round) {
        std::vector<std::uint32_t> words(200);
        for (std::uint32_t &word : words)
            word = random();
        translator.translate(words);
        for (unsigned i = 0; i < words.size(); ++i) {
            const std::uint64_t address = WordTranslator::start + 4 * i;
            SCOPED_TRACE(testing::Message() << std::hex << words[i] << " in round " << std::dec << round);
            translator.machine.refill = [&] { return state.runFlags |= RunFlag::Stop, 100; };
            translator.machine.run(address);
        }
    }
}

} // namespace
