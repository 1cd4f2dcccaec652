// Tests which operations the A64 decoder makes of instructions.

#include "EnvironmentSetting.h"
#include "Translator/DecoderFixture.h"

#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Translator/InstructionPatches.h"
#include "Translator/ModifiedImmediate.h"

#include <gtest/gtest.h>

#include <random>

// The first argument of the arithmetic operations tells whether flags are set. The suffix 64 tells
// the width, because registers are called x in either case. Register 31 is sp as the destination
// of add and and, but zr in the forms that set flags, such as cmn and tst. Bit patterns are
// expanded while decoding: 0x927CEC1F asks for 60 ones in an element of 64 bits, rotated right by
// 60, which makes 0xfffffffffffffff0.
TEST(A64Decoder, TranslatesConstantOperands)
{
    DecoderFixture fixture;
    expectOperations(fixture, {
        {"add w3, w3, #2", 0x11000863, "addImmediate(0, x3, x3, 2)"},
        {"mov sp, x1", 0x9100003F, "addImmediate64(0, sp, x1, 0)"},
        {"cmn w0, #4", 0x3100101F, "addImmediate(1, zr, x0, 4)"},
        {"add x0, x0, #1, lsl #12", 0x91400400, "addImmediate64(0, x0, x0, 0x1000)"},
        {"tst x2, #1", 0xF240005F, "andImmediate64(1, zr, x2, 1)"},
        {"and sp, x0, #0xfffffffffffffff0", 0x927CEC1F, "andImmediate64(0, sp, x0, 0xfffffffffffffff0)"},
        {"orr x5, x0, #0x8000000000000000", 0xB2410005, "orrImmediate64(0, x5, x0, 0x8000000000000000)"},
        {"orr w0, w0, #0xf0f0f0f0", 0x32040C00 | 0x3 << 14, "orrImmediate(0, x0, x0, 0xf0f0f0f0)"},
        {"mov w0, #-1", 0x12800000, "moveImmediate(x0, 0xffffffff)"},
        {"movz w0, #1, lsl #32", 0x52C00020, undefined},
        {"movk x2, #15, lsl #16", 0xF2A001E2, "moveKeepHalfword64(x2, 15, 1)"},
        {"adr x0, . - 1", 0x70FFFFE0, "addressOfAlignedPc(x0, -1)"},
        {"adrp x1, . + 0x2000", 0xD0000001, "addressOfPage(x1, 2)"},
        {"sxtb w1, w1", 0x13001C21, "signedBitfieldMove32(x1, x1, 0, 7)"},
        {"extr x0, x1, x2, #8", 0x93C22020, "extractRegister64(x0, x1, x2, 8)"},
        {"a 64-bit element in a W register", 0x12400000, undefined},
        {"an element of ones only", 0x9240FC00, undefined},
    });
}

// The last two arguments of a shifted operand are the kind of shift and its amount, with 1 and 0
// for no shift. Extending a W register by uxtw changes nothing in a 32-bit addition, so that
// becomes 1 and 0 as well, while the 64-bit addition needs a kind of its own, 12. The alias cset
// holds the inverse of the condition it is written with: gt is 12, so the operation gets 13. The
// 56 of rev is the distance in bits that the outermost byte moves.
TEST(A64Decoder, TranslatesRegisterOperands)
{
    DecoderFixture fixture;
    expectOperations(fixture, {
        {"eor w1, w0, w1, lsr #8", 0x4A412001, "eorShiftedRegister(0, x1, x0, x1, 2, 8)"},
        {"mvn w1, w1", 0x2A2103E1, "ornShiftedRegister(0, x1, zr, x1, 1, 0)"},
        {"add x0, sp, w1, uxtw #2", 0x8B214BE0, "addShiftedRegister64(0, x0, sp, x1, 12, 2)"},
        {"add w0, w1, w2, uxtw", 0x0B224020, "addShiftedRegister(0, x0, x1, x2, 1, 0)"},
        {"cmp sp, x1", 0xEB2163FF, "subShiftedRegister64(1, zr, sp, x1, 1, 0)"},
        {"adc x0, x1, x2", 0x9A020020, "adcShiftedRegister64(0, x0, x1, x2, 1, 0)"},
        {"ccmp w1, #5, #3, ne", 0x7A451823, "conditionalCompareImmediate(5, x1, 1, 3)"},
        {"csel w1, w4, w1, ne", 0x1A811081, "conditionalSelect(x1, x1, x4, 1)"},
        {"cset x5, gt", 0x9A9FD7E5, "conditionalSelectIncrement64(x5, zr, zr, 13)"},
        {"rev x3, x0", 0xDAC00C03, "reverse64(x3, x0, 56)"},
        {"rev32 of a W register", 0x5AC00C03, undefined},
        {"ror x0, x0, x12", 0x9ACC2C00, "shiftVariable64(x0, x0, 4, x12)"},
        {"mul w0, w1, w2", 0x1B027C20, "multiply(0, 0, x0, x1, x2, zr)"},
        {"smaddl x4, w4, w9, x7", 0x9B291C84, "multiplyAdd64(1, x4, x4, x9, x7, 0, 1)"},
        {"umulh x14, x0, x3", 0x9BC37C0E, "unsignedMultiplyHigh64(x14, x0, x3)"},
        {"crc32w without the extension", 0x1AC24820, undefined},
    });
}

// The first argument is the binary logarithm of the size in bytes, plus 4 if the value is
// sign-extended: ldrsb has 0 + 4, ldrsw 2 + 4. The number right before the offset is 1 if the
// offset applies to the access, and 0 if it is added afterwards. Offsets arrive in bytes: the
// field of the stp holds -2, which times 8 gives -16. Single 64-bit accesses name the register for
// the writeback, or zr for none. A final 1 marks the ordered accesses ldaxr and stlr.
TEST(A64Decoder, TranslatesLoadsAndStores)
{
    DecoderFixture fixture;
    expectOperations(fixture, {
        {"ldrsb w0, [x0]", 0x39C00000, "loadImmediateOffset(4, x0, x0, 1, 0, 0, 0, 0)"},
        {"ldrsw x1, [x2, #4]", 0xB9800441, "loadImmediateOffset64(6, x1, x2, zr, 1, 4, 0, 0)"},
        {"str xzr, [x1], #8", 0xF800843F, "storeImmediateOffset64(3, zr, x1, x1, 0, 8, 0, 0)"},
        {"sturb w3, [x4, #-1]", 0x381FF083, "storeImmediateOffset(0, x3, x4, 1, -1, 0, 0, 0)"},
        {"ldr x1, . + 0x50", 0x58000281, "loadImmediateOffset64(3, x1, pc, zr, 1, 80, 0, 0)"},
        {"ldr w4, [x20, x19, lsl #2]", 0xB8737A84, "loadRegisterOffset(2, x4, x20, 1, 1, x19, 1, 2, 0, 0)"},
        {"stp x29, x30, [sp, #-16]!", 0xA9BF7BFD, "storePair64(3, x29, x30, sp, 1, -16, 1, 0)"},
        {"ldp x29, x30, [sp], #32", 0xA8C27BFD, "loadPair64(3, x29, x30, sp, 0, 32, 1, 0)"},
        {"ldpsw x0, x1, [x2]", 0x69400440, "loadPair64(6, x0, x1, x2, 1, 0, 0, 0)"},
        {"ldaxr w0, [x1]", 0x885FFC20, "loadExclusive64(2, x0, x1, 1)"},
        {"stxr w2, x0, [x1]", 0xC8027C20, "storeExclusive64(3, x2, x0, x1, 0)"},
        {"stlr x0, [x1]", 0xC89FFC20, "storeImmediateOffset64(3, x0, x1, zr, 1, 0, 0, 1)"},
        {"prfm pldl1keep, [x0]", 0xF9800000, "prefetchImmediate(0, x0, 0)"},
        {"ldadd without the extension", 0xB8210040, undefined},
        {"ldr s0, [x0] without floating point", 0xBD400000, undefined},
    });
    // This has to come after the first table, whose last row expects a load of s0 to be undefined
    // without floating point. From here on, each access to these registers begins with a check.
    fixture.features.floatingPointVersion = 4;
    expectOperations(fixture, {
        {"ldr q1, [x0, #32]", 0x3DC00801, "checkFloatingPointAccess(0x1ffe1, 0x1fe00000); loadQImmediate(q1, x0, 1, 32, 0)"},
        {"stp d8, d9, [sp, #-16]!", 0x6DBF27E8,
            "checkFloatingPointAccess(0x1ffe1, 0x1fe00000); storePair64(3, d8, d9, sp, 1, -16, 1, 0)"},
    });
}

TEST(A64Decoder, TranslatesScalarFloatingPoint)
{
    DecoderFixture fixture;
    EXPECT_EQ(fixture.decode(0x1E612842), undefined);
    fixture.features.floatingPointVersion = 4;
    const std::string check = "checkFloatingPointAccess(0x1ffe5, 0x1fe00000); ";
    // Puts the common check in front of the expected operations. An undefined instruction gets
    // none, because it must not be reported as a floating-point access first.
    const auto expect = [&](const char *instruction, std::uint32_t word, const std::string &operations) {
        EXPECT_EQ(fixture.decode(word), operations == undefined ? undefined : check + operations) << instruction;
    };
    // The last argument of the arithmetic is the format, again as a logarithm of the size: 3 for
    // double and 2 for single precision.
    expect("fadd d2, d2, d1", 0x1E612842, "fpAdd(d2, d2, d1, 3)");
    expect("fadd of the reserved format", 0x1EA12842, undefined);
    expect("fadd h2, h2, h1 without the extension", 0x1EE12842, undefined);
    expect("fmadd d0, d1, d2, d3", 0x1F420C20, "fpMultiplyAdd(d0, d1, d2, d3, 3)");
    expect("fcmp s1, #0.0", 0x1E202028, "fpCompareZero(s1, 2)");
    expect("fcmp with a stray bit", 0x1E202021, undefined);
    // Unlike cset, fcsel holds the condition as it is written, so gt stays 12.
    expect("fcsel d0, d2, d17, gt", 0x1E71CC40, "fpConditionalSelect(d0, d2, d17, 12, 3)");
    // The eight bits of the constant are 0x70, which stand for 1.0. The decoder expands them to
    // the format of the destination.
    expect("fmov s0, #1.0", 0x1E2E1000, "floatMoveImmediateSingle(s0, 0x3f800000)");
    expect("fmov h0, #1.0 without the extension", 0x1EEE1000, undefined);
    expect("fmov d17, #1.0", 0x1E6E1011, "fpMoveImmediate64(d17, 0x3ff0000000000000)");
    expect("fmov x0, d1", 0x9E660020, "fpMoveRegister(x0, d1, 3)");
    // A move between the files needs equal widths, so a W register can't take a double.
    expect("fmov w0, d1", 0x1E660020, undefined);
    expect("fmov x0, v1.d[1]", 0x9EAE0020, "fpMoveUpperHalf(x0, q1)");
    expect("fcvt s8, d9", 0x1E624128, "fpConvertDoubleToSingle(s8, d9)");
    expect("fcvtzs w0, s8", 0x1E380100, "fpConvertToIntS32(x0, s8, 3, 2)");
    // The instruction holds 64 minus the number of fraction bits. Here that is 32, which leaves 32
    // fraction bits. The next word holds 31 and so asks for 33, more than a W register has.
    expect("scvtf s0, w1, #32", 0x1E028020, "fpConvertFromFixedS32(s0, x1, 32, 2)");
    expect("scvtf s0, w1, #33", 0x1E027C20, undefined);
    expect("frint32z s0, s1 without the extension", 0x1E284020, undefined);
    // Switched on last, since the cases above expect instructions on h registers to be undefined.
    fixture.features.hasFp16 = true;
    // Half precision has no move of its own: the expanded 0x3c00 goes through the operation for
    // single precision, with zeros above it.
    expect("fmov h0, #1.0", 0x1EEE1000, "floatMoveImmediateSingle(s0, 0x3c00)");
}

// Shapes are written as type and number of elements. Shifts to the right are given as negative
// amounts for each element: the sshr by 3 holds 61, and 64 - 61 = 3 becomes 0xfffffffd, twice in
// the 64-bit constant. Where an element is picked by a general field, its lowest set bit gives the
// size and the bits above it the index: dup from v1.s[1] holds 0b01100, so the size is 2 and the
// index 1.
TEST(A64Decoder, TranslatesVectorInstructions)
{
    DecoderFixture fixture;
    fixture.features.advancedSimdVersion = 4;
    fixture.features.hasAes = fixture.features.hasPmull = fixture.features.hasSha256 = fixture.features.hasV87FpEnhancements = true;
    // Rows leave this check out, because the loop below removes it from the front of the result.
    // Only umov of a byte spells out its check, whose first number differs.
    const std::string check = "checkFloatingPointAccess(0x21ffe2, 0x1fe00000); ";
    const DecoderCase cases[] = {
        {"add v0.4s, v1.4s, v2.4s", 0x4EA28420, "vectorTwoSource(8, u32x4, q0, q1, q2, 0)"},
        {"add v0.1d, v1.1d, v2.1d", 0x0EE28420, undefined},
        {"sub d0, d1, d2", 0x7EE28420, "vectorTwoSource(9, u64x1 clear, q0, q1, q2, 0)"},
        {"add s0, s1, s2", 0x5EA28420, undefined},
        {"fadd v0.2d, v1.2d, v2.2d", 0x4E62D420, "vectorTwoSource(8, f64x2, q0, q1, q2, 0)"},
        {"orr v0.16b, v1.16b, v2.16b", 0x4EA21C20, "vectorTwoSource(2, u32x4, q0, q1, q2, 0)"},
        {"fmul v0.4s, v1.4s, v2.4s", 0x6E22DC20, "vectorTwoSource(45, f32x4, q0, q1, q2, 0)"},
        {"movi v1.2s, #0", 0x0F000401, "vectorTwoSourceImmediate(74, u32x2 clear, q1, q1, 0)"},
        {"mvni v0.4s, #0x12", 0x6F000640, "vectorTwoSourceImmediate(74, u32x4, q0, q0, 0xffffffedffffffed)"},
        {"sshr v0.4s, v1.4s, #3", 0x4F3D0420, "vectorTwoSourceImmediate(36, s32x4, q0, q1, 0xfffffffdfffffffd)"},
        {"ushr d0, d1, #3", 0x7F7D0420, "vectorTwoSourceImmediate(36, u64x1 clear, q0, q1, 0xfffffffffffffffd)"},
        {"shrn2 v0.4s, v1.2d, #3", 0x4F3D8420, "vectorTwoSourceImmediate(36, u32x2 narrow upper, q0, q1, 0xfffffffdfffffffd)"},
        {"sshll v0.8h, v1.8b, #0", 0x0F08A420, "vectorTwoSourceImmediate(36, s8x8 long, q0, q1, 0)"},
        {"uaddl v0.8h, v1.8b, v2.8b", 0x2E220020, "vectorTwoSource(8, u8x8 long, q0, q1, q2, 0)"},
        {"xtn2 v0.4s, v1.2d", 0x4EA12820, "vectorOneSource(28, u32x2 narrow upper, q0, q1, 0)"},
        {"addv s0, v1.4s", 0x4EB1B820, "vectorAcrossLanes(8, u32x4 clear, q0, q1)"},
        {"addp d0, v1.2d", 0x5EF1B820, "vectorPairwiseScalar(8, u64x2 clear, q0, q1)"},
        {"rev64 v0.4s, v1.4s", 0x4EA00820, "vectorReverseElements(u32x4, q0, q1, 8)"},
        {"rev32 v0.4s, v1.4s", 0x6EA00820, undefined},
        {"cnt v0.8b, v1.8b", 0x0E205820, "vectorOneSource(2, u8x8 clear, q0, q1, 0)"},
        {"fcvtzs v0.2d, v1.2d", 0x4EE1B820, "vectorFpToFixed(f64x2, q0, q1, 0, 3, 0, 0)"},
        {"fcvtl v0.2d, v1.2s", 0x0E617820, "vectorFpConvertPrecision(f32x2 long, q0, q1, 0, 0, 0)"},
        {"mla v0.4s, v1.4s, v2.s[3]", 0x6FA20820, "vectorTwoSourceByElement(49, u32x4, q0, q1, q2, 3, 0)"},
        {"fmla v0.2d, v1.2d, v2.d[1]", 0x4FC21820, "vectorTwoSourceByElement(49, f64x2, q0, q1, q2, 1, 0)"},
        {"dup v0.4s, w1", 0x4E040C20, "vectorDuplicateElement(1, q0, x1, 2, 0)"},
        {"dup v0.4s, v1.s[1]", 0x4E0C0420, "vectorDuplicateElement(1, q0, q1, 2, 1)"},
        {"ins v0.s[1], w1", 0x4E0C1C20, "vectorInsertElement(q0, x1, 2, 1, 0)"},
        {"umov w0, v1.b[0]", 0x0E013C20, "checkFloatingPointAccess(0x1ffe2, 0x1fe00000); vectorElementToRegister(x0, q1, 0, 0, 0)"},
        {"mov x0, v1.d[1]", 0x4E183C20, "vectorElementToRegister(x0, q1, 3, 0, 1)"},
        {"smov w0, v1.h[1]", 0x0E062C20, "vectorElementToGeneral(x0, q1, 1, 1)"},
        {"ext v0.16b, v1.16b, v2.16b, #8", 0x6E024020, "vectorExtract(1, q0, q1, q2, 8)"},
        {"ext v0.8b, v1.8b, v2.8b, #8", 0x2E024020, undefined},
        {"tbl v0.16b, {v1.16b}, v2.16b", 0x4E020020, "vectorTableLookup(u8x16, q0, q1, 1, q2, 1)"},
        {"zip1 v0.16b, v1.16b, v2.16b", 0x4E023820, "vectorPermute(2, u8x16, q0, q1, q2, 0)"},
        {"ld1 {v0.16b}, [x0]", 0x4C407000, "vectorLoadStoreMultiple(1, q0, x0, x0, 1, 0, 1, 1, 0)"},
        {"ld1 {v0.16b-v3.16b}, [x1], #64", 0x4CDF2020, "vectorLoadStoreMultiple(1, q0, x1, zr, 1, 0, 4, 1, 1)"},
        {"ld1r {v0.4s}, [x0]", 0x4D40C800, "vectorLoadStoreSingle(1, q0, x0, x0, 1, 2, 0, 1, 1, 0)"},
        {"st1 {v0.s}[3], [x0]", 0x4D009000, "vectorLoadStoreSingle(1, q0, x0, x0, 1, 2, 3, 0, 0, 0)"},
        {"aese v0.16b, v1.16b", 0x4E284820, "cryptoOneSource(4, q0, q1)"},
        {"pmull v0.1q, v1.1d, v2.1d", 0x0EE2E020, "cryptoTwoSource(q0, q1, q2, 0)"},
        {"sha256h q0, q1, v2.4s", 0x5E024020, "cryptoTwoSourceImmediate(4, q0, q1, q2)"},
        {"fabd s0, s1, s0", 0x7EA0D420, "vectorTwoSource(19, f32x1 clear, q0, q1, q0, 2)"},
        {"scvtf v0.4s, v1.4s", 0x4E21D820, "vectorFixedToFp(f32x4, q0, q1, 0, 0, 0)"},
        {"scvtf s0, s1", 0x5E21D820, "vectorFixedToFp(f32x1 clear, q0, q1, 0, 0, 1)"},
    };
    for (const DecoderCase &c : cases) {
        std::string operations = fixture.decode(c.word);
        if (operations.starts_with(check))
            operations.erase(0, check.size());
        EXPECT_EQ(operations, c.operations) << c.instruction;
    }
    // The cryptographic features stay on in this second round. Their instructions have to
    // disappear together with the vector registers they work on.
    fixture.features.advancedSimdVersion = 0;
    for (const DecoderCase &c : cases)
        EXPECT_EQ(fixture.decode(c.word), undefined) << c.instruction;
}

TEST(A64Decoder, ExpandsConstantsOfVectors)
{
    // 0x70 as a floating-point constant is 1.0. It is repeated until 64 bits are full: twice in
    // single precision, four times in half precision, and once in double precision.
    EXPECT_EQ(decodeModifiedImmediate(0, 15, 0x70, false), 0x3F800000'3F800000u);
    EXPECT_EQ(decodeModifiedImmediate(0, 15, 0x70, true), 0x3C00'3C00'3C00'3C00u);
    EXPECT_EQ(decodeModifiedImmediate(1, 15, 0x70, false), 0x3FF00000'00000000u);
    // Each bit of the constant becomes a whole byte. 0x81 has its first and last bit set, hence
    // 0xFF at both ends.
    EXPECT_EQ(decodeModifiedImmediate(1, 14, 0x81, false), 0xFF000000'000000FFu);
    // This mode shifts the constant left by 16 and fills the places below with ones, rather than
    // zeros: 0xAB becomes 0x00ABFFFF.
    EXPECT_EQ(decodeModifiedImmediate(0, 13, 0xAB, false), 0x00ABFFFF'00ABFFFFu);
    // Mode 2 shifts by one byte and fills with zeros, so 0x12 becomes 0x1200 in each half.
    EXPECT_EQ(decodeModifiedImmediate(0, 2, 0x12, false), 0x00001200'00001200u);
}

// The fixture places the instruction at 0x1000, so that an offset of -4 leads to 0xFFC. Offsets in
// the operations are relative, while the targets are absolute addresses. Of the conditional
// branches, the backward cbnz reports its target; the forward tbz and b.ne report none. b.al is
// translated without a condition, but the block goes on behind it as it does for other conditions.
// The bit number of tbz is put together from two fields: 32 + 1 = 33.
TEST(A64Decoder, BranchesTellWhereCodeGoesOn)
{
    DecoderFixture fixture;
    const struct {
        const char *instruction;
        std::uint32_t word;
        const char *operations;
        std::vector<std::uint64_t> targets;
        // Whether the instruction behind this one is decoded into the same block.
        bool continues;
    } cases[] = {
        {"b . - 4", 0x17FFFFFF, "branchImmediate(0, -4)", {0xFFC}, false},
        {"bl . + 8", 0x94000002, "branchImmediate(1, 8)", {0x1008}, false},
        {"cbnz w1, . - 8", 0x35FFFFC1, "compareAndBranch32(x1, 1, -8)", {0xFF8}, true},
        {"tbz x1, #33, . + 4", 0xB6080021, "testBitAndBranch64(x1, 33, 0, 4)", {}, true},
        {"b.ne . + 12", 0x54000061, "conditionalSkip(1, label, 1); branchImmediate(0, 12); placeLabel(label)", {}, true},
        {"b.al . + 12", 0x5400006E, "branchImmediate(0, 12)", {}, true},
        {"ret", 0xD65F03C0, "branchRegister(0, x30, 1)", {}, false},
        {"blr x3", 0xD63F0060, "branchRegister(1, x3, 0)", {}, false},
        {"eret", 0xD69F03E0, "exceptionReturn()", {}, false},
        {"svc #1", 0xD4000021, "supervisorCall(1, 0)", {}, false},
        {"hlt #0xf000", 0xD45E0000, "traceHaltInstruction(0xf000); supervisorCall(0xf000, 1)", {}, false},
        {"hlt #1", 0xD4400020, "traceHaltInstruction(1); haltInstruction(1)", {}, false},
        {"udf #0", 0x00000000, undefined, {}, false},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(fixture.decode(c.word), c.operations) << c.instruction;
        // The targets and the result belong to the latest decoding, so they have to be compared
        // before the next word is decoded.
        EXPECT_EQ(fixture.targets, c.targets) << c.instruction;
        EXPECT_EQ(fixture.result.continueBlock, c.continues) << c.instruction;
    }
}

// Hints without a meaning do nothing, just like nop. Instructions that may let an interrupt
// through, such as wfi, isb and writes of the masks, are followed by a check of signals. The
// arguments of a barrier are its domain and its kind: dmb oshst holds 0b0010, split into 0 and 2,
// whereas the kind 3 of dsb ish, for all accesses, is passed as 0. For daifset, the 2 is moved to
// its place in the state: 2 << 6 = 128.
TEST(A64Decoder, TranslatesSystemInstructions)
{
    DecoderFixture fixture;
    expectOperations(fixture, {
        {"nop", 0xD503201F, ""},
        {"an unallocated hint", 0xD5032FFF, ""},
        {"sev", 0xD503209F, "sendEvent()"},
        {"wfi", 0xD503207F, "waitForInterrupt(0x7e00000); checkSignals()"},
        {"isb", 0xD5033FDF, "instructionSynchronizationBarrier(); endBlockAtNextInstruction(); checkSignals()"},
        {"dsb ish", 0xD5033B9F, "dataSynchronizationBarrier(2, 0); checkSignals()"},
        {"dmb oshst", 0xD50332BF, "dataMemoryBarrier(0, 2)"},
        {"clrex", 0xD5033F5F, "clearExclusive()"},
        {"msr daifset, #2", 0xD50342DF, "pstateFieldWriteImmediate(960, 128); checkSignals()"},
        {"mrs x0, currentel", 0xD5384240,
            "systemRegisterReadCheck(x0, 0xc242, label); systemRegisterRead(x0, 0xc242); placeLabel(label)"},
    });
    // Level 0 comes last, because the rows above need a higher one. Whether daifset is allowed
    // there is only decided when the code runs, so a check precedes the write. The other two are
    // refused while decoding.
    fixture.state.exceptionLevel = 0;
    expectOperations(fixture, {
        {"msr spsel, #1 at EL0", 0xD50041BF, undefined},
        {"msr daifset, #2 at EL0", 0xD50342DF,
            "pstateDaifAccessCheck(0x620cd3e4); pstateFieldWriteImmediate(960, 128); checkSignals()"},
        {"eret at EL0", 0xD69F03E0, undefined},
    });
}

// Compares the whole output, including the bookkeeping around an instruction that decode leaves
// out: for nop it returns an empty text. Each breakpoint adds a check of its own, after the start
// of the instruction and before it is counted, in the order of the list.
TEST(A64Decoder, AccountsForEveryInstruction)
{
    DecoderFixture fixture;
    constexpr std::uint32_t nop = 0xD503201F;
    EXPECT_EQ(fixture.decodeWhole(nop), "startInstruction(0x1000, 0, 0xd503201f, 4, 0, 0); countInstruction(1)");
    fixture.breakpoints = {7, 9};
    EXPECT_EQ(fixture.decodeWhole(nop), "startInstruction(0x1000, 0, 0xd503201f, 4, 0, 0); checkBreakpoint(7); "
                                        "checkBreakpoint(9); countInstruction(1)");
    // Emptied so that the last case shows the check of time and signals alone.
    fixture.breakpoints.clear();
    fixture.instruction.address = 0x1FFC; // ends an interval
    EXPECT_EQ(fixture.decodeWhole(nop),
        "startInstruction(0x1ffc, 0, 0xd503201f, 4, 0, 0); checkTimeAndSignals(); countInstruction(1)");
}

// The load writes its result and the new address to the same register, which the architecture
// leaves unpredictable. With choice 0 the load takes place but the writeback is dropped, as zr in
// its place shows. With 1 the instruction is undefined, and with 2 it does nothing.
TEST(A64Decoder, AsksThePolicyAboutOverlappingRegisters)
{
    constexpr std::uint32_t load = 0xF8408400; // ldr x0, [x0], #8
    const struct {
        std::uint32_t choice;
        const char *operations;
    } cases[] = {
        {0, "loadImmediateOffset64(3, x0, x0, zr, 0, 8, 0, 0)"},
        {1, "undefinedInstruction()"},
        {2, ""},
    };
    for (const auto &c : cases) {
        ArchitectureChoices configuration;
        configuration.loadWritebackOverlap = c.choice;
        // The decoder is given a pointer to the policy. Declared before the fixture, the policy is
        // destroyed after it.
        ArchitecturePolicy policy(configuration);
        DecoderFixture fixture;
        fixture.decoder->setUnpredictablePolicy(&policy);
        EXPECT_EQ(fixture.decode(load), c.operations) << c.choice;
    }
}

// Literal pools and whatever else lies beside code is decoded too.
TEST(A64Decoder, EndsUnknownWordsAsUndefined)
{
    // The fixed seed makes a failure repeatable. The generator isn't restarted, so the second
    // round gets other words than the first.
    std::mt19937 random(1);
    for (const bool everything : {false, true}) {
        DecoderFixture fixture;
        // Optional instructions are undefined without their features, so most of the decoder's
        // branches for them would go untested in the first round alone.
        if (everything) {
            CoreFeatures &f = fixture.features;
            f.hasPointerAuthentication = f.hasGenericAuthentication = f.hasCrc32 = f.hasAtomics = f.hasLrcpc = true;
            f.hasLdapurStlur = f.hasCfinvRmifSetf = f.hasAxflagXaflag = f.hasWfetAndWfit = f.branchTargetChecks = true;
            f.memoryTaggingSupportLevel = 3;
            f.acceleratorSupportLevel = 3;
            f.tmeImplementationType = 1;
            f.mopsOption = 1;
            f.floatingPointVersion = f.advancedSimdVersion = 4;
            f.hasFp16 = f.hasFp16Fmlal = f.hasBf16 = f.hasInt8MatrixMultiply = f.hasDotProduct = f.hasComplexNumber = true;
            f.hasRoundingDoublingMultiplyAccumulate = f.hasFrint = f.hasV87FpEnhancements = true;
            f.hasAes = f.hasPmull = f.hasSha1 = f.hasSha256 = true;
            for (unsigned i = 0; i < RuvelCrypto::CryptoFeatures2::Count; ++i)
                f.cryptoFeatures.set(i, true);
        }
        for (int i = 0; i < 200000; ++i) {
            const std::uint32_t word = random();
            const bool isUndefined = fixture.decode(word).find(undefined) != std::string::npos;
            // Text may precede the undefined operation, so it is searched for rather than
            // compared. Nothing behind such a word may be decoded into the same block, because
            // control doesn't get past it.
            ASSERT_FALSE(isUndefined && fixture.result.continueBlock) << std::hex << word;
        }
    }
}

TEST(A64Decoder, AddsWhatFirmwarePatches)
{
    // The unsigned 1 keeps bit 31 from spreading into the upper half when the value is widened,
    // and bit 36 needs a 64-bit 1 to begin with.
    static constexpr std::uint64_t before = 1 << 20, behind = 1 << 22, clearExclusive = 1 << 23, synchronizeData = 1u << 31,
                                   synchronizeContext = std::uint64_t{1} << 36;
    struct Patches : InstructionPatches {
        explicit Patches(std::uint64_t control)
            : InstructionPatches({synchronizeContext, synchronizeData, clearExclusive}, [](const char *, bool) {})
        {
            // The last two numbers are a value and a mask, which compares the upper 11 bits.
            // 0x52800020, mov w0, #1, gives 0x52800000 under the mask and so matches; nop gives
            // 0xD5000000 and doesn't. The three low bits are set in every case, even in the one
            // that adds nothing.
            const Register move{control | 1 | 1 << 4 | 1 << 9, 0x52800000, 0xFFE00000};
            load({&move, 1}, true);
        }
    };
    const struct {
        const char *rule;
        std::uint64_t control;
        const char *operations;
    } cases[] = {
        {"nothing", 0, "moveImmediate(x0, 1)"},
        {"CLREX before", before | clearExclusive, "clearExclusive(); moveImmediate(x0, 1)"},
        {"DSB on both sides", before | behind | synchronizeData, "dataSynchronizationBarrier(3, 0); moveImmediate(x0, 1); dataSynchronizationBarrier(3, 0)"},
        {"ISB", synchronizeContext, "moveImmediate(x0, 1); instructionSynchronizationBarrier(); checkSignals()"},
    };
    DecoderFixture fixture;
    for (const auto &[rule, control, operations] : cases) {
        // The patches live for one turn of the loop only. The state's pointer to them is therefore
        // set anew before anything is decoded.
        Patches patches(control);
        fixture.state.patches = &patches;
        EXPECT_EQ(fixture.decode(0x52800020), operations) << rule;
        // A fresh fixture without patches gives the text to expect, so a patch that touched other
        // instructions would show up here.
        EXPECT_EQ(fixture.decode(0xD503201F), DecoderFixture().decode(0xD503201F)) << rule << ": another instruction";
    }
}

// The same fixture decodes the load before and after the variable is set. The setting therefore
// has to be looked up after the fixture was built, not kept from its construction.
TEST(A64Decoder, TranslatesExclusivesAsPlainAccessesWhenAsked)
{
    constexpr const char *variable = "KORVEX_JX_EXCLUSIVES";
    constexpr std::uint32_t load = 0xC85F7C20, store = 0xC8027C20; // ldxr x0, [x1]; stxr w2, x0, [x1]
    DecoderFixture fixture;
    EXPECT_EQ(fixture.decode(load), "loadExclusive64(3, x0, x1, 0)");
    const EnvironmentSetting setting(variable, "0x40");
    EXPECT_EQ(fixture.decode(load), "loadImmediateOffset64(3, x0, x1, zr, 1, 0, 0, 0)");
    // A plain store can't fail as an exclusive one can, so the status register x2 is set to 0,
    // which means success. Without that, a loop that retries the store would test a stale value.
    EXPECT_EQ(fixture.decode(store), "storeImmediateOffset64(3, x0, x1, zr, 1, 0, 0, 0); moveImmediate64(x2, 0)");
}
