/*
 * Times six double-precision operations. Each benchmark gives measure a generic lambda, which
 * receives the current scalar unit and a pointer to consecutive operands, and takes as many of
 * them as it needs. Looking up the unit in the context happens in each iteration and is therefore
 * timed too.
 */
#include "Core/State/FloatingPointState.h"
#include "FloatingPoint/OperationsInMode.h"

#include <benchmark/benchmark.h>

#include <bit>
#include <random>
#include <vector>

// The time of one floating-point operation in C++, as an instruction calls it: at most 10 ns for addition, multiplication and fused
// multiply-add. The operands are random, so that the host's branch prediction can't learn them.

namespace {

struct Unit {
    FloatingPointState core;
    // Built from core, so it must be declared after it: members are initialised in the order of
    // their declaration.
    FloatingPointContext context{core, true, false};
    std::vector<std::uint64_t> operands;

    Unit()
    {
        std::mt19937_64 random(1);
        std::uniform_real_distribution<double> numbers(-1000, 1000);
        // The two extra operands serve multiplyAdd: at the last index, 4095, it reads up to
        // element 4097.
        for (int i = 0; i < 4096 + 2; ++i)
            operands.push_back(std::bit_cast<std::uint64_t>(numbers(random)));
    }
};

template <class Operate> void measure(benchmark::State &state, Operate operate)
{
    Unit unit;
    std::size_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(operate(unit.context.currentScalar->of<DoublePrecision>(), &unit.operands[i]));
        i = (i + 1) % 4096;
    }
}

void add(benchmark::State &state)
{
    measure(state, [](auto &unit, const std::uint64_t *x) { return unit.add(x[0], x[1]); });
}

void multiply(benchmark::State &state)
{
    measure(state, [](auto &unit, const std::uint64_t *x) { return unit.mul(x[0], x[1]); });
}

void multiplyAdd(benchmark::State &state)
{
    measure(state, [](auto &unit, const std::uint64_t *x) { return unit.mulAdd(x[0], x[1], x[2]); });
}

void divide(benchmark::State &state)
{
    measure(state, [](auto &unit, const std::uint64_t *x) { return unit.div(x[0], x[1]); });
}

void squareRoot(benchmark::State &state)
{
    // The mask ~0ull >> 1 clears the sign bit, so that roots are taken of non-negative numbers
    // only: -4.0 becomes 4.0.
    measure(state, [](auto &unit, const std::uint64_t *x) { return unit.sqrt(x[0] & ~0ull >> 1); });
}

void toInteger(benchmark::State &state)
{
    measure(state, [](auto &unit, const std::uint64_t *x) { return unit.toFixedS64(x[0], 0); });
}

} // namespace

BENCHMARK(add);
BENCHMARK(multiply);
BENCHMARK(multiplyAdd);
BENCHMARK(divide);
BENCHMARK(squareRoot);
BENCHMARK(toInteger);
