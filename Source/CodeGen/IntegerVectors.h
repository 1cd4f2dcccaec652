/*
 * Finds and executes the routines for vector instructions on integers. A find function picks an
 * entry of a compile-time table by operation, shape, size and sign; the entry builds a short-lived
 * Instruction, or calls sumProducts for dot and matrix products. Instruction widens the elements
 * of its sources to signed Numbers, calculates on all lanes at once, narrows the results and hands
 * them to storeResult. Limiting a result leaves a mark in hasSaturated, which writeHeld passes on
 * to the core's status. Everything stands in an unnamed namespace, so that the linker can't merge
 * the copies compiled for different hosts.
 */
#pragma once

#include "CodeGen/VectorRegisters.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>

// Routines for vector instructions on integers, written with the compiler's vector types: it finds instructions of the host for them, or
// does without. Files that include this are compiled for different hosts, and each has all routines: one for each operation, size of
// elements and sign.

namespace {

using enum VectorTwoSource;

// The bit of the status that records saturation. It is only ever set here, so it stays set over
// later instructions that don't saturate.
constexpr std::uint32_t saturationFlag = 1u << 27;

// Widths other than 8, 16, 32 and 64 give __int128, which is what wide calculations on 64-bit
// elements need.
template <unsigned width>
using Signed = std::conditional_t<width == 8, std::int8_t, std::conditional_t<width == 16, std::int16_t, std::conditional_t<width == 32, std::int32_t, std::conditional_t<width == 64, std::int64_t, __int128>>>>;
// conditional_t names both of its types even where one isn't chosen, so the width is held to 64
// there; std::make_unsigned needn't accept __int128.
template <unsigned width>
using Unsigned = std::conditional_t<width == 128, unsigned __int128, std::make_unsigned_t<Signed<std::min(width, 64u)>>>;

// Estimates of reciprocals, by the upper 9 bits of the number, from 256 on. Each is a fraction of 9 bits.
constexpr auto reciprocals = [] {
    std::array<std::uint16_t, 512> table{};
    // 2 * a + 1 is the middle of the numbers that share the index a. For a = 256, 524288 / 513 is
    // 1022, and (1022 + 1) / 2 gives 511; for a = 511 it is (512 + 1) / 2 = 256. Entries below 256
    // stay zero and aren't asked for, see estimateReciprocal.
    for (std::uint32_t a = 256; a < table.size(); ++a)
        table[a] = static_cast<std::uint16_t>(((1u << 19) / (2 * a + 1) + 1) / 2);
    return table;
}();

// The same for reciprocals of square roots, from 128 on
constexpr auto reciprocalSquareRoots = [] {
    std::array<std::uint16_t, 512> table{};
    for (std::uint32_t i = 128; i < table.size(); ++i) {
        // From 256 on, two neighbouring indexes share one entry, since i | 1 is the same for both:
        // 256 and 257 both give 514.
        const std::uint64_t a = i < 256 ? 2 * i + 1 : 2 * (i | 1);
        std::uint64_t b = 512;
        // Looks for the largest b with a * b * b below 2^28. Starting from 512 is right even for
        // the largest a, 1022. For i = 128, a is 257 and b ends at 1022, so that the entry is 511.
        while (a * (b + 1) * (b + 1) < 1u << 28)
            ++b;
        table[i] = static_cast<std::uint16_t>((b + 1) / 2);
    }
    return table;
}();

// Takes a 32-bit fraction. With its highest bit set, the index is from 256 to 511; smaller numbers
// have no entry and give all ones.
constexpr std::uint32_t estimateReciprocal(std::uint32_t number)
{
    // 0x80000000 has the index 256, whose entry 511 becomes 0xFF800000.
    return number >> 31 ? std::uint32_t{reciprocals[number >> 23]} << 23 : ~0u;
}

// One of the two highest bits must be set here, so the index is at least 128, where the table
// begins.
constexpr std::uint32_t estimateReciprocalSquareRoot(std::uint32_t number)
{
    return number >> 30 ? std::uint32_t{reciprocalSquareRoots[number >> 23]} << 23 : ~0u;
}

// Depends on the order of the enumerators: one that is inserted into either range counts as
// saturating, and changes both the choice of the number size in fitsElement and the path through
// twoSource.
constexpr bool saturates(VectorTwoSource operation)
{
    return operation == SaturatingAdd || operation == SaturatingSubtract || (operation >= SaturatingShift && operation <= SaturatingRoundingShiftToUnsigned)
        || (operation >= DoublingMultiply && operation <= DoublingMultiplySubtract);
}

// Executes a vector instruction. It calculates with numbers of the size of the widest elements, or with twice as many bits where
// intermediate results need them; results are cut to their size at the end. Numbers beyond the last element are zero, which never
// saturates.
template <unsigned size, bool isSigned, VectorShape shape, bool isWide>
class Instruction {
public:
    // Keeps references to both arguments, so an Instruction mustn't outlive the routine that
    // created it. It serves for one instruction, as hasSaturated isn't reset.
    Instruction(CoreState &core, const VectorOperands &operands)
        : core(core)
        , operands(operands)
    {
    }

    // The operation is a template argument, so each routine contains just its own branch.
    // Operations on pairs and saturating ones on 64-bit numbers without spare bits go elsewhere;
    // the rest compute on Numbers and leave the cutting to write.
    template <VectorTwoSource operation>
    void twoSource()
    {
        // withinPairs gives the operation to apply to the two members of each pair, and gives
        // other operations back unchanged.
        if constexpr (withinPairs(operation) != operation) {
            return combinePairs<withinPairs(operation)>();
        } else if constexpr (width == 64 && !isWide && saturates(operation)) {
            // Limits can't be found by comparison where the numbers have no spare bits, so this
            // path detects the overflow itself.
            return saturateLargest<operation>();
        } else {
            // For the shape Long the first source has elements of half the width, and only then
            // does upperHalf move the place that n is read from.
            const Numbers n = read<firstWidth>(source(operands.n, firstWidth == width)), m = readSecond();
            const auto readDestination = [this] { return read<resultWidth>(vectorAt(core, operands.d)); };
            const Number one = 1;
            // Half of the lowest unit that remains after resultWidth bits are dropped. With
            // results of 8 bits it is 128: a sum of 0x0180 becomes 0x0200, and its upper half 2
            // instead of 1.
            constexpr auto half = static_cast<Number>(Number{1} << (resultWidth - 1));
            if constexpr (operation == And) return write(n & m);
            if constexpr (operation == AndNot) return write(n & ~m);
            if constexpr (operation == Or) return write(n | m);
            if constexpr (operation == OrNot) return write(n | ~m);
            if constexpr (operation == Xor) return write(n ^ m);

            if constexpr (operation == Add) return write(n + m);
            if constexpr (operation == Subtract) return write(n - m);
            if constexpr (operation == SaturatingAdd) return writeSaturated(n + m);
            if constexpr (operation == SaturatingSubtract) return writeSaturated(n - m);
            // The numbers are wide here, so the carry isn't lost: for unsigned bytes, 255 + 255 =
            // 510 halves to 255.
            if constexpr (operation == HalvingAdd) return write((n + m) >> 1);
            if constexpr (operation == HalvingSubtract) return write((n - m) >> 1);
            if constexpr (operation == RoundingHalvingAdd) return write((n + m + one) >> 1);
            // The numbers have just the width of the sources here. A carry out of them belongs to
            // no result, and the copies of the sign that the shift brings in are cut off by write.
            if constexpr (operation == AddHighHalf) return write((n + m) >> resultWidth);
            if constexpr (operation == SubtractHighHalf) return write((n - m) >> resultWidth);
            if constexpr (operation == RoundingAddHighHalf) return write((n + m + half) >> resultWidth);
            if constexpr (operation == RoundingSubtractHighHalf) return write((n - m + half) >> resultWidth);
            if constexpr (operation == AbsoluteDifference) return write(absolute(n - m));
            if constexpr (operation == AccumulateAbsoluteDifference) return write(readDestination() + absolute(n - m));
            // Numbers are signed, so comparing unsigned elements by size needs spare bits:
            // widened, 200 is positive, while as a signed byte it would lie below 100. This holds
            // for the greater-than comparisons too.
            if constexpr (operation == Maximum) return write(choose(n < m, m, n));
            if constexpr (operation == Minimum) return write(choose(m < n, m, n));

            // Comparisons of vectors give -1 or 0 in each lane, which are the masks of all ones or
            // zeros that the result consists of.
            if constexpr (operation == TestBits) return write(Numbers((n & m) != 0));
            if constexpr (operation == Equal) return write(Numbers(n == m));
            if constexpr (operation == Greater) return write(Numbers(n > m));
            if constexpr (operation == GreaterOrEqual) return write(Numbers(n >= m));

            if constexpr (operation == SaturatingShift) return writeSaturated(shiftedFar(n, m, false));
            if constexpr (operation == SaturatingRoundingShift) return writeSaturated(shiftedFar(n, m, true));
            if constexpr (operation == SaturatingShiftToUnsigned) return writeSaturated<false>(shiftedFar(n, m, false));
            if constexpr (operation == SaturatingRoundingShiftToUnsigned) return writeSaturated<false>(shiftedFar(n, m, true));
            // Without wide numbers this is the shift of 64-bit elements; other sizes and shapes
            // have spare bits and take shifted.
            if constexpr (operation == Shift && !isWide) return write(shiftedLargest(n, m));
            if constexpr (operation == Shift) return write(shifted(n, m, false));
            if constexpr (operation == RoundingShift) return write(shifted(n, m, true));
            if constexpr (operation == AccumulateShifted) return write(readDestination() + shifted(n, m, false));
            if constexpr (operation == AccumulateRoundingShifted) return write(readDestination() + shifted(n, m, true));
            if constexpr (operation == InsertShifted) return write(inserted(readDestination(), n));

            // The product wraps to the width of the widest elements. For Long that is twice the
            // width of the factors, so nothing is lost.
            if constexpr (operation == Multiply) return write(product(n, m));
            // Goes through unsigned numbers, as overflow of signed ones is undefined.
            if constexpr (operation == MultiplyAdd) return write(wrapping(readDestination()) + wrapping(product(n, m)));
            if constexpr (operation == MultiplySubtract) return write(wrapping(readDestination()) - wrapping(product(n, m)));
            if constexpr (operation == PolynomialMultiply) {
                Numbers sum = {};
                // Multiplies without carries: for each bit set in m, n is shifted to its place and
                // combined by exclusive or. -(m >> bit & 1) is all ones or zero and selects the
                // term. 3 times 3 is 3 ^ 6 = 5.
                for (unsigned bit = 0; bit < 8; ++bit)
                    sum ^= n << bit & -(m >> bit & 1);
                return write(sum);
            }
            // Only the product of the two lowest numbers is too large: with halfwords, -32768 *
            // -32768 * 2 is 2^31, which is limited to 2^31 - 1.
            if constexpr (operation == DoublingMultiply) return writeSaturated(product(n, m) * 2);
            // Limits twice, and the first limit must be noted by itself. With a destination of -1
            // and a doubled product of 2^31, the product is held at 2^31 - 1 and the sum is 2^31 -
            // 2; limiting just once would give 2^31 - 1 and no saturation.
            if constexpr (operation == DoublingMultiplyAdd) return writeSaturated(readDestination() + saturated<isSigned>(product(n, m) * 2));
            if constexpr (operation == DoublingMultiplySubtract) return writeSaturated(readDestination() - saturated<isSigned>(product(n, m) * 2));
            // The upper half of a doubled product, which the last two add to the destination, or subtract from it, before they round.
            if constexpr (operation == DoublingMultiplyHigh) return writeSaturated(product(n, m) >> (width - 1));
            // Shifting by width - 1 instead of doubling first and shifting by width gives the same
            // bits, and 1 << (width - 2) is half of the remaining unit. For halfwords, -32768 *
            // -32768 gives 2^30 + 2^14, then 32768, which is limited to 32767.
            if constexpr (operation == RoundingDoublingMultiplyHigh) return writeSaturated((product(n, m) + (one << (width - 2))) >> (width - 1));
            // The destination is scaled up to the product, so that the sum is rounded once. This
            // still fits twice the width: for halfwords at most 32767 * 2^15 + 2^30 + 2^14, which
            // is 2^31 - 2^14.
            if constexpr (operation == RoundingDoublingMultiplyAddHigh)
                return writeSaturated((readDestination() * (one << (width - 1)) + product(n, m) + (one << (width - 2))) >> (width - 1));
            if constexpr (operation == RoundingDoublingMultiplySubtractHigh)
                return writeSaturated((readDestination() * (one << (width - 1)) - product(n, m) + (one << (width - 2))) >> (width - 1));
        }
    }

    // Combines all elements. Their order doesn't matter.
    template <VectorTwoSource operation>
    void acrossLanes()
    {
        // Holds elements of the source's own size. Here operands.count counts these, not the
        // results, and must be at least 1, as the first element is taken without a check.
        Element elements[bytesOfRegister / sizeof(Element)];
        std::memcpy(elements, vectorAt(core, operands.n), sizeof elements);
        Number result = elements[0];
        for (unsigned i = 1; i < operands.count; ++i) {
            const Number element = elements[i];
            // Sums wrap to the size of Number, which for Long is twice that of the elements:
            // sixteen bytes of 255 add up to 4080. Maximum and Minimum have wide numbers, which
            // makes unsigned elements compare correctly.
            result = static_cast<Number>(operation == Maximum ? std::max(result, element) : operation == Minimum ? std::min(result, element) : result + element);
        }
        // There is one result, in the lowest lane.
        write(Numbers{result}, 1);
    }

    // Adds signed numbers to unsigned ones, or unsigned numbers to signed ones.
    void saturatingAccumulate()
    {
        using OtherElement = std::conditional_t<isSigned, Unsigned<width>, Signed<width>>;
        // The destination has the instruction's sign and n the opposite one; after widening, both
        // are plain signed numbers. A signed byte 100 plus an unsigned 200 is 300 and is held at
        // 127; an unsigned 10 plus -20 is held at 0.
        writeSaturated(read<width>(vectorAt(core, operands.d)) + readAs<OtherElement>(vectorAt(core, operands.n), operands.count));
    }

    template <VectorOneSource operation>
    void oneSource()
    {
        using enum VectorOneSource;
        if constexpr (operation == AddPairs || operation == AccumulatePairs) { // Each pair is read as one number of twice the width.
            // Uses all lanes instead of operands.count, so the whole register is read; write then
            // limits how much is stored.
            const Numbers pairs = readAs<Signed<width>>(vectorAt(core, operands.n), lanes), ones = all((Number{1} << width / 2) - 1);
            constexpr unsigned above = numberWidth - width / 2;
            // The lower number of a pair is moved to the top and back to extend its sign; the
            // upper one needs a single shift. The signed bytes FE and 03 are read as 0x03FE, which
            // gives -2 and 3.
            const Numbers first = isSigned ? pairs << above >> above : pairs & ones, second = isSigned ? pairs >> width / 2 : pairs >> width / 2 & ones;
            return write(operation == AddPairs ? first + second : first + second + read<width>(vectorAt(core, operands.d)));
        } else if constexpr (width == 64 && !isWide && (operation == SaturatingAbsolute || operation == SaturatingNegate)) {
            // For the absolute value, negated holds n where it is negative and 0 elsewhere, so
            // that 0 - negated can overflow only for the lowest number.
            const Numbers n = read<width>(vectorAt(core, operands.n)), negated = operation == SaturatingNegate ? n : choose(n < 0, n, Numbers{});
            // Where negated equals n, the difference is the result; positive numbers under
            // SaturatingAbsolute differ from it and are kept. The lowest number becomes the
            // highest and is noted as saturated.
            return writeHeld(choose(negated == n, addLargest<true>(Numbers{}, negated), n));
        } else {
            const Numbers n = read<width>(vectorAt(core, operands.n));
            // n ^ n << 1 has a one wherever a bit differs from the one below it, so the zeros
            // above the first one count the copies of the sign. The lowest bit is set to end the
            // count at width - 1. The byte 0xF0 gives 0x11 and so 3.
            if constexpr (operation == CountLeadingSigns) return write(leadingZeros(((n ^ n << 1) | 1) & all(widest)));
            if constexpr (operation == CountLeadingZeros) return write(leadingZeros(n & all(widest)));
            if constexpr (operation == CountOnes) return write(ones(n & all(widest)));
            if constexpr (operation == Not) return write(~n);
            if constexpr (operation == ReverseBits) {
                // Swaps the halves of each byte, then pairs of bits, then single bits: 0x01
                // becomes 0x10, 0x40 and 0x80. The masks are those of bytes and also remove the
                // copies of the sign that right shifts bring in.
                const Numbers byPairs = (n & 0x0F) << 4 | (n >> 4 & 0x0F), bySingle = (byPairs & 0x33) << 2 | (byPairs >> 2 & 0x33);
                return write((bySingle & 0x55) << 1 | (bySingle >> 1 & 0x55));
            }
            // Wide numbers can hold the negated lowest element: the byte -128 becomes 128, which
            // is then limited to 127. Absolute and Negate, without spare bits or a limit, give
            // -128 again.
            if constexpr (operation == SaturatingAbsolute) return writeSaturated(absolute(n));
            if constexpr (operation == SaturatingNegate) return writeSaturated(-n);
            if constexpr (operation == Absolute) return write(absolute(n));
            if constexpr (operation == Negate) return write(-n);
            if constexpr (operation == IsNegativeOrZero) return write(Numbers(n <= 0));
            if constexpr (operation == IsNegative) return write(Numbers(n < 0));
            if constexpr (operation == IsZero) return write(Numbers(n == 0));
            if constexpr (operation == IsPositiveOrZero) return write(Numbers(n >= 0));
            if constexpr (operation == IsPositive) return write(Numbers(n > 0));
            if constexpr (operation == ReciprocalEstimate) return write(each(n, estimateReciprocal));
            if constexpr (operation == ReciprocalSquareRootEstimate) return write(each(n, estimateReciprocalSquareRoot));
        }
    }

private:
    static constexpr bool isSame = shape == VectorShape::Same;
    // size is that of the narrow elements wherever two sizes take part. With size 0, Long has
    // sources of 8 bits and a result of 16; Wide the same, but a first source of 16; Narrow has
    // sources of 16 and a result of 8.
    static constexpr unsigned width = 8u << (size + !isSame); // of the widest elements
    static constexpr unsigned firstWidth = shape == VectorShape::Long ? width / 2 : width;
    static constexpr unsigned secondWidth = isSame || shape == VectorShape::Narrow ? width : width / 2;
    static constexpr unsigned resultWidth = shape == VectorShape::Narrow ? width / 2 : width;
    // How many of the widest elements a register holds. All vectors here have this number of
    // lanes, so those of wide Numbers take twice the space of a register.
    static constexpr unsigned lanes = 8 * bytesOfRegister / width;
    // With wide numbers, 64-bit elements are calculated in __int128.
    static constexpr unsigned numberWidth = isWide ? 2 * width : width;

    using Element = std::conditional_t<isSigned, Signed<(8u << size)>, Unsigned<(8u << size)>>;
    using Number = Signed<numberWidth>;
    using Numbers [[gnu::vector_size(lanes * sizeof(Number)), gnu::aligned(bytesOfRegister)]] = Number;
    using WrappingNumbers [[gnu::vector_size(lanes * sizeof(Number)), gnu::aligned(bytesOfRegister)]] = Unsigned<numberWidth>;
    static constexpr auto widest = static_cast<Unsigned<width>>(~Unsigned<width>{0});

    using Pairs [[gnu::vector_size(sizeof(Numbers)), gnu::aligned(bytesOfRegister)]] = std::int32_t; // each is two numbers of 16 bits

    // --- Operands
    const std::byte *source(unsigned place, bool isWhole) const
    {
        // Only operands of half the width have an upper half to choose; whole ones start at the
        // register's beginning.
        return vectorAt(core, place) + (operands.upperHalf && !isWhole ? bytesOfRegister / 2 : 0);
    }
    // Converts in steps of twice or half the width, for which compilers write good code.
    template <class From, class Vector>
    static Numbers widened(Vector elements)
    {
        if constexpr (2 * sizeof(From) < sizeof(Number)) {
            using Wider = std::conditional_t<std::is_signed_v<From>, Signed<16 * sizeof(From)>, Unsigned<16 * sizeof(From)>>;
            using WiderElements [[gnu::vector_size(lanes * sizeof(Wider))]] = Wider;
            // The steps between keep the sign of From, so the value survives: an unsigned byte 200
            // stays 200 all the way, although Numbers are signed.
            return widened<Wider>(__builtin_convertvector(elements, WiderElements));
        } else {
            return __builtin_convertvector(elements, Numbers);
        }
    }
    template <class To, class From, class Vector>
    static auto narrowed(Vector numbers)
    {
        // Each step halves the size and drops the upper bits. The types are unsigned, as only the
        // bits count here.
        if constexpr (sizeof(To) < sizeof(From)) {
            using Narrower = Unsigned<4 * sizeof(From)>;
            using NarrowerElements [[gnu::vector_size(lanes * sizeof(Narrower))]] = Narrower;
            return narrowed<To, Narrower>(__builtin_convertvector(numbers, NarrowerElements));
        } else {
            return numbers;
        }
    }
    template <class From>
    static Numbers readAs(const std::byte *from, unsigned count)
    {
        using Elements [[gnu::vector_size(lanes * sizeof(From))]] = From;
        Elements elements;
        // For a shorter vector, just the bytes of its count elements are asked for from loadFirst.
        // count mustn't exceed lanes.
        if (count == lanes) {
            elements = loadAs<Elements>(from);
        } else {
            const RegisterHalves first = loadFirst(from, count * sizeof(From));
            std::memcpy(&elements, &first, sizeof elements);
        }
        return widened<From>(elements);
    }
    // The sign of the instruction decides how elements are widened, and with that how all later
    // comparisons turn out.
    template <unsigned elementWidth>
    Numbers read(const std::byte *from) const
    {
        return readAs<std::conditional_t<isSigned, Signed<elementWidth>, Unsigned<elementWidth>>>(from, operands.count);
    }
    Numbers readSecond() const
    {
        if (operands.second == VectorOperands::Vector)
            return read<secondWidth>(source(operands.m, secondWidth == width && !isSame));
        // Without a vector or an element, the second operand is the constant itself, such as a
        // shift amount, which is negative for shifts to the right.
        Number value = operands.index;
        if (operands.second == VectorOperands::Element) { // it may be the last one, so nothing after it is read
            Element element;
            // The index counts elements of the narrow size, so shifting it by size gives the
            // offset in bytes.
            std::memcpy(&element, vectorAt(core, operands.m) + (static_cast<unsigned>(operands.index) << size), sizeof element);
            value = element;
        }
        return all(value);
    }

    // --- Calculations
    template <class Value>
    static Numbers all(Value value) { return Numbers{} + static_cast<Number>(value); }
    // Works bit by bit, so where must be all ones or all zeros in each lane, as comparisons give
    // it.
    static Numbers choose(Numbers where, Numbers chosen, Numbers otherwise) { return (chosen & where) | (otherwise & ~where); }
    static Numbers absolute(Numbers numbers) { return choose(numbers < 0, -numbers, numbers); }
    static WrappingNumbers wrapping(Numbers numbers) { return WrappingNumbers(numbers); }
    // The lower bits of a product are the same for signed and unsigned factors, so unsigned ones
    // do for both, and may overflow.
    static Numbers product(Numbers a, Numbers b) { return Numbers(wrapping(a) * wrapping(b)); }
    template <class Calculation>
    static Numbers each(Numbers numbers, Calculation &&calculation)
    {
        // Runs over all lanes, also those beyond operands.count. The calculation gets the bits of
        // the element without its extended sign.
        for (unsigned i = 0; i < lanes; ++i)
            numbers[i] = static_cast<Number>(calculation(static_cast<Unsigned<width>>(numbers[i])));
        return numbers;
    }
    // Counts ones by adding neighbouring groups of 1, 2 and 4 bits, then the bytes. Bits above
    // width must be clear, which the callers ensure by masking with widest.
    static Numbers ones(Numbers n)
    {
        // Repeats a byte over the element: for 16 bits, 0xFFFF / 255 is 0x0101, and times 0x55 it
        // is 0x5555.
        const auto everywhere = [](unsigned byte) { return all(static_cast<Number>(widest / 255 * byte)); };
        n -= n >> 1 & everywhere(0x55);
        n = (n & everywhere(0x33)) + (n >> 2 & everywhere(0x33));
        n = (n + (n >> 4)) & everywhere(0x0F);
        // Gathers the sums of all bytes in the lowest one. For 0x0F01 the bytes hold 4 and 1, and
        // 0x0401 becomes 0x0405.
        for (unsigned bits = 8; bits < width; bits *= 2)
            n += n >> bits;
        // Drops the partial sums left in the upper bytes. Seven bits are enough for the largest
        // count, 64.
        return n & 0x7F;
    }
    static Numbers leadingZeros(Numbers n)
    {
        // Copies the highest one to all places below it, so that only leading zeros remain zero.
        // The byte 0x10 becomes 0x1F, and 8 - 5 = 3; zero stays zero and gives the whole width.
        for (unsigned bits = 1; bits < width; bits *= 2)
            n |= n >> bits;
        return all(width) - ones(n);
    }

    // Combines neighbours: the elements of the first source, then those of the second
    template <VectorTwoSource operation>
    void combinePairs()
    {
        Element elements[2 * lanes], first[lanes], second[lanes];
        std::memcpy(elements, vectorAt(core, operands.n), bytesOfRegister);
        // The elements of m follow directly on the count elements of n, and overwrite what was
        // copied beyond them. With four elements in each source, results 0 and 1 come from n, 2
        // and 3 from m.
        std::memcpy(elements + operands.count, vectorAt(core, operands.m), bytesOfRegister);
        for (unsigned i = 0; i < lanes; ++i) {
            first[i] = elements[2 * i];
            second[i] = elements[2 * i + 1];
        }
        const auto place = [](const Element *of) { return reinterpret_cast<const std::byte *>(of); };
        const Numbers n = readAs<Element>(place(first), lanes), m = readAs<Element>(place(second), lanes);
        write(operation == Maximum ? choose(n < m, m, n) : operation == Minimum ? choose(m < n, m, n) : n + m);
    }

    // Limits numbers to what an element of the result can hold.
    template <bool resultIsSigned>
    Numbers saturated(Numbers numbers)
    {
        // Being a Number, it makes the shifts below happen in the wide type.
        const Number one = 1;
        // resultIsSigned counts as 1 or 0 in the shift: results of 8 bits are held within -128 to
        // 127, or 0 to 255. Numbers must have more bits than the result, or the limits themselves
        // would overflow.
        const Numbers lowest = all(resultIsSigned ? -(one << (resultWidth - 1)) : 0), highest = all((one << (resultWidth - resultIsSigned)) - one);
        const Numbers held = choose(numbers < lowest, lowest, choose(numbers > highest, highest, numbers));
        // The difference has bits set just where a number was limited.
        noteSaturation(held ^ numbers);
        return held;
    }
    void noteSaturation(Numbers changes)
    {
        std::uint64_t parts[sizeof changes / 8], found = 0;
        std::memcpy(parts, &changes, sizeof parts);
        for (const std::uint64_t part : parts)
            found |= part;
        // Adds to what was found before, since an instruction can limit twice, as
        // DoublingMultiplyAdd does.
        hasSaturated |= found != 0;
    }

    // For elements of 64 bits, there are no wider numbers: sums themselves must tell whether they fit.
    template <VectorTwoSource operation>
    void saturateLargest()
    {
        const Numbers n = read<firstWidth>(source(operands.n, firstWidth == width));
        if constexpr (operation == SaturatingAdd || operation == SaturatingSubtract) {
            writeHeld(addLargest<operation == SaturatingSubtract>(n, readSecond()));
        } else if constexpr (operation >= DoublingMultiply && operation <= DoublingMultiplySubtract) {
            // The product of two 32-bit numbers fits 64 bits, but its double may not: (-2^31)^2 is
            // 2^62, and adding it to itself goes beyond the highest number. Adding with addLargest
            // notices this.
            const Numbers halfOfIt = product(n, readSecond()), doubled = addLargest(halfOfIt, halfOfIt);
            writeHeld(operation == DoublingMultiply ? doubled : addLargest<operation == DoublingMultiplySubtract>(read<width>(vectorAt(core, operands.d)), doubled));
        } else { // right shifts whose results have half the size
            constexpr bool rounds = operation == SaturatingRoundingShift || operation == SaturatingRoundingShiftToUnsigned;
            constexpr bool toUnsigned = operation == SaturatingShiftToUnsigned || operation == SaturatingRoundingShiftToUnsigned;
            // The result has 32 bits while the numbers have 64, so here comparing with the limits
            // works again.
            writeSaturated<isSigned && !toUnsigned>(shiftLargestRight(n, rounds));
        }
    }
    template <bool subtracts = false>
    Numbers addLargest(Numbers a, Numbers b)
    {
        // Wraps on purpose; the tests below compare the wrapped sum with its operands.
        const Numbers sum = Numbers(subtracts ? wrapping(a) - wrapping(b) : wrapping(a) + wrapping(b));
        Numbers isTooLarge, limit;
        if constexpr (isSigned) {
            // A signed sum has overflowed if its sign differs from that of both operands; a
            // difference, if the operands have different signs and its own isn't that of a. The
            // highest bit of the expression tells this.
            isTooLarge = Numbers(((a ^ sum) & (subtracts ? a ^ b : b ^ sum)) < 0);
            // An overflow goes in the direction of a: all ones turn the highest number into the
            // lowest where a is negative.
            limit = Numbers(a < 0) ^ all(std::numeric_limits<Number>::max());
        } else {
            // An unsigned sum that wrapped is smaller than either operand, and a difference wraps
            // where b is larger. The limits are all ones and zero.
            isTooLarge = subtracts ? Numbers(wrapping(a) < wrapping(b)) : Numbers(wrapping(sum) < wrapping(a));
            limit = subtracts ? Numbers{} : ~Numbers{};
        }
        noteSaturation(isTooLarge);
        return choose(isTooLarge, limit, sum);
    }
    static Numbers shiftedLargest(Numbers n, Numbers by)
    {
        // The lowest byte of the amount counts, with its sign: 0x1FF means -1. Both amounts are
        // kept within 0 to 63, since shifting by 64 or more is undefined; the lanes concerned are
        // put right afterwards.
        const Numbers amounts = by << 56 >> 56, left = amounts & 63, right = choose(amounts < -63, all(63), -amounts) & 63;
        const Numbers toLeft = Numbers(wrapping(n) << wrapping(left)) & Numbers(amounts < 64);
        // Signed numbers shifted by 64 or more end as copies of their sign, as a shift by 63 gives
        // them, while unsigned ones must become zero.
        const Numbers toRight = isSigned ? shiftedRight(n, right) : Numbers(wrapping(n) >> wrapping(right)) & Numbers(amounts > -64);
        return choose(amounts < 0, toRight, toLeft);
    }
    // Shifts right by a constant, for results of half the size.
    Numbers shiftLargestRight(Numbers n, bool rounds) const
    {
        const int amount = -operands.index;
        const auto by = [&](int bits) { return isSigned ? shiftedRight(n, all(bits)) : Numbers(wrapping(n) >> bits); };
        // Rounds by adding the last bit shifted out: 7 by 1 is 3 + 1 = 4. Adding half before the
        // shift could overflow, as there are no spare bits. An amount of 0 shifts nothing out and
        // must not reach by(-1).
        const Numbers result = by(amount) + (rounds && amount ? by(amount - 1) & 1 : Numbers{});
        // An unsigned result with its highest bit set looks negative to the comparisons in
        // saturated and would be held at 0. It is replaced by the highest signed number, which is
        // still too large for 32 bits and so is limited upwards.
        return isSigned ? result : choose(result < 0, all(std::numeric_limits<Number>::max()), result);
    }

    // Hosts can't shift halfwords by different amounts, nor signed 64-bit numbers to the right.
    static Numbers shiftedLeft(Numbers numbers, Numbers by)
    {
        // Shifts halfwords in pairs, as 32-bit numbers, and joins the two results. The masks keep
        // bits of the lower halfword out of the upper one. Amounts mustn't be negative.
        if constexpr (numberWidth == 16) {
            const Pairs n = Pairs(numbers), amounts = Pairs(by);
            return Numbers((n << (amounts & 0xFFFF) & 0xFFFF) | (n & ~0xFFFF) << (amounts >> 16));
        } else {
            return numbers << by;
        }
    }
    static Numbers shiftedRight(Numbers numbers, Numbers by)
    {
        if constexpr (numberWidth == 16) {
            const Pairs n = Pairs(numbers), amounts = Pairs(by);
            // The lower halfword first gets its own sign extended, or bits of the upper one would
            // move into it.
            return Numbers((n << 16 >> 16 >> (amounts & 0xFFFF) & 0xFFFF) | (n >> (amounts >> 16) & ~0xFFFF));
        } else if constexpr (numberWidth == 64) {
            // Flipping the sign bit makes the number unsigned with an offset of 2^63; after an
            // unsigned shift, the equally shifted offset is taken away. For -8 by 1: 2^63 - 8
            // becomes 2^62 - 4, and less 2^62 that is -4.
            const WrappingNumbers sign = WrappingNumbers{} + (std::uint64_t{1} << 63), amounts = wrapping(by);
            return Numbers(((wrapping(numbers) ^ sign) >> amounts) - (sign >> amounts));
        } else {
            return numbers >> by;
        }
    }
    // Shifts to the left, or to the right where the amount is negative. Only the lowest byte of an element counts as its amount.
    static Numbers shifted(Numbers numbers, Numbers by, bool rounds)
    {
        constexpr Number most = width;
        const Numbers amounts = by << (numberWidth - 8) >> (numberWidth - 8);
        // At most one of the two amounts is not zero. Shifts to the right end at width + 1: by
        // then a rounded number is 0 and an unrounded one 0 or -1, as for all larger amounts.
        // Ending at width would be wrong: the byte 255, rounded, gives (255 + 128) >> 8 = 1.
        const Numbers left = choose(amounts < 0, Numbers{}, amounts & (width - 1)), right = choose(amounts > 0, Numbers{}, choose(amounts < -most - 1, all(most + 1), -amounts));
        // Half of the unit that remains, and zero where nothing is shifted to the right, since 1
        // >> 1 is 0.
        const Numbers half = rounds ? shiftedLeft(all(1), right) >> 1 : Numbers{};
        // left was reduced modulo the width, so a shift by 8 left a byte unchanged; the mask
        // clears such lanes.
        return shiftedRight(shiftedLeft(numbers, left) + half, right) & ~Numbers(amounts >= most);
    }
    // The same for shifts that saturate. Where the amount leaves no bits that could show the overflow, the result is certainly too large,
    // with the same sign.
    static Numbers shiftedFar(Numbers numbers, Numbers by, bool rounds)
    {
        const Numbers amounts = by << (numberWidth - 8) >> (numberWidth - 8);
        // Comparisons give -1 for true, so this is 2^width for positive numbers, -2^width for
        // negative ones and 0 for zero. The byte 1 shifted by 8 gives 256, which saturated then
        // limits.
        const Numbers beyond = (Numbers(numbers < 0) - Numbers(numbers > 0)) * (Number{1} << width);
        // Smaller amounts lose nothing in wide numbers: 255 << 7 is 32640 and fits 16 bits.
        return choose(amounts >= Number{width}, beyond, shifted(numbers, by, rounds));
    }
    // Shifts all elements by the same amount. The destination keeps the bits that this leaves free.
    Numbers inserted(Numbers d, Numbers n) const
    {
        const int amount = operands.index;
        const WrappingNumbers bits = wrapping(n), ones = ~WrappingNumbers{};
        // Nothing of n would arrive, and a shift by the whole width is undefined.
        if (amount <= -static_cast<int>(width))
            return d;
        // Shifting all ones in the same way shows which bits the moved number covers. For bytes
        // and an amount of 4, 0xAB becomes 0xB0 and the destination keeps its lower four bits; for
        // -4 it becomes 0x0A and the upper four are kept.
        const WrappingNumbers moved = amount >= 0 ? bits << amount : bits >> -amount, free = ~(amount >= 0 ? ones << amount : ones >> -amount);
        return Numbers(moved | (wrapping(d) & free));
    }

    // --- Results
    template <class Kind>
    void write(Kind numbers) { write(Numbers(numbers), operands.count); }
    // The sign of the limits can differ from that of the numbers: signed numbers shifted to
    // unsigned results are held at 0 from below.
    template <bool resultIsSigned = isSigned>
    void writeSaturated(Numbers numbers)
    {
        writeHeld(saturated<resultIsSigned>(numbers));
    }
    // Takes numbers that already fit. Results that can saturate must end here, not in write, or
    // the saturation is lost.
    void writeHeld(Numbers numbers)
    {
        write(numbers);
        // Leaves out the call where the flag is set already, as setting it again changes nothing.
        if (hasSaturated && !(core.fpscrStatus & saturationFlag))
            core.accumulateFpscrStatus(saturationFlag);
    }
    void write(Numbers numbers, unsigned count)
    {
        const auto elements = narrowed<Unsigned<resultWidth>, Number>(numbers);
        static_assert(sizeof elements <= bytesOfRegister);
        // Narrow results fill only half of a register, so the rest must be zero before they are
        // copied in.
        RegisterHalves halves = {};
        std::memcpy(&halves, &elements, sizeof elements);
        storeResult(core, operands, halves, count * resultWidth / 8);
    }

    CoreState &core;
    const VectorOperands &operands;
    // Collected by noteSaturation over all lanes, and read once by writeHeld.
    bool hasSaturated = false;
};

// Adds products of bytes: for each sum the four in its place, or for matrices those of a row of n and a row of m, which have two rows of
// eight bytes.
template <class First, class Second, bool isMatrix>
void sumProducts(CoreState &core, const VectorOperands &operands)
{
    // Copies all three registers before the result is stored, so the destination may also be a
    // source.
    First n[bytesOfRegister];
    Second m[bytesOfRegister];
    std::uint32_t sums[4];
    std::memcpy(n, vectorAt(core, operands.n), sizeof n);
    std::memcpy(m, vectorAt(core, operands.m), sizeof m);
    std::memcpy(sums, vectorAt(core, operands.d), sizeof sums);
    const auto addProducts = [&](std::uint32_t &sum, unsigned first, unsigned second, unsigned length) {
        std::int32_t added = 0;
        // Eight products of bytes stay within 32 bits: 8 * 255 * 255 is 520200. Only the addition
        // to the old sum can overflow, and it wraps, being unsigned.
        for (unsigned j = 0; j < length; ++j)
            added += n[first + j] * m[second + j];
        sum += static_cast<std::uint32_t>(added);
    };
    // Sum i takes row i / 2 of n and row i % 2 of m: sum 2 uses the bytes from 8 on of n and the
    // first eight of m. With an element, all sums share one group of four bytes of m: index 2
    // means the bytes 8 to 11.
    if (isMatrix)
        for (unsigned i = 0; i < 4; ++i)
            addProducts(sums[i], i / 2 * 8, i % 2 * 8, 8);
    else if (operands.second == VectorOperands::Element)
        for (unsigned i = 0; i < 4; ++i)
            addProducts(sums[i], 4 * i, 4 * static_cast<unsigned>(operands.index), 4);
    else
        for (unsigned i = 0; i < 4; ++i)
            addProducts(sums[i], 4 * i, 4 * i, 4);
    storeResult(core, operands, std::bit_cast<RegisterHalves>(sums), operands.count * sizeof *sums);
}

// --- The routines

constexpr bool hasInstruction(VectorTwoSource operation, VectorShape shape)
{
    // Like the tests below, this compares positions in the enumeration, so moving or inserting an
    // enumerator changes which routines exist.
    if (operation >= DotProduct && operation <= MixedSignMatrixMultiply)
        return shape == VectorShape::Same;
    const bool isMultiplication = operation >= Multiply && operation <= DoublingMultiplySubtract && operation != MultiplyExtended && operation != Divide;
    const bool isHighHalf = operation >= AddHighHalf && operation <= RoundingSubtractHighHalf;
    const bool isSum = operation == Add || operation == Subtract;
    switch (shape) {
    case VectorShape::Long: return isSum || operation == AbsoluteDifference || operation == AccumulateAbsoluteDifference || isMultiplication || operation == Shift;
    case VectorShape::Wide: return isSum;
    case VectorShape::Narrow: return isHighHalf || (operation >= Shift && operation <= SaturatingRoundingShiftToUnsigned);
    // For elements of one size, the operations that need two sizes are left out.
    default: return !isHighHalf && !(operation >= DoublingMultiply && operation <= DoublingMultiplySubtract) && (operation <= RoundingDoublingMultiplySubtractHigh)
            && !(operation >= SelectByDestination && operation <= InsertWhereClear) && operation != MultiplyExtended && operation != Divide
            && operation != MaximumNumber && operation != MinimumNumber && operation != MaximumNumberPairwise && operation != MinimumNumberPairwise
            && operation != AbsoluteGreater && operation != AbsoluteGreaterOrEqual;
    }
}

// Whether the operation can calculate with the elements' own size. Wider numbers are slow beyond 64 bits.
constexpr bool fitsElement(VectorOneSource operation, unsigned size)
{
    // Negating the lowest element needs one more bit; with 64 bits, oneSource detects that case
    // itself.
    return size == 3 || (operation != VectorOneSource::SaturatingAbsolute && operation != VectorOneSource::SaturatingNegate);
}
constexpr bool fitsElement(VectorTwoSource operation, VectorShape shape, unsigned size)
{
    const bool isHighHalf = operation >= AddHighHalf && operation <= RoundingSubtractHighHalf;
    const bool isProduct = operation >= Multiply && operation <= MultiplySubtract, isDifference = operation == AbsoluteDifference || operation == AccumulateAbsoluteDifference;
    // At 64 bits shiftedLargest manages without wider numbers; smaller elements take the general
    // way.
    if (operation == Shift && shape == VectorShape::Same)
        return size == 3;
    if (saturates(operation)) // only where the widest elements have 64 bits, except for shifts that don't narrow
        return size == 3 ? operation < SaturatingShift : size == 2 && shape != VectorShape::Same;
    // For these the lower bits are right even if the calculation wraps, or the sign doesn't
    // matter. A difference fits for Long because its sources have half the width.
    return operation <= Xor || operation == Add || operation == Subtract || operation == AddPairwise || isHighHalf || isProduct || operation == TestBits
        || operation == Equal || operation == InsertShifted || (isDifference && shape == VectorShape::Long);
}

// All calls are inlined, so that the compiler can use what is constant for the instruction.
template <auto operation, VectorShape shape, unsigned size, bool isSigned>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL execute(CoreState *core, VectorOperands operands)
{
    if constexpr (std::is_same_v<decltype(operation), VectorOneSource>) {
        Instruction<size, isSigned, shape, !fitsElement(operation, size)>(*core, operands).template oneSource<operation>();
    } else if constexpr (operation >= DotProduct && operation <= MixedSignMatrixMultiply) {
        // The sources of mixed products have opposite signs: the first has the instruction's sign,
        // the second the other.
        constexpr bool isMixed = operation == MixedSignDotProduct || operation == MixedSignMatrixMultiply;
        using First = std::conditional_t<isSigned, std::int8_t, std::uint8_t>;
        using Second = std::conditional_t<isSigned != isMixed, std::int8_t, std::uint8_t>;
        sumProducts<First, Second, operation == MatrixMultiply || operation == MixedSignMatrixMultiply>(*core, operands);
    } else {
        Instruction<size, isSigned, shape, !fitsElement(operation, shape, size)>(*core, operands).template twoSource<operation>();
    }
    // Calculations on integers raise no floating-point exceptions, so there is nothing that could
    // trap.
    return 0;
}

template <VectorTwoSource operation, VectorShape shape, unsigned size, bool isSigned>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL executeAcrossLanes(CoreState *core, VectorOperands operands)
{
    // A sum needs no spare bits, as its upper ones are cut anyway; maximum and minimum need them
    // to compare unsigned elements.
    Instruction<size, isSigned, shape, operation != Add>(*core, operands).template acrossLanes<operation>();
    return 0;
}

template <unsigned size, bool isSigned>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL executeSaturatingAccumulate(CoreState *core, VectorOperands operands)
{
    // Wide numbers, since the sum of a signed and an unsigned element can exceed either type.
    Instruction<size, isSigned, VectorShape::Same, true>(*core, operands).saturatingAccumulate();
    return 0;
}

// The extent of each part of a table's index; placeOf and makeRoutines must split it in the same
// way.
constexpr unsigned shapes = 4, sizes = 4, signs = 2;
using Routines = std::array<VectorRoutine, shapes * sizes * signs>;

unsigned placeOf(const VectorOperands &operands)
{
    // The shape 2 with size 1 and a sign has the place (2 * 4 + 1) * 2 + 1 = 19.
    return (operands.shape * sizes + operands.size) * signs + operands.isSigned();
}

// Null where there is no such instruction
template <class Make>
constexpr Routines makeRoutines(Make make)
{
    Routines routines{};
    const auto fill = [&]<std::size_t... i>(std::index_sequence<i...>) {
        ((routines[i] = make.template operator()<static_cast<VectorShape>(i / signs / sizes), i / signs % sizes, i % signs == 1>()), ...);
    };
    fill(std::make_index_sequence<shapes * sizes * signs>{});
    return routines;
}

template <std::size_t i>
constexpr Routines routinesOfTwoSources = makeRoutines([]<VectorShape shape, unsigned size, bool isSigned>() -> VectorRoutine {
    constexpr auto operation = static_cast<VectorTwoSource>(i);
    // The test must be constexpr: combinations without an instruction are then not instantiated at
    // all. Size 3 is left to the shape Same, as the other shapes double the width, and there are
    // no elements of 128 bits.
    if constexpr (hasInstruction(withinPairs(operation), shape) && hasInstruction(operation, shape) && (shape == VectorShape::Same || size < 3))
        return execute<operation, shape, size, isSigned>;
    else
        return nullptr;
});

template <std::size_t i>
constexpr Routines routinesOfOneSource = makeRoutines([]<VectorShape shape, unsigned size, bool isSigned>() -> VectorRoutine {
    using enum VectorOneSource;
    constexpr auto operation = static_cast<VectorOneSource>(i);
    constexpr bool isOfPairs = operation == AddPairs || operation == AccumulatePairs, isEstimate = operation == ReciprocalEstimate || operation == ReciprocalSquareRootEstimate;
    // Operations on pairs read two elements as one of twice the width, hence Long and no size 3.
    // The estimates need size 2, since their tables take 32-bit numbers.
    if constexpr (isOfPairs ? shape == VectorShape::Long && size < 3 : shape == VectorShape::Same && (isEstimate ? size == 2 : operation < RoundToNearestEven))
        return execute<operation, shape, size, isSigned>;
    else
        return nullptr;
});

template <VectorTwoSource operation>
constexpr Routines routinesAcrossLanes = makeRoutines([]<VectorShape shape, unsigned size, bool isSigned>() -> VectorRoutine {
    // Long sums give a result of twice the width, so 64-bit elements have none.
    if constexpr (shape == VectorShape::Same || (shape == VectorShape::Long && operation == Add && size < 3))
        return executeAcrossLanes<operation, shape, size, isSigned>;
    else
        return nullptr;
});

constexpr Routines accumulatingRoutines = makeRoutines([]<VectorShape shape, unsigned size, bool isSigned>() -> VectorRoutine {
    if constexpr (shape == VectorShape::Same)
        return executeSaturatingAccumulate<size, isSigned>;
    else
        return nullptr;
});

VectorRoutine findTwoSource(const VectorOperands &operands)
{
    static constexpr auto table = []<std::size_t... i>(std::index_sequence<i...>) {
        return std::array{routinesOfTwoSources<i>...};
    }(std::make_index_sequence<static_cast<std::size_t>(MixedSignMatrixMultiply) + 1>{});
    // The operation is used as an index without a check, so it must not lie beyond
    // MixedSignMatrixMultiply. The result can be null.
    return table[operands.operation][placeOf(operands)];
}

VectorRoutine findOneSource(const VectorOperands &operands)
{
    static constexpr auto table = []<std::size_t... i>(std::index_sequence<i...>) {
        return std::array{routinesOfOneSource<i>...};
    }(std::make_index_sequence<static_cast<std::size_t>(VectorOneSource::AccumulatePairs) + 1>{});
    // Here the last valid operation is AccumulatePairs, and null is possible as well.
    return table[operands.operation][placeOf(operands)];
}

VectorRoutine findAcrossLanes(const VectorOperands &operands)
{
    const auto operation = static_cast<VectorTwoSource>(operands.operation);
    // Every operation other than Maximum and Minimum gets the routines that add.
    const Routines &routines = operation == Maximum ? routinesAcrossLanes<Maximum> : operation == Minimum ? routinesAcrossLanes<Minimum> : routinesAcrossLanes<Add>;
    return routines[placeOf(operands)];
}

VectorRoutine findSaturatingAccumulate(const VectorOperands &operands)
{
    // The operation isn't looked at; shapes other than Same give null.
    return accumulatingRoutines[placeOf(operands)];
}

}
