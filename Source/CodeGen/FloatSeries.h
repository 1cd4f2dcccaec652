#pragma once

#include "HostCode/CodeGen.h"
#include "Translator/Reg.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

class CoreState;

// Most programs calculate with several floating-point numbers in a row. To look at each result would take longer than to calculate it, so
// calculations of AArch64 with nothing between them are a series: whether their results are the guest's is found out at its end, for all of
// them at once. Until then they are in host registers only, and the core state still has what routines need to make them again.
class FloatSeries {
public:
    struct Result {
        Reg rd;
        unsigned elementBytes, bytes; // a scalar is one element
        bool maybeTiny;               // rounded up to the smallest normal number, which the guest reports
    };
    struct Step {
        const void *routine;
        std::uint64_t operands;
        Result result;
        HostVector place;
        std::uint64_t address; // of the instruction, which may trap when it is made again
        std::int32_t debt;     // see CodeGen::owe
        bool isSource = false; // of another step, which has a NaN when this one has
        bool isLast = true;    // to write its register

        bool isNeeded() const { return isLast || !isSource || result.maybeTiny; }
    };

    // Whether a series can go on with the instruction.
    static bool canHave(std::uint32_t instruction);
    // Whether it can go on with a result that takes so many host registers, of as many as there are.
    bool hasRoomFor(const Result &, std::size_t needed, std::size_t registers) const;
    // A calculation reads the registers,
    void read(const std::vector<Reg> &sources);
    // and then has a result.
    void add(const Step &);

    bool isEmpty() const { return steps.empty(); }
    bool isSingle() const { return steps.size() == 1; }
    const Step &first() const { return steps.front(); }
    bool needs(HostVector place) const;
    bool has(Reg) const; // its value
    std::vector<Step> take() { return std::exchange(steps, {}); }

    // Fails where any of several results may not be the guest's. Changes eax and xmm0 to xmm3.
    void writeCheck(CodeGen &, const CoreState &, CGLabel &fails) const;

private:
    std::optional<HostVector> gatherTinyResults(CodeGen &, std::size_t &next) const;

    std::vector<Step> steps;
};
