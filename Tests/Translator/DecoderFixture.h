/*
 * Runs a decoder over one instruction word and returns, as text, the operations that it asks for.
 * decodeWhole hands the word to the decoder between the beginning and the end of a translation and
 * takes the text from the recording emitter; decode then cuts off the common part. The decoder
 * calls back into the fixture for branch targets and breakpoints. Tests change the public features
 * and state between calls, while result and targets hold what the last call left.
 */
#pragma once

#include "Translator/Decoder.h"
#include "Translator/InstructionWord.h"
#include "Translator/RecordingEmitter.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>
#include <vector>

// Decodes single instructions at the address 0x1000, and gives their operations as text.
class DecoderFixture : private Decoder::Driver {
public:
    explicit DecoderFixture(InstructionSet instructionSet = InstructionSet::A64)
        : instructionSet(instructionSet)
    {
        state.exceptionLevel = instructionSet == InstructionSet::A64 ? 3 : 1;
        features.profile = CoreFeatures::SixtyFourBitProfile;
        features.architectureVersion = ArchitectureVersion::V8;
        features.semihostingEnabled = true;
        features.hasSevl = true;
    }

    // The operations of the instruction, without those that every instruction has.
    std::string decode(std::uint32_t word)
    {
        std::string operations = decodeWhole(word);
        const std::string accounting = "countInstruction(1)";
        // Cuts up to the end of the accounting, which must be in the text. "countInstruction(1);
        // sendEvent()" leaves "; sendEvent()", and an instruction without work of its own leaves
        // an empty string.
        operations.erase(0, operations.find(accounting) + accounting.size());
        return operations.starts_with("; ") ? operations.substr(2) : operations;
    }

    std::string decodeWhole(std::uint32_t word)
    {
        setWord(instruction, instructionSet, word);
        instruction.ticks = 1;
        targets.clear();
        decoder->beginTranslation(emitter, *this, state);
        decoder->record() = instruction;
        result = decoder->decode();
        decoder->finishTranslation();
        return emitter.take();
    }

    CoreFeatures features;
    TranslationState state;
    DecodedInst instruction{.address = 0x1000};
    std::vector<std::uint32_t> breakpoints;

    DecodeResult result;
    std::vector<std::uint64_t> targets; // targets of branches that the decoder has noted

    const InstructionSet instructionSet;
    // This must stay below instructionSet and features, because members are initialized in the
    // order of their declaration and both are used here. The constructor's body fills in features
    // later, so the decoder has to see changes made after this.
    std::unique_ptr<Decoder> decoder = Decoder::make(instructionSet, features);

private:
    void noteBranchTarget(std::uint64_t address) override { targets.push_back(address); }
    // The address is ignored: the ids in breakpoints are reported wherever the decoder asks.
    void forEachBreakpointAt(std::uint64_t, const std::function<void(std::uint32_t)> &visit) override
    {
        for (std::uint32_t id : breakpoints)
            visit(id);
    }

    RecordingEmitter emitter;
};

inline constexpr const char *undefined = "undefinedInstructionNotified()";

struct DecoderCase {
    const char *instruction;
    std::uint32_t word;
    const char *operations;
};

inline void expectOperations(DecoderFixture &fixture, std::initializer_list<DecoderCase> cases)
{
    for (const DecoderCase &test : cases)
        EXPECT_EQ(fixture.decode(test.word), test.operations) << test.instruction;
}
