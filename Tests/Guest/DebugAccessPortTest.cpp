// Tests the component by which debug tools outside the chip reach a core's debug registers over the bus (DebugAccessPort).

#include "Bus/BusSlave.h"
#include "Core/Component/Core.h"
#include "Debug/External/DebugAccessPortInterface.h"
#include "Framework/ClockDivider.h"
#include "Framework/MasterClock.h"
#include "Framework/SharedInterfaceRegistry.h"
#include "Guest/AArch32Kernel.h"
#include "Guest/LeveledProgram.h"
#include "Host/SavedFiles.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

namespace {

// A debug tool. The simulation calls "work" as a process of its own, which runs beside the core and can wait for something.
struct Tool {
    Tool(host::Machine &machine, std::function<void(DebugAccessPortInterface &)> work, const kq::ParameterMap &settings = {})
        : context(machine.getModel().getSimulationContext())
        , masterClock("tool_master_clock", context)
        , clock("tool_clock", context, 100'000'000, 1)
        , work(std::move(work))
    {
        const TargetInfoRegistryObject &model = *TargetInfoRegistry::findByName("DebugAccessPort");
        kq::ParameterMap parameters = completeParameters(model, "DebugAccessPort", settings);
        port = model.create(context, "dap", parameters);
        kq::connectPorts(masterClock.findPort("clk_out"), clock.findPort("clk_in"));
        kq::connectPorts(clock.findPort("clk_out"), port->findPort("clock"));
        kq::connectPorts(port->findPort("ap_qxbus_m", 0), machine.getModel().findPort("dev_debug_s"));
        for (const char *const enable : {"dbgen", "spiden"})
            if (kq::Port *const input = machine.getModel().findPortIfExists(enable, 0)) {
                kq::Signal signal;
                kq::connectPorts(signal, *input);
                signal.drive(true);
            }
        if (kq::Port *const fromOutside = machine.getModel().findPortIfExists("paddrdbg31"))
            kq::connectPorts(port->findPort("paddrdbg31"), *fromOutside);
        const kq::SharedInterfaceRegistry registry(context, "DebugAccessPortRegistry");
        auto *const offered = static_cast<DebugAccessPortInterface *>(registry->ObtainInterface("DebugAccessPortInterface", 1, nullptr));
        offered->setProcessFunction([](DebugAccessPortInterface &access, void *self) { static_cast<Tool *>(self)->work(access); }, this);
        kq::connectPorts(control, port->findPort("$control"));
        control.init();
    }

    kq::SimulationContext *context;
    kq::MasterClock masterClock;
    kq::ClockDivider clock;
    std::function<void(DebugAccessPortInterface &)> work;
    std::unique_ptr<kq::Component> port;
    kq::KQControlProtocol control;
};

}

// The tool halts the core and has it store 1 MiB of words in its memory, as debuggers load programs. Then the core goes on.
TEST(DebugAccessPort, LoadsAProgramIntoAHaltedCore)
{
    constexpr std::uint64_t registers = 0x10000, triggers = 0x20000, loaded = 0x100000;
    constexpr std::uint64_t EDITR = registers + 0x84, EDSCR = registers + 0x88, DTRRX = registers + 0x80, OSLAR = registers + 0x300;
    constexpr std::uint64_t memoryAccess = 1 << 20, isReady = 1 << 24, stateMask = 0x3F, byRequest = 0x13, running = 2;
    std::vector<std::uint32_t> image(1 << 18); // 1 MiB
    for (std::size_t i = 0; i < image.size(); ++i)
        image[i] = static_cast<std::uint32_t>(i * 2654435761u);

    host::Machine machine("QOR_Sarnv8-A_MP", {});
    LeveledProgram program;
    program.branch(program.here());
    program.loadInto(machine);
    bool isDone = false;
    Tool tool(machine, [&](DebugAccessPortInterface &port) {
        const auto write = [&](std::uint64_t address, std::uint32_t value) { EXPECT_TRUE(port.write(0, address, 32, 1, &value)) << std::hex << address; };
        const auto waitFor = [&](std::uint64_t value, std::uint64_t mask) {
            const std::unique_ptr<DebugAccessPortInterface::Event> event(port.createMatchCondition(0, EDSCR, 32, value, mask));
            EXPECT_TRUE(port.waitForEvent(*event, 100'000'000)) << std::hex << value; // the core runs ahead of the tool
        };
        port.wait(1000);
        write(OSLAR, 0);
        write(triggers + 0xA0, 1); // channel 0 of the triggers halts the core
        write(triggers + 0xA4, 2); // channel 1 restarts it
        write(triggers, 1);
        write(triggers + 0x1C, 1);
        waitFor(byRequest, stateMask);
        write(triggers + 0x10, 1);

        write(DTRRX, loaded);
        write(EDITR, 0xD5330500); // mrs x0, dbgdtrrx_el0: the address at which the core stores the words that follow
        waitFor(isReady, isReady);
        write(EDSCR, memoryAccess);
        for (const std::uint32_t word : image)
            if (!port.write(0, DTRRX, 32, 1, &word))
                break;
        write(EDSCR, 0);
        write(triggers + 0x1C, 2);
        waitFor(running, stateMask);
        isDone = true;
    });
    machine.run(2'000'000);
    EXPECT_TRUE(isDone);
    std::vector<std::uint32_t> found(image.size());
    machine.read(loaded, found.data(), found.size() * 4);
    EXPECT_EQ(found, image);

    // The tool's work has ended by itself. Restoring a checkpoint mustn't start it again.
    const Directory directory;
    machine.save(directory.name());
    machine.restore(directory.name());
    machine.run(1000);
}

TEST(DebugAccessPort, NonSecureToolsFindWhatEL3LeavesOpen)
{
    constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1};
    constexpr std::uint64_t registers = 0x10000, oslar = registers + 0x300, breakpoint = registers + 0x400, onlyForSecureTools = 1 << 20;
    for (const std::uint64_t closed : {std::uint64_t{0}, onlyForSecureTools}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-4", "1"}});
        LeveledProgram program({{mdcrEL3, closed}});
        program.branch(program.here());
        program.loadInto(machine);
        std::vector<bool> isOpen;
        Tool tool(machine, [&](DebugAccessPortInterface &port) {
            std::uint32_t value = 0;
            port.wait(1000);
            port.write(0, oslar, 32, 1, &value);
            for (const bool isNonSecure : {false, true})
                isOpen.push_back(port.read(0, breakpoint, 32, 1, &value, {.isNonSecure = isNonSecure}));
        });
        machine.run(2'000'000);
        EXPECT_EQ(isOpen, (std::vector{true, !closed}));
    }
}

// The memory behind another access port sees for whom the tool asks.
TEST(DebugAccessPort, SaysForWhomToolsAsk)
{
    using Bits = qx::MemoryAttributes;
    const std::pair<DebugAccessAttributes, std::uint32_t> cases[] = {
        {{.isPrivileged = false}, 0}, {{}, Bits::Privileged}, {{.isNonSecure = true}, Bits::Privileged | Bits::NonSecure},
        {{.isInstruction = true}, Bits::Privileged | Bits::Instruction}, {{.hasExtendedSecurity = true}, Bits::Privileged | Bits::ExtendedSecurity},
    };
    std::uint32_t seen = 0;
    qx::BusSlave memory("memory", nullptr, 1 << 20, 3);
    qx::Device device;
    kq::connectPorts(memory.findPort("device"), device);
    device.read.addBehaviour<[](std::uint32_t *bits, qx::ReadTransaction transaction) {
        *bits = transaction.attributes->attributes & (Bits::Privileged | Bits::NonSecure | Bits::Instruction | Bits::ExtendedSecurity);
        return qx::Tx_Result::Ok;
    }>(&seen);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    LeveledProgram program;
    program.branch(program.here());
    program.loadInto(machine);
    Tool tool(machine, [&](DebugAccessPortInterface &port) {
        port.wait(1000);
        for (const auto &[attributes, expected] : cases) {
            std::uint32_t value = 0;
            EXPECT_TRUE(port.read(1, 0, 32, 1, &value, attributes));
            EXPECT_EQ(seen, expected);
        }
    });
    kq::connectPorts(tool.port->findPort("ap_qxbus_m", 1), memory.findPort("qxbus_s"));
    machine.run(100'000);
    EXPECT_EQ(seen, cases[std::size(cases) - 1].second);
}

// The tool sends words to the program by the debug channel. In the mode that it chooses, a write waits until the program has taken the
// previous word.
TEST(DebugAccessPort, SendsWordsAsFastAsTheProgramTakesThem)
{
    constexpr std::uint32_t sum = 0x5000, count = 5;
    constexpr std::uint64_t registers = 0x10000, dtrrx = registers + 0x80, dscr = registers + 0x88, oslar = registers + 0x300;
    AArch32Kernel kernel;
    kernel.mov(4, sum);
    const std::uint32_t loop = kernel.here();
    kernel.mrc(0, {0, 0, 1, 0, 14}); // DBGDSCR
    kernel.word(0xE3100101);         // tst r0, #1 << 30
    kernel.branch(loop, 0);
    kernel.mrc(1, {0, 0, 5, 0, 14}); // DBGDTRRX
    kernel.addRegister(3, 3, 1);
    kernel.store(3, 4);
    kernel.branch(loop);
    host::Machine machine("QOR_Pravo-Dimorx1", {});
    kernel.loadInto(machine);
    std::uint32_t sent = 0;
    Tool tool(machine, [&](DebugAccessPortInterface &port) {
        constexpr std::uint32_t unlocked = 0, waits = 1 << 20;
        port.wait(1000);
        EXPECT_TRUE(port.write(0, oslar, 32, 1, &unlocked));
        EXPECT_TRUE(port.write(0, dscr, 32, 1, &waits));
        for (std::uint32_t word = 1; word <= count; ++word)
            sent += port.write(0, dtrrx, 32, 1, &word);
    }, {{"ap0_set_paddrdbg31", "1"}});
    machine.run(2'000'000);
    EXPECT_EQ(sent, count);
    std::uint32_t received = 0;
    machine.read(sum, &received, sizeof received);
    EXPECT_EQ(received, count * (count + 1) / 2);
}
