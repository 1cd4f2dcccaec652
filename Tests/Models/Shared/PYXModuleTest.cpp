#include "Bus/CommonRAM.h"
#include "Bus/TestMaster.h"
#include "Cache/Turn.h"
#include "Framework/ParameterMap.h"
#include "Models/Shared/PYXBase.h"
#include "Registry/CompleteModel.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

cache::Turn turn{nullptr};

TEST(PYXModule, KeepsTheClusterRegisters)
{
    const auto unit = dxm::createPYXModule("pyx", nullptr, turn, 4, modelParameters({{"cluster_revision_number", "2"}, {"cluster_patch_level", "4"}}));
    dxm::PYXRegAccessChannel channel;
    kq::connectPorts(channel, unit->findPort("cluster_sys_reg_access_channel"));

    EXPECT_EQ(channel.readClusterRegister(0, 0), 0x24u);
    channel.writeClusterRegister(1, 3, 2);
    EXPECT_EQ(channel.readClusterRegister(0x101, 2), 3u);
    EXPECT_EQ(channel.readClusterRegister(1, 1), 0u);
    channel.writeClusterRegister(2, 0x3F, 0);
    EXPECT_EQ(channel.readClusterRegister(2, 0), 0x37u);
    unit->simulationReset();
    EXPECT_EQ(channel.readClusterRegister(1, 2), 0u);
    EXPECT_EQ(channel.readClusterRegister(2, 0), 0xF7u);
}

TEST(PYXModule, PassesEveryCoreOnToMemory)
{
    const auto unit = dxm::createPYXModule("pyx", nullptr, turn, 2, modelParameters());
    qx::CommonRAM ram("ram", nullptr, 0x2000);
    kq::connectPorts(unit->findPort("qxbus_m"), ram.findPort("qxbus_s"));
    qx::TestMaster data(unit->findPort("qxbus_l3_s", 0)), instructions(unit->findPort("qxbus_l3_s", 3));

    data.record.allowDMI = true;
    data.write32(0x1000, 0x12345678);
    EXPECT_NE(data.record.writeHost, nullptr);
    EXPECT_EQ(instructions.read32(0x1000), 0x12345678u);
}

TEST(PYXModule, RefusesAKindThatDoesNotExist)
{
    EXPECT_THROW(dxm::createPYXModule("pyx", nullptr, turn, 1, {{"dxm_kind", "C"}}), std::runtime_error);
}

}
