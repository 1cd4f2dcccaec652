#include "Core/Unpredictable/ArchitectureDecodeModifier.h"

#include "Translator/UnpredictableInstruction.h"

namespace {

using Case = UnpredictableDecodeModifier;
using Choice = DecodeChoice;

// What UNPREDICTABLE instructions do on most cores. The first row that fits an instruction decides.
constexpr DecodeChoice architectureChoices[] = {
    // Two results for one register
    {.kind = Case::RegisterOverlap, .value1 = Case::Rt, .value2 = Case::Rt2, .outcome = Choice::Undefined},
    {.kind = Case::RegisterOverlap, .value1 = Case::RdHi, .value2 = Case::RdLo, .outcome = Choice::Undefined},
    // Floating-point registers that don't exist
    {Choice::AArch32, 0x0E000E00, 0x0C000A00, Case::RegisterRange, Choice::any, Choice::any, Choice::Undefined},
    {.kind = Case::TooManyRegisters, .outcome = Choice::Undefined},
    {.kind = Case::UnknownFpRegister, .outcome = Choice::Undefined},
    // Of the instructions that aren't allowed in an IT block, MOVS between registers and SB are executed all the same.
    {Choice::T32, 0xFFFFFFC0, 0x00000000, Case::InItBlock, Choice::any, Choice::any, Choice::AsDecoded},
    {Choice::T32, 0xFFFFDFF0, 0xF3BF8F70, Case::InItBlock, Choice::any, Choice::any, Choice::AsDecoded},
    {.kind = Case::InItBlock, .outcome = Choice::Undefined},
    {.kind = Case::NotLastInItBlock, .outcome = Choice::Undefined},
    // T32 instructions that are undefined with wrong fixed bits, as these encodings are reserved for others
    {Choice::T32, 0xFF108000, 0xF7000000, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
    {Choice::T32, 0xFB108020, 0xF3000020, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
    {Choice::T32, 0xFF80F000, 0xF380A000, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
    {Choice::T32, 0xFE008000, 0xEA008000, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
    {Choice::T32, 0xFF80F0C0, 0xFA00F0C0, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
};

// The PC reads as zero, and results for it are lost.
void loseProgramCounter(UnpredictableInstruction &instruction)
{
    if (instruction.find<&OpEmitter::branchRegister>() || instruction.find<&OpEmitter::returnFromException>())
        return;
    instruction.replace({guest::pc32}, {});
    instruction.goesOn();
}

// If the first register is odd, transfers the pair that it belongs to, from the even one on.
void transferEvenPair(UnpredictableInstruction &instruction)
{
    const auto makeEven = [](Reg &rt, Reg &rt2) {
        rt2 = {rt.id | 1};
        rt = {rt.id & ~1u};
    };
    if (auto *const arguments = instruction.find<&OpEmitter::loadDual>())
        makeEven(std::get<0>(*arguments), std::get<1>(*arguments));
    if (auto *const arguments = instruction.find<&OpEmitter::storeDual>())
        makeEven(std::get<0>(*arguments), std::get<1>(*arguments));
    if (auto *const arguments = instruction.find<&OpEmitter::loadExclusive>())
        makeEven(std::get<1>(*arguments), std::get<2>(*arguments));
    if (auto *const arguments = instruction.find<&OpEmitter::storeExclusive>())
        makeEven(std::get<2>(*arguments), std::get<3>(*arguments));
}

// Further rows for the architecture's own models. Products differ in these cases.
constexpr DecodeChoice choicesOfArchitectureModel[] = {
    {Choice::A32, 0x0E1000D0, 0x000000D0, Case::InvalidValue, Case::Rt, Choice::any, Choice::AsDecoded, transferEvenPair},
    {Choice::A32, 0x0FE000F0, 0x01A00090, Case::InvalidValue, Case::Rt, Choice::any, Choice::AsDecoded, transferEvenPair},
    {Choice::AArch32, 0x0E000E00, 0x0C000A00, Case::PcOperand, Case::Rn}, // VLDM and VSTM
    {Choice::A32, 0x0FE000F0, 0x01A00090, Case::PcOperand, Case::Rt2, Choice::any, Choice::Undefined}, // LDREXD and STREXD
    {Choice::T32, 0xFFE000F0, 0xE8C00070, Case::PcOperand, Case::Rt2, Choice::any, Choice::Undefined},
    {.sets = Choice::AArch32, .kind = Case::PcOperand, .rewrite = loseProgramCounter},
    {.sets = Choice::A32, .kind = Case::ConditionNotAlways, .outcome = Choice::Undefined},
    {.sets = Choice::AArch32, .kind = Case::FractionBits},
    {.sets = Choice::AArch32, .kind = Case::HighRegister, .outcome = Choice::Undefined},
    // CPS whose fields contradict each other
    {Choice::A32, 0xFFFE0020, 0xF1000000, Case::ContradictoryCps, Choice::any, Choice::any, Choice::Undefined},
    {Choice::A32, 0xFFFC0020, 0xF1040000, Case::ContradictoryCps, Choice::any, Choice::any, Choice::Undefined},
    {Choice::T32, 0xFFFFFE00, 0xF3AF8200, Case::ContradictoryCps, Choice::any, Choice::any, Choice::Undefined},
};

std::vector<DecodeChoice> allChoices(const ArchitectureChoices &configuration)
{
    std::vector<DecodeChoice> choices = configuration.decodeChoices;
    if (configuration.hasArchitectureChoices)
        choices.insert(choices.end(), std::begin(architectureChoices), std::end(architectureChoices));
    if (configuration.isArchitectureModel)
        choices.insert(choices.end(), std::begin(choicesOfArchitectureModel), std::end(choicesOfArchitectureModel));
    return choices;
}

}

ArchitectureDecodeModifier::ArchitectureDecodeModifier(const ArchitectureChoices &configuration)
    : UnpredictableDecodeModifier(allChoices(configuration))
    , config(configuration)
{
    wordFilter = configuration.wordFilter;
}

// Does what a parameter says: 1 makes the instruction UNDEFINED, 2 has it do nothing, and with 0 it is executed.
void ArchitectureDecodeModifier::applyChoice(std::uint32_t parameter)
{
    if (parameter == 1)
        replaceWith(DecodeChoice::Undefined);
    else if (parameter == 2)
        replaceWith(DecodeChoice::NoOperation);
}

void ArchitectureDecodeModifier::loadWritebackOverlap(Reg rt, Reg rn, bool &writeback)
{
    applyChoice(config.loadWritebackOverlap);
    if (config.loadWritebackOverlap == 0 && rt == rn && !isRewritten())
        writeback = false;
}
