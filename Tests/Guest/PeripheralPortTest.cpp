// Tests the peripheral port of clusters: accesses to a range of addresses go to a bus of their own. The platform or software chooses the
// range.

#include "Bus/CommonRAM.h"
#include "Bus/TestMaster.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

// At a reset, older clusters ask the platform for the range.
TEST(PeripheralPort, LiesWhereThePlatformAnswers)
{
    constexpr std::uint64_t start = 0x20000000, end = 0x20100000;
    host::Machine machine("QOR_Pravo-Furno", {{"has_peripheral_port", "1"}});
    qx::CommonRAM peripherals{"peripherals", machine.getModel().getSimulationContext(), end};
    peripherals.memoryControl.setFillPattern(7, 7);
    kq::connectPorts(machine.getModel().findPort("qxbus_periph_m"), peripherals.findPort("qxbus_s"));
    kq::ValueStatePort64 first, last;
    first.getValue.addBehaviour<[](kq::ValueStatePort64 *) { return start; }>(&first);
    last.getValue.addBehaviour<[](kq::ValueStatePort64 *) { return end; }>(&last);
    kq::connectPorts(first, machine.getModel().findPort("ASTARTMP"));
    kq::connectPorts(last, machine.getModel().findPort("AENDMP"));
    kq::Signal reset;
    kq::connectPorts(reset, machine.getModel().findPort("sporeset"));
    reset.drive(true);
    reset.drive(false);
    GuestProgram program;
    program.mov(9, end - 8);
    program.load(5, 9);
    program.exit(5);
    program.loadInto(machine);
    EXPECT_EQ(machine.run(1000).exitCode & 0xFF, 7);
}

TEST(PeripheralPort, LiesWhereSoftwareAndInputsSay)
{
    constexpr SysRegEncoding start{3, 0, 15, 9, 0}, end{3, 0, 15, 9, 1}; // IMP_CLUSTERPPSTART_EL1 and IMP_CLUSTERPPEND_EL1
    constexpr std::uint64_t mebibyte = 1 << 20, gibibyte = 1 << 30;
    GuestProgram program;
    program.set(start, 3 * mebibyte);
    program.set(end, 4 * mebibyte);
    program.mov(9, 3 * mebibyte);
    program.load(5, 9);
    program.mov(9, 4 * mebibyte);
    program.load(6, 9);
    program.subtract(5, 5, 6);
    program.exit(5);
    host::Machine machine("QOR_Pravo-Jarlo", {{"has_peripheral_port", "1"}});
    qx::CommonRAM peripherals{"peripherals", machine.getModel().getSimulationContext(), 4 * gibibyte};
    kq::connectPorts(machine.getModel().findPort("qxbus_periph_m"), peripherals.findPort("qxbus_s"));
    peripherals.memoryControl.setFillPattern(7, 7);
    program.loadInto(machine);
    EXPECT_EQ(machine.run(1000).exitCode, 7);

    // Changes of these inputs take effect at the next reset.
    kq::ValuePort64 from, to;
    kq::Signal reset, inversion;
    kq::connectPorts(from, machine.getModel().findPort("ASTART1MP"));
    kq::connectPorts(to, machine.getModel().findPort("AEND1MP"));
    kq::connectPorts(inversion, machine.getModel().findPort("defaultMP"));
    kq::connectPorts(reset, machine.getModel().findPort("sporeset"));
    qx::TestMaster master(machine.getModel().findPort("acp_s"));
    master.attributes.attributes = qx::MemoryAttributes::OuterMask; // Normal memory, which may lie there, too
    // Other addresses have no memory here, so that the access fails.
    const auto isPeripheral = [&](std::uint64_t address) {
        std::uint32_t value = 0;
        return master.access<qx::AccessRead>(address, &value, 2) == qx::Tx_Result::Ok;
    };
    from.setValue(2 * gibibyte);
    to.setValue(3 * gibibyte);
    EXPECT_FALSE(isPeripheral(2 * gibibyte));
    for (const bool isInverted : {false, true}) {
        inversion.drive(isInverted);
        reset.drive(true);
        reset.drive(false);
        EXPECT_EQ(isPeripheral(2 * gibibyte), !isInverted);
        EXPECT_EQ(isPeripheral(3 * gibibyte), isInverted);
    }
}
