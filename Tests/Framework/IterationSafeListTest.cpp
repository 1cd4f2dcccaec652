#include "Framework/IterationSafeList.h"

#include <gtest/gtest.h>

#include <string>

namespace {

struct Letters {
    std::string visited()
    {
        std::string result;
        list.forEach([&](char *letter) { result += *letter; });
        return result;
    }
    alignas(8) char storage[8 * 8] = {};
    char *at(char letter)
    {
        char *const place = &storage[8 * (letter - 'a')];
        *place = letter;
        return place;
    }
    IterationSafeList<char, 2> list;
};

}

TEST(IterationSafeList, EntriesKeepTheirPlacesUntilTheyAreRemoved)
{
    Letters letters;
    std::uint32_t places[4];
    for (int i = 0; i < 4; ++i)
        places[i] = letters.list.append(letters.at(static_cast<char>('a' + i)));
    EXPECT_TRUE(letters.list.remove(letters.at('b'), places[1]));
    EXPECT_FALSE(letters.list.remove(letters.at('b'), places[1]));
    EXPECT_TRUE(letters.list.remove(letters.at('a')));
    EXPECT_EQ(letters.visited(), "cd");
    EXPECT_EQ(letters.list.append(letters.at('e')), places[0]) << "others take the room";
    EXPECT_TRUE(letters.list.remove(letters.at('d'), places[3]));
    EXPECT_EQ(letters.visited(), "ec");
    EXPECT_EQ(letters.list.takeLast(), letters.at('c'));
    EXPECT_EQ(letters.list.takeLast(), letters.at('e'));
    EXPECT_EQ(letters.list.takeLast(), nullptr);
    EXPECT_TRUE(letters.list.empty());
}

TEST(IterationSafeList, AWalkSkipsWhatIsRemovedAndVisitsWhatIsAdded)
{
    Letters letters;
    for (const char letter : {'a', 'b', 'c'})
        letters.list.append(letters.at(letter));
    std::string visited;
    letters.list.forEach([&](char *letter) {
        visited += *letter;
        if (*letter == 'a') {
            letters.list.remove(letters.at('a'));
            letters.list.remove(letters.at('b'));
        } else if (*letter == 'c') {
            letters.list.remove(letters.at('c'));
            letters.list.append(letters.at('d'));
        }
    });
    EXPECT_EQ(visited, "acd");
    EXPECT_EQ(letters.visited(), "d");
}
