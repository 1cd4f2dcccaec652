// Tests TransactionGenerator, by which components make bus accesses of their own, such as table walks.

#include "Bus/CommonRAM.h"
#include "Bus/TransactionGenerator.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

using namespace qx;

TEST(TransactionGeneratorTest, MovesBurstsAndFindsHostMemory)
{
    CommonRAM ram("ram", nullptr, 0x4000);
    Bus port;
    port.connectTo(ram.findPort("qxbus_s"));
    TransactionGenerator generator(port);
    const MemoryAttributes attributes;

    std::array<std::uint32_t, 3> data{1, 2, 3};
    // Two words of 4 bytes each go to 0x1ff8 and 0x1ffc, so the second, with the value 2, is the
    // last in its page. Offset 0xffc from the page's host address has to show it.
    EXPECT_EQ(generator.write(attributes, 0x1ff8, {data.data(), 2, 2}), Tx_Result::Ok);
    const auto direct = generator.requestDMI(true, attributes, 0x1000);
    ASSERT_NE(direct.host, nullptr);
    EXPECT_TRUE(direct.readAndWrite);
    EXPECT_EQ(reinterpret_cast<std::uint32_t *>(direct.host + 0xffc)[0], 2u);
    EXPECT_FALSE(generator.requestDMI(true, attributes, 0x2000).readAndWrite) << "nothing was written there yet";
    // A grant covers one page here, and the upper end of its range still belongs to it.
    EXPECT_EQ(generator.requestDMI(false, attributes, 0x2000).range, (AddressRange{0x2000, 0x2fff}));

    ram.memoryControl.setAccess(0x3000, 0x4000, accessType::ReadWrite, accessMode::Error);
    EXPECT_EQ(generator.requestDMI(true, attributes, 0x3000).host, nullptr);
    std::array<std::uint8_t, 3> responses{};
    EXPECT_EQ(generator.read(attributes, 0x3000, {data.data(), 2, 3, responses.data()}), Tx_Result::SlaveError);
    // Each of the three words gets a response of its own, here 2 for the error.
    EXPECT_EQ(responses, (std::array<std::uint8_t, 3>{2, 2, 2}));
}

TEST(TransactionGeneratorTest, GoesOnInTheNextPage)
{
    CommonRAM ram("ram", nullptr, 0x5000);
    Bus port;
    port.connectTo(ram.findPort("qxbus_s"));
    TransactionGenerator generator(port);
    ram.memoryControl.setAccess(0x4000, 0x5000, accessType::ReadWrite, accessMode::Error);
    const auto wordAt = [&](std::uint64_t address) {
        std::uint32_t word = 0;
        generator.read({}, address, {&word, 2});
        return word;
    };

    // 0x1004 / 4 + 1 makes 1026 words: one at 0xffc, 1024 in the page at 0x1000, and the last at
    // 0x2000, which alone has another value so that its place can be checked.
    std::vector<std::uint32_t> data(0x1004 / 4 + 1, 0x01010101); // a whole page, and a word before and after it
    data.back() = 0x02020202;
    EXPECT_EQ(generator.write({}, 0xffc, {data.data(), 2, static_cast<std::uint32_t>(data.size())}), Tx_Result::Ok);
    EXPECT_EQ(wordAt(0x2000), 0x02020202u);
    // The last word must not end up at the start of the page where the burst began.
    EXPECT_NE(wordAt(0), 0x02020202u);
    std::uint32_t unaligned = 0;
    EXPECT_EQ(generator.read({}, 0x1ffe, {&unaligned, 2}), Tx_Result::Ok);
    // Two bytes come from the end of one page and two from the start of the next: 01 01 at 0x1ffe
    // and 02 02 at 0x2000, with the lowest address in the lowest bits.
    EXPECT_EQ(unaligned, 0x02020101u);

    std::array<std::uint8_t, 4> responses{};
    // The words at 0x3ff8 and 0x3ffc succeed and get 1, those at 0x4000 and 0x4004 are refused and
    // get 2. The refused part makes the result of the whole burst an error.
    EXPECT_EQ(generator.write({}, 0x3ff8, {data.data(), 2, 4, responses.data()}), Tx_Result::SlaveError);
    EXPECT_EQ(responses, (std::array<std::uint8_t, 4>{1, 1, 2, 2}));
}

// A device that asked to read also writes directly, until somebody wants to hear of writes, such as a core that runs code there.
TEST(TransactionGeneratorTest, HearsWhenDirectWritesHaveToEnd)
{
    struct Device : BusMasterObserver {
        void invalidate(const AddressRange &range) override { isTold |= range.contains(0x1000); }
        void routeChanged(bool, bool, bool) override {}
        bool isTold = false;
    } device;
    CommonRAM ram("ram", nullptr, 0x2000);
    Bus port, portOfOther;
    port.connectTo(ram.findPort("qxbus_s"));
    portOfOther.connectTo(ram.findPort("qxbus_s"));
    TransactionGenerator generator(port), other(portOfOther);
    generator.setObserver(&device);
    std::uint8_t byte = 1;
    // The page has to be written first, since a page without writes isn't granted for direct
    // writing.
    other.write({}, 0x1000, {&byte, 0});
    EXPECT_TRUE(generator.requestDMI(true, {}, 0x1000).readAndWrite);
    EXPECT_FALSE(device.isTold);
    // The last argument asks to hear of writes. That takes direct writing from the first
    // generator: its observer is told, and a new request no longer gets it.
    other.requestDMI(true, {}, 0x1000, true);
    EXPECT_TRUE(device.isTold);
    EXPECT_FALSE(generator.requestDMI(true, {}, 0x1000).readAndWrite);
}
