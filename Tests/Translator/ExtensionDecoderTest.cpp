// Tests which operations the A32 decoder makes of floating-point and vector instructions.

#include "Translator/DecoderFixture.h"

#include <gtest/gtest.h>

namespace {

// Gives the tests an A32 decoder with floating-point and vector features switched on. The fixture
// starts at exception level 1, and what a test changes in features or state lasts until that test
// ends, because gtest makes a new object for the next one.
class ExtensionDecoder : public testing::Test {
protected:
    ExtensionDecoder()
    {
        fixture.features.floatingPointVersion = 5;
        fixture.features.advancedSimdVersion = 1;
        fixture.features.mvfr0 = 0x10110222;
        fixture.features.mvfr1 = 0x12111111;
    }
    // Compares the operations, but not the syndromes that they would report.
    void expectOperations(std::initializer_list<DecoderCase> cases)
    {
        for (const DecoderCase &c : cases) {
            std::string operations = fixture.decode(c.word);
            // Cuts from the comma before the syndrome to the bracket that closes the operation, so
            // the first argument of checkFloatingPointAccess stays. Text without a syndrome, such
            // as that of an undefined instruction, is compared as it is.
            if (const auto syndrome = operations.find(", 0x23"); syndrome != std::string::npos)
                operations.erase(syndrome, operations.find(')', syndrome) - syndrome);
            EXPECT_EQ(operations, c.operations) << c.instruction;
        }
    }
    DecoderFixture fixture{InstructionSet::A32};
};

// The last argument of fpAdd is the binary logarithm of the size in bytes: 2 for f32, 3 for f64. A
// q register is a pair of d registers, so q1 and q2 appear as d2 and d4, and an odd number in
// their place is undefined.
TEST_F(ExtensionDecoder, ChecksWhatInstructionsUse)
{
    expectOperations({
        {"vadd.f32 s0, s1, s2", 0xEE300A81, "checkFloatingPointAccess(0x1ffe1); checkNoShortVectors(); fpAdd(s0, s1, s2, 2)"},
        {"vadd.f64 d16, d1, d2", 0xEE710B02, "checkFloatingPointAccess(0x1ffe5); checkNoShortVectors(); fpAdd(d16, d1, d2, 3)"},
        {"vadd.f16 without half precision", 0xEE300981, undefined},
        {"vdiv with another bit", 0xEE800AC1, undefined},
        {"vcvta.s32.f32 before version 8", 0xFEBC0AC1, undefined},
        {"vadd.i8 q0, q1, q2", 0xF2020844, "checkFloatingPointAccess(0x1ffe2); vectorTwoSource(8, u8x16, d0, d2, d4, 0)"},
        {"vadd.i8 of an odd pair", 0xF2030844, undefined},
        {"vmov.32 d1[0], r2", 0xEE012B10, "checkFloatingPointAccess(0x1ffe1); vectorInsertElement(d1, r2, 2, 0, 0)"},
        {"vmov.8 d1[0], r2", 0xEE412B10, "checkFloatingPointAccess(0x1ffe2); vectorInsertElement(d1, r2, 0, 0, 0)"},
        {"vmrs r1, fpexc", 0xEEF81A10, "checkFloatingPointAccess(0x1ffc1); readFpSystemRegister(r1, 8)"},
        {"vmrs r1, mvfr0", 0xEEF71A10, "checkFloatingPointAccess(0x1ffd1); readFpSystemRegister(r1, 7)"},
    });
    // The same word was accepted above at level 1, so the level alone makes the difference here.
    fixture.state.exceptionLevel = 0;
    expectOperations({{"vmrs r1, fpexc", 0xEEF81A10, undefined}});
    fixture.features.advancedSimdVersion = 0;
    expectOperations({{"vadd.i8 without vectors", 0xF2020844, undefined}, {"vmov.8 without vectors", 0xEE412B10, undefined}});
}

// Offsets in these words count units of four bytes: the 5 in fldmiax gives 20 bytes, although the
// two registers fill just 16 of them. Alignments are written in bits but recorded in bytes, so
// ":64" becomes ":8". A list without registers leaves no operations, which isn't the same as being
// undefined.
TEST_F(ExtensionDecoder, FindsRegistersInMemory)
{
    expectOperations({
        {"vldr d0, [r1, #-8]", 0xED110B02, "checkFloatingPointAccess(0x1ffe1); transferFpRegisters(1, 3, d0, 1, [r1, -8])"},
        {"fldmiax r0, {d0-d1}", 0xEC900B05, "checkFloatingPointAccess(0x1ffe1); transferFpRegisters(1, 3, d0, 2, [r0], 20)"},
        {"a list without registers", 0xEC900B00, ""},
        {"a list beyond d31", 0xECD0FB04, undefined},
        {"vld2.16 {d0, d2}, [r1:64], r3", 0xF4210953, "checkFloatingPointAccess(0x1ffe2); vectorLoadStoreStructures(load 2x16 whole1 /2 :8, d0, r1, 1, r3)"},
        {"vst4.32 {d0[1]-d3[1]}, [r1:128]!", 0xF4810BAD, "checkFloatingPointAccess(0x1ffe2); vectorLoadStoreStructures(store 4x32 [1] :16, d0, r1, 1, zr)"},
        {"vld3 with an alignment", 0xF421046F, undefined},
        {"vld4.64", 0xF42100CF, undefined},
    });
}

}
