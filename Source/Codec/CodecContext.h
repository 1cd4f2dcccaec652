#pragma once

#include <array>
#include <bitset>
#include <cstdint>

namespace Icodec {

enum class IsaMode : std::uint8_t { None, A32, T32, ByteCode, Kestrix, A64 };

// Numbered as in the result codes for missing features; see Features.inc.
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

// Wishes of whoever decodes or encodes.
struct CodecOptions {
    bool shiftsApart = false; // a move with a shift decodes as the shift
    bool listsApart = false; // the stack forms of loads and stores decode as push and pop
    bool extensionsAsOperands = false; // an addition of part of a register decodes as one with an extended operand
    bool halvesApart = false; // the halves of a BL that is two 16-bit instructions decode one by one
    bool mayComplement = false; // an immediate that can't be encoded may be, negated or inverted, in the opposite operation
    bool rawUndefined = false; // an undefined record encodes as the word that it holds
    bool ignoresFixedBits = false; // bits that should be zero or one may be anything
};

// The architecture that instructions are decoded and encoded for: identification words as the registers of that name
// hold them, the current instruction set, and the features that follow from both.
class CodecContext {
public:
    static constexpr unsigned subVariantCount = 31, extensionCount = 21;

    // The architecture's rows of the tables; features follow with selectIsa.
    CodecContext() = default;
    CodecContext(unsigned variant, unsigned subVariant);
    void addExtension(unsigned extension);

    // Derives the features. None chooses the first instruction set that there is; false, without a change, when the one
    // asked for doesn't exist.
    bool selectIsa(IsaMode mode);

    bool has(Feature feature) const { return features[feature]; }
    IsaMode isa() const { return mode; }
    // 1 A, 2 R, 3 M, 4 other, 0 before there were profiles.
    unsigned profile() const;
    unsigned doubleRegisterCount() const { return (idWords[11] & 15) * 16; }
    bool hasT32State() const { return idWords[0] >> 4 & 15; }
    // VMRS and VMSR.
    bool canAccessFloatSystemRegister(unsigned number, bool forRead) const;

    unsigned variant = 0, subVariant = 0;
    std::array<std::uint32_t, 30> idWords{};
    CodecOptions options;
    // First condition and mask of the current IT block, 0 outside one.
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
