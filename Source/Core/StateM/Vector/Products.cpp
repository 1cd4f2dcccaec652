#include "Core/StateM/Vector/Arithmetic.h"

// Multiplications of vectors of integers. Each function executes one kind of instruction, and returns why it isn't finished
// (VectorUnit::Stop).

namespace {

// Can hold any sum of doubled products of such elements.
template <class Element>
using Exact = std::conditional_t<sizeof(Element) == 4, Widest, Wide>;
template <class Element>
constexpr unsigned width = sizeof(Element) * 8;
template <class Element>
using Twice = std::conditional_t<sizeof(Element) == 1, std::int16_t, std::conditional_t<sizeof(Element) == 2, std::int32_t, std::int64_t>>;
template <class Element>
using TwiceUnsigned = std::make_unsigned_t<Twice<Element>>;

template <Second second>
std::uint32_t multiply(VectorExecution &execution)
{
    return withUnsigned(execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n()), b = readSecond<second, Element>(execution);
        Lanes<Element> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<Element>(std::uint32_t{a[i]} * b[i]);
        execution.write(execution.d(), result);
    });
}

template <bool addsProduct> // true: product of both vectors plus register; false: product of vector and register, plus destination
std::uint32_t multiplyAndAdd(VectorExecution &execution)
{
    return withUnsigned(execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n());
        const std::uint32_t scalar = execution.scalar<Element>();
        auto result = execution.read<Element>(execution.d());
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<Element>(addsProduct ? std::uint32_t{a[i]} * result[i] + scalar : a[i] * scalar + result[i]);
        execution.write(execution.d(), result);
    });
}

template <bool isRounding>
std::uint32_t multiplyHigh(VectorExecution &execution)
{
    return withElement(execution.bits(21, 20), execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        using Product = std::conditional_t<std::is_signed_v<Element>, std::int64_t, std::uint64_t>;
        constexpr Product half = isRounding ? Product{1} << (width<Element> - 1) : 0;
        const auto a = execution.read<Element>(execution.n()), b = execution.read<Element>(execution.m());
        Lanes<Element> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<Element>((Product{a[i]} * b[i] + half) >> width<Element>);
        execution.write(execution.d(), result);
    });
}

// --- Products with twice the size of the elements: of the even elements, or of the odd ones. Products of words take two beats. If the
// destination is also an operand, the second beat calculates with what the first has written there: beatByBeat sees to that.

std::uint32_t multiplyLong(VectorExecution &execution)
{
    return withElement(execution.bits(21, 20), execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        using Result = std::conditional_t<std::is_signed_v<Element>, Twice<Element>, TwiceUnsigned<Element>>;
        const auto a = execution.read<Element>(execution.n()), b = execution.read<Element>(execution.m());
        const std::size_t top = execution.bit(12);
        Lanes<Result> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<Result>(Result{a[2 * i + top]} * b[2 * i + top]);
        execution.write(execution.d(), result);
    });
}

// Products of polynomials over {0, 1} (without carries)
std::uint32_t multiplyPolynomials(VectorExecution &execution)
{
    return withUnsigned(execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        using Result = TwiceUnsigned<Element>;
        const auto a = execution.read<Element>(execution.n()), b = execution.read<Element>(execution.m());
        const std::size_t top = execution.bit(12);
        Lanes<Result> result{};
        for (std::size_t i = 0; i < result.size(); ++i)
            for (unsigned bit = 0; bit < width<Element>; ++bit)
                if (b[2 * i + top] >> bit & 1)
                    result[i] = static_cast<Result>(result[i] ^ Result{a[2 * i + top]} << bit);
        execution.write(execution.d(), result);
    });
}

// VQDMULL. Saturation is only noted for active products. A product of halfwords is active if the halfword that was multiplied is; a product
// of words, if at least one of the two words is that it fills in the destination.
template <Second second>
std::uint32_t multiplyLongDoubling(VectorExecution &execution)
{
    const std::size_t top = execution.bit(12);
    return withSigned(1 + execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        using Result = Twice<Element>;
        const auto a = execution.read<Element>(execution.n()), b = readSecond<second, Element>(execution);
        Lanes<Result> result;
        for (std::size_t i = 0; i < result.size(); ++i) {
            const bool isActive = sizeof(Element) == 2 ? execution.isActive<Element>(2 * i + top)
                                                       : execution.isActive<Element>(2 * i) || execution.isActive<Element>(2 * i + 1);
            result[i] = saturate<Result>(execution, isActive, Exact<Element>{a[2 * i + top]} * b[2 * i + top] * 2);
        }
        execution.write(execution.d(), result);
    });
}

// --- The upper half of doubled products, and of sums of them

template <bool isRounding, class Element>
Element upperHalf(const VectorExecution &execution, std::size_t i, Exact<Element> sum)
{
    constexpr Exact<Element> half = isRounding ? Exact<Element>{1} << (width<Element> - 1) : 0;
    return saturate<Element>(execution, execution.isActive<Element>(i), (sum + half) >> width<Element>);
}

template <Second second, bool isRounding>
std::uint32_t multiplyHighDoubling(VectorExecution &execution)
{
    return withSigned(execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n()), b = readSecond<second, Element>(execution);
        Lanes<Element> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = upperHalf<isRounding, Element>(execution, i, Exact<Element>{a[i]} * b[i] * 2);
        execution.write(execution.d(), result);
    });
}

template <bool addsProduct, bool isRounding> // addsProduct: as for multiplyAndAdd()
std::uint32_t multiplyHighAndAdd(VectorExecution &execution)
{
    return withSigned(execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n());
        const Exact<Element> scalar = execution.scalar<Element>();
        auto result = execution.read<Element>(execution.d());
        for (std::size_t i = 0; i < result.size(); ++i) {
            const Exact<Element> old = result[i], factor = addsProduct ? old : scalar, addend = addsProduct ? scalar : old;
            result[i] = upperHalf<isRounding, Element>(execution, i, factor * a[i] * 2 + addend * (Exact<Element>{1} << width<Element>));
        }
        execution.write(execution.d(), result);
    });
}

// VQDMLADH and VQDMLSDH: add or subtract the products of two neighbouring elements. The result replaces one of them in the destination, and
// the other keeps its value.
template <bool subtracts, bool isRounding>
std::uint32_t multiplyPairs(VectorExecution &execution)
{
    return withSigned(execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n()), b = execution.read<Element>(execution.m());
        auto result = execution.read<Element>(execution.d());
        const std::size_t exchanges = execution.bit(12);
        for (std::size_t i = exchanges; i < result.size(); i += 2) {
            const Exact<Element> first = Exact<Element>{a[i]} * b[i ^ exchanges], second = Exact<Element>{a[i ^ 1]} * b[i ^ 1 ^ exchanges];
            result[i] = upperHalf<isRounding, Element>(execution, i, (subtracts ? first - second : first + second) * 2);
        }
        execution.write(execution.d(), result);
    });
}

constexpr OvalinRow rows[] = {
    {OvalinEncoding::VMUL_T1, multiply<Second::Vector>},
    {OvalinEncoding::VMUL_T2, multiply<Second::Scalar>},
    {OvalinEncoding::VMLA_T1, multiplyAndAdd<false>},
    {OvalinEncoding::VMLAS_T1, multiplyAndAdd<true>},
    {OvalinEncoding::VMULH_T1, multiplyHigh<false>},
    {OvalinEncoding::VMULH_T2, multiplyHigh<true>},
    {OvalinEncoding::VMULL_T1, beatByBeat<multiplyLong>},
    {OvalinEncoding::VMULL_p_T1, multiplyPolynomials},
    {OvalinEncoding::VQDMULL_T1, beatByBeat<multiplyLongDoubling<Second::Vector>>},
    {OvalinEncoding::VQDMULL_T2, beatByBeat<multiplyLongDoubling<Second::Scalar>>},
    {OvalinEncoding::VQDMULH_T1, multiplyHighDoubling<Second::Vector, false>},
    {OvalinEncoding::VQDMULH_T2, multiplyHighDoubling<Second::Vector, true>},
    {OvalinEncoding::VQDMULH_T3, multiplyHighDoubling<Second::Scalar, false>},
    {OvalinEncoding::VQDMULH_T4, multiplyHighDoubling<Second::Scalar, true>},
    {OvalinEncoding::VQDMLAH_T1, multiplyHighAndAdd<false, false>},
    {OvalinEncoding::VQDMLAH_T2, multiplyHighAndAdd<false, true>},
    {OvalinEncoding::VQDMLASH_T1, multiplyHighAndAdd<true, false>},
    {OvalinEncoding::VQDMLASH_T2, multiplyHighAndAdd<true, true>},
    {OvalinEncoding::VQDMLADH_T1, multiplyPairs<false, false>},
    {OvalinEncoding::VQDMLADH_T2, multiplyPairs<false, true>},
    {OvalinEncoding::VQDMLSDH_T1, multiplyPairs<true, false>},
    {OvalinEncoding::VQDMLSDH_T2, multiplyPairs<true, true>},
};

}

std::span<const OvalinRow> vectorProducts() { return rows; }
