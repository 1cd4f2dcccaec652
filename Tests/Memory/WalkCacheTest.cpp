/*
 * Checks by the address a lookup returns, with 0 for a miss, which tables the cache replaces and
 * which key fields must match.
 */
#include "Memory/VMSA/WalkCache.h"

#include <gtest/gtest.h>

using namespace vmsa;

// Maintenance of something else doesn't change whose turn it is.
TEST(WalkCache, ReplacesTheTableThatCameFirst)
{
    constexpr unsigned regionBits = 21;
    const auto keyOf = [](std::uint64_t region) { return TLBLookupKey{region << regionBits, TranslationRegime::El1NonSecure, 1}; };
    WalkCache cache(2);
    // Regions start at 1 so that no stored address is 0, which would look like a miss.
    for (const std::uint64_t region : {1, 2, 3, 4}) {
        cache.fill(keyOf(region), {.regionSizeLog2 = regionBits, .address = region << 12});
        // Names no address; regions 3 and 4 must survive it.
        cache.flush({.regime = TranslationRegime::El1NonSecure, .match = TLBInvalidateRequest::InputAddress});
    }
    // Four fills leave 0x3000 and 0x4000.
    for (const std::uint64_t region : {1, 2, 3, 4})
        EXPECT_EQ(cache.lookup(keyOf(region)).address, region > 2 ? region << 12 : 0) << region;
}

TEST(WalkCache, KeepsTheTablesOfOthersApart)
{
    constexpr TLBLookupKey key{1 << 21, TranslationRegime::El1Secure, 1, 2, false};
    WalkCache cache(2);
    cache.fill(key, {.regionSizeLog2 = 21, .address = 1 << 12});
    // Without this hit, an empty cache would pass the checks below.
    EXPECT_NE(cache.lookup(key).address, 0u);
    TLBLookupKey others[] = {key, key, key, key, key};
    // Each copy changes one field; here region 1 becomes region 0.
    others[0].address = 0;
    others[1].regime = TranslationRegime::El1NonSecure;
    others[2].asid = 3;
    others[3].vmid = 3;
    others[4].ipaNonSecure = true;
    for (const TLBLookupKey &other : others)
        EXPECT_EQ(cache.lookup(other).address, 0u) << &other - others;
}
