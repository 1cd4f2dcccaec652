#include "Framework/FactoryPluginLoader.h"

#include <gtest/gtest.h>

#include <cinttypes>
#include <fstream>
#include <iterator>
#include <regex>

// Cores and plug-ins recognize each other by a name for the layout of their common interface. If the layout changes, the name must change,
// too.
TEST(PluginInterface, HasANameOfItsOwnForEachLayout)
{
    std::uint64_t upper = 0xCBF29CE484222325, lower = ~upper;
    for (const char *const header : {"CorePlugins.h", "CustomDatapath.h", "FactoryPluginLoader.h", "ComponentRegistry.h", "SimulationContext.h", "CAInterface.h"}) {
        std::ifstream file(QUORIN_ROOT "/Source/Framework/" + std::string(header));
        const std::string text{std::istreambuf_iterator<char>(file), {}};
        ASSERT_FALSE(text.empty()) << header;
        for (const char letter : std::regex_replace(text, std::regex("//[^\n]*|\\s|pluginInterfaceHash = \"[^\"]*\""), "")) {
            upper = (upper ^ static_cast<std::uint8_t>(letter)) * 0x100000001B3;
            lower = (lower ^ static_cast<std::uint8_t>(letter)) * 0x100000001B3;
        }
    }
    char hash[33];
    std::snprintf(hash, sizeof hash, "%016" PRIx64 "%016" PRIx64, upper, lower);
    EXPECT_STREQ(kq::pluginInterfaceHash, hash) << "write the new one into Framework/FactoryPluginLoader.h";
}
