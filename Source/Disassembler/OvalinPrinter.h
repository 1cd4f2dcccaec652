#pragma once

#include "Codec/TextSink.h"
#include "Disassembler/Pattern.h"

#include <cstdint>
#include <map>
#include <span>
#include <vector>

struct OvalinInstruction;
enum class OvalinEncoding : std::uint8_t;

// How the instructions of one encoding read: the first row whose conditions hold.
struct OvalinRow {
    OvalinEncoding encoding;
    PatternRow pattern;
};
std::span<const OvalinRow> getOvalinRows();

// Prints the instructions that version 8.1 of the M profile adds. Behind VPT and VPST those of a block have a T or an E, also
// when each address is asked for by itself.
class OvalinPrinter {
public:
    // Names fields and their values in place of operands, if that is wanted.
    explicit OvalinPrinter(bool printsFields = false);

    // False for words that are none of them.
    bool print(std::uint32_t address, std::uint32_t word, bool inItBlock, TextSink &sink);
    // Another instruction lies there: it doesn't count for a block.
    void passOver(std::uint32_t address, std::uint32_t size);

private:
    struct Place {
        std::uint8_t mask; // of the instructions from here on, as VPT has it
        bool isElse, begins; // the second: a block, behind this instruction
    };

    static void printFields(const OvalinInstruction &instruction, std::uint32_t word, TextSink &sink);
    void dropBlock(std::uint32_t address);
    void beginBlock(std::uint32_t address, std::uint8_t mask);

    const bool printsFields;
    std::vector<std::vector<Pattern>> patterns; // by encoding
    std::map<std::uint32_t, Place> places;
};
