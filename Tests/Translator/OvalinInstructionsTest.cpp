/*
 * Checks the search in a table of instructions from two sides. One test looks up chosen words,
 * where the order of the rows or a missing row matters. The other builds words from the mask and
 * value of each row in the included list, and wants the search to return that row for at least one
 * of them. A row that earlier ones hide completely would fail there.
 */
#include "Translator/OvalinInstructions.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

// Some words match several rows of the table of instructions. The first row must be found.
TEST(OvalinInstructions, AreToldApart)
{
    const struct {
        std::uint32_t word;
        // Null means that no row may match. EXPECT_STREQ takes two null pointers as equal, so
        // these cases need no branch of their own.
        const char *name;
    } cases[] = {
        {0xF00FC001, "LE_T1"}, {0xF01FC001, "LE_T3"}, {0xF003C001, "LS_T3"}, {0xF00FE001, "LC_T1"}, {0xF002E801, "VCTP_T1"}, {0xF002E001, "LS_T4"},
        {0xF042E001, "LS_T2"}, {0xF0C2E001, "BF_T1"}, {0xEA50012D, "ASRL_T1"}, {0xEA500F0D, "UQRSHL_T1"}, {0xEA52018D, "LSLL_T1"},
        {0xEA508103, "CSEL_T1"}, {0xEF000842, "VADD_T1"}, {0xFF000842, "VSUB_T1"}, {0xEF300842, "VADD_T1"}, {0xED901F00, "VLDR_T7"},
        {0xED900F80, "VLDR_sys_T1"}, {0xEDD00F80, "VLDR_sys_T1"}, {0xECB01E00, "VLDR_T5"}, {0xEC901E00, nullptr}, {0xEC101E00, nullptr}, {0xFE310F4D, "VPNOT_T1"},
        {0xFE712F4D, "VPST_T1"}, {0xFE310F01, "VPSEL_T1"}, {0xFE012F00, "VPT_T1"}, {0xFE010F00, "VCMP_i_T1"}, {0xEE310F00, "VCMP_f_T1"},
        {0xEF800050, "VMOV_i_T1"}, {0xEF800070, "VMVN_i_T1"}, {0xEF800150, "VORR_i_T1"}, {0xEF800170, "VBIC_i_T1"}, {0xEF880050, "VSHR_T1"},
        {0xEEF00E00, "VMLADAV_T1"}, {0xEE800E00, "VMLALDAV_T1"}, {0xEEA80F40, "VMOVL_T1"}, {0xEEA90F40, "VSHLL_T1"}, {0x0000BF00, nullptr},
    };
    for (const auto &[word, name] : cases) {
        const OvalinInstruction *found = findOvalinInstruction(word);
        EXPECT_STREQ(found ? found->name : nullptr, name) << std::hex << word;
    }
}

TEST(OvalinInstructions, AreAllFound)
{
    // The generator has its default seed, so a run tries the same words as the one before and a
    // failure can be repeated.
    std::mt19937 random;
    const auto isFound = [&](const std::string &row, std::uint32_t mask, std::uint32_t value) {
        // The bits in the mask come from value and the others are random. One word may belong to
        // an earlier, more special row, hence the many tries; the first hit is enough.
        for (int i = 0; i < 10'000; ++i)
            if (const OvalinInstruction *found = findOvalinInstruction((random() & ~mask) | value); found && found->name == row)
                return true;
        return false;
    };
// The list is included with this macro, so its rows become expectations. The arguments after value
// aren't needed and are swallowed.
#define OVALIN(row, mask, value, ...) EXPECT_TRUE(isFound(#row, mask, value)) << #row;
#include "Translator/OvalinInstructions.inc"
}
