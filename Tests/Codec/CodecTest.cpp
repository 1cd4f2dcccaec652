// Tests the codec with A32 and T32: which record a word is decoded to, and which word a record is encoded to.

#include "Codec/Codec.h"
#include "Codec/RecordText.h"

#include <gtest/gtest.h>

using namespace Icodec;

namespace {

constexpr IsaMode A = IsaMode::A32, T = IsaMode::T32;
constexpr std::uint16_t always = 14, sets = 32, keeps = 64, narrow = 128, wide = 256;

} // namespace

TEST(Decode, FillsRecords)
{
    const struct { IsaMode isa; std::uint32_t word; const char *record; } cases[] = {
        {A, 0xeafffffe, "branch_imm b immediate=fffffff8 qualifiers=14e"},
        {A, 0xeb000000, "branch_imm bl qualifiers=14e"},
        {A, 0xe30fffff, "move_imm mov rd=f immediate=ffff qualifiers=14e status=1 form=3"},
        {A, 0xe340d000, "move_imm movt rd=d qualifiers=14e status=40"},
        {A, 0xef123456, "trap svc immediate=123456 qualifiers=14e"},
        {A, 0xe1a00000, "move_reg mov qualifiers=14e"},
        {A, 0xe1b0f00e, "move_reg mov rd=f rm=e qualifiers=12e status=c flags=f0"},
        {A, 0xe1a00060, "move_reg mov immediate=1 operands=8 qualifiers=14e flags=2"},
        {A, 0xe1a00020, "move_reg mov immediate=20 operands=2 qualifiers=14e"},
        {A, 0xe2800101, "dp_imm add immediate=40000000 operands=1 qualifiers=14e form=1"},
        {A, 0xe35d0000, "compare_imm cmp rn=d qualifiers=12e form=1 flags=f0"},
        {A, 0xe31d0000, "compare_imm tst rn=d qualifiers=12e status=40 form=1 flags=c0"},
        {A, 0xe28dd008, "dp_imm add rd=d rn=d immediate=8 qualifiers=14e form=1"},
        {A, 0xe280d008, "dp_imm add rd=d immediate=8 qualifiers=14e status=40 form=1"},
        {A, 0xe08f0001, "dp_reg add rn=f rm=1 qualifiers=14e"},
        {A, 0xe08ff00f, "dp_reg add rd=f rn=f rm=f qualifiers=14e status=44"},
        {A, 0xe12fff1e, "branch_reg bx rm=e qualifiers=14e status=4"},
        {A, 0xe12fff1d, "branch_reg bx rm=d qualifiers=14e status=44"},
        {A, 0xe12fff3f, "branch_reg blx rm=f qualifiers=14e status=5"},
        {A, 0xe10f0000, "mrs mrs qualifiers=14e flags=f"},
        {A, 0xe14f0000, "mrs mrs operands=8000 qualifiers=14e"},
        {A, 0xe129f000, "msr_reg msr operands=900 qualifiers=12e status=8 flags=f0"},
        {A, 0xe320f000, "hint nop qualifiers=14e"},
        {A, 0x0320f010, "hint esb qualifiers=140 status=1"},
        {A, 0xe1600070, "trap smc qualifiers=14e"},
        {A, 0x01200070, "trap bkpt qualifiers=140 status=1"},
        {A, 0xe0000290, "multiply mul rm=2 qualifiers=14e"},
        {A, 0xe0100291, "multiply mul rn=1 rm=2 qualifiers=12e flags=c0"},
        {A, 0xe1600250, "saturate_addsub qdsub qualifiers=14e status=1"},
        {A, 0xe92d4010, "ldmstm stm rn=d immediate=4010 operands=9 qualifiers=14e"},
        {A, 0xe8bd8010, "ldmstm ldm rn=d immediate=8010 operands=5 qualifiers=14e status=4"},
        {A, 0xe8a10003, "ldmstm stm rn=1 immediate=3 operands=5 qualifiers=14e status=101"},
        {A, 0xe8a00003, "ldmstm stm immediate=3 operands=5 qualifiers=14e status=40"},
        {A, 0xe8900000, "ldmstm ldm operands=4 qualifiers=14e status=1"},
        {A, 0xe52d0004, "ldrstr_imm str rn=d immediate=4 operands=6800 qualifiers=14e"},
        {A, 0xe5b00004, "ldrstr_imm ldr immediate=4 operands=e800 qualifiers=14e status=1"},
        {A, 0xe1c020d0, "ldrstr_imm ldr rt=2 rt2=3 operands=cc00 qualifiers=14e"},
        {A, 0xe1900f9f, "ldrstrex ldrex operands=c800 qualifiers=14e"},
        {A, 0xe1800f91, "ldrstrex strex rt=1 operands=c800 qualifiers=14e status=1"},
        {A, 0xe7f000f0, "undef <undefined> immediate=e7f000f0 qualifiers=14e"},
        {A, 0xe6bf0f30, "reverse rev qualifiers=14e"},
        {A, 0xe6a70011, "saturate_move ssat rn=1 operands=2000 qualifiers=14e"},
        {A, 0xe710f211, "divide sdiv rn=1 rm=2 qualifiers=14e"},
        {A, 0xe7cb021f, "bitfield bfc immediate=16100 qualifiers=14e"},
        {A, 0xf57ff04f, "barrier dsb immediate=f qualifiers=14e"},
        {A, 0xf57ff01f, "clrex clrex immediate=f qualifiers=14e"},
        {A, 0xf1010000, "proc_state setend qualifiers=14e status=40"},
        {A, 0xf1020013, "proc_state cps operands=9300 qualifiers=14e status=8"},
        {A, 0xfa000000, "branch_imm blx qualifiers=14e status=4"},
        {A, 0xfbffffff, "branch_imm blx immediate=fffffffe qualifiers=14e status=4"},
        {A, 0xf8900a00, "rfe rfe operands=4 qualifiers=12e status=c flags=f0"},
        {A, 0xf5d0f000, "memory_hint_imm pld operands=c000 qualifiers=14e"},
        {A, 0xf51ff000, "memory_hint_imm pld rn=f operands=4000 qualifiers=14e status=1"},
        {A, 0xee100f10, "copro_move1reg mrc operands=f00 qualifiers=14e"},
        {A, 0xee1fff10, "copro_move1reg mrc rt=f immediate=f0000 operands=f00 qualifiers=12e flags=f0"},
        {A, 0xee300a01, "ext_dp3 vadd rm=2 operands=120000 qualifiers=14e"},
        {A, 0xeeb00a40, "vmov_reg vmov operands=120000 qualifiers=14e"},
        {A, 0xeeb50a40, "vcmp_imm0 vcmp operands=120000 qualifiers=14e"},
        {A, 0xeeb70ac0, "vcvt vcvt rn=13 operands=120000 qualifiers=14e"},
        {A, 0xeeb00a00, "vmov_imm vmov operands=120001 qualifiers=14e"},
        {A, 0xed900a01, "vldrstr vldr immediate=4 operands=16c000 qualifiers=14e"},
        {A, 0xed8f0a00, "vldrstr vstr rn=f operands=16c000 qualifiers=14e status=40"},
        {A, 0xecbd0b04, "vldmstm vldm rd=20 rn=d immediate=2 operands=5 qualifiers=14e"},
        {A, 0xecbd0b05, "vldmstm fldmx rd=20 rn=d immediate=2 operands=5 qualifiers=14e status=40"},
        {A, 0xee100a10, "vmov_single_1core vmov operands=120000 qualifiers=14e"},
        {A, 0xeef1fa10, "vmrs vmrs rm=1 rt=f qualifiers=12e flags=f0"},
        {A, 0xfe800a00, "vexa_3reg_same vmaxnm operands=120000 qualifiers=14e"},
        {T, 0xf04f0000, "move_imm mov qualifiers=14e"},
        {T, 0xf05f0000, "move_imm mov qualifiers=12e flags=c0"},
        {T, 0xf04f1000, "move_imm mov qualifiers=14e status=1"},
        {T, 0xf1bd0f00, "compare_imm cmp rn=d qualifiers=12e flags=f0"},
        {T, 0xf01d0f00, "compare_imm tst rn=d qualifiers=12e status=40 flags=c0"},
        {T, 0xf85f0004, "ldrstr_imm ldr rn=f immediate=4 operands=4800 qualifiers=14e status=20"},
        {T, 0xf8dff000, "ldrstr_imm ldr rn=f rt=f operands=c800 qualifiers=14e status=24"},
        {T, 0xf9500000, "undef <undefined> immediate=f9500000 qualifiers=14e"},
        {T, 0xea4f0030, "move_reg mov immediate=1 operands=8 qualifiers=14e flags=2"},
        {T, 0xea5f1010, "move_reg mov immediate=4 operands=2 qualifiers=12e flags=e0"},
        {T, 0xebbd0f0d, "compare_reg cmp rn=d rm=d qualifiers=12e status=40 flags=f0"},
        {T, 0xfb00f000, "multiply mul qualifiers=14e"},
        {T, 0xfb000000, "multiply_accumulate mla qualifiers=14e"},
        {T, 0xe8bd8010, "ldmstm ldm rn=d immediate=8010 operands=5 qualifiers=14e status=4"},
        {T, 0xe97fe97f, "ldrstr_imm ldr rn=f rt=e rt2=9 immediate=1fc operands=4c00 qualifiers=14e status=21"},
        {T, 0xe8dff000, "branch_table tbb rn=f qualifiers=14e"},
        {T, 0xf000f800, "branch_imm bl qualifiers=14e"},
        {T, 0xf7fffffe, "branch_imm bl immediate=fffffffc qualifiers=14e"},
        {T, 0xf3af8000, "hint nop qualifiers=14e"},
        {T, 0xf3bf8f4f, "barrier dsb immediate=f qualifiers=14e"},
        {T, 0xf3de8f04, "dp_imm sub rd=f rn=e immediate=4 qualifiers=12e status=c flags=f0"},
        {T, 0xbf000000, "hint nop qualifiers=ce"},
        {T, 0xbfe80000, "it it operands=800e qualifiers=ce"},
        {T, 0xbfec0000, "it it operands=c00e qualifiers=ce status=1"},
        {T, 0xe7fe0000, "branch_imm b immediate=fffffffc qualifiers=ce"},
        {T, 0xde000000, "undef <undefined> immediate=de000000 qualifiers=ce"},
        {T, 0xb1000000, "compare_branch cb qualifiers=ce"},
        {T, 0xbd000000, "ldmstm ldm rn=d immediate=8000 operands=5 qualifiers=ce status=4"},
        {T, 0x46870000, "move_reg mov rd=f qualifiers=ce"},
        {T, 0x46ed0000, "move_reg mov rd=d rm=d qualifiers=ce status=40"},
        {T, 0x00000000, "move_reg mov qualifiers=ae flags=c0"},
        {T, 0x00880000, "move_reg mov rm=1 immediate=2 qualifiers=ae flags=e0"},
        {T, 0x1c400000, "dp_imm add immediate=1 qualifiers=ae flags=f0"},
        {T, 0x30010000, "dp_imm add immediate=1 qualifiers=ae form=4 flags=f0"},
        {T, 0x44080000, "dp_reg add rm=1 qualifiers=ce form=4"},
    };
    for (const auto &test : cases) {
        CodecContext context(21, 21);
        ASSERT_TRUE(context.selectIsa(test.isa));
        GenericInstruction record;
        decode(context, record, test.word);
        EXPECT_EQ(describe(record), test.record);
    }
}

TEST(Decode, KnowsSpecialRegistersOfTheMProfile)
{
    constexpr unsigned version6 = 13, version7 = 12, signalProcessing = 18;
    const struct { unsigned variant; bool processesSignals; std::uint32_t word; const char *record; } cases[] = {
        {version7, true, 0xf3808c00, "msr_reg msr operands=c00 qualifiers=12e flags=f0"},
        {version7, true, 0xf3818400, "msr_reg msr rn=1 operands=400 qualifiers=14e"},
        {version7, false, 0xf3808c00, "msr_reg msr operands=800 qualifiers=12e status=1 flags=f0"},
        {version7, false, 0xf3808810, "msr_reg msr operands=810 qualifiers=14e"},
        {version7, true, 0xf3808410, "msr_reg msr operands=810 qualifiers=14e status=1"},
        {version7, true, 0xf3af8000, "hint nop qualifiers=14e"},
        {version6, false, 0xf3af8000, "undef <undefined> immediate=f3af8000 qualifiers=14e"},
        {version6, false, 0xfa0ff080, "undef <undefined> immediate=fa0ff080 qualifiers=14e"},
    };
    for (const auto &[variant, processesSignals, word, text] : cases) {
        CodecContext context(variant, 0);
        if (processesSignals)
            context.addExtension(signalProcessing);
        ASSERT_TRUE(context.selectIsa(T));
        GenericInstruction record;
        decode(context, record, word);
        EXPECT_EQ(describe(record), text) << std::hex << word;
    }
}

TEST(Decode, HeedsTheWishesOfItsCaller)
{
    const struct { IsaMode isa; std::uint32_t word; const char *record; } cases[] = {
        {A, 0xe92d4010, "push_pop push immediate=4010 qualifiers=14e"},
        {A, 0xe8bd4001, "push_pop pop immediate=4001 qualifiers=14e"},
        {A, 0xe8bd4000, "ldmstm ldm rn=d immediate=4000 operands=5 qualifiers=14e"},
        {A, 0xe52d0004, "push_pop push immediate=1 qualifiers=14e"},
        {A, 0xe1a00060, "shift_imm rrx immediate=1 operands=8 qualifiers=14e flags=2"},
        {A, 0xe1a00101, "shift_imm lsl rm=1 immediate=2 qualifiers=14e"},
        {T, 0xea4f0030, "shift_imm rrx immediate=1 operands=8 qualifiers=14e flags=2"},
        {T, 0xea5f1010, "shift_imm lsr immediate=4 operands=2 qualifiers=12e flags=e0"},
        {T, 0xf84d0d04, "push_pop push immediate=1 qualifiers=14e"},
        {T, 0xe92d4010, "push_pop push immediate=4010 qualifiers=14e"},
        {T, 0x00880000, "shift_imm lsl rm=1 immediate=2 qualifiers=ae flags=e0"},
        {T, 0xb5100000, "push_pop push immediate=4010 qualifiers=ce"},
    };
    for (const auto &test : cases) {
        CodecContext context(21, 21);
        context.options.listsApart = context.options.shiftsApart = true;
        ASSERT_TRUE(context.selectIsa(test.isa));
        GenericInstruction record;
        decode(context, record, test.word);
        EXPECT_EQ(describe(record), test.record);
    }
}

TEST(Decode, FollowsItBlocks)
{
    CodecContext context(21, 21);
    ASSERT_TRUE(context.selectIsa(T));
    const struct { std::uint32_t word; unsigned condition, stateAfter; } run[] = {
        {0xbf080000, 14, 0x08}, {0x20010000, 0, 0},                         // IT EQ
        {0xbf0c0000, 14, 0x0c}, {0x20000000, 0, 0x18}, {0x21010000, 1, 0},  // ITE EQ
        {0xbf080000, 14, 0x08}, {0xbe000000, 14, 0x08}, {0xbf080000, 14, 0}, // BKPT stays, an IT inside doesn't start a block
    };
    for (const auto &step : run) {
        GenericInstruction record;
        decode(context, record, step.word);
        EXPECT_EQ(record.qualifiers & 31, step.condition) << std::hex << step.word;
        EXPECT_EQ(context.itState, step.stateAfter) << std::hex << step.word;
    }
}

TEST(Encode, FindsWordsOrReasons)
{
    const struct {
        IsaMode isa;
        std::uint8_t itState, category, operation;
        std::uint32_t registers;
        std::uint64_t immediate;
        std::uint32_t operands;
        std::uint16_t qualifiers;
        std::uint32_t word;
        Result result;
        std::uint8_t form = 0;
    } cases[] = {
        {A, 0, 194, 0, 0, 0, 0, always, 0xe7f000f0, 0x30000000},
        {A, 0, 4, 0, 0, 0, 0, always, 0xe7f000f0, 0x30000000},
        {A, 0, MoveImm, 1, 0, 0x104, 0, always, 0xe3a00f41, 0},
        {A, 0, MoveImm, 1, 0, 0x1234, 0, always, 0xe3010234, 0},
        {A, 0, MoveImm, 1, 0, 0x12345, 0, always, 0xe7f000f0, 0x30000019},
        {A, 0, CompareImm, 2, 0, 0xffffffff, 0, always, 0xe7f000f0, 0x30000019},
        {A, 0, ERet, 0, 0, 0, 0, keeps, 0, 0x30000002},
        {A, 0, BranchImm, 2, 0, 1, 0, always, 0, 0x40121a1a},
        {A, 0, BranchImm, 2, 0, 4, 0, 0, 0, 0x30000003},
        {A, 0, LoadStoreMultiple, 1, 0, 3, 5, always, 0xe8b00003, 0x20008},
        {A, 0, LoadStoreMultiple, 0, 0, 3, 5, always, 0xe8a00003, 0x10005},
        {A, 0, LoadStoreImm, 1, registers(0, 0, 0, 1, 2), 0, 0xcc00, always, 0xe1c010d0, 0x20009},
        {T, 0, MoveReg, 1, 0, 0, 0, 16, 0xde000000, 0x30000003},
        {T, 0, 25, 0, 0, 0, 0, always, 0xde000000, 0x30000000},
        {T, 0, 25, 0, 0, 0, 0, always | wide, 0xf7f0a0f0, 0x30000000},
        {T, 0, Undefined, 0, 0, 0, 0, always, 0xde000000, 0},
        {T, 0, DpImm, 4, 0, 1, 0, always, 0x1c400000, 0},
        {T, 0, DpImm, 4, 0, 1, 0, always, 0x30010000, 0, 4},
        {T, 0, DpImm, 4, registers(0, 1), 0x101, 0, always, 0xf2011001, 0},
        {T, 0, DpReg, 8, registers(0, 15), 0, 0, always, 0, 0x30000017},
        {T, 0, DpReg, 0, registers(15, 0), 0, 0, always | sets, 0, 0x3000004a},
        {T, 0, CompareReg, 2, registers(0, 8, 9), 0, 0, always, 0x45c80000, 0},
        {T, 0, MoveReg, 1, registers(0, 0, 1), 0, 0, always | keeps, 0x46080000, 0},
        {T, 0, MoveReg, 1, registers(0, 0, 1), 0, 0, always | sets, 0x00080000, 0},
        {T, 4, MoveReg, 1, registers(0, 0, 1), 0, 0, sets, 0x00080000, 0x20010},
        {T, 0, Multiply, 0, registers(0, 1, 0), 0, 0, always, 0x43480000, 0},
        {T, 0, Multiply, 0, registers(0, 0, 1), 0, 0, always, 0xfb00f001, 0},
        {T, 0, Bitfield, 3, registers(0, 1), 4 << 6 | 40 << 13, 0, always, 0, 0x30000015},
        {T, 0, LoadStoreImm, 1, registers(0, 1), 4, 0xc800, always, 0x68480000, 0},
        {T, 0, LoadStoreImm, 1, registers(0, 1), 4, 0x4800, always, 0xf8510c04, 0},
        {T, 0, LoadStoreImm, 1, registers(0, 1), 0xfffffffffffffffc, 0xc800, always, 0xf8510c04, 0},
        {T, 0, LoadStoreImm, 1, registers(0, 15), 1024, 0xc800, always, 0xf8df0400, 0},
        {T, 0, LoadStoreMultiple, 0, 0, 3, 5, always, 0xc0030000, 0x10005},
        {T, 0, LoadStoreMultiple, 0, registers(0, 1), 3, 5, always, 0xc1030000, 0x20008},
        {T, 0, PushPop, 0, 0, 0x40ff, 0, always, 0xb5ff0000, 0},
        {T, 0, PushPop, 0, 0, 0x100, 0, always, 0xf84d8d04, 0},
        {T, 0, LoadStoreEx, 1, registers(0, 1), 1020, 0xc800, always, 0xe8510fff, 0},
        {T, 0, LoadStoreEx, 1, registers(0, 1), 1022, 0xc800, always, 0, 0x4020000a},
        {T, 0, MemoryHintImm, 0, 0, 255, 0x4000, always, 0xf810fcff, 0},
        {T, 0, BranchImm, 0, 0, 0xfffffffc, 0, always, 0xe7fe0000, 0},
        {T, 0, BranchImm, 0, 0, 4096, 0, always, 0xf001b800, 0},
        {T, 0, BranchImm, 0, 0, 0x100, 0, 1, 0xf0408080, 0},
        {T, 0x14, BranchImm, 0, 0, 0x10, 0, 1, 0xe0080000, 0x20010},
        {T, 0x18, BranchImm, 0, 0, 0x10, 0, 1, 0xe0080000, 0},
        {T, 0, It, 0, 0, 0, 0x400e, always, 0xbfe40000, 0},
        {T, 0, It, 0, 0, 0, 0xc00e, always, 0xbfec0000, 0x2000e},
        {T, 0x08, Trap, 0, 0, 0, 0, 0, 0, 0x30000003},
        {T, 0, CompareBranch, 0, 0, 130, 0, always, 0, 0x40100007},
        {T, 0, CompareBranch, 0, registers(0, 7), 126, 1, always, 0xbbff0000, 0},
    };
    for (const auto &test : cases) {
        CodecContext context(10, 8);
        context.addExtension(5);
        ASSERT_TRUE(context.selectIsa(test.isa));
        context.itState = test.itState;
        GenericInstruction record = recordOf(test);
        const std::string text = describe(record);
        std::uint32_t word = 0;
        const Result result = encode(context, record, word);
        EXPECT_EQ(result, test.result) << resultName(result) << " for " << text;
        if (!isError(result)) {
            EXPECT_EQ(word, test.word) << text;
        }
        EXPECT_EQ(record.status >> 4 & 1, !isError(result));
    }
}

TEST(Encode, MayUseTheComplement)
{
    const struct {
        IsaMode isa;
        std::uint8_t category, operation;
        std::uint32_t immediate;
        std::uint16_t qualifiers;
        std::uint32_t word;
    } cases[] = {
        {A, CompareImm, 2, 0xffffffff, always, 0xe3700001},
        {A, MoveImm, 1, 0xfffffffe, always, 0xe3e00001},
        {A, DpImm, 0, 0xffffff00, always, 0xe3c000ff},
        {T, DpImm, 2, 0xffffffff, always | narrow, 0x1c400000},
        {T, DpImm, 2, 0xffffffff, always, 0xf1a030ff},
    };
    for (const auto &test : cases) {
        CodecContext context(10, 8);
        ASSERT_TRUE(context.selectIsa(test.isa));
        GenericInstruction record{};
        record.category = test.category;
        record.operation = test.operation;
        record.immediate = test.immediate;
        record.qualifiers = test.qualifiers;
        const GenericInstruction original = record;
        std::uint32_t word = 0;
        context.options.mayComplement = true;
        EXPECT_FALSE(isError(encode(context, record, word))) << describe(original);
        EXPECT_EQ(word, test.word) << describe(original);
    }
}

TEST(Codec, TakesBranchPairsWholeOrApart)
{
    CodecContext context(4, 1);
    ASSERT_TRUE(context.selectIsa(T));
    GenericInstruction record;
    decode(context, record, 0xf000f800);
    EXPECT_EQ(describe(record), "branch_imm bl qualifiers=ce status=2");
    context.options.halvesApart = true;
    for (const auto &[word, text] : {std::pair{0xf0010000u, "branch_imm giop_bl_blx_imm_h1 immediate=1000 qualifiers=ce"},
                                     {0xf8020000u, "branch_imm giop_bl_h2 immediate=4 qualifiers=ce"}}) {
        decode(context, record, word);
        EXPECT_EQ(describe(record), text);
        std::uint32_t back = 0;
        EXPECT_EQ(encode(context, record, back), 0u);
        EXPECT_EQ(back, word);
    }
}

TEST(Codec, KnowsNoByteCode)
{
    CodecContext context(21, 21);
    context.addExtension(3);
    ASSERT_TRUE(context.selectIsa(IsaMode::ByteCode));
    GenericInstruction record;
    decode(context, record, 0x12345678);
    EXPECT_EQ(describe(record), "unrecognised *GenericUnrecognisedOperation* immediate=12345678 qualifiers=4e");
    std::uint32_t word = 0;
    EXPECT_EQ(encode(context, record, word), 0x30000000u);
}
