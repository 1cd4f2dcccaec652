#include "Guest/AArch32Kernel.h"

#include <gtest/gtest.h>

namespace {

using Kernel = AArch32Kernel;

// With a table of 1 MB sections that maps the first megabyte to itself and to the second.
struct TranslatedKernel : Kernel {
    static constexpr std::uint32_t vectors = 0x1000, table = 0x4000, megabyte = 1 << 20;
    static constexpr std::uint32_t section = 2, fullAccess = 3 << 10, clientOfDomain0 = 1;

    TranslatedKernel()
    {
        data(table, section | fullAccess);
        data(table + 4, section | fullAccess);
        leaveSecureState();
        set(vbar, vectors);
        set(ttbr0, table);
        set(dacr, clientOfDomain0);
        mrc(0, sctlr);
        add(0, 1); // M
        mcr(sctlr, 0);
        isb();
        mov(4, 0);
    }
    // What happens there adds to the result.
    void handle(Vector vector, unsigned bit, std::uint32_t returnOffset)
    {
        const std::uint32_t back = here(), handler = vectors + 0x100 + vector * 16;
        at(vectors + vector);
        branch(handler);
        at(handler);
        add(4, bit);
        returnWith(returnOffset);
        at(back);
    }
};

}

TEST(AArch32Kernel, EndsThroughSemihosting)
{
    Kernel kernel;
    kernel.mov(4, 42);
    kernel.exit(4);
    EXPECT_EQ(kernel.outcome(), "42");
}

TEST(AArch32Kernel, TakesExceptionsWithTheMmuOn)
{
    TranslatedKernel kernel;
    kernel.handle(Kernel::CallVector, 1, 0);
    kernel.handle(Kernel::UndefinedVector, 2, 0);
    kernel.handle(Kernel::DataVector, 4, 4);
    kernel.svc();
    kernel.word(0xE7F000F0); // udf #0
    kernel.mov(5, 2 * TranslatedKernel::megabyte);
    kernel.load(6, 5);
    // The second megabyte is the first.
    kernel.mov(7, 0x900);
    kernel.mov(8, 0x900 + TranslatedKernel::megabyte);
    kernel.mov(6, 8);
    kernel.store(6, 7);
    kernel.load(6, 8);
    kernel.addRegister(4, 4, 6);
    kernel.exit(4);
    EXPECT_EQ(kernel.outcome(), "15");
}

TEST(AArch32Kernel, WaitsForItsTimer)
{
    TranslatedKernel kernel;
    const std::uint32_t back = kernel.here();
    kernel.at(TranslatedKernel::vectors + Kernel::IrqVector);
    kernel.branch(TranslatedKernel::vectors + 0x200);
    kernel.at(TranslatedKernel::vectors + 0x200);
    kernel.set(Kernel::cntpCtl, 0);
    kernel.add(4, 9);
    kernel.returnWith(4);
    kernel.at(back);

    kernel.set(Kernel::cntpTval, 100);
    kernel.set(Kernel::cntpCtl, 1);
    kernel.word(0xF1080080); // cpsie i
    const std::uint32_t wait = kernel.here();
    kernel.word(0xE320F003); // wfi
    kernel.word(0xE3540000); // cmp r4, #0
    kernel.branch(wait, 0);
    kernel.exit(4);
    EXPECT_EQ(kernel.outcome(), "9");
}

TEST(AArch32Kernel, AccessesMemoryAsItsUsersMay)
{
    constexpr std::uint32_t privilegedOnly = 1 << 10;
    TranslatedKernel kernel;
    kernel.data(TranslatedKernel::table + 4, TranslatedKernel::section | privilegedOnly);
    kernel.handle(Kernel::DataVector, 1, 4);
    kernel.mov(8, TranslatedKernel::megabyte + 0x900);
    kernel.load(6, 8);
    kernel.word(0xE4B86000); // ldrt r6, [r8]
    kernel.word(0xE0F860B0); // ldrht r6, [r8]
    kernel.word(0xE4A86000); // strt r6, [r8]
    kernel.store(6, 8);
    kernel.exit(4);
    EXPECT_EQ(kernel.outcome(), "3");
}

// The second halfword of a load lies in a page that comes late, and later makes way for another.
TEST(AArch32Kernel, FollowsTheEndOfAnInstructionToOtherPages)
{
    constexpr std::uint32_t megabyte = TranslatedKernel::megabyte, load = megabyte - 2, entry = TranslatedKernel::table + 4;
    constexpr Cp15Encoding invalidateTlb{8, 0, 7, 0};
    TranslatedKernel kernel;
    kernel.data(entry, 0);
    kernel.data(0x900, 1);
    kernel.data(0x904, 10);
    const auto map = [&](std::uint32_t physical) {
        kernel.mov(5, physical | TranslatedKernel::section | TranslatedKernel::fullAccess);
        kernel.mov(6, entry);
        kernel.store(5, 6);
        kernel.mcr(invalidateTlb, 5);
        kernel.isb();
    };
    const std::uint32_t back = kernel.here(), handler = TranslatedKernel::vectors + 0x200;
    kernel.at(TranslatedKernel::vectors + Kernel::PrefetchVector);
    kernel.branch(handler);
    kernel.at(handler);
    map(2 * megabyte);
    kernel.add(4, 8);
    kernel.returnWith(4);

    kernel.at(load);
    kernel.halfwords({0xF8D1}); // ldr.w r0, [r1, ...
    for (const std::uint16_t offset : {0, 4}) {
        kernel.at((offset ? 3 : 2) * megabyte);
        kernel.halfwords({offset, 0x4770}); // ...]; bx lr
    }
    kernel.at(back);
    kernel.mov(1, 0x900);
    const auto call = [&] {
        kernel.word(0xFB000000 | ((load - kernel.here() - 8) >> 2 & 0xFFFFFF)); // blx load
        kernel.addRegister(4, 4, 0);
    };
    call();
    call();
    call();
    map(3 * megabyte);
    call();
    kernel.exit(4);
    EXPECT_EQ(kernel.outcome(), "21");
}
