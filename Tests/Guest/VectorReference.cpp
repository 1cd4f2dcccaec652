// A simple model of the M profile's vector instructions, which tests compare the core with (VectorReference.h).

#include "Guest/VectorReference.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>

using enum OvalinEncoding;

namespace {

// Both are bits of status. Saturation only ever sets its flag here, so one saturated element stays
// on record through later instructions, while the additions with carry rewrite the carry flag.
constexpr std::uint32_t carryFlag = 1u << 29, saturationFlag = 1u << 27;

// Instructions that don't count in a block of predicated ones
bool isOutsideBlocks(OvalinEncoding encoding)
{
    // VPST and VPT are listed because they set up a block themselves: advancing straight
    // afterwards would use up the block's first place before any instruction had run under it.
    switch (encoding) {
    case VMOV_rrv_T1: case VMOV_vrr_T1: case VMOV_rs_T1: case VMOV_sr_T1:
    case VLD2_T1: case VLD4_T1: case VST2_T1: case VST4_T1:
    case VPST_T1: case VPT_T1: case VPT_T2: case VPT_T3: case VPT_T4: case VPT_T5: case VPT_T6: return true;
    default: return false;
    }
}

}

bool VectorReference::knows(const OvalinInstruction &instruction) { return instruction.group == OvalinGroup::Vector; }

// Works through the vector in four beats of 32 bits. Each beat is finished before the next starts,
// so carries, running sums and counters left in general registers or in status by one beat are the
// input of the next.
void VectorReference::execute(const OvalinInstruction &instruction, std::uint32_t instructionWord)
{
    word = instructionWord;
    for (beat = 0; beat < 4; ++beat) {
        // The mask has to be found before the beat runs, because comparisons replace the very
        // predicate bits from which it is made.
        findMask();
        executeBeat(instruction);
        // The block moves on after the beat's work, since an inversion due now is meant for the
        // next instruction.
        if (!isOutsideBlocks(instruction.encoding))
            advanceBlock();
    }
}

// Each family returns whether it knows the encoding, and the chain of || stops at the first that
// does. Before their switch they only read state, so a family that declines changes nothing. A new
// encoding must therefore be handled in one family and must return true even if it writes nothing.
void VectorReference::executeBeat(const OvalinInstruction &instruction)
{
    const OvalinEncoding encoding = instruction.encoding;
    const std::string_view name = instruction.name;
    if (name.starts_with("VLD") || name.starts_with("VST"))
        access(encoding);
    else
        (void)(calculate(encoding) || shift(encoding) || changeWidth(encoding) || reduce(encoding) || choose(encoding) || move(encoding));
}

// --- Predicates

void VectorReference::findMask()
{
    // The low 16 bits of predicates hold one bit per byte of the vector, four for each beat. Above
    // them lie two fields of four bits, one for beats 0 and 1, one for beats 2 and 3. A field that
    // isn't 0 means that the pair is inside a block; otherwise all four bytes are active. Beat 3,
    // for instance, looks at bits 20 to 23 and then takes bits 12 to 15.
    mask = predicates >> (16 + beat / 2 * 4) & 0xF ? predicates >> beat * 4 & 0xF : 0xF;
    // A size below 4 stands for a loop in which general[14] counts the elements left. With size 2
    // and 3 elements left, (1 << 12) - 1 keeps twelve bytes: beats 0 to 2 stay whole and beat 3
    // gets nothing. The comparison with 16 >> size also keeps the shift at 16 or less, however
    // large the count is.
    const std::uint32_t size = status >> 16 & 7;
    if (size < 4 && general[14] <= 16u >> size)
        mask &= ((1u << (general[14] << size)) - 1) >> beat * 4;
}

void VectorReference::advanceBlock()
{
    const unsigned place = 16 + beat / 2 * 4;
    // The lowest 1 in the field marks the end of the block and the bits above it say whether to
    // invert. 0b1100 inverts after the first instruction, becomes 0b1000, and after the second
    // becomes 0, which ends the block. 0b0100 also covers two instructions, but inverts nothing.
    const std::uint32_t left = predicates >> place & 0xF;
    // A lone 8 is just the end mark, so nothing is inverted after the last instruction of a block.
    if (left != 8 && left & 8)
        predicates ^= 0xFu << beat * 4;
    // Two beats share a field, so it is shifted after the second of them. Shifting it after the
    // first would show the second beat the state of the next instruction.
    if (beat % 2)
        predicates = (predicates & ~(0xFu << place)) | (left << 1 & 0xF) << place;
}

// --- Elements

VectorReference::Integer VectorReference::element(std::uint32_t value, unsigned index, unsigned width, bool isUnsigned)
{
    // Operations whose elements are wider than those asked for ask for some that lie beyond the beat, and don't use them.
    const std::uint64_t bits = index * width < 32 ? std::uint64_t{value} >> index * width & ~std::uint64_t{0} >> (64 - width) : 0;
    // A set top bit means a negative number if the element is signed: the byte 0x80 is 128
    // unsigned, and 128 - 256 = -128 signed. Integer is wider than the elements, so sums and
    // products of these results can be formed exactly and cut down later.
    return isUnsigned || !(bits >> (width - 1)) ? Integer{bits} : Integer{bits} - (Integer{1} << width);
}

// Clamps to the range of the given width, for 8 bits -128 to 127 or 0 to 255. maskBit is the
// number of the byte within the beat at which the element starts.
VectorReference::Integer VectorReference::saturate(Integer value, unsigned width, bool isUnsigned, unsigned maskBit)
{
    const Integer least = isUnsigned ? Integer{0} : -(Integer{1} << (width - 1)), most = (Integer{1} << (isUnsigned ? width : width - 1)) - 1;
    const Integer result = std::clamp(value, least, most);
    // An inactive element is clamped too, but mustn't leave a trace in the flag, as its result is
    // dropped by write().
    if (result != value && mask >> maskBit & 1)
        status |= saturationFlag;
    return result;
}

// Merges a beat into the register byte by byte. With the mask 0b0011, the value 0xAABBCCDD over
// the old 0x11223344 gives 0x1122CCDD. Cases that need zeros in inactive bytes, or that ignore the
// mask, go to slice() directly.
void VectorReference::write(unsigned vector, std::uint32_t value)
{
    for (unsigned byte = 0; byte < 4; ++byte) {
        const std::uint32_t place = 0xFFu << byte * 8;
        if (mask >> byte & 1)
            slice(vector, beat) = (slice(vector, beat) & ~place) | (value & place);
    }
}

namespace {

// Puts a word together from what is calculated for each element.
template <class Calculation>
std::uint32_t each(unsigned width, const Calculation &calculation)
{
    // Elements are calculated in ascending order, which fill() relies on for its counter, and for
    // inactive elements as well. Each result is cut to the width, which is how plain arithmetic
    // wraps: 300 becomes 44 in 8 bits.
    std::uint32_t result = 0;
    for (unsigned i = 0; i < 32 / width; ++i)
        result |= static_cast<std::uint32_t>((static_cast<std::uint64_t>(calculation(i)) & ((std::uint64_t{1} << width) - 1)) << i * width);
    return result;
}

// A negative amount shifts right and rounds down. The caps keep the shift below 128 bits without
// changing what callers see: a 32-bit element times 2 to the 90th is still far beyond every
// saturation limit, and 120 places to the right leave just 0 or -1.
template <class Integer>
Integer shifted(Integer value, int left) { return left >= 0 ? value * (Integer{1} << std::min(left, 90)) : value >> std::min(-left, 120); }

}

// --- Element by element

bool VectorReference::calculate(OvalinEncoding encoding)
{
    // The other beat of the same pair, 0 with 1 and 2 with 3. Operations on 64 bits or on pairs of
    // 32-bit elements find their second half there.
    const unsigned d = field(15, 13), n = field(19, 17), m = field(3, 1), other = beat ^ 1;
    const bool u = field(28, 28), odd = beat % 2, exchanges = field(12, 12);
    // The element size sits in bits 21-20 for most operations with two sources and in bits 19-18
    // for those with one. put() goes with the first, putOne() with the second; mixing them up
    // would split the beat at the wrong places.
    const unsigned width = 8 << field(21, 20), width1 = 8 << field(19, 18);
    const auto a = [&](unsigned i) { return element(slice(n, beat), i, width, u); };
    const auto b = [&](unsigned i) { return element(slice(m, beat), i, width, u); };
    const auto old = [&](unsigned i) { return element(slice(d, beat), i, width, u); };
    const auto one = [&](unsigned i) { return element(slice(m, beat), i, width1, false); };
    // A scalar operand is the lowest element of a general register, used for each element of the
    // vector; the register's higher bits are ignored.
    const Integer s = element(reg(field(3, 0)), 0, width, u);
    // The same elements as signed numbers, whatever the instruction says
    const auto sa = [&](unsigned i) { return element(slice(n, beat), i, width, false); };
    const auto sb = [&](unsigned i) { return element(slice(m, beat), i, width, false); };
    const auto sold = [&](unsigned i) { return element(slice(d, beat), i, width, false); };
    const Integer ss = element(reg(field(3, 0)), 0, width, false);
    // Writes the beat under the mask and returns true, so that a case can calculate and report
    // itself as known in one statement.
    const auto put = [&](const auto &calculation) { write(d, each(width, calculation)); return true; };
    const auto putOne = [&](const auto &calculation) { write(d, each(width1, calculation)); return true; };
    // i * width / 8 turns the element's number into its first byte, which decides whether it may
    // set the saturation flag: element 1 of 16 bits starts at byte 2.
    const auto putSaturated = [&](const auto &calculation) { return put([&](unsigned i) { return saturate(calculation(i), width, u, i * width / 8); }); };
    // Takes a product that is already doubled and keeps its upper half, adding half a unit first
    // if it rounds. With 16 bits, -32768 times itself and doubled is 2 to the 31st; its upper half
    // 32768 doesn't fit and is clamped to 32767.
    const auto high = [&](unsigned i, Integer doubled, bool rounds) {
        return saturate((doubled + (rounds ? Integer{1} << (width - 1) : 0)) >> width, width, false, i * width / 8);
    };
    const auto magnitude = [](Integer value) { return value < 0 ? -value : value; };
    const std::uint32_t x = slice(n, beat), y = slice(m, beat);
    switch (encoding) {
    case VADD_T1: return put([&](unsigned i) { return a(i) + b(i); });
    case VADD_T2: return put([&](unsigned i) { return a(i) + s; });
    case VSUB_T1: return put([&](unsigned i) { return a(i) - b(i); });
    case VSUB_T2: return put([&](unsigned i) { return a(i) - s; });
    case VMUL_T1: return put([&](unsigned i) { return a(i) * b(i); });
    case VMUL_T2: return put([&](unsigned i) { return a(i) * s; });
    // The vector that is overwritten is the addend here, whereas VMLAS multiplies by it and adds
    // the scalar.
    case VMLA_T1: return put([&](unsigned i) { return old(i) + a(i) * s; });
    case VMLAS_T1: return put([&](unsigned i) { return old(i) * a(i) + s; });
    case VMULH_T1: return put([&](unsigned i) { return a(i) * b(i) >> width; });
    case VMULH_T2: return put([&](unsigned i) { return (a(i) * b(i) + (Integer{1} << (width - 1))) >> width; });
    // The sum is halved before it is cut to the width, so its carry isn't lost: 255 + 255 halved
    // is 255 in unsigned bytes.
    case VHADD_T1: return put([&](unsigned i) { return (a(i) + b(i)) >> 1; });
    case VHADD_T2: return put([&](unsigned i) { return (a(i) + s) >> 1; });
    case VHSUB_T1: return put([&](unsigned i) { return (a(i) - b(i)) >> 1; });
    case VHSUB_T2: return put([&](unsigned i) { return (a(i) - s) >> 1; });
    case VRHADD_T1: return put([&](unsigned i) { return (a(i) + b(i) + 1) >> 1; });
    case VABD_T1: return put([&](unsigned i) { return magnitude(a(i) - b(i)); });
    case VMAX_v_T1: return put([&](unsigned i) { return std::max(a(i), b(i)); });
    case VMIN_v_T1: return put([&](unsigned i) { return std::min(a(i), b(i)); });
    // The destination is taken as unsigned and the other vector as signed. The magnitude of -128
    // is thus 128 and wins over 127.
    case VMAX_v_T2: return putOne([&](unsigned i) { return std::max(element(slice(d, beat), i, width1, true), magnitude(one(i))); });
    case VMIN_v_T2: return putOne([&](unsigned i) { return std::min(element(slice(d, beat), i, width1, true), magnitude(one(i))); });
    case VQADD_T1: return putSaturated([&](unsigned i) { return a(i) + b(i); });
    case VQADD_T2: return putSaturated([&](unsigned i) { return a(i) + s; });
    case VQSUB_T1: return putSaturated([&](unsigned i) { return a(i) - b(i); });
    case VQSUB_T2: return putSaturated([&](unsigned i) { return a(i) - s; });
    // The magnitude of the byte -128 is 128, which is stored as 0x80 and so reads as -128 again.
    // VQABS clamps it to 127 and sets the flag instead.
    case VABS_T1: return putOne([&](unsigned i) { return magnitude(one(i)); });
    case VNEG_T1: return putOne([&](unsigned i) { return -one(i); });
    case VQABS_T1: return putOne([&](unsigned i) { return saturate(magnitude(one(i)), width1, false, i * width1 / 8); });
    case VQNEG_T1: return putOne([&](unsigned i) { return saturate(-one(i), width1, false, i * width1 / 8); });
    // A zero element has a bit width of 0, so the count is the full width. The byte 0x01 gives 8 -
    // 1 = 7.
    case VCLZ_T1:
        return putOne([&](unsigned i) { return width1 - static_cast<unsigned>(std::bit_width(static_cast<std::uint32_t>(element(y, i, width1, true)))); });
    case VCLS_T1:
        return putOne([&](unsigned i) {
            // Inverting negative numbers turns copies of the sign into leading zeros. The byte
            // 0xF0 becomes 0x0F with a bit width of 4, and 8 - 1 - 4 = 3 bits after the sign
            // repeat it.
            const auto value = static_cast<std::uint32_t>(one(i) < 0 ? ~one(i) : one(i));
            return width1 - 1 - static_cast<unsigned>(std::bit_width(value));
        });
    case VAND_T1: write(d, x & y); return true;
    case VORR_T1: write(d, x | y); return true;
    case VEOR_T1: write(d, x ^ y); return true;
    case VBIC_r_T1: write(d, x & ~y); return true;
    case VORN_T1: write(d, x | ~y); return true;
    case VMVN_r_T1: write(d, ~y); return true;
    // Swaps the bytes of each halfword: 0x11223344 becomes 0x22114433.
    case VREV16_T1: write(d, (y >> 8 & 0x00FF00FF) | (y & 0x00FF00FF) << 8); return true;
    case VREV32_T1: write(d, width1 == 8 ? __builtin_bswap32(y) : y << 16 | y >> 16); return true;
    case VREV64_T1: {
        // The words of a pair change places, and the elements within each are then reversed as for
        // VREV32. The second beat reads its source after the first has been written, so source and
        // destination have to be different registers.
        const std::uint32_t z = slice(m, other);
        write(d, width1 == 8 ? __builtin_bswap32(z) : width1 == 16 ? z << 16 | z >> 16 : z);
        return true;
    }
    case VBRSR_T1: {
        // Reverses the lowest count bits of each element and clears the rest. With a count of 4,
        // the value 0b0001 becomes 0b1000; a count of 0 gives 0.
        const unsigned count = std::min(reg(field(3, 0)) & 0xFF, width);
        return put([&](unsigned i) {
            std::uint32_t result = 0;
            for (unsigned bit = 0; bit < count; ++bit)
                result |= static_cast<std::uint32_t>(element(x, i, width, true) >> bit & 1) << (count - 1 - bit);
            return result;
        });
    }
    case VCADD_T1:
    case VHCADD_T1:
        return put([&](unsigned i) {
            // Neighbouring elements are the real and imaginary part of a complex number. At 32
            // bits such a pair takes two beats, so the beat's number tells the part and the
            // partner comes from the other beat.
            const bool isOdd = width == 32 ? odd : i % 2;
            const Integer partner = width == 32 ? element(slice(m, other), 0, 32, false) : sb(i ^ 1);
            // Adds the second number after turning it by 90 degrees: the real part loses the
            // partner's imaginary part, and the imaginary part gains the real one. With exchanges
            // set the signs are the other way round, which is a turn by 270 degrees.
            const Integer sum = isOdd == exchanges ? sa(i) - partner : sa(i) + partner;
            return encoding == VHCADD_T1 ? sum >> 1 : sum;
        });
    case VADC_T1:
    case VSBC_T1: {
        constexpr std::uint32_t flags = 0xF0000000;
        const bool subtracts = encoding == VSBC_T1;
        // With bit 12 the chain starts afresh, whatever the mask is. Subtraction starts with a
        // carry of 1, because x + ~y + 1 is x - y. Without the bit the chain goes on from an
        // earlier instruction, so numbers longer than 128 bits can be added.
        if (exchanges && beat == 0)
            status = (status & ~flags) | (subtracts ? carryFlag : 0);
        // Bit 32 of the sum is the carry out. 5 - 3 is 5 + 0xFFFFFFFC + 1 = 0x100000002: the
        // result is 2 and the carry is set, meaning no borrow.
        const std::uint64_t sum = std::uint64_t{x} + (subtracts ? ~y : y) + (status & carryFlag ? 1 : 0);
        // An inactive beat hands on the carry that it got. An active one also clears the other
        // three of the top four flags.
        if (mask & 1)
            status = (status & ~flags) | (sum >> 32 ? carryFlag : 0);
        write(d, static_cast<std::uint32_t>(sum));
        return true;
    }
    case VQDMULH_T1: return put([&](unsigned i) { return high(i, sa(i) * sb(i) * 2, false); });
    case VQDMULH_T2: return put([&](unsigned i) { return high(i, sa(i) * sb(i) * 2, true); });
    case VQDMULH_T3: return put([&](unsigned i) { return high(i, sa(i) * ss * 2, false); });
    case VQDMULH_T4: return put([&](unsigned i) { return high(i, sa(i) * ss * 2, true); });
    case VQDMLAH_T1:
    // The old element is moved up by one width to line up with the upper half of the product.
    // Everything is added exactly, then rounded and clamped once at the end; clamping the product
    // by itself would give other results.
    case VQDMLAH_T2: return put([&](unsigned i) { return high(i, sa(i) * ss * 2 + sold(i) * (Integer{1} << width), encoding == VQDMLAH_T2); });
    case VQDMLASH_T1:
    case VQDMLASH_T2: return put([&](unsigned i) { return high(i, sa(i) * sold(i) * 2 + ss * (Integer{1} << width), encoding == VQDMLASH_T2); });
    case VQDMLADH_T1:
    case VQDMLADH_T2:
    case VQDMLSDH_T1:
    case VQDMLSDH_T2: {
        const bool subtracts = encoding == VQDMLSDH_T1 || encoding == VQDMLSDH_T2, rounds = encoding == VQDMLADH_T2 || encoding == VQDMLSDH_T2;
        // Each pair of elements yields one result, put in the even element, or in the odd one if
        // exchanges is set. At 32 bits the element without a result is a whole beat, which is left
        // alone.
        if (width == 32 && odd != exchanges)
            return true;
        return put([&](unsigned i) {
            // For narrower elements the neighbour without a result shares the beat, so its old
            // value is written back.
            if (width != 32 && i % 2 != exchanges)
                return sold(i);
            const Integer a1 = width == 32 ? element(slice(n, other), 0, 32, false) : sa(i ^ 1), b1 = width == 32 ? element(slice(m, other), 0, 32, false) : sb(i ^ 1);
            // Both products are added or subtracted before doubling and clamping, so two that
            // would each overflow may cancel out. With exchanges set, the factors from the second
            // vector trade places.
            const Integer first = sa(i) * (exchanges ? b1 : sb(i)), second = a1 * (exchanges ? sb(i) : b1);
            return high(i, (subtracts ? first - second : first + second) * 2, rounds);
        });
    }
    default: return false;
    }
}

bool VectorReference::shift(OvalinEncoding encoding)
{
    const unsigned d = field(15, 13), n = field(19, 17), m = field(3, 1), number = field(21, 16);
    const bool u = field(28, 28);
    // The highest 1 among bits 21-16 gives the element size and the bits below it the amount. 19
    // means 16-bit elements, with 19 - 16 = 3 places to the left or 32 - 19 = 13 to the right.
    const unsigned constantWidth = number >= 32 ? 32 : number >= 16 ? 16 : 8;
    const int left = static_cast<int>(number - constantWidth), right = static_cast<int>(2 * constantWidth - number);
    const auto rounded = [](Integer value, int amount, bool rounds) {
        // Amounts from a register go down to -128, where the rounding constant would no longer
        // fit. From 64 places on, a rounded 32-bit value is 0 anyway, even a negative one.
        constexpr int farRight = -64;
        if (rounds && amount < farRight)
            return Integer{0};
        // Adds half of the last place that is kept, so that 5 shifted right by one gives (5 + 1)
        // >> 1 = 3.
        return shifted(value + (rounds && amount < 0 ? Integer{1} << (-amount - 1) : 0), amount);
    };

    const auto byConstant = [&](bool isUnsigned, int amount, bool rounds, int saturates) { // saturates to numbers that are 1: signed as before, 2: unsigned
        write(d, each(constantWidth, [&](unsigned i) {
            const Integer result = rounded(element(slice(m, beat), i, constantWidth, isUnsigned), amount, rounds);
            return saturates ? saturate(result, constantWidth, isUnsigned || saturates == 2, i * constantWidth / 8) : result;
        }));
        return true;
    };
    // A scalar amount shifts the destination in place; otherwise the elements of one vector shift
    // those of another. The cast to eight bits takes the lowest byte of the amount as a signed
    // number: 0xFE is -2 and shifts right by two.
    const auto byAmounts = [&](bool isScalar, bool rounds, bool saturates) {
        const unsigned width = 8 << (isScalar ? field(19, 18) : field(21, 20));
        write(d, each(width, [&](unsigned i) {
            const std::uint32_t source = isScalar ? reg(field(3, 0)) : slice(n, beat) >> i * width;
            const Integer value = element(slice(isScalar ? d : m, beat), i, width, u);
            const Integer result = rounded(value, static_cast<std::int8_t>(source), rounds);
            return saturates ? saturate(result, width, u, i * width / 8) : result;
        }));
        return true;
    };
    const auto insert = [&](int amount) {
        write(d, each(constantWidth, [&](unsigned i) {
            // Shifting a full element of ones shows which bits the inserted value covers, and the
            // destination keeps the others. For bytes, 3 to the left covers 0xF8 and keeps the
            // lowest three bits. A shift right by the full width covers nothing and leaves the
            // destination as it was.
            const Integer all = (Integer{1} << constantWidth) - 1, kept = ~(shifted(all, amount) & all);
            return (element(slice(d, beat), i, constantWidth, true) & kept) | (shifted(element(slice(m, beat), i, constantWidth, true), amount) & all);
        }));
        return true;
    };
    switch (encoding) {
    case VSHL_T1: return byConstant(true, left, false, 0);
    case VSHR_T1: return byConstant(u, -right, false, 0);
    case VRSHR_T1: return byConstant(u, -right, true, 0);
    case VQSHL_T2: return byConstant(u, left, false, 1);
    // The source is read as signed and clamped as unsigned, so negative elements become 0 and set
    // the flag.
    case VQSHL_T3: return byConstant(false, left, false, 2);
    case VSLI_T1: return insert(left);
    case VSRI_T1: return insert(-right);
    case VSHL_T2: return byAmounts(true, false, false);
    case VRSHL_T2: return byAmounts(true, true, false);
    case VQSHL_T1: return byAmounts(true, false, true);
    case VQRSHL_T2: return byAmounts(true, true, true);
    case VSHL_T3: return byAmounts(false, false, false);
    case VRSHL_T1: return byAmounts(false, true, false);
    case VQSHL_T4: return byAmounts(false, false, true);
    case VQRSHL_T1: return byAmounts(false, true, true);
    case VSHLC_T1: {
        // Shifts the whole vector left through a general register, from beat to beat. An amount of
        // 0 stands for 32, which moves every word up by one beat.
        const unsigned amount = field(20, 16) ? field(20, 16) : 32;
        // The register is both input and output, so its old value is saved before the bits leaving
        // this beat replace it. With 8 places, 0xAABBCCDD and an input of 0x11 leave 0xBBCCDD11 in
        // the vector and 0xAA for the next beat.
        const std::uint32_t in = reg(field(3, 0)), value = slice(d, beat);
        if (mask & 1)
            general[field(3, 0)] = static_cast<std::uint32_t>(std::uint64_t{value} >> (32 - amount));
        write(d, static_cast<std::uint32_t>(std::uint64_t{value} << amount) | static_cast<std::uint32_t>(in & ((std::uint64_t{1} << amount) - 1)));
        return true;
    }
    default: return false;
    }
}

// --- To half or twice the width

bool VectorReference::changeWidth(OvalinEncoding encoding)
{
    const unsigned d = field(15, 13), n = field(19, 17), m = field(3, 1), top = field(12, 12), number = field(20, 16), pair = beat & 2;
    const bool u = field(28, 28);
    const std::uint32_t source = slice(m, beat), old = slice(d, beat);
    // Each wide element shrinks into the lower or upper half of its own space, as top says. For
    // bytes with top set, these are places 1 and 3. The other places keep the destination's old
    // value, so two instructions can fill a vector from two sources.
    const auto narrow = [&](unsigned width, unsigned amount, bool rounds, bool isUnsigned, int saturates) { // the width is that of the result
        std::uint32_t result = old;
        for (unsigned i = 0; i < 16 / width; ++i) { // none of an unknown width
            const unsigned place = 2 * i + top;
            // Shifting 1 up and back down by one gives half a unit, and 0 when the amount is 0,
            // where amount - 1 would be an invalid shift.
            Integer value = (element(source, i, 2 * width, isUnsigned) + (rounds ? Integer{1} << amount >> 1 : 0)) >> amount;
            if (saturates)
                value = saturate(value, width, isUnsigned || saturates == 2, place * width / 8);
            const std::uint32_t all = (1u << width) - 1;
            result = (result & ~(all << place * width)) | (static_cast<std::uint32_t>(value) & all) << place * width;
        }
        write(d, result);
        return true;
    };
    const auto shiftNarrow = [&](bool rounds, bool isUnsigned, int saturates) {
        // The field counts down as in shift(): 13 narrows to bytes and shifts by 16 - 13 = 3, 29
        // narrows to halfwords and shifts by 32 - 29 = 3.
        const unsigned width = number >= 16 ? 16 : 8;
        return narrow(width, 2 * width - number, rounds, isUnsigned, saturates);
    };
    // Takes every second element, from the first or the second on as top says, and multiplies
    // rather than shifts to add the places. The product fits, because the result has twice the
    // width.
    const auto widen = [&](unsigned width, unsigned amount) {
        write(d, each(2 * width, [&](unsigned i) { return element(source, 2 * i + top, width, u) * (1 << amount); }));
        return true;
    };
    const auto multiply = [&](unsigned width, const auto &product) { // with results of twice the width
        if (width < 32) {
            write(d, each(2 * width, [&](unsigned i) { return product(slice(n, beat), slice(m, beat), 2 * i + top); }));
        } else {
            // A 64-bit result spans a pair of beats. Both calculate the same product from the word
            // that top chooses; the even beat writes its lower half and the odd one its upper
            // half. The factors must therefore survive the first of these writes.
            const Integer result = product(slice(n, pair + top), slice(m, pair + top), 0);
            write(d, static_cast<std::uint32_t>(beat % 2 ? result >> 32 : result));
        }
        return true;
    };
    switch (encoding) {
    case VMOVN_T1: return narrow(8 << field(19, 18), 0, false, true, 0);
    case VQMOVN_T1: return narrow(8 << field(19, 18), 0, false, u, 1);
    case VQMOVUN_T1: return narrow(8 << field(19, 18), 0, false, false, 2);
    case VSHRN_T1: return shiftNarrow(false, true, 0);
    case VRSHRN_T1: return shiftNarrow(true, true, 0);
    case VQSHRN_T1: return shiftNarrow(false, u, 1);
    case VQRSHRN_T1: return shiftNarrow(true, u, 1);
    case VQSHRUN_T1: return shiftNarrow(false, false, 2);
    case VQRSHRUN_T1: return shiftNarrow(true, false, 2);
    case VMOVL_T1: return widen(field(20, 19) == 1 ? 8 : 16, 0);
    case VSHLL_T1: return widen(number >= 16 ? 16 : 8, number % (number >= 16 ? 16 : 8));
    // The size 3 counts as known but writes nothing. For the others the amount is the full width,
    // which a field of VSHLL_T1 can't express.
    case VSHLL_T2: return field(19, 18) == 3 || widen(8 << field(19, 18), 8 << field(19, 18));
    case VMULL_T1: {
        const unsigned width = 8 << field(21, 20);
        return multiply(width, [&](std::uint32_t a, std::uint32_t b, unsigned i) { return element(a, i, width, u) * element(b, i, width, u); });
    }
    case VMULL_p_T1: {
        // Bit 28 chooses between elements of 8 and 16 bits here, not between signed and unsigned.
        const unsigned width = 8 << u;
        return multiply(width, [&](std::uint32_t a, std::uint32_t b, unsigned i) {
            Integer product = 0;
            // Multiplies polynomials: the shifted copies are combined without carries, so 3 times
            // 3 is 3 ^ 6 = 5.
            for (unsigned bit = 0; bit < width; ++bit)
                if (element(a, i, width, true) >> bit & 1)
                    product ^= element(b, i, width, true) << bit;
            return product;
        });
    }
    case VQDMULL_T1:
    case VQDMULL_T2: {
        const unsigned width = 16 << u;
        return multiply(width, [&](std::uint32_t a, std::uint32_t b, unsigned i) {
            const Integer second = encoding == VQDMULL_T1 ? element(b, i, width, false) : element(reg(field(3, 0)), 0, width, false);
            // Only the most negative number times itself overflows when doubled: for 16 bits 2 to
            // the 31st, clamped to one less. The flag depends on the mask at the source element,
            // byte 0 or 2 for halfwords.
            return saturate(element(a, i, width, false) * second * 2, 2 * width, false, width == 32 ? 0 : 2 * top);
        });
    }
    default: return false;
    }
}

// --- Into general registers

bool VectorReference::reduce(OvalinEncoding encoding)
{
    const unsigned n = field(19, 17), m = field(3, 1), even = field(15, 13) * 2, odd = field(22, 20) * 2 + 1, any = field(15, 12), exchanges = field(12, 12);
    // Without bit 5 the first beat drops what the registers held. Later beats must add in any
    // case, because the sums of the earlier beats are kept there.
    const bool u = field(28, 28), accumulates = beat != 0 || field(5, 5);
    // If bits 22-20 are all ones, odd would be 15, and general[0] is read in its place.
    // Instructions with a single result go through one(), which doesn't look at pair.
    const std::uint64_t pair = std::uint64_t{general[odd < 15 ? odd : 0]} << 32 | general[even];
    // An inactive element adds nothing. The callers still store the sum, so a first beat without
    // active elements clears a register that doesn't accumulate.
    const auto sumOf = [&](unsigned width, const auto &term) {
        Integer sum = 0;
        for (unsigned i = 0; i < 32 / width; ++i)
            if (mask >> i * width / 8 & 1)
                sum += term(i);
        return sum;
    };
    const auto one = [&](const Integer &sum) {
        general[even] = static_cast<std::uint32_t>(sum + (accumulates ? general[even] : 0));
        return true;
    };
    const auto two = [&](const Integer &sum) {
        const auto result = static_cast<std::uint64_t>(sum + (accumulates ? pair : 0));
        general[odd] = static_cast<std::uint32_t>(result >> 32);
        general[even] = static_cast<std::uint32_t>(result);
        return true;
    };
    const auto products = [&](unsigned width, bool isUnsigned, bool subtracts) {
        return sumOf(width, [&](unsigned i) {
            // With exchanges set, the first factor comes from the neighbouring element, which at
            // 32 bits lies in the neighbouring beat. The cross products of complex numbers need
            // this.
            const Integer a = width == 32 ? element(slice(n, beat ^ exchanges), 0, 32, isUnsigned) : element(slice(n, beat), i ^ exchanges, width, isUnsigned);
            const Integer product = a * element(slice(m, beat), i, width, isUnsigned);
            return subtracts && (width == 32 ? beat : i) % 2 ? -product : product;
        });
    };
    const auto extreme = [&](bool isMaximum, bool ofMagnitudes) {
        const unsigned width = 8 << field(19, 18);
        // The register takes part as the best value so far, cut to the element's width. For
        // magnitudes it is unsigned while the elements are read as signed, so -128 counts as 128.
        Integer best = element(general[any], 0, width, u || ofMagnitudes);
        for (unsigned i = 0; i < 32 / width; ++i) {
            Integer value = element(slice(m, beat), i, width, u && !ofMagnitudes);
            value = ofMagnitudes && value < 0 ? -value : value;
            if (mask >> i * width / 8 & 1)
                best = isMaximum ? std::max(best, value) : std::min(best, value);
        }
        general[any] = static_cast<std::uint32_t>(best);
        return true;
    };
    const auto high = [&](bool subtracts) {
        const bool isUnsigned = u && !subtracts;
        // The registers hold the upper 64 bits of a longer sum, so they are raised by 8 bits
        // before a product is added and lowered again afterwards. Adding 128 rounds at each beat:
        // a product of 384 adds 2, one of 127 adds nothing.
        Integer sum = (accumulates ? isUnsigned ? Integer{pair} : Integer{static_cast<std::int64_t>(pair)} : Integer{0}) * 256;
        // An inactive beat must skip the rounding constant as well as the product.
        if (mask & 1)
            sum += products(32, isUnsigned, subtracts) + 128;
        general[odd] = static_cast<std::uint32_t>(sum >> 40);
        general[even] = static_cast<std::uint32_t>(sum >> 8);
        return true;
    };
    const unsigned width = 8 << field(19, 18), sz = 16 << field(16, 16);
    switch (encoding) {
    case VADDV_T1: return one(sumOf(width, [&](unsigned i) { return element(slice(m, beat), i, width, u); }));
    case VADDLV_T1: return two(sumOf(32, [&](unsigned) { return element(slice(m, beat), 0, 32, u); }));
    case VABAV_T1: {
        const unsigned w = 8 << field(21, 20);
        // This sum goes on top of the register from the first beat on; there is no form here that
        // starts at 0.
        general[any] += static_cast<std::uint32_t>(sumOf(w, [&](unsigned i) {
            const Integer difference = element(slice(n, beat), i, w, u) - element(slice(m, beat), i, w, u);
            return difference < 0 ? -difference : difference;
        }));
        return true;
    }
    case VMAXV_T1: return extreme(true, false);
    case VMAXV_T2: return extreme(true, true);
    case VMINV_T1: return extreme(false, false);
    case VMINV_T2: return extreme(false, true);
    case VMLADAV_T1: return one(products(sz, u, false));
    case VMLADAV_T2: return one(products(8, u, false));
    case VMLSDAV_T1: return one(products(sz, false, true));
    case VMLSDAV_T2: return one(products(8, false, true));
    case VMLALDAV_T1: return two(products(sz, u, false));
    case VMLSLDAV_T1: return two(products(sz, false, true));
    case VRMLALDAVH_T1: return high(false);
    case VRMLSLDAVH_T1: return high(true);
    default: return false;
    }
}

// --- Predicates

bool VectorReference::choose(OvalinEncoding encoding)
{
    const unsigned n = field(19, 17), m = field(3, 1);
    // Replaces the four predicate bits of this beat. Inactive bytes become 0 rather than keeping
    // their old bit.
    const auto setChosen = [&](std::uint32_t chosen) { predicates = (predicates & ~(0xFu << beat * 4)) | (chosen & mask) << beat * 4; };
    const auto beginBlock = [&] {
        // The field belongs to two beats and is set in the second. If the first set it, the second
        // would already count as inside the new block, and findMask() would use its old
        // predicates.
        if (beat % 2)
            predicates = (predicates & ~(0xFu << (16 + beat / 2 * 4))) | (field(22, 22) << 3 | field(15, 13)) << (16 + beat / 2 * 4);
        return true;
    };
    const auto compare = [&](bool isScalar, int condition, bool begins) {
        // A comparison that begins a block isn't limited by the predicates of an earlier one, but
        // the count of a loop still applies. Clearing predicates for a moment makes findMask()
        // give just that; they are restored because the other beats' bits must stay.
        if (begins) {
            const std::uint32_t before = predicates;
            predicates = 0;
            findMask();
            predicates = before;
        }
        const unsigned width = 8 << field(21, 20);
        std::uint32_t chosen = 0;
        for (unsigned i = 0; i < 32 / width; ++i) {
            const bool u = condition < 4;
            const Integer a = element(slice(n, beat), i, width, u), b = isScalar ? element(reg(field(3, 0)), 0, width, u) : element(slice(m, beat), i, width, u);
            // The order follows the condition's number: 0 to 3 are for equality and unsigned
            // order, 4 to 7 for signed order. Bit 0 set and fc 1 in VCMP_i_T3 give 4 + 2 + 1 = 7,
            // which is a <= b.
            const bool holds[] = {a == b, a != b, a >= b, a > b, a >= b, a < b, a > b, a <= b};
            if (holds[condition])
                chosen |= ((1u << width / 8) - 1) << i * width / 8;
        }
        setChosen(chosen);
        return !begins || beginBlock();
    };
    const int fc = static_cast<int>(field(7, 7));
    switch (encoding) {
    case VCMP_i_T1: return compare(false, fc, false);
    case VCMP_i_T2: return compare(false, fc | 2, false);
    case VCMP_i_T3: return compare(false, 4 + 2 * static_cast<int>(field(0, 0)) + fc, false);
    case VCMP_i_T4: return compare(true, fc, false);
    case VCMP_i_T5: return compare(true, fc | 2, false);
    // The scalar's register number fills bits 3-0, so this form has the condition's middle bit in
    // bit 5 instead of bit 0.
    case VCMP_i_T6: return compare(true, 4 + 2 * static_cast<int>(field(5, 5)) + fc, false);
    case VPT_T1: return compare(false, fc, true);
    case VPT_T2: return compare(false, fc | 2, true);
    case VPT_T3: return compare(false, 4 + 2 * static_cast<int>(field(0, 0)) + fc, true);
    case VPT_T4: return compare(true, fc, true);
    case VPT_T5: return compare(true, fc | 2, true);
    case VPT_T6: return compare(true, 4 + 2 * static_cast<int>(field(5, 5)) + fc, true);
    case VPST_T1: return beginBlock();
    case VPNOT_T1: setChosen(~predicates >> beat * 4); return true;
    case VCTP_T1: {
        const unsigned size = field(21, 20);
        const std::uint32_t count = reg(field(19, 16));
        // Makes the first count elements true. Three elements of size 1 are six bytes, 0x3F.
        // Larger counts are caught first, which also keeps the shift within 16.
        setChosen((count > 16u >> size ? 0xFFFF : (1u << (count << size)) - 1) >> beat * 4);
        return true;
    }
    case VPSEL_T1: {
        std::uint32_t result = slice(m, beat);
        // Looks at the predicate bits themselves, since mask would be all ones outside a block and
        // so choose nothing but the first vector. The mask then still decides which bytes write()
        // changes.
        for (unsigned byte = 0; byte < 4; ++byte)
            if (predicates >> (beat * 4 + byte) & 1)
                result = (result & ~(0xFFu << byte * 8)) | (slice(n, beat) & 0xFFu << byte * 8);
        write(field(15, 13), result);
        return true;
    }
    default: return false;
    }
}

// --- Constants, sequences, single elements

bool VectorReference::move(OvalinEncoding encoding)
{
    const unsigned d = field(15, 13), n = field(19, 17), width = 8 << field(21, 20);
    // Expands eight bits scattered over the instruction to a word. The bit op matters just for
    // mode 14.
    const auto constant = [&](bool op) -> std::uint32_t {
        const std::uint32_t byte = field(28, 28) << 7 | field(18, 16) << 4 | field(3, 0), mode = field(11, 8);
        // The mode moves the byte within the word: mode 4 shifts it by 16.
        if (mode < 8)
            return byte << mode / 2 * 8;
        // The same within halfwords, written twice: mode 10 puts the byte at bits 8 and 24.
        if (mode < 12)
            return byte << mode / 2 % 2 * 8 | byte << (mode / 2 % 2 * 8 + 16);
        if (mode < 14)
            return mode == 12 ? byte << 8 | 0xFF : byte << 16 | 0xFFFF;
        // The byte 0x70 gives 0x3E000000 | 0x01800000 = 0x3F800000, which is 1.0.
        if (mode == 15) // a floating-point number with few digits
            return (byte & 0x80) << 24 | (byte & 0x40 ? 0x1Fu << 25 : 1u << 30) | (byte & 0x3F) << 19;
        if (!op)
            return byte * 0x01010101;
        std::uint32_t result = 0;
        // Each bit becomes a whole byte, and the eight bits cover a pair of beats. In an even beat
        // the lower four count, where 0b0101 gives 0x00FF00FF.
        for (unsigned bit = 0; bit < 4; ++bit)
            result |= byte >> (beat % 2 * 4 + bit) & 1 ? 0xFFu << bit * 8 : 0;
        return result;
    };
    const auto fill = [&](bool isDescending, bool wraps) {
        const std::uint32_t step = 1u << (field(7, 7) << 1 | field(0, 0)), end = wraps ? reg(field(3, 1) * 2 + 1) : 0;
        // The counter is a general register that is changed in place, so it runs on through the
        // beats and into the next instruction. It also advances for inactive elements, whose
        // values write() drops.
        std::uint32_t &next = general[n * 2];
        const std::uint32_t result = each(width, [&](unsigned) {
            const std::uint32_t value = next;
            // With a step of 2 and an end of 8, counting down from 4 gives 4, 2, 0, 6, and
            // counting up from 0 gives 0, 2, 4, 6, 0. The end itself never appears if the start is
            // below it. The tests are for equality, so start and end have to be multiples of the
            // step.
            if (isDescending)
                next = (wraps && !next ? end : next) - step;
            else
                next = wraps && next + step == end ? 0 : next + step;
            return value;
        });
        write(d, result);
        return true;
    };
    // The lane is the beat that holds the element, and place is the element's position within it.
    // The other beats do nothing.
    const unsigned lane = field(16, 16) * 2 + field(21, 21), kind = field(22, 22) ? 8 : field(5, 5) ? 16 : 32;
    const unsigned place = kind == 8 ? field(6, 5) : kind == 16 ? field(6, 6) : 0;
    switch (encoding) {
    case VMOV_i_T1: write(d, constant(field(5, 5))); return true;
    case VMVN_i_T1: write(d, ~constant(true)); return true;
    case VORR_i_T1: write(d, slice(d, beat) | constant(true)); return true;
    case VBIC_i_T1: write(d, slice(d, beat) & ~constant(true)); return true;
    case VDUP_T1: write(n, each(field(22, 22) ? 8 : field(5, 5) ? 16 : 32, [&](unsigned) { return reg(field(15, 12)); })); return true;
    case VIDUP_T2: return fill(false, false);
    case VDDUP_T2: return fill(true, false);
    case VIDUP_T1: return fill(false, true);
    case VDDUP_T1: return fill(true, true);
    case VMOV_rs_T1:
        if (beat == lane) {
            // A shift of a 32-bit number by 32 is undefined, so full words need their own
            // constant. The lane is changed without regard to the mask.
            const std::uint32_t all = kind == 32 ? ~0u : (1u << kind) - 1;
            slice(n, beat) = (slice(n, beat) & ~(all << place * kind)) | (reg(field(15, 12)) & all) << place * kind;
        }
        return true;
    case VMOV_sr_T1:
        if (beat == lane)
            general[field(15, 12)] = static_cast<std::uint32_t>(element(slice(n, beat), place, kind, field(23, 23)));
        return true;
    case VMOV_rrv_T1:
        // Two words move, one from each half of the vector: beats 0 and 2, or 1 and 3 if bit 4 is
        // set. The lower goes to the register in bits 3-0, the upper to the one in bits 19-16.
        if (beat % 2 == field(4, 4))
            general[beat / 2 ? field(19, 16) : field(3, 0)] = slice(d, beat);
        return true;
    case VMOV_vrr_T1:
        if (beat % 2 == field(4, 4))
            slice(d, beat) = reg(beat / 2 ? field(19, 16) : field(3, 0));
        return true;
    default: return false;
    }
}

// --- Memory

std::uint32_t VectorReference::read(std::uint32_t address, unsigned bytes) const
{
    // Starting from 0 leaves the upper bytes clear after a short read; each() extends the sign
    // afterwards where needed. Copying to the start of the number presumes a little-endian host.
    std::uint32_t value = 0;
    std::memcpy(&value, &memory->at(address - memoryAt), bytes);
    return value;
}

void VectorReference::store(std::uint32_t address, unsigned bytes, std::uint32_t value) { std::memcpy(&memory->at(address - memoryAt), &value, bytes); }

bool VectorReference::access(OvalinEncoding encoding)
{
    const bool isLoad = field(20, 20), u = field(28, 28), adds = field(23, 23), writesBack = field(21, 21);
    const unsigned d = field(15, 13), n = field(19, 17), m = field(3, 1), size = field(8, 7);
    const auto each = [&](unsigned width, unsigned bytes, const auto &addressOf) {
        std::uint32_t result = 0;
        for (unsigned i = 0; i < 32 / width; ++i) {
            // An inactive element doesn't touch memory at all.
            if (!(mask >> i * width / 8 & 1))
                continue;
            // The element in memory may be narrower than its place in the register. Stores copy
            // its lowest bytes; loads extend it, with zeros or the sign as bit 28 says.
            if (!isLoad)
                store(addressOf(i), bytes, slice(d, beat) >> i * width);
            else
                result |= static_cast<std::uint32_t>(element(read(addressOf(i), bytes), 0, bytes * 8, u) & ((Integer{1} << width) - 1)) << i * width;
        }
        // Written past the mask on purpose of the load's rule: inactive elements become 0, unlike
        // the results of arithmetic, which keep the old bytes.
        if (isLoad)
            slice(d, beat) = result;
        return true;
    };
    const auto contiguous = [&](unsigned base, unsigned width, unsigned bytes) {
        const std::uint32_t distance = field(6, 0) * bytes, moved = adds ? general[base] + distance : general[base] - distance;
        // Bit 24 chooses whether the distance is applied before the access or just to the register
        // afterwards. Beats advance by what they take from memory, not by 4: beat 3 of halfwords
        // widened to words starts at 3 * 32 / 32 * 2 = 6.
        const std::uint32_t first = (field(24, 24) ? moved : general[base]) + beat * 32 / width * bytes;
        each(width, bytes, [&](unsigned i) { return first + i * bytes; });
        // The base changes in the last beat, because each beat calculates its address from the
        // original value.
        if (writesBack && beat == 3)
            general[base] = moved;
        return true;
    };
    const auto scattered = [&](unsigned bytes) {
        const unsigned width = 8 << size;
        const std::uint32_t distances = slice(m, beat);
        return each(width, bytes, [&](unsigned i) {
            // Distances are unsigned and may count elements instead of bytes: bytes / 2 is a shift
            // of 0, 1 or 2 for sizes of 1, 2 and 4.
            return general[field(19, 16)] + (static_cast<std::uint32_t>(element(distances, i, width, true)) << (field(0, 0) ? bytes / 2 : 0));
        });
    };
    const auto structures = [&](unsigned registers) {
        const unsigned pattern = field(registers == 2 ? 5 : 6, 5), b1 = beat / 2, b0 = beat % 2;
        // One instruction moves half or a quarter of the block, and the patterns divide the words
        // among them. For two registers, pattern 0 takes words 0, 1, 6, 7 and pattern 1 takes 2,
        // 3, 4, 5. For four, pattern 0 takes 0, 1, 10, 11. The mask isn't consulted.
        const unsigned block = registers == 2 ? 4 * b1 + 2 * (b1 ^ pattern) + b0 : 8 * b1 + 2 * ((b1 + pattern) % 4) + b0, bytes = 1u << size;
        std::uint32_t &base = general[field(19, 16)];
        for (unsigned offset = block * 4; offset < block * 4 + 4; offset += bytes) {
            const unsigned index = offset / bytes;
            // Neighbours in memory go to successive registers. With two registers and halfwords,
            // offset 6 is index 3: register d + 1, element 1. The pointer arithmetic needs the
            // four slices of a register to lie next to each other.
            auto *const place = reinterpret_cast<std::uint8_t *>(&slice(d + index % registers, 0)) + index / registers * bytes;
            std::uint32_t value = 0;
            std::memcpy(&value, place, bytes);
            if (isLoad)
                value = read(base + offset, bytes), std::memcpy(place, &value, bytes);
            else
                store(base + offset, bytes, value);
        }
        // Moves past the whole block, 32 or 64 bytes, though this instruction transferred just 16
        // of them.
        if (writesBack && beat == 3)
            base += 16 * registers;
        return true;
    };
    switch (encoding) {
    case VLDR_T1: case VSTR_T1: return contiguous(field(18, 16), 8 << size, 1);
    case VLDR_T2: case VSTR_T2: return contiguous(field(18, 16), 32, 2);
    case VLDR_T5: case VSTR_T5: return contiguous(field(19, 16), 8, 1);
    case VLDR_T6: case VSTR_T6: return contiguous(field(19, 16), 16, 2);
    case VLDR_T7: case VSTR_T7: return contiguous(field(19, 16), 32, 4);
    case VLDR_v_T1: case VSTR_v_T1: return scattered(1);
    case VLDR_v_T2: case VSTR_v_T2: return scattered(2);
    case VLDR_v_T3: case VSTR_v_T3: return scattered(4);
    case VLDR_v_T4: case VSTR_v_T4: {
        // The distance for a doubleword is the lower word of the pair. Both beats use it, and the
        // odd one accesses the upper four bytes.
        const std::uint32_t address = general[field(19, 16)] + (slice(m, beat & 2) << (field(0, 0) ? 3 : 0)) + beat % 2 * 4;
        return each(32, 4, [&](unsigned) { return address; });
    }
    case VLDR_v_T5: case VSTR_v_T5: {
        const std::uint32_t distance = field(6, 0) * 4, address = adds ? slice(n, beat) + distance : slice(n, beat) - distance;
        each(32, 4, [&](unsigned) { return address; });
        // Each beat has an address of its own, so it can be replaced at once, even if the element
        // is inactive.
        if (writesBack)
            slice(n, beat) = address;
        return true;
    }
    case VLDR_v_T6: case VSTR_v_T6: {
        const std::uint32_t distance = field(6, 0) * 8, address = adds ? slice(n, beat & 2) + distance : slice(n, beat & 2) - distance;
        each(32, 4, [&](unsigned) { return address + beat % 2 * 4; });
        // The address is in the even beat's word and both beats start from it, so it is replaced
        // after the second.
        if (writesBack && beat % 2)
            slice(n, beat - 1) = address;
        return true;
    }
    case VLD2_T1: case VST2_T1: return structures(2);
    case VLD4_T1: case VST4_T1: return structures(4);
    default: return false;
    }
}
