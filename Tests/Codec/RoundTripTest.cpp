#include "Codec/Categories.h"
#include "Codec/Codec.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdio>

using namespace Icodec;

namespace {

struct Words {
    std::uint64_t state = 1;
    std::uint32_t next()
    {
        state = state * 6364136223846793005u + 1442695040888963407u;
        return static_cast<std::uint32_t>(state >> 32);
    }
};

std::string hexadecimal(std::uint32_t word)
{
    char text[16];
    std::snprintf(text, sizeof text, "%08x", word);
    return text;
}

bool isSame(const GenericInstruction &a, const GenericInstruction &b)
{
    return a.category == b.category && a.operation == b.operation && a.registers == b.registers && a.immediate == b.immediate
        && a.operands == b.operands && a.qualifiers == b.qualifiers;
}

// Decodes random words and encodes them again, which must give the same word. Exceptions are words with what a record doesn't keep:
// - bits that should be zero or one and aren't, which makes the word UNPREDICTABLE;
// - other UNPREDICTABLE cases, such as write-back to a literal's base, a register whose number stands in the word twice, or registers that
// can't be in a list;
// - the second halfword after a 16-bit instruction;
// - in A64, registers that an instruction ignores, and rotations of logical constants by more than an element. Those words must give the
// same record when the result is decoded again, if they can be encoded at all.
void expectRoundTrips(CodecContext context, IsaMode isa, unsigned count)
{
    ASSERT_TRUE(context.selectIsa(isa));
    Words words;
    unsigned failures = 0, decoded = 0;
    for (unsigned index = 0; index < count && failures < 20; index++) {
        std::uint32_t word = words.next();
        if (isa == IsaMode::T32 && index % 2)
            word |= 0xe8000000; // half of the words of T32 have 32 bits
        if (isa == IsaMode::A64 && index % 2)
            word |= 0x0e000000; // half of the words of A64 are vector or floating-point instructions
        GenericInstruction record;
        decode(context, record, word);
        context.itState = 0;
        if (record.width() == Width::Narrow && !(record.status & IsTwoHalves))
            word &= 0xffff0000;
        if (record.category == Undefined)
            continue;
        GenericInstruction copy = record;
        std::uint32_t back = 0;
        const Result result = encode(context, copy, back);
        context.itState = 0;
        decoded++;
        GenericInstruction again;
        decode(context, again, back);
        context.itState = 0;
        const bool isLoose = record.status & (IsUnpredictable | IsUnpredictableIfStrict);
        if (isLoose ? !isError(result) && !isSame(record, again) : isError(result) || back != word) {
            failures++;
            ADD_FAILURE() << hexadecimal(word) << " becomes " << hexadecimal(back) << ": " << resultName(result);
        }
    }
    EXPECT_GT(decoded, count / 8);
}

} // namespace

TEST(RoundTrip, KeepsA32Words)
{
    expectRoundTrips({21, 21}, IsaMode::A32, 2'000'000);
    expectRoundTrips({8, 5}, IsaMode::A32, 200'000);
}

TEST(RoundTrip, KeepsT32Words)
{
    expectRoundTrips({21, 21}, IsaMode::T32, 2'000'000);
    expectRoundTrips({20, 16}, IsaMode::T32, 200'000);
    expectRoundTrips({4, 1}, IsaMode::T32, 200'000);
}

TEST(RoundTrip, KeepsA64Words)
{
    CodecContext withEverything(32, 30);
    for (unsigned extension : {16, 17, 20}) // atomics, cryptography, dot product
        withEverything.addExtension(extension);
    expectRoundTrips(withEverything, IsaMode::A64, 4'000'000);
    expectRoundTrips({23, 24}, IsaMode::A64, 500'000);
    expectRoundTrips({17, 24}, IsaMode::A64, 1'000'000); // the first encoding
}

// With these options, a move with a shift is decoded as the shift, and loads and stores on the stack as push and pop.
TEST(RoundTrip, KeepsWordsWithShiftsAndListsApart)
{
    CodecContext context(21, 21);
    context.options.shiftsApart = context.options.listsApart = true;
    expectRoundTrips(context, IsaMode::A32, 500'000);
    expectRoundTrips(context, IsaMode::T32, 500'000);
}

TEST(RoundTrip, KeepsWordsOfOtherCoprocessors)
{
    for (unsigned extension : {9, 11}) { // XScale, iWMMXt2
        CodecContext context(8, 1);
        context.addExtension(8); // division
        context.addExtension(extension);
        expectRoundTrips(context, IsaMode::A32, 1'000'000);
        expectRoundTrips(context, IsaMode::T32, 300'000);
    }
}
