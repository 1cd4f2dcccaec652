// Tests two components between a master and the memory on a bus: QXBusMapper, which asks a controller for each page where accesses go, and
// QXBusLogger, which shows accesses to trace tools.

#include "Bus/CommonRAM.h"
#include "Bus/QXBusLogger.h"
#include "Bus/TestMaster.h"
#include "Host/TraceListener.h"

#include <functional>
#include <optional>

using namespace qx;

namespace {

struct QXBusMapperTest : testing::Test {
    QXBusMapperTest()
    {
        mapper.findPort("control").connectTo(control);
        mapper.findPort("qxbus_m", 0).connectTo(low.findPort("qxbus_s"));
        mapper.findPort("qxbus_m", 1).connectTo(high.findPort("qxbus_s"));
        control.remap.addBehaviour<&QXBusMapperTest::remap>(this);
    }

    std::uint32_t remap(RemapRequest &request)
    {
        ++decisions;
        return decide(request);
    }

    CommonRAM low{"low", nullptr, 0x10000}, high{"high", nullptr, 0x10000};
    QXBusMapper mapper{"mapper", nullptr, 2, {}};
    QXBusMapperControl control;
    TestMaster master{mapper.findPort("qxbus_s")};
    std::function<std::uint32_t(RemapRequest &)> decide = [](RemapRequest &request) { return request.address >= 0x8000; };
    int decisions = 0;
};

TEST_F(QXBusMapperTest, DecidesOncePerPageUntilTheMapChanges)
{
    master.write32(0x1000, 1);
    master.write32(0x8000, 2);
    EXPECT_EQ(decisions, 2);
    EXPECT_EQ(*reinterpret_cast<const std::uint32_t *>(high.memoryControl.getReadStorage(0x8000, nullptr)), 2u);
    master.write32(0x1004, 3);
    EXPECT_EQ(decisions, 2);

    decide = [](RemapRequest &) { return 1; };
    control.allBusMapChanging();
    ASSERT_TRUE(master.invalidated);
    EXPECT_TRUE(master.invalidated->contains(0x1000));
    master.write32(0x1000, 4);
    EXPECT_EQ(*reinterpret_cast<const std::uint32_t *>(low.memoryControl.getReadStorage(0x1000, nullptr)), 1u);
}

TEST_F(QXBusMapperTest, TranslatesPagesAndGrantsInTheMastersAddresses)
{
    decide = [](RemapRequest &request) {
        request.targetPage = 0x5000;
        return 0;
    };
    master.record.allowDMI = true;
    master.write32(0x2010, 9);
    EXPECT_EQ(master.record.granted, (AddressRange{0x2000, 0x2fff}));
    EXPECT_EQ(master.record.writeHost + 0x10, low.memoryControl.getWriteStorage(0x5010, nullptr));
    EXPECT_EQ(master.record.readHost, nullptr) << "the controller was asked about writes only";
    EXPECT_EQ(master.read32(0x2010), 9u);
}

TEST_F(QXBusMapperTest, AccessesThatGoNowhereAreDecidedEachTime)
{
    const struct { std::uint32_t answer; Tx_Result result; } cases[] = {
        {QXBusMapperControl::discard, Tx_Result::Ok},
        {QXBusMapperControl::refuse, Tx_Result::SlaveError},
        {2, Tx_Result::SlaveError},
    };
    for (const auto &c : cases) {
        decide = [&](RemapRequest &request) {
            request.targetPage = 0x7000;
            return c.answer;
        };
        for (int time = 0; time < 2; ++time) {
            std::uint32_t value = 1;
            EXPECT_EQ(master.access<AccessRead>(0x1000, &value, 2), c.result) << c.answer;
            EXPECT_EQ(value, c.result == Tx_Result::Ok ? 0u : 1u);
        }
    }
    EXPECT_EQ(decisions, 6);
}

TEST_F(QXBusMapperTest, KindsFollowTheCoherenceOfTheAttributes)
{
    struct Device {
        TransactionKind seen;
        Tx_Result read(ReadTransaction transaction) { seen = transaction.record->requestKind; return Tx_Result::Ok; }
    } device;
    qx::Device port;
    port.read.addBehaviour<&Device::read>(&device);
    BusSlave slave("slave", nullptr, 0, 3);
    slave.findPort("device").connectTo(port);
    QXBusMapper one("one", nullptr, 1, {});
    one.findPort("control").connectTo(control);
    one.findPort("qxbus_m").connectTo(slave.findPort("qxbus_s"));
    TestMaster reader(one.findPort("qxbus_s"));
    reader.attributes.attributes = MemoryAttributes::InnerShareable | 0xff;
    reader.record.requestKind = TransactionKind::ReadShared;
    decide = [](RemapRequest &request) {
        request.attributes.attributes &= ~MemoryAttributes::ShareabilityMask;
        return 0;
    };
    std::uint32_t value;
    for (int time = 1; time <= 2; ++time) {
        reader.access<AccessRead>(0, &value, 2);
        EXPECT_EQ(device.seen, TransactionKind::ReadNoSnoop);
        EXPECT_EQ(reader.record.requestKind, TransactionKind::ReadShared);
        EXPECT_EQ(decisions, time) << "a channel with other attributes isn't used again";
    }
}

TEST_F(QXBusMapperTest, MastersHaveDirectAccessThroughAttributesThatHold)
{
    decide = [](RemapRequest &request) {
        request.attributes.attributes &= ~MemoryAttributes::ShareabilityMask;
        request.keepsAttributes = request.allowDirectAccess = true;
        return 0;
    };
    master.attributes.attributes = MemoryAttributes::InnerShareable | 0xff;
    master.record.allowDMI = true;
    master.write32(0x1000, 1);
    master.write32(0x1000, 2);
    EXPECT_NE(master.record.writeHost, nullptr);
    EXPECT_EQ(decisions, 1);
}

TEST_F(QXBusMapperTest, AnIntermediarySeesEachAccessOfItsPages)
{
    struct Doubler : RemapTransactionIntermediary {
        Tx_Result interceptRead(std::uint64_t address, TransactionRecord &record, Continuation &next) override
        {
            ++reads;
            return next.forward(address, record, next.getArgument() == 1);
        }
        Tx_Result interceptWrite(std::uint64_t address, TransactionRecord &record, Continuation &next) override
        {
            *record.data *= 2;
            return next.forward(address, record);
        }
        int reads = 0;
    } doubler;
    decide = [&](RemapRequest &request) {
        request.intermediary = &doubler;
        request.intermediaryArgument = request.address >= 0x2000;
        request.targetPage = request.address + 0x4000;
        return 0;
    };
    master.record.allowDMI = true;
    master.write32(0x1000, 4);
    master.write32(0x1004, 5);
    EXPECT_EQ(master.record.writeHost, nullptr);
    EXPECT_EQ(master.read32(0x1000), 8u);
    EXPECT_EQ(master.read32(0x1004), 10u);
    EXPECT_EQ(doubler.reads, 2);
    EXPECT_EQ(decisions, 2);
    EXPECT_EQ(*low.memoryControl.getReadStorage(0x5000, nullptr), 8);

    // When memory withdraws direct access that the mapper has passed on, the master is told the addresses that it uses itself.
    low.memoryControl.getWriteStorage(0x6000, nullptr);
    master.read32(0x2000);
    EXPECT_NE(master.record.readHost, nullptr);
    low.memoryControl.setAccess(0x6000, 0x7000, accessType::Read, accessMode::Ignore);
    EXPECT_EQ(master.invalidated, (AddressRange{0x2000, 0x2fff}));
}

TEST_F(QXBusMapperTest, AResetEndsRoutes)
{
    auto &reset = static_cast<kq::Signal &>(mapper.findPort("reset"));
    reset.drive(kq::Signal::Clear);
    master.write32(0x1000, 1);
    reset.drive(kq::Signal::Set);
    master.write32(0x1000, 2);
    EXPECT_EQ(decisions, 2);
}

TEST_F(QXBusMapperTest, AMasterPortIsForOneSlave)
{
    mapper.findPort("qxbus_m", 0).connectTo(high.findPort("qxbus_s"));
    testing::internal::CaptureStderr();
    master.write32(0x1000, 1);
    master.write32(0x2000, 1);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "WARNING: BusDiscovery: Illegal bus fan out detected master=mapper slave=low.memory_slave node=high.memory_slave\n");
}

// The platform has left the port open that the accesses need. It is told where, whichever way they took.
TEST(OpenBusPortTest, IsNamedOnceItIsNeeded)
{
    kq::Component cluster("cluster", nullptr);
    Bus port;
    cluster.publishPeerPort("qxbus_m0", port);
    QXBusMapper mapper("mapper", nullptr, 1, {});
    mapper.findPort("qxbus_m").connectTo(port);
    TestMaster behindMapper(mapper.findPort("qxbus_s")), direct(port);
    const auto hear = [](TestMaster &master, std::uint64_t address, std::int32_t log2Size = 2) {
        std::uint32_t value = 0;
        testing::internal::CaptureStdout();
        EXPECT_EQ(master.access<AccessRead>(address, &value, log2Size), Tx_Result::SlaveError);
        return testing::internal::GetCapturedStdout();
    };
    EXPECT_EQ(hear(direct, 0x1000, TransactionRecord::noData), "") << "it moves nothing";
    direct.attributes.attributes = MemoryAttributes::Debug;
    EXPECT_EQ(hear(direct, 0x1000), "") << "debuggers look everywhere";
    direct.attributes.attributes = 0;
    direct.record.isSpeculative = true;
    EXPECT_EQ(hear(direct, 0x1000), "") << "nobody needs the answer";
    direct.record.isSpeculative = false;
    EXPECT_EQ(hear(behindMapper, 0x2000), "WARNING: Bus port cluster.qxbus_m0 isn't connected: the access to 0x2000 fails\n");
    EXPECT_EQ(hear(behindMapper, 0x3000) + hear(direct, 0x3000), "") << "once is enough";

    CommonRAM ram("ram", nullptr, 0x10000);
    port.connectTo(ram.findPort("qxbus_s"));
    behindMapper.write32(0x2000, 5);
    EXPECT_EQ(direct.read32(0x2000), 5u);
}

TEST(QXBusMapperLoopTest, ABusThatLeadsBackToItselfRefusesAccesses)
{
    QXBusMapper first("first", nullptr, 1, {}), second("second", nullptr, 1, {});
    first.findPort("qxbus_m").connectTo(second.findPort("qxbus_s"));
    second.findPort("qxbus_m").connectTo(first.findPort("qxbus_s"));
    TestMaster master(first.findPort("qxbus_s"));
    std::uint32_t value = 0;
    EXPECT_EQ(master.access<AccessRead>(0x1000, &value, 2), Tx_Result::SlaveError);
}

// The end of direct access travels back along the ways of accesses, which have an end, too.
TEST(QXBusMapperLoopTest, DirectAccessEndsThoughAnIntermediaryLeadsBackToItself)
{
    struct Sender : RemapTransactionIntermediary {
        Tx_Result interceptRead(std::uint64_t address, TransactionRecord &record, Continuation &next) override { return next.forward(address, record, true); }
        Tx_Result interceptWrite(std::uint64_t address, TransactionRecord &record, Continuation &next) override { return next.forward(address, record, true); }
    } sender;
    QXBusMapper mapper("mapper", nullptr, 1, {});
    QXBusMapperControl control;
    control.remap.addBehaviour<[](Sender *each, RemapRequest &request) {
        request.intermediary = each;
        return 0u;
    }>(&sender);
    mapper.findPort("control").connectTo(control);
    CommonRAM ram("ram", nullptr, 0x10000);
    mapper.findPort("qxbus_m").connectTo(ram.findPort("qxbus_s"));
    mapper.findPort("qxbus_m").connectTo(mapper.findPort("qxbus_s"));
    TestMaster master(mapper.findPort("qxbus_s"));
    std::uint32_t value = 0;
    EXPECT_EQ(master.access<AccessRead>(0x1000, &value, 2), Tx_Result::SlaveError);
    control.withdrawDirectAccess(AddressRange::page(0x1000));
    EXPECT_EQ(master.invalidated, AddressRange::page(0x1000));
}

TEST(QXBusLoggerTest, LeavesDirectAccessToStoresAndLoads)
{
    CommonRAM ram("ram", nullptr, 0x4000);
    QXBusLogger logger("ext_bus", nullptr);
    logger.findPort("qxbus_m").connectTo(ram.findPort("qxbus_s"));
    TestMaster master(logger.findPort("qxbus_s"));
    master.record.allowDMI = true;
    master.write32(0x1000, 1);
    EXPECT_NE(master.record.writeHost, nullptr);
    EXPECT_EQ(master.read32(0x1000), 1u);
    EXPECT_NE(master.record.readHost, nullptr);
}

TEST(QXBusLoggerTest, ShowsEachAccessWhileSomebodyLooks)
{
    CommonRAM ram("ram", nullptr, 0x4000);
    QXBusLogger logger("ext_bus", nullptr);
    logger.findPort("qxbus_m").connectTo(ram.findPort("qxbus_s"));
    TestMaster master(logger.findPort("qxbus_s"));
    master.record.allowDMI = true;
    master.write32(0x1000, 1);

    std::string seen;
    const auto noteAs = [&](const char *name) {
        return [&seen, name](const host::TraceEvent &event) {
            seen += name + std::to_string(event.number("PADDR")) + ", " + std::to_string(event.number("ACCESS_SIZE")) + "; ";
        };
    };
    {
        const host::TraceListener writes(*logger.getTraceRegistry().FindTraceSource("WRITE_ACCESS"), noteAs("write "));
        const host::TraceListener reads(*logger.getTraceRegistry().FindTraceSource("READ_ACCESS_START"), noteAs("read "));
        EXPECT_TRUE(master.invalidated) << "direct access ends";
        master.write32(0x1004, 7);
        EXPECT_EQ(master.record.writeHost, nullptr);
        EXPECT_EQ(master.read32(0x1004), 7u);
    }
    EXPECT_EQ(seen, "write 4100, 2; read 4100, 2; ");
    master.write32(0x1000, 2);
    EXPECT_NE(master.record.writeHost, nullptr);
}

// Instructions can still be fetched directly while somebody listens to writes alone.
TEST(QXBusLoggerTest, LeavesFetchesDirectUnlessReadsAreWanted)
{
    CommonRAM ram("ram", nullptr, 0x4000);
    QXBusLogger logger("ext_bus", nullptr);
    logger.findPort("qxbus_m").connectTo(ram.findPort("qxbus_s"));
    TestMaster master(logger.findPort("qxbus_s"));
    master.record.allowDMI = true;

    std::string seen;
    std::optional<host::TraceListener> reads, writes;
    const auto listen = [&](std::optional<host::TraceListener> &listener, const char *name, bool isWanted) {
        if (!isWanted)
            listener.reset();
        else if (!listener)
            listener.emplace(*logger.getTraceRegistry().FindTraceSource(name), [&seen, name](const host::TraceEvent &) { seen += name[0]; });
    };
    const struct {
        const char *moment;
        bool hearsReads, hearsWrites;
        const char *seen; // what the listeners hear of a fetch, a read and a write: R or W for each event
    } steps[] = {{"nobody yet", false, false, ""}, {"writes", false, true, "W"}, {"reads, too", true, true, "RRW"}, {"reads alone", true, false, "RR"},
                 {"writes instead", false, true, "W"}, {"all have left", false, false, ""}};
    for (const auto &step : steps) {
        listen(reads, "READ_ACCESS", step.hearsReads);
        listen(writes, "WRITE_ACCESS", step.hearsWrites);
        seen.clear();
        master.attributes.attributes = MemoryAttributes::Instruction;
        master.read32(0x1000);
        EXPECT_EQ(master.record.readHost != nullptr, !step.hearsReads) << step.moment;
        master.attributes.attributes = 0;
        master.read32(0x1000);
        master.write32(0x1000, 1);
        EXPECT_EQ(master.record.writeHost != nullptr, !step.hearsReads && !step.hearsWrites) << step.moment;
        EXPECT_EQ(seen, step.seen) << step.moment;
    }
}

} // namespace
