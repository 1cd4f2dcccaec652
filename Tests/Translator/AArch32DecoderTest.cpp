// Tests which operations the decoders for A32 and T32 make of instructions, and what they report of UNPREDICTABLE ones. Operations are
// compared as the text that RecordingEmitter writes.

#include "Core/Unpredictable/ArchitectureDecodeModifier.h"
#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Translator/DecoderFixture.h"

#include <gtest/gtest.h>

namespace {

// The reports of UNPREDICTABLE instructions as text. For example, "5:1,0" is PcOperand for the field Rn: the case's number, and those of up to
// two fields of the instruction (see UnpredictableDecodeModifier).
std::string reportsOf(UnpredictablePolicy &policy)
{
    // Stays empty if nothing was reported. Several reports are separated by a space, in the order
    // in which the modifier holds them.
    std::string text;
    for (const DecodeCaseReport &report : policy.getDecodeModifier()->getCases())
        text += (text.empty() ? "" : " ") + std::to_string(report.kind) + ':' + std::to_string(report.value1) + ',' + std::to_string(report.value2);
    return text;
}

}

// Many instructions appear in both sets, and the two encodings must lead to the same operations.
// Masks of status registers hold the fields from bit 8 on, and 0x1000 for the spsr: fsxc is 0xf00,
// which makes 0x1f00. A banked register is numbered by its bits in the instruction: spsr_svc is
// 0x1000 + 0x200 + 0x30. For cpsid if, #0x13 the value is 0x80 + 0x40 + 0x13 = 211, and the mask
// 223 covers both flags and the five bits of the mode.
TEST(AArch32Decoder, TranslatesSystemInstructions)
{
    constexpr InstructionSet a32 = InstructionSet::A32, t32 = InstructionSet::T32;
    const struct {
        const char *instruction;
        InstructionSet set;
        std::uint32_t word;
        const char *operations;
    } cases[] = {
        {"mrs r0, cpsr", a32, 0xE10F0000, "readStatusRegister(r0, 3840)"},
        {"mrs r0, cpsr", t32, 0xF3EF8000, "readStatusRegister(r0, 3840)"},
        {"msr cpsr_c, #0x1f", a32, 0xE321F01F, "writeStatusRegisterImmediate(31, 256); checkSignals()"},
        {"msr spsr_fsxc, r3", a32, 0xE16FF003, "writeStatusRegister(r3, 0x1f00); checkSignals()"},
        {"msr sp_usr, r1", a32, 0xE125F201, "checkBankedRegister(1312); writeStatusRegister(r1, 1312); checkSignals()"},
        {"msr sp_usr, r1", t32, 0xF3818520, "checkBankedRegister(1312); writeStatusRegister(r1, 1312); checkSignals()"},
        {"mrs r2, spsr_svc", a32, 0xE1422300, "checkBankedRegister(0x1230); readStatusRegister(r2, 0x1230)"},
        {"mrs r2, spsr_svc", t32, 0xF3F28230, "checkBankedRegister(0x1230); readStatusRegister(r2, 0x1230)"},
        {"cpsid if, #0x13", a32, 0xF10E00D3, "changeProcessorState(211, 223); checkSignals()"},
        {"cpsie i", t32, 0xB662, "changeProcessorState(0, 128); checkSignals()"},
        {"cps #0x1f", t32, 0xF3AF811F, "changeProcessorState(31, 31); checkSignals()"},
        {"setend be", a32, 0xF1010200, "checkSetEndianness(); changeProcessorState(512, 512); checkSignals()"},
        {"yield", a32, 0xE320F001, "yield()"},
        {"sevl", t32, 0xBF50, "sendEventLocal()"},
        {"dmb ishst", a32, 0xF57FF05A, "dataMemoryBarrier(2, 2)"},
        {"dmb ishst", t32, 0xF3BF8F5A, "dataMemoryBarrier(2, 2)"},
        {"clrex", t32, 0xF3BF8F2F, "clearExclusive()"},
        {"hlt #0xf000", a32, 0xE10F0070, "traceHaltInstruction(0xf000); supervisorCall(0xf000, 1)"},
        {"hlt #0x3c", t32, 0xBABC, "traceHaltInstruction(60); supervisorCall(60, 1)"},
        {"svc #0xab", t32, 0xDFAB, "supervisorCall(171, 1)"},
        {"bkpt #0x12", a32, 0xE1200172, "breakpointInstruction(18)"},
        {"subs pc, lr, #4", t32, 0xF3DE8F04, "dataProcessing(2, 1, pc, r14, 4)"},
        {"eret", t32, 0xF3DE8F00, "exceptionReturn()"},
        {"srsdb sp!, #0x13", a32, 0xF96D0513, "storeReturnState(1, 0, 19, 1)"},
        {"rfeia r2", t32, 0xE992C000, "returnFromException(0, 1, r2, 0)"},
        {"mcr p15, 0, r0, c1, c0, 0", a32, 0xEE010F10, "moveToCoprocessor(0xee010f10, r0, 0xfe00400); checkSignals()"},
        {"mrrc p15, 1, r2, r3, c4", a32, 0xEC532F14, "moveFromCoprocessorPair(0xec532f14, r2, r3, 0x13e10c49)"},
        {"stc p14, c5, [r1], #4", a32, 0xECA15E01, "moveFromCoprocessor(0xee100e15, t0, 0x1be01032); storeImmediateOffset(2, t0, r1, 0, 4, 1, 0, 0)"},
        {"ldc p14, c5, [r1, #-8]", t32, 0xED115E02, "checkMoveToCoprocessor(0xee000e15, 0x1ae02025); loadImmediateOffset(2, t0, r1, 1, -8, 0, 0, 0); moveToCoprocessor(0xee000e15, t0, 0x1ae02025)"},
        {"mcr2 p15, 0, r0, c1, c0, 0", a32, 0xFE010F10, undefined},
        {"cdp p15, 0, c0, c0, c0, 0", a32, 0xEE000F00, undefined},
        {"rfe with other bits", a32, 0xF9BD92FB, undefined},
        {"srs with other bits", a32, 0xF8C02E99, undefined},
        {"cps with another bit", t32, 0xB668, undefined},
        {"setend with another bit", t32, 0xB640, undefined},
    };
    for (const auto &test : cases) {
        // The instruction set is fixed when a fixture is built, so each case needs its own.
        DecoderFixture fixture(test.set);
        fixture.features.hasHalt = true;
        EXPECT_EQ(fixture.decode(test.word), test.operations) << test.instruction;
    }
}

// Only T32 is tested, as AArch32 cores execute that set in debug state. The width matters: the
// 16-bit nop is refused while nop.w does nothing, as usual. Instructions may also change their
// meaning, such as eret, which leaves debug state here instead of returning from an exception.
TEST(AArch32Decoder, RefusesMostInstructionsInDebugState)
{
    DecoderFixture fixture(InstructionSet::T32);
    // dcps3 asks for exception level 3 and needs a core that has it.
    fixture.features.hasEL3 = true;
    fixture.state.debugState = true;
    expectOperations(fixture, {
        {"nop", 0xBF00, undefined},
        {"nop.w", 0xF3AF8000, ""},
        {"wfe.w", 0xF3AF8002, ""},
        {"push.w {lr}", 0xE92D4000, undefined},
        {"ldr.w r1, [r0]", 0xF8D01000, "loadImmediateOffset(2, r1, r0, 1, 0, 0, 0, 0)"},
        {"movw r0, #1", 0xF2400001, "moveImmediate(r0, 1)"},
        {"dcps3", 0xF78F8003, "checkDebugChangeState(3); debugChangeState(3)"},
        {"eret", 0xF3DE8F00, "debugStateReturn()"},
    });
}

// A report doesn't imply that the instruction is refused: of these rows, only umull and ldrd with
// equal destinations end as undefined. Others are translated with a limited effect. sbfx from bit
// 20 with 16 bits would end at bit 35 and is cut off at 31, bfi with its end 3 below its start 8
// does nothing, and rev to pc leaves its result in t0.
TEST(AArch32Decoder, ReportsWhatIsUnpredictable)
{
    constexpr InstructionSet a32 = InstructionSet::A32, t32 = InstructionSet::T32;
    const struct {
        const char *instruction;
        InstructionSet set;
        std::uint32_t word;
        // An empty report means that the instruction is predictable. Storing the base with
        // writeback is one if the base is the lowest register in the list: stm r0! with r0 and r1
        // reports nothing, but stm r1! with the same list does.
        const char *reports, *operations;
    } cases[] = {
        {"adds r0, r1, r2, lsl pc", a32, 0xE0910F12, "5:4,0", "dataProcessing(4, 1, r0, r1, r2 lsl pc)"},
        {"mul r0, pc, r1", a32, 0xE000019F, "5:1,0", "multiply(0, 0, r0, pc, r1, zr)"},
        {"umull r0, r0, r1, r2", a32, 0xE0800291, "10:7,6", "undefinedInstruction()"},
        {"rev pc, r0", a32, 0xE6BFFF30, "5:5,0", "reverse32(t0, r0, 24)"},
        {"sbfx r0, r1, #20, #16", a32, 0xE7AF0A51, "13:11,12", "signedBitfieldMove32(r0, r1, 20, 31)"},
        {"bfi r0, r1, #8, with the end below", a32, 0xE7C30411, "13:11,10", ""},
        {"crc32 of 64 bits", a32, 0xE1610042, "12:17,0", "crc32(0, 2, r0, r1, r2)"},
        {"clz r0, r1 with zeros for ones", a32, 0xE1600011, "0:0,0", "countLeadingZeros32(r0, r1)"},
        {"rev r0, r1 and r2", t32, 0xFA92F081, "9:2,2", "reverse32(r0, r1, 24)"},
        {"mov r0, #0 in a pattern", t32, 0xF04F1000, "12:13,0", "dataProcessing(13, 0, r0, pc, 0)"},
        {"sdiv r0, r1, r2 with zeros for ones", t32, 0xFB9100F2, "0:0,0", "signedDivide(r0, r1, r2)"},
        {"str r0, [r0, #4]!", a32, 0xE5A00004, "10:1,8", "storeImmediateOffset(2, r0, r0, 1, 4, 1, 0, 0)"},
        {"ldr r0, [r0], #4", a32, 0xE4900004, "10:1,8", "loadImmediateOffset(2, r0, r0, 0, 4, 0, 0, 0)"},
        {"ldrb pc, [r1]", a32, 0xE5D1F000, "5:8,0", "loadImmediateOffset(0, pc, r1, 1, 0, 0, 0, 0)"},
        {"ldr r0, [r1, pc]", a32, 0xE791000F, "7:2,0", "loadRegisterOffset(2, r0, r1, 1, 1, pc, 1, 0, 0, 0)"},
        {"ldm r0!, {r0, r1}", a32, 0xE8B00003, "21:0,0", "loadMultiple(r0, 3, 0, 8, 0)"},
        {"stm r0!, {r0, r1}", a32, 0xE8A00003, "", "storeMultiple(r0, 3, 0, 8, 0)"},
        {"stm r1!, {r0, r1}", a32, 0xE8A10003, "21:0,0", "storeMultiple(r1, 3, 0, 8, 0)"},
        {"ldm r0, {}", a32, 0xE8900000, "16:0,0", "loadMultiple(r0, 0, 0, 0, 0)"},
        {"ldrd r2, r3, [r4, r3]", a32, 0xE18420D3, "10:2,9", "loadDual(r2, r3, [r4, r3])"},
        {"strex r0, r0, [r1]", a32, 0xE1810F90, "10:5,8", "storeExclusive(2, r0, r0, zr, r1, 0, 0)"},
        {"ldrd r2, r2, [r1]", t32, 0xE9D12200, "10:8,9", "undefinedInstruction()"},
        {"add sp, sp, #8, as ever since version 8", t32, 0xF10D0D08, "", "dataProcessing(4, 0, r13, r13, 8)"},
    };
    for (const auto &test : cases) {
        // A new policy for each case keeps its reports apart from those of the rows before. It
        // uses the default choices and has to outlive the decoder, which gets a pointer to it.
        ArchitecturePolicy policy({});
        DecoderFixture fixture(test.set);
        // Without this, the row for crc32 would be about a missing extension instead of its size.
        fixture.features.hasCrc32 = true;
        fixture.decoder->setUnpredictablePolicy(&policy);
        EXPECT_EQ(fixture.decode(test.word), test.operations) << test.instruction;
        // The reports are gathered while decoding, so this has to follow the comparison of the
        // operations.
        EXPECT_EQ(reportsOf(policy), test.reports) << test.instruction;
    }
}

// The short forms become the same operations as the long ones, with the implied operands filled
// in. Their fields need some care: an amount of 0 in lsrs means 32, and the 4 in sub sp counts
// words, which makes 16 bytes. negs turns into a reversed subtraction from 0. revsh takes two
// steps: reversing all four bytes brings the wanted halfword to bits 16 to 31, from where it is
// moved down with its sign.
TEST(AArch32Decoder, TranslatesCalculationsWith16BitEncodings)
{
    DecoderFixture fixture(InstructionSet::T32);
    expectOperations(fixture, {
        {"lsrs r0, r1, #32", 0x0808, "dataProcessing(13, 1, r0, zr, r1 lsr 32)"},
        {"subs r0, r1, #7", 0x1FC8, "dataProcessing(2, 1, r0, r1, 7)"},
        {"rors r0, r1", 0x41C8, "dataProcessing(13, 1, r0, zr, r0 ror r1)"},
        {"negs r0, r1", 0x4248, "dataProcessing(3, 1, r0, r1, 0)"},
        {"muls r0, r1, r0", 0x4348, "multiply(1, 0, r0, r1, r0, r1)"},
        {"cmp r8, r1", 0x4588, "dataProcessing(10, 1, r8, r8, r1)"},
        {"sub sp, #16", 0xB084, "dataProcessing(2, 0, r13, r13, 16)"},
        {"sxth r0, r1", 0xB208, "signedBitfieldMove32(r0, r1, 0, 15)"},
        {"uxtb r0, r1", 0xB2C8, "unsignedBitfieldMove32(r0, r1, 0, 7)"},
        {"rev16 r0, r1", 0xBA48, "reverse32(r0, r1, 8)"},
        {"revsh r0, r1", 0xBAC8, "reverse32(r0, r1, 24); signedBitfieldMove32(r0, r0, 16, 31)"},
    });
}
