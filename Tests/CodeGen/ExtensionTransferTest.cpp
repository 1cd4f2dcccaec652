#include "CodeGen/ExtensionTest.h"

// Tests translated instructions of A32 and T32 that move floating-point registers to memory, to general registers, or to each other.

namespace {

class ExtensionTransfers : public Extensions {
protected:
    void run(const Words &words)
    {
        Words inGuest;
        for (const U32 word : words)
            inGuest.push_back(inSet(set, word));
        guest.translate(inGuest);
        guest.machine.run();
    }
    U64 d(unsigned number) { return state.readDRegister(number); }
    U32 s(unsigned number) { return state.readSRegister(number); }
    void setD(unsigned number, U64 value) { state.writeDRegister(number, value); }

    GuestMachine::State &state = guest.machine.core.state;
    GuestMemory &memory = guest.machine.memory;
};
INSTANTIATE_TEST_SUITE_P(Sets, ExtensionTransfers, testing::Values(ExtensionParameter{InstructionSet::A32}, ExtensionParameter{InstructionSet::T32}));

TEST_P(ExtensionTransfers, ReachMemory)
{
    constexpr U64 base = GuestMemory::base;
    for (unsigned i = 0; i < 32; ++i)
        setD(i, 0x0101010101010101 * i);
    state.r[13] = base + 0x80;
    run({0xED2D8B06}); // vpush {d8-d10}
    EXPECT_EQ(state.r[13], base + 0x68);
    EXPECT_EQ(memory.read<U64>(base + 0x68), d(8));
    EXPECT_EQ(memory.read<U64>(base + 0x78), d(10));
    run({0xECFD7A02}); // vpop {s15-s16}
    EXPECT_EQ(state.r[13], base + 0x70);
    EXPECT_EQ(s(14), 0x07070707u);
    EXPECT_EQ(s(15), 0x08080808u);
    EXPECT_EQ(s(16), 0x08080808u);
    EXPECT_EQ(s(17), 0x08080808u);
    state.r[1] = base + 0x60;
    run({0xED910B04, 0xEDC10A01, 0xED510A08}); // vldr d0, [r1, #16]; vstr s1, [r1, #4]; vldr s1, [r1, #-32]
    EXPECT_EQ(d(0) & 0xFFFFFFFF, 0x09090909u);
    EXPECT_EQ(s(1), 0u);
    EXPECT_EQ(memory.read<U32>(base + 0x64), 0x09090909u);
    run({0xECF10B04, 0xECA10B02}); // vldmia r1!, {d16, d17}; vstmia r1!, {d0}
    EXPECT_EQ(state.r[1], base + 0x78);
    EXPECT_EQ(d(16), 0x0909090900000000u);
    EXPECT_EQ(d(17), 0x0808080808080808u);
    run({0xEDC10906}); // vstr.16 s1, [r1, #12]
    EXPECT_EQ(memory.read<std::uint16_t>(base + 0x84), 0u);
    // A load that fails changes nothing. Here, the memory ends before the last of the three registers.
    state.r[1] = base + 0xF0;
    const U64 before = d(2);
    run({0xECB12B06}); // vldmia r1!, {d2-d4}
    EXPECT_EQ(d(2), before);
    EXPECT_EQ(state.r[1], base + 0xF0);
}

TEST_P(ExtensionTransfers, ReachGeneralRegisters)
{
    state.r[0] = 0x80000001, state.r[1] = 0x12345678;
    run({0xEC410B33}); // vmov d19, r0, r1
    EXPECT_EQ(d(19), 0x1234567880000001u);
    run({0xEC410A11, 0xEC532A11, 0xEC554B33}); // vmov s2, s3, r0, r1; vmov r2, r3, s2, s3; vmov r4, r5, d19
    EXPECT_EQ(d(1), d(19));
    EXPECT_EQ(state.r[2], state.r[0]);
    EXPECT_EQ(state.r[3], state.r[1]);
    EXPECT_EQ(state.r[4], state.r[0]);
    EXPECT_EQ(state.r[5], state.r[1]);
    run({0xEE021A90, 0xEE126A90, 0xEE021910}); // vmov s5, r1; vmov r6, s5; vmov.f16 s4, r1
    EXPECT_EQ(d(2), 0x1234567800005678u);
    EXPECT_EQ(state.r[6], 0x12345678u);
    state.r[7] = 0x180;
    run({0xEE637BF0, 0xEE230BB0, 0xEE031B90}); // vmov.8 d19[7], r7; vmov.16 d19[2], r0; vmov.32 d19[0], r1
    EXPECT_EQ(d(19), 0x8034000112345678u);
    run({0xEE730BF0, 0xEEF32BF0, 0xEE333BF0}); // vmov.s8 r0, d19[7]; vmov.u8 r2, d19[7]; vmov.s16 r3, d19[3]
    EXPECT_EQ(state.r[0], 0xFFFFFF80u);
    EXPECT_EQ(state.r[2], 0x80u);
    EXPECT_EQ(state.r[3], 0xFFFF8034u);
    run({0xEEE41B90, 0xEEA21BB0}); // vdup.8 q10, r1; vdup.16 q9, r1
    EXPECT_EQ(d(20), 0x7878787878787878u);
    EXPECT_EQ(d(21), 0x7878787878787878u);
    EXPECT_EQ(d(18), 0x5678567856785678u);
}

TEST_P(ExtensionTransfers, ReachSystemRegisters)
{
    state.r[1] = 0x63C00010;
    run({0xEEE11A10, 0xEEF12A10, 0xEEF1FA10}); // vmsr fpscr, r1; vmrs r2, fpscr; vmrs APSR_nzcv, fpscr
    EXPECT_EQ(state.r[2], 0x63C00010u);
    EXPECT_EQ(state.getNZCV(), 0x60000000u);
}

TEST_P(ExtensionTransfers, HoldConstants)
{
    run({0xEEF70A08, 0xEEB60B00, 0xEEB00AE0}); // vmov.f32 s1, #1.5; vmov.f64 d0, #0.5; vabs.f32 s0, s1
    EXPECT_EQ(s(1), 0x3FE00000u);
    EXPECT_EQ(s(0), 0x3FE00000u);
}

TEST_P(ExtensionTransfers, MoveHalvesAndSelect)
{
    setD(0, 0x1234567889ABCDEF);
    run({0xFEB01AE0, 0xFEB02A60}); // vins.f16 s2, s1; vmovx.f16 s4, s1
    EXPECT_EQ(s(2) >> 16, 0x5678u);
    EXPECT_EQ(s(4), 0x1234u);
    for (const U32 zero : {0u, 1u << 30}) {
        state.setNZCV(zero);
        run({0xFE003A20, 0xFE304A20}); // vseleq.f32 s6, s0, s1; vselgt.f32 s8, s0, s1
        EXPECT_EQ(s(6), zero ? s(0) : s(1));
        EXPECT_EQ(s(8), zero ? s(1) : s(0));
    }
}

// The fixed-point number and the floating-point one are in the same register.
TEST_P(ExtensionTransfers, ConvertFixedPointInPlace)
{
    const struct {
        const char *instruction;
        U32 word;
        U64 from, to;
    } cases[] = {
        {"vcvt.s16.f32 s0, s0, #0", 0xEEBE0A48, 0xC06CCCCD, 0xFFFFFFFD},
        {"vcvt.u16.f32 s0, s0, #0", 0xEEBF0A48, 0x471C40E6, 0x9C40},
        {"vcvt.u16.f64 d0, d0, #8", 0xEEBF0B44, 0x3FF8000000000000, 0x180},
        {"vcvt.s16.f64 d0, d0, #8", 0xEEBE0B44, 0xBFF8000000000000, 0xFFFFFFFFFFFFFE80},
        {"vcvt.s32.f32 s0, s0, #16", 0xEEBE0AC8, 0x3FC00000, 0x18000},
        {"vcvt.f32.s16 s0, s0, #8", 0xEEBA0A44, 0x1234FE80, 0xBFC00000},
        {"vcvt.f64.u32 d0, d0, #31", 0xEEBB0BE0, 0x5555555580000000, 0x3FF0000000000000},
        {"vcvt.f16.u16 s0, s0, #1", 0xEEBB0967, 0x3, 0x3E00},
    };
    for (const auto &c : cases) {
        setD(0, c.from);
        run({c.word});
        EXPECT_EQ(d(0), c.to) << c.instruction;
    }
}

}
