// Tests the object by which cores tell a plug-in which cryptographic instructions they have, in whatever order both are made.

#include "Core/StateRuvel/RuvelCryptoManager.h"

#include <gtest/gtest.h>

namespace {

using Words = std::vector<std::uint64_t>;

Words delivered;

}

TEST(RuvelCryptoManager, DeliversEachWordOnceWhoeverComesFirst)
{
    delivered.clear();
    const auto note = [](std::uint64_t word) { delivered.push_back(word); };
    RuvelCryptoManager manager;
    manager.addCryptoFeatureRecord("cpu0", 1);
    manager.setCryptoFeatureCallback(nullptr);
    manager.addCryptoFeatureRecord("cpu1", 2);
    EXPECT_TRUE(delivered.empty());
    manager.setCryptoFeatureCallback(note);
    manager.addCryptoFeatureRecord("cpu2", 3);
    EXPECT_EQ(delivered, (Words{1, 2, 3}));
    manager.setCryptoFeatureCallback(note);
    EXPECT_EQ(delivered, (Words{1, 2, 3}));
}
