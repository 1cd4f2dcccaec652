#include "Bus/FastInterfaceImpl.h"
#include "Bus/MappedBusMasterTest.h"

using namespace qx;

namespace {

TEST_F(MappedBusMasterTest, AlignmentFaultsFollowTheCoresState)
{
    using Mode = FastInterfaceTablePair::AlignmentMode;
    const struct {
        const char *rule;
        bool isPlain;
        Mode mode;
        bool isMProfile, checksAlignment, ignoreAlignment;
        std::uint64_t address;
        bool faults;
    } cases[] = {
        {"plain accesses may be unaligned", true, Mode::Fault, false, false, false, 0x1005, false},
        {"unless the core checks them", true, Mode::Fault, false, true, false, 0x1005, true},
        {"but not aligned ones", true, Mode::Fault, false, true, false, 0x1008, false},
        {"others fault", false, Mode::Fault, false, false, false, 0x1001, true},
        {"where the core doesn't allow them", false, Mode::Allow, false, false, false, 0x1001, false},
        {"which checking overrides", false, Mode::Allow, false, true, false, 0x1001, true},
        {"but not on M-profile cores", false, Mode::Allow, true, true, false, 0x1001, false},
        {"within 16 bytes", false, Mode::AllowWithin16, false, false, false, 0x1008 - 1, false},
        {"across 16 bytes", false, Mode::AllowWithin16, false, false, false, 0x1009, true},
        {"ignored alignment", false, Mode::Fault, false, true, true, 0x1009, false},
    };
    for (const auto &c : cases) {
        const FastInterfaceTablePair table(master, c.isPlain, c.mode, c.isMProfile);
        auto &interface = table.get(false, c.checksAlignment, c.ignoreAlignment);
        std::uint64_t value = 0;
        for (const bool isRead : {true, false}) {
            alignmentFault.reset();
            const auto status = isRead ? interface.read64(c.address, &value, 0) : interface.write64(c.address, &value, 0);
            EXPECT_EQ(status, c.faults ? FastAccessAborted : FastAccessOk) << c.rule;
            EXPECT_EQ(alignmentFault, c.faults ? std::optional(isRead) : std::nullopt) << c.rule;
        }
    }
}

TEST_F(MappedBusMasterTest, BigEndianInterfacesReverseEachElement)
{
    const FastInterfaceTablePair table(master, true, FastInterfaceTablePair::AlignmentMode::Fault, false);
    auto &interface = table.get(true, false, false);
    const std::uint32_t value = 0x01020304;
    EXPECT_EQ(interface.write32(0x1000, &value, 0), FastAccessOk);
    EXPECT_EQ(value, 0x01020304u);
    EXPECT_EQ(read32(0x1000), 0x04030201u);
    std::uint16_t half = 0;
    EXPECT_EQ(interface.read16(0x1002, &half, 0), FastAccessOk);
    EXPECT_EQ(half, 0x0304);
}

} // namespace
