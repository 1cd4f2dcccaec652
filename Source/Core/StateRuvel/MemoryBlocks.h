#pragma once

#include "Core/CoreUnit.h"
#include "Features/MemoryBlockInstruction.h"

#include <cstdint>

class CoreStateRuvel;

// Copies and sets blocks of memory, for instructions that come in sequences of three (FEAT_MOPS).
class MemoryBlocks final : public CoreUnit {
public:
    explicit MemoryBlocks(CoreStateRuvel &core)
        : core(core)
    {
    }

    std::uint32_t areAllowed() const;
    // The first word is a MemoryBlockInstruction, the second the syndrome of an instruction that doesn't fit what came before. They
    // return one of these, or the syndrome of the exception that they need.
    enum Outcome : std::uint32_t { Faulted, Done };
    std::uint32_t copy(std::uint64_t instruction, std::uint32_t syndrome);
    std::uint32_t set(std::uint64_t instruction, std::uint32_t syndrome);

private:
    struct Block {
        std::uint64_t destination, source;
        std::int64_t size;
    };
    struct Finished {
        MemoryBlockInstruction instruction{};
        std::uint64_t address = ~std::uint64_t{0};
    };

    // A walk over a block, as the registers describe it. Transfer moves a piece that lies in one page.
    template <class Transfer>
    std::uint32_t walk(MemoryBlockInstruction instruction, Block &block, std::int64_t amount, Transfer transfer);
    bool copyPiece(MemoryBlockInstruction instruction, std::uint64_t destination, std::uint64_t source, std::uint32_t bytes);
    void trace(std::uint64_t address, std::uint32_t kind, const std::uint8_t *data, std::uint32_t bytes, bool isDone);
    void write(MemoryBlockInstruction instruction, const Block &block);
    void begin(Block &block, bool backwards);
    // The syndrome when a main part or an epilogue doesn't find what the one before has left, else 0.
    std::uint32_t check(MemoryBlockInstruction instruction, const Block &block, bool mismatch, std::uint32_t syndrome) const;

    CoreStateRuvel &core;
    Finished lastCopy, lastSet; // the instructions that came to their end last
};
