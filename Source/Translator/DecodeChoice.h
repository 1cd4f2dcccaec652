#pragma once

#include <cstdint>
#include <vector>

class UnpredictableInstruction;

// What becomes of instructions that are UNPREDICTABLE in one way, as a row of a list: the first that fits counts. One that
// tolerates a case leaves the instruction's other cases to the rows behind it.
struct DecodeChoice {
    enum Sets : std::uint8_t { A32 = 1, T32 = 2, A64 = 4, AArch32 = A32 | T32, Every = AArch32 | A64 };
    enum Outcome : std::uint8_t {
        AsDecoded,
        NoOperation,
        Undefined,
        UndefinedAnyway, // whether the condition of the instruction holds or not
        OnlyWriteback,   // of a load of two registers
        Unconditional,
        Tolerated,       // as decoded, unless something else is wrong
    };
    static constexpr std::uint32_t any = ~0u;

    std::uint8_t sets = Every;
    std::uint32_t mask = 0, word = 0; // which instructions; one of a halfword has nothing above it
    std::uint32_t kind = 0;           // a case of UnpredictableDecodeModifier or any, with its values
    std::uint32_t value1 = any, value2 = any;
    Outcome outcome = AsDecoded;
    void (*rewrite)(UnpredictableInstruction &) = nullptr; // gives it other operations, after an outcome AsDecoded
};

// The choices of one model, out of rows that name the models they are for.
template <class Rows, class Models>
std::vector<DecodeChoice> choicesOf(const Rows &rows, Models model)
{
    std::vector<DecodeChoice> choices;
    for (const auto &row : rows)
        if (row.models & model)
            choices.push_back(row.choice);
    return choices;
}
