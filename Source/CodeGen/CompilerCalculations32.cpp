#include "CodeGen/Compiler.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"

// Data processing of AArch32. A second operand that is shifted comes into r8, and the carry from its shift into r11.

using namespace x64;

namespace {

constexpr bool isLogical(DataOperation operation)
{
    using enum DataOperation;
    switch (operation) {
    case And: case Eor: case Tst: case Teq: case Orr: case Mov: case Bic: case Mvn: case Orn: return true;
    default: return false;
    }
}

}

void Compiler::dataProcessing(DataOperation operation, bool setFlags, Reg rd, Reg rn, ShifterOperand operand)
{
    using enum DataOperation;
    const bool writesPc = !isComparison(operation) && guest::isProgramCounter(rd.id);
    // With the PC as its destination, an instruction that sets the flags returns from an exception. The M profile has none that does.
    const bool returns = setFlags && writesPc && !isMProfile();
    setFlags &= !writesPc;
    const bool writesStackPointer = guest::isStackPointer(rd.id) && !isComparison(operation);
    const bool hasLimit = writesStackPointer && state.features.hasStackLimits();
    const bool isArithmetic = !isLogical(operation), shiftsByRegister = operand.rs.id != guest::zero && operand.rm.id != guest::zero;
    const bool setsCarry = isArithmetic || shiftsByRegister || operand.amount != 0;
    const bool readsCarry = operation == Adc || operation == Sbc || operation == Rsc || operand.shift == shiftRrx
        || (setFlags && !isArithmetic && shiftsByRegister);
    if (readsCarry || writesPc || hasLimit)
        conditionFlags.noteReader();
    else
        conditionFlags.replace(setFlags, setFlags && setsCarry, setFlags && isArithmetic);

    if (writesPc && operation == Mov && operand.rm.id == guest::r14)
        reportExecution(CoreTrace::BraRet);

    const bool isInverted = operation == Bic || operation == Mvn || operation == Orn;
    const bool isReversed = operation == Rsb || operation == Rsc;
    const bool isConstant = operand.rm.id == guest::zero && !(setFlags && !isArithmetic && operand.amount) && !isReversed;
    const bool isPlain = operand.rm.id != guest::zero && operand.amount == 0 && !shiftsByRegister && !isInverted;
    const std::uint32_t constant = std::rotr(operand.value, static_cast<int>(operand.amount)) ^ (isInverted ? ~0u : 0);
    // After LSL, LSR and ASR by less than 32 bits, the host's flags are already those of MOVS. Its rotations don't set N and Z.
    const bool movesShifted = operation == Mov && !isConstant && !isPlain && !shiftsByRegister && operand.amount < 32
        && (operand.shift == shiftLsl || operand.shift == shiftLsr || operand.shift == shiftAsr);
    HostRegister second = r8d;
    if (isConstant || movesShifted)
        ;
    else if (isPlain)
        second = source(operand.rm, second);
    else
        loadShifterOperand(operand, setFlags && !isArithmetic);
    if (isInverted && !isConstant)
        code.not_(second);

    Calculation calculation = Calculation::Or;
    switch (operation) {
    case And: case Tst: case Bic: calculation = Calculation::And; break;
    case Eor: case Teq: calculation = Calculation::Xor; break;
    case Sub: case Rsb: case Cmp: calculation = Calculation::Subtract; break;
    case Add: case Cmn: calculation = Calculation::Add; break;
    case Adc: calculation = Calculation::AddCarry; break;
    case Sbc: case Rsc: calculation = Calculation::SubtractCarry; break;
    default: break;
    }
    HostRegister result = ecx;
    if (movesShifted) {
        result = destination(rd, ecx);
        loadShifted(result, operand.rm, operand.shift, operand.amount);
    } else if (operation == Mov || operation == Mvn) {
        result = destination(rd, ecx);
        isConstant ? code.mov(result, constant) : code.mov(result, second);
        if (setFlags && !isConstant)
            code.test(result, result);
    } else if (isReversed) {
        code.mov(ecx, second);
        calculate(calculation, ecx, source(rn, r8d));
    } else {
        const Reg target = isComparison(operation) ? Reg{} : rd;
        const bool comparesOnly = setFlags && isArithmetic;
        result = isConstant ? calculateWith(calculation, comparesOnly, target, rn, ecx, HostImmediate(constant))
                            : calculateWith(calculation, comparesOnly, target, rn, ecx, second);
    }
    if (setFlags) {
        std::uint8_t *const begin = code.cursor();
        if (isArithmetic)
            storeFlags(calculation);
        else if (isConstant && (operation == Mov || operation == Mvn))
            storeFlagsOf(constant);
        else if (movesShifted)
            state.emitStoreFlags(code, CoreRegisters::HostFlagN | CoreRegisters::HostFlagZ | CoreRegisters::HostBorrow);
        else
            storeLogicalFlags(setsCarry);
        conditionFlags.noteStored(begin, setsCarry, isArithmetic);
    }

    if (returns)
        changeLevel(code, hostRoutine<&CoreStateRuvel::exceptionReturn32>, result);
    if (hasLimit)
        refuseBelowStackLimit(result);
    if (!returns && !isComparison(operation))
        store(rd, result);
    if (setFlags && !writesStackPointer)
        isArithmetic ? conditionFlags.keepInHost() : conditionFlags.keepResult(result);
    conditionFlags.endInstruction(!writesPc);
}

// Stores N and Z from the host's flags. If the carry changes, it is in r11.
void Compiler::storeLogicalFlags(bool setsCarry)
{
    if (!setsCarry)
        return state.emitStoreFlags(code, CoreRegisters::HostFlagN | CoreRegisters::HostFlagZ);
    code.lahf();
    code.and_(eax, CoreRegisters::HostFlagN | CoreRegisters::HostFlagZ);
    code.shl(r11d, std::countr_zero(CoreRegisters::HostBorrow));
    code.xor_(r11d, CoreRegisters::HostBorrow);
    code.or_(eax, r11d);
    code.and_(variable(&state.hostFlags), CoreRegisters::HostFlagV);
    code.or_(variable(&state.hostFlags), eax);
}

// Stores N and Z of a result that is known when the code is written.
void Compiler::storeFlagsOf(std::uint32_t result)
{
    code.and_(variable(&state.hostFlags), CoreRegisters::HostBorrow | CoreRegisters::HostFlagV);
    if (result == 0 || result >> 31)
        code.or_(variable(&state.hostFlags), result ? CoreRegisters::HostFlagN : CoreRegisters::HostFlagZ);
}

// Loads the second operand into r8. If the shift sets the carry, that comes into r11.
void Compiler::loadShifterOperand(const ShifterOperand &operand, bool needsCarry)
{
    if (operand.rm.id == guest::zero) {
        const std::uint32_t value = std::rotr(operand.value, static_cast<int>(operand.amount));
        if (needsCarry && operand.amount)
            code.mov(r11d, value >> 31);
        code.mov(r8d, value);
        return;
    }
    load(r8d, operand.rm);
    if (operand.rs.id != guest::zero)
        return shiftByRegister(operand.shift, operand.rs, needsCarry);
    if (operand.amount == 0)
        return;

    if (needsCarry)
        code.mov(r11d, 0);
    switch (operand.shift) {
    case shiftLsl:
        code.shl(r8d, operand.amount);
        break;
    case shiftLsr:
        if (operand.amount == 32) {
            code.bt(r8d, 31);
            code.mov(r8d, 0);
        } else {
            code.shr(r8d, operand.amount);
        }
        break;
    case shiftAsr:
        code.sar(r8d, operand.amount == 32 ? 31 : operand.amount);
        if (operand.amount == 32)
            code.bt(r8d, 0);
        break;
    case shiftRor:
        code.ror(r8d, operand.amount);
        break;
    default: // RRX
        code.mov(r9d, variable(&state.hostFlags));
        code.not_(r9d);
        code.and_(r9d, CoreRegisters::HostBorrow);
        code.shl(r9d, 23);
        code.shr(r8d, 1);
        if (needsCarry)
            code.set(HostCondition::Carry, r11b);
        code.or_(r8d, r9d);
        return;
    }
    if (needsCarry)
        code.set(HostCondition::Carry, r11b);
}

// Shifts r8 by a register, by up to 255 bits. The value is put into one half of 64 bits, so that the last bit that is shifted out, which
// becomes the carry, is found in the other half. A shift by 0 leaves the carry as it was, so r11 begins with that.
void Compiler::shiftByRegister(ShiftType shift, Reg rs, bool needsCarry)
{
    CGLabel unchanged;
    if (needsCarry) {
        code.mov(r11d, variable(&state.hostFlags));
        code.not_(r11d);
        code.shr(r11d, std::countr_zero(CoreRegisters::HostBorrow));
        code.and_(r11d, 1);
    }
    load(ecx, rs);
    code.and_(ecx, 0xFF);
    if (needsCarry)
        code.jump(HostCondition::Zero, unchanged);
    if (shift == shiftRor) {
        code.rorCl(r8d);
        if (needsCarry)
            code.bt(r8d, 31);
    } else {
        code.mov(r9d, shift == shiftAsr ? 32 : 33);
        code.cmp(ecx, r9d);
        code.cmov(HostCondition::Above, ecx, r9d);
        if (shift == shiftLsl) {
            code.shlCl(r8);
            code.bt(r8, 32);
        } else {
            code.shl(r8, 32);
            if (shift == shiftAsr)
                code.sarCl(r8);
            else
                code.shrCl(r8);
            code.mov(r9, r8);
            code.shr(r8, 32);
            code.bt(r9d, 31);
        }
    }
    if (needsCarry)
        code.set(HostCondition::Carry, r11b);
    code.bind(unchanged);
}
