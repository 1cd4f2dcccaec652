#pragma once

#include "HostCode/BlockAllocator.h"

#include <array>
#include <cstdint>
#include <vector>

// Owns generated code: main code in one stream of blocks, rarely executed code in another. Each translation is written after the
// last one of the same owner.
class StreamAllocator {
public:
    enum Stream { Main, OutOfLine };
    // Where to write next, and the end of that block. Both are null if the stream has no block.
    struct Room {
        std::uint8_t *position = nullptr;
        std::uint8_t *end = nullptr;
    };

    explicit StreamAllocator(BlockAllocator *blocks = nullptr)
        : blocks(blocks)
    {
    }
    // Releases all blocks.
    virtual ~StreamAllocator();
    StreamAllocator(const StreamAllocator &) = delete;
    StreamAllocator &operator=(const StreamAllocator &) = delete;

    // Only allowed while this owns no code.
    void setBlockAllocator(BlockAllocator *allocator) { blocks = allocator; }
    BlockAllocator *getBlockAllocator() const { return blocks; }

    // The place where a new translation begins.
    Room currentChunk(Stream stream) const
    {
        const Chunks &chunks = streams[stream];
        if (!chunks.position)
            return {};
        return {chunks.position, chunks.blocks.back() + BlockAllocator::blockSize};
    }
    Room newChunk(Stream stream);
    // To be called at the end of a translation: "end" is the end of its code.
    void commit(Stream stream, std::uint8_t *end);

    void releaseStream(Stream stream);
    void releaseAll();
    // Null when the stream is empty.
    std::uint8_t *oldestBlock(Stream stream) const;

private:
    struct Chunks {
        std::vector<std::uint8_t *> blocks;
        std::uint8_t *position = nullptr;
    };

    BlockAllocator *blocks;
    std::array<Chunks, 2> streams;
};
