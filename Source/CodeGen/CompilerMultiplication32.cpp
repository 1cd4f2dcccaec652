#include "CodeGen/Compiler.h"

// Multiplications that only AArch32 has. Products and sums are computed in rcx with 64 bits, which show whether a sum fits a register of 32
// bits. Where the instruction itself has a sum of 64 bits, it wraps around.

using namespace x64;

// --- Operands and results

void Compiler::loadPair(HostRegister to, Reg low, Reg high)
{
    load(r10d, low);
    load(to.as(4), high);
    code.shl(to.as(8), 32);
    code.or_(to.as(8), r10);
    code.restoreR10();
}

void Compiler::storePair(Reg low, Reg high, HostRegister from)
{
    code.mov(r8, from.as(8));
    code.shr(r8, 32);
    store(low, from.as(4));
    store(high, r8d);
}

void Compiler::loadHalfword(HostRegister to, Reg from, bool top)
{
    load(to.as(4), from);
    if (top)
        code.shr(to.as(4), 16);
    code.movsx(to.as(8), to.as(2));
}

void Compiler::setQIf(HostCondition condition)
{
    CGLabel end;
    code.jump(opposite(condition), end);
    state.emitSetQFlag(code);
    code.bind(end);
}

// --- Whole registers

void Compiler::multiplyLong(bool isSigned, bool setFlags, bool accumulate, Reg rdLo, Reg rdHi, Reg rn, Reg rm)
{
    multiplyExtended(isSigned ? extendSxtw : extendUxtw, rn, rm);
    if (accumulate) {
        loadPair(r8, rdLo, rdHi);
        code.add(rcx, r8);
    }
    if (setFlags) {
        code.test(rcx, rcx);
        state.emitStoreFlags(code, state.HostFlagN | state.HostFlagZ);
    }
    storePair(rdLo, rdHi, rcx);
}

void Compiler::multiplyAccumulateAccumulateLong(Reg rdLo, Reg rdHi, Reg rn, Reg rm)
{
    load(ecx, rn);
    load(r8d, rm);
    code.imul(rcx, r8);
    for (const Reg addend : {rdLo, rdHi}) {
        load(r8d, addend);
        code.add(rcx, r8);
    }
    storePair(rdLo, rdHi, rcx);
}

void Compiler::signedMostSignificantMultiply(bool round, bool add, Reg rd, Reg rn, Reg rm, Reg ra)
{
    multiplyExtended(extendSxtw, rn, rm);
    if (!add)
        code.neg(rcx);
    if (ra.id != guest::zero) {
        load(r8d, ra);
        code.shl(r8, 32);
        code.add(rcx, r8);
    }
    if (round) {
        code.mov(r8d, 0x80000000);
        code.add(rcx, r8);
    }
    code.shr(rcx, 32);
    store(rd, ecx);
}

// --- Halfwords

void Compiler::sumProducts(bool nTop, bool mTop, SecondProduct second, Reg rn, Reg rm)
{
    loadHalfword(rcx, rn, nTop);
    loadHalfword(r8, rm, mTop);
    code.imul(rcx, r8);
    if (second == SecondProduct::None)
        return;
    loadHalfword(r9, rn, !nTop);
    loadHalfword(r8, rm, !mTop);
    code.imul(r9, r8);
    if (second == SecondProduct::Added)
        code.add(rcx, r9);
    else
        code.sub(rcx, r9);
}

// Adds the accumulator, unless ra is guest::zero. Q is set when the sum doesn't fit the register.
void Compiler::storeSum(Reg rd, Reg ra)
{
    if (ra.id != guest::zero) {
        loadShifted(r8, ra, extendSxtw, 0);
        code.add(rcx, r8);
    }
    code.movsx(r8, ecx);
    code.cmp(r8, rcx);
    setQIf(HostCondition::NotEqual);
    store(rd, r8d);
}

void Compiler::signedMultiplyHalfwords(bool nTop, bool mTop, SecondProduct second, Reg rd, Reg rn, Reg rm, Reg ra)
{
    sumProducts(nTop, mTop, second, rn, rm);
    storeSum(rd, ra);
}

void Compiler::signedMultiplyHalfwordsLong(bool nTop, bool mTop, SecondProduct second, Reg rdLo, Reg rdHi, Reg rn, Reg rm)
{
    sumProducts(nTop, mTop, second, rn, rm);
    loadPair(r8, rdLo, rdHi);
    code.add(rcx, r8);
    storePair(rdLo, rdHi, rcx);
}

void Compiler::signedMultiplyWordByHalfword(bool mTop, Reg rd, Reg rn, Reg rm, Reg ra)
{
    loadShifted(rcx, rn, extendSxtw, 0);
    loadHalfword(r8, rm, mTop);
    code.imul(rcx, r8);
    code.sar(rcx, 16);
    storeSum(rd, ra);
}
