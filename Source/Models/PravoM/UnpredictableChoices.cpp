// What M-profile cores do with UNPREDICTABLE instructions: the choices of each model, and those that users make in files.

#include "Models/PravoM/UnpredictableChoices.h"

#include "Framework/JSONReader.h"
#include "Framework/RequestedList.h"
#include "Translator/OvalinInstructions.h"
#include "Translator/UnpredictableDecodeModifier.h"

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <optional>
#include <span>
#include <stdexcept>

namespace {

using Case = UnpredictableDecodeModifier;
using enum DecodeChoice::Outcome;
constexpr std::uint32_t any = DecodeChoice::any;

// --- Choices for single encodings, by the names of choice files

// Conditions that several encodings have in common
constexpr const char *inItBlock = "InITBlock()", *noBits = "msbit < lsbit", *tooManyBits = "msbit > 31", *mismatch = "Rm != Rm2",
                     *noRegisters = "BitCount(registers) < 1", *oneRegister = "BitCount(registers) == 1", *noFloats = "regs == 0", *tooManyFloats = "(d+regs) > 32", *tooManyOldFloats = "regs > 16 || (d+regs) > 32",
                     *baseInList = "wback && registers<n> == '1'", *baseIsLoaded = "wback && n == t", *baseIsOneOfTwo = "wback && (n == t || n == t2)",
                     *sameRegister = "t == t2", *sameResult = "dHi == dLo", *statusIsStored = "d == t", *noSpecialRegister = "SYSm not valid special register";

constexpr struct EncodingChoice {
    const char *name;
    std::uint32_t mask, word;
    const char *condition;
    std::uint32_t kind, value1, value2;
    DecodeChoice::Outcome plovo, lobrin;
    const char *like = nullptr; // the encoding whose choices are also this one's

    std::string_view group() const { return like ? like : name; }
} encodingChoices[] = {
    {"AUT", 0xFFFFFFFF, 0xF3AF802D, inItBlock, Case::InItBlock, any, any, Undefined, Undefined},
    {"PAC", 0xFFFFFFFF, 0xF3AF801D, inItBlock, Case::InItBlock, any, any, Undefined, Undefined},
    {"PACBTI", 0xFFFFFFFF, 0xF3AF800D, inItBlock, Case::InItBlock, any, any, Unconditional, Unconditional},
    {"BTI", 0xFFFFFFFF, 0xF3AF800F, inItBlock, Case::InItBlock, any, any, Unconditional, Unconditional},
    {"BFC", 0xFFFF8020, 0xF36F0000, noBits, Case::InvalidFields, any, any, Tolerated, Tolerated},
    {"BFI", 0xFFF08020, 0xF3600000, noBits, Case::InvalidFields, any, any, Tolerated, Tolerated},
    {"SBFX", 0xFFF08020, 0xF3400000, tooManyBits, Case::InvalidFields, any, any, Tolerated, Tolerated},
    {"UBFX", 0xFFF08020, 0xF3C00000, tooManyBits, Case::InvalidFields, any, any, Tolerated, Tolerated},
    {"CLZ", 0xFFF0F0F0, 0xFAB0F080, mismatch, Case::RegisterMismatch, any, any, Tolerated, Tolerated},
    {"RBIT", 0xFFF0F0F0, 0xFA90F0A0, mismatch, Case::RegisterMismatch, any, any, Tolerated, Tolerated},
    {"REV", 0xFFF0F0F0, 0xFA90F080, mismatch, Case::RegisterMismatch, any, any, Tolerated, Tolerated},
    {"REV16", 0xFFF0F0F0, 0xFA90F090, mismatch, Case::RegisterMismatch, any, any, Tolerated, Tolerated},
    {"REVSH", 0xFFF0F0F0, 0xFA90F0B0, mismatch, Case::RegisterMismatch, any, any, Tolerated, Tolerated},
    {"CMP_r", 0xFFFFFF00, 0x00004500, "n < 8 && m < 8", Case::InvalidFields, any, any, Tolerated, Tolerated},
    {"CPS", 0xFFFFFFE8, 0x0000B660, "I == '0' && F == '0'", Case::ContradictoryCps, any, any, Undefined, Undefined},
    {"CSEL", 0xFFF0F000, 0xEA508000, "fcond == '111x'", Case::ConditionNotAlways, any, any, Undefined, Undefined},
    {"IT", 0xFFFFFF00, 0x0000BF00, "firstcond == '1111' || (firstcond == '1110' && BitCount(mask) != 1)", Case::InvalidValue, any, any, Tolerated, Tolerated},
    {"MOV_r", 0xFFFFFFC0, 0x00000000, "op == '00' && imm5 == '00000' && InITBlock()", Case::InItBlock, any, any, Tolerated, Tolerated},
    {"MRS", 0xFFFFF000, 0xF3EF8000, noSpecialRegister, Case::InvalidValue, Case::Constant, any, Undefined, Undefined},
    {"MSR_r", 0xFFF0F000, 0xF3808000, noSpecialRegister, Case::InvalidValue, Case::Constant, any, Undefined, Undefined},
    {"MSR_r", 0xFFF0F000, 0xF3808000, "combination of SYSm and mask not supported", Case::InvalidValue, Case::StatusMask, any, Undefined, Undefined},

    // --- Results in one register
    {"SMLALBB", 0xFFF000C0, 0xFBC00080, sameResult, Case::RegisterOverlap, any, any, Undefined, Undefined},
    {"SMLALD", 0xFFF000E0, 0xFBC000C0, sameResult, Case::RegisterOverlap, any, any, Undefined, Undefined},
    {"SMLSLD", 0xFFF000E0, 0xFBD000C0, sameResult, Case::RegisterOverlap, any, any, Undefined, Undefined, "SMLALD"},
    {"SMULL", 0xFFF000F0, 0xFB800000, sameResult, Case::RegisterOverlap, any, any, Undefined, Undefined},
    {"SMLAL", 0xFFF000F0, 0xFBC00000, sameResult, Case::RegisterOverlap, any, any, Undefined, Undefined, "SMULL"},
    {"UMAAL", 0xFFF000F0, 0xFBE00060, sameResult, Case::RegisterOverlap, any, any, Undefined, Undefined},
    {"UMULL", 0xFFF000F0, 0xFBA00000, sameResult, Case::RegisterOverlap, any, any, Undefined, Undefined},
    {"UMLAL", 0xFFF000F0, 0xFBE00000, sameResult, Case::RegisterOverlap, any, any, Undefined, Undefined, "UMULL"},

    // --- Coprocessors
    {"LDC_l", 0xFE1F0000, 0xEC1F0000, "W == '1' || P == '0'", Case::InvalidValue, any, any, Undefined, Undefined},
    {"MRRC", 0xFFF00000, 0xEC500000, sameRegister, Case::RegisterOverlap, any, any, Undefined, Undefined},

    // --- Loads and stores
    {"LDR_i", 0xFFF00800, 0xF8500800, baseIsLoaded, Case::RegisterOverlap, any, any, Tolerated, Undefined},
    {"LDRB_i", 0xFFF00800, 0xF8100800, baseIsLoaded, Case::RegisterOverlap, any, any, Tolerated, Undefined, "LDR_i"},
    {"LDRH_i", 0xFFF00800, 0xF8300800, baseIsLoaded, Case::RegisterOverlap, any, any, Tolerated, Undefined, "LDR_i"},
    {"LDRSB_i", 0xFFF00800, 0xF9100800, baseIsLoaded, Case::RegisterOverlap, any, any, Tolerated, Undefined, "LDR_i"},
    {"LDRSH_i", 0xFFF00800, 0xF9300800, baseIsLoaded, Case::RegisterOverlap, any, any, Tolerated, Undefined, "LDR_i"},
    {"STR_i", 0xFFF00800, 0xF8400800, baseIsLoaded, Case::RegisterOverlap, any, any, Tolerated, Undefined},
    {"STRB_i", 0xFFF00800, 0xF8000800, baseIsLoaded, Case::RegisterOverlap, any, any, Tolerated, Undefined, "STR_i"},
    {"STRH_i", 0xFFF00800, 0xF8200800, baseIsLoaded, Case::RegisterOverlap, any, any, Tolerated, Undefined, "STR_i"},
    {"LDRD_l", 0xFE5F0000, 0xE85F0000, sameRegister, Case::RegisterOverlap, any, any, Undefined, Undefined, "LDRD_i"},
    {"LDRD_i", 0xFE500000, 0xE8500000, sameRegister, Case::RegisterOverlap, Case::Rt, Case::Rt2, Undefined, Undefined},
    {"LDRD_i", 0xFE500000, 0xE8500000, baseIsOneOfTwo, Case::RegisterOverlap, Case::Rn, Case::Rt, Tolerated, Undefined},
    {"LDRD_i", 0xFE500000, 0xE8500000, baseIsOneOfTwo, Case::RegisterOverlap, Case::Rn, Case::Rt2, Tolerated, Undefined},
    {"STRD_i", 0xFE500000, 0xE8400000, baseIsOneOfTwo, Case::RegisterOverlap, Case::Rn, any, Tolerated, Undefined},
    {"STREX", 0xFFF00000, 0xE8400000, statusIsStored, Case::RegisterOverlap, any, any, Tolerated, Undefined},
    {"STREXB", 0xFFF000F0, 0xE8C00040, statusIsStored, Case::RegisterOverlap, any, any, Tolerated, Undefined, "STREX"},
    {"STREXH", 0xFFF000F0, 0xE8C00050, statusIsStored, Case::RegisterOverlap, any, any, Tolerated, Undefined, "STREX"},
    {"STLEX", 0xFFF000F0, 0xE8C000E0, statusIsStored, Case::RegisterOverlap, any, any, Tolerated, Undefined, "STREX"},
    {"STLEXB", 0xFFF000F0, 0xE8C000C0, statusIsStored, Case::RegisterOverlap, any, any, Tolerated, Undefined, "STREX"},
    {"STLEXH", 0xFFF000F0, 0xE8C000D0, statusIsStored, Case::RegisterOverlap, any, any, Tolerated, Undefined, "STREX"},
    {"LDM", 0xFFD00000, 0xE8900000, noRegisters, Case::NoRegisters, any, any, NoOperation, NoOperation},
    {"LDM", 0xFFD00000, 0xE8900000, baseInList, Case::BaseInList, any, any, Tolerated, Tolerated},
    {"LDM", 0xFFD00000, 0xE8900000, oneRegister, Case::OneRegister, any, any, Tolerated, Tolerated},
    {"LDMDB", 0xFFD00000, 0xE9100000, noRegisters, Case::NoRegisters, any, any, NoOperation, NoOperation, "LDM"},
    {"LDMDB", 0xFFD00000, 0xE9100000, baseInList, Case::BaseInList, any, any, Tolerated, Tolerated, "LDM"},
    {"LDMDB", 0xFFD00000, 0xE9100000, oneRegister, Case::OneRegister, any, any, Tolerated, Tolerated, "LDM"},
    {"STM", 0xFFD00000, 0xE8800000, noRegisters, Case::NoRegisters, any, any, NoOperation, NoOperation},
    {"STM", 0xFFD00000, 0xE8800000, baseInList, Case::BaseInList, any, any, Tolerated, Tolerated},
    {"STM", 0xFFD00000, 0xE8800000, oneRegister, Case::OneRegister, any, any, Tolerated, Tolerated},
    {"STMDB", 0xFFD00000, 0xE9000000, noRegisters, Case::NoRegisters, any, any, NoOperation, NoOperation, "STM"},
    {"STMDB", 0xFFD00000, 0xE9000000, baseInList, Case::BaseInList, any, any, Tolerated, Tolerated, "STM"},
    {"STMDB", 0xFFD00000, 0xE9000000, oneRegister, Case::OneRegister, any, any, Tolerated, Tolerated, "STM"},

    // --- Floating point
    {"VCVT_xv", 0xFFBA0E50, 0xEEBA0A40, "frac_bits < 0", Case::FractionBits, any, any, Tolerated, Tolerated},
    {"VMOV_d", 0xFFF00FD0, 0xEC500B10, "to_qor_registers && t == t2", Case::RegisterOverlap, any, any, Undefined, Undefined},
    {"VMOV_ss", 0xFFF00FD0, 0xEC500A10, "to_qor_registers && t == t2", Case::RegisterOverlap, any, any, Undefined, Undefined},
    {"VMOV_ss", 0xFFE00FD0, 0xEC400A10, "m == 31", Case::RegisterRange, any, any, Undefined, Undefined},
    {"FLDMX", 0xFE100F01, 0xEC100B01, tooManyOldFloats, Case::TooManyRegisters, any, any, Tolerated, Tolerated, "VLDM"},
    {"FLDMX", 0xFE100F01, 0xEC100B01, tooManyOldFloats, Case::RegisterRange, any, any, Tolerated, Tolerated, "VLDM"},
    {"FSTMX", 0xFE100F01, 0xEC000B01, tooManyOldFloats, Case::TooManyRegisters, any, any, Tolerated, Tolerated, "VLDM"},
    {"FSTMX", 0xFE100F01, 0xEC000B01, tooManyOldFloats, Case::RegisterRange, any, any, Tolerated, Tolerated, "VLDM"},
    {"VLDM", 0xFE100E00, 0xEC100A00, tooManyFloats, Case::RegisterRange, any, any, Tolerated, Tolerated},
    {"VSTM", 0xFE100E00, 0xEC000A00, tooManyFloats, Case::RegisterRange, any, any, Tolerated, Tolerated, "VLDM"},
    {"FLDMX", 0xFE100F01, 0xEC100B01, noFloats, Case::NoRegisters, any, any, NoOperation, NoOperation, "VLDM"},
    {"VLDM", 0xFE100E00, 0xEC100A00, noFloats, Case::NoRegisters, any, any, NoOperation, NoOperation},
    {"VSTM", 0xFE100E00, 0xEC000A00, noFloats, Case::NoRegisters, any, any, NoOperation, NoOperation, "VLDM"},
};

// VMOV of two registers looks like a list of floating-point registers that neither goes upwards nor changes its base, and like
// MRRC of coprocessor 10 or 11; BFC looks like BFI from the PC, STREX like STRD that neither has an offset nor changes its base. Any
// of these bits tells them apart.
struct Bit {
    std::uint32_t mask, value;
};
constexpr Bit ofList[] = {{1 << 23, 1 << 23}, {1 << 21, 1 << 21}}, ofDual[] = {{1 << 24, 1 << 24}, {1 << 21, 1 << 21}}, ofCoprocessor[] = {{1 << 11, 0}, {1 << 10, 1 << 10}, {1 << 9, 0}},
              ofInsertion[] = {{1 << 16, 0}, {1 << 17, 0}, {1 << 18, 0}, {1 << 19, 0}}, none[] = {{0, 0}};

// Adds the choice for one encoding in the case that a row describes.
void choose(const EncodingChoice &encoding, const EncodingChoice &row, DecodeChoice::Outcome outcome, std::vector<DecodeChoice> &choices)
{
    const std::string_view group = encoding.group();
    const std::span<const Bit> bits = group == "VLDM"   ? std::span<const Bit>(ofList)
                                      : group == "MRRC" ? std::span<const Bit>(ofCoprocessor)
                                      : group == "BFI"  ? std::span<const Bit>(ofInsertion)
                                      : group == "LDRD_i" || group == "STRD_i" ? std::span<const Bit>(ofDual)
                                                        : none;
    for (const auto &[mask, value] : bits) {
        choices.push_back({DecodeChoice::T32, encoding.mask | mask, encoding.word | value, row.kind, row.value1, row.value2, outcome});
        if (row.value1 != any) // the choice only concerns some values: the others are tolerated
            choices.push_back({DecodeChoice::T32, encoding.mask | mask, encoding.word | value, row.kind, any, any, Tolerated});
    }
}

// --- By models

struct TraitChoice {
    std::uint32_t traits; // any of them; 0: all models
    DecodeChoice choice;
};

// These rows come before the choices for single encodings.
constexpr TraitChoice firstRows[] = {
    {FixedBitsMatter, {.kind = Case::FixedBits, .outcome = Undefined}},
    {StatusBitsMatter, {DecodeChoice::T32, 0xFF80F000, 0xF380A000, Case::FixedBits, any, any, Undefined}},
    {SomeFixedBitsMatter, {DecodeChoice::T32, 0xFE008000, 0xEA008000, Case::FixedBits, any, any, Undefined}},
    {SomeFixedBitsMatter, {DecodeChoice::T32, 0xFF108000, 0xF7000000, Case::FixedBits, any, any, Undefined}},
    {SomeFixedBitsMatter, {DecodeChoice::T32, 0xFB108020, 0xF3000020, Case::FixedBits, any, any, Undefined}},
    {SomeFixedBitsMatter, {DecodeChoice::T32, 0xFF80F0C0, 0xFA00F0C0, Case::FixedBits, any, any, Undefined}},
    {0, {.kind = Case::FixedBits, .outcome = Tolerated}},
    {BranchesWithinItBlock, {DecodeChoice::T32, 0xFFFFFF87, 0x00004687, Case::NotLastInItBlock, any, any, Tolerated}}, // MOV
    {0, {.kind = Case::NotLastInItBlock, .outcome = UndefinedAnyway}},
    {0, {DecodeChoice::T32, 0xFFFFFFE8, 0x0000B660, Case::InItBlock, any, any, UndefinedAnyway}}, // CPS
};

// These rows come after the choices for single encodings. What none of them covers is UNDEFINED.
constexpr TraitChoice otherRows[] = {
    // --- MSR to flags that the core lacks
    {EmptyMasksDoNothing, {DecodeChoice::T32, 0xFFF0FCF8, 0xF3808000, Case::InvalidValue, Case::StatusMask, any, NoOperation}},
    {UnknownMasksDoNothing, {DecodeChoice::T32, 0xFFF0FCF8, 0xF3808400, Case::InvalidValue, Case::StatusMask, any, NoOperation}},

    // --- Reversals and CLZ name their source twice: only the second time counts.
    {HasListOfPlovo | HasListOfLobrin, {.kind = Case::PcOperand, .outcome = Undefined}},
    {HasListOfPlovo | HasListOfLobrin, {.kind = Case::R13Operand, .outcome = Undefined}},
    {0, {DecodeChoice::T32, 0xFFF0F0C0, 0xFA90F080, Case::PcOperand, Case::Rn, any, Tolerated}},
    {0, {DecodeChoice::T32, 0xFFF0F0C0, 0xFA90F080, Case::R13Operand, Case::Rn, any, Tolerated}},
    {0, {DecodeChoice::T32, 0xFFF0F0F0, 0xFAB0F080, Case::PcOperand, Case::Rn, any, Tolerated}},
    {0, {DecodeChoice::T32, 0xFFF0F0F0, 0xFAB0F080, Case::R13Operand, Case::Rn, any, Tolerated}},
    {0, {.kind = Case::RegisterMismatch, .outcome = Tolerated}},

    // --- Registers
    {0, {.kind = Case::PcOperand, .outcome = Undefined}},
    {0, {.kind = Case::PcAsBase, .outcome = Undefined}},
    {0, {.kind = Case::PcAsIndex, .outcome = Undefined}},
    {0, {.kind = Case::R13Operand, .outcome = Undefined}},
    {0, {.kind = Case::R13InList, .outcome = Undefined}},
    {0, {.kind = Case::UnalignedPc, .outcome = Tolerated}},
    {OverlapsAreUndefined, {.kind = Case::RegisterOverlap, .outcome = Undefined}},
    {0, {DecodeChoice::T32, 0xFE000000, 0xF8000000, Case::RegisterOverlap, any, any, Tolerated}},           // LDR, STR and their like
    {0, {DecodeChoice::T32, 0xFE400000, 0xE8400000, Case::RegisterOverlap, Case::Rn, any, Tolerated}},      // LDRD and STRD
    {0, {DecodeChoice::T32, 0xFE400000, 0xE8400000, Case::RegisterOverlap, Case::Rd, any, Tolerated}},      // STREX and its like
    {0, {.kind = Case::OneRegister, .outcome = Tolerated}},
    {EmptyListsDoNothing, {.kind = Case::NoRegisters, .outcome = NoOperation}},
    {HasListOfPlovo | HasListOfLobrin, {DecodeChoice::T32, 0xFE000E00, 0xEC000A00, Case::TooManyRegisters, any, any, Tolerated}}, // VLDM
    {0, {DecodeChoice::T32, 0xFE500000, 0xE8100000, Case::BaseInList, any, any, Tolerated}},                // LDM
    {StoredBasesAreUndefined, {.kind = Case::BaseInList, .outcome = Undefined}},
    {0, {.kind = Case::BaseInList, .outcome = Tolerated}},

    // --- Other fields
    {EmptyFieldsAreUndefined, {.kind = Case::InvalidFields, .value1 = Case::Lsb, .value2 = Case::Msb, .outcome = Undefined}},
    {0, {.kind = Case::InvalidFields, .outcome = Tolerated}},
    {0, {.kind = Case::FractionBits, .outcome = Tolerated}},
    {0, {.kind = Case::ContradictoryCps, .outcome = Tolerated}},
    {HasListOfPlovo | HasListOfLobrin, {DecodeChoice::T32, 0xFFF0F000, 0xF3808000, Case::InvalidValue, any, any, NoOperation}}, // MSR
    {HasListOfPlovo | HasListOfLobrin, {DecodeChoice::T32, 0xFFFFF000, 0xF3EF8000, Case::InvalidValue, any, any, NoOperation}}, // MRS
    {InvalidItIsUndefined, {DecodeChoice::T32, 0xFFFFFF00, 0x0000BF00, Case::InvalidValue, any, any, Undefined}},
    {0, {DecodeChoice::T32, 0xFE1F0000, 0xEC1F0000, Case::InvalidValue, any, any, Undefined}},              // LDC from the PC
    {0, {.kind = Case::InvalidValue, .outcome = Tolerated}},

    // --- IT blocks
    {IgnoresItBlock, {DecodeChoice::T32, 0xFF000000, 0xFE000000, Case::InItBlock, any, any, Tolerated}},
    {0, {DecodeChoice::T32, 0xFFFFFFC0, 0x00000000, Case::InItBlock, any, any, Tolerated}},                 // MOV
    {0, {DecodeChoice::T32, 0xFFFFDFF0, 0xF3BF8F70, Case::InItBlock, any, any, Tolerated}},                 // SB
    {0, {DecodeChoice::T32, 0xFFFFFFFF, 0xF3AF802D, Case::InItBlock, any, any, Unconditional}},             // AUT
    {0, {DecodeChoice::T32, 0xFFFFFFFD, 0xF3AF800D, Case::InItBlock, any, any, Unconditional}},             // PACBTI and BTI
    {0, {.kind = Case::InItBlock, .outcome = UndefinedAnyway}},

    // --- What only debuggers and trace tools need to know
    {0, {.kind = Case::UnallocatedHint, .outcome = Tolerated}},
    {0, {.kind = Case::DebugState, .outcome = Tolerated}},
    {0, {.kind = Case::Continuation, .outcome = Tolerated}},
    {0, {.kind = any, .outcome = Undefined}},
};

// --- Choice files

DecodeChoice::Outcome outcomeOf(const std::string &behavior, const EncodingChoice &row, std::vector<std::string> &warnings)
{
    const bool isHint = row.mask == 0xFFFFFFFF; // in IT blocks, hints are undefined or ignore the condition
    static constexpr std::string_view executing[] = {
        "Constraint_UNKNOWN", "Constraint_NONE", "Constraint_BASEUNKNOWN", "Constraint_STUNKNOWN", "Constraint_ADDITIONAL_DECODE",
        "The instruction loads a single register using the specified addressing modes.",
        "The instruction performs all of the loads using the specified addressing mode and the content of the register that is written back is "
        "{qor-defined-word{unknown}}. In addition, if an exception occurs during such an instruction, the base address might be corrupted so that the "
        "instruction cannot be repeated.",
        "One or more of the floating-point registers are {qor-defined-word{unknown}}. If the instruction specifies writeback, the base register becomes "
        "{qor-defined-word{unknown}}. This behavior does not affect any general-purpose registers.",
        "The memory locations specified by the instruction and the number of registers specified by the instruction if the register list had not gone out "
        "of range, become {qor-defined-word{unknown}}. If the instruction specifies writeback, then that register becomes {qor-defined-word{unknown}}. "
        "This behavior does not affect any other memory locations.",
        "The instruction executes as MONOSPACE{MOV} Rd, Rm.",
    };
    if (behavior == "Constraint_NOP")
        return isHint ? Undefined : NoOperation;
    if (std::ranges::find(executing, behavior) != std::end(executing))
        return isHint ? Undefined : Tolerated;
    if (behavior == "Constraint_UNCOND")
        return isHint ? Unconditional : Undefined;
    if (behavior != "Constraint_UNDEF")
        warnings.push_back("Unpred behavior not implemented: " + behavior);
    return Undefined;
}

// Encodings that are alike share their choices.
class SharedChoices {
public:
    SharedChoices(std::vector<DecodeChoice> &choices, std::vector<std::string> &warnings)
        : choices(choices)
        , warnings(warnings)
    {
    }

    void add(const std::string &name, const std::string &condition, const std::string &behavior)
    {
        for (const EncodingChoice &row : encodingChoices) {
            if (name != row.name || condition != row.condition)
                continue;
            const DecodeChoice::Outcome outcome = outcomeOf(behavior, row, warnings);
            const auto isSame = [&row](const Made &other) {
                return other.row->group() == row.group() && other.row->kind == row.kind && other.row->value1 == row.value1 && other.row->value2 == row.value2;
            };
            if (const auto known = std::ranges::find_if(made, isSame); row.like && known != made.end()) {
                if (known->outcome != outcome)
                    warnings.push_back(std::string("Expecting unpred cases for ") + row.name + " to match " + row.like + ". Ignoring " + row.name);
                return;
            }
            made.push_back({&row, outcome});
            for (const EncodingChoice &other : encodingChoices)
                if (other.group() == row.group())
                    choose(other, row, outcome, choices);
        }
    }

private:
    struct Made {
        const EncodingChoice *row;
        DecodeChoice::Outcome outcome;
    };
    std::vector<Made> made;
    std::vector<DecodeChoice> &choices;
    std::vector<std::string> &warnings;
};

void addFromFile(const std::string &name, ArchitectureChoices &configuration, std::vector<std::string> &warnings)
{
    std::ifstream file(name);
    if (!file)
        throw std::runtime_error("Failed to open unpred_config_json_file");
    const std::string text{std::istreambuf_iterator(file), {}};
    if (text.empty())
        return;
    const std::optional<kq::JSONValue> list = kq::parseJSON(text);
    if (!list)
        throw std::runtime_error("Can't read unpred JSON file");
    const auto isUsable = [&warnings](const kq::JSONValue &value, kq::JSONValue::Kind kind) {
        if (value.kind() != kind)
            warnings.push_back("Unpred JSON file has wrong format. It'll be ignored.");
        return value.kind() == kind;
    };
    if (!isUsable(*list, kq::JSONValue::ArrayKind))
        return;
    SharedChoices shared(configuration.decodeChoices, warnings);
    std::optional<bool> refusesUnalignedBranches;
    for (const kq::JSONValue &entry : list->elements()) {
        if (!isUsable(entry, kq::JSONValue::ObjectKind))
            return;
        if (entry.members().empty())
            continue;
        const std::string &block = entry.get("ps_block").asString(), &behavior = entry.get("behaviors").asString();
        const std::string &condition = entry.get("condition").asString(), &encoding = entry.get("name").asString();
        if (block != "Decode" && encoding.starts_with("LDR_") && condition == "t == 15 && address<1:0> != '00'") {
            const bool refuses = behavior == "The instruction generates an UNALIGNED UsageFault.";
            if (!refuses && behavior != "Constraint_NONE")
                continue;
            if (refusesUnalignedBranches.value_or(refuses) != refuses)
                warnings.push_back("Expecting unpred cases for LDR_i, LDR_l and LRD_r to match. Ignoring " + encoding);
            else
                configuration.refusesUnalignedBranches = *(refusesUnalignedBranches = refuses);
        }
        if (block != "Decode" && encoding != "MRS" && encoding != "MSR_r")
            continue;
        shared.add(encoding, condition, behavior);
    }
}

// --- Rules for vectors

constexpr std::uint8_t open = 255;

// Calls "act" for each UNPREDICTABLE case of the vector instructions, with its number, the instruction's name, and the condition.
template <class Act>
void forEachVectorCase(const Act &act)
{
    for (const OvalinInstruction &instruction : getOvalinInstructions())
        for (std::size_t i = 0; i < instruction.unpredictable.size() && instruction.unpredictable[i]; ++i)
            act(instruction.firstCase + i, std::string_view(instruction.name), std::string_view(instruction.unpredictable[i]->text));
}

std::string listVectorCases()
{
    std::vector<std::pair<std::string_view, std::string_view>> cases;
    forEachVectorCase([&](std::size_t number, std::string_view name, std::string_view condition) {
        cases.resize(std::max(cases.size(), number + 1));
        cases[number] = {name, condition};
    });
    std::string text = "#### INSTR           CONDITION:\n";
    for (std::size_t i = 0; i < cases.size(); ++i) {
        char line[200];
        std::snprintf(line, sizeof line, "%4zu %-15s %s\n", i, cases[i].first.data(), cases[i].second.data());
        text += line;
    }
    return text + "Unpred options: OK, UNDEF, CLEAR_IT.\n";
}

std::uint8_t choiceNamed(const std::string &name)
{
    constexpr std::pair<std::string_view, OvalinChoice> names[] = {
        {"UNDEF", OvalinChoice::Undefined}, {"OK", OvalinChoice::Execute}, {"CLEAR_IT", OvalinChoice::ClearItState}};
    for (const auto &[known, choice] : names)
        if (known == name)
            return static_cast<std::uint8_t>(choice);
    throw std::runtime_error("Unpred action must be UNDEF or OK or CLEAR_IT, not " + name);
}

}

ArchitectureChoices chooseDecoding(std::uint32_t traits, const std::string &file, std::vector<std::string> &warnings)
{
    ArchitectureChoices configuration{.hasArchitectureChoices = false};
    std::vector<DecodeChoice> &choices = configuration.decodeChoices;
    const auto addRows = [&](std::span<const TraitChoice> rows) {
        for (const auto &[needed, choice] : rows)
            if (!needed || needed & traits)
                choices.push_back(choice);
    };
    addRows(firstRows);
    const auto first = static_cast<std::ptrdiff_t>(choices.size());
    if (!file.empty())
        addFromFile(file, configuration, warnings);
    else if (traits & (HasListOfPlovo | HasListOfLobrin))
        for (const EncodingChoice &row : encodingChoices)
            choose(row, row, traits & HasListOfPlovo ? row.plovo : row.lobrin, choices);
    // The first choice that fits holds. Those for certain fields come first, so that none that tolerates all fields hides them.
    std::stable_partition(choices.begin() + first, choices.end(), [](const DecodeChoice &choice) { return choice.value1 != any && choice.outcome != Tolerated; });
    configuration.refusesUnalignedBranches |= file.empty() && traits & HasListOfLobrin;
    addRows(otherRows);
    return configuration;
}

ArchitectureChoices chooseStatusAccesses(bool hasSignalProcessing)
{
    constexpr std::uint32_t access = 0xFFE0D000, read = 0xF3E08000, write = 0xF3808000;
    ArchitectureChoices configuration{.hasArchitectureChoices = false};
    const auto refuse = [&](std::uint32_t word, std::uint32_t bit, std::uint32_t wrongValue) {
        configuration.decodeChoices.push_back({DecodeChoice::T32, access | bit, word | wrongValue, Case::FixedBits, any, any, Undefined});
    };
    for (unsigned bit = 16; bit < 20; ++bit)
        refuse(read, 1 << bit, 0);
    refuse(read, 1 << 20, 1 << 20);
    for (const std::uint32_t bit : {1 << 20, 1 << 9, 1 << 8})
        refuse(write, bit, bit);
    if (!hasSignalProcessing)
        configuration.decodeChoices.push_back({DecodeChoice::T32, access, write, Case::InvalidValue, Case::StatusMask, any, Undefined});
    return configuration;
}

std::vector<std::uint8_t> chooseForVectors(const std::string &rules)
{
    if (rules == "list")
        throw kq::RequestedList(listVectorCases());
    if (rules.empty())
        return {};
    const bool isQuoted = rules.size() >= 2 && (rules[0] == '\'' || rules[0] == '"');
    const std::string text = isQuoted ? rules.substr(1, rules.size() - 2) : rules;
    if (!text.starts_with('['))
        throw std::runtime_error("JSON unpred config must start with \"[[\".");
    std::string errors;
    const std::optional<kq::JSONValue> list = kq::parseJSON(text, &errors);
    if (!list)
        throw std::runtime_error("Bad JSON in unpred config-param. " + errors);

    std::vector<std::uint8_t> choices;
    forEachVectorCase([&](std::size_t number, std::string_view, std::string_view) { choices.resize(std::max(choices.size(), number + 1), open); });
    for (const kq::JSONValue &rule : list->elements()) {
        if (rule.kind() != kq::JSONValue::ArrayKind)
            throw std::runtime_error("Unpred table must be JSON array of arrays.");
        const kq::JSONValue::Array &parts = rule.elements();
        if (parts.size() < 2 || parts.size() > 3)
            throw std::runtime_error("Unpred table must be JSON array of arrays of 2 or 3 elements.");
        if (!std::ranges::all_of(parts, [](const kq::JSONValue &part) { return part.kind() == kq::JSONValue::String; }))
            throw std::runtime_error("Unpred table must be JSON array of arrays of strings.");
        const std::uint8_t choice = choiceNamed(parts[0].asString());
        forEachVectorCase([&](std::size_t number, std::string_view name, std::string_view condition) {
            const auto fits = [&](const kq::JSONValue &part) { return name.starts_with(part.asString()) || condition.starts_with(part.asString()); };
            if (choices[number] == open && std::all_of(parts.begin() + 1, parts.end(), fits))
                choices[number] = choice;
        });
    }
    std::ranges::replace(choices, open, static_cast<std::uint8_t>(OvalinChoice::Undefined));
    return choices;
}
