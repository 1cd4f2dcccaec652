// Tests the files in which components save their state: what they contain, which of them are refused, and how objects write themselves as
// JSON.

#include "Debug/Checkpoint/CheckpointVector.h"
#include "Debug/Checkpoint/JSONSerialization.h"
#include "Debug/Checkpoint/JSONStreamWriter.h"
#include "Debug/Checkpoint/WenxStreamInterface.h"
#include "Framework/ComponentTrace.h"
#include "Framework/JSONReader.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>

using namespace cp;
using kq::JSONValue;

namespace {

std::string textOf(const JSONValue &value)
{
    std::ostringstream text;
    kq::JSONCheckpointWriter(false, true).write(text, value);
    return text.str();
}

JSONValue parsed(const std::string &text)
{
    std::string errors;
    const auto value = kq::parseJSON(text, &errors);
    EXPECT_TRUE(value && errors.empty()) << errors;
    return value.value_or(JSONValue());
}

// A part of a component that saves its state
struct Counter : Serializable {
    std::uint8_t level = 0;
    std::int64_t offset = 0;
    std::vector<std::uint64_t> alarms;

    void serialize(const char *name, SerializationInterface *serializer) override
    {
        serializer->start_object(name);
        serializer->field("level", &level);
        serializer->field("offset", &offset);
        std::size_t count = alarms.size();
        serializer->start_array("alarms", &count);
        alarms.resize(count);
        for (std::uint64_t &alarm : alarms)
            serializer->field(nullptr, &alarm);
        serializer->end_array("alarms");
        serializer->end_object(name);
    }
};

// A component that saves its state to a directory. "mode" belongs to its configuration, which must be the same when the state is restored.
class Component {
public:
    Component()
        : checkpoint(traces)
    {
        checkpoint.add(counter, "counter", &mode);
        listener.emplace(*traces.FindTraceSource("CHECKPOINT_MESSAGE"), [this](const host::TraceEvent &event) { messages += event.text("message") + '\n'; });
    }

    bool save(const std::string &directory)
    {
        wenx::WenxStreamInterface streams(directory, "unit");
        return checkpoint.save(&streams);
    }
    bool restore(const std::string &directory)
    {
        wenx::WenxStreamInterface streams(directory, "unit");
        return checkpoint.restore(&streams);
    }

    Counter counter;
    std::string messages;

private:
    struct Mode : Serializable {
        std::string text = "fast";
        void serialize(const char *, SerializationInterface *serializer) override { serializer->field("mode", &text); }
    } mode;
    kq::ComponentTrace traces{"Unit", "1.0"};
    CheckpointVector checkpoint;
    std::optional<host::TraceListener> listener;
};

class CheckpointFiles : public testing::Test {
protected:
    CheckpointFiles() { std::filesystem::create_directories(directory); }
    ~CheckpointFiles() override { std::filesystem::remove_all(directory); }

    std::string read() const
    {
        std::ostringstream text;
        text << std::ifstream(file).rdbuf();
        return text.str();
    }
    void write(const std::string &text) const { std::ofstream(file) << text; }

    const std::string directory = std::filesystem::temp_directory_path() / ("quorin-unit-" + std::to_string(::getpid()));
    const std::string file = directory + "/unit-root";
};

}

TEST_F(CheckpointFiles, HoldTheStateInReadableText)
{
    Component saved;
    saved.counter.level = 65;
    saved.counter.offset = -3;
    saved.counter.alarms = {7, ~0ull};
    ASSERT_TRUE(saved.save(directory)) << saved.messages;
    EXPECT_EQ(read(), R"({
    "component" : "Unit",
    "version" : [11, 16, 26],
    "counter" : {
        "alarms" : [7, 18446744073709551615],
        "level" : 65,
        "offset" : -3
    },
    "preconditions" : {
        "mode" : "fast"
    }
})");

    Component restored;
    ASSERT_TRUE(restored.restore(directory)) << restored.messages;
    EXPECT_EQ(restored.counter.level, 65);
    EXPECT_EQ(restored.counter.offset, -3);
    EXPECT_EQ(restored.counter.alarms, saved.counter.alarms);
}

TEST_F(CheckpointFiles, ThatDontFitAreRefusedWithTheReason)
{
    const struct {
        const char *what, *old, *changed, *message;
    } cases[] = {
        {"another version", "26]", "25]", "version[2] is inconsistent: Expected 25, found 26"},
        {"another component", "\"Unit\"", "\"Timer\"", "component is inconsistent: Expected Timer, found"},
        {"another configuration", "fast", "slow", "mode is inconsistent: Expected slow, found fast"},
        {"less configuration", "\"mode\" : \"fast\"", "", "JSON object has no key \"mode\""},
        {"a file that is cut off", "\"offset\" : 0\n    }", "", "Error parsing JSON"},
        {"more behind the end", "{\n    \"comp", "1 {\n    \"comp", "Error parsing JSON"},
        {"a number that is too large", "\"level\" : 0", "\"level\" : 256", "Value 256 is too large for uint8"},
        {"a missing part", "\"level\" : 0,", "", "no key \"level\""},
    };
    Component component;
    ASSERT_TRUE(component.save(directory));
    const std::string right = read();
    for (const auto &test : cases) {
        std::string text = right;
        ASSERT_NE(text.find(test.old), std::string::npos) << test.what;
        text.replace(text.find(test.old), std::string(test.old).size(), test.changed);
        write(text);
        component.messages.clear();
        component.counter.offset = 5;
        EXPECT_FALSE(component.restore(directory)) << test.what;
        EXPECT_NE(component.messages.find(test.message), std::string::npos) << test.what << ": " << component.messages;
        EXPECT_EQ(component.counter.offset, 5) << test.what;
    }
    std::filesystem::remove(file);
    component.messages.clear();
    EXPECT_FALSE(component.restore(directory));
    EXPECT_EQ(component.messages, "Error: Failed to read stream root\n");
    EXPECT_FALSE(component.save(directory + "/nowhere"));
}

TEST_F(CheckpointFiles, StreamsHavePlainNames)
{
    wenx::WenxStreamInterface streams(directory, "unit");
    for (const char *name : {"Root", "my-stream", "a/b", "..\\x"})
        EXPECT_EQ(streams.open(name, StreamInterface::Write), StreamInterface::noHandle) << name;
    EXPECT_EQ(streams.open("core_0.state", StreamInterface::Write), 0);
    EXPECT_TRUE(std::filesystem::exists(directory + "/unit-core_0.state"));
    streams.close(0);
    char byte;
    const auto missing = streams.open("missing", StreamInterface::Read);
    EXPECT_EQ(missing, 1);
    EXPECT_EQ(streams.read(missing, &byte, 1), -1);
    EXPECT_EQ(streams.read(0, &byte, 1), -1) << "it is closed";
}

TEST(JSONCheckpointWriter, WritesWhatIsReadAgain)
{
    const JSONValue value = parsed(R"({"b" : ["\u00e9\n\"\\", 18446744073709551615, -9223372036854775808, 3.14159, true, null], "a" : {}})");
    EXPECT_EQ(textOf(parsed(textOf(value))), textOf(value));
    EXPECT_EQ(textOf(value.get("b")), R"(["\u00e9\n\"\\", 18446744073709551615, -9223372036854775808, 3.14159, true, null])");
    std::ostringstream compact;
    kq::JSONStreamWriter(true, false).write(compact, value.get("b").at(1));
    EXPECT_EQ(compact.str(), "0xffffffffffffffff");
}

TEST(JSONSerialization, TellsWhatDoesntFitTheDocument)
{
    using Writer = JSONSerialization<SerializationMode::Write>;
    using Reader = JSONSerialization<SerializationMode::Read>;
    std::uint32_t number = 0;
    const JSONValue document = parsed(R"({"list" : [1, 2, 3], "object" : {}, "negative" : -1})");
    const struct {
        const char *message;
        std::function<void()> act;
    } cases[] = {
        {"field \"x\" already exists", [&] { Writer w(nullptr); w.field("x", &number); w.field("x", &number); }},
        {"field(...) current container is an object, so members must be named", [&] { Writer w(nullptr); w.field(nullptr, &number); }},
        {"field(\"x\", ...) current container is an array, so cannot have named members",
         [&] { Writer w(nullptr); w.start_array("a", nullptr); w.field("x", &number); }},
        {"member \"a\" already exists", [&] { Writer w(nullptr); w.field("a", &number); w.start_object("a"); }},
        {"end_object(\"a\") current item is an array not an object", [&] { Writer w(nullptr); w.start_array("a", nullptr); w.end_object("a"); }},
        {"end_object(\"b\") does not match current object",
         [&] { Writer w(nullptr); w.field("b", &number); w.start_object("a"); w.end_object("b"); }},
        {"end_array(\"list\") called before all elements were consumed. 1items consumed but array has 3 elements",
         [&] { Reader r(nullptr, document); r.start_array("list", nullptr); r.field(nullptr, &number); r.end_array("list"); }},
        {"Value -1 is too small for uint32", [&] { Reader r(nullptr, document); r.field("negative", &number); }},
        {"tried to access value of type array as integer", [&] { Reader r(nullptr, document); r.field("list", &number); }},
    };
    for (const auto &test : cases) {
        try {
            test.act();
            ADD_FAILURE() << test.message;
        } catch (const JSONValue::SerializationException &error) {
            EXPECT_STREQ(error.what(), test.message);
        }
    }
}
