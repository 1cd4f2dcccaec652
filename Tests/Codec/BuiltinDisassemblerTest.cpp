// Tests the text of the disassembler that is built into the codec.

#include "Codec/BuiltinDisassembler.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace {

// A word and the exact text expected for it, blanks included. Operands start in column 10: a
// shorter mnemonic is padded, so that WFI ends in six blanks, and a longer one such as
// VCVTR.S32.F64 is followed by a single blank. Remarks come after a semicolon.
struct Line {
    std::uint32_t word; // 16-bit instructions lie in bits 31-16
    const char *text;
};

// The first halfword is the upper half of the word, so a 16-bit instruction such as 0x48010000 is
// passed as 0x4801, followed by 0. The number of bytes used, 2 or 4, comes back through "length"
// if the caller wants it.
std::string disassembleT32(BuiltinDisassembler &disassembler, std::uint32_t word, unsigned *length = nullptr)
{
    char text[200];
    const unsigned bytes = disassembler.disassembleT32(word >> 16, word, text, sizeof text);
    if (length)
        *length = bytes;
    return text;
}

} // namespace

// A new disassembler starts at address 0x8000. In the text, {pc} is the address of the instruction
// itself, while the processor's PC is 8 bytes ahead in A32. BEQ with 0x10 in its offset field
// therefore goes 0x10 * 4 + 8 = 0x48 bytes on, shown as {pc}+0x48 and as the target 0x8048.
TEST(BuiltinDisassembler, PrintsA32)
{
    // A constant of A32 is a byte rotated right by an even amount. 0x3f rotated by 2 is
    // 0xc000000f. 0xfc rotated by 2 is 0x3f, which needs no rotation, so the text keeps byte and
    // amount to name this very encoding. Likewise, 0x10 is shown with MOVW because the rotated
    // form could hold it, but 0x1234 with MOV because that form can't. A question mark flags words
    // with a doubtful meaning, such as SBFX of 16 bits from bit 20 on, which goes beyond bit 31.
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
        {0xef000000, "SVC      #0x0"},
        {0xe1600070, "SMC      #0 ; formerly SMI"},
        {0xf1080080, "CPSIE    i"},
        {0xeef1fa10, "VMRS     APSR_nzcv,FPSCR"},
        {0xeeb50a40, "VCMP.F32 s0,#0.0"},
        {0xeebd0b40, "VCVTR.S32.F64 s0,d0"},
        {0xeebd0bc0, "VCVT.S32.F64 s0,d0"},
        {0xeeb00a00, "VMOV.F32 s0,#2.00000000"},
        {0xeef30a10, "MRC      p10,#0x7,r0,c3,c0,#0 ; ?  "},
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
        {0xe7af1a50, "SBFX     r1,r0,#20,#16 ; ?  "},
        {0xec9f5e10, "LDC      p14,c5,[pc],{0x10}"},
        {0xec1f5e10, "DCI      0xec1f5e10 ; ? Undefined"},
        {0xee205f0e, "DCI      0xee205f0e ; ? Undefined"},
    };
    for (const Line &line : lines) {
        // Each line gets its own disassembler. A shared one would move its address on by 4 each
        // time and change the targets.
        BuiltinDisassembler disassembler;
        char text[200];
        EXPECT_EQ(disassembler.disassembleA32(line.word, text, sizeof text), 4u);
        EXPECT_STREQ(text, line.text);
    }
}

// In T32 the PC is 4 bytes ahead, so 0xe7fe, with an offset of -4, branches to itself. The suffix
// .W marks a 32-bit instruction where a 16-bit one would do: LDR.W with [r1,#4] has the narrow
// twin 0x6848, but LDR with [r1,#-4] has none and goes without the suffix.
TEST(BuiltinDisassembler, PrintsT32)
{
    // ADDS r0,#1 has two operands in the text, because three would stand for the encoding with a
    // 3-bit constant, which 0x1c48 uses. 9 doesn't fit into 3 bits, so ADDS r0,r0,#9 can't be
    // mistaken.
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
        {0xf3ce5a1d, "UBFX     r10,lr,#20,#30 ; ?  "},
        {0xfe275fd8, "DCI.W    0xfe275fd8 ; ? Undefined"},
    };
    for (const Line &line : lines) {
        // A new object also means that no IT block of an earlier line is still open.
        BuiltinDisassembler disassembler;
        EXPECT_EQ(disassembleT32(disassembler, line.word), line.text);
    }
}

// Lines of compiled programs, and instructions that compilers seldom use. Other disassemblers spell differently:
// - numbers (hexadecimal from 10 on), blanks and capitals, and targets, which are relative to the PC here;
// - an offset of zero, which is shown, and an amount of zero after an extended offset;
// - vector constants and inversions: MOV and MVN for MOVI, MVNI and NOT; SSHLL and USHLL by 0 for SXTL and UXTL;
// - undefined words, which are DCI.
TEST(BuiltinDisassembler, PrintsA64)
{
    // An alias stands for one encoding, and others with the same effect keep their real name.
    // 0x529fffe0 is MOV w0,#0xffff; 0x12bfffe0 makes the same value by inverting 0xffff0000, but
    // is shown as MOVN. A zero that is shifted by 16 stays MOVZ or MOVN, too. CINC and CSET
    // reverse the condition in the word: 0x9a8b956b holds 9, which is LS, and the text says HI.
    const Line lines[] = {
        {0xd5384240, "MRS      x0,CurrentEL"},
        {0xf100301f, "CMP      x0,#0xc"},
        {0x54000061, "B.NE     {pc}+0xc ; 0x9010"},
        {0xd51e115f, "MSR      CPTR_EL3,xzr"},
        {0xd2867fe1, "MOV      x1,#0x33ff"},
        {0xd5033fdf, "ISB      "},
        {0x58000281, "LDR      x1,{pc}+0x50 ; 0x9054"},
        {0x9100003f, "MOV      sp,x1"},
        {0xf800843f, "STR      xzr,[x1],#8"},
        {0x17fffffd, "B        {pc}-0xc ; 0x8ff8"},
        {0xd45e0000, "HLT      #0xf000"},
        {0x90000001, "ADRP     x1,{pc}-4 ; 0x9000"},
        {0x6d452fea, "LDP      d10,d11,[sp,#0x50]"},
        {0xa9bf7bfd, "STP      x29,x30,[sp,#-0x10]!"},
        {0x38606882, "LDRB     w2,[x4,x0]"},
        {0x39c00000, "LDRSB    w0,[x0,#0]"},
        {0xfc5f0280, "LDUR     d0,[x20,#-0x10]"},
        {0x72aa6d00, "MOVK     w0,#0x5368,LSL #16"},
        {0xf90033e0, "STR      x0,[sp,#0x60]"},
        {0x4a412001, "EOR      w1,w0,w1,LSR #8"},
        {0x9a8b956b, "CINC     x11,x11,HI"},
        {0x9a9f27ea, "CSET     x10,CC"},
        {0x9b291c84, "SMADDL   x4,w4,w9,x7"},
        {0x93407c00, "SXTW     x0,w0"},
        {0xb2410005, "ORR      x5,x0,#0x8000000000000000"},
        {0x1e71cc40, "FCSEL    d0,d2,d17,GT"},
        {0x9e780001, "FCVTZS   x1,d0"},
        {0x1e611000, "FMOV     d0,#3.00000000"},
        {0x0f000401, "MOV      v1.2S,#0x0"},
        {0xd65f03c0, "RET      "},
        {0xd503201f, "NOP      "},
        {0x000006a0, "DCI      0x000006a0 ; ? Undefined"},
        {0xb7180040, "TBNZ     x0,#35,{pc}+8 ; 0x900c"},
        {0xd2a00000, "MOVZ     x0,#0,LSL #16"},
        {0x529fffe0, "MOV      w0,#0xffff"},
        {0x12bfffe0, "MOVN     w0,#0xffff,LSL #16"},
        {0xd4000001, "SVC      #0x0"},
        {0x12a00000, "MOVN     w0,#0,LSL #16"},
        {0x92800000, "MOV      x0,#-1"},
        {0x8b214020, "ADD      x0,x1,w1,UXTW"},
        {0x330d0fe1, "BFC      w1,#19,#4"},
        {0xfa421820, "CCMP     x1,#2,#0,NE"},
        {0x8801fc42, "STLXR    w1,w2,[x2]"},
        {0xb8810820, "LDTRSW   x0,[x1,#0x10]"},
        {0xf862d820, "LDR      x0,[x1,w2,SXTW #3]"},
        {0xf9800420, "PRFM     PLDL1KEEP,[x1,#8]"},
        {0xd503209f, "SEV      "},
        {0xd50320df, "HINT     #6"},
        {0xd50339bf, "DMB      ISHLD"},
        {0xd50342df, "MSR      DAIFSet,#2"},
        {0xd50b7520, "IC       IVAU,x0"},
        {0xd508871f, "TLBI     VMALLE1"},
        {0xd5088705, "TLBI     VMALLE1 ; ? Non-standard Encoding"},
        {0xd508a71f, "SYS      #0,c10,c7,#0"},
        {0xd538f240, "MRS      x0,S3_0_C15_C2_2"},
        {0xd4000003, "SMC      #0 ; formerly SMI"},
        {0xf8408c21, "LDR      x1,[x1,#8]! ; ?  "},
        {0x4e23d441, "FADD     v1.4S,v2.4S,v3.4S"},
        {0x6e203420, "CMHI     v0.16B,v1.16B,v0.16B"},
        {0x4ea0c820, "FCMGT    v0.4S,v1.4S,#0"},
        {0x0ea02b26, "SADDLP   v6.1D,v25.2S"},
        {0x4e083c43, "MOV      x3,v2.D[0]"},
        {0x0e013c20, "UMOV     w0,v1.B[0]"},
        {0x4cdf2000, "LD1      {v0.16B-v3.16B},[x0],#0x40"},
        {0x4d40b000, "LD3      {v0.S-v2.S}[3],[x0]"},
        {0x0e022000, "TBL      v0.8B,{v0.16B,v1.16B},v2.8B"},
        {0x4f0c8420, "SHRN2    v0.16B,v1.8H,#4"},
        {0x4e617820, "FCVTL2   v0.2D,v1.4S"},
        {0x5f40fc20, "FCVTZS   d0,d1,#64"},
        {0x6f00e421, "MOV      v1.2D,#0x00000000000000ff"},
        {0x7e30d820, "FADDP    s0,v1.2S"},
    };
    for (const Line &line : lines) {
        BuiltinDisassembler disassembler;
        // This address is 4 bytes above the start of a page, which makes ADRP visible: it counts
        // from the page, so an offset of 0 gives 0x9000, shown as {pc}-4. Branches count from the
        // instruction itself, without the lead that the PC has in A32: three words on from 0x9004
        // is 0x9010.
        disassembler.setAddress(0x9004);
        char text[200];
        EXPECT_EQ(disassembler.disassembleA64(line.word, text, sizeof text), 4u);
        EXPECT_STREQ(text, line.text);
    }
}

// These words mean something else in the usual encoding, where 0x11421123 would be ADD
// w3,w9,#0x84,LSL #12. This encoding also has conditions on compares and loads, which follow the
// mnemonic after a dot, as in CMP.LE and LDR.EQ.
TEST(BuiltinDisassembler, PrintsTheFirstEncodingOfA64)
{
    const Line lines[] = {
        {0x11421123, "ADD      x1,x2,#0x123,LSL #8"},
        {0x3a72dfa3, "CMP.LE   x2,x3"},
        {0x524001ff, "MOVZ     x1,#0xff"},
        {0x12400100, "MOV      x1,#-1"},
        {0x52d12134, "MOVK     x1,#0x1234,LSL #16"},
        {0x17d3717c, "LSL      x1,x3,#3"},
        {0x1a03f105, "LSL      x1,x3,x5"},
        {0x0bc20183, "ADD      x1,x2,w3,UXTB #2"},
        {0x1a623183, "CSEL     x1,x2,x3,CC"},
        {0x0ab301c3, "ROR      x1,x3,#3"},
        {0x39621cff, "LDR      x1,[x2,#-8]"},
        {0x39621e08, "LDTR     x1,[x2,#8]"},
        {0x19e21008, "LDR.EQ   x1,[x2,#8]"},
        {0x39621103, "LDR      x1,[x2],x3"},
        {0x39621403, "LDR      x1,[x2,x3]"},
        {0x28c21f85, "STXR     w5,x1,[x2]"},
        {0x3d221b08, "LDR      d1,[x2],#8"},
        {0x1a4220ff, "INC      x0,x2,CS"},
        {0xee63fc9f, "DSB      SY"},
    };
    for (const Line &line : lines) {
        // The context chooses the encoding, as the call below is the same as for the usual A64.
        BuiltinDisassembler disassembler(Icodec::CodecContext(17, 24));
        char text[200];
        EXPECT_EQ(disassembler.disassembleA64(line.word, text, sizeof text), 4u);
        EXPECT_STREQ(text, line.text);
    }
}

TEST(BuiltinDisassembler, PrintsOtherCoprocessors)
{
    // Numbers of extensions, as addExtension() takes them.
    constexpr unsigned xscale = 9, wmmx2 = 11;
    // WMOV is WOR with the same source twice: 0xee012001 names wR1 in both fields, 0xee010002 has
    // wR1 and wR2. The offset of WLDRD counts words here, so a field of 3 with the subtracting
    // form gives -0xc.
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
        // Just one extension is added for each case, since the two share coprocessor words:
        // 0xee010002 is WOR with one and undefined with the other.
        architecture.addExtension(test.extension);
        BuiltinDisassembler disassembler(architecture);
        char text[200];
        disassembler.disassembleA32(test.line.word, text, sizeof text);
        EXPECT_STREQ(text, test.line.text);
    }
}

// ITE EQ covers the next two instructions, the first with EQ and the second with its opposite, NE.
// All words go through one disassembler, because it carries the open block from call to call.
TEST(BuiltinDisassembler, FollowsItBlocks)
{
    BuiltinDisassembler disassembler;
    unsigned length;
    EXPECT_EQ(disassembleT32(disassembler, 0xbf0c0000, &length), "ITE      EQ");
    EXPECT_EQ(length, 2u);
    // A new address doesn't end the block: the next line still gets its condition.
    disassembler.setAddress(0x1000);
    EXPECT_EQ(disassembleT32(disassembler, 0x20010000), "MOVEQ    r0,#1");
    EXPECT_EQ(disassembleT32(disassembler, 0xf04f0002, &length), "MOVNE.W  r0,#2");
    EXPECT_EQ(length, 4u);
    // The block is used up after two instructions. This encoding of MOV sets flags only outside a
    // block, so the S is back, which 0x2001 lacked above.
    EXPECT_EQ(disassembleT32(disassembler, 0x20030000), "MOVS     r0,#3");
}

// The caller can repeat a line that didn't fit: a cut line returns 0 and leaves the address where
// it was, and only a complete one moves it on.
TEST(BuiltinDisassembler, MovesOnUnlessTheLineIsCut)
{
    BuiltinDisassembler disassembler;
    // The full line has 22 characters. A buffer of 20 takes the first 19 and the final zero, so
    // the target ends after 0x8.
    char text[20];
    // This word branches to itself, as its offset of -8 cancels the lead of the PC. The target in
    // the text therefore tells the current address.
    EXPECT_EQ(disassembler.disassembleA32(0xeafffffe, text, sizeof text), 0u);
    EXPECT_STREQ(text, "B        {pc} ; 0x8");
    char all[100];
    // Still at 0x8000 after the cut line. This call succeeds and moves on to 0x8004, which the
    // next one shows.
    disassembler.disassembleA32(0xeafffffe, all, sizeof all);
    EXPECT_STREQ(all, "B        {pc} ; 0x8000");
    disassembler.disassembleA32(0xeafffffe, all, sizeof all);
    EXPECT_STREQ(all, "B        {pc} ; 0x8004");
    // Having no buffer at all counts as a cut line, too.
    EXPECT_EQ(disassembler.disassembleA32(0xeafffffe, nullptr, 0), 0u);
}

TEST(BuiltinDisassembler, AsksForNames)
{
    BuiltinDisassembler disassembler;
    // The last argument comes back as the context of each lookup; here it is the name itself. A
    // name replaces the whole target, the remark with the address included, and null leaves the
    // target as a number.
    disassembler.setSymbolLookup(
        [](Icodec::SymbolKind kind, std::int64_t, std::uint64_t target, unsigned, void *context) -> const char * {
            return kind == Icodec::SymbolKind::Branch && target == 0x8008 ? static_cast<const char *>(context) : nullptr;
        },
        const_cast<char *>("main"));
    char text[100];
    disassembler.disassembleA32(0xeb000000, text, sizeof text);
    EXPECT_STREQ(text, "BL       main");
    // The address has moved on by 4, so the same word now leads to 0x8004 + 8 = 0x800c, for which
    // the lookup returns null.
    disassembler.disassembleA32(0xeb000000, text, sizeof text);
    EXPECT_STREQ(text, "BL       {pc}+8 ; 0x800c");
}

// 0 is also the answer if the architecture lacks the instruction set. This one has neither A32 nor
// A64, but it has T32, where the NOP 0xbf00 takes its 2 bytes.
TEST(BuiltinDisassembler, LacksWhatTheArchitectureLacks)
{
    BuiltinDisassembler disassembler(Icodec::CodecContext(20, 0));
    char text[100];
    EXPECT_EQ(disassembler.disassembleA32(0xeb000000, text, sizeof text), 0u);
    EXPECT_EQ(disassembler.disassembleA64(0xd503201f, text, sizeof text), 0u);
    EXPECT_EQ(disassembler.disassembleT32(0xbf00, 0, text, sizeof text), 2u);
}

// Undefined words must give a line as well, and no line may need more than the buffer has, since a
// cut one would return 0. One disassembler takes all the words, so IT blocks that open by chance
// reach into later T32 words.
TEST(BuiltinDisassembler, PrintsAnyWord)
{
    BuiltinDisassembler disassembler;
    char text[200];
    for (std::uint32_t index = 0; index < 500'000; index++) {
        // The factor is odd, so different indices give different words modulo 2^32. They are
        // spread over the whole range and are the same in each run, which makes a failure
        // repeatable.
        const std::uint32_t word = index * 0x9e3779b1u;
        ASSERT_EQ(disassembler.disassembleA32(word, text, sizeof text), 4u) << std::hex << word;
        ASSERT_EQ(disassembler.disassembleA64(word, text, sizeof text), 4u) << std::hex << word;
        // Setting bits 27-25 moves the word into the group of floating-point and vector
        // instructions, which only one in eight of the plain words would reach.
        ASSERT_EQ(disassembler.disassembleA64(word | 0x0e000000, text, sizeof text), 4u) << std::hex << word;
        ASSERT_NE(disassembler.disassembleT32(word >> 16, word, text, sizeof text), 0u) << std::hex << word;
        // With these bits set, the halfword begins with 11101 or 11111, which marks a 32-bit
        // instruction.
        ASSERT_NE(disassembler.disassembleT32(word >> 16 | 0xe800, word, text, sizeof text), 0u) << std::hex << word;
    }
}
