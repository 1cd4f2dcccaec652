#include "Core/StateM/Vector/Arithmetic.h"

// Sums, maxima and minima of all elements of vectors, with the result in general registers. If the instruction is executed beat by beat,
// each beat continues with the value that the one before has left there.

namespace {

// The register with the sum, or the even one of a pair. VABAV, VMAXV, VMINV and the like have another field, for any register.
unsigned evenRegister(const VectorExecution &execution) { return execution.bits(15, 13) * 2; }
unsigned oddRegister(const VectorExecution &execution) { return execution.bits(22, 20) * 2 + 1; }
// Whether to add to the register's value. The first beat only does so if the instruction says so.
bool accumulates(const VectorExecution &execution) { return execution.beat != 0 || execution.bit(5); }

std::uint64_t readPair(const VectorExecution &execution)
{
    return std::uint64_t{execution.general(oddRegister(execution))} << 32 | execution.general(evenRegister(execution));
}
void writePair(const VectorExecution &execution, std::uint64_t sum)
{
    execution.setGeneral(oddRegister(execution), static_cast<std::uint32_t>(sum >> 32));
    execution.setGeneral(evenRegister(execution), static_cast<std::uint32_t>(sum));
}

std::uint32_t addAll(VectorExecution &execution)
{
    return withElement(execution.bits(19, 18), execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        const auto values = execution.read<Element>(execution.m());
        std::uint32_t sum = accumulates(execution) ? execution.general(evenRegister(execution)) : 0;
        for (std::size_t i = 0; i < values.size(); ++i)
            sum += execution.isActive<Element>(i) ? static_cast<std::uint32_t>(values[i]) : 0;
        execution.setGeneral(evenRegister(execution), sum);
    });
}

std::uint32_t addAllLong(VectorExecution &execution)
{
    const auto values = execution.read<std::uint32_t>(execution.m());
    std::uint64_t sum = accumulates(execution) ? readPair(execution) : 0;
    for (std::size_t i = 0; i < values.size(); ++i)
        if (execution.isActive<std::uint32_t>(i))
            sum += execution.bit(28) ? values[i] : static_cast<std::uint64_t>(std::int64_t{static_cast<std::int32_t>(values[i])});
    writePair(execution, sum);
    return VectorUnit::Finished;
}

std::uint32_t addDifferences(VectorExecution &execution)
{
    return withElement(execution.bits(21, 20), execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n()), b = execution.read<Element>(execution.m());
        const unsigned target = execution.bits(15, 12);
        std::uint32_t sum = execution.general(target);
        for (std::size_t i = 0; i < a.size(); ++i) {
            const Wide difference = Wide{a[i]} - b[i];
            sum += execution.isActive<Element>(i) ? static_cast<std::uint32_t>(difference < 0 ? -difference : difference) : 0;
        }
        execution.setGeneral(target, sum);
    });
}

// VMAXV, VMINV and the like. The general register takes part, with as many bits as the elements have.
template <bool isMaximum, bool ofMagnitudes>
std::uint32_t chooseOfAll(VectorExecution &execution)
{
    return withElement(execution.bits(19, 18), ofMagnitudes || execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        using Compared = std::conditional_t<ofMagnitudes, std::make_signed_t<Element>, Element>;
        const auto values = execution.read<Compared>(execution.m());
        const unsigned target = execution.bits(15, 12);
        Wide chosen = static_cast<Element>(execution.general(target));
        for (std::size_t i = 0; i < values.size(); ++i) {
            const Wide value = ofMagnitudes && values[i] < 0 ? -Wide{values[i]} : Wide{values[i]};
            if (execution.isActive<Element>(i))
                chosen = isMaximum ? std::max(chosen, value) : std::min(chosen, value);
        }
        execution.setGeneral(target, static_cast<std::uint32_t>(chosen));
    });
}

// --- Sums of products. The exchanging forms (with an X) multiply each element by the neighbour of its counterpart in the other
// vector. Instructions can also subtract every second product.

template <bool subtracts, class Element>
std::uint64_t productOf(const VectorExecution &execution, const Lanes<Element> &a, const Lanes<Element> &b, std::size_t i)
{
    using Product = std::conditional_t<std::is_signed_v<Element>, std::int64_t, std::uint64_t>;
    if (!execution.isActive<Element>(i))
        return 0;
    const auto product = static_cast<std::uint64_t>(Product{a[i ^ execution.bit(12)]} * b[i]);
    return subtracts && i % 2 ? 0 - product : product;
}

template <bool subtracts, bool isLong>
std::uint32_t addProductsOf(const VectorExecution &execution, std::uint32_t size)
{
    return withElement(size, !subtracts && execution.bit(28), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n()), b = execution.read<Element>(execution.m());
        std::uint64_t sum = !accumulates(execution) ? 0 : isLong ? readPair(execution) : execution.general(evenRegister(execution));
        for (std::size_t i = 0; i < a.size(); ++i)
            sum += productOf<subtracts, Element>(execution, a, b, i);
        if (isLong)
            writePair(execution, sum);
        else
            execution.setGeneral(evenRegister(execution), static_cast<std::uint32_t>(sum));
    });
}

template <bool subtracts>
std::uint32_t addProducts(VectorExecution &execution) { return addProductsOf<subtracts, false>(execution, 1 + execution.bit(16)); }
template <bool subtracts>
std::uint32_t addProductsOfBytes(VectorExecution &execution) { return addProductsOf<subtracts, false>(execution, 0); }
template <bool subtracts>
std::uint32_t addProductsLong(VectorExecution &execution) { return addProductsOf<subtracts, true>(execution, 1 + execution.bit(16)); }

// VRMLALDAVH and VRMLSLDAVH: the sum has 72 bits, of which the registers hold the upper 64. It is rounded after each product.
template <bool subtracts>
std::uint32_t addProductsHigh(VectorExecution &execution)
{
    constexpr unsigned dropped = 8;
    const bool isUnsigned = !subtracts && execution.bit(28);
    const auto a = execution.read<std::int32_t>(execution.n()), b = execution.read<std::int32_t>(execution.m());
    const auto extend = [isUnsigned](std::int32_t value) -> Widest { return isUnsigned ? Widest{static_cast<std::uint32_t>(value)} : Widest{value}; };
    auto sum = static_cast<std::int64_t>(accumulates(execution) ? readPair(execution) : 0);
    for (std::size_t i = 0; i < a.size(); ++i) {
        if (!execution.isActive<std::int32_t>(i))
            continue;
        const Widest product = extend(a[i ^ execution.bit(12)]) * extend(b[i]);
        sum = static_cast<std::int64_t>((Widest{sum} * (1 << dropped) + (subtracts && i % 2 ? -product : product) + (1 << (dropped - 1))) >> dropped);
    }
    writePair(execution, static_cast<std::uint64_t>(sum));
    return VectorUnit::Finished;
}

constexpr OvalinRow rows[] = {
    {OvalinEncoding::VADDV_T1, addAll},
    {OvalinEncoding::VADDLV_T1, addAllLong},
    {OvalinEncoding::VABAV_T1, addDifferences},
    {OvalinEncoding::VMAXV_T1, chooseOfAll<true, false>},
    {OvalinEncoding::VMAXV_T2, chooseOfAll<true, true>},
    {OvalinEncoding::VMINV_T1, chooseOfAll<false, false>},
    {OvalinEncoding::VMINV_T2, chooseOfAll<false, true>},
    {OvalinEncoding::VMLADAV_T1, addProducts<false>},
    {OvalinEncoding::VMLADAV_T2, addProductsOfBytes<false>},
    {OvalinEncoding::VMLSDAV_T1, addProducts<true>},
    {OvalinEncoding::VMLSDAV_T2, addProductsOfBytes<true>},
    {OvalinEncoding::VMLALDAV_T1, addProductsLong<false>},
    {OvalinEncoding::VMLSLDAV_T1, addProductsLong<true>},
    {OvalinEncoding::VRMLALDAVH_T1, addProductsHigh<false>},
    {OvalinEncoding::VRMLSLDAVH_T1, addProductsHigh<true>},
};

}

std::span<const OvalinRow> vectorSums() { return rows; }
