// Tests the unit that cores of a cluster share on their way to memory.

#include "Bus/CommonRAM.h"
#include "Bus/TestMaster.h"
#include "Cache/Turn.h"
#include "Framework/ParameterMap.h"
#include "Models/Shared/PYXModule.h"
#include "Registry/CompleteModel.h"

#include <gtest/gtest.h>

// Joins a memory to the master side of a unit built for two cores, writes a word through the
// core-side port 0 and reads it back through port 3. The write allows DMI and must get a pointer
// to host memory.
TEST(PYXModule, PassesEveryCoreOnToMemory)
{
    cache::Turn turn{nullptr};
    dxm::PYXModule unit("pyx", nullptr, turn, 2, modelParameters());
    qx::CommonRAM ram("ram", nullptr, 0x2000);
    kq::connectPorts(unit.findPort("qxbus_m"), ram.findPort("qxbus_s"));
    qx::TestMaster data(unit.findPort("qxbus_l3_s", 0)), instructions(unit.findPort("qxbus_l3_s", 3));

    data.record.allowDMI = true;
    data.write32(0x1000, 0x12345678);
    EXPECT_NE(data.record.writeHost, nullptr);
    EXPECT_EQ(instructions.read32(0x1000), 0x12345678u);
}
