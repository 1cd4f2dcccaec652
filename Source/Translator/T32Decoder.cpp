#include "Translator/T32Decoder.h"

#include <algorithm>

// What comes before the decoding of each T32 instruction: its condition in an IT block, and checks whether the core has it in its current
// state.

void T32Decoder::decodeInstruction()
{
    if (state.debugState && isUndefinedInDebugState()) {
        if (isWide())
            report(Unpredictable::DebugState);
        return replaceWithUndefined();
    }
    if (policy && current.size == 4 && static_cast<std::uint32_t>(current.address) == 0xFFFFFFFE)
        policy->warnings.note(UnpredictableWarning::InstructionWrapsAround);
    if ((word & 0xFF0F0000) == 0xBF080000) { // IT and the next instruction, fetched as one: some cores join them while SCTLR.ITD is set
        current.itState = word >> 16 & 0xFF;
        word &= 0xFFFF;
    }
    const std::uint32_t itState = current.itState;
    result.nextItState = moreInItBlock() ? (itState & 0xE0) | (itState << 1 & 0x1F) : 0;
    const std::uint32_t next = result.nextItState;
    const bool isUnconditional = (word & 0xFFFFFF00) == 0xBE00 || (isMProfile() && isGateway()); // BKPT too
    if (inItBlock() && !isUnconditional && itState >> 4 < DecodedInst::always)
        beginConditional(itState >> 4, branchType());
    // Outside IT blocks, the state tells that an interrupt stopped a transfer of several registers, which now begins again.
    // Any other instruction is UNPREDICTABLE then.
    if (isMProfile() && itState && !inItBlock()) {
        if (!canHaveStoppedAt(itState >> 4))
            report(Unpredictable::Continuation);
        emit<&Op::setItState>(0);
    }
    decodeEncoding();
    // The block goes on, unless this instruction was an IT, which has begun a new block.
    if (inItBlock() && result.nextItState == next)
        ops.epilogue.add<&Op::setItState>(next);
}

// Decodes the instruction itself. In the M profile, Non-secure software can only enter Secure memory at an SG: any other instruction there
// is an invalid entry.
void T32Decoder::decodeEncoding()
{
    if (features.hasMProfileSecurity() && state.nonSecure && !current.firstPartNonSecure && !isGateway()) {
        result.continueBlock = false;
        return emit<&Op::invalidEntry>();
    }
    if (!isAdmitted || isForPlugin || (features.isBeforeVersion7() && cameWithVersion7()) || (state.itDisabled && inItBlock() && isDisabledInItBlock()))
        return replaceWithUndefined();
    isWide() ? decode32() : decode16();
}

// Whether the instruction came with version 7: of 16 bits IT, hints and CBZ, and of 32 bits all but BL and BLX.
bool T32Decoder::cameWithVersion7() const
{
    if (!isWide())
        return (word & 0xFF00) == 0xBF00 || (word & 0xF500) == 0xB100;
    return (word & 0xF800C000) != 0xF000C000;
}

bool T32Decoder::matchesAny(std::initializer_list<Pattern> patterns) const
{
    return std::any_of(patterns.begin(), patterns.end(), [this](Pattern pattern) { return (word & pattern.mask) == pattern.value; });
}

// Where software has restricted IT blocks, these instructions are UNDEFINED in them: those of 32 bits, branches, miscellaneous ones,
// transfers of several registers, and uses of the PC.
bool T32Decoder::isDisabledInItBlock() const
{
    return isWide()
           || matchesAny({{0xC000, 0xC000}, {0xF000, 0xB000}, {0xF478, 0x4478}, {0xFC87, 0x4487}, {0xF800, 0xA000}, {0xF800, 0x4800}});
}

// What kind of branch the instruction is if its condition holds. Of those with 32 bits, only loads of the PC count, and preloads that are
// encoded like them.
BranchType T32Decoder::branchType() const
{
    if (!isWide()) {
        if (matchesAny({{0xF000, 0xD000}, {0xF800, 0xE000}}))
            return BranchType::Immediate;
        if (matchesAny({{0xFFF7, 0x46F7}}))
            return BranchType::Return;
        // BX, BLX, and MOV and ADD to the PC
        return matchesAny({{0xFF07, 0x4700}, {0xFF87, 0x4687}, {0xFFEF, 0x44EF}}) ? BranchType::Indirect : BranchType::None;
    }
    const bool writesPc = matchesAny({{0xFF70F000, 0xF850F000}, {0xFF70F000, 0xF830F000}, {0xFF70F000, 0xF910F000}, {0xFFD0F000, 0xF810F000}});
    return writesPc ? BranchType::Indirect : BranchType::None;
}

bool T32Decoder::canHaveStoppedAt(std::uint32_t number) const
{
    const auto isIn = [number](std::uint32_t list) { return list >> number & 1 && list & ((1u << number) - 1); };
    if (matchesAny({{0xFFFFF000, 0xC000}}) || matchesAny({{0xFFFFF600, 0xB400}})) // LDM and STM, PUSH and POP
        return isIn(word & 0xFF) || (word >> 12 == 0xB && word & 0x100 && number == (word >> 11 & 1 ? 15u : 14u) && word & 0xFF);
    if (matchesAny({{0xFFC00000, 0xE8800000}, {0xFFC00000, 0xE9000000}}))
        return isIn(word & 0xFFFF);
    if (!matchesAny({{0xFE000E00, 0xEC000A00}}))
        return false;
    const bool isDouble = bit(8);
    const std::uint32_t first = isDouble ? bit(22) << 4 | bits(15, 12) : bits(15, 12), count = bits(7, 0) / 2;
    return number > first && number < first + count;
}

// --- IT blocks

void T32Decoder::notInItBlock()
{
    if (inItBlock())
        report(Unpredictable::InItBlock);
}

void T32Decoder::lastInItBlock()
{
    if (moreInItBlock())
        report(Unpredictable::NotLastInItBlock);
}

void T32Decoder::decodeIfThen()
{
    const std::uint32_t condition = bits(7, 4), mask = bits(3, 0);
    if (isBaselineM() || (state.itDisabled && mask != 8))
        return replaceWithUndefined();
    notInItBlock();
    if (inItBlock() && hasChoice()) // the core then ignores the IT instruction, and the current block goes on
        return;
    ops.condition.clearOperations(); // IT itself isn't conditional: the instructions after it would depend on that condition, too
    if (condition == 15 || (condition == DecodedInst::always && mask & (mask - 1)))
        report(Unpredictable::InvalidValue, Unpredictable::StatusMask);
    if (isDropped())
        return;
    emit<&Op::setItState>(bits(7, 0));
    result.nextItState = bits(7, 0);
}
