// Prints an instruction by a compiled pattern: registers, immediates, addresses and conditions, as the pattern's steps say.

#include "Disassembler/PatternPrinter.h"

#include "Codec/A64Constants.h"

#include <bit>
#include <charconv>

namespace {

// The index is the four-bit condition code. Up to LE, neighbours are opposites, so
// ConditionOperand negates a condition by flipping the lowest bit: 0 (EQ) becomes 1 (NE).
constexpr std::string_view conditionNames[] = {
    "EQ", "NE", "CS", "CC", "MI", "PL", "VS", "VC", "HI", "LS", "GE", "LT", "GT", "LE", "AL", "NV",
};

// Suffixes of vector registers, by the size of an element and by whether the vector uses the whole register.
constexpr std::string_view arrangements[] = {"8B", "16B", "4H", "8H", "2S", "4S", "1D", "2D"};

std::uint32_t rotateRight(std::uint64_t value, unsigned amount) { return std::rotr(static_cast<std::uint32_t>(value), amount); }

// Whether MOVZ or MOVN can make the constant: assemblers prefer these to ORR.
bool isWideConstant(std::uint64_t value, bool is64)
{
    // The constant fits if its bits, or those of its inverse, lie in one aligned halfword. For 32
    // bits, 0xffff1234 passes since its inverse is 0xedcb; the mask keeps the upper half of the
    // 64-bit value out of the test.
    const std::uint64_t width = is64 ? ~0ull : 0xffffffff;
    for (unsigned shift = 0; shift < (is64 ? 64u : 32u); shift += 16)
        for (const std::uint64_t candidate : {value, ~value})
            if (!(candidate & width & ~(0xffffull << shift)))
                return true;
    return false;
}

// Tells whether no smaller rotation gives the same value. A byte divisible by 4 could be shifted
// right by two and rotated by 2 less, and a result up to 0xff needs no rotation. Thus 0xf04, which
// is 4 rotated by 30, fails because 16 fits as it is, while 0xfff, or 0x3fc, passes.
bool isCanonicalA32(std::uint32_t packed)
{
    const std::uint32_t constant = packed & 0xff, rotation = packed >> 8 << 1;
    return !rotation || (constant % 4 && rotateRight(constant, rotation) > 0xff);
}

// packed is the twelve-bit immediate. From 0x400 on, its upper five bits are a rotation of 8 to 31
// and bit 7 of the byte is implied: 0x400 is 0x80 rotated by 8, or 0x80000000. Below that, two
// bits choose how the byte is repeated: 0x1ab gives 0x00ab00ab.
std::uint32_t expandT32Immediate(std::uint32_t packed)
{
    const std::uint32_t byte = packed & 0xff;
    if (packed >> 10)
        return rotateRight(0x80 | (packed & 0x7f), packed >> 7);
    constexpr std::uint32_t lanes[] = {1, 0x00010001, 0x01000100, 0x01010101};
    return byte * lanes[packed >> 8];
}

// packed has op in bit 12, cmode in bits 8 to 11 and imm8 below. A lane is built once and the
// multiplication copies it across 64 bits, without carries since it fits its slot. op makes a
// difference only in modes 14 and 15.
std::uint64_t expandVectorImmediate(std::uint32_t packed)
{
    const std::uint64_t byte = packed & 0xff;
    const unsigned mode = packed >> 8 & 15;
    const bool inverted = packed >> 12 & 1;
    constexpr std::uint64_t everyWord = 0x0000000100000001, everyHalf = 0x0001000100010001, everyByte = 0x0101010101010101;
    if (mode < 8)
        return (byte << (mode / 2 * 8)) * everyWord;
    if (mode < 12)
        return (byte << (mode / 2 % 2 * 8)) * everyHalf;
    if (mode == 12)
        return (byte << 8 | 0xff) * everyWord;
    if (mode == 13)
        return (byte << 16 | 0xffff) * everyWord;
    if (mode == 14 && !inverted)
        return byte * everyByte;
    if (mode == 14) {
        std::uint64_t value = 0;
        for (unsigned bit = 0; bit < 8; bit++)
            value |= (byte >> bit & 1 ? 0xffull : 0) << bit * 8;
        return value;
    }
    // Mode 15 builds a floating-point number, of 64 bits if op is set, else of 32. Bit 6 selects
    // the upper exponent bits, and the lower six bits follow them. 0x70 gives 0x3ff0000000000000
    // or 0x3f800000, which is 1.0 in both sizes.
    const std::uint64_t low = byte & 63, sign = byte >> 7;
    if (inverted)
        return sign << 63 | (byte & 64 ? 0x3fc0ull : 0x4000ull) << 48 | low << 48;
    return (sign << 31 | (byte & 64 ? 0x3e000000ull : 0x40000000ull) | low << 19) * everyWord;
}

// The expanded immediate, cut to the size of the instruction's data type.
std::uint64_t vectorImmediateLane(std::uint32_t packed)
{
    const unsigned mode = packed >> 8 & 15;
    if (mode == 14)
        return packed >> 12 & 1 ? ~0ull : 0xff;
    return mode >= 8 && mode < 12 ? 0xffff : 0xffffffff;
}

double floatImmediate(std::uint32_t byte)
{
    // Flipping the top exponent bit gives 0 to 7, which scales by powers of two from 1/16 to 8.
    // Magnitudes thus run from 0.125 to 31: for 0x70 the exponent is 3, and 16 * 0.5 * 0.125 is
    // 1.0.
    const int exponent = (byte >> 4 & 7) ^ 4;
    const double magnitude = (16 + (byte & 15)) * (exponent >= 4 ? 1 << (exponent - 4) : 1.0 / (1 << (4 - exponent))) * 0.125;
    return byte & 128 ? -magnitude : magnitude;
}

// Lives for one printPattern call and holds references, so context, sink and result must outlive
// it. A step writes as it goes and returns false if the word isn't an instruction of this form,
// possibly with part of the text already in the sink.
class Printer {
public:
    Printer(const DisassemblyContext &context, TextSink &sink, PrintedPattern &result)
        : context(context), sink(sink), result(result) {}

    bool print(const PatternStep &step);

private:
    // Literal text goes through here to get its case and the blank after commas. Register names,
    // numbers and symbols are appended to the sink directly and don't depend on these settings.
    void name(std::string_view text)
    {
        for (char character : text) {
            const bool isCapital = character >= 'A' && character <= 'Z';
            sink.append(isCapital && !context.capitalNames ? static_cast<char>(character + 'a' - 'A') : character);
            if (character == ',' && context.spaceAfterComma)
                sink.append(' ');
        }
    }
    void number(std::uint64_t value, int base = 10)
    {
        char digits[24];
        if (base == 16)
            sink.append("0x");
        sink.append({digits, std::to_chars(digits, digits + sizeof digits, value, base).ptr});
    }
    void shortNumber(std::int64_t value)
    {
        if (value < 0)
            sink.append('-');
        unsignedNumber(value < 0 ? 0 - static_cast<std::uint64_t>(value) : value);
    }
    void unsignedNumber(std::uint64_t value) { number(value, value < 10 ? 10 : 16); }

    void shiftAmount(std::int64_t amount)
    {
        if (amount) {
            sink.append(" #");
            number(amount);
        }
    }

    void register32(unsigned index, std::string_view name15 = "pc")
    {
        if (index >= 13) {
            sink.append(index == 13 ? "sp" : index == 14 ? "lr" : name15);
        } else {
            sink.append('r');
            number(index);
        }
    }
    // Bit 5 chooses the X register. Number 31 depends on name31: with "zr", 63 prints as xzr and
    // 31 as wzr; with "sp", they print as sp and wsp.
    void register64(unsigned value, std::string_view name31)
    {
        const unsigned index = value & 31;
        const bool isX = value & 32;
        if (index == 31 && name31 == "sp") {
            sink.append(isX ? "sp" : "wsp");
            return;
        }
        sink.append(isX ? 'x' : 'w');
        if (index == 31)
            sink.append(name31);
        else
            number(index);
    }
    void registerList(std::uint32_t list, std::string_view name15);
    void address(const PatternStep &step, std::int64_t offset);
    const char *lookUp(const PatternStep &step, std::int64_t displacement) const;

    const DisassemblyContext &context;
    TextSink &sink;
    PrintedPattern &result;
};

// Three or more consecutive registers up to r12 are printed as a range. sp, lr and pc are always printed one by one.
void Printer::registerList(std::uint32_t list, std::string_view name15)
{
    sink.append('{');
    bool isFirst = true;
    for (unsigned index = 0; index < 16; index++) {
        if (!(list >> index & 1))
            continue;
        if (!isFirst)
            sink.append(',');
        isFirst = false;
        register32(index, name15);
        unsigned last = index;
        // The search stops at r12, which keeps sp, lr and pc out of ranges. Bits 0 to 4 and 14
        // print as {r0-r4,lr}, but bits 0 and 1 alone as {r0,r1}.
        while (last < 12 && list >> (last + 1) & 1)
            last++;
        if (last >= index + 2) {
            sink.append('-');
            register32(last);
            index = last;
        }
    }
    sink.append('}');
}

// Asks the callback that fits the kind of address. A null result, which also stands for a missing
// callback, makes address print a number. PlainAddress has no case here and so never gets a
// symbol.
const char *Printer::lookUp(const PatternStep &step, std::int64_t displacement) const
{
    const velin_callbacks *callbacks = context.callbacks;
    if (!callbacks)
        return nullptr;
    switch (step.operation) {
    case PatternOperation::BranchTarget:
    case PatternOperation::AlignedBranchTarget:
        return callbacks->lookup_code ? callbacks->lookup_code(&context.query, displacement) : nullptr;
    case PatternOperation::FormedAddress:
    case PatternOperation::FormedPage:
        return callbacks->lookup_address ? callbacks->lookup_address(&context.query, displacement) : nullptr;
    case PatternOperation::ReadAddress:
    case PatternOperation::WrittenAddress:
        return callbacks->lookup_data
            ? callbacks->lookup_data(&context.query, step.detail, step.operation == PatternOperation::WrittenAddress, displacement)
            : nullptr;
    default:
        return nullptr;
    }
}

void Printer::address(const PatternStep &step, std::int64_t offset)
{
    const std::uint64_t address = context.query.address;
    const bool isKnown = address != DisassemblyContext::unknownAddress;
    std::int64_t displacement = offset + context.pcOffset;
    std::uint64_t target = 0;
    if (isKnown) {
        const std::uint64_t alignment = step.operation == PatternOperation::BranchTarget ? 1
            : step.operation == PatternOperation::FormedPage ? 4096 : 4;
        // The architecture aligns the PC. In T32 that is 4 bytes ahead, so that aligning the address gives the same.
        target = (address & ~(alignment - 1)) + displacement;
        if (!context.isA64)
            target &= 0xffffffff;
        // Callbacks get the distance from the instruction, which aligning and wrapping may have
        // changed. At 0x1002 in T32, a load with offset 8 reads 0x1000 + 4 + 8 = 0x100c, which is
        // 0xa away.
        displacement = target - address;
    }
    if (const char *symbol = lookUp(step, displacement)) {
        sink.append(symbol);
    } else if (isKnown) {
        number(target, 16);
    } else {
        // Without an address nothing can be aligned. The displacement already contains pcOffset,
        // so it counts from the instruction; shortNumber writes a minus itself.
        sink.append("{pc}");
        if (displacement > 0)
            sink.append('+');
        if (displacement)
            shortNumber(displacement);
    }
}

bool Printer::print(const PatternStep &step)
{
    const std::int64_t value = step.first.evaluate(context.query.word);
    const auto second = [&] { return step.second.evaluate(context.query.word); };
    using enum PatternOperation;
    switch (step.operation) {
    case Text:
        name(step.text);
        return true;
    case OperandColumn:
        do
            sink.append(' ');
        while (sink.column() < context.operandColumn);
        return true;
    // Each unit of the value skips one alternative: with x|y|?, 1 prints y. A value past the last
    // alternative and the text ? both reject the pattern.
    case Choice: {
        std::string_view rest = step.text;
        for (std::int64_t index = value; index > 0; index--) {
            const std::size_t bar = rest.find('|');
            if (bar == rest.npos)
                return false;
            rest.remove_prefix(bar + 1);
        }
        rest = rest.substr(0, rest.find('|'));
        name(rest);
        return rest != "?";
    }
    case FieldCondition:
        if (value < 14)
            name(conditionNames[value]);
        return value != 15;
    case BlockCondition:
        sink.append(context.condition);
        return true;
    case ConditionOperand:
        name(conditionNames[(value ^ step.detail) & 15]);
        return true;
    case SetFlagsOutsideBlock:
        if (context.condition.empty())
            name("S");
        return true;
    case BlockMask:
        // The lowest 1 marks the end and prints no letter. A mask bit equal to the first
        // condition's lowest bit means T: EQ (0) with mask 0100 gives one T, hence ITT. Mask 0 is
        // rejected.
        for (unsigned mask = second() & 15; mask & 7; mask = mask << 1 & 15)
            name((mask >> 3) == (value & 1) ? "T" : "E");
        return second() != 0;
    case VectorPredicate:
        sink.append(context.condition);
        if (context.vectorPredicate) {
            name({&context.vectorPredicate, 1});
            result.usesVectorPredicate = true;
        }
        return true;
    case VectorPredicateMask: {
        // Each 1 in the mask switches between then and else. The lowest 1 only marks the end of the block.
        bool isElse = false;
        for (unsigned mask = value & 15; mask & 7; mask = mask << 1 & 15) {
            isElse ^= mask >> 3;
            name(isElse ? "E" : "T");
        }
        // OvalinPrinter::print learns from this that a block begins. It takes 0 to mean that none
        // does, so a zero mask has to be rejected.
        result.vectorPredicateMask = value;
        return value != 0;
    }
    case Register32:
        register32(value & 15);
        return true;
    case RegisterWX:
        register64(value, "zr");
        return true;
    case RegisterWXOrSP:
        register64(value, "sp");
        return true;
    case RegisterList:
        // The two bits above r12 stand for lr and the flags. Moving them up by one leaves bit 13,
        // that of sp, empty and puts the flags in the place of pc, where they print as apsr.
        if (step.detail)
            registerList((value & 0x1fff) | (value & 0x6000) << 1, "apsr");
        else
            registerList(value, "pc");
        return true;
    case ExtendedRegister: {
        constexpr std::string_view extensions[] = {"UXTB", "UXTH", "UXTW", "UXTX", "SXTB", "SXTH", "SXTW", "SXTX"};
        const unsigned extension = value >> 5 & 7;
        const bool is64 = value >> 8;
        const std::int64_t amount = second();
        register64((value & 31) | (is64 && (extension & 3) == 3 ? 32 : 0), "zr");
        // An extension that keeps the full width is written as a shift, and left out if the amount
        // is 0: the value 0x161 prints as x1 alone, and with amount 2 LSL #2 follows.
        const bool isShift = step.detail && extension == (is64 ? 3 : 2);
        if (isShift && !amount)
            return true;
        name(",");
        name(isShift ? "LSL" : extensions[extension]);
        shiftAmount(amount);
        return true;
    }
    case IndexRegister: {
        constexpr std::string_view extensions[] = {"", "", "UXTW", "LSL", "", "", "SXTW", "SXTX"};
        const unsigned extension = value >> 5;
        const std::int64_t amount = second();
        register64((value & 31) | (extension & 1) << 5, "zr");
        if (extension != 3 || amount) {
            name(",");
            name(extensions[extension]);
            shiftAmount(amount);
        }
        return extension & 2;
    }
    case TransferRegister: {
        const bool isX = step.detail ? value >> 5 == 3 : value >> 7 == 3 || (value >> 5 & 3) == 2;
        register64((value & 31) | isX << 5, "zr");
        return true;
    }
    case IndexedAddress: {
        const unsigned mode = value >> 5;
        sink.append('[');
        register64((value & 31) | 32, "sp");
        if (mode == 1)
            sink.append(']');
        name(",");
        sink.append('#');
        shortNumber(second());
        if (mode != 1)
            sink.append(mode == 3 ? "]!" : "]");
        return true;
    }
    case VectorList: {
        const std::int64_t count = second();
        sink.append('{');
        for (std::int64_t index = 0; index < count; index++) {
            if (index)
                sink.append(',');
            sink.append('v');
            number((value + index) & 31);
            sink.append('.');
            if (step.detail)
                sink.append(static_cast<char>(step.detail));
            else
                name(arrangements[value >> 5 & 7]);
        }
        sink.append('}');
        return true;
    }
    case VectorElement: {
        // For halfwords, bit M belongs to the element's number, so that only the lower sixteen registers can be named.
        const unsigned size = value >> 7, high = value >> 4 & 7;
        const bool isHalf = size == 1;
        sink.append('v');
        number(value & (isHalf ? 15 : 31));
        sink.append('.');
        sink.append("bhsd"[size & 3]);
        sink.append('[');
        // Halfwords number their elements with H, L and M, words with H and L, doublewords with H
        // alone. For the last two, M is the top bit of the register's number, and doublewords need
        // L to be 0.
        number(isHalf ? high : size == 2 ? high >> 1 : high >> 2);
        sink.append(']');
        return size == 1 || size == 2 || (size == 3 && !(high & 2));
    }
    case BaseWriteback:
        if (!(second() >> value & 1))
            sink.append('!');
        return true;
    case ExtensionRange: {
        const std::int64_t count = second();
        sink.append('{');
        sink.append(static_cast<char>(step.detail));
        number(value);
        if (count != 1) {
            sink.append('-');
            sink.append(static_cast<char>(step.detail));
            number(value + count - 1);
        }
        sink.append('}');
        // An empty list or one that runs past register 31 is rejected. First register 8 and count
        // 8 print as {d8-d15}.
        return count > 0 && value + count <= 32;
    }
    case VectorRegister: {
        const bool isQuad = value & 32;
        sink.append(isQuad ? 'q' : 'd');
        // A Q register covers two D registers, so its number is half that of the first: 34 has the
        // Q bit and D register 2, giving q1. An odd number is rejected.
        number((value & 31) >> isQuad);
        return !isQuad || !(value & 1);
    }
    case SizedRegister: {
        const unsigned index = value & 15, extra = value >> 4 & 1;
        const bool isDouble = value >> 5 == 3;
        sink.append(isDouble ? 'd' : 's');
        // The extra bit is the highest of a double register's number but the lowest of a single
        // one's: with 1 in both fields the names are d17 and s3.
        number(isDouble ? extra << 4 | index : index << 1 | extra);
        return value >> 5 != 0;
    }
    case FieldWidth:
        number(value - second() + 1);
        return value >= second();
    case Decimal:
        number(value);
        return true;
    case ShortNumber:
        shortNumber(value);
        return true;
    case ScaledNumber:
        unsignedNumber(value << second());
        return true;
    case SignedOffset:
        // The sign is printed even if the offset is 0, since adding 0 and subtracting 0 are
        // different words.
        if (!value)
            sink.append('-');
        unsignedNumber(second());
        return true;
    case ImmediateShift: {
        constexpr std::string_view shifts[] = {"LSL", "LSR", "ASR", "ROR"};
        const std::int64_t amount = second();
        if (value == 0 && amount == 0)
            return true;
        name(",");
        if (step.detail) {
            name(shifts[value]);
            sink.append(" #");
            number(amount);
            return true;
        }
        // In the 32-bit instruction sets, amount 0 is reused: it means RRX for type 3 and a shift
        // by 32 for LSR and ASR. A64 has returned above, with the amount as it stands.
        if (value == 3 && amount == 0) {
            name("RRX");
            return true;
        }
        name(shifts[value]);
        sink.append(" #");
        number(amount ? amount : 32);
        return true;
    }
    case SystemRegister: {
        constexpr struct { const char *prefix; unsigned shift, mask; } parts[] = {
            {"s", 14, 3}, {"_", 11, 7}, {"_c", 7, 15}, {"_c", 3, 15}, {"_", 0, 7},
        };
        for (const auto &part : parts) {
            sink.append(part.prefix);
            number(value >> part.shift & part.mask);
        }
        return true;
    }
    case Bitmask: {
        const bool is64 = value >> 13;
        const std::optional<std::uint64_t> mask = expandBitmask(value & 0x1fff);
        // N selects 64-bit elements, which a 32-bit operation can't hold. With detail set, a
        // constant that a wide move can make also rejects the pattern, so that another row can
        // print the word.
        if (!mask || (!is64 && value & 0x1000) || (step.detail && isWideConstant(*mask, is64)))
            return false;
        unsignedNumber(is64 ? *mask : static_cast<std::uint32_t>(*mask));
        return true;
    }
    case WideImmediate:
        unsignedNumber((value & 0xffffull) << (value >> 16 << 4));
        return true;
    case WideInverted: {
        const std::uint64_t inverted = ~((value & 0xffffull) << (value >> 16 & 3) * 16);
        unsignedNumber(value >> 18 ? inverted : static_cast<std::uint32_t>(inverted));
        return true;
    }
    case ModifiedA32: {
        const std::uint32_t constant = value & 0xff, rotation = value >> 8 << 1;
        // If an assembler would encode the value otherwise, byte and rotation are printed, so that the text assembles to the same word.
        if (isCanonicalA32(value)) {
            unsignedNumber(rotateRight(constant, rotation));
        } else {
            number(constant);
            sink.append(",#");
            number(rotation);
        }
        return true;
    }
    case ModifiedT32:
        unsignedNumber(expandT32Immediate(value));
        return true;
    case ModifiedVector:
        unsignedNumber(expandVectorImmediate(value) & vectorImmediateLane(value));
        return true;
    case FloatImmediate: {
        char digits[32];
        sink.append({digits, velin_internal_print_double(digits, sizeof digits - 2, floatImmediate(value))});
        return true;
    }
    case ShiftedLane: {
        // The highest 1 is the element size in bits: 22 is 0010110 in binary and has 16 on top,
        // thus halfwords. Values below 8 hold no size and are rejected.
        const std::uint64_t lane = std::bit_floor(static_cast<std::uint64_t>(value));
        if (step.detail)
            number(lane * step.detail);
        else
            sink.append("bhsd"[std::countr_zero(lane >> 3) & 3]);
        return value >= 8;
    }
    case ShiftedLanes: {
        const std::uint64_t lane = std::bit_floor(static_cast<std::uint64_t>(value >> 1));
        if (lane < 8 || lane > 64 || (lane == 64 && !(value & 1)))
            return false;
        name(arrangements[std::countr_zero(lane >> 3) << 1 | (value & 1)]);
        return true;
    }
    case RightShift:
        // The amount counts down from twice the size: 13 has size 8 and gives 16 - 13 = 3. Right
        // shifts thus run from 1 to the size, the left shifts below from 0 to one less.
        number(2 * std::bit_floor(static_cast<std::uint64_t>(value)) - value);
        return value >= 8;
    case LeftShift:
        number(value - std::bit_floor(static_cast<std::uint64_t>(value)));
        return value >= 8;
    case VectorScalar: {
        // For halfwords, three bits are the register's number, for words four. The others are the element's number.
        const bool isWord = value >> 5 == 2;
        sink.append('d');
        number(value & (isWord ? 15 : 7));
        sink.append('[');
        number(isWord ? value >> 4 & 1 : value >> 3 & 3);
        sink.append(']');
        return true;
    }
    case FormedAddress:
        if (step.detail) {
            const std::int64_t offset = rotateRight(value & 0xff, value >> 8 << 1);
            address(step, step.detail == '-' ? -offset : offset);
            // An offset that an assembler would encode otherwise rejects the pattern, unlike in
            // ModifiedA32, which can print byte and rotation instead.
            return isCanonicalA32(value);
        }
        [[fallthrough]];
    case BranchTarget:
    case AlignedBranchTarget:
        if (step.detail) {
            // J1 and J2 are the upper offset bits, inverted unless the offset is negative.
            const std::int32_t offset = value >> 23 & 1 ? value | ~0xffffff : value ^ 0x600000;
            // The offset counts halfwords from the PC. 0x600002 becomes 2, which is 4 bytes ahead;
            // 0xfffffe has the sign bit and becomes -2, which is 4 bytes back.
            address(step, offset * 2);
            return true;
        }
        [[fallthrough]];
    case PlainAddress:
    case FormedPage:
    case ReadAddress:
    case WrittenAddress:
        address(step, value);
        return true;
    // compilePattern puts the comparisons before the text, so a row whose conditions fail is given
    // up before it writes anything. A ">" arrives here as Less with its sides swapped.
    case Equal:
        return value == second();
    case Different:
        return value != second();
    case Less:
        return value < second();
    case LessOrEqual:
        return value <= second();
    }
    return false;
}

} // namespace

// Runs the steps in order and stops at the first that fails, leaving the sink as it is: the caller
// clears it before the next try. The word isn't compared with pattern.bits here, so the caller has
// to choose patterns that belong to it. Resetting result keeps the findings of an earlier try out
// of this one.
bool printPattern(const DisassemblyContext &context, const Pattern &pattern, TextSink &sink, PrintedPattern &result)
{
    result = {};
    Printer printer(context, sink, result);
    for (const PatternStep &step : pattern.steps)
        if (!printer.print(step))
            return false;
    return true;
}
