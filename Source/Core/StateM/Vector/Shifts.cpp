#include "Core/StateM/Vector/Arithmetic.h"

#include <bit>

// Shifts of each element, and what makes elements narrower or wider. Bit 28 of most instructions says that elements are unsigned.

namespace {

enum Mode { Plain, Rounding, Saturating, RoundingSaturating };
constexpr bool rounds(Mode mode) { return mode == Rounding || mode == RoundingSaturating; }
constexpr bool saturates(Mode mode) { return mode >= Saturating; }

// Rounding adds half of the result's lowest place. All shifts by 33 bits or more give the same, as no element is that long.
constexpr Wide shiftRight(Wide value, unsigned amount, bool isRounding)
{
    amount = std::min(amount, 40u);
    return (value + (isRounding && amount ? Wide{1} << (amount - 1) : 0)) >> amount;
}

// Shifts by a signed number of bits, to the left if it is positive.
template <class Element, Mode mode>
Element shift(const VectorExecution &execution, bool isActive, Wide value, std::int8_t amount)
{
    constexpr int width = sizeof(Element) * 8;
    if (amount < 0) {
        const Wide result = shiftRight(value, static_cast<unsigned>(-amount), rounds(mode));
        return saturates(mode) ? saturate<Element>(execution, isActive, result) : static_cast<Element>(result);
    }
    if (!saturates(mode))
        return amount < width ? static_cast<Element>(value << amount) : Element{0};
    constexpr Wide aboveAll = Wide{1} << width, belowAll = -aboveAll;
    return saturate<Element>(execution, isActive, amount < width ? value * (Wide{1} << amount) : value > 0 ? aboveAll : value < 0 ? belowAll : 0);
}

// --- The amount is the lowest byte of another vector's elements, or of a general register.

template <Mode mode>
std::uint32_t shiftByVector(VectorExecution &execution)
{
    return withElement(execution.bits(21, 20), execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        const auto values = execution.read<Element>(execution.m()), amounts = execution.read<Element>(execution.n());
        Lanes<Element> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = shift<Element, mode>(execution, execution.isActive<Element>(i), values[i], static_cast<std::int8_t>(amounts[i]));
        execution.write(execution.d(), result);
    });
}

template <Mode mode>
std::uint32_t shiftByRegister(VectorExecution &execution)
{
    return withElement(execution.bits(19, 18), execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        auto result = execution.read<Element>(execution.d());
        const auto amount = execution.scalar<std::int8_t>();
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = shift<Element, mode>(execution, execution.isActive<Element>(i), result[i], amount);
        execution.write(execution.d(), result);
    });
}

// --- The amount is a constant. It shares a field with the size of the elements, which the field's highest 1 bit shows.

struct Constant {
    std::uint32_t size;  // of the elements
    unsigned left, right; // amounts for shifts to the left and to the right
};
Constant constantOf(std::uint32_t field)
{
    const auto size = static_cast<std::uint32_t>(std::bit_width(field >> 3) - 1);
    const unsigned width = 8u << size;
    return {size, field - width, 2 * width - field};
}

// With any Result but void, signed elements become unsigned ones of the same size.
template <Mode mode, class Result = void>
std::uint32_t shiftLeftByConstant(VectorExecution &execution)
{
    const Constant constant = constantOf(execution.bits(21, 16));
    return withElement(constant.size, execution.bit(28) && std::is_void_v<Result>, [&](auto element) {
        using Element = decltype(element);
        using To = std::conditional_t<std::is_void_v<Result>, Element, std::make_unsigned_t<Element>>;
        const auto values = execution.read<Element>(execution.m());
        Lanes<To> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = shift<To, mode>(execution, execution.isActive<Element>(i), values[i], static_cast<std::int8_t>(constant.left));
        execution.write(execution.d(), result);
    });
}

template <bool isRounding>
std::uint32_t shiftRightByConstant(VectorExecution &execution)
{
    const Constant constant = constantOf(execution.bits(21, 16));
    return withElement(constant.size, execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        const auto values = execution.read<Element>(execution.m());
        Lanes<Element> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<Element>(shiftRight(values[i], constant.right, isRounding));
        execution.write(execution.d(), result);
    });
}

// VSLI and VSRI: where the shift would bring in zeroes, the destination keeps its bits.
template <bool isLeft>
std::uint32_t shiftAndInsert(VectorExecution &execution)
{
    const Constant constant = constantOf(execution.bits(21, 16));
    return withUnsigned(constant.size, [&](auto element) {
        using Element = decltype(element);
        const auto values = execution.read<Element>(execution.m());
        auto result = execution.read<Element>(execution.d());
        const auto move = [&](std::uint64_t value) { return static_cast<Element>(isLeft ? value << constant.left : value >> constant.right); };
        const Element mask = move(std::numeric_limits<Element>::max());
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<Element>((result[i] & ~mask) | move(values[i]));
        execution.write(execution.d(), result);
    });
}

// --- Results of half the size, which replace the lower or the upper half of each element of the destination

template <class From, class To, Mode mode>
void narrow(VectorExecution &execution, unsigned amount)
{
    const bool isTop = execution.bit(12);
    const auto values = execution.read<From>(execution.m());
    auto result = execution.read<To>(execution.d());
    for (std::size_t i = 0; i < values.size(); ++i) {
        const std::size_t place = 2 * i + isTop;
        const Wide value = shiftRight(values[i], amount, rounds(mode));
        result[place] = saturates(mode) ? saturate<To>(execution, execution.isActive<To>(place), value) : static_cast<To>(value);
    }
    execution.write(execution.d(), result);
}

enum class Narrowing { ByBit28, ToUnsigned }; // whether elements have a sign: by bit 28, or signed ones become unsigned
template <Mode mode, Narrowing kind>
std::uint32_t narrowTo(VectorExecution &execution, std::uint32_t size, unsigned amount)
{
    const bool isUnsigned = kind == Narrowing::ByBit28 && execution.bit(28);
    if (size == 0 && isUnsigned)
        narrow<std::uint16_t, std::uint8_t, mode>(execution, amount);
    else if (size == 0)
        narrow<std::int16_t, std::conditional_t<kind == Narrowing::ToUnsigned, std::uint8_t, std::int8_t>, mode>(execution, amount);
    else if (isUnsigned)
        narrow<std::uint32_t, std::uint16_t, mode>(execution, amount);
    else
        narrow<std::int32_t, std::conditional_t<kind == Narrowing::ToUnsigned, std::uint16_t, std::int16_t>, mode>(execution, amount);
    return VectorUnit::Finished;
}

template <Mode mode, Narrowing kind = Narrowing::ByBit28>
std::uint32_t shiftAndNarrow(VectorExecution &execution)
{
    const Constant constant = constantOf(execution.bits(20, 16));
    return narrowTo<mode, kind>(execution, constant.size, constant.right);
}

template <Mode mode, Narrowing kind = Narrowing::ByBit28>
std::uint32_t moveNarrow(VectorExecution &execution)
{
    const std::uint32_t size = execution.bits(19, 18);
    return size < 2 ? narrowTo<mode, kind>(execution, size, 0) : VectorUnit::Finished;
}

// --- To elements of twice the size

std::uint32_t widen(const VectorExecution &execution, std::uint32_t size, unsigned amount)
{
    return withElement(size, execution.bit(28), [&](auto element) {
        using From = decltype(element);
        using To = std::conditional_t<sizeof(From) == 1, std::uint16_t, std::conditional_t<sizeof(From) == 2, std::uint32_t, std::uint64_t>>;
        const auto values = execution.read<From>(execution.m());
        Lanes<To> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<To>(Wide{values[2 * i + execution.bit(12)]} << amount);
        execution.write(execution.d(), result);
    });
}

std::uint32_t widenByConstant(VectorExecution &execution)
{
    const Constant constant = constantOf(execution.bits(20, 16));
    return widen(execution, constant.size, constant.left);
}

std::uint32_t widenByElement(VectorExecution &execution)
{
    const std::uint32_t size = execution.bits(19, 18);
    return widen(execution, size, 8u << size);
}

// VSHLC: shifts the whole vector to the left. A general register has the bits that come in, and gets those that go out.
std::uint32_t shiftWhole(VectorExecution &execution)
{
    const unsigned amount = execution.bits(20, 16) ? execution.bits(20, 16) : 32, source = execution.bits(3, 0);
    auto words = execution.read<std::uint32_t>(execution.d());
    for (unsigned i = execution.beat; i < execution.end; ++i) {
        const std::uint64_t comesIn = execution.general(source) & ((std::uint64_t{1} << amount) - 1);
        const std::uint64_t shifted = std::uint64_t{words[i]} << amount;
        if (execution.isActive<std::uint32_t>(i))
            execution.setGeneral(source, static_cast<std::uint32_t>(shifted >> 32));
        words[i] = static_cast<std::uint32_t>(shifted | comesIn);
    }
    execution.write(execution.d(), words);
    return VectorUnit::Finished;
}

constexpr OvalinRow rows[] = {
    {OvalinEncoding::VSHL_T1, shiftLeftByConstant<Plain>},
    {OvalinEncoding::VSHL_T2, shiftByRegister<Plain>},
    {OvalinEncoding::VSHL_T3, shiftByVector<Plain>},
    {OvalinEncoding::VRSHL_T1, shiftByVector<Rounding>},
    {OvalinEncoding::VRSHL_T2, shiftByRegister<Rounding>},
    {OvalinEncoding::VQSHL_T1, shiftByRegister<Saturating>},
    {OvalinEncoding::VQSHL_T2, shiftLeftByConstant<Saturating>},
    {OvalinEncoding::VQSHL_T3, shiftLeftByConstant<Saturating, std::uint32_t>},
    {OvalinEncoding::VQSHL_T4, shiftByVector<Saturating>},
    {OvalinEncoding::VQRSHL_T1, shiftByVector<RoundingSaturating>},
    {OvalinEncoding::VQRSHL_T2, shiftByRegister<RoundingSaturating>},
    {OvalinEncoding::VSHR_T1, shiftRightByConstant<false>},
    {OvalinEncoding::VRSHR_T1, shiftRightByConstant<true>},
    {OvalinEncoding::VSLI_T1, shiftAndInsert<true>},
    {OvalinEncoding::VSRI_T1, shiftAndInsert<false>},
    {OvalinEncoding::VSHRN_T1, shiftAndNarrow<Plain>},
    {OvalinEncoding::VRSHRN_T1, shiftAndNarrow<Rounding>},
    {OvalinEncoding::VQSHRN_T1, shiftAndNarrow<Saturating>},
    {OvalinEncoding::VQRSHRN_T1, shiftAndNarrow<RoundingSaturating>},
    {OvalinEncoding::VQSHRUN_T1, shiftAndNarrow<Saturating, Narrowing::ToUnsigned>},
    {OvalinEncoding::VQRSHRUN_T1, shiftAndNarrow<RoundingSaturating, Narrowing::ToUnsigned>},
    {OvalinEncoding::VMOVN_T1, moveNarrow<Plain>},
    {OvalinEncoding::VQMOVN_T1, moveNarrow<Saturating>},
    {OvalinEncoding::VQMOVUN_T1, moveNarrow<Saturating, Narrowing::ToUnsigned>},
    {OvalinEncoding::VMOVL_T1, widenByConstant},
    {OvalinEncoding::VSHLL_T1, widenByConstant},
    {OvalinEncoding::VSHLL_T2, widenByElement},
    {OvalinEncoding::VSHLC_T1, shiftWhole},
};

}

std::span<const OvalinRow> vectorShifts() { return rows; }
