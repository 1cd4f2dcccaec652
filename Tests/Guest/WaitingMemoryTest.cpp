#include "EnvironmentSetting.h"
#include "Guest/WaitingMemory.h"

#include "Bus/TestMaster.h"
#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Debug/AttachedDebugger.h"
#include "Debug/Oski.h"
#include "Framework/ComponentTrace.h"
#include "Framework/KQControlProtocol.h"
#include "Guest/AArch32Kernel.h"
#include "Guest/AArch32Program.h"
#include "Guest/LeveledProgram.h"
#include "Guest/PlatformMonitor.h"
#include "Host/SavedFiles.h"
#include "Host/TraceListener.h"
#include "Random/BusyProgram.h"
#include "Registry/OskiProtocol.h"
#include "Variations.h"
#include "With.h"

#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <random>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

// While an instruction of one core waits for memory, others run.

namespace {

constexpr std::uint64_t ofOther = 0xA00, slow = 0x20000;
const host::Settings twoCores{{"NUM_CORES", "2"}};
const host::Settings twoCoresWithTransactions = with(hasTransactions, twoCores);
// What may lie between cores and memory
const host::Settings waysToMemory[] = {{}, {{"has_writebuffer", "1"}}, {{"dcache-state_modelled", "1"}}, {{"has_writebuffer", "1"}, {"dcache-state_modelled", "1"}}};

std::string nameOf(const host::Settings &settings)
{
    std::string name;
    for (const auto &[parameter, value] : settings)
        name += parameter + '=' + value + ' ';
    return name;
}

// The first core reads slow memory, and then does nothing more. What follows is for the second one.
struct ProgramThatWaits : TranslatedProgram {
    ProgramThatWaits()
    {
        mov(3, slow);
        sendOthersTo(ofOther);
        load(4, 3);
        branch(here());
        at(ofOther);
    }
};

constexpr std::uint32_t loadExclusive = 0xC85F7D25, storeExclusive = 0xC8067D25; // x5 and x6, at x9
constexpr std::uint32_t invalidateTlbs = 0xD508831F;                             // TLBI VMALLE1IS

}

// Each of four cores adds to the same word in its own way, and to another word under a ticket lock. The lock is given back by a plain store to
// half of it, while others take tickets from the other half.
TEST(WaitingMemory, LetsNobodyInBetweenTheReadAndTheWriteOfAnUpdate)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t counter = slow, lock = slow + 0x40, guarded = slow + 0x80, finished = slow + 0xC0, ofCores = 0x3000, end = 0x4000;
    constexpr std::uint64_t cores = 4, rounds = 20;
    const std::uint32_t ways[cores][7] = {
        {0xF8240125},                                                                         // ldadd x4, x5, [x9]
        {0xC85F7D25, 0x8B0400A5, 0xC8067D25, 0xB5FFFFA6},                                     // ldxr x5, [x9]; add x5, x5, x4; stxr w6, x5, [x9]; cbnz x6
        {0xF9400125, 0x8B0400A7, 0xAA0503E6, 0xC8A67D27, 0xCB0500C6, 0xB5FFFF66},             // ldr x5, [x9]; add x7, x5, x4; mov x6, x5; cas x6, x7, [x9]; sub x6, x6, x5; cbnz x6
        {0xA940352C, 0x8B04018E, 0xAA0D03EF, 0xAA0C03F0, 0x482C7D2E, 0xCB100186, 0xB5FFFF46}, // ldp x12, x13, [x9]; add x14, x12, x4; mov x15, x13; mov x16, x12; casp x12, x13, x14, x15, [x9]; sub x6, x12, x16; cbnz x6
    };
    const auto write = [&](GuestProgram program) {
        program.mov(9, counter);
        program.mov(10, lock);
        program.mov(18, guarded);
        program.mov(19, finished);
        program.mov(4, 1);
        program.mov(11, 0x10000); // a ticket
        program.mov(20, rounds);
        program.mrs(1, {3, 0, 0, 0, 5});
        program.extract(1, 1, 0, 8);
        program.mov(2, ofCores);
        program.add(2, 2, 1, 8);
        program.word(0xD61F0040); // BR X2
        for (std::uint64_t core = 0; core < cores; ++core) {
            program.at(ofCores + core * 0x100);
            const std::uint64_t again = program.here();
            for (const std::uint32_t word : ways[core])
                if (word)
                    program.word(word);
            program.word(0xB8AB014C); // LDADDA W11, W12, [X10]
            program.extract(12, 12, 16, 16);
            const std::uint64_t wait = program.here();
            program.word(0x48DFFD4D); // LDARH W13, [X10]
            program.subtract(14, 13, 12);
            program.branchUnlessZero(14, wait);
            program.load(5, 18);
            program.add(5, 5, 4);
            program.store(5, 18);
            program.add(13, 13, 4);
            if (core % 2) {
                program.word(0xD5033BBF); // DMB ISH
                program.word(0x7900014D); // STRH W13, [X10]
            } else {
                program.word(0x489FFD4D); // STLRH W13, [X10]
            }
            program.subtract(20, 20, 4);
            program.branchUnlessZero(20, again);
            program.branch(end);
        }
        program.at(end);
        program.word(0xF8240265); // LDADD X4, X5, [X19]
        program.branchUnlessZero(1, program.here());
        program.mov(6, cores);
        const std::uint64_t wait = program.here();
        program.load(5, 19);
        program.subtract(5, 5, 6);
        program.branchUnlessZero(5, wait);
        program.load(5, 9);
        program.load(6, 18);
        program.add(5, 5, 6, 16);
        program.exit(5);
        return program;
    };
    TranslatedProgram nonCacheable;
    nonCacheable.set(mairEL1, 0x44);
    nonCacheable.forgetTranslations();
    const std::pair<const char *, GuestProgram> programs[] = {{"cached", write(TranslatedProgram())}, {"not cached", write(nonCacheable)}, {"no MMU", write(LeveledProgram())}};
    for (const auto &[type, program] : programs)
        for (const char *const between : {"none", "has_writebuffer", "dcache-state_modelled"})
            for (const bool writesLate : {false, true})
                for (const char *const reads : {"late", "early", "directly", "sometimes directly"}) {
                    std::mt19937 random;
                    WaitingMemory memory;
                    memory.wait = [&] {
                        if (reads == std::string_view("sometimes directly"))
                            memory.setReadDirectly(slow, random() % 2);
                        memory.advance(random() % (random() % 2 ? 3'000 : 100'000));
                    };
                    memory.writesLate = writesLate;
                    memory.readsEarly = reads == std::string_view("early");
                    memory.isReadDirectly = reads == std::string_view("directly");
                    host::Settings settings{{"NUM_CORES", "4"}, {"has_qor_v8-1", "1"}};
                    if (between != std::string_view("none"))
                        settings.emplace_back(between, "1");
                    host::Machine machine("QOR_Sarnv8-A_MP", settings);
                    program.loadInto(machine);
                    memory.serve(machine, {slow});
                    machine.setSliceLength(20);
                    EXPECT_EQ(machine.run(10'000'000).exitCode, cores * rounds * 0x10001) << type << ", between: " << between << ", written late: " << writesLate << ", read " << reads;
                }
}

// Four cores count under a lock that they take by SWP.
TEST(WaitingMemory, LetsOneCoreSwapAtATime)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint32_t guarded = slow + 0x40, cores = 4, rounds = 50, swap = 0xE1034095; // swp r4, r5, [r3]
    AArch32Kernel program;
    program.mrc(0, AArch32Kernel::sctlr);
    program.word(0xE3800B01); // orr r0, r0, #1 << 10: swaps are enabled
    program.mcr(AArch32Kernel::sctlr, 0);
    program.isb();
    program.mov(0, 0);
    program.mov(3, slow);
    program.mov(5, 1);
    program.mov(7, rounds);
    program.mov(8, guarded);
    const std::uint32_t again = program.here();
    program.word(swap);
    program.word(0xE3540000); // cmp r4, #0
    program.branch(again, 1);
    program.load(6, 8);
    program.add(6, 1);
    program.store(6, 8);
    program.store(0, 3);
    program.word(0xE2577001); // subs r7, r7, #1
    program.branch(again, 1);
    const std::uint32_t wait = program.here();
    program.load(6, 8);
    program.word(0xE3560000 | cores * rounds); // cmp r6, #...
    program.branch(wait, 1);
    program.exit(6);
    for (const bool isReadDirectly : {false, true}) {
        std::mt19937 random;
        WaitingMemory memory;
        memory.wait = [&] { memory.advance(random() % 100'000); };
        memory.isReadDirectly = isReadDirectly;
        host::Machine machine("QOR_Pravo-DabroMP", {});
        program.loadInto(machine);
        memory.serve(machine, {slow});
        machine.setSliceLength(20);
        EXPECT_EQ(machine.run(1'000'000).exitCode, cores * rounds) << isReadDirectly;
    }
}

// Two cores add to a number that lies in two pages. There an atomic instruction isn't a single access, but ends.
TEST(WaitingMemory, LetsAtomicInstructionsCrossPages)
{
    ASSUMES(usual::run | usual::memory);
    TranslatedProgram program;
    program.mov(3, slow + 0x1000 - 4);
    program.mov(4, 1);
    for (unsigned round = 0; round < 10; ++round)
        program.word(0xF8240065); // LDADD X4, X5, [X3]
    program.sendOthersTo(ofOther);
    program.exit(4);
    program.at(ofOther);
    program.branch(ofOther);
    WaitingMemory memory;
    unsigned waits = 0;
    constexpr unsigned mostWaits = 1000; // of an instruction that doesn't end
    memory.wait = [&] {
        if (++waits < mostWaits)
            memory.advance(100);
    };
    host::Machine machine("QOR_Sarnv8-A_MP", with(twoCores, {{"has_qor_v8-4", "1"}, {"fault_unalign_to_unsupported_access", "0"}}));
    program.loadInto(machine);
    memory.serve(machine, {slow, slow + 0x1000});
    machine.setSliceLength(2);
    EXPECT_EQ(machine.run(1'000'000).exitCode, 1);
    EXPECT_LT(waits, mostWaits);
}

// Two cores add to a word that they read directly, so that one often has to load again before its store. Tools and performance monitors
// are shown a single load all the same.
TEST(WaitingMemory, HasAtomicInstructionsLoadOnceForTools)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t rounds = 50, loadsRetired = 6;
    constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1}, pmcr{3, 3, 9, 12, 0}, pmcntenset{3, 3, 9, 12, 1}, pmevtyper0{3, 3, 14, 12, 0}, pmevcntr0{3, 3, 14, 8, 0};
    TranslatedProgram program({{mdcrEL3, 1 << 17}, {pmcr, 1}, {pmevtyper0, loadsRetired}, {pmevcntr0, 0}, {pmcntenset, 1}});
    program.mov(3, slow);
    program.mov(4, 1);
    program.mov(20, rounds);
    const std::uint64_t again = program.here();
    program.word(0xF8240065); // LDADD X4, X5, [X3]
    program.subtract(20, 20, 4);
    program.branchUnlessZero(20, again);
    program.mrs(6, pmevcntr0);
    program.sendOthersTo(ofOther);
    program.exit(6);
    program.at(ofOther);
    program.branch(ofOther);
    for (const bool isTraced : {false, true}) {
        std::mt19937 random;
        WaitingMemory memory;
        memory.wait = [&] { memory.advance(random() % 100'000); };
        memory.isReadDirectly = true;
        host::Machine machine("QOR_Sarnv8-A_MP", with(twoCores, {{"has_qor_v8-1", "1"}}));
        program.loadInto(machine);
        memory.serve(machine, {slow});
        machine.setSliceLength(20);
        std::uint64_t loads = 0;
        std::optional<host::TraceListener> listener;
        if (isTraced)
            listener.emplace(*machine.getCore().getTraceRegistry().FindTraceSource("CORE_LOADS"), [&](const host::TraceEvent &) { ++loads; });
        EXPECT_EQ(machine.run(1'000'000).exitCode, rounds) << isTraced;
        EXPECT_EQ(loads, isTraced ? rounds : 0);
    }
}

// The first core stores to half of a word, and does nothing for its write buffer: this store goes on by itself. The other core adds to the rest.
TEST(WaitingMemory, KeepsWhatLeavesAWriteBufferDuringAnAtomicInstruction)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t stores = 10, finished = 0x9000;
    for (const bool writesLate : {false, true}) {
        TranslatedProgram program;
        program.mov(9, slow);
        program.mov(10, finished);
        program.mov(4, 1 << 16);
        program.mov(20, stores);
        program.sendOthersTo(ofOther);
        const std::uint64_t again = program.here();
        program.word(0xD503305F); // CLREX
        program.word(storeExclusive); // fails: the next store waits in the buffer all the same
        program.word(0x79000134); // STRH W20, [X9]
        program.countDown(6, 100'000);
        program.word(0x79400125); // LDRH W5, [X9]
        program.subtract(5, 5, 20);
        program.branchUnlessZero(5, program.here() + 12);
        program.subtract(20, 20, 8);
        program.branchUnlessZero(20, again);
        program.exit(20);
        program.at(ofOther);
        program.word(0xB8240125); // LDADD W4, W5, [X9]
        program.branch(ofOther);
        std::mt19937 random;
        WaitingMemory memory;
        memory.wait = [&] { memory.advance(random() % 10'000'000); };
        memory.writesLate = writesLate;
        host::Machine machine("QOR_Sarnv8-A_MP", with(twoCores, {{"has_writebuffer", "1"}, {"has_qor_v8-1", "1"}}));
        program.loadInto(machine);
        memory.serve(machine, {slow});
        EXPECT_EQ(machine.run(10'000'000).exitCode, 0) << writesLate;
    }
}

// The first core's stores leave its write buffer, as the other one maintains TLBs. While slow memory takes one of them, the core reads the next.
TEST(WaitingMemory, ShowsCoresWhatLeavesTheirWriteBuffers)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t elsewhere = 0x30000, stores = 100, reads = 20, notMapped = 0x7F00000; // the first core's translations remain
    for (const char *const hasCaches : {"0", "1"}) {
        TranslatedProgram program;
        program.data(elsewhere, stores + 1);
        program.mov(9, slow);
        program.mov(10, elsewhere);
        program.mov(11, notMapped);
        program.mov(7, 1);
        program.mov(8, 0);
        program.mov(20, stores);
        program.sendOthersTo(ofOther);
        const std::uint64_t again = program.here();
        program.word(0xD50B7E29); // DC CIVAC, X9
        program.store(20, 9);
        program.store(20, 10);
        program.mov(21, reads);
        const std::uint64_t next = program.here();
        program.load(5, 10);
        program.subtract(5, 5, 20);
        program.add(8, 8, 5); // 1 if that is the value before
        program.subtract(21, 21, 7);
        program.branchUnlessZero(21, next);
        program.subtract(20, 20, 7);
        program.branchUnlessZero(20, again);
        program.exit(8);
        program.at(ofOther);
        program.word(0xD508832B); // TLBI VAE1IS, X11
        program.branch(ofOther);
        WaitingMemory memory(100'000);
        host::Machine machine("QOR_Sarnv8-A_MP", with(twoCores, {{"has_writebuffer", "1"}, {"dcache-state_modelled", hasCaches}}));
        program.loadInto(machine);
        memory.serve(machine, {slow});
        machine.setSliceLength(5);
        EXPECT_EQ(machine.run(1'000'000).exitCode, 0) << hasCaches;
    }
}

// A device adds to the other half of the word.
TEST(WaitingMemory, KeepsWhatDevicesStoreDuringAnAtomicInstruction)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t rounds = 20, ofDevice = 1 << 16;
    TranslatedProgram program;
    program.mov(3, slow);
    program.mov(4, 1);
    for (std::uint64_t round = 0; round < rounds; ++round)
        program.word(0xF8240065); // LDADD X4, X5, [X3]
    program.load(5, 3);
    program.exit(5);
    for (const bool readsEarly : {false, true}) {
        WaitingMemory memory;
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-1", "1"}});
        program.loadInto(machine);
        memory.serve(machine, {slow});
        memory.readsEarly = readsEarly;
        unsigned waits = 0;
        memory.wait = [&] {
            memory.advance(10'000);
            std::uint64_t value = 0;
            machine.read(slow, &value, sizeof value);
            value += ofDevice;
            machine.write(slow, &value, sizeof value);
            ++waits;
        };
        const int result = machine.run(1'000'000).exitCode;
        EXPECT_EQ(result % ofDevice, rounds) << readsEarly;
        EXPECT_EQ(result / ofDevice, waits - readsEarly) << readsEarly; // the last read is over before its wait
    }
}

// Between a load-exclusive and its store, a core reads slow memory. Meanwhile the other core, or a device, stores to the same place or elsewhere.
TEST(WaitingMemory, DoesntHideStoresFromExclusiveAccesses)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t place = 0x9000, elsewhere = 0xB000, rounds = 10;
    for (const bool isDevice : {false, true})
        for (const std::uint64_t stored : {place, elsewhere}) {
            TranslatedProgram program;
            program.mov(9, place);
            program.mov(10, isDevice ? elsewhere : stored);
            program.mov(3, slow);
            program.sendOthersTo(ofOther);
            program.mov(7, rounds);
            program.mov(8, 0);
            const std::uint64_t again = program.here();
            program.word(loadExclusive);
            program.load(4, 3);
            program.word(storeExclusive);
            program.add(8, 8, 6);
            program.word(0xD10004E7); // SUB X7, X7, #1
            program.branchUnlessZero(7, again);
            program.exit(8);
            program.at(ofOther);
            program.store(3, 10);
            program.branch(ofOther);
            WaitingMemory memory;
            host::Machine machine("QOR_Sarnv8-A_MP", twoCores);
            program.loadInto(machine);
            memory.serve(machine, {slow});
            qx::TestMaster device(slaveOf(machine).findPort("qxbus_s"));
            memory.wait = [&] {
                memory.advance(20'000'000); // longer than any turn
                if (isDevice)
                    device.write32(stored, 1);
            };
            const int failures = machine.run(1'000'000).exitCode;
            if (stored == place)
                EXPECT_EQ(failures, rounds) << isDevice;
            else
                EXPECT_LE(failures, 1) << isDevice << ": only before the core knows that memory waits";
        }
}

// Both cores count. While the first waits for a line that it has given up, the second has to wait for the caches between its load-exclusive and
// its store: as it stores, or as its turn ends. The caches stay busy until both have finished.
TEST(WaitingMemory, LetsCachesDelayExclusiveStores)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t counter = 0x9000, rounds = 100;
    const std::vector<std::uint32_t> waysToCount[] = {
        {0xF82A0125},                                            // ldadd x10, x5, [x9]
        {loadExclusive, 0x8B0A00A5, storeExclusive, 0xB5FFFFA6}, // ldxr x5, [x9]; add x5, x5, x10; stxr w6, x5, [x9]; cbnz x6
    };
    for (const auto &way : waysToCount) {
        TranslatedProgram program;
        program.mov(9, counter);
        program.mov(3, slow);
        program.mov(7, rounds);
        program.mov(10, 1);
        program.sendOthersTo(ofOther);
        const std::uint64_t again = program.here();
        program.word(0xD50B7E23); // DC CIVAC, X3
        program.load(4, 3);
        for (const std::uint32_t word : way)
            program.word(word);
        program.subtract(7, 7, 10);
        program.branchUnlessZero(7, again);
        const std::uint64_t wait = program.here();
        program.word(0xD50B7E23);
        program.load(4, 3);
        program.load(5, 9);
        program.mov(4, 2 * rounds);
        program.subtract(4, 5, 4);
        program.branchUnlessZero(4, wait);
        program.exit(5);
        program.at(ofOther);
        program.word(loadExclusive);
        program.addConstant(5, 5, 1);
        program.countDown(4, 5);
        program.word(storeExclusive);
        program.branchUnlessZero(6, ofOther);
        program.subtract(7, 7, 10);
        program.branchUnlessZero(7, ofOther);
        program.branch(program.here());
        WaitingMemory memory(10'000);
        host::Machine machine("QOR_Sarnv8-A_MP", with(twoCores, {{"dcache-state_modelled", "1"}, {"has_qor_v8-1", "1"}}));
        program.loadInto(machine);
        memory.serve(machine, {slow});
        machine.setSliceLength(5);
        EXPECT_EQ(machine.run(100'000).exitCode, 2 * rounds) << (way.size() == 1 ? "atomic" : "exclusive");
    }
}

// Each core reads a line of its own again and again. The caches serve one access at a time.
TEST(WaitingMemory, ServesAllCoresThroughTheirCaches)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t cores = 4, length = 100'000;
    TranslatedProgram program;
    program.mrs(1, {3, 0, 0, 0, 5});
    program.extract(1, 1, 0, 8);
    program.mov(3, slow);
    program.add(3, 3, 1, 12);
    const std::uint64_t again = program.here();
    program.word(0xD50B7E23); // DC CIVAC, X3
    program.load(4, 3);
    program.branch(again);
    WaitingMemory memory(1000);
    host::Machine machine("QOR_Sarnv8-A_MP", {{"NUM_CORES", std::to_string(cores)}, {"dcache-state_modelled", "1"}});
    program.loadInto(machine);
    memory.serve(machine, {slow, slow + 0x1000, slow + 0x2000, slow + 0x3000});
    machine.setSliceLength(1000);
    machine.run(length);
    for (std::uint32_t core = 0; core < cores; ++core)
        EXPECT_GT(machine.getCore(core).getState().instructionCount, length / cores / 2) << core;
}

TEST(WaitingMemory, TakesTimeThatProgramsCount)
{
    ASSUMES(usual::memory); // a cache reads more at once
    constexpr SysRegEncoding cntvct{3, 3, 14, 0, 2};
    constexpr std::uint64_t count = 10'000, ticksPerCount = 1000;
    TranslatedProgram program;
    program.mov(3, slow);
    program.mrs(7, cntvct);
    program.load(4, 3);
    program.mrs(8, cntvct);
    program.subtract(5, 8, 7);
    program.exit(5);
    WaitingMemory memory(count * ticksPerCount);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    memory.serve(machine, {slow});
    EXPECT_NEAR(machine.run(1000).exitCode, count, 20);
}

TEST(WaitingMemory, ReadsEachInstructionOnce)
{
    ASSUMES(usual::run | usual::memory);
    constexpr unsigned count = 20;
    constexpr std::uint32_t nop = 0xD503201F;
    TranslatedProgram program;
    program.mov(9, 0x9000);
    program.mov(3, slow);
    const std::uint64_t back = program.here();
    program.word(0xD61F0060); // BR X3
    program.at(slow);
    program.word(loadExclusive);
    for (unsigned i = 2; i < count; ++i)
        program.word(nop);
    program.branch(back + 4);
    program.at(back + 4);
    program.exit(5);
    WaitingMemory memory;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    memory.serve(machine, {slow});
    unsigned reads = 0;
    memory.wait = [&] { ++reads; };
    machine.run(1000);
    EXPECT_EQ(reads, count);
}

// A transaction stores two words. As memory might let others run when the first one arrives, the other core looks whether it sees one alone.
TEST(WaitingMemory, ShowsNobodyHalfATransaction)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t first = slow, second = 0x30000, seen = 0x9000;
    for (const host::Settings &way : waysToMemory) {
        TranslatedTransactionalProgram program;
        program.mov(9, first);
        program.mov(10, second);
        program.mov(11, seen);
        program.mov(7, 1);
        program.sendOthersTo(ofOther);
        program.startUntilItSucceeds();
        program.store(7, 9);
        program.store(7, 10);
        program.commit();
        program.load(4, 11);
        program.load(5, 9);
        program.load(6, 10);
        program.add(5, 5, 6, 1);
        program.add(5, 5, 4, 2);
        program.exit(5);
        program.at(ofOther);
        program.load(5, 9);
        program.load(6, 10);
        program.branchIfZero(5, ofOther);
        program.branchUnlessZero(6, ofOther);
        program.store(7, 11);
        program.dsb();
        program.branch(ofOther);
        for (const bool isReadDirectly : {false, true}) {
            WaitingMemory memory;
            memory.isReadDirectly = isReadDirectly;
            host::Machine machine("QOR_Sarn-A_MP", with(twoCoresWithTransactions, way));
            memory.wait = [&, hasWaited = false]() mutable {
                if (*ramOf(machine).getReadStorage(first, nullptr) && !std::exchange(hasWaited, true))
                    memory.advance(10'000'000);
            };
            program.loadInto(machine);
            memory.serve(machine, {first});
            EXPECT_EQ(machine.run(1'000'000).exitCode, 1 + 2 * 1) << nameOf(way) << isReadDirectly;
        }
    }
}

// Another master reserves what a transaction then replaces. The platform's monitor sees that, whether memory takes the store at once or not.
TEST(WaitingMemory, LosesReservationsToTransactions)
{
    for (const bool isSlow : {false, true}) {
        TranslatedTransactionalProgram program;
        program.mov(9, slow);
        program.startUntilItSucceeds();
        program.store(9, 9);
        program.commit();
        program.exit(5);
        WaitingMemory memory;
        host::Machine machine("QOR_Sarn-A_MP", with(twoCoresWithTransactions, {{"NUM_CORES", "1"}}));
        const PlatformMonitor monitor(machine);
        program.loadInto(machine);
        if (isSlow)
            memory.serve(machine, {slow});
        std::uint64_t value = 0;
        monitor.other->attributes.attributes = qx::MemoryAttributes::Exclusive | qx::MemoryAttributes::NonSecure;
        EXPECT_EQ(monitor.other->access<qx::AccessRead>(slow, &value, 3), qx::Tx_Result::Ok);
        EXPECT_EQ(machine.run(10'000).exitCode, 0);
        EXPECT_EQ(monitor.other->access<qx::AccessWrite>(slow, &value, 3), qx::Tx_Result::ExclusiveAbort) << isSlow;
    }
}

// A transaction stores a word, and then waits for memory. Meanwhile the other core looks at the word and replaces it. The transaction fails, as
// this kind doesn't look for conflicts.
TEST(WaitingMemory, LeavesNothingOfAFailedTransaction)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t place = 0x9000, seen = 0x9100, hasLooked = 0x9108;
    for (const host::Settings &way : waysToMemory) {
        TranslatedTransactionalProgram program;
        program.mov(9, place);
        program.mov(10, seen);
        program.mov(11, hasLooked);
        program.mov(3, slow);
        program.mov(7, 1);
        program.sendOthersTo(ofOther);
        program.startOr(program.here() + 20);
        program.store(7, 9);
        program.load(4, 3);
        program.commit();
        program.dsb();
        program.load(5, 11);
        program.branchIfZero(5, program.here() - 4);
        program.load(6, 9);
        program.load(5, 10);
        program.add(6, 6, 5, 2);
        program.exit(6);
        program.at(ofOther);
        program.load(6, 9);
        program.store(6, 10);
        program.mov(8, 2);
        program.store(8, 9);
        program.dsb();
        program.store(7, 11);
        program.dsb();
        program.branch(program.here());
        WaitingMemory memory(10'000'000);
        host::Machine machine("QOR_Sarn-A_MP", with(with(twoCoresWithTransactions, way), {{"tme_implementation-type", "1"}}));
        machine.setSliceLength(1000); // otherwise the transaction could fail before it waits
        program.loadInto(machine);
        memory.serve(machine, {slow});
        EXPECT_EQ(machine.run(1'000'000).exitCode, 2) << nameOf(way);
    }
}

// While memory lets time pass, a device changes what the transaction has read. No other core runs.
TEST(WaitingMemory, HasTransactionsLookForChangesByDevices)
{
    ASSUMES(usual::memory);
    constexpr std::uint64_t count = 0x9000;
    TranslatedTransactionalProgram program;
    program.mov(9, count);
    program.mov(3, slow);
    program.startUntilItSucceeds();
    program.load(6, 9);
    program.load(4, 3);
    program.addConstant(6, 6, 1);
    program.store(6, 9);
    program.commit();
    program.load(6, 9);
    program.exit(6);
    WaitingMemory memory;
    host::Machine machine("QOR_Sarn-A_MP", with(twoCoresWithTransactions, {{"NUM_CORES", "1"}}));
    memory.wait = [&, hasWritten = false]() mutable {
        memory.advance(1000);
        if (!std::exchange(hasWritten, true))
            *ramOf(machine).getWriteStorage(count, nullptr) = 10;
    };
    program.loadInto(machine);
    memory.serve(machine, {slow});
    EXPECT_EQ(machine.run(1'000'000).exitCode, 11);
}

// A tool lets others run while it is told of the commit's instruction. The other core then stores to what the transaction has changed.
TEST(WaitingMemory, HasTransactionsLookForChangesDuringCallbacks)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t count = 0x9000, hasBegun = 0x9100;
    TranslatedTransactionalProgram program;
    program.mov(9, count);
    program.mov(10, hasBegun);
    program.sendOthersTo(ofOther);
    const std::uint64_t again = program.here();
    program.word(0xD5233065); // TSTART X5
    program.branchUnlessZero(5, again);
    program.load(6, 9);
    program.addConstant(6, 6, 1);
    program.store(6, 9);
    const std::uint64_t end = program.here();
    program.word(0xD503307F); // TCOMMIT
    program.load(6, 9);
    program.exit(6);
    program.at(ofOther);
    program.load(5, 10);
    program.branchIfZero(5, ofOther);
    program.mov(6, 10);
    program.store(6, 9);
    program.branch(program.here());
    WaitingMemory memory;
    host::Machine machine("QOR_Sarn-A_MP", twoCoresWithTransactions);
    program.loadInto(machine);
    memory.serve(machine, {slow});
    const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("INST"), [&](const host::TraceEvent &event) {
        if (event.number("PC") == end && !std::exchange(*ramOf(machine).getWriteStorage(hasBegun, nullptr), 1))
            memory.advance(1'000'000);
    });
    EXPECT_EQ(machine.run(1'000'000).exitCode, 11);
}

// A device writes to a word between two reads of a transaction. The second one has just been made when the machine is saved.
TEST(WaitingMemory, LetsCheckpointsKeepConflictsOfTransactions)
{
    ASSUMES(usual::memory);
    TranslatedTransactionalProgram program;
    program.mov(3, slow);
    program.mov(6, 1);
    program.word(0xD5233065); // TSTART X5
    program.branchUnlessZero(5, program.here() + 16);
    program.load(6, 3);
    program.load(4, 3);
    program.word(0xD503307F); // TCOMMIT
    program.exit(6);
    unsigned waits = 0;
    WaitingMemory memory;
    host::Machine machine("QOR_Sarn-A_MP", with(twoCoresWithTransactions, {{"NUM_CORES", "1"}}));
    memory.wait = [&] {
        memory.advance(1000);
        *ramOf(machine).getWriteStorage(slow, nullptr) = waits++;
    };
    program.loadInto(machine);
    memory.serve(machine, {slow});
    while (waits < 2)
        machine.run(1);
    const Directory directory;
    machine.save(directory.name());
    machine.restore(directory.name());
    EXPECT_EQ(machine.run(1000).exitCode, 1);
}

// One core counts in transactions, the other one by an atomic instruction, which waits between its load and its store.
TEST(WaitingMemory, KeepsTransactionsApartFromAtomicInstructions)
{
    ASSUMES(usual::run);
    constexpr std::uint64_t times = 100, finished = 0x9000;
    for (const host::Settings &way : waysToMemory) {
        TranslatedTransactionalProgram program;
        program.mov(3, slow);
        program.mov(11, slow + 8);
        program.mov(7, 1);
        program.mov(6, times);
        program.sendOthersTo(ofOther);
        const std::uint64_t next = program.here();
        program.word(0xF8270064); // LDADD X7, X4, [X3]
        program.subtract(6, 6, 7);
        program.branchUnlessZero(6, next);
        program.waitFor(finished);
        program.load(4, 3);
        program.exit(4);
        program.at(ofOther);
        program.startOr(ofOther);
        program.load(4, 3);
        program.add(4, 4, 7);
        program.store(4, 3);
        program.load(10, 11); // lets the other core begin
        program.commit();
        program.subtract(6, 6, 7);
        program.branchUnlessZero(6, ofOther);
        program.publish(finished, 7);
        program.branch(program.here());
        std::mt19937 random;
        WaitingMemory memory;
        memory.writesLate = true;
        host::Machine machine("QOR_Sarn-A_MP", with(twoCoresWithTransactions, way));
        machine.setSliceLength(20);
        memory.wait = [&] { memory.advance(random() % 20'000); };
        program.loadInto(machine);
        memory.serve(machine, {slow});
        EXPECT_EQ(machine.run(10'000'000).exitCode, 2 * times) << nameOf(way);
    }
}

// What a transaction does to a device can't be undone. So it fails before that, and says that this isn't supported.
TEST(WaitingMemory, KeepsTransactionsFromDevices)
{
    constexpr std::uint64_t device = TranslatedProgram::gigabyte, itsPlace = 0x400000, secondAttribute = 1 << 2, notSupported = 1 << 18;
    for (const bool isStore : {false, true}) {
        TranslatedTransactionalProgram program;
        program.data(TranslatedProgram::level2, itsPlace | TranslatedProgram::memory | secondAttribute);
        program.set(mairEL1, 0x04FF);
        program.isb();
        program.mov(9, device);
        const std::uint64_t again = program.here();
        program.start(5);
        program.branchIfZero(5, again + 0x100);
        program.extract(6, 5, 15, 1); // whether it may succeed when it is tried again, as after the end of the core's turn
        program.branchUnlessZero(6, again);
        program.exit(5);
        program.at(again + 0x100);
        isStore ? program.store(9, 9) : program.load(4, 9);
        program.cancel(0);
        unsigned accesses = 0;
        WaitingMemory memory;
        memory.wait = [&] { ++accesses; };
        host::Machine machine("QOR_Sarn-A_MP", twoCoresWithTransactions);
        program.loadInto(machine);
        memory.serve(machine, {itsPlace});
        EXPECT_EQ(machine.run(1'000'000).exitCode, notSupported) << isStore;
        EXPECT_EQ(accesses, 0) << isStore;
    }
}

// A transaction reads two words. Both are replaced in between, and it ends because they differ: it is told of the others, who are the reason.
TEST(WaitingMemory, ExplainsWhatTransactionsDoWithHalfAChange)
{
    ASSUMES(usual::memory);
    constexpr std::uint64_t first = 0x9000, behindFailure = 0x3000;
    constexpr unsigned retry = 1, others = 1 << 2; // of the cause, from bit 15 on
    constexpr std::uint32_t cancel = 0xD4600000, setContext = 0xD518D023; // the latter isn't permitted
    for (const std::uint32_t end : {cancel, setContext}) {
        TranslatedTransactionalProgram program;
        program.mov(9, first);
        program.mov(3, slow);
        program.word(0xD5233065); // TSTART X5
        program.branchUnlessZero(5, behindFailure);
        program.load(6, 9);
        program.load(4, 3);
        program.subtract(6, 6, 4);
        program.branchIfZero(6, program.here() + 8);
        program.word(end);
        program.exit(6);
        program.at(behindFailure);
        program.extract(5, 5, 15, 8);
        program.exit(5);
        WaitingMemory memory;
        host::Machine machine("QOR_Sarn-A_MP", with(twoCoresWithTransactions, {{"NUM_CORES", "1"}}));
        memory.wait = [&] {
            memory.advance(1000);
            *ramOf(machine).getWriteStorage(first, nullptr) = *ramOf(machine).getWriteStorage(slow, nullptr) = 1;
        };
        program.loadInto(machine);
        memory.serve(machine, {slow});
        EXPECT_EQ(machine.run(1'000'000).exitCode, retry | others) << std::hex << end;
    }
}

// One core reads what the other one stores in transactions that it always cancels.
TEST(WaitingMemory, ShowsNobodyWhatATransactionTakesBack)
{
    ASSUMES(usual::run | usual::memory);
    for (const bool writesLate : {false, true}) {
        TranslatedTransactionalProgram program;
        program.mov(3, slow);
        program.mov(7, 1);
        program.sendOthersTo(ofOther);
        program.mov(6, 1000);
        program.mov(8, 0);
        const std::uint64_t again = program.here();
        program.load(4, 3);
        program.add(8, 8, 4);
        program.subtract(6, 6, 7);
        program.branchUnlessZero(6, again);
        program.exit(8);
        program.at(ofOther);
        program.startOr(ofOther);
        program.store(7, 3);
        program.cancel(0);
        std::mt19937 random;
        WaitingMemory memory;
        memory.wait = [&] { memory.advance(random() % 200'000); };
        memory.writesLate = writesLate;
        host::Machine machine("QOR_Sarn-A_MP", twoCoresWithTransactions);
        program.loadInto(machine);
        memory.serve(machine, {slow});
        EXPECT_EQ(machine.run(10'000'000).exitCode, 0) << writesLate;
    }
}

// Memory that takes long for stores doesn't make transactions fail.
TEST(WaitingMemory, LeavesOtherTransactionsAlone)
{
    ASSUMES(usual::run | usual::memory);
    constexpr unsigned transactions = 100;
    constexpr std::uint64_t place = slow + 0x100;
    for (const host::Settings &way : waysToMemory) {
        TranslatedTransactionalProgram program;
        program.mov(3, slow);
        program.mov(9, place);
        program.mov(7, 1);
        program.sendOthersTo(ofOther);
        program.load(4, 3); // the other core runs
        program.load(4, 9);
        program.mov(8, 0);
        program.mov(6, transactions);
        const std::uint64_t again = program.here();
        program.startOr(program.here() + 24);
        program.store(6, 9);
        program.store32(6, 9);
        program.add(8, 8, 7);
        program.commit();
        program.subtract(6, 6, 7);
        program.branchUnlessZero(6, again);
        program.exit(8);
        program.at(ofOther);
        program.branch(ofOther);
        WaitingMemory memory(1'000'000);
        host::Machine machine("QOR_Sarn-A_MP", with(twoCoresWithTransactions, way));
        program.loadInto(machine);
        memory.serve(machine, {slow});
        EXPECT_GT(machine.run(1'000'000).exitCode, transactions / 2) << nameOf(way);
    }
}

TEST(WaitingMemory, KeepsWhatOthersStoreBesideTransactions)
{
    ASSUMES(usual::run | usual::memory);
    const BusyProgram program(TranslatedTransactionalProgram(), true);
    for (const host::Settings &way : waysToMemory) {
        std::mt19937 random;
        WaitingMemory memory;
        memory.wait = [&] { memory.advance(random() % 200'000); };
        host::Machine machine("QOR_Sarn-A_MP", with(twoCoresWithTransactions, way));
        program.loadInto(machine);
        memory.serve(machine, {BusyProgram::table});
        EXPECT_EQ(machine.run(5'000'000).exitCode, BusyProgram::exitCode) << nameOf(way);
    }
}

// Another core puts a new table in the place of one that is being read, invalidates the TLBs of all, and uses the old one for something else.
TEST(WaitingMemory, CanHoldTablesThatAreReplaced)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t page = TranslatedProgram::gigabyte, oldTable = TranslatedProgram::level2, newTable = 0x12000, done = 0x9000;
    constexpr std::uint64_t oldData = 0x200000, newData = 0x400000, otherData = 0x600000;
    TranslatedProgram program;
    program.data(oldTable, oldData | TranslatedProgram::memory);
    program.data(newTable, newData | TranslatedProgram::memory);
    program.mov(10, done);
    program.mov(3, page);
    program.sendOthersTo(ofOther);
    program.load(4, 3); // any of them
    program.load(5, 10);
    program.branchIfZero(5, program.here() - 4);
    program.load(4, 3);
    program.exit(4);
    program.at(ofOther);
    program.countDown(6, 100);
    for (const auto &[table, entry] : {std::pair(TranslatedProgram::level1 + 8, newTable | TranslatedProgram::table), {oldTable, otherData | TranslatedProgram::memory}}) {
        program.mov(7, table);
        program.mov(9, entry);
        program.store(9, 7);
        program.dsb();
        program.word(invalidateTlbs);
        program.dsb();
    }
    program.store(10, 10);
    program.branch(program.here());
    WaitingMemory memory(10'000'000);
    host::Machine machine("QOR_Sarnv8-A_MP", twoCores);
    program.loadInto(machine);
    for (const auto &[place, value] : {std::pair(oldData, std::uint64_t{1}), {newData, 2}, {otherData, 3}})
        machine.write(place, &value, sizeof value);
    memory.serve(machine, {oldTable});
    EXPECT_EQ(machine.run(1'000'000).exitCode, 2);
}

// The other core invalidates all TLBs all the time, which also empties the buffer.
TEST(WaitingMemory, GetsStoresFromABufferThatOthersEmpty)
{
    ASSUMES(usual::run | usual::memory);
    for (const bool writesLate : {false, true}) {
        TranslatedProgram program;
        program.mov(3, slow);
        program.mov(9, 0x800000);
        program.sendOthersTo(ofOther);
        program.mov(7, 100);
        program.mov(8, 0);
        const std::uint64_t again = program.here();
        program.store(7, 3);
        program.load(4, 3); // what it has just stored
        program.subtract(4, 4, 7);
        program.branchUnlessZero(4, program.here() + 16);
        program.word(0xC89FFD27); // STLR X7, [X9]
        program.word(0xD10004E7); // SUB X7, X7, #1
        program.branchUnlessZero(7, again);
        program.exit(7);
        program.at(ofOther);
        program.word(invalidateTlbs);
        program.branch(ofOther);
        WaitingMemory memory(1'000'000);
        host::Machine machine("QOR_Sarnv8-A_MP", with(twoCores, {{"has_writebuffer", "1"}}));
        program.loadInto(machine);
        memory.serve(machine, {slow});
        memory.writesLate = writesLate;
        EXPECT_EQ(machine.run(1'000'000).exitCode, 0) << writesLate;
    }
}

// A core's barriers wait for its stores, and these arrive in their order, though other cores write them: these invalidate all TLBs all the time.
TEST(WaitingMemory, GetsStoresBeforeABarrierEnds)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t arrived = 0x9000;
    for (const auto &[cores, writesLate] : {std::pair("2", false), {"2", true}, {"3", false}, {"3", true}}) {
        TranslatedProgram program;
        program.mov(3, slow);
        program.mov(9, arrived);
        program.mov(6, 1);
        program.sendOthersTo(ofOther);
        program.mov(7, 0);
        const std::uint64_t again = program.here();
        for (int stores = 0; stores < 2; ++stores) {
            program.add(7, 7, 6);
            program.store(7, 3);
            program.countDown(5, 10); // the others run
        }
        program.dsb();
        program.store(7, 9);
        program.dsb();
        program.branch(again);
        program.at(ofOther);
        program.word(invalidateTlbs);
        program.branch(ofOther);
        std::mt19937 random;
        WaitingMemory memory;
        host::Machine machine("QOR_Sarnv8-A_MP", {{"NUM_CORES", cores}, {"has_writebuffer", "1"}});
        program.loadInto(machine);
        memory.serve(machine, {slow});
        memory.writesLate = writesLate;
        const auto valueAt = [&](std::uint64_t address) {
            std::uint64_t value;
            std::memcpy(&value, ramOf(machine).getReadStorage(address, nullptr), sizeof value);
            return value;
        };
        machine.setSliceLength(10);
        unsigned faults = 0;
        memory.wait = [&] {
            memory.advance(random() % 2'000'000);
            faults += valueAt(slow) < valueAt(arrived);
        };
        machine.run(1'000'000);
        EXPECT_GT(valueAt(arrived), 100u);
        EXPECT_EQ(faults, 0u) << cores << writesLate;
    }
}

// The first core stores to two places of a page. The second one writes both to memory, or only the first, and the third one the other. When the first
// store has arrived, but not the other, the third core writes over it, and says so.
TEST(WaitingMemory, ShowsACoreWhatOthersWriteOverItsStores)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t ofThird = 0xB00, flag = 0x9000;
    constexpr std::uint32_t loadAcquire = 0xC8DFFD25; // LDAR X5, [X9]
    for (const bool areApart : {false, true}) {
        TranslatedProgram program;
        program.mov(3, slow);
        program.mov(4, slow + 0x800);
        program.mov(9, flag);
        program.mov(10, 1);
        program.sendOthersTo(ofOther);
        program.store(10, 3);
        if (areApart)
            program.countDown(6, 300);
        program.store(10, 4);
        const std::uint64_t again = program.here();
        program.word(loadAcquire);
        program.branchIfZero(5, again);
        program.load(5, 3);
        program.exit(5);
        program.at(ofOther);
        program.subtract(1, 16, 10);
        program.branchUnlessZero(1, ofThird);
        program.countDown(6, 100);
        program.word(invalidateTlbs);
        program.branch(program.here());
        program.at(ofThird);
        program.countDown(6, 1000);
        if (areApart)
            program.word(invalidateTlbs);
        program.countDown(6, 10'000);
        program.mov(10, 2);
        program.store(10, 3);
        program.dsb();
        program.store(10, 9);
        program.dsb();
        program.branch(program.here());
        WaitingMemory memory;
        host::Machine machine("QOR_Sarnv8-A_MP", {{"NUM_CORES", "3"}, {"has_writebuffer", "1"}});
        program.loadInto(machine);
        memory.serve(machine, {slow});
        machine.setSliceLength(20);
        memory.wait = [&, accesses = 0]() mutable {
            ++accesses;
            if (accesses <= 2)
                memory.advance(accesses == 2 ? 300'000'000 : areApart ? 5'000'000 : 0);
        };
        EXPECT_EQ(machine.run(10'000'000).exitCode, 2) << areApart;
    }
}

// A mailbox, whose answer comes from the other core
TEST(WaitingMemory, GetsAnAnswerFromAnotherCore)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t answer = 0x9000;
    for (const auto &[isBuffered, isRead] : {std::pair(false, true), {true, true}, {true, false}}) {
        TranslatedProgram program;
        program.mov(3, slow);
        program.mov(9, answer);
        program.sendOthersTo(ofOther);
        program.word(loadExclusive); // reserves what the other one stores to
        if (isRead)
            program.load(4, 3);
        else
            program.store(3, 3);
        program.dsb();
        program.load(5, 9);
        program.exit(5);
        program.at(ofOther);
        program.countDown(6, 100);
        program.word(invalidateTlbs); // of a core that waits for this one
        program.dsb();
        program.word(loadExclusive);
        program.mov(5, 7);
        program.word(storeExclusive);
        program.dsb();
        program.branch(program.here());
        WaitingMemory memory;
        host::Machine machine("QOR_Sarnv8-A_MP", isBuffered ? with(twoCores, {{"has_writebuffer", "1"}}) : twoCores);
        program.loadInto(machine);
        memory.serve(machine, {slow});
        unsigned waits = 0;
        memory.wait = [&] { memory.advanceUntilWritten(answer, waits); };
        EXPECT_EQ(machine.run(10'000'000).exitCode, 7) << isBuffered << isRead;
        EXPECT_LT(waits, 1000u);
    }
}

// The same for a doorbell that a second core writes for the first one, as it invalidates TLBs. The third core does so, too, before it answers.
TEST(WaitingMemory, GetsAnAnswerFromACoreThatInvalidatesTlbs)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t answer = 0x9000, ofThird = 0xB00;
    TranslatedProgram program;
    program.mov(3, slow);
    program.mov(9, answer);
    program.mov(10, 1);
    program.sendOthersTo(ofOther);
    program.store(3, 3);
    program.load(5, 9);
    program.branchIfZero(5, program.here() - 4);
    program.exit(5);
    program.at(ofOther);
    program.subtract(1, 16, 10);
    program.branchUnlessZero(1, ofThird);
    program.word(invalidateTlbs);
    program.branch(program.here() - 4);
    program.at(ofThird);
    program.countDown(6, 1000);
    program.word(invalidateTlbs);
    program.dsb();
    program.mov(5, 7);
    program.store(5, 9);
    program.dsb();
    program.branch(program.here());
    WaitingMemory memory;
    host::Machine machine("QOR_Sarnv8-A_MP", {{"NUM_CORES", "3"}, {"has_writebuffer", "1"}});
    program.loadInto(machine);
    memory.serve(machine, {slow});
    machine.setSliceLength(100);
    unsigned waits = 0;
    memory.wait = [&] { memory.advanceUntilWritten(answer, waits); };
    EXPECT_EQ(machine.run(10'000'000).exitCode, 7);
    EXPECT_GT(waits, 0u);
    EXPECT_LT(waits, 1000u);
}

// In annotated time, others catch up with a core before it reads from a device, whatever register has the address.
TEST(WaitingMemory, IsReadAtTheRightTime)
{
    ASSUMES(usual::memory);
    constexpr std::uint32_t nop = 0xD503201F, beforeAccess = 2;
    constexpr std::uint64_t device = 0x8000, instruction = 0x400;
    const struct {
        const char *base;
        std::uint64_t load; // of X2
    } cases[] = {{"X1", 0xF9400022}, {"SP", 0xF94003E2}, {"PC", 0x58000002 | (device - instruction) / 4 << 5}};
    const EnvironmentSetting annotation("KORVEX_DISABLE_TA", "0");
    for (const char *const tags : {"0", "2"})
        for (const auto &test : cases) {
            GuestProgram program;
            program.mov(1, device);
            program.addConstant(31, 1, 0); // SP
            while (program.here() < instruction)
                program.word(nop);
            program.word(test.load);
            program.branch(program.here());
            WaitingMemory memory;
            host::Machine machine("QOR_Sarnv8-A_MP", {{"memory_tagging_support_level", tags}});
            program.loadInto(machine);
            memory.serve(machine, {device});
            machine.setSliceLength(10'000); // more than the program
            machine.getCore().getScheduler().setMinSyncLatency(10);
            unsigned waits = 0;
            const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("SYNC"),
                                               [&](const host::TraceEvent &event) { waits += event.number("SYNC_REASON") == beforeAccess; });
            machine.run(1000);
            EXPECT_EQ(waits, 1u) << test.base << ", tags: " << tags;
        }
}

TEST(WaitingMemory, LetsAMachineEnd)
{
    ASSUMES(usual::run | usual::memory);
    ProgramThatWaits program;
    program.countDown(5, 10'000);
    program.exit(8);
    WaitingMemory memory;
    auto machine = std::make_unique<host::Machine>("QOR_Sarnv8-A_MP", twoCores);
    program.loadInto(*machine);
    memory.serve(*machine, {slow});
    bool isWaiting = false;
    memory.wait = [&] {
        isWaiting = true;
        memory.advance(1'000'000'000);
        isWaiting = false;
    };
    machine->run();
    ASSERT_TRUE(isWaiting);
    machine.reset();
    EXPECT_FALSE(isWaiting);
}

// Whoever runs a machine may do so on another thread each time, though a core waits in the middle of an access.
TEST(WaitingMemory, GoesOnOnAnotherThread)
{
    ASSUMES(usual::run | usual::memory);
    const BusyProgram program{TranslatedProgram()};
    WaitingMemory memory(10'000);
    host::Machine machine("QOR_Sarnv8-A_MP", twoCores);
    program.loadInto(machine);
    memory.serve(machine, {BusyProgram::lock, TranslatedProgram::level1});
    host::Machine::Result result;
    unsigned pieces = 0;
    do {
        const auto run = [&] { result = machine.run(100); };
        ++pieces % 2 ? run() : std::thread(run).join();
    } while (result.end == host::Machine::Result::LimitReached && pieces < 10'000);
    EXPECT_EQ(result.exitCode, BusyProgram::exitCode);
}

// A device has both cores end: the one that accesses it does so after that.
TEST(WaitingMemory, CanEndTheCores)
{
    ASSUMES(usual::run | usual::memory);
    ProgramThatWaits program;
    program.branch(program.here());
    WaitingMemory memory;
    host::Machine machine("QOR_Sarnv8-A_MP", twoCores);
    program.loadInto(machine);
    memory.serve(machine, {slow});
    kq::KQControlProtocol control;
    kq::connectPorts(control, machine.getModel().findPort("$control"));
    memory.wait = [&] { control.terminate(); };
    constexpr std::uint64_t limit = 1'000'000;
    machine.run(limit);
    EXPECT_LT(machine.getCore(0).getState().instructionCount + machine.getCore(1).getState().instructionCount, limit);
}

// Whoever runs cores in small pieces gets the machine back each time, though they look at reserved memory before.
TEST(WaitingMemory, CanBeReservedAtALimit)
{
    ASSUMES(usual::run | usual::memory);
    TranslatedProgram program;
    program.mov(9, slow);
    const std::uint64_t again = program.here();
    program.word(loadExclusive);
    program.addConstant(5, 5, 1);
    program.word(storeExclusive);
    program.branch(again);
    WaitingMemory memory(10'000);
    host::Machine machine("QOR_Sarnv8-A_MP", {{"NUM_CORES", "4"}});
    program.loadInto(machine);
    memory.serve(machine, {slow});
    machine.setSliceLength(5);
    for (unsigned piece = 0; piece < 1000; ++piece)
        machine.run(1 + piece % 50);
    std::uint64_t count = 0;
    machine.read(slow, &count, sizeof count);
    EXPECT_GT(count, 100u);
}

// In annotated time, the store that ends an exclusive update doesn't let others run first: that would end the reservation.
TEST(WaitingMemory, CanBeReservedInAnnotatedTime)
{
    const EnvironmentSetting annotation("KORVEX_DISABLE_TA", "0");
    TranslatedProgram program;
    program.mov(9, slow);
    program.word(loadExclusive);
    program.countDown(7, 1000);
    program.word(storeExclusive);
    program.exit(6);
    WaitingMemory memory;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    memory.serve(machine, {slow});
    machine.setSliceLength(10'000);
    machine.getCore().getScheduler().setMinSyncLatency(10);
    EXPECT_EQ(machine.run(10'000).exitCode, 0);
}

// Stores also leave the buffers by themselves, when they are old. The caches behind these may be waiting for a line then.
TEST(WaitingMemory, StaysCoherentInCachesBehindWriteBuffers)
{
    ASSUMES(usual::run | usual::memory);
    const BusyProgram program{TranslatedProgram()};
    for (const unsigned seed : {1, 2, 3}) {
        std::mt19937 random(seed);
        WaitingMemory memory;
        host::Machine machine("QOR_Sarnv8-A_MP", with(twoCores, {{"has_writebuffer", "1"}, {"dcache-state_modelled", "1"}}));
        program.loadInto(machine);
        memory.serve(machine, {BusyProgram::lock});
        memory.wait = [&] { memory.advance(random() % 30'000'000); };
        machine.setSliceLength(1 + random() % 1000);
        EXPECT_EQ(machine.run(5'000'000).exitCode, BusyProgram::exitCode) << seed;
    }
}

// A debugger has them modelled at some moment. The program goes on as before.
TEST(WaitingMemory, GetsCachesWhileCoresWait)
{
    ASSUMES(usual::run | usual::memory);
    struct Debugger : kq::v1_scheduler::TimerCallback {
        explicit Debugger(host::Machine &machine) : machine(machine) {}
        const char *getName() override { return "debugger"; }
        std::uint64_t timerFired() override
        {
            const auto error = std::make_unique<zorvane::OskiFactoryErrorMessage_t>();
            for (const auto &[unit, interface] : machine.debugInterfaces())
                for (const char *const name : {"dcache-state_modelled", "icache-state_modelled"}) {
                    auto &target = dynamic_cast<zorvane::Oski &>(*interface->ObtainInterface("zorvane.Oski2", 0, nullptr));
                    zorvane::OskiParameterInfo_t info;
                    if (target.OskiGetParameterInfo(name, &info) != zorvane::OskiStatusOk)
                        continue;
                    const zorvane::OskiParameterValue_t on{.parameterId = info.id, .dataType = info.dataType, .intValue = 1};
                    target.OskiSetParameters(1, &on, error.get());
                }
            return 0;
        }
        host::Machine &machine;
    };
    const BusyProgram program{TranslatedProgram()};
    for (const std::uint64_t moment : {7'697'000, 8'005'000, 20'633'000}) {
        WaitingMemory memory;
        host::Machine machine("QOR_Sarnv8-A_MP", twoCores);
        program.loadInto(machine);
        memory.serve(machine, {0x20000, 0x30000});
        std::mt19937 random(static_cast<std::uint32_t>(moment));
        memory.wait = [&] {
            if (random() % 10 == 0)
                memory.advance(random() % 1'000'000);
        };
        Debugger debugger(machine);
        const std::unique_ptr<kq::v1_scheduler::SchedulerTimer> timer(memory.platform->makeTimer("debugger", &debugger));
        timer->set(moment);
        machine.setSliceLength(1 + random() % 1000);
        EXPECT_EQ(machine.run(5'000'000).exitCode, BusyProgram::exitCode) << moment;
    }
}

// The first core's store has its cache read a line, 8 bytes at a time. The second core has it written back, and reads it. At any moment, memory
// may have sent or got the old data already.
TEST(WaitingMemory, LetsDebuggersChangeLinesOnTheirWay)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t changed = 42;
    constexpr std::uint32_t guestSpace = 2, cleanAndInvalidate = 0xD50B7E23; // DC CIVAC, X3
    constexpr unsigned transfers = 3 * 8;
    TranslatedProgram program;
    program.mov(3, slow);
    program.sendOthersTo(ofOther);
    program.countDown(5, 100); // the second core begins, too
    program.store(3, 3);
    program.branch(program.here());
    program.at(ofOther);
    program.countDown(5, 1000);
    program.word(cleanAndInvalidate);
    program.dsb();
    for (const std::uint64_t place : {slow + 8, slow + 56}) {
        GuestProgram reader(program);
        reader.mov(3, place);
        reader.load(5, 3);
        reader.exit(5);
        for (const bool writesLate : {false, true})
            for (unsigned moment = 1; moment <= transfers; ++moment) {
                WaitingMemory memory;
                host::Machine machine("QOR_Sarnv8-A_MP", with(twoCores, {{"dcache-state_modelled", "1"}}));
                reader.loadInto(machine);
                memory.serve(machine, {slow});
                memory.writesLate = writesLate;
                AttachedDebugger debugger(machine);
                unsigned waits = 0;
                memory.wait = [&] {
                    if (++waits == moment)
                        debugger.writeMemory(guestSpace, place, &changed, sizeof changed);
                };
                machine.setSliceLength(10);
                EXPECT_EQ(machine.run(1'000'000).exitCode, static_cast<int>(changed)) << place << ", transfer " << moment << (writesLate ? ", written late" : "");
                EXPECT_EQ(waits, transfers);
            }
    }
}

// A write buffer is emptied by a barrier.
TEST(WaitingMemory, LetsDebuggersChangeStoresOnTheirWay)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t changed = 42;
    constexpr std::uint32_t guestSpace = 2;
    TranslatedProgram program;
    program.mov(3, slow);
    program.store(3, 3);
    program.dsb();
    program.load(5, 3);
    program.exit(5);
    WaitingMemory memory;
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_writebuffer", "1"}});
    program.loadInto(machine);
    memory.serve(machine, {slow});
    memory.writesLate = true;
    AttachedDebugger debugger(machine);
    memory.wait = [&, isFirst = true]() mutable {
        if (std::exchange(isFirst, false))
            debugger.writeMemory(guestSpace, slow, &changed, sizeof changed);
    };
    EXPECT_EQ(machine.run(1'000'000).exitCode, static_cast<int>(changed));
}

// Another core stops the simulation meanwhile. The debugger sees the address of the instruction that waits, and steps from there.
TEST(WaitingMemory, IsReadWithinADebuggersStep)
{
    ASSUMES(usual::run | usual::memory);
    GuestProgram program;
    program.branch(program.here());
    program.at(ofOther);
    program.load(4, 3);
    program.addConstant(5, 5, 1);
    program.branch(ofOther);
    WaitingMemory memory(10'000'000);
    host::Machine machine("QOR_Sarnv8-A_MP", twoCores);
    program.loadInto(machine);
    memory.serve(machine, {slow});
    AttachedDebugger first(machine), second(machine, "cluster.cpu1");
    first.startStopped();
    zorvane::OskiBptRequest_t request = AttachedDebugger::at(zorvane::OskiBptProgram, 0);
    request.ignoreCount = 50'000;
    const std::uint32_t id = first.setBreakpoint(request);
    second.write("X3", slow);
    second.write("PC", ofOther);
    second.step(100);
    EXPECT_EQ(first.target.OskiBptClear(id), zorvane::OskiStatusOk);
    ASSERT_EQ(second.target.OskiGetPC(), ofOther);
    second.step();
    EXPECT_EQ(second.target.OskiGetPC(), ofOther + 4);
}

// The instruction has already been read, while the core waits for the rest of its page.
TEST(WaitingMemory, LetsDebuggersChangeCodeThatIsBeingFetched)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t return1 = 0xD2800025, return2 = 0xD2800045, ret = 0xD65F03C0; // MOV X5
    constexpr std::uint32_t guestSpace = 2;
    for (const char *const cores : {"1", "2"})
        for (const bool breaks : {false, true}) {
            TranslatedProgram program;
            program.data(slow, ret << 32 | return1);
            program.mov(3, slow);
            program.sendOthersTo(ofOther);
            program.word(0xD63F0060); // BLR X3
            program.exit(5);
            program.at(ofOther);
            program.branch(ofOther);
            WaitingMemory memory;
            host::Machine machine("QOR_Sarnv8-A_MP", {{"NUM_CORES", cores}, {"dcache-state_modelled", "1"}, {"icache-state_modelled", "1"}});
            program.loadInto(machine);
            memory.serve(machine, {slow});
            AttachedDebugger debugger(machine);
            unsigned waits = 0;
            memory.wait = [&] {
                if (++waits != 20)
                    return;
                if (!breaks)
                    return debugger.writeMemory(guestSpace, slow, &return2, 4);
                zorvane::OskiBptRequest_t request = AttachedDebugger::at(zorvane::OskiBptProgram, slow);
                request.address.space = guestSpace;
                request.continueExecution = true;
                debugger.setBreakpoint(request);
            };
            EXPECT_EQ(machine.run(1'000'000).exitCode, breaks ? 1 : 2) << cores;
            EXPECT_EQ(debugger.hits.size(), breaks) << cores;
        }
}

// A device loads a function while the core waits for its answer. Memory isn't watched for changes there, since the device also writes data
// beside the function all the time. The program has no barriers.
TEST(WaitingMemory, LetsDevicesLoadCodeMeanwhile)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t function = 0x3000, data = 0x3200, loads = 130;
    constexpr std::uint32_t return2 = 0xD2800045; // MOV X5
    GuestProgram program;
    program.mov(3, slow);
    const std::uint64_t again = program.here();
    program.call(function);
    program.load(4, 3);
    program.branchIfZero(4, again);
    program.call(function);
    program.exit(5);
    program.at(function);
    program.mov(5, 1);
    program.ret();
    WaitingMemory memory;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    memory.serve(machine, {slow});
    std::uint64_t count = 0;
    memory.wait = [&] {
        memory.advance(100'000);
        machine.write(data, &++count, sizeof count);
        if (count < loads)
            return;
        machine.write(function, &return2, sizeof return2);
        machine.write(slow, &count, sizeof count);
    };
    EXPECT_EQ(machine.run(100'000).exitCode, 2);
}

// The last instruction of a T32 function continues on the next page. While the core reads a slow table to find that page, a device changes the
// function.
TEST(WaitingMemory, LetsDevicesChangeCodeWhileItsNextPageIsSought)
{
    ASSUMES(usual::run | usual::memory);
    constexpr std::uint64_t pages = 0x5000, function = 0xFFA, run = 0x800, page = TranslatedProgram::memory | 3, user = 1 << 6;
    constexpr std::uint16_t return2 = 0x2002; // MOVS R0
    TranslatedProgram program;
    program.data(TranslatedProgram::level2, slow | TranslatedProgram::table);
    program.data(slow, pages | page | user);
    program.data(slow + 8, (pages + 0x1000) | page | user);
    program.call(run);
    program.forgetTranslations();
    program.call(run);
    program.call(run);
    program.addConstant(5, 0, 0);
    program.exit(5);
    program.at(run);
    program.set(elrEL1, TranslatedProgram::gigabyte + function);
    program.set(spsrEL1, AArch32Program::userMode | AArch32Program::t32State);
    program.eret();
    program.at(vectorsEL1 + 0x600); // the function's system call
    program.ret();
    program.at(pages + function);
    for (const std::uint16_t unit : {0x2001, 0xBF00, 0xF3AF, 0x8000, 0xDF00}) // MOVS R0, #1; NOP; NOP.W; SVC
        program.halfword(unit);
    constexpr unsigned reads = 4;
    for (unsigned moment = 1; moment <= reads; ++moment) {
        WaitingMemory memory;
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        program.loadInto(machine);
        memory.serve(machine, {slow});
        unsigned waits = 0;
        memory.wait = [&] {
            if (++waits == moment)
                machine.write(pages + function, &return2, sizeof return2);
        };
        EXPECT_EQ(machine.run(100'000).exitCode, 2) << "changed during read " << moment;
        EXPECT_EQ(waits, reads);
    }
}
