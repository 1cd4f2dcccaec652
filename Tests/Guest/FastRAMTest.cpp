#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include <unistd.h>

namespace {

// Is in force while it lives.
struct Configuration {
    explicit Configuration(const char *text)
    {
        std::ofstream(file) << text;
        setenv("KORVEX_FASTRAM", file.c_str(), 1);
    }
    ~Configuration()
    {
        unsetenv("KORVEX_FASTRAM");
        std::filesystem::remove(file);
    }
    const std::filesystem::path file = std::filesystem::temp_directory_path() / ("quorin-fastram-" + std::to_string(getpid()));
};

constexpr std::uint64_t shared = 0x10000000, alias = 0x20000000, platforms = 0x8000000;

}

TEST(FastRAM, IsSharedByTheModelsThatMayUseIt)
{
    const Configuration configuration("# for two\nA\nM cpu0\n+ 10000000 4000000\n= 10000000 20000000 4000000\n");
    host::Machine writer("QOR_Sarnv8-A_MP", {}), reader("QOR_Sarnv8-A_MP", {});
    GuestProgram writes;
    writes.mov(5, 42);
    for (const std::uint64_t address : {shared, platforms}) {
        writes.mov(9, address);
        writes.store(5, 9);
    }
    writes.exit(5);
    writes.loadInto(writer);
    EXPECT_EQ(writer.run(1000).exitCode, 42);

    GuestProgram reads;
    reads.mov(9, alias);
    reads.load(5, 9);
    reads.mov(9, platforms);
    reads.load(6, 9);
    reads.add(5, 5, 6);
    reads.exit(5);
    reads.loadInto(reader);
    EXPECT_EQ(reader.run(1000).exitCode, 42);
}

TEST(FastRAM, RefusesAFileWithErrors)
{
    const struct { const char *text, *message; } cases[] = {
        {"+ 2000000 4000000\n", "range base must be aligned to slab size"},
        {"+ 0 0\n", "range cannot be empty"},
        {"A\n\n", "Line 2, Unrecognised code"},
        {"= 0 4000000 8000000\n", "aliased ranges cannot be empty, equal or overlapping"},
    };
    for (const auto &test : cases) {
        const Configuration configuration(test.text);
        testing::internal::CaptureStderr();
        EXPECT_THROW(host::Machine("QOR_Sarnv8-A_MP", {}), std::exception) << test.text;
        EXPECT_NE(testing::internal::GetCapturedStderr().find(test.message), std::string::npos) << test.text;
    }
}
