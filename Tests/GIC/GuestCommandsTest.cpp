// Tests interrupts of guests by the commands of translation services: what becomes of those that name what isn't there, and when a
// hypervisor is called for a guest that doesn't run.

#include "Debug/ComponentTraces.h"
#include "GIC/PlayedCores.h"

#include "Debug/Oski.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"
#include "Framework/TraceListener.h"

#include <algorithm>

using namespace gicTest;

namespace {

// Version 4.1. Events 0 to 2 send the same message to the guest of their number, and event 3 to the hypervisor.
struct GuestCommandsTest : GuestsTest {
    enum Guest : std::uint64_t { Usual, Small, Absent }; // "Small" has too few interrupts for the message, and "Absent" isn't mapped
    static constexpr std::uint64_t ofHypervisor = 3, collection = 1;

    // Sets up the state that the tests below start from. The parameters replace the default ones
    // and aren't added to them, so a derived fixture has to name "has-gicv4.1" again.
    explicit GuestCommandsTest(const kq::ParameterMap &parameters = {{"has-gicv4.1", "1"}})
        : GuestsTest(parameters)
    {
        // Both cores get the same table of guests, with 40 bytes for a guest, so whatever a test
        // does to an entry concerns either core.
        for (const std::uint64_t frame : {frames[0], frames[1]})
            write64(frame + propertyBase, valid | allGuests);
        // The last field holds the number of bits less one, so 15 for Usual and 12 for Small. With
        // 13 bits, numbers end at 8191, and messages start at 8192, which leaves Small with none.
        for (const auto &[guest, idBits] : {std::pair{Usual, 16}, {Small, 13}})
            command({0x29 | 3 << 8 | propertiesOfGuest, guest << 32 | doorbell, valid | frames[0], pendingTableOf(guest) | (idBits - 1)}); // VMAPP
        // Absent gets an event although no VMAPP names it: only so can a command find an event
        // whose guest is missing. The events have no doorbell of their own.
        for (const std::uint64_t guest : {Usual, Small, Absent})
            command({0x2A, guest << 32 | guest, std::uint64_t{none} << 32 | message, 0}); // VMAPTI
        command({0x09, 0, valid | frames[0] | collection, 0});                             // MAPC
        command({0x0A, std::uint64_t{message} << 32 | ofHypervisor, collection, 0});       // MAPTI
    }
    // The distance keeps the tables apart: one for 16 bits takes 65536 / 8 = 8192 bytes, far less
    // than 0x20000.
    static std::uint64_t pendingTableOf(std::uint64_t guest) { return pendingOfGuest + 0x20000 * guest; }
};

}

// Sends each command for the numbers 0 to 3 and compares the error that the trace reports. No
// guest 3 is mapped, either, but event 3 exists and is the hypervisor's. So the last two columns
// agree for commands that name just a guest, and differ for INV and VMOVI, which look at the
// event.
TEST_F(GuestCommandsTest, TellTraceToolsWhatTheyLack)
{
    // "silent" is what "told" keeps if the listener isn't called, which differs from a command
    // that completes with error 0.
    constexpr std::uint64_t done = 0, silent = ~0ull;
    const struct {
        const char *name;
        std::uint64_t command;
        // The middle byte of an expected error is the number of the command: 0x012D14 comes from
        // 0x2D.
        std::array<std::uint64_t, 4> outcomes; // for the guest and the event of each number
    } rows[] = {
        {"INV", 0x0C, {done, 0x010C05, silent, done}},
        {"VMOVI", 0x21, {silent, 0x012105, 0x012116, 0x012115}},
        {"VMOVP", 0x22, {done, done, 0x012214, 0x012214}},
        {"VSGI", 0x23, {done, done, 0x012311, 0x012311}},
        {"VSYNC", 0x25, {done, done, 0x012514, 0x012514}},
        {"VINVALL", 0x2D, {done, done, 0x012D14, 0x012D14}},
        {"INVDB", 0x2E, {done, done, 0x012E11, 0x012E11}},
        {"VMAPP, to unmap", 0x29, {done, done, silent, silent}},
    };
    std::uint64_t told = silent;
    const kq::TraceListener listener(*tracesOf(*gic, "gic.ITS0").FindTraceSource("GICv3_CommandComplete"), [&](const kq::TraceEvent &event) { told = event.number("ERROR"); });
    // Repeats a mapping that exists, to show that the listener hears of a command that succeeds.
    // Without this, silence below would prove little.
    command({0x2A, std::uint64_t{Usual} << 32 | Usual, std::uint64_t{none} << 32 | message, 0}); // VMAPTI
    EXPECT_EQ(told, done);
    // The row that unmaps has to stay last, since the others need Usual and Small to be mapped.
    for (const auto &[name, number, outcomes] : rows)
        for (std::uint64_t guest = 0; guest < outcomes.size(); ++guest) {
            told = silent;
            // The same fields serve all rows: the guest is in the upper half of the second one and
            // the event in the lower half. The frame comes without the valid bit, which makes
            // VMAPP unmap.
            command({number, guest << 32 | guest, frames[0], none});
            EXPECT_EQ(told, outcomes[guest]) << name << ' ' << guest;
        }
}

// The controller writes to a guest's memory only where the table of guests says that it is, and only what the guest has.
TEST_F(GuestCommandsTest, LeaveMemoryAloneThatIsNoGuests)
{
    constexpr std::uint64_t softwareInterrupts = 1008, enable = 1 << 8, clear = 1 << 9, query = 0x20080, guest = Usual;
    std::uint8_t *const ofGuest = &memory[pendingTableOf(guest)];
    write(translater, Small);
    EXPECT_EQ(memory[pendingTableOf(Small) + message / 8], 0);
    memory[softwareInterrupts] = 1; // where they would be if a guest had its table at address 0
    for (const bool isKnown : {true, false}) {
        // The entry isn't restored, so the round with the known guest has to come first.
        if (!isKnown)
            std::fill_n(&memory[allGuests + 40 * guest], 40, 0);
        ofGuest[message / 8] = 0;
        // Software interrupts 0 and 1 are pending. The query below gives 3 if it reads this table,
        // 0 if it finds no guest, and would give 1 if it read at address 0.
        ofGuest[softwareInterrupts] = 3;
        write(frames[0] + query, guest);
        EXPECT_EQ(read(frames[0] + query + 8), isKnown ? 3u : 0u);
        write(translater, guest);
        EXPECT_EQ(ofGuest[message / 8], isKnown ? 1 << message % 8 : 0);
        // Both commands concern software interrupt 0. The first takes its bit from the 3 and
        // leaves 2, and the second sets the byte two further on to 1. That byte is put back to 0
        // when it is checked, so that the next round can tell whether it was written.
        for (const std::uint64_t change : {clear, enable})
            command({0x23 | change, guest << 32, 0, 0}); // VSGI
        EXPECT_EQ(ofGuest[softwareInterrupts], isKnown ? 2 : 3);
        EXPECT_EQ(std::exchange(ofGuest[softwareInterrupts + 2], 0), isKnown);
    }
}

TEST_F(GuestCommandsTest, TakeInterruptsBackFromTheGuestThatTheyName)
{
    constexpr std::uint64_t bothGroups = 3ull << 58, enabled = 1 << 8, clear = 1 << 9;
    // Makes Usual run on the first core, with both groups on. In version 4.1, the low bits hold
    // the guest's number instead of the address of its pending table.
    write64(frames[0] + pendingBase, valid | bothGroups | Usual);
    write(translater, Usual);
    ASSERT_EQ(cores[0].offeredToGuest, message);
    // CLEAR names just the event. The controller has to find the guest through the event's mapping
    // to take the message back.
    command({0x04, Usual, 0, 0}); // CLEAR
    EXPECT_EQ(cores[0].offeredToGuest, none);
    command({0x23 | enabled, std::uint64_t{Usual} << 32, 0, 0}); // VSGI
    write64(service + 0x20020, std::uint64_t{Usual} << 32);
    ASSERT_EQ(cores[0].offeredToGuest, 0u);
    // The interrupt isn't sent again: it stays pending while it is off, and is offered once more
    // when it is on.
    for (const std::uint64_t isOn : {std::uint64_t{0}, enabled}) {
        command({0x23 | isOn, std::uint64_t{Usual} << 32, 0, 0});
        EXPECT_EQ(cores[0].offeredToGuest, isOn ? 0 : +none);
    }
    // Without the valid bit, the guest leaves the core. The commands that follow name a guest that
    // is mapped but runs nowhere.
    write64(frames[0] + pendingBase, Usual);
    for (const std::uint64_t ofOther : {0x23 | clear, std::uint64_t{0x2D}}) { // VSGI, VINVALL
        command({ofOther, std::uint64_t{Small} << 32, 0, 0});
        EXPECT_EQ(cores[0].offeredToGuest, none) << "no guest runs";
    }
}

TEST_F(GuestCommandsTest, TellTraceToolsWhenTheirDoorbellIsOn)
{
    std::uint64_t count = 0;
    tracesOf(*gic, "gic.rd_0_0_0_0").FindTraceSource("ArchMsg.Info.GICv3_LPI_CachedProperty_Update")->RegisterCounter64(&count);
    // The count adds up over both rounds: 0 after the doorbell is read as off, then 1 after it is
    // read as on.
    for (const std::uint8_t settings : {static_cast<std::uint8_t>(isOn & ~1), isOn}) {
        memory[properties + doorbell - firstMessage] = settings;
        command({0x2E, std::uint64_t{Usual} << 32, 0, 0}); // INVDB
        EXPECT_EQ(count, settings == isOn);
    }
}

struct CallsTest : GuestCommandsTest {
    CallsTest() : GuestCommandsTest({{"has-gicv4.1", "1"}, {"group-enables-control-doorbell", "1"}}) {}
};

// A hypervisor that has asked for it is called (by an interrupt, the doorbell) once its guest would get something if it ran.
TEST_F(CallsTest, ComeWhenTheGuestHasWork)
{
    constexpr std::uint64_t group0 = 1ull << 59, group1 = 1ull << 58, asksForDoorbell = 1ull << 62;
    // Lets the guest run with these groups and leave again. The second write names no groups, so
    // those of the first one decide whether a doorbell comes.
    const auto run = [this](std::uint64_t groups) {
        write64(frames[0] + pendingBase, valid | groups | Usual);
        write64(frames[0] + pendingBase, asksForDoorbell | Usual);
    };
    // Changes the message's byte in the guest's own table of properties. The controller may hold a
    // copy, so INV has to follow.
    const auto change = [this](std::uint8_t settings) {
        memory[propertiesOfGuest + message - firstMessage] = settings;
        command({0x0C, Usual, 0, 0}); // INV
    };
    std::uint64_t silent = 0;
    tracesOf(*gic, "gic.rd_0_0_0_0").FindTraceSource("GICv4_pendNonEnabledVirtualInterruptTargetingNonResidentVCPU")->RegisterCounter64(&silent);
    run(group0 | group1);
    change(isOn);
    EXPECT_EQ(cores[0].offered, none) << "nothing is pending";
    change(isOn & ~1);
    write(translater, Usual);
    EXPECT_EQ(cores[0].offered, none) << "it is off";
    change(isOn & ~1);
    EXPECT_EQ(cores[0].offered, none) << "still off";
    change(isOn);
    EXPECT_EQ(cores[0].take(), doorbell);

    for (const std::uint64_t groups : {group0, group1}) {
        run(groups);
        write(translater, Usual);
        EXPECT_EQ(cores[0].offered, groups == group1 ? doorbell : +none) << "messages are in group 1";
    }
    // Takes the doorbell that the last round left, or the check at the end would find it.
    cores[0].take();

    // The bit for the group is clear, so software interrupt 0 is in group 0, which is the group
    // that the guest runs with next.
    constexpr std::uint64_t enable = 0x23 | 1 << 8; // VSGI
    command({enable, std::uint64_t{Usual} << 32, 0, 0});
    write64(frames[0] + pendingBase, valid | group0 | Usual);
    write64(service + 0x20020, std::uint64_t{Usual} << 32);
    write64(frames[0] + pendingBase, asksForDoorbell | Usual);
    command({enable, std::uint64_t{Usual} << 32, 0, 0});
    EXPECT_EQ(cores[0].offered, none) << "the hypervisor knows what was pending when the guest left";
    EXPECT_EQ(silent, 2u) << "trace tools hear when an interrupt that is off calls nobody";
}

// A service that doesn't know a guest unmaps it for the last time at the core that the command names.
TEST_F(GuestCommandsTest, ForgetGuestsOfOtherServices)
{
    constexpr std::uint64_t isLast = 1 << 8;
    std::uint8_t *const entry = &memory[allGuests + 40 * Absent];
    // Filled with ones so that the count of 40 zeros shows that the whole entry was cleared.
    std::fill_n(entry, 40, 0xFF);
    command({0x29 | isLast, std::uint64_t{Absent} << 32, frames[0], 0}); // VMAPP
    EXPECT_EQ(std::count(entry, entry + 40, 0), 40);
}

TEST_F(GuestCommandsTest, TellTraceToolsWhoseEventsTheyAre)
{
    std::vector<std::uint64_t> events;
    const kq::TraceListener listener(*tracesOf(*gic, "gic.ITS0").FindTraceSource("ArchMsg.Warning.GICv3_MAPCUnmapUnpred"), [&](const kq::TraceEvent &event) { events.push_back(event.number("EVENT_ID")); });
    std::uint64_t ofGuests = 0;
    tracesOf(*gic, "gic.ITS0").FindTraceSource("GICv3_TableWalk_ITT_VLPI")->RegisterCounter64(&ofGuests);
    for (const std::uint64_t event : {std::uint64_t{Usual}, ofHypervisor})
        write(translater, event);
    EXPECT_EQ(ofGuests, 1u);
    // Without the valid bit, MAPC unmaps the collection. Events 0 to 2 belong to guests and have
    // no collection, so just event 3 is reported.
    command({0x09, 0, collection, 0}); // MAPC
    EXPECT_EQ(events, std::vector{ofHypervisor}) << "whose collection is gone";
}

// In version 4.0, the guest that runs may have fewer messages than the service thinks.
TEST_F(GuestsTest, HaveAsManyMessagesAsTheirCoreSays)
{
    command({0x29, std::uint64_t{guest} << 32, valid | frames[0], pendingOfGuest | 15});             // VMAPP
    command({0x2A, std::uint64_t{guest} << 32 | event, std::uint64_t{doorbell} << 32 | message, 0}); // VMAPTI
    // The service was told 16 bits, but the core's register says 13, then 14. Numbers up to 8191
    // leave out the message, and those up to 16383 include it. The smaller one comes first, so
    // that no bit is left from the round before.
    for (const unsigned idBits : {13, 14}) {
        write64(frames[0] + propertyBase, propertiesOfGuest | (idBits - 1));
        write64(frames[0] + pendingBase, valid | pendingOfGuest);
        sendMessage();
        EXPECT_EQ(isPendingInMemory(), idBits == 14);
        // The guest has to leave before the next round changes the core's property register.
        write64(frames[0] + pendingBase, 0);
    }
}

// A system with a second service that shares the tables of the first but has its own queue. It is
// a fixture only to inherit the setup: the test below creates one for each row, which is why
// TestBody() exists. GoogleTest doesn't run it, so SetUp() wouldn't be called, and the setup
// belongs in the constructor.
struct TwoServices final : GuestsTest {
    static constexpr std::uint64_t other = 0x500000, otherQueue = 0xC0000;

    explicit TwoServices(bool isForAll)
        : GuestsTest({{"ITS-count", "2"}, {"ITS1-base", "0x500000"}, {"ITS-vmovp-bit", isForAll ? "1" : "0"}})
    {
        // The tables and the queue have to be set before the service is turned on.
        for (const std::uint64_t reg : {0x100, 0x108, 0x110})
            write64(other + reg, access<std::uint64_t>(service + reg, false));
        write64(other + 0x80, valid | otherQueue);
        write(other, 1);
    }
    void TestBody() override {}
};

// One service is told that a guest moves to the second core, and another one gets the guest's message.
TEST(GuestMoves, ReachTheServicesThatTheyConcern)
{
    const struct {
        const char *rule;
        bool isForAll, isOn, isKnown; // whether the other service is on, and knows the guest
        std::uint64_t completed;      // commands, by the other service
        unsigned core;
    } rows[] = {
        {"each service is told by itself", false, true, true, 0, 0},
        {"the others are told, too", true, true, true, 1, 1},
        {"only those that are on", true, false, true, 0, 0},
        {"only those that know the guest", true, true, false, 0, 0},
    };
    for (const auto &[rule, isForAll, isOn, isKnown, completed, core] : rows) {
        TwoServices system(isForAll);
        constexpr std::uint64_t guest = system.guest, other = system.other;
        const std::array<std::uint64_t, 4> map{0x29, guest << 32, system.valid | system.frames[0], system.pendingOfGuest | 15}; // VMAPP
        const std::array<std::uint64_t, 4> commands[] = {
            {0x08, 7, system.valid | 0x70000, 0}, {0x2A, guest << 32 | system.event, std::uint64_t{system.doorbell} << 32 | system.message, 0}, map, // MAPD, VMAPTI
        };
        std::memcpy(&system.memory[system.otherQueue], commands, sizeof commands);
        // A command takes 32 bytes, so 96 runs all three and 64 stops before VMAPP, which leaves
        // the guest unknown to this service.
        system.write64(other + 0x88, isKnown ? 96 : 64);
        system.command(map);
        std::uint64_t count = 0;
        // Counts from here on, after the other service's own commands, so that only what the move
        // causes is included.
        tracesOf(*system.gic, "gic.ITS1").FindTraceSource("GICv3_CommandComplete")->RegisterCounter64(&count);
        system.write(other, isOn);
        system.command({0x22, guest << 32, system.frames[1], 0}); // VMOVP
        EXPECT_EQ(count, completed) << rule;
        // Turned on again, as a service that is off wouldn't pass on the message. The guest
        // doesn't run, so its doorbell shows at which core this service believes it to be.
        system.write(other, 1);
        system.write(other + 0x10040, system.event);
        for (unsigned i = 0; i < 2; ++i)
            EXPECT_EQ(system.cores[i].offered, isKnown && i == core ? system.doorbell : +none) << rule << ", core " << i;
    }
}
