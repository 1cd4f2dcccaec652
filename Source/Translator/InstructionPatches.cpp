#include "Translator/InstructionPatches.h"

#include <algorithm>
#include <string>
#include <utility>

// Finds the instructions before or after which firmware has asked for barriers. A patch can also be for the last one of several
// instructions in a row.

namespace {

// Bits of the control register that each patch has: for which exception levels, security states and execution states of EL3 it is, and what
// happens before or after the instruction. GoesOn: the next register describes the next instruction of the sequence.
enum : unsigned {
    IsEnabled = 0, InSecureState = 4, InNonSecureState = 5, AtEL0 = 6, NotWithAArch64EL3 = 10, NotWithAArch32EL3 = 11, GoesOn = 12,
    Before = 20, Behind = 22,
};

bool hasBit(const InstructionPatches::Register &reg, unsigned bit)
{
    return reg.control >> bit & 1;
}

bool isFor(const InstructionPatches::Register &reg, unsigned exceptionLevel, bool nonSecure, bool isEL3AArch64)
{
    return hasBit(reg, nonSecure ? InNonSecureState : InSecureState) && hasBit(reg, AtEL0 + exceptionLevel)
        && !hasBit(reg, isEL3AArch64 ? NotWithAArch64EL3 : NotWithAArch32EL3);
}

}

bool InstructionPatches::load(std::span<const Register> registers, bool usesAArch64AtEL3)
{
    if (std::ranges::equal(registers, loaded) && isEL3AArch64 == usesAArch64AtEL3)
        return false;
    loaded.assign(registers.begin(), registers.end());
    isEL3AArch64 = usesAArch64AtEL3;
    sequences.clear();
    Sequence sequence;
    for (const Register &reg : registers) {
        if (!hasBit(reg, IsEnabled)) {
            sequence = {}; // a disabled register drops the sequence that it interrupts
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
        if (!isFor(step, exceptionLevel, nonSecure, isEL3AArch64))
            continue;
        report("Current instruction will be patched!\n", false);
        const auto tell = [&](const std::string &what) { report(("Patching to add " + what + '\n').c_str(), false); };
        const auto add = [&](bool Action::*what, std::uint64_t bit, const std::string &name) {
            if (!(step.control & bit))
                return;
            action.*what = true;
            if (hasBit(step, Before))
                tell(name + " (pre insertion)");
            if (hasBit(step, Behind))
                tell(name + " (post insertion)");
        };
        action.isBefore |= hasBit(step, Before);
        action.isBehind |= hasBit(step, Behind);
        if (step.control & actions.synchronizesContext) {
            action.synchronizesContext = true;
            tell("ISB");
        }
        add(&Action::clearsExclusive, actions.clearsExclusive, "CLREX");
        add(&Action::synchronizesData, actions.synchronizesData, "DSB");
    }
    return action;
}
