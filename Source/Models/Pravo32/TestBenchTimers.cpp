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

    std::uint32_t getValue(std::uint32_t bank) override { return static_cast<std::uint32_t>(state.tpidrurw[bank]); }
    AccessOutcome setValue(std::uint32_t value, std::uint32_t bank) override
    {
        timers.command(core, value);
        return pokeValue(value, bank);
    }
    AccessOutcome pokeValue(std::uint32_t value, std::uint32_t bank) override
    {
        state.tpidrurw[bank] = value;
        return AccessOutcome::Allowed;
    }
    bool isBanked() const override { return true; }

private:
    TestBenchTimers &timers;
    CoreStateRuvel &state;
    const std::uint32_t core;
};

constexpr CoreSignal signals[] = {CoreSignal::Irq, CoreSignal::Fiq};

}

TestBenchTimers::TestBenchTimers(kq::Component &cluster, std::vector<CoreStateRuvel *> newCores)
    : cores(std::move(newCores))
    , clock(cluster.colonQualifiedName("test_bench_clock"), cluster.getSimulationContext(), cores)
    , ends(cores.size())
{
    clock.onWake = [this] { update(); };
}

void TestBenchTimers::listenTo(SysCoproc &registers, std::uint32_t core)
{
    registers.addRegister32("TPIDRURW", {13, 0, 0, 2}, std::make_shared<CommandRegister>(*this, *cores[core], core));
}

void TestBenchTimers::command(std::uint32_t core, std::uint32_t word)
{
    enum Command : std::uint32_t { StartIrq = 9, StopIrq = 11, StartFiq = 13, StopFiq = 15 };
    const std::uint32_t command = word >> 24, cycles = word & 0xFFFFFF;
    const Timer timer = command >= StartFiq ? Fiq : Irq;
    std::uint64_t &end = ends[core][timer];
    switch (command) {
    case StartIrq:
    case StartFiq:
        end = clock.now(core) + cycles;
        return clock.wakeAt(core, end);
    case StopIrq:
    case StopFiq:
        end = 0;
        return cores[core]->signalReleased(signals[timer]);
    }
}

void TestBenchTimers::update()
{
    for (std::uint32_t core = 0; core < cores.size(); ++core)
        for (const Timer timer : {Irq, Fiq})
            if (std::uint64_t &end = ends[core][timer]; end && clock.now(core) >= end) {
                end = 0;
                cores[core]->signalAsserted(signals[timer]);
            } else if (end) {
                clock.wakeAt(core, end);
            }
}

void TestBenchTimers::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("test_bench_timers");
    clock.serialize(serializer);
    serializer.start_array("ends", nullptr);
    for (auto &ofCore : ends)
        for (std::uint64_t &end : ofCore)
            serializer.field(nullptr, &end);
    serializer.end_array("ends");
    serializer.end_object("test_bench_timers");
}
