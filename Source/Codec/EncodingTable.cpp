#include "Codec/EncodingTable.h"

#include "Codec/Conversion.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

// Reads the rows of the encoding tables, and converts instructions between words and records by them.

namespace Icodec {

namespace {

enum class Field : std::uint8_t { Registers, Immediate, Operands, Qualifiers, Form };

constexpr Result unspecified = 0x30000000;
constexpr Result immediateRange = 0; // the code follows from the size of the field

// Parts of a record, and the error if a row has no room for their value.
constexpr struct Place {
    std::string_view name;
    Field field;
    std::uint8_t lowestBit, width;
    Result error;
} places[] = {
    {"rd", Field::Registers, 0, 6, 0x30000042},
    {"rn", Field::Registers, 8, 6, 0x3000002b},
    {"rm", Field::Registers, 14, 6, 0x3000003e},
    {"rt", Field::Registers, 20, 6, 0x3000003c},
    {"rt2", Field::Registers, 26, 6, 0x30000043},
    {"vd", Field::Registers, 26, 6, 0x30000037},
    {"vn", Field::Registers, 8, 6, 0x30000038},
    {"vm", Field::Registers, 14, 6, 0x30000039},
    {"sort", Field::Registers, 5, 3, 0x3000003a},
    {"to", Field::Registers, 8, 6, 0x52000000}, // destination data type of a conversion
    {"imm", Field::Immediate, 0, 32, immediateRange},
    {"low", Field::Immediate, 0, 13, 0x30000024}, // registers of a list
    {"r14", Field::Immediate, 14, 1, 0x30000024},
    {"r15", Field::Immediate, 15, 1, 0x30000024},
    {"lsb", Field::Immediate, 6, 7, 0x30000014},
    {"msb", Field::Immediate, 13, 7, 0x30000013},
    {"lane", Field::Immediate, 16, 8, 0x30000000},
    {"scalar", Field::Immediate, 24, 8, 0x30000039},
    {"crm", Field::Immediate, 0, 4, unspecified}, // coprocessor fields have the same places as in A32 words
    {"opc2", Field::Immediate, 5, 3, unspecified},
    {"crd", Field::Immediate, 12, 4, unspecified},
    {"crn", Field::Immediate, 16, 4, unspecified},
    {"opc", Field::Immediate, 20, 4, unspecified},
    {"opc1", Field::Immediate, 21, 3, unspecified},
    {"option", Field::Immediate, 0, 8, unspecified},
    {"long", Field::Immediate, 22, 1, unspecified},
    {"shift", Field::Operands, 0, 5, 0x30000007},
    {"kind", Field::Operands, 0, 4, 0x3000003b}, // shape of a vector's immediate
    {"special", Field::Operands, 5, 5, 0x30000029},
    {"element", Field::Operands, 6, 2, unspecified}, // size of the elements in an iWMMXt register
    {"size", Field::Operands, 10, 3, 0x3000000f},
    {"mode", Field::Operands, 13, 3, 0x30000010},
    {"type", Field::Operands, 16, 5, 0x50000000},
    {"rotation", Field::Operands, 21, 2, unspecified},
    {"offset", Field::Operands, 0, 8, 0x42000008},
    {"coproc", Field::Operands, 8, 4, 0x3000004d},
    {"mask", Field::Operands, 8, 4, 0x30000030},
    {"spsr", Field::Operands, 15, 1, 0x3000002f},
    {"sysm", Field::Operands, 0, 8, 0x3000002e},
    {"position", Field::Operands, 10, 6, 0x44011f00},
    {"before", Field::Operands, 3, 1, 0x30000027}, // with "up", the addressing mode of a register list
    {"up", Field::Operands, 2, 1, 0x30000027},
    {"wback1", Field::Operands, 0, 1, 0x30000026},
    {"all", Field::Operands, 8, 2, 0x30000028}, // 1 exception return, 2 user registers
    {"number", Field::Operands, 8, 5, unspecified}, // number of a processor mode
    {"aif", Field::Operands, 0, 3, 0x30000033},
    {"action", Field::Operands, 3, 2, 0x30000032},
    {"changes", Field::Operands, 15, 1, 0x30000034},
    {"big", Field::Operands, 5, 1, unspecified},
    {"flags", Field::Operands, 5, 4, 0x30000055},
    {"first", Field::Operands, 0, 4, 0x30000018},
    {"then", Field::Operands, 12, 4, 0x30000023},
    {"wback", Field::Operands, 0, 2, unspecified}, // what is added to the base of vector structures: nothing, their size, or a register
    {"spacing", Field::Operands, 2, 1, 0x30000040},
    {"align", Field::Operands, 13, 3, 0x30000041},
    {"form", Field::Form, 0, 8, unspecified},

    // A64
    {"w", Field::Qualifiers, 9, 1, unspecified}, // 32-bit operands
    {"count", Field::Immediate, 0, 16, 0x3000003f}, // number of registers
    {"system", Field::Immediate, 5, 16, 0x30000048}, // the fields have the same order as in the word
    {"instruction", Field::Immediate, 5, 14, unspecified},
    {"index", Field::Operands, 13, 2, 0x30000010},
    {"unprivileged", Field::Operands, 6, 1, 0x30000029},
    {"bit", Field::Operands, 8, 8, 0x49013f00},
    {"immr", Field::Operands, 0, 6, 0x4a013f00},
    {"nz", Field::Operands, 6, 2, unspecified},
    {"cv", Field::Operands, 14, 2, unspecified},
};

std::uint64_t read(const GenericInstruction &record, const Place &place)
{
    const std::uint64_t value = place.field == Field::Registers   ? record.registers
                                : place.field == Field::Immediate ? record.immediate
                                : place.field == Field::Operands   ? record.operands
                                : place.field == Field::Qualifiers ? record.qualifiers
                                                                   : record.form;
    return value >> place.lowestBit & ((1ull << place.width) - 1);
}

void write(GenericInstruction &record, const Place &place, std::uint64_t value)
{
    value = (value & ((1ull << place.width) - 1)) << place.lowestBit;
    switch (place.field) {
    case Field::Registers:
        record.registers |= value;
        break;
    case Field::Immediate:
        record.immediate |= value;
        break;
    case Field::Operands:
        record.operands |= value;
        break;
    case Field::Qualifiers:
        record.qualifiers |= value;
        break;
    case Field::Form:
        record.form |= value;
        break;
    }
}

void readA32Immediate(GenericInstruction &record, std::uint64_t packed)
{
    record.immediate = std::rotr(static_cast<std::uint32_t>(packed & 0xff), static_cast<int>(packed >> 8 << 1));
    record.operands |= packed >> 8;
    record.form = 1;
}

std::uint64_t findA32Immediate(const GenericInstruction &record)
{
    const auto packed = [&](unsigned rotation) {
        const std::uint32_t value
            = std::rotl(static_cast<std::uint32_t>(record.immediate), static_cast<int>(rotation * 2));
        return value < 256 ? rotation << 8 | value : noField;
    };
    // A decoded record is encoded with the rotation that its word had.
    if (record.form == 1 && packed(record.operands & 15) != noField)
        return packed(record.operands & 15);
    for (unsigned rotation = 0; rotation < 16; rotation++)
        if (packed(rotation) != noField)
            return packed(rotation);
    return noField;
}

void readT32Immediate(GenericInstruction &record, std::uint64_t packed)
{
    constexpr std::uint32_t lanes[] = {1, 0x00010001, 0x01000100, 0x01010101};
    record.immediate
        = packed >> 10 ? std::rotr(static_cast<std::uint32_t>(0x80 | (packed & 0x7f)), static_cast<int>(packed >> 7))
                       : (packed & 0xff) * lanes[packed >> 8];
}

std::uint64_t findT32Immediate(const GenericInstruction &record)
{
    const std::uint32_t value = static_cast<std::uint32_t>(record.immediate), byte = value & 0xff;
    if (value == byte)
        return value;
    if (value == byte * 0x00010001u)
        return 0x100 | byte;
    if (value == (value >> 8 & 0xff) * 0x01000100u)
        return 0x200 | (value >> 8 & 0xff);
    if (value == byte * 0x01010101u)
        return 0x300 | byte;
    const int zeros = std::countl_zero(value);
    const std::uint32_t top = value << zeros;
    return top & 0x00ffffff ? noField : static_cast<std::uint64_t>(zeros + 8) << 7 | (top >> 24 & 0x7f);
}

// Shift type and amount. An amount of 0 stands for 32 if the shift is to the right, and a rotation by 0 is one through the carry flag.
void readShift(GenericInstruction &record, std::uint64_t packed)
{
    const unsigned type = packed >> 5, amount = packed & 31;
    const bool withCarry = type == 3 && !amount;
    record.operands |= withCarry ? 8 : type * 2;
    record.immediate = withCarry ? 1 : type && !amount ? 32 : amount;
}

std::uint64_t findShift(const GenericInstruction &record)
{
    const unsigned kind = record.operands & 31;
    const std::uint64_t amount = record.immediate;
    if (kind == 8)
        return amount == 1 ? 3 << 5 : noField;
    const bool isRight = kind == 2 || kind == 4;
    if (kind > 6 || kind & 1 || amount > (isRight ? 32u : 31u) || (kind && !amount))
        return noField;
    return kind / 2 << 5 | (amount & 31);
}

void readRightShift(GenericInstruction &record, std::uint64_t amount)
{
    record.immediate = amount ? amount : 32;
}
std::uint64_t findRightShift(const GenericInstruction &record)
{
    return record.immediate && record.immediate <= 32 ? record.immediate & 31 : noField;
}

// The fields are the width less 1 and the lowest bit. The record has the highest and the lowest bit.
void readBitfield(GenericInstruction &record, std::uint64_t packed)
{
    const std::uint64_t lowest = packed & 31;
    record.immediate = ((packed >> 5) + lowest) << 13 | lowest << 6;
}

std::uint64_t findBitfield(const GenericInstruction &record)
{
    const std::uint64_t lowest = record.immediate >> 6 & 127, highest = record.immediate >> 13 & 127;
    return lowest < 32 && highest >= lowest && highest - lowest < 32 ? (highest - lowest) << 5 | lowest : noField;
}

// The second register of a doubleword access, which is the one after the first.
void readNextRegister(GenericInstruction &record, std::uint64_t first)
{
    record.registers |= ((first + 1) & 15) << 26;
}
std::uint64_t findNextRegister(const GenericInstruction &record)
{
    return (record.rt2() - 1) & 15;
}

// A register that some T32 instructions contain twice.
void readTwice(GenericInstruction &record, std::uint64_t packed)
{
    record.registers |= (packed & 15) << 14;
}
std::uint64_t findTwice(const GenericInstruction &record)
{
    return (record.rm() & 15) * 17;
}

// The register that is added to the base after an access to vector structures. PC means none, and SP the size of the structures.
void readPostIndex(GenericInstruction &record, std::uint64_t number)
{
    record.registers |= number << 14;
    record.operands |= number == 15 ? 0 : number == 13 ? 1 : 2;
}
std::uint64_t findPostIndex(const GenericInstruction &record)
{
    return record.rm() & 15;
}

// iWMMXt moves are calculations in which the same register is named two or three times.
void readBothSources(GenericInstruction &record, std::uint64_t packed)
{
    record.registers |= (packed & 15) << 8;
}
std::uint64_t findBothSources(const GenericInstruction &record)
{
    return record.rn() * 0x11;
}

void readAllThree(GenericInstruction &record, std::uint64_t packed)
{
    record.registers |= (packed & 15) << 20;
}
std::uint64_t findAllThree(const GenericInstruction &record)
{
    return record.rt() * 0x111;
}

void readOneRegister(GenericInstruction &record, std::uint64_t number)
{
    record.immediate = 1 << number;
}
std::uint64_t findOneRegister(const GenericInstruction &record)
{
    return std::has_single_bit(record.immediate) && record.immediate < 0x10000 ? std::countr_zero(record.immediate)
                                                                               : noField;
}

// Offset of a T32 branch: sign, J1, J2 and the rest. J1 and J2 are offset bits, inverted unless the offset is negative.
void readT32Branch(GenericInstruction &record, std::uint64_t packed)
{
    const std::uint32_t halfwords = packed >> 23 ? packed | 0xff000000 : packed ^ 0x600000;
    record.immediate = halfwords * 2;
}

std::uint64_t findT32Branch(const GenericInstruction &record)
{
    const std::int32_t offset = static_cast<std::int32_t>(record.immediate);
    if (offset & 1 || offset < -(1 << 24) || offset >= 1 << 24)
        return noField;
    const std::uint32_t halfwords = offset >> 1 & 0xffffff;
    return offset < 0 ? halfwords : halfwords ^ 0x600000;
}

constexpr Conversion conversions[] = {
    {"a32", readA32Immediate, findA32Immediate, 0x30000019, 0xff, 0xff},
    {"t32", readT32Immediate, findT32Immediate, 0x3000001b},
    {"shifted", readShift, findShift, 0x41011f00, 31},
    {"right", readRightShift, findRightShift, 0x41012001},
    {"bitfield", readBitfield, findBitfield, 0x30000015},
    {"next", readNextRegister, findNextRegister, 0x3000002a},
    {"copy", readTwice, findTwice, 0x3000003e},
    {"bothSources", readBothSources, findBothSources, 0x10000019},
    {"allThree", readAllThree, findAllThree, 0x10000018},
    {"post", readPostIndex, findPostIndex, 0x3000003e, 3},
    {"one", readOneRegister, findOneRegister, 0x30000024},
    {"branch", readT32Branch, findT32Branch, 0x40121919},
};

constexpr struct {
    std::string_view name;
    bool CodecOptions::*option;
} optionNames[] = {
    {"shiftsApart", &CodecOptions::shiftsApart},
    {"listsApart", &CodecOptions::listsApart},
    {"halvesApart", &CodecOptions::halvesApart},
    {"extensionsAsOperands", &CodecOptions::extensionsAsOperands},
};

bool hasSeveralBits(std::uint64_t fields)
{
    return std::popcount(fields) > 1;
}

bool (*findTest(std::string_view name))(std::uint64_t fields)
{
    if (name == "several")
        return hasSeveralBits;
    for (const FieldTest &test : a64Tests())
        if (test.name == name)
            return test.holds;
    throw std::invalid_argument("no such test: " + std::string(name));
}

const Conversion *findConversion(std::string_view name)
{
    for (std::span<const Conversion> list : {std::span<const Conversion>(conversions), a64Conversions()})
        for (const Conversion &conversion : list)
            if (conversion.name == name)
                return &conversion;
    return nullptr;
}

Feature findFeature(std::string_view name)
{
    constexpr struct {
        std::string_view name;
        Feature feature;
    } names[] = {
#define FEATURE(number, name, a32, t32, a64) {#name, name},
#include "Codec/Features.inc"
#undef FEATURE
        {"stateIsKestrix", stateIsKestrix},
        {"stateIsA64", stateIsA64},
    };
    for (const auto &row : names)
        if (row.name == name)
            return row.feature;
    throw std::invalid_argument("no such feature: " + std::string(name));
}

std::string_view takeWord(std::string_view &text, char separator = ' ')
{
    const std::string_view word = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(text.size(), word.size() + 1));
    return word;
}

struct Comparison {
    enum Relation : std::uint8_t { Equal, Different, Less, LessOrEqual, InList, Test } relation;
    FieldExpression left, right;
    bool (*test)(std::uint64_t fields) = nullptr;

    bool holds(std::uint32_t word) const
    {
        const std::int64_t a = left.evaluate(word), b = right.evaluate(word);
        if (relation == InList)
            return b >> a & 1;
        if (relation == Test)
            return test(static_cast<std::uint64_t>(a));
        return relation == Equal ? a == b : relation == Different ? a != b : relation == Less ? a < b : a <= b;
    }
};

Comparison parseComparison(const WordFormat &format, std::string_view text)
{
    const std::size_t sign = text.find_first_of("!<>=");
    if (sign == text.npos)
        throw std::invalid_argument("no comparison: " + std::string(text));
    const bool orEqual = text[sign] != '=' && text.substr(sign + 1).starts_with('=');
    Comparison result{Comparison::Equal, format.expression(text.substr(0, sign)),
                      format.expression(text.substr(sign + 1 + orEqual))};
    if (text[sign] == '>')
        std::swap(result.left, result.right);
    if (text[sign] != '=')
        result.relation = text[sign] == '!' ? Comparison::Different
                          : orEqual         ? Comparison::LessOrEqual
                                            : Comparison::Less;
    return result;
}

struct Part {
    const Place *place = nullptr; // null for a conversion
    const Conversion *conversion = nullptr;
    FieldExpression source;

    void fill(GenericInstruction &record, std::uint32_t word) const
    {
        const std::int64_t value = source.evaluate(word);
        if (place)
            write(record, *place, value);
        else
            conversion->read(record, value);
    }

    // Puts the record's value into the word. Returns 0 if it fits, otherwise the error.
    Result place_(const GenericInstruction &record, std::uint32_t &word, bool hasDirection) const
    {
        if (!place) {
            const std::uint64_t packed = conversion->find(record);
            if (packed != noField && source.place(static_cast<std::int64_t>(packed), word))
                return 0;
            return conversion->error ? conversion->error : rangeError(false);
        }
        if (place->field == Field::Form) // encode() has already chosen rows of the requested form
            return 0;
        std::int64_t value = read(record, *place);
        if (source.isSigned)
            value = static_cast<std::int32_t>(value);
        return source.place(value, word) ? 0 : place->error == immediateRange ? rangeError(hasDirection) : place->error;
    }

    // The error for an immediate that doesn't fit: it holds the width, and the base-2 logarithm of the number that divides valid values.
    Result rangeError(bool hasDirection) const
    {
        const unsigned multiple = source.scale > 1 ? std::countr_zero(static_cast<unsigned>(source.scale)) : 0;
        const unsigned width = source.width() + multiple;
        if (source.isSigned)
            return 0x40020000 | multiple << 20 | width << 8 | width;
        // If the direction has a field of its own, the offset is a signed number with one more bit.
        return hasDirection ? 0x40020000 | multiple << 20 | (width + 1) << 8 | (width + 1)
                            : 0x40000000 | multiple << 20 | width;
    }
};

struct RuleCall {
    Rule rule = nullptr;
    std::vector<FieldExpression> operands;
    // If there is no rule, the word is UNPREDICTABLE or deprecated as soon as the comparison is true.
    Comparison comparison{};
    bool isUnpredictable = false;
};

// At least one of the features is needed.
struct FeatureChoice {
    std::vector<Feature> features;
    Result missing;
};

struct Chooser {
    Feature feature;
    bool wanted;
};

enum class FlagSetting : std::uint8_t { Keeps, Sets, SetsOutsideItBlock, Field };

// The error if a record's word has another meaning, mostly because one of the registers is the PC.
Result takenResult(const GenericInstruction &record)
{
    constexpr Result rnIsPc = 0x30000017, rdIsPcWithS = 0x3000004a;
    return record.rn() == 15 ? rnIsPc : record.rd() == 15 ? rdIsPcWithS : unspecified;
}

bool hasNegatableOffset(const GenericInstruction &record, bool isA64)
{
    switch (record.category) {
    case LoadStoreImm:
    case MemoryHintImm:
        return true;
    case LoadStorePairImm:
    case VldrstrPairImm:
    case Vldrstr:
        return isA64;
    default:
        return false;
    }
}

// Changes a negative offset to a positive one that is subtracted.
Result normaliseNegativeOffset(GenericInstruction &record, bool isA64)
{
    constexpr unsigned isAdded = 0x8000, mode = 0xe000, unindexed = 0x8000, postIndexed = 0x2000;
    const std::int32_t offset = static_cast<std::int32_t>(record.immediate);
    if (offset >= 0 || !hasNegatableOffset(record, isA64))
        return 0;
    if ((record.operands & mode) == unindexed)
        return record.category == LoadStoreImm ? 0x30000010 : unspecified;
    record.operands = record.operands & mode ? record.operands ^ isAdded : record.operands | postIndexed;
    record.immediate = 0u - static_cast<std::uint32_t>(offset);
    return 0;
}

} // namespace

struct EncodingTable::Encoding {
    Category category;
    Width width;
    FlagSetting flagSetting = FlagSetting::Keeps;
    WordPattern fixed, expected;
    FieldExpression condition, flagSettingBit, operationField;
    // Bits of the record's operands that the row sets, and those that come from fields
    std::uint32_t operandsFixed = 0, operandsVarying = 0;
    std::uint32_t operandsPreferred = 0; // bits of the operands that only choose between encodings of the same instruction
    bool hasCondition = false;
    bool isAlways = false; // unconditional even in an IT block
    std::vector<std::int16_t> operations; // by the value of the operation field; -1 for none
    std::vector<Part> parts;
    std::vector<Comparison> comparisons;
    std::vector<FeatureChoice> features;
    bool CodecOptions::*option = nullptr; // when decoding, the row only counts with this option
    std::vector<Chooser> choosers; // features that decide between rows for the same word
    std::vector<RuleCall> rules;
    std::uint32_t upperBankBits = 0; // bits that are only set for the upper 16 double registers
    bool hasDirection = false;
    std::uint8_t form = 0;

    Encoding(const EncodingRow &row, Width width, const std::string &bits);

    std::int16_t operation(std::uint32_t word) const
    {
        const std::int64_t value = operationField.evaluate(word);
        return operations.empty()                                    ? static_cast<std::int16_t>(value)
               : static_cast<std::size_t>(value) < operations.size() ? operations[value]
                                                                     : -1;
    }

    // Whether the row can match the word.
    bool applies(const CodecContext &context, std::uint32_t word) const
    {
        // Where A32 has unconditional instructions, condition 15 marks these.
        if (word >> 28 == 15 && context.isa() == IsaMode::A32
            && hasCondition == context.has(hasPredictableNeverSpace))
            return false;
        for (const Chooser &chooser : choosers)
            if (context.has(chooser.feature) != chooser.wanted)
                return false;
        for (const Comparison &comparison : comparisons)
            if (!comparison.holds(word))
                return false;
        return operation(word) >= 0;
    }

    Result missingFeature(const CodecContext &context) const
    {
        for (const FeatureChoice &alternatives : features) {
            bool hasOne = false;
            for (Feature feature : alternatives.features)
                hasOne = hasOne || context.has(feature);
            if (!hasOne)
                return alternatives.missing;
        }
        return 0;
    }

    bool hasRegisters(const CodecContext &context, std::uint32_t word) const
    {
        return !(word & upperBankBits) || context.doubleRegisterCount() > 16;
    }

    unsigned conditionOf(const CodecContext &context, std::uint32_t word) const
    {
        return hasCondition ? condition.evaluate(word) : isAlways ? 14 : context.itCondition();
    }

    bool setsFlags(const CodecContext &context, std::uint32_t word) const
    {
        return flagSetting == FlagSetting::Field                ? flagSettingBit.evaluate(word) != 0
               : flagSetting == FlagSetting::SetsOutsideItBlock ? !context.isInItBlock()
                                                                : flagSetting == FlagSetting::Sets;
    }

    void fill(const CodecContext &context, GenericInstruction &record, std::uint32_t word) const;
    Result judge(const CodecContext &context, GenericInstruction &record, std::uint32_t word) const;

    // Whether the record's operands have the bits that the row sets without fields. A quick test that rules out most rows.
    bool suits(const GenericInstruction &record) const
    {
        return !((record.operands ^ operandsFixed) & ~operandsVarying);
    }

    struct Attempt {
        Result error;
        unsigned progress; // how many parts of the record could be encoded
        std::uint32_t word;
    };
    Attempt compose(const CodecContext &context, const GenericInstruction &record) const;

private:
    void findOperands();
    void parseOperation(const WordFormat &format, std::string_view text);
    void parseMeaning(const WordFormat &format, std::string_view text);
    void parseNeeds(const WordFormat &format, std::string_view text);
    void parseRules(const WordFormat &format, std::string_view text);
};

EncodingTable::Encoding::Encoding(const EncodingRow &row, Width width, const std::string &bits)
    : category(row.category)
    , width(width)
{
    try {
        const WordFormat format(bits);
        fixed = format.pattern();
        expected = format.expected();
        if (format.fieldMask('c')) {
            condition = format.expression("c");
            hasCondition = true;
        }
        std::string_view meaning = row.meaning;
        parseOperation(format, takeWord(meaning));
        parseMeaning(format, meaning);
        parseNeeds(format, row.needs);
        parseRules(format, row.rules);
        findOperands();
    } catch (const std::invalid_argument &error) {
        throw std::invalid_argument(bits + " \"" + row.meaning + "\": " + error.what());
    }
}

void EncodingTable::Encoding::findOperands()
{
    GenericInstruction record;
    for (const Part &part : parts) {
        part.fill(record, fixed.value);
        if (!part.place) {
            operandsVarying |= part.conversion->operands;
            operandsPreferred |= part.conversion->preferred;
        } else if (part.place->field == Field::Operands && part.source.count)
            operandsVarying |= ((1u << part.place->width) - 1) << part.place->lowestBit;
    }
    operandsFixed = record.operands;
}

void EncodingTable::Encoding::parseOperation(const WordFormat &format, std::string_view text)
{
    if (text.starts_with("op=")) {
        operationField = format.expression(text.substr(3));
        return;
    }
    if (const std::size_t colon = text.find(':'); colon != text.npos) {
        operationField = format.expression(text.substr(colon + 1));
        text = text.substr(0, colon);
    }
    while (!text.empty()) {
        const std::string_view name = takeWord(text, '|');
        const int operation = name == "!" ? -1 : findOperation(category, name);
        if (operation < 0 && name != "!")
            throw std::invalid_argument("no such operation: " + std::string(name));
        operations.push_back(static_cast<std::int16_t>(operation));
    }
}

void EncodingTable::Encoding::parseMeaning(const WordFormat &format, std::string_view text)
{
    while (!text.empty()) {
        const std::string_view word = takeWord(text);
        const std::size_t equals = word.find('=');
        const std::string_view name = word.substr(0, equals);
        if (name == "when") {
            condition = format.expression(word.substr(equals + 1));
            hasCondition = true;
            continue;
        }
        if (equals == word.npos) {
            if (name == "al") {
                isAlways = true;
                continue;
            }
            if (name == "S")
                flagSettingBit = format.expression("S");
            flagSetting = name == "S"      ? FlagSetting::Field
                          : name == "sets" ? FlagSetting::Sets
                                           : FlagSetting::SetsOutsideItBlock;
            if (name != "S" && name != "sets" && name != "maySet")
                throw std::invalid_argument("what is " + std::string(name) + "?");
            continue;
        }
        Part part;
        part.source = format.expression(word.substr(equals + 1));
        for (const Place &place : places)
            if (place.name == name)
                part.place = &place;
        if (!part.place)
            part.conversion = findConversion(name);
        if (!part.place && !part.conversion)
            throw std::invalid_argument("no such part: " + std::string(name));
        if (name == "form" || name == "a32")
            form = name == "a32" ? 1 : static_cast<std::uint8_t>(part.source.constant);
        hasDirection = hasDirection || (name == "mode" && part.source.count);
        parts.push_back(part);
    }
}

void EncodingTable::Encoding::parseNeeds(const WordFormat &format, std::string_view text)
{
    while (!text.empty()) {
        std::string_view word = takeWord(text);
        if (word.starts_with('?')) {
            const bool isNegated = word.starts_with("?!");
            choosers.push_back({findFeature(word.substr(1 + isNegated)), !isNegated});
            continue;
        }
        const auto *named = std::find_if(std::begin(optionNames), std::end(optionNames),
                                         [&](const auto &row) { return row.name == word; });
        if (named != std::end(optionNames)) {
            option = named->option;
            continue;
        }
        if (word.find_first_of("!<>=") != word.npos) {
            comparisons.push_back(parseComparison(format, word));
            continue;
        }
        if (word.starts_with("bank:")) {
            for (std::size_t index = 5; index < word.size(); index++)
                upperBankBits |= format.fieldMask(word[index]);
            continue;
        }
        if (word.starts_with("loaded:")) {
            comparisons.push_back(
                {Comparison::InList, format.expression(word.substr(7, 1)), format.expression(word.substr(8))});
            continue;
        }
        if (const std::size_t colon = word.find(':'); colon != word.npos) {
            comparisons.push_back(
                {Comparison::Test, format.expression(word.substr(colon + 1)), {}, findTest(word.substr(0, colon))});
            continue;
        }
        features.push_back({{}, missingFeatureResult(word.substr(0, word.find('|')))});
        while (!word.empty())
            features.back().features.push_back(findFeature(takeWord(word, '|')));
    }
}

void EncodingTable::Encoding::parseRules(const WordFormat &format, std::string_view text)
{
    while (!text.empty()) {
        std::string_view operands = takeWord(text);
        const std::string_view name = takeWord(operands, ':');
        RuleCall call;
        if (name == "unpredictable" || name == "deprecated") {
            call.isUnpredictable = name == "unpredictable";
            call.comparison = parseComparison(format, operands);
        } else {
            call.rule = findRule(name);
            if (!call.rule)
                throw std::invalid_argument("no such rule: " + std::string(name));
            for (std::size_t index = 0; index < operands.size(); index++)
                call.operands.push_back(format.expression(operands.substr(index, 1)));
        }
        rules.push_back(std::move(call));
    }
}

void EncodingTable::Encoding::fill(const CodecContext &context, GenericInstruction &record, std::uint32_t word) const
{
    record = GenericInstruction{};
    record.category = category;
    record.operation = static_cast<std::uint8_t>(operation(word));
    record.qualifiers
        = conditionOf(context, word) | (setsFlags(context, word) ? 32 : 64) | static_cast<unsigned>(width) << 7;
    for (const Part &part : parts)
        part.fill(record, word);
}

Result EncodingTable::Encoding::judge(const CodecContext &context, GenericInstruction &record, std::uint32_t word) const
{
    Judgement judgement{context, record, word};
    for (const RuleCall &call : rules) {
        if (call.rule) {
            std::int64_t values[4];
            std::size_t count = 0;
            for (const FieldExpression &operand : call.operands)
                values[count++ & 3] = operand.evaluate(word);
            call.rule(judgement, {values, count});
        } else if (call.comparison.holds(word)) {
            call.isUnpredictable ? judgement.unpredictable() : judgement.deprecated();
        }
    }
    const bool isA64 = context.isa() == IsaMode::A64;
    if ((word ^ expected.value) & expected.fixedMask && !context.options.ignoresFixedBits)
        context.has(hasA64Level2) ? judgement.mark(IsUnpredictableIfStrict) : judgement.unpredictable();
    if (hasCondition && record.condition() == 15 && !isA64)
        judgement.unpredictable();
    return judgement.warning;
}

// Encodes the record as this row. At the end, the word is decoded again, to see whether it really holds all of the record.
EncodingTable::Encoding::Attempt EncodingTable::Encoding::compose(const CodecContext &context,
                                                                  const GenericInstruction &record) const
{
    std::uint32_t word = fixed.value | expected.value;
    unsigned progress = 0;
    const auto fail = [&](Result error) { return Attempt{error, progress, 0}; };

    for (const Chooser &chooser : choosers)
        if (context.has(chooser.feature) != chooser.wanted)
            return fail(unspecified);
    std::int64_t operationValue = record.operation;
    if (!operations.empty()) {
        operationValue = 0;
        while (operationValue < static_cast<std::int64_t>(operations.size())
               && operations[operationValue] != record.operation)
            operationValue++;
        if (operationValue == static_cast<std::int64_t>(operations.size()))
            return fail(0x10000002);
    }
    if (!operationField.place(operationValue, word))
        return fail(0x10000002);
    progress++;
    if (const Result missing = missingFeature(context))
        return fail(missing);
    progress++;

    const unsigned wantedFlags = record.flagSetting(), wantedCondition = record.condition();
    if (record.width() != Width::Any && record.width() != width)
        return fail(0x30000005);
    progress++;
    if (flagSetting == FlagSetting::Field)
        flagSettingBit.place(wantedFlags == 1, word);
    else if (wantedFlags && (wantedFlags == 1) != setsFlags(context, word))
        return fail(0x30000002);
    progress++;
    // Branches have no condition field in an IT block: the condition must be that of the block.
    if ((hasCondition && (context.isInItBlock() || !condition.place(wantedCondition, word)))
        || wantedCondition != conditionOf(context, word))
        return fail(0x30000003);
    progress++;

    if (const std::uint32_t wrong = (record.operands ^ operandsFixed) & ~operandsVarying)
        for (const Place &place : places)
            if (place.field == Field::Operands && wrong >> place.lowestBit & ((1u << place.width) - 1))
                return fail(place.error);
    progress++;

    for (const Part &part : parts) {
        if (const Result error = part.place_(record, word, hasDirection))
            return fail(error);
        progress++;
    }

    // Fields that no part of the record fills may have to be equal to others.
    for (const Comparison &comparison : comparisons)
        if (comparison.relation == Comparison::Equal)
            comparison.left.place(comparison.right.evaluate(word), word);
    if (!hasRegisters(context, word))
        return fail(0x30000037);
    GenericInstruction back;
    fill(context, back, word);
    if (back.registers != record.registers)
        for (const Place &place : places)
            if (read(back, place) != read(record, place) && place.field == Field::Registers)
                return fail(place.error);
    if (back.immediate != record.immediate)
        return fail(0x40010000);
    if ((back.operands ^ record.operands) & ~operandsPreferred)
        for (const Place &place : places)
            if (place.field == Field::Operands && read(back, place) != read(record, place))
                return fail(place.error);
    progress++;
    for (const Comparison &comparison : comparisons)
        if (!comparison.holds(word))
            return fail(unspecified);
    return {0, progress, word};
}

EncodingTable::EncodingTable(std::initializer_list<EncodingRows> lists)
{
    std::vector<WordPattern> patterns;
    for (const EncodingRows &list : lists) {
        for (const EncodingRow &row : list.rows) {
            byCategory[row.category].push_back(static_cast<std::uint16_t>(encodings.size()));
            encodings.emplace_back(row, list.width, list.convertBits ? list.convertBits(row.bits) : row.bits);
            patterns.push_back(encodings.back().fixed);
        }
    }
    tree = WordTree(std::move(patterns));
}

EncodingTable::~EncodingTable() = default;

const EncodingTable::Encoding *EncodingTable::find(const CodecContext &context, std::uint32_t word,
                                                   const Encoding *wanted) const
{
    const Encoding *found = nullptr;
    tree.visitMatches(word, [&](std::uint32_t index) {
        const Encoding &encoding = encodings[index];
        const bool isAskedFor
            = !encoding.option || &encoding == wanted || (!wanted && context.options.*encoding.option);
        if (isAskedFor && encoding.applies(context, word))
            found = &encoding;
        return found != nullptr;
    });
    return found;
}

// Whether the word is decoded as the wanted row. If several rows match an A64 word, they are other names for the same instruction.
bool EncodingTable::means(const CodecContext &context, std::uint32_t word, const Encoding &wanted) const
{
    const Encoding *found = find(context, word, &wanted);
    return found == &wanted || (found && context.isa() == IsaMode::A64);
}

bool EncodingTable::decode(const CodecContext &context, GenericInstruction &record, std::uint32_t word) const
{
    const Encoding *encoding = find(context, word, nullptr);
    if (!encoding || encoding->missingFeature(context) || !encoding->hasRegisters(context, word))
        return false;
    encoding->fill(context, record, word);
    encoding->judge(context, record, word);
    return true;
}

Result EncodingTable::encode(const CodecContext &context, GenericInstruction &record, std::uint32_t &word) const
{
    if (record.category >= categoryCount)
        return unspecified;
    if (const Result error = normaliseNegativeOffset(record, context.isa() == IsaMode::A64))
        return error;
    Encoding::Attempt closest{unspecified, 0, 0};
    // If a record asks for one of several forms, rows of that form are tried first, then all others. If it doesn't ask, plain immediates
    // (MOVW) are tried last.
    constexpr unsigned plainImmediate = 3;
    const auto isWanted = [&](unsigned form) { return record.form ? form == record.form : form != plainImmediate; };
    // In the second round, rows that can't match are tried, too, to find the error that describes the record best.
    for (bool isForReason : {false, true}) {
        for (bool isLastResort : {false, true}) {
            for (std::uint16_t index : byCategory[record.category]) {
                const Encoding &encoding = encodings[index];
                if (isWanted(encoding.form) == isLastResort || (!isForReason && !encoding.suits(record)))
                    continue;
                Encoding::Attempt attempt = encoding.compose(context, record);
                if (!attempt.error && !means(context, attempt.word, encoding))
                    attempt.error = takenResult(record);
                if (!attempt.error) {
                    word = attempt.word;
                    encoding.fill(context, record, word);
                    return encoding.judge(context, record, word);
                }
                if (isForReason && attempt.progress >= closest.progress + isLastResort)
                    closest = attempt;
            }
        }
    }
    return closest.error;
}

} // namespace Icodec
