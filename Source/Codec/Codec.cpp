#include "Codec/Codec.h"

#include "Codec/Categories.h"
#include "Codec/Codec32.h"
#include "Codec/Codec64.h"

// What decoding and encoding have in common in all instruction sets: the IT state of the context and the warnings in the record's status.

namespace Icodec {

namespace {

void advanceItState(CodecContext &context, const GenericInstruction &record, bool mayStart)
{
    const unsigned mask = context.itState & 15;
    if (context.itState && !(record.status & KeepsItState))
        context.itState = mask == 8 ? 0 : (context.itState & 0xe0) | mask << 1;
    else if (record.category == It && mayStart)
        context.itState = context.has(hasIT) ? (record.operands & 15) << 4 | (record.operands >> 12 & 15) : 0;
}

void settleStatus(GenericInstruction &record)
{
    if (record.status & IsUnpredictable)
        record.status &= ~IsDeprecated;
}

} // namespace

void decode(CodecContext &context, GenericInstruction &record, std::uint32_t word)
{
    switch (context.isa()) {
    case IsaMode::A32:
        decodeA32(context, record, word);
        break;
    case IsaMode::T32:
    case IsaMode::Kestrix:
        decodeT32(context, record, word);
        break;
    case IsaMode::A64:
        decodeA64(context, record, word);
        break;
    default:
        record = GenericInstruction{};
        record.category = Unrecognised;
        record.qualifiers = 78;
        record.immediate = word;
        return;
    }
    advanceItState(context, record, true);
    if (context.options.rawUndefined && record.status & IsUnpredictableIfStrict)
        record.status |= IsUnpredictable;
    settleStatus(record);
}

Result encode(CodecContext &context, GenericInstruction &record, std::uint32_t &word)
{
    constexpr Result unpredictable = 0x20000, deprecated = 0x10000, kind = 0xf0000;
    Result result = 0x30000000;
    switch (context.isa()) {
    case IsaMode::A32:
        result = encodeA32(context, record, word);
        break;
    case IsaMode::T32:
    case IsaMode::Kestrix:
        result = encodeT32(context, record, word);
        break;
    case IsaMode::A64:
        result = encodeA64(context, record, word);
        break;
    default:
        break;
    }
    record.status = isError(result) ? record.status & ~IsEncoded : record.status | IsEncoded;
    advanceItState(context, record, !isError(result));
    const bool wasDeprecated = record.status & IsDeprecated;
    settleStatus(record);
    if (isError(result))
        return result;
    if (record.status & IsUnpredictable)
        return (result & kind) == unpredictable ? result : unpredictable;
    if (wasDeprecated)
        return (result & kind) == deprecated ? result : deprecated;
    return result;
}

} // namespace Icodec
