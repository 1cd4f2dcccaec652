#include "Codec/A64Constants.h"
#include "Codec/Categories.h"
#include "Codec/Conversion.h"

#include <algorithm>
#include <bit>
#include <iterator>

// Converts fields of A64 instructions that a row of the encoding tables can't simply copy to a part of the record: constants, shifts,
// offsets and the like. For each there is a function to read the fields, and one to find them for a record.

namespace Icodec {

namespace {

constexpr unsigned zeroRegister = 31, stackPointer = 32;
constexpr std::uint32_t isAdded = 0x8000;

// Conversions that depend on the operand width stand after "w" in a row, so that the record has it by then.
bool is64Bit(const GenericInstruction &record)
{
    return !(record.qualifiers & 0x200);
}
std::uint64_t widthOf(const GenericInstruction &record)
{
    return is64Bit(record) ? 64 : 32;
}
std::uint64_t cut(std::uint64_t value, bool is64)
{
    return is64 ? value : static_cast<std::uint32_t>(value);
}

// Where a field can name SP, its register 31 is SP in the record, and not the zero register.
template <unsigned lowestBit> void readRegisterOrSp(GenericInstruction &record, std::uint64_t number)
{
    record.registers |= static_cast<std::uint32_t>(number == zeroRegister ? stackPointer : number) << lowestBit;
}
template <unsigned lowestBit> std::uint64_t findRegisterOrSp(const GenericInstruction &record)
{
    const unsigned number = record.registers >> lowestBit & 63;
    return number < zeroRegister ? number : number == stackPointer ? zeroRegister : noField;
}

// --- Constants. If several encodings can hold the same constant, a decoded record tells which one it came from.

void readArithmetic(GenericInstruction &record, std::uint64_t packed)
{
    const bool isShifted = packed >> 12;
    record.immediate = (packed & 0xfff) << (isShifted ? 12 : 0);
    record.operands |= isShifted ? 3 : 0;
}
std::uint64_t findArithmetic(const GenericInstruction &record)
{
    const std::uint64_t value = record.immediate;
    const bool fitsPlain = value < 0x1000, fitsShifted = !(value & 0xfff) && value < 0x1000000;
    if (fitsShifted && (!fitsPlain || (record.form == 2 && (record.operands & 7) == 3)))
        return 0x1000 | value >> 12;
    return fitsPlain ? value : noField;
}

void readBitmask(GenericInstruction &record, std::uint64_t packed)
{
    record.immediate = cut(*expandBitmask(static_cast<std::uint32_t>(packed)), is64Bit(record));
}
std::uint64_t findBitmask(const GenericInstruction &record)
{
    const bool is64 = is64Bit(record);
    if (!is64 && record.immediate >> 32)
        return noField;
    const auto packed = packBitmask(is64 ? record.immediate : record.immediate << 32 | record.immediate);
    return packed ? *packed : noField;
}

template <bool isInverted> void readMoveWide(GenericInstruction &record, std::uint64_t packed)
{
    const unsigned halfword = packed >> 16 & 3;
    const std::uint64_t value = (packed & 0xffff) << halfword * 16;
    record.immediate = isInverted ? cut(~value, is64Bit(record)) : value;
    record.operands |= halfword;
}
template <bool isInverted> std::uint64_t findMoveWide(const GenericInstruction &record)
{
    const bool is64 = is64Bit(record);
    if (!is64 && record.immediate >> 32)
        return noField;
    const std::uint64_t value = isInverted ? cut(~record.immediate, is64) : record.immediate;
    const unsigned wanted = record.operands & 3;
    const bool hasWanted = !(value & ~(0xffffull << wanted * 16)) && (is64 || wanted < 2);
    const int halfword = hasWanted ? static_cast<int>(wanted) : onlyHalfword(value);
    if (halfword < 0)
        return noField;
    return static_cast<std::uint64_t>(halfword) << 16 | (value >> halfword * 16 & 0xffff);
}

void readAddress(GenericInstruction &record, std::uint64_t offset)
{
    record.immediate = offset;
}
std::uint64_t findAddress(const GenericInstruction &record)
{
    return record.immediate;
}

void readShortAddress(GenericInstruction &record, std::uint64_t offset)
{
    record.immediate = static_cast<std::uint32_t>(offset);
}
std::uint64_t findShortAddress(const GenericInstruction &record)
{
    return static_cast<std::uint64_t>(static_cast<std::int32_t>(record.immediate));
}

// --- Bitfields: immr and imms. For left shifts and insertions, immr counts from the register's other end.

void readLeftShift(GenericInstruction &record, std::uint64_t packed)
{
    record.immediate = widthOf(record) - (packed >> 6);
}
std::uint64_t findLeftShift(const GenericInstruction &record)
{
    const std::uint64_t size = widthOf(record), amount = record.immediate;
    return amount && amount < size ? (size - amount) << 6 | (size - 1 - amount) : noField;
}

void readInsertion(GenericInstruction &record, std::uint64_t packed)
{
    const std::uint64_t size = widthOf(record), lowest = (size - (packed >> 6)) & (size - 1);
    record.immediate = ((packed & 63) + lowest) << 13 | lowest << 6;
}
std::uint64_t findInsertion(const GenericInstruction &record)
{
    const std::uint64_t size = widthOf(record), lowest = record.immediate >> 6 & 127, highest = record.immediate >> 13 & 127;
    if (lowest > highest || highest >= size)
        return noField;
    return ((size - lowest) & (size - 1)) << 6 | (highest - lowest);
}

// Shifts and conditions

constexpr unsigned lsl = 0, uxtw = 14, uxtx = 24;
constexpr unsigned extensions[] = {10, 12, uxtw, uxtx, 16, 18, 20, 26};

std::uint64_t findExtension(const GenericInstruction &record)
{
    for (unsigned option = 0; option < 8; option++)
        if (extensions[option] == (record.operands & 31))
            return option;
    return noField;
}
void readExtension(GenericInstruction &record, std::uint64_t option)
{
    record.operands |= extensions[option];
}

// The extension of an offset register, or of the second operand in calculations with SP. If it changes nothing, the record has LSL. The
// fields are "is 64 bits wide" and the option.
void readExtensionOrShift(GenericInstruction &record, std::uint64_t packed)
{
    const unsigned plain = packed >> 3 ? uxtx : uxtw, kind = extensions[packed & 7];
    record.operands |= kind == plain ? lsl : kind;
}
std::uint64_t findExtensionOrShift(const GenericInstruction &record)
{
    const bool isOffset = record.category != DpReg && record.category != CompareReg, is64 = isOffset || is64Bit(record);
    const std::uint64_t option = (record.operands & 31) == lsl ? (is64 ? 3 : 2) : findExtension(record);
    return option == noField ? noField : std::uint64_t{is64} << 3 | option;
}

void readInverseCondition(GenericInstruction &record, std::uint64_t condition)
{
    record.operands |= condition ^ 1;
}
std::uint64_t findInverseCondition(const GenericInstruction &record)
{
    return (record.operands & 31) < 14 ? (record.operands & 31) ^ 1 : noField;
}

// Loads and stores

void readAccessSize(GenericInstruction &record, std::uint64_t logarithm)
{
    record.operands |= logarithm == 3 ? 4 << 10 : logarithm << 10;
    record.qualifiers |= logarithm == 3 ? 0 : 0x200;
}
std::uint64_t findAccessSize(const GenericInstruction &record)
{
    const unsigned size = record.operands >> 10 & 7;
    return size < 3 ? size : size == 4 ? 3 : noField;
}
std::uint64_t findAtomicSize(const GenericInstruction &record)
{
    const std::uint64_t size = findAccessSize(record);
    return (size == 3) == is64Bit(record) ? size : noField;
}

std::uint64_t accessLogarithm(const GenericInstruction &record)
{
    const bool isVector = record.category == Vldrstr || record.category == VldrstrReg;
    return isVector ? record.sort() : findAccessSize(record);
}

void readVectorSize(GenericInstruction &record, std::uint64_t sort)
{
    constexpr unsigned words = 22, doublewords = 23;
    record.registers |= sort << 5;
    record.operands |= (sort == 3 ? doublewords : words) << 16;
}
std::uint64_t findVectorSize(const GenericInstruction &record)
{
    return record.sort();
}

void readSignedOffset(GenericInstruction &record, std::uint64_t packed)
{
    const auto offset = static_cast<std::int64_t>(packed);
    record.immediate = offset < 0 ? -offset : offset;
    record.operands |= offset < 0 ? 0 : isAdded;
}
std::uint64_t findSignedOffset(const GenericInstruction &record)
{
    const std::int64_t offset = static_cast<std::int32_t>(record.immediate);
    return static_cast<std::uint64_t>(record.operands & isAdded ? offset : -offset);
}

// The fields are the base-2 logarithm of the access size, and the offset in units of that size.
void readScaledOffset(GenericInstruction &record, std::uint64_t packed)
{
    record.immediate = (packed & 0xfff) << (packed >> 12);
}
std::uint64_t findScaledOffset(const GenericInstruction &record)
{
    const std::uint64_t size = accessLogarithm(record), offset = record.immediate;
    return size > 3 || offset & ((1u << size) - 1) || offset >> size > 0xfff ? noField : size << 12 | offset >> size;
}

// An offset register is either shifted by the base-2 logarithm of the access size, or not at all.
void readScaling(GenericInstruction &record, std::uint64_t packed)
{
    record.immediate = packed >> 2 ? packed & 3 : 0;
}
std::uint64_t findScaling(const GenericInstruction &record)
{
    const std::uint64_t size = accessLogarithm(record);
    return size > 3 || (record.immediate && record.immediate != size) ? noField : (record.immediate != 0) << 2 | size;
}

// Codes of the record for plain, acquiring, releasing, and acquiring and releasing accesses
constexpr unsigned orders[] = {0, 5, 4, 7};

void readOrder(GenericInstruction &record, std::uint64_t bits)
{
    record.operands |= orders[bits] << 5;
}
std::uint64_t findOrder(const GenericInstruction &record)
{
    for (unsigned bits = 0; bits < 4; bits++)
        if (orders[bits] == (record.operands >> 5 & 31))
            return bits;
    return noField;
}

// After an access to a structure, the base is incremented by this register, or for register 31 by the size of the structure.
void readStructurePostIndex(GenericInstruction &record, std::uint64_t number)
{
    record.registers |= number == zeroRegister ? 0 : number << 14;
    record.operands |= number == zeroRegister ? 1 : 2;
}
std::uint64_t findStructurePostIndex(const GenericInstruction &record)
{
    const unsigned mode = record.operands & 3;
    return mode == 1 ? zeroRegister : mode == 2 && record.rm() < zeroRegister ? record.rm() : noField;
}

// --- Only in the first encoding of A64

void readShiftedConstant(GenericInstruction &record, std::uint64_t packed)
{
    constexpr unsigned shifts[] = {0, 8, 12, 0};
    const unsigned shift = shifts[packed >> 12];
    record.immediate = (packed & 0xfff) << shift;
    record.operands |= shift / 4;
}
std::uint64_t findShiftedConstant(const GenericInstruction &record)
{
    constexpr unsigned shifts[] = {0, 8, 12};
    std::uint64_t found = noField;
    for (std::uint64_t code = 0; code < 3; code++) {
        const std::uint64_t field = record.immediate >> shifts[code];
        const bool isPreferred = record.form == 2 && (record.operands & 7) * 4 == shifts[code];
        if (field < 0x1000 && field << shifts[code] == record.immediate && (found == noField || isPreferred))
            found = code << 12 | field;
    }
    return found;
}

// Instructions on elements of a register: the record has a code for the element size, or 0 for the whole register.
constexpr std::uint32_t elementCode = 0x340;

void setElementSize(GenericInstruction &record, unsigned size)
{
    const unsigned code = static_cast<unsigned>(std::countr_zero(size)) + 1;
    record.operands |= (code & 6) << 7 | (code & 1) << 6;
}
unsigned elementSize(const GenericInstruction &record)
{
    const unsigned code = (record.operands >> 7 & 6) | (record.operands >> 6 & 1);
    return code ? 1u << (code - 1) : static_cast<unsigned>(widthOf(record));
}
std::uint64_t joinElement(std::uint64_t size, std::uint64_t first, std::uint64_t last, std::uint64_t beyond = 0)
{
    if (first >= size || last >= size || beyond & (size - 1))
        return noField;
    return (size == 64) << 12 | (first | beyond) << 6 | (~(size * 2 - 1) & 63) | last;
}

void readElementRight(GenericInstruction &record, std::uint64_t fields)
{
    const ElementFields element = splitElement(fields);
    record.immediate = element.first;
    setElementSize(record, element.size);
}
std::uint64_t findElementRight(const GenericInstruction &record)
{
    const unsigned size = elementSize(record);
    return joinElement(size, record.immediate, size - 1);
}

void readElementLeft(GenericInstruction &record, std::uint64_t fields)
{
    const ElementFields element = splitElement(fields);
    record.immediate = element.size - element.first;
    setElementSize(record, element.size);
}
std::uint64_t findElementLeft(const GenericInstruction &record)
{
    const unsigned size = elementSize(record);
    return joinElement(size, size - record.immediate, size - 1 - record.immediate);
}

void readExtracted(GenericInstruction &record, std::uint64_t fields)
{
    const ElementFields element = splitElement(fields);
    record.immediate = element.last << 13 | element.first << 6 | element.beyond;
    setElementSize(record, element.size);
}
std::uint64_t findExtracted(const GenericInstruction &record)
{
    return joinElement(elementSize(record), record.immediate >> 6 & 127, record.immediate >> 13 & 127,
                       record.immediate & 63);
}

void readInserted(GenericInstruction &record, std::uint64_t fields)
{
    const ElementFields element = splitElement(fields);
    const unsigned lowest = element.size - element.first;
    record.immediate = (element.last + lowest) << 13 | lowest << 6 | element.beyond;
    setElementSize(record, element.size);
}
std::uint64_t findInserted(const GenericInstruction &record)
{
    const std::uint64_t size = elementSize(record), lowest = record.immediate >> 6 & 127,
                        highest = record.immediate >> 13 & 127;
    return lowest > highest ? noField
                            : joinElement(size, (size - lowest) & (size - 1), highest - lowest, record.immediate & 63);
}

void readPosition(GenericInstruction &record, std::uint64_t fields)
{
    const ElementFields element = splitElement((fields & 64) << 6 | (fields & 63));
    record.immediate = element.last;
    setElementSize(record, element.size);
}
std::uint64_t findPosition(const GenericInstruction &record)
{
    const std::uint64_t packed = joinElement(elementSize(record), 0, record.immediate);
    return packed == noField ? noField : packed >> 12 << 6 | (packed & 63);
}

// The part of a register that is extended. The fields are "unsigned" and the size: byte, halfword or (3) word.
void readExtendedPart(GenericInstruction &record, std::uint64_t packed)
{
    readExtension(record, (packed >> 2 ? 0 : 4) + ((packed & 3) == 3 ? 2 : packed & 3));
}
std::uint64_t findExtendedPart(const GenericInstruction &record)
{
    const std::uint64_t option = findExtension(record);
    if (option == noField || (option & 3) == 3)
        return noField;
    return (option < 4) << 2 | ((option & 3) == 2 ? 3 : option & 3);
}

// The kinds of loads and stores, by their code
constexpr struct {
    std::uint8_t size;
    bool isSigned, isLoad, is64;
} transfers[16] = {
    {0, false, false, false}, {0, false, true, false}, {1, false, false, false}, {1, false, true, false},
    {2, false, false, false}, {2, false, true, false}, {4, false, false, true},  {1, false, true, true},
    {0, true, true, true},    {0, true, true, false},  {0, false, true, true},   {1, true, true, false},
    {2, false, true, true},   {2, true, true, true},   {4, false, true, true},   {1, true, true, true},
};

void readTransfer(GenericInstruction &record, std::uint64_t index)
{
    record.operands |= transfers[index].size << 10 | transfers[index].isSigned << 5;
    record.qualifiers |= transfers[index].is64 ? 0 : 0x200;
}
std::uint64_t findTransfer(const GenericInstruction &record)
{
    for (std::uint64_t index = 0; index < std::size(transfers); index++)
        if (transfers[index].size == (record.operands >> 10 & 7)
            && transfers[index].isSigned == (record.operands >> 5 & 1)
            && transfers[index].isLoad == (record.operation == 1) && transfers[index].is64 == is64Bit(record))
            return index;
    return noField;
}

// The kinds of accesses by literal loads and pairs: a word, a word into 64 bits, a doubleword, or a signed word
constexpr std::uint8_t pairTransfers[] = {5, 12, 14, 13};

void readPairTransfer(GenericInstruction &record, std::uint64_t index)
{
    readTransfer(record, pairTransfers[index]);
}
std::uint64_t findPairTransfer(const GenericInstruction &record)
{
    GenericInstruction load = record;
    load.operation = 1;
    const auto *found = std::find(std::begin(pairTransfers), std::end(pairTransfers), findTransfer(load));
    return found == std::end(pairTransfers) ? noField : static_cast<std::uint64_t>(found - pairTransfers);
}

// Offsets are in units of the access size. For size 2^n, the highest n bits of the offset are at the bottom of the field.
template <unsigned width> std::uint64_t turn(std::uint64_t field, std::uint64_t by)
{
    return (field >> by | field << (width - by)) & ((1u << width) - 1);
}
template <unsigned width> void readTurnedOffset(GenericInstruction &record, std::uint64_t field)
{
    const std::uint64_t size = accessLogarithm(record);
    record.immediate = turn<width>(field, size) << size;
}
template <unsigned width> std::uint64_t findTurnedOffset(const GenericInstruction &record)
{
    const std::uint64_t size = accessLogarithm(record), field = size > 3 ? 0 : record.immediate >> size;
    return size > 3 || field >> width || field << size != record.immediate ? noField : turn<width>(field, width - size);
}

// Reads such an offset with a sign: the bit above it is set for positive ones.
void readTurnedSigned(GenericInstruction &record, std::uint64_t packed)
{
    const std::uint64_t size = accessLogarithm(record);
    const auto field = static_cast<std::int64_t>(turn<8>(packed & 0xff, size));
    readSignedOffset(record, static_cast<std::uint64_t>((packed >> 8 ? field : field - 256) * (1 << size)));
}
std::uint64_t findTurnedSigned(const GenericInstruction &record)
{
    const std::uint64_t size = accessLogarithm(record);
    const auto offset = static_cast<std::int64_t>(findSignedOffset(record));
    if (size > 3 || offset & ((1 << size) - 1) || offset >> size < -256 || offset >> size > 255)
        return noField;
    return (offset >= 0) << 8 | turn<8>(static_cast<std::uint64_t>(offset >> size) & 0xff, 8 - size);
}

// Whether the fields sf, N, immr and imms encode a constant. isOwnBitmask: and neither MOVZ nor MOVN can make it.
bool isBitmask(std::uint64_t fields)
{
    const bool is64 = fields >> 13;
    return expandBitmask(fields & 0x1fff) && (is64 || !(fields & 0x1000));
}
bool isOwnBitmask(std::uint64_t fields)
{
    if (!isBitmask(fields))
        return false;
    const bool is64 = fields >> 13;
    const std::uint64_t value = *expandBitmask(fields & 0x1fff);
    return onlyHalfword(cut(value, is64)) < 0 && onlyHalfword(cut(~value, is64)) < 0;
}
// Whether the fields N, immr and imms encode a constant with the smallest possible rotation
bool isExactBitmask(std::uint64_t fields)
{
    const auto value = expandBitmask(static_cast<std::uint32_t>(fields));
    return value && packBitmask(*value) == fields;
}

constexpr FieldTest tests[] = {
    {"bitmask", isBitmask},
    {"ownBitmask", isOwnBitmask},
    {"exactBitmask", isExactBitmask},
    {"position", [](std::uint64_t fields) { return fields >= 64 || fields < 62; }},
    {"extracts",
     [](std::uint64_t fields) {
         return hasElement(fields) && splitElement(fields).first <= splitElement(fields).last;
     }},
    {"inserts",
     [](std::uint64_t fields) { return hasElement(fields) && splitElement(fields).first > splitElement(fields).last; }},
    {"shiftsRight",
     [](std::uint64_t fields) {
         const ElementFields element = splitElement(fields);
         return hasElement(fields) && element.last == element.size - 1 && element.first && !element.beyond;
     }},
    {"shiftsLeft",
     [](std::uint64_t fields) {
         const ElementFields element = splitElement(fields);
         return hasElement(fields) && element.first == element.last + 1 && !element.beyond;
     }},
};

constexpr Conversion conversions[] = {
    {"rdOrSp", readRegisterOrSp<0>, findRegisterOrSp<0>, 0x30000042},
    {"rnOrSp", readRegisterOrSp<8>, findRegisterOrSp<8>, 0x3000002b},
    {"rmOrSp", readRegisterOrSp<14>, findRegisterOrSp<14>, 0x3000003e},
    {"arithmetic", readArithmetic, findArithmetic, 0x4000000c, 7, 7},
    {"bitmask", readBitmask, findBitmask, 0x30000000},
    {"movz", readMoveWide<false>, findMoveWide<false>, 0x30000000, 3, 3},
    {"movn", readMoveWide<true>, findMoveWide<true>, 0x30000000, 3, 3},
    {"address", readAddress, findAddress, 0x40021515},
    {"page", readAddress, findAddress, 0x40c21515},
    {"authenticated", readShortAddress, findShortAddress, 0x40320a0a},
    {"left", readLeftShift, findLeftShift, 0x40000006},
    {"insertion", readInsertion, findInsertion, 0x47013f00},
    {"extend", readExtension, findExtension, 0x30000007, 31},
    {"extendOrShift", readExtensionOrShift, findExtensionOrShift, 0x30000007, 31, 31},
    {"inverse", readInverseCondition, findInverseCondition, 0x30000018, 31},
    {"access", readAccessSize, findAccessSize, 0x3000000f, 7 << 10},
    {"atomic", readAccessSize, findAtomicSize, 0x3000000f, 7 << 10},
    {"vector", readVectorSize, findVectorSize, 0x3000000f, 31 << 16 | 7 << 10, 31 << 16 | 7 << 10},
    {"signed", readSignedOffset, findSignedOffset, 0, isAdded, isAdded},
    {"scaled", readScaledOffset, findScaledOffset, 0x4002090d},
    {"scaling", readScaling, findScaling, 0x41010303},
    {"order", readOrder, findOrder, 0x30000029, 31 << 5},
    {"shiftedConstant", readShiftedConstant, findShiftedConstant, 0x30000000, 7, 7},
    {"elementRight", readElementRight, findElementRight, 0x30000000, elementCode, elementCode},
    {"elementLeft", readElementLeft, findElementLeft, 0x30000000, elementCode, elementCode},
    {"extracted", readExtracted, findExtracted, 0x30000000, elementCode, elementCode},
    {"inserted", readInserted, findInserted, 0x30000000, elementCode, elementCode},
    {"elementPosition", readPosition, findPosition, 0x30000000, elementCode, elementCode},
    {"extendedPart", readExtendedPart, findExtendedPart, 0x30000000, 31},
    {"transfer", readTransfer, findTransfer, 0x30000000, 7 << 10 | 1 << 5},
    {"pairTransfer", readPairTransfer, findPairTransfer, 0x30000000, 7 << 10 | 1 << 5},
    {"offset8", readTurnedOffset<8>, findTurnedOffset<8>, 0x30000000},
    {"offset12", readTurnedOffset<12>, findTurnedOffset<12>, 0x30000000},
    {"offset9", readTurnedSigned, findTurnedSigned, 0x30000000, isAdded, isAdded},
    {"postIndex", readStructurePostIndex, findStructurePostIndex, 0x3000003e, 3},
};

} // namespace

std::span<const Conversion> a64Conversions()
{
    return conversions;
}

std::span<const FieldTest> a64Tests()
{
    return tests;
}

} // namespace Icodec
