// Tests the statistical profiling extension, which samples instructions to a buffer in memory, and the trace buffer extension.

#include "Bus/TestMaster.h"
#include "Core/Component/Core.h"
#include "Core/Performance/SampleRecord.h"
#include "Core/Performance/StatisticalProfilerUnit.h"
#include "Core/Performance/TraceBufferUnit.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Debug/ComponentTraces.h"
#include "EnvironmentSetting.h"
#include "Guest/LeveledProgram.h"
#include "Guest/RegisterUpdateLog.h"
#include "Host/SavedFiles.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <numeric>

namespace {

// Runs small guest programs on a simulated Arm core and checks what its statistical profiler and
// trace buffer leave in memory, registers, signals and trace events. Tests that read sample
// records build a ProfiledProgram, which sets up the profiler, add a loop of known length, and
// call finish, which drains the records before the program exits. After the run, recordsOf turns
// the buffer's bytes into maps from packet header to payload. Tests that need only counts listen
// to trace events or signals, attached before the run. In the trace buffer tests, the guest sets
// up the unit, then the host hands it data or watches its enable signal.
constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1}, mdcrEL2{3, 4, 1, 1, 1}, pmscr{3, 0, 9, 9, 0}, pmscrEL2{3, 4, 9, 9, 0}, pmsirr{3, 0, 9, 9, 3}, pmsfcr{3, 0, 9, 9, 4}, pmblimitr{3, 0, 9, 10, 0},
    pmbptr{3, 0, 9, 10, 1}, pmbsr{3, 0, 9, 10, 3};
// isOn works for both levels, as bit 1 enables samples of EL1 in PMSCR_EL1 and of EL2 in
// PMSCR_EL2.
constexpr std::uint64_t buffer = 0x20000, bufferEnd = 0x40000, el2 = 0x3C9, isOn = 2; // the last one is of PMSCR

// One record, by the headers of its packets. An address packet comes with what kind of address it is.
using Packets = std::map<unsigned, std::uint64_t>;

// Walks the bytes from the buffer's start to end, packet by packet, and opens a new map behind
// each packet that closes a record. A header that occurs twice in one record keeps its last
// payload.
std::vector<Packets> recordsOf(host::Machine &machine, std::uint64_t end)
{
    // The end must not lie below the buffer, as the unsigned difference would become a huge size.
    // It also has to fall between two packets, because the payload loop below reads as many bytes
    // as the header announces.
    std::vector<std::uint8_t> bytes(end - buffer);
    machine.read(buffer, bytes.data(), bytes.size());
    std::vector<Packets> records(1);
    for (std::size_t i = 0; i < bytes.size();) {
        const unsigned header = bytes[i++];
        if (header == 0) // alignment
            continue;
        // Bits 4 and 5 of a header hold the binary logarithm of the payload's size: 0x49 has 1
        // byte, 0x64 has 4 and 0xB0 has 8. The end packet, 1, has no payload and needs its own
        // case, since the formula would give it 1 byte.
        const unsigned size = header == 1 ? 0 : 1u << (header >> 4 & 3);
        std::uint64_t payload = 0;
        for (unsigned byte = 0; byte < size; ++byte)
            payload |= std::uint64_t{bytes[i++]} << 8 * byte;
        records.back()[header] = payload;
        // A record closes with an end packet or with a timestamp, 0x71, whichever the profiler
        // wrote.
        if (header == 1 || header == 0x71)
            records.emplace_back();
    }
    // The last map was opened behind the last closed record, so it is empty or holds an incomplete
    // one. If nothing was written at all, this removes the initial map and the result is empty.
    records.pop_back();
    return records;
}

// Adds 1 when the signal is set and 0 when it is cleared, so that a pulse with its two changes
// counts once.
void countPulse(unsigned *pulses, kq::Signal::State level) { *pulses += level == kq::Signal::Set; }

struct ProfiledProgram : LeveledProgram {
    // The level decides who owns the buffer: for EL1, MDCR_EL2 hands it down with 3 << 12, for EL2
    // the field stays 0. The end goes into PMBLIMITR with the enabling bit 0 added, so callers can
    // pass mode bits in it too.
    ProfiledProgram(std::uint64_t interval, std::uint64_t filter, std::uint64_t end = bufferEnd, std::uint64_t hypervisorAllows = 0, std::uint64_t level = el1)
        : LeveledProgram({{mdcrEL3, 3 << 12}, {mdcrEL2, level == el1 ? 3u << 12 : 0}, {pmscrEL2, hypervisorAllows}}, level)
    {
        set(pmbptr, buffer);
        set(pmsirr, interval);
        set(pmsfcr, filter);
        set(pmblimitr, end | 1);
        // The buffer, interval and filter have to be in effect before PMSCR starts the sampling.
        // Without the barrier, the first instructions could be sampled under old settings.
        isb();
        set(pmscr, 2); // at EL1
        isb();
    }
    // Writes a loop of a load, some additions and a branch, which turns so many times. Returns where it begins.
    std::uint64_t loop(unsigned times, unsigned additions)
    {
        // The count must not be 0: SUBS would make it wrap to the largest number and the loop
        // would go on.
        mov(3, times);
        // The loads read the eight bytes just below the buffer, so that their address is known to
        // the tests and apart from the records.
        mov(4, buffer - 8);
        const std::uint64_t start = here();
        load(5, 4);
        for (unsigned i = 0; i < additions; ++i)
            addConstant(6, 6, 1);
        word(0xF1000463); // SUBS x3, x3, #1
        // The distance is negative, but the mask keeps its low 19 bits, which is what the
        // instruction encodes. With one addition, the branch is 12 bytes behind the start: -12 / 4
        // is -3, or 0x7FFFD in 19 bits, and the word is 0x54FFFFA1. A turn thus takes additions +
        // 3 instructions.
        word(0x54000001 | ((start - here()) / 4 & 0x7FFFF) << 5); // B.NE
        return start;
    }
    void finish()
    {
        // PSB CSYNC has the samples taken so far written out, and the DSB waits for these writes.
        // Only then do PMBPTR and PMBSR tell the final state of the buffer, which the exit code
        // and recordsOf rely on.
        word(0xD503223F); // PSB CSYNC
        dsb();
        set(pmscr, 0);
        isb();
        mrs(5, pmbsr);
        // Bit 17 of PMBSR says that the buffer needs service, for instance because it is full. It
        // becomes the exit code, 0 or 1.
        extract(5, 5, 17, 1);
        exit(5);
    }
    struct Outcome {
        // The guest's exit code, which is the bit that finish extracts from PMBSR.
        int needsService;
        std::vector<Packets> records;
        std::map<std::string, std::uint64_t> updates;
    };
    // Runs the program on a new machine, whose version parameter decides which features the
    // profiler has. The program has to end with finish, or there is neither an exit nor a
    // meaningful exit code.
    Outcome profile(const char *version = "has_qor_v8-5")
    {
        host::Machine machine("QOR_Sarnv8-A_MP", {{version, "1"}});
        loadInto(machine);
        // The log has to exist before the run to see the registers change during it.
        const RegisterUpdateLog log(machine);
        const auto result = machine.run(10'000'000);
        EXPECT_EQ(result.end, host::Machine::Result::Exited) << result.message;
        // PMBPTR has moved on with each record written, so after the run it marks where the
        // records end.
        CoreStateRuvel &core = *machine.getCore().getState().asCoreStateRuvel();
        return {result.exitCode, recordsOf(machine, core.find<StatisticalProfilerUnit>()->read(StatisticalProfilerUnit::PMBPTR)), log.values};
    }
    // Samples a loop of the buffer's owner, EL1 or EL2. The other arguments are what both levels ask for in PMSCR.
    static std::vector<Packets> sampleOwner(std::uint64_t owner, std::uint64_t hypervisors, std::uint64_t guests)
    {
        // The interval of 0x101 is no multiple of the loop's four instructions: 257 leaves a
        // remainder of 1, so successive samples move through the loop and the load gets its turn.
        // Some 4,000 instructions give about 15 samples.
        ProfiledProgram program(0x101, 0, bufferEnd, isOn | hypervisors, owner);
        // Replaces the value that the constructor wrote, to add what the guest's level asks for.
        program.set(pmscr, isOn | guests);
        program.loop(1000, 1);
        // finish only clears PMSCR, which does not govern samples of EL2 itself.
        if (owner == el2)
            program.set(pmscrEL2, 0);
        program.finish();
        return program.profile().records;
    }
};

}

TEST(StatisticalProfiling, FindsTheInstructionsThatTakeTheTime)
{
    ProfiledProgram program(0x1000, 0);
    const std::uint64_t first = program.loop(50'000, 1), second = program.loop(50'000, 6);
    program.finish();
    const auto [needsService, records, updates] = program.profile();
    EXPECT_EQ(needsService, 0);
    // The loops execute 4 and 9 instructions a turn, together 650,000, which makes 158 whole
    // intervals of 4,096. The remainder is 2,832, so the few instructions around the loops don't
    // change the number.
    EXPECT_EQ(records.size(), 50'000 * (4 + 9) / 0x1000);
    // Counts the samples by address. The mask drops the top byte of the packet, which holds the
    // exception level and security state instead of address bits.
    std::map<std::uint64_t, unsigned> samples;
    for (const Packets &record : records)
        ++samples[record.at(0xB0) & 0xFFFFFF];
    EXPECT_EQ(samples.size(), 1 + 9) << "4,096 instructions are a multiple of the first loop's length, not of the second's";
    // The map is in order of addresses, so the entries before the second loop are the samples of
    // the first.
    const unsigned ofFirst = std::accumulate(samples.begin(), samples.lower_bound(second), 0u, [](unsigned sum, const auto &entry) { return sum + entry.second; });
    // Time is shared as 4 to 9, so both products should be close. Of 158 samples, about 48 are of
    // the first loop: 48 * 9 is 432 and 110 * 4 is 440. The tolerance leaves room for whole
    // samples at the borders.
    EXPECT_NEAR(ofFirst * 9.0, (records.size() - ofFirst) * 4.0, 20);
    EXPECT_GE(samples.begin()->first, first);
}

TEST(StatisticalProfiling, NeedsTheHypervisorsPermission)
{
    constexpr SysRegEncoding pmbidr{3, 0, 9, 10, 7};
    // Both are bit 4, but of different registers: the request is in PMSCR, the prohibition in
    // PMBIDR.
    constexpr std::uint64_t physicalAddresses = 1 << 4, isProhibited = 1 << 4;
    constexpr std::uint8_t physicalAddress = 0xB3;
    // If EL1 owns the buffer, physical addresses need the consent of both levels. If EL2 does, its
    // own request decides and the guest's is ignored.
    const struct {
        std::uint64_t owner, hypervisors, guests; // the buffer's owner, and what either level asks for
        bool hasAddresses;
    } samples[] = {
        {el1, 0, physicalAddresses, false}, {el1, physicalAddresses, 0, false}, {el1, physicalAddresses, physicalAddresses, true},
        {el2, 0, physicalAddresses, false}, {el2, physicalAddresses, 0, true},
    };
    for (const auto &[owner, hypervisors, guests, hasAddresses] : samples) {
        const auto records = ProfiledProgram::sampleOwner(owner, hypervisors, guests);
        EXPECT_FALSE(records.empty());
        // One record with the packet is enough, since only samples of memory accesses can have a
        // physical address, and three of the loop's four instructions make none.
        EXPECT_EQ(std::ranges::any_of(records, [](const Packets &record) { return record.contains(physicalAddress); }), hasAddresses) << owner << ' ' << hypervisors;
    }
    const struct {
        const char *what;
        std::uint64_t world, ofWorld, owner;
        const char *outcome;
    } cases[] = {
        {"the buffer is the hypervisor's", nonSecure, 3, 0, "1"},
        {"the buffer is the guest's", nonSecure, 3, 3, "0"},
        {"the buffer is Secure software's", nonSecure, 1, 3, "1"},
        {"there is no hypervisor", 0, 1, 0, "0"},
    };
    for (const auto &[what, world, ofWorld, owner, outcome] : cases) {
        // The program reads PMBIDR under different owners in MDCR_EL3 and MDCR_EL2. In the last
        // case the world is Secure without a hypervisor, so the 0 in MDCR_EL2 prohibits nothing.
        LeveledProgram program({{scrEL3, world | lowerIsAArch64}, {mdcrEL3, ofWorld << 12}, {mdcrEL2, owner << 12}});
        program.mrs(5, pmbidr);
        program.extract(5, 5, std::countr_zero(isProhibited), 1);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-5", "1"}}), outcome) << what;
    }
}

// Samples of a hypervisor don't name the process that its guest executes. Software can leave out either name.
TEST(StatisticalProfiling, NamesTheContextOfEachLevel)
{
    constexpr std::uint64_t withContext = 8;
    constexpr unsigned contextEL1 = 0x64, contextEL2 = 0x65;
    for (const std::uint64_t level : {el1, el2})
        for (const std::uint64_t context : {withContext, std::uint64_t{0}}) {
            const auto records = ProfiledProgram::sampleOwner(level, context, context);
            ASSERT_FALSE(records.empty());
            EXPECT_EQ(records[0].contains(contextEL1), context && level == el1);
            // The hypervisor's context is expected for both owners once it is asked for, whereas
            // EL1's needs samples of EL1 as well.
            EXPECT_EQ(records[0].contains(contextEL2), context != 0);
        }
}

// With annotated time, each access to a device may let the rest of the platform catch up. Memory is one here, behind a write buffer.
TEST(StatisticalProfiling, MissesNoSampleWhileOthersCatchUp)
{
    // Declared before the machine, so that the setting is there when the machine is built and
    // outlives it.
    const EnvironmentSetting annotation("KORVEX_DISABLE_TA", "0");
    ProfiledProgram program(0x1000, 0);
    program.loop(50'000, 1);
    program.finish();
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-5", "1"}, {"has_writebuffer", "1"}});
    program.loadInto(machine);
    unsigned taken = 0;
    const host::TraceListener samples(*machine.getCore().getTraceRegistry().FindTraceSource("SBP_SAMPLE_TAKEN"), [&](const host::TraceEvent &) { ++taken; });
    machine.run(1'000'000);
    // 200,000 instructions contain 48 whole intervals of 4,096. The comparison is exact, because a
    // single lost sample would mean that the count of instructions went wrong while others ran.
    EXPECT_EQ(taken, 50'000 * 4 / 0x1000);
}

// By their latency, profilers find the accesses that wait for memory. With annotated time, it is what the caches take.
TEST(StatisticalProfiling, FindsSlowAccesses)
{
    const EnvironmentSetting annotation("KORVEX_DISABLE_TA", "0");
    constexpr SysRegEncoding pmslatfr{3, 0, 9, 9, 6};
    constexpr std::uint64_t ofType = 2, ofLatency = 4, loads = 1 << 17;
    // Counts the samples that remain when only loads of at least this latency pass the filter.
    // Each call builds a new machine, so caches and counters start afresh.
    const auto countSamples = [&](unsigned leastLatency) {
        TranslatedProgram program({{mdcrEL3, 3 << 12}, {mdcrEL2, 3 << 12}, {pmbptr, buffer}, {pmblimitr, bufferEnd | 1}, {pmsirr, 0x100},
                                   {pmsfcr, ofType | ofLatency | loads}, {pmslatfr, leastLatency}, {pmscr, 2}});
        program.mov(3, 5'000);
        program.mov(4, 1);
        program.mov(5, 0x8000);
        const std::uint64_t loop = program.here();
        program.load(6, 5);
        program.subtract(3, 3, 4);
        program.branchUnlessZero(3, loop);
        program.exit(3);
        // A hit takes 20,000 ticks, which is 20 cycles. The two checks below enclose the latency
        // that the profiler reports: some loads reach 21 cycles and no sampled one reaches 22.
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-5", "1"}, {"dcache-state_modelled", "1"}, {"icache-state_modelled", "1"}, {"dcache-hit_latency", "20000"}});
        program.loadInto(machine);
        unsigned taken = 0;
        const host::TraceListener samples(*machine.getCore().getTraceRegistry().FindTraceSource("SBP_SAMPLE_TAKEN"), [&](const host::TraceEvent &) { ++taken; });
        machine.run(1'000'000);
        return taken;
    };
    EXPECT_GT(countSamples(21), 5u); // a cycle is 1,000 ticks
    EXPECT_EQ(countSamples(22), 0u);
}

TEST(StatisticalProfiling, TellsWhichTagAnAccessMet)
{
    SampleRecord record;
    record.kind = SampleRecord::Load;
    record.physicalAddress = 0x30000;
    record.physicalSpace = PhysicalSpace::NonSecure;
    record.comparedTag = 5;
    // The address packet has its header, then eight bytes from the lowest: 0x30000 gives 0, 0, 3
    // and zeros. In the last byte, 0xC5, the top bit stands for Non-secure, the next one says that
    // a tag was compared, and the low four bits are the tag, 5.
    const std::vector<std::uint8_t> bytes = record.encode(0xFFF), packet{0xB3, 0, 0, 3, 0, 0, 0, 0, 0xC5};
    EXPECT_NE(std::search(bytes.begin(), bytes.end(), packet.begin(), packet.end()), bytes.end());
}

TEST(StatisticalProfiling, TellsWhatAnInstructionDid)
{
    constexpr std::uint64_t ofType = 2, branches = 1 << 16, loads = 1 << 17;
    // An address of 0 stands for the start of the loop, the branch's target, which is only known
    // once the program has been assembled.
    const struct {
        const char *what;
        std::uint64_t filter;
        unsigned header;
        std::uint64_t operation, addressHeader, address;
    } cases[] = {
        {"taken branch", ofType | branches, 0x4A, 1, 0xB1, 0},
        {"load", ofType | loads, 0x49, 0, 0xB2, buffer - 8},
    };
    for (const auto &test : cases) {
        ProfiledProgram program(0x101, test.filter);
        const std::uint64_t start = program.loop(5'000, 1);
        program.finish();
        const auto records = program.profile().records;
        ASSERT_GT(records.size(), 5u) << test.what;
        // About 77 samples are taken in 20,000 instructions, and a quarter of them, some 19, match
        // the filter. More than 40 would mean that other instructions passed.
        EXPECT_LT(records.size(), 40u) << test.what;
        for (const Packets &record : records) {
            ASSERT_EQ(record.count(test.header), 1u) << test.what;
            EXPECT_EQ(record.at(test.header), test.operation) << test.what;
            EXPECT_EQ(record.at(test.addressHeader) & 0xFFFFFF, test.address ? test.address : start) << test.what;
            // The top bit is set for Non-secure and the two bits below hold the level, 01 for EL1.
            // The fourth bit is clear, which makes 1010.
            EXPECT_EQ(record.at(0xB0) >> 60, 0xAu) << "EL1, Non-secure";
        }
    }
}

TEST(StatisticalProfiling, TellsWhichAtomicInstructionsAreOrdered)
{
    constexpr std::uint64_t ofType = 2, accesses = 3 << 17, atomic = 7, ordered = 0x17;
    // Acquire and release set the same bit, 0x10, so the record tells that an access is ordered
    // but not in which way.
    for (const auto &[instruction, operation] : {std::pair(0xF8260085u, atomic), {0xF8A60085u, ordered}, {0xF8660085u, ordered}}) { // ldadd, ldadda and ldaddl x6, x5, [x4]
        // The filter takes loads and stores, as an atomic instruction is both. The loop has three
        // instructions, and 0x101 is no multiple of that, so the atomic one is sampled again and
        // again.
        ProfiledProgram program(0x101, ofType | accesses);
        program.mov(3, 5'000);
        program.mov(4, buffer - 8);
        const std::uint64_t start = program.here();
        program.word(instruction);
        program.word(0xF1000463); // SUBS x3, x3, #1
        program.word(0x54000001 | ((start - program.here()) / 4 & 0x7FFFF) << 5); // B.NE
        program.finish();
        const auto records = program.profile().records;
        EXPECT_GT(records.size(), 5u);
        for (const Packets &record : records)
            EXPECT_EQ(record.at(0x49), operation) << std::hex << instruction;
    }
}

TEST(StatisticalProfiling, TellsWhereTheBranchBeforeLed)
{
    constexpr std::uint64_t ofType = 2, branches = 1 << 16;
    ProfiledProgram program(0x1001, ofType | branches);
    program.mov(3, 50'000);
    const std::uint64_t first = program.here();
    program.branch(first + 8);
    // Leaves a gap of one instruction that the branch jumps over. The loop is therefore a branch
    // at first, SUBS at first + 8 and B.NE at first + 12.
    program.at(first + 8);
    program.word(0xF1000463); // SUBS x3, x3, #1
    program.word(0x54FFFFA1); // B.NE to the first
    program.finish();
    const std::vector<Packets> records = program.profile("has_qor_v8-7").records;
    ASSERT_GT(records.size(), 10u);
    for (const Packets &record : records) {
        const std::uint64_t pc = record.at(0xB0) & 0xFFFFFF;
        ASSERT_EQ(record.count(0xB4), 1u);
        // 0xB4 holds the target of the branch executed before the sampled one. Before the branch
        // at first came B.NE, which led to first. Before B.NE came the branch that led to first +
        // 8.
        EXPECT_EQ(record.at(0xB4) & 0xFFFFFF, pc == first ? first : first + 8) << std::hex << pc;
    }
}

TEST(StatisticalProfiling, IsCountedByKindBeforeFilters)
{
    constexpr std::uint64_t ofType = 2, loads = 1 << 17, samples = 0x4001, ofBranches = 0x812A, ofLoads = 0x812B;
    constexpr SysRegEncoding control{3, 3, 9, 12, 0}, enable{3, 3, 9, 12, 1};
    // Only loads pass the filter, yet the test expects branches to be counted too, which shows
    // that the counters see samples before they are filtered.
    ProfiledProgram program(0x101, ofType | loads);
    unsigned counter = 0;
    for (const std::uint64_t event : {samples, ofBranches, ofLoads})
        program.set({3, 3, 14, 12, counter++}, event);
    // Enables the three event counters by their bits. The control register starts them together
    // afterwards and stops them before they are read, so that their counts cover the same samples.
    program.set(enable, 7);
    program.set(control, 1);
    program.loop(50'000, 0); // each third instruction is a load, and one a branch
    program.set(control, 0);
    for (counter = 0; counter < 3; ++counter)
        program.mrs(20 + counter, {3, 3, 14, 8, counter});
    program.finish();
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-7", "1"}});
    program.loadInto(machine);
    machine.run(1'000'000);
    const std::uint64_t *const counts = machine.getCore().getState().x + 20;
    EXPECT_GT(counts[0], 300u);
    // In 150,000 instructions there are about 580 samples. A third of each kind is expected, so a
    // quarter is a bound with some margin.
    EXPECT_GT(counts[1], counts[0] / 4);
    EXPECT_GT(counts[2], counts[0] / 4);
}

// Samples are of user code alone. A system call only pauses the interval between two samples: otherwise, programs that call more often
// would have none.
TEST(StatisticalProfiling, SamplesProgramsThatCallTheirKernelOften)
{
    ProfiledProgram program(0x1000, 0);
    // Bit 0 of PMSCR selects samples of EL0 alone, in place of EL1 as the constructor had it.
    program.set(pmscr, 1);
    program.isb();
    program.goToEL0();
    const auto loop = program.here();
    for (unsigned i = 0; i < 100; ++i)
        program.addConstant(3, 3, 1);
    // A call comes after 100 additions, long before an interval of 4,096 is over. If each call
    // restarted the interval, no sample would ever be taken.
    program.svc(0);
    program.branch(loop);
    program.at(vectorsEL1 + fromLowerLevel);
    // The kernel's handler returns at once, so nearly all of the instructions are the user's.
    program.eret();
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-5", "1"}});
    program.loadInto(machine);
    unsigned samples = 0;
    kq::Signal written;
    written.setValue.addBehaviour<countPulse>(&samples);
    kq::connectPorts(machine.getModel().findPort("pmbwrite", 0), written);
    machine.run(1'000'000);
    // The program has no end, so the limit of the run decides the number of samples, about 244.
    // The tolerance covers the one instruction in 103 that executes at EL1.
    EXPECT_NEAR(samples, 1'000'000 / 0x1000, 10);
}

TEST(StatisticalProfiling, TracesShowWhatMayBeSampled)
{
    ProfiledProgram program(0x100, 0);
    program.loop(100, 1);
    program.finish();
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-5", "1"}});
    program.loadInto(machine);
    std::uint64_t population = 0;
    const host::TraceListener all(*machine.getCore().getTraceRegistry().FindTraceSource("SBP_SAMPLE_POP"), [&](const host::TraceEvent &) { ++population; });
    machine.run(10'000);
    // The event comes for each instruction that could be sampled, not for each sample: 100 turns
    // of four instructions make 400, while the interval of 0x100 would give a single sample.
    EXPECT_NEAR(population, 400.0, 20);
}

// A sample is an input of the core's cross triggers, by which a debugger can have cores halted, or others told.
TEST(StatisticalProfiling, TriggersWhatADebuggerWants)
{
    // These are addresses on the debug bus, so the likeness to the buffer's address means nothing.
    // Input trigger 2 is at 0x20028 and output trigger 4 at 0x200B0.
    constexpr std::uint64_t control = 0x20000, ofSamples = control + 0x20 + 4 * 2, toPlatform = control + 0xA0 + 4 * 4;
    ProfiledProgram program(0x1000, 0);
    program.loop(50'000, 1);
    program.finish();
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-5", "1"}});
    program.loadInto(machine);
    qx::TestMaster debugger(machine.getModel().findPort("dev_debug_s"));
    // Writing 1 turns the triggers on and connects both the input and the output to channel 0, so
    // that a sample passes through to the platform. It happens before the run, so no sample is
    // missed.
    for (const std::uint64_t reg : {control, ofSamples, toPlatform})
        debugger.write32(reg, 1);
    unsigned samples = 0, triggers = 0;
    kq::Signal written, told;
    written.setValue.addBehaviour<countPulse>(&samples);
    told.setValue.addBehaviour<countPulse>(&triggers);
    kq::connectPorts(machine.getModel().findPort("pmbwrite", 0), written);
    kq::connectPorts(machine.getModel().findPort("cti0extout", 0), told);
    machine.run(10'000'000);
    EXPECT_GT(samples, 10u);
    EXPECT_EQ(triggers, samples);
}

TEST(StatisticalProfiling, StopsWhenTheBufferIsFull)
{
    ProfiledProgram program(0x100, 0, buffer + 0x1000);
    program.loop(50'000, 1);
    program.finish();
    const auto [needsService, records, updates] = program.profile();
    EXPECT_EQ(needsService, 1);
    // The loop would give some 780 samples, far more than a page takes. More than 64 records in
    // 4,096 bytes mean that one takes less than 64 bytes on average.
    EXPECT_GT(records.size(), 0x1000u / 64);
    // Bit 17 asks for service and the low bits give the reason, 1 for a full buffer.
    EXPECT_EQ(updates.at("PMBSR_EL1"), 1u << 17 | 1) << "trace tools see it";
    EXPECT_GT(updates.at("PMBPTR_EL1"), buffer);
}

TEST(StatisticalProfiling, NeedsRoomOnlyForSamplesThatItKeeps)
{
    // In the first case the limit equals the pointer, so there is no room for a single record.
    // Discard mode has the samples taken and counted nevertheless, without asking for service.
    constexpr std::uint64_t discardMode = 4;
    const struct {
        const char *what;
        std::uint64_t end;
        bool takesSamples, needsService;
    } cases[] = {
        {"samples are only counted, the buffer is full", buffer | discardMode, true, false},
        {"the buffer has no end", 0, false, true},
    };
    for (const auto &test : cases) {
        ProfiledProgram program(0x100, 0, test.end);
        program.loop(1000, 1);
        program.finish();
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-7", "1"}});
        program.loadInto(machine);
        unsigned taken = 0;
        const host::TraceListener samples(*machine.getCore().getTraceRegistry().FindTraceSource("SBP_SAMPLE_TAKEN"), [&](const host::TraceEvent &) { ++taken; });
        EXPECT_EQ(machine.run(100'000).exitCode, test.needsService) << test.what;
        EXPECT_EQ(taken > 0, test.takesSamples) << test.what;
    }
}

TEST(SamplingInterval, IsWhatSoftwareAsksForAndARandomNumber)
{
    for (const bool isSeparate : {false, true}) {
        SamplingInterval interval(isSeparate);
        // The random part varies, hence the 100 intervals below. Software asks for 0x100, and the
        // results must stay below 0x200.
        interval.set(0x100, true);
        interval.restart();
        for (unsigned sample = 0; sample < 100; ++sample) {
            // Starts at 1 for the sampled instruction itself, which comes after the interval has
            // run down.
            std::uint64_t passed = 1;
            while (const std::uint64_t left = interval.left()) {
                // Half of the rest, rounded up, passes at a time, as an interval may end after
                // many pieces. Rounding up makes the last step 1 instead of 0, so the loop ends: 5
                // goes to 2, 1 and 0.
                interval.pass((left + 1) / 2);
                passed += (left + 1) / 2;
            }
            interval.take();
            // A separate random number can shorten the distance between two samples down to 1.
            // Otherwise it only adds to what software asked for.
            EXPECT_GE(passed, isSeparate ? 1u : 0x100u);
            EXPECT_LT(passed, 0x200u);
        }
    }
}

// Hands data to the buffer as a trace unit of the platform does, and waits until they are in memory.
static std::size_t recordAndWait(host::Machine &machine, const std::vector<std::uint8_t> &data)
{
    CoreState &core = machine.getCore().getState();
    const std::size_t taken = core.find<TraceBufferUnit>()->writeTraceData(data.data(), data.size());
    // Stores may still be on their way when the unit has accepted the data. Tests that read memory
    // or watch the bus afterwards need them completed.
    core.memory->completeStores();
    return taken;
}

// The trace unit records more than the buffer has room for.
TEST(TraceBuffer, TakesWhatATraceUnitRecords)
{
    constexpr SysRegEncoding trblimitr{3, 0, 9, 11, 0}, trbptr{3, 0, 9, 11, 1}, trbbaser{3, 0, 9, 11, 2};
    // The start is 0x100 bytes before the end of a page, so 10,000 bytes are split into 256, two
    // whole pages and 1,552. Up to the limit at buffer + 0x4000 there is room for 0x3100 bytes.
    constexpr std::uint64_t start = buffer + 0xF00, wrapped = 1 << 20, stopped = 1 << 17, interrupt = 1 << 22, filled = 1;
    enum Mode : std::uint64_t { Fill = 0, Wrap = 1 << 1, Circular = 3 << 1 };
    // The last three cases bring 8 bytes too many. Filling stops at the limit, with the pointer
    // back at the base, while the other modes write on, which leaves the pointer 8 bytes behind
    // the base.
    const struct {
        const char *what;
        std::uint64_t mode, size;
        std::uint64_t pointer, status;
    } cases[] = {
        {"pieces of several pages", Fill, 10'000, start + 10'000, 0},
        {"full", Fill, 0x3100 + 8, buffer, wrapped | stopped | interrupt | filled},
        {"from the beginning again, with an interrupt", Wrap, 0x3100 + 8, buffer + 8, wrapped | interrupt},
        {"from the beginning again", Circular, 0x3100 + 8, buffer + 8, wrapped},
    };
    for (const auto &test : cases) {
        LeveledProgram program({{mdcrEL3, 3 << 24}, {mdcrEL2, 3 << 24}});
        program.set(trbbaser, buffer);
        program.set(trbptr, start);
        // The limit comes last, since its bit 0 enables the buffer, for which base and pointer
        // have to be ready. The mode shares the register, in bits 1 and 2.
        program.set(trblimitr, (buffer + 0x4000) | test.mode | 3 << 3 | 1);
        program.isb();
        program.mov(5, 0);
        program.exit(5);
        host::Machine machine("QOR_Sarn-A_MP", {{"has_trbe", "1"}});
        program.loadInto(machine);
        machine.run(10'000);
        TraceBufferUnit *const unit = machine.getCore().getState().find<TraceBufferUnit>();
        ASSERT_TRUE(unit);
        ASSERT_EQ(unit->getRegistry()->getUnit(0), unit);
        std::vector<std::uint8_t> data(test.size), seen(test.size);
        std::iota(data.begin(), data.end(), std::uint8_t{1});
        // Created after the run, so that it holds the changes made by the recording and not the
        // guest's own setup.
        RegisterUpdateLog log(machine);
        EXPECT_EQ(recordAndWait(machine, data), data.size()) << test.what;
        EXPECT_EQ(unit->read(TraceBufferUnit::TRBPTR), test.pointer) << test.what;
        EXPECT_EQ(unit->read(TraceBufferUnit::TRBSR), test.status) << test.what;
        EXPECT_EQ(log.values["TRBPTR_EL1"], test.pointer) << test.what;
        EXPECT_EQ(log.values["TRBSR_EL1"], test.status) << test.what;
        // Only the bytes up to the limit lie in one piece behind the start. What wrapped around is
        // at the base instead.
        const std::size_t inOrder = std::min<std::size_t>(test.size, 0x3100);
        machine.read(start, seen.data(), inOrder);
        EXPECT_TRUE(std::equal(seen.begin(), seen.begin() + inOrder, data.begin())) << test.what;
    }
}

// EL3 gives the buffer to one security state, and trace units only record there.
TEST(TraceBuffer, IsForItsOwnerAlone)
{
    constexpr SysRegEncoding trblimitr{3, 0, 9, 11, 0}, trbptr{3, 0, 9, 11, 1};
    constexpr std::uint64_t ofSecure = 1 << 24, ofNonSecure = 3 << 24;
    for (const std::uint64_t owner : {ofSecure, ofNonSecure}) {
        LeveledProgram program({{mdcrEL3, owner}, {mdcrEL2, 3 << 24}, {trbptr, buffer}, {trblimitr, (buffer + 0x4000) | 3 << 3 | 1}});
        // The core stays in this loop, so it is still at the same level and in the same security
        // state when the enable signal is checked.
        program.branch(program.here());
        host::Machine machine("QOR_Sarn-A_MP", {{"has_trbe", "1"}});
        program.loadInto(machine);
        bool isEnabled = false;
        kq::Signal traceUnit;
        traceUnit.setValue.addBehaviour<[](bool *isSet, kq::Signal::State level) { *isSet = level == kq::Signal::Set; }>(&isEnabled);
        // Connected before the run, in which the guest's writes make the unit enabled.
        kq::connectPorts(machine.getCore().getState().find<TraceBufferUnit>()->getEnablePort(), traceUnit);
        machine.run(1000);
        EXPECT_EQ(isEnabled, owner == ofNonSecure);
    }
}

TEST(TraceBuffer, GoesOnBehindACheckpoint)
{
    constexpr SysRegEncoding trblimitr{3, 0, 9, 11, 0}, trbptr{3, 0, 9, 11, 1}, trbbaser{3, 0, 9, 11, 2};
    LeveledProgram program({{mdcrEL3, 3 << 24}, {mdcrEL2, 3 << 24}});
    program.set(trbbaser, buffer);
    program.set(trbptr, buffer + 0xF00);
    program.set(trblimitr, (buffer + 0x4000) | 3 << 3 | 1);
    program.isb();
    program.branch(program.here());
    std::vector<std::uint8_t> data(3000), seen(2 * data.size());
    std::iota(data.begin(), data.end(), std::uint8_t{1});
    const auto unitOf = [](host::Machine &machine) { return machine.getCore().getState().find<TraceBufferUnit>(); };
    host::Machine first("QOR_Sarn-A_MP", {{"has_trbe", "1"}}), second("QOR_Sarn-A_MP", {{"has_trbe", "1"}});
    program.loadInto(first);
    first.run(1000);
    // Writes without waiting for the stores, so the copied state has to include data that may
    // still be on the way to memory.
    unitOf(first)->writeTraceData(data.data(), data.size());
    bool isEnabled = false;
    kq::Signal traceUnit;
    traceUnit.setValue.addBehaviour<[](bool *isSet, kq::Signal::State level) { *isSet = level == kq::Signal::Set; }>(&isEnabled);
    // The second machine never runs the program. If its signal becomes set, the restored state
    // alone has caused it, and a trace unit there learns that it may go on.
    kq::connectPorts(unitOf(second)->getEnablePort(), traceUnit);
    copyState(first, second);
    EXPECT_TRUE(isEnabled);
    recordAndWait(second, data);
    // Both pieces of 3,000 bytes count, so the pointer must have continued from the first
    // machine's position and not from the beginning.
    EXPECT_EQ(unitOf(second)->read(TraceBufferUnit::TRBPTR), buffer + 0xF00 + seen.size());
    second.read(buffer + 0xF00, seen.data(), seen.size());
    EXPECT_TRUE(std::equal(data.begin(), data.end(), seen.begin()) && std::equal(data.begin(), data.end(), seen.begin() + 3000));
}

// Without translation, software says what kind of memory the buffer is.
TEST(TraceBuffer, IsTheMemoryThatSoftwareDescribes)
{
    constexpr SysRegEncoding trblimitr{3, 0, 9, 11, 0}, trbptr{3, 0, 9, 11, 1}, trbmar{3, 0, 9, 11, 4};
    constexpr std::uint64_t untranslated = 1 << 5, writeBack = 0x3FF, device = 0;
    std::map<std::uint64_t, std::uint64_t> seen; // the attributes of the last write to each kind of memory
    for (const std::uint64_t attributes : {writeBack, device}) {
        LeveledProgram program({{mdcrEL3, 3 << 24}, {mdcrEL2, 3 << 24}});
        program.set(trbptr, buffer);
        program.set(trbmar, attributes);
        // Bit 5 has the buffer's addresses taken without translation. There are then no page
        // tables to give the attributes, so TRBMAR has to be set before.
        program.set(trblimitr, (buffer + 0x4000) | untranslated | 3 << 3 | 1);
        program.isb();
        program.mov(5, 0);
        program.exit(5);
        host::Machine machine("QOR_Sarn-A_MP", {{"has_trbe", "1"}});
        program.loadInto(machine);
        auto &traces = tracesOf(*machine.debugInterfaces().at("cluster.ext_bus"));
        machine.run(10'000);
        // Attached after the guest has run, so that the only writes it sees are those of the trace
        // data.
        const kq::TraceListener writes(*traces.FindTraceSource("WRITE_ACCESS"), [&](const kq::TraceEvent &event) { seen[attributes] = event.number("ATTR"); });
        recordAndWait(machine, std::vector<std::uint8_t>(8));
    }
    ASSERT_EQ(seen.size(), 2u);
    // The test doesn't fix how the bus encodes attributes, only that write-back memory and a
    // device can be told apart there.
    EXPECT_NE(seen[writeBack], seen[device]);
}
