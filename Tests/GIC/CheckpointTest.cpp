// Tests checkpoints of the GICv3 interrupt controller.

#include "Debug/ComponentTraces.h"
#include "Debug/LoneComponent.h"
#include "EnvironmentSetting.h"
#include "Framework/TraceListener.h"
#include "GIC/PlayedCores.h"

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <unistd.h>

using namespace gicTest;

namespace {

constexpr std::uint64_t actives = 0x300, kinds = 0xC00, service = 0x400000;

// An interrupt controller with an interrupt of each kind in each state that an interrupt can have.
struct BusyController final : GuestsTest {
    enum Shared : unsigned { Level = 40, Edge, Latched, Active, ActiveAndPending, Disabled, Taken, Waiting, Held };
    static constexpr unsigned sent = 3, privateInput = 20;
    static constexpr std::uint32_t disabledMessage = message + 1, farMessage = message + 2, otherGuest = 4, guestsSGI = 9;

    explicit BusyController(bool isVersion4_1)
        : GuestsTest({{"has-gicv4.1", isVersion4_1 ? "1" : "0"}, {"enable_protocol_checking", "1"}})
        , isVersion4_1(isVersion4_1)
    {
    }
    void TestBody() override {}

    void drive(const char *input, unsigned index, bool level)
    {
        kq::Signal signal;
        kq::connectPorts(signal, gic->findPort(input, index));
        signal.drive(level);
    }
    void end(unsigned core, std::uint32_t id)
    {
        Command command(Command::Deactivate, id, 0);
        command.set(10, 8, 7);
        cores[core].comms.send(command);
    }

    void prepare()
    {
        write(distributor + kinds + 4 * 2, 2u << 2 * (Edge - 32) | 2u << 2 * (Latched - 32));
        for (unsigned id = Level; id <= Held; ++id)
            write(distributor + priorities + id, 0x80 + 8 * (id - Level), false, 0);
        drive("spi_in", Taken - 32, true);
        EXPECT_EQ(cores[0].take(), Taken); // the core has taken the interrupt, whose line is still set
        write(distributor + 0x180 + 4, 1u << Disabled % 32);
        for (const unsigned id : {Level, Disabled, Waiting})
            drive("spi_in", id - 32, true);
        for (const bool level : {true, false})
            drive("spi_in", Edge - 32, level);
        write(distributor + pending + 4, 1u << Latched % 32 | 1u << ActiveAndPending % 32);
        write(distributor + actives + 4, 1u << Active % 32 | 1u << ActiveAndPending % 32);
        write(distributor + 0x40, Held);
        write64(distributor + routers + 8 * Waiting, 1ull << 31); // may go to any core

        // Private interrupts of the second core
        const std::uint64_t own = frames[1] + privateFrame;
        write(own + enables, ~0u);
        write(own + pending, 1u << sent);
        drive("ppi_in_1", privateInput - 16, true);

        // Messages of devices: one is offered to the first core, one is disabled, and one is for the second core.
        memory[properties + message - firstMessage] = memory[properties + farMessage - firstMessage] = isOn;
        command({0x09, 0, valid | frames[0] | 1, 0});
        command({0x09, 0, valid | frames[1] | 2, 0});
        const auto mapAndSend = [&](std::uint32_t number, std::uint32_t id, std::uint64_t collection) {
            command({0x0A, std::uint64_t{id} << 32 | number, collection, 0});
            write(translater, number);
        };
        mapAndSend(10, message, 1);
        mapAndSend(11, disabledMessage, 1);
        mapAndSend(12, farMessage, 2);

        // One guest runs on the first core, the other one nowhere.
        const std::uint64_t guestFlags = isVersion4_1 ? 3 << 8 | propertiesOfGuest : 0;
        for (const std::uint64_t frame : {frames[0], frames[1]})
            write64(frame + propertyBase, isVersion4_1 ? valid | allGuests : propertiesOfGuest | 15);
        for (const std::uint32_t number : {+guest, otherGuest}) {
            command({0x29 | guestFlags, std::uint64_t{number} << 32 | doorbell, valid | frames[0], tableOf(number) | 15});
            command({0x2A, std::uint64_t{number} << 32 | (20 + number), std::uint64_t{doorbell} << 32 | message, 0});
        }
        write64(frames[0] + GuestsTest::pendingBase, isVersion4_1 ? valid | 3ull << 58 | guest : valid | tableOf(guest));
        if (isVersion4_1) {
            command({0x23 | 1 << 8 | 1 << 10 | 10 << 20 | std::uint64_t{guestsSGI} << 32, std::uint64_t{guest} << 32, 0, 0});
            write64(service + 0x20020, std::uint64_t{guest} << 32 | guestsSGI);
        }
        for (const std::uint32_t number : {+guest, otherGuest})
            write(translater, 20 + number);
    }
    static std::uint64_t tableOf(std::uint32_t number) { return number == guest ? pendingOfGuest : pendingOfGuest + 0x20000; }

    // Has cores take all interrupts that they are offered, and returns the whole course as text. Controllers in the same state give the
    // same text.
    std::string goOn()
    {
        std::ostringstream story;
        auto &checks = tracesOf(*gic, "gic.GICV3_ProtocolChecker");
        const kq::TraceListener violations(*checks.FindTraceSource("GICV3_ProtocolChecker.protocol_violation"), [&](const kq::TraceEvent &event) { story << event.text("MESSAGE"); });
        const auto look = [&] {
            for (const std::uint64_t address : {distributor + pending + 4, distributor + actives + 4, frames[1] + privateFrame + pending, frames[0] + GuestsTest::pendingBase + 4})
                story << std::hex << read(address) << ' ';
        };
        const auto takeAll = [&] {
            for (unsigned core = 0; core < 2; ++core) {
                for (unsigned left = 50; cores[core].offered != none && left; --left) {
                    const std::uint32_t id = cores[core].take();
                    story << std::dec << core << ':' << id << ' ';
                    if (id == Held)
                        write(distributor + 0x48, Held);
                    else if (id >= firstShared && id < 1020)
                        drive("spi_in", id - 32, false);
                    else if (id == privateInput)
                        drive("ppi_in_1", id - 16, false);
                    if (id < firstMessage)
                        end(core, id);
                }
                while (cores[core].offeredToGuest != none)
                    story << std::dec << core << ":guest " << cores[core].takeForGuest() << ' ';
            }
            story << '\n';
        };
        look();
        takeAll();
        end(0, Taken);
        end(0, Active);
        write(distributor + enables + 4, ~0u);
        takeAll();
        end(0, ActiveAndPending);
        takeAll();
        // The translation service must still know the mappings of messages to interrupts.
        memory[properties + disabledMessage - firstMessage] = isOn;
        command({0x0C, 11, 0, 0});
        write(translater, 12);
        write(translater, 20 + guest);
        takeAll();
        write64(frames[0] + GuestsTest::pendingBase, isVersion4_1 ? 1ull << 62 | guest : 0);
        write64(frames[0] + GuestsTest::pendingBase, isVersion4_1 ? valid | 3ull << 58 | otherGuest : valid | tableOf(otherGuest));
        takeAll();
        look();
        return story.str();
    }

    // With GICv4.1, the controller finds a running guest by its number in a table of all guests. Otherwise software gives it that guest's
    // own tables.
    const bool isVersion4_1;
};

}

TEST(GICv3Checkpoints, HoldInterruptsInEveryState)
{
    for (const bool isVersion4_1 : {false, true}) {
        SCOPED_TRACE(isVersion4_1);
        BusyController first(isVersion4_1), second(isVersion4_1);
        first.prepare();
        const CheckpointTexts saved = saveCheckpoint(*first.gic);
        second.begin();
        kq::connectPorts(second.gic->findPort("qxbus_m"), second.slave.findPort("qxbus_s"));
        second.memory = first.memory;
        for (unsigned core = 0; core < std::size(first.cores); ++core) {
            second.cores[core].offered = first.cores[core].offered;
            second.cores[core].offeredToGuest = first.cores[core].offeredToGuest;
        }
        restoreCheckpoint(*second.gic, saved);
        const std::string story = first.goOn();
        for (const char *const part : {"0:40 ", "0:41 ", "0:42 ", "0:44 ", "0:45 ", "0:46 ", ":47 ", "0:48 ", "1:3 ", "1:20 ", "0:8200 ", "0:8201 ", "1:8202 ", "0:8300 ", "0:guest 8200 "})
            EXPECT_NE(story.find(part), std::string::npos) << part << "doesn't come";
        EXPECT_EQ(story.find("CPU sent"), std::string::npos) << "without an offer";
        EXPECT_EQ(second.goOn(), story);
    }
}

// With this environment variable, the controller forgets its state before it restores a checkpoint, without telling its cores. What a
// checkpoint lacks would be lost then.
TEST(GICv3Checkpoints, LeaveNothingBehindWhenTestsAskForThat)
{
    const EnvironmentSetting forgetting("KORVEX_CHECKPOINTING_TEST_GICV3", "0x1");
    for (const bool isVersion4_1 : {false, true}) {
        SCOPED_TRACE(isVersion4_1);
        BusyController controller(isVersion4_1);
        controller.prepare();
        const CheckpointTexts saved = saveCheckpoint(*controller.gic);
        const auto offersOf = [&] { return std::vector{controller.cores[0].offered, controller.cores[1].offered, controller.cores[0].offeredToGuest, controller.cores[1].offeredToGuest}; };
        const auto offers = offersOf();
        restoreCheckpoint(*controller.gic, saved);
        EXPECT_EQ(offersOf(), offers);
        EXPECT_EQ(saveCheckpoint(*controller.gic), saved);
    }
}

// A controller refuses the checkpoint of one with other cores, also when a file lists the cores.
TEST(GICv3Checkpoints, KnowTheirCoresFromAFile)
{
    const std::string file = std::filesystem::temp_directory_path() / ("affinities-" + std::to_string(::getpid()));
    const auto makeFor = [&](const char *affinities) {
        std::ofstream(file) << affinities;
        return std::make_unique<LoneComponent>("GICv3IRI", kq::ParameterMap{{"CPU-affinities-file", file}});
    };
    CheckpointStreams streams;
    streams.content = saveCheckpoint(**makeFor("0.0.0.0, 0.0.0.1"));
    EXPECT_TRUE(checkpointOf(**makeFor("0.0.0.0, 0.0.0.1")).restore(&streams));
    EXPECT_FALSE(checkpointOf(**makeFor("0.0.0.0, 0.0.1.0")).restore(&streams));
    std::filesystem::remove(file);
}

TEST(GICv3Checkpoints, FitHoweverCoresAreGrouped)
{
    const auto makeWith = [](const char *groups) {
        return std::make_unique<LoneComponent>("OrbCinder", kq::ParameterMap{{"CPU-affinities", "0.0.0.0"}, {"redistributor-group", groups}});
    };
    CheckpointStreams streams;
    streams.content = saveCheckpoint(**makeWith("{\"0\": [\"0.0.0.0\"]}"));
    EXPECT_TRUE(checkpointOf(**makeWith("")).restore(&streams));
}
