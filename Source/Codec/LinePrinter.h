#pragma once

#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"
#include "Codec/TextSink.h"

namespace Icodec {

// How an instruction uses an address. Callers of the disassembler know these numbers.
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

// Returns the name of an address, or null. The size is that of the access in bytes; 0 if there is none.
using SymbolLookup
    = const char *(*)(SymbolKind kind, std::int64_t offset, std::uint64_t target, unsigned size, void *context);

// What the text depends on beside the record.
struct LineSurroundings {
    const CodecContext &context;
    std::uint64_t address = 0;
    std::uint32_t word = 0;
    std::uint32_t pcOffset = 0; // distance of the PC from the instruction's address
    bool isInItBlock = false;
    Result reencoded = 0; // result of encoding the record again
    SymbolLookup lookup = nullptr;
    void *lookupContext = nullptr;
};

// One line in unified assembler syntax: mnemonic, operands from column 9 on, and comments after " ; ".
void printLine(const LineSurroundings &surroundings, const GenericInstruction &record, TextSink &sink);

} // namespace Icodec
