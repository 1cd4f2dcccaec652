#pragma once

#include "HostCode/BlockAllocator.h"

#include <array>
#include <cstdint>
#include <vector>

// Owner of generated code: main code in one stream of blocks, out-of-line code in another. Each translation goes on
// where the last one into the same owner stopped.
class StreamAllocator {
public:
    enum Stream { Main, OutOfLine };
    // Where to write next, and the end of that block; both null when the stream has no block.
    struct Room {
        std::uint8_t *position = nullptr;
        std::uint8_t *end = nullptr;
    };

    explicit StreamAllocator(BlockAllocator *blocks = nullptr)
        : blocks(blocks)
    {
    }
    // Gives all blocks back.
    virtual ~StreamAllocator();
    StreamAllocator(const StreamAllocator &) = delete;
    StreamAllocator &operator=(const StreamAllocator &) = delete;

    // Only while it owns no code.
    void setBlockAllocator(BlockAllocator *allocator) { blocks = allocator; }
    BlockAllocator *getBlockAllocator() const { return blocks; }

    // Asked when a translation starts to write.
    Room currentChunk(Stream stream) const
    {
        const Chunks &chunks = streams[stream];
        if (!chunks.position)
            return {};
        return {chunks.position, chunks.blocks.back() + BlockAllocator::blockSize};
    }
    Room newChunk(Stream stream);
    // The code written so far ends here.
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
