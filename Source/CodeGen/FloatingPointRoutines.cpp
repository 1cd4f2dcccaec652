/*
 * Carries out one guest instruction per call: a routine reads its sources from the core state,
 * computes with the operations of the core's floating-point context, and calls finishFpInstruction
 * before a destination changes. If that returns nonzero, the routine gives a nonzero result and
 * leaves the destination as it was. The templates differ in where operands and results live and in
 * which rounding mode counts. The macros at the end bind them to expressions and formats, which
 * gives tables of function pointers.
 */
#include "CodeGen/FloatingPointRoutines.h"

#include "Core/State/CoreState.h"
#include "FloatingPoint/OperationsInMode.h"

#include <cstring>

// Routines that execute scalar floating-point instructions exactly as the guest does, with its exceptions. Translated code calls them where
// the host's own instructions may give something else. The macros make routines of the rows in FloatingPointOperations.inc.

namespace {

template <class Value>
Value readElement(CoreState &core, unsigned place)
{
    // Copying bytes avoids any demand on the alignment or the type of the place. The format
    // decides how many are read: two for a half.
    Value value;
    std::memcpy(&value, core.vectorPlace(place), sizeof value);
    return value;
}

std::uint32_t writeResult(CoreState &core, const FpOperands &operands, std::uint64_t value, unsigned bytes)
{
    // This has to come before the write: an instruction that doesn't complete must not change its
    // destination.
    if (core.finishFpInstruction())
        return 1;
    core.writeScalarResult(operands.d, value, bytes, operands.merged);
    return 0;
}

Rounding roundingOf(const FpOperands &operands, const FloatingPointContext &context)
{
    // fpscrRounding is a marker, not a mode: it defers the choice to the context's mode at the
    // time of the call.
    return operands.rounding == fpscrRounding ? context.RMode : static_cast<Rounding>(operands.rounding);
}

template <class Format>
FloatingPointOperations<Format> &current(CoreState &core)
{
    return core.fpContext->currentScalar->of<Format>();
}

// The core's operations, but with the instruction's rounding mode
template <class Format>
FloatingPointOperations<Format> &rounded(CoreState &core, const FpOperands &operands)
{
    return core.fpContext->scalarWith(roundingOf(operands, *core.fpContext)).of<Format>();
}

// Reads three operands whatever the operation uses, so one template serves one to three sources.
// The places of m and a are therefore read even if the expression ignores them.
template <auto compute, class Format>
auto computed(FloatingPointOperations<Format> &unit, CoreState &core, const FpOperands &operands)
{
    using Value = typename Format::Value;
    return compute(unit, operands, readElement<Value>(core, operands.n), readElement<Value>(core, operands.m), readElement<Value>(core, operands.a));
}

template <class Format, auto compute>
std::uint32_t QUORIN_HOST_CALL calculate(CoreState *core, FpOperands operands)
{
    const auto result = computed<compute>(current<Format>(*core), *core, operands);
    return writeResult(*core, operands, result, sizeof result);
}

template <class Format, auto compute>
std::uint32_t QUORIN_HOST_CALL compare(CoreState *core, FpOperands operands)
{
    // The value is dropped: a comparison has no destination register, and the caller gets just the
    // answer of finishFpInstruction.
    computed<compute>(current<Format>(*core), *core, operands);
    return core->finishFpInstruction();
}

template <class From, class To, auto compute>
std::uint32_t QUORIN_HOST_CALL convert(CoreState *core, FpOperands operands)
{
    FloatingPointContext &context = *core->fpContext;
    // Two formats take part, so the operation gets the whole context instead of one format's unit.
    // The mode is the context's; operands.rounding has no effect here.
    const To result = compute(context, readElement<From>(*core, operands.n), context.RMode);
    return writeResult(*core, operands, result, sizeof result);
}

template <class Format, auto compute>
std::uint32_t QUORIN_HOST_CALL toInteger(CoreState *core, FpOperands operands)
{
    // Widening an unsigned result fills with zeros: -1 as a 32-bit integer arrives as 0xFFFFFFFF
    // and becomes 0x00000000FFFFFFFF.
    const std::uint64_t result = computed<compute>(rounded<Format>(*core, operands), *core, operands);
    if (core->finishFpInstruction())
        return 1;
    if (!core->isAArch64State()) {
        // In AArch64 state, register 31 is the zero register: the result is discarded, but the
        // calculation and its exceptions have taken place.
        core->writeSRegister(operands.d, static_cast<std::uint32_t>(result));
    } else if (operands.d != 31) {
        core->x[operands.d] = result;
        core->writtenRegisters[operands.d] = 1;
    }
    return 0;
}

template <class Format, class Integer>
std::uint32_t QUORIN_HOST_CALL fromInteger(CoreState *core, FpOperands operands)
{
    // The cast picks width and sign: 0xFFFFFFFF is -1 for a signed 32-bit Integer and 4294967295
    // for an unsigned one. Register 31 reads as zero.
    const auto integer = static_cast<Integer>(!core->isAArch64State() ? core->readSRegister(operands.n) : operands.n == 31 ? 0 : core->x[operands.n]);
    const auto result = current<Format>(*core).fromFixed(integer, operands.fractionBits);
    return writeResult(*core, operands, result, sizeof result);
}

// --- AArch32

template <class To, auto compute>
std::uint32_t QUORIN_HOST_CALL convertFromHalf(CoreState *core, FpOperands operands)
{
    // Here integerBits is the position of the half: with 16, 0x3C004000 gives 0x3C00, with 0 it
    // gives 0x4000.
    const auto half = static_cast<std::uint16_t>(core->readSRegister(operands.n) >> operands.integerBits);
    const To result = compute(*core->fpContext, half);
    return writeResult(*core, operands, result, sizeof result);
}

// The other half of the destination stays.
template <class From, auto compute>
std::uint32_t QUORIN_HOST_CALL convertToHalf(CoreState *core, FpOperands operands)
{
    FloatingPointContext &context = *core->fpContext;
    const std::uint32_t half = compute(context, readElement<From>(*core, operands.n), context.RMode);
    // The shift binds tighter than the mask: position 0 keeps 0xFFFF0000, position 16 keeps
    // 0x0000FFFF.
    const std::uint32_t rest = core->readSRegister(operands.d) & 0xFFFF0000 >> operands.integerBits;
    return writeResult(*core, operands, rest | half << operands.integerBits, sizeof rest);
}

template <class Format, auto compute>
std::uint32_t QUORIN_HOST_CALL storeFixed(CoreState *core, FpOperands operands)
{
    const auto result = computed<compute>(rounded<Format>(*core, operands), *core, operands);
    // Extends the integer to the format's width according to its own sign: a signed -2 fills a
    // double's place as 0xFFFFFFFFFFFFFFFE, an unsigned 0xFFFE is filled with zeros.
    return writeResult(*core, operands, static_cast<std::uint64_t>(std::int64_t{result}), sizeof(typename Format::Value));
}

template <class Format, class Integer>
std::uint32_t QUORIN_HOST_CALL loadFixed(CoreState *core, FpOperands operands)
{
    using Widened = std::conditional_t<std::is_signed_v<Integer>, std::int32_t, std::uint32_t>;
    // The destination is also the source. Only the low bytes that Integer covers count: 0xFFFE
    // becomes -2 if signed, 65534 if not.
    const Widened integer = readElement<Integer>(*core, operands.d);
    const auto result = rounded<Format>(*core, operands).fromFixed(integer, operands.fractionBits);
    return writeResult(*core, operands, result, sizeof result);
}

}

// The order half, single, double is what an index into FpRoutines relies on.
#define FORMATS(routine, ...) \
    {routine<HalfPrecision, __VA_ARGS__>, routine<SinglePrecision, __VA_ARGS__>, routine<DoublePrecision, __VA_ARGS__>}
// The expression may name unit, operands, n, m and a. Without captures, the lambda can be a
// template argument, and its generic parameters fit each format.
#define COMPUTE(result) \
    [](auto &unit, [[maybe_unused]] const FpOperands &operands, [[maybe_unused]] auto n, [[maybe_unused]] auto m, [[maybe_unused]] auto a) { return result; }

// The host column of a row isn't used here. Rows with two or three sources need nothing else,
// since computed reads all operands anyway.
#define ONE_SOURCE(name, host, result) const FpRoutines fp::name = FORMATS(calculate, COMPUTE(result));
#define TWO_SOURCES ONE_SOURCE
#define EXTREME ONE_SOURCE
#define THREE_SOURCES ONE_SOURCE
#define ROUTINE(name, result) const FpRoutines fp::name = FORMATS(calculate, COMPUTE(result));
#define COMPARISON(name, result) const FpRoutines fp::name = FORMATS(compare, COMPUTE(result));
#define CONVERSION(name, From, To, result) \
    const FpRoutine fp::name = convert<From, To, [](auto &unit, From n, [[maybe_unused]] Rounding rounding) { return result; }>;
// A 32-bit result clears the upper half of its register.
#define TO_INTEGER(name, Integer) \
    const FpRoutines fp::to##name = FORMATS(toInteger, COMPUTE(static_cast<std::make_unsigned_t<Integer>>( \
        unit.toFixed##name(n, operands.fractionBits))));
#define FROM_INTEGER(name, Integer) const FpRoutines fp::from##name = FORMATS(fromInteger, Integer);
#include "CodeGen/FloatingPointOperations.inc"

// The unsigned cast keeps the upper half of the X register zero for negative results too.
const FpRoutine fp::toJavaScriptS32
    = toInteger<DoublePrecision, COMPUTE(static_cast<std::uint32_t>(unit.toInt32JS(n)))>;

const FpRoutine fp::halfConversions[] = {
    convertFromHalf<std::uint32_t, [](auto &unit, std::uint16_t n) { return unit.convertF16ToF32(n, false); }>,
    convertFromHalf<std::uint64_t, [](auto &unit, std::uint16_t n) { return unit.convertF16ToF64(n, false); }>,
    convertToHalf<std::uint32_t, [](auto &unit, std::uint32_t n, Rounding rounding) { return unit.convertF32ToF16(n, rounding, false); }>,
    convertToHalf<std::uint64_t, [](auto &unit, std::uint64_t n, Rounding rounding) { return unit.convertF64ToF16(n, rounding, false); }>,
    convertToHalf<std::uint32_t, [](auto &unit, std::uint32_t n, Rounding rounding) { return unit.convertF32ToBF16(n, rounding); }>,
};

#define TO_FIXED(type) FORMATS(storeFixed, COMPUTE(unit.toFixed##type(n, operands.fractionBits)))
// The first index chooses 16 or 32 bits, the second unsigned or signed: [1][0] is U32. The table
// below must keep the same layout.
const FpRoutines fp::toFixedInPlace[2][2] = {{TO_FIXED(U16), TO_FIXED(S16)}, {TO_FIXED(U32), TO_FIXED(S32)}};
const FpRoutines fp::fromFixedInPlace[2][2] = {
    {FORMATS(loadFixed, std::uint16_t), FORMATS(loadFixed, std::int16_t)},
    {FORMATS(loadFixed, std::uint32_t), FORMATS(loadFixed, std::int32_t)},
};
