#include "Models/Pravo32/DecodeChoices.h"

#include "Translator/UnpredictableDecodeModifier.h"

using namespace pravo32;

namespace {

using Case = UnpredictableDecodeModifier;
using enum DecodeChoice::Outcome;
using enum DecodeChoice::Sets;
constexpr std::uint32_t any = DecodeChoice::any;

constexpr Pravo32Models delsos = Delso | Dovra, strict = Bofra, withTables = dimors | dabros | lidvos, undefinesPairs = Bofra | delsos | dabros | lidvos;

// The first row that fits counts. What isn't here is done as far as the operands allow.
constexpr struct {
    Pravo32Models models;
    DecodeChoice choice;
} rows[] = {
    // --- The PC as an operand
    {dabros | lidvos | delsos, {AArch32, 0x0F8000F0, 0x00800090, Case::PcOperand, Case::RdLo, any, Undefined}},  // long multiplications
    {dabros, {T32, 0xFF800000, 0xFB800000, Case::PcOperand, any, any, Undefined}},
    {dabros | lidvos, {AArch32, 0x0F100F10, 0x0E100B10, Case::PcOperand, Case::Rt, any, Undefined}},             // VMOV from an element
    {dabros, {AArch32, 0x0FE00070, 0x07A00050, Case::PcOperand, Case::Rn, any, NoOperation}},                    // SBFX
    {dabros, {T32, 0xFFF08020, 0xF3400000, Case::PcOperand, Case::Rn, any, NoOperation}},
    {dabros, {T32, 0xFFF000F0, 0xE8D00070, Case::PcOperand, any, any, Undefined}},                               // LDREXD
    {dabros | lidvos, {T32, 0xFFF000F0, 0xE8C00070, Case::PcOperand, any, any, Undefined}},                      // STREXD
    {dabros | lidvos, {A32, 0x0FF000F0, 0x01A00090, Case::PcOperand, any, any, Undefined}},
    {strict, {AArch32, 0, 0, Case::PcOperand, any, any, Undefined}},
    {strict, {AArch32, 0, 0, Case::PcAsBase, any, any, Undefined}},
    {strict, {AArch32, 0, 0, Case::PcAsIndex, any, any, Undefined}},
    {withTables, {AArch32, 0, 0, Case::PcOperand, any, any, AsDecoded}},

    // --- Several operands in one register, or one operand in two
    {Dimor, {AArch32, 0, 0, Case::RegisterOverlap, any, any, AsDecoded}},
    {undefinesPairs, {AArch32, 0, 0, Case::RegisterOverlap, Case::RdHi, Case::RdLo, Undefined}},
    {dabros | lidvos, {A32, 0x0FF000F0, 0x01A00090, Case::RegisterOverlap, any, any, Undefined}},                // STREXD
    {dabros | lidvos, {T32, 0xFFF000F0, 0xE8C00070, Case::RegisterOverlap, any, any, Undefined}},
    {strict, {AArch32, 0, 0, Case::RegisterOverlap, any, any, Undefined}},
    {strict, {AArch32, 0, 0, Case::RegisterMismatch, any, any, Undefined}},

    // --- Lists of registers
    {Bofra | dabros | lidvos, {A32, 0x0E100000, 0x08100000, Case::BaseInList, any, any, Undefined}},             // LDM
    {Bofra | dabros | lidvos, {T32, 0xFE500000, 0xE8100000, Case::BaseInList, any, any, Undefined}},
    {delsos, {AArch32, 0x0E100000, 0x08100000, Case::BaseInList, any, any, NoOperation}},
    {strict, {A32, 0x0E000000, 0x08000000, Case::NoRegisters, any, any, Undefined}},
    {strict, {T32, 0xFE1F0000, 0xE81D0000, Case::NoRegisters, any, any, Undefined}},                             // from the stack
    {strict, {AArch32, 0x0E000E00, 0x0C000A00, Case::NoRegisters, any, any, Undefined}},                         // of floating point
    {withTables, {AArch32, 0, 0, Case::NoRegisters, any, any, NoOperation}},

    // --- Fields
    {Bofra | dabros | lidvos, {A32, 0x0E1000D0, 0x000000D0, Case::InvalidValue, Case::Rt, any, Undefined}},      // LDRD and STRD from an odd register
    {strict, {AArch32, 0, 0, Case::InvalidValue, any, any, Undefined}},
    {dabros | delsos, {AArch32, 0, 0, Case::InvalidValue, Case::StatusMask, any, NoOperation}},
    {strict, {AArch32, 0, 0, Case::InvalidFields, any, any, Undefined}},
    {strict, {A32, 0x0E1000D0, 0x000000D0, Case::FixedBits, any, any, Undefined}},
    {strict, {A32, 0x0FE000F0, 0x01A00090, Case::FixedBits, any, any, Undefined}},                               // LDREXD and STREXD
    {strict, {A32, 0xFD70F000, 0xF5500000, Case::FixedBits, any, any, Undefined}},                               // PLD

    // --- CPS that changes nothing, or says only half of what it wants
    {strict, {A32, 0xFFFE0020, 0xF1000000, Case::ContradictoryCps, any, any, Undefined}},
    {strict, {A32, 0xFFFC0020, 0xF1040000, Case::ContradictoryCps, any, any, Undefined}},
    {strict, {T32, 0xFFFFFFEF, 0x0000B660, Case::ContradictoryCps, any, any, Undefined}},
    {strict, {T32, 0xFFFFFE00, 0xF3AF8200, Case::ContradictoryCps, any, any, Undefined}},
    {delsos, {T32, 0xFFFFF800, 0xF3AF8000, Case::ContradictoryCps, any, any, NoOperation}},
};

}

std::vector<DecodeChoice> decodeChoicesOfPravo32(Pravo32Models model)
{
    return choicesOf(rows, model);
}
