#include "Codec/BuiltinDisassembler.h"

#include "Codec/Categories.h"
#include "Codec/Codec.h"

// Disassembles words by decoding them to records, which are then printed. The encoder tells which width and form of an instruction it would
// choose on its own: the text only names others. Debuggers and trace tools get this text for cores that don't use the disassembler library,
// and for words that the library doesn't know.

using namespace Icodec;

namespace {

CodecContext contextFor(const CodecContext &architecture, IsaMode mode)
{
    CodecContext context = architecture;
    context.options.listsApart = true;
    context.options.shiftsApart = context.options.extensionsAsOperands = mode == IsaMode::A64;
    return context.selectIsa(mode) ? context : CodecContext{};
}

// Whether the text names the width of a 32-bit instruction although the encoder would choose it anyway: with another offset, 16 bits could
// do.
bool keepsWidth(const GenericInstruction &record)
{
    const bool isLoadStore = record.category == LoadStoreImm, isSubtracted = isLoadStore && !(record.operands & 0x8000);
    const std::int64_t immediate = static_cast<std::int32_t>(record.immediate),
                       offset = isSubtracted ? -immediate : immediate;
    if (record.width() != Width::Wide || offset < -4)
        return false;
    switch (record.category) {
    case BranchImm:
        return record.operation != 1 && record.operation != 2;
    case Adr:
        return true;
    case DpImm:
        return record.operation == 4 && record.rn() == 15;
    case LoadStoreImm:
        return offset > 0 && (record.operands >> 10 & 7) == 2 && record.rn() == 15 && record.rt() < 8;
    default:
        return false;
    }
}

bool hasOneWidth(const GenericInstruction &record)
{
    const bool isMemoryHint = record.category == MemoryHintImm || record.category == MemoryHintReg;
    return record.category == Undefined || (isMemoryHint && (record.operation == 3 || record.operation == 4))
           || (record.category == Hint && record.operation >= 5 && record.operation < 240);
}

// Leaves the width out of the text if the encoder would choose the same one on its own.
void dropExpectedWidth(CodecContext context, GenericInstruction &record)
{
    if (keepsWidth(record) || hasOneWidth(record))
        return;
    GenericInstruction copy = record;
    copy.setWidth(Width::Any);
    if (record.form == 3 && record.rn() == 15)
        copy.form = 0;
    std::uint32_t word;
    encode(context, copy, word);
    if (copy.width() == record.width() || (record.width() == Width::Narrow && copy.width() == Width::Wide))
        record.setWidth(Width::Any);
}

// An instruction of form 4 has the same register as its result and first operand. Leaves the form open if the encoder would choose it on
// its own.
void dropExpectedForm(CodecContext context, GenericInstruction &record)
{
    if (record.form != 4)
        return;
    GenericInstruction copy = record;
    copy.form = 0;
    std::uint32_t word;
    encode(context, copy, word);
    if (copy.form == 4)
        record.form = 0;
}

// MOVZ and MOVN are shown as MOV if the encoder would choose the same word for a MOV of their constant.
void dropExpectedMove(const CodecContext &context, GenericInstruction &record, std::uint32_t word)
{
    constexpr unsigned mov = 1;
    if (record.category != MoveImm || record.operation != mov || !record.form)
        return;
    GenericInstruction copy = record;
    copy.form = 0;
    copy.operands &= ~3u;
    std::uint32_t again;
    CodecContext scratch = context;
    if (!isError(encode(scratch, copy, again)) && again == word)
        record.form = 0;
}

Result encodeAgain(CodecContext context, GenericInstruction record)
{
    std::uint32_t word;
    record.setWidth(Width::Any);
    return encode(context, record, word);
}

} // namespace

BuiltinDisassembler::BuiltinDisassembler()
    : BuiltinDisassembler(CodecContext(35, 21), CodecContext(23, 24))
{
}

BuiltinDisassembler::BuiltinDisassembler(const CodecContext &architecture)
    : BuiltinDisassembler(architecture, architecture)
{
}

BuiltinDisassembler::BuiltinDisassembler(const CodecContext &architecture32, const CodecContext &architecture64)
    : a32(contextFor(architecture32, IsaMode::A32))
    , t32(contextFor(architecture32, IsaMode::T32))
    , kestrix(contextFor(architecture32, IsaMode::Kestrix))
    , a64(contextFor(architecture64, IsaMode::A64))
{
}

void BuiltinDisassembler::setSymbolLookup(SymbolLookup newLookup, void *context)
{
    lookup = newLookup;
    lookupContext = context;
}

unsigned BuiltinDisassembler::disassembleA32(std::uint32_t word, char *text, std::size_t size)
{
    if (a32.isa() == IsaMode::None)
        return 0;
    GenericInstruction record;
    decode(a32, record, word);
    record.setWidth(Width::Any);
    return print({.context = a32, .word = word, .pcOffset = 8, .reencoded = encodeAgain(a32, record)}, record, 4, text,
                 size);
}

unsigned BuiltinDisassembler::disassembleT32(std::uint16_t first, std::uint16_t second, char *text, std::size_t size)
{
    CodecContext &context = isKestrix ? kestrix : t32;
    if (context.isa() == IsaMode::None)
        return 0;
    const CodecContext before = context;
    const std::uint32_t word = static_cast<std::uint32_t>(first) << 16 | second;
    GenericInstruction record;
    decode(context, record, word);
    const Result reencoded = encodeAgain(before, record);
    const unsigned length = record.width() == Width::Narrow && !(record.status & IsTwoHalves) ? 2 : 4;
    dropExpectedForm(before, record);
    dropExpectedWidth(before, record);
    return print(
        {.context = context, .word = word, .pcOffset = 4, .isInItBlock = before.isInItBlock(), .reencoded = reencoded},
        record, length, text, size);
}

unsigned BuiltinDisassembler::disassembleA64(std::uint32_t word, char *text, std::size_t size)
{
    if (a64.isa() == IsaMode::None)
        return 0;
    GenericInstruction record;
    decode(a64, record, word);
    const Result reencoded = encodeAgain(a64, record);
    record.setWidth(Width::Any);
    dropExpectedMove(a64, record, word);
    return print({.context = a64, .word = word, .reencoded = reencoded}, record, 4, text, size);
}

unsigned BuiltinDisassembler::print(LineSurroundings surroundings, const GenericInstruction &record, unsigned length,
                                    char *text, std::size_t size)
{
    surroundings.address = address;
    surroundings.lookup = lookup;
    surroundings.lookupContext = lookupContext;
    TextSink sink(text, size);
    printLine(surroundings, record, sink);
    if (sink.terminate() >= size)
        return 0;
    address += length;
    return length;
}
