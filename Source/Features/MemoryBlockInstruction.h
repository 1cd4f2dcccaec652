#pragma once

#include <cstdint>

// An instruction that copies or sets a block of memory (FEAT_MOPS). The work is shared by three of them: a prologue, a main part and an
// epilogue. The structure fits into a host register, so that translated code can pass it.
struct MemoryBlockInstruction {
    enum Part : std::uint8_t { Prologue, Main, Epilogue };

    // Register numbers. The source of a set is the value to write.
    std::uint8_t destination, size, source;
    Part part;
    bool isExtended; // a copy that may run backwards, since blocks can overlap, or a set that also writes allocation tags
    bool isCopy;
    // The field of the instruction. Bit 0: stores are unprivileged; bit 1: loads of a copy are; the others are hints.
    std::uint16_t options;

    bool writesUnprivileged() const { return options & 1; }
    bool readsUnprivileged() const { return options & 2; }

    // The number that UnpredictablePolicy gets as "option".
    std::int32_t kind() const { return part + 3 * isExtended; }
};
static_assert(sizeof(MemoryBlockInstruction) == 8);
