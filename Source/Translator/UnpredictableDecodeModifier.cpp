#include "Translator/UnpredictableDecodeModifier.h"

#include "Translator/DelayedOpEmitter.h"

void UnpredictableDecodeModifier::beginInstruction()
{
    cases.clear();
    replacement = Replacement::None;
}

void UnpredictableDecodeModifier::recordCase(std::uint32_t kind, std::uint32_t value1, std::uint32_t value2, std::uint64_t value3)
{
    cases.push_back({kind, value1, value2, value3});
}

void UnpredictableDecodeModifier::fixedBits(DecodedInst &instruction, std::uint32_t mask, std::uint32_t value)
{
    instruction.opcode = (instruction.architecturalOpcode() & ~mask) | value;
    instruction.opcode = instruction.architecturalOpcode(); // the halves exchanged once more
}

void UnpredictableDecodeModifier::instructionDecoded(DelayedOpEmitter &ops)
{
    if (replacement == Replacement::None)
        return;
    ops.main.clearOperations();
    if (replacement == Replacement::Undefined)
        ops.main.add<&OpEmitter::undefinedInstruction>();
}
