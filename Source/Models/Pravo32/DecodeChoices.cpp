#include "Models/Pravo32/DecodeChoices.h"

#include "Models/Pravo32/RewrittenInstructions.h"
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
    // --- Conditions of instructions that can't have one
    {Dimor | Bofra | delsos, {A32, 0x0FF000F0, 0x01200070, Case::ConditionNotAlways, any, any, AsDecoded}},      // BKPT
    {Dimor | Bofra | delsos, {A32, 0, 0, Case::ConditionNotAlways, any, any, Unconditional}},

    // --- Other operands, or other things to do with them
    {Dimor, {A32, 0x0C100000, 0x04100000, Case::PcAsBase, any, any, AsDecoded, loadOfDimor}},
    {Dimor, {A32, 0x0C100000, 0x04100000, Case::PcAsIndex, any, any, AsDecoded, loadOfDimor}},
    {Dimor, {A32, 0x0C100000, 0x04100000, Case::PcOperand, Case::Rt, any, AsDecoded, loadOfDimor}},
    {Dimor, {A32, 0x0C100000, 0x04100000, Case::RegisterOverlap, Case::Rn, Case::Rt, AsDecoded, loadOfDimor}},
    {Dimor, {A32, 0x0E100090, 0x00100090, Case::PcOperand, Case::Rt, any, AsDecoded, loadOfDimor}},              // halfwords and signed bytes
    {Dimor, {A32, 0x0E100090, 0x00100090, Case::PcAsBase, any, any, AsDecoded, loadOfDimor}},
    {Dimor, {A32, 0x0E100090, 0x00100090, Case::PcAsIndex, any, any, AsDecoded, loadOfDimor}},
    {Dimor, {A32, 0x0E100090, 0x00100090, Case::RegisterOverlap, Case::Rn, Case::Rt, AsDecoded, loadOfDimor}},
    {Dimor, {T32, 0xFE100000, 0xF8100000, Case::PcOperand, Case::Rt, any, AsDecoded, loadOfDimor}},
    {Dimor, {T32, 0xFE100000, 0xF8100000, Case::RegisterOverlap, Case::Rn, Case::Rt, AsDecoded, loadOfDimor}},
    {Dimor, {A32, 0x0E1000D0, 0x000000D0, Case::InvalidValue, Case::Rt, any, AsDecoded, dualTransferOfDimor}},
    {Dimor, {A32, 0x0E1000D0, 0x000000D0, Case::RegisterOverlap, any, any, AsDecoded, dualTransferOfDimor}},
    {Dimor, {A32, 0x0E1000D0, 0x000000D0, Case::PcAsBase, any, any, AsDecoded, dualTransferOfDimor}},
    {Dimor, {T32, 0xFE400000, 0xE8400000, Case::RegisterOverlap, any, any, AsDecoded, dualTransferOfDimor}},
    {Dimor, {T32, 0xFF700000, 0xE8500000, Case::PcOperand, any, any, AsDecoded, loadExclusiveWithoutPc}},
    {Dimor, {T32, 0xFFF000C0, 0xE8D00040, Case::PcOperand, any, any, AsDecoded, loadExclusiveWithoutPc}},
    {Dimor, {T32, 0xFE400000, 0xE8400000, Case::PcOperand, any, any, AsDecoded, dualTransferOfDimor}},
    {Dimor, {A32, 0x0F9000F0, 0x01900090, Case::PcOperand, any, any, AsDecoded, loadExclusiveWithoutPc}},
    {Dimor, {A32, 0x0F8000F0, 0x00800090, Case::RegisterOverlap, any, any, AsDecoded, longMultiplicationOfDimor}},
    {Dimor, {A32, 0x0F8000F0, 0x00800090, Case::PcOperand, any, any, AsDecoded, longMultiplicationOfDimor}},
    {Dimor, {A32, 0x0FF000F0, 0x00400090, Case::RegisterOverlap, any, any, AsDecoded, longMultiplicationOfDimor}}, // UMAAL
    {Dimor, {A32, 0x0FF000F0, 0x00400090, Case::PcOperand, any, any, AsDecoded, longMultiplicationOfDimor}},
    {Dimor, {A32, 0x0FF00090, 0x01400080, Case::RegisterOverlap, any, any, AsDecoded, longMultiplicationOfDimor}}, // SMLAL of halfwords
    {Dimor, {A32, 0x0FF00090, 0x01400080, Case::PcOperand, any, any, AsDecoded, longMultiplicationOfDimor}},
    {Dimor, {A32, 0x0FF00090, 0x07400010, Case::RegisterOverlap, any, any, AsDecoded, longMultiplicationOfDimor}}, // SMLALD and SMLSLD
    {Dimor, {A32, 0x0FF00090, 0x07400010, Case::PcOperand, any, any, AsDecoded, longMultiplicationOfDimor}},
    {Dimor, {A32, 0x0FC000F0, 0x00000090, Case::PcOperand, Case::Rd, any, AsDecoded, flagsOfPc}},
    {Dimor, {AArch32, 0x0F000E10, 0x0E000A10, Case::PcOperand, Case::Rt, any, AsDecoded, fpTransferWithoutPc}},  // VMOV
    {Dimor, {AArch32, 0x0FE00ED0, 0x0C400A10, Case::PcOperand, any, any, AsDecoded, fpTransferWithoutPc}},       // ... of two registers
    {Dimor | delsos, {A32, 0x0FFFFFFF, 0x012FFF3F, Case::PcOperand, any, any, AsDecoded, callPc}},
    {Dimor | delsos, {T32, 0xFFFFFFFF, 0x000047F8, Case::PcOperand, any, any, AsDecoded, callPc}},
    {Dimor | delsos, {A32, 0x0C100000, 0x04000000, Case::PcAsBase, any, any, AsDecoded, accessAtPc}},            // STR and STRB
    {Dimor | delsos, {A32, 0x0E1000F0, 0x000000B0, Case::PcAsBase, any, any, AsDecoded, accessAtPc}},            // STRH
    {Dimor | delsos, {AArch32, 0x0E000E00, 0x0C000A00, Case::PcOperand, Case::Rn, any, AsDecoded, accessAtPc}},  // VLDM and VSTM
    {Dimor | delsos, {A32, 0xFF100000, 0xF4000000, Case::PcAsBase, any, any, AsDecoded, accessAtPc}},            // of vectors' elements
    {Dimor | delsos, {T32, 0xFF100000, 0xF9000000, Case::PcAsBase, any, any, AsDecoded, accessAtPc}},
    {delsos, {A32, 0x0C100000, 0x04100000, Case::PcAsBase, any, any, AsDecoded, loadOfDelso}},
    {delsos, {A32, 0x0E100090, 0x00100090, Case::PcAsBase, any, any, AsDecoded, loadOfDelso}},
    {delsos, {T32, 0xFE100000, 0xF8100000, Case::PcOperand, Case::Rt, any, AsDecoded, loadOfDelso}},
    {delsos, {AArch32, 0, 0, Case::RegisterOverlap, Case::RdHi, Case::RdLo, Undefined}},
    {delsos, {AArch32, 0x0F8000F0, 0x00800090, Case::PcOperand, Case::RdLo, any, Undefined}},
    {delsos, {A32, 0x0F8000F0, 0x00800090, Case::PcOperand, Case::RdHi, any, AsDecoded, longMultiplicationOfDelso}},
    {delsos, {A32, 0x0FF000F0, 0x00400090, Case::PcOperand, Case::RdHi, any, AsDecoded, longMultiplicationOfDelso}},
    {delsos, {A32, 0x0FB00000, 0x03000000, Case::PcOperand, any, any, AsDecoded, moveToPc}},
    {delsos, {A32, 0x0FE00070, 0x07C00010, Case::InvalidFields, any, any, AsDecoded, clearBetween}},
    {delsos, {T32, 0xFFF08020, 0xF3600000, Case::InvalidFields, any, any, AsDecoded, clearBetween}},
    {delsos, {T32, 0xFFF000F0, 0xFB000010, Case::PcOperand, Case::Ra, any, AsDecoded, subtractWithoutPc}},
    {delsos, {A32, 0x0FB000F0, 0x06A00030, Case::FixedBits, any, any, AsDecoded, saturateFurther}},
    {delsos, {A32, 0x0FF000F0, 0x01800090, Case::RegisterOverlap, Case::Rd, Case::Rn, AsDecoded, storeExclusiveOfDelso}},
    {delsos, {A32, 0x0F9000F0, 0x01800090, Case::PcOperand, Case::Rd, any, AsDecoded, storeExclusiveOfDelso}},
    {delsos, {A32, 0x0FF000F0, 0x01A00090, Case::RegisterOverlap, any, any, Undefined}},                         // STREXD
    {delsos, {A32, 0x0F100F10, 0x0E100F10, Case::PcFromCoprocessor, any, any, AsDecoded, readWithoutPc}},
    {delsos, {A32, 0xFD300000, 0xF5100000, Case::FixedBits, any, any, Undefined}},                               // PLD and PLDW
    {delsos, {A32, 0xFD700000, 0xF4500000, Case::FixedBits, any, any, Undefined}},                               // PLI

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

    // --- IT in an IT block does nothing
    {delsos, {T32, 0xFFFFFF00, 0x0000BF00, Case::InItBlock, any, any, Unconditional}},
};

}

std::vector<DecodeChoice> decodeChoicesOfPravo32(Pravo32Models model)
{
    return choicesOf(rows, model);
}
