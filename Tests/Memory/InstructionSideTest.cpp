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

// A core's memory system before it translates addresses, with 8 MiB of memory that another master writes too.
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
    // Records code for the instruction at the address, as a translation does.
    void translate(std::uint64_t address)
    {
        fetch(address);
        context.current().findHolder(address)->recordInstruction(address, hostCode);
    }
    const std::uint8_t *entry(std::uint64_t address) { return context.current().getCodeEntry(address); }

    const std::uint8_t hostCode[1] = {};
    CoreFeatures features;
    CoreCacheConfiguration caches{features};
    CoreMemoryConfiguration configuration;
    qx::CommonRAM ram{"ram", nullptr, 0x800000};
    qx::TestMaster other{ram.findPort("qxbus_s")};
    std::shared_ptr<BlockAllocator> blocks = std::make_shared<BlockAllocator>([] { return std::size_t{1} << 20; }, [] {});
    VMSA vmsa{"core", features, caches, configuration, nullptr};
    InstructionSide &cache = *vmsa.getInstructionSide();
    DecodeContext &context = cache.getDecodeContext(InstructionSet::A64);
};

}

TEST_F(InstructionSideTest, KeepsCodeUntilItsInstructionsChange)
{
    translate(code);
    EXPECT_EQ(entry(code), hostCode);
    EXPECT_TRUE(cache.hasValidCode(code));
    EXPECT_FALSE(cache.hasValidCode(code + 0x400));

    other.write32(data, 1); // in the same page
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

// When a page is written, code that goes on there from the page before is only looked for in recent pages. A jump to such code must be
// forgotten when its page is no longer a recent one.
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
        fetch(0x80000 * other + (code ^ 0x400 * other)); // in the same set
    }
    EXPECT_EQ(target.code, nullptr);
}

TEST_F(InstructionSideTest, StopsWatchingPagesThatAreWrittenAllTheTime)
{
    translate(code);
    for (unsigned i = 0; i < 20; ++i) {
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
    for (unsigned i = 0; i < 20; ++i) {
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
        {OutOfSpace, 0, ~0ull, false}, // there are only recent pages, which have to go, too
        {AllMemory, 0, ~0ull, true},   // ... may have changed, but hasn't
        {Breakpoints, code, code + 4, false},
        {Breakpoints, code + 0x400, code + 0x404, true},
    };
    for (const auto &c : cases) {
        translate(code);
        cache.invalidate(c.kind, c.first, c.last);
        EXPECT_EQ(entry(code) != nullptr, c.kept) << static_cast<unsigned>(c.kind);
    }
}

// For tests of the simulator, code can become obsolete without a reason.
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
