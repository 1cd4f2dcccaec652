#include "Bus/CommonRAM.h"
#include "Bus/TransactionGenerator.h"

#include <gtest/gtest.h>

#include <array>

using namespace qx;

TEST(TransactionGeneratorTest, MovesBurstsAndFindsHostMemory)
{
    CommonRAM ram("ram", nullptr, 0x4000);
    Bus port;
    port.connectTo(ram.findPort("qxbus_s"));
    TransactionGenerator generator(port);
    const MemoryAttributes attributes;

    std::array<std::uint32_t, 3> data{1, 2, 3};
    EXPECT_EQ(generator.write(attributes, 0x1ff8, {data.data(), 2, 2}), Tx_Result::Ok);
    const auto direct = generator.requestDMI(true, attributes, 0x1000);
    ASSERT_NE(direct.host, nullptr);
    EXPECT_TRUE(direct.readAndWrite);
    EXPECT_EQ(reinterpret_cast<std::uint32_t *>(direct.host + 0xffc)[0], 2u);
    EXPECT_FALSE(generator.requestDMI(true, attributes, 0x2000).readAndWrite) << "nothing was written there yet";
    EXPECT_EQ(generator.requestDMI(false, attributes, 0x2000).range, (AddressRange{0x2000, 0x2fff}));

    ram.memoryControl.setAccess(0x3000, 0x4000, accessType::ReadWrite, accessMode::Error);
    EXPECT_EQ(generator.requestDMI(true, attributes, 0x3000).host, nullptr);
    std::array<std::uint8_t, 3> responses{};
    EXPECT_EQ(generator.read(attributes, 0x3000, {data.data(), 2, 3, responses.data()}), Tx_Result::SlaveError);
    EXPECT_EQ(responses, (std::array<std::uint8_t, 3>{2, 2, 2}));
}
