#include "Registry/RewrittenInstructions.h"

#include "Translator/UnpredictableInstruction.h"

namespace {

using Op = OpEmitter;
using Instruction = UnpredictableInstruction;

constexpr Reg alignedPc{guest::pc64}, none{};

bool isPc(Reg reg) { return guest::isProgramCounter(reg.id); }

// Calls a function with the registers and addressing options of a single load or store, which it can change.
template <class Change>
void changeTransfer(Instruction &instruction, const Change &change)
{
    const auto withOffset = [&](auto *arguments) {
        if (arguments) {
            auto &[size, rt, rn, before, offset, writeback, unprivileged, ordered] = *arguments;
            Reg noIndex{};
            change(rt, rn, noIndex, before, writeback, unprivileged);
        }
    };
    const auto withIndex = [&](auto *arguments) {
        if (arguments) {
            auto &[size, rt, rn, before, add, rm, extend, amount, writeback, unprivileged] = *arguments;
            change(rt, rn, rm, before, writeback, unprivileged);
            if (rm == none) // without an offset register, the shift amount has no meaning
                extend = shiftNone;
        }
    };
    withOffset(instruction.find<&Op::loadImmediateOffset>());
    withOffset(instruction.find<&Op::storeImmediateOffset>());
    withIndex(instruction.find<&Op::loadRegisterOffset>());
    withIndex(instruction.find<&Op::storeRegisterOffset>());
}

}

namespace products {

void accessAtPc(Instruction &instruction)
{
    changeTransfer(instruction, [&](Reg rt, Reg &rn, Reg &, bool &, bool &writeback, bool &) {
        if (!isPc(rn))
            return;
        rn = alignedPc;
        writeback = false;
        if (!isPc(rt))
            instruction.goesOn();
    });
}

void loadDualLiteral(Instruction &instruction)
{
    if (auto *const arguments = instruction.find<&Op::loadDual>()) {
        GuestAddress &address = std::get<GuestAddress>(*arguments);
        address.before = true;
        address.writeback = false;
        instruction.goesOn();
    }
}

void accessUnprivilegedAtPc(Instruction &instruction)
{
    changeTransfer(instruction, [&](Reg, Reg &rn, Reg &rm, bool &before, bool &writeback, bool &unprivileged) {
        rn = alignedPc;
        rm = none;
        before = true;
        writeback = unprivileged = false;
        instruction.goesOn();
    });
}

void useAlignedIndex(Instruction &instruction)
{
    changeTransfer(instruction, [](Reg, Reg &, Reg &rm, bool &, bool &, bool &) { rm = isPc(rm) ? alignedPc : rm; });
}

// Changes nothing, but a row with a function keeps the write-back, which the architecture's own model leaves out.
void updateLoadedBase(Instruction &) {}

}
