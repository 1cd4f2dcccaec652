#pragma once

#include "HostCode/CodeGen.h"
#include "Translator/Reg.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

class CoreState;

// Several floating-point calculations of A64 code in a row, which the host makes. Its results aren't always the guest's, but checking each
// one would take longer than to calculate it: they are checked together at the end of the series. Until then they are only in host
// registers, and the core state still has the sources, with which routines can calculate again.
class FloatSeries {
public:
    struct Result {
        Reg rd;
        unsigned elementBytes, bytes; // a scalar is one element
        bool maybeTiny;               // the result may have been rounded up to the smallest normal number: an underflow for the guest only
    };
    struct Step {
        const void *routine;
        std::uint64_t operands;
        Result result;
        HostVector place;
        std::uint64_t address; // of the instruction, which may trap when a routine executes it
        std::int32_t debt;     // see CodeGen::owe
        bool isSource = false; // a later step reads the result, and has a NaN if this one has
        bool isLast = true;    // no later step writes the same register

        bool isNeeded() const { return isLast || !isSource || result.maybeTiny; }
    };

    // Whether the instruction can be part of a series.
    static bool canHave(std::uint32_t instruction);
    // Whether the result can join this series, if it needs so many host registers and so many exist.
    bool hasRoomFor(const Result &, std::size_t needed, std::size_t registers) const;
    // Notes which results the next calculation reads with all elements: its own result shows their NaNs. Called before add.
    void read(const std::vector<Reg> &sources);
    // Adds a calculation with its result.
    void add(const Step &);

    bool isEmpty() const { return steps.empty(); }
    bool isSingle() const { return steps.size() == 1; }
    const Step &first() const { return steps.front(); }
    // Whether the host register must keep its value: for the check, or as the latest one of a guest's register.
    bool needs(HostVector place) const;
    bool has(Reg) const; // whether the series has the register's value
    std::vector<Step> take() { return std::exchange(steps, {}); }

    // Writes code that jumps to the label unless all results are certainly the guest's. For more than one step. Changes eax and xmm0 to
    // xmm3.
    void writeCheck(CodeGen &, const CoreState &, CGLabel &fails) const;

private:
    std::optional<HostVector> gatherTinyResults(CodeGen &, std::size_t &next) const;

    std::vector<Step> steps;
};
