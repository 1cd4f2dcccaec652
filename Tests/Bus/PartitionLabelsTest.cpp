// Tests where the number of a memory partition (MPAM) is put into the attributes of a bus access, as a text from a parameter says.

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

TEST(PartitionLabels, ShowEachMistakeInTheText)
{
    const struct { const char *text, *mistake; std::size_t place; } cases[] = {
        {"ExtendedID", "Expected '=' but found end of string!", 10},
        {"Other=MPAM_PMG", "Unrecognized symbol name", 0},
        {"MPAM_PMG=ExtendedID[7:0]", "Symbol cannot appear on the left-hand side of an assignment", 0},
        {"ExtendedID[64:57]=MPAM_PMG", "MSB is larger than width of symbol ExtendedID[63:0]", 11},
        {"ExtendedID[0:7]=MPAM_PMG", "LSB is larger than the MSB", 13},
        {"ExtendedID[7:0]=MPAM_PARTID", "Bitwidth on either side of assignment are different", 0},
        {"ExtendedID[7:0]=MPAM_PMG, ExtendedID[7]=MPAM_NS", "Assignment alters bits that have already been altered", 26},
        {"ExtendedID[0]=MPAM_NS MPAM_SP", "Could not parse", 22},
        {"UserFlags[1:0]=5", "Bitwidth on either side of assignment are different", 0},
    };
    for (const auto &[text, mistake, place] : cases) {
        std::string shown;
        try {
            PartitionLabels{text};
        } catch (const std::runtime_error &error) {
            shown = error.what();
        }
        EXPECT_TRUE(shown.starts_with(std::string(mistake) + ":-\n")) << shown;
        EXPECT_NE(shown.find(std::string("    ") + text + "\n    " + std::string(place, ' ') + "^--"), std::string::npos) << shown;
    }
}

TEST(PartitionLabels, NumbersHaveALimit)
{
    EXPECT_EQ(MemoryPartition::fromRegister(0x30010, 15, 255).toRegister(), 0u);
    EXPECT_EQ(MemoryPartition::fromRegister(0x3000F, 15, 255).toRegister(), 0x3000Fu);
    EXPECT_EQ(MemoryPartition::fromRegister(0x20005, 15, 1).toRegister(), 5u);
}
