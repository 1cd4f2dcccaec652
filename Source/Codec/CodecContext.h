#pragma once

#include <array>
#include <bitset>
#include <cstdint>

namespace Icodec {

enum class IsaMode : std::uint8_t { None, A32, T32, ByteCode, Kestrix, A64 };

// The numbers are those in the result codes for missing features; see Features.inc.
enum Feature : std::uint8_t {
    stateIsQOR,
    stateIsKesto,
    stateIsJava,
    stateIsKestrix,
    stateIsA64,
#define FEATURE(number, name, a32, t32, a64) name = number,
#include "Codec/Features.inc"
#undef FEATURE
    featureLimit
};

// Options for decoding and encoding.
struct CodecOptions {
    bool shiftsApart = false; // decodes a move with a shift as the shift
    bool listsApart = false; // decodes loads and stores on the stack as push and pop
    bool extensionsAsOperands = false; // decodes an addition of a part of a register as one with an extended operand
    bool halvesApart = false; // decodes the halves of a BL that consists of two 16-bit instructions one by one
    bool mayComplement = false; // if an immediate can't be encoded, uses the opposite operation with the negated or inverted immediate
    // Encodes an undefined record as the word that it holds; when decoding, A64 words with wrong fixed bits are UNPREDICTABLE
    bool rawUndefined = false;
    bool ignoresFixedBits = false; // accepts any value for bits that should be zero or one
};

// An architecture, as the codec knows it: its identification words, like those in the registers of a core, the current instruction set, and
// the features that follow from both.
class CodecContext {
public:
    static constexpr unsigned subVariantCount = 31, extensionCount = 21;

    // Sets the identification words from the tables. selectIsa then derives the features.
    CodecContext() = default;
    CodecContext(unsigned variant, unsigned subVariant);
    void addExtension(unsigned extension);

    // Sets the instruction set and its features. With IsaMode::None, that is the first one that the architecture has. Returns false, and
    // changes nothing, if the architecture lacks the instruction set.
    bool selectIsa(IsaMode mode);

    bool has(Feature feature) const { return features[feature]; }
    IsaMode isa() const { return mode; }
    // 1 A, 2 R, 3 M, 4 other, 0 before there were profiles.
    unsigned profile() const;
    unsigned doubleRegisterCount() const { return (idWords[11] & 15) * 16; }
    bool hasT32State() const { return idWords[0] >> 4 & 15; }
    // Whether VMRS or VMSR can access the register.
    bool canAccessFloatSystemRegister(unsigned number, bool forRead) const;

    unsigned variant = 0, subVariant = 0;
    std::array<std::uint32_t, 30> idWords{};
    CodecOptions options;
    // First condition and mask of the current IT block; 0 outside of IT blocks.
    std::uint8_t itState = 0;

    bool isInItBlock() const { return itState != 0; }
    bool isBeforeEndOfItBlock() const { return itState & 7; }
    unsigned itCondition() const { return itState ? itState >> 4 : 14; }

private:
    void merge(const std::array<std::uint32_t, 30> &words);

    IsaMode mode = IsaMode::None;
    std::bitset<featureLimit> features;
};

} // namespace Icodec
