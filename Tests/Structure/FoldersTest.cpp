// Checks that source files only include headers from their own folder and from those above it in ARCHITECTURE.md.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>

namespace {

using Includes = std::set<std::pair<std::string, std::string>>; // a folder, and a header from a later one

// Includes of headers from folders further down in the table. New ones aren't welcome: move what both sides need to an earlier folder.
const Includes exceptions = {
    {"FloatingPoint", "Core/State/FloatingPointState.h"},
    {"Memory", "Core/Debug/V8DebugBackend.h"},
    {"Memory", "Core/Debug/DebuggerImpl.h"},
    {"Memory", "Core/State/CoreState.h"},
    {"Memory", "Core/State/CoreTraceSources.h"},
    {"Memory", "Translator/OpTranslator.h"},
    {"Memory", "Translator/TranslationHolder.h"},
    {"Translator", "CodeGen/Compiler.h"},
    {"Translator", "Core/Component/CoreScheduler.h"},
    {"Translator", "Core/Component/PointerAuthentication.h"},
    {"Translator", "Core/Debug/DebuggerImpl.h"},
    {"Translator", "Core/State/CoreState.h"},
    {"Translator", "Core/State/CoreTraceSources.h"},
    {"Translator", "Core/StateRuvel/CoreStateRuvel.h"},
    {"Translator", "Core/SystemRegisters/SystemRegister.h"},
    {"Core", "Debug/Checkpoint/CheckpointHarness.h"},
    {"Core", "Debug/Checkpoint/SavedParameters.h"},
    {"Core", "Debug/CoreOski.h"},
    {"Core", "Debug/Nuvio/CoreNuvio.h"},
    {"Core", "Registry/ComponentRuntimeParameters.h"},
    {"Core", "Registry/ProcessorComponent.h"},
    {"Core", "Registry/TargetInfoRegistryObject.h"},
    {"Registry", "Debug/Oski.h"},
    {"Registry", "GIC/GICv3IRI.h"},
    {"Registry", "GIC/ProductParameters.h"},
    {"Registry", "Models/ModelNames.h"},
    {"Registry", "Models/Cluster.h"},
    {"Registry", "VGIC/OrbAlma.h"},
};

// The table "Folders" of ARCHITECTURE.md lists folders so that each only needs those above it.
std::map<std::string, std::size_t> documentedOrder()
{
    std::map<std::string, std::size_t> order;
    std::ifstream document(QUORIN_ROOT "/ARCHITECTURE.md");
    const std::regex row(R"(\| `(\w+)/` \|.*)");
    std::smatch match;
    for (std::string line; std::getline(document, line);)
        if (std::regex_match(line, match, row))
            order.emplace(match[1], order.size());
    return order;
}

TEST(Folders, NeedOnlyThoseAboveThem)
{
    const auto order = documentedOrder();
    const std::filesystem::path sources = QUORIN_ROOT "/Source";
    const std::regex include(R"re(#include "((\w+)/[^"]+)")re");
    Includes against;
    for (const auto &file : std::filesystem::recursive_directory_iterator(sources)) {
        if (!file.is_regular_file() || file.path().parent_path() == sources)
            continue;
        const std::string folder = *std::filesystem::relative(file.path(), sources).begin();
        ASSERT_TRUE(order.contains(folder)) << "ARCHITECTURE.md doesn't say what " << folder << " is for";
        std::ifstream text(file.path());
        std::smatch match;
        for (std::string line; std::getline(text, line);)
            if (std::regex_search(line, match, include) && order.contains(match[2]) && order.at(match[2]) > order.at(folder)) {
                against.emplace(folder, match[1]);
                EXPECT_TRUE(exceptions.contains({folder, match[1]})) << file.path() << " includes " << match[1] << " of a later folder";
            }
    }
    for (const auto &[folder, header] : exceptions)
        EXPECT_TRUE(against.contains({folder, header})) << folder << " doesn't include " << header << " any more: delete the exception";
}

}
