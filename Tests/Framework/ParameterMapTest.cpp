#include "Framework/ParameterMap.h"

#include <gtest/gtest.h>

#include <stdexcept>

TEST(ParameterMap, ReadsText)
{
    const struct {
        const char *text;
        std::uint32_t uint32, ulong;
        std::int64_t int64;
        std::uint64_t uint64;
        bool boolean;
    } cases[] = {
        {"010", 8, 8, 8, 8, true},
        {"0x10", 16, 16, 16, 16, true},
        {"TRUE", 1, 1, 1, 1, true},
        {"False", 0, 0, 0, 0, false},
        {"", 0, 0, 0, 0, false},
        {"0", 0, 0, 0, 0, false},
        {" 0", 0, 0, 0, 0, true},
        {"no", 0, 0, 0, 0, true},
        {"12abc", 12, 12, 12, 12, true},
        {"-1", UINT32_MAX, UINT32_MAX, -1, UINT64_MAX, true},
        {"4294967296", 0, UINT32_MAX, 4294967296, 4294967296, true},
    };
    for (const auto &test : cases) {
        kq::ParameterMap map{{"p", test.text}};
        EXPECT_EQ(map.getUint32("p"), test.uint32) << test.text;
        EXPECT_EQ(map.getUlong("p"), test.ulong) << test.text;
        EXPECT_EQ(map.getInt64("p"), test.int64) << test.text;
        EXPECT_EQ(map.getUint64("p"), test.uint64) << test.text;
        EXPECT_EQ(map.getBool("p"), test.boolean) << test.text;
    }
    kq::ParameterMap map;
    EXPECT_THROW(map.getUint32("absent"), std::logic_error);
    EXPECT_EQ(map.valueOrEmpty("absent"), "");
    EXPECT_EQ(map.size(), 0u);
}

TEST(ParameterMap, WritesNumbersAsText)
{
    kq::ParameterMap map;
    map.set("text", "word");
    map.set("flag", true);
    map.set("number", -5);
    EXPECT_EQ(map.valueOrEmpty("text") + map.valueOrEmpty("flag") + map.valueOrEmpty("number"), "word1-5");
}

TEST(ParameterMap, SplitsOffAChildsParameters)
{
    kq::ParameterMap map{{"a.x", "1"}, {"a.y.z", "2"}, {"ab.x", "3"}, {"a", "4"}, {".a", "5"}};
    auto child = map.subset("a");
    EXPECT_EQ(child.size(), 2u);
    EXPECT_EQ(child.valueOrEmpty("y.z"), "2");
    kq::ParameterMap parent;
    parent.setChildParameters("a", child);
    EXPECT_EQ(parent.valueOrEmpty("a.x"), "1");
}
