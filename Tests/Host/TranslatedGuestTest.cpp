#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Host/Machine.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// The whole RAM at its own addresses, in pages of 4 KB. The program that follows runs at EL3 with translation on.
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
    set({3, 6, 2, 0, 2}, 0x80823519); // TCR_EL3: 39 bits of address, 40 bits out, 4 KB
    set({3, 6, 1, 0, 0}, 0x30c51835); // SCTLR_EL3: M, C and I
}

TEST(TranslatedGuest, RunsTheSame)
{
    // A TLB for few pages evicts what the program still uses.
    for (const char *tlbSize : {"1", "3", "1024"}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"stage12_tlb_size", tlbSize}});
        machine.load(QUORIN_ROOT "/Guests/integer.elf");
        startTranslation(machine);
        EXPECT_EQ(machine.run().exitCode, 42) << tlbSize;
    }
}

TEST(TranslatedGuest, EndsWhereNothingIsMapped)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    machine.load(QUORIN_ROOT "/Guests/integer.elf");
    startTranslation(machine);
    const std::uint64_t invalid = 0;
    machine.write(0xe100000, &invalid, sizeof invalid);
    const host::Machine::Result result = machine.run();
    EXPECT_EQ(result.end, host::Machine::Result::Failed);
    EXPECT_NE(result.message.find("instruction abort at 0x0"), std::string::npos) << result.message;
}

TEST(TranslatedGuest, TellsTraceToolsWhatItsMmuDoes)
{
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
