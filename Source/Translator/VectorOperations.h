#pragma once

#include <cstdint>

// The operations of vector instructions, and the form of their operands. Scalars are vectors of a single element.

enum class VectorElement : std::uint8_t { Integer, SignedInteger, Float }; // Integer: unsigned, or the sign makes no difference

// Which operands have elements twice as wide as VectorForm::size says.
enum class VectorShape : std::uint8_t {
    Same,     // none
    Long,     // the result
    Wide,     // the result and the first source
    Narrow,   // the sources
};

struct VectorForm {
    VectorElement element = VectorElement::Integer;
    std::uint32_t size = 0;                // log2 of an element's bytes
    std::uint32_t count = 0;
    VectorShape shape = VectorShape::Same;
    bool clearsRest = false;               // the rest of the destination register becomes 0; otherwise it stays
    bool upperHalf = false;                // the narrower operands are in upper halves of registers

    constexpr bool widensResult() const { return shape == VectorShape::Long || shape == VectorShape::Wide; }
    constexpr std::uint32_t bytesOfResult() const { return count << (size + widensResult()); }
};

// Fills 64 bits with elements that all have this value. Bits that don't fit into an element are dropped.
constexpr std::uint64_t inEachElement(std::uint64_t value, std::uint32_t size)
{
    const unsigned width = 8u << size;
    if (width < 64)
        value &= (std::uint64_t{1} << width) - 1;
    for (unsigned filled = width; filled < 64; filled *= 2)
        value |= value << filled;
    return value;
}

enum class VectorOneSource : std::uint8_t {
    CountLeadingSigns, CountLeadingZeros, CountOnes, Not, ReverseBits,
    SaturatingAbsolute, SaturatingNegate, Absolute, Negate,
    IsNegativeOrZero, IsNegative, IsZero, IsPositiveOrZero, IsPositive,
    RoundToNearestEven, RoundToNearestAway, RoundUp, RoundDown, RoundExact, RoundTowardsZero, RoundCurrentMode,
    ReciprocalEstimate, ReciprocalExponent, ReciprocalSquareRootEstimate, SquareRoot,
    AddPairs, AccumulatePairs,
    ShiftLeftByWidth, Narrow, SaturatingNarrow, SaturatingNarrowToUnsigned,
};

enum class VectorTwoSource : std::uint8_t {
    And, AndNot, Or, OrNot, Xor,
    SelectByDestination, InsertWhereSet, InsertWhereClear,
    Add, Subtract, SaturatingAdd, SaturatingSubtract, HalvingAdd, HalvingSubtract, RoundingHalvingAdd,
    AddHighHalf, SubtractHighHalf, RoundingAddHighHalf, RoundingSubtractHighHalf,
    AbsoluteDifference, AccumulateAbsoluteDifference,
    Maximum, Minimum, MaximumNumber, MinimumNumber,
    AddPairwise, MaximumPairwise, MinimumPairwise, MaximumNumberPairwise, MinimumNumberPairwise,
    TestBits, Equal, Greater, GreaterOrEqual, AbsoluteGreater, AbsoluteGreaterOrEqual,
    // The second source is the distance: positive to the left, negative to the right.
    Shift, RoundingShift, SaturatingShift, SaturatingRoundingShift,
    SaturatingShiftToUnsigned, SaturatingRoundingShiftToUnsigned,
    AccumulateShifted, AccumulateRoundingShifted, InsertShifted,
    Multiply, PolynomialMultiply, MultiplyExtended, Divide, MultiplyAdd, MultiplySubtract,
    DoublingMultiply, DoublingMultiplyAdd, DoublingMultiplySubtract, // these and the next four saturate
    DoublingMultiplyHigh, RoundingDoublingMultiplyHigh, RoundingDoublingMultiplyAddHigh, RoundingDoublingMultiplySubtractHigh,
    ReciprocalStep, ReciprocalSquareRootStep,
    ComplexMultiplyAdd0, ComplexMultiplyAdd90, ComplexMultiplyAdd180, ComplexMultiplyAdd270, ComplexAdd90, ComplexAdd270,
    // Sums of products, whose elements are wider than the factors. VectorForm describes the sums. Mixed signs: the first source's elements
    // are those that it says, the second source's are of the other kind.
    DotProduct, MixedSignDotProduct, MatrixMultiply, MixedSignMatrixMultiply,
    BFloat16DotProduct, BFloat16MatrixMultiply, BFloat16MultiplyAddEven, BFloat16MultiplyAddOdd,
    Move, // copies the second source
    // As in AArch32: on floating-point numbers, which are rounded after the multiplication and again at the end
    TwiceRoundedMultiplyAdd, TwiceRoundedMultiplySubtract, TwiceRoundedReciprocalStep, TwiceRoundedReciprocalSquareRootStep,
};

// What a pairwise operation does with the two elements of a pair. Returns other operations as they are.
constexpr VectorTwoSource withinPairs(VectorTwoSource operation)
{
    using enum VectorTwoSource;
    switch (operation) {
    case AddPairwise: return Add;
    case MaximumPairwise: return Maximum;
    case MinimumPairwise: return Minimum;
    case MaximumNumberPairwise: return MaximumNumber;
    case MinimumNumberPairwise: return MinimumNumber;
    default: return operation;
    }
}

enum class VectorPermutation : std::uint8_t { Unzip, Transpose, Zip, Swap };

// A load or store of structures in AArch32 (VLDn, VSTn). Each member of a structure has a D register of its own.
struct StructureTransfer {
    // EveryElement: loads a structure into all elements of the registers
    enum Kind : std::uint8_t { WholeRegisters, OneElement, EveryElement };

    Kind kind = WholeRegisters;
    bool load = false;
    std::uint32_t size = 0;        // log2 of a member's bytes
    std::uint32_t members = 1;
    std::uint32_t spacing = 1;     // from the register of one member to that of the next
    std::uint32_t repetitions = 1; // how often the transfer is repeated with the next registers; EveryElement: these get copies
    std::uint32_t index = 0;       // OneElement: its index
    std::uint32_t alignment = 1;   // required alignment of the address, in bytes
};

// Which register gives the bits above a scalar result while software asks for that (FPCR.NEP).
enum class MergeRegister : std::uint8_t { None, Destination, FirstSource, SecondSource };
