#include "CodeGen/Compiler.h"

// Calculations of AArch32: the second operand comes into r8, where its shift may set the carry flag, the first into rcx.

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
    // With the PC as its destination, an instruction that sets the flags returns from an exception.
    const bool returns = setFlags && !isComparison(operation) && guest::isProgramCounter(rd.id);
    setFlags &= !returns;

    loadShifterOperand(operand, setFlags && isLogical(operation));
    if (operation == Bic || operation == Mvn || operation == Orn)
        code.not_(r8d);
    if (operation == Mov || operation == Mvn) {
        code.mov(ecx, r8d);
        if (setFlags)
            code.test(ecx, ecx);
    } else if (operation == Rsb || operation == Rsc) {
        code.mov(ecx, r8d);
        load(r8d, rn);
    } else {
        load(ecx, rn);
    }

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
    if (operation != Mov && operation != Mvn)
        calculate(calculation, ecx, r8d);
    if (setFlags && isLogical(operation))
        state.emitStoreNZ(code, false);
    else if (setFlags)
        storeFlags(calculation);

    if (returns)
        raise(code, hostRoutine<&CoreStateTran::exceptionReturn32>, ecx);
    else if (!isComparison(operation))
        store(rd, ecx);
    if (setFlags && !isLogical(operation))
        keepHostFlags();
}

void Compiler::loadShifterOperand(const ShifterOperand &operand, bool setCarry)
{
    if (operand.rm.id == guest::zero) {
        const std::uint32_t value = std::rotr(operand.value, static_cast<int>(operand.amount));
        if (setCarry && operand.amount)
            state.emitSetCarry(code, value >> 31);
        code.mov(r8d, value);
        return;
    }
    load(r8d, operand.rm);
    if (operand.rs.id != guest::zero)
        return shiftByRegister(operand.shift, operand.rs, setCarry);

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
    case shiftRrx:
        code.movzx(r9d, variable(&state.hostFlags));
        code.and_(r9d, CoreStateCoreReg::HostFlagC);
        code.shl(r9d, 23);
        code.shr(r8d, 1);
        if (setCarry)
            state.emitStoreCarryFromHost(code);
        code.or_(r8d, r9d);
        return;
    default:
        return;
    }
    if (setCarry && operand.amount)
        state.emitStoreCarryFromHost(code);
}

// By up to 255 bits. The value is shifted as one half of 64 bits, so that the bit that leaves it last can be found in the
// other half.
void Compiler::shiftByRegister(ShiftType shift, Reg rs, bool setCarry)
{
    CGLabel unchanged;
    load(ecx, rs);
    code.and_(ecx, 0xFF);
    if (setCarry)
        code.jump(HostCondition::Zero, unchanged);
    if (shift == shiftRor) {
        code.rorCl(r8d);
        if (setCarry)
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
    if (setCarry)
        state.emitStoreCarryFromHost(code);
    code.bind(unchanged);
}
