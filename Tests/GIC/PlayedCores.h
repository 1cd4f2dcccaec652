#pragma once

#include "Bus/BusSlave.h"
#include "Bus/TransactionGenerator.h"
#include "Core/Interrupts/Comms.h"
#include "Core/Interrupts/Interrupt.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Framework/Signal.h"
#include "Registry/InternalCpuFactory.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <map>
#include <utility>
#include <vector>

// Tests of the GICv3 interrupt controller (the architecture's IRI) by itself: the tests play the cores and devices around it.
namespace gicTest {

using namespace GICv3;

constexpr std::uint64_t distributor = 0x10000, firstCore = 0x100000, secondCore = 0x120000, farCore = 0x200000, privateFrame = 0x10000;
// Offsets of registers. "type" and "waker" are in a core's frame, "routers" in the distributor's, "control" in both. The others are in the
// distributor's frame for shared interrupts, and in a core's privateFrame for its own.
constexpr std::uint64_t control = 0, type = 8, waker = 0x14, groups = 0x80, enables = 0x100, pending = 0x200, priorities = 0x400, routers = 0x6000;
constexpr std::uint32_t anyCore = 1u << 31;

// A core as the controller sees it. It keeps the interrupt that the controller offers, and takes it when the test says so.
class CPU {
public:
    CPU() { comms.sendTowardsCPU.addBehaviour<&CPU::receive>(this); }

    void enableGroups(unsigned which = 7)
    {
        Command enable(Command::UpstreamWrite);
        enable.set(18, 16, which);
        comms.send(enable);
    }
    void enableGroupsOfGuest()
    {
        Command enable(Command::UpstreamWrite);
        enable.set(11, 4, Command::VirtualInterfaceEnables);
        enable.set(17, 16, 3);
        comms.send(enable);
    }
    std::uint32_t takeForGuest()
    {
        const std::uint32_t id = std::exchange(offeredToGuest, none);
        answerForGuest(Command(Command::Activate, id, 0));
        return id;
    }
    std::uint32_t take()
    {
        const std::uint32_t id = std::exchange(offered, none);
        comms.send(Command(Command::Activate, id, 0));
        return id;
    }

    // Answers what has come while the core was busy.
    void catchUp()
    {
        isBusy = false;
        for (const Command &command : std::exchange(unanswered, {}))
            answer(command);
    }

    Comms comms;
    std::uint32_t offered = none, offeredToGuest = none;
    bool isBusy = false;

private:
    void answerForGuest(Command answer)
    {
        answer.set(4, true);
        comms.send(answer);
    }
    void receive(std::uint8_t length, const std::uint8_t *bytes)
    {
        const auto command = Command::receive(true, length, bytes);
        ASSERT_TRUE(command);
        isBusy ? unanswered.push_back(*command) : answer(*command);
    }
    void answer(const Command &command)
    {
        switch (command.kind()) {
        case Command::Set:
            if (const std::uint32_t old = std::exchange(offered, command.interruptId()); old != none)
                comms.send(Command(Command::Release, old, 0));
            break;
        case Command::Clear:
            if (offered == command.interruptId())
                offered = none;
            comms.send(Command(Command::ClearAcknowledge));
            break;
        case Command::VirtualSet:
            if (const std::uint32_t old = std::exchange(offeredToGuest, command.interruptId()); old != none)
                answerForGuest(Command(Command::Release, old, 0));
            break;
        case Command::VirtualClear:
            if (offeredToGuest == command.interruptId())
                answerForGuest(Command(Command::Release, std::exchange(offeredToGuest, none), 0));
            answerForGuest(Command(Command::ClearAcknowledge));
            break;
        case Command::Quiesce:
            comms.send(Command(Command::QuiesceAcknowledge));
            break;
        case Command::DownstreamWrite:
            comms.send(Command(Command::DownstreamWriteAcknowledge));
            break;
        }
    }

    std::vector<Command> unanswered;
};

inline std::unique_ptr<kq::Component> make(const char *model, const kq::ParameterMap &parameters)
{
    InternalCpuFactory *made = nullptr;
    makeCpuFactory(model, &made, nullptr);
    const std::unique_ptr<InternalCpuFactory> factory(made);
    kq::Component *component = nullptr;
    std::string error;
    factory->instantiate(&component, nullptr, "gic", parameters, &error);
    if (!component)
        throw std::runtime_error(error);
    return std::unique_ptr<kq::Component>(component);
}

// A controller with three cores, the last in another cluster. All shared interrupts are enabled: the first 32 in group 0, the others in
// Non-secure group 1. The cores' own aren't. "routing" are the bits of GICD_CTLR that have interrupts routed by affinity.
struct GICv3IRITest : testing::Test {
    explicit GICv3IRITest(const kq::ParameterMap &more = {}, std::uint32_t routing = 0x30)
    {
        parameters = {{"CPU-affinities", "0.0.0.0, 0.0.0.1, 0.0.1.0"}, {"reg-base", "0x10000"},
                      {"reg-base-per-redistributor", "0.0.0.0=0x100000, 0.0.0.1=0x120000, 0.0.1.0 = 0x200000"}};
        parameters.merge(more);
        if (more.contains("virtual-lpi-support")) { // the registers for each core take more addresses then
            parameters.set("reg-base-per-redistributor", "0.0.0.0=0x100000, 0.0.0.1=0x140000, 0.0.1.0 = 0x200000");
            frames[1] = 0x140000;
        }
        begin();
        write(distributor + control, routing);
        write(distributor + control, routing | 7);
        for (unsigned word = 1; word < 8; ++word) {
            write(distributor + groups + 4 * word, word == 1 ? 0 : ~0u);
            write(distributor + enables + 4 * word, ~0u);
        }
        for (unsigned i = 0; i < std::size(cores); ++i) {
            write(frames[i] + waker, 0);
            cores[i].enableGroups();
        }
    }
    // Makes a new controller, whose registers are as after a reset, and connects the cores to it.
    void begin()
    {
        gic = make("GICv3IRI", parameters);
        port.connectTo(gic->findPort("qxbus_s"));
        for (unsigned i = 0; i < std::size(cores); ++i)
            kq::connectPorts(gic->findPort("redistributor_m", i), cores[i].comms);
    }

    std::uint32_t read(std::uint64_t address, bool nonSecure = false) { return access<std::uint32_t>(address, nonSecure); }
    void write(std::uint64_t address, std::uint32_t value, bool nonSecure = false, int log2Size = 2, std::uint32_t requester = 0)
    {
        qx::MemoryAttributes attributes = this->attributes(nonSecure);
        attributes.masterId = requester; // the number of the core or device that writes
        EXPECT_EQ(generator.write(attributes, address, {&value, log2Size}), qx::Tx_Result::Ok);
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

    std::uint64_t frames[3] = {firstCore, secondCore, farCore};
    kq::ParameterMap parameters;
    std::unique_ptr<kq::Component> gic;
    CPU cores[3];
    qx::Bus port;
    qx::TransactionGenerator generator{port};
};

// A controller with a translation service, which turns messages of devices into interrupts, also into those of guests. The tables of the
// service are in "memory".
struct GuestsTest : GICv3IRITest {
    static constexpr std::uint64_t service = 0x400000, translater = service + 0x10040, queue = 0x10000, deviceTable = 0x20000, collectionTable = 0x30000, guestTable = 0x40000;
    static constexpr std::uint64_t properties = 0x50000, pendingTable = 0x60000, propertiesOfGuest = 0x80000, pendingOfGuest = 0x90000, allGuests = 0xA0000;
    static constexpr std::uint64_t valid = 1ull << 63, propertyBase = 0x20070;
    static constexpr std::uint64_t pendingBase = 0x20078; // GICR_VPENDBASER, which names the guest that runs on the core
    static constexpr std::uint32_t message = 8200, doorbell = 8300, event = 5, guest = 3;
    static constexpr std::uint8_t isOn = 0xA1; // properties of a message: enabled, with priority 0xA0

    explicit GuestsTest(const kq::ParameterMap &more = {})
        : GICv3IRITest(withGuests(more))
    {
        kq::connectPorts(gic->findPort("qxbus_m"), slave.findPort("qxbus_s"));
        kq::connectPorts(slave.findPort("device"), device);
        device.read.addBehaviour<&GuestsTest::readMemory>(this);
        device.write.addBehaviour<&GuestsTest::writeMemory>(this);
        for (unsigned core = 0; core < 2; ++core) {
            write64(frames[core] + 0x70, properties | 15);
            write64(frames[core] + 0x78, pendingTable + 0x10000 * core);
            write(frames[core], 1);
            cores[core].enableGroupsOfGuest();
        }
        memory[properties + doorbell - firstMessage] = memory[propertiesOfGuest + message - firstMessage] = isOn;
        write64(service + 0x100, valid | deviceTable);
        write64(service + 0x108, valid | collectionTable);
        write64(service + 0x110, valid | guestTable);
        write64(service + 0x80, valid | queue);
        write(service, 1);
        command({0x08, 7, valid | 0x70000, 0}); // MAPD
    }
    static kq::ParameterMap withGuests(const kq::ParameterMap &more)
    {
        kq::ParameterMap parameters{{"virtual-lpi-support", "1"}, {"ITS-count", "1"}, {"ITS0-base", "0x400000"}, {"GITS_BASER0-type", "1"}, {"GITS_BASER1-type", "4"},
                                    {"GITS_BASER2-type", "2"}, {"its-address-map-size", "0x30000"}};
        parameters.merge(more);
        return parameters;
    }
    void write64(std::uint64_t address, std::uint64_t value) { EXPECT_EQ(generator.write(attributes(false), address, {&value, 3}), qx::Tx_Result::Ok); }
    void enqueue(const std::array<std::uint64_t, 4> &words)
    {
        std::memcpy(&memory[queue + end], words.data(), sizeof words);
        write64(service + 0x88, end += sizeof words);
    }
    // Has the translation service execute a command, and waits until cores have been told of its effects.
    void command(const std::array<std::uint64_t, 4> &words)
    {
        enqueue(words);
        read(service);
    }
    void sendMessage() { write(translater, event); }
    // What memory says, where the controller keeps messages for a guest that doesn't run
    bool isPendingInMemory() const { return memory[pendingOfGuest + message / 8] >> message % 8 & 1; }

    qx::Tx_Result readMemory(qx::ReadTransaction transaction)
    {
        std::memcpy(transaction.record->data, &memory[transaction.address], transaction.record->beatSize());
        partitions[transaction.address & ~0xFFFFull] = transaction.attributes->extendedId;
        return qx::Tx_Result::Ok;
    }
    qx::Tx_Result writeMemory(qx::WriteTransaction transaction)
    {
        std::memcpy(&memory[transaction.address], transaction.record->data, transaction.record->beatSize());
        return qx::Tx_Result::Ok;
    }

    std::vector<std::uint8_t> memory = std::vector<std::uint8_t>(1 << 20);
    qx::BusSlave slave{"memory", nullptr, 1 << 20, 3};
    qx::Device device;
    std::uint64_t end = 0; // of the commands in the queue (GITS_CWRITER)
    std::map<std::uint64_t, std::uint64_t> partitions; // for each table, the memory partition (MPAM) that its last read was made for
};

}
