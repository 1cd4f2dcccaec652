#include "Translator/UnpredictableDecodeModifier.h"

#include "Translator/DelayedOpEmitter.h"
#include "Translator/UnpredictableInstruction.h"

#include <algorithm>

void UnpredictableDecodeModifier::recordCase(std::uint32_t kind, std::uint32_t value1, std::uint32_t value2, std::uint64_t value3)
{
    cases.push_back({kind, value1, value2, value3});
}

void UnpredictableDecodeModifier::fixedBits(DecodedInst &instruction, std::uint32_t mask, std::uint32_t value)
{
    instruction.opcode = (instruction.architecturalOpcode() & ~mask) | value;
    instruction.opcode = instruction.architecturalOpcode(); // the halves exchanged once more
}

bool UnpredictableDecodeModifier::hasCase(std::uint32_t kind, std::uint32_t value1, std::uint32_t value2) const
{
    constexpr auto fits = [](std::uint32_t wanted, std::uint32_t value) { return wanted == DecodeChoice::any || wanted == value; };
    return std::ranges::any_of(cases, [&](const DecodeCaseReport &report) {
        return report.kind == kind && fits(value1, report.value1) && fits(value2, report.value2);
    });
}

const DecodeChoice *UnpredictableDecodeModifier::findChoice() const
{
    const auto found = std::ranges::find_if(choices, [&](const DecodeChoice &choice) {
        return choice.sets & set && (word & choice.mask) == choice.word && hasCase(choice.kind, choice.value1, choice.value2);
    });
    return found == choices.end() ? nullptr : &*found;
}

void UnpredictableDecodeModifier::instructionDecoded(DelayedOpEmitter &ops, DecodeResult &result)
{
    if (const DecodeChoice *const choice = findChoice()) {
        outcome = choice->outcome;
        if (choice->rewrite) {
            UnpredictableInstruction instruction(word, set == DecodeChoice::A32, *this, ops, result);
            return choice->rewrite(instruction);
        }
    }
    switch (outcome) {
    case DecodeChoice::AsDecoded:
        return;
    case DecodeChoice::Unconditional:
        return ops.condition.clearOperations();
    case DecodeChoice::OnlyWriteback:
        keepWriteback(ops);
        break;
    case DecodeChoice::NoOperation:
    case DecodeChoice::Undefined:
        ops.main.clearOperations();
        if (outcome == DecodeChoice::Undefined)
            ops.main.add<&OpEmitter::undefinedInstruction>();
    }
    // What would have been a branch isn't one.
    result.continueBlock = true;
    result.instructionClass = DecodeResult::Undefined;
}

void UnpredictableDecodeModifier::keepWriteback(DelayedOpEmitter &ops) const
{
    GuestAddress address;
    ops.main.forEach([&](DelayedOpEmission &emission) {
        if (const auto *arguments = emission.argumentsOf<&OpEmitter::loadDual>())
            address = std::get<GuestAddress>(*arguments);
    });
    ops.main.clearOperations();
    const Reg base = address.base;
    const bool isOverwritten = hasCase(RegisterOverlap, Rn, Rt) || hasCase(RegisterOverlap, Rn, Rt2);
    if (!address.writeback || isOverwritten || guest::isProgramCounter(base.id))
        return;
    if (address.index.id != guest::zero)
        ops.main.add<&OpEmitter::dataProcessing>(address.add ? DataOperation::Add : DataOperation::Sub, false, base, base, ShifterOperand{.rm = address.index, .shift = shiftLsl});
    else
        ops.main.add<&OpEmitter::dataProcessing>(DataOperation::Add, false, base, base, ShifterOperand::constant(static_cast<std::uint32_t>(address.offset)));
}
