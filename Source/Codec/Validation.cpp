/*
 * Rejects records whose fields lie outside the ranges that their category allows. The first call
 * of validate() has makeChecks() build one list of checks per category: each term of the included
 * rows is looked up by name in the table of predicates, and its condition, predicate and error are
 * stored together. Later calls reuse these lists. validate() runs the list of the record's
 * category in order and stops at the first check that applies and fails.
 */
#include "Codec/Validation.h"

#include "Codec/RecordTerms.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>
#include <string>

// Checks whether the parts of a record have values that mean something in its category, for callers that fill in records by themselves;
// encode() doesn't call it. The rows of Validation.inc name the checks for each category.

namespace Icodec {

namespace {

using Record = const GenericInstruction &;

constexpr Result wrongOperation = 0x10000002;

// The count must stay below 32, or the shift of 1u is undefined; the widest field read here has 8
// bits. For example, bits(0x2100, 8, 6) is 0x21, which is 33.
unsigned bits(std::uint64_t value, unsigned lowest, unsigned count)
{
    return value >> lowest & ((1u << count) - 1);
}

// A slot has six bits and can hold up to 63. With lastCore, the values 34 to 63 fail; with
// lastCoprocessor, 16 to 63 do.
template <unsigned lowestBit, unsigned last> bool slotUpTo(Record record)
{
    return bits(record.registers, lowestBit, 6) <= last;
}
template <unsigned lowestBit, unsigned count, unsigned last> bool operandsUpTo(Record record)
{
    return bits(record.operands, lowestBit, count) <= last;
}
// Bits outside the field are ignored, so that one immediate can hold several values: "vdIndex"
// reads bits 23-16 and "vnIndex" bits 31-24.
template <unsigned lowestBit, unsigned count, unsigned last> bool immediateUpTo(Record record)
{
    return bits(record.immediate, lowestBit, count) <= last;
}

// For EXTR: whether the position of the lowest extracted bit lies within an element, which has 2^(selector - 1) bits. In plain EXTR,
// the element is the whole register.
bool isWithinElement(Record record)
{
    // Bit 7 of the operands isn't part of the selector. With bit 6 set and 3 in bits 9-8, the
    // selector is 1 | 3 << 1 = 7, and the positions 0 to 63 pass.
    const unsigned selector = bits(record.operands, 6, 1) | bits(record.operands, 8, 2) << 1;
    // Selector 0 stands for no element size. It has to fail before the shift, because selector - 1
    // would wrap around to a huge shift count.
    return selector && static_cast<std::uint32_t>(record.immediate) < 1u << (selector - 1);
}

constexpr unsigned lastCore = 33, lastCoprocessor = 15; // in A64, 31 is the zero register, 32 SP and 33 the PC

// Names must be unique, since the lookup takes the first match. Two predicates use a constant as a
// set of allowed numbers: "type" accepts 0-13, 15 and 17-23, and "multiplies" accepts the
// operations 0-16, 24 and 28-31. "multiplies" compares with 32 first, because shifting a 32-bit
// value by more than 31 is undefined; the 5-bit field of "type" can't get that large.
constexpr struct {
    std::string_view name;
    bool (*passes)(Record);
    Result error;
} checks[] = {
    {"rd", slotUpTo<0, lastCore>, 0x10000008},
    {"rn", slotUpTo<8, lastCore>, 0x10000009},
    {"rm", slotUpTo<14, lastCore>, 0x1000000a},
    {"rs", immediateUpTo<0, 6, lastCore>, 0x1000000b},
    {"ra", slotUpTo<26, lastCore>, 0x1000000c},
    {"rdlo", slotUpTo<0, lastCore>, 0x1000000d},
    {"rdhi", slotUpTo<26, lastCore>, 0x1000000e},
    {"rt", slotUpTo<20, lastCore>, 0x1000000f},
    {"rt2", slotUpTo<26, lastCore>, 0x10000010},
    {"sort", [](Record record) { return bits(record.registers, 5, 3) <= 4; }, 0x10000016}, // size of vector registers
    {"acc", slotUpTo<20, lastCoprocessor>, 0x10000017},
    {"wrd", slotUpTo<20, lastCoprocessor>, 0x10000018},
    {"wrn", slotUpTo<8, lastCoprocessor>, 0x10000019},
    {"wrm", slotUpTo<14, lastCoprocessor>, 0x1000001a},
    {"wcx", slotUpTo<20, lastCoprocessor>, 0x1000001b},
    {"wcgrm", slotUpTo<14, lastCoprocessor>, 0x1000001c},
    {"banked", [](Record record) { return static_cast<std::uint32_t>(record.immediate) <= 63; }, 0x10000004},
    {"element", isWithinElement, 0x1000001d},
    {"rotation", [](Record record) { return record.form != 1 || (record.operands & 127) <= 15; }, 0x1000002f},
    {"mode", [](Record record) { return bits(record.operands, 13, 3) != 0; }, 0x10000035},
    {"listMode", [](Record record) { return (record.operands & 0xf2) == 0; }, 0x10000036},
    {"special", operandsUpTo<5, 4, 9>, 0x10000037},
    {"listSpecial", operandsUpTo<8, 8, 2>, 0x10000038},
    {"shift", operandsUpTo<0, 5, 27>, 0x10000040},
    {"rotates", [](Record record) { return bits(record.operands, 0, 5) == 6; }, 0x10000040},
    {"packs", [](Record record) { return bits(record.operands, 0, 5) == (record.operation ? 4 : 0); }, 0x10000040},
    {"testFlags", operandsUpTo<5, 4, 3>, 0x10000043},
    {"size", operandsUpTo<10, 3, 4>, 0x10000044},
    {"type", [](Record record) { return (0xfebfffu >> bits(record.operands, 16, 5) & 1) != 0; }, 0x10000049}, // of vector elements
    {"list", [](Record record) { return static_cast<std::uint32_t>(record.immediate) < 0x10000; }, 0x10000051},
    {"scalar", immediateUpTo<16, 8, 15>, 0x10000054},
    {"constant", operandsUpTo<0, 4, 11>, 0x10000055},
    {"fpSystemRegister", slotUpTo<14, 15>, 0x10000057},
    {"alignment", operandsUpTo<13, 3, 5>, 0x10000059},
    {"structureMode", operandsUpTo<0, 2, 2>, 0x1000005a},
    {"vdIndex", immediateUpTo<16, 8, 15>, 0x1000005c},
    {"vnIndex", immediateUpTo<24, 8, 15>, 0x1000005d},
    {"op=12", [](Record record) { return record.operation == 12; }, wrongOperation},
    {"multiplies", [](Record record) { return record.operation < 32 && (0xf101ffffu >> record.operation & 1) != 0; },
     wrongOperation},
};

constexpr struct {
    std::string_view categories, terms;
} rows[] = {
#include "Codec/Validation.inc"
};

struct Check {
    RecordTerm condition;
    bool (*passes)(Record); // null: checks that the operation is below the limit
    unsigned operationLimit;
    Result error;
};

std::vector<std::vector<Check>> makeChecks()
{
    std::vector<std::vector<Check>> result(categoryCount);
    for (const auto &row : rows) {
        visitTerms(row.categories, row.terms, [&](Category category, const RecordTerm &term) {
            // The limit is part of the name, so these terms have no entry in the table of checks.
            // "op<12" gives the limit 12, which lets the operations 0 to 11 pass.
            if (term.name.starts_with("op<")) {
                unsigned limit = 0;
                std::from_chars(term.name.data() + 3, term.name.data() + term.name.size(), limit);
                result[category].push_back({term, nullptr, limit, wrongOperation});
                return;
            }
            const auto *check = std::find_if(std::begin(checks), std::end(checks),
                                             [&](const auto &row) { return row.name == term.name; });
            // A wrong name in the rows is noticed when validate() is first called, not when
            // compiling. The exception leaves the static lists uninitialized, so the next call
            // builds them again.
            if (check == std::end(checks))
                throw std::invalid_argument("no such check: " + std::string(term.name));
            result[category].push_back({term, check->passes, 0, check->error});
        });
    }
    return result;
}

} // namespace

Result validate(Record record)
{
    static const std::vector<std::vector<Check>> checksOf = makeChecks();
    // There is one list per category, so larger numbers must be turned away before they are used
    // as an index.
    if (record.category >= categoryCount)
        return 0x30000000;
    // A check whose condition doesn't hold is skipped and doesn't count as failed. If several
    // fields are wrong, the order in which makeChecks() added the checks decides which error the
    // caller gets.
    for (const Check &check : checksOf[record.category])
        if (check.condition.holds(record)
            && !(check.passes ? check.passes(record) : record.operation < check.operationLimit))
            return check.error;
    return 0;
}

} // namespace Icodec
