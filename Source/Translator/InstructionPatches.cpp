#include "Translator/InstructionPatches.h"

#include <algorithm>
#include <utility>

namespace {

// Of a control register. An action is for some exception levels and security states.
enum : unsigned {
    IsEnabled = 0, InSecureState = 4, InNonSecureState = 5, AtEL0 = 6, OnlySecure = 10, OnlyNonSecure = 11, GoesOn = 12, Before = 20, Behind = 22,
};

bool hasBit(const InstructionPatches::Register &reg, unsigned bit)
{
    return reg.control >> bit & 1;
}

bool isFor(const InstructionPatches::Register &reg, unsigned exceptionLevel, bool nonSecure)
{
    return hasBit(reg, nonSecure ? InNonSecureState : InSecureState) && hasBit(reg, AtEL0 + exceptionLevel)
        && !(hasBit(reg, OnlyNonSecure) && !nonSecure) && !(hasBit(reg, OnlySecure) && (nonSecure || hasBit(reg, OnlyNonSecure)));
}

}

bool InstructionPatches::load(std::span<const Register> registers)
{
    if (std::ranges::equal(registers, loaded))
        return false;
    loaded.assign(registers.begin(), registers.end());
    sequences.clear();
    Sequence sequence;
    for (const Register &reg : registers) {
        if (!hasBit(reg, IsEnabled)) {
            sequence = {}; // a gap in one drops it
            continue;
        }
        sequence.steps.push_back(reg);
        if (!hasBit(reg, GoesOn))
            sequences.push_back(std::exchange(sequence, {}));
    }
    if (!sequence.steps.empty())
        report("uOp Patching: The last uPatch register cannot be dependent on the next register! Sequence discarded.\n", true);
    return true;
}

InstructionPatches::Action InstructionPatches::match(std::uint64_t opcode, unsigned exceptionLevel, bool nonSecure)
{
    Action action{};
    for (Sequence &sequence : sequences) {
        const Register &step = sequence.steps[sequence.next];
        if (!step.mask || (opcode & step.mask) != step.opcode) {
            sequence.next = 0;
            continue;
        }
        if (++sequence.next < sequence.steps.size())
            continue;
        sequence.next = 0;
        if (!isFor(step, exceptionLevel, nonSecure))
            continue;
        report("Current instruction will be patched!\n", false);
        const auto add = [&](bool Action::*what, std::uint64_t bit, const char *text) {
            if (!(step.control & bit))
                return;
            action.*what = true;
            report(text, false);
        };
        action.isBefore |= hasBit(step, Before);
        action.isBehind |= hasBit(step, Behind);
        add(&Action::synchronizesContext, actions.synchronizesContext, "Patching to add ISB\n");
        add(&Action::clearsExclusive, actions.clearsExclusive, hasBit(step, Before) ? "Patching to add CLREX (pre insertion)\n" : "Patching to add CLREX (post insertion)\n");
        add(&Action::synchronizesData, actions.synchronizesData, hasBit(step, Before) ? "Patching to add DSB (pre insertion)\n" : "Patching to add DSB (post insertion)\n");
    }
    return action;
}
