// Tests the unit that reports hardware faults of an interrupt controller to software (FaultManagementUnit). Faults are injected by its
// registers.

#include "Bus/TransactionGenerator.h"
#include "Debug/ComponentTraces.h"
#include "Debug/LoneComponent.h"
#include "Framework/ComponentTrace.h"
#include "GIC/FaultManagementUnit.h"
#include "Tests/GIC/PlayedCores.h"

#include <string>

namespace {

using GICv3::FaultManagementUnit;
using Vrex::v1::EventClass;

// Control and status belong to the record of one block, and these are their offsets for block 0.
// The records lie 64 bytes apart, so block 12 has its status at 12 * 64 + 0x10 = 0x310. The
// offsets from 0xE00 on serve the whole unit.
constexpr std::uint32_t control = 0x08, status = 0x10, states = 0xE00, keyRegister = 0xEA0, pingNow = 0xEA8, enable = 0xEB0, inject = 0xEB4, pingMask = 0xEC0, pingMaskHigh = 0xEC4;
constexpr std::uint32_t valid = 1 << 30, uncorrected = 1 << 29, overflow = 1 << 27, corrected = 2 << 24;
constexpr std::uint32_t alwaysSet = 3 << 20; // the field UET of each status, which never changes
constexpr unsigned link = 2, correctedMemory = 8, otherCorrectedMemory = 10; // safety mechanisms of the distributor

struct FaultManagementTest : testing::Test {
    FaultManagementTest()
    {
        port.connectTo(unit.findPort("APB_port"));
        kq::connectPorts(unit.findPort("fmu_fault_int"), faultInput);
        kq::connectPorts(unit.findPort("fmu_error_int"), errorInput);
        faultInput.setValue.addBehaviour<&FaultManagementTest::onFault>(this);
        errorInput.setValue.addBehaviour<&FaultManagementTest::onError>(this);
        // Resets the unit, which a test may repeat to get empty records. Control reads 1
        // afterwards.
        dynamic_cast<kq::Signal &>(unit.findPort("cold_reset_in")).drive(true);

        std::map<std::string, zorvane::CAInterface *> interfaces;
        unit.control.populateOskiMap(interfaces, "");
        auto &traces = tracesOf(*interfaces.begin()->second);
        // The mask picks the fields that a record holds. The callbacks count on these masks: they
        // find the text 4 bytes into the record and the reason in byte 2, so a change of a mask
        // may need other offsets there.
        traces.FindTraceSource("fmu_register_write_string")->CreateEventClass(0b1000)->RegisterCallback(receive, this);
        traces.FindTraceSource("ArchMsg.Warning.fmu_rejected_register_access")->CreateEventClass(1 << 6)->RegisterCallback(receiveReason, this);
    }

    std::uint32_t read(std::uint32_t offset, qx::Tx_Result expected = qx::Tx_Result::Ok, std::uint32_t attributes = 0)
    {
        // Begins with a value other than 0, so that a read which leaves it alone doesn't pass for
        // one that gives 0.
        std::uint32_t value = 0xEE;
        EXPECT_EQ(generator.read({.attributes = attributes}, offset, {&value, 2}), expected);
        return value;
    }
    void writeWithoutKey(std::uint32_t offset, std::uint32_t value) { EXPECT_EQ(generator.write({}, offset, {&value, 2}), qx::Tx_Result::Ok); }
    // The key allows one write of a register; if that has two words, one write of each.
    void write(std::uint32_t offset, std::uint32_t value)
    {
        writeWithoutKey(keyRegister, FaultManagementUnit::key);
        writeWithoutKey(offset, value);
    }
    // The mechanism stands from bit 24 on and the block from bit 8: mechanism 2 of block 12 gives
    // 0x02000C00.
    void makeError(unsigned mechanism, unsigned block = 0) { write(inject, mechanism << 24 | block << 8); }

    void onFault(kq::Signal::State level) { fault = level == kq::Signal::Set; }
    void onError(kq::Signal::State level) { error = level == kq::Signal::Set; }
    static void receive(void *test, const EventClass *, const void *record) { static_cast<FaultManagementTest *>(test)->text = static_cast<const char *>(record) + 4; }
    static void receiveReason(void *test, const EventClass *, const void *record) { static_cast<FaultManagementTest *>(test)->reason = static_cast<const std::uint8_t *>(record)[2]; }

    FaultManagementUnit unit{"fmu", nullptr, 2, 4}; // for 2 translation services and 4 cores
    qx::Bus port;
    qx::TransactionGenerator generator{port};
    kq::Signal faultInput, errorInput;
    bool fault = false, error = false; // the levels of the interrupts: for any error, and for one that wasn't corrected
    std::string text;
    int reason = -1;
};

TEST_F(FaultManagementTest, OneKeyOpensOneRegister)
{
    enum { secureOnly = 0, noWord = 1, locked = 3, reserved = 4, absent = 5, readOnly = 6, writeOnly = 9 };
    writeWithoutKey(control, 5);
    EXPECT_EQ(reason, locked);
    EXPECT_EQ(read(control), 1u);
    write(control, 5);
    EXPECT_EQ(read(control), 5u);
    // The write above spent the key on the lower half of control. This one gets past the key with
    // the upper half and is refused for another reason, but it uses the key up, so the next write
    // is locked out.
    writeWithoutKey(control + 4, 0);
    EXPECT_EQ(reason, readOnly) << "its other half was still open";
    writeWithoutKey(control, 7);
    EXPECT_EQ(reason, locked);
    EXPECT_EQ(read(control), 5u);

    write(status, 0);
    reason = -1;
    writeWithoutKey(status + 4, 0);
    EXPECT_EQ(reason, -1);
    writeWithoutKey(status, 0);
    EXPECT_EQ(reason, locked) << "each half was written once";

    writeWithoutKey(keyRegister, FaultManagementUnit::key);
    EXPECT_EQ(read(keyRegister), FaultManagementUnit::key);
    writeWithoutKey(keyRegister, 0);
    EXPECT_EQ(read(keyRegister), 0u);

    // Debuggers need no key, and leave that of software alone.
    writeWithoutKey(keyRegister, FaultManagementUnit::key);
    std::uint32_t written = 7;
    EXPECT_EQ(generator.write({.attributes = qx::MemoryAttributes::Debug}, control, {&written, 2}), qx::Tx_Result::Ok);
    EXPECT_EQ(read(control), 7u);
    writeWithoutKey(control, 5);
    EXPECT_EQ(read(control), 5u);

    EXPECT_EQ(read(control, qx::Tx_Result::SlaveError, qx::MemoryAttributes::NonSecure), 0u);
    EXPECT_EQ(reason, secureOnly);
    std::uint64_t both = 0;
    EXPECT_EQ(generator.read({}, status, {&both, 3}), qx::Tx_Result::Ok);
    EXPECT_EQ(both, alwaysSet);
    EXPECT_EQ(generator.read({}, status + 4, {&both, 3}), qx::Tx_Result::Ok);
    EXPECT_EQ(reason, noWord);
    for (const auto &[offset, why] : {std::pair{0x18u, reserved}, {64u + status, absent}, {enable, writeOnly}}) {
        EXPECT_EQ(read(offset), 0u);
        EXPECT_EQ(reason, why);
    }
    EXPECT_EQ(read(64 + 4), 0u);
    EXPECT_EQ(read(0xFC8), 44u);
}

TEST_F(FaultManagementTest, RecordsKeepTheFirstErrorOfEachKind)
{
    // Control bit 0 turns recording on, and bit 1 lets corrected errors count as such. Without bit
    // 1, the corrected error of the fourth case is recorded as uncorrected, and the next one just
    // adds overflow. In the third case the uncorrected error takes the mechanism field over from
    // the corrected one: 0x62000201, or 0x62300201 with alwaysSet.
    const struct {
        std::uint32_t control;
        std::vector<unsigned> mechanisms;
        std::uint32_t status;
    } cases[] = {
        {3, {correctedMemory}, valid | corrected | correctedMemory << 8 | 1},
        {3, {correctedMemory, otherCorrectedMemory}, valid | corrected | overflow | correctedMemory << 8 | 1},
        {3, {correctedMemory, link}, valid | corrected | uncorrected | link << 8 | 1},
        {1, {correctedMemory, link}, valid | uncorrected | overflow | correctedMemory << 8 | 1},
        {0, {link}, 0},
    };
    for (const auto &test : cases) {
        dynamic_cast<kq::Signal &>(unit.findPort("cold_reset_in")).drive(true);
        write(control, test.control);
        for (const unsigned mechanism : test.mechanisms)
            makeError(mechanism);
        EXPECT_EQ(read(status), test.status | alwaysSet);
        EXPECT_EQ(read(states), test.status ? 1u : 0u);
    }
}

TEST_F(FaultManagementTest, InterruptsLastUntilAllErrorsAreCleared)
{
    // Bit 2 of control asks for the error interrupt and bit 3 for the fault interrupt: 5 wants the
    // first alone, 0xD wants both.
    write(control, 5);
    makeError(link);
    EXPECT_TRUE(!fault && error) << "only one of them is wanted";
    // No new error is needed: the interrupt rises as soon as control asks for it, because the
    // record still holds one.
    write(control, 0xD);
    EXPECT_TRUE(fault && error);
    // Block 12 asks for the fault interrupt alone. That one has two sources now, while the error
    // interrupt depends on block 0.
    write(12 * 64 + control, 9);
    makeError(link, 12);
    write(status, valid);
    EXPECT_EQ(text, " write FMU_ERRnSTATUS:[ V:1 UE:0 OF:0 CE:0 UET:0 IERR:0 SERR:0 ] on FMU_ERRnSTATUS:[ V:1 UE:1 OF:0 CE:0 UET:3 IERR:2 SERR:1 ]"
                    " ignored as these fields not cleared (w1c):  UE");
    EXPECT_TRUE(fault && error);
    write(status, valid | uncorrected);
    // Clearing takes away the flags and the low byte, but the mechanism stays readable: 0x300000 |
    // 2 << 8 = 0x300200.
    EXPECT_EQ(read(status), alwaysSet | link << 8);
    EXPECT_TRUE(fault) << "of the other block";
    EXPECT_FALSE(error);
    write(12 * 64 + status, valid | uncorrected);
    EXPECT_FALSE(fault);
}

TEST_F(FaultManagementTest, MechanismsCanBeSwitchedOff)
{
    enum { noBlock = 7, noMechanism = 8, isOff = 10, isFixed = 12 };
    // Returns the reason for a refusal, or -1 if the change was accepted. The old reason has to go
    // first, because an accepted write leaves it as it was.
    const auto change = [&](unsigned block, unsigned mechanism, bool on) {
        reason = -1;
        write(enable, mechanism << 24 | block << 8 | on);
        return reason;
    };
    for (unsigned times = 0; times < 2; ++times)
        EXPECT_EQ(change(0, link, false), -1);
    // An error of a mechanism that is off is refused and leaves no record. The same injection
    // counts once the mechanism is on again.
    makeError(link);
    EXPECT_EQ(reason, isOff);
    EXPECT_EQ(read(states), 0u);
    EXPECT_EQ(change(0, link, true), -1);
    makeError(link);
    EXPECT_EQ(read(states), 1u);
    EXPECT_EQ(change(0, 1, false), isFixed);
    EXPECT_EQ(change(0, 99, false), noMechanism);
    EXPECT_EQ(change(1, link, false), noBlock);
}

TEST_F(FaultManagementTest, BlocksAnswerPings)
{
    // The low bits name the block, bit 8 asks for the ping and bit 9 is the answer, which is there
    // at once: 0x105 | 0x200 = 0x305.
    write(pingNow, 0x105);
    EXPECT_EQ(read(pingNow), 0x305u);
    EXPECT_EQ(text, "written:FMU_PINGNOW:[ ping_ack_received:0 enable:1 block_id:5 ] -> after:FMU_PINGNOW:[ ping_ack_received:1 enable:1 block_id:5 ]");
    write(pingNow, 0x40);
    EXPECT_EQ(text, "Sending a ping message to a non-existent block. FMU_PINGNOW:[ ping_ack_received:0 enable:0 block_id:64 ]");
    // Of these bits, 12 stick. Together with the 32 of the lower word that makes 44, which is also
    // what offset 0xFC8 reads in the first test.
    write(pingMaskHigh, ~0u);
    EXPECT_EQ(read(pingMaskHigh), 0xFFFu);
    write(control, 0xF5);
    EXPECT_EQ(text, "FMU_ERRnCTLR:[ FI:0 UI:1 CE_EN:0 ED:1 ] (non-zero write to RES0 fields ignored)");
    // This reset clears the ping registers but leaves control at 5, whereas control reads 1 after
    // cold_reset_in.
    dynamic_cast<kq::Signal &>(unit.findPort("reset")).drive(false);
    EXPECT_EQ(read(pingMaskHigh) | read(pingMask) | read(pingNow), 0u);
    EXPECT_EQ(read(control), 5u);
}

TEST(FaultManagement, CheckpointsHoldWhatItHasRecorded)
{
    struct Unit {
        Unit()
        {
            port.connectTo(gic->findPort("apb_bus"));
            kq::connectPorts(gic->findPort("fmu_fault_int"), faultInput);
            faultInput.setValue.addBehaviour<&Unit::onFault>(this);
        }
        void onFault(kq::Signal::State level) { fault = level == kq::Signal::Set; }
        std::uint32_t read(std::uint32_t offset)
        {
            std::uint32_t value = 0;
            EXPECT_EQ(generator.read({}, offset, {&value, 2}), qx::Tx_Result::Ok);
            return value;
        }
        void write(std::uint32_t offset, std::uint32_t value)
        {
            for (auto [place, word] : {std::pair{keyRegister, std::uint32_t{FaultManagementUnit::key}}, {offset, value}})
                EXPECT_EQ(generator.write({}, place, {&word, 2}), qx::Tx_Result::Ok);
        }
        const std::unique_ptr<kq::Component> gic = gicTest::make("OrbDaro", {{"CPU-affinities", "0.0.0.0"}});
        qx::Bus port;
        qx::TransactionGenerator generator{port};
        kq::Signal faultInput;
        bool fault = false;
    } first, second;
    // The second controller gets no reset. It has to learn from the checkpoint that it is past
    // that, or its registers would read 0 like those of a unit that still waits.
    dynamic_cast<kq::Signal &>(first.gic->findPort("po_reset")).drive(true);
    first.write(enable, link << 24);
    // 0xD leaves bit 1 clear, so the corrected error injected below is recorded as uncorrected and
    // raises the fault interrupt. That is why valid | uncorrected clears it in the end.
    first.write(control, 0xD);
    first.write(pingMask, 5);
    first.write(inject, correctedMemory << 24);
    restoreCheckpoint(*second.gic, saveCheckpoint(*first.gic));
    for (const std::uint32_t offset : {0u, control, status, states, pingMask})
        EXPECT_EQ(second.read(offset), first.read(offset)) << offset;
    // If the mechanism were on, this would be a second uncorrected error and set overflow.
    second.write(inject, link << 24);
    EXPECT_EQ(second.read(status), first.read(status)) << "this mechanism is still off";
    second.fault = first.fault; // restoring a checkpoint doesn't drive outputs again: their receivers restore the levels themselves
    // The second controller has to lower an interrupt that was raised before the checkpoint, while
    // the first keeps both its record and its interrupt.
    second.write(status, valid | uncorrected);
    EXPECT_TRUE(first.fault && !second.fault);
}

TEST(FaultManagement, WaitsForTheResetOfItsInterruptController)
{
    const auto gic = gicTest::make("OrbDaro", {{"CPU-affinities", "0.0.0.0"}});
    qx::Bus port;
    port.connectTo(gic->findPort("apb_bus"));
    std::uint32_t value = 0;
    // Before its reset the unit already answers with Ok, but control reads 0 instead of the 1 that
    // it has afterwards.
    EXPECT_EQ(qx::TransactionGenerator(port).read({}, control, {&value, 2}), qx::Tx_Result::Ok);
    EXPECT_EQ(value, 0u) << "waits for its reset";
    dynamic_cast<kq::Signal &>(gic->findPort("po_reset")).drive(true);
    EXPECT_EQ(qx::TransactionGenerator(port).read({}, control, {&value, 2}), qx::Tx_Result::Ok);
    EXPECT_EQ(value, 1u);
    EXPECT_TRUE(gic->findPortIfExists("fmu_fault_int"));
}

}
