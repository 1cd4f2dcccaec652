// Disassembles the instructions that version 8.1 of the M profile adds, most of them for vectors.

#include "Disassembler/OvalinPrinter.h"

#include "Disassembler/PatternPrinter.h"
#include "Translator/OvalinInstructions.h"

#include <algorithm>
#include <cstdio>

namespace {

using Row = OvalinRow;
constexpr Row rows[] = {
#include "Disassembler/Patterns/Ovalin.inc"
};

struct Field {
    const char *name;
    std::uint8_t lsb, width;
};
constexpr struct {
    OvalinEncoding encoding;
    Field fields[9]; // the first field without a name ends the list, if there are fewer than nine
} layouts[] = {
#include "Disassembler/Patterns/OvalinFields.inc"
};

}

// The 256 slots cover each value of the encoding's eight-bit type, so the cast value can index
// them directly. Within a slot the rows keep their table order, which decides the form that print
// tries first. A malformed row makes the constructor throw.
OvalinPrinter::OvalinPrinter(bool printsFields)
    : printsFields(printsFields)
    , patterns(256)
{
    for (const Row &row : rows)
        patterns[static_cast<std::size_t>(row.encoding)].push_back(compilePattern(row.pattern, false));
}

bool OvalinPrinter::print(std::uint32_t address, std::uint32_t word, bool inItBlock, TextSink &sink)
{
    const OvalinInstruction *const instruction = findOvalinInstruction(word);
    if (!instruction)
        return false;
    // This path returns before places is read or changed, so VPT blocks aren't tracked when fields
    // are printed.
    if (printsFields) {
        printFields(*instruction, word, sink);
        return true;
    }
    const auto place = places.find(address);
    const bool isInBlock = place != places.end() && !place->second.begins;
    DisassemblyContext context;
    context.query.word = word;
    context.query.address = address;
    if (isInBlock && instruction->isVector())
        context.vectorPredicate = place->second.isElse ? 'E' : 'T';

    PrintedPattern printed;
    const auto &forms = patterns[static_cast<std::size_t>(instruction->encoding)];
    // A form that fails may have written part of its text already, hence the clearing before each
    // try. If none fits, places stays as it was.
    const bool isPrinted = std::ranges::any_of(forms, [&](const Pattern &pattern) {
        sink.clear();
        return printPattern(context, pattern, sink, printed);
    });
    if (!isPrinted)
        return false;
    const auto holds = [&](const OvalinRule *rule) { return rule && rule->holds(word, inItBlock); };
    if (std::ranges::any_of(instruction->unpredictable, holds))
        sink.append("; ?");

    if (printed.vectorPredicateMask) {
        beginBlock(address, printed.vectorPredicateMask);
    } else if (!instruction->isVector()) {
        passOver(address, 4);
    } else if (isInBlock) {
        // Shifting the mask moves on to the next instruction; when nothing is left, the block ends
        // here. With mask 1100 the first instruction is a T, the top 1 flips the second to E and
        // leaves 1000, and after that one the mask is 0.
        const Place here = place->second;
        if (const auto left = static_cast<std::uint8_t>(here.mask << 1 & 15))
            places[address + 4] = {left, here.isElse != (here.mask >> 3 != 0), false};
    } else if (place != places.end()) {
        // A vector instruction now stands where a VPT or VPST was recorded, so the places derived
        // from it are stale.
        dropBlock(address);
    }
    return true;
}

void OvalinPrinter::printFields(const OvalinInstruction &instruction, std::uint32_t word, TextSink &sink)
{
    sink.clear();
    sink.append(instruction.name);
    const auto layout = std::ranges::find(layouts, instruction.encoding, [](const auto &row) { return row.encoding; });
    const char *separator = " ";
    for (const Field &field : layout->fields) {
        if (!field.name)
            break;
        char text[32];
        std::snprintf(text, sizeof text, "%s%s=0x%x", separator, field.name, word >> field.lsb & ((1u << field.width) - 1));
        sink.append(text);
        separator = ", ";
    }
    if (!layout->fields[0].name)
        sink.append(" ");
}

void OvalinPrinter::passOver(std::uint32_t address, std::uint32_t size)
{
    const auto place = places.find(address);
    if (place == places.end())
        return;
    if (place->second.begins)
        return dropBlock(address);
    // The place is handed on unchanged, so an instruction in the middle of a block doesn't use up
    // a T or E.
    places[address + size] = place->second;
}

void OvalinPrinter::beginBlock(std::uint32_t address, std::uint8_t mask)
{
    // With the same mask it is the same block asked for again, and the places recorded after it
    // can stay.
    if (const auto place = places.find(address); place != places.end() && place->second.begins && place->second.mask != mask)
        dropBlock(address);
    places[address] = {mask, false, true};
    places[address + 4] = {mask, false, false};
}

// Forgets the VPT block that began at this address: another instruction has been written there.
void OvalinPrinter::dropBlock(std::uint32_t address)
{
    places.erase(address);
    // Places are sorted by address, so those up to the next recorded VPT or VPST are taken as this
    // block's.
    for (auto place = places.upper_bound(address); place != places.end() && !place->second.begins;)
        place = places.erase(place);
}

std::span<const OvalinRow> getOvalinRows()
{
    return rows;
}
