#include "Codec/OperandShape.h"

#include "Codec/Categories.h"

#include <algorithm>
#include <string_view>

// Works out the size and the element type of each operand of a vector instruction. A record has only one of each, from which those of wider
// and narrower operands follow.

namespace Icodec {

namespace {

// The code of an element type has its size in bits 1-0 (0 for a byte, 3 for 64 bits) and its kind in bits 4-2. With "quadword" and size 0,
// elements have 128 bits.
constexpr unsigned unsignedKind = 1, integerKind = 2, untypedKind = 5, quadword = 32;
constexpr unsigned float16 = 17;

constexpr unsigned sizeOf(unsigned type)
{
    return type & 3;
}
constexpr unsigned withKind(unsigned kind, unsigned size)
{
    return kind << 2 | size;
}

// Elements that become wider or narrower: signed and unsigned integers turn into plain ones, all other kinds stay.
constexpr unsigned resultKind(unsigned type)
{
    return type >> 2 & 7 ? std::max(type >> 2 & 7, integerKind) : integerKind;
}

constexpr unsigned widen(unsigned type)
{
    return sizeOf(type) == 3 ? quadword | withKind(resultKind(type), 0) : withKind(resultKind(type), sizeOf(type) + 1);
}

// Half the size, and the same kind: S16 becomes S8.
constexpr unsigned smaller(unsigned type)
{
    return sizeOf(type) ? type - 1 : type;
}
// Half the size, and a plain integer if it was one with or without sign: S16 becomes I8.
constexpr unsigned narrow(unsigned type)
{
    return smaller(withKind(resultKind(type), sizeOf(type)));
}

// The sizes of a conversion's elements in bits. Its record has the type of the result in place of Rn. With halvesAreWords, 16-bit floats
// count as 32 bits: A32 instructions that compute with single ones keep each in a 32-bit register.
struct ConversionWidths {
    unsigned to, from;
};

ConversionWidths conversionWidths(const GenericInstruction &record, bool halvesAreWords)
{
    const unsigned to = record.rn(), from = record.dataType();
    return {8u << (sizeOf(to) + (to > 31 ? 4 : 0) + (halvesAreWords && to == float16)),
            8u << (sizeOf(from) + (halvesAreWords && from == float16))};
}

OperandShape conversionShape(const GenericInstruction &record)
{
    constexpr unsigned vcvtb = 2, vcvtt = 3;
    const auto [to, from] = conversionWidths(record, record.operands & 1);
    if (record.operation == vcvtb || record.operation == vcvtt)
        return to == 64 ? OperandShape::Long : from == 64 ? OperandShape::Narrow : OperandShape::Same;
    return to < from ? OperandShape::Narrow : to > from ? OperandShape::Wide : OperandShape::Same;
}

unsigned typeFor(OperandShape shape, unsigned operand, unsigned type)
{
    switch (shape) {
    case OperandShape::Long:
        return operand == 0 ? widen(type) : type;
    case OperandShape::Narrow:
        return operand == 0 ? narrow(type) : type;
    case OperandShape::Wide:
        return operand <= 1 ? widen(type) : type;
    default:
        return type;
    }
}

// How the destination's type differs from the record's. Smaller elements keep their sign; wider ones become plain integers.
enum class Destination : std::uint8_t { Untyped, Unsigned, Smaller, SmallerUnsigned, Wider };

constexpr struct {
    Category category;
    std::string_view operation;
    Destination destination;
} destinations[] = {
    {Vexa3RegSame, "vcgt", Destination::Untyped},
    {Vexa3RegSame, "vcge", Destination::Untyped},
    {Vexa3RegSame, "vceq", Destination::Untyped},
    {Vexa3RegSame, "vacge", Destination::Untyped},
    {Vexa3RegSame, "vacgt", Destination::Untyped},
    {Vexa2RegSameShift, "vqshlu", Destination::Unsigned},
    {Vexa2RegNShift, "vqshrun", Destination::SmallerUnsigned},
    {Vexa2RegNShift, "vqrshrun", Destination::SmallerUnsigned},
    {Vexa2RegNShift, "vqshrn", Destination::Smaller},
    {Vexa2RegNShift, "vqrshrn", Destination::Smaller},
    {Vexa2RegSame, "vpaddl", Destination::Wider},
    {Vexa2RegSame, "vpadal", Destination::Wider},
    {Vexa2RegSame, "vcgt", Destination::Untyped},
    {Vexa2RegSame, "vcge", Destination::Untyped},
    {Vexa2RegSame, "vceq", Destination::Untyped},
    {Vexa2RegSame, "vcle", Destination::Untyped},
    {Vexa2RegSame, "vclt", Destination::Untyped},
    {Vexa2RegN, "vqmovn", Destination::Smaller},
    {Vexa2RegN, "vqmovun", Destination::SmallerUnsigned},
};

} // namespace

OperandShape operandShape(const GenericInstruction &record)
{
    switch (record.category) {
    case Vexa3RegL:
    case Vexa2RegLScalar:
    case Vexa2RegLShift:
    case Vexa2RegL:
        return OperandShape::Long;
    case Vexa3RegW:
        return OperandShape::Wide;
    case Vexa3RegN:
    case Vexa2RegNShift:
    case Vexa2RegN:
    case VexaPairwise:
        return OperandShape::Narrow;
    case Crypto3RegQSQ:
        return OperandShape::QuadSingleQuad;
    case Vcvt:
        return conversionShape(record);
    default:
        return OperandShape::Same;
    }
}

unsigned operandSort(const GenericInstruction &record, unsigned operand)
{
    constexpr unsigned single = 2, quad = 4;
    const unsigned sort = record.sort();
    switch (operandShape(record)) {
    case OperandShape::Long:
        return sort + (operand == 0);
    case OperandShape::Narrow:
        return sort - (operand == 0);
    case OperandShape::Wide:
        return sort + (operand <= 1);
    case OperandShape::QuadSingleQuad:
        return operand == 1 ? single : quad;
    default:
        return sort;
    }
}

unsigned operandDataType(const GenericInstruction &record, unsigned operand)
{
    const unsigned type = record.dataType();
    switch (record.category) {
    case Vexa3RegLUpper:
    case Vexa2RegLUpper:
    case Vexa2RegLUpperScalar:
    case Vexa2RegLUpperShift:
        return typeFor(OperandShape::Long, operand, type);
    case Vexa3RegWUpper:
        return typeFor(OperandShape::Wide, operand, type);
    case Vexa3RegNUpper:
    case Vexa2RegNUpper:
    case Vexa2RegNUpperShift:
        return typeFor(OperandShape::Narrow, operand, type);
    case VcvtUpper: {
        const auto [to, from] = conversionWidths(record, false);
        return typeFor(to > from   ? OperandShape::Wide
                       : to < from ? OperandShape::Narrow
                                   : OperandShape::Same,
                       operand, type);
    }
    case VexaPairwise:
        return type;
    default:
        break;
    }
    if (operand == 0) {
        for (const auto &row : destinations) {
            if (row.category != record.category || row.operation != genericEnumName(record.category, record.operation))
                continue;
            switch (row.destination) {
            case Destination::Untyped:
                return withKind(untypedKind, sizeOf(type));
            case Destination::Unsigned:
                return withKind(unsignedKind, sizeOf(type));
            case Destination::Smaller:
                return smaller(type);
            case Destination::SmallerUnsigned:
                return smaller(withKind(unsignedKind, sizeOf(type)));
            case Destination::Wider:
                return widen(type);
            }
        }
    }
    return typeFor(operandShape(record), operand, type);
}

} // namespace Icodec
