/*
 * Maps the opcode and bit U of an instruction to an operation, its elements and the sizes it
 * exists in. The integer and shift tables are indexed by opcode and then by U, the long
 * instructions by opcode alone. A row for a missing instruction still names an operation, so a
 * decoder must test the size with isAllowed() before it uses the row. Shifts go through
 * shiftRow(), which keeps the index inside its two tables and marks a missing instruction by its
 * direction.
 */
#pragma once

#include "Translator/VectorOperations.h"

#include <optional>

// Tables that the vector instructions of A64 and AArch32 share. They give the operation for the opcode field of an instruction and for its
// bit U, which mostly chooses unsigned elements.
namespace vectors {

using enum VectorTwoSource;

constexpr VectorElement Any = VectorElement::Integer, Sign = VectorElement::SignedInteger, Float = VectorElement::Float;

// The sizes that an instruction accepts, to be tested by isAllowed(). AllSizes is 0, so a
// zero-initialized row would accept every size; entries without an instruction must therefore be
// written out as "none".
enum Sizes : std::uint8_t { AllSizes, UpTo32Bits, Only64Bits, Only16And32Bits, OnlyBytes, NoSize };

// The vector and the scalar form are checked separately. SaturatingAdd has both in all sizes, Add
// has scalars of 64 bits only, and HalvingAdd has no scalar form at all.
struct IntegerRow {
    VectorTwoSource operation;
    VectorElement element;
    Sizes vectorSizes, scalarSizes;
};
// The operation And means nothing here. What makes the entry invalid is NoSize, for which
// isAllowed() returns false whatever the size.
constexpr IntegerRow none{And, Any, NoSize, NoSize};

// Instructions on three registers with elements of one size.
constexpr IntegerRow integerThreeSame[][2] = {
    {{HalvingAdd, Sign, UpTo32Bits, NoSize}, {HalvingAdd, Any, UpTo32Bits, NoSize}},
    {{SaturatingAdd, Sign, AllSizes, AllSizes}, {SaturatingAdd, Any, AllSizes, AllSizes}},
    {{RoundingHalvingAdd, Sign, UpTo32Bits, NoSize}, {RoundingHalvingAdd, Any, UpTo32Bits, NoSize}},
    {none, none}, // see "logical"
    {{HalvingSubtract, Sign, UpTo32Bits, NoSize}, {HalvingSubtract, Any, UpTo32Bits, NoSize}},
    {{SaturatingSubtract, Sign, AllSizes, AllSizes}, {SaturatingSubtract, Any, AllSizes, AllSizes}},
    {{Greater, Sign, AllSizes, Only64Bits}, {Greater, Any, AllSizes, Only64Bits}},
    {{GreaterOrEqual, Sign, AllSizes, Only64Bits}, {GreaterOrEqual, Any, AllSizes, Only64Bits}},
    {{Shift, Sign, AllSizes, Only64Bits}, {Shift, Any, AllSizes, Only64Bits}},
    {{SaturatingShift, Sign, AllSizes, AllSizes}, {SaturatingShift, Any, AllSizes, AllSizes}},
    {{RoundingShift, Sign, AllSizes, Only64Bits}, {RoundingShift, Any, AllSizes, Only64Bits}},
    {{SaturatingRoundingShift, Sign, AllSizes, AllSizes}, {SaturatingRoundingShift, Any, AllSizes, AllSizes}},
    {{Maximum, Sign, UpTo32Bits, NoSize}, {Maximum, Any, UpTo32Bits, NoSize}},
    {{Minimum, Sign, UpTo32Bits, NoSize}, {Minimum, Any, UpTo32Bits, NoSize}},
    {{AbsoluteDifference, Sign, UpTo32Bits, NoSize}, {AbsoluteDifference, Any, UpTo32Bits, NoSize}},
    {{AccumulateAbsoluteDifference, Sign, UpTo32Bits, NoSize}, {AccumulateAbsoluteDifference, Any, UpTo32Bits, NoSize}},
    {{Add, Any, AllSizes, Only64Bits}, {Subtract, Any, AllSizes, Only64Bits}},
    {{TestBits, Any, AllSizes, Only64Bits}, {Equal, Any, AllSizes, Only64Bits}},
    {{MultiplyAdd, Any, UpTo32Bits, NoSize}, {MultiplySubtract, Any, UpTo32Bits, NoSize}},
    {{Multiply, Any, UpTo32Bits, NoSize}, {PolynomialMultiply, Any, OnlyBytes, NoSize}},
    {{MaximumPairwise, Sign, UpTo32Bits, NoSize}, {MaximumPairwise, Any, UpTo32Bits, NoSize}},
    {{MinimumPairwise, Sign, UpTo32Bits, NoSize}, {MinimumPairwise, Any, UpTo32Bits, NoSize}},
    {{DoublingMultiplyHigh, Sign, Only16And32Bits, Only16And32Bits},
     {RoundingDoublingMultiplyHigh, Sign, Only16And32Bits, Only16And32Bits}},
    {{AddPairwise, Any, AllSizes, NoSize}, none},
};

// The first index is the size field, which these instructions don't need for a size because they
// work on single bits; the second is U. Size 1 gives AndNot for U = 0 and SelectByDestination for
// U = 1.
constexpr VectorTwoSource logical[][2] = {
    {And, Xor}, {AndNot, SelectByDestination}, {Or, InsertWhereSet}, {OrNot, InsertWhereClear},
};

using FloatRow = std::optional<VectorTwoSource>;

// The sizes are those of the narrower elements: size 1 with the shape Long takes 16-bit sources
// and gives 32-bit results. Opcode 9, DoublingMultiplyAdd, exists only for sizes 1 and 2 and for U
// = 0.
struct LongRow {
    VectorTwoSource operation;
    VectorShape shape;
    Sizes sizes;
    bool allowsU; // whether U can be 1; where the result is narrower, that chooses rounding
};

// Instructions whose result or sources have wider elements.
constexpr LongRow threeDifferent[] = {
    {Add, VectorShape::Long, UpTo32Bits, true},
    {Add, VectorShape::Wide, UpTo32Bits, true},
    {Subtract, VectorShape::Long, UpTo32Bits, true},
    {Subtract, VectorShape::Wide, UpTo32Bits, true},
    {AddHighHalf, VectorShape::Narrow, UpTo32Bits, true},
    {AccumulateAbsoluteDifference, VectorShape::Long, UpTo32Bits, true},
    {SubtractHighHalf, VectorShape::Narrow, UpTo32Bits, true},
    {AbsoluteDifference, VectorShape::Long, UpTo32Bits, true},
    {MultiplyAdd, VectorShape::Long, UpTo32Bits, true},
    {DoublingMultiplyAdd, VectorShape::Long, Only16And32Bits, false},
    {MultiplySubtract, VectorShape::Long, UpTo32Bits, true},
    {DoublingMultiplySubtract, VectorShape::Long, Only16And32Bits, false},
    {Multiply, VectorShape::Long, UpTo32Bits, true},
    {DoublingMultiply, VectorShape::Long, Only16And32Bits, false},
    {PolynomialMultiply, VectorShape::Long, OnlyBytes, false},
    {PolynomialMultiply, VectorShape::Long, NoSize, false},
};

// The size is the log2 of an element's bytes and has to be from 0 to 3, since AllSizes accepts it
// without a look. NoSize ends in the default case.
constexpr bool isAllowed(std::uint32_t size, Sizes sizes)
{
    switch (sizes) {
    case AllSizes: return true;
    case UpTo32Bits: return size < 3;
    case Only64Bits: return size == 3;
    case Only16And32Bits: return size == 1 || size == 2;
    case OnlyBytes: return size == 0;
    default: return false;
    }
}

// A default row has the direction None, which says that there is no such instruction. Its
// operation is Shift all the same, so the direction has to be looked at first.
struct ShiftRow {
    enum Direction : std::uint8_t { None, Right, Left } direction = None;
    VectorTwoSource operation = Shift;
    VectorElement element = Any;
    VectorShape shape = VectorShape::Same;
    // This Only64Bits differs from the one in Sizes in type and value, which is why the tables
    // have to write ShiftRow::Only64Bits.
    enum ScalarForm : std::uint8_t { NoScalar, Only64Bits, AnySize } scalarForm = NoScalar;
};

// Shifts by a constant. Odd opcodes below 16 don't exist.
constexpr ShiftRow shiftsOfOneSize[][2] = {
    {{ShiftRow::Right, Shift, Sign, VectorShape::Same, ShiftRow::Only64Bits},
     {ShiftRow::Right, Shift, Any, VectorShape::Same, ShiftRow::Only64Bits}},
    {{ShiftRow::Right, AccumulateShifted, Sign, VectorShape::Same, ShiftRow::Only64Bits},
     {ShiftRow::Right, AccumulateShifted, Any, VectorShape::Same, ShiftRow::Only64Bits}},
    {{ShiftRow::Right, RoundingShift, Sign, VectorShape::Same, ShiftRow::Only64Bits},
     {ShiftRow::Right, RoundingShift, Any, VectorShape::Same, ShiftRow::Only64Bits}},
    {{ShiftRow::Right, AccumulateRoundingShifted, Sign, VectorShape::Same, ShiftRow::Only64Bits},
     {ShiftRow::Right, AccumulateRoundingShifted, Any, VectorShape::Same, ShiftRow::Only64Bits}},
    {{}, {ShiftRow::Right, InsertShifted, Any, VectorShape::Same, ShiftRow::Only64Bits}},
    {{ShiftRow::Left, Shift, Sign, VectorShape::Same, ShiftRow::Only64Bits},
     {ShiftRow::Left, InsertShifted, Any, VectorShape::Same, ShiftRow::Only64Bits}},
    {{}, {ShiftRow::Left, SaturatingShiftToUnsigned, Sign, VectorShape::Same, ShiftRow::AnySize}},
    {{ShiftRow::Left, SaturatingShift, Sign, VectorShape::Same, ShiftRow::AnySize},
     {ShiftRow::Left, SaturatingShift, Any, VectorShape::Same, ShiftRow::AnySize}},
};

// Shifts by a constant that narrow or widen the elements. The first row is for opcode 16.
constexpr ShiftRow shiftsOfTwoSizes[][2] = {
    {{ShiftRow::Right, Shift, Any, VectorShape::Narrow},
     {ShiftRow::Right, SaturatingShiftToUnsigned, Sign, VectorShape::Narrow, ShiftRow::AnySize}},
    {{ShiftRow::Right, RoundingShift, Any, VectorShape::Narrow},
     {ShiftRow::Right, SaturatingRoundingShiftToUnsigned, Sign, VectorShape::Narrow, ShiftRow::AnySize}},
    {{ShiftRow::Right, SaturatingShift, Sign, VectorShape::Narrow, ShiftRow::AnySize},
     {ShiftRow::Right, SaturatingShift, Any, VectorShape::Narrow, ShiftRow::AnySize}},
    {{ShiftRow::Right, SaturatingRoundingShift, Sign, VectorShape::Narrow, ShiftRow::AnySize},
     {ShiftRow::Right, SaturatingRoundingShift, Any, VectorShape::Narrow, ShiftRow::AnySize}},
    {{ShiftRow::Left, Shift, Sign, VectorShape::Long}, {ShiftRow::Left, Shift, Any, VectorShape::Long}},
};

// Opcode 10 takes row 5 of the first table: a left Shift for U = 0, InsertShifted for U = 1.
// Opcode 17 takes row 1 of the second, where both entries narrow.
constexpr ShiftRow shiftRow(std::uint32_t opcode, bool u)
{
    // Odd opcodes must be sorted out before the division, which would give opcode 11 the row of
    // opcode 10.
    if (opcode < 16)
        return opcode & 1 ? ShiftRow{} : shiftsOfOneSize[opcode / 2][u];
    // The second table has five rows, for opcodes 16 to 20; larger ones would read behind its end.
    return opcode <= 20 ? shiftsOfTwoSizes[opcode - 16][u] : ShiftRow{};
}

}
