/*
 * Passes single A64 instruction words to KeptPage::pass and checks which distance, if any, the
 * page keeps to its base register. No guest code is translated or run, and each row begins with a
 * new page at distance 64, so the rows don't depend on one another.
 */
#include "CodeGen/KeptPage.h"

#include <gtest/gtest.h>

// Translated code remembers the page of a memory access for later ones with the same base register. When an instruction changes that
// register, the distance from it to the first access changes, or is lost.
TEST(KeptPage, FollowsItsBase)
{
    // The value -1 stands for a page that has been given up. It can't be confused with a kept one
    // here, since the distances expected in the table lie between 32 and 96.
    constexpr std::int32_t before = 64, lost = -1;
    constexpr RegisterId x9 = guest::x0 + 9, stackPointer = guest::sp;
    const struct {
        const char *instruction;
        std::uint32_t word;
        RegisterId base;
        // What the page must hold after the instruction. Moving the base up brings it closer to
        // the first access: adding 8 to x9 turns 64 into 56, and subtracting 8 gives 72.
        std::int32_t distance;
    } cases[] = {
        {"add x9, x9, #8", 0x91002129, x9, before - 8},
        {"sub x9, x9, #8", 0xD1002129, x9, before + 8},
        {"add w9, w9, #8", 0x11002129, x9, lost},
        {"add x9, x9, #1, lsl #12", 0x91400529, x9, lost},
        {"add x9, x8, #8", 0x91002109, x9, lost},
        {"add x8, x9, #8", 0x91002128, x9, before},
        {"sub sp, sp, #32", 0xD10083FF, stackPointer, before + 32},
        {"cmp x9, #8", 0xF100213F, stackPointer, before},
        {"tst x9, #1", 0xF240013F, stackPointer, before},
        {"and sp, x9, #-16", 0x927CED3F, stackPointer, lost},
        {"add sp, sp, x9", 0x8B2963FF, stackPointer, lost},
        {"cmp x9, x8", 0xEB08013F, stackPointer, before},
        {"mov x9, x8", 0xAA0803E9, x9, lost},
        {"ldr x9, [x9]", 0xF9400129, x9, lost},
        {"ldr x8, [x9], #16", 0xF8410528, x9, before - 16},
        {"str x9, [x8, #16]!", 0xF8010D09, x9, before},
        {"ldp x8, x9, [sp]", 0xA94027E8, x9, lost},
        {"ldp x29, x30, [sp], #32", 0xA8C27BFD, stackPointer, before - 32},
        {"stp x8, x9, [sp, #-32]!", 0xA9BE27E8, stackPointer, before + 32},
        {"ldr d9, [x9, #8]", 0xFD400529, x9, before},
        {"cbz x9, forward", 0xB4000049, x9, before},
        {"bl somewhere", 0x94000010, x9, lost},
        {"ldxr x8, [x9]", 0xC85F7D28, x9, lost},
        {"clz x8, x8", 0xDAC01108, x9, lost},
        {"bfi x8, x7, #8, #8", 0xB3781CE8, x9, lost},
        {"fadd d0, d0, d1", 0x1E612800, x9, lost},
    };
    for (const auto &each : cases) {
        KeptPage page{.base = each.base, .distance = before};
        page.pass(each.word);
        // The page converts to false once it is lost. Its distance is read only while it is kept.
        EXPECT_EQ(page ? page.distance : lost, each.distance) << each.instruction;
    }
}
