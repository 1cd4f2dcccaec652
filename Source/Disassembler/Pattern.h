#pragma once

#include "Codec/WordFormat.h"

#include <cstdint>
#include <string_view>
#include <vector>

// The word and the text of one form of an instruction. If several rows match a word, the first one whose conditions hold is printed.
//
// `bits` is a WordFormat. In `text` the first blank moves to the operand column, and items in braces print fields:
//   {c}            the condition: field c, or that of the IT block where the word has no such field
//   {S} {s}        "S" when bit S is set; "S" outside an IT block
//   {v}            T or E inside a VPT block, the condition inside an IT block
//   {d}            any other letter: the general register of that field. In A64 it is a W or X register, as bit f says
//   {kind:a,b}     see `itemKinds` in Pattern.cpp; a and b are expressions of fields
//   {=x|y|?:a}     the alternative with number a; "?" and missing ones aren't instructions
// `conditions`, separated by blanks, compare two expressions each: "d!=15 n<=t+1".
struct PatternRow {
    const char *bits;
    const char *text;
    const char *conditions = "";
};

enum class PatternOperation : std::uint8_t {
    Text, OperandColumn, Choice,
    FieldCondition, BlockCondition, ConditionOperand, SetFlagsOutsideBlock, BlockMask, VectorPredicate, VectorPredicateMask,
    Register32, RegisterWX, RegisterWXOrSP, RegisterList, BaseWriteback, ExtensionRange, VectorRegister, SizedRegister,
    ExtendedRegister, IndexRegister, TransferRegister, IndexedAddress, VectorList, VectorElement,
    Decimal, FieldWidth, ShortNumber, ScaledNumber, SignedOffset, ImmediateShift, SystemRegister,
    Bitmask, WideImmediate, WideInverted, ModifiedA32, ModifiedT32, ModifiedVector, FloatImmediate,
    ShiftedLane, ShiftedLanes, RightShift, LeftShift, VectorScalar,
    PlainAddress, BranchTarget, AlignedBranchTarget, FormedAddress, FormedPage, ReadAddress, WrittenAddress,
    Equal, Different, Less, LessOrEqual,
};

struct PatternStep {
    PatternOperation operation;
    std::uint8_t detail = 0;        // size of an access in bytes, or prefix of a register
    std::string_view text;
    FieldExpression first, second;
};

// A compiled row. It refers to the row's text.
struct Pattern {
    WordPattern bits;
    std::vector<PatternStep> steps;
};

// Throws std::invalid_argument with the row's text if the row is malformed.
Pattern compilePattern(const PatternRow &row, bool isA64);
