// Tests the text that debuggers and trace tools get for a core's instructions. It comes from the disassembler library or from the built-in
// disassembler, as a feature of the core says.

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
        features.architectureVersion = ArchitectureVersion::V8;
        features.usesVelinDisassembler = usesLibrary;
        InstructionPrinter printer(features);
        for (const auto &test : cases) {
            char text[100];
            printer.print(InstructionSet::T32, 0x1000, test.opcode, 0, text, sizeof text);
            EXPECT_TRUE(std::string(text).starts_with(test.start)) << text << " in place of " << test.start;
        }
    }
}

TEST(InstructionPrinter, KnowsExtensions)
{
    const struct {
        InstructionSet instructionSet;
        bool isOfMProfile;
        std::uint32_t opcode;
        const char *text;
    } cases[] = {
        {InstructionSet::A64, false, 0xd9e00041, "LDGM     x1,[x2]"},
        {InstructionSet::A64, false, 0xd9200041, "STZGM    x1,[x2]"},
        {InstructionSet::A64, false, 0xf83fd020, "LD64B    x0,[x1]"},
        {InstructionSet::A64, false, 0xf822a020, "ST64BV0  x2,x0,[x1]"},
        {InstructionSet::A64, false, 0x19010440, "CPYFP    [x0]!,[x1]!,x2!"},
        {InstructionSet::A64, false, 0x1d8134c0, "CPYET    [x0]!,[x1]!,x6!"},
        {InstructionSet::A64, false, 0x1dc19440, "SETGET   [x0]!,x2!,x1"},
        {InstructionSet::A64, false, 0xd5233061, "TSTART   x1"},
        {InstructionSet::A64, false, 0xd503307f, "TCOMMIT"},
        {InstructionSet::A64, false, 0xd4600020, "TCANCEL  #1"},
        {InstructionSet::A64, false, 0x9ad112df, "IRG      sp,x22,x17"},
        {InstructionSet::A64, false, 0xce031041, "EOR3     v1.16B,v2.16B,v3.16B,v4.16B"},
        {InstructionSet::A64, false, 0xce638041, "SHA512H  q1,q2,v3.2D"},
        {InstructionSet::A64, false, 0xcec08441, "SM4E     v1.4S,v2.4S"},
        {InstructionSet::T32, false, 0xfc66589f, "VFMAL.F16 d21,s13,s30"},
        {InstructionSet::T32, false, 0xfc220c44, "VSMMLA.S8 q0,q1,q2"},
        {InstructionSet::A32, false, 0xfc020c44, "VMMLA.BF16 q0,q1,q2"},
        {InstructionSet::T32, true, 0xeeed0a10, "VMSR     P0,r0"},
        {InstructionSet::T32, true, 0xfb60f102, "PACG     r1,r0,r2"},
        {InstructionSet::T32, true, 0xfb501f02, "AUTG     r1,r0,r2"},
        {InstructionSet::T32, true, 0xf3af800d, "PACBTI   r12,lr,sp"},
    };
    for (const auto &[instructionSet, isOfMProfile, opcode, expected] : cases) {
        CoreFeatures features;
        features.profile = isOfMProfile ? CoreFeatures::MProfile : features.profile;
        features.architectureVersion = isOfMProfile ? ArchitectureVersion::V8_1 : ArchitectureVersion::V8_4;
        features.usesVelinDisassembler = true;
        InstructionPrinter printer(features);
        char text[100];
        printer.print(instructionSet, 0x1000, opcode, 0, text, sizeof text);
        EXPECT_STREQ(text, expected);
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
        features.architectureVersion = ArchitectureVersion::V8_4;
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

// The M profile lacks these instructions, for example CPS with a mode and exclusive accesses to two registers.
TEST(InstructionPrinter, ShowsInstructionsOfOtherProfilesAsUndefined)
{
    CoreFeatures features;
    features.profile = CoreFeatures::MProfile;
    features.architectureVersion = ArchitectureVersion::V8;
    InstructionPrinter printer(features);
    for (const std::uint32_t opcode : {0xf3af8640u, 0xf3af8100u, 0xe8d8237fu, 0xe8c42371u, 0xe8d823ffu}) {
        char text[100];
        printer.print(InstructionSet::T32, 0x1000, opcode, 0, text, sizeof text);
        EXPECT_TRUE(std::string(text).starts_with("DCI")) << text;
    }
}

// A plug-in that defines instructions can come when tools have listened for a while.
TEST(InstructionPrinter, PrintsAnInstructionAnewWhenAPluginDefinesIt)
{
    CoreFeatures features;
    features.profile = CoreFeatures::MProfile;
    features.architectureVersion = ArchitectureVersion::V8;
    InstructionPrinter printer(features);
    for (const bool isDefined : {false, true, false}) {
        char text[100];
        printer.setCustomCoprocessors(isDefined << 2);
        printer.print(InstructionSet::T32, 0x1000, 0xee000205, 0, text, sizeof text);
        EXPECT_EQ(std::string(text).starts_with("CX1 "), isDefined) << text;
    }
}
