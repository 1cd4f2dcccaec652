#include "Bus/TransactionGenerator.h"
#include "Core/Interrupts/Affinity.h"
#include "Core/Interrupts/Comms.h"
#include "Core/Interrupts/Interrupt.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Framework/Signal.h"
#include "Registry/InternalCpuFactory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

using namespace GICv3;

namespace {

constexpr std::uint64_t distributor = 0x10000, firstCore = 0x100000, secondCore = 0x120000, farCore = 0x200000, privateFrame = 0x10000;
constexpr std::uint64_t control = 0, type = 8, waker = 0x14, groups = 0x80, enables = 0x100, pending = 0x200, priorities = 0x400, routers = 0x6000;
constexpr std::uint32_t anyCore = 1u << 31;

// A core that takes what it is told to take.
class CPU {
public:
    CPU() { comms.sendTowardsCPU.addBehaviour<&CPU::receive>(this); }

    void enableGroups()
    {
        Command enable(Command::UpstreamWrite);
        enable.set(18, 16, 7);
        comms.send(enable);
    }
    std::uint32_t take()
    {
        const std::uint32_t id = std::exchange(offered, none);
        comms.send(Command(Command::Activate, id, 0));
        return id;
    }

    Comms comms;
    std::uint32_t offered = none;

private:
    void receive(std::uint8_t length, const std::uint8_t *bytes)
    {
        const auto command = Command::receive(true, length, bytes);
        ASSERT_TRUE(command);
        switch (command->kind()) {
        case Command::Set:
            if (const std::uint32_t old = std::exchange(offered, command->interruptId()); old != none)
                comms.send(Command(Command::Release, old, 0));
            break;
        case Command::Clear:
            if (offered == command->interruptId())
                offered = none;
            comms.send(Command(Command::ClearAcknowledge));
            break;
        case Command::Quiesce:
            comms.send(Command(Command::QuiesceAcknowledge));
            break;
        case Command::DownstreamWrite:
            comms.send(Command(Command::DownstreamWriteAcknowledge));
            break;
        }
    }
};

// Three cores, the last one's registers apart from the others'; all interrupts are switched on, and in Non-secure group 1
// but for the first 32 shared ones.
class GICv3IRITest : public testing::Test {
protected:
    GICv3IRITest()
    {
        InternalCpuFactory *made = nullptr;
        makeCpuFactory("GICv3IRI", &made, nullptr);
        const std::unique_ptr<InternalCpuFactory> factory(made);
        kq::Component *component = nullptr;
        std::string error;
        factory->instantiate(&component, nullptr, "gic", {{"CPU-affinities", "0.0.0.0, 0.0.0.1, 0.0.1.0"}, {"reg-base", "0x10000"},
            {"reg-base-per-redistributor", "0.0.0.0=0x100000, 0.0.0.1=0x120000, 0.0.1.0 = 0x200000"}}, &error);
        gic.reset(component);
        if (!gic)
            throw std::runtime_error(error);
        port.connectTo(gic->findPort("qxbus_s"));
        write(distributor + control, 7);
        for (unsigned word = 1; word < 8; ++word) {
            write(distributor + groups + 4 * word, word == 1 ? 0 : ~0u);
            write(distributor + enables + 4 * word, ~0u);
        }
        for (unsigned i = 0; i < std::size(cores); ++i) {
            kq::connectPorts(gic->findPort("redistributor_m", i), cores[i].comms);
            write(frames[i] + waker, 0);
            cores[i].enableGroups();
        }
    }

    std::uint32_t read(std::uint64_t address, bool nonSecure = false) { return access<std::uint32_t>(address, nonSecure); }
    void write(std::uint64_t address, std::uint32_t value, bool nonSecure = false)
    {
        EXPECT_EQ(generator.write(attributes(nonSecure), address, {&value, 2}), qx::Tx_Result::Ok);
    }
    template <class Value>
    Value access(std::uint64_t address, bool nonSecure)
    {
        Value value = 0;
        EXPECT_EQ(generator.read(attributes(nonSecure), address, {&value, sizeof value == 8 ? 3 : 2}), qx::Tx_Result::Ok);
        return value;
    }
    static qx::MemoryAttributes attributes(bool nonSecure) { return {.attributes = nonSecure ? +qx::MemoryAttributes::NonSecure : 0u}; }
    void makePending(unsigned id) { write(distributor + pending + id / 32 * 4, 1u << id % 32); }

    static constexpr std::uint64_t frames[] = {firstCore, secondCore, farCore};
    std::unique_ptr<kq::Component> gic;
    CPU cores[3];
    qx::Bus port;
    qx::TransactionGenerator generator{port};
};

}

TEST_F(GICv3IRITest, HasEachCoresRegistersWhereTheyWereAskedFor)
{
    constexpr std::uint64_t last = 1 << 4;
    EXPECT_EQ(access<std::uint64_t>(firstCore + type, false), 0u);
    EXPECT_EQ(access<std::uint64_t>(secondCore + type, false), 1ull << 32 | 1 << 8 | last);
    EXPECT_EQ(access<std::uint64_t>(farCore + type, false), 0x100ull << 32 | 2 << 8 | last);
}

TEST_F(GICv3IRITest, NonSecureSoftwareDoesntTouchSecureInterrupts)
{
    constexpr unsigned secure = 40, own = 72;
    for (const unsigned id : {secure, own}) {
        write(distributor + priorities + id, 0xA0, true);
        write(distributor + pending + id / 32 * 4, 1u << id % 32, true);
    }
    EXPECT_EQ(read(distributor + priorities + secure), 0u);
    EXPECT_EQ(read(distributor + pending + 4), 0u);
    EXPECT_EQ(read(distributor + enables + 4, true), 0u);
    EXPECT_EQ(read(distributor + priorities + own), 0x808080D0) << "the lower half";
    EXPECT_EQ(read(distributor + priorities + own, true), 0xA0u);
    EXPECT_EQ(cores[0].offered, own);
}

TEST_F(GICv3IRITest, InterruptsGoAlongWithTheirRoute)
{
    constexpr unsigned id = 80;
    write(distributor + routers + 8 * id, 0x000300);
    makePending(id);
    for (const CPU &core : cores)
        EXPECT_EQ(core.offered, none) << "there is no such core";
    write(distributor + routers + 8 * id, 0x000100);
    EXPECT_EQ(cores[2].offered, id);
    write(distributor + routers + 8 * id, 1);
    EXPECT_EQ(cores[2].offered, none);
    EXPECT_EQ(cores[1].take(), id);
    EXPECT_EQ(read(distributor + pending + id / 32 * 4), 0u);
}

TEST_F(GICv3IRITest, CoresTakeTurnsWithInterruptsForAnyOfThem)
{
    constexpr unsigned first = 90;
    write(secondCore + waker, 2); // sleeps
    for (unsigned id = first; id < first + 4; ++id) {
        write(distributor + routers + 8 * id, anyCore);
        makePending(id);
        const auto taker = std::ranges::find(cores, id, &CPU::offered);
        ASSERT_NE(taker, std::end(cores)) << id;
        EXPECT_NE(taker, cores + 1) << id;
        taker->take();
    }
}

TEST_F(GICv3IRITest, TheBestInterruptIsOfferedAndOthersWait)
{
    constexpr unsigned low = 100, high = 101;
    write(distributor + priorities + low, 0xA0 | 0x80 << 8);
    makePending(low);
    EXPECT_EQ(cores[0].offered, low);
    makePending(high);
    EXPECT_EQ(cores[0].take(), high);
    EXPECT_EQ(cores[0].take(), low);
    EXPECT_EQ(cores[0].offered, none);
}

TEST_F(GICv3IRITest, SleepingCoresAreWoken)
{
    kq::Signal wake;
    bool isWoken = false;
    struct Listener {
        bool &isWoken;
        void set(kq::Signal::State level) { isWoken = level == kq::Signal::Set; }
    } listener{isWoken};
    wake.setValue.addBehaviour<&Listener::set>(&listener);
    kq::connectPorts(gic->findPort("wake_request", 0), wake);
    write(firstCore + waker, 2);
    makePending(70);
    EXPECT_EQ(cores[0].offered, none);
    EXPECT_TRUE(isWoken);
    write(firstCore + waker, 0);
    cores[0].enableGroups();
    EXPECT_FALSE(isWoken);
    EXPECT_EQ(cores[0].take(), 70u);
}

// Firmware waits for each step before it goes on.
TEST_F(GICv3IRITest, RedistributorsFallAsleepAfterTheirCores)
{
    constexpr std::uint32_t sleep = 1, coreSleeps = 2, linkSleeps = 4, quiescent = 1u << 31;
    write(firstCore + waker, sleep);
    EXPECT_EQ(read(firstCore + waker), 0u) << "the core is awake";
    write(firstCore + waker, coreSleeps);
    EXPECT_EQ(read(firstCore + waker), coreSleeps | linkSleeps);
    write(firstCore + waker, coreSleeps | sleep);
    EXPECT_EQ(read(firstCore + waker), quiescent | linkSleeps | coreSleeps | sleep);
    write(firstCore + waker, sleep);
    EXPECT_EQ(read(firstCore + waker), quiescent | linkSleeps | coreSleeps | sleep) << "in the other order";
    write(firstCore + waker, coreSleeps);
    write(firstCore + waker, 0);
    EXPECT_EQ(read(firstCore + waker), 0u);
}

TEST(GICv3Affinities, CoresOfAClusterFollowEachOther)
{
    EXPECT_EQ(groupByCluster({0, 0x100, 1, 0x101, 0x1000000, 0x10000, 2, 1}), (std::vector<std::uint32_t>{0, 1, 2, 0x100, 0x101, 0x10000, 0x1000000}));
}
