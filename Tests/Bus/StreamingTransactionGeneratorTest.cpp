// Tests StreamingTransactionGenerator, which hands out a range of guest memory in pieces and tells of each whether it may have changed
// since the last time.

#include "Bus/CommonRAM.h"
#include "Bus/StreamingTransactionGenerator.h"

#include <gtest/gtest.h>

using namespace qx;

namespace {

// Memory whose first six pages begin with their numbers, and a stream over the addresses 0x1800 to 0x47FF.
struct StreamingTransactionGeneratorTest : testing::Test {
    // Both ports lead to the same memory. The device writes through a port of its own, so the
    // stream doesn't see those writes pass and has to learn of them from the memory.
    StreamingTransactionGeneratorTest()
    {
        port.connectTo(ram.findPort("qxbus_s"));
        devicePort.connectTo(ram.findPort("qxbus_s"));
        for (std::uint64_t page = 0; page < 6; ++page)
            write(page << 12, static_cast<std::uint8_t>(page));
        stream.setRange(0x1800, 0x3000);
    }
    // The 0 is the binary logarithm of the size, so this writes one byte.
    void write(std::uint64_t address, std::uint8_t value) { device.write({}, address, {&value, 0}); }

    struct Piece {
        bool isNew;
        std::uint32_t length;
        int first; // the piece's first byte; -1 if nothing was handed out
        bool operator==(const Piece &) const = default;
    };
    // The length goes in as the most that the caller takes and comes back as the piece's length,
    // for instance 0x2000 and 0x1000. The data pointer has no initial value here, so getNext() has
    // to set it even when it hands out nothing.
    Piece next(std::uint32_t length = 0x2000)
    {
        const std::uint8_t *data;
        const bool isNew = stream.getNext(data, length);
        return {isNew, length, data ? *data : -1};
    }

    CommonRAM ram{"ram", nullptr, 0x8000};
    Bus port, devicePort;
    TransactionGenerator device{devicePort};
    StreamingTransactionGenerator stream{port};
};

void PrintTo(const StreamingTransactionGeneratorTest::Piece &piece, std::ostream *out)
{
    *out << (piece.isNew ? "new, " : "known, ") << piece.length << " bytes from " << piece.first;
}

} // namespace

// After the last piece there are no more until the next seek().
TEST_F(StreamingTransactionGeneratorTest, HandsOutTheRangePageByPage)
{
    EXPECT_EQ(next(), (Piece{false, 0, -1})) << "nobody has said where to begin";
    // The first pass finds everything new, the second nothing. Pieces end at page borders although
    // 0x2000 bytes are asked for, and the last has only 0x800 because the range ends before 0x1800
    // + 0x3000 = 0x4800.
    for (const bool isNew : {true, false}) {
        stream.seek(0x2000);
        EXPECT_EQ(next(), (Piece{isNew, 0x1000, 2}));
        EXPECT_EQ(next(), (Piece{isNew, 0x1000, 3}));
        EXPECT_EQ(next(), (Piece{isNew, 0x800, 4}));
        EXPECT_EQ(next(), (Piece{false, 0, -1}));
    }
    stream.seek(0x4800);
    EXPECT_EQ(next(), (Piece{false, 0, -1})) << "behind the range";
    stream.setRange(0x1000, 0);
    stream.seek(0x1000);
    EXPECT_EQ(next(), (Piece{false, 0, -1}));
}

TEST_F(StreamingTransactionGeneratorTest, TellsWhatMayBeNew)
{
    stream.seek(0x2000);
    // These two pieces cover 0x20 of the page's 0x1000 bytes, which isn't enough to make the page
    // known.
    EXPECT_TRUE(next(0x10).isNew);
    EXPECT_TRUE(next(0x10).isNew) << "the rest of a new page is new";
    stream.seek(0x2000);
    EXPECT_TRUE(next().isNew) << "not all of it had been handed out";
    stream.seek(0x2000);
    EXPECT_FALSE(next().isNew);
    write(0x2000, 42);
    stream.seek(0x2000);
    EXPECT_EQ(next(), (Piece{true, 0x1000, 42}));
    // From here on the page is new in each pass, though nobody writes between the two.
    stream.setVolatile(true);
    for (int times = 0; times < 2; ++times) {
        stream.seek(0x2000);
        EXPECT_TRUE(next().isNew);
    }
}

TEST_F(StreamingTransactionGeneratorTest, CopiesWhatCannotBeAccessedDirectly)
{
    const slave_config_t withoutDirectAccess{.trackedMemory = true};
    ram.memoryControl.configure(&withoutDirectAccess);
    for (int times = 0; times < 2; ++times) {
        stream.seek(0x3000);
        EXPECT_EQ(next(), (Piece{true, 0x1000, 3})) << "who knows what was written meanwhile?";
    }
}

TEST_F(StreamingTransactionGeneratorTest, StaysWhereMemoryRefusesToBeRead)
{
    ram.memoryControl.setAccess(0x3000, 0x4000, accessType::ReadWrite, accessMode::Error);
    stream.seek(0x3000);
    EXPECT_EQ(next(), (Piece{false, 0, -1}));
    ram.memoryControl.setAccess(0x3000, 0x4000, accessType::ReadWrite, accessMode::Memory);
    // There is no seek() before this: the refused call left the stream at 0x3000, so the same page
    // comes as soon as it can be read.
    EXPECT_EQ(next(), (Piece{true, 0x1000, 3}));
}
