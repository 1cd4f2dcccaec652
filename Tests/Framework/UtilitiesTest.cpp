// Tests small tools of the framework: environment variables, objects that exist once, deferred actions, recycled memory, and others.

#include "Framework/Simulation.h"

#include "Framework/DeferredActions.h"
#include "Framework/EnvironmentVariables.h"
#include "Framework/HexDump.h"
#include "Framework/ProcessSingleton.h"
#include "Framework/Random.h"
#include "Framework/Recycled.h"
#include "Framework/SimulationSingleton.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <malloc.h>
#include <sstream>
#include <thread>

TEST(EnvironmentVariables, ReadWholeNumbersOnly)
{
    const struct { const char *text; bool valid; std::uint32_t value; } cases[] = {
        {"0x10", true, 16}, {"010", true, 8}, {"  7", true, 7}, {"+7", true, 7}, {"4294967295", true, UINT32_MAX},
        {"08", false, 0}, {"7 ", false, 0}, {"-1", false, 0}, {"4294967296", false, 0}, {"", false, 0},
    };
    constexpr VariableName variable("KORVEX_OVERRIDE_MAX_LATENCY");
    for (const auto &test : cases) {
        ASSERT_TRUE(EnvironmentVariables::set_env_nonempty(variable.text, test.text));
        std::uint32_t value = 99;
        EXPECT_EQ(getEnvUnsigned(variable, value, 5), test.valid) << test.text;
        EXPECT_EQ(value, test.valid ? test.value : 99) << test.text;
    }
    EXPECT_TRUE(EnvironmentVariables::is_env_present(variable));
    unsetenv(variable.text);
    std::uint32_t value = 99;
    EXPECT_TRUE(getEnvUnsigned("KORVEX_OVERRIDE_TICKS_PER_CALL", value, 5));
    EXPECT_EQ(value, 5u);
}

TEST(EnvironmentVariables, KnowWordsForYesAndNo)
{
    EXPECT_EQ(kq::parseBoolString("ON"), true);
    EXPECT_EQ(kq::parseBoolString("Off"), false);
    for (const char *word : {"2", "", " on"})
        EXPECT_EQ(kq::parseBoolString(word), std::nullopt) << word;
}

TEST(ProcessSingleton, LivesFromItsFirstPointerToItsLast)
{
    struct Shared {
        int value = 1;
    };
    {
        ProcessSingleton::Pointer<Shared> first;
        first->value = 2;
        EXPECT_EQ(ProcessSingleton::Pointer<Shared>()->value, 2);
    }
    EXPECT_EQ(ProcessSingleton::Pointer<Shared>()->value, 1);
}

TEST(SimulationSingleton, LivesFromItsFirstUserToItsLast)
{
    struct Shared {
        int value = 1;
    };
    Simulation simulation, other;
    {
        kq::SimulationSingleton<Shared> first(&simulation), elsewhere(&other);
        first->value = 2;
        kq::SimulationSingleton<Shared> second(&simulation);
        EXPECT_EQ(second->value, 2);
        EXPECT_EQ(elsewhere->value, 1);
    }
    kq::SimulationSingleton<Shared> later(&simulation);
    EXPECT_EQ(later->value, 1);
}

// An action can add others, and have those behind it run before it goes on.
TEST(DeferredActions, RunInOrderEvenIfTheyAddOrFlush)
{
    kq_deferred_actions::deferred_actions_t queue;
    std::string log;
    for (int round = 0; round < 2; ++round) {
        log.clear();
        queue.add([&] { log += "a"; queue.add([&] { log += "d"; }); });
        queue.add([&] { log += "b"; queue.flush(); log += "e"; });
        queue.add([&] { log += "c"; });
        queue.flush();
        EXPECT_EQ(log, "abcde");
    }

    std::vector<int> order;
    for (int i = 0; i < 500; ++i)
        queue.add([&order, i, padding = std::string("kept alive")] { order.push_back(i); });
    queue.flush();
    ASSERT_EQ(order.size(), 500u);
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));

    queue.add([&] { log = "never"; });
    queue.discard();
    queue.flush();
    EXPECT_EQ(log, "abcde");
}

// Objects that many threads have made may all be deleted by one thread, which mustn't keep all their memory for objects of its own.
TEST(Recycled, CollectsNoMemoryOfOtherThreads)
{
    struct Page : Recycled<Page> {
        char contents[4096];
    };
    std::vector<std::unique_ptr<Page>> pages(1000);
    const std::size_t before = mallinfo2().uordblks;
    std::thread([&] { std::ranges::generate(pages, std::make_unique<Page>); }).join();
    std::ranges::fill(pages, nullptr);
    EXPECT_LT(mallinfo2().uordblks, before + 100 * sizeof(Page));
}

TEST(HexDump, WritesSixteenBytesALine)
{
    std::ostringstream stream;
    kq::hexDump(stream, "\1\2\3", 3, "", kq::ByteOrder::Backwards) << '|';
    kq::hexDump(stream, "0123456789abcdef\xF0", 17, "P");
    EXPECT_EQ(stream.str(), " 03 02 01| 30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66\nP f0");
}

TEST(Random, StepsTheSharedState)
{
    std::atomic<std::uint64_t> state = 1;
    EXPECT_EQ(kq::nextRandom(state), 0x2000001u * 0x2545F4914F6CDD1Du);
}
