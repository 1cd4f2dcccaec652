/*
 * Decodes constant shifts and starts conditional instructions, for both the A32 and the T32
 * decoder.
 */
#include "Translator/AArch32Decoder.h"

ShifterOperand AArch32Decoder::shifted(Reg rm, std::uint32_t type, std::uint32_t amount)
{
    auto shift = static_cast<ShiftType>(shiftLsl + type);
    if (amount == 0 && shift == shiftRor) {
        shift = shiftRrx;
        amount = 1;
    } else if (amount == 0 && shift != shiftLsl) {
        amount = 32;
    }
    return {.rm = rm, .shift = shift, .amount = amount};
}

void AArch32Decoder::beginConditional(std::uint32_t condition, BranchType branch)
{
    // setBranchClass() reads this, so that a branch decoded after it counts as conditional.
    unconditional = false;
    current.condition = static_cast<std::uint8_t>(condition);
    ops.condition.add<&Op::conditionalSkip>(condition, ops.skip.entryLabel(), branch);
}
