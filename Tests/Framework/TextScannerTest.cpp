#include "Framework/TextScanner.h"

#include <gtest/gtest.h>

using Numbers = std::vector<std::uint64_t>;
using Ranges = std::vector<std::pair<std::uint64_t, std::uint64_t>>;

TEST(TextScanner, ReadsNumbersUpToWhatIsNone)
{
    const struct { const char *text; bool trailing; std::optional<std::uint64_t> value; std::size_t position; } cases[] = {
        {"0x1f abc", false, 31, 5},
        {"12abc", false, {}, 0},
        {"12abc", true, 12, 2},
        {"-1", false, UINT64_MAX, 2},
        {"18446744073709551615", false, UINT64_MAX, 20},
        {" 18446744073709551616", false, {}, 1},
        {"", false, {}, 0},
    };
    for (const auto &test : cases) {
        TextScanner scanner(test.text);
        EXPECT_EQ(scanner.parseNumberToken(test.trailing), test.value) << test.text;
        EXPECT_EQ(scanner.position(), test.position) << test.text;
    }
}

TEST(TextScanner, ReadsListsAndRanges)
{
    const struct { const char *text; Ranges ranges; std::size_t position; } cases[] = {
        {"1-5,7", {{1, 5}, {7, 7}}, 5},
        {"4 - 2", {{4, 2}}, 5},
        {"3,x", {{3, 3}}, 1},
        {"3-x", {{3, 3}}, 1},
        {"3-x,4", {{3, 3}}, 1},
        {"x", {}, 0},
    };
    for (const auto &test : cases) {
        TextScanner scanner(test.text);
        Ranges ranges;
        scanner.parseNumberRanges(ranges);
        EXPECT_EQ(ranges, test.ranges) << test.text;
        EXPECT_EQ(scanner.position(), test.position) << test.text;
    }

    TextScanner scanner("1, 2 ,3,");
    Numbers numbers;
    scanner.parseNumberList(numbers);
    EXPECT_EQ(numbers, (Numbers{1, 2, 3}));
    EXPECT_EQ(scanner.position(), 7u);
}

TEST(TextScanner, ReadsKeysAndValues)
{
    TextScanner scanner(" a = 0x10 , b=, c d");
    auto item = scanner.parseKeyValue(",");
    EXPECT_EQ(item.key, "a");
    EXPECT_EQ(item.value, "0x10");
    EXPECT_EQ(item.separator, ',');
    EXPECT_EQ(scanner.position(), 11u);

    item = scanner.parseKeyValue(",");
    EXPECT_TRUE(item.hasEquals && item.key == "b" && item.value.empty());

    item = scanner.parseKeyValue(",");
    EXPECT_TRUE(!item.hasEquals && item.key == "c" && !item.separator);
    EXPECT_EQ(scanner.position(), 18u) << "a second word isn't part of the item";
}

TEST(Text, SplitsTrimsAndReplaces)
{
    using Pieces = std::vector<std::string>;
    EXPECT_EQ(splitString(",a,;b", ",;", true), (Pieces{"a", "b"}));
    EXPECT_EQ(splitString(",a,;b", ",;", false), (Pieces{"", "a", "", "b"}));
    EXPECT_EQ(splitString("", ",", false), Pieces());
    EXPECT_EQ(trimWhitespace(" \ta b\n"), "a b");
    EXPECT_EQ(trimWhitespace(" "), "");
    std::string text = "a.b.c";
    EXPECT_EQ(replaceAll(text, ".", ".."), 2u);
    EXPECT_EQ(text, "a..b..c");
}
