#pragma once

#include "Disassembler/PatternTree.h"

#include <cstdint>

// Sets of instructions that are disassembled together.
enum class PatternGroup : std::uint8_t { Application, Microcontroller, A64, GenericCoprocessor, CustomDatapath };

// What one group has for each instruction set; where it has nothing, no word is decoded.
struct PatternTables {
    explicit PatternTables(PatternGroup group);

    PatternTree t16, t32, kestrix, a32, a64;
};
