#include "CodeGen/GuestMachine.h"
#include "Translator/RuvelDecoder.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// Decodes words and translates them one after the other, all in one page.
class WordTranslator : Decoder::Driver {
public:
    static constexpr std::uint64_t start = GuestMachine::start;

    WordTranslator()
        : machine({})
        , decoder(machine.core.features)
    {
    }

    void translate(const std::vector<std::uint32_t> &words)
    {
        TranslationHolder &holder = machine.renew();
        Compiler &compiler = machine.compiler;
        decoder.beginTranslation(compiler, *this, {.exceptionLevel = 1});
        compiler.beginTranslation(holder, false);
        DecodedInst instruction;
        instruction.size = 4;
        instruction.ticks = 1;
        instruction.address = start;
        for (std::uint32_t word : words) {
            instruction.opcode = word;
            decoder.decode(instruction);
            instruction.address += 4;
        }
        compiler.jumpToAddress(instruction.address);
        compiler.endTranslation();
        decoder.finishTranslation();
    }

    GuestMachine machine;

private:
    void noteBranchTarget(std::uint64_t) override {}
    void forEachBreakpointAt(std::uint64_t, const std::function<void(std::uint32_t)> &) override {}

    RuvelDecoder decoder;
};

// Any word is a legal thing to execute: it does something or is UNDEFINED, and translated code is always left.
TEST(RandomInstructions, AreTranslatedAndLeft)
{
    std::mt19937 random(1);
    WordTranslator translator;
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
