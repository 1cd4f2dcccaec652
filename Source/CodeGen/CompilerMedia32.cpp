#include "CodeGen/Compiler.h"
#include "CodeGen/ParallelRoutines.h"

// Instructions of AArch32 that saturate, and those on the bytes and halfwords of registers.

using namespace x64;

// --- Saturation

// Saturates r to the range from -2^bits, or from 0 if unsigned, to 2^bits - 1. Sets the Q flag if that changes the value.
void Compiler::limit(HostRegister r, unsigned bits, bool isUnsigned)
{
    const HostRegister original = rdx.as(r.size), bound = r9.as(r.size);
    const std::int64_t end = std::int64_t{1} << bits;
    code.mov(original, r);
    code.mov(bound, isUnsigned ? 0 : -end);
    code.cmp(r, bound);
    code.cmov(HostCondition::Less, r, bound);
    code.mov(bound, end - 1);
    code.cmp(r, bound);
    code.cmov(HostCondition::Greater, r, bound);
    code.cmp(r, original);
    setQIf(HostCondition::NotEqual);
}

// QADD, QSUB, QDADD and QDSUB: rm plus or minus rn, which the last two double first.
void Compiler::saturatingAddSubtract(bool doubleRn, bool subtract, Reg rd, Reg rm, Reg rn)
{
    loadShifted(r8, rn, extendSxtw, 0);
    if (doubleRn) {
        code.add(r8, r8);
        limit(r8, 31, false);
    }
    loadShifted(rcx, rm, extendSxtw, 0);
    if (subtract)
        code.sub(rcx, r8);
    else
        code.add(rcx, r8);
    limit(rcx, 31, false);
    store(rd, ecx);
}

void Compiler::saturate(bool isUnsigned, std::uint32_t bits, Reg rd, ShifterOperand operand)
{
    loadShifterOperand(operand, false);
    limit(r8d, bits, isUnsigned);
    store(rd, r8d);
}

void Compiler::saturateHalfwords(bool isUnsigned, std::uint32_t bits, Reg rd, Reg rn)
{
    loadHalfword(rcx, rn, false);
    loadHalfword(r8, rn, true);
    limit(ecx, bits, isUnsigned);
    limit(r8d, bits, isUnsigned);
    code.movzx(ecx, cx);
    code.shl(r8d, 16);
    code.or_(ecx, r8d);
    store(rd, ecx);
}

// --- Parts of registers

void Compiler::parallelAddSubtract(ParallelCalculation calculation, ParallelMode mode, bool isUnsigned, Reg rd, Reg rn, Reg rm)
{
    load(ecx, rn);
    load(r8d, rm);
    const bool subtract = calculation == ParallelCalculation::Subtract8;
    if (isUnsigned && mode == ParallelMode::Modular && (subtract || calculation == ParallelCalculation::Add8)) {
        // UADD8 and USUB8 are worth code of their own, as string functions search with them. A byte's GE flag says that the addition had a
        // carry (the sum is less than an operand), or the subtraction no borrow (the difference isn't more than the first operand).
        using enum VectorInstruction;
        code.movq(xmm0, rcx);
        code.movq(xmm1, r8);
        code.movdqa(xmm2, xmm0);
        code.vector(subtract ? psubb : paddb, xmm0, xmm1);
        code.vector(subtract ? pminub : pmaxub, xmm2, xmm0);
        code.vector(pcmpeqb, xmm2, xmm0);
        code.pmovmskb(eax, xmm2);
        if (!subtract)
            code.not_(eax);
        code.and_(eax, 15);
        code.shl(eax, 16);
        state.emitStoreGe(code, eax);
        code.movq(rcx, xmm0);
        store(rd, ecx);
        return;
    }
    code.callHost(parallelRoutine(calculation, mode, isUnsigned), ecx, r8d);
    code.mov(rcx, rax);
    if (mode == ParallelMode::Modular) {
        code.shr(rax, 32);
        state.emitStoreGe(code, eax);
    }
    store(rd, ecx);
}

void Compiler::extendAndAdd(ExtendedPart part, bool isUnsigned, Reg rd, Reg rn, Reg rm, std::uint32_t rotation)
{
    const auto extend = [&](HostRegister r, unsigned bytes) {
        isUnsigned ? code.movzx(r, r.as(bytes)) : code.movsx(r, r.as(bytes));
    };
    load(ecx, rm);
    code.ror(ecx, 8 * rotation);
    if (part != ExtendedPart::BytesToHalfwords) {
        extend(ecx, part == ExtendedPart::Byte ? 1 : 2);
        if (rn.id != guest::zero) {
            load(r8d, rn);
            code.add(ecx, r8d);
        }
        store(rd, ecx);
        return;
    }
    code.mov(r8d, ecx);
    code.shr(r8d, 16);
    extend(ecx, 1);
    extend(r8d, 1);
    if (rn.id != guest::zero) {
        load(r9d, rn);
        code.add(ecx, r9d);
        code.shr(r9d, 16);
        code.add(r8d, r9d);
    }
    code.movzx(ecx, cx);
    code.shl(r8d, 16);
    code.or_(ecx, r8d);
    store(rd, ecx);
}

void Compiler::packHalfwords(bool topOfRn, Reg rd, Reg rn, ShifterOperand operand)
{
    constexpr std::uint32_t top = 0xFFFF0000, bottom = 0xFFFF;
    loadShifterOperand(operand, false);
    load(ecx, rn);
    code.and_(ecx, topOfRn ? top : bottom);
    code.and_(r8d, topOfRn ? bottom : top);
    code.or_(ecx, r8d);
    store(rd, ecx);
}

// Bytes come from the first register where their GE flag is set.
void Compiler::selectBytes(Reg rd, Reg rn, Reg rm)
{
    state.emitLoadGe(code, ecx);
    // Flag i goes to bit 8 * i, then all over its byte.
    code.mov(r8d, 1 | 1 << 7 | 1 << 14 | 1 << 21);
    code.imul(ecx, r8d);
    code.and_(ecx, 0x01010101);
    code.mov(r9d, ecx);
    code.shl(ecx, 8);
    code.sub(ecx, r9d);
    load(r8d, rn);
    load(r9d, rm);
    code.xor_(r8d, r9d);
    code.and_(ecx, r8d);
    code.xor_(ecx, r9d);
    store(rd, ecx);
}

void Compiler::unsignedSumAbsoluteDifferences(Reg rd, Reg rn, Reg rm, Reg ra)
{
    load(ecx, rn);
    load(r8d, rm);
    code.movq(xmm0, rcx);
    code.movq(xmm1, r8);
    code.vector(VectorInstruction::psadbw, xmm0, xmm1);
    code.movq(rcx, xmm0);
    if (ra.id != guest::zero) {
        load(r8d, ra);
        code.add(ecx, r8d);
    }
    store(rd, ecx);
}
