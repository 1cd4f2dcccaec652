#include "VGIC/GIC.h"

#include <gtest/gtest.h>

namespace {

constexpr unsigned control = 0, mask = 4, acknowledge = 0x0C, binaryPoint = 8, end = 0x10, running = 0x14;
constexpr unsigned group = 0x80, enable = 0x100, pend = 0x200, active = 0x300, priorities = 0x400, targets = 0x800, configuration = 0xC00;
constexpr unsigned none = 1023;

// Two cores, and software that has switched everything on.
struct GICTest : testing::Test {
    GICTest()
    {
        for (unsigned core : {0, 1}) {
            gic.writeInterface(mask, 0xF8, core, false);
            gic.writeInterface(control, 3, core, false);
        }
        gic.writeDistributor(control, 3, 0, false);
    }

    void prepare(unsigned id, std::uint8_t priority, std::uint8_t cores = 1)
    {
        gic.writeDistributor(priorities + id, priority, 0, false);
        gic.writeDistributor(targets + id, cores, 0, false);
        gic.writeDistributor(enable + id / 8, 1 << id % 8, 0, false);
    }
    unsigned take(unsigned core = 0, bool nonSecure = false) { return gic.readInterface(acknowledge, core, nonSecure, false); }

    bool irq[2] = {}, fiq[2] = {};
    GIC gic{2, 96, true, [this](unsigned core, bool newIrq, bool newFiq) {
        irq[core] = newIrq;
        fiq[core] = newFiq;
    }};
};

}

TEST_F(GICTest, LevelsLastAsLongAsTheLineAndEdgesUntilTheyAreTaken)
{
    for (const bool isEdge : {false, true}) {
        gic.reset();
        gic.writeInterface(mask, 0xF8, 0, false);
        gic.writeInterface(control, 3, 0, false);
        gic.writeDistributor(control, 3, 0, false);
        prepare(40, 0x80);
        gic.writeDistributor(configuration + 10, isEdge ? 2 : 0, 0, false);
        gic.setSharedInput(40, true);
        EXPECT_TRUE(irq[0]);
        EXPECT_FALSE(irq[1]) << "not for this core";
        EXPECT_EQ(take(), 40u);
        EXPECT_FALSE(irq[0]) << "active";
        gic.writeInterface(end, 40, 0, false);
        EXPECT_EQ(irq[0], !isEdge);
        gic.setSharedInput(40, false);
        EXPECT_FALSE(irq[0]);
    }
}

TEST_F(GICTest, OnlyHigherPrioritiesInterrupt)
{
    prepare(40, 0x80);
    prepare(41, 0x80);
    prepare(42, 0x40);
    gic.setSharedInput(40, true);
    EXPECT_EQ(take(), 40u);
    gic.setSharedInput(41, true);
    EXPECT_FALSE(irq[0]);
    EXPECT_EQ(take(), none);
    gic.setSharedInput(42, true);
    EXPECT_TRUE(irq[0]);
    EXPECT_EQ(take(), 42u);
    EXPECT_EQ(gic.readInterface(running, 0, false, false), 0x40u);
    gic.setSharedInput(42, false);
    gic.writeInterface(end, 42, 0, false);
    EXPECT_EQ(gic.readInterface(running, 0, false, false), 0x80u);
}

TEST_F(GICTest, NonSecureSoftwareHasItsOwnInterrupts)
{
    prepare(40, 0x20);
    prepare(41, 0xC0);
    gic.writeDistributor(group + 5, 2, 0, false); // 41
    EXPECT_EQ(gic.readDistributor(priorities + 40, 0, true), 0);
    EXPECT_EQ(gic.readDistributor(priorities + 41, 0, true), 0x80) << "the lower half looks like all of them";
    gic.writeDistributor(pend + 5, 3, 0, true);
    EXPECT_EQ(gic.readDistributor(pend + 5, 0, false), 2) << "the other one can't be changed";
    EXPECT_EQ(take(), 1022u) << "it is for Non-secure software";
    EXPECT_EQ(take(0, true), 41u);
}

TEST_F(GICTest, SoftwareInterruptsNameTheirSender)
{
    constexpr std::uint32_t allOthers = 1 << 24;
    gic.sendSoftwareInterrupt(allOthers | 7, 1, false);
    EXPECT_TRUE(irq[0]);
    EXPECT_FALSE(irq[1]);
    EXPECT_EQ(take(), 7u | 1 << 10);
}

TEST_F(GICTest, NonSecureSoftwareLeavesSecureOnesAlone)
{
    constexpr unsigned setSenders = 0xF20, clearSenders = 0xF10;
    gic.writeDistributor(setSenders + 7, 1, 0, true);
    EXPECT_EQ(gic.readDistributor(setSenders + 7, 0, false), 0);
    gic.writeDistributor(setSenders + 7, 1, 0, false);
    gic.writeDistributor(clearSenders + 7, 1, 0, true);
    EXPECT_EQ(take(), 7u);
    gic.deactivate(7, 0, true); // a guest's end
    EXPECT_EQ(gic.readDistributor(active, 0, false), 1 << 7);
}

TEST_F(GICTest, BinaryPointsOnlyCountAgainstActiveInterrupts)
{
    gic.writeInterface(binaryPoint, 7, 0, false);
    prepare(40, 0x80);
    prepare(41, 0x40);
    gic.setSharedInput(40, true);
    EXPECT_EQ(take(), 40u);
    gic.setSharedInput(41, true);
    EXPECT_FALSE(irq[0]) << "never nested";
}

TEST_F(GICTest, DeactivationIsForSoftwareThatSplitsTheEnd)
{
    constexpr std::uint32_t splits = 1 << 9;
    prepare(40, 0x80);
    for (const std::uint32_t mode : {0u, splits}) {
        gic.writeInterface(control, 3 | mode, 0, false);
        gic.setSharedInput(40, true);
        EXPECT_EQ(take(), 40u);
        gic.setSharedInput(40, false);
        gic.writeInterface(GIC::deactivateOffset, 40, 0, false);
        EXPECT_EQ(gic.readDistributor(active + 5, 0, false), mode ? 0 : 1);
        gic.writeInterface(end, 40, 0, false);
        EXPECT_EQ(gic.readDistributor(active + 5, 0, false), 0);
    }
}

TEST_F(GICTest, NonSecureSoftwareSeesItsHalfOfTheActivePriorities)
{
    constexpr unsigned levels = 0xD0, nonSecureLevels = 0xE0;
    gic.writeDistributor(group + 5, 1, 0, false);
    prepare(40, 0xA0);
    gic.setSharedInput(40, true);
    EXPECT_EQ(take(0, true), 40u);
    EXPECT_EQ(gic.readInterface(nonSecureLevels, 0, false, false), 1u << 20);
    EXPECT_EQ(gic.readInterface(levels, 0, true, false), 0x10u);
    gic.writeInterface(levels, 0x20, 0, true);
    EXPECT_EQ(gic.readInterface(running, 0, false, false), 0xA8u);
}

// By GICC_CTLR: which of the core's own lines pass. Others become private interrupts.
TEST_F(GICTest, LinesPassUntilTheInterfaceNeedsTheOutput)
{
    constexpr std::uint32_t enable0 = 1, enable1 = 2, group0IsFiq = 8, noIrqBypass1 = 1 << 8, noFiqBypass = 1 << 5 | 1 << 7;
    const struct {
        std::uint32_t control;
        bool irq, fiq;
    } cases[] = {
        {0, true, true}, {enable0, false, true}, {enable0 | group0IsFiq, true, false}, {enable1, false, true},
        {noIrqBypass1, false, true}, {noIrqBypass1 | group0IsFiq, true, true}, {noFiqBypass, true, false},
    };
    prepare(GIC::LegacyIrq, 0x80);
    for (const auto &[value, passesIrq, passesFiq] : cases) {
        gic.writeInterface(control, value, 0, false);
        gic.setBypassIrq(0, true);
        gic.setBypassFiq(0, true);
        EXPECT_EQ(fiq[0], passesFiq) << value;
        EXPECT_EQ(irq[0], passesIrq || value & enable0) << value;
        EXPECT_EQ(gic.readDistributor(pend + 3, 0, false) >> 7, !passesIrq) << value;
        gic.setBypassIrq(0, false);
        gic.setBypassFiq(0, false);
    }
}
