#pragma once

#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"
#include "Codec/TextSink.h"

namespace Icodec {

// What an address in an instruction is for. The numbers are those that callers of the disassembler know.
enum class SymbolKind : std::uint8_t {
    Branch,
    LiteralLoad,
    LiteralStore,
    Load,
    Store,
    PostIndexedLoad,
    PostIndexedStore,
    AddressAbove,
    AddressBelow,
    LowerHalf,
    UpperHalf,
    Trap,
    Address = 14,
};

// A name for an address, null for none. The size is that of the access in bytes, 0 where there is none.
using SymbolLookup
    = const char *(*)(SymbolKind kind, std::int64_t offset, std::uint64_t target, unsigned size, void *context);

// What a line depends on besides the record.
struct LineSurroundings {
    const CodecContext &context;
    std::uint64_t address = 0;
    std::uint32_t word = 0;
    std::uint32_t pcOffset = 0; // how far the PC reads ahead of the address
    bool isInItBlock = false;
    Result reencoded = 0; // what the encoder said about the record
    SymbolLookup lookup = nullptr;
    void *lookupContext = nullptr;
};

// One line in unified assembler syntax: mnemonic, operands from column 9 on, and comments behind " ; ".
void printLine(const LineSurroundings &surroundings, const GenericInstruction &record, TextSink &sink);

} // namespace Icodec
