#pragma once

#include <cstdint>

// What an instruction that copies or sets a block of memory says (FEAT_MOPS). Three of them make up the work: a prologue,
// a main part and an epilogue. It fits a register of translated code.
struct MemoryBlockInstruction {
    enum Part : std::uint8_t { Prologue, Main, Epilogue };

    // Numbers of registers. A set has its value in the source.
    std::uint8_t destination, size, source;
    Part part;
    bool isExtended; // a copy that may run backwards, for blocks that overlap, or a set of allocation tags too
    bool isCopy;
    // As the instruction has them: unprivileged stores, then unprivileged loads of a copy; the others are hints.
    std::uint16_t options;

    bool writesUnprivileged() const { return options & 1; }
    bool readsUnprivileged() const { return options & 2; }
    bool operator==(const MemoryBlockInstruction &) const = default;

    // As choices of an implementation are told.
    std::int32_t kind() const { return part + 3 * isExtended; }
};
static_assert(sizeof(MemoryBlockInstruction) == 8);
