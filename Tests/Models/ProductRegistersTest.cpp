// Tests system registers that only models of some products have: what they keep, who shares them, and which level opens them.

#include "Core/Component/Core.h"
#include "Core/Component/ProcessorCore.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Debug/Checkpoint/JSONSerialization.h"
#include "Guest/BusWatcher.h"
#include "Guest/LeveledProgram.h"
#include "Host/Machine.h"
#include "Host/Simulation.h"
#include "Registry/InternalCpuFactory.h"
#include "Registry/ProcessorComponent.h"
#include "Translator/InstructionPatches.h"

#include <gtest/gtest.h>

#include <array>
#include <stdexcept>

namespace {

// Builds simulated machines for named models, writes their system registers by encoding and
// compares what comes back after writes, restarts of one core and resets of the whole model.
// Registers wraps the register table of one core, so two of them on different cores show whether a
// register is shared. Questions of permission go to checkSystemRegisterAccess, which only tells
// the outcome, or to a small guest program that tries the access. PatchedCore fills slots for
// instruction patches through the same kind of registers, and these patches count only after the
// core has synchronised its context.
constexpr SysRegEncoding actlrEl2{3, 4, 1, 0, 1}, actlrEl3{3, 6, 1, 0, 1};

// Reads and writes the table of one core without naming an exception level, so a test needn't
// bring the core to EL3 to set a register of EL3. It keeps a reference, hence the machine has to
// outlive it.
struct Registers {
    explicit Registers(SysCoproc &table) : table(table) {}
    explicit Registers(host::Machine &machine) : table(machine.getCore().getSystemRegisters()) {}

    std::uint64_t read(SysRegEncoding reg)
    {
        // The result of the read isn't looked at. If the table leaves the value alone, 0xBAD comes
        // back, which no test expects.
        std::uint64_t value = 0xBAD;
        table.readRuvelRegister(reg.key(), value);
        return value;
    }
    void write(SysRegEncoding reg, std::uint64_t value) { table.writeRuvelRegister(reg.key(), value); }

    SysCoproc &table;
};

}

TEST(ProductRegisters, KeepWhatCanBeWrittenUntilAReset)
{
    constexpr struct {
        const char *model, *name;
        SysRegEncoding encoding;
        // What a write of ones leaves is made up of bits that took the write and bits that are
        // fixed. CLUSTERPMCR_EL1 goes from 0x41413000 to 0x41413001, so only bit 0 changes. Where
        // both values are equal, as for CPUAMCFGR_EL0, the write has no effect.
        std::uint64_t afterReset, afterOnes;
    } cases[] = {
        {"QOR_Pravo-Folby", "CPUACTLR_EL1", {3, 1, 15, 2, 0}, 0x90CA000, 0x10007FFEE400},
        {"QOR_Pravo-Fiskel", "CPUACTLR_EL1", {3, 1, 15, 2, 0}, 0x90CA000, 0x10007FDEE400},
        {"QOR_Pravo-Gadrel", "CPUECTLR_EL1", {3, 1, 15, 2, 1}, 0x1B00000000, 0x5B00000047},
        {"QOR_Pravo-Gumbra", "CHICKENPOW_EL1", {3, 0, 15, 0, 2}, 0, 0x3FF},
        {"QOR_K4417_902", "CHICKENPOW_EL1", {3, 0, 15, 0, 2}, 0, 0x3FF},
        {"QOR_Pravo-Furno", "CPUACTLR_EL1", {3, 0, 15, 1, 0}, 0x20000000040000, 0x3FF11EE3843C00},
        {"QOR_Pravo-Halvo", "CPUECTLR_EL1, which merges", {3, 0, 15, 1, 4}, 0xFFF0, 0xFCFFF3},
        {"QOR_Pravo-Halvo", "CPUAMEVTYPER3_EL0", {3, 3, 15, 10, 3}, 0, 0x3FF},
        {"QOR_Kavlo-Kiplo", "CPUAMCFGR_EL0", {3, 3, 15, 10, 6}, 0x3F04, 0x3F04},
        {"QOR_Pravo-Folby", "PMCEID0_EL0", {3, 3, 9, 12, 6}, 0x42DB0F3F, 0x42DB0F3F},
        {"QOR_Pravo-Hurlo", "CPUAMCFGR_EL0", {3, 3, 15, 2, 1}, 0x11003F06, 0x11003F06},
        {"QOR_Pravo-Hurlo", "CPUECTLR_EL1", {3, 0, 15, 1, 4}, 0x6000000B40543000, 0xFFF8CBFFF7FCB3F9},
        {"QOR_Pravo-Kaldo", "IMP_CPUACTLR2_EL1", {3, 0, 15, 1, 1}, 0, 0xFFFF7FFFFFFFFFFF},
        {"QOR_Vindar", "IMP_CPUACTLR3_EL1", {3, 0, 15, 1, 2}, 0x40000000000, 0x7FFC7F03FFFE3F},
        {"QOR_Torvik", "ACTLR_EL3", actlrEl3, 0, 0x1F83},
        {"QOR_Vindar", "ERXADDR_EL1, which the cluster's record lacks", {3, 0, 5, 4, 3}, 0, 0},
        {"QOR_Pravo-Furno", "CLUSTERACTLR_EL1", {3, 0, 15, 3, 3}, 0x1C0100, 0xCFFFFF7C},
        {"QOR_Pravo-Halvo", "CLUSTERPMCR_EL1", {3, 0, 15, 5, 0}, 0x41413000, 0x41413001},
        {"QOR_Pravo-Kaldo", "IMP_CLUSTERECTLR_EL1", {3, 0, 15, 3, 4}, 0x340000000512, 0x3C00000387F2},
        {"QOR_Pravo-Jarlo", "IMP_CPUACTLR2_EL1", {3, 0, 15, 1, 1}, 0x44000A7A46B, 0x3FFFFFFFFFFF},
    };
    for (const auto &[model, name, encoding, afterReset, afterOnes] : cases) {
        host::Machine machine(model, {});
        Registers registers(machine);
        EXPECT_EQ(registers.read(encoding), afterReset) << model << ": " << name;
        registers.write(encoding, ~0ull);
        EXPECT_EQ(registers.read(encoding), afterOnes) << model << ": " << name;
        // Resets the whole model and not only a core, so that registers of the cluster lose the
        // ones too.
        machine.getModel().control.reset(0);
        EXPECT_EQ(registers.read(encoding), afterReset) << model << ": " << name;
    }
}

// While one core is reset, the others go on. What a shared unit keeps for the core is still there afterwards.
TEST(ProductRegisters, OfSharedUnitsOutliveTheResetOfACore)
{
    constexpr struct {
        const char *model, *name;
        SysRegEncoding encoding;
        // Has to differ from the value after a reset, or the last expectation of the loop fails.
        // It also has to consist of bits that can be written or are set anyway, since it is read
        // back unchanged.
        std::uint64_t value;
    } cases[] = {
        {"QOR_Pravo-Furno", "CLUSTERL3HIT_EL1", {3, 0, 15, 4, 5}, 0x55},
        {"QOR_Pravo-Halvo", "CLUSTERPARTCR_EL1", {3, 0, 15, 4, 3}, 0x21},
        {"QOR_Pravo-Furno", "CLUSTERTHREADSID_EL1", {3, 0, 15, 4, 0}, 3},
        {"QOR_Pravo-Kaldo", "IMP_CLUSTERPWRDN_EL1", {3, 0, 15, 3, 6}, 1},
        {"QOR_Pravo-Jarlo", "IMP_CLUSTERL3HIT_EL1", {3, 0, 15, 4, 5}, 0x55},
        {"QOR_Pravo-Hurlo", "CLUSTERPMCNTENSET_EL1", {3, 0, 15, 5, 1}, 3},
        {"QOR_Pravo-Hurlo", "CLUSTERL3HIT_EL1", {3, 0, 15, 4, 5}, 0x55},
        {"QOR_Pravo-Folby", "L2CTLR", {3, 1, 11, 0, 2}, 0x1000021},
        {"QOR_Vindar", "ERXCTLR_EL1 of the cluster's record", {3, 0, 5, 4, 1}, 1},
    };
    for (const auto &[model, name, encoding, value] : cases)
        for (const std::uint32_t core : {0, 1}) {
            // Either core has a turn as the one that writes and is then restarted. The machine is
            // new each time, so nothing is left over from the other core's turn.
            host::Machine machine(model, {{"NUM_CORES", "2"}});
            Registers registers(machine.getCore(core).getSystemRegisters());
            registers.write(encoding, value);
            EXPECT_EQ(registers.read(encoding), value) << model << ": " << name;
            // Restarts this core alone, whereas control.reset below resets the model with its
            // shared units.
            machine.getCore(core).getState().restart(true);
            EXPECT_EQ(registers.read(encoding), value) << model << ": " << name << ", core " << core;
            machine.getModel().control.reset(0);
            // Shows that the register does have a reset, and isn't just one that nothing clears.
            EXPECT_NE(registers.read(encoding), value) << model << ": " << name;
        }
}

TEST(ProductRegisters, OfAClusterAreTheSameForAllItsCores)
{
    constexpr SysRegEncoding clusterConfiguration{3, 0, 15, 3, 0}, busQuality{3, 0, 15, 4, 4}, monitorControl{3, 0, 15, 5, 0}, countEnables{3, 0, 15, 5, 1};
    const struct {
        const char *model;
        host::Settings settings;
        // Counts all cores of the machine and can differ from the setting: QOR_Kavlo-Kelbin has 16
        // for a NUM_CORES of 8. The last core has this number less one as its index.
        std::uint32_t cores;
    } cases[] = {
        {"QOR_Pravo-Furno", {{"NUM_CORES", "9"}}, 9},
        {"QOR_Kavlo-Kelbin", {{"NUM_CORES", "8"}}, 16},
        {"QOR_Pravo-Furnox4_Pravo-Halvox4", {}, 8},
        {"QOR_Pravo-Kaldo", {{"NUM_CORES", "8"}}, 8},
        {"QORPravoJarlox4JX_Vindarx4JX_Torvikx2JX", {}, 10},
    };
    for (const auto &[model, settings, cores] : cases) {
        SCOPED_TRACE(model);
        host::Machine machine(model, settings);
        Registers first(machine), last(machine.getCore(cores - 1).getSystemRegisters());
        // Only three bits are compared, so nine cores give 8 & 7 = 0 and sixteen give 15 & 7 = 7.
        EXPECT_EQ(first.read(clusterConfiguration) & 7, (cores - 1) & 7);
        first.write(busQuality, 0x3);
        first.write(countEnables, 1);
        // This write goes from the last core to the first, the two before it the other way, so
        // that sharing is tested in both directions.
        last.write(monitorControl, 1);
        EXPECT_EQ(last.read(busQuality), 3u);
        EXPECT_EQ(last.read(countEnables), 1u);
        machine.getCore(cores - 1).getState().restart(true);
        // Only the bit that was written is compared, since the register can have fixed bits as
        // well, such as 0x41413000 on QOR_Pravo-Halvo.
        EXPECT_EQ(first.read(monitorControl) & 1, 1u) << "only one core has been reset";
        // The signal is connected before it is driven, or the port wouldn't hear the pulse. It is
        // lowered again so that the cluster isn't held in reset while the register is read.
        kq::Signal reset;
        kq::connectPorts(reset, machine.getModel().findPort("sporeset"));
        reset.drive(true);
        reset.drive(false);
        EXPECT_EQ(last.read(monitorControl) & 1, 0u) << "the cluster has been reset";
    }
}

// A write from EL1 or EL2 needs the permission of the levels above.
TEST(ProductRegisters, AreOpenedToLowerLevelsByTheAuxiliaryControlRegisters)
{
    using enum AccessOutcome;
    constexpr SysRegEncoding controlOfFolby{3, 1, 15, 2, 0}, controlOfFurno{3, 0, 15, 1, 0};
    constexpr struct {
        const char *model;
        SysRegEncoding encoding;
        bool el2Opens, el3Opens;
        // The level that stops the write, if one does. EL2 has no say over Secure EL1: on
        // QOR_Pravo-Folby with only EL3 open, Secure EL1 may write while Non-secure EL1 traps to
        // EL2. There, EL2's permission is also enough for Non-secure EL1, but QOR_Pravo-Gadrel
        // wants both and traps to EL3.
        AccessOutcome nonSecureEl1, secureEl1, el2;
    } cases[] = {
        {"QOR_Pravo-Folby", controlOfFolby, false, false, TrapToEl2, TrapToEl3, TrapToEl3},
        {"QOR_Pravo-Folby", controlOfFolby, true, false, Allowed, TrapToEl3, TrapToEl3},
        {"QOR_Pravo-Folby", controlOfFolby, false, true, TrapToEl2, Allowed, Allowed},
        {"QOR_Pravo-Gadrel", controlOfFolby, true, false, TrapToEl3, TrapToEl3, TrapToEl3},
        {"QOR_Pravo-Gadrel", controlOfFolby, true, true, Allowed, Allowed, Allowed},
        {"QOR_Pravo-Furno", controlOfFurno, true, false, Allowed, TrapToEl3, TrapToEl3},
        {"QOR_Kavlo-Kiplo", controlOfFurno, true, false, TrapToEl3, TrapToEl3, TrapToEl3},
    };
    for (const auto &[model, encoding, el2Opens, el3Opens, nonSecureEl1, secureEl1, el2] : cases) {
        const std::string name = std::string(model) + (el2Opens ? " EL2" : "") + (el3Opens ? " EL3" : "");
        host::Machine machine(model, {});
        Registers registers(machine);
        // A bool is written as 0 or 1, so bit 0 is the permission for the registers tested here,
        // and all other permissions stay 0.
        registers.write(actlrEl2, el2Opens);
        registers.write(actlrEl3, el3Opens);
        // Asks what a write would do without making one. The second argument is false for a write;
        // the check of reads below passes true.
        const auto write = [&](bool nonSecure, unsigned level) { return registers.table.checkSystemRegisterAccess(encoding.key(), false, nonSecure, level); };
        EXPECT_EQ(write(true, 1), nonSecureEl1) << name;
        EXPECT_EQ(write(false, 1), secureEl1) << name;
        EXPECT_EQ(write(true, 2), el2) << name;
        // EL3 and EL0 have no columns because their outcomes are the same in all rows: no level
        // above EL3 could refuse, and at EL0 the register is UNDEFINED whatever the permissions
        // are.
        EXPECT_EQ(write(false, 3), Allowed) << name;
        EXPECT_EQ(write(true, 0), Undefined) << name;
        EXPECT_EQ(registers.table.checkSystemRegisterAccess(encoding.key(), true, true, 1), Allowed) << name << ": reads need no permission";
    }
}

// An application's access is trapped to the hypervisor, or UNDEFINED if that doesn't trap it.
TEST(ProductRegisters, OfSomeProductsAreHiddenFromApplicationsToo)
{
    // TIDCP of HCR_EL2, which traps accesses to registers that the architecture leaves to the
    // implementation.
    constexpr std::uint64_t hidesImplementation = 1 << 20;
    // The handlers exit with the exception class plus one, so that class 0, an unknown reason,
    // doesn't look like an exit with zero. A trapped access to a system register has class 0x18,
    // or 24, which gives 25; an UNDEFINED one has class 0 and gives 1.
    const std::string trapped = std::to_string(0x18 + 1), undefined = "1";
    const struct {
        const char *model;
        SysRegEncoding reg;
        const std::string &result;
    } cases[] = {
        {"QOR_Pravo-Folby", {3, 3, 15, 0, 0}, trapped}, {"QOR_Pravo-Folby", {3, 1, 15, 3, 0}, trapped},   {"QOR_Pravo-Folby", {3, 1, 15, 2, 0}, undefined},
        {"QOR_Pravo-Furno", {3, 0, 15, 0, 0}, trapped}, {"QOR_Kavlo-Kelbin", {3, 3, 15, 0, 0}, undefined}, {"QOR_Pravo-Kaldo", {3, 0, 15, 14, 6}, undefined},
    };
    for (const auto &[model, reg, result] : cases) {
        // Bit 31 makes EL1 use AArch64, which its handler below needs.
        LeveledProgram program({{hcrEL2, 1ull << 31 | hidesImplementation}});
        // Both levels get the same handler, each with its own syndrome register, because a trap to
        // the hypervisor arrives at EL2 but an UNDEFINED instruction of EL0 at EL1.
        for (const auto &[vector, syndrome] : {std::pair{vectorsEL1, esrEL1}, {vectorsEL2, esrEL2}}) {
            // The handler is placed at the vector, so the position in the main program is
            // remembered and taken up again afterwards.
            const std::uint64_t back = program.here();
            program.at(vector + fromLowerLevel);
            program.mrs(5, syndrome);
            // The class is in the upper six bits of the lower word of the syndrome, bits 26 to 31.
            program.extract(5, 5, 26, 6);
            program.addConstant(5, 5, 1);
            program.exit(5);
            program.at(back);
        }
        program.goToEL0();
        program.mrs(5, reg);
        // Only a read that raises no exception gets here, as the handlers have exits of their own.
        program.exit(31);
        EXPECT_EQ(outcomeOf(program, {}, model), result) << model << std::hex << " " << reg.key();
    }
}

// Bit 4 lets lower levels use Kiplo's monitor, bit 30 keeps them from Hurlo's.
TEST(ProductRegisters, OfActivityMonitorsAreGuardedAgainstReadsToo)
{
    constexpr struct {
        const char *model;
        SysRegEncoding counter, permission;
        // As the two bits have opposite senses, open is 0x10 for Kiplo and 0 for Hurlo. The same
        // value goes to the control registers of EL2 and EL3.
        std::uint64_t open, closed;
    } cases[] = {{"QOR_Kavlo-Kiplo", {3, 3, 15, 9, 2}, {3, 3, 15, 10, 7}, 0x10, 0}, {"QOR_Pravo-Hurlo", {3, 3, 15, 4, 2}, {3, 3, 15, 2, 3}, 0, 0x40000000}};
    for (const auto &[model, counter, permission, open, closed] : cases) {
        host::Machine machine(model, {});
        Registers registers(machine);
        // Sets both control registers anew in each call, so the calls don't depend on each other.
        // Only the permission for EL0, written between the first two, stays.
        const auto outcome = [&](std::uint64_t el2, std::uint64_t el3, unsigned level, bool isRead = true) {
            registers.write(actlrEl2, el2);
            registers.write(actlrEl3, el3);
            return registers.table.checkSystemRegisterAccess(counter.key(), isRead, true, level);
        };
        // EL1 stops EL0 as long as the permission is missing, although EL2 and EL3 are open. This
        // has to come before the permission is written.
        EXPECT_EQ(outcome(open, open, 0), AccessOutcome::TrapToEl1) << model;
        registers.write(permission, 1);
        EXPECT_EQ(outcome(open, open, 0), AccessOutcome::Allowed) << model;
        EXPECT_EQ(outcome(closed, open, 1), AccessOutcome::TrapToEl2) << model;
        EXPECT_EQ(outcome(open, closed, 2), AccessOutcome::TrapToEl3) << model;
        // The counter can only be read, so a write is UNDEFINED even if all levels are open.
        EXPECT_EQ(outcome(open, open, 2, false), AccessOutcome::Undefined) << model;
    }
}

// AArch32 has names of its own for them, and in Secure state a copy that AArch64 finds at EL3.
TEST(ProductRegisters, AreThereForAArch32)
{
    constexpr struct {
        const char *model, *name;
        Cp15Encoding encoding;
        SysRegEncoding secure, nonSecure;
    } cases[] = {
        {"QOR_Pravo-Gadrel", "I-L1 Data 0 Register", {15, 0, 0, 0}, {3, 0, 15, 0, 0}, {3, 0, 15, 0, 0}},
        {"QOR_Pravo-Halvo", "ATTBCR", {15, 0, 7, 0}, {3, 6, 15, 7, 0}, {3, 0, 15, 7, 0}},
        {"QOR_Pravo-Furno", "ATTBCR", {15, 0, 7, 0}, {3, 6, 15, 7, 0}, {3, 0, 15, 7, 0}},
    };
    for (const auto &[model, name, encoding, secure, nonSecure] : cases) {
        host::Machine machine(model, {});
        Registers registers(machine);
        SystemRegister<std::uint32_t> *const reg = registers.table.findRegister32(encoding);
        // Ends the whole test if there is no such register, because the pointer is used right
        // below.
        ASSERT_TRUE(reg) << model;
        EXPECT_EQ(reg->getName(), name);
        // The second argument chooses the copy, 0 for Secure and 1 for Non-secure. On
        // QOR_Pravo-Gadrel both encodings are the same register, so the first value has to be read
        // back before the second one is written.
        reg->setValue(0x11, 0);
        EXPECT_EQ(registers.read(secure), 0x11u) << model;
        reg->setValue(0x22, 1);
        EXPECT_EQ(registers.read(nonSecure), 0x22u) << model;
    }
}

TEST(ProductRegisters, ShowWhatTheClusterIsToPowerDown)
{
    constexpr SysRegEncoding wanted{3, 0, 15, 3, 6}, status{3, 0, 15, 3, 7};
    host::Machine machine("QOR_Pravo-Furno", {});
    Registers registers(machine);
    EXPECT_EQ(registers.read(status), 0u);
    // Three bits are written, but the status shows only the lower two of them: 7 becomes 3.
    registers.write(wanted, 7);
    EXPECT_EQ(registers.read(status), 3u);
}

TEST(ProductRegisters, TellThePlatformOfCoherencyAndAreSharedByTheCoresOfACluster)
{
    InternalCpuFactory *made = nullptr;
    ASSERT_EQ(makeCpuFactory("QOR_Pravo-Folby", &made, nullptr), InternalCpuFactory::Success);
    // The factory, and the component below, come back as raw pointers that the test has to free,
    // so each gets an owner right after the check for success.
    const std::unique_ptr<InternalCpuFactory> factory(made);
    host::Simulation simulation;
    kq::Component *component = nullptr;
    std::string error;
    ASSERT_EQ(factory->instantiate(&component, &simulation, "cluster", {{"NUM_CORES", "4"}}, &error), InternalCpuFactory::Success) << error;
    const std::unique_ptr<kq::Component> cluster(component);

    struct Platform {
        void hear(kq::Signal::State level) { isCoherent = level == kq::Signal::Set; }
        bool isCoherent = false;
    } platform;
    kq::Signal input;
    input.setValue.addBehaviour<&Platform::hear>(&platform);
    // The port has an element for each core. Index 3 belongs to the last of the four, whose
    // register is written below.
    kq::connectPorts(cluster->findPort("smpen", 3), input);
    EXPECT_TRUE(cluster->findPortIfExists("rvbaraddr", 0)) << "a name of the product";
    EXPECT_FALSE(cluster->findPortIfExists("rvbar", 0));

    const auto &cores = dynamic_cast<ProcessorComponent &>(*cluster).getCores();
    Registers first(cores[0]->getSystemRegisters()), last(cores[3]->getSystemRegisters());
    constexpr SysRegEncoding extendedControl{3, 1, 15, 2, 1}, level2Control{3, 1, 11, 0, 2}, peripheralBase{3, 1, 15, 3, 0};
    kq::ValuePort64 base;
    kq::connectPorts(base, cluster->findPort("periphbase"));
    base.setValue(0x2C040000);
    // The base is on the port before the core restarts, and the register is read after that.
    cores[3]->getState().restart(false);
    EXPECT_EQ(last.read(peripheralBase), 0x2C040000u);
    // Bit 6 raises the core's smpen port. The first core still reads 0 afterwards, so each core
    // has its own copy, unlike level2Control below.
    last.write(extendedControl, 0x40);
    EXPECT_TRUE(platform.isCoherent);
    EXPECT_EQ(first.read(extendedControl), 0u);
    EXPECT_EQ(last.read(level2Control), 0x3000000u) << "the number of cores, less one";
    // The write replaces the number of cores too, so the first core reads 0x21 and not 0x3000021.
    last.write(level2Control, 0x21);
    EXPECT_EQ(first.read(level2Control), 0x21u);
}

TEST(ProductRegisters, IdentifyTheMonitorsAndTheFloatingPointUnit)
{
    constexpr struct {
        const char *model;
        // Bits 11 to 15 of PMCR_EL0 hold the number of event counters: 0x4000 >> 11 is 8 for
        // QOR_Pravo-Gorsk, and 0x3000 >> 11 is 6 for the others.
        std::uint32_t monitors, floatingPoint;
    } cases[] = {
        {"QOR_Pravo-Gorsk", 0x41024000, 0x41034080},
        {"QOR_Pravo-Folby", 0x41033000, 0x41034031}, // with the revision
        {"QOR_Kavlo-Kuvra", 0x41103000, 0x41034080},
        {"QOR_Pravo-Kaldo", 0x3000, 0x41034080},
    };
    for (const auto &[model, monitors, floatingPoint] : cases) {
        host::Machine machine(model, {});
        // The mask drops the lowest eleven bits, which control the monitors and don't identify
        // them.
        EXPECT_EQ(Registers(machine).read({3, 3, 9, 12, 0}) & 0xFFFFF800, monitors) << model;
        EXPECT_EQ(machine.getCore().getState().features.fpsid, floatingPoint) << model;
    }
}

TEST(ProductRegisters, SayWhichDeviceRandomNumbersComeFrom)
{
    constexpr SysRegEncoding base{3, 6, 15, 3, 0}, number{3, 6, 15, 3, 1}, random{3, 3, 2, 4, 0}, reseeded{3, 3, 2, 4, 1};
    constexpr std::uint64_t device = 0x50000, slot = 32, first = 0x1234, second = 0x5678, zero = 1 << 30;
    host::Machine machine("QOR_Kavlo-Kuvra", {});
    // Memory stands in for the device. Slot 1 begins 32 bytes behind the base, at 0x50020, and the
    // number for the reseeded register lies 16 bytes further on, at 0x50030.
    machine.write(device + slot, &first, sizeof first);
    machine.write(device + slot + 16, &second, sizeof second);
    Registers registers(machine);
    // The low bits of the base don't count either: 0x51234 still leads to the device at 0x50000.
    registers.write(base, device | 0x1234);
    registers.write(number, 0x801); // the upper bits don't count
    EXPECT_EQ(registers.read(random), first);
    EXPECT_EQ(registers.read(reseeded), second);
    registers.write(base, 0xFFFF00000000);
    EXPECT_EQ(registers.read(random), 0u);
    // A value of 0 could be a random number as well, so the guest learns from the Z flag, bit 30,
    // that it got none.
    EXPECT_EQ(machine.getCore().getState().getNZCV(), zero);
}

TEST(ProductRegisters, TellTheDeviceWhoWantsRandomNumbers)
{
    constexpr SysRegEncoding random{3, 3, 2, 4, 0};
    for (const std::uint64_t state : {std::uint64_t{0}, nonSecure}) {
        host::Machine machine("QOR_Kavlo-Kuvra", {});
        CoreStateRuvel &core = machine.getCore().getRuvelState();
        std::vector<bool> seen;
        // Keeps for each read on the bus whether it was marked Non-secure. The watcher has to
        // exist before the register is read.
        const BusWatcher watcher(*core.memory, [&](const BusWatcher::Read &read) { seen.push_back(read.channel->attributes.attributes & qx::MemoryAttributes::NonSecure); });
        Registers registers(machine);
        registers.write(scrEL3, lowerIsAArch64 | state);
        // At EL3 a core is Secure whatever scrEL3 says, so it has to go to EL1 first for the bit
        // to decide.
        core.exceptionReturnTo(0, el1);
        registers.read(random);
        // The vector has one element, so the register must cause exactly one read on the bus.
        EXPECT_EQ(seen, std::vector{state == nonSecure});
    }
}

namespace {

// A core whose firmware can patch instructions.
class PatchedCore {
public:
    // Bits for the control register of a slot, to be combined. goesOn joins a slot to the next
    // one, which then applies only to the instruction that follows a match; secure and atEL1 admit
    // a security state and a level.
    static constexpr std::uint64_t enabled = 1, secure = 1 << 4, atEL1 = 1 << 7, goesOn = 1 << 12, behind = 1 << 22;

    // Throws if the component can't be made, since a constructor has no result to check. The
    // factory is freed on return, while the component lives on in cluster.
    explicit PatchedCore(const char *model)
    {
        InternalCpuFactory *made = nullptr;
        makeCpuFactory(model, &made, nullptr);
        const std::unique_ptr<InternalCpuFactory> factory(made);
        kq::Component *component = nullptr;
        std::string error;
        if (factory->instantiate(&component, &simulation, "cluster", {{"instruction_patching", "1"}}, &error) != InternalCpuFactory::Success)
            throw std::runtime_error(error);
        cluster.reset(component);
        core = dynamic_cast<ProcessorComponent &>(*cluster).getCores()[0].get();
    }

    // Fills one slot. An instruction matches if it equals word after masking with bits: with 0x10
    // and 0xF0, 0x11 matches because 0x11 & 0xF0 is 0x10. The patch isn't used until the caller
    // synchronises the core's context.
    void patch(std::uint64_t slot, std::uint64_t rules, std::uint64_t word, std::uint64_t bits)
    {
        constexpr SysRegEncoding selection{3, 6, 15, 8, 0}, control{3, 6, 15, 8, 1}, opcode{3, 6, 15, 8, 2}, mask{3, 6, 15, 8, 3};
        Registers registers(core->getSystemRegisters());
        registers.write(selection, slot);
        EXPECT_EQ(registers.read(selection), slot) << "before it counts";
        // Control, opcode and mask belong to the selected slot. Without the barrier the three
        // writes would still go to the slot that was selected before.
        state().instructionSynchronizationBarrier();
        registers.write(control, rules);
        registers.write(opcode, word);
        registers.write(mask, bits);
    }
    Core &component() { return dynamic_cast<Core &>(*core); }
    CoreState &state() { return core->getState(); }
    InstructionPatches &patches() { return *state().find<InstructionPatches>(); }

private:
    // Declared before the cluster, which was made with a pointer to it, so that it is destroyed
    // later.
    host::Simulation simulation;
    std::unique_ptr<kq::Component> cluster;
    // Belongs to the cluster and is valid only as long as that is.
    ProcessorCore *core;
};

}

TEST(ProductRegisters, LetFirmwarePatchInstructions)
{
    constexpr std::uint64_t clearsExclusive = 1 << 23;
    PatchedCore core("QOR_Pravo-Furno");
    // Slot 0 names neither a level nor a security state and asks for no effect; it only leads on
    // to slot 1.
    core.patch(0, core.enabled | core.goesOn, 0x10, 0xF0);
    core.patch(1, core.enabled | core.secure | core.atEL1 | core.behind | clearsExclusive, 0x20, 0xF0);
    InstructionPatches &patches = core.patches();
    // patch() has run two barriers by now. They make a selection count, but not the patches.
    EXPECT_TRUE(patches.empty()) << "until the core synchronises";
    core.state().contextSynchronization();
    // The order of the rows matters, because the patches remember a match of slot 0. 0x22 is
    // patched right after 0x11, but not a second time, as no 0x11 stands directly before it. The
    // later pairs fail because slot 1 wants EL1 and Secure state.
    const struct {
        const char *rule;
        std::uint64_t opcode;
        unsigned level;
        bool nonSecure, isPatched;
    } instructions[] = {
        {"the first of two", 0x11, 1, false, false}, {"the second", 0x22, 1, false, true},        {"the second alone", 0x22, 1, false, false},
        {"the first again", 0x11, 0, false, false},  {"the second at EL0", 0x22, 0, false, false}, {"the first", 0x11, 1, true, false},
        {"the second in the other security state", 0x22, 1, true, false},
    };
    for (const auto &[rule, word, level, nonSecure, isPatched] : instructions) {
        const InstructionPatches::Action action = patches.match(word, level, nonSecure);
        EXPECT_EQ(action.isBehind && action.clearsExclusive, isPatched) << rule;
    }
}

TEST(ProductRegisters, PatchInstructionsForOneExecutionStateOfEL3)
{
    constexpr std::uint64_t clearsExclusive = 1 << 23, notWithAArch64 = 1 << 10, notWithAArch32 = 1 << 11;
    for (const bool isAArch64 : {false, true}) {
        PatchedCore core("QOR_Pravo-Furno");
        // The width takes effect with the restart below, and the slots are filled only after that.
        core.component().getRuvelState().setResetRegisterWidth(isAArch64);
        core.state().restart(true);
        const std::uint64_t always = core.enabled | core.secure | core.atEL1 | core.behind | clearsExclusive;
        // Each slot excludes one execution state, so exactly one of them is left. With AArch64 it
        // is slot 1, which matches 0x20.
        core.patch(0, always | notWithAArch64, 0x10, 0xF0);
        core.patch(1, always | notWithAArch32, 0x20, 0xF0);
        core.state().contextSynchronization();
        // The level passed is that of the instruction, EL1 in both cases. What decides is the
        // state in which the core was restarted.
        EXPECT_EQ(core.patches().match(0x10, 1, false).clearsExclusive, !isAArch64);
        EXPECT_EQ(core.patches().match(0x20, 1, false).clearsExclusive, isAArch64);
    }
}

TEST(ProductRegisters, LeaveAllPatchesAloneWhileTheSelectedOneDoesNotExist)
{
    constexpr SysRegEncoding selectedOpcode{3, 6, 15, 8, 2};
    constexpr std::uint64_t clearsExclusive = 1 << 23;
    PatchedCore core("QOR_Pravo-Furno"); // six patches, but a selector of three bits
    const std::uint64_t always = core.enabled | core.secure | core.atEL1 | core.behind | clearsExclusive;
    core.patch(0, always, 0x10, 0xF0);
    // The slots are 0 to 5. Slot 6 can still be selected, and patch() reads the 6 back, but what
    // it writes then is dropped, so the opcode reads as 0.
    core.patch(6, always, 0x20, 0xF0);
    EXPECT_EQ(Registers(core.component().getSystemRegisters()).read(selectedOpcode), 0u);
    core.state().contextSynchronization();
    // Slot 0 still has its own rules, so the writes for slot 6 didn't end up there.
    EXPECT_TRUE(core.patches().match(0x10, 1, false).clearsExclusive);
    EXPECT_FALSE(core.patches().match(0x20, 1, false).clearsExclusive);
}

TEST(ProductRegisters, OfNewerCoresAskForBarriersWithOtherBits)
{
    // ofFurno has three bits that mean something on QOR_Pravo-Furno, among them bit 23, which
    // clears the exclusive monitor in the tests above. On these models a patch with them must ask
    // for none of the three effects.
    constexpr std::uint64_t synchronizesData = 1ull << 35, synchronizesContext = 1ull << 42, ofFurno = 1ull << 36 | 1ull << 31 | 1ull << 23;
    for (const char *model : {"QOR_Vindar", "QOR_Torvik", "QOR_Pellin"}) {
        PatchedCore core(model);
        const std::uint64_t always = core.enabled | core.secure | core.atEL1 | core.behind;
        core.patch(0, always | synchronizesData, 0x10, 0xF0);
        core.patch(1, always | synchronizesContext, 0x20, 0xF0);
        core.patch(7, always | ofFurno, 0x30, 0xF0);
        core.state().contextSynchronization();
        // Gives the effects in a fixed order: data barrier, context barrier, clearing of the
        // exclusive monitor.
        const auto barriers = [&](std::uint64_t word) {
            const InstructionPatches::Action action = core.patches().match(word, 1, false);
            return std::array{action.synchronizesData, action.synchronizesContext, action.clearsExclusive};
        };
        EXPECT_EQ(barriers(0x10), (std::array{true, false, false})) << model;
        EXPECT_EQ(barriers(0x20), (std::array{false, true, false})) << model;
        EXPECT_EQ(barriers(0x30), (std::array{false, false, false})) << model;

        // The mode in the type decides the direction, as the same serialize both saves and
        // restores.
        cp::JSONSerialization<cp::SerializationMode::Write> saved(nullptr);
        core.component().serialize(nullptr, &saved);
        // This core gets no patches of its own and isn't synchronised, so a match below can only
        // come from the saved state.
        PatchedCore restored(model);
        cp::JSONSerialization<cp::SerializationMode::Read> state(nullptr, saved.getDocument());
        restored.component().serialize(nullptr, &state);
        EXPECT_TRUE(restored.patches().match(0x10, 1, false).synchronizesData) << model << ", restored";
    }
}
