// Tests the memory-mapped registers of a unit that are described by a table of rows (RegisterFrame), with a unit that has a register of
// each kind.

#include "Bus/RegisterFrame.h"

#include <gtest/gtest.h>

using namespace qx;

namespace {

struct Unit {
    std::uint32_t control = 0x11223344, status = 0xFF00FF, families[3] = {1, 2, 3}, acknowledged = 0;
    std::uint64_t wide = 0x1122334455667788, lastOnes = 0;
    bool isNewer = true;

    std::uint64_t acknowledge(const RegisterAccess &access) { return access.isDebugger ? acknowledged : ++acknowledged; }
    void setOnes(std::uint64_t value) { lastOnes = value; }
};

bool isNewer(const Unit &unit, unsigned) { return unit.isNewer; }
bool isOlder(const Unit &unit, unsigned) { return !unit.isNewer; }
bool isBelow3(const Unit &, unsigned number) { return number < 3; }
bool isSecure(const Unit &, const RegisterAccess &access) { return access.security == 0; }

constexpr FrameRow<Unit> rows[] = {
    {0x00, "CONTROL", get<&Unit::control>, set<&Unit::control>, {.writable = 0xFFFF}},
    {0x04, "STATUS", get<&Unit::status>, set<&Unit::status>, {.merging = Merging::ClearOnes}},
    {0x08, "WIDE", get<&Unit::wide>, set<&Unit::wide>, {.bytes = 8}},
    {0x10, "FAMILY#", get<&Unit::families>, set<&Unit::families>, {.count = 3, .stride = 8}},
    {0x14, "BETWEEN#", constant<7>, nullptr, {.count = 9, .first = 1, .stride = 8, .exists = isBelow3}},
    {0x30, "ONES", nullptr, set<&Unit::setOnes>, {.merging = Merging::Zero}},
    {0x34, "WHOLE", get<&Unit::control>, set<&Unit::control>, {.merging = Merging::Refuse, .isOpen = isSecure}},
    {0x38, "NEWER", constant<2>, nullptr, {.exists = isNewer}},
    {0x38, "OLDER", constant<1>, nullptr, {.exists = isOlder}},
    {0x3C, "ACKNOWLEDGE", get<&Unit::acknowledge>, nullptr},
};

struct Observer : FrameObserver {
    void onAccess(const FrameEvent &event) override
    {
        text += (event.reg ? event.reg->name() : "none") + (event.isWrite ? "<" : ">") + std::to_string(event.value) + "!"
            + std::to_string(static_cast<int>(event.refusal)) + " ";
    }
    std::string text;
};

struct RegisterFrameTest : testing::Test {
    std::uint64_t read(std::uint32_t offset, unsigned bytes, RegisterAccess access = {})
    {
        std::uint64_t value = ~std::uint64_t{0};
        EXPECT_TRUE(frame.read(offset, bytes, value, access));
        return value;
    }

    Unit unit;
    Observer observer;
    RegisterFrame<Unit> frame{unit, rows, &observer};
};

TEST_F(RegisterFrameTest, ReadsOfAnyWidthFindTheirBytes)
{
    const struct {
        std::uint32_t offset;
        unsigned bytes;
        std::uint64_t value;
    } cases[] = {
        {0x00, 4, 0x11223344}, {0x02, 1, 0x22}, {0x08, 8, 0x1122334455667788}, {0x0C, 4, 0x11223344}, {0x0E, 2, 0x1122},
        {0x00, 8, 0x00FF00FF11223344}, {0x10, 8, 0x0000000700000001}, {0x18, 4, 2}, {0x20, 4, 3}, {0x24, 4, 0}, {0x38, 4, 2}, {0x30, 4, 0},
    };
    for (const auto &c : cases)
        EXPECT_EQ(read(c.offset, c.bytes), c.value) << std::hex << c.offset << " with " << c.bytes;
    unit.isNewer = false;
    EXPECT_EQ(read(0x38, 4), 1u);
}

TEST_F(RegisterFrameTest, NarrowWritesMergeAsTheRowSays)
{
    EXPECT_TRUE(frame.write(0x01, 1, 0xAA, {}));
    EXPECT_EQ(unit.control, 0x1122AA44u);
    EXPECT_TRUE(frame.write(0x00, 4, 0, {}));
    EXPECT_EQ(unit.control, 0x11220000u) << "the upper half can't be written";
    EXPECT_TRUE(frame.write(0x06, 1, 0x0F, {}));
    EXPECT_EQ(unit.status, 0xF000FFu) << "ones clear, and only where something was written";
    EXPECT_TRUE(frame.write(0x06, 1, 0x0F, {.isDebugger = true}));
    EXPECT_EQ(unit.status, 0x0F00FFu);
    EXPECT_TRUE(frame.write(0x0C, 4, 0xABCD, {}));
    EXPECT_EQ(unit.wide, 0x0000ABCD55667788u);
    EXPECT_TRUE(frame.write(0x31, 1, 0x80, {}));
    EXPECT_EQ(unit.lastOnes, 0x8000u);
    EXPECT_FALSE(frame.write(0x34, 2, 0, {}));
    EXPECT_EQ(unit.control, 0x11220000u);
    EXPECT_TRUE(frame.write(0x34, 4, 5, {.security = 1}));
    EXPECT_EQ(unit.control, 0x11220000u) << "not for this state";
    EXPECT_EQ(read(0x34, 4, {.security = 1}), 0u);
}

TEST_F(RegisterFrameTest, ObserversSeeWhatSoftwareDoesAndWhyItFails)
{
    read(0x3C, 4);
    EXPECT_EQ(read(0x3C, 4, {.isDebugger = true}), 1u) << "debuggers have no side effects";
    read(0x14, 8);
    read(0x30, 4);
    frame.write(0x1C, 8, 9, {});
    EXPECT_EQ(observer.text, "ACKNOWLEDGE>1!0 BETWEEN1>7!0 FAMILY1>2!0 ONES>0!2 BETWEEN2<9!3 FAMILY2<0!0 ");
}

TEST_F(RegisterFrameTest, ListsWhatTheUnitHas)
{
    std::string names;
    frame.forEachRegister([&](const char *, const FrameRegister &reg) { names += reg.name() + (reg.canWrite ? " " : "- "); });
    EXPECT_EQ(names, "CONTROL STATUS WIDE FAMILY0 FAMILY1 FAMILY2 BETWEEN1- BETWEEN2- ONES WHOLE NEWER- ACKNOWLEDGE- ");
}

}
