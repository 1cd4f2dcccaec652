#include "Translator/OvalinInstructions.h"
#include "Translator/T32Decoder.h"

#include <algorithm>

// Decodes what version 8.1 of the M profile adds to T32: loops, selections, shifts of 64 bits, pointer authentication, and vectors.

namespace {

constexpr Reg zero{guest::zero}, linkRegister{guest::r14};
constexpr std::uint32_t noTail = 4;

// The words of VMSR and VMRS for status registers that only this version has
constexpr std::uint32_t statusTransferMask = 0xFFE00F7F, statusTransfer = 0xEEE00A10;
// The numbers of FPSCR, FPSCR_nzcvqc, VPR, VPR.P0 and FPCXT_NS
constexpr std::uint32_t status = 1, flagsAndSaturation = 2, predicates = 12, chosenBytes = 13, nonSecureContext = 14;

}

// Whether this is a floating-point calculation that the core lacks because it has vectors, but no floating-point unit.
bool T32Decoder::lacksCalculation() const
{
    constexpr std::uint32_t calculationMask = 0xEF000010, calculation = 0xEE000000;
    return features.mProfile.vectorLevel && !features.mProfile.floatingPointVersion && (word & calculationMask) == calculation && namesFloatingPoint()
           && !copiesFpRegister();
}

bool T32Decoder::hasGroup(const OvalinInstruction &instruction) const
{
    const MProfileFeatures &profile = features.mProfile;
    switch (instruction.group) {
    case OvalinGroup::Mainline: return true;
    case OvalinGroup::Loop: return profile.hasLoops;
    case OvalinGroup::TailLoop: return profile.hasLoops && profile.vectorLevel;
    case OvalinGroup::FloatVector: return profile.vectorLevel == 2;
    default: return profile.vectorLevel;
    }
}

// Whether the instruction is executed, is UNDEFINED, or first ends the IT block. This also decides its UNPREDICTABLE cases.
OvalinChoice T32Decoder::checkOvalin(const OvalinInstruction &instruction) const
{
    const auto holds = [this](const OvalinRule *rule) { return rule && rule->holds(word, inItBlock()); };
    if (!hasGroup(instruction) || word & instruction.undefinedBits || holds(instruction.isUndefined))
        return OvalinChoice::Undefined;
    if ((word & instruction.fixedMask) != instruction.fixedValue && !(modifier && modifier->ignoresFixedBitsOfOvalin))
        return OvalinChoice::Undefined;
    const bool hasChoices = modifier && !modifier->vectorChoices.empty();
    OvalinChoice result = OvalinChoice::Execute;
    for (std::size_t i = 0; i < instruction.unpredictable.size(); ++i) {
        if (!holds(instruction.unpredictable[i]))
            continue;
        const OvalinChoice choice = hasChoices ? static_cast<OvalinChoice>(modifier->vectorChoices[instruction.firstCase + i]) : OvalinChoice::Undefined;
        if (choice == OvalinChoice::Undefined)
            return choice;
        result = std::max(result, choice);
    }
    return result;
}

// False if the instruction isn't one of version 8.1.
bool T32Decoder::decodeOvalin()
{
    if ((word & statusTransferMask) == statusTransfer && decodeVectorStatus())
        return true;
    if (features.mProfile.signsReturnAddresses && decodeSignature())
        return true;
    const OvalinInstruction *const instruction = findOvalinInstruction(word);
    if (!instruction || instruction->encoding == OvalinEncoding::ESB_T1)
        return false;
    const bool isLaneMove = instruction->encoding == OvalinEncoding::VMOV_rs_T1 || instruction->encoding == OvalinEncoding::VMOV_sr_T1;
    if (isLaneMove && !hasGroup(*instruction))
        return false; // without vectors, a move of an element is an instruction of the floating-point unit
    if (instruction->encoding == OvalinEncoding::CSEL_T1 && bits(7, 5) == 7) {
        report(Unpredictable::ConditionNotAlways);
        if (isExecuted()) // The condition counts as true, which selects the first operand.
            word = (word & ~0xFFu) | bits(19, 16);
    }
    const OvalinChoice choice = checkOvalin(*instruction);
    if (choice == OvalinChoice::Undefined) {
        replaceWithUndefined();
        return true;
    }
    const auto holds = [this](const OvalinRule *rule) { return rule && rule->holds(word, inItBlock()); };
    if (!instruction->isVector() && std::ranges::any_of(instruction->unpredictable, holds))
        emit<&Op::reportUnpredictable>(word);
    word = (word & ~instruction->fixedMask) | instruction->fixedValue;
    if (choice == OvalinChoice::ClearItState)
        leaveItBlock();
    if (instruction->group == OvalinGroup::TailLoop || instruction->isVector())
        emitCheck<&Op::checkFloatingPointAccess>(vectorAccess, 0u);
    loads = instruction->accessesMemory(); // or stores, for which the same follows
    if (instruction->isVector())
        decodeVector(*instruction);
    else if (instruction->group == OvalinGroup::LongShift)
        emit<&Op::shiftLong>(static_cast<std::uint32_t>(instruction->encoding), word);
    else if (instruction->group == OvalinGroup::Mainline)
        decodeSelectClearAndStatus(*instruction);
    else
        decodeLoop(*instruction);
    return true;
}

// Ends the IT block before the instruction does anything, even if it faults. If the instruction's own condition fails, the IT block goes
// on.
void T32Decoder::leaveItBlock()
{
    emit<&Op::setItState>(0u);
    if (!moreInItBlock())
        return;
    ops.skip.add<&Op::setItState>(result.nextItState);
    ops.skip.add<&Op::exitToAddress>(current.address + current.size); // code there may be from outside the block
    result.nextItState = 0;
    result.continueBlock = false;
}

// PAC, AUT and PACBTI, which have fixed registers, BTI, and PACG, AUTG and BXAUT, which name them
bool T32Decoder::decodeSignature()
{
    constexpr Reg signature{static_cast<RegisterId>(guest::r0 + 12)}, stackPointer{guest::r13};
    const auto matches = [this](std::uint32_t mask, std::uint32_t value) { return (word & mask) == value; };
    const bool branches = matches(0xFFF00FF0, 0xFB500F10);
    if (matches(0xFFFFFFFF, 0xF3AF800D) || matches(0xFFFFFFFF, 0xF3AF801D)) {
        notInItBlock();
        emit<&Op::signAddress>(signature, linkRegister, stackPointer);
    } else if (matches(0xFFFFFFFF, 0xF3AF802D)) {
        notInItBlock();
        emit<&Op::checkSignature>(signature, linkRegister, stackPointer);
    } else if (matches(0xFFFFFFFF, 0xF3AF800F)) { // BTI, which does nothing else here
        notInItBlock();
    } else if (matches(0xFFF0F0F0, 0xFB60F000)) {
        emit<&Op::signAddress>(field(11, 8), field(19, 16), field(3, 0));
    } else if ((branches || matches(0xFFF00FF0, 0xFB500F00)) && bits(15, 12) != 15) {
        emit<&Op::checkSignature>(field(15, 12), field(19, 16), field(3, 0));
        if (branches) {
            setBranchClass();
            endBlock();
            lastInItBlock();
            emit<&Op::branchRegister>(false, field(19, 16), field(19, 16) == linkRegister);
        }
    } else {
        return false;
    }
    return true;
}

void T32Decoder::decodeVector(const OvalinInstruction &instruction)
{
    result.instructionClass = DecodeResult::FloatingPoint;
    emit<&Op::executeVector>(static_cast<std::uint32_t>(instruction.encoding), word);
}

bool T32Decoder::decodeVectorStatus()
{
    const std::uint32_t number = bits(19, 16);
    const bool isPredicate = number == predicates || number == chosenBytes, isContext = number >= nonSecureContext;
    if (!(isPredicate && features.mProfile.vectorLevel) && number != flagsAndSaturation && !isContext)
        return false;
    const Reg rt = field(15, 12);
    if (isPc(rt) || (number == predicates && state.exceptionLevel == 0) || (isContext && !isSecureM())) {
        replaceWithUndefined();
        return true;
    }
    // The Non-secure context is accessed without a check: it belongs to the caller, who may have no access to the unit.
    if (number != nonSecureContext)
        emitCheck<&Op::checkFloatingPointAccess>(vectorAccess, 0u);
    if (bit(20))
        emit<&Op::readVectorStatus>(rt, number);
    else
        emit<&Op::writeVectorStatus>(number, rt);
    return true;
}

// Decodes CSEL and its variants, CLRM, VSCCLRM, and VLDR and VSTR of status registers.
void T32Decoder::decodeSelectClearAndStatus(const OvalinInstruction &instruction)
{
    constexpr std::uint32_t allFlags = 3 << 10, flagsInList = 15, stackPointer = 13;
    const auto orZero = [this](unsigned high, unsigned low) { return bits(high, low) == 15 ? zero : field(high, low); };
    const Reg rd = field(11, 8), rn = orZero(19, 16), rm = orZero(3, 0);
    const std::uint32_t condition = bits(7, 4);
    switch (instruction.encoding) {
    case OvalinEncoding::CSEL_T1: return emit<&Op::conditionalSelect>(rd, rm, rn, condition);
    case OvalinEncoding::CSINC_T1: return emit<&Op::conditionalSelectIncrement>(rd, rm, rn, condition);
    case OvalinEncoding::CSINV_T1: return emit<&Op::conditionalSelectInvert>(rd, rm, rn, condition);
    case OvalinEncoding::CSNEG_T1: return emit<&Op::conditionalSelectNegate>(rd, rm, rn, condition);
    case OvalinEncoding::CLRM_T1:
        for (std::uint32_t number = 0; number < flagsInList; ++number)
            if (bit(number) && number != stackPointer)
                emit<&Op::moveImmediate>(Reg{static_cast<RegisterId>(guest::r0 + number)}, 0u);
        if (bit(flagsInList))
            emit<&Op::writeSpecialRegister>(zero, allFlags);
        return;
    case OvalinEncoding::VSCCLRM_T1:
    case OvalinEncoding::VSCCLRM_T2:
        if (!isSecureM())
            return replaceWithUndefined();
        return features.hasFloatingPoint() ? emit<&Op::clearSecureFloatingPoint>(word) : void();
    default: { // VLDR and VSTR of status registers
        const std::uint32_t number = bits(22, 22) << 3 | bits(15, 13);
        const bool needsVectors = number == predicates || number == chosenBytes;
        const bool exists = number == status || number == flagsAndSaturation || needsVectors || number >= nonSecureContext;
        if (!exists || (number >= nonSecureContext && !isSecureM()))
            return replaceWithUndefined();
        if (number == nonSecureContext || (features.hasFloatingPoint() && (!needsVectors || features.mProfile.vectorLevel)))
            return emit<&Op::moveVectorStatus>(word);
        // Without vectors, their status registers aren't transferred, but access to the unit is checked all the same.
        return features.hasFloatingPoint() ? emitCheck<&Op::checkFloatingPointAccess>(vectorAccess, 0u) : emit<&Op::externalCoprocessor>();
    }
    }
}

void T32Decoder::decodeLoop(const OvalinInstruction &instruction)
{
    const auto distance = static_cast<std::int32_t>(bits(10, 1) << 2 | bits(11, 11) << 1);
    const auto beginLoop = [&] { emit<&Op::orrShiftedRegister>(false, linkRegister, zero, field(19, 16), shiftNone, 0u); };
    const auto skipEmptyLoop = [&] {
        emit<&Op::reportLoopStart>(field(19, 16), true);
        result.instructionClass = DecodeResult::ConditionalBranch;
        emit<&Op::compareAndBranch32>(field(19, 16), false, distance);
        noteConditionalBranchTarget(distance);
    };
    switch (instruction.encoding) {
    case OvalinEncoding::LS_T1: // WLS
        skipEmptyLoop();
        return beginLoop();
    case OvalinEncoding::LS_T2: // DLS
        emit<&Op::reportLoopStart>(field(19, 16), false);
        return beginLoop();
    case OvalinEncoding::LS_T3: // WLSTP
        skipEmptyLoop();
        emit<&Op::setLoopTail>(bits(21, 20));
        return beginLoop();
    case OvalinEncoding::LS_T4: // DLSTP
        emit<&Op::reportLoopStart>(field(19, 16), false);
        emit<&Op::setLoopTail>(bits(21, 20));
        return beginLoop();
    case OvalinEncoding::LC_T1: return emit<&Op::setLoopTail>(noTail); // LCTP
    case OvalinEncoding::LE_T1:
    case OvalinEncoding::LE_T3: // LETP
        result.instructionClass = DecodeResult::ConditionalBranch;
        emit<&Op::endLoop>(instruction.encoding == OvalinEncoding::LE_T3, -distance);
        return noteConditionalBranchTarget(-distance);
    case OvalinEncoding::LE_T2: // without a count
        emit<&Op::checkNoLoopTail>();
        setBranchClass();
        noteBranchTarget(-distance);
        return emit<&Op::endEndlessLoop>(-distance);
    default: return emit<&Op::announceBranch>(word);
    }
}
