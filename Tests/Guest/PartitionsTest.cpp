/*
 * Runs small programs and single loads at chosen exception levels, and compares the label that
 * each read carries on the bus with what the MPAM registers ask for. The programs set up the
 * registers from EL3 and then read known pages, while a BusWatcher collects the extended IDs by
 * page or in order. LabelTrial does it for whole tables of register changes instead: it sets the
 * controls, returns to a level, runs one load from a fresh page and describes what the watcher has
 * seen. Further tests look at the registers themselves, at who traps them and which bits they
 * hold.
 */
#include "Guest/BusWatcher.h"
#include "Guest/LeveledProgram.h"
#include "Guest/LevelTrial.h"

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"

#include <gtest/gtest.h>

#include <map>
#include <sstream>
#include <string>
#include <vector>

// Tests what accesses to memory carry: whose they are, and the partition (MPAM) that software has chosen for the exception level.

namespace {

// validMappings has a bit for each virtual partition, and mappings1 has 16 bits for each of 4 to
// 7. So 1 << 5 with 9 << 16 maps partition 5 to 9, as several tests do.
constexpr SysRegEncoding mpam3{3, 6, 10, 5, 0}, mpam2{3, 4, 10, 5, 0}, mpam1{3, 0, 10, 5, 0}, mpam0{3, 0, 10, 5, 1}, mpamidr{3, 0, 10, 4, 4},
    mpamhcr{3, 4, 10, 4, 0}, validMappings{3, 4, 10, 4, 1}, mappings1{3, 4, 10, 6, 1};
constexpr std::uint64_t enabled = 1ull << 63, ofKernel = 0x21000, ofApplication = 0x22000;
const host::Settings settings{{"has_qor_v8-4", "1"}, {"has_mpam", "1"}, {"mpam_has_hcr", "1"}, {"mpam_max_vpmr", "1"}, {"mpam_max_partid", "63"}};

// Partition and group for data accesses, as the registers have them
constexpr std::uint64_t context(std::uint64_t partition, std::uint64_t group) { return partition << 16 | group << 40; }

// The layout on machines without the output_attributes of LabelTrial: the space is bit 38 alone,
// whereas partitionIn reads bits 37 and 38. The two aren't interchangeable.
constexpr std::uint64_t label(std::uint64_t partition, std::uint64_t group, bool nonSecure) { return group << 55 | partition << 39 | std::uint64_t{nonSecure} << 38; }

// Gives each register numbers of its own, so that a label tells which one was used: numbers(1) is
// partition 1 and group 6 for data, "1.6", and partition 31 for fetches. EL1 shows as 2.7, EL2 as
// 3.8 and EL3 as 4.9.
constexpr std::uint64_t numbers(std::uint64_t number) { return (number + 30) | number << 16 | (number + 5) << 40; } // the first for fetches
// The mappings lead partitions 0 to 3 to 20 to 23, and 0xF makes all four valid. MPAMHCR is 0, so
// nothing is mapped until a row sets its bits.
const Control registers[] = {
    {"SCR_EL3", scrEL3, bits({0, 10})},
    {"HCR_EL2", hcrEL2, bits({31})},
    {"MPAM0", mpam0, numbers(1)},
    {"MPAM1", mpam1, numbers(2)},
    {"MPAM2", mpam2, numbers(3)},
    {"MPAM3", mpam3, numbers(4) | enabled},
    {"MPAMHCR", mpamhcr, 0},
    {"MPAMVPMV", validMappings, 0xF},
    {"MPAMVPM0", {3, 4, 10, 6, 0}, 20 | 21 << 16 | 22ull << 32 | 23ull << 48},
};

// Loads at an exception level, and shows how they are labelled on the bus: partition, group and space.
class LabelTrial : LevelTrial {
public:
    // The watcher's callback uses place and seen through this. They are declared before it, so
    // they exist before the first read and outlast it. It ignores other addresses, such as that of
    // the instruction.
    LabelTrial(const char *model, host::Settings more)
        : LevelTrial(model, with(std::move(more)), registers)
        , watcher(*machine.getCore().getState().memory, [this](const BusWatcher::Read &read) {
            if (read.address == place)
                seen = read.channel->attributes;
        })
    {
        const std::uint32_t load = 0xF9400120; // ldr x0, [x9]
        machine.write(code, &load, sizeof load);
    }

    // Gives one description for each level, with a space between levels and " / " between states:
    // " /" is added before a state and " " before each level, except at the very start.
    std::string labelsOf(const Changes &changes, const std::vector<LevelStates> &states, std::string (*describe)(const qx::MemoryAttributes &) = partitionIn)
    {
        std::string labels;
        for (const LevelStates &state : states) {
            labels += labels.empty() ? "" : " /";
            for (const std::uint32_t level : state.levels) {
                setControls(changes, state.changes);
                // Changes to system registers need not count for later instructions before a
                // context synchronization, and the load must use the new ones.
                core.instructionSynchronizationBarrier();
                // place moves before the load, as the watcher compares with it, and goes on rising
                // from one call to the next. Should a load not reach the bus, seen keeps the label
                // of the one before.
                core.x[9] = place += pageSize; // which the bus hasn't seen: others are accessed directly
                core.exceptionReturnTo(code, level);
                machine.run(1);
                labels += (labels.empty() ? "" : " ") + describe(seen);
            }
        }
        return labels;
    }

private:
    static constexpr std::uint64_t code = 0x10000, pageSize = 0x1000;
    static host::Settings with(host::Settings more)
    {
        // The limits of 50 matter to the rows that choose partitions 50 and 51 and groups 55 and
        // 56. The layout of the extended ID has to agree with the shifts in partitionIn.
        more.insert(more.end(), {{"mpam_has_hcr", "1"}, {"mpam_max_vpmr", "1"}, {"mpam_max_partid", "50"}, {"mpam_max_pmg", "50"}, {"output_attributes", "ExtendedID[62:55]=MPAM_PMG, ExtendedID[54:39]=MPAM_PARTID, ExtendedID[38:37]=MPAM_SP"}});
        return more;
    }

    static std::string partitionIn(const qx::MemoryAttributes &seen)
    {
        // 6 << 55 | 1 << 39 | 1 << 37, for example, becomes "1.6n".
        const std::uint64_t label = seen.extendedId;
        return std::to_string(label >> 39 & 0xFFFF) + '.' + std::to_string(label >> 55 & 0xFF) + "snor"[label >> 37 & 3];
    }

    std::uint64_t place = 0x20000;
    qx::MemoryAttributes seen;
    BusWatcher watcher;
};

// Overwrites registers 4 and 5 of the program.
void read(GuestProgram &program, std::uint64_t address)
{
    program.mov(4, address);
    program.load(5, 4);
}

}

// Bit 1 of MPAMHCR maps only the kernel's partition; the application's would need bit 0, so it
// stays 1. Groups aren't mapped: the kernel keeps its 3. EL3 has 7 and 2, which would show if its
// own choice were used for lower levels.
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
    // By page, and the last read of a page counts. A page that was never read gives 0, which
    // neither expected label is.
    std::map<std::uint64_t, std::uint64_t> labels;
    BusWatcher watcher(*machine.getCore().getState().memory,
                       [&](const BusWatcher::Read &read) { labels[read.address & ~0xFFFull] = read.channel->attributes.extendedId; });
    EXPECT_EQ(machine.run(1000).end, host::Machine::Result::Exited);
    EXPECT_EQ(labels[ofKernel], label(9, 3, true));
    EXPECT_EQ(labels[ofApplication], label(1, 4, true));
}

TEST(Partitions, OfASecureKernelAreItsOwnWhileItHasNoHypervisor)
{
    // With this bit and without bit 0 in SCR_EL3, Secure state has an EL2, and partition 5 is
    // mapped to 9. The smc leads to the handler below, which clears the bit, and the second read
    // carries 5 itself.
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
    // A list rather than a map, as both reads are of the same page and their order matters. A
    // further read there would fail the test, too.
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
    // The first is a bit of MPAM3_EL3, the second of MPAM2_EL2. When both are set, the trap goes
    // to EL3.
    constexpr std::uint64_t trapsLower = 1ull << 62, trapsKernel = 1ull << 48;
    const struct {
        const char *rule;
        std::uint64_t monitor, hypervisor;
        SysRegEncoding reg;
        // 0 where no trap is expected.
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
        // The handler exits with bits 26 to 31 of the syndrome, 0x18 = 24 for a trapped register
        // access. The comparison picks ESR_EL2 or ESR_EL3 and relies on the vectors of EL2 lying
        // below those of EL3.
        if (vector)
            program.exitWith(vector, vector < vectorsEL3 ? esrEL2 : SysRegEncoding{3, 6, 5, 2, 0}, 26, 6);
        program.mrs(5, reg);
        // Replaces what was read, so that the program exits with 0 if nothing traps, whatever the
        // register holds.
        program.mov(5, 0);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, settings), std::to_string(vector ? accessTrap : 0)) << rule;
    }
}

TEST(Partitions, CanBeCountedInASpaceOfAnotherWorld)
{
    constexpr std::uint64_t ofLowerLevels = 1ull << 56, ofMonitor = 1ull << 55, isNonSecure = 1ull << 52, read = 1ull << 54;
    GuestProgram program;
    // MPAM1_EL1 isn't written: it shows bit 63 of MPAM3_EL3 and, in bit 54, that the alternative
    // space is in use. Each register is subtracted from the value expected of it, and the sum of
    // the differences is the exit code, 0 if both agree.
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
    // The flag becomes bit 0 of SCR_EL3. With it the kernel is Non-secure and under EL2, whose bit
    // 56 then gives it the alternative space, so bit 54 reads as 1. Without it the kernel is
    // Secure with no EL2, and that bit has no effect.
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
    // All three cases choose partition 5 at EL0, with a mapping to 9. Only a guest's application
    // is mapped. With both bits of ofHost, EL0 belongs to the host and keeps 5, and bit 61 of
    // MPAM3_EL3 gives Secure software partition 0.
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

// Partition, group and space ("s" Secure, "n" Non-secure, "o" Root, "r" a realm's) at each exception level, by the bits that are the other way
// round than usual. For a new row, leave the last column empty: the test prints it.
TEST(Partitions, AreThoseOfLevelAndStateUnderEachControl)
{
    constexpr auto el0 = LevelStates::el0, el1 = LevelStates::el1, el2 = LevelStates::el2, el3 = LevelStates::el3;
    const Change secure{"SCR_EL3", bits({0})}, secureHypervisor{"SCR_EL3", bits({0, 18})}, host{"HCR_EL2", bits({27, 34})}, realm{"SCR_EL3", bits({62})};
    // The parts between slashes in the labels below follow this order: Non-secure, Secure without
    // a hypervisor, Secure with one, and a host with its applications, where EL1 isn't tried.
    const std::vector<LevelStates> states = {{{}, {el0, el1, el2, el3}}, {{secure}, {el0, el1}}, {{secureHypervisor}, {el0, el1, el2}}, {{host}, {el0, el2}}};
    const std::vector<LevelStates> withRealms = {{{}, {el0, el1, el2}}, {{secure}, {el1}}, {{realm}, {el0, el1, el2, el3}}};
    // Bits are flipped in the usual numbers. Bits 20 and 21 add 48 to partitions: 2 becomes 50,
    // which is in range, and 3 becomes 51, which turns the whole label into 0.0. Bits 44 and 45
    // add 48 to groups: 7 and 8 become 55 and 56, and only the group falls back to 0. With bit 8
    // of MPAMHCR applications have the kernel's partition, and bit 1 rather than bit 0 decides
    // whether it is mapped: 2.7 with bits 0 and 8, 22.7 with bits 1 and 8.
    const struct {
        const std::vector<LevelStates> &states;
        Changes changes;
        const char *what, *labels;
    } cases[] = {
        {states, {}, "nothing", "1.6n 2.7n 3.8n 4.9s / 1.6s 2.7s / 1.6s 2.7s 3.8s / 1.6n 3.8n"},
        {states, {{"MPAM3", bits({63})}}, "disabled", "0.0n 0.0n 0.0n 0.0s / 0.0s 0.0s / 0.0s 0.0s 0.0s / 0.0n 0.0n"},
        {states, {{"MPAM3", bits({61})}}, "Secure software has no partition", "1.6n 2.7n 3.8n 0.0s / 0.0s 0.0s / 0.0s 0.0s 0.0s / 1.6n 3.8n"},
        {states, {{"MPAM3", bits({60})}}, "Secure software has Non-secure partitions", "1.6n 2.7n 3.8n 4.9n / 1.6n 2.7n / 1.6n 2.7n 3.8n / 1.6n 3.8n"},
        {states, {{"MPAMHCR", bits({0})}}, "the hypervisor maps applications' partitions", "21.6n 2.7n 3.8n 4.9s / 1.6s 2.7s / 21.6s 2.7s 3.8s / 1.6n 3.8n"},
        {states, {{"MPAMHCR", bits({1})}}, "... the kernel's", "1.6n 22.7n 3.8n 4.9s / 1.6s 2.7s / 1.6s 22.7s 3.8s / 1.6n 3.8n"},
        {states, {{"MPAMHCR", bits({0, 8})}}, "... applications', which have the kernel's", "2.7n 2.7n 3.8n 4.9s / 2.7s 2.7s / 2.7s 2.7s 3.8s / 1.6n 3.8n"},
        {states, {{"MPAMHCR", bits({1, 8})}}, "... the kernel's, which applications have, too", "22.7n 22.7n 3.8n 4.9s / 2.7s 2.7s / 22.7s 22.7s 3.8s / 1.6n 3.8n"},
        {states, {{"MPAMHCR", bits({0, 1})}, {"MPAMVPMV", bits({1, 2})}}, "... to nothing valid", "0.6n 0.7n 3.8n 4.9s / 1.6s 2.7s / 0.6s 0.7s 3.8s / 1.6n 3.8n"},
        {states, {{"MPAM1", bits({20, 21})}, {"MPAM2", bits({20, 21})}}, "partitions 50, the last one, and 51", "1.6n 50.7n 0.0n 4.9s / 1.6s 50.7s / 1.6s 50.7s 0.0s / 1.6n 0.0n"},
        {states, {{"MPAM1", bits({44, 45})}, {"MPAM2", bits({44, 45})}}, "groups 55 and 56 of 50", "1.6n 2.0n 3.0n 4.9s / 1.6s 2.0s / 1.6s 2.0s 3.0s / 1.6n 3.0n"},
        {withRealms, {}, "nothing, with realms", "1.6n 2.7n 3.8n / 2.7s / 1.6r 2.7r 3.8r 4.9o"},
        {withRealms, {{"MPAM3", bits({56})}}, "lower levels have the alternative space", "1.6n 2.7n 3.8n / 2.7n / 1.6n 2.7n 3.8n 4.9o"},
        {withRealms, {{"MPAM3", bits({56, 63})}}, "... but partitions are disabled", "0.0n 0.0n 0.0n / 0.0s / 0.0r 0.0r 0.0r 0.0o"},
        {withRealms, {{"MPAM3", bits({61})}}, "only Secure software has no partition", "1.6n 2.7n 3.8n / 0.0s / 1.6r 2.7r 3.8r 4.9o"},
        {withRealms, {{"MPAM3", bits({55})}}, "the monitor has it", "1.6n 2.7n 3.8n / 2.7s / 1.6r 2.7r 3.8r 4.9s"},
        {withRealms, {{"MPAM3", bits({52, 55})}}, "... as Non-secure", "1.6n 2.7n 3.8n / 2.7s / 1.6r 2.7r 3.8r 4.9n"},
        {withRealms, {{"MPAM3", bits({57})}, {"MPAM2", bits({55})}}, "the hypervisor takes it", "1.6n 2.7n 3.8n / 2.7s / 1.6r 2.7r 3.8n 4.9o"},
        {withRealms, {{"MPAM3", bits({57})}, {"MPAM2", bits({56})}}, "the hypervisor gives it to its guests", "1.6n 2.7n 3.8n / 2.7s / 1.6n 2.7n 3.8r 4.9o"},
        {withRealms, {{"MPAM2", bits({55, 56})}}, "the hypervisor can't choose", "1.6n 2.7n 3.8n / 2.7s / 1.6r 2.7r 3.8r 4.9o"},
    };
    LabelTrial trial("QOR_Sarnv8-A_MP", {{"has_qor_v8-6", "1"}, {"mpam_frac", "1"}, {"mpamidr_has_sdeflt", "2"}, {"mpamidr_has_force_ns", "2"}});
    LabelTrial trialWithRealms("QOR_Sarn-A_MP", {{"has_rme", "1"}, {"max_32bit_el", "-1"}, {"has_rndr", "1"}, {"has_v8_7_pmu_extension", "2"}, {"has_mpam", "2"}, {"mpam_frac", "1"}, {"mpam_has_altsp", "1"}, {"mpamidr_has_sdeflt", "2"}});
    // The address of a row's states picks the trial, so a row has to name one of the two vectors
    // above, not a copy.
    for (const auto &[tried, changes, what, labels] : cases)
        EXPECT_EQ((&tried == &states ? trial : trialWithRealms).labelsOf(changes, tried), labels) << what;
}

// Filters on the bus rely on that: privileged or not, Secure or Non-secure, a realm's or Root's, and data.
TEST(Accesses, TellTheBusWhoseTheyAre)
{
    constexpr auto el0 = LevelStates::el0, el1 = LevelStates::el1, el2 = LevelStates::el2, el3 = LevelStates::el3;
    // Captures nothing, so it converts to the function pointer that labelsOf takes. Text without a
    // '-' is kept whole.
    const auto describe = [](const qx::MemoryAttributes &seen) {
        std::ostringstream text;
        text << seen;
        return text.str().substr(0, text.str().find('-'));
    };
    // The last state needs realms, so the first core gets only the other two. EL3 shows as Secure
    // there even while lower levels are Non-secure, and as Root on the core with realms.
    const std::vector<LevelStates> states = {{{}, {el0, el1, el2, el3}}, {{{"SCR_EL3", bits({0})}}, {el0, el1}}, {{{"SCR_EL3", bits({62})}}, {el0, el1, el2, el3}}};
    LabelTrial usual("QOR_Sarnv8-A_MP", {}), withRealms("QOR_Sarn-A_MP", {{"has_rme", "1"}, {"max_32bit_el", "-1"}, {"has_rndr", "1"}, {"has_v8_7_pmu_extension", "2"}});
    EXPECT_EQ(usual.labelsOf({}, {states[0], states[1]}, describe), "pND PND PND PSD / pSD PSD");
    EXPECT_EQ(withRealms.labelsOf({}, states, describe), "pND PND PND PrtD / pSD PSD / prlD PrlD PrlD PrtD");
}

// What software finds in MPAMIDR_EL1, and in MPAM3_EL3, MPAM2_EL2 and MPAM1_EL1 after it has set all bits there. The last three also show their values
// after a reset.
TEST(Partitions, RegistersHaveTheBitsOfWhatTheCoreHas)
{
    const host::Settings newest{{"mpam_frac", "1"}, {"mpamidr_has_sdeflt", "2"}, {"mpamidr_has_force_ns", "2"}, {"mpamidr_has_tidr", "2"}};
    const struct {
        const char *what, *model;
        host::Settings settings;
        std::string values;
    } cases[] = {
        {"only partitions", "QOR_Sarnv8-A_MP", {{"has_mpam", "2"}, {"mpam_force_ns_rao", "1"}}, "0, C000000000000000 from 4000000000000000, 8003000000000000 from 8000000000000000, 8000000000000000"},
        {"all of version 0.1", "QOR_Sarnv8-A_MP", newest, "3400000000000000, F000000000000000 from 4000000000000000, 8403000000000000 from 8000000000000000, 9000000000000000"},
        {"always Non-secure", "QOR_Sarnv8-A_MP", {{"mpam_frac", "1"}, {"mpamidr_has_force_ns", "2"}, {"mpam_force_ns_rao", "1"}}, "1000000000000000, D000000000000000 from 5000000000000000, 8003000000000000 from 8000000000000000, 9000000000000000"},
        {"no EL3", "QOR_Sarnv8-A_MP", {{"has_mpam", "2"}, {"has_el3", "0"}, {"mpam_has_hcr", "1"}}, "20000, 0, 8003000000000000 from 3000000000000, 8000000000000000"},
        {"only a kernel", "QOR_Sarnv8-A_MP", {{"has_mpam", "2"}, {"has_el3", "0"}, {"has_el2", "0"}}, "0, 0, 0, 8000000000000000 from 0"},
        {"realms", "QOR_Sarn-A_MP", {{"has_rme", "1"}, {"max_32bit_el", "-1"}, {"has_rndr", "1"}, {"has_v8_7_pmu_extension", "2"}, {"has_mpam", "2"}, {"mpam_has_altsp", "1"}}, "A00000000000000, C390000000000000 from 4000000000000000, 81C3000000000000 from 8000000000000000, 8000000000000000"},
    };
    for (const auto &[what, model, settings, values] : cases) {
        host::Settings small = settings;
        // With limits of 0 the fields for partitions and groups stay 0 even when all bits are
        // written, so the values show only what the other settings add.
        small.insert(small.end(), {{"mpam_max_partid", "0"}, {"mpam_max_pmg", "0"}});
        host::Machine machine(model, small);
        SysCoproc &registers = machine.getCore().getSystemRegisters();
        std::string found;
        // The order matters: MPAM3_EL3 gets all bits before the next two are first read, and they
        // show its bit 63. Hence MPAM2_EL2 starts with 8000000000000000 on cores with EL3, but
        // with 3000000000000 where there is none.
        for (const SysRegEncoding &reg : {mpamidr, mpam3, mpam2, mpam1}) {
            std::uint64_t first = 0, value = 0;
            registers.debugReadRegister(reg.key(), first);
            registers.debugWriteRegister(reg.key(), ~std::uint64_t{0});
            registers.debugReadRegister(reg.key(), value);
            // The longest text has 40 characters: two numbers of 16 digits, ", " and " from ". The
            // shorter format leaves the last argument unused, which snprintf permits.
            char text[64];
            std::snprintf(text, sizeof text, value == first ? "%s%llX" : "%s%llX from %llX", found.empty() ? "" : ", ", static_cast<unsigned long long>(value), static_cast<unsigned long long>(first));
            found += text;
        }
        EXPECT_EQ(found, values) << what;
    }

    constexpr std::uint64_t forcesNonSecure = 1ull << 60;
    // Used as bit 0 of SCR_EL3: 0 is Secure, 1 Non-secure.
    for (const std::uint64_t world : {0, 1}) {
        host::Machine machine("QOR_Sarnv8-A_MP", newest);
        SysCoproc &registers = machine.getCore().getSystemRegisters();
        registers.debugWriteRegister(mpam3.key(), forcesNonSecure);
        registers.debugWriteRegister(scrEL3.key(), world | lowerIsAArch64);
        registers.debugWriteRegister(hcrEL2.key(), 1ull << 31);
        // Nothing runs at address 0. The return only puts the core at EL1 of the chosen world
        // before MPAM1_EL1 is read.
        machine.getCore().getRuvelState().exceptionReturnTo(0, LevelStates::el1);
        std::uint64_t value = 0;
        registers.debugReadRegister(mpam1.key(), value);
        EXPECT_EQ((value & forcesNonSecure) != 0, world == 0) << "only Secure software learns that its partitions are among the Non-secure ones";
    }
}
