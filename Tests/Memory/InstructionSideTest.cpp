// Tests how the memory system keeps translations of guest code: they stay until their instructions change, whoever changes them.

#include "Bus/CommonRAM.h"
#include "Bus/TestMaster.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Features/CoreMemoryConfiguration.h"
#include "HostCode/BlockAllocator.h"
#include "Memory/InstructionSide/InstructionSide.h"
#include "Memory/VMSA/VMSA.h"
#include "Translator/DecodedInst.h"

#include <gtest/gtest.h>

namespace {

// A core's memory system with the MMU off, and 8 MB of memory, to which another master writes, too.
struct InstructionSideTest : testing::Test {
    static constexpr std::uint64_t code = 0x1000, data = 0x1200;

    InstructionSideTest()
    {
        for (unsigned level : {1, 2, 3})
            vmsa.setLevelWidth(level, true);
        vmsa.getBusPort(false)->connectTo(ram.findPort("qxbus_s"));
        cache.setBlockAllocator(blocks);
        other.write32(code, 0x11111111);
    }

    std::uint32_t fetch(std::uint64_t address)
    {
        FetchRequest request{.address = address, .size = 4};
        EXPECT_TRUE(context.current().fetch(request));
        return static_cast<std::uint32_t>(request.value);
    }
    // Makes "hostCode" the translation of the instruction at the address.
    void translate(std::uint64_t address)
    {
        fetch(address);
        context.current().findHolder(address)->recordInstruction(address, hostCode);
    }
    // The translation that the core would run at the address. Null if it has to translate the instructions again.
    const std::uint8_t *entry(std::uint64_t address) { return context.current().getCodeEntry(address); }

    const std::uint8_t hostCode[1] = {};
    CoreFeatures features;
    CoreCacheConfiguration caches{features};
    CoreMemoryConfiguration configuration;
    qx::CommonRAM ram{"ram", nullptr, 0x800000};
    qx::TestMaster other{ram.findPort("qxbus_s")};
    // 1 MB of host memory for translations, which these tests never fill
    std::shared_ptr<BlockAllocator> blocks = std::make_shared<BlockAllocator>([] { return std::size_t{1} << 20; }, [] {});
    VMSA vmsa{"core", features, caches, configuration, nullptr};
    InstructionSide &cache = *vmsa.getInstructionSide();
    // Translations of A64 code. context.current() has those for the core's present exception level and security state.
    DecodeContext &context = cache.getDecodeContext(InstructionSet::A64);
};

}

TEST_F(InstructionSideTest, KeepsCodeUntilItsInstructionsChange)
{
    translate(code);
    EXPECT_EQ(entry(code), hostCode);
    EXPECT_TRUE(cache.hasValidCode(code));
    EXPECT_FALSE(cache.hasValidCode(code + 0x400));

    other.write32(data, 1); // beside the code, in the same page
    EXPECT_EQ(entry(code), hostCode);

    other.write32(code, 0x22222222);
    EXPECT_FALSE(cache.hasValidCode(code));
    EXPECT_EQ(entry(code), nullptr);
    EXPECT_EQ(fetch(code), 0x22222222u);
}

TEST_F(InstructionSideTest, KeepsCodeWhileItsEndInTheNextPageIsTheSame)
{
    constexpr std::uint64_t end = code + 0x400;
    const auto translateBoth = [&] {
        translate(code);
        context.current().findHolder(code)->continuation = {static_cast<std::uint16_t>(fetch(end))};
    };
    translateBoth();
    other.write32(end + 4, 1);
    EXPECT_EQ(entry(code), hostCode);
    other.write32(end, 1);
    EXPECT_FALSE(cache.hasValidCode(code));
    EXPECT_EQ(entry(code), nullptr);

    translateBoth();
    EXPECT_EQ(entry(code), hostCode);
    cache.invalidate(CodeInvalidation::Breakpoints, end, end);
    EXPECT_EQ(entry(code), nullptr);
}

// A translation can end in the next page. When that page is written, only recently used pages are searched for such translations. So the
// table of jump targets must lose a page that is no longer a recent one.
TEST_F(InstructionSideTest, ForgetsJumpsToCodeThatGoesOnInTheNextPageBeforeItForgetsThePage)
{
    translate(code);
    CompileContext &known = context.current();
    known.findHolder(code)->continuation = {static_cast<std::uint16_t>(fetch(code + 0x400))};
    JumpTargets::Target &target = known.jumpTargets->targets[JumpTargets::indexOf(code) / 4];
    target = {JumpTargets::pageOf(code), hostCode};
    known.jumpTargets->filled.note(target);
    for (std::uint64_t other = 1; known.isRecent(code); ++other) {
        ASSERT_LT(other, 16u);
        EXPECT_EQ(target.code, hostCode);
        fetch(0x80000 * other + (code ^ 0x400 * other)); // an address that competes with the code's page for a place among the recent ones
    }
    EXPECT_EQ(target.code, nullptr);
}

// A watched page's translations are checked after each write to the page; an unwatched page's only after the core has synchronised its context.
TEST_F(InstructionSideTest, StopsWatchingPagesThatAreWrittenAllTheTime)
{
    translate(code);
    for (unsigned i = 0; i < 120; ++i) {
        other.write32(data, i);
        EXPECT_EQ(entry(code), hostCode);
    }
    other.write32(code, 0x22222222);
    EXPECT_EQ(entry(code), hostCode) << "changes count from the next synchronisation on";
    cache.synchronize();
    EXPECT_EQ(entry(code), nullptr);
}

TEST_F(InstructionSideTest, WatchesPagesAgainOnceTheyAreLeftAlone)
{
    translate(code);
    for (unsigned i = 0; i < 120; ++i) {
        other.write32(data, i);
        EXPECT_EQ(entry(code), hostCode);
    }
    for (unsigned i = 0; i < 100; ++i) {
        cache.synchronize();
        EXPECT_EQ(entry(code), hostCode);
    }
    other.write32(code, 0x22222222);
    EXPECT_EQ(entry(code), nullptr) << "without a synchronisation";
}

TEST_F(InstructionSideTest, EachTranslationContextHasItsCode)
{
    vmsa.setTranslationContext(true, 1, false);
    translate(code);
    vmsa.setTranslationContext(true, 2, false);
    EXPECT_EQ(entry(code), nullptr);
    vmsa.setTranslationContext(true, 1, false);
    EXPECT_EQ(entry(code), hostCode);
}

TEST_F(InstructionSideTest, GivesUpCodeWhenAsked)
{
    using enum CodeInvalidation;
    const struct {
        CodeInvalidation kind;
        std::uint64_t first, last;
        bool kept;
    } cases[] = {
        {Everything, 0, ~0ull, false},
        {OutOfSpace, 0, ~0ull, false}, // host memory is full: recently used pages go last, but there are no others
        {AllMemory, 0, ~0ull, true},   // memory may have changed, but the instructions are the same
        {Breakpoints, code, code + 4, false},
        {Breakpoints, code + 0x400, code + 0x404, true},
    };
    for (const auto &c : cases) {
        translate(code);
        cache.invalidate(c.kind, c.first, c.last);
        EXPECT_EQ(entry(code) != nullptr, c.kept) << static_cast<unsigned>(c.kind);
    }
}

// With this environment variable, which is for tests of the simulator, translations become invalid at random; here always.
struct ForgetfulInstructionSideTest : InstructionSideTest {
    static void SetUpTestSuite() { setenv("KORVEX_ZQ3ISIDEPAGESTATECONFIG", "percent_turn_invalid=100", 1); }
    static void TearDownTestSuite() { unsetenv("KORVEX_ZQ3ISIDEPAGESTATECONFIG"); }
};

TEST_F(ForgetfulInstructionSideTest, TranslatesTheSameInstructionsAgain)
{
    translate(code);
    cache.invalidate(CodeInvalidation::AllMemory);
    EXPECT_EQ(entry(code), nullptr);
    EXPECT_EQ(fetch(code), 0x11111111u);
    for (const char *const mistake : {"", "percent=1", "percent_turn_invalid=101", "percent_turn_invalid[1]=1", "percent_turn_invalid=often"})
        EXPECT_THROW(ObsolescenceTest{mistake}, std::runtime_error) << mistake;
}
