#include "Codec/Codec32.h"

#include "Codec/EncodingTable.h"
#include "Codec/SharedWords.h"

// Converts A32 and T32 instructions between words and records, by the rows in Encodings. Words without a row are UNDEFINED.
// The built-in disassembler prints these records; the translator has decoders of its own.

namespace Icodec {

namespace {

constexpr EncodingRow a32Rows[] = {
#include "Codec/Encodings/A32.inc"
};
constexpr EncodingRow t16Rows[] = {
#include "Codec/Encodings/T16.inc"
};
constexpr EncodingRow t32Rows[] = {
#include "Codec/Encodings/T32.inc"
};
constexpr EncodingRow floatingPointRows[] = {
#include "Codec/Encodings/FloatingPoint.inc"
};
constexpr EncodingRow advancedSimdRows[] = {
#include "Codec/Encodings/AdvancedSIMD.inc"
};
constexpr EncodingRow wmmxRows[] = {
#include "Codec/Encodings/Wmmx.inc"
};
constexpr EncodingRow coprocessorRows[] = {
#include "Codec/Encodings/Coprocessor.inc"
};

const EncodingTable &a32Table()
{
    static const EncodingTable table{{a32Rows, Width::Wide},
                                     {floatingPointRows, Width::Wide},
                                     {advancedSimdRows, Width::Wide},
                                     {wmmxRows, Width::Wide},
                                     {coprocessorRows, Width::Wide}};
    return table;
}

const EncodingTable &t32Table()
{
    static const EncodingTable table{{t16Rows, Width::Narrow},
                                     {t32Rows, Width::Wide},
                                     {floatingPointRows, Width::Wide, t32FormOfA32},
                                     {advancedSimdRows, Width::Wide, t32FormOfA32},
                                     {wmmxRows, Width::Wide, t32FormOfA32},
                                     {coprocessorRows, Width::Wide, t32FormOfA32}};
    return table;
}

void makeUndefined(const CodecContext &context, GenericInstruction &record, std::uint32_t word, Width width)
{
    record = GenericInstruction{};
    record.category = Undefined;
    record.qualifiers = context.itCondition() | 0x40 | static_cast<unsigned>(width) << 7;
    record.immediate = word;
}

// Whether an instruction is deprecated in IT blocks: those of 32 bits, those of 16 bits that use the PC, and a few other groups.
bool isDeprecatedInItBlock(std::uint32_t word)
{
    constexpr WordPattern patterns[] = {
        {0xc0000000, 0xc0000000}, {0xb0000000, 0xb0000000}, {0xa0000000, 0xb8000000},
        {0x48000000, 0xf8000000}, {0x44780000, 0xf4780000}, {0x44870000, 0xfc870000},
    };
    for (const WordPattern &pattern : patterns)
        if (pattern.matches(word))
            return true;
    return false;
}

bool warnsOfItBlock(const CodecContext &context, const GenericInstruction &record, std::uint32_t word)
{
    return context.isInItBlock() && context.has(itBlockDeprecated) && record.category != Undefined
           && !(record.status & IsUnpredictable) && isDeprecatedInItBlock(word);
}

// Encodes a record of an UNDEFINED word as that word if the options ask for it, and otherwise as the filler.
Result encodeUndefined(const CodecContext &context, GenericInstruction &record, std::uint32_t &word,
                       std::uint32_t filler, Width width)
{
    if (record.condition() != context.itCondition())
        return 0x30000003;
    word = context.options.rawUndefined ? static_cast<std::uint32_t>(record.immediate) : filler;
    record.qualifiers = record.condition() | 0x40 | static_cast<unsigned>(width) << 7;
    return 0;
}

// Pairs of operations, each of which does the same as the other one with the inverted or negated constant.
constexpr struct {
    Category category;
    std::string_view operations[2];
    bool isNegated;
} complements[] = {
    {DpImm, {"and", "bic"}, false},
    {DpImm, {"orr", "orn"}, false},
    {DpImm, {"adc", "sbc"}, false},
    {DpImm, {"add", "sub"}, true},
    {MoveImm, {"mov", "mvn"}, false},
    {CompareImm, {"cmp", "cmn"}, true},
};

// Replaces an operation and its constant by the other ones of the pair. Returns false if it is in no pair.
bool complement(GenericInstruction &record)
{
    for (const auto &row : complements) {
        for (unsigned side = 0; side < 2; side++) {
            if (row.category != record.category || row.operations[side] != genericEnumName(row.category, record.operation))
                continue;
            record.operation = static_cast<std::uint8_t>(findOperation(row.category, row.operations[!side]));
            record.immediate = static_cast<std::uint32_t>(row.isNegated ? -record.immediate : ~record.immediate);
            return true;
        }
    }
    return false;
}

Result encodeOrComplement(const EncodingTable &table, const CodecContext &context, GenericInstruction &record,
                          std::uint32_t &word)
{
    const Result result = table.encode(context, record, word);
    GenericInstruction other = record;
    if (!isError(result) || !context.options.mayComplement || !complement(other))
        return result;
    const Result otherResult = table.encode(context, other, word);
    if (isError(otherResult))
        return result;
    record = other;
    return otherResult;
}

} // namespace

void decodeA32(const CodecContext &context, GenericInstruction &record, std::uint32_t word)
{
    if (a32Table().decode(context, record, word))
        return;
    makeUndefined(context, record, word, Width::Wide);
    if (word >> 28 == 15 && !context.has(hasPredictableNeverSpace))
        record.status = IsUnpredictable;
}

void decodeT32(const CodecContext &context, GenericInstruction &record, std::uint32_t word)
{
    // Architectures without 32-bit instructions have a BL that consists of two 16-bit ones: one record, unless the options ask for two.
    const bool hasWide = context.has(hasKesto2Instructions), looksWide = word >> 27 >= 0x1d;
    const bool isPair = !hasWide && !context.options.halvesApart && word >> 27 == 0x1e;
    if (!isPair && !(hasWide && looksWide))
        word &= 0xffff0000;
    if (!t32Table().decode(context, record, word) || (!hasWide && record.width() == Width::Wide)) {
        makeUndefined(context, record, word, hasWide && looksWide ? Width::Wide : Width::Narrow);
        if (isPair)
            record.status = IsUnpredictable | IsTwoHalves;
    }
    if (warnsOfItBlock(context, record, word))
        record.status |= IsDeprecated;
}

Result encodeA32(const CodecContext &context, GenericInstruction &record, std::uint32_t &word)
{
    constexpr std::uint32_t filler = 0xe7f000f0;
    word = filler;
    record.status = record.flagsAccess = 0;
    if (record.category == Undefined)
        return encodeUndefined(context, record, word, filler, Width::Wide);
    const Result result = encodeOrComplement(a32Table(), context, record, word);
    if (isError(result))
        word = filler;
    return result;
}

Result encodeT32(const CodecContext &context, GenericInstruction &record, std::uint32_t &word)
{
    const bool isWide = record.width() == Width::Wide && context.has(hasKesto2Instructions);
    const std::uint32_t filler = isWide ? 0xf7f0a0f0 : 0xde000000;
    word = filler;
    record.status = record.flagsAccess = 0;
    if (record.category == Undefined)
        return encodeUndefined(context, record, word, filler, isWide ? Width::Wide : Width::Narrow);
    const Result result = encodeOrComplement(t32Table(), context, record, word);
    if (isError(result)) {
        word = filler;
    } else if (warnsOfItBlock(context, record, word)) {
        record.status |= IsDeprecated;
        return 0x10009;
    }
    return result;
}

} // namespace Icodec
