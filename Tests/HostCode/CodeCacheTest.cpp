// Tests how the memory for translated code is shared among cores, handed out in blocks, and reclaimed.

#include "HostCode/CoreCodeBlockAllocator.h"
#include "HostCode/StreamAllocator.h"

#include <gtest/gtest.h>

#include <set>

namespace {

constexpr std::size_t MiB = 1 << 20;
using Allocator = StreamAllocator;

TEST(CodeCache, IsSharedOutAmongTheCores)
{
    const struct { std::uint64_t parameter; unsigned cores; std::size_t bytes; } cases[] = {
        {256, 1, 256 * MiB}, {256, 3, 256 * MiB}, {256, 4, 128 * MiB}, {256, 16, 32 * MiB}, {256, 100, 32 * MiB},
        {1, 4, MiB}, {2049, 1, 2048 * MiB}, {16384, 16, 2048 * MiB},
    };
    for (const auto &test : cases)
        EXPECT_EQ(CoreCodeBlockAllocator::regionBytes(test.parameter, test.cores), test.bytes) << test.parameter << ", " << test.cores;
}

TEST(CodeCache, AsksForRoomWhenFullAndGoesOn)
{
    Allocator *translations = nullptr;
    unsigned asked = 0;
    BlockAllocator blocks([] { return MiB; }, [&] { ++asked; translations->releaseAll(); });
    Allocator first(&blocks), second(&blocks);
    translations = &first;

    std::set<std::uint8_t *> seen;
    first.newChunk(Allocator::Main);
    while (blocks.freeBlocks())
        EXPECT_TRUE(seen.insert(first.newChunk(Allocator::Main).position).second);
    EXPECT_EQ(asked, 0u);
    EXPECT_TRUE(blocks.contains(second.newChunk(Allocator::Main).position));
    EXPECT_EQ(asked, 1u);
    EXPECT_FALSE(blocks.hasFailed());
}

TEST(CodeCache, FailsOnceWhenNothingComesBack)
{
    unsigned asked = 0;
    BlockAllocator blocks([] { return MiB; }, [&] { ++asked; });
    Allocator owner(&blocks);
    owner.newChunk(Allocator::Main);
    while (blocks.freeBlocks())
        owner.newChunk(Allocator::Main);
    const auto emergency = owner.newChunk(Allocator::Main);
    EXPECT_TRUE(blocks.contains(emergency.position));
    EXPECT_EQ(owner.newChunk(Allocator::OutOfLine).position, emergency.position);
    EXPECT_EQ(asked, 1u);
    // When all is full, all owners get the same emergency block. So the next translation must not go on in it.
    owner.commit(Allocator::Main, emergency.position + 10);
    EXPECT_EQ(owner.currentChunk(Allocator::Main).position, nullptr);
}

TEST(CodeCache, StreamsGoOnWhereTheyStoppedAndGiveBackWhatTheyOwn)
{
    BlockAllocator blocks([] { return MiB; }, [] {});
    {
        Allocator owner(&blocks);
        EXPECT_EQ(owner.currentChunk(Allocator::Main).position, nullptr);
        const auto chunk = owner.newChunk(Allocator::Main);
        owner.commit(Allocator::Main, chunk.position + 100);
        EXPECT_EQ(owner.currentChunk(Allocator::Main).position, chunk.position + 100);
        EXPECT_EQ(owner.currentChunk(Allocator::Main).end, chunk.end);
        owner.newChunk(Allocator::Main);
        owner.newChunk(Allocator::OutOfLine);
        EXPECT_EQ(owner.oldestBlock(Allocator::Main), chunk.position);
        EXPECT_EQ(blocks.freeBlocks(), blocks.capacity() - 1 - 3);
    }
    EXPECT_EQ(blocks.freeBlocks(), blocks.capacity() - 1);
}

} // namespace
