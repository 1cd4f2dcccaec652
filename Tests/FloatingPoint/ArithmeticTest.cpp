#include "RandomOperands.h"
#include "Witness.h"

#include <gtest/gtest.h>

#include <sstream>

// Compares each arithmetic operation, in each combination of control bits, with right results (Witness.h), on random and extreme operands.

namespace {

template <class Format>
typename Format::Value apply(FloatingPointOperations<Format> &unit, Operation operation,
                             const std::array<typename Format::Value, 3> &operands)
{
    const auto [a, b, c] = operands;
    switch (operation) {
    case Operation::Add: return unit.add(a, b);
    case Operation::Sub: return unit.sub(a, b);
    case Operation::Mul: return unit.mul(a, b);
    case Operation::Div: return unit.div(a, b);
    case Operation::Sqrt: return unit.sqrt(a);
    case Operation::MulAdd: return unit.mulAdd(a, b, c);
    }
    return 0;
}

std::string describe(const FpModes &modes)
{
    std::ostringstream text;
    text << "rounding " << static_cast<int>(modes.rounding) << (modes.DN ? " DN" : "") << (modes.flush ? " FZ" : "")
         << (modes.AH ? " AH" : "") << (modes.FIZ ? " FIZ" : "");
    return text.str();
}

template <class Format> void compareWithWitness(Operation operation, int roundings)
{
    TestUnit unit;
    RandomOperands<Format> operands;
    for (int mode = 0; mode < 16 * roundings; ++mode) {
        FpModes modes;
        modes.rounding = static_cast<Rounding>(mode / 16);
        modes.DN = mode & 1;
        modes.flush = mode & 2;
        modes.AH = mode & 4;
        modes.FIZ = mode & 8;
        unit.setModes(modes);
        for (unsigned i = operandCount(); i; --i) {
            const std::array<typename Format::Value, 3> values = {operands.next(), operands.next(), operands.next()};
            const WitnessResult expected = witness<Format>(operation, modes, values);
            const WitnessResult result = {apply(unit.instance->of<Format>(), operation, values), unit.takeFlags()};
            ASSERT_EQ(result, expected) << std::hex << "operands " << values[0] << ' ' << values[1] << ' ' << values[2]
                                        << ", " << describe(modes) << ": got " << result.pattern << " with flags "
                                        << result.flags << ", right is " << expected.pattern << " with flags "
                                        << expected.flags;
        }
    }
}

class ArithmeticTest : public testing::TestWithParam<Operation> { };

TEST_P(ArithmeticTest, DoublePrecisionMatchesTheHost)
{
    compareWithWitness<DoublePrecision>(GetParam(), 4);
}
TEST_P(ArithmeticTest, SinglePrecisionMatchesTheHost)
{
    compareWithWitness<SinglePrecision>(GetParam(), 4);
}
TEST_P(ArithmeticTest, HalfPrecisionMatchesExactNumbers)
{
    compareWithWitness<HalfPrecision>(GetParam(), 5);
}

std::string nameOf(const testing::TestParamInfo<Operation> &info)
{
    const char *const names[] = {"Add", "Sub", "Mul", "Div", "Sqrt", "MulAdd"};
    return names[static_cast<int>(info.param)];
}

constexpr Operation operations[]
    = {Operation::Add, Operation::Sub, Operation::Mul, Operation::Div, Operation::Sqrt, Operation::MulAdd};
INSTANTIATE_TEST_SUITE_P(Operations, ArithmeticTest, testing::ValuesIn(operations), nameOf);

} // namespace
