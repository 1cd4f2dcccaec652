// Tests the atomic instructions of A64 (LDADD, SWP, CAS, CASP): how they reach the bus, and which faults they report.

#include "Debug/ComponentTraces.h"
#include "Framework/ComponentTrace.h"
#include "Framework/TraceListener.h"
#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

TEST(GuestAtomics, AreOneTransactionWhereMemoryMakesThem)
{
    constexpr std::uint32_t add = 0xF8260125, compareAndSwap = 0xC8A57D27, compareAndSwapPair = 0x48247D26; // ldadd x6, x5, [x9]; cas x5, x7, [x9]; casp x4, x5, x6, x7, [x9]
    GuestProgram program;
    program.mov(9, 0x9000);
    program.mov(6, 3);
    program.store(6, 9);
    program.word(add);
    program.mov(5, 6);
    program.mov(7, 8);
    program.word(compareAndSwap);
    program.load(7, 9);
    program.add(8, 5, 7);
    program.mov(4, 8);
    program.mov(5, 0);
    program.mov(6, 11);
    program.word(compareAndSwapPair);
    program.load(7, 9);
    program.add(5, 8, 7);
    program.add(5, 5, 4);
    program.exit(5);
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-1", "1"}});
    program.loadInto(machine);
    auto &traces = tracesOf(*machine.debugInterfaces().at("cluster.ext_bus"));
    int reads = 0, writes = 0;
    // The core doesn't bypass the bus while a trace tool listens to it. An atomic transaction is traced as one read.
    const auto countIn = [](int &count) { return [&count](const kq::TraceEvent &event) { count += event.number("PADDR") == 0x9000; }; };
    const kq::TraceListener ofReads(*traces.FindTraceSource("READ_ACCESS"), countIn(reads)), ofWrites(*traces.FindTraceSource("WRITE_ACCESS"), countIn(writes));
    EXPECT_EQ(machine.run(1000).exitCode, 6 + 8 + 11 + 8);
    EXPECT_EQ(reads, 5);
    EXPECT_EQ(writes, 1);
}

// An atomic access reads and writes. The syndrome says "write" only where a plain read would have succeeded.
TEST(GuestAtomics, TellWhetherTheirReadOrTheirWriteIsRefused)
{
    using P = TranslatedProgram;
    constexpr std::uint64_t readOnly = 2 << 6, device = 1 << 2, strict = 2, place = 0x200000;
    constexpr int alignment = 0x21, permission = 0xE, translation = 6, isWrite = 0x40;
    const struct {
        const char *what;
        std::uint64_t entry, offset, control;
        int syndrome;
    } cases[] = {
        {"unaligned", P::memory, 13, 0, alignment | isWrite},
        {"unaligned, where nothing may be", P::memory, 13, strict, alignment},
        {"unaligned, of a device", P::memory | device, 13, 0, alignment},
        {"unaligned, without a cache", P::memory | 2 * device, 1, 0, alignment | isWrite},
        {"read-only", P::memory | readOnly, 0, 0, permission | isWrite},
        {"nothing there", 0, 0, 0, translation},
    };
    for (const char *const model : {"QOR_Pravo-Hestra", "QOR_Vindar"}) // both permit unaligned atomic accesses within 16 bytes of cached memory
        for (const auto &[what, entry, offset, control, syndrome] : cases) {
            P program;
            program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 0, 7);
            program.data(P::level2, entry ? entry | place : 0);
            program.set(mairEL1, 0x4400FF);
            program.set(sctlrEL1, 0x30D00801 | 1 << 2 | 1 << 12 | control);
            program.isb();
            program.mov(9, P::gigabyte + offset);
            program.word(0xF8260125); // ldadd x6, x5, [x9]
            program.exit(31);
            EXPECT_EQ(outcomeOf(program, {}, model), std::to_string(syndrome)) << model << ": " << what;
        }
}

// Without translation tables, memory is uncached. Atomic accesses then only work if the platform takes them.
TEST(GuestAtomics, FailOutsideTheCachesWhereThePlatformTakesNone)
{
    constexpr SysRegEncoding dbgwcr1{2, 0, 0, 1, 7};
    for (const bool isTaken : {false, true})
        for (const bool isWatched : {false, true}) { // whether there is a watchpoint, though not at this word
            LeveledProgram program;
            program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 0, 6);
            program.set(dbgwcr1, isWatched);
            program.mov(9, 0x9000);
            program.mov(6, 3);
            program.store(6, 9);
            program.word(0xF8260125); // ldadd x6, x5, [x9]
            program.exit(5);
            host::Machine machine("QOR_Pravo-Furno", {{"BROADCASTATOMIC", isTaken ? "1" : "0"}});
            program.loadInto(machine);
            EXPECT_EQ(machine.run(1000).exitCode, isTaken ? 3 : 0x10) << isWatched;
        }
}

// The platform refuses atomic accesses to uncached memory. One instruction accesses cached and uncached memory in turn. It must fail in
// uncached memory even though plain accesses to the same page have succeeded.
TEST(GuestAtomics, FailWherePlainAccessesArentRefused)
{
    using P = TranslatedProgram;
    constexpr SysRegEncoding isrEL1{3, 0, 12, 1, 0};
    constexpr std::uint64_t place = 0x200000, device = 1 << 2, uncached = 2 << 2, cachedPage = P::gigabyte, uncachedPage = P::gigabyte + place;
    const struct {
        const char *name;
        std::uint32_t word;
    } instructions[] = {{"ldadd x6, x5, [x9]", 0xF8260125}, {"stadd x6, [x9]", 0xF826013F}, {"swp x6, x5, [x9]", 0xF8268125},
                        {"cas x6, x5, [x9]", 0xC8A67D25}, {"casp x6, x7, x4, x5, [x9]", 0x48267D24}};
    const struct {
        const char *name;
        std::uint64_t type;
        bool isForgotten; // whether the page's translation is dropped between plain and atomic accesses
    } pages[] = {{"a device", device, false}, {"uncached", uncached, false}, {"uncached, translated anew", uncached, true}};
    for (const auto &[what, type, isForgotten] : pages)
        for (const auto &[name, word] : instructions) {
            P program;
            program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 4, 1); // exits with 1 if a data abort reports the refused access
            program.data(P::level2, P::memory | place);
            program.data(P::level2 + 8, P::memory | type | place);
            program.set(mairEL1, 0x4400FF);
            program.forgetTranslations();
            program.mov(9, cachedPage);
            program.mov(10, uncachedPage);
            program.mov(11, 4); // rounds; in the last one, x9 has the uncached address
            const std::uint64_t loop = program.here();
            program.load(6, 10);
            program.store(6, 10);
            if (isForgotten)
                program.forgetTranslations();
            program.word(word);
            program.word(0xF100097F); // cmp x11, #2
            program.word(0x9A890149); // csel x9, x10, x9, eq
            program.word(0xD100056B); // sub x11, x11, #1
            program.branchUnlessZero(11, loop);
            program.mrs(5, isrEL1);
            program.extract(5, 5, 8, 1); // also 1 if an SError reports it, which is pending now
            program.exit(5);
            EXPECT_EQ(outcomeOf(program, {{"BROADCASTATOMIC", "0"}}, "QOR_Pravo-Furno"), "1") << name << ": " << what;
            EXPECT_EQ(outcomeOf(program, {}, "QOR_Pravo-Furno"), "0") << name << ": " << what;
        }
}
