#include "Disassembler/InstructionPrinter.h"
#include "Features/CoreFeatures.h"
#include "Translator/DecodedInst.h"

#include <gtest/gtest.h>

#include <string>

TEST(InstructionPrinter, KnowsTheInstructionsOfTheMProfile)
{
    const struct {
        std::uint32_t opcode;
        const char *start;
    } cases[] = {{0xf3ef8010, "MRS      r0,PRIMASK"}, {0xe97fe97f, "SG"}, {0xe841f000, "TT "}, {0x4784, "BLXNS"}};
    for (bool usesLibrary : {true, false}) {
        CoreFeatures features;
        features.profile = CoreFeatures::MProfile;
        features.architectureVersion = 80;
        features.usesVelinDisassembler = usesLibrary;
        InstructionPrinter printer(features);
        for (const auto &test : cases) {
            char text[100];
            printer.print(InstructionSet::T32, 0x1000, test.opcode, 0, text, sizeof text);
            EXPECT_TRUE(std::string(text).starts_with(test.start)) << text << " in place of " << test.start;
        }
    }
}

TEST(InstructionPrinter, PrintsEachInstructionSetWithEitherDisassembler)
{
    constexpr std::uint8_t outside = 0, lastOfEqualBlock = 0x08;
    const struct {
        InstructionSet instructionSet;
        std::uint32_t opcode;
        std::uint8_t itState;
        const char *byLibrary, *builtin;
    } cases[] = {
        {InstructionSet::A64, 0x54000040, outside, "B.EQ     0x1008", "B.EQ     {pc}+8 ; 0x1008"},
        {InstructionSet::A64, 0x2e9f9420, outside, "UDOT     v0.2S,v1.8B,v31.8B", "UDOT     v0.2S,v1.8B,v31.8B"},
        {InstructionSet::A32, 0xe2810004, outside, "ADD      r0,r1,#4", "ADD      r0,r1,#4"},
        {InstructionSet::T32, 0xe8bd8010, outside, "POP.W    {r4,pc}", "POP.W    {r4,pc}"},
        {InstructionSet::T32, 0x1840, outside, "ADDS     r0,r0,r1", "ADDS     r0,r0,r1"},
        {InstructionSet::T32, 0x1840, lastOfEqualBlock, "ADDEQ    r0,r0,r1", nullptr},
        {InstructionSet::Kestrix, 0xc200, outside, "HB       #0", "HB       #0"},
    };
    for (bool usesLibrary : {true, false}) {
        CoreFeatures features;
        features.architectureVersion = 84;
        features.hasDotProduct = true;
        features.usesVelinDisassembler = usesLibrary;
        InstructionPrinter printer(features);
        for (const auto &test : cases) {
            const char *expected = usesLibrary ? test.byLibrary : test.builtin;
            char text[100];
            if (!expected)
                continue;
            printer.print(test.instructionSet, 0x1000, test.opcode, test.itState, text, sizeof text);
            EXPECT_STREQ(text, expected);
        }
    }
}
