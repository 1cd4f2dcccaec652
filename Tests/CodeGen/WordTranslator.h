/*
 * Turns instruction words into code that a guest machine can run, so that a test can execute them
 * and look at the guest's state. The class is itself the decoder's driver, with callbacks that do
 * nothing. A call of translate() opens the decoder and then the compiler, sends the words through
 * the decoder's record, and closes both in the opposite order. Running the machine is left to the
 * caller.
 */
#pragma once

#include "CodeGen/GuestMachine.h"
#include "Translator/Decoder.h"
#include "Translator/InstructionWord.h"

#include <vector>

// Decodes and translates instruction words one after the other. The machine can then execute them.
class WordTranslator : Decoder::Driver {
public:
    static constexpr std::uint64_t start = GuestMachine::start;

    explicit WordTranslator(CoreAR::Adjust *adjust = nullptr, InstructionSet instructionSet = InstructionSet::A64)
        : machine({}, adjust, instructionSet)
        , instructionSet(instructionSet)
        , decoder(Decoder::make(instructionSet, machine.core.features))
    {
    }

    static void withAArch32(CoreFeatures &features) { features.max32BitEL = 3; }

    // Adjusts the features of the core: floating point and Advanced SIMD, with most later extensions.
    static void withVectors(CoreFeatures &features)
    {
        features.floatingPointVersion = 5;
        features.advancedSimdVersion = 1;
        features.hasFp16 = features.hasDotProduct = features.hasInt8MatrixMultiply = features.hasComplexNumber = true;
        features.hasRoundingDoublingMultiplyAccumulate = features.hasFrint = features.hasFp16Fmlal = features.hasBf16 = true;
    }

    // Returns the address of each instruction.
    std::vector<std::uint64_t> translate(const std::vector<std::uint32_t> &words)
    {
        std::vector<std::uint64_t> addresses;
        TranslationHolder &holder = machine.renew();
        Compiler &compiler = machine.compiler;
        decoder->beginTranslation(compiler, *this, {.exceptionLevel = instructionSet == InstructionSet::A64});
        compiler.beginTranslation(holder, false);
        // The decoder works on this one record, which changes in place from word to word. The
        // ticks are set here once for the whole list.
        DecodedInst &instruction = decoder->record();
        instruction.ticks = 1;
        instruction.address = start;
        for (std::uint32_t word : words) {
            setWord(instruction, instructionSet, word);
            addresses.push_back(instruction.address);
            // An IT instruction governs the ones after it, so its state has to reach the next
            // word.
            instruction.itState = static_cast<std::uint8_t>(decoder->decode().nextItState);
            instruction.address += instruction.size;
        }
        compiler.jumpToAddress(instruction.address);
        compiler.endTranslation();
        decoder->finishTranslation();
        return addresses;
    }

    // Must stay above the decoder, which is made from the features of this machine's core.
    GuestMachine machine;

private:
    void noteBranchTarget(std::uint64_t) override {}
    void forEachBreakpointAt(std::uint64_t, const std::function<void(std::uint32_t)> &) override {}

    const InstructionSet instructionSet;
    std::unique_ptr<Decoder> decoder;
};
