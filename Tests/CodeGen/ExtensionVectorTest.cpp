// Compares translated vector instructions of A32 and T32 with A64 instructions that do the same.

#include "CodeGen/ExtensionTest.h"

#include <limits>

namespace {

using U32 = std::uint32_t;

// Each test builds an A32 word and the A64 words that should do the same, and hands both to
// compare. In the A64 words, register 0 stands for the destination, 1 for the first source and 2
// for the second, while register 3 is free for results in between. The A32 word gets its real
// register numbers from the operands, so the tables below leave those fields zero unless a case
// names fixed registers.
class ExtensionVectors : public Extensions {
protected:
    // The kind of each operand: 'd', 'q' or, for a few widening instructions, 's'. Zero for n
    // means that the instruction has no such operand.
    struct Registers {
        char d, n, m;
    };
    // Of D registers, or of Q registers, which have even numbers
    static Operand numbered(char kind, unsigned number) { return {kind, kind == 'q' ? 2 * number : number}; }

    // The word must have zeros where register numbers go, because they are added with OR. The A64
    // words stay the same for the three sets of numbers.
    void compareVectors(const std::string &name, U32 word, const Words &a64, Registers kinds, unsigned rounds = 20)
    {
        // Where the kinds are equal, the second set makes the destination the first source as
        // well, and the third makes it the second source. A translation that writes part of the
        // result before it has read its sources would show there. For Q registers the numbers
        // double, so 5, 2, 7 become d10, d4 and d14.
        for (const auto &[d, n, m] : {std::array{5u, 2u, 7u}, {3u, 3u, 4u}, {7u, 6u, 7u}}) {
            const Operand operands[] = {numbered(kinds.d, d), numbered(kinds.n, n), numbered(kinds.m, m)};
            const U32 withoutN = word | operands[0].encode(12, 22) | operands[2].encode(0, 5);
            // Without n, its field must stay untouched, since bits 7 and 16 to 19 then hold parts
            // of the opcode, size or constant, as in 0xF3B10780. The second source then also takes
            // the place of the first one in the call.
            compare(name, {kinds.n ? withoutN | operands[1].encode(16, 7) : withoutN}, a64, operands[0], operands[kinds.n ? 1 : 2], operands[2],
                    rounds, VectorModes);
        }
    }
    // Joins the group and the numbers with spaces, so that a failure names its case: "shift" with
    // {4, 1, 8, 0} gives "shift 4 1 8 0".
    static std::string describe(const char *group, std::initializer_list<U32> fields)
    {
        std::string text = group;
        for (const U32 field : fields)
            text += ' ' + std::to_string(field);
        return text;
    }
};
INSTANTIATE_TEST_SUITE_P(Sets, ExtensionVectors, testing::Values(ExtensionParameter{InstructionSet::A32}, ExtensionParameter{InstructionSet::T32},
    ExtensionParameter{InstructionSet::A32, false}));

// Both sets number these operations alike, so the loops derive both words from the same opcode, U
// and size, and the table says which combinations exist.
TEST_P(ExtensionVectors, CalculateWithThreeRegisters)
{
    // The sizes that an instruction takes, as bits, by its opcode and U
    constexpr U32 upTo32 = 7, all = 15, some = 6, bytes = 1;
    // Bit n of an entry allows size n, which is an element of 8 << n bits. So 6 allows 16 and 32
    // bits, and 0 leaves the combination out. Opcode 3 is the exception: it is the bitwise group,
    // where size and U choose the operation instead of a width.
    constexpr U32 sizes[24][2] = {
        {upTo32, upTo32}, {all, all}, {upTo32, upTo32}, {all, all}, {upTo32, upTo32}, {all, all}, {upTo32, upTo32}, {upTo32, upTo32},
        {all, all}, {all, all}, {all, all}, {all, all}, {upTo32, upTo32}, {upTo32, upTo32}, {upTo32, upTo32}, {upTo32, upTo32},
        {all, all}, {upTo32, upTo32}, {upTo32, upTo32}, {upTo32, bytes}, {upTo32, upTo32}, {upTo32, upTo32}, {some, some}, {upTo32, 0},
    };
    for (U32 opcode = 0; opcode < 24; ++opcode)
        for (U32 u = 0; u < 2; ++u)
            for (U32 size = 0; size < 4; ++size)
                for (U32 quad = 0; quad < 2; ++quad) {
                    // Pairwise operations have no Q form in A32. The shifts by register take the
                    // value from m and the count from n in A32, but the other way round in A64,
                    // which is why the A64 sources are swapped for them below.
                    const bool isPairwise = opcode == 20 || opcode == 21 || opcode == 23, isShift = opcode >= 8 && opcode < 12;
                    if (!(sizes[opcode][u] >> size & 1) || (isPairwise && quad))
                        continue;
                    const U32 common = u << 29 | size << 22 | opcode << 11;
                    // A64 has no vector of a single 64-bit element, so that case needs the scalar
                    // form. For opcode 16, U 0 and size 3 without quad this gives 0x5EE08400, an
                    // add of D registers. Opcode 3 keeps the vector form, as its size is not a
                    // width.
                    const U32 a64 = (size == 3 && !quad && opcode != 3 ? 0x5E200400 : 0x0E200400 | quad << 30) | common;
                    const char kind = quad ? 'q' : 'd';
                    // A32 splits the opcode: its upper four bits go to bits 8 to 11 and its lowest
                    // to bit 4. Opcode 17 thus becomes 0x810 within the word.
                    compareVectors(describe("three registers", {opcode, u, size, quad}),
                                   0xF2000000 | u << 24 | size << 20 | quad << 6 | opcode >> 1 << 8 | (opcode & 1) << 4,
                                   {isShift ? v(a64, 0, 2, 1) : v(a64, 0, 1, 2)}, {kind, kind, kind});
                }
    // vqrdmlah, vqrdmlsh
    compareVectors("vqrdmlah.s16", 0xF3100B10, {v(0x2E408400, 0, 1, 2)}, {'d', 'd', 'd'});
    compareVectors("vqrdmlsh.s32", 0xF3200C50, {v(0x6E808C00, 0, 1, 2)}, {'q', 'q', 'q'});
}

// Covers results that are twice as wide as the sources, or half as wide. The opcode and U mean the
// same in both sets and merely sit elsewhere: the opcode is at bit 8 in A32 and at bit 12 in A64.
TEST_P(ExtensionVectors, CalculateWithRegistersOfTwoSizes)
{
    for (U32 opcode = 0; opcode < 15; ++opcode)
        for (U32 u = 0; u < 2; ++u)
            for (U32 size = 0; size < 3; ++size) {
                // The saturating doubling multiplications exist for signed elements of 16 and 32
                // bits. Opcode 14 multiplies polynomials, and here just those of 8 bits; the
                // 64-bit one has another size in A64 and is compared with the cryptography.
                const bool saturates = opcode == 9 || opcode == 11 || opcode == 13;
                if ((saturates && (u || size == 0)) || (opcode == 14 && (u || size)))
                    continue;
                const bool isNarrow = opcode == 4 || opcode == 6, isWide = opcode == 1 || opcode == 3;
                // Narrowing takes two Q registers to a D register, the wide forms add a D register
                // to a Q register or subtract it, and the rest make a Q register from two D
                // registers.
                compareVectors(describe("two sizes", {opcode, u, size}), 0xF2800000 | u << 24 | size << 20 | opcode << 8,
                               {v(0x0E200000 | u << 29 | size << 22 | opcode << 12, 0, 1, 2)},
                               {isNarrow ? 'd' : 'q', isNarrow || isWide ? 'q' : 'd', isNarrow ? 'q' : 'd'});
            }
}

TEST_P(ExtensionVectors, CalculateWithNumbers)
{
    // vmla and vmls round the product before they add or subtract it, so they match two A64
    // instructions with the product in register 3. A single fused instruction rounds once and
    // could differ in the last bit; that is what vfma and vfms are compared with.
    constexpr U32 multiply = v(0x2E20DC00, 3, 1, 2), add = v(0x0E20D400, 0, 0, 3), subtract = v(0x0EA0D400, 0, 0, 3);
    const struct {
        const char *name;
        U32 word;
        Words a64; // on single precision
        // Set for the pairwise instructions, which A32 has for D registers alone.
        bool onlyD = false;
    } cases[] = {
        {"vfma", 0xF2000C10, {v(0x0E20CC00, 0, 1, 2)}},     {"vfms", 0xF2200C10, {v(0x0EA0CC00, 0, 1, 2)}},
        {"vadd", 0xF2000D00, {v(0x0E20D400, 0, 1, 2)}},     {"vsub", 0xF2200D00, {v(0x0EA0D400, 0, 1, 2)}},
        {"vpadd", 0xF3000D00, {v(0x2E20D400, 0, 1, 2)}, true}, {"vabd", 0xF3200D00, {v(0x2EA0D400, 0, 1, 2)}},
        {"vmla", 0xF2000D10, {multiply, add}},              {"vmls", 0xF2200D10, {multiply, subtract}},
        {"vmul", 0xF3000D10, {v(0x2E20DC00, 0, 1, 2)}},     {"vceq", 0xF2000E00, {v(0x0E20E400, 0, 1, 2)}},
        {"vcge", 0xF3000E00, {v(0x2E20E400, 0, 1, 2)}},     {"vcgt", 0xF3200E00, {v(0x2EA0E400, 0, 1, 2)}},
        {"vacge", 0xF3000E10, {v(0x2E20EC00, 0, 1, 2)}},    {"vacgt", 0xF3200E10, {v(0x2EA0EC00, 0, 1, 2)}},
        {"vmax", 0xF2000F00, {v(0x0E20F400, 0, 1, 2)}},     {"vmin", 0xF2200F00, {v(0x0EA0F400, 0, 1, 2)}},
        {"vpmax", 0xF3000F00, {v(0x2E20F400, 0, 1, 2)}, true}, {"vpmin", 0xF3200F00, {v(0x2EA0F400, 0, 1, 2)}, true},
        {"vmaxnm", 0xF3000F10, {v(0x0E20C400, 0, 1, 2)}},   {"vminnm", 0xF3200F10, {v(0x0EA0C400, 0, 1, 2)}},
    };
    for (const auto &c : cases)
        for (U32 half = 0; half < 2; ++half)
            for (U32 quad = 0; quad < (c.onlyD ? 1 : 2); ++quad) {
                // A copy, because the loop below rewrites the words for each precision and width.
                Words a64 = c.a64;
                // The quad bit goes into each word of a sequence, so that a product in between is
                // as wide as the result. For half precision, bits 14, 15 and 21 are cleared and
                // bit 22 is set: fadd changes from 0x0E20D400 to 0x0E401400.
                for (U32 &word : a64) // half precision has encodings of its own
                    word = (half ? (word & ~0x0020C000u) | 0x00400000 : word) | quad << 30;
                const char kind = quad ? 'q' : 'd';
                compareVectors(c.name, c.word | half << 20 | quad << 6, a64, {kind, kind, kind}, 100);
            }
}

// 2 - n * m and (3 - n * m) / 2, where an infinity times zero counts as zero.
TEST_P(ExtensionVectors, StepTowardsReciprocals)
{
    // With n = 3 and m = 0.5 the product is 1.5, so the steps are 2 - 1.5 = 0.5 and (3 - 1.5) / 2
    // = 0.75. Infinity times zero counts as 0 and gives 2 and 1.5, where an ordinary
    // multiplication would give a NaN.
    const struct {
        float n, m, step, rootStep;
    } cases[] = {{3, 0.5f, 0.5f, 0.75f}, {std::numeric_limits<float>::infinity(), 0, 2, 1.5f}, {-1, 1, 3, 2}};
    auto &state = guest.machine.core.state;
    // The code is translated once and then run for each case with other inputs. The lower elements
    // of d1, d2, d0 and d3 are s2, s4, s0 and s6, which the loop writes and reads.
    guest.translate({inSet(set, 0xF2010F12), inSet(set, 0xF2213F12)}); // vrecps.f32 d0, d1, d2; vrsqrts.f32 d3, d1, d2
    for (const auto &c : cases) {
        state.writeSRegister(2, std::bit_cast<U32>(c.n));
        state.writeSRegister(4, std::bit_cast<U32>(c.m));
        guest.machine.run();
        EXPECT_EQ(std::bit_cast<float>(state.readSRegister(0)), c.step);
        EXPECT_EQ(std::bit_cast<float>(state.readSRegister(6)), c.rootStep);
    }

    // Host instructions and routines give the same results.
    WordTranslator byRoutines(adjust, set);
    // Set before this translator gets its first word, so that its code differs from that of guest
    // from the start.
    byRoutines.machine.compiler.usesVectorInstructions = false;
    byRoutines.machine.core.state.fpAccessTrapWord = 0;
    for (const U32 word : {0xF2010F12, 0xF2213F12}) {
        byRoutines.translate({inSet(set, word)});
        guest.translate({inSet(set, word)});
        for (unsigned round = 0; round < 400; ++round) {
            std::array<U32, 4> sources;
            // Random bits rather than random numbers, so that NaNs, infinities and subnormal
            // numbers can turn up too.
            for (U32 &source : sources)
                randomize(reinterpret_cast<std::byte *>(&source), sizeof source);
            // Gives one translator the same inputs and returns what it computed, with FPSCR, so
            // that the exception flags are compared as well as the numbers.
            const auto outcome = [&](WordTranslator &translator) {
                auto &core = translator.machine.core.state;
                // s2 to s5 are d1 and d2, the sources of both instructions.
                for (unsigned i = 0; i < sources.size(); ++i)
                    core.writeSRegister(2 + i, sources[i]);
                // Replaces the flags left by the round before. Odd rounds start with the inexact
                // flag set, so that the two ways must also agree on flags that were there already.
                core.writeFpsr(round % 2 ? inexact : 0);
                translator.machine.run();
                // The destination is d0 for the first word and d3 for the second, that is s0 and
                // s1 or s6 and s7.
                const unsigned to = word >> 12 & 15;
                return std::array{core.readSRegister(2 * to), core.readSRegister(2 * to + 1), core.getFpscr()};
            };
            ASSERT_EQ(outcome(guest), outcome(byRoutines)) << std::hex << word << ' ' << sources[0] << ' ' << sources[1] << ' ' << sources[2] << ' ' << sources[3];
        }
    }
}

// Multiplies a vector by one element of a D register, for each index that the element size allows:
// four for 16 bits and two for 32.
TEST_P(ExtensionVectors, CalculateWithScalars)
{
    // Bits of kind. The saturating bit marks long operations without an unsigned form. Opcodes 12
    // and 13 saturate as well but go without it, since for them the second variant is the Q form
    // and must be tried.
    constexpr U32 saturating = 1, floating = 2, isLong = 4;
    constexpr struct {
        U32 opcode, a64, kind;
    } cases[] = {
        {0, 0x2F000000, 0}, {2, 0x0F002000, isLong}, {3, 0x0F003000, isLong | saturating}, {4, 0x2F004000, 0},
        {6, 0x0F006000, isLong}, {7, 0x0F007000, isLong | saturating}, {8, 0x0F008000, 0}, {9, 0x0F009000, floating},
        {10, 0x0F00A000, isLong}, {11, 0x0F00B000, isLong | saturating}, {12, 0x0F00C000, 0}, {13, 0x0F00D000, 0},
        {14, 0x2F00D000, 0}, {15, 0x2F00F000, 0},
    };
    for (const auto &c : cases)
        for (U32 size = 1; size < 3; ++size)
            for (U32 second = 0; second < (c.kind & saturating ? 1 : 2); ++second)
                for (U32 index = 0; index < 8u >> size; ++index) {
                    const Operand d = numbered(second || c.kind & isLong ? 'q' : 'd', 3), n = numbered(second && !(c.kind & isLong) ? 'q' : 'd', 6), m{'d', 5};
                    // For 16-bit elements A32 leaves three bits for the register, so m must be
                    // below d8; the index goes to bits 3 and 5. Element 3 of d5 becomes 5 | 8 | 32
                    // = 0x2D. For 32-bit elements the index is in bit 5, so element 1 of d5 is
                    // 0x25.
                    const U32 scalar = size == 1 ? 5 | (index & 1) << 3 | index >> 1 << 5 : 5 | index << 5;
                    // In A64, half precision by element has size 0, unlike 16-bit integers, which
                    // have size 1.
                    const U32 ofHalf = c.kind & floating && size == 1 ? 0 : size << 22;
                    // A64 spreads the index over bits 11, 21 and 20 from high to low for 16-bit
                    // elements, and over bits 11 and 21 for 32-bit ones. Element 3 of 16 bits sets
                    // bits 21 and 20; bit 11 stays clear, as a D register ends there.
                    const U32 place = size == 1 ? index >> 2 << 11 | (index >> 1 & 1) << 21 | (index & 1) << 20 : index >> 1 << 11 | (index & 1) << 21;
                    compare(describe("by scalar", {c.opcode, size, second, index}),
                            {0xF2800040 | second << 24 | size << 20 | c.opcode << 8 | d.encode(12, 22) | n.encode(16, 7) | scalar},
                            {v(c.a64 | (c.kind & isLong ? second << 29 : second << 30) | ofHalf | place, 0, 1, 2)}, d, n, m, 40, VectorModes);
                }
}

// The encoded number holds both the element size and the shift. Its highest set bit gives the
// size: 8 to 15 mean bytes, 64 and above mean 64 bits. With 40 the elements have 32 bits, and the
// shift is 64 - 40 = 24 to the right or 40 - 32 = 8 to the left.
TEST_P(ExtensionVectors, ShiftByConstants)
{
    for (U32 opcode = 0; opcode < 11; ++opcode)
        for (U32 u = 0; u < 2; ++u)
            for (U32 encoded = 8; encoded < 128; encoded += 1 + random() % 3)
                for (U32 second = 0; second < 2; ++second) {
                    // For the narrowing opcodes the second variant rounds instead of using Q
                    // registers, and the lengthening one has no second variant.
                    const bool isNarrow = opcode == 8 || opcode == 9, isLong = opcode == 10, is64Bit = encoded >= 64;
                    if (((opcode == 4 || opcode == 6) && !u) || ((isNarrow || isLong) && is64Bit) || (isLong && second))
                        continue;
                    // As with three registers, a single 64-bit element needs the scalar form in
                    // A64.
                    const U32 sameWidth = (is64Bit && !second ? 0x5F000400 : 0x0F000400 | second << 30) | opcode << 12;
                    // A64 has one more opcode bit below the others, which tells whether a
                    // narrowing shift rounds: opcode 8 becomes 16, or 17 with rounding.
                    const U32 a64 = isNarrow || isLong ? 0x0F000400 | (2 * opcode + second) << 11 : sameWidth;
                    const char kind = second ? 'q' : 'd';
                    // A32 puts the top bit of the encoded number in bit 7 and the other six from
                    // bit 16 on, while A64 keeps the seven together. So 70 becomes 1 and 6 in A32.
                    compareVectors(describe("shift", {opcode, u, encoded, second}),
                                   0xF2800010 | u << 24 | encoded >> 6 << 7 | (encoded & 63) << 16 | opcode << 8 | second << 6,
                                   {v(a64 | u << 29 | encoded << 16, 0, 2)},
                                   {isNarrow ? 'd' : isLong ? 'q' : kind, 0, isNarrow ? 'q' : isLong ? 'd' : kind}, 6);
                }
}

TEST_P(ExtensionVectors, TakeConstants)
{
    for (U32 cmode = 0; cmode < 16; ++cmode)
        for (U32 op = 0; op < 2; ++op)
            for (const U32 imm8 : {0x00u, 0x5Au, 0xA5u, 0xFFu}) {
                // A32 has no such instruction.
                if (cmode == 15 && op)
                    continue;
                // The lowest bit of the constant picks the width, so 0x00 and 0x5A go to a D
                // register, 0xA5 and 0xFF to a Q register.
                const U32 quad = imm8 & 1;
                const Operand d = numbered(quad ? 'q' : 'd', 5);
                // The constant is split as 1, 3 and 4 bits in A32, but as 3 and 5 bits in A64:
                // 0xA5 becomes 1, 2, 5 and 5, 5. The destination is passed as the source too,
                // because some values of cmode combine the constant with the old contents.
                compare(describe("constant", {cmode, op, imm8}),
                        {0xF2800010 | imm8 >> 7 << 24 | (imm8 >> 4 & 7) << 16 | d.encode(12, 22) | cmode << 8 | quad << 6 | op << 5 | (imm8 & 15)},
                        {0x0F000400 | quad << 30 | op << 29 | imm8 >> 5 << 16 | cmode << 12 | (imm8 & 31) << 5}, d, d, d, 4);
            }
}

TEST_P(ExtensionVectors, CalculateWithOneRegister)
{
    // Bit n allows size n. The values of numbers, words and halves also choose how the A64 word is
    // made below, so an integer instruction must not be given one of them.
    constexpr U32 halves = 2, words = 4, numbers = 6, upTo32 = 7, upTo16 = 3, bytes = 1;
    constexpr struct {
        const char *name;
        U32 word, a64, sizes;
        // When these are set, the widths are fixed and the loop over quad runs once.
        char d = 0, m = 0; // else both have Q
    } cases[] = {
        {"vrev64", 0xF3B00000, 0x0E200800, upTo32}, {"vrev32", 0xF3B00080, 0x2E200800, upTo16}, {"vrev16", 0xF3B00100, 0x0E201800, bytes},
        {"vpaddl.s", 0xF3B00200, 0x0E202800, upTo32}, {"vpaddl.u", 0xF3B00280, 0x2E202800, upTo32},
        {"vcls", 0xF3B00400, 0x0E204800, upTo32}, {"vclz", 0xF3B00480, 0x2E204800, upTo32}, {"vcnt", 0xF3B00500, 0x0E205800, bytes},
        {"vmvn", 0xF3B00580, 0x2E205800, bytes},
        {"vpadal.s", 0xF3B00600, 0x0E206800, upTo32}, {"vpadal.u", 0xF3B00680, 0x2E206800, upTo32},
        {"vqabs", 0xF3B00700, 0x0E207800, upTo32}, {"vqneg", 0xF3B00780, 0x2E207800, upTo32},
        {"vcgt #0", 0xF3B10000, 0x0E208800, upTo32}, {"vcge #0", 0xF3B10080, 0x2E208800, upTo32}, {"vceq #0", 0xF3B10100, 0x0E209800, upTo32},
        {"vcle #0", 0xF3B10180, 0x2E209800, upTo32}, {"vclt #0", 0xF3B10200, 0x0E20A800, upTo32},
        {"vabs", 0xF3B10300, 0x0E20B800, upTo32}, {"vneg", 0xF3B10380, 0x2E20B800, upTo32},
        {"vcgt.f #0", 0xF3B10400, 0x0EA0C800, numbers}, {"vcge.f #0", 0xF3B10480, 0x2EA0C800, numbers}, {"vceq.f #0", 0xF3B10500, 0x0EA0D800, numbers},
        {"vcle.f #0", 0xF3B10580, 0x2EA0D800, numbers}, {"vclt.f #0", 0xF3B10600, 0x0EA0E800, numbers},
        {"vabs.f", 0xF3B10700, 0x0EA0F800, numbers}, {"vneg.f", 0xF3B10780, 0x2EA0F800, numbers},
        {"vmovn", 0xF3B20200, 0x0E212800, upTo32, 'd', 'q'}, {"vqmovun", 0xF3B20240, 0x2E212800, upTo32, 'd', 'q'},
        {"vqmovn.s", 0xF3B20280, 0x0E214800, upTo32, 'd', 'q'}, {"vqmovn.u", 0xF3B202C0, 0x2E214800, upTo32, 'd', 'q'},
        {"vshll", 0xF3B20300, 0x2E213800, upTo32, 'q', 'd'},
        {"vcvt.f16.f32", 0xF3B20600, 0x0E216800, halves, 'd', 'q'}, {"vcvt.f32.f16", 0xF3B20700, 0x0E217800, halves, 'q', 'd'},
        {"vcvt.bf16.f32", 0xF3B20640, 0x0EA16800, halves, 'd', 'q'},
        {"vrintn", 0xF3B20400, 0x0E218800, numbers}, {"vrintx", 0xF3B20480, 0x2E219800, numbers}, {"vrinta", 0xF3B20500, 0x2E218800, numbers},
        {"vrintz", 0xF3B20580, 0x0EA19800, numbers}, {"vrintm", 0xF3B20680, 0x0E219800, numbers}, {"vrintp", 0xF3B20780, 0x0EA18800, numbers},
        {"vcvta.s", 0xF3B30000, 0x0E21C800, numbers}, {"vcvtn.u", 0xF3B30180, 0x2E21A800, numbers}, {"vcvtp.s", 0xF3B30200, 0x0EA1A800, numbers},
        {"vcvtm.u", 0xF3B30380, 0x2E21B800, numbers},
        {"vrecpe.u32", 0xF3B30400, 0x0EA1C800, words}, {"vrsqrte.u32", 0xF3B30480, 0x2EA1C800, words},
        {"vrecpe.f", 0xF3B30500, 0x0EA1D800, numbers}, {"vrsqrte.f", 0xF3B30580, 0x2EA1D800, numbers},
        {"vcvt.f.s", 0xF3B30600, 0x0E21D800, numbers}, {"vcvt.f.u", 0xF3B30680, 0x2E21D800, numbers},
        {"vcvt.s.f", 0xF3B30700, 0x0EA1B800, numbers}, {"vcvt.u.f", 0xF3B30780, 0x2EA1B800, numbers},
    };
    for (const auto &c : cases)
        for (U32 size = 0; size < 3; ++size)
            for (U32 quad = 0; quad < (c.d ? 1 : 2); ++quad) {
                if (!(c.sizes >> size & 1))
                    continue;
                const bool isNumber = c.sizes == numbers || c.sizes == words, changesFormat = c.sizes == halves;
                // Integer instructions take the size at bit 22. The A64 words for numbers are
                // those of single precision, and half precision adds 0x00580000: fabs changes from
                // 0x0EA0F800 to 0x0EF8F800. Words that change the format are complete as they
                // stand.
                const U32 a64 = changesFormat ? c.a64 : !isNumber ? c.a64 | size << 22 : size == 2 ? c.a64 : c.a64 | 0x00580000;
                const char kind = quad ? 'q' : 'd';
                compareVectors(describe(c.name, {size, quad}), c.word | size << 18 | quad << 6, {v(a64 | quad << 30, 0, 2)},
                               {c.d ? c.d : kind, 0, c.m ? c.m : kind}, 60);
            }
    for (U32 fractionBits = 1; fractionBits <= 32; fractionBits += 5) {
        // Both sets store 64 minus the fraction bits for 32-bit elements, so 1 to 31 bits give 63
        // to 33.
        const U32 encoded = 64 - fractionBits;
        compareVectors(describe("vcvt.f32.s32 #", {fractionBits}), 0xF2800E10 | encoded << 16, {v(0x0F00E400 | encoded << 16, 0, 2)}, {'d', 0, 'd'}, 40);
        compareVectors(describe("vcvt.u32.f32 #", {fractionBits}), 0xF3800F50 | encoded << 16, {v(0x6F00FC00 | encoded << 16, 0, 2)}, {'q', 0, 'q'}, 40);
    }
    // For 16-bit elements the sets differ: 16 fraction bits are 64 - 16 = 48 in A32 but 32 - 16 =
    // 16 in A64.
    compareVectors("vcvt.f16.u16 #16", 0xF3B00C10, {v(0x2F10E400, 0, 2)}, {'d', 0, 'd'}, 40);
}

TEST_P(ExtensionVectors, RearrangeElements)
{
    // Since vtrn, vuzp, vzip and vswp change both of their registers, the A64 side needs several
    // steps. The first result waits in register 3 while the second, which still needs both old
    // values, is written to register 2; register 0 is replaced last.
    constexpr U32 keep = v(0x4EA01C00, 0, 3, 3); // mov v0, v3
    const struct {
        const char *name;
        U32 word, first, second;
    } permutations[] = {{"vtrn", 0xF3B20080, 0x0E002800, 0x0E006800}, {"vuzp", 0xF3B20100, 0x0E001800, 0x0E005800}, {"vzip", 0xF3B20180, 0x0E003800, 0x0E007800}};
    for (const auto &c : permutations)
        for (U32 size = 0; size < 3; ++size)
            for (U32 quad = 0; quad < 2; ++quad) {
                // With two elements in each register, vuzp and vzip would do the same as vtrn, and
                // A32 has no encoding for them.
                if (size == 2 && !quad && c.word != 0xF3B20080)
                    continue;
                const U32 form = quad << 30 | size << 22;
                const Operand d = numbered(quad ? 'q' : 'd', 3), m = numbered(quad ? 'q' : 'd', 6);
                compare(describe(c.name, {size, quad}), {c.word | size << 18 | quad << 6 | d.encode(12, 22) | m.encode(0, 5)},
                        {v(c.first | form, 3, 0, 2), v(c.second | form, 2, 0, 2), keep}, d, m, m, 10);
            }
    compare("vswp d3, d6", {0xF3B23006}, {v(0x4EA01C00, 3, 2, 2), v(0x4EA01C00, 2, 0, 0), keep}, {'d', 3}, {'d', 6}, {'d', 6}, 10);
    for (U32 byte = 0; byte < 16; byte += 3) {
        compareVectors(describe("vext q", {byte}), 0xF2B00040 | byte << 8, {v(0x6E000000 | byte << 11, 0, 1, 2)}, {'q', 'q', 'q'}, 4);
        // The lower three bits turn 0, 3, 6, 9, 12, 15 into 0, 3, 6, 1, 4, 7, all within a D
        // register.
        compareVectors(describe("vext d", {byte & 7}), 0xF2B00000 | (byte & 7) << 8, {v(0x2E000000 | (byte & 7) << 11, 0, 1, 2)}, {'d', 'd', 'd'}, 4);
    }
    // The lowest set bit of place gives the element size and the bits above it the index: 6, or
    // binary 0110, is 16-bit element 1. The value 8 would mean a 64-bit element, which vdup lacks.
    for (U32 place = 1; place < 16; ++place)
        if (place & 7) {
            compareVectors(describe("vdup q", {place}), 0xF3B00C40 | place << 16, {v(0x4E000400 | place << 16, 0, 2)}, {'q', 0, 'd'}, 4);
            compareVectors(describe("vdup d", {place}), 0xF3B00C00 | place << 16, {v(0x0E000400 | place << 16, 0, 2)}, {'d', 0, 'd'}, 4);
        }
}

TEST_P(ExtensionVectors, LookUpTables)
{
    auto &state = guest.machine.core.state;
    // Byte k of the table, counted from d8 on, becomes 0x40 + k, so a result shows which index it
    // came from.
    for (unsigned i = 0; i < 4; ++i)
        state.writeDRegister(8 + i, 0x0706050403020100 + 0x0808080808080808 * i + 0x4040404040404040);
    // From the lowest byte up, the indexes are 0, 7, 8, 0x10, 0xF, 0x18, 0x1F and 0xFF: the first
    // and last byte of registers, and one that no table reaches. For an index past the table, vtbl
    // gives zero and vtbx keeps the old byte, here 0xEE. With two registers, index 8 finds 0x48
    // but 0x10 is already outside.
    constexpr U64 indexes = 0xFF1F180F100807'00;
    constexpr U64 expected[][2] = {
        {0x0000000000004740, 0xEEEEEEEEEEEE4740}, {0x0000004F00484740, 0xEEEEEE4FEE484740},
        {0x0000004F50484740, 0xEEEEEE4F50484740}, {0x005F584F50484740, 0xEE5F584F50484740},
    };
    for (U32 registers = 1; registers <= 4; ++registers)
        for (U32 keeps = 0; keeps < 2; ++keeps) {
            // Set again for each case, as the destination is also an input of vtbx.
            state.writeDRegister(0, 0xEEEEEEEEEEEEEEEE);
            state.writeDRegister(1, indexes);
            guest.translate({inSet(set, 0xF3B80801 | (registers - 1) << 8 | keeps << 6)}); // vtbl.8 d0, {d8...}, d1; vtbx.8
            guest.machine.run();
            EXPECT_EQ(state.readDRegister(0), expected[registers - 1][keeps]) << registers << ' ' << keeps;
        }
}

TEST_P(ExtensionVectors, CalculateAsLaterVersions)
{
    const struct {
        const char *name;
        U32 word;
        Words a64;
        Registers kinds;
    } cases[] = {
        {"vcadd.f32 #90", 0xFC900800, {v(0x2E80E400, 0, 1, 2)}, {'d', 'd', 'd'}},
        {"vcadd.f16 #270", 0xFD800840, {v(0x6E40F400, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vcmla.f32 #90", 0xFCB00840, {v(0x6E80CC00, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vcmla.f16 #270", 0xFDA00800, {v(0x2E40DC00, 0, 1, 2)}, {'d', 'd', 'd'}},
        {"vsdot.s8", 0xFC200D00, {v(0x0E809400, 0, 1, 2)}, {'d', 'd', 'd'}},
        {"vudot.u8", 0xFC200D50, {v(0x6E809400, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vusdot.s8", 0xFCA00D40, {v(0x4E809C00, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vdot.bf16", 0xFC000D00, {v(0x2E40FC00, 0, 1, 2)}, {'d', 'd', 'd'}},
        {"vsmmla.s8", 0xFC200C40, {v(0x4E80A400, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vummla.u8", 0xFC200C50, {v(0x6E80A400, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vusmmla.s8", 0xFCA00C40, {v(0x4E80AC00, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vmmla.bf16", 0xFC000C40, {v(0x6E40EC00, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vfmab.bf16", 0xFC300810, {v(0x2EC0FC00, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vfmat.bf16", 0xFC300850, {v(0x6EC0FC00, 0, 1, 2)}, {'q', 'q', 'q'}},
        {"vfmal.f16 d", 0xFC200810, {v(0x0E20EC00, 0, 1, 2)}, {'d', 's', 's'}},
        {"vfmsl.f16 q", 0xFCA00850, {v(0x4EA0EC00, 0, 1, 2)}, {'q', 'd', 'd'}},
    };
    for (const auto &c : cases)
        compareVectors(c.name, c.word, c.a64, c.kinds, 100);

    // These words already contain register numbers and an index, so they go to compare directly
    // instead of through compareVectors. The operands must name the same registers as the words;
    // q1 is {'q', 2}, counted in D registers.
    const struct {
        const char *name;
        U32 word, a64;
        Operand d, n, m;
    } byScalar[] = {
        {"vcmla.f16 d0, d1, d2[1], #90", 0xFE110822, v(0x2F603000, 0, 1, 2), {'d', 0}, {'d', 1}, {'d', 2}},
        {"vcmla.f32 q0, q1, d2[0], #180", 0xFEA20842, v(0x6F805000, 0, 1, 2), {'q', 0}, {'q', 2}, {'d', 2}},
        {"vudot.u8 q0, q1, d4[1]", 0xFE220D74, v(0x6FA0E000, 0, 1, 2), {'q', 0}, {'q', 2}, {'d', 4}},
        {"vusdot.s8 d0, d1, d2[1]", 0xFE810D22, v(0x0FA0F000, 0, 1, 2), {'d', 0}, {'d', 1}, {'d', 2}},
        {"vsudot.u8 d0, d1, d2[0]", 0xFE810D12, v(0x0F00F000, 0, 1, 2), {'d', 0}, {'d', 1}, {'d', 2}},
        {"vdot.bf16 d0, d1, d2[1]", 0xFE010D22, v(0x0F60F000, 0, 1, 2), {'d', 0}, {'d', 1}, {'d', 2}},
        {"vfmab.bf16 q0, q1, d5[3]", 0xFE32083D, v(0x0FF0F000, 0, 1, 2), {'q', 0}, {'q', 2}, {'d', 5}},
        {"vfmal.f16 d0, s2, s5[1]", 0xFE01083A, v(0x0F900000, 0, 1, 2), {'d', 0}, {'s', 2}, {'s', 5}},
        {"vfmsl.f16 q0, d2, d5[2]", 0xFE120875, v(0x4FA04000, 0, 1, 2), {'q', 0}, {'d', 2}, {'d', 5}},
    };
    for (const auto &c : byScalar)
        compare(c.name, {c.word}, {c.a64}, c.d, c.n, c.m, 100, VectorModes);
}

// --- Cryptography: a plug-in whose results depend on all that it is given

void QUORIN_HOST_CALL mix(void *d, const void *n, const void *m, U32 instruction)
{
    // Works on each byte modulo 256: with d = 1, n = 2, m = 3 and instruction 4 the result is 3 +
    // 10 + 21 + 4 = 38. The different factors reveal swapped sources, and the old d takes part, so
    // it must be passed in.
    for (unsigned i = 0; i < 16; ++i) {
        std::uint8_t &result = static_cast<std::uint8_t *>(d)[i];
        result = static_cast<std::uint8_t>(3 * result + 5 * static_cast<const std::uint8_t *>(n)[i] + 7 * static_cast<const std::uint8_t *>(m)[i] + instruction);
    }
}
void QUORIN_HOST_CALL mixOne(void *d, const void *n, U32 instruction) { mix(d, n, n, instruction); }
// The extra 100 makes a call of the wrong one of the two routines with one source visible.
void QUORIN_HOST_CALL mixOther(void *d, const void *n, U32 instruction) { mix(d, n, n, 100 + instruction); }
// Puts n in the lower half and m in the upper one instead of multiplying, which shows whether both
// sources arrive, and in the right order.
void QUORIN_HOST_CALL multiply(void *d, const void *n, const void *m)
{
    std::memcpy(d, n, 8);
    std::memcpy(static_cast<std::uint8_t *>(d) + 8, m, 8);
}

TEST_P(ExtensionVectors, ComputeCryptography)
{
    // Both sides need the same routines: the results are not those of real cryptography, so they
    // agree only if guest and reference call the same routine with the same arguments.
    for (CoreFeatures *features : {&guest.machine.core.features, &reference.machine.core.features}) {
        features->hasAes = features->hasPmull = features->hasSha1 = features->hasSha256 = true;
        features->cryptoRoutines = {.oneSource = mixOne, .twoSourceImmediate = mix, .oneSourceAlt = mixOther, .twoSource = multiply};
    }
    constexpr struct {
        const char *name;
        U32 word, a64;
    } oneSource[] = {{"aese", 0xF3B00300, 0x4E284800}, {"aesd", 0xF3B00340, 0x4E285800}, {"aesmc", 0xF3B00380, 0x4E286800}, {"aesimc", 0xF3B003C0, 0x4E287800},
        {"sha1h", 0xF3B902C0, 0x5E280800}, {"sha1su1", 0xF3BA0380, 0x5E281800}, {"sha256su0", 0xF3BA03C0, 0x5E282800}},
      twoSources[] = {{"sha1c", 0xF2000C40, 0x5E000000}, {"sha1p", 0xF2100C40, 0x5E001000}, {"sha1m", 0xF2200C40, 0x5E002000}, {"sha1su0", 0xF2300C40, 0x5E003000},
        {"sha256h", 0xF3000C40, 0x5E004000}, {"sha256h2", 0xF3100C40, 0x5E005000}, {"sha256su1", 0xF3200C40, 0x5E006000}};
    for (const auto &c : oneSource)
        compareVectors(c.name, c.word, {v(c.a64, 0, 2)}, {'q', 0, 'q'}, 4);
    for (const auto &c : twoSources)
        compareVectors(c.name, c.word, {v(c.a64, 0, 1, 2)}, {'q', 'q', 'q'}, 4);
    // The A64 word has size 3 where A32 has size 2, so the loop over two sizes could not derive
    // it.
    compareVectors("vmull.p64", 0xF2A00E00, {v(0x0EE0E000, 0, 1, 2)}, {'q', 'd', 'd'}, 4);
}

// --- Structures in memory

struct StructureCase {
    const char *instruction;
    U32 word;
    U32 registers;  // that it accesses: one bit for each, from d8 on
    unsigned bytes; // of memory
    // For vld2.8 the list starts with 0, 8, 1, 9: the second byte of memory belongs to byte 0 of
    // d9.
    std::initializer_list<std::uint8_t> places; // where each byte of memory is in the registers: 8 * register + byte
};

// Runs each case as a load and as the matching store, and predicts the contents of registers and
// memory from the list of places. Both are compared in full afterwards, so a load that changes
// memory, a store that changes registers, or an access to other bytes fails.
TEST_P(ExtensionVectors, LoadAndStoreStructures)
{
    constexpr U64 base = GuestMemory::base;
    const StructureCase cases[] = {
        {"vld1.8 {d8}, [r1]", 0xF421870F, 1, 8, {0, 1, 2, 3, 4, 5, 6, 7}},
        {"vld1.64 {d8, d9}, [r1]", 0xF4218ACF, 3, 16, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}},
        {"vld2.8 {d8, d9}, [r1]", 0xF421880F, 3, 16, {0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15}},
        {"vld2.32 {d8, d10}, [r1]", 0xF421898F, 5, 16, {0, 1, 2, 3, 16, 17, 18, 19, 4, 5, 6, 7, 20, 21, 22, 23}},
        {"vld2.32 {d8-d11}, [r1]", 0xF421838F, 15, 32, {0, 1, 2, 3, 16, 17, 18, 19, 4, 5, 6, 7, 20, 21, 22, 23,
                                                       8, 9, 10, 11, 24, 25, 26, 27, 12, 13, 14, 15, 28, 29, 30, 31}},
        {"vld3.16 {d8-d10}, [r1]", 0xF421844F, 7, 24, {0, 1, 8, 9, 16, 17, 2, 3, 10, 11, 18, 19, 4, 5, 12, 13, 20, 21, 6, 7, 14, 15, 22, 23}},
        {"vld4.32 {d8, d10, d12, d14}, [r1]", 0xF421818F, 0x55, 32, {0, 1, 2, 3, 16, 17, 18, 19, 32, 33, 34, 35, 48, 49, 50, 51,
                                                                    4, 5, 6, 7, 20, 21, 22, 23, 36, 37, 38, 39, 52, 53, 54, 55}},
        {"vld1.16 {d8[2]}, [r1]", 0xF4A1848F, 1, 2, {4, 5}},
        {"vld2.8 {d8[5], d9[5]}, [r1]", 0xF4A181AF, 3, 2, {5, 13}},
        {"vld3.32 {d8[1], d10[1], d12[1]}, [r1]", 0xF4A18ACF, 0x15, 12, {4, 5, 6, 7, 20, 21, 22, 23, 36, 37, 38, 39}},
        {"vld4.16 {d8[3]...d11[3]}, [r1]", 0xF4A187CF, 15, 8, {6, 7, 14, 15, 22, 23, 30, 31}},
    };
    auto &state = guest.machine.core.state;
    GuestMemory &memory = guest.machine.memory;
    for (const auto &c : cases)
        for (const bool isLoad : {true, false}) {
            for (std::uint8_t &byte : memory.bytes)
                byte = static_cast<std::uint8_t>(random());
            // Holds d8 to d15, which includes the highest register of the cases, d14. For a load
            // it turns into the expected contents below, after its random start has been copied to
            // the guest.
            std::uint8_t registers[8 * 8];
            for (unsigned i = 0; i < sizeof registers; ++i)
                registers[i] = static_cast<std::uint8_t>(random());
            std::memcpy(state.packedDRegister(8), registers, sizeof registers);
            std::uint8_t expected[sizeof memory.bytes];
            std::memcpy(expected, memory.bytes, sizeof expected);
            // Starting at 16 leaves bytes in front of the structure, where a stray write would be
            // noticed.
            unsigned offset = 16;
            for (const std::uint8_t place : c.places) {
                if (isLoad)
                    registers[place] = memory.bytes[offset];
                else
                    expected[offset] = registers[place];
                ++offset;
            }
            state.r[1] = base + 16;
            state.r[2] = 5;
            // The base is left alone, moved by what was transferred, or by another register.
            for (const U32 rm : {15u, 13u, 2u}) {
                // Two of the forms move the base, so it is set again. The three runs then transfer
                // the same bytes, and their common result can be checked once after the loop.
                state.r[1] = base + 16;
                // The lowest four bits select how the base changes, and clearing bit 21 turns the
                // load into a store.
                guest.translate({inSet(set, (c.word & ~15u & (isLoad ? ~0u : ~0x200000u)) | rm)});
                guest.machine.run();
                EXPECT_EQ(state.r[1], base + 16 + (rm == 13 ? c.bytes : rm == 2 ? 5 : 0)) << c.instruction;
            }
            EXPECT_EQ(std::memcmp(state.packedDRegister(8), registers, sizeof registers), 0) << c.instruction << (isLoad ? "" : " stores");
            EXPECT_EQ(std::memcmp(memory.bytes, expected, sizeof expected), 0) << c.instruction << (isLoad ? "" : " stores");
        }
}

// Each element is read once and repeated through its whole register. With bytes 0x10, 0x11 and so
// on in memory, the first halfword is 0x1110, vld2 gives 0x10 to d10 and 0x11 to d12, and the
// fourth word, 0x1F1E1D1C, fills d19.
TEST_P(ExtensionVectors, LoadElementsToAllPlaces)
{
    auto &state = guest.machine.core.state;
    for (unsigned i = 0; i < 16; ++i)
        guest.machine.memory.bytes[i] = static_cast<std::uint8_t>(0x10 + i);
    state.r[1] = GuestMemory::base;
    // vld1.16 {d8[], d9[]}, [r1:16]; vld2.8 {d10[], d12[]}, [r1]; vld4.32 {d16[]-d19[]}, [r1:128]
    guest.translate({inSet(set, 0xF4A18C7F), inSet(set, 0xF4A1AD2F), inSet(set, 0xF4E10FDF)});
    guest.machine.run();
    EXPECT_EQ(state.readDRegister(8), 0x1110111011101110u);
    EXPECT_EQ(state.readDRegister(9), 0x1110111011101110u);
    EXPECT_EQ(state.readDRegister(10), 0x1010101010101010u);
    EXPECT_EQ(state.readDRegister(12), 0x1111111111111111u);
    EXPECT_EQ(state.readDRegister(19), 0x1F1E1D1C1F1E1D1Cu);
    // Where alignment is asked for, it is checked.
    state.r[1] = GuestMemory::base + 4;
    guest.translate({inSet(set, 0xF421871F)}); // vld1.8 {d8}, [r1:64]
    // Cleared first, so that a value after the run must come from this load, whose address is no
    // multiple of 8.
    state.abortSyndrome = 0;
    guest.machine.run();
    EXPECT_NE(state.abortSyndrome, 0u);
    // The refused load must leave the value from before.
    EXPECT_EQ(state.readDRegister(8), 0x1110111011101110u);
}

}
