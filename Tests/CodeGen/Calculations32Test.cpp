/*
 * Checks translated 32-bit ARM instructions by running each one in a guest and comparing registers
 * and flags with a plain C++ definition of what it does. Most tests build a table of encodings and
 * lambdas and hand it to check, which fills in random registers, confirms the mnemonic through the
 * disassembler, computes the expected state and then executes. Data processing is tested
 * differently: random sequences of steps are modelled one after another and then run as one block,
 * so that flags pass between instructions. A last test covers writes to the PC. Expected values
 * are taken from the guest's state before execution, because running the code overwrites that
 * state.
 */
#include "CodeGen/WordTranslator.h"
#include "Codec/BuiltinDisassembler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>

// Instructions of A32 and T32 with random registers, compared with their definitions.

namespace {

using U32 = std::uint32_t;
using I32 = std::int32_t;
using U64 = std::uint64_t;
using I64 = std::int64_t;

// What an instruction reads and writes.
struct Values {
    // d is also an input: accumulating long multiplications and BFI read its old value before they
    // replace it.
    U32 d = 0, n = 0, m = 0, a = 0; // "a" is an accumulator, or the lower half of a long result
    U32 ge = 0;
    bool negative = false, zero = false, carry = false, overflow = false, q = false;

    // The zero test looks at the whole value, not only at the lowest bits, so a caller must pass a
    // result already cut to that width. MULS does this by assigning to the 32-bit v.d first.
    void setNZ(U64 value, unsigned bits)
    {
        negative = value >> (bits - 1) & 1;
        zero = value == 0;
    }
    bool operator==(const Values &) const = default;
};

// --- Ways to write the definitions

I32 half(U32 value, bool top)
{
    // The shift is 0 or 16, and the cast then drops the upper bits and extends the sign:
    // half(0x80007FFF, true) is -32768, and with false it is 32767.
    return static_cast<std::int16_t>(value >> 16 * top);
}

// The nearest number in the range.
I64 limited(I64 value, I64 lowest, I64 highest, bool &q)
{
    // Q is sticky: it is only ever set here, so a Q that was set before the instruction stays set
    // in the expected flags.
    q |= value < lowest || value > highest;
    return std::clamp(value, lowest, highest);
}

// Wraps to 32 bits where limited would clamp, but records the overflow in q as well: 0x7FFFFFFF +
// 1 gives 0x80000000 with q set.
U32 fits32(I64 value, bool &q)
{
    q |= value != static_cast<I32>(value);
    return static_cast<U32>(value);
}

// Takes the lower half first, so the old accumulator of a long instruction is wide(v.a, v.d).
I64 wide(U32 low, U32 high)
{
    return static_cast<I64>(U64{high} << 32 | low);
}

// Overwrites a and d, which may be the accumulator. The sum has to be complete before the call, as
// it is when it is written as the argument; afterwards wide(v.a, v.d) gives the new result, which
// SMLALS uses for its flags.
void setLong(Values &v, U64 value)
{
    v.a = static_cast<U32>(value);
    v.d = static_cast<U32>(value >> 32);
}

// --- Where instructions have their registers. T32 has them in the same places throughout.

enum Layout {
    // The layout decides which register numbers encode puts into the word, and where. A register
    // that the layout leaves out is still drawn by check, but has no influence on the word.
    ThreeRegisters,
    TwoRegistersM,
    TwoRegistersN,
    Product,
    ProductWithSum, // or with a 64-bit result, whose lower half is in the addend's register
};

struct Instruction {
    std::string name;
    Layout layout;
    // The register fields must be zero here, because encode only ORs the numbers in. Fields that
    // an instruction fixes, such as the F in 0xFB00F000, belong to the constant.
    U32 a32, t32; // 0: not there
    // Gets the old registers and flags, and changes in place whatever the instruction changes.
    // Everything it leaves alone is expected to stay as it was.
    std::function<void(Values &)> calculate;
};

struct Registers {
    U32 d, n, m, a;
};

// Returns a T32 instruction with its first halfword in the upper 16 bits, which is also how
// disassemble takes it apart.
U32 encode(const Instruction &instruction, const Registers &r, bool isT32)
{
    const bool hasN = instruction.layout != TwoRegistersM, hasM = instruction.layout != TwoRegistersN;
    const bool hasSum = instruction.layout == ProductWithSum;
    // T32 instructions with m as their only source hold its number twice, at bits 16 and 0, so
    // TwoRegistersM fills both places.
    if (isT32)
        return instruction.t32 | r.d << 8 | (hasN ? r.n << 16 : r.m << 16) | (hasM ? r.m : 0) | (hasSum ? r.a << 12 : 0);
    switch (instruction.layout) {
    case ThreeRegisters: return instruction.a32 | r.d << 12 | r.n << 16 | r.m;
    case TwoRegistersM: return instruction.a32 | r.d << 12 | r.m;
    case TwoRegistersN: return instruction.a32 | r.d << 12 | r.n;
    // A32 multiplications put d at bit 16 and n in the lowest bits, unlike the other layouts. For
    // a long result, d is the upper half and a, at bit 12, the lower.
    default: return instruction.a32 | r.d << 16 | r.m << 8 | r.n | (hasSum ? r.a << 12 : 0);
    }
}

std::string disassemble(U32 word, bool isT32)
{
    static BuiltinDisassembler disassembler;
    char text[100] = "";
    if (isT32)
        disassembler.disassembleT32(static_cast<std::uint16_t>(word >> 16), static_cast<std::uint16_t>(word), text, sizeof text);
    else
        disassembler.disassembleA32(word, text, sizeof text);
    return text;
}

// --- One guest

class Guest {
public:
    // The translator receives withAllInstructions as a function and applies it to the features, so
    // optional instructions such as CRC32 can be tested too.
    explicit Guest(InstructionSet set) : isT32(set == InstructionSet::T32), translator(withAllInstructions, set) {}

    U32 random() { return static_cast<U32>(generator()); }
    // About a third of the values come from the list of edge cases, since evenly spread numbers
    // would seldom reach saturation, a zero result or a carry out of a byte or halfword.
    U32 randomValue()
    {
        constexpr U32 special[] = {0, 1, 0x7F, 0x80, 0xFF, 0x7FFF, 0x8000, 0xFFFF, 0x80008000, 0x7FFF7FFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x80808080, 0x01020304};
        return random() % 3 ? random() : special[random() % std::size(special)];
    }

    void randomize()
    {
        for (U32 &r : state().r)
            r = randomValue();
        state().setNZCV(random());
        // The mask covers Q (bit 27) and GE (bits 16 to 19). Other bits have to survive, among
        // them bit 5, which says whether the guest is in T32.
        state().cpsrWord = (state().cpsrWord & ~0x080F0000u) | (random() & 0x080F0000);
    }

    // Fills in only the flags and leaves d, n, m and a alone. The tests rely on this when they
    // read the final flags into a copy of the expected values, where a comparison then shows
    // differences in flags alone.
    void readStatus(Values &v)
    {
        const U32 nzcv = state().getNZCV();
        v.negative = nzcv >> 31;
        v.zero = nzcv >> 30 & 1;
        v.carry = nzcv >> 29 & 1;
        v.overflow = nzcv >> 28 & 1;
        v.q = state().cpsrWord >> 27 & 1;
        v.ge = state().cpsrWord >> 16 & 15;
    }

    // Executes the instructions, and returns how far after the first one the guest goes on.
    U64 execute(const std::vector<U32> &words)
    {
        translator.translate(words);
        translator.machine.run();
        return state().pc - WordTranslator::start;
    }

    CoreStateRuvel &state() { return translator.machine.core.state; }

    const bool isT32;

private:
    static void withAllInstructions(CoreFeatures &features)
    {
        WordTranslator::withAArch32(features);
        features.hasCrc32 = true;
    }

    // The seed is fixed, so each run draws the same cases and the round number in a failure
    // message leads back to the same one. Adding or removing a draw changes all the cases after
    // it.
    std::mt19937 generator{1};
    WordTranslator translator;
};

void check(Guest &guest, const Instruction &instruction)
{
    // A word of 0 marks an instruction that this set doesn't have in the table.
    if (!(guest.isT32 ? instruction.t32 : instruction.a32))
        return;
    for (unsigned round = 0; round < 100; ++round) {
        // The two halves of a long result differ.
        Registers r{guest.random() % 15, guest.random() % 15, guest.random() % 15, 0};
        // Adds 1 to 14 to d modulo 15, which can give any register from R0 to R14 except d itself:
        // for d = 14, a draw of 0 gives R0 and a draw of 13 gives R13. Other registers may
        // coincide, so overlapping operands are tested too.
        r.a = (r.d + 1 + guest.random() % 14) % 15;
        const U32 word = encode(instruction, r, guest.isT32);
        const std::string text = disassemble(word, guest.isT32);
        // Makes sure that the word in the table really is the named instruction, before a result
        // is blamed on the translator. The name ends at the first space or at a dot, which begins
        // a width suffix.
        ASSERT_EQ(text.substr(0, text.find_first_of(" .")), instruction.name) << std::hex << word;
        SCOPED_TRACE(text + " in round " + std::to_string(round));

        guest.randomize();
        Values expected;
        guest.readStatus(expected);
        std::array<U32, 15> registers;
        std::copy_n(guest.state().r, 15, registers.begin());
        expected.d = registers[r.d];
        expected.n = registers[r.n];
        expected.m = registers[r.m];
        expected.a = registers[r.a];
        // Kept for the failure messages, and to tell whether the calculation has written a.
        const Values before = expected;
        instruction.calculate(expected);
        // Only long results change a. The order of this write and the next doesn't matter, since
        // r.a and r.d differ.
        if (expected.a != before.a)
            registers[r.a] = expected.a;
        registers[r.d] = expected.d;

        // None of these instructions branches, so the guest must go on 4 bytes later, in T32 too,
        // where the tables hold only 32-bit encodings.
        ASSERT_EQ(guest.execute({word}), 4u);
        for (unsigned i = 0; i < 15; ++i)
            ASSERT_EQ(guest.state().r[i], registers[i]) << "R" << i << std::hex << " of " << before.n << ", " << before.m << ", " << before.a << ", GE " << before.ge;
        Values status = expected;
        guest.readStatus(status);
        ASSERT_EQ(status, expected) << std::hex << "flags of " << before.n << ", " << before.m << ", " << before.a;
    }
}

void check(const std::vector<Instruction> &instructions)
{
    // Both guests live through the whole table, so each instruction meets a translator that has
    // already handled those before it.
    Guest a32(InstructionSet::A32), t32(InstructionSet::T32);
    for (const Instruction &instruction : instructions) {
        check(a32, instruction);
        check(t32, instruction);
    }
}

TEST(Calculations32, Multiply)
{
    // Forms that set flags have no T32 word. UMAAL can't overflow: (2^32 - 1)^2 + 2 * (2^32 - 1)
    // is exactly 2^64 - 1. SDIV divides in 64 bits, so that -2^31 / -1 is defined in C++ and is
    // cut to 0x80000000; dividing by zero is expected to give 0.
    check({
        {"MUL", Product, 0xE0000090, 0xFB00F000, [](Values &v) { v.d = v.n * v.m; }},
        {"MULS", Product, 0xE0100090, 0, [](Values &v) { v.setNZ(v.d = v.n * v.m, 32); }},
        {"MLA", ProductWithSum, 0xE0200090, 0xFB000000, [](Values &v) { v.d = v.n * v.m + v.a; }},
        {"MLAS", ProductWithSum, 0xE0300090, 0, [](Values &v) { v.setNZ(v.d = v.n * v.m + v.a, 32); }},
        {"MLS", ProductWithSum, 0xE0600090, 0xFB000010, [](Values &v) { v.d = v.a - v.n * v.m; }},
        {"UMULL", ProductWithSum, 0xE0800090, 0xFBA00000, [](Values &v) { setLong(v, U64{v.n} * v.m); }},
        {"UMULLS", ProductWithSum, 0xE0900090, 0, [](Values &v) { setLong(v, U64{v.n} * v.m); v.setNZ(U64{v.n} * v.m, 64); }},
        {"UMLAL", ProductWithSum, 0xE0A00090, 0xFBE00000, [](Values &v) { setLong(v, U64{v.n} * v.m + U64(wide(v.a, v.d))); }},
        {"UMAAL", ProductWithSum, 0xE0400090, 0xFBE00060, [](Values &v) { setLong(v, U64{v.n} * v.m + v.a + v.d); }},
        {"SMULL", ProductWithSum, 0xE0C00090, 0xFB800000, [](Values &v) { setLong(v, U64(I64{I32(v.n)} * I32(v.m))); }},
        {"SMLAL", ProductWithSum, 0xE0E00090, 0xFBC00000, [](Values &v) { setLong(v, U64(I64{I32(v.n)} * I32(v.m)) + U64(wide(v.a, v.d))); }},
        {"SMLALS", ProductWithSum, 0xE0F00090, 0, [](Values &v) { setLong(v, U64(I64{I32(v.n)} * I32(v.m)) + U64(wide(v.a, v.d))); v.setNZ(U64(wide(v.a, v.d)), 64); }},
        {"SDIV", Product, 0xE710F010, 0xFB90F0F0, [](Values &v) { v.d = v.m == 0 ? 0 : U32(I64{I32(v.n)} / I32(v.m)); }},
        {"UDIV", Product, 0xE730F010, 0xFBB0F0F0, [](Values &v) { v.d = v.m == 0 ? 0 : v.n / v.m; }},
        {"USAD8", Product, 0xE780F010, 0xFB70F000, [](Values &v) {
             U32 sum = 0;
             // Adds up the distances of the four unsigned bytes. With n = 0x01FF and m = 0x0200,
             // the lowest pair gives 255 and the next one 1, so d is 256.
             for (unsigned i = 0; i < 32; i += 8)
                 sum += U32(std::abs(I32(v.n >> i & 0xFF) - I32(v.m >> i & 0xFF)));
             v.d = sum;
         }},
        {"USADA8", ProductWithSum, 0xE7800010, 0xFB700000, [](Values &v) {
             U32 sum = v.a;
             for (unsigned i = 0; i < 32; i += 8)
                 sum += U32(std::abs(I32(v.n >> i & 0xFF) - I32(v.m >> i & 0xFF)));
             v.d = sum;
         }},
    });
}

TEST(Calculations32, MultiplyHalfwords)
{
    std::vector<Instruction> instructions;
    constexpr char halves[] = "BT";
    for (const bool x : {false, true}) {
        for (const bool y : {false, true}) {
            const std::string suffix{halves[x], halves[y]};
            // x picks the half of n and y the half of m. The bits lie in opposite order in the two
            // sets: SMULTB sets bit 5 in both, but SMULBT sets bit 6 in A32 and bit 4 in T32.
            const U32 a32 = x << 5 | y << 6, t32 = x << 5 | y << 4;
            instructions.push_back({"SMUL" + suffix, Product, 0xE1600080 | a32, 0xFB10F000 | t32, [=](Values &v) { v.d = U32(half(v.n, x) * half(v.m, y)); }});
            instructions.push_back({"SMLA" + suffix, ProductWithSum, 0xE1000080 | a32, 0xFB100000 | t32, [=](Values &v) { v.d = fits32(I64{half(v.n, x)} * half(v.m, y) + I32(v.a), v.q); }});
            instructions.push_back({"SMLAL" + suffix, ProductWithSum, 0xE1400080 | a32, 0xFBC00080 | t32, [=](Values &v) { setLong(v, U64(I64{half(v.n, x)} * half(v.m, y)) + U64(wide(v.a, v.d))); }});
        }
        // The following two have only one half to choose, that of m, so they belong to the outer
        // loop. Their 48-bit product loses its lowest 16 bits before anything is added, and only
        // the addition can set Q.
        const bool y = x;
        const U32 a32 = y << 6, t32 = y << 4;
        instructions.push_back({std::string("SMULW") + halves[y], Product, 0xE12000A0 | a32, 0xFB30F000 | t32, [=](Values &v) { v.d = U32(I64{I32(v.n)} * half(v.m, y) >> 16); }});
        instructions.push_back({std::string("SMLAW") + halves[y], ProductWithSum, 0xE1200080 | a32, 0xFB300000 | t32, [=](Values &v) { v.d = fits32((I64{I32(v.n)} * half(v.m, y) >> 16) + I32(v.a), v.q); }});

        // From here on x stands for the variant: crossed halves for the dual multiplications,
        // rounding for SMMUL, SMMLA and SMMLS. Either one is the same bit in the encoding.
        const std::string exchanged = x ? "X" : "", rounded = x ? "R" : "";
        const U32 a32x = x << 5, t32x = x << 4;
        // With x set, the halves of m are swapped: low is then bottom times top, and high is top
        // times bottom.
        const auto low = [=](const Values &v) { return I64{half(v.n, false)} * half(v.m, x); };
        const auto high = [=](const Values &v) { return I64{half(v.n, true)} * half(v.m, !x); };
        const auto product = [=](const Values &v) { return I64{I32(v.n)} * I32(v.m); };
        // Half of the upper word's lowest bit, added before the lower word is dropped: a product
        // of 0x180000000 gives 2 with rounding and 1 without.
        const U64 rounding = x ? 0x80000000 : 0;
        // SMUAD can only overflow if all four halves are -32768, where the sum is 2^31. SMMLS
        // subtracts the full 64-bit product, so a borrow from the lower word counts: with a = 1
        // and a product of 1, the result is 0 and not 1. The unsigned arithmetic lets sums wrap at
        // 64 bits.
        instructions.insert(instructions.end(), {
            {"SMUAD" + exchanged, Product, 0xE700F010 | a32x, 0xFB20F000 | t32x, [=](Values &v) { v.d = fits32(low(v) + high(v), v.q); }},
            {"SMUSD" + exchanged, Product, 0xE700F050 | a32x, 0xFB40F000 | t32x, [=](Values &v) { v.d = fits32(low(v) - high(v), v.q); }},
            {"SMLAD" + exchanged, ProductWithSum, 0xE7000010 | a32x, 0xFB200000 | t32x, [=](Values &v) { v.d = fits32(low(v) + high(v) + I32(v.a), v.q); }},
            {"SMLSD" + exchanged, ProductWithSum, 0xE7000050 | a32x, 0xFB400000 | t32x, [=](Values &v) { v.d = fits32(low(v) - high(v) + I32(v.a), v.q); }},
            {"SMLALD" + exchanged, ProductWithSum, 0xE7400010 | a32x, 0xFBC000C0 | t32x, [=](Values &v) { setLong(v, U64(low(v) + high(v)) + U64(wide(v.a, v.d))); }},
            {"SMLSLD" + exchanged, ProductWithSum, 0xE7400050 | a32x, 0xFBD000C0 | t32x, [=](Values &v) { setLong(v, U64(low(v) - high(v)) + U64(wide(v.a, v.d))); }},
            {"SMMUL" + rounded, Product, 0xE750F010 | a32x, 0xFB50F000 | t32x, [=](Values &v) { v.d = U32((U64(product(v)) + rounding) >> 32); }},
            {"SMMLA" + rounded, ProductWithSum, 0xE7500010 | a32x, 0xFB500000 | t32x, [=](Values &v) { v.d = U32(((U64{v.a} << 32) + U64(product(v)) + rounding) >> 32); }},
            {"SMMLS" + rounded, ProductWithSum, 0xE75000D0 | a32x, 0xFB600000 | t32x, [=](Values &v) { v.d = U32(((U64{v.a} << 32) - U64(product(v)) + rounding) >> 32); }},
        });
    }
    check(instructions);
}

TEST(Calculations32, Saturate)
{
    constexpr I64 lowest = INT32_MIN, highest = INT32_MAX;
    // The order is m, then n, which matters for the subtractions. QDADD and QDSUB saturate twice,
    // and the doubling alone can set Q: n = 0x40000000 doubles to 0x7FFFFFFF with Q set, and with
    // m = -1 QDADD ends at 0x7FFFFFFE, which would have fitted.
    std::vector<Instruction> instructions = {
        {"QADD", ThreeRegisters, 0xE1000050, 0xFA80F080, [](Values &v) { v.d = U32(limited(I64{I32(v.m)} + I32(v.n), lowest, highest, v.q)); }},
        {"QSUB", ThreeRegisters, 0xE1200050, 0xFA80F0A0, [](Values &v) { v.d = U32(limited(I64{I32(v.m)} - I32(v.n), lowest, highest, v.q)); }},
        {"QDADD", ThreeRegisters, 0xE1400050, 0xFA80F090, [](Values &v) { v.d = U32(limited(I32(v.m) + limited(I64{I32(v.n)} * 2, lowest, highest, v.q), lowest, highest, v.q)); }},
        {"QDSUB", ThreeRegisters, 0xE1600050, 0xFA80F0B0, [](Values &v) { v.d = U32(limited(I32(v.m) - limited(I64{I32(v.n)} * 2, lowest, highest, v.q), lowest, highest, v.q)); }},
    };
    for (const U32 field : {0u, 7u, 15u, 31u}) {
        // The signed range is -end to end - 1, the unsigned one 0 to end - 1. A field of 7 means
        // -128 to 127 for SSAT but 0 to 127 for USAT, and a field of 0 leaves USAT nothing but 0.
        const I64 end = I64{1} << field;
        for (const U32 amount : {0u, 1u, 17u, 31u}) {
            // T32 splits the amount into its upper three bits at bit 12 and its lower two at bit
            // 6: 17 becomes 4 and 1.
            const U32 a32 = field << 16 | amount << 7, t32 = field | (amount >> 2) << 12 | (amount & 3) << 6;
            // Bits shifted out at the top are lost before the range is checked, so 0x80000000
            // shifted by 1 is 0 and doesn't set Q.
            const auto left = [=](U32 n) { return I32(n << amount); };
            // An amount of 0 means 32 here. C++ doesn't define such a shift, but 31 gives the same
            // result, since only copies of the sign remain.
            const auto right = [=](U32 n) { return I32(n) >> (amount ? amount : 31); };
            instructions.push_back({"SSAT", TwoRegistersN, 0xE6A00010 | a32, 0xF3000000 | t32, [=](Values &v) { v.d = U32(limited(left(v.n), -end, end - 1, v.q)); }});
            instructions.push_back({"USAT", TwoRegistersN, 0xE6E00010 | a32, 0xF3800000 | t32, [=](Values &v) { v.d = U32(limited(left(v.n), 0, end - 1, v.q)); }});
            // T32 can't shift by 32 bits.
            instructions.push_back({"SSAT", TwoRegistersN, 0xE6A00050 | a32, amount ? 0xF3200000 | t32 : 0, [=](Values &v) { v.d = U32(limited(right(v.n), -end, end - 1, v.q)); }});
            // In T32 the word with an amount of 0 is the one that USAT16 uses below; SSAT and
            // SSAT16 are related in the same way.
            instructions.push_back({"USAT", TwoRegistersN, 0xE6E00050 | a32, amount ? 0xF3A00000 | t32 : 0, [=](Values &v) { v.d = U32(limited(right(v.n), 0, end - 1, v.q)); }});
        }
        // The 16-bit forms have only four bits for the field, so 31 can't be written.
        if (field > 15)
            continue;
        // Each half is limited on its own, and either can set Q. The lower one has to be masked,
        // or a negative value would fill the upper half with ones.
        const auto halves = [=](Values &v, I64 from, I64 to) {
            const I64 low = limited(half(v.n, false), from, to, v.q), high = limited(half(v.n, true), from, to, v.q);
            v.d = U32(high) << 16 | (U32(low) & 0xFFFF);
        };
        instructions.push_back({"SSAT16", TwoRegistersN, 0xE6A00F30 | field << 16, 0xF3200000 | field, [=](Values &v) { halves(v, -end, end - 1); }});
        instructions.push_back({"USAT16", TwoRegistersN, 0xE6E00F30 | field << 16, 0xF3A00000 | field, [=](Values &v) { halves(v, 0, end - 1); }});
    }
    check(instructions);
}

TEST(Calculations32, AddAndSubtractInParallel)
{
    const struct {
        const char *name;
        U32 a32, t32;
        unsigned bits;
        // Parts without a value add. ASX subtracts in the lower half and adds in the upper one,
        // each time with the opposite half of m; SAX does the reverse.
        bool exchanges, subtracts[4]; // the lowest part first
    } calculations[] = {
        {"ADD16", 0xF10, 0x100000, 16, false, {}},
        {"ASX", 0xF30, 0x200000, 16, true, {true, false}},
        {"SAX", 0xF50, 0x600000, 16, true, {false, true}},
        {"SUB16", 0xF70, 0x500000, 16, false, {true, true}},
        {"ADD8", 0xF90, 0x000000, 8, false, {}},
        {"SUB8", 0xFF0, 0x400000, 8, false, {true, true, true, true}},
    };
    const struct {
        const char *prefix;
        U32 a32, t32;
        bool isSigned;
    } modes[] = {
        {"S", 0x100000, 0x00, true}, {"Q", 0x200000, 0x10, true}, {"SH", 0x300000, 0x20, true},
        {"U", 0x500000, 0x40, false}, {"UQ", 0x600000, 0x50, false}, {"UH", 0x700000, 0x60, false},
    };
    std::vector<Instruction> instructions;
    for (const auto &calculation : calculations) {
        for (const auto &mode : modes) {
            const U32 a32 = 0xE6000000 | mode.a32 | calculation.a32, t32 = 0xFA80F000 | mode.t32 | calculation.t32;
            // The prefix chooses what happens to a result that doesn't fit: S and U wrap, Q
            // saturates and H halves.
            instructions.push_back({std::string(mode.prefix) + calculation.name, ThreeRegisters, a32, t32, [=](Values &v) {
                const unsigned bits = calculation.bits, count = 32 / bits;
                const auto part = [=](U32 value, unsigned i) {
                    // Cuts out part i and, in signed modes, takes 2^bits from it if its top bit is
                    // set: the byte 0xFF becomes 255 - 256 = -1.
                    const U32 field = value >> i * bits & ((1u << bits) - 1);
                    return mode.isSigned && field >> (bits - 1) ? I32(field) - (1 << bits) : I32(field);
                };
                // For bytes this gives -128 to 127, or 0 to 255 if unsigned.
                const I32 lowest = mode.isSigned ? -(1 << (bits - 1)) : 0, highest = lowest + (1 << bits) - 1;
                U32 result = 0, ge = 0;
                for (unsigned i = 0; i < count; ++i) {
                    // 1 - i only works with two parts, which is enough because the exchanging
                    // calculations are all 16 bits wide.
                    const I32 n = part(v.n, i), m = part(v.m, calculation.exchanges ? 1 - i : i);
                    const I32 sum = calculation.subtracts[i] ? n - m : n + m;
                    // An unsigned addition sets GE on a carry, as in 200 + 100 > 255. An unsigned
                    // subtraction sets it when there is no borrow, and signed calculations when
                    // the exact result isn't negative.
                    const bool setsGe = mode.isSigned || calculation.subtracts[i] ? sum >= 0 : sum > highest;
                    // GE has one bit for each byte, so a halfword sets two: the mask is 3, and
                    // part 1 begins at bit 2.
                    ge |= (setsGe ? (1u << bits / 8) - 1 : 0) << i * bits / 8;
                    const bool saturates = std::string(mode.prefix).find('Q') != std::string::npos, halves = std::string(mode.prefix).find('H') != std::string::npos;
                    // The sum is exact here, so halving loses no carry: 255 + 255 gives 255. The
                    // shift rounds down, and -1 stays -1.
                    const I32 value = saturates ? std::clamp(sum, lowest, highest) : halves ? sum >> 1 : sum;
                    result |= (U32(value) & ((1u << bits) - 1)) << i * bits;
                }
                v.d = result;
                // Only the plain S and U forms write GE. For the others the old value stays in
                // place and is compared, so a stray write would be noticed.
                if (std::string(mode.prefix).size() == 1 && mode.prefix[0] != 'Q')
                    v.ge = ge;
            }});
        }
    }
    check(instructions);
}

TEST(Calculations32, ExtendAndPack)
{
    std::vector<Instruction> instructions;
    for (const U32 rotation : {0u, 1u, 2u, 3u}) {
        const U32 a32 = rotation << 10, t32 = rotation << 4;
        const auto rotated = [=](U32 m) { return std::rotr(m, int(8 * rotation)); };
        // Extends bytes 0 and 2 of the rotated m and adds them to the halves of n. The halves are
        // added separately, so that a carry from the lower one doesn't reach the upper one.
        // Without an addend, n is 0.
        const auto bytes = [=](U32 n, U32 m, bool isSigned) {
            const U32 low = rotated(m), high = low >> 16;
            const auto extend = [=](U32 byte) { return isSigned ? U32(I32(std::int8_t(byte))) : byte & 0xFF; };
            return ((n >> 16) + extend(high)) << 16 | ((n + extend(low)) & 0xFFFF);
        };
        // The forms without an addend have only an A32 word here.
        instructions.insert(instructions.end(), {
            {"SXTB", TwoRegistersM, 0xE6AF0070 | a32, 0, [=](Values &v) { v.d = U32(std::int8_t(rotated(v.m))); }},
            {"UXTH", TwoRegistersM, 0xE6FF0070 | a32, 0, [=](Values &v) { v.d = rotated(v.m) & 0xFFFF; }},
            {"UXTB16", TwoRegistersM, 0xE6CF0070 | a32, 0, [=](Values &v) { v.d = bytes(0, v.m, false); }},
            {"SXTAB", ThreeRegisters, 0xE6A00070 | a32, 0xFA40F080 | t32, [=](Values &v) { v.d = v.n + U32(std::int8_t(rotated(v.m))); }},
            {"UXTAB", ThreeRegisters, 0xE6E00070 | a32, 0xFA50F080 | t32, [=](Values &v) { v.d = v.n + (rotated(v.m) & 0xFF); }},
            {"SXTAH", ThreeRegisters, 0xE6B00070 | a32, 0xFA00F080 | t32, [=](Values &v) { v.d = v.n + U32(std::int16_t(rotated(v.m))); }},
            {"UXTAH", ThreeRegisters, 0xE6F00070 | a32, 0xFA10F080 | t32, [=](Values &v) { v.d = v.n + (rotated(v.m) & 0xFFFF); }},
            {"SXTAB16", ThreeRegisters, 0xE6800070 | a32, 0xFA20F080 | t32, [=](Values &v) { v.d = bytes(v.n, v.m, true); }},
            {"UXTAB16", ThreeRegisters, 0xE6C00070 | a32, 0xFA30F080 | t32, [=](Values &v) { v.d = bytes(v.n, v.m, false); }},
        });
    }
    // PKHBT takes its upper half from m shifted left, PKHTB its lower half from m shifted right
    // arithmetically. For PKHTB an amount of 0 means 32, again written as 31 with the same result.
    for (const U32 amount : {0u, 1u, 16u, 31u}) {
        const U32 a32 = amount << 7, t32 = (amount >> 2) << 12 | (amount & 3) << 6;
        instructions.push_back({"PKHBT", ThreeRegisters, 0xE6800010 | a32, 0xEAC00000 | t32, [=](Values &v) { v.d = (v.m << amount & 0xFFFF0000) | (v.n & 0xFFFF); }});
        instructions.push_back({"PKHTB", ThreeRegisters, 0xE6800050 | a32, 0xEAC00020 | t32, [=](Values &v) { v.d = (v.n & 0xFFFF0000) | (U32(I32(v.m) >> (amount ? amount : 31)) & 0xFFFF); }});
    }
    check(instructions);
}

TEST(Calculations32, BytesAndBits)
{
    // Handles one bit at a time, the lowest first, with bit-reversed polynomials to match the
    // shift to the right. There is no inversion before or after, and data above the given number
    // of bits is ignored.
    const auto crc = [](U32 polynomial, U32 sum, U32 data, unsigned bits) {
        for (unsigned i = 0; i < bits; ++i)
            sum = sum >> 1 ^ ((sum ^ data >> i) & 1 ? polynomial : 0);
        return sum;
    };
    constexpr U32 normal = 0xEDB88320, castagnoli = 0x82F63B78;
    // REV16 turns 0x11223344 into 0x44332211 and, by swapping the halves back, into 0x22114433.
    // CLZ of 0 is 32, which std::countl_zero guarantees. The CRC instructions take the running sum
    // from n and the data from m.
    std::vector<Instruction> instructions = {
        {"REV", TwoRegistersM, 0xE6BF0F30, 0xFA90F080, [](Values &v) { v.d = __builtin_bswap32(v.m); }},
        {"REV16", TwoRegistersM, 0xE6BF0FB0, 0xFA90F090, [](Values &v) { v.d = std::rotl(__builtin_bswap32(v.m), 16); }},
        {"REVSH", TwoRegistersM, 0xE6FF0FB0, 0xFA90F0B0, [](Values &v) { v.d = U32(std::int16_t(__builtin_bswap16(std::uint16_t(v.m)))); }},
        {"RBIT", TwoRegistersM, 0xE6FF0F30, 0xFA90F0A0, [](Values &v) {
             U32 result = 0;
             for (unsigned i = 0; i < 32; ++i)
                 result |= (v.m >> i & 1) << (31 - i);
             v.d = result;
         }},
        {"CLZ", TwoRegistersM, 0xE16F0F10, 0xFAB0F080, [](Values &v) { v.d = U32(std::countl_zero(v.m)); }},
        {"SEL", ThreeRegisters, 0xE6800FB0, 0xFAA0F080, [](Values &v) {
             U32 result = 0;
             // Each GE bit selects a whole byte, from n if it is set and from m otherwise. This
             // depends on randomize filling in GE.
             for (unsigned i = 0; i < 4; ++i)
                 result |= (v.ge >> i & 1 ? v.n : v.m) & 0xFFu << 8 * i;
             v.d = result;
         }},
        {"CRC32B", ThreeRegisters, 0xE1000040, 0xFAC0F080, [=](Values &v) { v.d = crc(normal, v.n, v.m, 8); }},
        {"CRC32H", ThreeRegisters, 0xE1200040, 0xFAC0F090, [=](Values &v) { v.d = crc(normal, v.n, v.m, 16); }},
        {"CRC32CW", ThreeRegisters, 0xE1400240, 0xFAD0F0A0, [=](Values &v) { v.d = crc(castagnoli, v.n, v.m, 32); }},
    };
    for (const U32 lsb : {0u, 5u, 31u}) {
        for (const U32 width : {1u, 8u, 27u, 32u}) {
            // Fields that would reach beyond bit 31 are left out; 5 + 27 = 32 just fits.
            if (lsb + width > 32)
                continue;
            // Shifted in 64 bits, because a width of 32 would be undefined for a 32-bit one.
            const U32 ones = U32((U64{1} << width) - 1), t32 = (lsb >> 2) << 12 | (lsb & 3) << 6, msb = lsb + width - 1;
            // UBFX and SBFX encode the width less one, BFI the position of the highest bit. SBFX
            // moves the field to the top and back to extend its sign: bits 5 to 12 go left by 19
            // and then right by 24. BFI keeps the bits of d outside the field.
            instructions.insert(instructions.end(), {
                {"UBFX", TwoRegistersN, 0xE7E00050 | (width - 1) << 16 | lsb << 7, 0xF3C00000 | t32 | (width - 1), [=](Values &v) { v.d = v.n >> lsb & ones; }},
                {"SBFX", TwoRegistersN, 0xE7A00050 | (width - 1) << 16 | lsb << 7, 0xF3400000 | t32 | (width - 1), [=](Values &v) { v.d = U32(I32(v.n << (31 - msb)) >> (32 - width)); }},
                {"BFI", TwoRegistersN, 0xE7C00010 | msb << 16 | lsb << 7, 0xF3600000 | t32 | msb, [=](Values &v) { v.d = (v.d & ~(ones << lsb)) | (v.n & ones) << lsb; }},
            });
        }
    }
    check(instructions);
}

// --- Data processing

struct Shifted {
    U32 value;
    // The last bit shifted out, or the old carry if nothing was shifted.
    bool carry;
};

// Types: LSL, LSR, ASR and ROR.
Shifted shift(U32 value, U32 type, U32 amount, bool carry)
{
    // Going bit by bit makes amounts up to 255 work, which a register can hold and a single C++
    // shift can't do. LSL by 32 gives 0 with the old bit 0 as carry, by 33 a clear carry; an
    // amount of 0 changes neither value nor carry.
    for (; amount > 0; --amount) {
        carry = type == 0 ? value >> 31 : value & 1;
        switch (type) {
        case 0: value <<= 1; break;
        case 1: value >>= 1; break;
        case 2: value = U32(I32(value) >> 1); break;
        default: value = std::rotr(value, 1);
        }
    }
    return {value, carry};
}

// With a constant amount.
Shifted shiftByField(U32 value, U32 type, U32 amount, bool carry)
{
    // ROR by 0 encodes RRX: the carry enters at bit 31 and bit 0 becomes the new carry.
    if (type == 3 && amount == 0)
        return {value >> 1 | U32{carry} << 31, bool(value & 1)};
    // LSR and ASR by 0 mean 32, while LSL by 0 leaves value and carry alone.
    return shift(value, type, type && amount == 0 ? 32 : amount, carry);
}

// Adds once as unsigned and once as signed numbers in 64 bits; carry and overflow are set where
// the 32-bit result differs from the respective sum. Subtractions pass the complement and a carry:
// 5 - 3 is 5 + 0xFFFFFFFC + 1, which is 2 with the carry set, while 3 - 5 leaves it clear.
U32 addWithCarry(Values &v, U32 a, U32 b, bool carry, bool setFlags)
{
    const U64 sum = U64{a} + b + carry;
    const I64 signedSum = I64{I32(a)} + I32(b) + carry;
    const U32 result = U32(sum);
    if (setFlags) {
        v.carry = sum != result;
        v.overflow = signedSum != I32(result);
        v.setNZ(result, 32);
    }
    return result;
}

// Returns the result even for comparisons, where the caller has to drop it. It reads n from v and
// changes only the flags there, and only if setFlags is given.
U32 calculate(DataOperation operation, bool setFlags, Values &v, Shifted operand)
{
    using enum DataOperation;
    const U32 n = v.n, m = operand.value;
    // Logical operations take their carry from the shifter and leave the overflow flag as it was.
    const auto logical = [&](U32 result) {
        if (setFlags) {
            v.setNZ(result, 32);
            v.carry = operand.carry;
        }
        return result;
    };
    switch (operation) {
    case And: case Tst: return logical(n & m);
    case Eor: case Teq: return logical(n ^ m);
    case Orr: return logical(n | m);
    case Orn: return logical(n | ~m);
    case Mov: return logical(m);
    case Mvn: return logical(~m);
    case Bic: return logical(n & ~m);
    case Add: case Cmn: return addWithCarry(v, n, m, false, setFlags);
    case Sub: case Cmp: return addWithCarry(v, n, ~m, true, setFlags);
    case Rsb: return addWithCarry(v, ~n, m, true, setFlags);
    case Adc: return addWithCarry(v, n, m, v.carry, setFlags);
    case Sbc: return addWithCarry(v, n, ~m, v.carry, setFlags);
    case Rsc: return addWithCarry(v, ~n, m, v.carry, setFlags);
    }
    return 0;
}

// Conditions come in pairs, the odd one being the opposite of the even one before: 10 is N == V,
// and 11 is N != V. The condition must be below 14, since the array ends there; callers handle 14,
// "always", themselves.
bool holds(U32 condition, const Values &v)
{
    const bool base[] = {v.zero, v.carry, v.negative, v.overflow, v.carry && !v.zero, v.negative == v.overflow, v.negative == v.overflow && !v.zero};
    return base[condition / 2] != (condition & 1);
}

// One instruction, and what its second operand comes to.
struct DataInstruction {
    U32 word;
    // Called when the step is modelled and not when it is drawn, because earlier steps may have
    // changed the registers and the carry.
    std::function<Shifted(const U32 *registers, bool carry)> operand;
};

DataInstruction randomA32(Guest &guest, DataOperation operation, bool setFlags, const Registers &r)
{
    const bool isMove = operation == DataOperation::Mov || operation == DataOperation::Mvn;
    // The enumerator's value goes straight into the opcode field, so the order of DataOperation
    // matters. Moves have no n and comparisons no d, and those fields stay zero.
    const U32 word = 0xE0000000 | U32(operation) << 21 | U32{setFlags} << 20 | (isMove ? 0 : r.n << 16) | (isComparison(operation) ? 0 : r.d << 12);
    // 0 is drawn more often than other amounts because it has a special meaning for three of the
    // four shift types.
    const U32 type = guest.random() % 4, amount = guest.random() % 3 ? guest.random() % 32 : 0;
    switch (guest.random() % 3) {
    case 0: {
        const U32 byte = guest.random() & 0xFF, rotation = guest.random() % 16;
        // A byte rotated by twice the field: 0xFF with a rotation of 4 is 0xFF000000. Its top bit
        // then becomes the carry, but without a rotation the carry stays.
        const U32 value = std::rotr(byte, int(2 * rotation));
        return {word | 1 << 25 | rotation << 8 | byte, [=](const U32 *, bool carry) { return Shifted{value, rotation ? bool(value >> 31) : carry}; }};
    }
    case 1:
        // The lambda copies r, type and amount, so it remains valid when the step is returned and
        // stored.
        return {word | amount << 7 | type << 5 | r.m, [=](const U32 *registers, bool carry) { return shiftByField(registers[r.m], type, amount, carry); }};
    default:
        return {word | r.a << 8 | type << 5 | 1 << 4 | r.m, [=](const U32 *registers, bool carry) { return shift(registers[r.m], type, registers[r.a] & 0xFF, carry); }};
    }
}

DataInstruction randomT32(Guest &guest, DataOperation operation, bool setFlags, const Registers &r)
{
    using enum DataOperation;
    constexpr struct {
        DataOperation operation;
        U32 field;
    } fields[] = {{And, 0}, {Tst, 0}, {Bic, 1}, {Orr, 2}, {Mov, 2}, {Orn, 3}, {Mvn, 3}, {Eor, 4}, {Teq, 4}, {Add, 8}, {Cmn, 8}, {Adc, 10}, {Sbc, 11}, {Sub, 13}, {Cmp, 13}, {Rsb, 14}};
    // The operation has to be in the table, as the iterator isn't compared with its end. Rsc isn't
    // there, and randomStep doesn't draw it for T32.
    const U32 field = std::ranges::find(fields, operation, [](const auto &f) { return f.operation; })->field;
    // Several operations share a field and differ by a 15 in place of a register: Mov is Orr
    // without n, and Tst is And without d.
    const U32 n = operation == Mov || operation == Mvn ? 15 : r.n, d = isComparison(operation) ? 15 : r.d;
    const U32 common = field << 21 | U32{setFlags} << 20 | n << 16 | d << 8;
    const U32 type = guest.random() % 4, amount = guest.random() % 3 ? guest.random() % 32 : 0;
    // A shift by a register is an instruction of its own in T32 and not an operand for all
    // operations, so only Mov can take this form.
    if (operation == Mov && guest.random() % 2)
        return {0xFA00F000 | type << 21 | U32{setFlags} << 20 | r.m << 16 | d << 8 | r.a,
                [=](const U32 *registers, bool carry) { return shift(registers[r.m], type, registers[r.a] & 0xFF, carry); }};
    if (guest.random() % 2)
        return {0xEA000000 | common | (amount >> 2) << 12 | (amount & 3) << 6 | type << 4 | r.m,
                [=](const U32 *registers, bool carry) { return shiftByField(registers[r.m], type, amount, carry); }};
    const U32 constant = guest.random() & 0xFFF, byte = constant & 0xFF;
    const U32 repeated[] = {byte, byte << 16 | byte, byte << 24 | byte << 8, byte * 0x01010101};
    // If either of the upper two bits is set, the constant is a rotated byte whose top bit is
    // implied; otherwise two bits choose a pattern. 0x4FF stands for 0xFF rotated by 9, or
    // 0x7F800000, and 0x1FF for 0x00FF00FF. Only the rotated form changes the carry.
    const bool rotates = constant >> 10;
    const U32 value = rotates ? std::rotr(0x80 | (constant & 0x7F), int(constant >> 7)) : repeated[constant >> 8];
    return {0xF0000000 | common | (constant >> 11) << 26 | (constant >> 8 & 7) << 12 | byte,
            [=](const U32 *, bool carry) { return Shifted{value, rotates ? bool(value >> 31) : carry}; }};
}

struct Step {
    DataOperation operation;
    bool setFlags;
    U32 condition;
    Registers r;
    DataInstruction instruction;
};

Step randomStep(Guest &guest)
{
    // Indexed by isT32: A32 has no Orn and T32 no Rsc.
    constexpr DataOperation missing[] = {DataOperation::Orn, DataOperation::Rsc};
    Step step;
    do
        step.operation = static_cast<DataOperation>(guest.random() % 17);
    while (step.operation == missing[guest.isT32]);
    step.setFlags = isComparison(step.operation) || guest.random() % 2;
    // R15 can be read as an operand in A32 only. It is not drawn as a destination, since writing
    // it would leave the sequence.
    const U32 readable = guest.isT32 ? 15 : 16;
    step.r = {guest.random() % 15, guest.random() % readable, guest.random() % readable, guest.random() % 15};
    // A quarter of the A32 steps get a condition from 0 to 13; T32 steps have no field for one and
    // always run.
    step.condition = guest.isT32 || guest.random() % 4 ? 14 : guest.random() % 14;
    step.instruction = guest.isT32 ? randomT32(guest, step.operation, step.setFlags, step.r) : randomA32(guest, step.operation, step.setFlags, step.r);
    if (!guest.isT32)
        step.instruction.word = (step.instruction.word & 0x0FFFFFFF) | step.condition << 28;
    return step;
}

// A few calculations, then a conditional ADC LR, LR, #0, which reads all flags.
void checkDataProcessing(InstructionSet set)
{
    Guest guest(set);
    for (unsigned round = 0; round < 10000; ++round) {
        std::vector<Step> steps(1 + guest.random() % 5);
        std::vector<U32> words;
        std::string text;
        for (Step &step : steps) {
            step = randomStep(guest);
            words.push_back(step.instruction.word);
            text += disassemble(words.back(), guest.isT32) + "; ";
        }
        const U32 condition = guest.random() % 14;
        SCOPED_TRACE(text + "condition " + std::to_string(condition) + " in round " + std::to_string(round));

        guest.randomize();
        Values expected;
        guest.readStatus(expected);
        std::array<U32, 16> registers;
        std::copy_n(guest.state().r, 15, registers.begin());
        // In A32 the PC reads as the address of the instruction plus 8. It has to advance after
        // skipped steps as well.
        registers[15] = WordTranslator::start + 8;
        for (const Step &step : steps) {
            // 14 has to be tested first, because holds has no entry for it.
            if (step.condition == 14 || holds(step.condition, expected)) {
                expected.n = registers[step.r.n];
                // The operand is evaluated before calculate changes the flags, so it sees the
                // carry from before this step.
                const U32 result = calculate(step.operation, step.setFlags, expected, step.instruction.operand(registers.data(), expected.carry));
                if (!isComparison(step.operation))
                    registers[step.r.d] = result;
            }
            registers[15] += 4;
        }
        if (holds(condition, expected))
            registers[14] += expected.carry;

        // T32 needs an IT instruction to make the ADC conditional, while A32 has the condition in
        // the word. The ADC doesn't set flags, so those of the last step can still be compared.
        if (guest.isT32)
            words.insert(words.end(), {0xBF08 | condition << 4, 0xF14E0E00});
        else
            words.push_back(condition << 28 | 0x02AEE000);
        guest.execute(words);
        for (unsigned i = 0; i < 15; ++i)
            ASSERT_EQ(guest.state().r[i], registers[i]) << "R" << i;
        Values status = expected;
        guest.readStatus(status);
        ASSERT_EQ(status, expected);
    }
}

TEST(Calculations32, ProcessDataInA32)
{
    checkDataProcessing(InstructionSet::A32);
}

TEST(Calculations32, ProcessDataInT32)
{
    checkDataProcessing(InstructionSet::T32);
}

TEST(Calculations32, GoOnAtTheirResult)
{
    const struct {
        const char *instruction;
        InstructionSet set;
        // Results relative to the PC depend on WordTranslator::start being 0x4000: A32 adds 8 and
        // 4 << 2 to get 0x4018, T32 adds 4 and 6 to get 0x400A. In A32, bit 0 of the target
        // switches to T32 and is cleared, so 0x1003 leads to 0x1002; in T32 an even target doesn't
        // switch back.
        U32 word, r0, pc;
        bool inT32;
    } cases[] = {
        {"mov pc, r0", InstructionSet::A32, 0xE1A0F000, 0x1000, 0x1000, false},
        {"mov pc, r0", InstructionSet::A32, 0xE1A0F000, 0x1003, 0x1002, true},
        {"add pc, pc, r0, lsl #2", InstructionSet::A32, 0xE08FF100, 4, 0x4018, false},
        {"mvn pc, #15", InstructionSet::A32, 0xE3E0F00F, 0, 0xFFFFFFF0, false},
        {"mov pc, r0", InstructionSet::T32, 0x4687, 0x1001, 0x1000, true},
        {"mov pc, r0", InstructionSet::T32, 0x4687, 0x1002, 0x1002, true},
        {"add pc, r0", InstructionSet::T32, 0x4487, 6, 0x400A, true},
    };
    for (const auto &test : cases) {
        // Each case needs a new guest, because one that has switched to T32 would affect the next.
        Guest guest(test.set);
        guest.state().r[0] = test.r0;
        guest.execute({test.word});
        EXPECT_EQ(guest.state().pc, test.pc) << test.instruction;
        // Bit 5 is the T flag, which tells the instruction set the guest goes on in.
        EXPECT_EQ(guest.state().cpsrWord >> 5 & 1, test.inT32) << test.instruction;
    }
}

}
