// Tests the codec with A64: which record a word is decoded to, and which word a record is encoded to. Records are compared as text.

#include "Codec/Codec.h"
#include "Codec/RecordText.h"

#include <gtest/gtest.h>

using namespace Icodec;

namespace {

// In a word, 31 can mean the zero register or the stack pointer. Records keep them apart with
// numbers that a 5-bit field couldn't hold. Their text is hexadecimal, so rn=1f is the zero
// register, rn=20 the stack pointer and rn=21 the PC.
constexpr unsigned zero = 31, sp = 32, pc = 33;
// Qualifiers: the condition, whether flags are set, the width (only T32 has narrow instructions), and 32-bit operands
constexpr std::uint16_t always = 14, sets = 32, narrow = 128, words = 512;
// Types of elements, which lie in the operands from bit 16 on.
constexpr std::uint32_t F16 = 17 << 16, F32 = 18 << 16, F64 = 19 << 16;
// These are combined with the registers, from bit 5 on. Size and type together tell scalars from
// vectors: F64 with "doubled" adds single numbers in d registers (0x1e632841), F32 with "quad"
// adds four at a time (0x4e23d441).
constexpr unsigned half = 1 << 5, single = 2 << 5, doubled = 3 << 5, quad = 4 << 5; // sizes of vector registers

CodecContext latest()
{
    CodecContext context(32, 30);
    for (unsigned extension : {16, 17, 20}) // atomics, cryptography, dot product
        context.addExtension(extension);
    // decode() and encode() have no parameter for the instruction set, but go by the context, so
    // it has to be selected before.
    context.selectIsa(IsaMode::A64);
    return context;
}

// The text leaves out fields that are 0. An expected text without rd can therefore mean register 0
// as well as no register at all.
std::string decoded(CodecContext &context, std::uint32_t word)
{
    GenericInstruction record;
    decode(context, record, word);
    return describe(record);
}

} // namespace

// The last digit of the qualifiers is the condition, e for always. An instruction that sets flags
// adds 20, others 40, and 32-bit operands add 200: CMP of x registers has 12e, MOV to a w register
// 34e. In "flags", the first digit stands for the flags written and the second for those read.
// ADCS has f2, as it writes all four and reads the carry; CMP has f0 and CSET f.
TEST(Decode64, FillsRecords)
{
    // Most offsets of loads are a magnitude, with the direction in the operands: 8000 adds it,
    // 4000 applies it before the access, 2000 writes the base back. 0xf85f8020 loads from x1 - 8
    // and has 8 with 5000, and the pre-indexed 0xf8408c21 has f000. The status is 1 where
    // registers clash, as in LDR x1,[x1,#8]!, and 400 where a field lacks its prescribed value:
    // 0xd5088705 has 5 there, but the record says 1f.
    const struct { std::uint32_t word; const char *record; } cases[] = {
        {0x00000000, "undef <undefined> qualifiers=14e"},
        {0x8e000000, "undef <undefined> immediate=8e000000 qualifiers=14e"},
        {0x90800000, "adr adrh immediate=ffffffff00000000 qualifiers=14e"}, // the lowest page that can be reached
        {0xf10007ff, "compare_imm cmp rn=20 immediate=1 qualifiers=12e form=2 flags=f0"},
        {0x9100001f, "move_reg mov rd=20 qualifiers=14e"},
        {0x914003e0, "dp_imm add rn=20 operands=3 qualifiers=14e form=2"},
        {0x91800000, "undef <undefined> immediate=91800000 qualifiers=14e"},
        {0x9200f020, "dp_imm and rn=1 immediate=5555555555555555 qualifiers=14e"},
        {0x9200f820, "undef <undefined> immediate=9200f820 qualifiers=14e"},
        {0x3200f3ff, "dp_imm orr rd=20 rn=1f immediate=55555555 qualifiers=34e"},
        {0x3200f3e0, "move_imm mov immediate=55555555 qualifiers=34e"},
        {0xb2403fe0, "dp_imm orr rn=1f immediate=ffff qualifiers=14e"}, // not a MOV, since MOVZ can make this constant, too
        {0x12800000, "move_imm mov immediate=ffffffff qualifiers=34e form=9"},
        {0x53007c20, "shift_imm lsr rm=1 operands=302 qualifiers=34e"},
        {0xd37df020, "shift_imm lsl rm=1 immediate=3 operands=340 qualifiers=14e"},
        {0x13810c20, "shift_imm ror rm=1 immediate=3 operands=306 qualifiers=34e"},
        {0x5400000e, "branch_imm b qualifiers=150 flags=f"},
        {0x5400000f, "branch_imm b qualifiers=14f flags=f"},
        {0x17ffffff, "branch_imm b immediate=fffffffc qualifiers=14e"},
        {0xd65f03c0, "branch_reg ret rm=1e qualifiers=14e"},
        {0xd65f0bc0, "undef <undefined> immediate=d65f0bc0 qualifiers=14e"},
        {0xd503245f, "hint hint #0x22 qualifiers=14e"},
        {0xd5032445, "move_system_reg msr rt=5 immediate=32440 qualifiers=14e"},
        {0xd50041bf, "proc_state spsel immediate=1 qualifiers=14e"},
        {0xd508a720, "system_instruction sys immediate=a720 qualifiers=14e"},
        {0xd5088705, "tlb_maintenance vmalle1 rt=1f qualifiers=14e status=400"},
        {0xd53b4200, "mrs_spec mrs immediate=433420 qualifiers=14e flags=f"},
        {0xd51b4200, "msr_spec_reg msr immediate=433420 qualifiers=12e flags=f0"},
        {0xd538f240, "move_system_reg mrs immediate=18f240 qualifiers=14e"},
        {0x58ffffe0, "ldrstr_imm ldr rn=21 immediate=4 operands=5000 qualifiers=14e"},
        {0xf85f8020, "ldrstr_imm ldr rn=1 immediate=8 operands=5000 qualifiers=14e form=a"},
        {0xf85f8420, "ldrstr_imm ldr rn=1 immediate=8 operands=3000 qualifiers=14e"},
        {0xf8408c21, "ldrstr_imm ldr rn=1 rt=1 immediate=8 operands=f000 qualifiers=14e status=1"},
        {0xc8017c41, "ldrstrex strex rd=1 rn=2 rt=1 operands=d000 qualifiers=14e status=1"},
        {0xa9400020, "ldrstr_pair_imm ldp rn=1 operands=d000 qualifiers=14e status=1"},
        {0x0c408c00, "undef <undefined> immediate=c408c00 qualifiers=14e"}, // LD2 of single doublewords doesn't exist
        {0x4d603c00, "vldst_scalar vld4 immediate=f0004 operands=140000 qualifiers=14e"},
        {0x8b02fc20, "dp_reg add rn=1 rm=2 immediate=3f qualifiers=14e"},
        {0x0b028020, "undef <undefined> immediate=b028020 qualifiers=14e"},
        {0xeb02003f, "compare_reg cmp rn=1 rm=2 qualifiers=12e flags=f0"},
        {0xeb0203ff, "compare_reg cmp rn=1f rm=2 qualifiers=12e flags=f0"},
        {0xcb0203e0, "move_reg neg rm=2 qualifiers=14e"},
        {0x8b2143e0, "dp_reg add rn=20 rm=1 operands=e qualifiers=14e"},
        {0x8b2163e0, "dp_reg add rn=20 rm=1 qualifiers=14e"},
        {0xba020020, "dp_reg adc rn=1 rm=2 qualifiers=12e flags=f2"},
        {0x1a9f17e0, "conditional_set cset qualifiers=34e flags=f"},
        {0xfa43a82a, "conditional_compare_imm ccmp rn=1 immediate=3 operands=808a qualifiers=12e flags=ff"},
        {0x9b421420, "multiply smmul rn=1 rm=2 qualifiers=14e status=400"},
        {0x4ea11c20, "vmov_reg vmov rm=1 operands=140000 qualifiers=14e"},
        {0x5e30d820, "vexa_pairwise vaddp rn=1 operands=110000 qualifiers=14e"},
    };
    CodecContext context = latest();
    for (const auto &test : cases)
        EXPECT_EQ(decoded(context, test.word), test.record) << std::hex << test.word;
}

// The first encoding of A64 has other words for the same instructions. The codec uses it for variant 17 of ArchitectureVariants.inc.
TEST(Decode64, KnowsTheFirstEncoding)
{
    // Conditions occur on more instructions here: 0x3a72dfa3 is a compare with 12d, that is, under
    // LE. Shifts are moves with a shifted operand. The immediate is the amount, or with operands=1
    // the number of the register that has it: 0x17d3717c shifts x3 by 3, 0x1a03f105 shifts it by
    // x5. Constants are stored as the final value, so 0x123 with LSL #8 becomes 12300.
    const struct { std::uint32_t word; const char *record; } cases[] = {
        {0x11421123, "dp_imm add rd=1 rn=2 immediate=12300 operands=2 qualifiers=14e form=2"},
        {0x10123145, "adr adr rd=1 immediate=12345 qualifiers=14e"},
        {0x54ed41bb, "adr adr rd=1 immediate=fffffffffffedcbb qualifiers=14e"},
        {0x3a72dfa3, "compare_reg cmp rn=2 rm=3 qualifiers=12d"},
        {0x524001ff, "move_imm mov rd=1 immediate=ff qualifiers=14e form=3"},
        {0x522f2127, "move_imm mov rd=1 immediate=ff00ff00ff00ff00 qualifiers=14e"},
        {0x12400100, "move_imm mov rd=1 immediate=ffffffffffffffff qualifiers=14e form=3"},
        {0x52d12134, "move_imm movt rd=1 immediate=12340000 operands=1 qualifiers=14e"},
        {0x4b2f0103, "move_reg neg rd=1 rm=3 qualifiers=14e"},
        {0x31030f00, "move_reg mov rd=20 rm=3 qualifiers=14e"},
        {0x17d3717c, "move_reg mov rd=1 rm=3 immediate=3 qualifiers=14e"},
        {0x1a03f105, "move_reg mov rd=1 rm=3 immediate=5 operands=1 qualifiers=14e"},
        {0x4a6f0103, "undef <undefined> immediate=4a6f0103 qualifiers=14e"},
        {0x1a623183, "sel csel rd=1 rn=2 rm=3 operands=3 qualifiers=14e"},
        {0x1b024183, "multiply_accumulate mla rd=1 rn=2 rm=3 rt2=4 qualifiers=14e"},
        {0x93627107, "extended_bitfield bfi rd=1 rn=2 immediate=16100 operands=300 qualifiers=34e"},
        {0x0ab21143, "extract_element ext rd=1 rn=2 rm=3 immediate=5 operands=340 qualifiers=14e"},
        {0xf43faffe, "branch_imm b immediate=fffffffc qualifiers=140"},
        {0xf7ffefff, "branch_imm bl immediate=fffffffc qualifiers=14e"},
        {0x17f2bffe, "compare_branch cb rn=2 immediate=fffffffc qualifiers=14e"},
        {0x3382b800, "test_and_branch tbz rn=2 operands=3f00 qualifiers=14e"},
        {0xd4ff71ff, "adr adrh rd=1 immediate=fffffffffffff000 qualifiers=14e"},
        {0x1151a234, "trap hlt immediate=1235 qualifiers=14e"},
        {0xee64fc15, "hint sevl qualifiers=14e"},
        {0x6e641f12, "msr_spec_reg msr rn=1 immediate=433420 qualifiers=12e flags=f0"},
        {0xeed11f30, "mrs_sys mrs rd=11 immediate=436101 qualifiers=14e"},
        {0xee04fcb3, "proc_state spsel immediate=3 qualifiers=14e"},
        {0x39e21fff, "ldrstr_imm ldr rn=2 rt=1 immediate=7ff8 operands=d000 qualifiers=14e"},
        {0x39621cff, "ldrstr_imm ldr rn=2 rt=1 immediate=8 operands=5000 qualifiers=14e"},
        {0x39621e08, "ldrstr_imm ldr rn=2 rt=1 immediate=8 operands=d040 qualifiers=14e"},
        {0x19e21008, "ldrstr_imm ldr rn=2 rt=1 immediate=8 operands=d000 qualifiers=140"},
        {0x18401008, "ldrstr_imm ldr rn=21 rt=1 immediate=8 operands=d000 qualifiers=14e"},
        {0x39621103, "ldrstr_reg ldr rn=2 rm=3 rt=1 operands=b000 qualifiers=14e"},
        {0x09d21404, "ldrstr_pair_imm ldp rn=2 rt=1 rt2=4 immediate=10 operands=d000 qualifiers=14e"},
        {0x28c21f85, "ldrstrex strex rd=5 rn=2 rt=1 operands=d000 qualifiers=14e"},
        {0x3d221b08, "vldrstr vldr rd=20 rn=2 rt2=1 immediate=8 operands=17a000 qualifiers=14e"},
        {0xb812f403, "memory_hint_reg pld rn=2 rm=3 operands=c000 qualifiers=14e"},
        {0xb812f103, "memory_hint_reg pld rn=2 rm=3 operands=a000 qualifiers=14e status=1"},
        {0x520f8000, "eret eret qualifiers=12e"},
    };
    CodecContext context(17, 24);
    // Stops the test at once, since no case means anything without this instruction set.
    ASSERT_TRUE(context.selectIsa(IsaMode::A64));
    for (const auto &test : cases)
        EXPECT_EQ(decoded(context, test.word), test.record) << std::hex << test.word;

    // The way back for the same architecture. What the records have in common is filled in below:
    // a load, which is operation 1, with an offset of 8.
    const struct { Category category; std::uint32_t registers, operands, word; } records[] = {
        {Vldrstr, 3 << 5 | registers(0, 2, 0, 0, 1), 0xa000, 0x3d221b08}, // the size is that of the vector register
        {Vldrstr, 3 << 5 | registers(0, 2, 0, 0, 1), 0xb000, 0x3d221b08}, // another size in the operands is ignored
        {LoadStoreImm, registers(0, zero, 0, 1), 0xd000, 0x79ef1008},     // as a base, 31 means the stack pointer, like 32
    };
    for (const auto &[category, registers, operands, word] : records) {
        GenericInstruction record;
        record.category = category;
        record.operation = 1;
        record.registers = registers;
        record.immediate = 8;
        record.operands = operands;
        // The condition alone is enough for encode(). The further bits that decode() adds, as in
        // 14e, aren't needed.
        record.qualifiers = always;
        std::uint32_t found = 0;
        EXPECT_EQ(encode(context, record, found), 0u);
        EXPECT_EQ(found, word);
    }
}

// Checks both outcomes of encode(): a word, or a result that tells why there is none. Limits are
// tried on both sides. A pair of doublewords reaches 63 * 8 = 504, so 512 fails.
// Compare-and-branch reaches back by 0x100000, written as 0xfff00000, but a conditional branch
// can't go forward by as much, as its highest offset is 0xffffc. An offset of 2 fails because
// targets are whole words away.
TEST(Encode64, FindsWordsOrReasons)
{
    const struct {
        Category category;
        std::uint8_t operation;
        // In the order rd, rn, rm, rt, rt2. Whether 31 or 32 is accepted depends on what the field
        // means: ADD with a constant reads the stack pointer but refuses the zero register, while
        // ADDS may write to the zero register but not to the stack pointer. In the Vcvt case the
        // place of rn has a type, 19 as in F64, so the word converts s2 to d1.
        std::uint32_t registers;
        // The value itself, for which encode() finds the fields. 0x5000 becomes 5 shifted by 12,
        // but 0x1001 has bits in both halves and fails. For MOV, 0x12340000 suits MOVZ,
        // 0xffffffffffff1234 is the inverse of 0xedcb and suits MOVN, and 0x5555555555555555 is a
        // repeated pattern for ORR. Bitfields pack two numbers, the last bit from 13 on and the
        // first from 6 on: 11 << 13 | 4 << 6 takes bits 4 to 11.
        std::uint64_t immediate;
        // TestAndBranch has the number of the tested bit here, from bit 8 on. 40 << 8 gives
        // 0xb6400021, where bit 31 stands for the 32 in 40 and bits 23-19 have the remaining 8.
        std::uint32_t operands;
        // Here 0 isn't neutral, but the condition EQ. It turns BranchImm into the conditional
        // branch 0x54000040, and BranchReg, which has no conditional form, fails with it.
        std::uint16_t qualifiers;
        // 0 where the record can't be encoded.
        std::uint32_t word;
        // 0 is success. A result of 1 is only a warning, and the word is valid all the same: the
        // LseLd case with it loads into the zero register.
        Result result = 0;
        // Asks for a certain encoding where several would fit. An offset of 16 normally goes into
        // the scaled field, but form 10 demands the unscaled one, 0xf8410020. An offset of 12 gets
        // the unscaled one without asking, as it is no multiple of 8.
        std::uint8_t form = 0;
    } cases[] = {
        // Errors that any record can have
        {BranchReg, 3, registers(0, 0, 5), 0, 0, always, 0xd61f00a0},
        {BranchReg, 3, registers(0, 0, 5), 0, 0, always | narrow, 0, 0x30000005},
        {BranchReg, 3, registers(0, 0, 5), 0, 0, 0, 0, 0x30000003},
        {BranchReg, 3, registers(0, 0, 5), 0, 0, always | sets, 0, 0x30000002},
        {PushPop, 0, 0, 1, 0, always, 0, 0x30000000},
        {Undefined, 0, 0, 0x1234, 0, always, 0},
        // Branches
        {BranchImm, 0, 0, 8, 0, always, 0x14000002},
        {BranchImm, 1, 0, 0xfffffffc, 0, always, 0x97ffffff},
        {BranchImm, 0, 0, 8, 0, 0, 0x54000040},
        {BranchImm, 0, 0, 0x100000, 0, 0, 0, 0x40221515},
        {CompareBranch, 0, registers(0, 1), 0xfff00000, 0, always, 0xb4800001},
        {CompareBranch, 0, registers(0, 1), 2, 0, always, 0, 0x40221515},
        {TestAndBranch, 0, registers(0, 1), 4, 40 << 8, always, 0xb6400021},
        // Constants
        {CompareImm, 2, registers(0, 1), 0x5000, 0, always, 0xf140143f},
        {CompareImm, 0, registers(0, 1), 0, 0, always, 0, 0x30000000},
        {CompareImm, 0, registers(0, 1), 0xff, 0, always | words, 0x72001c3f},
        {DpImm, 4, registers(1, sp), 5, 0, always, 0x910017e1},
        {DpImm, 4, registers(1, zero), 5, 0, always, 0, 0x3000002b},
        {DpImm, 4, registers(sp, 1), 5, 0, always | sets, 0, 0x30000042},
        {DpImm, 4, registers(zero, 1), 5, 0, always | sets, 0xb100143f},
        {DpImm, 4, registers(1, 1), 0x1001, 0, always, 0, 0x4000000c},
        {MoveImm, 1, 0, 0x12340000, 0, always, 0xd2a24680},
        {MoveImm, 1, 0, 0xffffffffffff1234, 0, always, 0x929db960},
        {MoveImm, 1, 0, 0x5555555555555555, 0, always, 0xb200f3e0},
        {MoveImm, 1, 0, 0x100000000, 0, always | words, 0, 0x30000000},
        {ExtendedBitfield, 3, registers(0, 1), 11 << 13 | 4 << 6, 0x340, always, 0xd3442c20},
        {ExtendedBitfield, 0, registers(0, 1), 7 << 13, 0x340, always, 0x93401c20},
        {ShiftImm, 0, registers(0, 0, 1), 3, 0x340, always, 0xd37df020},
        {ShiftImm, 0, registers(0, 0, 1), 0, 0x340, always, 0xd340fc20},
        // Registers
        {MoveReg, 1, registers(5, 0, sp), 0, 0, always, 0x910003e5},
        {DpReg, 5, registers(0, 1, 2), 0, 2, always, 0, 0x30000007},
        {DpReg, 4, registers(sp, 1, 2), 3, 0, always, 0x8b226c3f},
        {CompareReg, 2, registers(0, 1, 2), 5, 14, always, 0, 0x30000000},
        {ConditionalSelect, 0, registers(zero, zero, zero), 0, 0, always, 0x9a9f03ff},
        {ConditionalSelect, 0, registers(sp, 0, 0), 0, 0, always, 0, 0x30000042},
        {Multiply, 13, registers(0, 1, 2), 0, 0, always | words, 0, 0x30000000},
        {CRC32, 6, registers(0, 1, 2), 0, 0, always | words, 0x1ac25820},
        // Loads and stores
        {LoadStoreImm, 1, registers(0, 1), 8, 0xd000, always, 0xf9400420},
        {LoadStoreImm, 1, registers(0, 1), 12, 0xd000, always, 0xf840c020},
        {LoadStoreImm, 1, registers(0, 1), 8, 0x5000, always, 0xf85f8020},
        {LoadStoreImm, 1, registers(0, 1), 16, 0xd000, always, 0xf8410020, 0, 10},
        {LoadStoreImm, 1, registers(0, 1), 0, 0xcc00, always, 0, 0x3000000f},
        {LoadStoreImm, 1, registers(0, pc, 0, 1), 0x40, 0xc800, always | words, 0x18000201},
        {LoadStoreImm, 1, registers(0, 2, 0, 1), 8, 0xc060, always, 0x38808841},
        {LoadStoreReg, 1, registers(0, 1, 2), 2, 0xd000, always, 0, 0x41010303},
        {LoadStorePairImm, 1, registers(0, 1, 0, 2, 3), 504, 0xd000, always, 0xa95f8c22},
        {LoadStorePairImm, 1, registers(0, 1, 0, 2, 3), 512, 0xd000, always, 0, 0x40320a0a},
        {LoadPSImm, 0, registers(0, 2, 0, 1), 8, 0xc000, always, 0xf8201441},
        {LoadPSImm, 0, registers(0, 2, 0, 1), 0xfffffff8, 0xc000, always, 0xf87ff441},
        {LoadPSImm, 0, registers(0, 2, 0, 1), 4096, 0xc000, always, 0, 0x40320a0a},
        {LseLd, 0, registers(0, sp, 0, 2), 1, 0x10e0, always, 0xf8e103e2},
        {LseLd, 0, registers(0, sp, 0, zero), 1, 0x10e0, always, 0xf8e103ff, 1},
        {LseLd, 0, registers(0, sp, 0, 2), 1, 0x10e0, always | words, 0, 0x3000000f},
        // System registers
        {MrsSys, 0, registers(1), 0x430100, 0, always, 0xd5381001},
        {MsrSysReg, 0, registers(0, 1), 0x40430000, 0, always, 0, 0x30000053}, // MIDR_EL1
        {MrsSys, 0, registers(1), 0x4306ff, 0, always, 0, 0x30000048},
        {MsrSpecReg, 0, registers(0, 1), 0x433420, 0, always | sets, 0xd51b4201},
        // Floating point and vectors
        {ExtDp3, 6, registers(0, 2, 3, 0, 1) | doubled, 0, F64, always, 0x1e632841},
        {ExtDp3, 6, registers(0, 2, 3, 0, 1) | quad, 0, F32, always, 0x4e23d441},
        {FpConditionalCompareReg, 1, registers(0, 2, 3) | single, 0, F32 | 0x8081, always, 0x1e23145a},
        {Vcvt, 0, registers(0, 19, 2, 0, 1) | single, 0, F32, always, 0x1e22c041},
        {Vldrstr, 1, registers(0, pc) | quad, 0x1000, 22 << 16 | 0xc000, always, 0x9c008000},
        {VmovScalar1Core, 1, registers(0, 0, 0, 3) | quad, 2 << 24 | 1 << 16, 23 << 16, always, 0x9eae0043},
        {VmovScalar1Core, 1, registers(0, 0, 0, 3) | quad, 2 << 24, 11 << 16, always, 0x4e083c43},
        {VmovElementToScalar, 0, single, 4 << 16, 22 << 16, always, 0, 0x30000000},
        {VmovImm, 0, half, 0x70, F16, always, 0x1eee1000},
    };
    CodecContext context = latest();
    for (const auto &test : cases) {
        GenericInstruction record = recordOf(test);
        // Made before encode() runs, so that a message shows the record as it went in.
        const std::string text = describe(record);
        // No case expects this word, so the test notices if encode() leaves it alone. On failure,
        // too, it has to be overwritten, with 0.
        std::uint32_t word = 0xffffffff;
        const Result result = encode(context, record, word);
        EXPECT_EQ(result, test.result) << resultName(result) << " for " << text;
        EXPECT_EQ(word, test.word) << std::hex << word << " for " << text;
    }
}
