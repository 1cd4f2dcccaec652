#include "Framework/WriteSnooper.h"
#include "Platform/Memory.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

namespace {

constexpr std::size_t page = 4096;

// The setting is read once for a process, so each case runs in one of its own.
template<class Body>
void withMode(const char *mode, Body body)
{
    EXPECT_EXIT(
        {
            setenv("KORVEX_WRITE_SNOOPER", mode, 1);
            setenv("KORVEX_WRITE_SNOOPER_NO_WARN", "yes", 1);
            body(static_cast<volatile char *>(platform::allocatePages(2 * page, platform::Access::ReadWrite)));
            std::_Exit(testing::Test::HasFailure());
        },
        testing::ExitedWithCode(0), "");
}

void *at(volatile char *address)
{
    return const_cast<char *>(address);
}

} // namespace

TEST(WriteSnooperDeathTest, SeesWritesToWatchedPages)
{
    withMode("1", [](volatile char *memory) {
        WriteSnooper::Watch first(at(memory)), second(at(memory + 8)), other(at(memory + page));
        EXPECT_FALSE(first.hasChanged() || second.hasChanged() || other.hasChanged());
        EXPECT_EQ(memory[1], 0);
        EXPECT_FALSE(first.hasChanged()) << "reading is no change";
        memory[1] = 5;
        EXPECT_EQ(memory[1], 5);
        EXPECT_TRUE(first.hasChanged() && second.hasChanged());
        EXPECT_FALSE(other.hasChanged());

        first.watch(at(memory));
        EXPECT_FALSE(first.hasChanged());
        std::thread([memory] { memory[2] = 6; }).join();
        EXPECT_TRUE(first.hasChanged());

        other.watch(nullptr);
        memory[page] = 7;
        EXPECT_FALSE(other.hasChanged()) << "nothing is watched any more";
    });
}

TEST(WriteSnooperDeathTest, ReportsEverythingAsChangedWhileOff)
{
    for (const char *mode : {"0", "7"})
        withMode(mode, [](volatile char *memory) {
            EXPECT_FALSE(WriteSnooper::isEnabled());
            EXPECT_TRUE(WriteSnooper::Watch(at(memory)).hasChanged());
        });
}

TEST(WriteSnooperDeathTest, LeavesOtherFaultsToOthers)
{
    EXPECT_DEATH(
        {
            setenv("KORVEX_WRITE_SNOOPER", "1", 1);
            WriteSnooper::Watch watch(platform::allocatePages(page, platform::Access::ReadWrite));
            *static_cast<volatile char *>(platform::allocatePages(page, platform::Access::Read)) = 1;
        },
        "");
}
