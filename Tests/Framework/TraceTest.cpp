// Tests trace sources: the records that trace tools get of an event, how they subscribe, and the text that describes events.

#include "Framework/ComponentTrace.h"
#include "Framework/TracePrinter.h"
#include "Framework/TraceSource.h"

#include <gtest/gtest.h>

#include <set>
#include <sstream>
#include <thread>
#include <vector>

using namespace Vrex::v1;

namespace {

using Record = std::vector<std::uint8_t>;

// A trace tool that keeps all records of one subscription. Each record begins with the number of its class, which is left out.
struct Subscriber {
    Subscriber(kq::EventSourceBase &source, std::uint32_t mask) : eventClass(source.CreateEventClass(mask)) { eventClass->RegisterCallback(receive, this); }

    static void receive(void *user, const EventClass *eventClass, const void *record)
    {
        auto *bytes = static_cast<const std::uint8_t *>(record);
        EXPECT_EQ(bytes[0] | bytes[1] << 8, eventClass->GetId());
        auto &self = *static_cast<Subscriber *>(user);
        self.records.emplace_back(bytes + 2, bytes + eventClass->GetRecordSize());
        if (self.leaves)
            self.eventClass->UnregisterCallback(receive, user);
    }

    EventClass *eventClass;
    std::vector<Record> records;
    bool leaves = false; // ends its subscription as soon as it gets a record
};

constexpr kq::EnumName switchNames[] = {{1, "On"}, {0, "Off"}};

} // namespace

TEST(TraceSource, WritesTheSelectedFields)
{
    trace_source_t<std::uint64_t, std::uint32_t, std::uint8_t> source("S", "", {{"A", ""}, {"B", ""}, {"C", ""}});
    Subscriber ends(source, 0b101), nothing(source, 0);
    source.fire(1, 7, 9);
    EXPECT_EQ(ends.records, std::vector<Record>({{1, 0, 0, 0, 0, 0, 0, 0, 9}}));
    EXPECT_EQ(nothing.records, std::vector<Record>({{}}));
}

TEST(TraceSource, FitsValuesToTheirFields)
{
    const struct { const char *rule; kq::TraceField field; kq::TraceValue value; Record record; } cases[] = {
        {"signed values keep their sign", {"F", "", kq::FieldKind::Unsigned, 8}, std::int32_t(-1), Record(8, 0xFF)},
        {"unsigned values get zeros", {"F", "", kq::FieldKind::Unsigned, 8}, 0xFFFFFFFFu, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0}},
        {"wide values are cut", {"F", "", kq::FieldKind::Unsigned, 2}, 0x12345678u, {0x78, 0x56}},
        {"a text is cut but ends in zero", {"F", "", kq::FieldKind::Text, 0, 4}, "abcdef", {4, 0, 'a', 'b', 'c', 0}},
        {"an empty text is its zero", {"F", "", kq::FieldKind::Text, 0, 1}, "", {1, 0, 0}},
        {"bytes are cut", {"F", "", kq::FieldKind::Unsigned, 0, 2}, kq::TraceBytes{"xyz", 3}, {2, 0, 'x', 'y'}},
        {"short bytes leave their slot's rest", {"F", "", kq::FieldKind::Unsigned, 0, 3}, kq::TraceBytes{"x", 1}, {1, 0, 'x', 0, 0}},
    };
    for (const auto &test : cases) {
        kq::EventSourceBase source("S", "", {&test.field, 1});
        Subscriber subscriber(source, 1);
        source.fire(test.value);
        EXPECT_EQ(subscriber.records, std::vector<Record>({test.record})) << test.rule;
    }
}

// Subscriptions to the same fields of a source share one class.
TEST(TraceSource, LaysOutEachClassOnce)
{
    const kq::TraceField fields[] = {{"A", "", kq::FieldKind::Unsigned, 8}, {"B", "", kq::FieldKind::Text, 0, 16}, {"C", "", kq::FieldKind::Boolean, 1}};
    kq::EventSourceBase source("S", "", fields);
    auto *all = source.CreateEventClass(0b1111);
    EXPECT_EQ(all, source.CreateEventClass(0b1111));
    EXPECT_EQ(all->GetFieldOffset(0), 2u);
    EXPECT_EQ(all->GetFieldOffset(1), 12u);
    EXPECT_EQ(all->GetFieldOffset(2), 28u);
    EXPECT_EQ(all->GetRecordSize(), 29u);
    EXPECT_EQ(all->GetNumFields(), 4u) << "bits without a field count too";
    EXPECT_EQ(all->GetField(3), nullptr);
    EXPECT_EQ(all->FindFieldPosition("C"), 2u);
}

// Trace tools recognize a record by the number of its class alone, so that no two classes may have the same.
TEST(TraceSource, NumbersTheClassesOfAllThreadsApart)
{
    constexpr std::size_t count = 10'000;
    std::vector<std::uint16_t> numbers[4];
    {
        std::vector<std::jthread> threads;
        for (auto &own : numbers)
            threads.emplace_back([&own] {
                while (own.size() < count)
                    own.push_back(kq::EventSourceBase("source", "").CreateEventClass(0)->GetId());
            });
    }
    std::set<std::uint16_t> all;
    for (const auto &own : numbers)
        all.insert(own.begin(), own.end());
    EXPECT_EQ(all.size(), std::size(numbers) * count);
}

TEST(TraceSource, IsActiveWhileAnybodySubscribes)
{
    trace_source_t<> source("S", "");
    std::uint8_t mirror = 7;
    source.addActiveFlag(&mirror);
    EXPECT_EQ(mirror, 0);

    std::uint64_t count = 0;
    source.RegisterCounter64(&count);
    EXPECT_EQ(mirror, 1);
    source.fire();
    source.UnregisterCounter64(&count);
    source.fire();
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(mirror, 0);
    EXPECT_EQ(source.UnregisterCounter64(&count), TraceNotFound);

    Subscriber leaver(source, 0), stayer(source, 0);
    leaver.leaves = true;
    source.fire();
    source.fire();
    EXPECT_EQ(leaver.records.size(), 1u);
    EXPECT_EQ(stayer.records.size(), 2u);
    EXPECT_EQ(mirror, 1);
    EXPECT_EQ(stayer.eventClass->DumpState(Subscriber::receive, &stayer), TraceRefused);
}

TEST(ComponentTrace, ListsByNameAndHidesWhatShouldBeHidden)
{
    kq::ComponentTrace registry("Type", "1.0");
    trace_source_t<> lower("a", ""), upper("B", ""), last("b", "");
    for (auto *source : {&last, &lower, &upper})
        registry.addTraceSource(source);
    auto *hidden = new trace_source_t<>("hidden", "");
    registry.addOwnedTraceSourceByVisibility(hidden);

    EXPECT_EQ(registry.GetNumTraceSources(), 3u);
    EXPECT_EQ(registry.GetTraceSource(0), &upper);
    EXPECT_EQ(lower.GetIndexInComponent(), 1u);
    EXPECT_EQ(registry.FindTraceSource("hidden"), hidden);
    EXPECT_EQ(hidden->GetIndexInComponent(), noTraceIndex);

    std::uint32_t revision = 0;
    EXPECT_EQ(registry.ObtainInterface("ComponentTraceInterface1", 1, &revision), &registry);
    EXPECT_EQ(revision, 2u);
    EXPECT_EQ(registry.ObtainInterface("ComponentTraceInterface1", 3, nullptr), nullptr);
}

TEST(ComponentTrace, SourcesGoBeforeOrAfterIt)
{
    trace_source_t<> survivor("survivor", "");
    Subscriber subscriber(survivor, 0);
    {
        kq::ComponentTrace registry;
        registry.addTraceSource(&survivor);
        {
            trace_source_t<> first("first", "");
            registry.addHiddenTraceSource(&first);
        }
        EXPECT_EQ(registry.FindTraceSource("first"), nullptr);
        survivor.fire();
    }
    survivor.fire();
    EXPECT_EQ(survivor.getOwner(), nullptr);
    EXPECT_EQ(subscriber.records.size(), 1u) << "nothing is an event while a component is taken apart";
}

TEST(TracePrinter, WritesOneLineForEachEvent)
{
    trace_source_t<std::uint32_t, bool, std::int8_t> source("ACCESS", "", {{"STATE", "", switchNames}, {"OK", ""}, {"N", ""}});
    trace_source_t<kq::size_and_pointer<3>, trace_fixed_length_string<9>> data("DATA", "", {{"BYTES", ""}, {"TEXT", ""}});
    trace_source_t<> bare("BARE", ""), unfinished("", "");
    kq::ComponentTrace registry("Type");
    registry.addTraceSource(&data);
    registry.addTraceSource(&bare);

    const struct { int format; const char *lines; } cases[] = {
        {0, "<UNKNOWN COMPONENT>.ACCESS: STATE: 0x1 OK: Y N: 0xffffffffffffffff\n<UNKNOWN COMPONENT>.ACCESS: STATE: 0x2 OK: N N: 0x0\n"
            "<UNKNOWN COMPONENT>.ACCESS: STATE: 0x1 OK: N N: 0x0\n"},
        {1, "ACCESS: STATE: On OK: Y N: 0xffffffffffffffff\nACCESS: STATE: ?0x2 OK: N N: 0x0\nACCESS: STATE: On OK: N N: 0x0\n"},
        {2, " OK: Y\n OK: N\n OK: N\n"},
    };
    for (const auto &test : cases) {
        std::ostringstream lines;
        kq::TracePrinter printer(lines, test.format);
        printer.print(source, {1u, true, std::int8_t(-1)});
        printer.print(source, {2u, false, std::int8_t(0)});
        printer.print(source, {true, false, std::int8_t(0)});
        EXPECT_EQ(lines.str(), test.lines);
    }

    std::ostringstream lines;
    kq::TracePrinter printer(lines, 0);
    printer.print(data, {kq::TraceBytes{"\xDE\xAD\xBE\xEF", 4}, "end"});
    registry.setComponentInfo("top.cpu0", "Type", "");
    printer.print(bare, {});
    printer.print(unfinished, {});
    EXPECT_EQ(lines.str(), "<UNKNOWN Type>.DATA: BYTES[3]: de:ad:be TEXT: end\ntop.cpu0.BARE: \n");
}
