#pragma once

#include "Core/StateM/Vector/VectorExecution.h"

#include <algorithm>
#include <limits>

// What arithmetic instructions have in common, most of it for those on integers.

// Where an instruction finds out whether its elements have a sign. withSign() calls the function with an element of that kind.
enum class Sign { ByBit28, Always, Never };
template <Sign sign, class Use>
std::uint32_t withSign(const VectorExecution &execution, std::uint32_t size, const Use &use)
{
    if constexpr (sign == Sign::ByBit28)
        return withElement(size, execution.bit(28), use);
    else if constexpr (sign == Sign::Always)
        return withSigned(size, use);
    else
        return withUnsigned(size, use);
}

// Holds the result of any calculation but a product of words.
using Wide = std::int64_t;
// Holds the result of any calculation.
__extension__ typedef __int128 Widest;

// The nearest value that an element can have
template <class Element, class Value>
constexpr Element nearest(Value value)
{
    using Limits = std::numeric_limits<Element>;
    return static_cast<Element>(std::clamp<Value>(value, Limits::min(), Limits::max()));
}

// As nearest(), for one element of a result. Notes the saturation if the instruction changes that element.
template <class Element, class Value>
Element saturate(const VectorExecution &execution, bool isActive, Value value)
{
    const auto result = nearest<Element>(value);
    if (result != value && isActive)
        execution.noteSaturation();
    return result;
}

// The second operand: a vector, or a general register for all elements
enum class Second { Vector, Scalar };
template <Second second, class Element>
Lanes<Element> readSecond(const VectorExecution &execution)
{
    if constexpr (second == Second::Vector) {
        return execution.read<Element>(execution.m());
    } else {
        Lanes<Element> lanes;
        lanes.fill(execution.scalar<Element>());
        return lanes;
    }
}
