// Tests memory with allocation tags (MTE): which accesses are checked, and how software reads and writes tags.

#include "Core/Component/Core.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Debug/AttachedDebugger.h"
#include "Debug/ComparisonRegisters.h"
#include "Guest/LeveledProgram.h"
#include "Host/SavedFiles.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

#include <functional>

#include <unistd.h>

namespace {

constexpr SysRegEncoding gcr{3, 0, 1, 0, 6}, rgsr{3, 0, 1, 0, 5}, tfsrEL1{3, 0, 5, 6, 0}, tfsrEL0{3, 0, 5, 6, 1}, tco{3, 3, 4, 2, 7};
// Fields of SCTLR_EL1. Bits 42 and 43 permit tags at EL0 and EL1. Bits 38 and 39 choose what a
// wrong tag does to accesses of EL0, and bits 40 and 41 the same for EL1: 1 stops the access, 2
// only notes it in a TFSR register, and 3 stops loads but notes stores.
constexpr std::uint64_t hasTags = 3ull << 42, stopsKernel = 1ull << 40, notesKernel = 2ull << 40, stopsLoadsOfKernel = 3ull << 40,
                        stopsUser = 1ull << 38, notesUser = 2ull << 38;
// noOffset selects the form of the store instructions that leaves the base register as it is.
constexpr std::uint64_t buffer = 0x4000, noOffset = 2 << 10;

host::Settings withTags(unsigned level = 3)
{
    return {{"memory_tagging_support_level", std::to_string(level)}};
}

// A program at EL1 with tagged memory. The top byte of addresses is ignored, so that it can hold the tag.
struct TaggedProgram : TranslatedProgram {
    // Bit 26 of SCR_EL3 and bit 56 of HCR_EL2 permit tags at the levels below. EL1 has them only
    // if both are set. When the constructor ends, x9 points to the buffer with tag 5, and the
    // first 16 bytes of the buffer have that tag if it was permitted. Tests rely on both.
    explicit TaggedProgram(std::uint64_t controls, bool allowedByEL2 = true, bool allowedByEL3 = true)
        : TranslatedProgram({{scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64 | std::uint64_t{allowedByEL3} << 26}, {hcrEL2, 1ull << 31 | std::uint64_t{allowedByEL2} << 56}})
    {
        // Lets addresses differ in bits 56 to 63 and still reach the same memory. The attributes
        // 0xF0 below stand for normal memory with tags; other types of memory would keep none.
        constexpr std::uint64_t ignoresTopByte = 1ull << 37;
        set(mairEL1, 0xF0);
        set(tcrEL1, 25 | 1 << 8 | 1 << 10 | 3 << 12 | 25ull << 16 | 1ull << 23 | 2ull << 32 | ignoresTopByte);
        set(sctlrEL1, 0x30D00801 | 1 << 2 | 1 << 12 | hasTags | controls);
        set(tlbiVmalle1, 0);
        // Writes zero, since a set TCO bit would suspend all checks.
        msr(tco, 31);
        isb();
        mov(9, tagged(5, buffer));
        storeTag(9, 9);
    }
    // The tag takes bits 56 to 59: tagged(5, 0x4000) is 0x0500000000004000.
    static std::uint64_t tagged(std::uint64_t tag, std::uint64_t address) { return tag << 56 | address; }

    // The tag comes from xt and the address from xn. The offset counts granules of 16 bytes in a
    // signed field of nine bits, hence the mask.
    void storeTag(unsigned xt, unsigned xn, int granules = 0) { word(0xD9200000 | (granules & 0x1FF) << 12 | noOffset | xn << 5 | xt); }
    void storeTwoTags(unsigned xt, unsigned xn) { word(0xD9A00000 | noOffset | xn << 5 | xt); }
    void storeZeroingTag(unsigned xt, unsigned xn) { word(0xD9600000 | noOffset | xn << 5 | xt); }
    // Differs from storeZeroingTag() only in bits 10 and 11, which are zero here. With noOffset,
    // this would be a store.
    void loadTag(unsigned xt, unsigned xn, int granules = 0) { word(0xD9600000 | (granules & 0x1FF) << 12 | xn << 5 | xt); }
    void loadTags(unsigned xt, unsigned xn) { word(0xD9E00000 | xn << 5 | xt); }
    // Register 31 is the zero register here, so by default only GCR_EL1 excludes tags.
    void insertRandomTag(unsigned xd, unsigned xn, unsigned xm = 31) { word(0x9AC01000 | xm << 16 | xn << 5 | xd); }
    // Granules move the address by 16 bytes each, while tags counts steps from the present tag to
    // the next ones that aren't excluded.
    void addToTag(unsigned xd, unsigned xn, unsigned granules, unsigned tags) { word(0x91800000 | granules << 16 | tags << 10 | xn << 5 | xd); }
    void insertIntoMask(unsigned xd, unsigned xn, unsigned xm) { word(0x9AC01400 | xm << 16 | xn << 5 | xd); }
};

} // namespace

// Instructions remember where they have found a tag. They still heed it when the kernel changes the permission to use tags, or maps the
// page elsewhere.
TEST(AllocationTags, AreFoundAgainOnlyWhileTheyMayBeUsed)
{
    using P = TaggedProgram;
    constexpr std::uint64_t function = 0x5000, first = 0x200000, second = 0x400000, controls = 0x30D00801 | 1 << 2 | 1 << 12;
    P program(0);
    program.data(P::level2, first | P::memory);
    program.mov(7, 0);
    program.mov(11, P::gigabyte + buffer);
    // Every call goes through the same two instructions at function, so what they remember from
    // one call is there in the next. x5 is cleared first, so that an old tag can't pass for a
    // loaded one.
    const auto storeAndLoad = [&](std::uint64_t tag) {
        program.mov(10, P::tagged(tag, 0));
        program.mov(5, 0);
        program.call(function);
        program.extract(6, 5, 56, 4);
        program.add(7, 6, 7, 2); // four times the sum, and this one
    };
    storeAndLoad(1);
    storeAndLoad(2);
    // Takes the permission away. The third store must leave the tag 2 in place, and the load must
    // give 0.
    program.set(sctlrEL1, controls);
    program.isb();
    storeAndLoad(3);
    program.set(sctlrEL1, controls | hasTags);
    // Maps the same virtual address to the second page. The barrier makes the new entry visible
    // before the TLB is cleared, or a walk could still fetch the old one.
    program.mov(10, P::level2);
    program.mov(12, second | P::memory);
    program.store(12, 10);
    program.dsb();
    program.msr(tlbiVmalle1, 31);
    program.isb();
    storeAndLoad(1);
    // Looks at the first page by its own address. It must still have the 2, neither the 3 that
    // wasn't permitted nor the 1 that went to the second page.
    program.mov(11, first + buffer);
    program.loadTag(5, 11);
    program.extract(6, 5, 56, 4);
    program.add(5, 7, 6, 6);
    program.exit(5);
    program.at(function);
    program.storeTag(10, 11);
    program.loadTag(5, 11);
    program.ret();
    // The sums are 1, 6, 24 and 97, and with 2 << 6 the exit code is 225.
    EXPECT_EQ(outcomeOf(program, withTags()), std::to_string((((1 * 4 + 2) * 4 + 0) * 4 + 1) + (2 << 6))) << "the last one is what the first page keeps";
}

// The first draft of the extension took the tag from the address register (use_Xt_as_LDG_STG_input).
TEST(AllocationTags, CanBeThoseOfTheAddressesThatAccessThem)
{
    TaggedProgram program(0);
    // The address has tag 6 and the data register tag 3, so the loaded tag shows which one was
    // stored.
    program.mov(10, TaggedProgram::tagged(6, buffer + 0x20));
    program.mov(11, TaggedProgram::tagged(3, 0));
    program.storeTag(11, 10);
    program.mov(5, 0x1234);
    // Inside the granule at 0x20, whose tag is loaded all the same.
    program.mov(10, buffer + 0x25);
    program.loadTag(5, 10);
    program.extract(6, 5, 56, 4);
    program.extract(7, 5, 4, 4);
    program.add(5, 7, 6, 4);
    program.exit(5);
    host::Settings settings = withTags();
    // The tag 3 comes from x11, and the other digit is the 3 in 0x1234, which LDG has kept.
    EXPECT_EQ(outcomeOf(program, settings), std::to_string(0x33));
    settings.emplace_back("use_Xt_as_LDG_STG_input", "0");
    // Now the tag is the address's own 6, and LDG builds its result from the address, whose bits 4
    // to 7 are 2.
    EXPECT_EQ(outcomeOf(program, settings), std::to_string(0x62));

    TaggedProgram block(0);
    block.mov(10, buffer + 0x25);
    block.loadTags(5, 10);
    block.extract(5, 10, 0, 8);
    block.exit(5);
    // The block has 64 bytes and starts at the buffer, so the base goes from 0x4025 to 0x4040.
    EXPECT_EQ(outcomeOf(block, settings), std::to_string(0x40)) << "the base moves behind the block";
}

TEST(AllocationTags, DifferencesOfPointersDontCountThem)
{
    // 0x4100 - 0x4080 is 128, and the carry adds 1, as nothing is borrowed. If the tags took part,
    // 5 - 9 would borrow and the carry would be 0.
    constexpr std::uint32_t subps = 0xBAC40065, csetCarry = 0x9A9F37E6; // x5 = x3 - x4; x6
    LeveledProgram program;
    program.mov(3, TaggedProgram::tagged(5, 0x4100));
    program.mov(4, TaggedProgram::tagged(9, 0x4080));
    program.word(subps);
    program.word(csetCarry);
    program.add(5, 5, 6);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, withTags()), "129");
}

TEST(AllocationTags, InstructionsCalculateAndMoveThem)
{
    // Each case starts from the constructor's state: x9 with tag 5, and the same tag on the first
    // granule only. Tests of random tags exclude all values but one, which makes the outcome
    // certain. ADDG goes two steps from 5 with 7 excluded, so by 6 to 8. GMI sets bit 5 in a mask
    // of 1, which gives 0x21. LDGM puts the tag of address 0x50 at bit 5 * 4 = 20.
    const struct {
        const char *rule;
        std::function<void(TaggedProgram &)> run; // leaves the result in x5
        // The field of x5 that becomes the exit code. Tags are at bit 56 with a width of 4.
        unsigned lsb, width;
        std::uint64_t expected;
    } cases[] = {
        {"LDG inserts the tag of memory", [](auto &p) { p.mov(5, 0x1234); p.mov(10, buffer + 15); p.loadTag(5, 10); }, 56, 4, 5},
        {"and keeps the rest", [](auto &p) { p.mov(5, 0x1234); p.loadTag(5, 9); }, 0, 8, 0x34},
        {"DC GVA tags a block", [](auto &p) { p.mov(10, p.tagged(3, buffer + 64)); p.msr({1, 3, 7, 4, 3}, 10); p.loadTag(5, 10, 3); }, 56, 4, 3},
        {"DC GZVA zeroes it too", [](auto &p) { p.mov(5, 7); p.store(5, 9); p.msr({1, 3, 7, 4, 4}, 9); p.load(5, 9); }, 0, 8, 0},
        {"STZGM fills it with one tag", [](auto &p) { p.mov(6, 7); p.word(0xD9200000 | 9 << 5 | 6); p.loadTags(5, 9); }, 4, 8, 0x77},
        {"the next 16 bytes have their own", [](auto &p) { p.loadTag(5, 9, 1); }, 56, 4, 0},
        {"ST2G writes two", [](auto &p) { p.storeTwoTags(9, 9); p.loadTag(5, 9, 1); }, 56, 4, 5},
        {"STZG zeroes the data", [](auto &p) { p.mov(5, 7); p.store(5, 9); p.storeZeroingTag(9, 9); p.load(5, 9); }, 0, 8, 0},
        {"STGP stores a pair too", [](auto &p) { p.mov(6, 77); p.word(0x69000000 | 6 << 10 | 9 << 5 | 6); p.load(5, 9); }, 0, 8, 77},
        {"LDGM puts each where its address says", [](auto &p) { p.mov(10, p.tagged(6, buffer + 0x50)); p.storeTag(10, 10); p.loadTags(5, 10); }, 16, 8, 0x60},
        {"IRG avoids what is excluded", [](auto &p) { p.set(gcr, 0xFFFF & ~(1 << 11)); p.insertRandomTag(5, 9); }, 56, 4, 11},
        {"and what a register excludes", [](auto &p) { p.mov(6, 0xFFFF & ~(1 << 12)); p.insertRandomTag(5, 9, 6); }, 56, 4, 12},
        {"and notes the tag", [](auto &p) { p.mov(6, 0xFFFF & ~(1 << 12)); p.insertRandomTag(5, 9, 6); p.mrs(5, rgsr); }, 0, 4, 12},
        {"the random sequence is the architecture's", [](auto &p) { p.set(rgsr, 1 << 8); p.insertRandomTag(5, 9); p.mrs(5, rgsr); }, 8, 16, 0x1000},
        {"ADDG skips excluded tags", [](auto &p) { p.set(gcr, 1 << 7); p.addToTag(5, 9, 1, 2); }, 56, 4, 8},
        {"and moves the address", [](auto &p) { p.addToTag(5, 9, 1, 2); }, 0, 8, 16},
        {"GMI adds a tag to a mask", [](auto &p) { p.mov(6, 1); p.insertIntoMask(5, 9, 6); }, 0, 8, 0x21},
        {"SUBP leaves tags out", [](auto &p) { p.mov(10, buffer - 3); p.word(0x9AC00000 | 10 << 16 | 9 << 5 | 5); }, 0, 8, 3},
    };
    for (auto &test : cases) {
        TaggedProgram program(0);
        test.run(program);
        program.extract(5, 5, test.lsb, test.width);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, withTags()), std::to_string(test.expected & 0xFF)) << test.rule;
    }
}

TEST(AllocationTags, DebuggersChooseThem)
{
    // Bit 4 switches the choice on, and the four bits below it are the tag.
    constexpr std::uint64_t isForced = 1 << 4;
    for (const char *const reg : {"MTE_FORCE_TAG", "FORCE_IRG_TAG_GENERATION"})
        for (const bool isRandom : {true, false}) {
            TaggedProgram program(0);
            // Without the debugger, ADDG would give 6, the next tag after 5.
            isRandom ? program.insertRandomTag(5, 9) : program.addToTag(5, 9, 0, 1);
            program.extract(5, 5, 56, 4);
            program.exit(5);
            host::Machine machine("QOR_Sarnv8-A_MP", withTags()), restored("QOR_Sarnv8-A_MP", withTags());
            CoreState &state = machine.getCore().getState(), &other = restored.getCore().getState();
            // Both machines get the unit before the state is copied from one to the other.
            state.addUnit<ComparisonRegisters>(state);
            other.addUnit<ComparisonRegisters>(other);
            program.loadInto(machine);
            AttachedDebugger(machine).write(reg, isForced | 12);
            // Only the second machine runs, so the test also shows that the forced tag is part of
            // a copied state.
            copyState(machine, restored);
            EXPECT_EQ(restored.run(10'000).exitCode & 0xFF, 12) << reg << ' ' << isRandom;
        }
}

TEST(AllocationTags, BlocksAreSetWithTheirTags)
{
    TaggedProgram program(stopsKernel);
    // Remembers where the program goes on, as the handler is written at another address in
    // between.
    const std::uint64_t end = program.here();
    program.at(vectorsEL3 + fromLowerLevel);
    program.mov(16, 1ull << 38);
    program.mrs(17, scrEL3);
    // Adding sets the bit, as the constructor leaves bit 38 of SCR_EL3 clear.
    program.add(17, 17, 16);
    program.msr(scrEL3, 17); // HXEn: the next register has an effect
    program.set({3, 4, 1, 2, 2}, 1 << 11); // HCRX_EL2.MSCEn
    program.eret();
    program.at(end);
    // Visits the handler above. SCR_EL3 can't be written at EL1.
    program.smc(0);
    program.mov(7, 64);
    program.mov(6, 33);
    // The three parts must follow each other in this order with the same registers, as each goes
    // on from the address and size that the one before it leaves there.
    for (const std::uint32_t part : {0, 1, 2}) // SETGP, SETGM and SETGE [x9]!, x7!, x6
        program.word(0x1DC00400 | 6 << 16 | part << 14 | 7 << 5 | 9);
    // The instructions have moved x9, so it is set anew, to the last of the four granules. Before
    // them only the first granule had tag 5, so this load would be stopped if the tags weren't
    // set.
    program.mov(9, TaggedProgram::tagged(5, buffer + 48));
    program.load(5, 9);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"memory_tagging_support_level", "2"}, {"has_qor_v8-8", "1"}}), "33");
}

// SETG instructions set tags in pieces of any size, but none in memory that they may not write, nor in parts of granules.
TEST(AllocationTags, AreThoseOfWholeBlocksOrOfNothing)
{
    constexpr SysRegEncoding hcrxEL2{3, 4, 1, 2, 2};
    // The fault is a bit above the four bits of a tag, so one exit code holds both. A fault after
    // the last tag was written would give 16 + 7 = 23.
    constexpr unsigned size = 0x100, faults = 16;
    const struct {
        bool isForUser;
        unsigned offset, size, outcome; // the last tag, and whether there was a fault
    } cases[] = {{false, 0, size, 7}, {true, 0, size, faults}, {false, 8, size, faults}, {false, 0, size + 8, faults}, {false, 8, 0, 0}};
    // In turn: a whole block, a block that the kernel may write but users may not, a start in the
    // middle of a granule, an end in the middle of one, and a misaligned start with nothing to
    // set, which is no fault.
    for (const auto &[isForUser, offset, length, outcome] : cases) {
        TaggedProgram program(0);
        const std::uint64_t start = program.here();
        program.at(vectorsEL3 + fromLowerLevel);
        program.set(scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64 | 1 << 26 | 1ull << 38);
        program.set(hcrxEL2, 1 << 11);
        program.eret();
        // LDG replaces only bits 56 to 59 of x5, so the bit for the fault at 60 survives.
        const auto exitWithLastTag = [&program](std::uint64_t fault) {
            program.mov(9, buffer + size - 16);
            program.mov(5, fault << 56);
            program.loadTag(5, 9);
            program.extract(5, 5, 56, 8);
            program.exit(5);
        };
        // An exception in the SETG instructions comes here, and the handler reads the tag just as
        // the normal end does.
        program.at(vectorsEL1 + fromSameLevel);
        exitWithLastTag(faults);
        program.at(start);
        program.smc(0);
        program.mov(9, TaggedProgram::tagged(7, buffer + offset));
        program.mov(10, length);
        // Bit 12 makes the accesses those of EL0. The data is the zero register.
        for (const std::uint32_t part : {0, 1, 2})
            program.word(0x1DC00400 | 31 << 16 | part << 14 | isForUser << 12 | 10 << 5 | 9);
        exitWithLastTag(0);
        // Neither 41 nor 100 is a multiple of 16, so pieces end inside granules.
        EXPECT_EQ(outcomeOf(program, {{"memory_tagging_support_level", "2"}, {"has_qor_v8-8", "1"}, {"mops_set_block_size", "41"}, {"mops_set_pre_size", "100"}}), std::to_string(outcome)) << isForUser << ' ' << offset << ' ' << length;
    }
}

TEST(AllocationTags, CheckpointsKeepThem)
{
    TaggedProgram program(stopsKernel);
    // 5,000 rounds of three instructions, so the first machine is still in the loop after 1,000
    // steps. The tag is stored before the loop.
    program.mov(6, 5'000);
    program.mov(7, 1);
    const std::uint64_t loop = program.here();
    program.subtract(6, 6, 7);
    // The loop has three instructions of 4 bytes, so loop + 12 is right behind its branch.
    program.branchIfZero(6, loop + 12);
    program.branch(loop);
    program.mov(5, 3);
    program.store(5, 9);
    program.exit(5);
    host::Machine first("QOR_Sarnv8-A_MP", withTags()), second("QOR_Sarnv8-A_MP", withTags());
    program.loadInto(first);
    ASSERT_EQ(first.run(1'000).end, host::Machine::Result::LimitReached);
    copyState(first, second);
    // The store has tag 5. It would be stopped in the second machine if the tags of memory hadn't
    // been copied, and the exit code wouldn't be 3.
    EXPECT_EQ(second.run(100'000).exitCode & 0xFF, 3);
}

// Kernels may let the core choose its own generator of random tags (GCR_EL1.RRND), whose state is part of a checkpoint.
TEST(AllocationTags, RandomOnesGoOnBehindACheckpoint)
{
    constexpr std::uint64_t anyGenerator = 1 << 16;
    TaggedProgram program(0);
    program.set(rgsr, 0x123 << 8);
    program.set(gcr, anyGenerator);
    program.isb();
    const std::uint64_t first = program.here() / 4;
    program.mov(1, buffer);
    // Each round shifts x9 by four bits and adds a tag, so sixteen tags fill its 64 bits and push
    // out what it held before.
    for (int i = 0; i < 16; ++i) { // x9 collects sixteen tags
        program.insertRandomTag(2, 1);
        program.extract(2, 2, 56, 4);
        program.add(9, 2, 9, 4);
    }
    // Stays here, so that x9 is final however many steps are left.
    program.branch(program.here());
    host::Machine machine("QOR_Sarnv8-A_MP", withTags(2)), restored("QOR_Sarnv8-A_MP", withTags(2));
    program.loadInto(machine);
    machine.run(first + 60); // the core has drawn some of the tags by now
    copyState(machine, restored);
    const auto drawnBy = [](host::Machine &each) {
        each.run(1000);
        return each.getCore().getState().asCoreStateRuvel()->x[9];
    };
    // Compares the two machines with each other and not with fixed tags, since the choice of
    // generator is the core's own.
    EXPECT_EQ(drawnBy(restored), drawnBy(machine));
}

TEST(AllocationTags, WithoutPermissionTheyAreZeroAndStay)
{
    for (const bool isAllowedByEL2 : {false, true}) {
        // Exactly one of EL2 and EL3 refuses in each round, and either is enough.
        TaggedProgram program(stopsKernel, isAllowedByEL2, !isAllowedByEL2);
        program.store(5, 9); // its tag isn't that of memory
        program.storeTag(9, 9);
        // All bits are set, so the tag 0 that LDG puts into bits 56 to 59 shows as 0xF0.
        program.mov(5, ~0ull);
        program.loadTag(5, 9);
        program.extract(5, 5, 56, 8);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, withTags()), std::to_string(0xF0)) << isAllowedByEL2;
    }
}

TEST(AllocationTags, AreAlwaysForTheMonitorToUse)
{
    constexpr std::uint64_t onlySeven = 0xFFFF & ~(1 << 7);
    GuestProgram program;
    // SCTLR_EL3. The program stays at EL3 and leaves SCR_EL3 alone, whose permission is for lower
    // levels.
    program.set({3, 6, 1, 0, 0}, 0x30C50830 | hasTags);
    program.set(gcr, onlySeven);
    program.isb();
    program.mov(9, buffer);
    program.word(0x9ADF1125); // irg x5, x9
    program.extract(5, 5, 56, 4);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, withTags()), "7");
}

TEST(AllocationTags, OfApplicationsHaveTheirOwnControl)
{
    constexpr std::uint64_t onlySeven = 0xFFFF & ~(1 << 7), ofUser = 1ull << 42, ofKernel = 1ull << 43;
    // With the permission for EL0, IRG can only choose 7. With that for EL1 alone, an application
    // gets tag 0, whatever GCR_EL1 allows.
    for (const auto &[control, tag] : {std::pair{ofUser, "7"}, {ofKernel, "0"}}) {
        TaggedProgram program(0);
        program.set(gcr, onlySeven);
        program.set(sctlrEL1, 0x30D01805 | control);
        program.goToEL0();
        program.insertRandomTag(5, 9);
        // Returns to EL1, where the handler reads the tag from x5.
        program.svc(0);
        program.at(vectorsEL1 + fromLowerLevel);
        program.extract(5, 5, 56, 4);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, withTags()), tag);
    }
}

TEST(AllocationTags, TheFirstOrTheLastDifferenceIsReported)
{
    for (const auto &[which, expected] : {std::pair{"first", "8"}, {"last", "16"}}) {
        TaggedProgram program(stopsKernel);
        program.exitWith(vectorsEL1 + fromSameLevel, farEL1, 0, 8);
        // Tag 7 is wrong for both granules that the pair touches: the first has tag 5 and the
        // second 0. The pair covers 0x4008 to 0x4017, so the first difference is at 8 and the last
        // at 16.
        program.mov(9, 7ull << 56 | buffer);
        program.word(0xA9408000 | 6 << 10 | 9 << 5 | 5); // LDP X5, X6, [X9, #8]
        EXPECT_EQ(outcomeOf(program, {{"memory_tagging_support_level", "2"}, {"mte_report_which_failed_address", which}}), expected) << which;
    }
}

TEST(AllocationTags, AccessesAreCheckedAsTheControlsSay)
{
    constexpr std::uint64_t wrong = 6ull << 56 | buffer;
    // Fault codes with the bit for writes have seven bits and stay below 128, so they can't be
    // mistaken for 200 or 201.
    constexpr unsigned fault = 0x11, missed = 200;
    // Clears the bit for EL0 by subtraction, which needs it to be set before, as it is after the
    // constructor. The bit for EL1 stays.
    const auto takeTagsFromUser = [](TaggedProgram &program) {
        constexpr std::uint64_t ofUser = 1ull << 42;
        program.mrs(5, sctlrEL1);
        program.mov(6, ofUser);
        program.subtract(5, 5, 6);
        program.msr(sctlrEL1, 5);
        program.isb();
    };
    // x9 starts with the right tag 5. Adding 12 makes 8 bytes reach from 0x400C to 0x4013, into a
    // granule with tag 0. The address 0x80000000 isn't mapped, so DC GVA gets a translation fault,
    // 0x05, with the bit for writes.
    const struct {
        const char *rule;
        std::uint64_t controls;
        std::function<void(TaggedProgram &)> access;
        unsigned expected; // the fault status, or else 200 and the noted faults
    } cases[] = {
        {"a right tag passes", stopsKernel, [](auto &p) { p.load(5, 9); p.store(5, 9); }, missed},
        {"a wrong one stops a load", stopsKernel, [](auto &p) { p.load(5, 9); p.mov(9, wrong); p.load(5, 9); }, fault},
        {"and a store, also after others", stopsKernel, [](auto &p) { p.store(5, 9); p.store(5, 9); p.mov(9, wrong); p.store(5, 9); }, 0x40 | fault},
        {"an access may reach tags that differ", stopsKernel, [](auto &p) { p.addConstant(9, 9, 12); p.load(5, 9); }, fault},
        {"also where others have passed", stopsKernel, [](auto &p) { p.load(5, 9); p.load(5, 9); p.addConstant(9, 9, 12); p.load(5, 9); }, fault},
        {"so may a pair", stopsKernel, [](auto &p) { p.word(0xA9400000 | 6 << 10 | 9 << 5 | 5); p.word(0xA9408000 | 6 << 10 | 9 << 5 | 5); }, fault},
        {"DC GVA has the faults of a store", 0, [](auto &p) { p.mov(9, 0x80000000); p.msr({1, 3, 7, 4, 3}, 9); }, 0x45},
        {"it can be noted alone", notesKernel, [](auto &p) { p.mov(9, wrong); p.store(5, 9); }, missed + 1},
        {"stores may be noted while loads are stopped", stopsLoadsOfKernel, [](auto &p) { p.mov(9, wrong); p.store(5, 9); }, missed + 1},
        {"and loads stopped", stopsLoadsOfKernel, [](auto &p) { p.mov(9, wrong); p.load(5, 9); }, fault},
        {"software can suspend the checks", stopsKernel, [](auto &p) { p.mov(9, wrong); p.word(0xD503419F | 1 << 8); p.load(5, 9); }, missed},
        {"the stack pointer needs no tag", stopsKernel, [](auto &p) { p.mov(9, wrong); p.word(0x9100013F); p.load(5, 31); }, missed},
        {"nothing is checked without being asked for", 0, [](auto &p) { p.mov(9, wrong); p.load(5, 9); }, missed},
        {"unprivileged accesses are checked as those of EL0", stopsUser,
         [](auto &p) {
             constexpr std::uint64_t forUser = 1 << 6; // maps the same memory at other addresses, for users
             p.data(p.level2, p.memory | forUser);
             p.mov(9, wrong | p.gigabyte);
             // This load is the kernel's, for which the case asks no checks. LDTR below counts as
             // an access of EL0.
             p.load(5, 9);
             p.word(0xF8400800 | 9 << 5 | 5); // LDTR
         }, fault},
        {"but not if EL0 has no tags", stopsUser,
         [&](auto &p) {
             constexpr std::uint64_t forUser = 1 << 6;
             p.data(p.level2, p.memory | forUser);
             takeTagsFromUser(p);
             p.mov(9, wrong | p.gigabyte);
             p.word(0xF8400800 | 9 << 5 | 5); // LDTR
         }, missed},
        {"which leaves the kernel its tags", stopsKernel, [&](auto &p) { takeTagsFromUser(p); p.mov(9, wrong); p.load(5, 9); }, fault},
        {"what is noted of them is noted for EL0", notesUser,
         [](auto &p) {
             constexpr std::uint64_t forUser = 1 << 6;
             p.data(p.level2, p.memory | forUser);
             p.mov(9, wrong | p.gigabyte);
             p.word(0xF8400800 | 9 << 5 | 5); // LDTR
             p.mrs(5, tfsrEL0);
             // Ends here, since the common end below would read the register for EL1.
             p.exit(5);
         }, 1},
    };
    for (auto &test : cases) {
        TaggedProgram program(test.controls);
        // A stopped access exits through this handler with its fault code. All others reach the
        // end below, which adds 200 to what was noted.
        program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 0, 7);
        test.access(program);
        program.mrs(5, tfsrEL1);
        program.addConstant(5, 5, missed);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, withTags()), std::to_string(test.expected)) << test.rule;
    }
}

TEST(AllocationTags, TracesShowThem)
{
    TaggedProgram program(0);
    program.loadTag(5, 9);
    program.exit(5);
    host::Machine machine("QOR_Sarnv8-A_MP", withTags());
    program.loadInto(machine);
    std::string log;
    // The mask removes the tag from the address, and 0x4000 is 16384. The store in the log is the
    // constructor's.
    const auto record = [&](const char *what) {
        return [&log, what](const host::TraceEvent &event) { log += what + std::to_string(event.number("VADDR") & 0xFFFF) + ' '; };
    };
    auto &registry = machine.getCore().getTraceRegistry();
    const host::TraceListener stores(*registry.FindTraceSource("MEMTAG_STORES"), record("store "));
    const host::TraceListener loads(*registry.FindTraceSource("MEMTAG_LOAD_INST"), record("load "));
    machine.run(1000);
    EXPECT_EQ(log, "store 16384 load 16384 ");
}

// One event for each tag that is stored, and none for memory without tags, where the instruction succeeds all the same.
TEST(AllocationTags, TracesTellOfThoseThatMemoryStores)
{
    using P = TaggedProgram;
    constexpr std::uint32_t stg = 0xD9200929, dcGva = 0xD50B7469, dcGzva = 0xD50B7489; // of X9
    // Bit 2 selects the second attribute of MAIR_EL1, and bit 7 forbids writes.
    constexpr std::uint64_t place = 0x200000, tagged = P::memory, untagged = P::memory | 1 << 2, readOnly = P::memory | 1 << 7;
    const struct {
        const char *what;
        std::uint32_t instruction;
        std::uint64_t page;
        const char *events;
    } cases[] = {
        {"STG", stg, tagged, "MEMTAG_STORES MEMTAG_STORE_INST "},
        {"STG to memory without tags", stg, untagged, "MEMTAG_STORE_INST "},
        {"DC GVA", dcGva, tagged, "DATA_CACHE_SET_ALLOC_TAGS "},
        {"DC GVA to memory without tags", dcGva, untagged, ""},
        {"DC GZVA that is refused", dcGzva, readOnly, "DATA_CACHE_SET_ALLOC_TAGS DATA_CACHE_ZERO "},
    };
    for (const auto &[what, instruction, page, events] : cases) {
        P program(0);
        // The low byte is still memory with tags, and the second byte, 0xFF, is normal memory
        // without them.
        program.set(mairEL1, 0xFFF0);
        program.data(P::level2, place | page);
        // Gives the refused DC GZVA a way to end. Its log has both events although the page is
        // read-only.
        program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
        program.set(tlbiVmalle1, 0);
        program.isb();
        program.mov(9, P::gigabyte);
        const std::uint64_t start = program.here();
        program.word(instruction);
        program.exit(31);
        host::Machine machine("QOR_Sarnv8-A_MP", withTags());
        program.loadInto(machine);
        // Goes step by step to the instruction and attaches the listeners only then, as the tag
        // that the constructor stores would otherwise be in the log.
        while (machine.getCore().getState().getCurrentPC() != start)
            machine.run(1);
        std::string log;
        std::vector<std::unique_ptr<host::TraceListener>> listeners;
        for (const char *const name : {"MEMTAG_STORES", "MEMTAG_STORE_INST", "DATA_CACHE_SET_ALLOC_TAGS", "DATA_CACHE_ZERO"})
            listeners.push_back(std::make_unique<host::TraceListener>(*machine.getCore().getTraceRegistry().FindTraceSource(name),
                                                                      [&log, name](const host::TraceEvent &) { log += std::string(name) + ' '; }));
        machine.run(10'000);
        EXPECT_EQ(log, events) << what;
    }
}

TEST(AllocationTags, TracesTellWhichHaveBeenCompared)
{
    for (const std::uint64_t controls : {stopsKernel, std::uint64_t{0}}) {
        TaggedProgram program(controls);
        program.load(5, 9);
        program.word(0xD50B7429); // dc zva, x9
        program.exit(31);
        host::Machine machine("QOR_Sarnv8-A_MP", withTags());
        program.loadInto(machine);
        std::vector<std::uint64_t> tags;
        // The tag goes below the bit that tells whether it was compared: a checked access to the
        // buffer gives 1 << 4 | 5 = 0x15. Without checks both parts are 0.
        const auto note = [&](const host::TraceEvent &event) {
            if ((event.number("VADDR") & 0xFFFF) == buffer)
                tags.push_back(event.number("TAG_CHECKED") << 4 | event.number("PADDR_TAG"));
        };
        auto &registry = machine.getCore().getTraceRegistry();
        const host::TraceListener loads(*registry.FindTraceSource("CORE_LOADS"), note), blocks(*registry.FindTraceSource("DATA_CACHE_ZERO"), note);
        machine.run(1000);
        const std::uint64_t expected = controls ? 0x15 : 0;
        EXPECT_EQ(tags, (std::vector<std::uint64_t>{expected, expected}));
    }
}

TEST(AllocationTags, MonitorsCountTheAccessesThatAreChecked)
{
    constexpr SysRegEncoding control{3, 3, 9, 12, 0}, enableSet{3, 3, 9, 12, 1}, type0{3, 3, 14, 12, 0}, count0{3, 3, 14, 8, 0};
    // All checked accesses, then loads, then stores: 3 + 2 = 5.
    const struct { std::uint64_t event; const char *outcome; } cases[] = {{0x4024, "5"}, {0x4025, "3"}, {0x4026, "2"}};
    for (const auto &[event, outcome] : cases) {
        TaggedProgram program(stopsKernel);
        // The counter gets its event before it is enabled, and the barrier comes before the first
        // load, so that none of the accesses is missed.
        program.set(type0, event);
        program.set(enableSet, 1);
        program.set(control, 1);
        program.isb();
        for (int i = 0; i < 3; ++i)
            program.load(5, 9);
        program.store(5, 9);
        program.store(5, 9);
        program.word(0x9100013F); // mov sp, x9: needs no tag
        // Goes by the stack pointer and isn't checked. If it were counted, the results would be 6
        // and 4.
        program.load(5, 31);
        program.mrs(5, count0);
        program.exit(5);
        host::Settings settings = withTags();
        settings.emplace_back("has_qor_v8-5", "1"); // older monitors don't know events with such numbers
        EXPECT_EQ(outcomeOf(program, settings), outcome) << std::hex << event;
    }
}

TEST(AllocationTags, TraceToolsSeeAccessesThatArentChecked)
{
    for (const std::uint64_t controls : {std::uint64_t{0}, stopsKernel}) {
        TaggedProgram program(controls);
        program.load(5, 9);
        // The same access again, since one that repeats must be reported like the first.
        program.load(5, 9);
        // Loops without touching data, so the number of steps doesn't change the count.
        program.branch(program.here());
        host::Machine machine("QOR_Sarnv8-A_MP", withTags());
        program.loadInto(machine);
        unsigned unchecked = 0;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("NOT_TAG_CHECKED_INST"), [&](const host::TraceEvent &) { ++unchecked; });
        machine.run(1000);
        EXPECT_EQ(unchecked, controls ? 0u : 2u);
    }
}
