// Tests translated A64 instructions that calculate with vectors of integers.

#include "CodeGen/VectorTest.h"

namespace {

// Runs each TEST_P of the suite twice, with false and then true as the parameter, so that one set
// of expected results has to hold for both settings.
INSTANTIATE_TEST_SUITE_P(HostInstructionsAndRoutines, Vectors, testing::Bool());

// Says what happens to the exact result of a row. The tests store it as it is for Wraps and pass
// it through saturate otherwise. SaturatesUnsigned differs from Saturates in that the limits are
// unsigned although the source is signed.
enum Result { Wraps, Saturates, SaturatesUnsigned };
// Sets of element sizes: bit s stands for elements of 8 << s bits. So 15 has 8 to 64 bits, 7 has 8
// to 32 bits, and 6 has 16 and 32 bits.
constexpr unsigned all = 15, upTo32 = 7, words = 6;

// -1 has all bits set at whatever width it is stored, which is how the comparisons report true.
Int ones(bool condition) { return condition ? -1 : 0; }
// Works on the exact number, so -128 from a byte gives 128, which is no signed byte. What becomes
// of that is left to the Result of the row.
Int magnitude(Int a) { return a < 0 ? -a : a; }
// The shifts by a register take their amount from the lowest byte of the element, as a signed
// number, and ignore the rest. A 16-bit element 0x01FF thus means -1, a shift right by one.
int lowByte(Int a) { return static_cast<std::int8_t>(a); }

// One row stands for an operation at several sizes, with or without U. Where U selects another
// operation and not another sign, as for ADD and SUB, two rows share an opcode and each has one
// bit in signs.
struct SameSize {
    const char *name;
    unsigned opcode;
    unsigned signs; // 1: the signed instruction, 2: the unsigned one
    unsigned sizes;
    Result result;
    // Calculates one element without regard to its width, from d as it was before the instruction.
    // Wrapping or saturating comes later, so the function must not do either itself.
    Int (*exact)(Int d, Int n, Int m, int width);
};

// Rows that wrap may read their sources as signed or unsigned where only the low bits of the
// result count: SUB and MLS have U set and read unsigned numbers, yet get the same bits.
constexpr SameSize sameSize[] = {
    {"HADD", 0, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n + m, -1); }},
    {"QADD", 1, 3, all, Saturates, [](Int, Int n, Int m, int) { return n + m; }},
    {"RHADD", 2, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n + m + 1, -1); }},
    {"HSUB", 4, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n - m, -1); }},
    {"QSUB", 5, 3, all, Saturates, [](Int, Int n, Int m, int) { return n - m; }},
    {"CMGT, CMHI", 6, 3, all, Wraps, [](Int, Int n, Int m, int) { return ones(n > m); }},
    {"CMGE, CMHS", 7, 3, all, Wraps, [](Int, Int n, Int m, int) { return ones(n >= m); }},
    {"SHL", 8, 3, all, Wraps, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n, lowByte(m)); }},
    {"QSHL", 9, 3, all, Saturates, [](Int, Int n, Int m, int) { return timesPowerOfTwo(n, lowByte(m)); }},
    {"RSHL", 10, 3, all, Wraps, [](Int, Int n, Int m, int) {
         // To round, shifts right by one bit less, adds 1 and then halves. For 6 and an amount of
         // -2: 6 / 2 = 3, 3 + 1 = 4, 4 / 2 = 2, which is 1.5 rounded up. Shifts left lose nothing
         // and need no rounding.
         return lowByte(m) < 0 ? timesPowerOfTwo(timesPowerOfTwo(n, lowByte(m) + 1) + 1, -1) : timesPowerOfTwo(n, lowByte(m));
     }},
    {"QRSHL", 11, 3, all, Saturates, [](Int, Int n, Int m, int) {
         // Rounds in the same way as RSHL, but a left shift can now reach the limits: the signed
         // byte 100 shifted by 1 is 200, which becomes 127.
         return lowByte(m) < 0 ? timesPowerOfTwo(timesPowerOfTwo(n, lowByte(m) + 1) + 1, -1) : timesPowerOfTwo(n, lowByte(m));
     }},
    {"MAX", 12, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return n > m ? n : m; }},
    {"MIN", 13, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return n < m ? n : m; }},
    {"ABD", 14, 3, upTo32, Wraps, [](Int, Int n, Int m, int) { return magnitude(n - m); }},
    {"ABA", 15, 3, upTo32, Wraps, [](Int d, Int n, Int m, int) { return d + magnitude(n - m); }},
    {"ADD", 16, 1, all, Wraps, [](Int, Int n, Int m, int) { return n + m; }},
    {"SUB", 16, 2, all, Wraps, [](Int, Int n, Int m, int) { return n - m; }},
    {"CMTST", 17, 1, all, Wraps, [](Int, Int n, Int m, int) { return ones((n & m) != 0); }},
    {"CMEQ", 17, 2, all, Wraps, [](Int, Int n, Int m, int) { return ones(n == m); }},
    {"MLA", 18, 1, upTo32, Wraps, [](Int d, Int n, Int m, int) { return d + n * m; }},
    {"MLS", 18, 2, upTo32, Wraps, [](Int d, Int n, Int m, int) { return d - n * m; }},
    {"MUL", 19, 1, upTo32, Wraps, [](Int, Int n, Int m, int) { return n * m; }},
    {"SQDMULH", 22, 1, words, Saturates, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(2 * n * m, -width); }},
};

TEST_P(Vectors, CalculateWithTwoSourcesOfOneSize)
{
    // Describes one encoding to check: the number of elements decides how much of the register has
    // results. The inner function captures by value, so it has its own copy of the row.
    const auto checkElements = [&](const SameSize &row, U32 word, bool u, unsigned size, unsigned count) {
        check(row.name, word | common(false, u, size) | row.opcode << 11, [=](Outcome &o, const Register &n, const Register &m) {
            const unsigned width = 8u << size;
            // ABA, MLA and MLS add to the old destination, so it must be copied before the next
            // line clears it.
            const Register before = o.d;
            // Elements from count upwards stay zero. This covers the upper half for 64-bit vectors
            // and everything but the first element for single ones.
            o.d = {};
            for (unsigned i = 0; i < count; ++i) {
                // U clear means signed sources, hence !u.
                const Int exact = row.exact(get(before, size, i, !u), get(n, size, i, !u), get(m, size, i, !u), int(width));
                put(o.d, size, i, row.result == Wraps ? exact : o.saturate(exact, width, !u));
            }
        });
    };
    for (const SameSize &row : sameSize)
        for (unsigned u : {0u, 1u})
            for (unsigned size = 0; size < 4; ++size) {
                // Bit u of signs and bit size of sizes must both be set. SUB has signs 2, so u = 0
                // is skipped and u = 1 is checked.
                if (!(row.signs >> u & 1) || !(row.sizes >> size & 1))
                    continue;
                // The base words differ in bits 30 and 28: 128-bit vectors, 64-bit vectors and
                // single elements. With 16-bit elements the counts are 8, 4 and 1.
                checkElements(row, 0x4E200400, u, size, 16u >> size);
                // A 64-bit vector would have just one 64-bit element. That case belongs to the
                // encoding for single elements below.
                if (size < 3)
                    checkElements(row, 0x0E200400, u, size, 8u >> size);
                // Single elements
                if (size == 3 || row.result == Saturates)
                    checkElements(row, 0x5E200400, u, size, 1);
            }
}

TEST_P(Vectors, CombineBits)
{
    // BSL, BIT and BIF choose between two registers bit by bit and differ in which one is the
    // mask. BSL takes n where d is set and m elsewhere; BIT takes n where m is set and BIF where m
    // is clear, and both keep d elsewhere.
    constexpr struct {
        const char *name;
        U32 word;
        unsigned (*result)(unsigned d, unsigned n, unsigned m);
    } rows[] = {
        {"AND", 0x4E201C00, [](unsigned, unsigned n, unsigned m) { return n & m; }},
        {"BIC", 0x4E601C00, [](unsigned, unsigned n, unsigned m) { return n & ~m; }},
        {"ORR", 0x4EA01C00, [](unsigned, unsigned n, unsigned m) { return n | m; }},
        {"ORN", 0x4EE01C00, [](unsigned, unsigned n, unsigned m) { return n | ~m; }},
        {"EOR", 0x6E201C00, [](unsigned, unsigned n, unsigned m) { return n ^ m; }},
        {"BSL", 0x6E601C00, [](unsigned d, unsigned n, unsigned m) { return (n & d) | (m & ~d); }},
        {"BIT", 0x6EA01C00, [](unsigned d, unsigned n, unsigned m) { return (n & m) | (d & ~m); }},
        {"BIF", 0x6EE01C00, [](unsigned d, unsigned n, unsigned m) { return (d & m) | (n & ~m); }},
    };
    // The table has the 128-bit words; clearing bit 30 makes them 64-bit ones. The function
    // captures by reference, so it must not be used after this iteration.
    for (const auto &row : rows)
        for (bool quad : {false, true})
            check(row.name, row.word & ~(U32{!quad} << 30), [&](Outcome &o, const Register &n, const Register &m) {
                // Each old byte of d is read before it is replaced, so no copy is needed. The cast
                // drops the high bits that ~ sets in an unsigned: for ORN with n = 0x0F and m =
                // 0xF0 the result 0xFFFFFF0F becomes 0x0F.
                for (unsigned i = 0; i < 16; ++i)
                    o.d[i] = i < 8 || quad ? static_cast<std::uint8_t>(row.result(o.d[i], n[i], m[i])) : 0;
            });
}

TEST_P(Vectors, CalculateAcrossSizes)
{
    // Long has two narrow sources and a wide result, Wide has a wide first source as well, and
    // Narrow has two wide sources and keeps the high half of each result.
    enum Shape { Long, Wide, Narrow };
    constexpr struct {
        const char *name;
        unsigned opcode, signs, sizes;
        Shape shape;
        Result result;
        // The width is that of the narrow elements, also for the Narrow rows. These shift right by
        // it, and the rounding ones first add half of the last place: with bytes, a sum of 0x0180
        // gives 1 for ADDHN, but 0x0180 + 0x80 = 0x0200 gives 2 for RADDHN.
        Int (*exact)(Int d, Int n, Int m, int width);
    } rows[] = {
        {"ADDL", 0, 3, upTo32, Long, Wraps, [](Int, Int n, Int m, int) { return n + m; }},
        {"ADDW", 1, 3, upTo32, Wide, Wraps, [](Int, Int n, Int m, int) { return n + m; }},
        {"SUBL", 2, 3, upTo32, Long, Wraps, [](Int, Int n, Int m, int) { return n - m; }},
        {"SUBW", 3, 3, upTo32, Wide, Wraps, [](Int, Int n, Int m, int) { return n - m; }},
        {"ADDHN", 4, 1, upTo32, Narrow, Wraps, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(n + m, -width); }},
        {"RADDHN", 4, 2, upTo32, Narrow, Wraps, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(n + m + (Int{1} << (width - 1)), -width); }},
        {"ABAL", 5, 3, upTo32, Long, Wraps, [](Int d, Int n, Int m, int) { return d + magnitude(n - m); }},
        {"SUBHN", 6, 1, upTo32, Narrow, Wraps, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(n - m, -width); }},
        {"RSUBHN", 6, 2, upTo32, Narrow, Wraps, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(n - m + (Int{1} << (width - 1)), -width); }},
        {"ABDL", 7, 3, upTo32, Long, Wraps, [](Int, Int n, Int m, int) { return magnitude(n - m); }},
        {"MLAL", 8, 3, upTo32, Long, Wraps, [](Int d, Int n, Int m, int) { return d + n * m; }},
        {"MLSL", 10, 3, upTo32, Long, Wraps, [](Int d, Int n, Int m, int) { return d - n * m; }},
        {"MULL", 12, 3, upTo32, Long, Wraps, [](Int, Int n, Int m, int) { return n * m; }},
        {"SQDMULL", 13, 1, words, Long, Saturates, [](Int, Int n, Int m, int) { return 2 * n * m; }},
    };
    // The size is that of the narrow elements. It ends at 32 bits because the wide ones are twice
    // as large.
    for (const auto &row : rows)
        for (unsigned u : {0u, 1u})
            for (unsigned size = 0; size < 3; ++size)
                for (bool upper : {false, true})
                    if ((row.signs >> u & 1) && (row.sizes >> size & 1))
                        check(row.name, 0x0E200000 | common(upper, u, size) | row.opcode << 12, [=](Outcome &o, const Register &n, const Register &m) {
                            // As many elements as fill 128 bits when wide, or 64 bits when narrow:
                            // 8, 4 or 2.
                            const unsigned count = 8u >> size, wide = size + 1, width = 8u << size;
                            const Register before = o.d;
                            for (unsigned i = 0; i < count; ++i) {
                                // With upper set, the narrow elements are those of the upper half.
                                // For 16-bit ones, count is 4 and the indices are 4 to 7. This
                                // selects sources for Long and Wide, but the target for Narrow.
                                const unsigned narrowIndex = i + (upper ? count : 0);
                                const Int first = row.shape == Long ? get(n, size, narrowIndex, !u) : get(n, wide, i, !u);
                                const Int second = row.shape == Narrow ? get(m, wide, i, !u) : get(m, size, narrowIndex, !u);
                                // No Narrow row uses the old destination, whose elements would not
                                // have the wide size anyway.
                                const Int old = row.shape == Narrow ? 0 : get(before, wide, i, !u);
                                const Int exact = row.exact(old, first, second, int(width));
                                // A Narrow result fills half of the register, and with upper set
                                // the lower half keeps its old value, which is why o.d isn't
                                // cleared first. Long results saturate at twice the width: SQDMULL
                                // of -32768 by itself gives 2^31, one more than a signed 32-bit
                                // element can hold.
                                if (row.shape == Narrow)
                                    put(o.d, size, narrowIndex, exact);
                                else
                                    put(o.d, wide, i, row.result == Wraps ? exact : o.saturate(exact, 2 * width, !u));
                            }
                            // Element 1 of size 3 is the upper 64 bits. Writing the lower half
                            // clears them, whereas writing the upper half leaves the other one
                            // alone.
                            if (row.shape == Narrow && !upper)
                                put(o.d, 3, 1, 0);
                        });
}

TEST_P(Vectors, ShiftByConstants)
{
    enum Kind { Right, Left, RightNarrow, LeftLong };
    // The amount is negative, at most -1, so that by + 1 never shifts left. For n = 5 and by = -1:
    // 5 + 1 = 6, halved to 3.
    const auto rounded = [](Int n, int by) { return timesPowerOfTwo(timesPowerOfTwo(n, by + 1) + 1, -1); };
    // Not constexpr, unlike the other tables, because of the std::function members. It is static
    // and thus built once, so its functions must not capture anything that belongs to a single run
    // by reference.
    static const struct {
        const char *name;
        unsigned opcode, signs;
        Kind kind;
        Result result;
        // Some rows capture the rounding function, and a lambda with captures doesn't convert to a
        // plain function pointer. Here by is positive for left shifts and negative for right ones.
        std::function<Int(Int d, Int n, int by, int width)> exact;
    } rows[] = {
        {"SHR", 0, 3, Right, Wraps, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SRA", 2, 3, Right, Wraps, [](Int d, Int n, int by, int) { return d + timesPowerOfTwo(n, by); }},
        {"RSHR", 4, 3, Right, Wraps, [=](Int, Int n, int by, int) { return rounded(n, by); }},
        {"RSRA", 6, 3, Right, Wraps, [=](Int d, Int n, int by, int) { return d + rounded(n, by); }},
        {"SRI", 8, 2, Right, Wraps, [](Int d, Int n, int by, int width) {
             // Keeps as many of the top bits of d as n is shifted by, and puts the shifted n below
             // them. With bytes and by = -3, d = 0xA7 is shifted right and left by 5 to give 0xA0,
             // n = 0x48 gives 0x09, and the result is 0xA9. A shift by the whole width leaves d
             // unchanged.
             return timesPowerOfTwo(timesPowerOfTwo(d, -width - by), width + by) + timesPowerOfTwo(n, by);
         }},
        {"SHL", 10, 1, Left, Wraps, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SLI", 10, 2, Left, Wraps, [](Int d, Int n, int by, int) {
             // Keeps the low bits of d that the shift leaves free, by subtracting d without them.
             // With by = 3, d = 0xA7 leaves 0xA7 - 0xA0 = 7, n = 0x12 gives 0x90, and the result
             // is 0x97.
             return timesPowerOfTwo(n, by) + (d - timesPowerOfTwo(timesPowerOfTwo(d, -by), by));
         }},
        {"QSHL", 14, 3, Left, Saturates, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SHRN", 16, 1, RightNarrow, Wraps, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"RSHRN", 17, 1, RightNarrow, Wraps, [=](Int, Int n, int by, int) { return rounded(n, by); }},
        {"QSHRN", 18, 3, RightNarrow, Saturates, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"QRSHRN", 19, 3, RightNarrow, Saturates, [=](Int, Int n, int by, int) { return rounded(n, by); }},
        {"SHLL, XTL", 20, 3, LeftLong, Wraps, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        // These take signed numbers, whatever U says.
        {"SQSHLU", 12, 4, Left, SaturatesUnsigned, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SQSHRUN", 16, 4, RightNarrow, SaturatesUnsigned, [](Int, Int n, int by, int) { return timesPowerOfTwo(n, by); }},
        {"SQRSHRUN", 17, 4, RightNarrow, SaturatesUnsigned, [=](Int, Int n, int by, int) { return rounded(n, by); }},
    };
    for (const auto &row : rows)
        for (unsigned u : {0u, 1u})
            for (unsigned size = 0; size < 4; ++size)
                for (bool quad : {false, true}) {
                    // Signs of 4 means that U must be set although the source is signed. Bits 0
                    // and 1 of 4 are clear, so the usual test would skip these rows.
                    const bool exists = row.signs == 4 ? u == 1 : row.signs >> u & 1;
                    // Hides the table of the same name above.
                    const bool sameSize = row.kind == Right || row.kind == Left;
                    // 64-bit elements have no wider partner to narrow from or lengthen to, and are
                    // checked in 128-bit vectors only.
                    if (!exists || (size == 3 && (!sameSize || !quad)))
                        continue;
                    const bool isSigned = !u || row.signs == 4;
                    const unsigned width = 8u << size;
                    const bool left = row.kind == Left || row.kind == LeftLong;
                    // Left shifts go from 0 to width - 1 and right shifts from 1 to width, so the
                    // first amount is the limit peculiar to each. For bytes these are 0, 1, 5, 7
                    // and 8, 1, 5, 7.
                    for (unsigned amount : {left ? 0 : width, 1u, width / 2 + 1, width - 1}) {
                        // Both formulas give width to 2 * width - 1, so the highest set bit tells
                        // the element size, and common gets a size of 0 below. For 16-bit
                        // elements, left by 5 is 21 and right by 5 is 27.
                        const U32 encoded = left ? width + amount : 2 * width - amount;
                        const int by = left ? int(amount) : -int(amount);
                        // There is no second register: its field has the amount.
                        const U32 word = 0x0F000400 | common(quad, u, 0) | encoded << 16 | row.opcode << 11;
                        // For equal sizes this counts the whole register, even for 64-bit vectors,
                        // whose upper elements are then cleared in the loop. Otherwise it counts
                        // the elements of one half.
                        const unsigned count = sameSize ? 16u >> size : 8u >> size;
                        // The size in the instruction is the narrow one: RightNarrow reads
                        // elements one size up, LeftLong writes them one size up.
                        const unsigned from = size + (row.kind == RightNarrow), to = size + (row.kind == LeftLong);
                        checkOneSource(row.name, word, [=](Outcome &o, const Register &n, const Register &) {
                            const Register before = o.d;
                            for (unsigned i = 0; i < count; ++i) {
                                // The 128-bit forms that change the size use the upper half of
                                // their narrow register: the source for LeftLong, the target for
                                // RightNarrow.
                                const unsigned offset = quad && !sameSize ? count : 0;
                                if (sameSize && !quad && i >= count / 2) {
                                    put(o.d, size, i, 0);
                                    continue;
                                }
                                const unsigned source = i + (row.kind == LeftLong ? offset : 0), target = i + (row.kind == RightNarrow ? offset : 0);
                                const Int exact = row.exact(get(before, to, target, isSigned && row.opcode != 10), get(n, from, source, isSigned), by, int(width));
                                // Unsigned limits apply to the rows with SaturatesUnsigned. SQSHLU
                                // of the bytes -1 and 100 by 1 gives -2, limited to 0, and 200,
                                // which fits; the signed QSHL would make 127 of the latter.
                                put(o.d, to, target, row.result == Wraps ? exact : o.saturate(exact, width, row.result == Saturates && isSigned));
                            }
                            if (row.kind == RightNarrow && !quad)
                                put(o.d, 3, 1, 0);
                        });
                    }
                }
}

TEST_P(Vectors, CalculateWithOneSource)
{
    // Each row has one value of signs, so the loops below need none for U: 1 means U clear, 2 and
    // 4 mean U set. NOT uses -1 - n, which flips every bit: 5 becomes -6, the byte 0xFA.
    constexpr struct {
        const char *name;
        unsigned opcode, signs, sizes;
        Result result;
        Int (*exact)(Int n, int width);
    } rows[] = {
        {"CLS", 4, 1, upTo32, Wraps, [](Int n, int width) {
             int same = 0;
             // Counts the bits below the top one that equal it. For the byte 0xF0 these are bits
             // 6, 5 and 4, so the result is 3. The limit of width - 1 also keeps the shift from
             // going negative when all bits are equal, as for 0 or -1.
             while (same < width - 1 && ((n >> (width - 2 - same)) & 1) == ((n >> (width - 1)) & 1))
                 ++same;
             return Int{same};
         }},
        {"CLZ", 4, 2, upTo32, Wraps, [](Int n, int width) {
             int zeros = 0;
             // The element is read unsigned here. The byte 0x10 gives 3, and zero stops at the
             // width, before the shift could go negative.
             while (zeros < width && !(n >> (width - 1 - zeros) & 1))
                 ++zeros;
             return Int{zeros};
         }},
        {"CNT", 5, 1, 1, Wraps, [](Int n, int) { return Int{__builtin_popcount(unsigned(n) & 255)}; }},
        {"NOT", 5, 2, 1, Wraps, [](Int n, int) { return -1 - n; }},
        {"SQABS", 7, 1, all, Saturates, [](Int n, int) { return magnitude(n); }},
        {"CMGT", 8, 1, all, Wraps, [](Int n, int) { return ones(n > 0); }},
        {"CMEQ", 9, 1, all, Wraps, [](Int n, int) { return ones(n == 0); }},
        {"CMLT", 10, 1, all, Wraps, [](Int n, int) { return ones(n < 0); }},
        {"ABS", 11, 1, all, Wraps, [](Int n, int) { return magnitude(n); }},
        // These take signed numbers, whatever U says.
        {"SQNEG", 7, 4, all, Saturates, [](Int n, int) { return -n; }},
        {"CMGE", 8, 4, all, Wraps, [](Int n, int) { return ones(n >= 0); }},
        {"CMLE", 9, 4, all, Wraps, [](Int n, int) { return ones(n <= 0); }},
        {"NEG", 11, 4, all, Wraps, [](Int n, int) { return -n; }},
    };
    for (const auto &row : rows)
        for (unsigned size = 0; size < 4; ++size)
            for (bool quad : {false, true}) {
                if (!(row.sizes >> size & 1) || (size == 3 && !quad))
                    continue;
                const bool isSigned = row.signs != 2;
                checkOneSource(row.name, 0x0E200800 | common(quad, row.signs != 1, size) | row.opcode << 12, [=](Outcome &o, const Register &n, const Register &) {
                    for (unsigned i = 0; i < 16u >> size; ++i) {
                        // In 64-bit vectors the elements of the upper half become zero instead of
                        // being calculated.
                        const Int exact = quad || i < 8u >> size ? row.exact(get(n, size, i, isSigned), 8 << size) : 0;
                        // The saturating rows, SQABS and SQNEG, are both signed: for the byte -128
                        // the exact 128 becomes 127.
                        put(o.d, size, i, row.result == Wraps ? exact : o.saturate(exact, 8u << size, true));
                    }
                });
            }
}

TEST_P(Vectors, NarrowAndAddPairs)
{
    for (unsigned size = 0; size < 3; ++size)
        for (bool quad : {false, true}) {
            // Reading and writing have separate signs because SQXTUN takes signed numbers to
            // unsigned limits. From 16 to 8 bits, 300 gives 255 for SQXTUN and UQXTN, 127 for
            // SQXTN, and for XTN its low byte, 44.
            constexpr struct {
                const char *name;
                unsigned opcode;
                bool u, readsSigned, writesSigned, saturates;
            } narrowings[] = {{"XTN", 18, false, false, false, false}, {"SQXTUN", 18, true, true, false, true},
                {"SQXTN", 20, false, true, true, true}, {"UQXTN", 20, true, false, false, true}};
            const unsigned count = 8u >> size, width = 8u << size;
            for (const auto &row : narrowings)
                checkOneSource(row.name, 0x0E200800 | common(quad, row.u, size) | row.opcode << 12, [=](Outcome &o, const Register &n, const Register &) {
                    for (unsigned i = 0; i < count; ++i) {
                        const Int value = get(n, size + 1, i, row.readsSigned);
                        put(o.d, size, i + (quad ? count : 0), row.saturates ? o.saturate(value, width, row.writesSigned) : value);
                    }
                    if (!quad)
                        put(o.d, 3, 1, 0);
                });
            // The forms for single elements don't depend on quad, so they are checked in just one
            // of its two iterations. XTN is left out as it doesn't saturate.
            for (const auto &row : narrowings)
                if (row.saturates && quad) // of one element
                    checkOneSource(row.name, 0x5E200800 | common(false, row.u, size) | row.opcode << 12, [=](Outcome &o, const Register &n, const Register &) {
                        o.d = {};
                        put(o.d, size, 0, o.saturate(get(n, size + 1, 0, row.readsSigned), width, row.writesSigned));
                    });
            for (bool u : {false, true}) {
                for (bool accumulates : {false, true})
                    checkOneSource(accumulates ? "ADALP" : "ADDLP", 0x0E200800 | common(quad, u, size) | (accumulates ? 6 : 2) << 12, [=](Outcome &o, const Register &n, const Register &) {
                        for (unsigned i = 0; i < 8u >> size; ++i) {
                            // Adds neighbours into an element of twice the size, so the bytes 200
                            // and 100 give 300 without loss. ADALP reads its old element here,
                            // before the next line replaces it.
                            const Int sum = get(n, size, 2 * i, !u) + get(n, size, 2 * i + 1, !u) + (accumulates ? get(o.d, size + 1, i, !u) : 0);
                            put(o.d, size + 1, i, quad || i < 4u >> size ? sum : 0);
                        }
                    });
                // SUQADD and USQADD: the source has the other kind of sign
                checkOneSource("UQADD", 0x0E200800 | common(quad, u, size) | 3 << 12, [=](Outcome &o, const Register &n, const Register &) {
                    // The destination has the sign that U selects, and the source the opposite
                    // one. With bytes, SUQADD of 100 and 200 gives 300, limited to 127; USQADD of
                    // 100 and -128 gives -28, limited to 0.
                    for (unsigned i = 0; i < 16u >> size; ++i)
                        put(o.d, size, i, quad || i < 8u >> size ? o.saturate(get(o.d, size, i, !u) + get(n, size, i, u), width, !u) : 0);
                });
            }
            // Shifts by the full width, which the SHLL with a constant can't do as its amounts end
            // at width - 1. The byte 0x81 becomes 0x8100. U is already part of the word.
            checkOneSource("SHLL", 0x2E213800 | common(quad, false, size), [=](Outcome &o, const Register &n, const Register &) {
                for (unsigned i = 0; i < count; ++i)
                    put(o.d, size + 1, i, get(n, size, i + (quad ? count : 0), false) << width);
            });
        }
}

TEST_P(Vectors, CalculateAcrossElements)
{
    // The order matters: the pairwise instructions below take their functions from rows 0, 1 and
    // 2.
    constexpr struct {
        const char *name;
        unsigned opcode, signs;
        bool isLong;
        Int (*combine)(Int a, Int b);
    } rows[] = {
        {"ADDLV", 3, 3, true, [](Int a, Int b) { return a + b; }},
        {"MAXV", 10, 3, false, [](Int a, Int b) { return a > b ? a : b; }},
        {"MINV", 26, 3, false, [](Int a, Int b) { return a < b ? a : b; }},
        {"ADDV", 27, 1, false, [](Int a, Int b) { return a + b; }},
    };
    for (const auto &row : rows)
        for (bool u : {false, true})
            for (unsigned size = 0; size < 3; ++size)
                for (bool quad : {false, true})
                    if ((row.signs >> u & 1) && (quad || size < 2))
                        checkOneSource(row.name, 0x0E300800 | common(quad, u, size) | row.opcode << 12, [=](Outcome &o, const Register &n, const Register &) {
                            // Starts with an element and not with 0, which would be wrong for the
                            // maximum of negative numbers or the minimum of positive ones.
                            Int value = get(n, size, 0, !u);
                            for (unsigned i = 1; i < (quad ? 16u : 8u) >> size; ++i)
                                value = row.combine(value, get(n, size, i, !u));
                            o.d = {};
                            // The result is a single element, of the next size for ADDLV: sixteen
                            // bytes of 255 add up to 4080.
                            put(o.d, size + row.isLong, 0, value);
                        });
    checkOneSource("ADDP to a scalar", 0x5EF1B800, [](Outcome &o, const Register &n, const Register &) {
        const Int sum = get(n, 3, 0, false) + get(n, 3, 1, false);
        o.d = {};
        put(o.d, 3, 0, sum);
    });
    // ADDP exists here without U only, so the condition below skips the other case. The capture
    // combine = combine is needed because C++17 lambdas can't capture structured bindings
    // directly.
    for (const auto &[name, opcode, combine] : {std::tuple{"ADDP", 23u, rows[0].combine}, {"MAXP", 20u, rows[1].combine}, {"MINP", 21u, rows[2].combine}})
        for (bool u : {false, true})
            for (unsigned size = 0; size < 3; ++size)
                for (bool quad : {false, true})
                    if (opcode != 23 || !u)
                        check(name, 0x0E200400 | common(quad, u, size) | opcode << 11, [=, combine = combine](Outcome &o, const Register &n, const Register &m) {
                            o.d = {};
                            // Pairs from n fill the lower half of the vector and those from m the
                            // upper half. With 16-bit elements in 128 bits, half is 4: n gives
                            // elements 0 to 3 and m gives 4 to 7.
                            const unsigned half = (quad ? 8u : 4u) >> size;
                            for (unsigned i = 0; i < half; ++i) {
                                put(o.d, size, i, combine(get(n, size, 2 * i, !u), get(n, size, 2 * i + 1, !u)));
                                put(o.d, size, i + half, combine(get(m, size, 2 * i, !u), get(m, size, 2 * i + 1, !u)));
                            }
                        });
}

TEST_P(Vectors, MultiplyByOneElement)
{
    constexpr struct {
        const char *name;
        unsigned opcode, signs;
        bool isLong;
        Result result;
        // Here d has the size of the result, while width is that of the sources. SQDMULH keeps the
        // high half of the doubled product: for 16 bits, 16384 by itself gives 8192, and -32768 by
        // itself gives 32768, limited to 32767.
        Int (*exact)(Int d, Int n, Int m, int width);
    } rows[] = {
        {"MLA", 0, 2, false, Wraps, [](Int d, Int n, Int m, int) { return d + n * m; }},
        {"MLS", 4, 2, false, Wraps, [](Int d, Int n, Int m, int) { return d - n * m; }},
        {"MUL", 8, 1, false, Wraps, [](Int, Int n, Int m, int) { return n * m; }},
        {"SQDMULH", 12, 1, false, Saturates, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(2 * n * m, -width); }},
        {"SQRDMULH", 13, 1, false, Saturates, [](Int, Int n, Int m, int width) { return timesPowerOfTwo(2 * n * m + (Int{1} << (width - 1)), -width); }},
        {"SQRDMLAH", 13, 2, false, Saturates, [](Int d, Int n, Int m, int width) { return d + timesPowerOfTwo(2 * n * m + (Int{1} << (width - 1)), -width); }},
        {"SQRDMLSH", 15, 2, false, Saturates, [](Int d, Int n, Int m, int width) { return d + timesPowerOfTwo(-2 * n * m + (Int{1} << (width - 1)), -width); }},
        {"MLAL", 2, 3, true, Wraps, [](Int d, Int n, Int m, int) { return d + n * m; }},
        {"MLSL", 6, 3, true, Wraps, [](Int d, Int n, Int m, int) { return d - n * m; }},
        {"MULL", 10, 3, true, Wraps, [](Int, Int n, Int m, int) { return n * m; }},
        {"SQDMULL", 11, 1, true, Saturates, [](Int, Int n, Int m, int) { return 2 * n * m; }},
    };
    for (const auto &row : rows)
        for (bool u : {false, true})
            for (unsigned size : {1u, 2u})
                for (bool quad : {false, true}) {
                    if (!(row.signs >> u & 1))
                        continue;
                    // The bits H, L and M hold the index. For 16-bit elements, M is part of it, so that the second source must be one of V0
                    // to V15, as here.
                    const unsigned index = size == 1 ? 5 : 2;
                    // Bit 11 is H, bit 21 is L and bit 20 is M. Index 5 is binary 101, so H and M
                    // are set; for 32-bit elements index 2 is binary 10, so H is set and L clear.
                    const U32 place = size == 1 ? (index >> 2) << 11 | (index & 3) << 20 : (index >> 1) << 11 | (index & 1) << 21;
                    // SQRDMLAH and SQRDMLSH have U set but are signed, so U alone doesn't decide.
                    const bool isSigned = !u || row.result == Saturates;
                    check(row.name, 0x0F000000 | common(quad, u, size) | place | row.opcode << 12, [=](Outcome &o, const Register &n, const Register &m) {
                        // Long results fill 128 bits whether quad is set or not; there, quad
                        // selects the half of n that is read.
                        const unsigned to = size + row.isLong, count = (quad || row.isLong ? 16u : 8u) >> to, width = 8u << size;
                        const Int second = get(m, size, index, isSigned);
                        for (unsigned i = 0; i < count; ++i) {
                            const Int first = get(n, size, i + (row.isLong && quad ? count : 0), isSigned);
                            const Int exact = row.exact(get(o.d, to, i, isSigned), first, second, int(width));
                            // The limits are those of the result, which is twice as wide as the
                            // sources for SQDMULL.
                            put(o.d, to, i, row.result == Wraps ? exact : o.saturate(exact, 8u << to, true));
                        }
                        if (!quad && !row.isLong)
                            put(o.d, 3, 1, 0);
                    });
                }
}

TEST_P(Vectors, AddProductsOfBytes)
{
    constexpr struct {
        const char *name;
        U32 word;
        // The matrix instructions treat each source as two rows of eight bytes and the destination
        // as two by two sums. The others add four products for each 32-bit element.
        bool firstSigned, secondSigned, isMatrix;
    } rows[] = {{"SDOT", 0x4E809400, true, true, false}, {"UDOT", 0x6E809400, false, false, false}, {"USDOT", 0x4E809C00, false, true, false},
        {"SMMLA", 0x4E80A400, true, true, true}, {"UMMLA", 0x6E80A400, false, false, true}, {"USMMLA", 0x4E80AC00, false, true, true}};
    for (const auto &row : rows)
        check(row.name, row.word, [&](Outcome &o, const Register &n, const Register &m) {
            for (unsigned i = 0; i < 4; ++i) {
                Int sum = get(o.d, 2, i, true);
                // For a matrix, element i combines row i / 2 of n with row i % 2 of m: element 2
                // uses bytes 8 to 15 of n and 0 to 7 of m. Otherwise element 2 uses bytes 8 to 11
                // of both.
                for (unsigned j = 0; j < (row.isMatrix ? 8 : 4); ++j)
                    sum += get(n, 0, row.isMatrix ? i / 2 * 8 + j : 4 * i + j, row.firstSigned)
                        * get(m, 0, row.isMatrix ? i % 2 * 8 + j : 4 * i + j, row.secondSigned);
                put(o.d, 2, i, sum);
            }
        });
}

} // namespace
