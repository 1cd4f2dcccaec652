// Tests translated A64 instructions that move elements of vectors, also to and from memory.

#include "CodeGen/VectorTest.h"

namespace {

using VectorMoves = Vectors;
// Runs each test below twice, once per value of the fixture's bool parameter. The expectations
// don't look at the parameter, so both runs must give the same results.
INSTANTIATE_TEST_SUITE_P(HostInstructionsAndRoutines, VectorMoves, testing::Bool());

TEST_P(VectorMoves, PermuteElements)
{
    // "source" numbers the elements of n and m as one row, with m's starting at "count". For ZIP2
    // with four elements, i = 1 gives 1 * 4 + 0 + 1 * 4 / 2 = 6, which is element 2 of m.
    constexpr struct {
        const char *name;
        unsigned opcode;
        // The element of n, or with "count" added of m
        unsigned (*source)(unsigned i, unsigned count, unsigned second);
    } rows[] = {
        {"UZP", 1, [](unsigned i, unsigned, unsigned second) { return 2 * i + second; }},
        {"TRN", 2, [](unsigned i, unsigned count, unsigned second) { return i % 2 ? count + i - 1 + second : i + second; }},
        {"ZIP", 3, [](unsigned i, unsigned count, unsigned second) { return i % 2 * count + i / 2 + second * count / 2; }},
    };
    // A 64-bit register holds a single element of size 3, so that pair has no encoding and is left
    // out.
    for (const auto &row : rows)
        for (unsigned second : {0u, 1u})
            for (unsigned size = 0; size < 4; ++size)
                for (bool quad : {false, true})
                    if (quad || size < 3)
                        check(row.name, 0x0E000800 | common(quad, false, size) | second << 14 | row.opcode << 12, [=](Outcome &o, const Register &n, const Register &m) {
                            const unsigned count = (quad ? 16u : 8u) >> size;
                            // Clears the whole register first, because the 64-bit forms fill just
                            // the low 8 bytes and the upper half has to end up zero.
                            o.d = {};
                            for (unsigned i = 0; i < count; ++i) {
                                const unsigned source = row.source(i, count, second);
                                put(o.d, size, i, source < count ? get(n, size, source, false) : get(m, size, source - count, false));
                            }
                        });
}

TEST_P(VectorMoves, ReverseElementsAndBits)
{
    // "container" is the base-2 logarithm of the container's bytes, on the same scale as "size",
    // so the inner loop stops before elements become as large as the container.
    for (const auto &[name, opcode, u, container] : {std::tuple{"REV64", 0u, false, 3u}, {"REV32", 0u, true, 2u}, {"REV16", 1u, false, 1u}})
        for (unsigned size = 0; size < container; ++size)
            checkOneSource(name, 0x4E200800 | common(true, u, size) | opcode << 12, [=, container = container](Outcome &o, const Register &n, const Register &) {
                // Mirrors each element's place within its container. For REV32 on bytes there are
                // 4 per container, so byte 5 goes to 4 + (3 - 1) = 6. Every place is written once,
                // which is why o.d needs no clearing here.
                const unsigned perContainer = 1u << (container - size);
                for (unsigned i = 0; i < 16u >> size; ++i)
                    put(o.d, size, i / perContainer * perContainer + (perContainer - 1 - i % perContainer), get(n, size, i, false));
            });
    checkOneSource("RBIT", 0x6E605800, [](Outcome &o, const Register &n, const Register &) {
        for (unsigned i = 0; i < 16; ++i) {
            // The bits are combined with OR below, so the byte has to start from zero. Bit 0 of n
            // ends up as bit 7: 0x01 becomes 0x80.
            o.d[i] = 0;
            for (unsigned bit = 0; bit < 8; ++bit)
                o.d[i] = static_cast<std::uint8_t>(o.d[i] | (n[i] >> bit & 1) << (7 - bit));
        }
    });
}

TEST_P(VectorMoves, ExtractFromTwoRegisters)
{
    // "first" is a byte index into n, so the 64-bit form takes values below 8 only.
    for (bool quad : {false, true})
        for (unsigned first : {0u, 3u, 7u, 15u})
            if (quad || first < 8)
                check("EXT", 0x2E000000 | common(quad, false, 0) | first << 11, [=](Outcome &o, const Register &n, const Register &m) {
                    // Reads a window of "bytes" bytes from n followed by m. In the 64-bit form, m
                    // follows directly after byte 7 of n: with first = 7, byte 0 is n[7] and bytes
                    // 1 to 7 are m[0] to m[6].
                    const unsigned bytes = quad ? 16 : 8;
                    o.d = {};
                    for (unsigned i = 0; i < bytes; ++i)
                        o.d[i] = first + i < bytes ? n[first + i] : m[first + i - bytes];
                });
}

TEST_P(VectorMoves, LookBytesUpInTables)
{
    for (unsigned registers = 1; registers <= 4; ++registers)
        for (bool keeps : {false, true})
            for (bool quad : {false, true}) {
                // The table goes from the last register on to the first.
                constexpr unsigned table = 30, indexes = 5, target = 6;
                // The length field holds the number of table registers less one, and bit 12
                // chooses TBX, which keeps target bytes whose index is out of range.
                translator.translate({0x0E000000 | common(quad, false, 0) | indexes << 16 | (registers - 1) << 13 | U32{keeps} << 12 | table << 5 | target});
                std::uint8_t bytes[64];
                // Fills all four registers even for shorter tables. An index past the table's end
                // then meets random bytes, so a lookup that ran too far would show.
                for (unsigned i = 0; i < 4; ++i) {
                    v((table + i) % 32) = randomRegister();
                    std::memcpy(bytes + 16 * i, v((table + i) % 32).data(), 16);
                }
                // Has the last index inside and the first one outside every table length: 15 and
                // 16, 31 and 32, 47 and 48, 63 and 64. These lie in the low 8 bytes, so the 64-bit
                // forms use them too.
                v(indexes) = {0, 15, 16, 31, 32, 47, 48, 63, 64, 127, 128, 255, 1, 17, 33, 49};
                Register expected = v(target) = randomRegister();
                // With two registers, index 32 is out of range: TBL gives 0, TBX leaves the old
                // target byte. The upper half of a 64-bit form is zero in both cases, so that test
                // comes first.
                for (unsigned i = 0; i < 16; ++i) {
                    const unsigned index = v(indexes)[i];
                    if (i >= 8 && !quad)
                        expected[i] = 0;
                    else if (index < 16 * registers)
                        expected[i] = bytes[index];
                    else if (!keeps)
                        expected[i] = 0;
                }
                translator.machine.run();
                EXPECT_EQ(v(target), expected) << registers << (keeps ? " TBX" : " TBL") << quad;
            }
}

TEST_P(VectorMoves, CopyElements)
{
    auto &x = state.x;
    for (unsigned size = 0; size < 4; ++size) {
        const unsigned last = (16u >> size) - 1, bits = 8u << size;
        // The lowest set bit of this field gives the element size and the bits above it the index.
        // For size 2 the last element is 3 << 3 | 1 << 2 = 0b11100.
        const U32 lastElement = last << (size + 1) | 1u << size, firstElement = 1u << size;
        // Shifting down from all ones keeps the shift between 0 and 56. Building the mask as (1 <<
        // bits) - 1 would shift by 64 for size 3, which is undefined.
        const U64 mask = ~U64{0} >> (64 - bits);
        const Register source = v(1) = randomRegister();
        const U64 value = static_cast<U64>(get(source, size, last, false));
        // Returns what v2 held before the instruction ran. DUP replaces all of v2 and can ignore
        // that, but INS changes one element and needs the old value to build its expectation.
        const auto run = [&](U32 word) {
            v(2) = randomRegister();
            x[3] = 0x8182838485868788;
            const Register before = v(2);
            translator.translate({word});
            translator.machine.run();
            return before;
        };
        const auto replicated = [&](U64 element, unsigned count) {
            Register r{};
            for (unsigned i = 0; i < count; ++i)
                put(r, size, i, element);
            return r;
        };
        run(0x4E000400 | lastElement << 16 | 1 << 5 | 2);
        EXPECT_EQ(v(2), replicated(value, last + 1)) << "DUP (element) " << size;
        run(0x4E000C00 | firstElement << 16 | 3 << 5 | 2);
        EXPECT_EQ(v(2), replicated(x[3] & mask, last + 1)) << "DUP (general) " << size;
        // There is no form with one 64-bit element in a half register, so size 3 is skipped.
        // Elements past the low half are expected to be zero.
        if (size < 3) {
            run(0x0E000400 | lastElement << 16 | 1 << 5 | 2);
            EXPECT_EQ(v(2), replicated(value, (last + 1) / 2)) << "DUP to half a register " << size;
        }
        run(0x5E000400 | lastElement << 16 | 1 << 5 | 2);
        EXPECT_EQ(v(2), replicated(value, 1)) << "DUP (scalar) " << size;

        // The target index sits in the same field as above, while the source index has its own
        // field at bit 11, scaled by the element size: for size 1 it is 7 << 1 = 14.
        Register inserted = run(0x6E000400 | firstElement << 16 | last << size << 11 | 1 << 5 | 2);
        put(inserted, size, 0, value);
        EXPECT_EQ(v(2), inserted) << "INS (element) " << size;
        inserted = run(0x4E001C00 | lastElement << 16 | 3 << 5 | 2);
        put(inserted, size, last, x[3]);
        EXPECT_EQ(v(2), inserted) << "INS (general) " << size;

        // A 64-bit element needs the form with a 64-bit general register, chosen by bit 30. The
        // smaller sizes write 32 bits, and comparing all of x4 also checks that its upper half is
        // cleared.
        run((size == 3 ? 0x4E003C00 : 0x0E003C00) | lastElement << 16 | 1 << 5 | 4);
        EXPECT_EQ(x[4], value) << "UMOV " << size;
        if (size < 3) {
            // A byte 0x90 becomes 0xFFFFFFFFFFFFFF90 in the 64-bit form and 0x00000000FFFFFF90 in
            // the 32-bit one. Sizes that would not be widened have no SMOV, hence the two limits.
            const U64 extended = static_cast<U64>(get(source, size, last, true));
            run(0x4E002C00 | lastElement << 16 | 1 << 5 | 4);
            EXPECT_EQ(x[4], extended) << "SMOV to 64 bits " << size;
            if (size < 2) {
                run(0x0E002C00 | lastElement << 16 | 1 << 5 | 4);
                EXPECT_EQ(x[4], extended & 0xffffffff) << "SMOV to 32 bits " << size;
            }
        }
    }
}

TEST_P(VectorMoves, CombineWithConstants)
{
    // "result" works on one 64-bit half, so a 32-bit pattern appears twice in it. In the last row
    // each bit of the 8-bit constant 0x81 becomes a whole byte, which sets bytes 7 and 0.
    const struct {
        const char *name;
        U32 word;
        U64 (*result)(U64 old);
    } rows[] = {
        {"movi v0.4s, #0x81, lsl #8", 0x4F042420, [](U64) { return U64{0x0000810000008100}; }},
        {"mvni v0.4s, #0x81, lsl #8", 0x6F042420, [](U64) { return U64{0xffff7effffff7eff}; }},
        {"orr v0.4s, #0x81, lsl #8", 0x4F043420, [](U64 old) { return old | 0x0000810000008100; }},
        {"bic v0.4s, #0x81, lsl #8", 0x6F043420, [](U64 old) { return old & ~U64{0x0000810000008100}; }},
        {"movi v0.2d, #0xff00000000000ff", 0x6F04E420, [](U64) { return U64{0xff000000000000ff}; }},
    };
    for (const auto &row : rows) {
        // Random old contents show whether MOVI and MVNI replace everything, and give ORR and BIC
        // something to combine with. The copy is needed because the instruction overwrites v0.
        const Register before = v(0) = randomRegister();
        translator.translate({row.word});
        translator.machine.run();
        for (unsigned half : {0u, 1u})
            EXPECT_EQ(static_cast<U64>(get(v(0), 3, half, false)), row.result(static_cast<U64>(get(before, 3, half, false)))) << row.name;
    }
}

// --- Memory

// Structures of "members" elements lie one after the other; each member has a register, from 30 on to 0 and 1.
TEST_P(VectorMoves, LoadAndStoreStructures)
{
    // Either "members" or "repetitions" is 1 in each row, so their product is the number of
    // registers and r + m below numbers them without a gap.
    constexpr struct {
        unsigned opcode, members, repetitions;
    } rows[] = {{0, 4, 1}, {2, 1, 4}, {4, 3, 1}, {6, 1, 3}, {7, 1, 1}, {8, 2, 1}, {10, 1, 2}};
    auto &memory = translator.machine.memory;
    for (const auto &row : rows)
        for (unsigned size = 0; size < 4; ++size)
            for (bool quad : {false, true}) {
                // Structures of several members have no arrangement with a single 64-bit element
                // per register. With one member it exists and is tested.
                if (size == 3 && !quad && row.members > 1)
                    continue;
                SCOPED_TRACE(testing::Message() << "opcode " << row.opcode << ", size " << size << ", quad " << quad);
                const unsigned perRegister = (quad ? 16u : 8u) >> size, registers = row.members * row.repetitions;
                for (std::uint8_t &byte : memory.bytes)
                    byte = static_cast<std::uint8_t>(random());
                // Starts from zero, so the upper halves are expected to be cleared when the
                // registers are loaded with 64 bits.
                Register expected[4] = {};
                unsigned offset = 0;
                // Walks memory in order while the target register changes with every member. With
                // three members of size 1, element 2 of register 1 comes from offset (2 * 3 + 1) *
                // 2 = 14. At the end "offset" is the total size transferred.
                for (unsigned r = 0; r < row.repetitions; ++r)
                    for (unsigned i = 0; i < perRegister; ++i)
                        for (unsigned m = 0; m < row.members; ++m, offset += 1u << size)
                            std::memcpy(&expected[r + m][i << size], memory.bytes + offset, std::size_t{1} << size);
                // Load and step by the size, then store what was loaded after it and step by a register.
                const U32 common = U32{quad} << 30 | row.opcode << 12 | size << 10 | 5 << 5 | 30;
                // Register number 31 in the step field means the size transferred, and 6 means x6.
                // The load therefore leaves x5 at the end of the data, which is where the store
                // puts its copy.
                translator.translate({0x0CDF0000 | common, 0x0C860000 | common});
                state.x[5] = GuestMemory::base;
                state.x[6] = 1000;
                for (unsigned i = 0; i < 4; ++i)
                    v((30 + i) % 32) = randomRegister();
                translator.machine.run();
                for (unsigned i = 0; i < registers; ++i)
                    EXPECT_EQ(v((30 + i) % 32), expected[i]) << "register " << i;
                // Both steps add up here: the load's "offset" and the 1000 from x6.
                EXPECT_EQ(state.x[5], GuestMemory::base + offset + 1000);
                EXPECT_EQ(std::memcmp(memory.bytes, memory.bytes + offset, offset), 0);
            }
}

TEST_P(VectorMoves, LoadAndStoreSingleElements)
{
    auto &memory = translator.machine.memory;
    for (unsigned members = 1; members <= 4; ++members)
        for (unsigned size = 0; size < 4; ++size) {
            SCOPED_TRACE(testing::Message() << members << " members, size " << size);
            for (std::uint8_t &byte : memory.bytes)
                byte = static_cast<std::uint8_t>(random());
            // The byte position of the last element, with bit 0 set to mark size 3, which shares
            // its opcode with size 2. Size 2 gives 12 and size 3 gives 8 | 1 = 9.
            const unsigned last = (16u >> size) - 1, position = last << size | (size == 3), bytes = members << size;
            // The number of members less one is split, its high bit going to bit 13 and its low
            // bit to bit 21. Three members set bit 13 alone.
            const U32 which = ((members - 1) >> 1) << 13 | ((members - 1) & 1) << 21 | 5 << 5 | 30;
            // Bit 3 of the position goes to bit 30 and the lower three to bits 10 to 12, so index
            // and size share one field.
            const U32 element = which | (position >> 3) << 30 | (position & 7) << 10 | (size == 3 ? 2 : size) << 14;
            Register expected[4];
            // The other elements keep their random contents, because a single-element load must
            // not clear the rest of the register.
            for (unsigned i = 0; i < members; ++i) {
                expected[i] = v((30 + i) % 32) = randomRegister();
                std::memcpy(&expected[i][last << size], memory.bytes + (i << size), std::size_t{1} << size);
            }
            // The load steps x5 by "bytes" and the store has no step, so the copy lands right
            // behind the structure.
            translator.translate({0x0DDF0000 | element, 0x0D000000 | element});
            state.x[5] = GuestMemory::base;
            translator.machine.run();
            for (unsigned i = 0; i < members; ++i)
                EXPECT_EQ(v((30 + i) % 32), expected[i]) << "register " << i;
            EXPECT_EQ(std::memcmp(memory.bytes, memory.bytes + bytes, bytes), 0);

            // Loads one structure and repeats each member through its whole register. The store
            // above wrote behind the first "bytes" bytes, so these still hold the original data.
            translator.translate({0x4D40C000 | which | size << 10});
            state.x[5] = GuestMemory::base;
            translator.machine.run();
            for (unsigned i = 0; i < members; ++i)
                for (unsigned j = 0; j <= last; ++j)
                    EXPECT_EQ(std::memcmp(&v((30 + i) % 32)[j << size], memory.bytes + (i << size), std::size_t{1} << size), 0) << "replicated";
        }
}

// A load that fails leaves its registers and the base alone.
TEST_P(VectorMoves, FailedLoadsChangeNothing)
{
    for (U32 word : {0x3CC104A0u /* ldr q0, [x5], #16 */, 0xACC104A0u /* ldp q0, q1, [x5], #32 */, 0x4CDF00A0u /* ld4 {v0.16b-v3.16b}, [x5], #64 */}) {
        Register before[4];
        for (unsigned i = 0; i < 4; ++i)
            before[i] = v(i) = randomRegister();
        translator.translate({word});
        // An address outside the guest memory the other tests use. All three loads would step x5
        // if they succeeded.
        state.x[5] = 8;
        translator.machine.run();
        // Without this check, a load that silently did nothing would pass the comparisons below.
        EXPECT_NE(state.abortSyndrome, 0u);
        // Cleared so that the next word's check can't be met by a value left from this one.
        state.abortSyndrome = 0;
        for (unsigned i = 0; i < 4; ++i)
            EXPECT_EQ(v(i), before[i]) << std::hex << word;
        EXPECT_EQ(state.x[5], 8u);
    }
}

TEST_P(VectorMoves, LoadAndStoreRegistersOfAllSizes)
{
    auto &memory = translator.machine.memory;
    for (unsigned i = 0; i < 16; ++i)
        memory.bytes[i] = static_cast<std::uint8_t>(0x81 + i);
    constexpr struct {
        const char *load;
        // The store's offset is scaled by the access size, so the same 16 bytes are encoded as 16
        // for b0, 8 for h0 and 1 for q0.
        U32 loadWord, storeWord; // str to 16 bytes further on
        unsigned bytes;
    } rows[] = {
        {"ldr b0, [x5]", 0x3D4000A0, 0x3D0040A0, 1}, {"ldr h0, [x5]", 0x7D4000A0, 0x7D0020A0, 2},
        {"ldr s0, [x5]", 0xBD4000A0, 0xBD0010A0, 4}, {"ldr d0, [x5]", 0xFD4000A0, 0xFD0008A0, 8},
        {"ldr q0, [x5]", 0x3DC000A0, 0x3D8004A0, 16},
    };
    for (const auto &row : rows) {
        // Removes what the previous row stored, so each row has to write its own bytes.
        std::memset(memory.bytes + 16, 0, 32);
        v(0) = randomRegister();
        state.x[5] = GuestMemory::base;
        translator.translate({row.loadWord, row.storeWord});
        translator.machine.run();
        // The bytes past the loaded ones stay zero, as a scalar load clears the rest of the
        // register. The random value put in v0 beforehand makes that visible.
        Register expected{};
        std::memcpy(expected.data(), memory.bytes, row.bytes);
        EXPECT_EQ(v(0), expected) << row.load;
        EXPECT_EQ(std::memcmp(memory.bytes + 16, expected.data(), 16), 0) << row.load;
    }
}

// --- Cryptography: a plug-in that tells what it was given

void QUORIN_HOST_CALL noteAes(void *d, const void *n, U32 instruction)
{
    // Adds to the old first byte instead of replacing it, so the sum depends on d, n and the
    // instruction number alike. It wraps at 8 bits.
    Register &result = *static_cast<Register *>(d);
    result[0] = static_cast<std::uint8_t>(result[0] + static_cast<const Register *>(n)->at(0) + instruction);
}

void QUORIN_HOST_CALL noteRotation(void *d, const void *n, const void *m, U32 instruction, U32 immediate)
{
    *static_cast<Register *>(d) = {static_cast<const Register *>(n)->at(1), static_cast<const Register *>(m)->at(1),
        static_cast<std::uint8_t>(instruction), static_cast<std::uint8_t>(immediate)};
}

void QUORIN_HOST_CALL notePolynomials(void *d, const void *n, const void *m)
{
    // Puts the 8 bytes found at n and at m side by side, so the result shows which half of each
    // source register was handed over.
    std::memcpy(d, n, 8);
    std::memcpy(static_cast<std::uint8_t *>(d) + 8, m, 8);
}

TEST_P(VectorMoves, CryptographyIsComputedByAPlugIn)
{
    // Turns the features on in the core, so that the first run below fails for lack of a routine
    // and not because the instruction is absent.
    CoreFeatures &features = translator.machine.core.features;
    features.hasAes = features.hasPmull = features.hasSha1 = features.hasSha256 = true;
    features.cryptoFeatures.set(RuvelCrypto::CryptoFeatures2::Sha3, true);
    const Register n = v(1) = randomRegister(), m = v(2) = randomRegister(), d = v(0) = randomRegister();
    const auto run = [&](U32 word) {
        translator.translate({word});
        translator.machine.run();
    };
    run(0x4E284820); // aese v0.16b, v1.16b
    EXPECT_EQ(v(0), d) << "there is none yet";
    // 0x200 is the offset in the vector table for a synchronous exception taken from the current
    // level with its own stack pointer.
    EXPECT_EQ(state.pc & 0x7FF, 0x200u) << "UNDEFINED";

    features.cryptoRoutines = {.oneSource = noteAes, .twoSource = notePolynomials, .twoSourceTwoImmediates = noteRotation};
    run(0x4E284820);
    // The 4 is AESE's opcode field, bits 12 to 16 of the word. d[0] is still the old value because
    // the first attempt left v0 alone.
    EXPECT_EQ(v(0)[0], static_cast<std::uint8_t>(d[0] + n[0] + 4));
    run(0x4EE2E021); // pmull2 v1.1q, v1.2d, v2.2d
    EXPECT_EQ(get(v(1), 3, 0, false) == get(n, 3, 1, false) && get(v(1), 3, 1, false) == get(m, 3, 1, false), true);
    // PMULL2 wrote its result over v1, its own first source, so n has to be put back before XAR
    // reads it.
    v(1) = n;
    run(0xCE829C20); // xar v0.2d, v1.2d, v2.2d, #39
    EXPECT_EQ(v(0), (Register{n[1], m[1], 0, 39}));
}

} // namespace
