#pragma once

#include "Codec/TextSink.h"
#include "Disassembler/Pattern.h"

#include <cstdint>
#include <map>
#include <span>
#include <vector>

struct OvalinInstruction;
enum class OvalinEncoding : std::uint8_t;

// The text of one encoding's instructions. The first row whose conditions hold is used.
struct OvalinRow {
    OvalinEncoding encoding;
    PatternRow pattern;
};
std::span<const OvalinRow> getOvalinRows();

// Disassembles the instructions that version 8.1 of the M profile adds. It remembers where VPT and VPST have begun blocks, so that the
// instructions there get their T or E, even if they are asked for one by one.
class OvalinPrinter {
public:
    // printsFields: prints the names and values of fields in place of operands (MProfileFeatures::AsFields).
    explicit OvalinPrinter(bool printsFields = false);

    // False if the word is none of these instructions. Those that are UNPREDICTABLE, some only in an IT block, are marked with "; ?".
    bool print(std::uint32_t address, std::uint32_t word, bool inItBlock, TextSink &sink);
    // To be called for all other instructions. They don't count in a VPT block, which goes on after them.
    void passOver(std::uint32_t address, std::uint32_t size);

private:
    struct Place {
        std::uint8_t mask; // T or E of the instructions from here on, in the format of VPT; at a VPT or VPST, of its block
        bool isElse, begins; // begins: this is a VPT or VPST, whose block follows
    };

    static void printFields(const OvalinInstruction &instruction, std::uint32_t word, TextSink &sink);
    void dropBlock(std::uint32_t address);
    void beginBlock(std::uint32_t address, std::uint8_t mask);

    const bool printsFields;
    std::vector<std::vector<Pattern>> patterns; // by encoding
    std::map<std::uint32_t, Place> places;
};
