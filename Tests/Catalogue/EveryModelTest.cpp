#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Framework/Signal.h"
#include "Host/Machine.h"
#include "Memory/MemoryInterface.h"
#include "Registry/ProcessorComponent.h"
#include "Registry/Product.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// One loop for each question that every model must answer alike. Models that can't stand beside the question, with the reason.

namespace {

std::vector<Core *> coresOf(host::Machine &machine)
{
    std::vector<Core *> cores;
    for (const auto &core : dynamic_cast<ProcessorComponent &>(machine.getModel()).getCores())
        cores.push_back(dynamic_cast<Core *>(core.get()));
    return cores;
}

bool isMProfile(host::Machine &machine)
{
    return machine.getCore().getState().features.profile == CoreFeatures::MProfile;
}

// By their names. AArch64 has them all.
std::map<std::string, std::uint64_t> registersOf(Core &core)
{
    std::map<std::string, std::uint64_t> values;
    core.getSystemRegisters().forEachRuvelRegister([&](std::uint32_t key, RuvelSystemRegister &reg) {
        if (reg.isEverReadable())
            reg.debugRead(core.getState(), values[reg.getName()], key);
    });
    return values;
}

void writeOnes(Core &core, const std::function<bool(const std::string &name)> &isWanted)
{
    core.getSystemRegisters().forEachRuvelRegister([&](std::uint32_t key, RuvelSystemRegister &reg) {
        if (reg.isEverReadable() && reg.isEverWritable() && isWanted(reg.getName()))
            reg.write(core.getState(), ~std::uint64_t{0}, key);
    });
}

}

TEST(EveryModel, EndsWellWhileACoreHoldsAReservation)
{
    // A load-exclusive and an endless loop, in A32 and then in A64. The first two words only do something in A64: they jump there.
    constexpr std::uint32_t program[] = {0xD2800282, 0xD61F0040, 0xE3A01A01, 0xE1910F9F, 0xEAFFFFFE, 0xD2820001, 0x885F7C20, 0x14000000};
    constexpr std::uint16_t vectorsAndT32[] = {0x1000, 0, 9, 0, 0x2101, 0x0309, 0xE851, 0x0F00, 0xE7FE};
    const std::set<std::string> withoutExclusives = {"QOR_Pravo-Odmar", "QOR_Pravo-Opsel", "QOR_Prusk"};
    const auto names = TargetInfoRegistry::listNames();
    EXPECT_GT(names.size(), 80u);
    for (const std::string &name : names) {
        host::Machine machine(name, {});
        const CoreState &state = machine.getCore().getState();
        if (isMProfile(machine))
            machine.write(0, vectorsAndT32, sizeof vectorsAndT32);
        else
            machine.write(0, program, sizeof program);
        machine.run(100);
        EXPECT_NE(state.memory->hasReservation(), withoutExclusives.contains(name)) << name;
    }
}

TEST(EveryModel, GivesItsChoicesToThatOfTheArchitecture)
{
    for (const Product *const product : getProducts()) {
        if (!product->isProfile() || product->getGeneration() == ProductGeneration::Version7)
            continue;
        const char *const model = product->getGeneration() == ProductGeneration::Version8 ? "QOR_Sarnv8-A_MP" : "QOR_Sarn-A_MP";
        EXPECT_NO_THROW(host::Machine(model, {{"impdef_regs_and_unpred_from_implementation", product->getBaseName()}}).run(1)) << product->getBaseName();
    }
}

TEST(EveryModel, IsLikeNewAfterAPowerOnReset)
{
    constexpr std::string_view mayDiffer[] = {
        "CVAL", "TVAL", "CNTVOFF", "CNTVCT", "CNTPCT", "CSSELR", "CCSIDR", "DLR", "DSPSR", "PMEVCNTR", "PMXEVCNTR", "PMOVS", "Key", // UNKNOWN by architecture
        "DBGPRCR",                                                                    // the debugger's, who wants to see the reset
        "CLUSTER",                                                                    // not the core's
        "ISS_FAR", "IMP_FFR", "DL1D", "IL1D", "L2MERRSR", "IMP_CPUPPMCR_EL3", "RND", // their products keep them
    };
    constexpr std::uint32_t loopsOfA64AndA32[] = {0x14000000, 0xEAFFFFFE};
    for (const std::string &name : TargetInfoRegistry::listNames()) {
        const auto afterReset = [&](bool isUsed) -> std::map<std::string, std::uint64_t> {
            host::Machine machine(name, {});
            if (isMProfile(machine))
                return {};
            Core &core = machine.getCore();
            kq::Port *reset = nullptr;
            for (const char *const port : {"cpuporeset", "poreset", "reset"})
                for (kq::Port *const found : {machine.getModel().findPortIfExists(port), machine.getModel().findPortIfExists(port, 0)})
                    reset = reset ? reset : found;
            EXPECT_TRUE(reset) << name;
            if (!reset)
                return {};
            machine.write(0, &loopsOfA64AndA32[core.getState().asCoreStateRuvel() == nullptr], 4);
            if (isUsed)
                writeOnes(core, [](const std::string &) { return true; });
            kq::Signal line;
            kq::connectPorts(line, *reset);
            line.drive(true);
            line.drive(false);
            machine.run(10);
            return registersOf(core);
        };
        const auto fresh = afterReset(false), used = afterReset(true);
        for (const auto &[reg, value] : used)
            if (std::ranges::none_of(mayDiffer, [&](std::string_view part) { return reg.find(part) != std::string::npos; })) {
                EXPECT_EQ(value, fresh.at(reg)) << name << ": " << reg;
            }
    }
}

TEST(EveryModel, HasOneRegisterForWhatItsCoresShare)
{
    constexpr std::string_view withCopies[] = {"Hestra", "Hurlo", "Hibbet", "Ivrel"}; // each core has all of the cluster's registers for itself,
    const std::set<std::string> ofEachCore = {"CLUSTERACTLR_EL1", "CLUSTERECTLR_EL1", "CLUSTERPWRDN_EL1", "IMP_CLUSTERPWRDN_EL1"}; // or these
    for (const std::string &name : TargetInfoRegistry::listNames()) {
        host::Machine machine(name, {});
        if (isMProfile(machine) || std::ranges::any_of(withCopies, [&](std::string_view product) { return name.find(product) != std::string::npos; }))
            continue;
        const auto isShared = [&](const std::string &reg) {
            return reg.find("CLUSTER") != std::string::npos && reg.find("THREADSID") == std::string::npos && !ofEachCore.contains(reg);
        };
        writeOnes(machine.getCore(), isShared);
        const auto first = registersOf(machine.getCore());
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
            constexpr std::uint64_t inISAR1 = 0xFF000FF0, inISAR2 = 0xFF00;
            const auto values = registersOf(core);
            const auto read = [&](const char *reg) { return values.contains(reg) ? values.at(reg) : 0; };
            return std::pair(read("ID_AA64ISAR1_EL1") & inISAR1, read("ID_AA64ISAR2_EL1") & inISAR2);
        };
        for (Core *const core : coresOf(machine))
            EXPECT_EQ(algorithms(*core), algorithms(machine.getCore())) << name;
    }
}
