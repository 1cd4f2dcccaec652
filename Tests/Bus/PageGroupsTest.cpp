#include "Bus/PageGroups.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(PageGroups, KeepsWhatIsKnownOfEachPageApartFromAllOthers)
{
    constexpr std::uint64_t lastPage = ~std::uint64_t{0} >> 12;
    const std::vector<std::uint64_t> numbers{0, 7, 8, 8 * 64, 8 * 64 * 5 + 1, lastPage}; // most groups collide in the table
    qx::PageGroups<std::uint64_t, 8> pages;
    EXPECT_FALSE(pages.find(0));
    for (const std::uint64_t number : numbers)
        pages[number] = number + 1;
    for (int turn = 0; turn < 2; ++turn)
        for (const std::uint64_t number : numbers) {
            ASSERT_TRUE(pages.find(number));
            EXPECT_EQ(*pages.find(number), number + 1);
        }
    EXPECT_FALSE(pages.find(8 * 64 * 2));

    std::vector<std::uint64_t> visited;
    const auto note = [&](std::uint64_t value) {
        if (value)
            visited.push_back(value - 1);
    };
    pages.forEach(note);
    EXPECT_EQ(visited, numbers);
    visited.clear();
    pages.forRange(7, 8 * 64, note);
    EXPECT_EQ(visited, (std::vector<std::uint64_t>{7, 8, 8 * 64}));
}

} // namespace
