#pragma once

#include <cstdint>

enum class InstructionSet : std::uint32_t {
    A32,
    T32,
    Pomeru,
    Kestrix,
    A64,
    MProfile,
};

// What an instruction reads as the PC: its own address in A64, 8 bytes more in A32, and 4 bytes more in T32.
constexpr std::uint64_t readPc(InstructionSet instructionSet, std::uint64_t address)
{
    if (instructionSet == InstructionSet::A64)
        return address;
    return static_cast<std::uint32_t>(address) + (instructionSet == InstructionSet::A32 ? 8u : 4u);
}

// One fetched instruction on its way through decoder and code generator.
struct DecodedInst {
    static constexpr std::uint8_t always = 14;

    InstructionSet instructionSet = InstructionSet::A64;
    std::uint64_t address = 0;
    std::uint8_t itState = 0;
    std::uint8_t size = 0;                         // bytes
    bool firstPartNonSecure = false;               // a 32-bit T32 instruction can lie on two pages
    bool isGuarded = false;                        // fetched by itself, from a page in which indirect branches may only lead to marked targets
    std::uint64_t opcode = 0;                      // as fetched
    std::uint8_t condition = always;
    std::uint64_t ticks = 0;                       // cost of executing it

    // The opcode as manuals write it: the first halfword of a 32-bit T32 instruction is the upper one.
    std::uint32_t architecturalOpcode() const
    {
        const auto word = static_cast<std::uint32_t>(opcode);
        const bool halfwords = instructionSet == InstructionSet::T32 || instructionSet == InstructionSet::Kestrix;
        return halfwords && size == 4 ? word >> 16 | word << 16 : word;
    }
};

// What the decode driver needs to know about a decoded instruction.
struct DecodeResult {
    enum Class : std::uint32_t {
        Other = 0, // UNDEFINED ones, too
        Integer = 1,
        FloatingPoint = 2,
        ConditionalBranch = 3,
        Branch = 4,
        MemoryBarrier = 7,
        LoadExclusive = 8,
        StoreExclusive = 9,
    };

    bool continueBlock = false; // code after the instruction can be reached from it
    Class instructionClass = Other;
    std::uint32_t nextItState = 0;
};
