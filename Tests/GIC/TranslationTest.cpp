// Tests the translation service of the interrupt controller (ITS), which turns messages of devices into interrupts (LPIs).
// Such an interrupt is called a message, too: software enables, disables and moves it.

#include "Debug/ComponentTraces.h"
#include "GIC/PlayedCores.h"

#include "Debug/Oski.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"

#include <algorithm>

using namespace gicTest;

namespace {

constexpr std::uint32_t interrupt = 8250;
constexpr std::uint64_t valid = GuestsTest::valid;

// A device whose event 9 is mapped to an interrupt of the first core.
struct TranslationTest : GuestsTest {
    enum Collection : std::uint64_t { First = 1, Second = 2 }; // messages for the first core, and for the second one
    static constexpr std::uint64_t own = 9;

    explicit TranslationTest(const kq::ParameterMap &more = {})
        : GuestsTest(more)
    {
        memory[properties + interrupt - firstMessage] = isOn;
        command({0x09, 0, valid | frames[0] | First, 0}); // MAPC
        command({0x09, 0, valid | frames[1] | Second, 0});
        command({0x0A, std::uint64_t{interrupt} << 32 | own, First, 0}); // MAPTI
    }
    // These put the commands INT, CLEAR and SYNC into the service's queue.
    void setEvent() { enqueue({0x03, own, 0, 0}); }
    void clearEvent() { enqueue({0x04, own, 0, 0}); }
    void synchronize(unsigned core) { enqueue({0x05, 0, frames[core], 0}); }
};

}

// A message goes to its core at once. What other commands ask for can be put off until software waits for it: by SYNC for one core, or by
// reading whether the service is busy.
TEST_F(TranslationTest, CoresHearOfCommandsWhenSoftwareWaits)
{
    setEvent();
    EXPECT_EQ(cores[0].offered, interrupt) << "a message goes at once";
    clearEvent();
    EXPECT_EQ(cores[0].offered, interrupt);
    synchronize(1);
    EXPECT_EQ(cores[0].offered, interrupt) << "the other core's orders";
    synchronize(0);
    EXPECT_EQ(cores[0].offered, none);

    setEvent();
    enqueue({0x01, own, Second, 0}); // MOVI
    std::uint32_t seen = 0;
    generator.read({.attributes = qx::MemoryAttributes::Debug}, service, {&seen, 2});
    EXPECT_EQ(cores[1].offered, none) << "a debugger doesn't wait";
    EXPECT_EQ(read(service) >> 31, 0u) << "the service is on";
    EXPECT_EQ(cores[1].take(), interrupt);
    EXPECT_EQ(read(service) >> 31, 0u) << "though it has nothing to do";

    write(service, 0);
    write(translater, own);
    setEvent();
    EXPECT_EQ(cores[1].offered, none) << "the service is off";
    write(service, 1);
    EXPECT_EQ(cores[1].offered, interrupt);
}

struct MovedCollectionsTest : TranslationTest {
    MovedCollectionsTest() : TranslationTest({{"ITS-MOVALL-update-collections", "1"}}) {}
};

TEST_F(MovedCollectionsTest, SendLaterMessagesToTheOtherCoreToo)
{
    command({0x0E, 0, frames[0], frames[1]}); // MOVALL
    setEvent();
    EXPECT_EQ(cores[1].offered, interrupt);
}

// What arrives while the redistributor is asleep is lost. What was pending before is saved in memory: see the next test.
TEST_F(TranslationTest, SleepingRedistributorsLoseMessages)
{
    for (const std::uint32_t asleep : {2, 3})
        write(firstCore + waker, asleep);
    write(translater, own);
    for (const std::uint32_t awake : {2, 0})
        write(firstCore + waker, awake);
    cores[0].enableGroups();
    EXPECT_EQ(cores[0].offered, none);
    write(translater, own);
    EXPECT_EQ(cores[0].offered, interrupt);
}

// Software may say that the table of pending messages is empty when it sets the table's address. Messages that the redistributor saves
// there later must still arrive.
TEST_F(TranslationTest, MessagesOutliveTheSleepOfTheirRedistributor)
{
    constexpr std::uint64_t table = 0xB0000, isEmpty = 1ull << 62;
    memory[table + (interrupt + 1) / 8] = 1 << (interrupt + 1) % 8;
    write64(farCore + 0x70, properties | 15);
    write64(farCore + 0x78, table | isEmpty);
    write(farCore, 1);
    command({0x09, 0, valid | farCore | First, 0});
    write(farCore + waker, 2);
    write(translater, own);
    write(farCore + waker, 3);
    EXPECT_EQ(memory[table + interrupt / 8], 1 << interrupt % 8);
    memory[table + interrupt / 8] = 0;
    memory[table + interrupt / 8 + 1] = 1;
    memory[properties + interrupt / 8 * 8 + 8 - firstMessage] = isOn;
    for (const std::uint32_t awake : {2, 0})
        write(farCore + waker, awake);
    cores[2].enableGroups();
    EXPECT_EQ(cores[2].take(), interrupt / 8 * 8 + 8) << "as memory says by now";
    EXPECT_EQ(cores[2].offered, none);
}

// A kernel disables a message, moves it to another core, enables it there, and moves it back.
// The first core's redistributor, which cached it as disabled, mustn't go by that.
TEST_F(TranslationTest, MessagesComeBackAsTheyAre)
{
    const auto setMasked = [this](bool isMasked) {
        memory[properties + interrupt - firstMessage] = isMasked ? isOn & ~1 : isOn;
        command({0x0C, own, 0, 0}); // INV
    };
    setMasked(true);
    command({0x01, own, Second, 0}); // MOVI
    setMasked(false);
    write(translater, own);
    ASSERT_EQ(cores[1].take(), interrupt);
    command({0x01, own, First, 0});
    write(translater, own);
    EXPECT_EQ(cores[0].offered, interrupt);
}

// The redistributor keeps to itself which messages are pending until software asks it to read a message's properties again.
TEST_F(TranslationTest, CachedMessagesReachMemoryWhenInvalidated)
{
    const std::uint8_t &byte = memory[pendingTable + interrupt / 8], bit = 1 << interrupt % 8;
    std::uint64_t updates = 0, propertyUpdates = 0;
    kq::ComponentTrace &traces = tracesOf(*gic, "gic.rd_0_0_0_0");
    traces.FindTraceSource("GICv3_LPI_PendingUpdate")->RegisterCounter64(&updates);
    traces.FindTraceSource("ArchMsg.Info.GICv3_LPI_CachedProperty_Update")->RegisterCounter64(&propertyUpdates);
    write(translater, own);
    EXPECT_EQ(byte, 0);
    command({0x0C, own, 0, 0}); // INV
    EXPECT_EQ(byte, bit);
    EXPECT_EQ(propertyUpdates, 0u) << "users must ask for a trace of these";
    EXPECT_EQ(updates, 1u);
    ASSERT_EQ(cores[0].take(), interrupt);
    EXPECT_EQ(updates, 2u);
}

struct FollowedMessagesTest : TranslationTest {
    FollowedMessagesTest() : TranslationTest({{"trace-speculative-lpi-property-update", "1"}}) {}
};

TEST_F(FollowedMessagesTest, TellTraceToolsWhenTheyAreSwitched)
{
    kq::ComponentTrace &traces = tracesOf(*gic, "gic.rd_0_0_0_0");
    std::uint64_t kept = 0, discarded = 0;
    traces.FindTraceSource("ArchMsg.Info.GICv3_LPI_CachedProperty_Update")->RegisterCounter64(&kept);
    traces.FindTraceSource("ArchMsg.Info.GICv3_LPI_CachedProperty_Discard")->RegisterCounter64(&discarded);
    for (const std::uint8_t settings : {isOn, static_cast<std::uint8_t>(isOn & ~1)}) {
        memory[properties + interrupt - firstMessage] = settings;
        command({0x0C, own, 0, 0}); // INV
        EXPECT_EQ(kept, 1u);
        EXPECT_EQ(discarded, settings != isOn);
    }
}

struct UncachedMessagesTest : TranslationTest {
    UncachedMessagesTest() : TranslationTest({{"LPI-cache-type", "0"}}) {}
};

TEST_F(UncachedMessagesTest, AreLostWhereMessagesAreOff)
{
    constexpr std::uint64_t table = 0xC0000, third = 3;
    write64(farCore + 0x70, properties | 15);
    write64(farCore + 0x78, table);
    command({0x09, 0, valid | farCore | third, 0});                            // MAPC
    command({0x0A, std::uint64_t{interrupt} << 32 | (own + 1), third, 0}); // MAPTI
    write(translater, own + 1);
    EXPECT_EQ(memory[table + interrupt / 8], 0);
}

TEST_F(UncachedMessagesTest, ArePendingInMemory)
{
    const std::uint8_t &byte = memory[pendingTable + interrupt / 8], bit = 1 << interrupt % 8;
    write(translater, own);
    EXPECT_EQ(byte, bit);
    ASSERT_EQ(cores[0].take(), interrupt);
    EXPECT_EQ(byte, 0);
}

struct SwitchableMessagesTest : TranslationTest {
    SwitchableMessagesTest() : TranslationTest({{"allow-LPIEN-clear", "1"}, {"GICR-invalidate-registers-implemented", "1"}}) {}
};

// A message waits while software has disabled messages at the redistributor. Neither sleep nor changed properties may bring it to the core.
TEST_F(SwitchableMessagesTest, StayAwayWhileTheyAreOff)
{
    write(translater, own);
    constexpr std::uint32_t otherGroups = 0x35;
    write(distributor + control, otherGroups);
    EXPECT_EQ(cores[0].offered, none) << "they are in Non-secure group 1";
    write(distributor + control, otherGroups | 2);
    ASSERT_EQ(cores[0].offered, interrupt);
    write(firstCore, 0);
    ASSERT_EQ(cores[0].offered, none);
    for (const std::uint32_t sleep : {2, 3, 2, 0})
        write(firstCore + waker, sleep);
    cores[0].enableGroups();
    EXPECT_EQ(cores[0].offered, none) << "behind a sleep";
    write64(firstCore + 0xB0, 0); // GICR_INVALLR
    EXPECT_EQ(cores[0].offered, none) << "when their properties have changed";
    write(firstCore, 1);
    EXPECT_EQ(cores[0].offered, interrupt);
}

// Software may use the table of pending messages for something else while they are off, or their redistributor sleeps.
TEST_F(SwitchableMessagesTest, LeaveMemoryAloneThatTheyDontNeed)
{
    std::uint8_t &byte = memory[pendingTable + interrupt / 8];
    write(translater, own);
    write(firstCore, 0);
    EXPECT_NE(byte, 0);
    byte = 0;
    write64(firstCore + 0xA0, interrupt); // GICR_INVLPIR
    EXPECT_EQ(byte, 0);
    for (const std::uint32_t sleep : {2, 3})
        write(firstCore + waker, sleep);
    EXPECT_EQ(byte, 0);

    for (const std::uint32_t awake : {2, 0})
        write(firstCore + waker, awake);
    write(firstCore, 1);
    write(translater, own);
    for (const std::uint32_t sleep : {2, 3})
        write(firstCore + waker, sleep);
    EXPECT_NE(byte, 0);
    byte = 0;
    write(firstCore, 0);
    EXPECT_EQ(byte, 0);
}

struct VersionFourOneTest : TranslationTest {
    VersionFourOneTest() : TranslationTest({{"has-gicv4.1", "1"}}) {}
};

// In version 4.1, a kernel that has enabled a message in memory can say so by a register of the redistributor, without a command.
TEST_F(VersionFourOneTest, CoresReadPropertiesAnewWhenTheyAreTold)
{
    memory[properties + interrupt - firstMessage] = isOn & ~1;
    command({0x0C, own, 0, 0}); // INV, so that the redistributor knows the message as disabled
    write(translater, own);
    ASSERT_EQ(cores[0].offered, none);
    memory[properties + interrupt - firstMessage] = isOn;
    write64(firstCore + 0xA0, interrupt); // GICR_INVLPIR
    EXPECT_EQ(cores[0].offered, interrupt);
}

struct NamedDevicesTest : TranslationTest {
    NamedDevicesTest() : TranslationTest({{"ITS-TRANSLATE64R", "1"}}) {}
};

TEST_F(NamedDevicesTest, AreNotWhoWritesTheirMessages)
{
    qx::MemoryAttributes bridge = attributes(false);
    bridge.masterId = 7;
    std::uint64_t event = own; // the writer has another number than the device, which is 0
    EXPECT_EQ(generator.write(bridge, service + 0x10048, {&event, 3}), qx::Tx_Result::Ok);
    EXPECT_EQ(cores[0].offered, interrupt);
}

// With these parameters, registers of the service report messages that aren't mapped to an interrupt.
struct LostMessagesTest : TranslationTest {
    LostMessagesTest() : TranslationTest({{"report-MSI-error-via-statusr", "2"}, {"ITS-count", "2"}, {"ITS1-base", "0x500000"}}) {}
};

TEST_F(LostMessagesTest, OfAllServicesCauseOneInterrupt)
{
    struct Listener {
        bool isSet = false;
        void hear(kq::Signal::State level) { isSet = level == kq::Signal::Set; }
    } listener;
    kq::Signal line;
    line.setValue.addBehaviour<&Listener::hear>(&listener);
    kq::connectPorts(gic->findPort("msi_error_interrupt"), line);
    constexpr std::uint64_t services[] = {service, 0x500000};
    for (const std::uint64_t base : services)
        write(base + 0x10040, 99);
    for (const std::uint64_t base : services) {
        EXPECT_TRUE(listener.isSet);
        write(base + 0x40, 1 << 4);
    }
    EXPECT_FALSE(listener.isSet);
}

TEST_F(LostMessagesTest, SayWhatWasWrong)
{
    constexpr std::uint64_t errors = service + 0x40, which = service + 0x48, recorded = 1 << 4, more = 1 << 5;
    enum { IsOff = 0, WrongEvent = 2, NoDevice = 3, NoEvent = 5, NoCollection = 7 };
    command({0x0A, std::uint64_t{interrupt} << 32 | 10, 7, 0}); // MAPTI, to a collection that isn't mapped
    const struct {
        std::uint32_t device, event;
        unsigned reason;
    } cases[] = {{3, own, NoDevice}, {0, 256, WrongEvent}, {0, 11, NoEvent}, {0, 10, NoCollection}};
    for (const auto &[device, event, reason] : cases) {
        write(translater, event, false, 2, device);
        EXPECT_EQ(read(errors), recorded | reason << 6) << device << ':' << event;
        EXPECT_EQ(access<std::uint64_t>(which, false), std::uint64_t{device} << 32 | event);
        write(translater, event + 1, false, 2, 5);
        EXPECT_EQ(read(errors), recorded | more | reason << 6) << "the first one stays";
        write(errors, recorded | more);
    }
}

TEST_F(TranslationTest, TraceToolsFollowAMessage)
{
    const struct {
        const char *name;
        std::uint64_t expected;
    } cases[] = {
        {"GICv3_ITS_TranslationStart", 2}, {"GICv3_TableWalk_Device", 2}, {"GICv3_TableWalk_ITT", 1}, {"GICv3_TableWalk_ITTInvalid", 1}, {"GICv3_TableWalk_Collection", 1},
        {"GICv3_LPISent", 1}, {"ArchMsg.Warning.GICv3_LPIUnmappedID", 1}, {"ArchMsg.Warning.GICv3_ITS_TranslateRequestIgnored", 1}, {"GICv3_ITS_TranslationStatus", 2},
        {"GICv3_CommandDecode", 2}, {"GICv3_CommandComplete", 1}, {"ArchMsg.Warning.GICv3_CommandInvalidEncoding", 1},
    };
    std::uint64_t counts[std::size(cases)] = {};
    for (std::size_t i = 0; i < std::size(cases); ++i)
        ASSERT_EQ(tracesOf(*gic, "gic.ITS0").FindTraceSource(cases[i].name)->RegisterCounter64(&counts[i]), Vrex::v1::TraceOk) << cases[i].name;
    write(translater, own);
    write(translater, own + 1);
    synchronize(0);
    enqueue({0x2C, 0, 0, 0}); // no command has this number
    for (std::size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(counts[i], cases[i].expected) << cases[i].name;
}

// Controllers with error records stop at a wrong command, until software has corrected it. Wrong commands for guests don't stop them.
TEST_F(GuestsTest, WrongCommandsStopTheServiceOfSomeProducts)
{
    constexpr std::uint64_t service = distributor + 0x40000, written = service + 0x88, done = service + 0x90, functions = service + 0x20, record = distributor + 0x20000 + 13 * 64, details = record + 0x20;
    constexpr std::uint32_t stopped = 1, again = 1, recordsMost = 1 << 3, wrongSize = 0x010802;
    gic = make("OrbCinder", {{"CPU-affinities", "0.0.0.0"}, {"reg-base", "0x10000"}, {"reg-base-per-redistributor", "0.0.0.0=0x100000"}, {"ITS-count", "1"}});
    port.connectTo(gic->findPort("qxbus_s"));
    kq::connectPorts(gic->findPort("qxbus_m"), slave.findPort("qxbus_s"));
    write64(service + 0x100, valid | deviceTable);
    write64(service + 0x80, valid | queue);
    write(functions, recordsMost);
    write(service, 1);
    const std::uint64_t commands[] = {0x08, 31, valid | 0x70000, 0, 0x08, 7, valid | 0x70000, 0, 0x25, std::uint64_t{guest} << 32, 0, 0}; // MAPD, MAPD, VSYNC
    std::memcpy(&memory[queue], commands, end = sizeof commands);
    write64(written, end);
    EXPECT_EQ(read(done), 0 | stopped);
    EXPECT_EQ(read(details), wrongSize);
    memory[queue + 8] = 7;
    write64(written, end | again);
    EXPECT_EQ(read(done), end);
}
