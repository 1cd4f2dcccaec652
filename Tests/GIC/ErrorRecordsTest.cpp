// Tests the error records in which an interrupt controller notes what software does wrong.

#include "Tests/GIC/PlayedCores.h"

#include "RAS/ErrorRecord.h"

namespace {

using namespace gicTest;

// The frame of the error records, and registers in it. "states" has a bit for each record, which is set while that holds an error.
constexpr std::uint64_t records = distributor + 0x20000, features = 0, status = 0x10, details = 0x20, states = 0xE000, count = 0xFFC8;
constexpr std::uint64_t accessControl = 0x24; // GICD_SAC, in the distributor's frame

// An interrupt controller with error records. It has registers for one core, but no core is connected to it.
struct ErrorRecordsTest : GICv3IRITest {
    // Has to come before the first access of a test, and again wherever a test needs empty
    // records: the new controller replaces the old one, whose errors and register values go with
    // it. The tests pass just what differs from the three parameters added here.
    void beginWith(kq::ParameterMap parameters, const char *model = "OrbCinder")
    {
        parameters.merge({{"CPU-affinities", "0.0.0.0"}, {"reg-base", "0x10000"}, {"reg-base-per-redistributor", "0.0.0.0=0x100000"}});
        gic = make(model, parameters);
        port.connectTo(gic->findPort("qxbus_s"));
    }
    // What went wrong, from bit 8 on, and the kind of error
    std::uint32_t codes() { return read(records + status) & ras::CodeMask; }
};

TEST_F(ErrorRecordsTest, KeepTheFirstErrorUntilItIsCleared)
{
    beginWith({{"ITS-count", "0"}});
    write(distributor + 0x40, 1000);
    EXPECT_EQ(read(records + states), 0u) << "it just isn't implemented";
    // Both numbers are refused. The second error finds the record taken, so it sets Overflow but
    // leaves the details at 5000 instead of turning them into 5001.
    write(distributor + 0x40, 5000);
    write(distributor + 0x40, 5001);
    constexpr std::uint32_t wrongInterrupt = 25 << 8 | 14, error = ras::Valid | ras::Uncorrected | 2 << 20 | ras::MiscValid;
    EXPECT_EQ(read(records + status), error | ras::Overflow | wrongInterrupt);
    EXPECT_EQ(read(records + details), 5000u);
    EXPECT_EQ(read(records + states), 1u);

    write(records + details, 1);
    EXPECT_EQ(read(records + details), 5000u) << "belongs to the error";
    // Writing ones clears flags, but this write names Valid alone while Uncorrected and Overflow
    // are set too, so it is ignored as a whole. Software thus can't lose an overflow that it
    // hasn't seen.
    write(records + status, ras::Valid);
    EXPECT_EQ(read(records + status), error | ras::Overflow | wrongInterrupt);
    write(records + status, error | ras::Overflow);
    EXPECT_EQ(read(records + status) & ras::Valid, 0u);
    EXPECT_EQ(read(records + states), 0u);
    write(records + details, 1);
    EXPECT_EQ(read(records + details), 1u);
}

TEST_F(ErrorRecordsTest, TellWhatTheyCanDo)
{
    // Without translation services there are 10 records, with three of them 16, which makes two
    // more for each. The four support parameters of the last case add bits 5, 7, 9 and 11 to the
    // features: 0xAA0 | 1 = 0xAA1.
    const struct {
        kq::ParameterMap parameters;
        std::uint32_t features, count;
    } cases[] = {
        {{{"ITS-count", "0"}}, 1, 10},
        {{{"ITS-count", "3"}}, 1, 16},
        {{{"RAS-CFI-support", "1"}, {"RAS-UE-support", "1"}, {"RAS-FI-support", "1"}, {"RAS-UI-support", "1"}}, 0xAA1, 14},
    };
    for (const auto &expected : cases) {
        beginWith(expected.parameters);
        EXPECT_EQ(read(records + features), expected.features);
        EXPECT_EQ(read(records + 64 + features), 0u) << "the first one speaks for all";
        EXPECT_EQ(read(records + count), expected.count);
        write(records + features, 0);
        EXPECT_EQ(read(records + features), expected.features);
    }
    EXPECT_EQ(read(records + 0xFFE0), 0x95u);
    EXPECT_EQ(read(records + 0xFFE8), 0x3Bu);
}

TEST_F(ErrorRecordsTest, CanBeHiddenFromNonSecureSoftware)
{
    beginWith({{"ITS-count", "0"}});
    // Bit 1 lets Non-secure software see the records. It is set in the initial 6, so the features
    // read 1 from the Non-secure side until Secure software writes 4, which clears it.
    EXPECT_EQ(read(distributor + accessControl), 6u);
    EXPECT_EQ(read(distributor + accessControl, true), 0u);
    EXPECT_EQ(read(records + features, true), 1u);
    write(distributor + accessControl, 4, true);
    EXPECT_EQ(read(distributor + accessControl), 6u) << "only Secure software says so";
    write(distributor + accessControl, 4);
    write(distributor + 0x40, 5000);
    EXPECT_EQ(read(records + features, true), 0u);
    EXPECT_EQ(read(records + states, true), 1u) << "everybody may know that there was an error";
    write(records + status, ~0u, true);
    EXPECT_EQ(read(records + states), 1u);

    // Setting bit 0 locks the register, so the 0 that follows is ignored. Another initial value
    // takes a new controller: without the permission below, bit 1 is clear from the beginning,
    // which makes 4 of the 6.
    write(distributor + accessControl, 1);
    write(distributor + accessControl, 0);
    EXPECT_EQ(read(distributor + accessControl), 1u) << "that can be changed once";
    beginWith({{"gict-allow-ns-reset", "0"}});
    EXPECT_EQ(read(distributor + accessControl), 4u);
}

TEST_F(ErrorRecordsTest, SayWhatSoftwareDidWrong)
{
    enum { illegalAccess = 14, illegalState = 15 };
    constexpr std::uint64_t power = firstCore + 0x24, setMessage = firstCore + 0x40, securityOff = 1 << 6;
    // In each list the last write is the wrong one, and those before it bring the controller into
    // the state in which it is wrong. Since a record keeps its first error, a refused setup write
    // would show up here with its own code.
    const struct {
        std::vector<std::pair<std::uint64_t, std::uint32_t>> writes;
        unsigned code, kind;
        std::uint32_t details;
    } errors[] = {
        {{{distributor + control, securityOff | 1}}, 10, illegalState, securityOff | 1},
        {{{distributor + enables, 1}}, 3, illegalState, 0},
        {{{power, 0}, {setMessage, 9000}}, 43, illegalState, 9000},
        {{{firstCore + waker, 0}, {power, 1}}, 2, illegalState, 0},
        {{{firstCore + waker, 0}, {firstCore + waker, 1}}, 8, illegalState, 0},
        {{{power, 1}, {firstCore + control, 0}}, 1, illegalState, 0},
        {{{power, 0}, {firstCore + control, 1}, {firstCore + control, 0}}, 6, illegalState, 0},
        {{{distributor + control, 0x32}, {power, 0}, {firstCore + control, 1}, {setMessage, 100}}, 40, illegalAccess, 100},
    };
    for (const auto &error : errors) {
        beginWith({{"ITS-count", "0"}, {"direct-lpi-support", "1"}});
        for (const auto &[address, value] : error.writes)
            write(address, value);
        EXPECT_EQ(codes(), error.code << 8 | error.kind);
        EXPECT_EQ(read(records + details), error.details) << error.code;
    }
    beginWith({{"ITS-count", "0"}});
    write(distributor + control, 1 << 6 | 1);
    EXPECT_EQ(read(distributor + control) & (1 << 6 | 1), 0u) << "the write is dropped";

    for (const unsigned group : {1, 2, 4}) {
        beginWith({{"ITS-count", "0"}});
        // The played core outlives the controllers, so it is freed from the previous one before it
        // is connected to the one just made.
        cores[0].comms.disconnectAll();
        kq::connectPorts(gic->findPort("redistributor_m", 0), cores[0].comms);
        // The order matters: the core wakes up, then enables its group, and then asks for sleep
        // with bit 1. The group that is still on makes this last request an error, 9 << 8 | 15 =
        // 0x90F.
        write(firstCore + waker, 0);
        cores[0].enableGroups(group);
        write(firstCore + waker, 2);
        EXPECT_EQ(codes(), 9u << 8 | illegalState) << "the core still waits for interrupts of group " << group;
    }

    // No core is connected that would answer the controller: once it begins to wake up or to fall asleep, it never gets done.
    beginWith({{"ITS-count", "0"}});
    // 0 asks the core to wake up and 2 to fall asleep. As neither change ends, the 0 written after
    // the loop meets a core that is still falling asleep, which gives 7 << 8 | 15 = 0x70F.
    for (const std::uint32_t coreSleeps : {0, 2})
        write(firstCore + waker, coreSleeps);
    EXPECT_EQ(read(records + states), 0u) << "a core may be put to sleep while it wakes up";
    write(firstCore + waker, 0);
    EXPECT_EQ(codes(), 7u << 8 | illegalState) << "but not be woken while it falls asleep";
}

// For software, some of these reads are errors: the core's registers are powered down, and some of the distributor's belong to another routing.
TEST_F(ErrorRecordsTest, StayEmptyWhenDebuggersLook)
{
    beginWith({{"ITS-count", "1"}});
    for (const std::uint64_t frame : {distributor, firstCore, firstCore + privateFrame})
        for (std::uint64_t offset = 0; offset < 0x10000; offset += 4) {
            std::uint32_t value = 0;
            // The result is ignored, because a read may well be refused here. What counts is that
            // no record takes note of it.
            generator.read({.attributes = qx::MemoryAttributes::Debug}, frame + offset, {&value, 2});
        }
    EXPECT_EQ(read(records + states), 0u);
}

// Registers may not exist, or not be read or written in this way.
TEST_F(ErrorRecordsTest, SayWhichRegisterRefusedAnAccess)
{
    // Bits 8 to 10 hold the number of bytes less one: 7 for eight bytes, 3 for a word, 0 for a
    // single byte. A refused read of a word thus gives 0x1000 | 0x800 | 0x300 = 0x1B00.
    constexpr std::uint32_t reads = 1 << 12, isValid = 1 << 11, isWide = 7 << 8, isWord = 3 << 8, isByte = 0;
    constexpr std::uint64_t address = 0x18, reserved = 0x30, readOnly = 4, writeOnly = 0x40;
    const struct {
        const char *what;
        std::uint64_t frame, offset;
        bool isWrite;
        int log2Size;
        std::uint32_t details;
    } cases[] = {{"reserved", distributor, reserved, false, 2, isWord | reads},   {"reserved", distributor, reserved, true, 2, isWord},
                 {"two reserved", distributor, reserved, false, 3, isWide | reads}, {"read-only", distributor, readOnly, true, 2, isWord},
                 {"write-only", distributor, writeOnly, false, 2, isWord | reads}, {"reserved, of a core", firstCore, reserved, true, 0, isByte},
                 {"read-only, of a translation service", distributor + 0x40000, readOnly, true, 2, isWord}};
    for (const auto &[what, frame, offset, isWrite, log2Size, syndrome] : cases) {
        beginWith({{"ITS-count", "1"}});
        // Powers up the core's registers. Otherwise the case in the core's frame would be noted
        // for the missing power and not for the reserved register.
        write(firstCore + 0x24, 0);
        std::uint64_t value = 0;
        EXPECT_EQ(isWrite ? generator.write(attributes(false), frame + offset, {&value, log2Size}) : generator.read(attributes(false), frame + offset, {&value, log2Size}), qx::Tx_Result::Ok);
        EXPECT_EQ(read(records + status), ras::Valid | ras::Uncorrected | 2 << 20 | ras::MiscValid | ras::AddressValid | 14) << what;
        EXPECT_EQ(read(records + details), syndrome | isValid) << what;
        // The record holds the offset within the frame: for the translation service that is 4,
        // without the 0x40000 of its frame.
        EXPECT_EQ(read(records + address), offset) << what;
    }
}

// Plays the memory behind the controller's master port and refuses one block of 64 KB. The
// behaviours keep a pointer to this object, so it must not move, and it has to live as long as the
// controller may access memory.
struct RefusingMemory {
    explicit RefusingMemory(kq::Port &master)
    {
        kq::connectPorts(master, slave.findPort("qxbus_s"));
        kq::connectPorts(slave.findPort("device"), device);
        device.read.addBehaviour<&RefusingMemory::read>(this);
        device.write.addBehaviour<&RefusingMemory::write>(this);
    }
    // Compares addresses without their low 16 bits: if refused is 0x50000, accesses from 0x50000
    // to 0x5FFFF fail. Until a test sets refused, its 0 makes the first 64 KB fail.
    qx::Tx_Result answer(std::uint64_t address) const { return address >> 16 == refused >> 16 ? qx::Tx_Result::SlaveError : qx::Tx_Result::Ok; }
    qx::Tx_Result read(qx::ReadTransaction transaction)
    {
        std::memset(transaction.record->data, 0, transaction.record->beatSize());
        return answer(transaction.address);
    }
    qx::Tx_Result write(qx::WriteTransaction transaction) { return answer(transaction.address); }

    std::uint64_t refused = 0;
    qx::BusSlave slave{"memory", nullptr, 1 << 20, 3};
    qx::Device device;
};

TEST_F(ErrorRecordsTest, SayWhichTableMemoryRefuses)
{
    constexpr std::uint64_t properties = 0x50000, pendingTable = 0x60000, setMessage = firstCore + 0x40;
    constexpr std::uint32_t message = 8200, ofMemory = 18;
    // A refused property table is noted with the message that was sent, a refused pending table
    // with firstMessage. The codes are 64 << 8 | 18 = 0x4012 and 68 << 8 | 18 = 0x4412.
    const struct {
        std::uint64_t refused;
        std::uint32_t code, id;
    } cases[] = {{properties, 64, message}, {pendingTable, 68, firstMessage}};
    for (const auto &[refused, code, id] : cases) {
        beginWith({{"ITS-count", "0"}, {"direct-lpi-support", "1"}});
        RefusingMemory memory(gic->findPort("qxbus_m"));
        memory.refused = refused;
        write(distributor + control, 0x32);
        write(firstCore + 0x24, 0);
        // The tables have to be known before the write to firstCore enables messages. The low bits
        // of the property register give the number of ID bits less one: 13 means 14 bits, so IDs
        // up to 16383, and 8200 is among them.
        for (const auto &[table, address] : {std::pair{0x70, properties | 13}, {0x78, pendingTable}}) {
            std::uint64_t value = address;
            EXPECT_EQ(generator.write(attributes(false), firstCore + table, {&value, 3}), qx::Tx_Result::Ok);
        }
        write(firstCore, 1);
        write(setMessage, message);
        EXPECT_EQ(codes(), code << 8 | ofMemory);
        EXPECT_EQ(read(records + details), id);
    }
}

// OrbEmber has error records, too, but notes nothing in them.
TEST_F(ErrorRecordsTest, StayEmptyInOrbEmber)
{
    beginWith({}, "OrbEmber");
    write(distributor + 0x40, 5000);
    EXPECT_EQ(read(records + states), 0u);
    EXPECT_EQ(read(records + count), 14u);
}

}
