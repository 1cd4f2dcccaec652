#include "Debug/ComponentTraces.h"
#include "Debug/Oski.h"
#include "EnvironmentSetting.h"
#include "Guest/ReadOnlyMemory.h"
#include "Guest/WaitingMemory.h"
#include "Host/SavedFiles.h"
#include "Host/TraceListener.h"
#include "Random/BusyProgram.h"
#include "Random/Effort.h"
#include "Registry/OskiProtocol.h"
#include "With.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <iostream>
#include <iterator>
#include <map>
#include <memory>
#include <random>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Debuggers and trace tools may do anything at any moment: between two instructions, and whenever they are told of something.
// The program that runs must end as it does without them. RANDOM_SEED=N tries a seed again, RANDOM_DEEDS=3,7 only these of its deeds.

namespace {

using namespace zorvane;
using host::TraceEvent, host::TraceListener;

struct Model {
    template <class Program>
    Model(const char *name, host::Settings settings, const Program &program, bool waits = false)
        : name(name)
        , settings(std::move(settings))
        , image(program.bytes())
        , data(std::begin(program.sharedData), std::end(program.sharedData))
        , exitCode(program.exitCode)
        , waits(waits)
    {
    }

    const char *name;
    host::Settings settings;
    std::vector<std::uint8_t> image;
    std::vector<std::uint64_t> data; // that parts of the program share
    int exitCode;
    bool waits; // others run while a core waits for the program's data
};
const Model models[] = {
    {"QOR_Sarnv8-A_MP", {{"NUM_CORES", "2"}}, BusyProgram(TranslatedProgram())},
    {"QOR_Sarnv8-R_MP", {{"NUM_CORES", "2"}, {"has_aarch64", "1"}}, BusyProgram(ProtectedProgram())},
    {"QOR_Pravo-Plovo", {}, BusyProgramM()},
    {"QOR_Pravo-Jarlo", {{"NUM_CORES", "2"}}, BusyProgram(TranslatedProgram())},
    {"QOR_Pravo-Ovrat", {}, BusyProgramM()},
};

const host::Settings dataCaches{{"NUM_CORES", "2"}, {"dcache-state_modelled", "1"}}, writeBuffer{{"NUM_CORES", "2"}, {"has_writebuffer", "1"}};
const host::Settings bufferedCaches = with(dataCaches, writeBuffer);
const Model waitingModels[] = {
    {"QOR_Sarnv8-A_MP", {{"NUM_CORES", "2"}}, BusyProgram(TranslatedProgram()), true},
    {"QOR_Sarnv8-A_MP", dataCaches, BusyProgram(TranslatedProgram()), true},
    {"QOR_Sarnv8-A_MP", writeBuffer, BusyProgram(TranslatedProgram()), true},
    {"QOR_Sarnv8-A_MP", bufferedCaches, BusyProgram(TranslatedProgram()), true},
    {"QOR_Sarn-A_MP", with(hasTransactions, {{"NUM_CORES", "2"}}), BusyProgram(TranslatedTransactionalProgram(), true), true},
    {"QOR_Sarn-A_MP", with(hasTransactions, dataCaches), BusyProgram(TranslatedTransactionalProgram(), true), true},
    {"QOR_Sarn-A_MP", with(hasTransactions, writeBuffer), BusyProgram(TranslatedTransactionalProgram(), true), true},
    {"QOR_Sarnv8-R_MP", {{"NUM_CORES", "2"}, {"has_aarch64", "1"}}, BusyProgram(ProtectedProgram()), true},
    {"QOR_Pravo-Ovrat", {}, BusyProgramM(), true},
};
constexpr std::uint64_t wholeProgram = 5'000'000; // the number of instructions, with all that is repeated

struct Random : std::mt19937 {
    std::uint32_t below(std::size_t limit) { return static_cast<std::uint32_t>((*this)() % limit); }
};

template <class Visit>
void forEachSource(host::Machine &machine, const Visit &visit)
{
    for (const auto &[name, interface] : machine.debugInterfaces()) {
        kq::ComponentTrace &traces = tracesOf(*interface);
        for (std::uint32_t i = 0; i < traces.GetNumTraceSources(); ++i)
            visit(name + ' ' + traces.GetTraceSource(i)->GetName(), *traces.GetTraceSource(i));
    }
}

// The debuggers and trace tools at a machine. Whenever they hear that it has stopped, they let it go on.
class Tools : OskiCallbackObj {
public:
    Tools(host::Machine &machine, const Model &model, bool &isLoadWanted)
        : machine(machine)
        , model(model)
        , isLoadWanted(isLoadWanted)
    {
        char flags[eventCount] = {};
        flags[ModeChange] = flags[Refresh] = 1;
        for (const auto &[name, interface] : machine.debugInterfaces()) {
            targets.push_back(dynamic_cast<Oski *>(interface->ObtainInterface("zorvane.Oski2", 0, nullptr)));
            OskiTargetFeatures_t features;
            targets.back()->OskiGetTargetFeatures(&features);
            if (features.pcRegister == oskiNone)
                continue;
            cores.push_back(targets.back());
            cores.back()->OskiXfaceAddCallback(this, flags);
        }
    }
    ~Tools()
    {
        for (Oski *core : cores)
            core->OskiXfaceRemoveCallback(this);
    }

    Oski &anyCore() { return *cores[random.below(cores.size())]; }
    // An address of the program's data, in the address space that the program uses
    OskiAddress_t anyData(Oski &core) { return inProgram(core, model.data[random.below(model.data.size())]); }
    static OskiAddress_t inProgram(Oski &core, std::uint64_t address)
    {
        std::vector<OskiMemSpaceInfo_t> spaces(10);
        std::uint32_t count = 0;
        core.OskiMemGetSpaces(0, static_cast<std::uint32_t>(spaces.size()), &count, spaces.data());
        const auto ofGuest = std::ranges::find(spaces, std::string_view("Guest"), &OskiMemSpaceInfo_t::name);
        return {0, ofGuest == spaces.end() ? 0 : ofGuest->id, address};
    }

    void listen(const std::function<bool(const std::string &name)> &isWanted)
    {
        forEachSource(machine, [&](const std::string &name, Vrex::v1::TraceSource &source) {
            if (isWanted(name))
                listeners.push_back(std::make_unique<TraceListener>(source, [](const TraceEvent &) {}));
        });
    }
    void setBreakpoint(Oski &core, OskiBptRequest_t request)
    {
        request.trigger = static_cast<std::uint8_t>(1 + random.below(3));
        request.continueExecution = random.below(2);
        std::uint32_t id = 0;
        if (core.OskiBptSet(&request, &id) == OskiStatusOk)
            breakpoints.emplace_back(&core, id);
    }
    // Reads the registers of a group, or all.
    std::vector<OskiReg_t> readRegisters(Oski &core, std::uint32_t group)
    {
        std::vector<OskiRegInfo_t> infos(5000);
        std::uint32_t count = 0;
        core.OskiRegGetMap(group, 0, static_cast<std::uint32_t>(infos.size()), &count, infos.data());
        std::vector<OskiReg_t> values;
        for (const OskiRegInfo_t &info : std::span(infos).first(count))
            if (group == oskiNone || info.access == OskiAccess::ReadWrite)
                values.push_back({info.number});
        core.OskiRegRead(static_cast<std::uint32_t>(values.size()), values.data(), &count);
        return values;
    }
    void setParameter(const char *name, std::int64_t number)
    {
        for (Oski *target : targets) {
            OskiParameterInfo_t info;
            const auto error = std::make_unique<OskiFactoryErrorMessage_t>();
            if (target->OskiGetParameterInfo(name, &info) != OskiStatusOk)
                continue;
            const OskiParameterValue_t value{.parameterId = info.id, .dataType = info.dataType, .intValue = number};
            target->OskiSetParameters(1, &value, error.get());
        }
    }
    // Saves or restores the machine, which may refuse that in the middle of an instruction.
    template <class Transfer>
    void transferState(const Transfer &transfer)
    {
        try {
            transfer();
        } catch (const std::runtime_error &error) {
            if (std::string_view(error.what()).find("in the middle of an") == std::string_view::npos)
                throw;
            std::cerr << "refused: " << error.what() << std::endl;
        }
    }

    // Begins the program anew if a tool has asked for that. The reset waits while an instruction is under way, and stores that have waited
    // go to memory with it.
    void loadAgain()
    {
        if (!isLoadWanted)
            return;
        machine.reset();
        isLoadWanted = machine.instructionCount() != 0;
        if (!isLoadWanted)
            machine.write(0, model.image.data(), model.image.size());
    }

    host::Machine &machine;
    const Model &model;
    Random random; // for the deed that is being done
    std::vector<Oski *> targets, cores;
    std::vector<std::unique_ptr<TraceListener>> listeners;
    std::vector<std::pair<Oski *, std::uint32_t>> breakpoints;
    std::unique_ptr<Directory> checkpoint;
    std::function<void()> whenTold = [] {}; // called once, with the next callback to the debugger
    bool &isLoadWanted;
    bool wasLoadWanted = false; // in the checkpoint

private:
    void modeChange(std::uint32_t mode, std::uint32_t) override
    {
        std::exchange(whenTold, [] {})();
        if (mode != OskiStop)
            return;
        loadAgain();
        cores.front()->OskiExecContinue();
    }
    void refresh(std::uint32_t) override { std::exchange(whenTold, [] {})(); }
};

constexpr struct {
    const char *name;
    void (*act)(Tools &);
} deeds[] = {
    {"listens to everything", [](Tools &tools) { tools.listen([](const std::string &) { return true; }); }},
    {"listens to the bus", [](Tools &tools) { tools.listen([](const std::string &name) { return name.ends_with("_ACCESS"); }); }},
    {"listens to something", [](Tools &tools) { tools.listen([&](const std::string &) { return tools.random.below(20) == 0; }); }},
    {"ceases to listen", [](Tools &tools) { tools.listeners.clear(); }},
    {"reads all registers", [](Tools &tools) { tools.readRegisters(tools.anyCore(), oskiNone); }},
    {"writes registers back", [](Tools &tools) {
         Oski &core = tools.anyCore();
         const std::vector<OskiReg_t> values = tools.readRegisters(core, 0);
         std::uint32_t done = 0;
         core.OskiRegWrite(static_cast<std::uint32_t>(values.size()), values.data(), &done);
     }},
    {"writes memory back", [](Tools &tools) {
         Oski &core = tools.anyCore();
         const OskiAddress_t address = tools.anyData(core);
         std::uint8_t bytes[8];
         std::uint32_t done = 0;
         if (core.OskiMemRead(address, 2, 4, bytes, &done) == OskiStatusOk)
             core.OskiMemWrite(address, 2, 4, bytes, &done);
     }},
    {"breaks where a core is", [](Tools &tools) {
         Oski &core = tools.anyCore();
         tools.setBreakpoint(core, {.address = tools.inProgram(core, tools.anyCore().OskiGetPC())});
     }},
    {"watches data", [](Tools &tools) {
         Oski &core = tools.anyCore();
         tools.setBreakpoint(core, {.address = tools.anyData(core), .size = 8, .type = OskiBptMemory});
     }},
    {"watches a register", [](Tools &tools) {
         Oski &core = tools.anyCore();
         const std::vector<OskiReg_t> registers = tools.readRegisters(core, 0);
         tools.setBreakpoint(core, {.address = {}, .type = OskiBptRegister, .registerNumber = registers[tools.random.below(registers.size())].number});
     }},
    {"catches an exception", [](Tools &tools) {
         Oski &core = tools.anyCore();
         std::vector<OskiBptDescription_t> list(100);
         std::uint32_t count = 0;
         core.OskiBptGetList(0, static_cast<std::uint32_t>(list.size()), &count, list.data());
         tools.breakpoints.emplace_back(&core, list[tools.random.below(count)].id);
         core.OskiBptConfigure(tools.breakpoints.back().second, true);
     }},
    {"clears its breakpoints", [](Tools &tools) {
         for (const auto &[core, id] : std::exchange(tools.breakpoints, {}))
             if (core->OskiBptClear(id) != OskiStatusOk) // an exception's, which is always there
                 core->OskiBptConfigure(id, false);
     }},
    {"steps", [](Tools &tools) { tools.anyCore().OskiExecSingleStep(1 + tools.random.below(100), false, false); }},
    {"stops", [](Tools &tools) { tools.anyCore().OskiExecStop(); }},
    {"has caches modelled", [](Tools &tools) {
         tools.setParameter("dcache-state_modelled", 1);
         tools.setParameter("icache-state_modelled", 1);
     }},
    {"saves", [](Tools &tools) {
         tools.transferState([&] {
             auto directory = std::make_unique<Directory>();
             tools.machine.save(directory->name());
             tools.checkpoint = std::move(directory);
             tools.wasLoadWanted = tools.isLoadWanted;
         });
     }},
    {"goes back", [](Tools &tools) {
         if (tools.checkpoint)
             tools.transferState([&] {
                 tools.machine.restore(tools.checkpoint->name());
                 tools.isLoadWanted = tools.wasLoadWanted;
             });
     }},
    {"begins anew", [](Tools &tools) {
         tools.machine.reset();
         tools.isLoadWanted = true;
         tools.anyCore().OskiExecStop();
     }},
    {"gives cores other turns", [](Tools &tools) { tools.machine.setSliceLength(1 + tools.random.below(tools.random.below(2) ? 20 : 5000)); }},
    {"takes memory away for a moment", [](Tools &tools) {
         const std::uint64_t page = tools.model.data[tools.random.below(tools.model.data.size())] & ~0xFFFull;
         for (const qx::accessMode mode : {qx::accessMode::Error, tools.model.waits ? qx::accessMode::Device : qx::accessMode::Memory})
             ramOf(tools.machine).setAccess(page, page + 0x1000, qx::accessType::ReadWrite, mode);
     }},
};

bool isWanted(unsigned deed)
{
    const char *const wanted = std::getenv("RANDOM_DEEDS");
    return !wanted || (',' + std::string(wanted) + ',').find(',' + std::to_string(deed) + ',') != std::string::npos;
}

// What a program does when no tool interferes.
struct Course {
    explicit Course(const Model &model)
    {
        host::Machine machine(model.name, model.settings);
        machine.write(0, model.image.data(), model.image.size());
        std::vector<std::unique_ptr<TraceListener>> listeners;
        forEachSource(machine, [&](const std::string &name, Vrex::v1::TraceSource &source) {
            listeners.push_back(std::make_unique<TraceListener>(source, [&count = events[name]](const TraceEvent &) { ++count; }));
        });
        machine.run(wholeProgram);
        instructions = machine.instructionCount();
        std::erase_if(events, [](const auto &event) { return event.second == 0; });
    }

    std::uint64_t instructions;
    std::map<std::string, unsigned> events; // and how often they come
};

// Says on standard error what the tools do, so that a failure shows it.
int exitCodeWithTools(const Model &model, unsigned seed)
{
    constexpr unsigned deedsOfOneRun = 12, eventsBefore = 20;
    const Course usual(model);
    Random random;
    random.seed(seed);
    WaitingMemory memory;
    bool isLoadWanted = false; // a tool wants the program to begin anew; memory still asks for it while the machine ends
    host::Machine machine(model.name, model.settings);
    machine.write(0, model.image.data(), model.image.size());
    Tools tools(machine, model, isLoadWanted);
    if (model.waits) {
        // On average, even the 8 accesses for a cache line take less than the time between two interrupts. Otherwise exclusive accesses could fail
        // for ever.
        const unsigned share = random.below(2) ? 1 : 100;
        memory.wait = [&, share, moments = Random(random)]() mutable {
            if (!isLoadWanted && moments.below(share) == 0)
                memory.advance(moments.below(share * 50'000));
        };
        std::vector<std::uint64_t> slow = model.data;
        if (random.below(2))
            slow.push_back(TranslatedProgram::level1);
        memory.serve(machine, slow);
    }
    machine.setSliceLength(1 + random.below(1000));
    for (unsigned number = 0; number < deedsOfOneRun; ++number) {
        const auto &deed = deeds[random.below(std::size(deeds))];
        const auto &[event, count] = *std::next(usual.events.begin(), random.below(usual.events.size()));
        const unsigned which = 1 + random.below(std::min(count, eventsBefore)), moment = random.below(8), seedOfDeed = random();
        const auto act = [&, number, seedOfDeed](const std::string &when) {
            std::cerr << number << ": " << deed.name << ' ' << when << std::endl;
            tools.random.seed(seedOfDeed);
            deed.act(tools);
        };
        machine.run(random.below(2 * usual.instructions / deedsOfOneRun));
        if (!isWanted(number))
            continue;
        if (moment < 3)
            act("between two instructions");
        else if (moment == 3)
            tools.whenTold = [=] { act("when a debugger is told of something"); };
        else
            forEachSource(machine, [&](const std::string &name, Vrex::v1::TraceSource &source) {
                if (name == event)
                    tools.listeners.push_back(std::make_unique<TraceListener>(source, [=, left = which](const TraceEvent &) mutable {
                        if (left && --left == 0)
                            act("when it hears of " + name);
                    }));
            });
    }
    host::Machine::Result result;
    do {
        while (isLoadWanted) { // once no core is waiting for memory any more
            machine.run(1000);
            tools.loadAgain();
        }
        result = machine.run(wholeProgram);
        // A tool may have had the program begin anew when it was about to end. By then it has overwritten some of itself.
        isLoadWanted |= machine.instructionCount() == 0;
    } while (isLoadWanted);
    std::cerr << "exit code " << result.exitCode << ' ' << result.message << std::endl;
    return result.exitCode;
}

}

// Each seed has a process of its own: the next one is tried in any case.
TEST(RandomDeedsDeathTest, OfToolsChangeNothingForAProgram)
{
    for (const unsigned seed : randomSeeds(15)) {
        const Model &model = models[seed % std::size(models)];
        EXPECT_EXIT(std::_Exit(exitCodeWithTools(model, seed) != model.exitCode), testing::ExitedWithCode(0), "") << "RANDOM_SEED=" << seed << " on " << model.name;
    }
}

TEST(RandomDeedsDeathTest, OfToolsChangeNothingWhereMemoryWaits)
{
    for (const unsigned seed : randomSeeds(std::size(waitingModels))) {
        const Model &model = waitingModels[seed % std::size(waitingModels)];
        const EnvironmentSetting annotation("KORVEX_DISABLE_TA", seed / std::size(waitingModels) % 2 ? "0" : "1");
        EXPECT_EXIT(std::_Exit(exitCodeWithTools(model, seed) != model.exitCode), testing::ExitedWithCode(0), "") << "RANDOM_SEED=" << seed << " on " << model.name;
    }
}
