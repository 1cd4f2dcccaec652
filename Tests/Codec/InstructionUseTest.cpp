// Tests what the codec tells about a decoded instruction: the registers that it reads and writes, the bytes that it loads and stores, the
// types of its operands, and whether its record is valid.

#include "Codec/Categories.h"
#include "Codec/OperandShape.h"
#include "Codec/RegisterModel.h"
#include "Codec/Validation.h"

#include <gtest/gtest.h>

using namespace Icodec;

namespace {

constexpr std::uint32_t registers(unsigned rd, unsigned rn = 0, unsigned rm = 0, unsigned rt = 0, unsigned rt2 = 0)
{
    return rd | rn << 8 | rm << 14 | rt << 20 | rt2 << 26;
}

// The size of vector registers, which a record has in the same word as the register numbers
constexpr unsigned single = 2 << 5, doubled = 3 << 5, quad = 4 << 5;

GenericInstruction make(Category category, const char *operation, std::uint32_t registers, std::uint64_t immediate = 0, std::uint32_t operands = 0)
{
    GenericInstruction record{};
    record.category = category;
    record.operation = static_cast<std::uint8_t>(findOperation(category, operation));
    record.registers = registers;
    record.immediate = immediate;
    record.operands = operands;
    return record;
}

constexpr ExtensionView S = ExtensionView::S, D = ExtensionView::D, Q = ExtensionView::Q;
// Sets of floating-point registers have bits 0 to 31 for AArch32's registers S, D or Q, as the view says, and bits 32 to 63 for AArch64's V0 to V31.
constexpr std::uint64_t v(unsigned number) { return 1ull << (32 + number); }

} // namespace

TEST(InstructionUse, TellsCoreRegisters)
{
    EXPECT_EQ(coreRegistersRead(make(DpReg, "add", registers(0, 1, 2), 5, 0)), 6u);
    EXPECT_EQ(coreRegistersRead(make(DpReg, "add", registers(0, 1, 2), 5, 1)), 0x26u);
    EXPECT_EQ(coreRegistersRead(make(Bitfield, "bfc", registers(3), 31 << 13)), 0u);
    EXPECT_EQ(coreRegistersRead(make(Bitfield, "bfc", registers(3), 30 << 13)), 8u);
    EXPECT_EQ(coreRegistersRead(make(LoadStoreImm, "str", registers(0, 1, 0, 2, 3), 0, 0xcc00)), 0xeu);
    EXPECT_EQ(coreRegistersRead(make(LoadStoreImm, "str", registers(0, 1, 0, 2, 3), 0, 0xd000)), 6u);
    EXPECT_EQ(coreRegistersWritten(make(MoveBankedReg, "mrs", registers(0, 0, 0, 4))), 16u);

    const GenericInstruction pop = make(PushPop, "pop", 0, 0x8030);
    EXPECT_EQ(coreRegistersWritten(pop), 0x8030u);
    EXPECT_EQ(bytesLoaded(pop), 12u);
    EXPECT_EQ(specialRegistersRead(pop), UsesSP);
    EXPECT_EQ(bytesLoaded(make(Vldmstm, "fldmx", registers(0, 1), 4)), 36u);
    EXPECT_EQ(bytesStored(make(VldstMultiple, "vst1", registers(0, 1) | quad, 2)), 32u);

    const GenericInstruction unknown = make(Unrecognised, "", 0);
    EXPECT_EQ(coreRegistersRead(unknown), ~0ull);
    EXPECT_EQ(bytesStored(unknown), 4294967295u);
    GenericInstruction none{};
    none.category = 201;
    EXPECT_EQ(coreRegistersRead(none), 0u);
}

TEST(InstructionUse, TellsExtensionRegisters)
{
    const GenericInstruction widening = make(Vexa3RegL, "vaddl", registers(0, 5, 6, 0, 2) | doubled);
    EXPECT_EQ(extRegistersWritten(widening, S), 0xf00 | v(2));
    EXPECT_EQ(extRegistersWritten(widening, D), 0x30 | v(2));
    EXPECT_EQ(extRegistersWritten(widening, Q), 4 | v(2));

    const GenericInstruction hash = make(Crypto3RegQSQ, "sha1c", registers(0, 2, 3, 0, 1) | quad);
    EXPECT_EQ(extRegistersRead(hash, S), 0xf0 | 4 | 0xf000 | v(1) | v(2) | v(3));

    const GenericInstruction lane = make(VdupScalar, "vdup", quad, 3 << 24 | 1 << 16, 22 << 16);
    EXPECT_EQ(extRegistersRead(lane, S), 1u << 7);
    EXPECT_EQ(extRegistersRead(lane, D), 8 | v(3));
    EXPECT_EQ(extRegistersRead(lane, Q), 2 | v(3));

    EXPECT_EQ(extRegistersRead(make(Vext, "vext", registers(0, 1, 2) | doubled, 0), D), 2 | v(1));
    EXPECT_EQ(extRegistersRead(make(Vext, "vext", registers(0, 1, 2) | doubled, 3), D), 6 | v(1) | v(2));
    EXPECT_EQ(extRegistersRead(make(Vext, "vext", registers(0, 1, 2) | quad, 9), D), 8u | 0x30);
    EXPECT_EQ(extRegistersRead(make(Vtb, "vtbl", registers(0, 4, 1) | doubled, 2), D), 0x32 | v(1));
    EXPECT_EQ(statusUse(make(Vexa3RegSame, "vqadd", quad)), WritesFpStatus);
    EXPECT_EQ(statusUse(make(Mrs, "mrs", 0)), ReadsQFlag | ReadsGEFlags);
}

TEST(InstructionUse, KnowsOperandTypes)
{
    constexpr unsigned s16 = 1, i32 = 10, f32 = 18, f64 = 19, unsigned8 = 4, untyped8 = 20;
    const GenericInstruction widening = make(Vexa3RegL, "vaddl", doubled, 0, s16 << 16);
    EXPECT_EQ(operandDataType(widening, 0), i32);
    EXPECT_EQ(operandDataType(widening, 1), s16);
    EXPECT_EQ(operandDataType(make(Vexa3RegL, "vmull", doubled, 0, 15 << 16), 0), 44u);
    EXPECT_EQ(operandDataType(make(Vexa2RegNShift, "vqshrun", quad, 0, s16 << 16), 0), unsigned8);
    EXPECT_EQ(operandDataType(make(Vexa3RegSame, "vcgt", quad, 0, 0), 0), untyped8);
    EXPECT_EQ(operandShape(make(Vcvt, "vcvt", registers(0, f64) | single, 0, f32 << 16)), OperandShape::Wide);
    EXPECT_EQ(operandShape(make(Vcvt, "vcvtb", registers(0, 17) | single, 0, f64 << 16)), OperandShape::Narrow);
}

TEST(RegisterModel, NumbersRegistersAsTheStateDoes)
{
    const GenericInstruction push = make(PushPop, "push", 0, 0x4010), pop = make(PushPop, "pop", 0, 0x8010), call = make(BranchImm, "bl", 0);
    EXPECT_EQ(aarch32RegisterModel.registersRead(push), 0x6010u);
    EXPECT_EQ(aarch32RegisterModel.specialRegistersRead(push), 3u);
    EXPECT_EQ(aarch32RegisterModel.registersWritten(pop), 0xa010u);
    EXPECT_EQ(aarch32RegisterModel.specialRegistersWritten(pop), 5u);
    EXPECT_EQ(aarch64RegisterModel.registersWritten(call), 1u << 30);
    EXPECT_EQ(aarch64RegisterModel.specialRegistersWritten(call), 6u);
    const GenericInstruction add = make(DpImm, "add", registers(0, 32));
    EXPECT_EQ(aarch64RegisterModel.registersRead(add), 0u);
    EXPECT_EQ(aarch64RegisterModel.specialRegistersRead(add), 1u);
    EXPECT_EQ(aarch32RegisterModel.registersRead(make(Unrecognised, "", 0)), 0xffffu);
    EXPECT_EQ(aarch32RegisterModel.specialRegistersRead(make(Unrecognised, "", 0)), 7u);
}

// The result is 0 for a valid record, otherwise an error code that stands for the field.
TEST(Validation, TellsWhichFieldIsWrong)
{
    GenericInstruction rotated = make(DpImm, "add", 0, 0, 16);
    EXPECT_EQ(validate(rotated), 0u);
    rotated.form = 1;
    EXPECT_EQ(validate(rotated), 0x1000002fu);
    rotated.operands = 128;
    EXPECT_EQ(validate(rotated), 0u);

    GenericInstruction hint{};
    hint.category = Hint;
    hint.operation = 250;
    EXPECT_EQ(validate(hint), 0u);

    const struct { GenericInstruction record; Result result; } cases[] = {
        {make(DpImm, "add", registers(34)), 0x10000008},
        {make(DpImm, "add", registers(33)), 0},
        {make(DpReg, "add", 0, 40, 1), 0x1000000b},
        {make(DpReg, "add", 0, 40, 2), 0},
        {make(LoadStoreImm, "ldr", registers(0, 0, 0, 0, 40), 0, 0xc800), 0},
        {make(LoadStoreImm, "ldr", registers(0, 0, 0, 0, 40), 0, 0xcc00), 0x10000010},
        {make(LoadStoreImm, "ldr", 0, 0, 0x800), 0x10000035},
        {make(LoadStoreMultiple, "ldm", 0, 1, 2), 0x10000036},
        {make(LoadStoreMultiple, "ldm", 0, 1, 13), 0},
        {make(Vexa3RegSame, "vhadd", quad, 0, 14 << 16), 0x10000049},
        {make(Vexa3RegSame, "vhadd", quad, 0, 17 << 16), 0},
        {make(Vexa3RegSame, "vhadd", quad, 0, 24 << 16), 0x10000049},
        {make(AutSigSrc2, "pacga", 0), 0},
        {make(WmmxMisc1reg, "wzero", registers(0, 0, 0, 16)), 0x10000018},
        {make(ExtractElement, "ext", 0, 4, 0x140), 0x1000001d},
    };
    for (const auto &test : cases)
        EXPECT_EQ(validate(test.record), test.result) << categoryName(test.record.category);
}
