// Decides for the product Bexil which UNPREDICTABLE instruction words it executes, and corrects wrong fixed bits in these.

#include "Models/Pravo32/BexilWords.h"

#include "Codec/Codec.h"
#include "Framework/CsvTable.h"
#include "Framework/EnvironmentVariables.h"
#include "Translator/DecodedInst.h"

#include <algorithm>
#include <filesystem>
#include <iostream>
#include <span>

namespace {

struct DecodeTicket {
    std::uint32_t number, set, clear;
};
#include "Models/Pravo32/DecodeTickets.inc"

struct Pattern {
    std::uint32_t mask, value;
};
constexpr Pattern undefinedHalfwords[] = {
    {0xFFF8, 0x47F8}, {0xFF78, 0x4578}, {0xFF87, 0x4587},                                                       // BLX PC, CMP with the PC
    {0xFFFF, 0xB400}, {0xFFFF, 0xBC00},                                                                         // PUSH and POP of nothing
    {0xFFF8, 0xBFF8}, {0xFFFC, 0xBFF4}, {0xFFFE, 0xBFF2}, {0xFFFF, 0xBFF1}, {0xFFF9, 0xBFE9}, {0xFFFA, 0xBFEA}, // IT with conditions that there aren't
    {0xFFFC, 0xBFEC}, {0xFFFE, 0xBFE6}, {0xFFFF, 0xBFE5}, {0xFFFF, 0xBFE3},
    {0xFF00, 0xDE00}, {0xFFD0, 0xB6D0}, {0xFF40, 0xB600}, {0xFF70, 0xB640}, {0xFF80, 0xB700}, {0xFFC0, 0xB780}, // unallocated encodings
    {0xFFE0, 0xB7C0}, {0xFFF0, 0xB7F0}, {0xFEF0, 0xB6E0}, {0xFF00, 0xB800},
};
constexpr Pattern undefinedInKestrix[] = {{0xFF87, 0xCA87}, {0xFF78, 0xCA68}, {0xFF78, 0xCA78}}; // CHKA of the PC, or by SP or PC

bool matchesAny(std::uint32_t word, std::span<const Pattern> patterns)
{
    return std::ranges::any_of(patterns, [=](const Pattern &pattern) { return (word & pattern.mask) == pattern.value; });
}

void correct(std::uint32_t &word, const std::optional<DecoderTable> &table, std::span<const DecodeTicket> tickets)
{
    if (!table)
        return;
    const auto ticket = std::ranges::find(tickets, table->find(word), &DecodeTicket::number);
    if (ticket != tickets.end())
        word = (word | ticket->set) & ~ticket->clear;
}

Icodec::CodecContext makeContext(Icodec::IsaMode isa)
{
    constexpr unsigned version7 = 10, vectors = 15, security = 2;
    Icodec::CodecContext context(version7, vectors);
    context.addExtension(security);
    context.selectIsa(isa);
    context.options.ignoresFixedBits = true;
    return context;
}

// Whether a word is UNPREDICTABLE for another reason than wrong fixed bits, or a stored base that the instruction also changes.
bool isUnpredictable(bool isA32, std::uint32_t word)
{
    static const Icodec::CodecContext ofA32 = makeContext(Icodec::IsaMode::A32), ofT32 = makeContext(Icodec::IsaMode::T32);
    Icodec::CodecContext context = isA32 ? ofA32 : ofT32;
    Icodec::GenericInstruction instruction;
    Icodec::decode(context, instruction, word);
    return (instruction.status & (Icodec::IsUnpredictable | Icodec::HasOverlap)) == Icodec::IsUnpredictable;
}

}

// A file with a mistake ends the reading. The patterns above hold without any file.
BexilWords::BexilWords()
{
    const auto directory = EnvironmentVariables::get_env("QOR_DECODERS_CSVS_PATH");
    if (!directory || !std::filesystem::is_directory(*directory))
        return;
    const auto read = [&](const char *file, std::uint32_t width) {
        return DecoderTable(kq::CsvTable(std::filesystem::path(*directory) / file, "decoder serialization"), width);
    };
    try {
        ofA32 = read("QOR.csv", 32);
        ofT32 = read("T32.csv", 32);
        ofHalfwords = read("T16.csv", 16);
    } catch (const std::exception &error) {
        std::cout << "Ex thrown " << error.what() << std::endl;
    }
}

bool BexilWords::admit(InstructionSet instructionSet, std::uint32_t &word) const
{
    if (instructionSet == InstructionSet::A32) {
        correct(word, ofA32, ::ofA32);
        return !isUnpredictable(true, word);
    }
    if (word >> 16 == 0) {
        const bool isKestrix = instructionSet == InstructionSet::Kestrix;
        if ((isKestrix && matchesAny(word, undefinedInKestrix)) || matchesAny(word, undefinedHalfwords))
            return false;
        correct(word, ofHalfwords, ::ofHalfwords);
        return isKestrix || (word & 0xF8FF) != 0xC000; // STM of nothing
    }
    correct(word, ofT32, ::ofT32);
    return !isUnpredictable(false, word);
}
