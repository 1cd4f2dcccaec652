// Runs guest programs with the MMU on, and expects the same results as without it.

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Host/Machine.h"
#include "Variations.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <numeric>
#include <set>
#include <sstream>
#include <vector>

namespace {

// Switches the MMU on for EL3, and maps the whole RAM to its own addresses, in pages of 4 KB.
void startTranslation(host::Machine &machine)
{
    constexpr std::uint64_t level1 = 0xe000000, level2 = 0xe001000, level3 = 0xe100000;
    constexpr std::uint64_t table = 3, page = 0x703; // accessed, inner shareable, write-back
    const auto write
        = [&](std::uint64_t address, std::uint64_t value) { machine.write(address, &value, sizeof value); };
    write(level1, level2 | table);
    for (std::uint64_t number = 0; number < host::Machine::ramSize / 0x1000; ++number) {
        if (number % 512 == 0)
            write(level2 + number / 512 * 8, (level3 + number * 8) | table);
        write(level3 + number * 8, number * 0x1000 | page);
    }

    CoreState &state = machine.getCore().getState();
    const auto set = [&](SysRegEncoding encoding, std::uint64_t value) {
        machine.getCore().getSystemRegisters().findRuvelRegister(encoding.key())->write(state, value, 0);
    };
    set({3, 6, 10, 2, 0}, 0xff); // MAIR_EL3: write-back
    set({3, 6, 2, 0, 0}, level1); // TTBR0_EL3
    set({3, 6, 2, 0, 2}, 0x80823519); // TCR_EL3: virtual addresses of 39 bits, physical ones of 40, pages of 4 KB
    set({3, 6, 1, 0, 0}, 0x30c51835); // SCTLR_EL3: M, C and I
}

TEST(TranslatedGuest, RunsTheSame)
{
    ASSUMES(usual::speed);
    // A TLB with few entries loses some that the program still needs.
    for (const char *tlbSize : {"1", "3", "1024"}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"stage12_tlb_size", tlbSize}});
        machine.load(QUORIN_ROOT "/Guests/integer.elf");
        startTranslation(machine);
        EXPECT_EQ(machine.run().exitCode, 42) << tlbSize;
    }
}

TEST(TranslatedGuest, PrintsTheSameThroughCaches)
{
    const std::filesystem::path folder = QUORIN_ROOT "/Guests";
    for (const auto &entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (entry.path().extension() != ".elf" || entry.path().stem() == "speed") // which takes long
            continue;
        host::Machine machine("QOR_Sarnv8-A_MP", {{"dcache-state_modelled", "1"}, {"icache-state_modelled", "1"}, {"l3cache-size", "0x40000"}});
        machine.load(entry.path());
        startTranslation(machine);
        testing::internal::CaptureStdout();
        const host::Machine::Result result = machine.run();
        std::ostringstream expected;
        expected << std::ifstream(std::filesystem::path(entry.path()).replace_extension(".txt")).rdbuf();
        EXPECT_EQ(testing::internal::GetCapturedStdout() + "exit " + std::to_string(result.exitCode) + "\n" + result.message, expected.str()) << entry.path();
    }
}

// Copies 13,800 bytes from address 0x100001 to 0x200003 by accesses of all sizes. None is aligned, and some cross pages.
const std::uint32_t unalignedCopy[] = {
    0xd51e115f, 0xd5033fdf, // msr cptr_el3, xzr; isb
    0xd2a00201, 0x91000421, // mov x1, #0x100000; add x1, x1, #1
    0xd2a00402, 0x91000c42, // mov x2, #0x200000; add x2, x2, #3
    0xd2802583,             // mov x3, #300
    0xacc10420, 0xac810440, // ldp q0, q1, [x1], #32; stp q0, q1, [x2], #32
    0xf8408424, 0xf8008444, // ldr x4, [x1], #8; str x4, [x2], #8
    0xb8404424, 0xb8004444, // ldr w4, [x1], #4; str w4, [x2], #4
    0x78402424, 0x78002444, // ldrh w4, [x1], #2; strh w4, [x2], #2
    0xf1000463, 0x54fffee1, // subs x3, x3, #1; b.ne 1c
    0x14000000,             // b .
};

TEST(TranslatedGuest, AccessesUnalignedMemory)
{
    ASSUMES(usual::memory);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    startTranslation(machine);
    machine.write(0, unalignedCopy, sizeof unalignedCopy);
    std::vector<std::uint16_t> numbers(6900), copy(numbers.size());
    std::iota(numbers.begin(), numbers.end(), 1);
    machine.write(0x100001, numbers.data(), 13800);
    machine.run(10000);
    machine.read(0x200003, copy.data(), 13800);
    EXPECT_EQ(copy, numbers);
    std::uint8_t behind = 1;
    machine.read(0x200003 + 13800, &behind, 1);
    EXPECT_EQ(behind, 0);
}

// With the MMU off, all data is in Device memory, which allows no unaligned accesses.
TEST(TranslatedGuest, CantAccessUnalignedDeviceMemory)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    machine.write(0, unalignedCopy, sizeof unalignedCopy);
    EXPECT_NE(machine.run(10000).message.find("data abort at 0x1c"), std::string::npos);
}

TEST(TranslatedGuest, FaultsWhereNothingIsMapped)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    machine.load(QUORIN_ROOT "/Guests/integer.elf");
    startTranslation(machine);
    const std::uint64_t invalid = 0; // for the page in which the program begins
    machine.write(0xe100000, &invalid, sizeof invalid);
    const host::Machine::Result result = machine.run();
    EXPECT_EQ(result.end, host::Machine::Result::Failed);
    EXPECT_NE(result.message.find("starts at 0x0, but there is no program"), std::string::npos) << result.message;
}

TEST(TranslatedGuest, TellsTraceToolsWhatItsMmuDoes)
{
    ASSUMES(usual::speed);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    machine.load(QUORIN_ROOT "/Guests/integer.elf");
    startTranslation(machine);

    auto &registry = machine.getCore().getTraceRegistry();
    auto *translations = registry.FindTraceSource("MMU_TRANS");
    auto *tableReads = registry.FindTraceSource("MMU_TTB_READ");
    auto *fills = registry.FindTraceSource("MMU_TLB_FILL");
    ASSERT_TRUE(translations && tableReads && fills);
    std::set<std::uint64_t> translatedPages, filledPages;
    std::uint64_t reads = 0;
    const host::TraceListener translationListener(*translations, [&](const host::TraceEvent &event) {
        EXPECT_EQ(event.number("PADDR"), event.number("VADDR"));
        EXPECT_EQ(event.number("PAGESIZE"), 12u);
        EXPECT_EQ(event.number("MEMTYPE"), 4u);
        translatedPages.insert(event.number("VADDR") >> 12);
    });
    const host::TraceListener readListener(*tableReads, [&](const host::TraceEvent &event) {
        EXPECT_EQ(event.number("DATA") & 3, 3u);
        EXPECT_EQ(event.number("REGIME_EL"), 3u);
        ++reads;
    });
    const host::TraceListener fillListener(
        *fills, [&](const host::TraceEvent &event) { filledPages.insert(event.number("VBASE") >> 12); });
    EXPECT_EQ(machine.run().exitCode, 42);
    EXPECT_FALSE(translatedPages.empty());
    EXPECT_EQ(translatedPages, filledPages);
    EXPECT_EQ(reads, 3 * filledPages.size());
}

} // namespace
