#include "Framework/BitFieldAssignments.h"

#include <gtest/gtest.h>

#include <sstream>

TEST(BitFieldAssignments, ReadsFieldsAndNumbers)
{
    const struct { const char *text, *printed; std::size_t position; } cases[] = {
        {"a[3:0]=b[7:4]", "a[3:0]=b[7:4] ", 13},
        {"x[5] = 0x10", "x[5]=16 ", 11},
        {"a = b , c = d", "a=b c=d ", 13},
        {"a=b c", "a=b ", 4},
        {"a[b[1]:0]=c", "a[b[1]:0]=c ", 11},
    };
    for (const auto &test : cases) {
        std::ostringstream errors, printed;
        std::vector<BitFieldAssignment> assignments;
        auto [ok, position] = parseBitFieldAssignments(errors, test.text, assignments);
        EXPECT_TRUE(ok) << errors.str();
        EXPECT_EQ(position, test.position) << test.text;
        for (const auto &assignment : assignments)
            printed << assignment << ' ';
        EXPECT_EQ(printed.str(), test.printed);
    }
}

TEST(BitFieldAssignments, MarksTheMistake)
{
    const struct { const char *text, *message; std::size_t column; } cases[] = {
        {"a[3", "Expected ']'", 3},
        {"a[]=b", "Field's MSB expression should be non-zero in length", 2},
        {"a[3:]=b", "Field's LSB expression should be non-zero in length", 4},
        {"=b", "Expected a field name", 0},
        {"a", "Expected '=' but found end of string!", 1},
        {"a b", "Expected '='", 2},
    };
    for (const auto &test : cases) {
        std::ostringstream errors;
        std::vector<BitFieldAssignment> assignments;
        EXPECT_FALSE(parseBitFieldAssignments(errors, test.text, assignments).ok);
        EXPECT_EQ(errors.str(), std::string(test.message) + ":-\n    " + test.text + "\n    " + std::string(test.column, ' ') + "^-- HERE\n");
    }
}
