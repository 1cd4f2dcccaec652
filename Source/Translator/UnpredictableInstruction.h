#pragma once

#include "Translator/Decoder.h"
#include "Translator/UnpredictableDecodeModifier.h"

// An UNPREDICTABLE instruction that has been decoded, for the functions by which some cores change what it does. Where it would write the
// PC, the result is in the first temporary register, and the upper half of a long result in the second.
class UnpredictableInstruction {
public:
    UnpredictableInstruction(std::uint32_t word, bool isA32, const UnpredictableDecodeModifier &cases, DelayedOpEmitter &ops, DecodeResult &result)
        : word(word)
        , isA32(isA32)
        , cases(cases)
        , ops(ops)
        , decoded(result)
    {
    }

    // --- The instruction word
    std::uint32_t bits(unsigned high, unsigned low) const { return extractBits(word, high, low); }
    bool bit(unsigned number) const { return testBit(word, number); }
    Reg field(unsigned high, unsigned low) const { return {bits(high, low)}; }

    bool has(std::uint32_t kind, std::uint32_t value1 = DecodeChoice::any, std::uint32_t value2 = DecodeChoice::any) const
    {
        return cases.hasCase(kind, value1, value2);
    }

    // --- Its operations
    // The arguments of the first such operation, which can be changed; null if there is none.
    template <auto Operation> auto *find()
    {
        decltype(ops.main.first()->template argumentsOf<Operation>()) found = nullptr;
        ops.main.forEach([&](DelayedOpEmission &emission) { found = found ? found : emission.argumentsOf<Operation>(); });
        return found;
    }
    template <auto Operation, class Change> void changeEach(const Change &change)
    {
        ops.main.forEach([&](DelayedOpEmission &emission) {
            if (auto *const arguments = emission.argumentsOf<Operation>())
                change(*arguments);
        });
    }
    template <auto Operation, class... Arguments> void emit(Arguments &&...arguments) { ops.main.add<Operation>(std::forward<Arguments>(arguments)...); }
    void copy(Reg to, Reg from) { emit<&OpEmitter::dataProcessing>(DataOperation::Mov, false, to, Reg{}, ShifterOperand{.rm = from}); }
    void replace(Reg from, Reg to)
    {
        ops.main.forEach([&](DelayedOpEmission &emission) { emission.replace(from, to); });
    }
    void drop() // keeps the condition and the checks
    {
        ops.main.clearOperations();
        goesOn();
    }
    void becomesUndefined()
    {
        drop();
        emit<&OpEmitter::undefinedInstruction>();
    }

    // Notes that the instruction is no branch, even if it was decoded as one. branches() notes the opposite.
    void goesOn()
    {
        decoded.continueBlock = true;
        decoded.instructionClass = DecodeResult::Other;
    }
    void branches() { decoded.continueBlock = !ops.condition.empty(); }
    DecodeResult &result() { return decoded; }

    const std::uint32_t word;
    const bool isA32;

private:
    const UnpredictableDecodeModifier &cases;
    DelayedOpEmitter &ops;
    DecodeResult &decoded;
};
