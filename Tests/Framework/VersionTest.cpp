#include "Framework/Version.h"

#include <gtest/gtest.h>

TEST(Version, EachNumberIsOptional)
{
    int minor = 0;
    getQuorinVersion(nullptr, &minor, nullptr);
    EXPECT_EQ(minor, 16);
}
