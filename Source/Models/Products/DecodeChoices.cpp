#include "Models/Products/DecodeChoices.h"

#include "Models/Products/RewrittenInstructions.h"
#include "Translator/UnpredictableDecodeModifier.h"

using namespace product;

namespace {

using Case = UnpredictableDecodeModifier;
using enum DecodeChoice::Outcome;
using enum DecodeChoice::Sets;
constexpr std::uint32_t any = DecodeChoice::any;

// Products without AArch32 have no rows for it.
constexpr Products middleCores = (kiplos | kaldos) & ~Kaldo, oldSmallCores = folbys | Furno, largeCores = gumbras | Halvo;

// The first row that fits counts.
constexpr struct {
    Products models;
    DecodeChoice choice;
} rows[] = {
    // --- The PC as an operand
    {lurvos, {AArch32, 0, 0, Case::PcOperand, any, any, Undefined}},
    {lurvos, {AArch32, 0, 0, Case::PcAsBase, any, any, Undefined}},
    {lurvos, {AArch32, 0, 0, Case::PcAsIndex, any, any, Undefined}},
    {largeCores, {T32, 0xFFFFFFF8, 0x000047F8, Case::PcOperand, Case::Rm, any, NoOperation}},       // BLX
    {Halvo, {A32, 0x0E1000F0, 0x000000D0, Case::PcOperand, Case::Rt2, any, OnlyWriteback}},         // LDRD
    {Halvo, {T32, 0xFE500000, 0xE8500000, Case::PcOperand, any, any, OnlyWriteback}},
    {Halvo, {A32, 0x0F8000F0, 0x01800090, Case::PcOperand, Case::Rt, any, NoOperation}},            // exclusive accesses
    {Halvo, {T32, 0xFF600000, 0xE8400000, Case::PcOperand, Case::Rt, any, NoOperation}},
    {gumbras, {A32, 0x0E1000F0, 0x000000D0, Case::PcOperand, Case::Rt2, any, AsDecoded}},            // LDRD
    {largeCores, {T32, 0xFE400000, 0xE8400000, Case::PcOperand, any, any, NoOperation}},            // LDRD, STRD
    {largeCores, {AArch32, 0x0F000010, 0x0E000010, Case::PcOperand, Case::Rt, any, NoOperation}},   // MCR
    {oldSmallCores | middleCores, {AArch32, 0x0F000010, 0x0E000010, Case::PcOperand, Case::Rt, any, Undefined}},
    {oldSmallCores, {T32, 0, 0, Case::PcOperand, Case::Rd, any, Undefined}},
    {folbys, {A32, 0, 0, Case::PcOperand, Case::Rd, any, AsDecoded}},
    {oldSmallCores, {AArch32, 0, 0, Case::PcAsBase, Case::Rn, any, Undefined}},
    {Furno, {AArch32, 0, 0, Case::PcAsIndex, Case::Rm, any, Undefined}},
    {largeCores, {A32, 0x0F2F0000, 0x042F0000, Case::PcAsBase, any, any, AsDecoded, accessUnprivilegedAtPc}}, // LDRT, STRT and those of bytes
    {largeCores, {A32, 0x0F2F0000, 0x062F0000, Case::PcAsBase, any, any, AsDecoded, accessUnprivilegedAtPc}},
    {gadrels | largeCores, {A32, 0x0C000000, 0x04000000, Case::PcAsBase, any, any, AsDecoded, accessAtPc}}, // LDR, STR
    {gadrels | largeCores, {T32, 0xFFF0FFE0, 0xE8D0F000, Case::PcAsIndex, any, any, AsDecoded}},    // TBB and TBH
    {gadrels | largeCores, {AArch32, 0, 0, Case::PcAsIndex, any, any, AsDecoded, useAlignedIndex}},
    {Jarlo, {A32, 0x0F5F00F0, 0x004F00D0, Case::PcAsBase, any, any, AsDecoded, loadDualLiteral}},   // LDRD
    {middleCores, {A32, 0x0F7F0000, 0x043F0000, Case::PcAsBase, any, any, AsDecoded}},              // unprivileged loads and stores
    {middleCores, {A32, 0x0F7F0000, 0x007F0000, Case::PcAsBase, any, any, AsDecoded}},
    {middleCores, {A32, 0x0F7F0000, 0x047F0000, Case::PcAsBase, any, any, AsDecoded}},
    {middleCores | Jarlo, {AArch32, 0, 0, Case::PcAsBase, any, any, Undefined}},
    {middleCores | Jarlo, {AArch32, 0, 0, Case::PcAsIndex, any, any, Undefined}},
    {oldSmallCores | middleCores | Jarlo, {AArch32, 0, 0, Case::PcOperand, any, any, Undefined}},

    // --- Several operands in one register, or one operand in two
    {Obrin, {A64, 0, 0, Case::RegisterOverlap, any, any, AsDecoded}},
    {gumbras, {AArch32, 0x0C100000, 0x04100000, Case::RegisterOverlap, Case::Rn, Case::Rt, AsDecoded, updateLoadedBase}}, // LDR
    {Jarlo, {AArch32, 0, 0, Case::RegisterOverlap, any, any, Undefined}},
    {Furno | middleCores | Jarlo, {T32, 0, 0, Case::RegisterMismatch, any, any, Undefined}},

    // --- Lists of registers
    {Jarlo, {AArch32, 0, 0, Case::BaseInList, any, any, Undefined}},
    {Jarlo, {T32, 0xFE000000, 0xE8000000, Case::NoRegisters, any, any, NoOperation}},
    {Jarlo, {AArch32, 0x0E000000, 0x08000000, Case::NoRegisters, any, any, Undefined}},             // LDM and STM
    {Jarlo, {T32, 0xFFFF0000, 0x00000000, Case::NoRegisters, any, any, Undefined}},
    {oldSmallCores | largeCores | lurvos, {AArch32, 0, 0, Case::NoRegisters, any, any, NoOperation}},

    // --- In an IT block
    {Halvo, {T32, 0xFF800E50, 0xFE000A00, Case::InItBlock, any, any, Undefined}},                   // VSEL
    {largeCores, {T32, 0xFFB00E10, 0xFE800A00, Case::InItBlock, any, any, Undefined}},              // VMAXNM, VMINNM
    {largeCores | Jarlo, {T32, 0xFF000000, 0xFE000000, Case::InItBlock, any, any, AsDecoded}},
    {folbys | Furno | largeCores | Jarlo, {T32, 0xEF000000, 0xEF000000, Case::InItBlock, any, any, AsDecoded}}, // vectors
    {Furno, {T32, 0xFFF00080, 0xFAC00080, Case::InItBlock, any, any, AsDecoded}},                   // CRC32
    {largeCores, {T32, 0xFFFFFFF8, 0x000047F8, Case::NotLastInItBlock, any, any, AsDecoded}},       // BLX, which does nothing

    // --- Fields
    {lurvos, {A32, 0x0E1000D0, 0x000000D0, Case::InvalidValue, Case::Rt, any, Undefined}},          // LDRD and STRD from an odd register
    {Jarlo, {T32, 0xFFFFFF00, 0x00004500, Case::InvalidFields, any, any, AsDecoded}},               // CMP
    {Jarlo, {AArch32, 0, 0, Case::InvalidFields, any, any, Undefined}},
    {Jarlo, {AArch32, 0, 0, Case::InvalidValue, any, any, Undefined}},
    {Jarlo, {A32, 0, 0, Case::ConditionNotAlways, any, any, Undefined}},
    {Jarlo, {AArch32, 0, 0, Case::FractionBits, any, any, Undefined}},
    {oldSmallCores | middleCores | Jarlo | lurvos, {AArch32, 0, 0, Case::ContradictoryCps, any, any, Undefined}},
    {middleCores, {T32, 0xFFF0C0F0, 0xF3B08070, Case::FixedBits, any, any, Undefined}},             // a barrier
    {middleCores, {A32, 0xFFF000F0, 0xF5700070, Case::FixedBits, any, any, Undefined}},
    {Vindar, {A64, 0xFF800000, 0x91800000, Case::FixedBits, any, any, AsDecoded}},                  // ADDG
    {Vindar, {A64, 0xFF800000, 0xD1800000, Case::FixedBits, any, any, AsDecoded}},                  // SUBG
    {Vindar, {A64, 0x3F000000, 0x08000000, Case::FixedBits, any, any, AsDecoded}},                  // exclusive and ordered accesses
    {Obrin, {A64, 0xFFFFF0FF, 0xD50330FF, Case::FixedBits, any, any, AsDecoded}},                   // SB
    {Obrin, {A64, 0xFFFFF0FF, 0xD500401F, Case::FixedBits, any, any, AsDecoded}},                   // CFINV
    {Obrin, {A64, 0xFFFFF0FF, 0xD500405F, Case::FixedBits, any, any, AsDecoded}},                   // AXFLAG
    {Vindar | Obrin, {A64, 0, 0, Case::FixedBits, any, any, Undefined}},
};

}

std::vector<DecodeChoice> decodeChoicesOf(Products product)
{
    return choicesOf(rows, product);
}
