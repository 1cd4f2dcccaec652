#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

// Environment variables are only read by one source file, so that its table of them is complete.
TEST(EnvironmentVariables, AreReadInOnePlace)
{
    // ProcessSingleton reads one itself, since EnvironmentVariables needs its lock.
    const std::set<std::string> readers = {"EnvironmentVariables.cpp", "ProcessSingleton.cpp"};
    for (const char *const folder : {"/Source", "/Host", "/Plugins"})
        for (const auto &file : std::filesystem::recursive_directory_iterator(QUORIN_ROOT + std::string(folder))) {
            std::ostringstream text;
            text << std::ifstream(file.path()).rdbuf();
            EXPECT_EQ(text.str().find("getenv(") != std::string::npos, readers.contains(file.path().filename()))
                << file.path() << ": read variables through Framework/EnvironmentVariables.h";
        }
}
