#pragma once

#include "Core/StateM/Vector/VectorExecution.h"
#include "FloatingPoint/OperationsInMode.h"

#include <cstdint>
#include <utility>

// Floating-point arithmetic with the elements of vectors. It has modes of its own: default NaNs, flushing to zero, rounding to nearest.
// Calculations with inactive elements raise no flags.
template <class Format>
class FloatingElements {
public:
    using Value = typename Format::Value;

    explicit FloatingElements(const VectorExecution &execution)
        : execution(execution)
        , context(*execution.core.fpContext)
    {
    }
    ~FloatingElements() { execution.core.flushFpExceptionFlags(); }
    FloatingElements(const FloatingElements &) = delete;
    FloatingElements &operator=(const FloatingElements &) = delete;

    FloatingPointOperations<Format> &unit(Rounding rounding = Rounding::TiesToEven) const { return context.advSimdInstance(context.FZ16, rounding)->template of<Format>(); }

    // The lesser or the greater number; NaNs only if there is nothing else
    Value choose(bool isMaximum, Value a, Value b) const
    {
        if (isOrdinary(a) && isOrdinary(b)) {
            const std::int32_t place = placeOf(a), other = placeOf(b);
            return place != other ? (place > other) == isMaximum ? a : b : isMaximum ? a & b : a | b; // -0 is less than 0
        }
        return isMaximum ? unit().maxNumber(a, b, false) : unit().minNumber(a, b, false);
    }
    // -1, 0 or 1, and 2 for a NaN
    std::int32_t compare(Value a, Value b) const { return unit().relation(a, b, false); }
    // Makes a signalling NaN quiet, which raises the flag for an invalid operation.
    Value quieten(Value a) const
    {
        constexpr std::uint32_t invalidOperation = 1;
        if (!Format::isSignalingNaN(a))
            return a;
        execution.core.accumulateFpscrStatus(invalidOperation);
        return static_cast<Value>(a | Format::quietBit);
    }

    // Calculates one element. An inactive one raises no flags.
    template <class Calculation>
    auto calculate(bool isActive, const Calculation &calculation) const
    {
        CoreStateM &core = execution.core;
        const std::uint32_t raised = core.fpCumulative;
        const auto result = calculation();
        core.fpTrapped = 0;
        if (!isActive)
            core.fpCumulative = raised;
        return result;
    }
    template <class Calculation>
    void write(unsigned vector, const Calculation &calculation) const
    {
        Lanes<Value> result{};
        for (std::size_t i = execution.beat * 4 / sizeof(Value); i < execution.end * 4 / sizeof(Value); ++i)
            result[i] = static_cast<Value>(calculate(execution.isActive<Value>(i), [&] { return calculation(i); }));
        execution.write(vector, result);
    }

    const VectorExecution &execution;
    FloatingPointContext &context;

private:
    // Whether the number can be compared with others by its bits.
    static bool isOrdinary(Value a) { return !Format::isNaN(a) && !Format::isDenormal(a); }
    static std::int32_t placeOf(Value a)
    {
        const auto magnitude = static_cast<std::int32_t>(Format::magnitude(a));
        return Format::isNegative(a) ? -magnitude : magnitude;
    }
};

template <class Use>
std::uint32_t withFormat(const VectorExecution &execution, bool isSingle, const Use &use)
{
    if (isSingle)
        use(FloatingElements<SinglePrecision>(execution));
    else
        use(FloatingElements<HalfPrecision>(execution));
    return VectorUnit::Finished;
}
