#include "HostCode/StreamAllocator.h"

StreamAllocator::~StreamAllocator()
{
    releaseAll();
}

StreamAllocator::Room StreamAllocator::newChunk(Stream stream)
{
    std::uint8_t *block = blocks->allocate();
    if (!blocks->hasFailed()) {
        streams[stream].blocks.push_back(block);
        streams[stream].position = block;
    }
    return {block, block + BlockAllocator::blockSize};
}

void StreamAllocator::commit(Stream stream, std::uint8_t *end)
{
    // Code in the emergency block doesn't belong to the stream: the next translation starts a new block.
    Chunks &chunks = streams[stream];
    const bool owned = !chunks.blocks.empty() && end >= chunks.blocks.back()
        && end <= chunks.blocks.back() + BlockAllocator::blockSize;
    chunks.position = owned ? end : nullptr;
}

void StreamAllocator::releaseStream(Stream stream)
{
    Chunks &chunks = streams[stream];
    for (std::uint8_t *block : chunks.blocks)
        blocks->release(block);
    chunks.blocks.clear();
    chunks.position = nullptr;
}

void StreamAllocator::releaseAll()
{
    releaseStream(Main);
    releaseStream(OutOfLine);
}

std::uint8_t *StreamAllocator::oldestBlock(Stream stream) const
{
    const Chunks &chunks = streams[stream];
    return chunks.blocks.empty() ? nullptr : chunks.blocks.front();
}
