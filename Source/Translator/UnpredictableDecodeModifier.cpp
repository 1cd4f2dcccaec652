#include "Translator/UnpredictableDecodeModifier.h"

#include "Translator/DelayedOpEmitter.h"
#include "Translator/UnpredictableInstruction.h"

#include <algorithm>

// Finds what a core does with an UNPREDICTABLE instruction in its list of choices, and changes the instruction's operations accordingly.

void UnpredictableDecodeModifier::recordCase(std::uint32_t kind, std::uint32_t value1, std::uint32_t value2, std::uint64_t value3)
{
    cases.push_back({kind, value1, value2, value3});
}

void UnpredictableDecodeModifier::fixedBits(DecodedInst &instruction, std::uint32_t mask, std::uint32_t value)
{
    instruction.opcode = (instruction.architecturalOpcode() & ~mask) | value;
    instruction.opcode = instruction.architecturalOpcode(); // exchanges the halfwords back
}

static bool fits(const DecodeCaseReport &report, std::uint32_t kind, std::uint32_t value1, std::uint32_t value2)
{
    constexpr auto is = [](std::uint32_t value, std::uint32_t wanted) { return wanted == DecodeChoice::any || wanted == value; };
    return is(report.kind, kind) && is(report.value1, value1) && is(report.value2, value2);
}

bool UnpredictableDecodeModifier::hasCase(std::uint32_t kind, std::uint32_t value1, std::uint32_t value2) const
{
    return std::ranges::any_of(cases, [&](const DecodeCaseReport &report) { return fits(report, kind, value1, value2); });
}

const DecodeChoice *UnpredictableDecodeModifier::findChoice() const
{
    if (cases.empty())
        return nullptr;
    std::vector<DecodeCaseReport> open = cases;
    const DecodeChoice *tolerating = nullptr;
    for (const DecodeChoice &choice : choices) {
        const auto isAnswered = [&choice](const DecodeCaseReport &report) { return fits(report, choice.kind, choice.value1, choice.value2); };
        if (!(choice.sets & set) || (word & choice.mask) != choice.word || std::ranges::none_of(open, isAnswered))
            continue;
        if (choice.outcome != DecodeChoice::Tolerated)
            return &choice;
        tolerating = &choice;
        std::erase_if(open, isAnswered);
    }
    return tolerating;
}

void UnpredictableDecodeModifier::instructionDecoded(DelayedOpEmitter &ops, DecodeResult &result)
{
    if (const DecodeChoice *const choice = findChoice(); choice && choice->outcome != DecodeChoice::Tolerated) {
        outcome = choice->outcome;
        if (choice->rewrite) {
            UnpredictableInstruction instruction(word, set == DecodeChoice::A32, *this, ops, result);
            return choice->rewrite(instruction);
        }
    }
    switch (outcome) {
    case DecodeChoice::AsDecoded:
    case DecodeChoice::Tolerated:
        return;
    case DecodeChoice::Unconditional:
        return ops.condition.clearOperations();
    case DecodeChoice::OnlyWriteback:
        keepWriteback(ops);
        break;
    case DecodeChoice::UndefinedAnyway:
        ops.condition.clearOperations();
        ops.check.clearOperations();
        [[fallthrough]];
    case DecodeChoice::NoOperation:
    case DecodeChoice::Undefined:
        ops.main.clearOperations();
        if (outcome != DecodeChoice::NoOperation)
            ops.main.add<&OpEmitter::undefinedInstruction>();
    }
    // Even if the instruction was decoded as a branch, it isn't one now.
    result.continueBlock = true;
    result.instructionClass = DecodeResult::Other;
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
