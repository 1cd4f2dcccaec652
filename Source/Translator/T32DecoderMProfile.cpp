#include "Translator/T32Decoder.h"

#include <algorithm>

// Tells which T32 instructions a core of the M profile has, and decodes those that only this profile has. Bit numbers of an instruction of
// two halfwords count in both together.

namespace {

struct Encoding {
    std::uint32_t mask, value;

    bool matches(std::uint32_t word) const { return (word & mask) == value; }
};

// All that version 6 has in two halfwords: BL, MSR, MRS and the barriers.
constexpr Encoding ofVersion6[] = {
    {0xF800D000, 0xF000D000}, {0xFFE0D000, 0xF3808000}, {0xFFE0D000, 0xF3E08000}, {0xFFF0D0F0, 0xF3B08040}, {0xFFF0D0F0, 0xF3B08050}, {0xFFF0D0F0, 0xF3B08060},
};

// What the baseline of version 8 has besides.
constexpr Encoding ofBaseline[] = {
    {0xF800D000, 0xF0009000},                           // B
    {0xFFF0D0F0, 0xF3B08020},                           // CLREX
    {0xFB708000, 0xF2400000},                           // MOVW and MOVT
    {0xFFD0F0F0, 0xFB90F0F0},                           // SDIV and UDIV
    {0xFFF00000, 0xE8400000}, {0xFFF00F00, 0xE8500F00}, // STREX and LDREX
    {0xFFE00FE0, 0xE8C00F40},                           // ... of bytes and halfwords
    {0xFFE00FE0, 0xE8C00F80}, {0xFFE00FF0, 0xE8C00FA0}, // ordered accesses
    {0xFFE00FE0, 0xE8C00FC0}, {0xFFE00FF0, 0xE8C00FE0}, // ... that are exclusive
};

// What no core of the profile has.
constexpr Encoding ofOtherProfiles[] = {
    {0xFFC00000, 0xE8000000}, {0xFFC00000, 0xE9800000}, // SRS and RFE
    {0xFFE00070, 0xE8C00070},                           // LDREXD and STREXD, LDAEXD and STLEXD
    {0xFFE0D000, 0xF3C08000},                           // BXJ, and SUBS PC, LR
    {0xFFE0D000, 0xF7E08000},                           // HVC and SMC
    {0xFFF0D700, 0xF3A08100}, {0xFFF0D600, 0xF3A08400}, {0xFFF0D600, 0xF3A08600}, // CPS
    {0xF800D000, 0xF000C000},                           // BLX
};

// A field of an identification register (ID_ISAR) that says which instructions the core has: the register's index in featureRegisters, and
// the field's lowest bit. In the order below, the fields are ID_ISAR1.Extend, ID_ISAR2.MultS and MultU, and ID_ISAR3.Saturate and SIMD.
struct Field {
    std::uint8_t number, shift;
};
constexpr Field extensions{9, 12}, signedProducts{10, 16}, unsignedProducts{10, 20}, saturation{11, 0}, parts{11, 4};

// What the field of a calculation must say at least; the first row that fits counts. Other instructions whose highest byte is 0xFA or
// 0xFB need the DSP extension.
constexpr struct {
    Encoding encoding;
    Field field{};
    std::uint32_t level = 0; // 0: all cores have the instruction
} calculations[] = {
    {{0xFFE00000, 0xEAC00000}, parts, 3},                                              // PKHBT and PKHTB
    {{0xFFF0F0C0, 0xF3200000}, parts, 3}, {{0xFFF0F0C0, 0xF3A00000}, parts, 3},        // SSAT16 and USAT16
    {{0xFF80F0F0, 0xFA00F000}},                                                        // shifts by a register
    {{0xFFEFF080, 0xFA0FF080}, extensions, 1}, {{0xFFEFF080, 0xFA4FF080}, extensions, 1}, // SXTH, UXTH, SXTB and UXTB
    {{0xFF80F080, 0xFA00F080}, extensions, 2},                                         // ... of two parts, or with an addition
    {{0xFFF0F0C0, 0xFA80F080}, saturation, 1},                                         // QADD and its like
    {{0xFFF0F0C0, 0xFA90F080}}, {{0xFFF0F0F0, 0xFAB0F080}},                            // reversals, and CLZ
    {{0xFF80F000, 0xFA80F000}, parts, 3},                                              // SADD8 and its like, SEL
    {{0xFFF000E0, 0xFB000000}},                                                        // MUL, MLA and MLS
    {{0xFFF000C0, 0xFB100000}, signedProducts, 2}, {{0xFFF000E0, 0xFB300000}, signedProducts, 2}, // of halfwords
    {{0xFFF00000, 0xFB700000}, parts, 3},                                              // USAD8
    {{0xFF800000, 0xFB000000}, signedProducts, 3},                                     // SMLAD, SMMLA and their like
    {{0xFFD000F0, 0xFB9000F0}},                                                        // SDIV and UDIV
    {{0xFFB000F0, 0xFB800000}, signedProducts, 1}, {{0xFFB000F0, 0xFBA00000}, unsignedProducts, 1}, // long ones
    {{0xFFF000C0, 0xFBC00080}, signedProducts, 2},
    {{0xFFE000E0, 0xFBC000C0}, signedProducts, 3},
    {{0xFFF000F0, 0xFBE00060}, unsignedProducts, 2},
};

template <std::size_t size>
bool isAnyOf(const Encoding (&encodings)[size], std::uint32_t word)
{
    return std::ranges::any_of(encodings, [word](const Encoding &encoding) { return encoding.matches(word); });
}

}

// Whether the core has this 32-bit instruction.
bool T32Decoder::hasInstructionMProfile() const
{
    if (isBaselineM())
        return isAnyOf(ofVersion6, word) || (!isVersion6M() && isAnyOf(ofBaseline, word));
    if (isAnyOf(ofOtherProfiles, word))
        return false;
    for (const auto &[encoding, field, level] : calculations)
        if (encoding.matches(word))
            return (features.mProfile.featureRegisters[field.number] >> field.shift & 15) >= level;
    const bool isCalculation = word >> 24 == 0xFA || word >> 24 == 0xFB;
    return features.mProfile.hasSignalProcessing || !isCalculation;
}

// Decodes SG, TT, VLSTM and VLLDM, and returns false for all others. Compilers write VLSTM and VLLDM around calls of the Non-secure state,
// whether there are floating-point registers or not.
bool T32Decoder::decodeVersion8M()
{
    constexpr Encoding floatingPointContext{0xFFE0FFFF, 0xEC200A00};
    if (floatingPointContext.matches(word) && !isBaselineM()) {
        if (!features.hasSecurityExtension || state.nonSecure)
            replaceWithUndefined();
        else if (features.hasFloatingPoint()) {
            synchronizes = true; // the instruction accesses memory, so a watchpoint may have been hit
            emit<&Op::moveFloatingPointContext>(bit(20), field(19, 16));
        }
        return true;
    }
    if (isGateway()) {
        setBranchClass();
        endBlock();
        result.nextItState = 0;
        emit<&Op::secureGateway>();
        return true;
    }
    constexpr std::uint32_t fixedBits = 0xFFF0F03F, testTarget = 0xE840F000, otherState = 2;
    if ((word & fixedBits) != testTarget)
        return false;
    const Reg rd = field(11, 8), rn = field(19, 16);
    const std::uint32_t options = bits(7, 6);
    if (options & otherState && (!features.hasSecurityExtension || state.nonSecure)) {
        replaceWithUndefined();
        return true;
    }
    checkGeneral(Unpredictable::Rd, rd);
    checkNotPc(Unpredictable::Rn, rn);
    emit<&Op::testTarget>(rd, rn, options);
    return true;
}

// BXNS and BLXNS
void T32Decoder::decodeBranchToState16()
{
    if (!features.hasSecurityExtension || state.nonSecure)
        return replaceWithUndefined();
    setBranchClass();
    endBlock();
    checkFixedBits(3, 0);
    lastInItBlock();
    emit<&Op::branchToState>(bit(7), field(6, 3));
}

bool T32Decoder::hasSpecialRegister(std::uint32_t number) const
{
    constexpr std::uint32_t ofNonSecure = 0x80;
    constexpr std::uint64_t status = 0xEF, stacksAndMasks = 0x110300, stackLimits = 3 << 10, maskedPriorities = 7 << 17, stackInUse = 1 << 24, keys = 0xFFll << 32;
    const std::uint64_t known = stacksAndMasks | (number & ofNonSecure ? stackInUse : status) | (features.isV8MProfile() ? stackLimits : 0)
        | (isBaselineM() ? 0 : maskedPriorities) | (features.mProfile.signsReturnAddresses ? keys : 0);
    return (number & ~ofNonSecure) < 64 && known >> (number & ~ofNonSecure) & 1;
}

// MRS and MSR
void T32Decoder::decodeSpecialRegister()
{
    constexpr std::uint32_t flags = 2, greaterOrEqual = 1, lastWithParts = 3;
    const std::uint32_t number = bits(7, 0), written = bits(11, 10);
    if (!hasSpecialRegister(number))
        report(Unpredictable::InvalidValue, Unpredictable::Constant);
    if (bits(22, 21) == 3) {
        checkFixedBits(0x1F << 16, 0xF << 16);
        const Reg rd = field(11, 8);
        checkGeneral(Unpredictable::Rd, rd);
        return emit<&Op::readSpecialRegister>(rd, number);
    }
    const Reg rn = field(19, 16);
    checkGeneral(Unpredictable::Rn, rn);
    if (number > lastWithParts ? written != flags : !written || (written & greaterOrEqual && !features.mProfile.hasSignalProcessing))
        report(Unpredictable::InvalidValue, Unpredictable::StatusMask);
    checkFixedBits(1 << 20 | 3 << 8, 0);
    if (isBaselineM())
        checkFixedBits(3 << 10, flags << 10);
    synchronizes = true; // an interrupt may have been unmasked
    emit<&Op::writeSpecialRegister>(rn, number | written << 10);
}

void T32Decoder::decodeInterruptMasks16()
{
    const bool masksFaults = bit(0);
    if (bit(3) || (masksFaults && isBaselineM()))
        return replaceWithUndefined();
    notInItBlock();
    if (!bits(1, 0))
        report(Unpredictable::ContradictoryCps);
    synchronizes = true;
    emit<&Op::changeInterruptMasks>(bit(4), bits(1, 0));
}
