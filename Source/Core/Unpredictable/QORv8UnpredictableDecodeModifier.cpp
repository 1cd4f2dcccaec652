/*
 * Turns a core's settings into what becomes of instructions with overlapping registers and other
 * UNPREDICTABLE encodings. At construction the configured decode choices, followed on request by a
 * fixed table, are gathered into one list for the base class. The overlap hooks work later, during
 * decoding: they read the settings through the kept reference and may replace the whole
 * instruction or, for a load, just drop the write-back.
 */
#include "Core/Unpredictable/QORv8UnpredictableDecodeModifier.h"

namespace {

using Case = UnpredictableDecodeModifier;
using Choice = DecodeChoice;

constexpr DecodeChoice architectureChoices[] = {
    // Two results for one register
    {.kind = Case::RegisterOverlap, .value1 = Case::Rt, .value2 = Case::Rt2, .outcome = Choice::Undefined},
    {.kind = Case::RegisterOverlap, .value1 = Case::RdHi, .value2 = Case::RdLo, .outcome = Choice::Undefined},
    // Floating-point registers that don't exist
    {Choice::AArch32, 0x0E000E00, 0x0C000A00, Case::RegisterRange, Choice::any, Choice::any, Choice::Undefined},
    {.kind = Case::TooManyRegisters, .outcome = Choice::Undefined},
    {.kind = Case::UnknownFpRegister, .outcome = Choice::Undefined},
    // MOV between registers and SB may be conditional by IT all the same.
    {Choice::T32, 0xFFFFFFC0, 0x00000000, Case::InItBlock, Choice::any, Choice::any, Choice::AsDecoded},
    {Choice::T32, 0xFFFFDFF0, 0xF3BF8F70, Case::InItBlock, Choice::any, Choice::any, Choice::AsDecoded},
    {.kind = Case::InItBlock, .outcome = Choice::Undefined},
    {.kind = Case::NotLastInItBlock, .outcome = Choice::Undefined},
    // Bits of T32 instructions that are reserved for others
    {Choice::T32, 0xFF108000, 0xF7000000, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
    {Choice::T32, 0xFB108020, 0xF3000020, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
    {Choice::T32, 0xFF80F000, 0xF380A000, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
    {Choice::T32, 0xFE008000, 0xEA008000, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
    {Choice::T32, 0xFF80F0C0, 0xFA00F0C0, Case::FixedBits, Choice::any, Choice::any, Choice::Undefined},
};

std::vector<DecodeChoice> allChoices(const QORv8UnpredictableConfiguration &configuration)
{
    // Copied because the configuration is const and the table may be appended; without
    // hasArchitectureChoices the configured entries go on alone, even if there are none.
    std::vector<DecodeChoice> choices = configuration.decodeChoices;
    if (configuration.hasArchitectureChoices)
        choices.insert(choices.end(), std::begin(architectureChoices), std::end(architectureChoices));
    return choices;
}

}

QORv8UnpredictableDecodeModifier::QORv8UnpredictableDecodeModifier(const QORv8UnpredictableConfiguration &configuration)
    : UnpredictableDecodeModifier(allChoices(configuration))
    , config(configuration)
{
    wordFilter = configuration.wordFilter;
}

// Values other than 1 and 2 change nothing here, so a caller has to act on 0 itself if it needs
// more than that.
void QORv8UnpredictableDecodeModifier::choose(std::uint32_t choice)
{
    if (choice == 1)
        replaceWith(DecodeChoice::Undefined);
    else if (choice == 2)
        replaceWith(DecodeChoice::NoOperation);
}

void QORv8UnpredictableDecodeModifier::loadWritebackOverlap(Reg rt, Reg rn, bool &writeback)
{
    choose(config.loadWritebackOverlap);
    // With setting 0, choose() has done nothing, so isRewritten() can only tell of something
    // before this call. Registers 3 and 3 then clear writeback, while 3 and 4 leave it as passed.
    if (config.loadWritebackOverlap == 0 && rt == rn && !isRewritten())
        writeback = false;
}
