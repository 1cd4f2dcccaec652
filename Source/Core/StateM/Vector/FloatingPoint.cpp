/*
 * Executes the floating-point instructions of the vector unit: arithmetic, signs and magnitudes,
 * complex numbers, conversions and rounding. vectorFloatingPoint() hands out a table that pairs
 * encodings with the functions here. Most functions let withFormat() choose the element type from
 * instruction bits, read whole operand vectors, and then pass a lambda to
 * FloatingElements::write(). That calls the lambda for the elements of the beats to execute, and
 * drops the flags of inactive ones. The operands are read before the result is written, so the
 * destination may also be an operand.
 */
#include "Core/StateM/Vector/Arithmetic.h"
#include "Core/StateM/Vector/FloatingElements.h"

// Calculations with floating-point numbers, and conversions.

namespace {

// --- Two operands. One bit selects single or half precision: bit 20, or bit 28 if the second operand is a general register.

template <Second second, class Floating>
auto readOperand(const VectorExecution &execution, const Floating &) { return readSecond<second, typename Floating::Value>(execution); }

// The calculation is a template argument, so each row of the table gets a function of its own. It
// takes the FloatingElements object and one element of each operand.
template <Second second, auto calculation>
std::uint32_t calculate(VectorExecution &execution)
{
    // A clear bit means single precision, hence the negation.
    return withFormat(execution, !execution.bit(second == Second::Scalar ? 28 : 20), [&](const auto &floating) {
        const auto a = floating.execution.template read<typename std::decay_t<decltype(floating)>::Value>(execution.n());
        const auto b = readOperand<second>(execution, floating);
        floating.write(execution.d(), [&](std::size_t i) { return calculation(floating, a[i], b[i]); });
    });
}

// These lambdas capture nothing, so they can be template arguments. They are generic because the
// element type is only settled inside withFormat().
constexpr auto add = [](const auto &floating, auto a, auto b) { return floating.unit().add(a, b); };
constexpr auto subtract = [](const auto &floating, auto a, auto b) { return floating.unit().sub(a, b); };
constexpr auto multiply = [](const auto &floating, auto a, auto b) { return floating.unit().mul(a, b); };
constexpr auto greater = [](const auto &floating, auto a, auto b) { return floating.choose(true, a, b); };
constexpr auto lesser = [](const auto &floating, auto a, auto b) { return floating.choose(false, a, b); };

// 0x8000 for elements of 16 bits, 0x80000000 for 32 bits. The cast is needed because the shift of
// a 16-bit value is calculated as int.
template <class Value>
constexpr Value signBit = static_cast<Value>(Value{1} << (sizeof(Value) * 8 - 1));
// Works on the bits alone, as negated() does: nothing is rounded, no flag is raised, and a NaN
// only changes its sign.
template <class Value>
constexpr Value magnitude(Value value) { return static_cast<Value>(value & ~signBit<Value>); }
template <class Value>
constexpr Value negated(Value value) { return static_cast<Value>(value ^ signBit<Value>); }

// The sign is cleared after the subtraction has rounded: 1 and 3 give -2, then 2. Rounding to
// nearest treats both signs alike, so the order doesn't alter the magnitude.
constexpr auto difference = [](const auto &floating, auto a, auto b) { return magnitude(floating.unit().sub(a, b)); };

// --- Products that are added before they are rounded

enum class Fused { Add, Subtract, AddScalar }; // AddScalar adds a general register to the product of two vectors
// The destination is an operand of every kind. With 2 in the first vector, 5 as second operand and
// 3 in the destination, Add gives 2 * 5 + 3 = 13, Subtract gives 3 - 2 * 5 = -7, and AddScalar
// gives 2 * 3 + 5 = 11.
template <Second second, Fused kind>
std::uint32_t multiplyAndAdd(VectorExecution &execution)
{
    return withFormat(execution, !execution.bit(second == Second::Scalar ? 28 : 20), [&](const auto &floating) {
        using Value = typename std::decay_t<decltype(floating)>::Value;
        const auto a = execution.read<Value>(execution.n()), old = execution.read<Value>(execution.d());
        const auto b = readSecond<second, Value>(execution);
        // Subtract negates a factor instead of the product, so that mulAdd() still rounds just
        // once, after the addition.
        floating.write(execution.d(), [&](std::size_t i) {
            if constexpr (kind == Fused::AddScalar)
                return floating.unit().mulAdd(a[i], old[i], b[i]);
            else
                return floating.unit().mulAdd(kind == Fused::Subtract ? negated(a[i]) : a[i], b[i], old[i]);
        });
    });
}

// --- Signs and magnitudes

template <bool negates>
std::uint32_t changeSign(VectorExecution &execution)
{
    // Only bits change here, so this needs neither a FloatingElements object nor its handling of
    // flags; the size field alone gives the element type.
    return withUnsigned(execution.bits(19, 18), [&](auto element) {
        using Value = decltype(element);
        auto values = execution.read<Value>(execution.m());
        for (Value &value : values)
            value = negates ? negated(value) : magnitude(value);
        execution.write(execution.d(), values);
    });
}

template <bool isMaximum>
std::uint32_t chooseMagnitude(VectorExecution &execution)
{
    // The destination is the first operand, and the result is a magnitude, not the number it came
    // from: for the maximum, -5 and 3 give 5.
    return withFormat(execution, !execution.bit(28), [&](const auto &floating) {
        using Value = typename std::decay_t<decltype(floating)>::Value;
        const auto a = execution.read<Value>(execution.d()), b = execution.read<Value>(execution.m());
        floating.write(execution.d(), [&](std::size_t i) { return floating.choose(isMaximum, magnitude(a[i]), magnitude(b[i])); });
    });
}

// VMAXNMV and the like: the greatest or the least of all elements and a general register, which gets the result.
template <bool isMaximum, bool ofMagnitudes>
std::uint32_t chooseOfAll(VectorExecution &execution)
{
    return withFormat(execution, !execution.bit(28), [&](const auto &floating) {
        using Value = typename std::decay_t<decltype(floating)>::Value;
        const auto values = execution.read<Value>(execution.m());
        const unsigned target = execution.bits(15, 12);
        // Of a half-precision number, only the lower 16 bits of the register count. The register
        // is written back even if no element is active, and its upper half is then zero.
        auto chosen = static_cast<Value>(execution.general(target));
        for (std::size_t i = 0; i < values.size(); ++i) {
            // There is one running result for all elements, so an inactive element has to be left
            // out altogether; dropping its flags wouldn't be enough.
            if (!execution.isActive<Value>(i))
                continue;
            // Once quiet, a NaN loses to a number in choose(). A signalling NaN thus raises its
            // flag but doesn't displace the numbers found so far.
            chosen = floating.quieten(chosen);
            const Value value = floating.quieten(values[i]);
            // Only the elements lose their signs, not the register's value. If that is -7, it
            // remains the least, whatever the magnitudes are.
            chosen = floating.calculate(true, [&] { return floating.choose(isMaximum, ofMagnitudes ? magnitude(value) : value, chosen); });
        }
        execution.setGeneral(target, chosen);
    });
}

// --- Complex numbers: even elements are the real parts, odd ones the imaginary parts. In these instructions, the bit that selects the
// precision has the opposite meaning. Where the result replaces an operand, later beats read the new elements: hence beatByBeat.

std::uint32_t addTurned(VectorExecution &execution)
{
    return withFormat(execution, execution.bit(20), [&](const auto &floating) {
        using Value = typename std::decay_t<decltype(floating)>::Value;
        const auto a = execution.read<Value>(execution.n()), b = execution.read<Value>(execution.m());
        const bool isThreeQuarters = execution.bit(24);
        // i ^ 1 is the other part of the same complex number. A quarter turn makes b's real part
        // -b[1] and its imaginary part b[0]: 1+2i and 3+4i give 1-4 = -3 and 2+3 = 5. With three
        // quarters the signs swap, which gives 1+4 = 5 and 2-3 = -1. In single precision each part
        // fills a beat of its own, so the other part belongs to another beat.
        floating.write(execution.d(), [&](std::size_t i) {
            return i % 2 == isThreeQuarters ? floating.unit().sub(a[i], b[i ^ 1]) : floating.unit().add(a[i], b[i ^ 1]);
        });
    });
}

// VCMLA and VCMUL: multiply the real or the imaginary part of the first number by the second one, and turn the product by quarter turns.
template <bool adds>
std::uint32_t multiplyTurned(VectorExecution &execution)
{
    // The number of quarter turns, from 0 to 3. The two instructions keep it in different bits.
    const unsigned turns = adds ? execution.bits(24, 23) : execution.bit(12) << 1 | execution.bit(0);
    return withFormat(execution, execution.bit(adds ? 20 : 28), [&](const auto &floating) {
        using Value = typename std::decay_t<decltype(floating)>::Value;
        const auto a = execution.read<Value>(execution.n()), b = execution.read<Value>(execution.m()), old = execution.read<Value>(execution.d());
        // An odd number of turns takes the imaginary part of the first number, and exchanges the
        // parts of the second.
        const std::size_t isOdd = turns % 2;
        floating.write(execution.d(), [&](std::size_t i) {
            // One instruction yields half of a complex product. For 1+2i and 3+4i, no turn gives
            // 1*3 = 3 and 1*4 = 4, and one turn gives -(2*4) = -8 and 2*3 = 6; their sum is the
            // whole product, -5+10i. No turn and three turns add up to 11-2i, the product with the
            // first number conjugated.
            const bool isImaginary = i % 2, isNegated = turns == 2 || (turns == 1 && !isImaginary) || (turns == 3 && isImaginary);
            const Value first = a[(i & ~std::size_t{1}) | isOdd], part = b[i ^ isOdd], second = isNegated ? negated(part) : part;
            return adds ? floating.unit().mulAdd(first, second, old[i]) : floating.unit().mul(first, second);
        });
    });
}

// --- Conversions

// Converts to an integer or a fixed-point number of the same size.
template <class Floating>
auto toFixed(const Floating &floating, typename Floating::Value value, unsigned fractionBits, bool isUnsigned, Rounding rounding)
{
    using Value = typename Floating::Value;
    // The result is the value times two to the power of fractionBits: 2.75 with 4 fraction bits
    // becomes 44. Signed results are cast to Value so that both branches have the same type.
    auto &unit = floating.unit(rounding);
    if constexpr (sizeof(Value) == 4)
        return isUnsigned ? unit.toFixedU32(value, fractionBits) : static_cast<Value>(unit.toFixedS32(value, fractionBits));
    else
        return isUnsigned ? unit.toFixedU16(value, fractionBits) : static_cast<Value>(unit.toFixedS16(value, fractionBits));
}

// The inverse of toFixed(): 44 with 4 fraction bits becomes 2.75. It takes no rounding mode,
// because unit() rounds to nearest by default.
template <class Floating>
auto fromFixed(const Floating &floating, typename Floating::Value value, unsigned fractionBits, bool isUnsigned)
{
    using Signed = std::make_signed_t<typename Floating::Value>;
    // A signed element must become Signed before it is widened: the halfword 0xFFFF is then -1 and
    // not 65535.
    auto &unit = floating.unit();
    return isUnsigned ? unit.fromFixed(std::uint32_t{value}, fractionBits)
                      : unit.fromFixed(std::int32_t{static_cast<Signed>(value)}, fractionBits);
}

// Common part of the next three functions, which only decode their fields. The rounding has an
// effect only if toInteger is set.
std::uint32_t convertFixed(const VectorExecution &execution, bool isSingle, bool toInteger, unsigned fractionBits, bool isUnsigned, Rounding rounding)
{
    return withFormat(execution, isSingle, [&](const auto &floating) {
        const auto values = execution.read<typename std::decay_t<decltype(floating)>::Value>(execution.m());
        floating.write(execution.d(), [&](std::size_t i) {
            return toInteger ? toFixed(floating, values[i], fractionBits, isUnsigned, rounding) : fromFixed(floating, values[i], fractionBits, isUnsigned);
        });
    });
}

std::uint32_t convertRounding(VectorExecution &execution)
{
    // Indexed by the two-bit field, so the order of the entries matters.
    constexpr Rounding roundings[] = {Rounding::TiesAway, Rounding::TiesToEven, Rounding::TowardsPlus, Rounding::TowardsMinus};
    return convertFixed(execution, execution.bits(19, 18) == 2, true, 0, execution.bit(7), roundings[execution.bits(9, 8)]);
}

std::uint32_t convertInteger(VectorExecution &execution)
{
    // Rounding towards zero cuts off the fraction: 2.75 becomes 2, and -2.75 becomes -2. It
    // applies only if bit 8 asks for an integer.
    return convertFixed(execution, execution.bits(19, 18) == 2, execution.bit(8), 0, execution.bit(7), Rounding::TowardsZero);
}

std::uint32_t convertFixedPoint(VectorExecution &execution)
{
    // The field counts down from 64: 60 means 4 fraction bits, and 63 means 1. As it has six bits,
    // there is always at least one fraction bit.
    return convertFixed(execution, execution.bit(9), execution.bit(8), 64 - execution.bits(21, 16), execution.bit(28), Rounding::TowardsZero);
}

// VCVT between single and half precision. The half-precision number is in the lower or the upper half of each word.
std::uint32_t convertFormat(VectorExecution &execution)
{
    const std::size_t top = execution.bit(12);
    FloatingPointContext &context = *execution.core.fpContext;
    // The conversions below are called on the context itself and not through unit(), so its modes
    // have to be set here, before selectImplementation().
    context.DN = context.FZ = true;
    context.FZ16 = false;
    context.RMode = Rounding::TiesToEven;
    context.selectImplementation();
    if (execution.bit(28)) {
        const FloatingElements<HalfPrecision> floating(execution);
        const auto halves = execution.read<std::uint16_t>(execution.m());
        Lanes<std::uint32_t> result;
        // The predicate is that of the halfword which is read: with top = 1, word 1 comes from
        // halfword 3.
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = floating.calculate(execution.isActive<std::uint16_t>(2 * i + top), [&] { return context.convertF16ToF32(halves[2 * i + top], false); });
        execution.write(execution.d(), result);
    } else {
        const FloatingElements<SinglePrecision> floating(execution);
        const auto singles = execution.read<std::uint32_t>(execution.m());
        // Starts with the old destination, because only one half of each word is replaced and the
        // other has to stay.
        auto result = execution.read<std::uint16_t>(execution.d());
        for (std::size_t i = 0; i < singles.size(); ++i)
            result[2 * i + top] = floating.calculate(execution.isActive<std::uint32_t>(i), [&] { return context.convertF32ToF16(singles[i], Rounding::TiesToEven, false); });
        execution.write(execution.d(), result);
    }
    // Must follow the last conversion, as the modes set above are meant for this instruction
    // alone. The FloatingElements objects end with their blocks, so the flags are flushed before
    // this.
    execution.core.updateFpContext();
    return VectorUnit::Finished;
}

std::uint32_t roundToIntegral(VectorExecution &execution)
{
    // Indexed by the three-bit kind. 2.5 becomes 2 for kinds 0, 3 and 5, but 3 for kinds 2 and 7;
    // -2.5 becomes -3 for kinds 2 and 5, and otherwise -2.
    constexpr Rounding roundings[] = {Rounding::TiesToEven, Rounding::TiesToEven, Rounding::TiesAway, Rounding::TowardsZero,
                                      Rounding::TiesToEven, Rounding::TowardsMinus, Rounding::TiesToEven, Rounding::TowardsPlus};
    const std::uint32_t kind = execution.bits(9, 7);
    return withFormat(execution, execution.bits(19, 18) == 2, [&](const auto &floating) {
        const auto values = execution.read<typename std::decay_t<decltype(floating)>::Value>(execution.m());
        // Kinds 0 and 1 round alike; the last argument tells them apart. Kind 1 is VRINTX, which
        // reports inexact results.
        floating.write(execution.d(), [&](std::size_t i) { return floating.unit().roundToIntegral(values[i], roundings[kind], kind != 1); });
    });
}

// The functions without beatByBeat that write vectors calculate each element or word from the same
// place in the operands, so they can read everything first and go through several beats at once.
constexpr OvalinRow rows[] = {
    {OvalinEncoding::VADD_af_T1, calculate<Second::Vector, add>},
    {OvalinEncoding::VADD_af_T2, calculate<Second::Scalar, add>},
    {OvalinEncoding::VSUB_af_T1, calculate<Second::Vector, subtract>},
    {OvalinEncoding::VSUB_af_T2, calculate<Second::Scalar, subtract>},
    {OvalinEncoding::VMUL_af_T1, calculate<Second::Vector, multiply>},
    {OvalinEncoding::VMUL_af_T2, calculate<Second::Scalar, multiply>},
    {OvalinEncoding::VABD_af_T1, calculate<Second::Vector, difference>},
    {OvalinEncoding::VMAXNM_fv_T1, calculate<Second::Vector, greater>},
    {OvalinEncoding::VMINNM_fv_T1, calculate<Second::Vector, lesser>},
    {OvalinEncoding::VMAXNM_fv_T2, chooseMagnitude<true>}, // VMAXNMA
    {OvalinEncoding::VMINNM_fv_T2, chooseMagnitude<false>}, // VMINNMA
    {OvalinEncoding::VMAXNMV_f_T1, chooseOfAll<true, false>},
    {OvalinEncoding::VMAXNMV_f_T2, chooseOfAll<true, true>}, // VMAXNMAV
    {OvalinEncoding::VMINNMV_f_T1, chooseOfAll<false, false>},
    {OvalinEncoding::VMINNMV_f_T2, chooseOfAll<false, true>}, // VMINNMAV
    {OvalinEncoding::VFMA_af_T1, multiplyAndAdd<Second::Vector, Fused::Add>},
    {OvalinEncoding::VFMA_af_T2, multiplyAndAdd<Second::Vector, Fused::Subtract>}, // VFMS
    {OvalinEncoding::VFMA_sf_T1, multiplyAndAdd<Second::Scalar, Fused::Add>},
    {OvalinEncoding::VFMAS_fs_T1, multiplyAndAdd<Second::Scalar, Fused::AddScalar>},
    {OvalinEncoding::VABS_af_T1, changeSign<false>},
    {OvalinEncoding::VNEG_af_T1, changeSign<true>},
    {OvalinEncoding::VCADD_af_T1, beatByBeat<addTurned>},
    {OvalinEncoding::VCMLA_af_T1, beatByBeat<multiplyTurned<true>>},
    {OvalinEncoding::VCMUL_af_T1, beatByBeat<multiplyTurned<false>>},
    {OvalinEncoding::VCVTR_ftoi_T1, convertRounding},
    {OvalinEncoding::VCVT_fi_T1, convertInteger},
    {OvalinEncoding::VCVT_xs_T1, convertFixedPoint},
    {OvalinEncoding::VCVT_hs_T1, convertFormat},
    {OvalinEncoding::VRINT_T1, roundToIntegral},
};

}

// The span refers to a constant array with static storage, so it stays valid and the caller owns
// nothing.
std::span<const OvalinRow> vectorFloatingPoint() { return rows; }
