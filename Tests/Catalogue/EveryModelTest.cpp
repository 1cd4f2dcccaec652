/*
 * Makes a machine of each catalogued model and checks that they all end, reset, restore, share
 * registers and take parameters alike. The helpers put small programs at address 0, fill system
 * registers with ones and read them back into maps by name. The tests then compare start counts,
 * register maps or whole checkpoints, either between two machines or before and after an event.
 * The names come from TargetInfoRegistry, except in the one test that goes through getProducts().
 * Machines live for one round of a loop at most, so no state passes from model to model.
 */
#include "Core/Component/Core.h"
#include "Core/Component/PowerChannel.h"
#include "Core/State/CoreState.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Framework/Signal.h"
#include "Host/Machine.h"
#include "Memory/CoreMemory.h"
#include "Host/SavedFiles.h"
#include "Registry/InternalCpuFactory.h"
#include "Registry/ParameterRow.h"
#include "Registry/ProcessorComponent.h"
#include "Registry/Product.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Questions that every model must answer alike, each with a loop over all models. Models that can't are listed there, with the reason.

namespace {

std::vector<Core *> coresOf(host::Machine &machine)
{
    // The pointers are borrowed from the machine and end with it. The cast to a reference throws
    // std::bad_cast if the model isn't a ProcessorComponent, while a component that isn't a Core
    // would yield a null pointer in the list.
    std::vector<Core *> cores;
    for (const auto &core : dynamic_cast<ProcessorComponent &>(machine.getModel()).getCores())
        cores.push_back(dynamic_cast<Core *>(core.get()));
    return cores;
}

bool isMProfile(host::Machine &machine)
{
    // Only the core that getCore() returns is asked, and its answer stands for the whole machine.
    return machine.getCore().getState().features.profile == CoreFeatures::MProfile;
}

// The values of all readable system registers by name. The table of AArch64 registers has them all.
std::map<std::string, std::uint64_t> registersOf(Core &core)
{
    std::map<std::string, std::uint64_t> values;
    core.getSystemRegisters().forEachRuvelRegister([&](std::uint32_t key, RuvelSystemRegister &reg) {
        // The index operator makes the entry with 0 before debugRead fills it, so each readable
        // register is in the map even if the read stores nothing. Registers of the same name share
        // one entry, and the last one visited wins.
        if (reg.isEverReadable())
            reg.debugRead(core.getState(), values[reg.getName()], key);
    });
    return values;
}

// Loads a program with which each core adds one to a word of memory when it starts, and then loops for ever, with or without WFI.
constexpr std::uint64_t startCount = 0x1000;
void loadCounter(host::Machine &machine, bool waits = true)
{
    // Both arrays have six words, so the size of a64 serves for either of them below. Only the
    // fifth word depends on "waits"; the branch behind it goes back to that word and not to the
    // start, so a core counts once per start.
    const std::uint32_t a64[] = {0xD2820000, 0xB9400001, 0x11000421, 0xB9000001, waits ? 0xD503207F : 0xD503201F, 0x17FFFFFF},
                            a32[] = {0xE3A00A01, 0xE5901000, 0xE2811001, 0xE5801000, waits ? 0xE320F003 : 0xE1A00000, 0xEAFFFFFD};
    // M-profile cores start through a vector table, so the first four halfwords are its first two
    // words: the stack pointer and the reset vector. The vector 9 is address 8 with the Thumb bit
    // set, which is where the code begins, at the fifth halfword.
    const std::uint16_t vectorsAndT32[] = {0x1000, 0x2000, 9, 0, 0x2001, 0x0300, 0x6801, 0x3101, 0x6001, static_cast<std::uint16_t>(waits ? 0xBF30 : 0xBF00), 0xE7FD};
    constexpr std::uint32_t none = 0;
    // The programs add to whatever the word holds, so it has to be 0 before the first core starts.
    machine.write(startCount, &none, sizeof none);
    if (isMProfile(machine))
        machine.write(0, vectorsAndT32, sizeof vectorsAndT32);
    else
        machine.write(0, machine.getCore().getState().isAArch64State() ? a64 : a32, sizeof a64);
}

// A port is connected to the signal inside, so an Input has to stay at its address as long as the
// connection is used. That is why they are kept in a deque, which doesn't move its elements when
// it grows at the end, as a vector would.
struct Input {
    std::string name;
    kq::Signal signal;
};

// Connects a signal to each input but clocks and resets. A model lists its ports when it is asked for one that it lacks.
std::deque<Input> connectInputs(host::Machine &machine)
{
    // The list of ports goes to the standard output, so that is captured around the call.
    // GetCapturedStdout also ends the capture and has to follow before anything else is printed.
    testing::internal::CaptureStdout();
    machine.getModel().findPort("");
    std::istringstream lines(testing::internal::GetCapturedStdout());
    std::deque<Input> inputs;
    for (std::string line; std::getline(lines, line);) {
        // A port's line starts with a tab, and its name reaches to the next tab: from
        // "\tirq\tinput" the search finds 4, and three characters from position 1 give "irq".
        // Without a second tab the rest of the line is the name. Other lines give no name and are
        // skipped.
        const std::string name = line.starts_with('\t') ? line.substr(1, line.find('\t', 1) - 1) : "";
        if (name.empty() || name.find("reset") != std::string::npos || name.find("clk") != std::string::npos)
            continue;
        Input &input = inputs.emplace_back(name);
        kq::Port &port = machine.getModel().findPort(name);
        // The input is already in the deque when it is tried, because the connection needs its
        // final address. It is taken out again if the port has another type, refuses the
        // connection or leaves the signal without a receiver for setValue, so that callers can
        // drive all that remain.
        if (!port.isCompatible(input.signal) || !kq::connectPorts(input.signal, port) || input.signal.setValue.isUnconnected())
            inputs.pop_back();
    }
    return inputs;
}

void writeOnes(Core &core, const std::function<bool(const std::string &name)> &isWanted)
{
    // Registers that can't be read back are left alone, as registersOf could not show an effect.
    // All 64 bits are written, whatever the register implements, and its own write decides what it
    // keeps.
    core.getSystemRegisters().forEachRuvelRegister([&](std::uint32_t key, RuvelSystemRegister &reg) {
        if (reg.isEverReadable() && reg.isEverWritable() && isWanted(reg.getName()))
            reg.write(core.getState(), ~std::uint64_t{0}, key);
    });
}

}

TEST(EveryModel, EndsWellWhileACoreHoldsAReservation)
{
    // A load-exclusive and an endless loop, in A32 and then in A64. The first two words jump to the A64 part, and do nothing in A32.
    constexpr std::uint32_t program[] = {0xD2800282, 0xD61F0040, 0xE3A01A01, 0xE1910F9F, 0xEAFFFFFE, 0xD2820001, 0x885F7C20, 0x14000000};
    constexpr std::uint16_t vectorsAndT32[] = {0x1000, 0, 9, 0, 0x2101, 0x0309, 0xE851, 0x0F00, 0xE7FE};
    // These models must end the run without a reservation; the comparison below is turned round
    // for them.
    const std::set<std::string> withoutExclusives = {"QOR_Pravo-Odmar", "QOR_Pravo-Opsel", "QOR_Prusk"};
    const auto names = TargetInfoRegistry::listNames();
    // Guards against an empty or shortened registry, with which the loop would pass without having
    // tested much.
    EXPECT_GT(names.size(), 80u);
    for (const std::string &name : names) {
        // The machine is destroyed at the end of each round, while the reservation is still held.
        // That destruction is part of what is tested.
        host::Machine machine(name, {});
        const CoreState &state = machine.getCore().getState();
        if (isMProfile(machine))
            machine.write(0, vectorsAndT32, sizeof vectorsAndT32);
        else
            machine.write(0, program, sizeof program);
        machine.run(100);
        // The two sides must differ: a model outside the set has to hold a reservation (true,
        // false), and one inside must not (false, true).
        EXPECT_NE(state.memory->hasReservation(), withoutExclusives.contains(name)) << name;
    }
}

TEST(EveryModel, GivesItsChoicesToThatOfTheArchitecture)
{
    for (const Product *const product : getProducts()) {
        if (product->get(&Product::cannotBeImitated) || product->get(&Product::generation) == ProductGeneration::Version7)
            continue;
        // Version 7 has been skipped above, so whatever isn't Version 8 here goes to the second
        // model. A single step is enough, since a refused product name shows as an exception.
        const char *const model = product->get(&Product::generation) == ProductGeneration::Version8 ? "QOR_Sarnv8-A_MP" : "QOR_Sarn-A_MP";
        EXPECT_NO_THROW(host::Machine(model, {{"impdef_regs_and_unpred_from_implementation", product->name}}).run(1)) << product->name;
    }
}

TEST(EveryModel, IsLikeNewAfterAPowerOnReset)
{
    // These are parts of names, so one entry excuses every register whose name contains it: "CVAL"
    // covers CNTP_CVAL_EL0 as well as CNTV_CVAL_EL0. A short entry can thus hide more registers
    // than intended.
    constexpr std::string_view mayDiffer[] = {
        "CVAL", "TVAL", "CNTVOFF", "CNTVCT", "CNTPCT", "CSSELR", "CCSIDR", "DLR", "DSPSR", "PMEVCNTR", "PMXEVCNTR", "PMOVS", "Key", // UNKNOWN by architecture
        "DBGPRCR",                                                                    // belongs to the debugger, and keeps its value over a reset
        "CLUSTER", "L2ACTLR", "L2CTLR", "L2ECTLR", "ERXMISC0",                        // belong to the cluster, not to the core
        "ISS_FAR", "IMP_FFR", "DL1D", "IL1D", "L2MERRSR", "IMP_CPUPPMCR_EL3", "RND", // keep their values over a reset in the products that have them
    };
    constexpr std::uint32_t loopsOfA64AndA32[] = {0x14000000, 0xEAFFFFFE};
    for (const std::string &name : TargetInfoRegistry::listNames()) {
        // Both machines go through the same reset and the same run, so the only difference between
        // them is whether ones were written before. M-profile models return an empty map, which
        // leaves nothing to compare.
        const auto afterReset = [&](bool isUsed) -> std::map<std::string, std::uint64_t> {
            host::Machine machine(name, {});
            if (isMProfile(machine))
                return {};
            Core &core = machine.getCore();
            kq::Port *reset = nullptr;
            // The first port found is kept: "cpuporeset" goes before "poreset", and a port without
            // an index before the first of an array.
            for (const char *const port : {"cpuporeset", "poreset"})
                for (kq::Port *const found : {machine.getModel().findPortIfExists(port), machine.getModel().findPortIfExists(port, 0)})
                    reset = reset ? reset : found;
            // The comparison is used as an index: 0 takes the A64 loop, and 1 the A32 loop if
            // there is no AArch64 state. The core then stays at address 0 behind the reset, so
            // that no program changes the registers.
            machine.write(0, &loopsOfA64AndA32[core.getState().asCoreStateRuvel() == nullptr], 4);
            if (isUsed)
                writeOnes(core, [](const std::string &) { return true; });
            if (reset) {
                kq::Signal line;
                kq::connectPorts(line, *reset);
                line.drive(true);
                line.drive(false);
            } else { // Some models have no such input and can only be reset as a whole, with their debug registers.
                machine.getModel().control.reset(0);
            }
            machine.run(10);
            return registersOf(core);
        };
        const auto fresh = afterReset(false), used = afterReset(true);
        for (const auto &[reg, value] : used)
            if (std::ranges::none_of(mayDiffer, [&](std::string_view part) { return reg.find(part) != std::string::npos; })) {
                // A register that only the used machine has makes at() throw, so the test fails
                // for it, too.
                EXPECT_EQ(value, fresh.at(reg)) << name << ": " << reg;
            }
    }
}

TEST(EveryModel, HasOneRegisterForWhatItsCoresShare)
{
    constexpr std::string_view withCopies[] = {"Hestra", "Hurlo", "Hibbet", "Ivrel"}; // products whose cores each have a copy of all cluster registers
    const std::set<std::string> ofEachCore = {"CLUSTERACTLR_EL1", "CLUSTERECTLR_EL1", "CLUSTERPWRDN_EL1", "IMP_CLUSTERPWRDN_EL1"}; // each core has its own
    for (const std::string &name : TargetInfoRegistry::listNames()) {
        host::Machine machine(name, {});
        if (isMProfile(machine) || std::ranges::any_of(withCopies, [&](std::string_view product) { return name.find(product) != std::string::npos; }))
            continue;
        // The same filter chooses what is written and what is compared. A register that wasn't
        // written would prove nothing, because separate copies also agree while they hold their
        // reset values.
        const auto isShared = [&](const std::string &reg) {
            return reg.find("CLUSTER") != std::string::npos && reg.find("THREADSID") == std::string::npos && !ofEachCore.contains(reg);
        };
        writeOnes(machine.getCore(), isShared);
        const auto first = registersOf(machine.getCore());
        // Cores of one model can have different registers, so only names that the first core has
        // as well are compared.
        for (Core *const core : coresOf(machine))
            for (const auto &[reg, value] : registersOf(*core))
                if (isShared(reg) && first.contains(reg)) {
                    EXPECT_EQ(value, first.at(reg)) << name << ": " << reg;
                }
    }
}

// Kernels move programs between cores, and with them pointers that have been signed.
TEST(EveryModel, SignsPointersAlikeOnAllCores)
{
    for (const std::string &name : TargetInfoRegistry::listNames()) {
        host::Machine machine(name, {});
        if (isMProfile(machine))
            continue;
        const auto algorithms = [](Core &core) {
            // Only bits 4 to 11 and 24 to 31 of the first register and bits 8 to 15 of the second
            // are compared; the cores may differ in all others. A register that a core lacks
            // counts as 0.
            constexpr std::uint64_t inISAR1 = 0xFF000FF0, inISAR2 = 0xFF00;
            const auto values = registersOf(core);
            const auto read = [&](const char *reg) { return values.contains(reg) ? values.at(reg) : 0; };
            return std::pair(read("ID_AA64ISAR1_EL1") & inISAR1, read("ID_AA64ISAR2_EL1") & inISAR2);
        };
        for (Core *const core : coresOf(machine))
            EXPECT_EQ(algorithms(*core), algorithms(machine.getCore())) << name;
    }
}

TEST(EveryModel, StartsAgainBehindEachReset)
{
    std::vector<std::pair<std::string, bool>> combinations;
    for (const std::string &model : TargetInfoRegistry::listNames())
        for (const bool waits : {true, false})
            combinations.emplace_back(model, waits);
    for (const auto &[model, waits] : combinations) {
        const std::string name = model + (waits ? ", waiting" : ", running");
        host::Machine machine(model, {});
        loadCounter(machine, waits);
        std::uint32_t starts = 0;
        // The count in memory goes on over all resets, so only its growth tells what an event has
        // started. With four cores it is 4 after the first run and 8 after a reset of the
        // simulation, and both calls return 4. Each call also moves "starts" on, so none may be
        // left out between two events.
        const auto newStarts = [&] {
            const std::uint32_t before = starts;
            machine.run(200'000);
            machine.read(startCount, &starts, sizeof starts);
            return starts - before;
        };
        // This is the number of cores that start by themselves, which can be lower than the number
        // that the model has. It is the measure for each later reset of the simulation.
        const std::uint32_t cores = newStarts();
        EXPECT_GE(cores, 1u) << name;
        machine.getModel().control.reset(0);
        EXPECT_EQ(newStarts(), cores) << name << ": reset of the simulation";

        // Where the port is an array, its first element is taken, so the signals reach one core
        // only and the others keep their state.
        const auto find = [&](const char *port) {
            kq::Port *const found = machine.getModel().findPortIfExists(port, 0);
            return found ? found : machine.getModel().findPortIfExists(port);
        };
        const std::uint32_t threads = machine.getCore().getState().features.multithreaded ? 2 : 1; // a core's reset input resets all its threads
        for (const char *const port : {"reset", "cpuporeset", "poreset", "sysreset", "hreset"}) {
            if (!find(port))
                continue;
            kq::Signal reset, halt;
            kq::connectPorts(reset, *find(port));
            reset.drive(true);
            reset.drive(false);
            // Nothing runs between the two edges, so the pulse itself has to be remembered until
            // the core runs again.
            EXPECT_EQ(newStarts(), threads) << name << ": " << port << " at once";
            reset.drive(true);
            EXPECT_EQ(newStarts(), 0u) << name << ": " << port << " holds it";
            reset.drive(false);
            EXPECT_EQ(newStarts(), threads) << name << ": " << port << " has held it";
            if (!find("halt"))
                continue;
            kq::connectPorts(halt, *find("halt"));
            halt.drive(true);
            reset.drive(true);
            reset.drive(false);
            // The halt input stops one thread only. With two threads the other one starts now,
            // which gives 1 and then 1 when the halt ends; with one thread it is 0 and then 1.
            EXPECT_EQ(newStarts(), threads - 1) << name << ": " << port << " while it is halted";
            halt.drive(false);
            EXPECT_EQ(newStarts(), 1u) << name << ": " << port << " has come while it was halted";
            halt.drive(true);
            machine.getModel().control.reset(0);
            EXPECT_EQ(newStarts(), cores - 1) << name << ": reset of the simulation while a core is halted";
            // The halt has to end before the next port is tried, since the counts expected there
            // assume that all cores have started.
            halt.drive(false);
            EXPECT_EQ(newStarts(), 1u) << name << ": reset of the simulation has come while it was halted";
        }
        // Models without a power channel yield null and skip this part.
        if (PowerChannel *const power = machine.getCore().getState().find<PowerChannel>()) {
            power->setPower(false);
            EXPECT_EQ(newStarts(), 0u) << name << ": switched off";
            power->setPower(true);
            EXPECT_EQ(newStarts(), 1u) << name << ": switched on";
            power->setPower(false);
            machine.getModel().control.reset(0);
            // The reset starts all cores again, the one that was switched off included, so the
            // count is "cores" and not one less.
            EXPECT_EQ(newStarts(), cores) << name << ": reset of the simulation while it is switched off";
        }
    }
}

// The levels of the inputs are part of the checkpoint: nobody drives the inputs again when it has been restored.
TEST(EveryModel, HeedsItsInputsBehindACheckpoint)
{
    for (const std::string &name : TargetInfoRegistry::listNames()) {
        host::Machine saved(name, {}), restored(name, {});
        // Only the saved machine gets signals. The restored one can know the levels from the
        // checkpoint alone, and it gets the program in the same way.
        auto inputs = connectInputs(saved);
        EXPECT_FALSE(inputs.empty()) << name;
        loadCounter(saved);
        saved.run(100);
        // The inputs rise after the run and directly before the copy, so the cores have not yet
        // run with the new levels when the state is taken.
        for (Input &input : inputs)
            input.signal.drive(true);
        copyState(saved, restored);
        for (host::Machine *const machine : {&saved, &restored}) {
            machine->run(100);
            // The reset makes both machines start again with the inputs still high, so levels that
            // were lost in the copy or by the reset can show up as a difference.
            machine->getModel().control.reset(0);
            machine->run(100);
        }
        EXPECT_EQ(differenceBetween(stateOf(saved), stateOf(restored)), "") << name;
    }
}

namespace {

using Settings = std::span<const std::pair<std::string, std::string>>;

// Looks for the settings that a model refuses.
void expectNoRefusal(const std::string &model, Settings settings)
{
    const std::set<std::string> needOthers = {"NUM_CORES", "ras_fhi_pin", "ras_eri_pin", "ras_cei_pin", "enable_ovalin_extension"}; // as their messages say
    try {
        host::Machine machine(model, {settings.begin(), settings.end()});
        loadCounter(machine);
        machine.run(100);
    } catch (const std::exception &error) {
        // A refused list is halved until a single setting is left that can be named: 5 settings
        // become 2 and 3, and so on. Settings that are refused only together pass once they are in
        // different halves, and are then not reported.
        if (settings.size() == 1) {
            EXPECT_TRUE(needOthers.contains(settings[0].first)) << model << ", " << settings[0].first << "=" << settings[0].second << ": " << error.what();
        } else {
            expectNoRefusal(model, settings.first(settings.size() / 2));
            expectNoRefusal(model, settings.subspan(settings.size() / 2));
        }
    }
}

}

// The limits of each range, many at once, at the first model that offers it
TEST(EveryModel, TakesTheValuesThatItOffers)
{
    // Holds the name and limits of each range over all models, so that a range shared by many
    // models costs only one trial.
    std::set<std::string> known;
    for (const std::string &model : TargetInfoRegistry::listNames()) {
        InternalCpuFactory *made = nullptr;
        std::string error;
        makeCpuFactory(model.c_str(), &made, &error);
        const std::unique_ptr<InternalCpuFactory> factory(made);
        std::vector<std::pair<std::string, std::string>> lowest, highest;
        for (const ModelPart &part : factory->getParts())
            for (const ParameterRow &row : part.parameters) {
                // The order matters: text parameters have no limits and must not get into the set,
                // and insert() reports false for a range that an earlier model has offered.
                if (row.type == zorvane::ParameterType::String || !known.insert(row.name + std::to_string(row.minimum) + " " + std::to_string(row.maximum)).second)
                    continue;
                const std::string name = (part.instanceName.empty() ? "" : part.instanceName + ".") + row.name;
                // A limit that is the default is left out, as the model uses it anyway. A range of
                // 1 to 8 with the default 1 only adds 8 to "highest".
                if (row.minimum != row.defaultValue)
                    lowest.emplace_back(name, std::to_string(row.minimum));
                if (row.maximum != row.defaultValue)
                    highest.emplace_back(name, std::to_string(row.maximum));
            }
        // The two lists need separate machines, since a parameter can be in both and can take only
        // one value at a time.
        expectNoRefusal(model, lowest);
        expectNoRefusal(model, highest);
    }
}
