#include "Codec/A64Constants.h"
#include "Codec/Categories.h"
#include "Codec/Conversion.h"

namespace Icodec {

namespace {

constexpr unsigned zeroRegister = 31, stackPointer = 32;
constexpr std::uint32_t isAdded = 0x8000;

// What fills a record has the part "w" in front where the width matters.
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

// Register 31 is SP in some places and zero in others.
template <unsigned lowestBit> void readRegisterOrSp(GenericInstruction &record, std::uint64_t number)
{
    record.registers |= static_cast<std::uint32_t>(number == zeroRegister ? stackPointer : number) << lowestBit;
}
template <unsigned lowestBit> std::uint64_t findRegisterOrSp(const GenericInstruction &record)
{
    const unsigned number = record.registers >> lowestBit & 63;
    return number < zeroRegister ? number : number == stackPointer ? zeroRegister : noField;
}

// Constants. Where several encodings hold the same one, a decoded record keeps the one that it had.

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

// Bitfields: immr and imms. A shift to the left, and a field that is inserted, turn round.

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

// Offsets, and operands beside SP, have LSL for what is no extension; the fields are "is 64 bits wide" and the option.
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

bool isVectorAccess(const GenericInstruction &record)
{
    return record.category == Vldrstr || record.category == VldrstrReg;
}
std::uint64_t accessLogarithm(const GenericInstruction &record)
{
    return isVectorAccess(record) ? record.sort() : findAccessSize(record);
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

// The fields are the size and the offset in that size.
void readScaledOffset(GenericInstruction &record, std::uint64_t packed)
{
    record.immediate = (packed & 0xfff) << (packed >> 12);
}
std::uint64_t findScaledOffset(const GenericInstruction &record)
{
    const std::uint64_t size = accessLogarithm(record), offset = record.immediate;
    return size > 3 || offset & ((1u << size) - 1) || offset >> size > 0xfff ? noField : size << 12 | offset >> size;
}

// An offset register is shifted by the size of the access or not at all.
void readScaling(GenericInstruction &record, std::uint64_t packed)
{
    record.immediate = packed >> 2 ? packed & 3 : 0;
}
std::uint64_t findScaling(const GenericInstruction &record)
{
    const std::uint64_t size = accessLogarithm(record);
    return size > 3 || (record.immediate && record.immediate != size) ? noField : (record.immediate != 0) << 2 | size;
}

// Acquire and release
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

// The base moves on by the size of the structure for register 31, or else by that register.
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
    {"vector", readVectorSize, findVectorSize, 0x3000000f, 31 << 16},
    {"signed", readSignedOffset, findSignedOffset, 0, isAdded, isAdded},
    {"scaled", readScaledOffset, findScaledOffset, 0x4002090d},
    {"scaling", readScaling, findScaling, 0x41010303},
    {"order", readOrder, findOrder, 0x30000029, 31 << 5},
    {"postIndex", readStructurePostIndex, findStructurePostIndex, 0x3000003e, 3},
};

} // namespace

std::span<const Conversion> a64Conversions()
{
    return conversions;
}

} // namespace Icodec
