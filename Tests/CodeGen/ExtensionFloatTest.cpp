// Compares translated floating-point instructions of A32 and T32 with A64 instructions that do the same, on random numbers.

#include "CodeGen/ExtensionTest.h"

namespace {

// Runs AArch32 scalar instructions through the translator, and A64 counterparts through a
// reference, then requires equal registers, status bits and flags. The tables hold instruction
// words with the register fields left empty. Each loop fills these in on the AArch32 side, while
// the A64 side keeps to V0 to V2, where "compare" loads the operands. The last test has no
// counterparts: it feeds random words to the guest and only needs every run to return.
INSTANTIATE_TEST_SUITE_P(Sets, Extensions, testing::Values(ExtensionParameter{InstructionSet::A32}, ExtensionParameter{InstructionSet::T32}));

using U32 = std::uint32_t;

// Both fields are ORed into table words that have zeros there. For vadd and 'd', 0xEE300800
// becomes 0xEE300B00, and 0x1E202800 becomes 0x1E602800.
constexpr struct Format {
    char kind;
    U32 size, type; // the bits that tell the size in an AArch32 word, and in an A64 word
} formats[] = {{'h', 1 << 8, 3 << 22}, {'s', 2 << 8, 0}, {'d', 3 << 8, 1 << 22}};

// AArch32 comparisons leave their result in FPSCR, but A64 ones write NZCV directly. "compare"
// masks the top four bits out of the FPSCR status, so without this word after the comparison the
// flags would not match.
constexpr U32 toFlags = 0xEEF1FA10; // vmrs APSR_nzcv, fpscr

// A64 instructions that together do what one instruction of AArch32 does. "compare" has put the operands into V0 to V2.
constexpr U32 fmul = v(0x1E200800, 3, 1, 2), fadd = v(0x1E202800, 0, 0, 3), negateProduct = v(0x1E214000, 3, 3), negateAddend = v(0x1E214000, 0, 0);

TEST_P(Extensions, CalculateWithNumbers)
{
    const struct {
        const char *name;
        U32 word; // of AArch32, without the bits for the size
        // The rows with fmul and fadd round twice, after the product and after the sum, as vmla
        // does. The vfma family rounds once and so needs a single fused instruction, whose addend
        // field is 0 and thus names V0, the old destination.
        Words a64;
    } cases[] = {
        {"vmla", 0xEE000800, {fmul, fadd}},
        {"vmls", 0xEE000840, {fmul, negateProduct, fadd}},
        {"vnmls", 0xEE100800, {fmul, negateAddend, fadd}},
        {"vnmla", 0xEE100840, {fmul, negateProduct, negateAddend, fadd}},
        {"vmul", 0xEE200800, {v(0x1E200800, 0, 1, 2)}},
        {"vnmul", 0xEE200840, {v(0x1E208800, 0, 1, 2)}},
        {"vadd", 0xEE300800, {v(0x1E202800, 0, 1, 2)}},
        {"vsub", 0xEE300840, {v(0x1E203800, 0, 1, 2)}},
        {"vdiv", 0xEE800800, {v(0x1E201800, 0, 1, 2)}},
        {"vfnms", 0xEE900800, {v(0x1F208000, 0, 1, 2)}},
        {"vfnma", 0xEE900840, {v(0x1F200000, 0, 1, 2)}},
        {"vfma", 0xEEA00800, {v(0x1F000000, 0, 1, 2)}},
        {"vfms", 0xEEA00840, {v(0x1F008000, 0, 1, 2)}},
        {"vmaxnm", 0xFE800800, {v(0x1E206800, 0, 1, 2)}},
        {"vminnm", 0xFE800840, {v(0x1E207800, 0, 1, 2)}},
    };
    for (const Format &format : formats) {
        const char kind = format.kind;
        for (const auto &c : cases) {
            Words a64 = c.a64;
            for (U32 &word : a64)
                word |= format.type;
            // Three distinct registers, then a destination that is also the first source, then one
            // that is also the second. The odd numbers also exercise the separate low bit of S
            // registers: S15 is encoded as 7 with bit 5 set.
            for (const auto &[d, n, m] : {std::array{5u, 2u, 15u}, {3u, 3u, 4u}, {7u, 6u, 7u}}) {
                const U32 word = encode(c.word | format.size, {kind, d}, {kind, n}, {kind, m});
                compare(c.name, {word}, a64, {kind, d}, {kind, n}, {kind, m});
            }
        }
    }
}

TEST_P(Extensions, CalculateWithOneNumber)
{
    const struct {
        const char *name;
        U32 word, a64;
    } cases[] = {
        {"vabs", 0xEEB008C0, 0x1E20C000}, {"vneg", 0xEEB10840, 0x1E214000}, {"vsqrt", 0xEEB108C0, 0x1E21C000},
        {"vrintr", 0xEEB60840, 0x1E27C000}, {"vrintz", 0xEEB608C0, 0x1E25C000}, {"vrintx", 0xEEB70840, 0x1E274000},
        {"vrinta", 0xFEB80840, 0x1E264000}, {"vrintn", 0xFEB90840, 0x1E244000}, {"vrintp", 0xFEBA0840, 0x1E24C000},
        {"vrintm", 0xFEBB0840, 0x1E254000},
    };
    for (const Format &format : formats)
        for (const auto &c : cases) {
            const Operand d{format.kind, 5}, m{format.kind, 8};
            // There is no first source, so "m" is passed twice: V1 gets a copy that the A64
            // instruction ignores, as it reads V2.
            compare(c.name, {c.word | format.size | d.encode(12, 22) | m.encode(0, 5)}, {v(c.a64 | format.type, 0, 2)}, d, m, m);
        }
}

TEST_P(Extensions, ConvertNumbers)
{
    // AArch32 keeps the integer of a conversion in an S register, while these A64 conversions use
    // a general register. One word moves W0 to S0 after a conversion, the other S2 to W1 before
    // it.
    constexpr U32 toVector = v(0x1E270000, 0, 0), fromVector = v(0x1E260000, 1, 2);
    const struct {
        const char *name;
        U32 word;
        char to, from;
        // Conversions to a half-precision number replace just one half of the S register. They
        // therefore go to V3 first, and the second word inserts that result into the upper
        // (0x6E060460) or lower (0x6E020460) half of V0, keeping the other. For vcvtr, the first
        // word rounds by the current mode and raises the inexact flag, which the truncation of an
        // already integral number would not.
        Words a64;
    } cases[] = {
        {"vcvt.f64.f32", 0xEEB70AC0, 'd', 's', {v(0x1E22C000, 0, 2)}},
        {"vcvt.f32.f64", 0xEEB70BC0, 's', 'd', {v(0x1E624000, 0, 2)}},
        {"vcvtb.f32.f16", 0xEEB20A40, 's', 's', {v(0x1EE24000, 0, 2)}},
        {"vcvtb.f64.f16", 0xEEB20B40, 'd', 's', {v(0x1EE2C000, 0, 2)}},
        {"vcvtt.f16.f32", 0xEEB30AC0, 's', 's', {v(0x1E23C000, 3, 2), 0x6E060460}},
        {"vcvtb.f16.f64", 0xEEB30B40, 's', 'd', {v(0x1E63C000, 3, 2), 0x6E020460}},
        {"vcvtt.bf16.f32", 0xEEB309C0, 's', 's', {v(0x1E634000, 3, 2), 0x6E060460}},
        {"vcvt.s32.f32", 0xEEBD0AC0, 's', 's', {v(0x1E380000, 0, 2), toVector}},
        {"vcvt.u32.f64", 0xEEBC0BC0, 's', 'd', {v(0x1E790000, 0, 2), toVector}},
        {"vcvt.s32.f16", 0xEEBD09C0, 's', 'h', {v(0x1EF80000, 0, 2), toVector}},
        {"vcvtr.s32.f32", 0xEEBD0A40, 's', 's', {v(0x1E274000, 0, 2), v(0x1E380000, 0, 0), toVector}},
        {"vcvta.s32.f32", 0xFEBC0AC0, 's', 's', {v(0x1E240000, 0, 2), toVector}},
        {"vcvtn.u32.f64", 0xFEBD0B40, 's', 'd', {v(0x1E610000, 0, 2), toVector}},
        {"vcvtp.s32.f64", 0xFEBE0BC0, 's', 'd', {v(0x1E680000, 0, 2), toVector}},
        {"vcvtm.u32.f32", 0xFEBF0A40, 's', 's', {v(0x1E310000, 0, 2), toVector}},
        {"vcvt.f32.s32", 0xEEB80AC0, 's', 's', {fromVector, v(0x1E220000, 0, 1)}},
        {"vcvt.f32.u32", 0xEEB80A40, 's', 's', {fromVector, v(0x1E230000, 0, 1)}},
        {"vcvt.f64.s32", 0xEEB80BC0, 'd', 's', {fromVector, v(0x1E620000, 0, 1)}},
        {"vcvt.f16.u32", 0xEEB80940, 'h', 's', {fromVector, v(0x1EE30000, 0, 1)}},
    };
    for (const auto &c : cases) {
        // The kind decides how a number is split: 8 is encoded as 4 for an S register, but as 8
        // for a D register.
        const Operand d{c.to, 5}, m{c.from, 8};
        compare(c.name, {c.word | d.encode(12, 22) | m.encode(0, 5)}, c.a64, d, m, m, 400);
    }
    // Registers are already in this word, so the operands must name the same ones. The instruction
    // also reports in the flags whether the conversion was exact, hence the move to APSR.
    compare("vjcvt.s32.f64 s0, d2", {0xEEB90BC2, toFlags}, {v(0x1E7E0000, 0, 2), toVector}, {'s', 0}, {'d', 2}, {'d', 2}, 400);
}

TEST_P(Extensions, CompareNumbers)
{
    const struct {
        const char *name;
        U32 word, a64;
    } cases[] = {{"vcmp", 0xEEB40840, 0x1E202000}, {"vcmpe", 0xEEB408C0, 0x1E202010}, {"vcmp zero", 0xEEB50840, 0x1E202008}, {"vcmpe zero", 0xEEB508C0, 0x1E202018}};
    for (const Format &format : formats)
        for (const auto &c : cases) {
            // Here "d" is the first number compared, not a result. As V0 stays unchanged,
            // "compare" also proves that the guest leaves that register alone.
            const Operand d{format.kind, 5}, m{format.kind, 8};
            // Bit 16 tells the forms that compare with zero: it is set in 0xEEB50840 and clear in
            // 0xEEB40840. They have no second operand, so its field stays 0 in both words.
            const bool withZero = c.word & 0x10000;
            compare(c.name, {c.word | format.size | d.encode(12, 22) | (withZero ? 0 : m.encode(0, 5)), toFlags},
                    {v(c.a64 | format.type, 0, 0, withZero ? 0 : 2)}, d, d, m, 400);
        }
}

// Random words in the space of floating-point and vector instructions: each must either be executed or raise an exception.
TEST_P(Extensions, DoSomethingOrAreUndefined)
{
    constexpr U32 userMode = 0x10, t32State = 0x20;
    auto &core = guest.machine.core;
    // The comma operator makes this return 100, after setting the flag.
    guest.machine.refill = [&] { return core.state.runFlags |= RunFlag::Stop, 100; };
    for (unsigned round = 0; round < 500; ++round) {
        Words words(200);
        // The generator has a fixed seed, so a failing word comes up again in the next run, as
        // long as the order of the calls to random() is kept.
        for (U32 &word : words) {
            constexpr U32 coprocessors[] = {8, 9, 10, 11, 10, 11, 12, 13};
            const auto any = static_cast<U32>(random());
            // The mask leaves bits 8 to 11 free for the coprocessor number and varies only bits 28
            // and 25 of the highest byte, which becomes EC, EE, FC or FE. Numbers 10 and 11 are
            // listed twice and so make up half of the draws.
            const U32 inCoprocessorSpace = 0xEC000000 | (any & 0x12FFF0FF) | coprocessors[random() % 8] << 8;
            const U32 candidates[] = {0xF2000000 | (any & 0x1FFFFFF), 0xF4000000 | (any & 0xEFFFFF), inCoprocessorSpace, inCoprocessorSpace};
            // For T32, the highest byte F2 becomes EF, F3 becomes FF and F4 becomes F9; the
            // coprocessor words stay as they are.
            word = inSet(set, candidates[random() % 4]);
        }
        guest.translate(words);
        for (unsigned i = 0; i < words.size(); ++i) {
            // Every word takes four bytes in T32 as well, so word i is found at 4 * i.
            const U64 address = WordTranslator::start + 4 * i;
            SCOPED_TRACE(testing::Message() << std::hex << words[i] << " in round " << std::dec << round);
            core.enter(set == InstructionSet::T32 ? userMode | t32State : userMode); // the previous word may have raised an exception
            core.state.fpAccessTrapWord = 0;
            // Starts at the word itself rather than where the last run ended, so a branch or an
            // exception cannot make the loop skip words.
            guest.machine.run(address);
        }
    }
}

}
