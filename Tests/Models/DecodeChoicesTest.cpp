// Tests what models of products do with instructions and breakpoints that the architecture calls UNPREDICTABLE.

#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Registry/Product.h"
#include "Translator/DecoderFixture.h"

// Sets up the policy that stands for a product's choices and checks what it makes of single
// instructions and breakpoint settings. Each case starts from default ArchitectureChoices, lets
// chooseForProduct fill them in and builds an ArchitecturePolicy from the result. For instructions
// the policy is handed to the decoder of a DecoderFixture, whose decode gives the operations as
// text; for breakpoints the policy is asked directly. Features, state and policy have to be set
// before decode is called. No case shares these objects with another, so rows can be added or
// moved freely.
TEST(DecodeChoices, AreThoseOfTheProduct)
{
    constexpr InstructionSet a32 = InstructionSet::A32, t32 = InstructionSet::T32, a64 = InstructionSet::A64;
    constexpr const char *replaced = "undefinedInstruction()"; // in the operations, s31 is the PC as the base of a literal
    // Several words recur with different products, so that a difference in the text can only come
    // from the product. 0xE0C1E0D8 names r14 as the first register of a pair, which makes the pc
    // the second: Halvo only adds 8 to r1, Gumbra loads both and Fiskel replaces the instruction.
    const struct {
        const char *instruction;
        const char *product;
        InstructionSet set;
        // A T32 instruction of 32 bits has its first halfword on top: 0xF851000F is 0xF851, then
        // 0x000F. A short one such as 0x47F8 stands alone.
        std::uint32_t word;
        const char *operations;
    } cases[] = {
        {"ldrd r14, pc, [r1], #8 only moves the base", "QOR_Pravo-Halvo", a32, 0xE0C1E0D8, "dataProcessing(4, 0, r1, r1, 8)"},
        {"ldrd r14, pc, [r1, -r2]! only moves the base", "QOR_Pravo-Halvo", a32, 0xE121E0D2, "dataProcessing(2, 0, r1, r1, r2)"},
        {"ldrd r14, pc, [r1] does nothing", "QOR_Pravo-Halvo", a32, 0xE1C1E0D0, ""},
        {"ldrd r14, pc, [r1], #8 loads", "QOR_Pravo-Gumbra", a32, 0xE0C1E0D8, "loadDual(r14, pc, [r1], 8)"},
        {"ldrd r14, pc, [r1], #8 doesn't exist", "QOR_Pravo-Fiskel", a32, 0xE0C1E0D8, replaced},
        {"ldm r0, {} loads nothing", "QOR_Pravo-Gumbra", a32, 0xE8900000, ""},
        {"ldm r0, {} doesn't exist", "QOR_Pravo-Jarlo", a32, 0xE8900000, replaced},
        {"ldm.w r0, {} loads nothing", "QOR_Pravo-Jarlo", t32, 0xE8900000, ""},
        {"nop.w with a bit that should be zero doesn't exist", "QOR_Pravo-Gadrel", t32, 0xF3AFA000, replaced},
        {"blx pc does nothing", "QOR_Pravo-Gumbra", t32, 0x47F8, ""},
        {"mcr with the pc does nothing", "QOR_Pravo-Halvo", a32, 0xEE01FF10, "checkSignals()"},
        {"mrc to the pc does nothing", "QOR_Pravo-Gumbra", t32, 0xEE11FF10, ""},
        {"mcr with the pc doesn't exist", "QOR_Pravo-Folby", a32, 0xEE01FF10, "undefinedInstruction(); checkSignals()"},
        {"mul pc, r0, r1 has no result", "QOR_Pravo-Gadrel", a32, 0xE00F0190, "multiply(0, 0, t0, r0, r1, zr)"},
        {"mul pc, r0, r1 doesn't exist", "QOR_Kavlo-Kiplo", a32, 0xE00F0190, replaced},
        {"ldr r0, [r0], #4 doesn't exist", "QOR_Pravo-Jarlo", a32, 0xE4900004, replaced},
        {"ldr r0, [r0], #4 moves the base that it loads", "QOR_Pravo-Gumbra", a32, 0xE4900004, "loadImmediateOffset(2, r0, r0, 0, 4, 1, 0, 0)"},
        {"ldr r0, [r0], #4 only loads", "QOR_Pravo-Halvo", a32, 0xE4900004, "loadImmediateOffset(2, r0, r0, 0, 4, 0, 0, 0)"},
        {"ldrt r0, [pc], #4 loads like ldr r0, [pc, #4]", "QOR_Pravo-Gumbra", a32, 0xE4BF0004, "loadImmediateOffset(2, r0, s31, 1, 4, 0, 0, 0)"},
        {"ldrt r0, [pc], r2 loads like ldr r0, [pc]", "QOR_Pravo-Halvo", a32, 0xE6BF0002, "loadRegisterOffset(2, r0, s31, 1, 1, zr, 0, 0, 0, 0)"},
        {"ldr.w r0, [r1, pc] adds an address of words", "QOR_Pravo-Gadrel", t32, 0xF851000F, "loadRegisterOffset(2, r0, r1, 1, 1, s31, 1, 0, 0, 0)"},
        {"ldrd r0, r1, [pc], #8 loads a literal", "QOR_Pravo-Jarlo", a32, 0xE0CF00D8, "loadDual(r0, r1, [s31, 8])"},
        {"ldr r0, [pc], #4 leaves the pc alone", "QOR_Pravo-Gadrel", a32, 0xE49F0004, "loadImmediateOffset(2, r0, s31, 0, 4, 0, 0, 0)"},
        {"an exclusive load without ones", "QOR_Pravo-Obrin", a64, 0xC8407C20, replaced},
        {"ldp x0, x0, [x1] loads", "QOR_Pravo-Obrin", a64, 0xA9400020, "loadPair64(3, x0, x0, x1, 1, 0, 0, 0)"},
        {"ldr r0, [r1, pc] doesn't exist", "QOR_PravoLurvo", a32, 0xE791000F, replaced},
        {"ldapr without ones", "QOR_Kavlo-Kiplo", a64, 0xB8A0C020, replaced},
        {"an ordered load with zeros for ones", "QOR_Vindar", a64, 0xC8C0FC20, "loadImmediateOffset64(3, x0, x1, zr, 1, 0, 0, 1)"},
    };
    for (const auto &test : cases) {
        ArchitectureChoices configuration;
        // The result of find is dereferenced at once, so a row has to name a product that the
        // registry knows.
        chooseForProduct(*Product::find(test.product), configuration);
        ArchitecturePolicy policy(configuration);
        DecoderFixture fixture(test.set);
        // ldapr belongs to an extension. Without the extension, the row for it could pass because
        // the instruction is missing altogether, and not because of its zeros.
        fixture.features.hasLrcpc = true;
        // The decoder gets only a pointer. The policy is declared before the fixture, so it is
        // destroyed after it.
        fixture.decoder->setUnpredictablePolicy(&policy);
        EXPECT_EQ(fixture.decode(test.word), test.operations) << test.instruction;
    }
}

// Compares only whether a product replaces an instruction in an IT block, not what it does
// otherwise, so the rows need no operations.
TEST(DecodeChoices, InITBlocksAreThoseOfTheProduct)
{
    const struct {
        const char *instruction;
        const char *product;
        std::uint32_t word;
        bool isReplaced;
    } cases[] = {
        {"vsel.f32", "QOR_Pravo-Gumbra", 0xFE000A00, false}, {"vsel.f32", "QOR_Pravo-Halvo", 0xFE000A00, true}, {"vsel.f16", "QOR_Pravo-Halvo", 0xFE000900, true},
        {"vmaxnm.f16", "QOR_Pravo-Halvo", 0xFE800900, true}, {"vrinta.f16", "QOR_Pravo-Halvo", 0xFEB80940, false},
        {"vudot.u8", "QOR_Pravo-Halvo", 0xFC200D10, false}, {"vudot.u8", "QOR_Pravo-Jarlo", 0xFC200D10, false},
        {"vudot.u8", "QOR_Kavlo-Kiplo", 0xFC200D10, true}, {"movs r0, r1", "QOR_Pravo-Halvo", 0x0008, true}, {"movs r0, r1", "QOR_Pravo-Gadrel", 0x0008, false},
    };
    for (const auto &[instruction, product, word, isReplaced] : cases) {
        ArchitectureChoices configuration;
        chooseForProduct(*Product::find(product), configuration);
        ArchitecturePolicy policy(configuration);
        DecoderFixture fixture(InstructionSet::T32);
        // The features are set by hand and are the same for all products. If one were missing, a
        // word such as vsel.f16 could be replaced because it doesn't exist, and not because of the
        // IT block.
        fixture.features.floatingPointVersion = fixture.features.advancedSimdVersion = 4;
        fixture.features.hasDotProduct = fixture.features.hasFp16 = fixture.features.hasSimdDirectedRounding = fixture.features.hasSimdMaxMinNumber = true;
        fixture.decoder->setUnpredictablePolicy(&policy);
        // The upper half, 0b1110, is the condition that always holds, and the lower half, 0b1000,
        // marks the last instruction of a block. Zero would mean that there is no block.
        fixture.instruction.itState = 0xE8;
        // The text is searched and not compared, as other operations can stand next to the
        // replacement, like checkSignals() in the test above.
        EXPECT_EQ(fixture.decode(word).find("undefinedInstruction()") != std::string::npos, isReplaced) << instruction << " on " << product;
    }
}

TEST(DecodeChoices, DebuggersOfSomeProductsCanCopyElementsOfVectors)
{
    // Both words have 0b01100 in bits 16 to 20: the lowest bit set, bit 2, stands for elements of
    // 32 bits, and the bits above it give index 1.
    constexpr std::uint32_t insert = 0x6E0C0420, moveSigned = 0x4E0C2C20; // ins v0.s[1], v1.s[0]; smov x0, v1.s[1]
    for (const auto &[product, isUndefined] : {std::pair("QOR_Pravo-Obrin", false), std::pair("QOR_Pravo-Jarlo", false), std::pair("QOR_Pravo-Gadrel", true)})
        for (const std::uint32_t word : {insert, moveSigned}) {
            ArchitectureChoices configuration;
            chooseForProduct(*Product::find(product), configuration);
            ArchitecturePolicy policy(configuration);
            DecoderFixture fixture;
            fixture.decoder->setUnpredictablePolicy(&policy);
            fixture.features.floatingPointVersion = fixture.features.advancedSimdVersion = 4;
            // Outside Debug state both words are ordinary instructions, so this has to be set
            // before decoding for the product's choice to matter.
            fixture.state.debugState = true;
            EXPECT_EQ(fixture.decode(word).starts_with("undefined"), isUndefined) << product << ": " << std::hex << word;
        }
}

// A breakpoint can select only half of an A32 instruction, or be in the other half than the beginning of a T32 instruction. Products differ
// in whether it is hit.
TEST(UnpredictableChoices, BreakpointsOnPartsOfInstructionsAreThoseOfTheProduct)
{
    constexpr std::uint64_t address = 0x1000;
    // One bit for each byte of a word: 3 selects bytes 0 and 1, 12 selects bytes 2 and 3.
    constexpr std::uint32_t firstHalf = 3, secondHalf = 12, both = 15;
    const struct {
        const char *product;
        bool firstOfA32, secondOfA32, behindOfT32;
    } cases[] = {{"QOR_Pravo-Folby", false, false, true}, {"QOR_Kavlo-Kiplo", false, true, false}, {"QOR_Pravo-Halvo", false, false, true}, {"QOR_Pravo-Jarlo", false, true, true}};
    for (const auto &[product, firstOfA32, secondOfA32, behindOfT32] : cases) {
        ArchitectureChoices configuration;
        chooseForProduct(*Product::find(product), configuration);
        ArchitecturePolicy policy(configuration);
        EXPECT_EQ(policy.matchesPartialBreakpoint({address, address, firstHalf, false, false}), firstOfA32) << product;
        EXPECT_EQ(policy.matchesPartialBreakpoint({address, address, secondHalf, false, false}), secondOfA32) << product;
        // Here the two addresses differ, 0x1002 and 0x1000, and all four bytes are selected, so
        // the outcome depends on the halves and not on the mask.
        EXPECT_EQ(policy.matchesPartialBreakpoint({address + 2, address, both, true, false}), behindOfT32) << product;
    }
}

// A breakpoint can be linked to another one that compares contexts. If software names one that can't, here 3 or 14 of 16, products keep
// that number or replace it.
TEST(UnpredictableChoices, LinksToBreakpointsWithoutContextsLeadWhereTheProductSays)
{
    const struct {
        const char *product;
        // The first element is for the named breakpoint 3, the second for 14. Gadrel keeps both
        // for breakpoints but sends watchpoints to 5 and 4; Halvo turns 3 into 7 and keeps 14.
        std::uint32_t ofBreakpoint[2], ofWatchpoint[2], unlinked;
    } cases[] = {
        {"QOR_Pravo-Folby", {0, 0}, {0, 0}, 0}, {"QOR_Pravo-Fiskel", {0, 0}, {0, 0}, 3}, {"QOR_Pravo-Gadrel", {3, 14}, {5, 4}, 3}, {"QOR_Kavlo-Kiplo", {3, 14}, {3, 14}, 3},
        {"QOR_Vindar", {3, 14}, {3, 14}, 3}, {"QOR_Pravo-Halvo", {7, 14}, {7, 14}, 3}, {"QOR_Pravo-Jarlo", {0, 0}, {0, 0}, 0},
    };
    for (const auto &[product, ofBreakpoint, ofWatchpoint, unlinked] : cases) {
        ArchitectureChoices configuration;
        chooseForProduct(*Product::find(product), configuration);
        ArchitecturePolicy policy(configuration);
        for (const std::size_t index : {0, 1}) {
            const std::uint32_t number = index ? 14 : 3;
            // The last argument tells a link from a breakpoint, true, from one of a watchpoint,
            // false.
            EXPECT_EQ(policy.replaceBreakpointLink(number, true, true), ofBreakpoint[index]) << product;
            EXPECT_EQ(policy.replaceBreakpointLink(number, true, false), ofWatchpoint[index]) << product;
        }
        // The second argument says that there is no link. This can matter: Fiskel replaces a
        // linked 3 by 0 but keeps an unlinked 3.
        EXPECT_EQ(policy.replaceBreakpointLink(3, false, true), unlinked) << product;
    }
}
