#pragma once

#include <cstdint>

class MemoryInterface;

// Computes and checks the codes in the upper bits of pointers by which a program knows its own. The algorithm is
// implementation-defined: a few operations on integers.
class PointerAuthentication {
public:
    enum WhichKey : std::uint32_t { InstructionA, InstructionB, DataA, DataB, Generic };

    // What ID_AA64ISAR1_EL1 tells, one higher there.
    enum Level : std::uint32_t { Basic, Enhanced, SecondVersion, Faulting, FaultingWhenCombined };

    explicit PointerAuthentication(std::uint32_t level)
        : level(level)
    {
    }

    // Halves of the keys
    std::uint64_t keyLow[5] = {}, keyHigh[5] = {};

    // Memory tells which bits the present address space leaves to the codes.
    std::uint64_t sign(std::uint64_t pointer, std::uint64_t modifier, WhichKey key, MemoryInterface &memory) const;
    // A pointer whose code is wrong comes back unusable.
    std::uint64_t authenticate(std::uint64_t pointer, std::uint64_t modifier, WhichKey key,
                               MemoryInterface &memory) const;
    // Whether an exception follows an authentication with this result. Combined instructions use the pointer
    // themselves.
    bool faults(std::uint64_t result, WhichKey key, bool isCombined, MemoryInterface &memory) const;
    std::uint64_t strip(std::uint64_t pointer, bool isData, MemoryInterface &memory) const;
    std::uint64_t genericCode(std::uint64_t value, std::uint64_t modifier) const;

private:
    std::uint64_t code(std::uint64_t value, std::uint64_t modifier, WhichKey key) const;

    const std::uint32_t level;
};
