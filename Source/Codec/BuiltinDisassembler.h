#pragma once

#include "Codec/CodecContext.h"
#include "Codec/LinePrinter.h"

#include <cstddef>

// Disassembles one instruction after the other. It counts the address on, and remembers IT instructions for those after them.
class BuiltinDisassembler {
public:
    // For version 8 of the architecture with floating point and Advanced SIMD.
    BuiltinDisassembler();
    explicit BuiltinDisassembler(const Icodec::CodecContext &architecture);
    BuiltinDisassembler(const Icodec::CodecContext &architecture32, const Icodec::CodecContext &architecture64);

    void setAddress(std::uint64_t newAddress) { address = newAddress; }
    void setSymbolLookup(Icodec::SymbolLookup newLookup, void *context);
    void setKestrix(bool isOn) { isKestrix = isOn; }
    // Replaces the IT state that follows from the last instructions, for callers that know the right one.
    void setItState(std::uint8_t state) { t32.itState = kestrix.itState = state; }

    // All return the instruction's length in bytes. They return 0 if the architecture lacks the instruction set, or if the line doesn't fit
    // the buffer: then the text is cut, and the address isn't counted on. For a 16-bit instruction, the second halfword is ignored.
    unsigned disassembleA32(std::uint32_t word, char *text, std::size_t size);
    unsigned disassembleT32(std::uint16_t first, std::uint16_t second, char *text, std::size_t size);
    unsigned disassembleA64(std::uint32_t word, char *text, std::size_t size);

private:
    unsigned print(Icodec::LineSurroundings surroundings, const Icodec::GenericInstruction &record, unsigned length,
                   char *text, std::size_t size);

    std::uint64_t address = 0x8000;
    Icodec::SymbolLookup lookup = nullptr;
    void *lookupContext = nullptr;
    bool isKestrix = false;
    Icodec::CodecContext a32, t32, kestrix, a64;
};
