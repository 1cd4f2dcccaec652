// Compiles the rows of text that describe instructions to the disassembler: which words they match, and what is printed for them.

#include "Disassembler/Pattern.h"

#include <stdexcept>
#include <string>

namespace {

using enum PatternOperation;

// The items that print operands, by their names in the rows. The comments name the fields that an item needs. A semicolon stands between
// its two operands if the first one joins several fields.
constexpr struct {
    std::string_view name;
    PatternOperation operation;
    std::uint8_t detail;
} itemKinds[] = {
    {"r", Register32, 0},
    {"w", RegisterWX, 0},             // with bit 5 an X register, else a W register; 31 is the zero register
    {"sp", RegisterWXOrSP, 0},        // the same, but 31 is the stack pointer
    {"list", RegisterList, 0},        // general registers, a bit each
    {"cleared", RegisterList, 1},     // the registers that CLRM clears: flags and lr, then r12 to r0
    {"base!", BaseWriteback, 0},      // base, list: "!" unless the list contains the base
    {"slist", ExtensionRange, 's'},   // first register, count
    {"dlist", ExtensionRange, 'd'},
    {"v", VectorRegister, 0},         // bit Q, then the number of the D register: "d3", or "q1" when Q is set
    {"e", SizedRegister, 0},          // size (1 half, 2 single, 3 double), D, number: "s3", "d17"
    {"u", Decimal, 0},
    {"width", FieldWidth, 0},         // highest bit, lowest bit
    {"h", ShortNumber, 0},            // decimal below 10
    {"o", SignedOffset, 0},           // add or subtract, offset
    {"scaled", ScaledNumber, 0},      // number, shift to the left
    {"shift", ImmediateShift, 0},     // type, amount; with the comma in front, nothing for LSL #0
    // A64 operands
    {"shift64", ImmediateShift, 1},
    {"extended", ExtendedRegister, 0},// is 64 bits wide, extension, number; amount
    {"addend", ExtendedRegister, 1},  // the same together with the stack pointer, where an extension that changes nothing is a shift
    {"index", IndexRegister, 0},      // extension, number; amount
    {"transfer", TransferRegister, 0},// size, operation, number
    {"sized", TransferRegister, 1},   // size, number
    {"address", IndexedAddress, 0},   // 1 post-indexed, 2 offset, 3 pre-indexed, and base; offset
    {"vectors", VectorList, 0},       // size, Q, first; count
    {"vectors.b", VectorList, 'b'}, {"vectors.h", VectorList, 'h'}, {"vectors.s", VectorList, 's'}, {"vectors.d", VectorList, 'd'},
    {"element", VectorElement, 0},    // size, H, L, M, number
    {"cond", ConditionOperand, 0},
    {"notcond", ConditionOperand, 1},
    {"sysreg", SystemRegister, 0},
    {"it", BlockMask, 0},             // first condition, mask: the letters after "IT"
    {"vpt", VectorPredicateMask, 0},  // mask: the letters after "VPT"
    {"bits", Bitmask, 0},             // is 64 bits wide, N, immr, imms
    {"movbits", Bitmask, 1},          // only constants that neither MOVZ nor MOVN can make
    {"movz", WideImmediate, 0},       // shift, value
    {"movn", WideInverted, 0},        // is 64 bits wide, shift, value
    {"a32", ModifiedA32, 0},
    {"t32", ModifiedT32, 0},
    {"simd", ModifiedVector, 0},      // op, cmode, imm8
    {"fp", FloatImmediate, 0},
    // For shifts by an immediate: the highest 1 tells the size of an element, the bits below it how far to shift.
    {"lane", ShiftedLane, 1},
    {"lanesize", ShiftedLane, 0},     // the prefix of a register of that size
    {"lanes", ShiftedLanes, 0},       // the arrangement of a vector; the operand's lowest bit is Q
    {"wide", ShiftedLane, 2},         // for shifts that halve the size of elements
    {"shr", RightShift, 0},
    {"shl", LeftShift, 0},
    {"scalar", VectorScalar, 0},      // size, M, number: "d3[1]"
    {"pc", PlainAddress, 0},
    {"b", BranchTarget, 0},
    {"bx", AlignedBranchTarget, 0},
    {"bl", BranchTarget, 'T'},        // sign, J1, J2 and the rest of a T32 branch
    {"blx", AlignedBranchTarget, 'T'},
    {"adr", FormedAddress, 0},
    {"adr+a32", FormedAddress, '+'},  // the offset is a modified immediate
    {"adr-a32", FormedAddress, '-'},
    {"adrp", FormedPage, 0},
    {"ld", ReadAddress, 0}, {"ld1", ReadAddress, 1}, {"ld2", ReadAddress, 2}, {"ld4", ReadAddress, 4},
    {"ld8", ReadAddress, 8}, {"ld16", ReadAddress, 16},
    {"st", WrittenAddress, 0}, {"st1", WrittenAddress, 1}, {"st2", WrittenAddress, 2}, {"st4", WrittenAddress, 4},
    {"st8", WrittenAddress, 8},
};

class Compiler {
public:
    Compiler(const PatternRow &row, bool isA64) : format(row.bits), isA64(isA64)
    {
        result.bits = format.pattern();
        compileConditions(row.conditions);
        compileText(row.text);
    }

    Pattern result;

private:
    void add(PatternOperation operation, std::string_view text = {}) { result.steps.push_back({operation, 0, text, {}, {}}); }

    void compileConditions(std::string_view conditions)
    {
        while (!conditions.empty()) {
            const std::string_view condition = conditions.substr(0, conditions.find(' '));
            conditions.remove_prefix(std::min(conditions.size(), condition.size() + 1));
            const std::size_t sign = condition.find_first_of("!<>=");
            if (sign == condition.npos)
                throw std::invalid_argument("bad condition: " + std::string(condition));
            const bool orEqual = condition[sign] != '=' && condition.substr(sign + 1).starts_with('=');
            FieldExpression left = format.expression(condition.substr(0, sign));
            FieldExpression right = format.expression(condition.substr(sign + 1 + orEqual));
            if (condition[sign] == '>')
                std::swap(left, right);
            const PatternOperation operation = condition[sign] == '=' ? Equal : condition[sign] == '!' ? Different
                : orEqual ? LessOrEqual : Less;
            result.steps.push_back({operation, 0, {}, left, right});
        }
    }

    void compileText(std::string_view text)
    {
        bool inOperands = false;
        while (!text.empty()) {
            if (text[0] == '{' && text.size() > 1 && text[1] != '{') {
                const std::size_t end = text.find('}');
                if (end == text.npos)
                    throw std::invalid_argument("missing }: " + std::string(text));
                compileItem(text.substr(1, end - 1));
                text.remove_prefix(end + 1);
            } else if (text[0] == ' ' && !inOperands) {
                inOperands = true;
                add(OperandColumn);
                text.remove_prefix(1);
            } else {
                // A doubled brace stands for one brace in the text.
                const std::size_t skip = text[0] == '{';
                const std::size_t end = text.find_first_of(inOperands ? "{" : "{ ", skip + 1);
                add(Text, text.substr(skip, end == text.npos ? end : end - skip));
                text.remove_prefix(std::min(end, text.size()));
            }
        }
    }

    void compileItem(std::string_view item)
    {
        if (item.size() == 1) {
            compileLetter(item);
            return;
        }
        const std::size_t colon = item.rfind(':');
        if (colon == item.npos)
            throw std::invalid_argument("bad item: " + std::string(item));
        const std::string_view kind = item.substr(0, colon);
        const std::string_view operands = item.substr(colon + 1);
        const std::size_t comma = operands.find(',');
        PatternStep step{Choice, 0, {}, format.expression(operands.substr(0, comma)), {}};
        if (comma != operands.npos)
            step.second = format.expression(operands.substr(comma + 1));
        if (kind.starts_with('=')) {
            step.text = kind.substr(1);
        } else {
            std::size_t index = 0;
            while (index < std::size(itemKinds) && itemKinds[index].name != kind)
                index++;
            if (index == std::size(itemKinds))
                throw std::invalid_argument("unknown item: " + std::string(item));
            step.operation = itemKinds[index].operation;
            step.detail = itemKinds[index].detail;
        }
        result.steps.push_back(step);
    }

    void compileLetter(std::string_view letter)
    {
        PatternStep step{Register32, 0, {}, {}, {}};
        if (letter == "c") {
            step.operation = format.fieldMask('c') ? FieldCondition : BlockCondition;
            if (format.fieldMask('c'))
                step.first = format.expression("c");
        } else if (letter == "s") {
            step.operation = SetFlagsOutsideBlock;
        } else if (letter == "v") {
            step.operation = VectorPredicate;
        } else if (letter == "S") {
            step.operation = Choice;
            step.text = "|S";
            step.first = format.expression("S");
        } else if (isA64) {
            step.operation = RegisterWX;
            step.first = format.fieldMask('f') ? format.expression("f" + std::string(letter))
                                              : format.expression(std::string(letter) + "+32");
        } else {
            step.first = format.expression(letter);
        }
        result.steps.push_back(step);
    }

    WordFormat format;
    bool isA64;
};

} // namespace

Pattern compilePattern(const PatternRow &row, bool isA64)
{
    try {
        return Compiler(row, isA64).result;
    } catch (const std::invalid_argument &error) {
        throw std::invalid_argument(std::string(row.bits) + " \"" + row.text + "\": " + error.what());
    }
}
