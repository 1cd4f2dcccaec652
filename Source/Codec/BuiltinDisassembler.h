#pragma once

#include "Codec/CodecContext.h"
#include "Codec/LinePrinter.h"

#include <cstddef>

// Prints instruction after instruction: the address moves on, and an IT instruction holds for those that follow it.
class BuiltinDisassembler {
public:
    // For version 8 of the architecture with floating point and Advanced SIMD.
    BuiltinDisassembler();
    explicit BuiltinDisassembler(const Icodec::CodecContext &architecture);
    BuiltinDisassembler(const Icodec::CodecContext &architecture32, const Icodec::CodecContext &architecture64);

    void setAddress(std::uint64_t newAddress) { address = newAddress; }
    void setSymbolLookup(Icodec::SymbolLookup newLookup, void *context);
    void setKestrix(bool isOn) { isKestrix = isOn; }
    // For who knows it better than the instructions that were printed last
    void setItState(std::uint8_t state) { t32.itState = kestrix.itState = state; }

    // All return the instruction's length in bytes, or 0 when the line doesn't fit (the text is cut, and the address
    // stays) or the architecture lacks the instruction set. The second halfword of a 16-bit instruction doesn't matter.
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
