#include "Codec/Codec64.h"

#include "Codec/EncodingTable.h"
#include "Codec/SystemRegisters.h"

#include <algorithm>
#include <iterator>

// Converts A64 instructions between words and records, by the rows in Encodings. Words without a row are UNDEFINED.

namespace Icodec {

namespace {

constexpr EncodingRow integerRows[] = {
#include "Codec/Encodings/A64.inc"
};
constexpr EncodingRow vectorRows[] = {
#include "Codec/Encodings/A64Vector.inc"
};

constexpr EncodingRow firstRows[] = {
#include "Codec/Encodings/A64Level1.inc"
};

const EncodingTable &a64Table(const CodecContext &context)
{
    if (!context.has(hasA64Level2)) {
        static const EncodingTable first{{firstRows, Width::Wide}};
        return first;
    }
    static const EncodingTable table{{integerRows, Width::Wide}, {vectorRows, Width::Wide}};
    return table;
}

// In the first encodings of A64, register 31 as the base of an access may be named zero register or SP. Records have SP.
void nameBase(const CodecContext &context, GenericInstruction &record)
{
    constexpr Category categories[] = {LoadStoreImm, LoadStoreReg, MemoryHintImm, MemoryHintReg, Vldrstr, VldrstrReg};
    constexpr unsigned zeroRegister = 31;
    if (!context.has(hasA64Level2) && record.rn() == zeroRegister && std::ranges::find(categories, record.category) != std::end(categories))
        record.registers += 1 << 8; // the stack pointer
}

} // namespace

void decodeA64(const CodecContext &context, GenericInstruction &record, std::uint32_t word)
{
    if (a64Table(context).decode(context, record, word)) {
        if (record.category == MoveSystemReg)
            nameSystemRegister(context, record);
        return;
    }
    record = GenericInstruction{};
    record.category = Undefined;
    record.setWidth(Width::Wide);
    record.immediate = word;
}

Result encodeA64(const CodecContext &context, GenericInstruction &record, std::uint32_t &word)
{
    word = 0;
    record.status = record.flagsAccess = 0;
    if (record.category == Undefined) {
        word = context.options.rawUndefined ? static_cast<std::uint32_t>(record.immediate) : 0;
        record.setWidth(Width::Wide);
        return 0;
    }
    GenericInstruction plain = record;
    nameBase(context, plain);
    Result result = unnameSystemRegister(context, plain);
    if (!isError(result))
        result = a64Table(context).encode(context, plain, word);
    if (isError(result))
        word = 0;
    else if (plain.category != record.category)
        decodeA64(context, record, word);
    else
        record = plain;
    return result;
}

} // namespace Icodec
