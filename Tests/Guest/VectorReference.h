#pragma once

#include "Translator/OvalinInstructions.h"

#include <cstdint>
#include <vector>

// A simple model of the M profile's vector instructions (version 8.1), with which tests compare the core. It calculates one beat after the
// other, with exact integers. Floating-point instructions are missing.
struct VectorReference {
    std::uint32_t general[15] = {};
    std::uint32_t status = 0, predicates = 0; // FPSCR and VPR
    std::uint32_t words[32] = {};             // Q0 to Q7
    std::vector<std::uint8_t> *memory = nullptr;
    std::uint32_t memoryAt = 0;

    static bool knows(const OvalinInstruction &instruction);
    void execute(const OvalinInstruction &instruction, std::uint32_t instructionWord);

private:
    __extension__ typedef __int128 Integer;

    std::uint32_t field(unsigned high, unsigned low) const { return word >> low & ((2u << (high - low)) - 1); }
    std::uint32_t reg(unsigned number) const { return number == 15 ? 0 : general[number]; }
    std::uint32_t &slice(unsigned vector, unsigned ofBeat) { return words[vector * 4 + ofBeat]; }
    static Integer element(std::uint32_t value, unsigned index, unsigned width, bool isUnsigned);
    Integer saturate(Integer value, unsigned width, bool isUnsigned, unsigned maskBit);
    void findMask();
    void write(unsigned vector, std::uint32_t value);
    void advanceBlock();
    std::uint32_t read(std::uint32_t address, unsigned bytes) const;
    void store(std::uint32_t address, unsigned bytes, std::uint32_t value);

    void executeBeat(const OvalinInstruction &instruction);
    bool calculate(OvalinEncoding encoding);
    bool shift(OvalinEncoding encoding);
    bool changeWidth(OvalinEncoding encoding);
    bool reduce(OvalinEncoding encoding);
    bool choose(OvalinEncoding encoding);
    bool move(OvalinEncoding encoding);
    bool access(OvalinEncoding encoding);

    std::uint32_t word = 0;
    unsigned beat = 0;
    std::uint32_t mask = 0; // the bytes of the current beat that the instruction may write
};
