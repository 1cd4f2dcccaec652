#include "Core/Component/Core.h"
#include "Framework/TraceListener.h"
#include "Host/Machine.h"

#include <gtest/gtest.h>

#include <memory>
#include <sstream>
#include <string>
#include <vector>

namespace {

// Each step as a line: its instruction, exception, accesses, registers and target.
class StepLog {
public:
    explicit StepLog(host::Machine &machine)
        : registry(machine.getCore().getTraceRegistry())
    {
        listen("VALDO_INST", [](auto &event) { return "@" + hex(event.number("PC")) + " " + hex(event.number("OPCODE")) + "/" + hex(event.number("OPCODE_SIZE")); });
        listen("VALDO_EXC", [this](auto &event) { return nameOf("VALDO_EXC", "TYPE", event) + " +" + hex(event.number("VECTOR")); });
        listen("VALDO_LS", [](auto &event) { return (event.number("LOAD") ? "load " : "store ") + hex(event.number("ADDR")) + "/" + hex(event.bytes("DATA").size()); });
        listen("VALDO_REG", [](auto &event) { return event.text("NAME") + "=" + hex(event.number("VALUE")); });
        listen("VALDO_BR", [](auto &event) { return "to " + hex(event.number("TARGET_PC")); });
        listen("ArchMsg.Warning.ValdoReconstructor", [](auto &event) { return event.text("REASON"); });
        listeners.push_back(std::make_unique<kq::TraceListener>(*registry.FindTraceSource("VALDO_STEP"), [this](const kq::TraceEvent &) { steps.push_back(std::exchange(step, {})); }));
    }

    std::vector<std::string> steps;

private:
    static std::string hex(std::uint64_t value)
    {
        std::ostringstream text;
        text << std::hex << value;
        return text.str();
    }
    std::string nameOf(const char *source, const char *field, const kq::TraceEvent &event)
    {
        return registry.FindTraceSource(source)->FindField(field)->FindEnumName(static_cast<std::uint32_t>(event.number(field)));
    }
    void listen(const char *source, std::function<std::string(const kq::TraceEvent &)> describe)
    {
        listeners.push_back(std::make_unique<kq::TraceListener>(*registry.FindTraceSource(source), [this, describe](const kq::TraceEvent &event) {
            step += (step.empty() ? "" : ", ") + describe(event);
        }));
    }

    kq::ComponentTrace &registry;
    std::string step;
    std::vector<std::unique_ptr<kq::TraceListener>> listeners;
};

TEST(ExecutionSteps, TellEachInstructionWithAllThatItChanged)
{
    const std::uint32_t code[] = {
        0xd2820000, // mov x0, #0x1000
        0xd51ec000, // msr vbar_el3, x0
        0xa93ffc00, // stp x0, xzr, [x0, #-8]
        0xf8408401, // ldr x1, [x0], #8
        0xd4000003, // 10: smc #0
        0x14000000, // b .
    };
    const std::uint32_t handler[] = {0xd69f03e0}; // eret
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    machine.write(0, code, sizeof code);
    machine.write(0x1200, handler, sizeof handler);
    StepLog log(machine);
    machine.run(7);
    ASSERT_GE(log.steps.size(), 6u);
    log.steps.resize(6);
    EXPECT_EQ(log.steps, (std::vector<std::string>{
                             "@0 d2820000/4, X0=1000",
                             "@4 d51ec000/4, VBAR_EL3=1000",
                             "@8 a93ffc00/4, store ff8/8, store 1000/8",
                             "@c f8408401/4, load 1000/8, X0=1008, X1=0",
                             "@10 d4000003/4, AArch64 +200, ESR_EL3=5e000000, SPSR_EL3=3cd, ELR_EL3=14, to 1200",
                             "@1200 d69f03e0/4",
                         }));
}

TEST(ExecutionSteps, BeginWithTheResetAndShowT32AsManualsDo)
{
    host::Machine machine("QOR_Pravo-Ovrat", {});
    const std::uint32_t vectors[] = {0x20001000, 0x401};
    const std::uint16_t code[] = {
        0xf241, 0x2034, // movw r0, #0x1234
        0x4601,         // mov r1, r0
        0xb401,         // push {r0}
        0xdf00,         // svc #0, without a vector
    };
    machine.write(0, vectors, sizeof vectors);
    machine.write(0x400, code, sizeof code);
    StepLog log(machine);
    machine.run(4);
    ASSERT_GE(log.steps.size(), 4u);
    EXPECT_TRUE(log.steps[0].starts_with("MARCH +1,") && log.steps[0].ends_with("to 400")) << "the reset: " << log.steps[0];
    EXPECT_EQ(std::vector(log.steps.begin() + 1, log.steps.begin() + 4), (std::vector<std::string>{"@400 f2412034/4, R0=1234", "@404 4601/2, R1=1234", "@406 b401/2, store 20000ffc/4, MSP=20000ffc"}));
}

}
