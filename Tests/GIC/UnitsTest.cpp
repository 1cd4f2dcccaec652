/*
 * Builds the units by model name, joins their ports to ends that the test controls, and checks
 * what comes out on the other side. The first test puts two bridges into the path between a
 * controller and its cores and expects interrupts to arrive all the same. The checker is fed whole
 * conversations, and its trace messages are compared as text. For the consolidator and the
 * translation service, LoneUnitTest writes registers over a bus of its own and finds the unit's
 * writes in the fixture's memory; two of these tests replace the unit by a restored one halfway.
 * The last test sets values through a trickbox port and watches the lines.
 */
#include "Debug/ComponentTraces.h"
#include "GIC/PlayedCores.h"

#include "Debug/LoneComponent.h"
#include "Framework/TraceListener.h"
#include "Framework/ComponentTrace.h"
#include "GIC/TrickboxBreakout.h"

#include <algorithm>

using namespace gicTest;

// Tests small components around the interrupt controller: a bridge over a bus, a checker of its protocol, units that turn lines into
// messages, and a driver of interrupt lines for test benches.

TEST_F(GICv3IRITest, CoresCanBeReachedOverABus)
{
    // Each bridge has a master and a slave port on the bus, so the two are joined crosswise:
    // offers go out over one pair and the cores' answers come back over the other.
    const auto atController = make("GICv3CommsQXBus", {}), atCores = make("QXBusGICv3Comms", {});
    kq::connectPorts(atController->findPort("qxbus_m"), atCores->findPort("qxbus_s"));
    kq::connectPorts(atCores->findPort("qxbus_m"), atController->findPort("qxbus_s"));
    for (unsigned core = 0; core < 2; ++core) {
        // The core's port is freed first. Then the link is made again through the bridges, with
        // the core's number as the port index on both of them.
        cores[core].comms.disconnectAll();
        kq::connectPorts(gic->findPort("redistributor_m", core), atController->findPort("distributor_s", core));
        kq::connectPorts(atCores->findPort("distributor_m", core), cores[core].comms);
    }
    // Every shared interrupt has a routing register of 8 bytes. This is the one of 80, and the
    // value 1 sends it to core 1, while 81 keeps its route and is expected at core 0.
    write(distributor + routers + 8 * 80, 1);
    makePending(80);
    makePending(81);
    EXPECT_EQ(cores[1].take(), 80u);
    EXPECT_EQ(cores[0].take(), 81u);
    constexpr std::uint64_t active = 0x300;
    // A word holds the bits of 32 interrupts, so offset 8 starts at interrupt 64, and 80 and 81
    // are bits 16 and 17. They are active only if the answers of both cores got back to the
    // controller.
    EXPECT_EQ(read(distributor + active + 8), 3u << 16);
}

TEST(ProtocolChecker, TellsWhoBreaksTheRules)
{
    using Messages = std::vector<Command>;
    const Command settings(Command::DownstreamWrite), settled(Command::DownstreamWriteAcknowledge);
    const auto set = [](std::uint32_t id) { return Command(Command::Set, id, 0); };
    const auto taken = [](std::uint32_t id) { return Command(Command::Activate, id, 0); };
    const auto setForGuest = [](std::uint32_t id) { return Command(Command::VirtualSet, id, 0); };
    const auto clearForGuest = [](std::uint32_t id) { return Command(Command::VirtualClear, id, 0); };
    // Sets the bit that marks a core's answer as one for a virtual interrupt, so that it is
    // matched with the VSETs that wait and not with the SETs.
    const auto byGuest = [](Command answer) {
        answer.set(4, true);
        return answer;
    };
    // Complaints are compared as whole texts and in their order, so their spelling has to stay
    // exactly that of the checker. An empty list means that the conversation must pass without a
    // complaint. In the last case the bits above the low ten name a sender: 1024 + 3 is interrupt
    // 3 from core 1 and passes, but 2000 is 1024 + 976, and only the interrupts 0 to 15 have a
    // sender.
    const struct {
        const char *rule;
        Messages messages;
        std::vector<std::string> complaints;
    } cases[] = {
        {"settings come first", {set(40)}, {"Distributor sent the first command to CPU interface 7 which is not a DOWNSTREAM WRITE.\n"}},
        {"an offer is taken", {settings, settled, set(40), taken(40), set(40)}, {}},
        {"offers are answered in their order", {settings, settled, set(40), set(41), taken(41)},
         {"CPU sent a ACTIVATE packet to GIC from cpu interface7 for SET which is out of order. Expected id 40 Recieved id 41\n"}},
        {"only two wait", {settings, settled, set(40), set(41), set(42)}, {"Distributor sent a SET packet to interface 7 while there are 2 outstanding SET packets waiting for response\n"}},
        {"nothing comes before an answer", {settings, set(40)},
         {"Distributor is not allowed to send any Non-Acknowledgement packet while DOWNSTREAM WRITE is pending but a SET was received.\n"}},
        {"what is withdrawn is given back", {settings, settled, set(40), Command(Command::Clear, 40, 0), Command(Command::ClearAcknowledge)},
         {"CPU sent a CLEAR ACK packet to Distributor on interface 7 without sending any RELEASE command for interrupt id 40\n"}},
        {"a guest's offers are answered in their order", {settings, settled, setForGuest(9000), setForGuest(9001), byGuest(taken(9001))},
         {"CPU sent a ACTIVATE packet to GIC from cpu interface7 for VSET which is out of order. Expected id 9000 Recieved id 9001\n"}},
        {"a guest isn't offered the same twice", {settings, settled, setForGuest(9000), setForGuest(9000)},
         {"Distributor sent a VSET with Interrupt ID 9000 to interface 7 which is already waiting for Activate or Release response\n"}},
        {"only two wait for a guest", {settings, settled, setForGuest(9000), setForGuest(9001), setForGuest(9002)},
         {"Distributor sent a VSET packet to interface 7 while there are 2 outstanding VSET packets waiting for response\n"}},
        {"a guest's offer is withdrawn", {settings, settled, setForGuest(9000), clearForGuest(9000), byGuest(Command(Command::Release, 9000, 0)), byGuest(Command(Command::ClearAcknowledge)), setForGuest(9001)}, {}},
        {"nothing is offered when the core stops", {settings, settled, setForGuest(9000), Command(Command::Quiesce), Command(Command::QuiesceAcknowledge)},
         {"Distributor sent a QUIESCE ACK packet to CPU interface 7 while pending interrupts are waiting response \n Pending Virtual Interrut Id(s) are 9000, \n"}},
        {"senders are named in other numbers", {settings, settled, set(1024 + 3), set(2000)}, {"Distributor sent a SET with invalid id 2000 to interface 7 and ARE is clear\n"}},
    };
    for (const auto &[rule, messages, complaints] : cases) {
        // The checker remembers which offers wait, so every case needs a new one. The 7 is the
        // interface number in the expected texts.
        const auto checker = make("GICv3ProtocolChecker", {{"cpu_interface_id", "7"}});
        Comms controller, core;
        kq::connectPorts(controller, checker->findPort("gicv3_comms"));
        kq::connectPorts(core, checker->findPort("cpu_comms"));
        auto &traces = tracesOf(*checker, "gic");
        std::vector<std::string> heard;
        // Has to be there before the first message is sent. It is declared after the vector it
        // fills, so it is destroyed before it.
        const kq::TraceListener listener(*traces.FindTraceSource("gic.protocol_violation"), [&](const kq::TraceEvent &event) { heard.push_back(event.text("MESSAGE")); });
        // Each command enters at the side it would come from, so one list can hold both halves of
        // a conversation.
        for (const Command &message : messages)
            (message.isTowardsCPU() ? controller : core).send(message);
        EXPECT_EQ(heard, complaints) << rule;
    }
}

// A unit without an interrupt controller. What it writes goes to the memory of the test.
struct LoneUnitTest : GuestsTest {
    static constexpr std::uint64_t frame = 0xB0000; // the unit takes this address for the registers of a controller

    // May be called again within a test: the new unit replaces the old one and gets both bus
    // connections. The memory is left as it is, so tables and queues written for the old unit
    // remain.
    void begin(const char *model, const kq::ParameterMap &parameters)
    {
        unit = make(model, parameters);
        registers.connectTo(unit->findPort("qxbus_s"));
        kq::connectPorts(unit->findPort("qxbus_m"), slave.findPort("qxbus_s"));
    }
    // Restores the unit's state in a new unit.
    void restart(const char *model, const kq::ParameterMap &parameters)
    {
        // Has to be saved before begin, which destroys the unit that has the state.
        const CheckpointTexts saved = saveCheckpoint(*unit);
        begin(model, parameters);
        restoreCheckpoint(*unit, saved);
    }
    // The size is given as a power of two: 2 writes 4 bytes and 3 writes 8.
    void set(std::uint64_t offset, std::uint64_t value, int log2Size = 2) { EXPECT_EQ(master.write({.masterId = 0}, offset, {&value, log2Size}), qx::Tx_Result::Ok); }
    // Joins just the two low bytes, so it suits values below 0x10000, such as 4099, which is
    // 0x1003.
    std::uint32_t written(std::uint64_t offset) const { return memory[frame + offset] | memory[frame + offset + 1] << 8; }

    std::unique_ptr<kq::Component> unit;
    qx::Bus registers;
    // Is constructed from the bus, so it has to stay declared after it.
    qx::TransactionGenerator master{registers};
};

TEST_F(LoneUnitTest, ConsolidatorsTurnLinesIntoMessages)
{
    const kq::ParameterMap parameters{{"BaseINTID", "4096"}, {"itline-count", "40"}, {"has-two-security-states", "0"}};
    begin("GICv3Consolidator", parameters);
    set(0x10, frame << 16, 3);
    set(0, 1);
    // The registers were written to the old unit only. The message below can therefore reach the
    // right address only if the checkpoint has kept them.
    restart("GICv3Consolidator", parameters);
    kq::Signal line;
    kq::connectPorts(line, unit->findPort("interruptLine", 3));
    line.drive(true);
    EXPECT_EQ(written(0x40), 4099u);
    // Wipes the first message, so that a second one would show. Enabling a unit that is already
    // enabled must not report the line again, although it is still high.
    memory[frame + 0x40] = memory[frame + 0x41] = 0;
    set(0, 1);
    EXPECT_EQ(written(0x40), 0u) << "it was on before";
    line.drive(false);
    EXPECT_EQ(written(0x48), 4099u);

    begin("GICv3Consolidator", {{"BaseINTID", "4096"}, {"itline-count", "32"}, {"has-two-security-states", "1"}});
    // The order matters: the Non-secure write has to find zeros and leave them. After the Secure
    // write all bits are set, and the test could no longer tell that a Non-secure one is ignored.
    for (const bool isNonSecure : {true, false}) {
        std::uint32_t all = ~0u, others = 0;
        master.write(attributes(isNonSecure), 0x100, {&all, 2});
        master.read({}, 0x100, {&others, 2});
        EXPECT_EQ(others, isNonSecure ? 0 : all) << "Secure software says which lines are Non-secure";
    }
    std::uint32_t first = 1, all = ~0u, edges = 0;
    master.write(attributes(false), 0x100, {&first, 2});
    master.write(attributes(true), 0x80, {&all, 2});
    master.read({}, 0x80, {&edges, 2});
    EXPECT_EQ(edges, first) << "the others aren't for Non-secure software to change";
}

TEST_F(LoneUnitTest, TranslationServicesWriteToRedistributors)
{
    // The unit itself holds one collection, so the test sets up a device table but no table of
    // collections.
    const kq::ParameterMap parameters{{"GITS_BASER0-type", "1"}, {"ITS-hardware-collection-count", "1"}};
    begin("GICv3InterruptTranslationService", parameters);
    set(0x100, valid | deviceTable, 3);
    set(0x80, valid | queue, 3);
    set(0, 1);
    // A command has four words of 8 bytes. These map device 0 with 8 bits of event numbers (7 +
    // 1), collection 0 to the redistributor at frame, and the event to the message in that
    // collection.
    const std::uint64_t commands[][4] = {{0x08, 7, valid | 0x70000, 0}, {0x09, 0, valid | frame, 0}, {0x0A, std::uint64_t{message} << 32 | event, 0, 0}}; // MAPD, MAPC, MAPTI
    std::memcpy(&memory[queue], commands, sizeof commands);
    set(0x88, sizeof commands, 3);
    // The commands are consumed before the restart, so the event below is translated by a unit
    // that knows the collection only from the checkpoint.
    restart("GICv3InterruptTranslationService", parameters);
    set(0x10040, event);
    EXPECT_EQ(written(0x40), message);
}

// When messages (LPIs) move to another core, the service tells that core's redistributor to read the message's configuration again
// (GICR_INVLPIR), and the old one where to send what is pending.
TEST_F(LoneUnitTest, TranslationServicesMoveMessagesBetweenRedistributors)
{
    constexpr std::uint64_t other = 0x10000, invalidate = 0xA0, move = 0x100, moveAll = 0x110;
    begin("GICv3InterruptTranslationService", {{"GITS_BASER0-type", "1"}, {"ITS-hardware-collection-count", "2"}});
    set(0x100, valid | deviceTable, 3);
    set(0x80, valid | queue, 3);
    set(0, 1);
    const std::uint64_t commands[][4] = {
        {0x08, 7, valid | 0x70000, 0}, {0x09, 0, valid | frame, 0}, {0x09, 0, valid | (frame + other) | 1, 0}, {0x0A, std::uint64_t{message} << 32 | event, 0, 0}, // MAPD, MAPC, MAPTI
        {0x01, event, 1, 0}, {0x0E, 0, frame, frame + other}, {0x05, 0, frame, 0}, // MOVI, MOVALL, SYNC
    };
    std::memcpy(&memory[queue], commands, sizeof commands);
    // With ones there beforehand, the check at 0xA0 passes only if both bytes of the message's
    // number were written. It has to happen before the write to 0x88 starts the commands, or it
    // would cover their result.
    std::fill_n(&memory[frame + other], 0x1000, 0xFF);
    set(0x88, sizeof commands, 3);
    EXPECT_EQ(written(other + invalidate), message);
    EXPECT_EQ(written(move), message);
    // The upper half of the register takes the target's address without its low 16 bits: 0xB0000 +
    // 0x10000 is 0xC0000, which gives 12.
    EXPECT_EQ(written(move + 4), (frame + other) >> 16);
    EXPECT_EQ(written(moveAll + 4), (frame + other) >> 16);
}

TEST(TrickboxBreakout, DrivesLinesWhenItIsTold)
{
    const auto trickbox = make("GICv3TrickboxBreakout", {{"extended-ppi-count", "32"}});
    TrickboxStimulus bench;
    kq::connectPorts(bench, trickbox->findPort("trickbox"));
    struct Line : kq::Signal {
        Line() { setValue.addBehaviour<&Line::set>(this); }
        void set(State state)
        {
            level = state == Set;
            ++changes;
        }
        // Starts high, so that a low level after the reset proves that the line was really driven.
        bool level = true;
        unsigned changes = 0;
    } shared, ofCore, extended, error;
    kq::connectPorts(trickbox->findPort("spi", 0), shared);
    kq::connectPorts(trickbox->findPort("ppi_3", 5), ofCore);
    kq::connectPorts(trickbox->findPort("extended_ppi_3", 0), extended);
    kq::connectPorts(trickbox->findPort("rei", 2), error);
    trickbox->control.reset(0);
    // The shared line is left out: being lowered here and raised later would make two changes, and
    // the end of the test allows one.
    EXPECT_FALSE(ofCore.level || extended.level || error.level) << "each is driven once";
    enum { forShared = 2, forPrivate = 4, forREI = 16 };
    constexpr std::uint32_t extendedWord = 1u << 28;
    EXPECT_TRUE(bench.setSPI(1, 1));
    EXPECT_FALSE(bench.setSPI(0, 1));
    bench.setPPI(3, 1 << 5);
    bench.setPPI(extendedWord | 3, 1);
    bench.setPPI(2 * extendedWord | 3, 1);
    EXPECT_EQ(bench.getPPI(2 * extendedWord | 3), 0u) << "there are fewer";
    bench.setREI(2, true);
    bench.setControl(forShared | forPrivate);
    EXPECT_TRUE(shared.level && ofCore.level && extended.level && bench.getREI(2));
    // The error is stored, as getREI shows, but its line stays low until the control value
    // includes forREI.
    EXPECT_FALSE(error.level);
    bench.setControl(forREI | forShared);
    EXPECT_TRUE(error.level);
    // The second control value still includes forShared, and a line that is already high isn't
    // driven again.
    EXPECT_EQ(shared.changes, 1u);
}
