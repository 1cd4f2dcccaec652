/*
 * Lets software raise an IRQ or FIQ on its own core after a number of cycles. CommandRegister
 * hands each word that software writes to command(), which sets or cancels an alarm, and the
 * handler from the constructor asserts the core's input when an alarm ends. The input then stays
 * asserted until a stop command.
 */
#include "Models/Pravo32/TestBenchTimers.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Framework/Component.h"
#include "Framework/SerializationInterface.h"

#include <memory>

namespace {

class CommandRegister final : public SystemRegister<std::uint32_t> {
public:
    CommandRegister(TestBenchTimers &timers, CoreStateRuvel &state, std::uint32_t core) : SystemRegister({}, {}), timers(timers), state(state), core(core) {}

    std::uint32_t getValue(std::uint32_t bank) override { return static_cast<std::uint32_t>(state.tpidrEL0[bank]); }
    AccessOutcome setValue(std::uint32_t value, std::uint32_t bank) override
    {
        // The word is also stored, so software reads back what it wrote. pokeValue() alone stores
        // without starting or stopping a timer.
        timers.command(core, value);
        return pokeValue(value, bank);
    }
    AccessOutcome pokeValue(std::uint32_t value, std::uint32_t bank) override
    {
        state.tpidrEL0[bank] = value;
        return AccessOutcome::Allowed;
    }
    bool isBanked() const override { return true; }

private:
    TestBenchTimers &timers;
    CoreStateRuvel &state;
    const std::uint32_t core;
};

enum Timer : unsigned { Irq, Fiq, TimerCount };
constexpr CoreSignal signals[TimerCount] = {CoreSignal::Irq, CoreSignal::Fiq};

}

// The alarms are built from the member, which is declared before them and already filled; newCores
// has been moved from.
TestBenchTimers::TestBenchTimers(kq::Component &cluster, std::vector<CoreStateRuvel *> newCores)
    : cores(std::move(newCores))
    , alarms(cluster.colonQualifiedName("test_bench_clock"), cluster.getSimulationContext(), cores, TimerCount)
{
    alarms.onEnd = [this](unsigned core, unsigned timer) { cores[core]->inputs.drive(signals[timer], true); };
}

void TestBenchTimers::listenTo(SysCoproc &registers, std::uint32_t core)
{
    registers.addRegister32("TPIDRURW", {13, 0, 0, 2}, std::make_shared<CommandRegister>(*this, *cores[core], core));
}

void TestBenchTimers::command(std::uint32_t core, std::uint32_t word)
{
    enum Command : std::uint32_t { StartIrq = 9, StopIrq = 11, StartFiq = 13, StopFiq = 15 };
    // The top byte is the command and the rest a delay: 0x09000064 asserts IRQ 100 cycles from
    // now.
    const std::uint32_t command = word >> 24, cycles = word & 0xFFFFFF;
    // Unknown commands also give Irq here, but no case of the switch uses it.
    const Timer timer = command >= StartFiq ? Fiq : Irq;
    switch (command) {
    case StartIrq:
    case StartFiq:
        return alarms.set(core, timer, alarms.now(core) + cycles);
    case StopIrq:
    case StopFiq:
        // Cancelling covers a timer that still runs, lowering the input one that has ended.
        alarms.cancel(core, timer);
        return cores[core]->inputs.drive(signals[timer], false);
    }
}

void TestBenchTimers::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("test_bench_timers");
    alarms.serializeClock(serializer);
    serializer.start_array("ends", nullptr);
    // The entries have no names, so their order identifies them: core by core, IRQ before FIQ.
    for (unsigned core = 0; core < cores.size(); ++core)
        for (const Timer timer : {Irq, Fiq})
            serializer.field(nullptr, &alarms.endOf(core, timer));
    serializer.end_array("ends");
    serializer.end_object("test_bench_timers");
}
