#include "Bus/PartitionLabels.h"

#include <gtest/gtest.h>

#include <stdexcept>

using namespace qx;

TEST(PartitionLabels, LieWhereTheParameterSays)
{
    const PartitionLabels usual("ExtendedID[62:55]=MPAM_PMG, ExtendedID[54:39]=MPAM_PARTID, ExtendedID[38]=MPAM_NS");
    MemoryAttributes attributes{.extendedId = 1};
    usual.apply(attributes, {.id = 5, .group = 3});
    EXPECT_EQ(attributes.extendedId, 3ull << 55 | 5ull << 39 | 1);
    PartitionLabels("MasterID[3:0]=MPAM_PARTID[7:4], UserFlags[9:8]=MPAM_SP").apply(attributes, {.id = 0x20, .space = 2});
    EXPECT_EQ(attributes.masterId, 0xFFFFFFF2);
    EXPECT_EQ(attributes.getUserFlags(), 2u << 8);
    PartitionLabels("UserFlags[3:0]=5").apply(attributes, {.id = 0x20});
    EXPECT_EQ(attributes.getUserFlags(), 2u << 8 | 5);

    MemoryAttributes untouched;
    PartitionLabels("").apply(untouched, {.id = 5});
    EXPECT_EQ(untouched.extendedId, 0u);
}

TEST(PartitionLabels, RefuseWhatMakesNoSense)
{
    for (const char *const text : {"ExtendedID", "Other=MPAM_PMG", "MPAM_PMG=ExtendedID[7:0]", "ExtendedID[64:57]=MPAM_PMG", "ExtendedID[7:0]=MPAM_PARTID",
                                   "ExtendedID[7:0]=MPAM_PMG, ExtendedID[7]=MPAM_NS", "ExtendedID[0]=MPAM_NS MPAM_SP", "UserFlags[1:0]=5"})
        EXPECT_THROW(PartitionLabels{text}, std::runtime_error) << text;
}

TEST(PartitionLabels, NumbersHaveALimit)
{
    EXPECT_EQ(MemoryPartition::fromRegister(0x30010, 15, 255).toRegister(), 0u);
    EXPECT_EQ(MemoryPartition::fromRegister(0x3000F, 15, 255).toRegister(), 0x3000Fu);
    EXPECT_EQ(MemoryPartition::fromRegister(0x20005, 15, 1).toRegister(), 5u);
}
