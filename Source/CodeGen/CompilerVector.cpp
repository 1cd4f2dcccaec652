/*
 * Chooses for each vector instruction between a row of the table, a special sequence of host
 * instructions and a call of a routine. Where a row fits, the sources usually go to xmm0 and xmm1,
 * calculateOnHost leaves the result in xmm0, and storeVector writes it to the guest's register;
 * higher registers serve as scratch. Saturating calculations also leave in xmm2 which elements
 * kept their value, and storeSaturated tests that before it stores anything. Instructions with one
 * source are turned into shifts or into operations with zero where possible, and those across all
 * elements repeat a calculation on ever smaller halves.
 */
#include "CodeGen/VectorTrace.h"

#include <algorithm>
#include <optional>
#include <utility>

// Writes host code for vector instructions that calculate. Operations on integers for which the host has instructions are rows of a table.

using namespace x64;
using enum VectorTwoSource;
using enum VectorInstruction;

// Describes how one operation is put together from host instructions. calculateOnHost goes through
// "way" twice: first to run the instruction on operands that may have to be prepared, then to
// invert, accumulate or correct what came out. The order of the ways matters, because maySaturate
// takes Saturates and everything after it as saturating.
struct Compiler::HostCalculation {
    enum Signs : std::uint8_t { Any, Signed, Unsigned };
    enum Way : std::uint8_t {
        Plain,
        Swapped,                 // the host's instruction takes the second source first
        Inverted,
        SwappedInverted,
        Biased,                  // unsigned numbers, by an instruction for signed ones: their top bits are inverted first
        BiasedSwappedInverted,
        // Ones for elements in which the sources have a set bit in common: their conjunction is
        // compared with zero and the answer inverted.
        IsNotZero,
        Accumulates,
        Subtracts,               // subtracts the result from the destination
        Difference,              // the result of this instruction minus that of "other"
        AccumulatesDifference,
        Saturates,               // an element has saturated if "other", which wraps around, gives another result
        // The instruction gives the upper half of a product, "other" the lower one: the result is the upper half of the doubled product.
        // Only the square of the most negative number saturates.
        UpperOfDoubled,
        RoundedUpperOfDoubled,
    };

    VectorTwoSource operation;
    Signs signs;
    Way way;
    // The index is the binary logarithm of the size in bytes of the result's elements: 0 for
    // bytes, 3 for 64 bits. "none" marks sizes for which the row can't be used.
    VectorInstruction bySize[4];
    VectorInstruction other[4] = {};

    bool maySaturate() const { return way >= Saturates; }
};

namespace {

constexpr VectorInstruction additions[] = {paddb, paddw, paddd, paddq}, subtractions[] = {psubb, psubw, psubd, psubq};

} // namespace

const Compiler::HostCalculation *Compiler::findHostCalculation(VectorTwoSource operation, const VectorForm &form) const
{
    using H = HostCalculation;
    // pandn inverts its first operand. With a = 1100 and b = 1010, a & ~b is pandn with the
    // operands swapped, 0100, and a | ~b is the inverse of pandn in the usual order, 0010 turned
    // into 1101. In the last column, pmuldq and pmuludq multiply only the lower 32 bits of each
    // element, which is enough for operands widened from 32 bits. As they differ in the sign,
    // multiplications need a row for each.
    static constexpr H rows[] = {
        {And, H::Any, H::Plain, {pand, pand, pand, pand}},
        {Or, H::Any, H::Plain, {por, por, por, por}},
        {Xor, H::Any, H::Plain, {pxor, pxor, pxor, pxor}},
        {AndNot, H::Any, H::Swapped, {pandn, pandn, pandn, pandn}},
        {OrNot, H::Any, H::Inverted, {pandn, pandn, pandn, pandn}},
        {Add, H::Any, H::Plain, {paddb, paddw, paddd, paddq}},
        {Subtract, H::Any, H::Plain, {psubb, psubw, psubd, psubq}},
        {SaturatingAdd, H::Signed, H::Saturates, {paddsb, paddsw, none, none}, {paddb, paddw}},
        {SaturatingAdd, H::Unsigned, H::Saturates, {paddusb, paddusw, none, none}, {paddb, paddw}},
        {SaturatingSubtract, H::Signed, H::Saturates, {psubsb, psubsw, none, none}, {psubb, psubw}},
        {SaturatingSubtract, H::Unsigned, H::Saturates, {psubusb, psubusw, none, none}, {psubb, psubw}},
        {RoundingHalvingAdd, H::Unsigned, H::Plain, {pavgb, pavgw, none, none}},
        {Equal, H::Any, H::Plain, {pcmpeqb, pcmpeqw, pcmpeqd, pcmpeqq}},
        {TestBits, H::Any, H::IsNotZero, {pcmpeqb, pcmpeqw, pcmpeqd, pcmpeqq}},
        {Greater, H::Signed, H::Plain, {pcmpgtb, pcmpgtw, pcmpgtd, pcmpgtq}},
        {Greater, H::Unsigned, H::Biased, {pcmpgtb, pcmpgtw, pcmpgtd, pcmpgtq}},
        {GreaterOrEqual, H::Signed, H::SwappedInverted, {pcmpgtb, pcmpgtw, pcmpgtd, pcmpgtq}},
        {GreaterOrEqual, H::Unsigned, H::BiasedSwappedInverted, {pcmpgtb, pcmpgtw, pcmpgtd, pcmpgtq}},
        {Maximum, H::Signed, H::Plain, {pmaxsb, pmaxsw, pmaxsd, none}},
        {Maximum, H::Unsigned, H::Plain, {pmaxub, pmaxuw, pmaxud, none}},
        {Minimum, H::Signed, H::Plain, {pminsb, pminsw, pminsd, none}},
        {Minimum, H::Unsigned, H::Plain, {pminub, pminuw, pminud, none}},
        {AbsoluteDifference, H::Signed, H::Difference, {pmaxsb, pmaxsw, pmaxsd, none}, {pminsb, pminsw, pminsd, none}},
        {AbsoluteDifference, H::Unsigned, H::Difference, {pmaxub, pmaxuw, pmaxud, none}, {pminub, pminuw, pminud, none}},
        {AccumulateAbsoluteDifference, H::Signed, H::AccumulatesDifference, {pmaxsb, pmaxsw, pmaxsd, none}, {pminsb, pminsw, pminsd, none}},
        {AccumulateAbsoluteDifference, H::Unsigned, H::AccumulatesDifference, {pmaxub, pmaxuw, pmaxud, none}, {pminub, pminuw, pminud, none}},
        {Multiply, H::Signed, H::Plain, {none, pmullw, pmulld, pmuldq}},
        {Multiply, H::Unsigned, H::Plain, {none, pmullw, pmulld, pmuludq}},
        {MultiplyAdd, H::Signed, H::Accumulates, {none, pmullw, pmulld, pmuldq}},
        {MultiplyAdd, H::Unsigned, H::Accumulates, {none, pmullw, pmulld, pmuludq}},
        {MultiplySubtract, H::Signed, H::Subtracts, {none, pmullw, pmulld, pmuldq}},
        {MultiplySubtract, H::Unsigned, H::Subtracts, {none, pmullw, pmulld, pmuludq}},
        {DoublingMultiplyHigh, H::Signed, H::UpperOfDoubled, {none, pmulhw, none, none}, {none, pmullw}},
        {RoundingDoublingMultiplyHigh, H::Signed, H::RoundedUpperOfDoubled, {none, pmulhrsw, none, none}},
    };
    const bool widens = form.widensResult();
    const unsigned bytes = form.bytesOfResult();
    if (!usesVectorInstructions || form.element == VectorElement::Float || form.shape == VectorShape::Narrow
        || (bytes != 8 && bytes != 16))
        return nullptr;
    // Whatever isn't a signed integer uses the unsigned rows.
    const H::Signs signs = form.element == VectorElement::SignedInteger ? H::Signed : H::Unsigned;
    // The first row that fits the operation and the sign decides. If it has no instruction for the
    // size, the result is null and no further row is tried. The size is that of the result: 16-bit
    // operands of a widening operation use the column for 32 bits.
    for (const H &row : rows)
        if (row.operation == operation && (row.signs == H::Any || row.signs == signs))
            return row.bySize[form.size + widens] != none ? &row : nullptr;
    return nullptr;
}

// The host's instruction that does the same, or none if it takes several
VectorInstruction Compiler::findSameCalculation(VectorTwoSource operation, const VectorForm &form) const
{
    const HostCalculation *const row = form.shape == VectorShape::Same ? findHostCalculation(operation, form) : nullptr;
    // Rows with another way need their operands exchanged or further instructions, so a caller
    // couldn't use the instruction on its own.
    return row && row->way == HostCalculation::Plain ? row->bySize[form.size] : none;
}

// Takes the sources from xmm0 and xmm1, already widened if need be, and leaves the result in xmm0.
// Changes xmm1, xmm2 and rax, and xmm5 if "combine" needs it. Accumulating ways also read rd, so
// it must not be written before. After saturating ways, xmm2 has ones in every byte that belongs
// to an unsaturated element, which storeSaturated relies on.
void Compiler::calculateOnHost(const HostCalculation &row, const VectorForm &form, Reg rd)
{
    using H = HostCalculation;
    const unsigned size = form.size + form.widensResult();
    const VectorInstruction instruction = row.bySize[size];
    const bool biased = row.way == H::Biased || row.way == H::BiasedSwappedInverted;
    if (biased) {
        // Inverting the top bits keeps the order but moves it into the signed range. For the bytes
        // 200 and 100, the signed comparison sees 72 and -28, and the first is still the greater
        // one.
        loadConstant(xmm2, inEachElement(std::uint64_t{1} << ((8u << size) - 1), size));
        code.vector(pxor, xmm0, xmm2);
        code.vector(pxor, xmm1, xmm2);
    }
    switch (row.way) {
    case H::Swapped: case H::SwappedInverted: case H::BiasedSwappedInverted:
        code.vector(instruction, xmm1, xmm0);
        code.movdqa(xmm0, xmm1);
        break;
    case H::IsNotZero:
        code.vector(pand, xmm0, xmm1);
        code.vector(pxor, xmm1, xmm1);
        code.vector(instruction, xmm0, xmm1);
        break;
    case H::Difference: case H::AccumulatesDifference:
        // Greater minus smaller: 3 and 10 give 10 - 3 = 7. The signed bytes -100 and 100 give 200,
        // which is right if the result is taken as unsigned. The minimum is worked out from a
        // copy, as the first instruction overwrites xmm0.
        code.movdqa(xmm2, xmm0);
        code.vector(instruction, xmm0, xmm1);
        code.vector(row.other[size], xmm2, xmm1);
        code.vector(subtractions[size], xmm0, xmm2);
        break;
    case H::Saturates:
        // The unsigned bytes 200 + 100 saturate to 255 but wrap around to 44, so the comparison
        // yields zero for them. Comparing bytes is enough for words too, since a word that differs
        // does so in at least one byte.
        code.movdqa(xmm2, xmm0);
        code.vector(instruction, xmm0, xmm1);
        code.vector(row.other[size], xmm2, xmm1);
        code.vector(pcmpeqb, xmm2, xmm0);
        break;
    case H::UpperOfDoubled:
        // The doubled product's upper half is the upper half shifted left by one, with the top bit
        // of the lower half moved in. For 0x0100 * 0x0080 = 0x8000, the upper half is 0 and the
        // lower one gives 0x8000 >> 15 = 1, which matches the upper half of 0x10000.
        code.movdqa(xmm2, xmm0);
        code.vector(instruction, xmm0, xmm1);
        code.vector(row.other[size], xmm2, xmm1);
        shiftElements(xmm0, size, false, 1);
        shiftElements(xmm2, size, false, 1 - (8 << size));
        code.vector(por, xmm0, xmm2);
        break;
    default:
        code.vector(instruction, xmm0, xmm1);
    }
    switch (row.way) {
    case H::Inverted: case H::SwappedInverted: case H::BiasedSwappedInverted: case H::IsNotZero:
        // Comparing a register with itself gives all ones, whatever it held, and an exclusive or
        // with those inverts.
        code.vector(pcmpeqb, xmm1, xmm1);
        code.vector(pxor, xmm0, xmm1);
        break;
    case H::Accumulates: case H::AccumulatesDifference:
        combine(additions[size], xmm0, rd);
        break;
    case H::Subtracts:
        // The host subtracts the second operand from the first, so the result has to make room for
        // the old destination in xmm0.
        code.movdqa(xmm1, xmm0);
        code.movdqu(xmm0, element(rd, 16));
        code.vector(subtractions[size], xmm0, xmm1);
        break;
    case H::UpperOfDoubled: case H::RoundedUpperOfDoubled:
        // The only result that is too large shows as the most negative number: it becomes the greatest.
        loadConstant(xmm2, inEachElement(std::uint64_t{1} << ((8u << size) - 1), size));
        // For -32768 squared, the result is 0x8000. The comparison gives 0xFFFF there, which turns
        // 0x8000 into 0x7FFF and leaves other elements alone. Then xmm2 is inverted, so that zeros
        // mark the saturated element as storeSaturated expects. The comparison is one of words,
        // the only size for which these ways have rows.
        code.vector(pcmpeqw, xmm2, xmm0);
        code.vector(pxor, xmm0, xmm2);
        code.vector(pcmpeqb, xmm1, xmm1);
        code.vector(pxor, xmm2, xmm1);
        break;
    default:
        break;
    }
}

// Adds four products of bytes to each sum of 32 bits, or for matrices the eight of a row and a column. False for other operations.
bool Compiler::addProductsOfBytes(VectorTwoSource operation, const VectorForm &form, Reg rd, Reg rn, const std::function<void()> &loadSecond)
{
    // Writes nothing if it returns false, and calls loadSecond, which has to fill xmm1, only once
    // the operation is known to fit. With mixed signs, the second source has the opposite sign of
    // the first.
    const unsigned bytes = form.bytesOfResult();
    const bool ofMatrices = operation == MatrixMultiply || operation == MixedSignMatrixMultiply, isMixed = operation == MixedSignDotProduct || operation == MixedSignMatrixMultiply;
    if (!usesVectorInstructions || (operation != DotProduct && !ofMatrices && !isMixed) || form.size != 2 || (bytes != 8 && bytes != 16))
        return false;
    const bool isSigned = form.element == VectorElement::SignedInteger, isSecondSigned = isSigned != isMixed;
    // Widens the lower eight bytes of both sources to words, and pmaddwd adds the products in
    // pairs to four sums of 32 bits. Even for unsigned bytes nothing overflows: the words are
    // positive as signed numbers, and the largest sum is 2 * 255 * 255 = 130050.
    const auto multiplyEight = [&](HostVector to, HostVector second) {
        code.vector(isSigned ? pmovsxbw : pmovzxbw, to, xmm0);
        code.vector(isSecondSigned ? pmovsxbw : pmovzxbw, second, xmm1);
        code.vector(pmaddwd, to, second);
    };
    loadSecond();
    loadVector(xmm0, rn);
    if (ofMatrices) {
        // The upper row has to be copied away before widening overwrites the lower one in place.
        const auto widen = [&](HostVector upper, HostVector lower, bool hasSign) {
            code.movdqa(upper, lower);
            code.shift(VectorShift::psrldq, upper, 8);
            for (const HostVector row : {lower, upper})
                code.vector(hasSign ? pmovsxbw : pmovzxbw, row, row);
        };
        widen(xmm2, xmm0, isSigned);
        widen(xmm3, xmm1, isSecondSigned);
        // Each row of the first matrix is needed twice, once for each row of the second.
        // Afterwards xmm0 and xmm4 have the products of the first row, xmm2 and xmm5 those of the
        // second. Two rounds of phaddd turn them into four sums in the order first with first,
        // first with second, second with first, second with second.
        code.movdqa(xmm4, xmm0);
        code.movdqa(xmm5, xmm2);
        code.vector(pmaddwd, xmm0, xmm1);
        code.vector(pmaddwd, xmm4, xmm3);
        code.vector(pmaddwd, xmm2, xmm1);
        code.vector(pmaddwd, xmm5, xmm3);
        code.vector(phaddd, xmm0, xmm4);
        code.vector(phaddd, xmm2, xmm5);
        code.vector(phaddd, xmm0, xmm2);
        combine(paddd, xmm0, rd);
        storeVector(rd, xmm0, bytes);
        return true;
    }
    // The lower eight bytes are done first, in other registers, because xmm0 and xmm1 are still
    // needed for the upper eight. phaddd then joins neighbouring sums, so each of the four results
    // covers four products.
    multiplyEight(xmm2, xmm3);
    code.shift(VectorShift::psrldq, xmm0, 8);
    code.shift(VectorShift::psrldq, xmm1, 8);
    multiplyEight(xmm0, xmm1);
    code.vector(phaddd, xmm2, xmm0);
    combine(paddd, xmm2, rd);
    storeVector(rd, xmm2, bytes);
    return true;
}

// --- Parts of calculations

void Compiler::callVectorRoutine(VectorRoutine routine, const VectorOperands &operands)
{
    // The operands travel to the routine as a single 64-bit number, so VectorOperands must keep
    // that size. A faster routine on integers is called directly, but not while floating-point
    // operations are traced. Otherwise executeRoutine gets the general routine along with code for
    // the fast path on floats, if there is any.
    finishSeries();
    if (const VectorRoutine onIntegers
        = usesVectorInstructions && !isFpTraced() ? vector::findFasterIntegerRoutine(routine, operands) : nullptr)
        emitHostCall(code, reinterpret_cast<const void *>(onIntegers), {core(), std::bit_cast<std::uint64_t>(operands)});
    else
        executeRoutine(reinterpret_cast<const void *>(routine), std::bit_cast<std::uint64_t>(operands), false, findFloatCalculation(routine, operands));
}

// Returns a function that writes a call of the fast routine for zeros and normal numbers, which needs no general registers and never traps.
// Null if there is no such routine.
std::function<void(CGLabel &fails)> Compiler::findFloatCalculation(VectorRoutine general, const VectorOperands &operands)
{
    // Where the guest's modes matter, the fast path is also given up when a single instruction is
    // executed.
    const bool hasModes = isA64() && !state.usesHostArithmetic;
    const VectorRoutine onFloats = usesVectorInstructions && !(hasModes && singleInstruction) ? vector::findFasterFloatRoutine(general, operands, !isA64()) : nullptr;
    if (!onFloats)
        return nullptr;
    return [=, this](CGLabel &fails) {
        constexpr std::uint32_t otherRoundings = 3u << 22;
        if (hasModes) {
            // Both bits of the rounding mode must be zero, or the code goes to "fails" before the
            // routine is called.
            code.test(variable(&state.fpscrControl), otherRoundings);
            code.jump(HostCondition::NotZero, fails);
            checkModes(fails);
        }
        emitHostCall(code, reinterpret_cast<const void *>(onFloats), {core(), std::bit_cast<std::uint64_t>(operands)});
        // A result other than zero means that the routine couldn't do the work, so the general one
        // has to.
        code.test(eax, eax);
        code.jump(HostCondition::NotZero, fails);
        if (hasModes) // the routine keeps the modes, and raises no flag but inexact
            code.stmxcsr(variable(&state.hostStatus));
    };
}

HostMemory Compiler::vectorElement(Reg reg, std::uint32_t size, std::uint32_t index)
{
    HostMemory place = element(reg, 1u << size);
    // Element 3 of 32 bits is 3 << 2 = 12 bytes into the register.
    place.displacement += index << size;
    return place;
}

// Operands that are narrower than the result are widened.
void Compiler::loadVectorOperand(HostVector to, Reg from, const VectorForm &form, bool isWide)
{
    if (form.shape == VectorShape::Same || isWide)
        return loadVector(to, from);
    static constexpr VectorInstruction widenings[2][3] = {{pmovzxbw, pmovzxwd, pmovzxdq}, {pmovsxbw, pmovsxwd, pmovsxdq}};
    // Only 8 bytes are read and widened: the lower half of the register, or from byte 8 on its
    // upper half. There are three sizes, as 64-bit elements can't be widened.
    code.vector(widenings[form.element == VectorElement::SignedInteger][form.size], to, vectorElement(from, 3, form.upperHalf));
}

// The host's operands in memory must be aligned to 16 bytes, as every other D register isn't.
void Compiler::combine(VectorInstruction instruction, HostVector to, Reg with)
{
    // A copy that is still in a host register is used first. Otherwise the register's alignment,
    // checked during translation, decides whether the instruction may read memory itself. If not,
    // xmm5 is overwritten, so callers can't keep anything in it.
    if (const auto copy = copies.find(with)) {
        code.vector(instruction, to, *copy);
    } else if (reinterpret_cast<std::uintptr_t>(vectorAddress(with)) % 16 == 0) {
        code.vector(instruction, to, element(with, 16));
    } else {
        code.movdqu(xmm5, element(with, 16));
        code.vector(instruction, to, xmm5);
    }
}

void Compiler::storeVector(Reg rd, HostVector from, unsigned bytes)
{
    // In 32-bit state, a result of 8 bytes is a D register of its own, and the 8 bytes next to it
    // belong to another one that must stay. In 64-bit state, the rest of the register becomes
    // zero, so all 16 bytes are written and the host register can serve as a copy of the whole.
    if (!isA64() && bytes == 8) {
        code.movq(element(rd, 8), from);
        return;
    }
    if (bytes == 8)
        code.clearUpperHalf(from);
    code.movdqu(element(rd, 16), from);
    copies.keep(rd, from);
}

void Compiler::loadConstant(HostVector to, std::uint64_t bothHalves)
{
    // Zero needs no general register; any other constant goes through rax, so callers can't have a
    // value there.
    if (bothHalves == 0) {
        code.vector(pxor, to, to);
        return;
    }
    code.mov(rax, bothHalves);
    code.movq(to, rax);
    code.vector(punpcklqdq, to, to);
}

// Copies the lowest element of the general host register "from" to all elements of the vector. Changes "from" and rax.
void Compiler::broadcast(HostVector to, HostRegister from, std::uint32_t size)
{
    // Multiplying by a number with 1 in each element repeats the lowest one: the byte 0xAB times
    // 0x0101010101010101 is 0xABABABABABABABAB. The bits above the element have to be cleared
    // first, or they would be added into its copies. A 64-bit element only needs to be doubled
    // into the upper half.
    if (size < 3) {
        code.movzx(from, from.as(1u << size));
        code.mov(rax, inEachElement(1, size));
        code.imul(from, rax);
    }
    code.movq(to, from);
    code.vector(punpcklqdq, to, to);
}

// Shifts each element by a constant: to the left, or to the right if it is negative. The host can't shift bytes, nor signed 64-bit numbers
// to the right.
void Compiler::shiftElements(HostVector v, std::uint32_t size, bool isSigned, int amount)
{
    using enum VectorShift;
    static constexpr VectorShift left[] = {psllw, psllw, pslld, psllq}, right[] = {psrlw, psrlw, psrld, psrlq};
    const unsigned width = 8u << size;
    const std::uint64_t ones = ~std::uint64_t{0} >> (64 - width);
    // Bytes are shifted as words, so bits of one byte get into its neighbour. The word 0xABCD
    // shifted right by 4 is 0x0ABC, and the mask 0x0F in each byte leaves 0x0A and 0x0C. xmm3 is
    // overwritten, so it can't be the vector to shift.
    const auto clearForeignBits = [&](std::uint64_t own) {
        loadConstant(xmm3, inEachElement(own, size));
        code.vector(pand, v, xmm3);
    };
    if (amount > 0) {
        code.shift(left[size], v, amount);
        if (size == 0)
            clearForeignBits(ones << amount);
    }
    if (amount >= 0)
        return;
    // Signed numbers are shifted by at most one less than their width, which already fills them
    // with the sign. Unsigned ones may be shifted by the full width, which gives zero.
    const unsigned by = std::min<unsigned>(-amount, isSigned ? width - 1 : width);
    if (isSigned && (size == 1 || size == 2)) {
        code.shift(size == 1 ? psraw : psrad, v, by);
        return;
    }
    code.shift(right[size], v, by);
    if (size == 0)
        clearForeignBits(ones >> by);
    if (isSigned) {
        // Extends the sign after a logical shift. The byte -8, 0xF8, shifted by 1 gives 0x7C,
        // where the sign is now bit 6. Inverting this bit gives 0x3C, and subtracting 0x40 gives
        // 0xFC, which is -4.
        loadConstant(xmm3, inEachElement(std::uint64_t{1} << (width - 1 - by), size));
        code.vector(pxor, v, xmm3);
        code.vector(subtractions[size], v, xmm3);
    }
}

// Shifts each element to the right and rounds to the nearest number: the last bit that is shifted out is added.
void Compiler::shiftElementsRounding(HostVector v, HostVector scratch, std::uint32_t size, bool isSigned, int amount)
{
    // Shifting by one place less leaves the last bit to be lost at the bottom, where the mask
    // picks it. For 13 shifted by 3, the copy is 13 >> 2 = 3, whose lowest bit is 1, and (13 >> 3)
    // + 1 = 2 is 13 / 8 rounded. A signed byte of -128 shifted by 8 gives -1 + 1 = 0. No sum is
    // formed before the shift, so none can overflow.
    code.movdqa(scratch, v);
    shiftElements(scratch, size, false, amount + 1);
    loadConstant(xmm3, inEachElement(1, size));
    code.vector(pand, scratch, xmm3);
    shiftElements(v, size, isSigned, amount);
    code.vector(additions[size], v, scratch);
}

// Stores the result, which is in xmm0. Where xmm2 isn't all ones, an element has saturated, which sets FPSR.QC: unless that is set already,
// the routine does the work once more and sets it.
void Compiler::storeSaturated(unsigned comparedBytes, const VectorOperands &operands,
                              const std::function<void()> &store)
{
    constexpr unsigned saturationFlag = 27;
    CGLabel saturated, complete, done;
    // The check has to come before the store: the routine reads the sources once more, and the
    // destination may be one of them.
    checkOnes(code, xmm2, comparedBytes, saturated);
    code.bind(complete);
    store();
    code.bind(done);
    cold.bind(saturated);
    // With the flag already set, the host's result is good enough and the main code stores it.
    cold.bt(variable(&state.fpscrStatus), saturationFlag);
    cold.jump(HostCondition::Carry, complete);
    storePosition(cold, currentPc);
    // The routine stores the result by itself, so the code goes on after the store. It is the one
    // for two sources, which the operands must be meant for.
    cold.callHost(vector::twoSource, core(), std::bit_cast<std::uint64_t>(operands));
    state.emitLoadSchedulerWords(cold, isA64());
    cold.jump(done);
}

// --- Two sources

void Compiler::vectorTwoSource(VectorTwoSource operation, VectorForm form, Reg rd, Reg rn, Reg rm, MergeRegister merge)
{
    const VectorTrace trace(*this, rd, form);
    // Bitwise selections: the result has the bits of whereSet where "bits" has ones, and those of whereClear elsewhere.
    const struct {
        VectorTwoSource operation;
        Reg whereSet, whereClear, bits;
    } selections[] = {{SelectByDestination, rn, rm, rd}, {InsertWhereSet, rn, rd, rm}, {InsertWhereClear, rd, rn, rm}};
    for (const auto &selection : selections) {
        if (selection.operation != operation)
            continue;
        // Works as ((set ^ clear) & bits) ^ clear. With set = 1100, clear = 1010 and bits = 0110,
        // the difference is 0110, the mask keeps it, and the result is 1100. The destination may
        // be any of the three inputs, as it is written last.
        code.movdqu(xmm0, element(selection.whereSet, 16));
        code.movdqu(xmm1, element(selection.whereClear, 16));
        code.vector(pxor, xmm0, xmm1);
        combine(pand, xmm0, selection.bits);
        code.vector(pxor, xmm0, xmm1);
        storeVector(rd, xmm0, form.bytesOfResult());
        return;
    }

    VectorOperands operands(form, static_cast<unsigned>(operation), placeOf(rd), placeOf(rn), placeOf(rm));
    operands.merge = static_cast<std::uint8_t>(merge) & 3;
    // A pairwise operation is the ordinary one on elements that are first brought into order, so
    // both share the table's rows.
    const VectorTwoSource ofEach = withinPairs(operation);
    const bool isPairwise = ofEach != operation;
    if (const HostCalculation *row = findHostCalculation(ofEach, form)) {
        const bool isPlain = row->way == HostCalculation::Plain || row->way == HostCalculation::Swapped;
        // Here nothing has to be widened or corrected afterwards, so a form of the instruction
        // with three operands can take sources that are still in host registers. Swapping then
        // only means exchanging the two guest registers.
        if (isA64() && isPlain && !isPairwise && form.shape == VectorShape::Same) {
            if (row->way == HostCalculation::Swapped)
                std::swap(rn, rm);
            const HostVector first = wholeSource(rn, xmm0);
            const HostMemory second = vectorSource(rm, 16);
            const HostVector result = copies.placeForResult();
            code.vector(row->bySize[form.size], result, first, second);
            return storeVector(rd, result, form.bytesOfResult());
        }
        if (isPairwise) {
            loadPairs(form, rn, rm);
        } else {
            // In the Wide shape, the first source already has elements as large as the result's;
            // only the second has to be widened.
            loadVectorOperand(xmm0, rn, form, form.shape == VectorShape::Wide);
            loadVectorOperand(xmm1, rm, form, false);
        }
        calculateOnHost(*row, form, rd);
        const auto store = [&] { storeVector(rd, xmm0, form.bytesOfResult()); };
        if (row->maySaturate())
            storeSaturated(form.bytesOfResult(), operands, store);
        else
            store();
        return;
    }
    if (addProductsOfBytes(operation, form, rd, rn, [&] { loadVector(xmm1, rm); }))
        return;
    // The table has these operations for 16 bits only. For four elements of 32 bits,
    // multiplyDoubling writes the code, with a label to go to if one of them saturates.
    const bool isDoubled = operation == DoublingMultiplyHigh || operation == RoundingDoublingMultiplyHigh;
    if (isDoubled && usesVectorInstructions && form.size == 2 && form.bytesOfResult() == 16)
        return executeRoutine(reinterpret_cast<const void *>(vector::twoSource), std::bit_cast<std::uint64_t>(operands), false, [&](CGLabel &saturates) {
            multiplyDoubling(form.size, operation == RoundingDoublingMultiplyHigh, rd, rn, rm, saturates);
        });
    // The ways for floats are tried in order: in place first, then calculateFloats with a function
    // that loads both sources.
    if (calculateFloatsInPlace(operation, form, rd, rn, rm, nullptr, operands))
        return;
    if (form.element == VectorElement::Float)
        calculateFloats(operation, form, rd, [&] {
            if (isPairwise) {
                loadPairs(form, rn, rm);
            } else {
                loadVector(xmm0, rn);
                loadVector(xmm1, rm);
            }
        }, operands);
    else
        callVectorRoutine(vector::twoSource, operands);
}

void Compiler::vectorTwoSourceByElement(VectorTwoSource operation, VectorForm form, Reg rd, Reg rn, Reg rm, std::uint32_t index,
                                        MergeRegister merge)
{
    const VectorTrace trace(*this, rd, form);
    VectorOperands operands(form, static_cast<unsigned>(operation), placeOf(rd), placeOf(rn), placeOf(rm));
    operands.merge = static_cast<std::uint8_t>(merge) & 3;
    operands.second = VectorOperands::Element;
    operands.index = static_cast<std::int8_t>(index);
    if (const HostCalculation *row = findHostCalculation(operation, form)) {
        // The element is extended to the result's size while it is read. In a signed Long
        // operation, the 16-bit element 0xFFFE is repeated as 0xFFFFFFFE, which is still -2. It is
        // read before anything is stored, so rd and rm may be the same register.
        const unsigned resultSize = form.size + (form.shape == VectorShape::Long);
        const HostMemory one = vectorElement(rm, form.size, index);
        if (form.element == VectorElement::SignedInteger && resultSize != form.size)
            code.movsx(rcx, one);
        else
            code.movzx(rcx, one);
        broadcast(xmm1, rcx, resultSize);
        loadVectorOperand(xmm0, rn, form, false);
        calculateOnHost(*row, form, rd);
        const auto store = [&] { storeVector(rd, xmm0, form.bytesOfResult()); };
        if (row->maySaturate())
            storeSaturated(form.bytesOfResult(), operands, store);
        else
            store();
        return;
    }
    // For products of bytes, the index counts groups of four bytes, and each sum uses the same
    // group.
    const auto repeatFourBytes = [&] {
        code.movzx(rcx, vectorElement(rm, 2, index));
        broadcast(xmm1, rcx, 2);
    };
    if (addProductsOfBytes(operation, form, rd, rn, repeatFourBytes))
        return;
    if (form.element != VectorElement::Float)
        return callVectorRoutine(vector::twoSource, operands);
    const auto repeatElement = [&] {
        const auto copy = copies.find(rm);
        if (copy && form.size >= 2 && usesVectorInstructions) {
            // The selector has two bits for each 32-bit part of the result. index * 0x55 repeats
            // the index in all four: 2 gives 0xAA. For 64-bit elements, 0x44 takes the parts 0 and
            // 1 twice, and 0xEE the parts 2 and 3.
            code.shuffleWords(xmm1, *copy, *copy, form.size == 2 ? index * 0x55 : index ? 0xEE : 0x44);
        } else {
            code.movzx(rcx, vectorElement(rm, form.size, index));
            broadcast(xmm1, rcx, form.size);
        }
        return inRegister(xmm1, 16);
    };
    if (calculateFloatsInPlace(operation, form, rd, rn, {}, repeatElement, operands))
        return;
    calculateFloats(operation, form, rd, [&] {
        repeatElement();
        code.movdqu(xmm0, element(rn, 16));
    }, operands);
}

void Compiler::vectorTwoSourceImmediate(VectorTwoSource operation, VectorForm form, Reg rd, Reg rn, std::uint64_t value)
{
    const VectorTrace trace(*this, rd, form);
    // For these three, the value is the pattern for each half of the register; for the others it
    // is a shift count that has to fit into a signed byte.
    if (operation == Move || operation == Or || operation == AndNot) {
        combineWithConstant(operation, form, rd, value);
        return;
    }
    // Each element of the second source is the constant.
    shiftVector(operation, form, rd, rn, static_cast<std::int8_t>(value));
}

// The constant is the first operand because pandn inverts that one: a constant of 0x0F clears the
// lower four bits of each byte with that pattern, so 0xFF becomes 0xF0.
void Compiler::combineWithConstant(VectorTwoSource operation, const VectorForm &form, Reg rd, std::uint64_t value)
{
    loadConstant(xmm0, value);
    if (operation != Move)
        combine(operation == Or ? por : pandn, xmm0, rd);
    storeVector(rd, xmm0, form.bytesOfResult());
}

// A positive amount shifts to the left, a negative one to the right. Elements are shifted in the
// larger size if the shape changes it: before they are narrowed, or after they have been widened.
// Saturating shifts are done here only if they narrow to 8 or 16 bits, for which narrowSaturating
// has instructions; the others go to the routine.
void Compiler::shiftVector(VectorTwoSource operation, const VectorForm &form, Reg rd, Reg rn, int amount)
{
    VectorOperands operands(form, static_cast<unsigned>(operation), placeOf(rd), placeOf(rn));
    operands.second = VectorOperands::Constant;
    operands.index = static_cast<std::int8_t>(amount);

    const bool isNarrow = form.shape == VectorShape::Narrow;
    const bool roundsAndSaturates = operation == SaturatingRoundingShift || operation == SaturatingRoundingShiftToUnsigned;
    const bool rounds = roundsAndSaturates || operation == RoundingShift || operation == AccumulateRoundingShifted;
    const bool saturates = roundsAndSaturates || operation == SaturatingShift || operation == SaturatingShiftToUnsigned;
    const bool isSigned = form.element == VectorElement::SignedInteger;
    const bool toUnsigned = !isSigned || operation == SaturatingShiftToUnsigned || operation == SaturatingRoundingShiftToUnsigned;
    const unsigned bytes = form.bytesOfResult(), size = form.size + (form.shape != VectorShape::Same);
    if (!usesVectorInstructions || (bytes != 8 && bytes != 16) || (saturates && (!isNarrow || form.size == 2)))
        return callVectorRoutine(vector::twoSource, operands);

    loadVectorOperand(xmm0, rn, form, isNarrow);
    if (rounds)
        shiftElementsRounding(xmm0, xmm1, size, isSigned, amount);
    else
        shiftElements(xmm0, size, isSigned, amount);
    if (operation == AccumulateShifted || operation == AccumulateRoundingShifted)
        combine(additions[size], xmm0, rd);
    if (operation == InsertShifted) {
        // The destination keeps those bits that the shifted source doesn't reach. For bytes
        // shifted right by 3, 0xFF >> 3 = 0x1F is inserted and the upper three bits stay. The case
        // of 64 is separate, as C++ doesn't define a shift by the full width; nothing is inserted
        // then.
        const std::uint64_t ones = ~std::uint64_t{0} >> (64 - (8u << size));
        const std::uint64_t inserted = amount >= 0 ? ones << amount : -amount < 64 ? ones >> -amount : 0;
        loadConstant(xmm1, inEachElement(~inserted, size));
        combine(pand, xmm1, rd);
        code.vector(por, xmm0, xmm1);
    }
    if (!isNarrow) {
        storeVector(rd, xmm0, bytes);
        return;
    }
    // A result for the upper half leaves the lower one untouched, whereas one for the lower half
    // goes through storeVector with its rules for the rest of the register.
    const auto store = [&] {
        if (form.upperHalf)
            code.movq(vectorElement(rd, 3, 1), xmm0);
        else
            storeVector(rd, xmm0, 8);
    };
    if (saturates) {
        narrowSaturating(form, isSigned, toUnsigned);
        // All 16 bytes are compared although 8 are stored, since xmm2 describes the elements
        // before they were narrowed.
        storeSaturated(16, operands, store);
    } else {
        Selector lowerHalves;
        // Picks the lower half of each wide element. When words become bytes, byte 3 of the result
        // comes from byte 6. From byte 8 on, the mask makes the selection start over, so the upper
        // half repeats the lower one.
        for (unsigned i = 0; i < lowerHalves.size(); ++i)
            lowerHalves[i] = static_cast<std::uint8_t>((i >> form.size << size) + i % (1u << form.size)) & 15;
        shuffleBytes(xmm0, lowerHalves);
        store();
    }
}

// Narrows the elements of xmm0 into its lower half. xmm2 then has ones for the elements that have kept their value.
void Compiler::narrowSaturating(const VectorForm &form, bool isSigned, bool toUnsigned)
{
    // Works for 16-bit and 32-bit sources only, and expects toUnsigned to be set for unsigned
    // ones.
    static constexpr VectorInstruction packs[2][2] = {{packsswb, packssdw}, {packuswb, packusdw}};
    static constexpr VectorInstruction widenings[2][2] = {{pmovsxbw, pmovsxwd}, {pmovzxbw, pmovzxwd}};
    // The copy is taken before the limit below is applied, so that the final comparison sees the
    // original values. A signed word of 300 is packed to 127, widens back to 127 and differs from
    // 300, which leaves zeros in xmm2.
    code.movdqa(xmm1, xmm0);
    if (!isSigned) { // the host takes them for signed numbers: the largest would become zero
        // Unsigned values are first limited to the greatest narrow one: the word 0xFFFF becomes
        // 0x00FF and is packed to 255, where without this it would count as -1.
        loadConstant(xmm2, inEachElement((1u << (8u << form.size)) - 1, form.size + 1));
        code.vector(form.size == 0 ? pminuw : pminud, xmm0, xmm2);
    }
    code.vector(packs[toUnsigned][form.size], xmm0, xmm0);
    code.vector(widenings[toUnsigned][form.size], xmm2, xmm0);
    code.vector(form.size == 0 ? pcmpeqw : pcmpeqd, xmm2, xmm1);
}

// --- One source

void Compiler::vectorOneSource(VectorOneSource operation, VectorForm form, Reg rd, Reg rn, bool merge)
{
    const VectorTrace trace(*this, rd, form);
    using O = VectorOneSource;
    if (form.element != VectorElement::Float) {
        // These do the same as a shift.
        switch (operation) {
        case O::Narrow: return shiftVector(Shift, form, rd, rn, 0);
        case O::SaturatingNarrow: return shiftVector(SaturatingShift, form, rd, rn, 0);
        case O::SaturatingNarrowToUnsigned: return shiftVector(SaturatingShiftToUnsigned, form, rd, rn, 0);
        case O::ShiftLeftByWidth: return shiftVector(Shift, form, rd, rn, 8 << form.size);
        // The sums of pairs are twice as wide as the source's elements, so they are accumulated
        // with the next larger size. Without vector instructions, the routine at the end does the
        // work.
        case O::AddPairs: case O::AccumulatePairs: case O::CountOnes:
            if (!usesVectorInstructions)
                break;
            if (operation == O::CountOnes)
                countOnes(rn);
            else
                addPairs(form, rn);
            if (operation == O::AccumulatePairs)
                combine(additions[form.size + 1], xmm0, rd);
            storeVector(rd, xmm0, form.bytesOfResult());
            return;
        default: break;
        }
        // These do the same as an operation on the source and zero.
        static constexpr struct {
            O operation;
            VectorTwoSource same;
            bool zeroIsFirst;
        } rows[] = {
            {O::Not, OrNot, true},          {O::Negate, Subtract, true},
            {O::IsZero, Equal, false},      {O::Absolute, AbsoluteDifference, false},
            {O::IsPositive, Greater, false}, {O::IsPositiveOrZero, GreaterOrEqual, false},
            {O::IsNegative, Greater, true}, {O::IsNegativeOrZero, GreaterOrEqual, true},
        };
        // If the table has no instruction for the size, such as for the absolute value of 64-bit
        // numbers, the loop ends without result and the routine is called. The absolute value is
        // the greater of the source and zero minus the smaller, so the byte -128 gives 0x80.
        for (const auto &row : rows) {
            const HostCalculation *calculation = row.operation == operation ? findHostCalculation(row.same, form) : nullptr;
            if (!calculation)
                continue;
            code.movdqu(row.zeroIsFirst ? xmm1 : xmm0, element(rn, 16));
            loadConstant(row.zeroIsFirst ? xmm0 : xmm1, 0);
            calculateOnHost(*calculation, form, rd);
            storeVector(rd, xmm0, form.bytesOfResult());
            return;
        }
    }
    VectorOperands operands(form, static_cast<unsigned>(operation), placeOf(rd), placeOf(rn));
    operands.merge = merge;
    if (form.element == VectorElement::Float)
        calculateFloats(operation, form, rd, rn, operands);
    else
        callVectorRoutine(vector::oneSource, operands);
}

// Loads the first element of each pair into xmm0, and the second into xmm1.
void Compiler::loadPairs(const VectorForm &form, Reg rn, Reg rm)
{
    // The first call is handed xmm1 as its second register, so that register gets its own elements
    // last. With the elements a0 to a3 and b0 to b3, xmm0 ends up as a0, a2, b0, b2 and xmm1 as
    // a1, a3, b1, b3, so an operation on both gives the pairs of rn before those of rm.
    loadShuffled(xmm0, xmm1, rn, rm, selectorOf(VectorPermutation::Unzip, form, false));
    loadShuffled(xmm1, xmm2, rn, rm, selectorOf(VectorPermutation::Unzip, form, true));
}

// Treats each pair as one element of twice the size. Shifting it left and back extends its lower
// half, and a single shift to the right extends the upper one. The signed bytes in 0x02FF are -1
// and 2 and give 1; as unsigned ones they give 255 + 2 = 257, which fits the larger element.
// Leaves the sums in xmm0.
void Compiler::addPairs(const VectorForm &form, Reg rn)
{
    const unsigned size = form.size + 1;
    const int width = 8 << form.size;
    const bool isSigned = form.element == VectorElement::SignedInteger;
    code.movdqu(xmm0, element(rn, 16));
    code.movdqa(xmm1, xmm0);
    shiftElements(xmm0, size, isSigned, width);
    shiftElements(xmm0, size, isSigned, -width);
    shiftElements(xmm1, size, isSigned, -width);
    code.vector(additions[size], xmm0, xmm1);
}

// Counts the ones in each byte: a table has their number for each half of a byte.
void Compiler::countOnes(Reg rn)
{
    // The generated code reads the table at run time, so it has to be static.
    static constexpr Selector onesOf = {0, 1, 1, 2, 1, 2, 2, 3, 1, 2, 2, 3, 2, 3, 3, 4};
    code.movdqu(xmm1, element(rn, 16));
    loadConstant(xmm2, inEachElement(15, 0));
    code.vector(pand, xmm2, xmm1);
    // This shift uses xmm3 for its mask, so the second copy of the table can only be made
    // afterwards.
    shiftElements(xmm1, 0, false, -4);
    code.movdqu(xmm0, variable(&onesOf));
    code.movdqa(xmm3, xmm0);
    // pshufb replaces the table by the numbers it looked up, hence a copy for each half. The byte
    // 0xB7 has the halves 11 and 7, with three ones each, which add up to 6.
    code.vector(pshufb, xmm0, xmm1);
    code.vector(pshufb, xmm3, xmm2);
    code.vector(paddb, xmm0, xmm3);
}

void Compiler::vectorSaturatingAccumulate(VectorForm form, Reg rd, Reg rn)
{
    const VectorTrace trace(*this, rd, form);
    callVectorRoutine(vector::saturatingAccumulate, {form, 0, placeOf(rd), placeOf(rn)});
}

// --- One element from all

void Compiler::vectorAcrossLanes(VectorTwoSource operation, VectorForm form, Reg rd, Reg rn)
{
    const VectorTrace trace(*this, rd, form);
    // The upper half of what is left is combined with the lower one until there is one element.
    const auto combineHalves = [&](unsigned bytes, unsigned size, const std::function<void()> &combineBoth) {
        // With 16 bytes and 16-bit elements, the vector is shifted by 8, 4 and 2 bytes, and the
        // lowest element then covers all eight. What the higher elements hold in the meantime
        // doesn't matter, as only the lowest one is stored.
        for (unsigned half = bytes / 2; half >= 1u << size; half /= 2) {
            code.movdqa(xmm1, xmm0);
            code.shift(VectorShift::psrldq, xmm1, half);
            combineBoth();
        }
        code.movq(rcx, xmm0);
        code.movzx(rcx, rcx.as(1u << size));
        trace.storeElement(rd, rcx);
    };
    const HostCalculation *row = form.shape == VectorShape::Same ? findHostCalculation(operation, form) : nullptr;
    if (!row) {
        const VectorOperands operands(form, static_cast<unsigned>(operation), placeOf(rd), placeOf(rn));
        // A long sum begins with the sums of pairs, which already have the result's size. They
        // take up as many bytes as the source did, so the halving starts from the same width but
        // stops one size earlier.
        if (operation == Add && form.shape == VectorShape::Long && usesVectorInstructions) {
            addPairs(form, rn);
            return combineHalves(form.count << form.size, form.size + 1, [&] { code.vector(additions[form.size + 1], xmm0, xmm1); });
        }
        if (form.element == VectorElement::Float)
            chooseFloat(operation, form, rd, rn, operands);
        else
            callVectorRoutine(vector::acrossLanes, operands);
        return;
    }
    code.movdqu(xmm0, element(rn, 16));
    combineHalves(form.bytesOfResult(), form.size, [&] { calculateOnHost(*row, form, rd); });
}

void Compiler::vectorPairwiseScalar(VectorTwoSource operation, VectorForm form, Reg rd, Reg rn)
{
    // A pair is a vector of two elements, which a single round of halving combines.
    vectorAcrossLanes(operation, form, rd, rn);
}
