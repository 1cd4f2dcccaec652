#include "Guest/BusWatcher.h"
#include "Guest/LeveledProgram.h"

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

// Tests resource partitioning (MPAM): each access to memory must carry the partition that software has chosen for the exception level.

namespace {

constexpr SysRegEncoding mpam3{3, 6, 10, 5, 0}, mpam2{3, 4, 10, 5, 0}, mpam1{3, 0, 10, 5, 0}, mpam0{3, 0, 10, 5, 1}, mpamidr{3, 0, 10, 4, 4},
    mpamhcr{3, 4, 10, 4, 0}, validMappings{3, 4, 10, 4, 1}, mappings1{3, 4, 10, 6, 1};
constexpr std::uint64_t enabled = 1ull << 63, ofKernel = 0x21000, ofApplication = 0x22000;
const host::Settings settings{{"has_qor_v8-4", "1"}, {"has_mpam", "1"}, {"mpam_has_hcr", "1"}, {"mpam_max_vpmr", "1"}, {"mpam_max_partid", "63"}};

// Partition and group for data accesses, as the registers have them
constexpr std::uint64_t context(std::uint64_t partition, std::uint64_t group) { return partition << 16 | group << 40; }

constexpr std::uint64_t label(std::uint64_t partition, std::uint64_t group, bool nonSecure) { return group << 55 | partition << 39 | std::uint64_t{nonSecure} << 38; }

void read(GuestProgram &program, std::uint64_t address)
{
    program.mov(4, address);
    program.load(5, 4);
}

}

TEST(Partitions, AreThoseOfTheLevelThatAccessesMemory)
{
    // The kernel has chosen partition 5, which its hypervisor maps to 9.
    LeveledProgram program({{mpam3, enabled | context(7, 2)}, {mpam1, context(5, 3)}, {mpam0, context(1, 4)},
                            {mpamhcr, 1 << 1}, {validMappings, 1 << 5}, {mappings1, 9 << 16}});
    read(program, ofKernel);
    program.goToEL0();
    read(program, ofApplication);
    program.exit(31);
    host::Machine machine("QOR_Sarnv8-A_MP", settings);
    program.loadInto(machine);
    std::map<std::uint64_t, std::uint64_t> labels;
    BusWatcher watcher(*machine.getCore().getState().memory,
                       [&](const BusWatcher::Read &read) { labels[read.address & ~0xFFFull] = read.channel->attributes.extendedId; });
    EXPECT_EQ(machine.run(1000).end, host::Machine::Result::Exited);
    EXPECT_EQ(labels[ofKernel], label(9, 3, true));
    EXPECT_EQ(labels[ofApplication], label(1, 4, true));
}

TEST(Partitions, OfASecureKernelAreItsOwnWhileItHasNoHypervisor)
{
    constexpr std::uint64_t hasHypervisor = 1 << 18;
    LeveledProgram program({{scrEL3, lowerIsAArch64 | hasHypervisor}, {mpam3, enabled}, {mpam1, context(5, 0)},
                            {mpamhcr, 1 << 1}, {validMappings, 1 << 5}, {mappings1, 9 << 16}});
    read(program, ofKernel);
    program.smc(0);
    read(program, ofKernel);
    program.exit(31);
    program.at(vectorsEL3 + fromLowerLevel);
    program.set(scrEL3, lowerIsAArch64);
    program.eret();
    host::Machine machine("QOR_Sarnv8-A_MP", settings);
    program.loadInto(machine);
    std::vector<std::uint64_t> labels;
    BusWatcher watcher(*machine.getCore().getState().memory, [&](const BusWatcher::Read &read) {
        if ((read.address & ~0xFFFull) == ofKernel)
            labels.push_back(read.channel->attributes.extendedId);
    });
    EXPECT_EQ(machine.run(1000).end, host::Machine::Result::Exited);
    EXPECT_EQ(labels, (std::vector{label(9, 0, false), label(5, 0, false)}));
}

TEST(Partitions, BelongToTheMonitorUntilItHandsThemOver)
{
    constexpr std::uint64_t trapsLower = 1ull << 62, trapsKernel = 1ull << 48;
    const struct {
        const char *rule;
        std::uint64_t monitor, hypervisor;
        SysRegEncoding reg;
        std::uint64_t vector;
    } cases[] = {
        {"the monitor traps", trapsLower, trapsKernel, mpam1, vectorsEL3 + fromLowerLevel},
        {"the hypervisor traps", 0, trapsKernel, mpam1, vectorsEL2 + fromLowerLevel},
        {"its trap is for one register", 0, trapsKernel, mpam0, 0},
        {"nobody hides the identification", 0, trapsKernel, mpamidr, 0},
    };
    for (const auto &[rule, monitor, hypervisor, reg, vector] : cases) {
        LeveledProgram program({{mpam2, hypervisor}, {mpam3, monitor}});
        constexpr unsigned accessTrap = 0x18;
        if (vector)
            program.exitWith(vector, vector < vectorsEL3 ? esrEL2 : SysRegEncoding{3, 6, 5, 2, 0}, 26, 6);
        program.mrs(5, reg);
        program.mov(5, 0);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, settings), std::to_string(vector ? accessTrap : 0)) << rule;
    }
}

TEST(Partitions, CanBeCountedInASpaceOfAnotherWorld)
{
    constexpr std::uint64_t ofLowerLevels = 1ull << 56, ofMonitor = 1ull << 55, isNonSecure = 1ull << 52, read = 1ull << 54;
    GuestProgram program;
    program.set(mpam3, enabled | ofLowerLevels | ofMonitor | isNonSecure);
    program.mrs(4, mpam1);
    program.mrs(5, mpam3);
    program.mov(6, enabled | read);
    program.subtract(4, 4, 6);
    program.mov(6, enabled | ofLowerLevels | ofMonitor | isNonSecure);
    program.subtract(5, 5, 6);
    program.add(4, 4, 5);
    program.exit(4);
    host::Settings withRealms{{"has_rme", "1"}, {"max_32bit_el", "-1"}, {"has_rndr", "1"}, {"has_v8_7_pmu_extension", "2"}, {"has_mpam", "1"}, {"mpam_has_altsp", "1"}};
    host::Machine machine("QOR_Sarn-A_MP", withRealms);
    program.loadInto(machine);
    EXPECT_EQ(machine.run(1000).exitCode, 0);

    constexpr std::uint64_t hypervisorChooses = 1ull << 57;
    for (const bool hasHypervisor : {false, true}) {
        LeveledProgram kernel({{scrEL3, lowerIsAArch64 | std::uint64_t{hasHypervisor}}, {mpam3, hypervisorChooses}, {mpam2, ofLowerLevels}});
        kernel.mrs(4, mpam1);
        kernel.extract(4, 4, 54, 1);
        kernel.exit(4);
        host::Machine other("QOR_Sarn-A_MP", withRealms);
        kernel.loadInto(other);
        EXPECT_EQ(other.run(1000).exitCode, hasHypervisor);
    }
}

TEST(Partitions, AreMappedForGuestsAndIgnoredInSecureStateWhenAsked)
{
    constexpr std::uint64_t isAArch64 = 1ull << 31, ofHost = 1ull << 34 | 1 << 27, ignoresSecure = 1ull << 61;
    const struct {
        const char *whose;
        std::uint64_t monitor, hypervisor, label;
    } cases[] = {
        {"a guest's application", nonSecure, isAArch64, label(9, 0, true)},
        {"a host's", nonSecure, isAArch64 | ofHost, label(5, 0, true)},
        {"a Secure one", 0, isAArch64, label(0, 0, false)},
    };
    for (const auto &[whose, monitor, hypervisor, expected] : cases) {
        LeveledProgram program({{scrEL3, lowerIsAArch64 | monitor}, {hcrEL2, hypervisor}, {mpam3, enabled | ignoresSecure}, {mpam0, context(5, 0)},
                                {mpamhcr, 1}, {validMappings, 1 << 5}, {mappings1, 9 << 16}}, el0);
        read(program, ofApplication);
        program.exit(31);
        host::Settings more = settings;
        more.insert(more.end(), {{"has_qor_v8-6", "1"}, {"mpam_frac", "1"}, {"mpamidr_has_sdeflt", "2"}});
        host::Machine machine("QOR_Sarnv8-A_MP", more);
        program.loadInto(machine);
        std::uint64_t found = 0;
        BusWatcher watcher(*machine.getCore().getState().memory, [&](const BusWatcher::Read &read) {
            if ((read.address & ~0xFFFull) == ofApplication)
                found = read.channel->attributes.extendedId;
        });
        EXPECT_EQ(machine.run(1000).end, host::Machine::Result::Exited);
        EXPECT_EQ(found, expected) << whose;
    }
}
