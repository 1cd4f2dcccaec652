#pragma once

#include <cstdint>
#include <vector>

class UnpredictableInstruction;

// What a core does with one kind of UNPREDICTABLE instructions, as a row of a list. The first row that matches counts. If it says
// Tolerated, the instruction's other cases are looked up in the rows after it.
struct DecodeChoice {
    enum Sets : std::uint8_t { A32 = 1, T32 = 2, A64 = 4, AArch32 = A32 | T32, Every = AArch32 | A64 };
    enum Outcome : std::uint8_t {
        AsDecoded,
        NoOperation,
        Undefined,
        UndefinedAnyway, // even if the instruction's condition fails
        OnlyWriteback,   // a load of two registers only writes back its base
        Unconditional,
        Tolerated,       // as decoded, unless something else is wrong
    };
    static constexpr std::uint32_t any = ~0u;

    std::uint8_t sets = Every;
    std::uint32_t mask = 0, word = 0; // matching instructions; for those of 16 bits, the upper half is 0
    std::uint32_t kind = 0;           // a case of UnpredictableDecodeModifier or any, with its values
    std::uint32_t value1 = any, value2 = any;
    Outcome outcome = AsDecoded;
    void (*rewrite)(UnpredictableInstruction &) = nullptr; // changes the instruction's operations; only with AsDecoded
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
