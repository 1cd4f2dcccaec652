// Tests the reader of JSON text, and the values that it returns.

#include "Framework/JSONReader.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <sstream>

using kq::JSONValue;

namespace {

// A whole value as text that tells each kind of value, so that tests can compare it.
std::string shape(const JSONValue &value)
{
    switch (value.kind()) {
    case JSONValue::String: return "'" + value.asString() + "'";
    case JSONValue::NonNegativeInteger: return std::to_string(value.asInteger<std::uint64_t>());
    case JSONValue::NegativeInteger: return std::to_string(value.asInteger<std::int64_t>());
    case JSONValue::FloatingPoint: return "f" + std::to_string(value.asDouble());
    case JSONValue::ObjectKind: {
        std::string text = "{";
        for (const auto &[key, member] : value.members())
            text += key + ":" + shape(member) + " ";
        return text + "}";
    }
    case JSONValue::ArrayKind: {
        std::string text = "[";
        for (const auto &element : value.elements())
            text += shape(element) + " ";
        return text + "]";
    }
    default: return JSONValue::kindName(value.kind());
    }
}

} // namespace

TEST(JSONReader, ReadsValues)
{
    const struct { const char *text, *value; } cases[] = {
        {" {\"b\" : 1, \"a\":[true,false , null]} ", "{a:[true false null ] b:1 }"},
        {"{\"k\":1,\"k\":2}", "{k:2 }"},
        {"[ ]", "[]"},
        {"[1, 2,\n]", "[1 2 ]"},
        {"{ }", "{}"},
        {"0X1f", "31"},
        {"0x", "0"},
        {"0x123456789ABCDEF01", "2541551405711093505"},
        {"-0", "0"},
        {"3.0", "3"},
        {"-4e0", "-4"},
        {"0.25", "f0.250000"},
        {"99999999999999999999", "18446744073709551615"},
        {"\"a\\tb\\u0041\\u00E9\\/\"", "'a\tbA\xE9/'"},
        {"true false", "true"},
    };
    for (const auto &test : cases) {
        auto value = kq::parseJSON(test.text);
        ASSERT_TRUE(value) << test.text;
        EXPECT_EQ(shape(*value), test.value) << test.text;
    }
}

TEST(JSONReader, SaysWhatIsWrongAndWhere)
{
    const struct { std::string text; const char *errors; } cases[] = {
        {"-0x10", "Error: Negative hexadecimal number\nat line 0 column 3\n"},
        {"[1,\n 01]", "Error: Invalid non-zero number with leading zero\nat line 1 column 2\n"},
        {"-", "Error: Number has no integral part\nat line 0 column 1\n"},
        {"1.", "Error: Number has a decimal point but no fractional digits\nat line 0 column 2\n"},
        {"1e+", "Error: Number has exponent with no digits\nat line 0 column 3\n"},
        {"+1", "Error: Invalid value\nat line 0 column 0\n"},
        {"nul", "Error: Invalid value\nat line 0 column 0\n"},
        {"\"\t\"", "Error: Invalid string\nat line 0 column 1\n"},
        {"\"\\u0100\"", "Error: \\u must be followed by 4 hex digits in the range 0000-00FF. Value out of range\nat line 0 column 7\n"},
        {"{\"a\":1,}", "Error: Invalid object, expecting another member after ','\nat line 0 column 7\n"},
        {"[1 2]", "Error: Invalid value\nat line 0 column 3\n"},
        {std::string(5000, '['), "Error: Nested too deeply\nat line 0 column 1000\n"},
    };
    for (const auto &test : cases) {
        std::string errors;
        EXPECT_FALSE(kq::parseJSON(test.text, &errors)) << test.text;
        EXPECT_EQ(errors, test.errors);
    }
    std::string errors;
    EXPECT_TRUE(kq::parseJSON("1 x", &errors));
    EXPECT_EQ(errors, "Error: Non-whitespace characters found after object\nat line 0 column 2\n");
}

// A value may lie behind other text in a stream, such as a header, which the caller has read.
TEST(JSONReader, ReadsAValueBehindAHeader)
{
    std::istringstream stream("header\n{\"a\":\n[1, 2]}\n");
    std::string header, errors;
    std::getline(stream, header);
    const auto value = kq::parseJSON(stream, &errors);
    ASSERT_TRUE(value) << errors;
    EXPECT_EQ(shape(*value), "{a:[1 2 ] }");
    EXPECT_FALSE(kq::parseJSON(stream, &errors)) << "nothing is left";
}

TEST(JSONValue, RefusesWhatItCannotGive)
{
    const JSONValue array = JSONValue::makeArray(3), object = JSONValue::makeObject();
    const struct { std::function<void()> access; const char *message; } cases[] = {
        {[] { JSONValue().asBool(); }, "tried to access value of type null as true"},
        {[] { JSONValue(1).asString(); }, "tried to access value of type integer as string"},
        {[] { JSONValue("").asInteger<std::int32_t>(); }, "tried to access value of type string as integer"},
        {[] { JSONValue(65536).asInteger<std::uint16_t>(); }, "Value 65536 is too large for uint16"},
        {[] { JSONValue(-1).asInteger<std::uint8_t>(); }, "Value -1 is too small for uint8"},
        {[] { JSONValue(-129).asInteger<std::int8_t>(); }, "Value -129 is too small for int8"},
        {[] { kq::parseJSON("1e400")->asInteger<std::uint64_t>(); }, "tried to access value of type floating point as integer"},
        {[] { JSONValue(1ull << 63).asInteger<std::int64_t>(); }, "Value 9223372036854775808 is too large for int64"},
        {[] { JSONValue((1ull << 53) + 1).asDouble(); }, "tried to access value of type integer as floating point"},
        {[] { JSONValue(UINT64_MAX).asDouble(); }, "tried to access value of type integer as floating point"},
        {[&] { array.at(3); }, "JSON array index out of range (index 3 but array size 3)"},
        {[&] { object.get("k"); }, "JSON object has no key \"k\""},
    };
    for (const auto &test : cases) {
        try {
            test.access();
            ADD_FAILURE() << test.message;
        } catch (const JSONValue::SerializationException &exception) {
            EXPECT_STREQ(exception.what(), test.message);
        }
    }
}

TEST(JSONValue, MakesWholeNumbersIntegers)
{
    EXPECT_EQ(shape(-0.0), "0");
    EXPECT_EQ(shape(-9223372036854775808.0), "-9223372036854775808");
    for (double number : {1e20, 18446744073709551616.0, HUGE_VAL, 2.5})
        EXPECT_EQ(JSONValue(number).kind(), JSONValue::FloatingPoint) << number;
    EXPECT_EQ(JSONValue(1ull << 53).asDouble(), 9007199254740992.0);

    JSONValue object = JSONValue::makeObject();
    EXPECT_TRUE(object.insert("a", 1));
    EXPECT_FALSE(object.insert("a", 2));
    JSONValue copy = object;
    copy["a"] = "changed";
    EXPECT_EQ(shape(object), "{a:1 }");
}
