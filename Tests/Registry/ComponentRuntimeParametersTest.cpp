// Tests the parameters of a component that debuggers can read and change while the simulation runs.

#include "Registry/ComponentRuntimeParameters.h"

#include "Framework/Component.h"

#include <gtest/gtest.h>

using zorvane::OskiParameterInfo_t;
using zorvane::OskiParameterValue_t;
using zorvane::ParameterType;

namespace {

constexpr ParameterRow descriptions[] = {
    number("size", 7, 0, 100, "Size"),
    number("level", 1, 1, 9, "Level", RunTime),
    text("name", "", "Name", RunTime),
    flag("flag", false, "Flag", RunTime),
    number("secret", 0, 0, 1, "null", RunTime), // isn't listed, since its description is "null"
};

struct Holder : kq::ComponentRuntimeParameters {
    Holder(const kq::ParameterMap &values, kq::Port &port, kq::Component &owner) : ComponentRuntimeParameters(descriptions, values, port, owner) { applyInitValues(); }

    bool getRuntimeValue(const std::string &name, std::int64_t &number, std::string &text) override
    {
        number = numbers[name];
        text = texts[name];
        return true;
    }
    bool setRuntimeValue(const std::string &name, std::int64_t number, const std::string &text) override
    {
        numbers[name] = number;
        texts[name] = text;
        return number != 5;
    }

    std::map<std::string, std::int64_t> numbers;
    std::map<std::string, std::string> texts;
};

struct ComponentRuntimeParametersTest : testing::Test {
    kq::Component owner{"top:core", nullptr};
    kq::OskiProtocol debugger;
};

} // namespace

// Parameters that can change at run time are set to these values. Missing and wrong ones cause warnings.
TEST_F(ComponentRuntimeParametersTest, StartFromTheValuesThatTheComponentWasMadeWith)
{
    testing::internal::CaptureStdout();
    Holder holder({{"size", "3"}, {"level", "12"}, {"name", "abc"}}, debugger, owner);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "WARNING: top.core: 'level': value is out of range\n\n"
              "WARNING: top.core: internal error: parameter 'flag' not found (runtime parameters will not be properly initialized from init-time params)\n\n"
              "WARNING: top.core: 'flag': invalid boolean value\n\n");
    EXPECT_EQ(holder.texts["name"], "abc");

    OskiParameterValue_t values[2];
    values[0].parameterId = 0;
    values[1].parameterId = 2;
    std::uint32_t given = 0;
    EXPECT_EQ(debugger.getParameterValues(2, &given, values), zorvane::OskiStatusOk);
    EXPECT_EQ(values[0].intValue, 3);
    EXPECT_STREQ(values[1].stringValue, "abc");
    values[1].parameterId = 4;
    EXPECT_EQ(debugger.getParameterValues(2, &given, values), zorvane::OskiStatusBadArgument);
    EXPECT_EQ(given, 1u);
}

TEST_F(ComponentRuntimeParametersTest, RefuseWithAReason)
{
    Holder holder({{"level", "1"}, {"name", ""}, {"flag", "0"}}, debugger, owner);
    const struct { std::uint32_t id; ParameterType type; std::int64_t value; const char *message; } cases[] = {
        {0, ParameterType::Integer, 1, "cannot set init-time parameter"},
        {1, ParameterType::String, 1, "type mispatch"},
        {1, ParameterType::Integer, 10, "value is out of range"},
        {1, ParameterType::Integer, 5, "error while setting parameter"},
        {4, ParameterType::Integer, 1, "unknown parameter ID"},
    };
    zorvane::OskiFactoryErrorMessage_t error;
    OskiParameterValue_t value;
    for (const auto &test : cases) {
        value.parameterId = test.id;
        value.dataType = test.type;
        value.intValue = test.value;
        EXPECT_EQ(debugger.setParameters(1, &value, &error), zorvane::OskiStatusBadArgument) << test.message;
        EXPECT_STREQ(error.message, test.message);
        EXPECT_EQ(error.parameterId, test.id);
    }
    value.parameterId = 1;
    value.intValue = 9;
    EXPECT_EQ(debugger.setParameters(1, &value, &error), zorvane::OskiStatusOk);
    EXPECT_EQ(holder.numbers["level"], 9);
}

TEST_F(ComponentRuntimeParametersTest, ListWhatIsDescribed)
{
    Holder holder({{"level", "1"}, {"name", ""}, {"flag", "0"}}, debugger, owner);
    std::vector<OskiParameterInfo_t> infos(10);
    std::uint32_t given = 99;
    EXPECT_EQ(debugger.getParameters(1, 10, &given, infos.data()), zorvane::OskiStatusOk);
    EXPECT_EQ(given, 3u);
    EXPECT_STREQ(infos[0].name, "level");
    EXPECT_EQ(debugger.getParameters(4, 10, &given, infos.data()), zorvane::OskiStatusOk);
    EXPECT_EQ(given, 0u);
    EXPECT_EQ(debugger.getParameters(5, 10, &given, infos.data()), zorvane::OskiStatusBadArgument);
    EXPECT_EQ(debugger.getParameterInfo("secret", infos.data()), zorvane::OskiStatusOk);
    EXPECT_EQ(debugger.getParameterInfo("other", infos.data()), zorvane::OskiStatusBadArgument);
}

// Extreme bounds, and 0 to -1, mean that there is no limit. If the minimum is larger than the maximum, both are unsigned numbers.
TEST(ParameterRange, KnowsMissingAndUnsignedBounds)
{
    const struct { std::int64_t value, minimum, maximum; bool inside; } cases[] = {
        {5, 1, 9, true}, {0, 1, 9, false}, {-7, 0, -1, true}, {-7, 3, INT64_MAX, true},
        {-16, 16, -16, true}, {-15, 16, -16, false}, {15, 16, -16, false},
    };
    for (const auto &test : cases)
        EXPECT_EQ(kq::isInParameterRange(test.value, test.minimum, test.maximum), test.inside) << test.value << " in " << test.minimum << ".." << test.maximum;
}
