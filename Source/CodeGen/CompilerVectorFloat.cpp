#include "CodeGen/VectorTrace.h"

#include <optional>

// Writes host code for vector instructions on floating-point numbers. As for scalars, the host's instructions calculate while their results
// can only be those of the guest, and a routine does the rest.

using namespace x64;
using enum VectorTwoSource;
using enum PackedInstruction;

namespace {

// A quick test for normal results: twice a number's pattern (which drops the sign) plus "bias" is less than "limit", as signed integers.
// The smallest normal number fails, too, as it may have been rounded up from a tiny one.
struct alignas(16) NormalRange {
    std::uint64_t bias[2], limit[2];
};
constexpr NormalRange normalSingles{{0x7E0000007E000000, 0x7E0000007E000000}, {0x7D0000007D000000, 0x7D0000007D000000}};
constexpr NormalRange normalDoubles{{0x7FC0000000000000, 0x7FC0000000000000}, {0x7FA0000000000000, 0x7FA0000000000000}};

std::optional<PackedInstruction> findPacked(VectorTwoSource operation)
{
    static const bool hasFma = __builtin_cpu_supports("fma");
    switch (operation) {
    case Add: return addp;
    case Subtract: return subp;
    case Multiply: return mulp;
    case Divide: return divp;
    case MultiplyAdd: return hasFma ? std::optional(vfmadd231p) : std::nullopt;
    case MultiplySubtract: return hasFma ? std::optional(vfnmadd231p) : std::nullopt;
    default: return {};
    }
}

bool fitsHost(const VectorForm &form)
{
    const unsigned bytes = form.bytesOfResult();
    return form.size >= 2 && form.shape == VectorShape::Same && (bytes == 8 || bytes == 16);
}

} // namespace

bool Compiler::hostHasHalves()
{
    static const bool has = __builtin_cpu_supports("f16c");
    return has;
}

// Executes a vector instruction by the code that "host" writes, and where that fails by the routine. Vectors of AArch32 always round to
// nearest and flush denormal numbers to zero, so the host's code must look for these. maybeInexact: the host may raise the inexact flag for
// a result that AArch32 flushes without one. Then its code is only used there while the guest's flag is set already.
void Compiler::executeFloats(VectorRoutine routine, const VectorOperands &operands, bool maybeInexact,
                             const std::function<void(CGLabel &fails)> &host)
{
    if (!host || (isA64() && !state.usesHostArithmetic))
        return callVectorRoutine(routine, operands);
    const std::function<void(CGLabel &)> inVectorModes = [&](CGLabel &fails) {
        constexpr unsigned inexactFlag = 4;
        if (maybeInexact) {
            code.bt(variable(&state.fpscrStatus), inexactFlag);
            code.jump(HostCondition::NoCarry, fails);
        }
        host(fails);
    };
    executeRoutine(reinterpret_cast<const void *>(routine), std::bit_cast<std::uint64_t>(operands), isA64(), isA64() ? host : inVectorModes);
}

// Fails if a single is denormal, which only matters in AArch32. (Twice a number's pattern has no sign.)
void Compiler::checkNoDenormals(std::initializer_list<HostVector> sources, unsigned bytes, CGLabel &fails)
{
    struct alignas(16) Range {
        std::uint32_t bias[4], limit[4]; // twice a denormal's pattern plus "bias" is less than "limit", as signed numbers
    };
    static constexpr Range denormals{{0x7FFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF}, {0x80FFFFFF, 0x80FFFFFF, 0x80FFFFFF, 0x80FFFFFF}};
    if (isA64())
        return;
    HostVector found = xmm3;
    for (const HostVector source : sources) {
        code.movdqa(xmm5, source);
        code.vector(VectorInstruction::paddd, xmm5, xmm5);
        code.vector(VectorInstruction::paddd, xmm5, variable(&denormals.bias));
        code.movdqu(found, variable(&denormals.limit));
        code.vector(VectorInstruction::pcmpgtd, found, xmm5);
        if (found == xmm4)
            code.vector(VectorInstruction::por, xmm3, xmm4);
        found = xmm4;
    }
    code.pmovmskb(eax, xmm3);
    code.test(eax, bytes == 8 ? 0xff : 0xffff);
    code.jump(HostCondition::NotZero, fails);
}

// In AArch32, fails if a product may be too small for a normal number: the host raises the inexact flag for it, but the guest doesn't. If
// that flag is set already, there is no need to look. The sources mustn't be denormal. Changes xmm2 to xmm4.
void Compiler::checkNoTinyProducts(HostVector n, HostVector m, unsigned bytes, CGLabel &fails)
{
    // If the sum of the biased exponents is greater, no bit of the product lies below the least denormal number: then a tiny result is
    // exact, also after an addition.
    alignas(16) static constexpr std::uint32_t tooSmall[4] = {150, 150, 150, 150};
    constexpr unsigned inexactFlag = 4;
    if (isA64())
        return;
    CGLabel look, fine;
    code.bt(variable(&state.fpscrStatus), inexactFlag);
    code.jump(HostCondition::NoCarry, look);
    code.bind(fine);
    cold.bind(look);
    for (const auto &[exponent, source] : {std::pair(xmm2, n), std::pair(xmm3, m)}) {
        cold.movdqa(exponent, source);
        cold.shift(VectorShift::pslld, exponent, 1);
        cold.shift(VectorShift::psrld, exponent, 24);
    }
    cold.movdqa(xmm4, xmm2);
    cold.vector(VectorInstruction::paddd, xmm2, xmm3);
    cold.vector(VectorInstruction::pcmpgtd, xmm2, variable(&tooSmall));
    cold.vector(VectorInstruction::pminud, xmm4, xmm3);
    cold.vector(VectorInstruction::pxor, xmm3, xmm3);
    cold.vector(VectorInstruction::pcmpeqd, xmm4, xmm3);
    cold.vector(VectorInstruction::por, xmm2, xmm4);
    checkOnes(cold, xmm2, bytes, fails);
    cold.jump(fine);
}

void Compiler::repeatLowerHalf(HostVector v)
{
    code.vector(VectorInstruction::punpcklqdq, v, v);
}

// Fails unless the lowest 8 or all 16 bytes are ones.
void Compiler::checkOnes(CodeGen &to, HostVector v, unsigned bytes, CGLabel &fails)
{
    to.pmovmskb(eax, v);
    if (bytes == 8)
        to.cmp(al, 0xff);
    else
        to.cmp(eax, 0xffff);
    to.jump(HostCondition::NotEqual, fails);
}

// Fails where the guest's results may differ, as checkResult. In AArch32 the results must be in xmm0. Changes xmm1.
void Compiler::checkResults(HostVector results, unsigned elementBytes, unsigned bytes, Zeros zeros, CGLabel &fails)
{
    if (!isA64())
        return checkNormalResults(elementBytes, bytes, zeros, fails);
    const bool isDouble = elementBytes == 8;
    if (zeros == Zeros::Exact) {
        code.cmpp(CodeGen::IsUnordered, xmm1, results, inRegister(results, 16), elementBytes);
    } else {
        code.packed(andp, xmm1, results, variable(&state.magnitudes[isDouble]), elementBytes);
        code.cmpp(CodeGen::IsEqualOrUnordered, xmm1, xmm1, variable(&state.smallestNormals[isDouble]), elementBytes);
    }
    code.pmovmskb(eax, xmm1);
    code.test(eax, eax);
    code.jumpOwing(HostCondition::NotZero, fails);
}

// checkResults() for AArch32, which flushes tiny results to zero.
void Compiler::checkNormalResults(unsigned elementBytes, unsigned bytes, Zeros zeros, CGLabel &fails)
{
    CGLabel notNormal, complete;
    const bool isDouble = elementBytes == 8;
    const NormalRange &range = isDouble ? normalDoubles : normalSingles;
    const VectorInstruction add = isDouble ? VectorInstruction::paddq : VectorInstruction::paddd;
    code.movdqa(xmm1, xmm0);
    code.vector(add, xmm1, xmm1);
    code.vector(add, xmm1, variable(&range.bias));
    code.movdqu(xmm2, variable(&range.limit));
    code.vector(isDouble ? VectorInstruction::pcmpgtq : VectorInstruction::pcmpgtd, xmm2, xmm1);
    if (zeros == Zeros::Refused)
        return checkOnes(code, xmm2, bytes, fails);
    checkOnes(code, xmm2, bytes, notNormal);
    code.bind(complete);

    const auto findZeros = [&](HostVector v) {
        cold.vector(add, v, v);
        cold.vector(isDouble ? VectorInstruction::pcmpeqq : VectorInstruction::pcmpeqd, v, xmm3);
    };
    cold.bind(notNormal);
    cold.vector(VectorInstruction::pxor, xmm3, xmm3);
    cold.movdqa(xmm1, xmm0);
    findZeros(xmm1);
    if (zeros == Zeros::ExactIfOfFactors) {
        findZeros(xmm4);
        findZeros(xmm5);
        cold.vector(VectorInstruction::por, xmm4, xmm5);
        cold.vector(VectorInstruction::pand, xmm1, xmm4);
    }
    cold.vector(VectorInstruction::por, xmm2, xmm1);
    checkOnes(cold, xmm2, bytes, fails);
    cold.jump(complete);
}

// Fails if there are NaNs.
void Compiler::checkOrdered(HostVector a, HostVector b, unsigned elementBytes, unsigned bytes, CGLabel &fails)
{
    code.movdqa(xmm2, a);
    code.cmpp(CodeGen::IsOrdered, xmm2, b, elementBytes);
    checkOnes(code, xmm2, bytes, fails);
}

// Fails unless the factors are so small that their products are certainly finite. Changes xmm2 to xmm5.
void Compiler::checkSmall(HostVector a, HostVector b, unsigned elementBytes, unsigned bytes, CGLabel &fails)
{
    const bool isDouble = elementBytes == 8;
    const std::uint64_t limit = isDouble ? 0x5FE0000000000000 : 0x5F0000005F000000;
    const VectorInstruction compare = isDouble ? VectorInstruction::pcmpgtq : VectorInstruction::pcmpgtd;
    code.movdqa(xmm3, a);
    code.movdqa(xmm4, b);
    clearSigns({xmm3, xmm4}, elementBytes);
    loadConstant(xmm2, limit);
    code.movdqa(xmm5, xmm2);
    code.vector(compare, xmm2, xmm3);
    code.vector(compare, xmm5, xmm4);
    code.vector(VectorInstruction::pand, xmm2, xmm5);
    checkOnes(code, xmm2, bytes, fails);
}

// --- Half precision. The host calculates with singles, and rounds them to halves: for sums and products, rounding twice does no harm.

// Fails unless all are zeros, or their patterns without the sign lie in a range: with "bias" added to twice the pattern, the right
// ones are less than "limit", as signed numbers. Changes xmm3 to xmm5.
void Compiler::checkRange(HostVector values, unsigned size, std::uint64_t bias, std::uint64_t limit, unsigned bytes, CGLabel &fails)
{
    const bool areHalves = size == 1;
    const VectorInstruction add = areHalves ? VectorInstruction::paddw : VectorInstruction::paddd;
    code.movdqa(xmm5, values);
    code.vector(add, xmm5, xmm5);
    code.vector(VectorInstruction::pxor, xmm4, xmm4);
    code.vector(areHalves ? VectorInstruction::pcmpeqw : VectorInstruction::pcmpeqd, xmm4, xmm5);
    loadConstant(xmm3, inEachElement(bias, size));
    code.vector(add, xmm5, xmm3);
    loadConstant(xmm3, inEachElement(limit, size));
    code.vector(areHalves ? VectorInstruction::pcmpgtw : VectorInstruction::pcmpgtd, xmm3, xmm5);
    code.vector(VectorInstruction::por, xmm3, xmm4);
    checkOnes(code, xmm3, bytes, fails);
}

// Fails unless all are finite and, if that matters, normal or zero.
void Compiler::checkHalves(HostVector halves, unsigned bytes, bool maySubnormal, CGLabel &fails)
{
    checkRange(halves, 1, maySubnormal ? 0x8000 : 0x7800, maySubnormal ? 0x7800 : 0x7000, bytes, fails);
}

// Fails unless the singles are zeros or become normal numbers, whatever the mode: from 2^-14 to less than 65504.
void Compiler::checkFitHalves(HostVector singles, CGLabel &fails)
{
    checkRange(singles, 2, 0x0F000000, 0x9DFFC000, 16, fails);
}

// Calculates in AArch64 with one instruction of the host, and leaves the sources in their registers. Without rm, makeSecond gives the
// second source. False, with nothing written, for other operations.
bool Compiler::calculateFloatsInPlace(VectorTwoSource operation, const VectorForm &form, Reg rd, Reg rn, std::optional<Reg> rm, const std::function<HostMemory()> &makeSecond,
                                      const VectorOperands &operands)
{
    const std::optional<PackedInstruction> instruction = findPacked(operation);
    if (!isA64() || !instruction || !usesVectorInstructions || !fitsHost(form) || form.bytesOfResult() != 16)
        return false;
    const bool isFused = operation == MultiplyAdd || operation == MultiplySubtract;
    const unsigned elementBytes = 1u << form.size;
    const bool maybeTiny = operation != Add && operation != Subtract;
    if (rm && isCommutative(*instruction) && !copies.find(rn) && copies.find(*rm)) // only the host's second source can be in memory
        std::swap(rn, *rm);
    std::vector<Reg> sources{rn, rm.value_or(rn)};
    if (isFused)
        sources.push_back(rd);
    calculateFloat(reinterpret_cast<const void *>(vector::floatTwoSource), std::bit_cast<std::uint64_t>(operands), {rd, elementBytes, 16, maybeTiny}, sources, [&] {
        const HostMemory second = rm ? vectorSource(*rm, 16) : makeSecond();
        const HostVector first = wholeSource(rn, xmm0);
        const HostVector result = isFused ? copies.placeForResult({rd, rn, rm.value_or(rn)}) : copies.placeForResult();
        if (isFused) {
            loadVector(result, rd);
            code.fusedPacked(*instruction, result, first, second, elementBytes);
        } else {
            code.packed(*instruction, result, first, second, elementBytes);
        }
        return result;
    });
    return true;
}

static bool isExtreme(VectorTwoSource operation)
{
    return operation == Maximum || operation == Minimum || operation == MaximumNumber || operation == MinimumNumber;
}

// Puts the greater or the lesser elements of xmm0 and xmm1, which have no NaNs, into xmm0. Of +0 and -0, the host takes the second one: it
// calculates in both orders, and the results together give the right zero.
void Compiler::takeExtremes(VectorTwoSource operation, unsigned elementBytes)
{
    const bool isMaximum = operation == Maximum || operation == MaximumNumber;
    code.movdqa(xmm2, xmm0);
    code.packed(isMaximum ? maxp : minp, xmm0, xmm1, elementBytes);
    code.packed(isMaximum ? maxp : minp, xmm1, xmm2, elementBytes);
    code.vector(isMaximum ? VectorInstruction::pand : VectorInstruction::por, xmm0, xmm1);
}

// Changes xmm2.
void Compiler::clearSigns(std::initializer_list<HostVector> numbers, unsigned elementBytes)
{
    loadConstant(xmm2, elementBytes == 8 ? 0x7FFFFFFFFFFFFFFF : 0x7FFFFFFF7FFFFFFF);
    for (const HostVector v : numbers)
        code.vector(VectorInstruction::pand, v, xmm2);
}

// The greatest or the least of all elements, or the sum of two
void Compiler::chooseFloat(VectorTwoSource operation, const VectorForm &form, Reg rd, Reg rn, const VectorOperands &operands)
{
    const unsigned bytes = form.bytesOfResult(), elementBytes = 1u << form.size;
    const bool isSum = operation == Add && form.count == 2;
    if (!(isSum || isExtreme(operation)) || !usesVectorInstructions || !fitsHost(form))
        return callVectorRoutine(vector::floatAcrossLanes, operands);
    executeFloats(vector::floatAcrossLanes, operands, false, [&](CGLabel &fails) {
        loadVector(xmm0, rn);
        if (bytes == 8)
            repeatLowerHalf(xmm0);
        if (!isSum)
            checkOrdered(xmm0, xmm0, elementBytes, bytes, fails);
        for (unsigned half = bytes / 2; half >= elementBytes; half /= 2) {
            code.movdqa(xmm1, xmm0);
            code.shift(VectorShift::psrldq, xmm1, half);
            if (isSum)
                code.packed(addp, xmm0, xmm1, elementBytes);
            else
                takeExtremes(operation, elementBytes);
        }
        if (isSum)
            checkResults(xmm0, elementBytes, bytes, Zeros::Exact, fails);
        code.movq(rcx, xmm0);
        code.movzx(rcx, rcx.as(elementBytes));
        placeElementValue(rd, rcx);
    });
}

void Compiler::calculateFloats(VectorTwoSource operation, const VectorForm &form, Reg rd, const std::function<void()> &loadSources,
                               const VectorOperands &operands)
{
    const unsigned bytes = form.bytesOfResult(), elementBytes = 1u << form.size;
    const VectorTwoSource ofEach = withinPairs(operation);
    const bool isDifference = operation == AbsoluteDifference, isExtended = operation == MultiplyExtended;
    const std::optional<PackedInstruction> instruction = isDifference ? std::optional(subp) : findPacked(isExtended ? Multiply : ofEach);
    // Steps of Newton's method: 2 - nm, or (3 - nm) / 2, which the host halves without rounding
    const bool isRootStep = operation == ReciprocalSquareRootStep || operation == TwiceRoundedReciprocalSquareRootStep;
    const auto repeated = [&](double number) {
        return elementBytes == 8 ? std::bit_cast<std::uint64_t>(number) : inEachElement(std::bit_cast<std::uint32_t>(static_cast<float>(number)), 2);
    };
    const auto halve = [&](HostVector v) {
        loadConstant(xmm2, repeated(0.5));
        code.packed(mulp, v, xmm2, elementBytes);
    };
    // The host calculates with 16 bytes. Short vectors are repeated in the upper half, so that nothing else there raises flags.
    const auto loadOnlySources = [&] {
        loadSources();
        if (bytes == 8) {
            repeatLowerHalf(xmm0);
            repeatLowerHalf(xmm1);
        }
    };
    const auto loadDestination = [&](HostVector to) {
        loadVector(to, rd);
        if (bytes == 8)
            repeatLowerHalf(to);
    };
    const auto keepFactors = [&](HostVector n, HostVector m) {
        if (isA64())
            return;
        code.movdqa(xmm4, n);
        code.movdqa(xmm5, m);
    };
    const auto inexactly = [&](CGLabel &fails) {
        const bool isFused = operation == MultiplyAdd || operation == MultiplySubtract;
        loadOnlySources();
        checkNoDenormals({xmm0, xmm1}, bytes, fails);
        if (isExtended) // zero times infinity is 2
            checkSmall(xmm0, xmm1, elementBytes, bytes, fails);
        if (isFused || operation == Multiply)
            checkNoTinyProducts(xmm0, xmm1, bytes, fails);
        if (isFused) {
            code.movdqa(xmm2, xmm0);
            loadDestination(xmm0);
            checkNoDenormals({xmm0}, bytes, fails);
            keepFactors(xmm2, xmm1);
            code.fusedPacked(*instruction, xmm0, xmm2, inRegister(xmm1, 16), elementBytes);
        } else {
            if (operation == Multiply)
                keepFactors(xmm0, xmm1);
            code.packed(*instruction, xmm0, xmm1, elementBytes);
        }
        const Zeros zeros = isFused || isExtended || operation == Multiply ? Zeros::ExactIfOfFactors : operation == Divide ? Zeros::Refused : Zeros::Exact;
        checkResults(xmm0, elementBytes, bytes, zeros, fails);
        if (isDifference)
            clearSigns({xmm0}, elementBytes);
        storeVector(rd, xmm0, bytes);
    };
    const auto step = [&](CGLabel &fails) {
        loadOnlySources();
        checkSmall(xmm0, xmm1, elementBytes, bytes, fails);
        loadConstant(xmm2, repeated(isRootStep ? 3 : 2));
        code.fusedPacked(vfnmadd231p, xmm2, xmm0, inRegister(xmm1, 16), elementBytes);
        code.movdqa(xmm0, xmm2);
        if (isRootStep)
            halve(xmm0);
        storeVector(rd, xmm0, bytes);
    };
    const bool isTwiceRoundedStep = operation == TwiceRoundedReciprocalStep || operation == TwiceRoundedReciprocalSquareRootStep;
    const auto twiceRounded = [&](CGLabel &fails) {
        loadOnlySources();
        checkNoDenormals({xmm0, xmm1}, bytes, fails);
        if (isTwiceRoundedStep)
            checkSmall(xmm0, xmm1, elementBytes, bytes, fails);
        checkNoTinyProducts(xmm0, xmm1, bytes, fails);
        keepFactors(xmm0, xmm1);
        code.packed(mulp, xmm0, xmm1, elementBytes);
        checkNormalResults(elementBytes, bytes, Zeros::ExactIfOfFactors, fails);
        if (isTwiceRoundedStep) {
            loadConstant(xmm1, repeated(isRootStep ? 3 : 2));
        } else {
            loadDestination(xmm1);
            checkNoDenormals({xmm1}, bytes, fails);
        }
        code.packed(operation == TwiceRoundedMultiplyAdd ? addp : subp, xmm1, xmm0, elementBytes);
        code.movdqa(xmm0, xmm1);
        checkNormalResults(elementBytes, bytes, Zeros::Exact, fails);
        if (isRootStep)
            halve(xmm0);
        storeVector(rd, xmm0, bytes);
    };
    const auto exactly = [&](CGLabel &unordered) {
        loadOnlySources();
        checkNoDenormals({xmm0, xmm1}, bytes, unordered);
        checkOrdered(xmm0, xmm1, elementBytes, bytes, unordered);
        if (ofEach == AbsoluteGreater || ofEach == AbsoluteGreaterOrEqual)
            clearSigns({xmm0, xmm1}, elementBytes);
        switch (ofEach) {
        case Equal: code.cmpp(CodeGen::ComparesEqual, xmm0, xmm1, elementBytes); break;
        case Greater: case AbsoluteGreater: code.cmpp(CodeGen::ComparesLess, xmm1, xmm0, elementBytes); break;
        case GreaterOrEqual: case AbsoluteGreaterOrEqual: code.cmpp(CodeGen::ComparesLessOrEqual, xmm1, xmm0, elementBytes); break;
        default: takeExtremes(ofEach, elementBytes);
        }
        storeVector(rd, isExtreme(ofEach) || ofEach == Equal ? xmm0 : xmm1, bytes);
    };
    const auto inHalves = [&](CGLabel &fails) {
        const auto calculateFour = [&](HostVector n, HostVector m, HostVector result, HostVector second) {
            code.vcvtph2ps(result, n);
            code.vcvtph2ps(second, m);
            code.packed(*instruction, result, second, 4);
            checkFitHalves(result, fails);
            code.vcvtps2ph(result, result);
        };
        loadSources();
        checkHalves(xmm0, bytes, false, fails);
        checkHalves(xmm1, bytes, false, fails);
        if (bytes == 8) { // so that nothing in the upper half raises flags
            code.clearUpperHalf(xmm0);
            code.clearUpperHalf(xmm1);
        }
        calculateFour(xmm0, xmm1, xmm2, xmm3);
        if (bytes == 16) {
            code.shift(VectorShift::psrldq, xmm0, 8);
            code.shift(VectorShift::psrldq, xmm1, 8);
            calculateFour(xmm0, xmm1, xmm0, xmm1);
            code.vector(VectorInstruction::punpcklqdq, xmm2, xmm0);
        }
        storeVector(rd, xmm2, bytes);
    };
    const bool isSumOrProduct = operation == Add || operation == Subtract || operation == Multiply;
    const bool usesSingles = form.size == 1 && form.shape == VectorShape::Same && bytes >= 8 && isSumOrProduct && isA64() && hostHasHalves();
    const bool isExact = isExtreme(ofEach) || (ofEach >= Equal && ofEach <= AbsoluteGreaterOrEqual);
    if (usesVectorInstructions && usesSingles)
        executeFloats(vector::floatTwoSource, operands, false, inHalves);
    else if (!usesVectorInstructions || !fitsHost(form))
        callVectorRoutine(vector::floatTwoSource, operands);
    else if ((operation == ReciprocalStep || operation == ReciprocalSquareRootStep) && isA64() && findPacked(MultiplySubtract))
        executeFloats(vector::floatTwoSource, operands, false, step);
    else if (operation == TwiceRoundedMultiplyAdd || operation == TwiceRoundedMultiplySubtract || isTwiceRoundedStep)
        executeFloats(vector::floatTwoSource, operands, false, twiceRounded);
    else if (instruction)
        executeFloats(vector::floatTwoSource, operands, false, inexactly);
    else if (isExact)
        executeFloats(vector::floatTwoSource, operands, false, exactly);
    else
        callVectorRoutine(vector::floatTwoSource, operands);
}

void Compiler::calculateFloats(VectorOneSource operation, const VectorForm &form, Reg rd, Reg rn, const VectorOperands &operands)
{
    using enum VectorOneSource;
    const unsigned bytes = form.bytesOfResult(), elementBytes = 1u << form.size;
    if (!usesVectorInstructions || !fitsHost(form))
        return callVectorRoutine(vector::floatOneSource, operands);

    const auto changeSign = [&](VectorInstruction instruction, bool withSign) {
        const std::uint64_t sign = inEachElement(std::uint64_t{1} << (8 * elementBytes - 1), form.size);
        loadConstant(xmm0, withSign ? sign : ~sign);
        combine(instruction, xmm0, rn);
        storeVector(rd, xmm0, bytes);
    };
    const auto loadSource = [&] {
        code.movdqu(xmm1, element(rn, 16));
        if (bytes == 8)
            repeatLowerHalf(xmm1);
    };
    constexpr unsigned isNeverInexact = 8; // see CodeGen::rounds
    const auto round = [&](unsigned direction) {
        executeFloats(vector::floatOneSource, operands, false, [&](CGLabel &isNaN) {
            loadSource();
            checkOrdered(xmm1, xmm1, elementBytes, bytes, isNaN);
            code.roundp(xmm0, xmm1, direction, elementBytes);
            storeVector(rd, xmm0, bytes);
        });
    };
    const bool comparesWithZero = operation >= IsNegativeOrZero && operation <= IsPositive;
    if (comparesWithZero) {
        executeFloats(vector::floatOneSource, operands, false, [&](CGLabel &fails) {
            const bool isNegative = operation == IsNegative || operation == IsNegativeOrZero;
            const bool isStrict = operation == IsNegative || operation == IsPositive;
            loadSource();
            checkNoDenormals({xmm1}, bytes, fails);
            checkOrdered(xmm1, xmm1, elementBytes, bytes, fails);
            code.vector(VectorInstruction::pxor, xmm0, xmm0);
            const HostVector lesser = isNegative ? xmm1 : xmm0, greater = isNegative ? xmm0 : xmm1;
            code.cmpp(operation == IsZero ? CodeGen::ComparesEqual : isStrict ? CodeGen::ComparesLess : CodeGen::ComparesLessOrEqual,
                      lesser, greater, elementBytes);
            storeVector(rd, lesser, bytes);
        });
        return;
    }
    if (!isA64() && operation != Absolute && operation != Negate)
        return callVectorRoutine(vector::floatOneSource, operands);
    // FPCR.AH changes what happens to the signs of NaNs: where software can set it, the routine is needed.
    const bool hasPlainSigns = !isA64() || !state.fpcrExtensionMask;
    switch (operation) {
    case Absolute:
        if (hasPlainSigns)
            return changeSign(VectorInstruction::pand, false);
        break;
    case Negate:
        if (hasPlainSigns)
            return changeSign(VectorInstruction::pxor, true);
        break;
    // The host's code only runs while the guest rounds to nearest.
    case RoundToNearestEven: case RoundCurrentMode: return round(0 | isNeverInexact);
    case RoundExact: return round(0);
    case RoundDown: return round(1 | isNeverInexact);
    case RoundUp: return round(2 | isNeverInexact);
    case RoundTowardsZero: return round(3 | isNeverInexact);
    case SquareRoot:
        return executeFloats(vector::floatOneSource, operands, true, [&](CGLabel &fails) {
            loadSource();
            code.packed(sqrtp, xmm0, xmm1, elementBytes);
            checkResults(xmm0, elementBytes, bytes, Zeros::Exact, fails);
            storeVector(rd, xmm0, bytes);
        });
    default:
        break;
    }
    callVectorRoutine(vector::floatOneSource, operands);
}

// --- Conversions. The host only knows signed integers of 32 bits. Unsigned ones are the same while their top bit is clear.

void Compiler::convertVector(VectorRoutine routine, const VectorForm &form, Reg rd, Reg rn, unsigned rounding, unsigned index,
                             bool merge, const std::function<void(CGLabel &fails)> &host)
{
    const VectorTrace trace(*this, rd, form);
    VectorOperands operands(form, rounding, placeOf(rd), placeOf(rn));
    operands.index = static_cast<std::int8_t>(index);
    operands.merge = merge;
    const bool useHost = usesVectorInstructions && fitsHost(form) && form.size == 2;
    executeFloats(routine, operands, false, useHost ? host : nullptr);
}

void Compiler::vectorFixedToFp(VectorForm form, Reg rd, Reg rn, bool isUnsigned, std::uint32_t fractionBits, bool merge)
{
    form.element = isUnsigned ? VectorElement::Integer : VectorElement::SignedInteger;
    convertVector(vector::fixedToFloat, form, rd, rn, VectorOperands::currentRounding, fractionBits, merge, [&](CGLabel &fails) {
        code.movdqu(xmm0, element(rn, 16));
        if (form.bytesOfResult() == 8)
            repeatLowerHalf(xmm0);
        if (isUnsigned) {
            code.movdqa(xmm1, xmm0);
            loadConstant(xmm2, ~std::uint64_t{0});
            code.vector(VectorInstruction::pcmpgtd, xmm1, xmm2);
            checkOnes(code, xmm1, form.bytesOfResult(), fails);
        }
        code.cvtdq2ps(xmm0, xmm0);
        if (fractionBits) { // A power of two changes nothing but the exponent.
            constexpr std::uint32_t one = 127;
            loadConstant(xmm1, inEachElement(std::uint64_t{one - fractionBits} << 23, 2));
            code.packed(mulp, xmm0, xmm1, 4);
        }
        storeVector(rd, xmm0, form.bytesOfResult());
    });
}

void Compiler::vectorFpToFixed(VectorForm form, Reg rd, Reg rn, bool isUnsigned, std::uint32_t rounding,
                               std::uint32_t fractionBits, bool merge)
{
    form.element = isUnsigned ? VectorElement::Integer : VectorElement::SignedInteger;
    const auto truncate = [&](CGLabel &fails) {
        code.movdqu(xmm1, element(rn, 16));
        if (form.bytesOfResult() == 8)
            repeatLowerHalf(xmm1);
        checkNoDenormals({xmm1}, form.bytesOfResult(), fails);
        if (isUnsigned) { // fails for negative numbers, and for those that are too large for a signed integer
            constexpr std::uint64_t greatest = 0x4EFFFFFF;
            loadConstant(xmm0, inEachElement(greatest, 2));
            code.vector(VectorInstruction::pminud, xmm0, xmm1);
            code.vector(VectorInstruction::pcmpeqd, xmm0, xmm1);
            checkOnes(code, xmm0, form.bytesOfResult(), fails);
        }
        code.cvttps2dq(xmm0, xmm1);
        // The host's result is the most negative number for whatever doesn't fit.
        code.movdqa(xmm1, xmm0);
        loadConstant(xmm2, 0x8000000080000000);
        code.vector(VectorInstruction::pcmpgtd, xmm1, xmm2);
        checkOnes(code, xmm1, form.bytesOfResult(), fails);
        storeVector(rd, xmm0, form.bytesOfResult());
    };
    convertVector(vector::floatToFixed, form, rd, rn, rounding, fractionBits, merge,
                  rounding == towardsZero && !fractionBits ? std::function<void(CGLabel &)>(truncate) : nullptr);
}

void Compiler::vectorFpConvertPrecision(VectorForm form, Reg rd, Reg rn, bool roundToOdd, bool toBFloat16, bool merge)
{
    const unsigned rounding = roundToOdd ? static_cast<unsigned>(Rounding::ToOdd) : VectorOperands::currentRounding;
    const bool isBetweenHostFormats = form.size == 2 && form.count == 2 && !roundToOdd && !toBFloat16;
    if (usesVectorInstructions && isBetweenHostFormats) {
        const VectorTrace trace(*this, rd, form);
        const bool widens = form.shape == VectorShape::Long;
        const VectorOperands operands(form, rounding, placeOf(rd), placeOf(rn));
        executeFloats(vector::convertPrecision, operands, !widens, [&](CGLabel &fails) {
            code.movdqu(xmm1, element(rn, 16));
            if (widens && form.upperHalf)
                code.shift(VectorShift::psrldq, xmm1, 8);
            code.packed(cvtp, xmm0, xmm1, widens ? 4 : 8);
            if (widens)
                checkOrdered(xmm0, xmm0, 8, 16, fails);
            else
                checkResults(xmm0, 4, 8, Zeros::Refused, fails);
            if (!widens && form.upperHalf)
                code.movq(vectorElement(rd, 3, 1), xmm0);
            else
                storeVector(rd, xmm0, 16); // two singles take the lower half, and the host has cleared the upper one
        });
        return;
    }
    if (usesVectorInstructions && form.size == 1 && form.count == 4 && !roundToOdd && !toBFloat16 && hostHasHalves()) {
        const VectorTrace trace(*this, rd, form);
        const bool widens = form.shape == VectorShape::Long;
        const VectorOperands operands(form, rounding, placeOf(rd), placeOf(rn));
        executeFloats(vector::convertPrecision, operands, false, [&](CGLabel &fails) {
            code.movdqu(xmm1, element(rn, 16));
            if (widens && form.upperHalf)
                code.shift(VectorShift::psrldq, xmm1, 8);
            if (widens) {
                checkHalves(xmm1, 8, true, fails);
                code.vcvtph2ps(xmm0, xmm1);
            } else {
                checkFitHalves(xmm1, fails);
                code.vcvtps2ph(xmm0, xmm1);
            }
            if (!widens && form.upperHalf)
                code.movq(vectorElement(rd, 3, 1), xmm0);
            else
                storeVector(rd, xmm0, widens || isA64() ? 16 : 8);
        });
        return;
    }
    convertVector(toBFloat16 ? vector::convertToBFloat16 : vector::convertPrecision, form, rd, rn, rounding, 0, merge, nullptr);
}

void Compiler::vectorRoundToIntegralBounded(VectorForm form, Reg rd, Reg rn, std::uint32_t bits, bool currentMode)
{
    convertVector(vector::roundBounded, form, rd, rn, currentMode ? VectorOperands::currentRounding : towardsZero, bits, false, nullptr);
}
