#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

// Barriers and the like that a core executes before or after certain instructions. Firmware chooses them by registers that only some
// products have.
class InstructionPatches {
public:
    struct Register {
        std::uint64_t control, opcode, mask;

        bool operator==(const Register &) const = default;
    };
    struct Action {
        bool isBefore, isBehind;
        bool synchronizesData, clearsExclusive;
        bool synchronizesContext; // always after the instruction
    };

    // The bits of a control register that choose each action, which differ between designs. 0: the design lacks the action.
    struct ActionBits {
        std::uint64_t synchronizesContext, synchronizesData, clearsExclusive;
    };

    virtual ~InstructionPatches() = default;

    bool empty() const { return sequences.empty(); }
    // To be called for each translated instruction, in their order. The opcode is as it was fetched.
    Action match(std::uint64_t opcode, unsigned exceptionLevel, bool nonSecure);

protected:
    InstructionPatches(const ActionBits &actions, std::function<void(const char *text, bool isWarning)> report) : actions(actions), report(std::move(report)) {}
    // Reads the registers. False if nothing has changed.
    bool load(std::span<const Register> registers, bool usesAArch64AtEL3);

private:
    // Consecutive instructions, the last of which is patched.
    struct Sequence {
        std::vector<Register> steps;
        std::size_t next = 0;
    };

    const ActionBits actions;
    std::function<void(const char *, bool)> report;
    std::vector<Register> loaded;
    bool isEL3AArch64 = true;
    std::vector<Sequence> sequences;
};
