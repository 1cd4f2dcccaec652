#include "Codec/BuiltinDisassembler.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace {

struct Line {
    std::uint32_t word; // 16-bit instructions lie in bits 31-16
    const char *text;
};

std::string disassembleKesto(BuiltinDisassembler &disassembler, std::uint32_t word, unsigned *length = nullptr)
{
    char text[200];
    const unsigned bytes = disassembler.disassembleKesto(word >> 16, word, text, sizeof text);
    if (length)
        *length = bytes;
    return text;
}

} // namespace

TEST(BuiltinDisassembler, PrintsA32)
{
    const Line lines[] = {
        {0xe0810182, "ADD      r0,r1,r2,LSL #3"},
        {0xe0810002, "ADD      r0,r1,r2"},
        {0xe3a0013f, "MOV      r0,#0xc000000f"},
        {0xe3a001fc, "MOV      r0,#0xfc, 2 ; #0x3f"},
        {0xe3a00001, "MOV      r0,#1"},
        {0xe1b00001, "MOVS     r0,r1"},
        {0xe10f0000, "MRS      r0,APSR ; formerly CPSR"},
        {0xe129f000, "MSR      CPSR_cf,r0"},
        {0xe128f000, "MSR      APSR_nzcvq,r0 ; formerly CPSR_f"},
        {0xe8bd8010, "POP      {r4,pc}"},
        {0xe8a00003, "STM      r0!,{r0,r1}"},
        {0xe90b0003, "STMDB    r11,{r0,r1}"},
        {0xe59f0010, "LDR      r0,{pc}+0x18 ; 0x8018"},
        {0xe28f0010, "ADR      r0,{pc}+0x18 ; 0x8018"},
        {0x0a000010, "BEQ      {pc}+0x48 ; 0x8048"},
        {0xfa000000, "BLX      {pc}+8 ; 0x8008"},
        {0xee110f10, "MRC      p15,#0x0,r0,c1,c0,#0"},
        {0xe7f000f0, "DCI      0xe7f000f0 ; ? Undefined"},
        {0xe320f003, "WFI      "},
        {0xe320f0f5, "DBG      #5"},
        {0xe1e022dc, "LDRD     r2,r3,[r0,#0x2c]!"},
        {0xe1c020d0, "LDRD     r2,r3,[r0,#0]"},
        {0xe1911c9f, "LDA      r1,[r1]"},
        {0xe1a00b32, "LSR      r0,r2,r11"},
        {0xe6ef0070, "UXTB     r0,r0"},
        {0xe3000010, "MOVW     r0,#0x10"},
        {0xe3011234, "MOV      r1,#0x1234"},
        {0xe3411234, "MOVT     r1,#0x1234"},
        {0xf57ff05f, "DMB      "},
        {0xf5d1f004, "PLD      [r1,#4]"},
        {0xe1600070, "SMC      #0 ; formerly SMI"},
        {0xf1080080, "CPSIE    i"},
        {0xeef1fa10, "VMRS     APSR_nzcv,FPSCR"},
        {0xeeb50a40, "VCMP.F32 s0,#0.0"},
        {0xeebd0b40, "VCVTR.S32.F64 s0,d0"},
        {0xeebd0bc0, "VCVT.S32.F64 s0,d0"},
        {0xeeb00a00, "VMOV.F32 s0,#2.000000"},
        {0xed9f0a04, "VLDR     s0,{pc}+0x18 ; 0x8018"},
        {0xed2d8b10, "VPUSH    {d8-d15}"},
        {0xecbd8b10, "VPOP     {d8-d15}"},
        {0xec900b05, "FLDMIAX  r0,{d0-d1}"},
        {0xf2200152, "VORR     q0,q0,q1"},
        {0xf2210152, "DCI      0xf2210152 ; ? Undefined"},
        {0xf420078d, "VLD1.32  {d0},[r0]!"},
        {0xf4200182, "VLD4.32  {d0,d2,d4,d6},[r0],r2"},
        {0xf3b00800, "VTBL.8   d0,{d0},d0"},
        {0xf3b10840, "VTBX.8   d0,{d1},d0"},
        {0xf2810050, "VMOV.I32 q0,#0x10"},
        {0xf2c00450, "VMOV.I32 q8,#0 ; ?  "},
        {0xfc800800, "DCI      0xfc800800 ; ? Undefined"},
        {0xfe800a00, "VMAXNM.F32 s0,s0,s0"},
        {0xeeb84a60, "VCVT.F32.U32 s8,s1"},
        {0xe1000090, "DCI      0xe1000090 ; ? Undefined"},
        {0x01200070, "BKPTEQ   #0 ; ?  "},
        {0xee700e1f, "MRC      p14,#0x3,r0,c0,c15,#0"},
    };
    for (const Line &line : lines) {
        BuiltinDisassembler disassembler;
        char text[200];
        EXPECT_EQ(disassembler.disassembleQor(line.word, text, sizeof text), 4u);
        EXPECT_STREQ(text, line.text);
    }
}

TEST(BuiltinDisassembler, PrintsT32)
{
    const Line lines[] = {
        {0xf0410001, "ORR      r0,r1,#1"},
        {0xf8df0004, "LDR.W    r0,{pc}+8 ; 0x8008"},
        {0x48010000, "LDR      r0,{pc}+8 ; 0x8008"},
        {0xe7fe0000, "B        {pc} ; 0x8000"},
        {0xf000b800, "B.W      {pc}+4 ; 0x8004"},
        {0xf7fffffe, "BL       {pc} ; 0x8000"},
        {0xb1000000, "CBZ      r0,{pc}+4 ; 0x8004"},
        {0x44080000, "ADD      r0,r0,r1"},
        {0x40080000, "ANDS     r0,r0,r1"},
        {0x1c480000, "ADDS     r0,r1,#1"},
        {0x30010000, "ADDS     r0,#1"},
        {0x30090000, "ADDS     r0,r0,#9"},
        {0xf2001001, "ADD      r0,r0,#0x101"},
        {0xbf000000, "NOP      "},
        {0xf3af8000, "NOP.W    "},
        {0xe8bd8010, "POP.W    {r4,pc}"},
        {0xbd100000, "POP      {r4,pc}"},
        {0xde000000, "DCI      0xde00 ; ? Undefined"},
        {0xf7f0a0f0, "DCI.W    0xf7f0a0f0 ; ? Undefined"},
        {0xba400000, "REV16    r0,r0"},
        {0xeb010002, "ADD      r0,r1,r2"},
        {0xeb010082, "ADD      r0,r1,r2,LSL #2"},
        {0xe8d1f002, "TBB      [r1,r2]"},
        {0xf3ef8000, "MRS      r0,APSR ; formerly CPSR"},
        {0xf3de8f04, "SUBS     pc,lr,#4"},
        {0xf8d10004, "LDR.W    r0,[r1,#4]"},
        {0xf8510c04, "LDR      r0,[r1,#-4]"},
        {0x68480000, "LDR      r0,[r1,#4]"},
        {0x46c00000, "MOV      r8,r8"},
        {0xefc00850, "VMOV.I16 q8,#0"},
        {0xff000d10, "VMUL.F32 d0,d0,d0"},
    };
    for (const Line &line : lines) {
        BuiltinDisassembler disassembler;
        EXPECT_EQ(disassembleKesto(disassembler, line.word), line.text);
    }
}

TEST(BuiltinDisassembler, PrintsOtherCoprocessors)
{
    constexpr unsigned xscale = 9, wmmx2 = 11;
    const struct { unsigned extension; Line line; } cases[] = {
        {xscale, {0xec410000, "MAR      acc0,r0,r1"}},
        {xscale, {0xec510000, "MRA      r0,r1,acc0"}},
        {xscale, {0xee2c1032, "MIABB    acc1,r2,r1 ; ?  "}},
        {xscale, {0xee010002, "DCI      0xee010002 ; ? Undefined"}},
        {wmmx2, {0xee012001, "WMOV     wR2,wR1"}},
        {wmmx2, {0xee010002, "WOR      wR0,wR1,wR2"}},
        {wmmx2, {0xee400148, "WSRAHG   wR0,wR0,wCGR0"}},
        {wmmx2, {0xfe410040, "WSRAH    wR0,wR1,#0x20"}},
        {wmmx2, {0xee0101e2, "WSHUFH   wR0,wR1,#0x2"}},
        {wmmx2, {0xee101078, "TEXTRMSB r1,wR0,#0"}},
        {wmmx2, {0xed512103, "WLDRD    wR2,[r1,#-0xc]"}},
        {wmmx2, {0xfdd12102, "WLDRD    wR2,[r1,r2]"}},
    };
    for (const auto &test : cases) {
        Icodec::CodecContext architecture(8, 1);
        architecture.addExtension(test.extension);
        BuiltinDisassembler disassembler(architecture);
        char text[200];
        disassembler.disassembleQor(test.line.word, text, sizeof text);
        EXPECT_STREQ(text, test.line.text);
    }
}

TEST(BuiltinDisassembler, FollowsItBlocks)
{
    BuiltinDisassembler disassembler;
    unsigned length;
    EXPECT_EQ(disassembleKesto(disassembler, 0xbf0c0000, &length), "ITE      EQ");
    EXPECT_EQ(length, 2u);
    disassembler.setAddress(0x1000);
    EXPECT_EQ(disassembleKesto(disassembler, 0x20010000), "MOVEQ    r0,#1");
    EXPECT_EQ(disassembleKesto(disassembler, 0xf04f0002, &length), "MOVNE.W  r0,#2");
    EXPECT_EQ(length, 4u);
    EXPECT_EQ(disassembleKesto(disassembler, 0x20030000), "MOVS     r0,#3");
}

TEST(BuiltinDisassembler, MovesOnUnlessTheLineIsCut)
{
    BuiltinDisassembler disassembler;
    char text[20];
    EXPECT_EQ(disassembler.disassembleQor(0xeafffffe, text, sizeof text), 0u);
    EXPECT_STREQ(text, "B        {pc} ; 0x8");
    char all[100];
    disassembler.disassembleQor(0xeafffffe, all, sizeof all);
    EXPECT_STREQ(all, "B        {pc} ; 0x8000");
    disassembler.disassembleQor(0xeafffffe, all, sizeof all);
    EXPECT_STREQ(all, "B        {pc} ; 0x8004");
    EXPECT_EQ(disassembler.disassembleQor(0xeafffffe, nullptr, 0), 0u);
}

TEST(BuiltinDisassembler, AsksForNames)
{
    BuiltinDisassembler disassembler;
    disassembler.setSymbolLookup(
        [](Icodec::SymbolKind kind, std::int64_t, std::uint64_t target, unsigned, void *context) -> const char * {
            return kind == Icodec::SymbolKind::Branch && target == 0x8008 ? static_cast<const char *>(context) : nullptr;
        },
        const_cast<char *>("main"));
    char text[100];
    disassembler.disassembleQor(0xeb000000, text, sizeof text);
    EXPECT_STREQ(text, "BL       main");
    disassembler.disassembleQor(0xeb000000, text, sizeof text);
    EXPECT_STREQ(text, "BL       {pc}+8 ; 0x800c");
}

TEST(BuiltinDisassembler, LacksWhatTheArchitectureLacks)
{
    BuiltinDisassembler disassembler(Icodec::CodecContext(20, 0));
    char text[100];
    EXPECT_EQ(disassembler.disassembleQor(0xeb000000, text, sizeof text), 0u);
    EXPECT_EQ(disassembler.disassembleKesto(0xbf00, 0, text, sizeof text), 2u);
}

TEST(BuiltinDisassembler, PrintsAnyWord)
{
    BuiltinDisassembler disassembler;
    char text[200];
    for (std::uint32_t index = 0; index < 500'000; index++) {
        const std::uint32_t word = index * 0x9e3779b1u;
        ASSERT_EQ(disassembler.disassembleQor(word, text, sizeof text), 4u) << std::hex << word;
        ASSERT_NE(disassembler.disassembleKesto(word >> 16, word, text, sizeof text), 0u) << std::hex << word;
        ASSERT_NE(disassembler.disassembleKesto(word >> 16 | 0xe800, word, text, sizeof text), 0u) << std::hex << word;
    }
}
