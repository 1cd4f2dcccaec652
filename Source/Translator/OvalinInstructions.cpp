/*
 * Finds the table row that fits a T32 word, and defines the conditions that the rows point to. The
 * search compares the word with a row's mask and value and then asks only the row's isOther
 * condition. Conditions for UNDEFINED and UNPREDICTABLE words are left in the returned row for the
 * caller to test. All data is constant, so calls need no order.
 */
#include "Translator/OvalinInstructions.h"

#include "Translator/Decoder.h"

// Finds the instructions that version 8.1 of the M profile adds to T32. The conditions here tell from the fields of an instruction whether
// it is UNDEFINED, UNPREDICTABLE, or another instruction. The rows of OvalinInstructions.inc name them.

namespace {

constexpr std::uint32_t bits(std::uint32_t word, unsigned high, unsigned low) { return extractBits(word, high, low); }
constexpr bool bit(std::uint32_t word, unsigned number) { return testBit(word, number); }
// Whether the number of a general register is that of the stack pointer or the PC
constexpr bool isSpecial(std::uint32_t number) { return (number & 13) == 13; }

// The numbers of the vector registers Qd, Qn and Qm. The highest bit of each is in a field of its own.
constexpr std::uint32_t vectorD(std::uint32_t word) { return bit(word, 22) << 3 | bits(word, 15, 13); }
constexpr std::uint32_t vectorN(std::uint32_t word) { return bit(word, 7) << 3 | bits(word, 19, 17); }
constexpr std::uint32_t vectorM(std::uint32_t word) { return bit(word, 5) << 3 | bits(word, 3, 1); }
// Compares the destination with each source; two equal sources alone don't count.
constexpr bool overlaps(std::uint32_t word) { return vectorD(word) == vectorM(word) || vectorD(word) == vectorN(word); }

// The last register of VSCCLRM
constexpr std::uint32_t lastDouble(std::uint32_t word) { return (bit(word, 22) << 4 | bits(word, 15, 12)) + bits(word, 7, 1) - 1; }
// Bit 22 is the lowest bit of the first register here, but the highest in lastDouble: with 0001 in
// bits 15 to 12 and bit 22 set, the first register is 3 here and 17 there. If first register and
// count are both 0, the result wraps to 0xFFFFFFFF, so the rules cast it to a signed number, -1,
// before they compare.
constexpr std::uint32_t lastSingle(std::uint32_t word) { return (bits(word, 15, 12) << 1 | bit(word, 22)) + bits(word, 7, 0) - 1; }

// The condition is pasted into a lambda without captures, which converts to the function pointer
// in OvalinRule. It can only use "word" and what is visible at file scope; a rule that needs the
// IT state must be written out, like InItBlock.
#define RULE(name, text, condition) \
    constexpr OvalinRule name{text, [](std::uint32_t word, bool) -> bool { return condition; }}

// --- What makes a word another instruction, or UNDEFINED
RULE(SizeIs3, "", bits(word, 21, 20) == 3);
RULE(MiddleSizeIs3, "", bits(word, 19, 18) == 3);
RULE(MiddleSizeIs2, "", bits(word, 19, 18) == 2);
RULE(MiddleSizeIsNot0, "", bits(word, 19, 18) != 0);
RULE(MiddleSizeIsWide, "", bits(word, 19, 18) > 1);
RULE(NoFloatSize, "", bits(word, 19, 18) == 0 || bits(word, 19, 18) == 3);
// The mask 5 ignores bit 8, so 100 and 110 in bits 9 to 7 match: bit 9 set and bit 7 clear.
RULE(NoRounding, "", bits(word, 19, 18) == 0 || bits(word, 19, 18) == 3 || (bits(word, 9, 7) & 5) == 4);
RULE(LowSizeIs0, "", bits(word, 8, 7) == 0);
RULE(LowSizeIs3, "", bits(word, 8, 7) == 3);
RULE(LowSizeIsNot2, "", bits(word, 8, 7) != 2);
RULE(LowSizeIsNot3, "", bits(word, 8, 7) != 3);
RULE(LowSizeIsNarrow, "", bits(word, 8, 7) < 2);
RULE(NarrowsNothing, "", bits(word, 20, 19) == 0);
RULE(NotOneSize, "", bits(word, 20, 19) == 0 || bits(word, 20, 19) == 3);
// In the four gather rules, elements as wide as the access need bit 28 set, as there is nothing to
// extend. For bytes, size 0 needs it, sizes 1 and 2 pass either way, and 3 never passes.
RULE(NoByteGather, "", bits(word, 8, 7) == 3 || (bits(word, 8, 7) == 0 && !bit(word, 28)));
RULE(NoHalfwordGather, "", bits(word, 8, 7) == 0 || bits(word, 8, 7) == 3 || (bits(word, 8, 7) == 1 && !bit(word, 28)));
RULE(NoWordGather, "", bits(word, 8, 7) != 2 || !bit(word, 28));
RULE(NoDoublewordGather, "", bits(word, 8, 7) != 3 || !bit(word, 28));
RULE(NoHalfwordStore, "", bits(word, 8, 7) == 0 || bits(word, 8, 7) == 3);
RULE(NeitherIndexed, "", !bit(word, 24) && !bit(word, 21));
RULE(NoExtendingAccess, "", bits(word, 8, 7) == 3 || (!bit(word, 24) && !bit(word, 21)));
RULE(SelectsFromStackPointer, "", bits(word, 3, 0) == 13);
RULE(NoVectorComparison, "", !bit(word, 12) && bit(word, 0));
RULE(HasNoScalar, "", !bit(word, 28) && bits(word, 3, 0) == 13);
RULE(NotForLogic, "", (bits(word, 11, 8) & 13) == 13);
// Lets through the even values up to 12, and 13.
RULE(NotInverted, "", bits(word, 11, 8) >= 14 || (bit(word, 8) && bits(word, 11, 8) != 13));
RULE(NoConstant, "", bits(word, 11, 8) == 15 && bit(word, 5));
RULE(NoDuplicateSize, "", bit(word, 22) && bit(word, 5));
RULE(NoLane, "", !bit(word, 22) && bits(word, 6, 5) == 2);
RULE(NoReadableLane, "", !bit(word, 22) && (bits(word, 6, 5) == 2 || (bits(word, 6, 5) == 0 && bit(word, 23))));
RULE(NoFraction, "", !bit(word, 21) || (!bit(word, 20) && !bit(word, 9)));
RULE(ExchangesUnsigned, "", bit(word, 12) && bit(word, 28));

// --- What is UNPREDICTABLE. Users choose the behaviour of a case by its text, which is that of the architecture's manual, down to its
// blanks.
constexpr OvalinRule InItBlock{"InITBlock()", [](std::uint32_t, bool inItBlock) { return inItBlock; }};
// Never reported: the instructions do the same in a VPT block
constexpr OvalinRule InVptBlock{"InVPTBlock()", [](std::uint32_t, bool) { return false; }};
constexpr OvalinRule BeforeVersion8_1{"!HasArchVersion(Qorv8p1)", [](std::uint32_t, bool) { return false; }}; // earlier versions don't use these rows
// The mask leaves out bit 13, so a list with only that bit counts as empty.
RULE(NoRegisters, "BitCount(registers) < 1", !(word & 0xDFFF));
RULE(BranchAlways, "bcond == '111x'", bits(word, 21, 18) >= 14);
RULE(SelectsAlways, "fcond == '111x'", bits(word, 7, 4) >= 14);
RULE(SelectsStackPointer, "Rd    == '11x1' || Rn == '1101'", isSpecial(bits(word, 11, 8)) || bits(word, 19, 16) == 13);
// The field of RdaHi lacks the lowest bit, which is 1: 010 means register 5, and 110 the stack
// pointer. RdaLo in the next rule is even, so 010 means register 4 there.
RULE(ShiftOverlapsHigh, "RdaHi == '110' || Rm == '11x1' || Rm == RdaHi:'1'",
     bits(word, 11, 9) == 6 || isSpecial(bits(word, 15, 12)) || bits(word, 15, 12) == (bits(word, 11, 9) << 1 | 1));
RULE(ShiftOverlapsLow, "Rm    == RdaLo:'0'", bits(word, 15, 12) == bits(word, 19, 17) << 1);
RULE(ShiftOverlaps, "Rda == '11x1' || Rm == '11x1' || Rm == Rda",
     isSpecial(bits(word, 19, 16)) || isSpecial(bits(word, 15, 12)) || bits(word, 15, 12) == bits(word, 19, 16));
RULE(HighIsStackPointer, "RdaHi == '110'", bits(word, 11, 9) == 6);
RULE(SumIsStackPointer, "RdaHi == '110'", bits(word, 22, 20) == 6);
RULE(RdaIsSpecial, "Rda == '11x1'", isSpecial(bits(word, 19, 16)));
RULE(ResultIsSpecial, "Rda == '11x1'", isSpecial(bits(word, 15, 12)));
// This rule and the next two test the same field, but can't be merged because their texts differ.
RULE(RdmIsSpecial, "Rdm == '11x1'", isSpecial(bits(word, 3, 0)));
RULE(RmIsSpecial, "Rm == '11x1'", isSpecial(bits(word, 3, 0)));
RULE(RmIsSpecialToo, "Rm   == '11x1'", isSpecial(bits(word, 3, 0)));
RULE(RmIsStackPointer, "Rm == '1101'", bits(word, 3, 0) == 13);
RULE(OddRmIsStackPointer, "Rm == '110'", bits(word, 3, 1) == 6);
RULE(RnIsSpecial, "Rn == '11x1'", isSpecial(bits(word, 19, 16)));
RULE(RnIsStackPointer, "Rn == '1101'", bits(word, 19, 16) == 13);
RULE(RnIsPc, "Rn == '1111'", bits(word, 19, 16) == 15);
RULE(RnIsPcOfGather, "Rn   == '1111'", bits(word, 19, 16) == 15);
// A clear bit 24 means post-indexed, which writes the base whatever bit 21 says. The next rule
// looks at bit 21 alone.
RULE(WritesStackPointer, "Rn == '1101' && W == '1'", bits(word, 19, 16) == 13 && (bit(word, 21) || !bit(word, 24)));
RULE(WritesBackStackPointer, "Rn == '1101' && W == '1'", bits(word, 19, 16) == 13 && bit(word, 21));
RULE(RtIsSpecial, "Rt == '11x1'", isSpecial(bits(word, 15, 12)));
RULE(LaneRtIsSpecial, "Rt  == '11x1'", isSpecial(bits(word, 15, 12)));
RULE(FirstIsSpecial, "Rt  == '11x1'", isSpecial(bits(word, 3, 0)));
RULE(SecondIsSpecial, "Rt2 == '11x1'", isSpecial(bits(word, 19, 16)));
RULE(SecondOverlaps, "Rt2 == '11x1' || Rt == Rt2", isSpecial(bits(word, 19, 16)) || bits(word, 19, 16) == bits(word, 3, 0));
RULE(OverlapsM, "D:Qd == M:Qm", vectorD(word) == vectorM(word));
RULE(OverlapsBase, "D:Qd == M:Qm", vectorD(word) == vectorN(word)); // the instruction's Qm is in the field of Qn
RULE(WideOverlapsM, "D:Qd == M:Qm && size == '10'", vectorD(word) == vectorM(word) && bits(word, 21, 20) == 2);
RULE(WideOverlaps, "size == '10' && (D:Qd == M:Qm || D:Qd == N:Qn)", bits(word, 21, 20) == 2 && overlaps(word));
RULE(SingleOverlapsM, "D:Qd == M:Qm && sz == '1'", vectorD(word) == vectorM(word) && bit(word, 20));
RULE(SingleOverlaps, "sz == '1' && (Da:Qda == M:Qm || Da:Qda == N:Qn)", bit(word, 20) && overlaps(word));
RULE(LongOverlaps, "sz == '1' && (D:Qd == M:Qm || D:Qd == N:Qn)", bit(word, 28) && overlaps(word));
RULE(LongOverlapsN, "D:Qd == N:Qn && sz == '1'", vectorD(word) == vectorN(word) && bit(word, 28));
RULE(NoComparison, "fcA == '0' && fcB == '1'", !bit(word, 12) && bit(word, 5));
// A pair that starts at 6 ends at 7, the last vector register; four registers can start at 4 at
// the latest.
RULE(BeyondPair, "UInt(D:Qd) > 6", vectorD(word) > 6);
RULE(BeyondFour, "UInt(D:Qd) > 4", vectorD(word) > 4);
RULE(OffsetIsScaled, "os   == '1'", bit(word, 0));
RULE(StoreOffsetIsScaled, "os == '1'", bit(word, 0));
// The constant is a set of 16 numbers, indexed by bit 22 followed by bits 15 to 13. Its bits 0 and
// 3 to 11 are set, so 1, 2 and 12 to 15 pass: for 2, the shift gives 0x3FE, whose lowest bit is
// clear.
RULE(NoSystemRegister, "(regh:regl) IN {'10xx', '01xx', '0011', '0000'}", (0x0FF9 >> vectorD(word) & 1) != 0);
RULE(BeyondDoubles, "topReg > 31", static_cast<std::int32_t>(lastDouble(word)) > 31);
RULE(BeyondSingles, "topReg > 63", static_cast<std::int32_t>(lastSingle(word)) > 63);
// Above 31, single registers exist only as halves of doubles, so a list must end at an odd number:
// 33 passes, 32 doesn't.
RULE(HalfADouble, "topReg > 31 && topReg[0] == '0'", static_cast<std::int32_t>(lastSingle(word)) > 31 && !(lastSingle(word) & 1));

#undef RULE

// The trailing arguments of a row fill the array of UNPREDICTABLE cases. Unused places become
// null, and more than five don't compile.
constexpr OvalinInstruction instructions[] = {
#define OVALIN(name, mask, value, group, isOther, undefinedBits, isUndefined, fixedMask, fixedValue, firstCase, ...) \
    {OvalinEncoding::name, #name, mask, value, OvalinGroup::group, isOther, undefinedBits, isUndefined, fixedMask, fixedValue, firstCase, {__VA_ARGS__}},
#include "Translator/OvalinInstructions.inc"
};

}

std::span<const OvalinInstruction> getOvalinInstructions() { return instructions; }

const OvalinInstruction *findOvalinInstruction(std::uint32_t word)
{
    // The first fitting row wins, so the order of rows matters where masks overlap. A row that
    // isOther rejects doesn't end the search: a later one can still match. The IT state is passed
    // as false, so isOther mustn't depend on it.
    for (const OvalinInstruction &instruction : instructions)
        if ((word & instruction.mask) == instruction.value && !(instruction.isOther && instruction.isOther->holds(word, false)))
            return &instruction;
    return nullptr;
}
