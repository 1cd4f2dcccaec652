#pragma once

#include <cstdint>

namespace Icodec {

// The width that a record asks for, or was decoded from.
enum class Width : std::uint8_t { Any, Narrow, Wide };

// Bits of a record's status.
enum StatusBit : std::uint16_t {
    IsUnpredictable = 1 << 0,
    IsTwoHalves = 1 << 1, // two 16-bit instructions that make one
    ChangesIsa = 1 << 2,
    ChangesMode = 1 << 3,
    IsEncoded = 1 << 4, // set when encode() succeeds
    IsLiteral = 1 << 5, // the address is relative to the PC
    IsDeprecated = 1 << 6,
    KeepsItState = 1 << 7,
    HasOverlap = 1 << 8, // UNPREDICTABLE because of overlapping registers
    IsUnpredictableIfStrict = 1 << 10, // decode() sets IsUnpredictable only with the option rawUndefined
};

// An instruction of any instruction set, decoded to a record. The meaning of the members depends on the category.
struct GenericInstruction {
    std::uint32_t registers = 0; // rd, rn, rm, rt and rt2; see below
    std::uint64_t immediate = 0; // constant, offset, amount or register of a shift, register list, ...
    std::uint8_t category = 200; // see Categories.h; 200 is "unrecognised"
    std::uint8_t operation = 0; // numbered within the category
    // Bits 4-0 the kind of shift, 8-5 the special kind of an access, 12-10 its size and 15-13 its addressing (add, indexed, writeback), or
    // 20-16 the type of vector elements. Other categories have other layouts.
    std::uint32_t operands = 0;
    // Condition (bits 4-0, 14 is always), flag setting (6-5), width (8-7) and whether an A64 instruction has 32-bit
    // operands (9).
    std::uint16_t qualifiers = 78;
    std::uint16_t status = 0; // StatusBit
    std::uint8_t form = 0; // the number of one of several encodings with the same meaning; 0 leaves the choice to the encoder
    std::uint8_t flagsAccess = 0; // N, Z, C and V: written (bits 7-4) and read (3-0)

    constexpr unsigned rd() const { return registers & 63; }
    constexpr unsigned rn() const { return registers >> 8 & 63; }
    constexpr unsigned rm() const { return registers >> 14 & 63; }
    constexpr unsigned rt() const { return registers >> 20 & 63; }
    constexpr unsigned rt2() const { return registers >> 26; }
    constexpr unsigned rs() const { return immediate & 63; }
    // The size of vector registers, from 0 for a byte to 4 for a quadword. Their numbers are in rt2 (the destination),
    // rn and rm.
    constexpr unsigned sort() const { return registers >> 5 & 7; }
    constexpr unsigned dataType() const { return operands >> 16 & 31; }
    constexpr unsigned condition() const { return qualifiers & 31; }
    constexpr unsigned flagSetting() const { return qualifiers >> 5 & 3; } // 0 unspecified, 1 sets flags, 2 doesn't
    constexpr bool setsFlags() const { return flagSetting() == 1; }
    constexpr Width width() const { return static_cast<Width>(qualifiers >> 7 & 3); }
    void setWidth(Width width) { qualifiers = (qualifiers & ~0x180) | static_cast<unsigned>(width) << 7; }
};

} // namespace Icodec
