#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

// What is to happen before or behind certain instructions, because firmware has said so in registers that its product has
// for that.
class InstructionPatches {
public:
    struct Register {
        std::uint64_t control, opcode, mask;

        bool operator==(const Register &) const = default;
    };
    struct Action {
        bool isBefore, isBehind;
        bool synchronizesData, clearsExclusive;
        bool synchronizesContext; // behind the instruction, in any case
    };

    // The bits of a control register that ask for each, which are elsewhere on each design. None: it can't be asked for.
    struct ActionBits {
        std::uint64_t synchronizesContext, synchronizesData, clearsExclusive;
    };

    virtual ~InstructionPatches() = default;

    bool empty() const { return sequences.empty(); }
    // For each instruction that is translated, in their order. The opcode is as it was fetched.
    Action match(std::uint64_t opcode, unsigned exceptionLevel, bool nonSecure);

protected:
    InstructionPatches(const ActionBits &actions, std::function<void(const char *text, bool isWarning)> report) : actions(actions), report(std::move(report)) {}
    // False when they say what they said before.
    bool load(std::span<const Register> registers);

private:
    // Instructions that follow each other: the last is patched.
    struct Sequence {
        std::vector<Register> steps;
        std::size_t next = 0;
    };

    const ActionBits actions;
    std::function<void(const char *, bool)> report;
    std::vector<Register> loaded;
    std::vector<Sequence> sequences;
};
