// Tests the table of instructions before which a core has to wait for the rest of the platform, with annotated time.

#include "Translator/TimedInstructions.h"

#include "Translator/DecodedInst.h"

#include <gtest/gtest.h>

// Looks up one word at a time in three instruction sets. Next to the instructions that have to
// wait stand similar ones that don't, such as NOP beside WFE, or the read of an event counter
// beside that of the timer's counter.
TEST(TimedInstructions, AreThoseThatDependOnTheTimeOfOthers)
{
    using enum InstructionSet;
    using enum SyncReason;
    const struct {
        const char *text;
        InstructionSet set;
        std::uint32_t word;
        // Unknown is what the search gives for an instruction that has no reason to wait.
        SyncReason reason;
        // In these cases it is true for the timer's control and compare registers, but not for its
        // counter. The default lets the other rows leave it out.
        bool mayChangeSignals = false;
    } cases[] = {
        {"NOP", A64, 0xD503201F, Unknown},
        {"WFE", A64, 0xD503205F, WaitForEvent},
        {"WFI", A64, 0xD503207F, WaitForInterrupt},
        {"WFET X3", A64, 0xD5031003, WaitForEvent},
        {"WFIT X3", A64, 0xD5031023, WaitForInterrupt},
        {"CLREX", A64, 0xD5033F5F, Unknown},
        {"DSB SY", A64, 0xD5033F9F, DataSynchronizationBarrier},
        {"DSB SYnXS", A64, 0xD5033E3F, DataSynchronizationBarrier},
        {"DMB ISH", A64, 0xD5033BBF, DataMemoryBarrier},
        {"ISB", A64, 0xD5033FDF, InstructionSynchronizationBarrier},
        {"MRS X0, CNTPCT_EL0", A64, 0xD53BE020, Timer},
        {"MRS X0, CNTP_CTL_EL0", A64, 0xD53BE220, Timer, true},
        {"MSR CNTP_CVAL_EL0, X0", A64, 0xD51BE240, Timer, true},
        {"MRS X0, PMEVCNTR0_EL0", A64, 0xD53BE800, Unknown},
        {"DSB SY", A32, 0xF57FF04F, DataSynchronizationBarrier},
        {"WFI", A32, 0xE320F003, WaitForInterrupt},
        {"MCR p15, 0, R0, c7, c10, 5", A32, 0xEE070FBA, DataMemoryBarrier},
        {"MRRC p15, 0, R0, R1, c14", A32, 0xEC510F0E, Timer},
        {"MRC p15, 0, R0, c14, c2, 1", A32, 0xEE1E0F32, Timer, true},
        {"MRC p15, 0, R0, c9, c13, 0", A32, 0xEE190F1D, Unknown},
        {"DMB SY", T32, 0xF3BF8F5F, DataMemoryBarrier},
        {"WFE", T32, 0xBF20, WaitForEvent},
        {"WFI.W", T32, 0xF3AF8003, WaitForInterrupt},
        {"MRRC p15, 1, R0, R1, c14", T32, 0xEC510F1E, Timer},
        {"MOVS R0, #32", T32, 0x2020, Unknown},
    };
    for (const auto &test : cases) {
        // A T32 word has its first halfword on top, and a short instruction such as 0xBF20 stands
        // alone in the lower half.
        const TimedInstruction found = findTimedInstruction(test.set, test.word);
        EXPECT_EQ(found.reason, test.reason) << test.text;
        EXPECT_EQ(found.mayChangeSignals, test.mayChangeSignals) << test.text;
    }
    // ISB is 0xF3BF 0x8F6F, and each halfword is stored with its lower byte first. Read as a
    // single little-endian word this would be 0x8F6FF3BF, with the halves swapped, so the search
    // in memory has to go by halfwords.
    const std::uint8_t inMemory[] = {0xBF, 0xF3, 0x6F, 0x8F};
    EXPECT_EQ(findTimedInstructionAt(T32, inMemory).reason, InstructionSynchronizationBarrier);
}
