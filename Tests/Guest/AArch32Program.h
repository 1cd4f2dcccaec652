#pragma once

#include "Guest/LeveledProgram.h"

#include <initializer_list>

// An AArch32 program at EL0, under an AArch64 kernel. The first system call ends it, with R0 as the exit code.
struct AArch32Program : LeveledProgram {
    enum Set { A32, T32 };
    static constexpr std::uint32_t userMode = 0x10, t32State = 0x20;

    static constexpr SysRegEncoding cpacr{3, 0, 1, 0, 2};
    static constexpr std::uint64_t floatingPoint = 3 << 20;

    explicit AArch32Program(Set set = A32, std::uint64_t access = floatingPoint)
        : instructionSet(set)
    {
        this->set(cpacr, access);
        this->set(elrEL1, codeEL0);
        this->set(spsrEL1, userMode | (set == T32 ? t32State : 0));
        eret();
        at(vectorsEL1 + 0x600); // the vector for exceptions from a lower level in AArch32
        addConstant(5, 0, 0);
        exit(5);
        at(codeEL0);
    }
    void halfwords(std::initializer_list<std::uint16_t> units)
    {
        for (const std::uint16_t unit : units)
            halfword(unit);
    }
    // BL, which keeps the instruction set
    void callT32(std::uint64_t target)
    {
        const auto offset = static_cast<std::uint32_t>(target - here() - 4);
        const std::uint32_t sign = offset >> 31;
        halfwords({static_cast<std::uint16_t>(0xF000 | sign << 10 | (offset >> 12 & 0x3FF)),
            static_cast<std::uint16_t>(0xD000 | !((offset >> 23 & 1) ^ sign) << 13 | !((offset >> 22 & 1) ^ sign) << 11 | (offset >> 1 & 0x7FF))});
    }
    void call() { instructionSet == T32 ? halfword(0xDF00) : word(0xEF000000); }

    // Ends the program and returns R0.
    unsigned result()
    {
        call();
        const auto result = run();
        if (result.end != host::Machine::Result::Exited)
            throw std::runtime_error("the program failed: " + result.message);
        return result.exitCode & 0xFF;
    }

private:
    const Set instructionSet;
};
