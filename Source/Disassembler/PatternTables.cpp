// Builds the search trees in which the disassembler finds the pattern of an instruction, one for each instruction set.

#include "Disassembler/PatternTables.h"

#include "Codec/SharedWords.h"
#include "Disassembler/OvalinPrinter.h"
#include "Translator/OvalinInstructions.h"

#include <initializer_list>
#include <utility>

namespace {

#include "Disassembler/Patterns/Names32.inc"
#include "Disassembler/Patterns/Names64.inc"

constexpr PatternRow a32Rows[] = {
#include "Disassembler/Patterns/A32.inc"
};
constexpr PatternRow t16Rows[] = {
#include "Disassembler/Patterns/T16.inc"
};
constexpr PatternRow t16MicrocontrollerRows[] = {
#include "Disassembler/Patterns/T16Microcontroller.inc"
};
constexpr PatternRow kestrixRows[] = {
#include "Disassembler/Patterns/Kestrix.inc"
};
constexpr PatternRow t32Rows[] = {
#include "Disassembler/Patterns/T32.inc"
};
constexpr PatternRow t32ApplicationRows[] = {
#include "Disassembler/Patterns/T32Application.inc"
};
constexpr PatternRow t32MicrocontrollerRows[] = {
#include "Disassembler/Patterns/T32Microcontroller.inc"
};
constexpr PatternRow floatingPointRows[] = {
#include "Disassembler/Patterns/FloatingPoint32.inc"
};
constexpr PatternRow vectorRows[] = {
#include "Disassembler/Patterns/Vector32.inc"
};
constexpr PatternRow vectorExtensionRows[] = {
#include "Disassembler/Patterns/VectorExtension.inc"
};
constexpr PatternRow advancedSimdRows[] = {
#include "Disassembler/Patterns/AdvancedSIMD32.inc"
};
constexpr PatternRow coprocessorRows[] = {
#include "Disassembler/Patterns/Coprocessor.inc"
};
constexpr PatternRow customDatapathRows[] = {
#include "Disassembler/Patterns/CustomDatapath.inc"
};
constexpr PatternRow a64Rows[] = {
#include "Disassembler/Patterns/A64.inc"
};
constexpr PatternRow a64FloatingPointRows[] = {
#include "Disassembler/Patterns/A64FloatingPoint.inc"
};
constexpr PatternRow a64VectorRows[] = {
#include "Disassembler/Patterns/A64Vector.inc"
};

using Rows = std::span<const PatternRow>;

// If several patterns match a word, that of the earlier list is preferred.
PatternTree build(std::initializer_list<Rows> lists, bool isA64 = false)
{
    std::vector<Pattern> patterns;
    for (Rows rows : lists)
        for (const PatternRow &row : rows)
            patterns.push_back(compilePattern(row, isA64));
    return PatternTree(std::move(patterns));
}

// The M profile has only eight vector registers of 128 bits, so that the upper bits of register numbers must be 0.
void restrictToWholeVectors(const PatternRow &row, Pattern &pattern)
{
    const WordFormat format(t32FormOfA32(row.bits));
    for (char extra : {'D', 'N', 'M', 'Q'})
        pattern.bits.fixedMask |= format.fieldMask(extra);
    pattern.bits.value |= format.fieldMask('Q');
}

Pattern compileShared(const PatternRow &row)
{
    return compilePattern({t32FormOfA32(row.bits).c_str(), row.text, row.conditions}, false);
}

// The shared rows and those for whole vectors are written for A32, and get their T32 form here. Only the latter are restricted to the M
// profile's vector registers.
PatternTree buildT32(std::initializer_list<Rows> own, std::initializer_list<Rows> shared, Rows wholeVectors = {})
{
    std::vector<Pattern> patterns;
    for (Rows rows : own)
        for (const PatternRow &row : rows)
            patterns.push_back(compilePattern(row, false));
    for (Rows rows : shared)
        for (const PatternRow &row : rows)
            patterns.push_back(compileShared(row));
    for (const PatternRow &row : wholeVectors) {
        patterns.push_back(compileShared(row));
        restrictToWholeVectors(row, patterns.back());
    }
    return PatternTree(std::move(patterns));
}

// Changes the text of a row in Ovalin.inc, which has operands like "R{u:d}, R{u:n}", to the style of all other rows: operands in lower case
// and no blanks after commas.
std::string withPlainOperands(std::string text)
{
    constexpr std::pair<std::string_view, std::string_view> changes[] = {
        {", ", ","}, {"R{u:", "{r:"}, {"Q{", "q{"}, {" LR", " lr"},
        {"R0|R1|R2|R3|R4|R5|R6|R7|R8|R9|R10|R11|R12|SP|LR|ZR", "r0|r1|r2|r3|r4|r5|r6|r7|r8|r9|r10|r11|r12|sp|lr|zr"},
    };
    for (const auto &[from, to] : changes)
        for (std::size_t place = text.find(' '); (place = text.find(from, place)) != std::string::npos; place += to.size())
            text.replace(place, from.size(), to);
    return text;
}

} // namespace

PatternTree::PatternTree(std::vector<Pattern> rows) : patterns(std::move(rows))
{
    std::vector<WordPattern> words;
    for (const Pattern &pattern : patterns)
        words.push_back(pattern.bits);
    tree = WordTree(std::move(words));
}

PatternTables::PatternTables(PatternGroup group)
{
    switch (group) {
    case PatternGroup::Application:
        t16 = build({t16Rows});
        t32 = buildT32({t32ApplicationRows, t32Rows}, {floatingPointRows, vectorRows, advancedSimdRows, coprocessorRows});
        kestrix = build({kestrixRows});
        a32 = build({a32Rows, floatingPointRows, vectorRows, advancedSimdRows, coprocessorRows});
        break;
    case PatternGroup::Microcontroller:
        t16 = build({t16MicrocontrollerRows, t16Rows});
        t32 = buildT32({t32MicrocontrollerRows, vectorExtensionRows, t32Rows}, {floatingPointRows}, vectorRows);
        kestrix = build({kestrixRows});
        t32Extension = build({vectorExtensionRows});
        ovalin.resize(256);
        for (std::span<const OvalinRow> rows = getOvalinRows(); !rows.empty();) {
            const OvalinEncoding encoding = rows.front().encoding;
            std::vector<Pattern> patterns;
            for (; !rows.empty() && rows.front().encoding == encoding; rows = rows.subspan(1)) {
                const PatternRow &row = rows.front().pattern;
                patterns.push_back(compilePattern({row.bits, texts.emplace_back(withPlainOperands(row.text)).c_str(), row.conditions}, false));
            }
            ovalin[static_cast<std::size_t>(encoding)] = PatternTree(std::move(patterns));
        }
        break;
    case PatternGroup::A64:
        a64 = build({a64Rows, a64FloatingPointRows, a64VectorRows}, true);
        break;
    case PatternGroup::GenericCoprocessor:
        t32 = buildT32({}, {coprocessorRows});
        kestrix = build({kestrixRows});
        break;
    case PatternGroup::CustomDatapath:
        t32 = build({customDatapathRows});
        kestrix = build({kestrixRows});
        break;
    }
}

const PatternTree *PatternTables::findOvalin(std::uint32_t word) const
{
    const OvalinInstruction *const instruction = ovalin.empty() ? nullptr : findOvalinInstruction(word);
    return instruction ? &ovalin[static_cast<std::size_t>(instruction->encoding)] : nullptr;
}
