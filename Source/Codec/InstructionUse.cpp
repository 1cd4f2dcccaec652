#include "Codec/InstructionUse.h"

#include "Codec/OperandShape.h"
#include "Codec/RecordTerms.h"

#include <algorithm>
#include <bit>
#include <stdexcept>
#include <string>

// Finds out which registers and status an instruction reads and writes, and how many bytes it loads or stores. The rows of
// InstructionUse.inc name the answers for each category of instructions; the functions here compute them from the record.

namespace Icodec {

namespace {

enum class Use : std::uint8_t {
    CoreRead,
    CoreWritten,
    SpecialRead,
    SpecialWritten,
    Loaded,
    Stored,
    Status,
    ExtensionRead,
    ExtensionWritten,
    Count
};

using View = ExtensionView;
using Record = const GenericInstruction &;

constexpr unsigned singleSort = 2, doubleSort = 3, quadSort = 4;

unsigned countOf(Record record)
{
    return record.immediate & 0xffff;
}
std::uint64_t maskOf(unsigned number)
{
    return std::uint64_t{number < 64} << (number & 63);
}

// The low half of the mask that extRegistersRead() returns: the registers of this size that contain any of these bytes of the register
// file.
std::uint64_t registersAt(View view, unsigned first, unsigned bytes)
{
    const unsigned shift = 2 + static_cast<unsigned>(view), limit = view == View::Q ? 16 : 32;
    std::uint64_t mask = 0;
    for (unsigned number = first >> shift; bytes && number <= (first + bytes - 1) >> shift && number < limit; number++)
        mask |= maskOf(number);
    return mask;
}

std::uint64_t wholeRegister(View view, unsigned sort, unsigned number)
{
    const unsigned bytes = sort == singleSort ? 4 : sort == doubleSort ? 8 : 16;
    return number < 32 ? registersAt(view, number * bytes, bytes) | maskOf(32 + number) : 0;
}

std::uint64_t operand(Record record, View view, unsigned operand, unsigned number)
{
    return wholeRegister(view, operandSort(record, operand), number);
}

std::uint64_t lane(Record record, View view, unsigned number)
{
    const unsigned index = record.immediate >> 16 & 255, bits = 8u << (record.operands >> 16 & 3);
    const unsigned half = bits == 64 ? 0 : index >= 32 / bits;
    const std::uint64_t low
        = view == View::S ? registersAt(view, number * 8 + half * 4, bits == 64 ? 8 : 4) : registersAt(view, number * 8, 8);
    const bool isInView = view == View::Q || index < 128 / bits / (view == View::S ? 4 : 2);
    return low | (isInView && number < 32 ? maskOf(32 + number) : 0);
}

template <class Register> std::uint64_t registers(unsigned first, unsigned count, unsigned step, Register &&mask)
{
    std::uint64_t result = 0;
    for (unsigned index = 0; index < count && first + index * step < 64; index++)
        result |= mask(first + index * step);
    return result;
}

std::uint64_t list(Record record, View view, unsigned first, unsigned count, unsigned step)
{
    return registers(first, count, step, [&](unsigned number) { return wholeRegister(view, record.sort(), number); });
}

unsigned spacing(Record record)
{
    return record.operands & 4 ? 2 : 1;
}

// VEXT reads the upper bytes of one register and the lower ones of the other.
std::uint64_t extracted(Record record, View view)
{
    const unsigned sort = record.sort(), bytes = sort == doubleSort ? 8 : 16,
                   start = std::min<std::uint64_t>(record.immediate, bytes);
    const unsigned first = record.rn(), second = record.rm();
    if (view == View::Q || (view == View::D && sort == doubleSort))
        return wholeRegister(view, sort, first) | (start ? wholeRegister(view, sort, second) : 0);
    return registersAt(view, first * bytes + start, bytes - start) | registersAt(view, second * bytes, start);
}

std::uint64_t transferSize(Record record)
{
    constexpr unsigned sizes[] = {1, 2, 4, 8, 8, 0, 0, 0};
    return sizes[record.operands >> 10 & 7];
}

unsigned elementSize(Record record)
{
    return 1u << (record.operands >> 16 & 3);
}
unsigned vectorSize(Record record)
{
    return record.sort() == singleSort ? 4 : 8;
}

std::uint64_t loadedOrStored(Record record)
{
    const unsigned type = record.dataType();
    return type == 17 || type == 21 ? 2 : vectorSize(record);
}

constexpr struct {
    std::string_view name;
    std::uint64_t (*answer)(Record, View);
} answers[] = {
    // Core registers
    {"rd", [](Record record, View) { return maskOf(record.rd()); }},
    {"rn", [](Record record, View) { return maskOf(record.rn()); }},
    {"rm", [](Record record, View) { return maskOf(record.rm()); }},
    {"rt", [](Record record, View) { return maskOf(record.rt()); }},
    {"rt2", [](Record record, View) { return maskOf(record.rt2()); }},
    {"rs", [](Record record, View) { return maskOf(record.rs()); }},
    {"all", [](Record, View) { return ~std::uint64_t{0}; }}, // for unrecognised instructions, which might use any

    {"sp", [](Record, View) -> std::uint64_t { return UsesSP; }},
    {"lr", [](Record, View) -> std::uint64_t { return UsesLR; }},
    {"pc", [](Record, View) -> std::uint64_t { return UsesPC; }},

    // Bytes that are loaded or stored
    {"1", [](Record, View) -> std::uint64_t { return 1; }},
    {"2", [](Record, View) -> std::uint64_t { return 2; }},
    {"4", [](Record, View) -> std::uint64_t { return 4; }},
    {"8", [](Record, View) -> std::uint64_t { return 8; }},
    {"fourEach", [](Record record, View) -> std::uint64_t { return 4 * std::popcount(record.immediate & 0xffff); }},
    {"transfer", [](Record record, View) { return transferSize(record); }},
    {"twice", [](Record record, View) { return 2 * transferSize(record); }},
    {"vector", [](Record record, View) { return loadedOrStored(record); }},
    {"vectorPlain", [](Record record, View) -> std::uint64_t { return vectorSize(record); }},
    {"vectorPair", [](Record record, View) -> std::uint64_t { return 2 * vectorSize(record); }},
    {"vectors", [](Record record, View) -> std::uint64_t { return countOf(record) * vectorSize(record); }},
    {"vectorsAndWord", [](Record record, View) -> std::uint64_t { return countOf(record) * 8 + 4; }},
    {"structures",
     [](Record record, View) -> std::uint64_t { return countOf(record) * (record.sort() == quadSort ? 16 : 8); }},
    {"lanes", [](Record record, View) -> std::uint64_t { return countOf(record) * elementSize(record); }},
    // The operations vld1 to vld4 are numbered from 0, and load as many elements as their names say.
    {"elements", [](Record record, View) -> std::uint64_t { return (record.operation + 1) * elementSize(record); }},

    // Status
    {"readsQ", [](Record, View) -> std::uint64_t { return ReadsQFlag; }},
    {"writesQ", [](Record, View) -> std::uint64_t { return WritesQFlag; }},
    {"readsGE", [](Record, View) -> std::uint64_t { return ReadsGEFlags; }},
    {"writesGE", [](Record, View) -> std::uint64_t { return WritesGEFlags; }},
    {"readsFpFlags", [](Record, View) -> std::uint64_t { return ReadsFpFlags; }},
    {"writesFpFlags", [](Record, View) -> std::uint64_t { return WritesFpFlags; }},
    {"readsFpStatus", [](Record, View) -> std::uint64_t { return ReadsFpStatus; }},
    {"writesFpStatus", [](Record, View) -> std::uint64_t { return WritesFpStatus; }},

    // Extension registers
    {"vd", [](Record record, View view) { return operand(record, view, 0, record.rt2()); }},
    {"vn", [](Record record, View view) { return operand(record, view, 1, record.rn()); }},
    {"vm", [](Record record, View view) { return operand(record, view, 2, record.rm()); }},
    {"va", [](Record record, View view) { return operand(record, view, 0, record.rt()); }},
    {"lane", [](Record record, View view) { return lane(record, view, record.immediate >> 24 & 255); }},
    {"oneOrTwo",
     [](Record record, View view) { return list(record, view, record.rm(), record.sort() == singleSort ? 2 : 1, 1); }},
    {"vectorList", [](Record record, View view) { return list(record, view, record.rt2(), countOf(record), 1); }},
    {"spacedList",
     [](Record record, View view) { return list(record, view, record.rt2(), countOf(record), spacing(record)); }},
    {"laneList",
     [](Record record, View view) {
         return registers(record.immediate >> 24 & 255, countOf(record), spacing(record),
                          [&](unsigned number) { return lane(record, view, number); });
     }},
    {"extracted", extracted},
    {"table",
     [](Record record, View view) {
         return registers(record.rn(), static_cast<std::uint32_t>(record.immediate), 1,
                          [&](unsigned number) { return registersAt(view, number * 8, 8); });
     }},
    {"lowHalf", [](Record, View) -> std::uint64_t { return 0xffffffff; }}, // for unrecognised instructions: all registers of AArch32

    {"list", [](Record record, View) -> std::uint64_t { return static_cast<std::uint32_t>(record.immediate); }},
};

constexpr struct {
    Use use;
    std::string_view categories, terms;
} rows[] = {
#include "Codec/InstructionUse.inc"
};

struct Term {
    RecordTerm condition;
    std::uint64_t (*answer)(Record, View);
};

struct UseTable {
    std::vector<Term> terms[static_cast<unsigned>(Use::Count)][categoryCount];

    UseTable()
    {
        for (const auto &row : rows) {
            visitTerms(row.categories, row.terms, [&](Category category, const RecordTerm &term) {
                const auto *found = std::find_if(std::begin(answers), std::end(answers),
                                                 [&](const auto &answer) { return answer.name == term.name; });
                if (found == std::end(answers))
                    throw std::invalid_argument("what use is " + std::string(term.name) + "?");
                terms[static_cast<unsigned>(row.use)][category].push_back({term, found->answer});
            });
        }
    }
};

std::uint64_t ask(Use use, Record record, View view = View::S)
{
    static const UseTable table;
    std::uint64_t result = 0;
    if (record.category < categoryCount)
        for (const Term &term : table.terms[static_cast<unsigned>(use)][record.category])
            if (term.condition.holds(record))
                result |= term.answer(record, view);
    return result;
}

} // namespace

std::uint64_t coreRegistersRead(Record record)
{
    return ask(Use::CoreRead, record);
}
std::uint64_t coreRegistersWritten(Record record)
{
    return ask(Use::CoreWritten, record);
}
std::uint32_t specialRegistersRead(Record record)
{
    return static_cast<std::uint32_t>(ask(Use::SpecialRead, record));
}
std::uint32_t specialRegistersWritten(Record record)
{
    return static_cast<std::uint32_t>(ask(Use::SpecialWritten, record));
}
std::uint32_t bytesLoaded(Record record)
{
    return static_cast<std::uint32_t>(ask(Use::Loaded, record));
}
std::uint32_t bytesStored(Record record)
{
    return static_cast<std::uint32_t>(ask(Use::Stored, record));
}
std::uint64_t extRegistersRead(Record record, View view)
{
    return ask(Use::ExtensionRead, record, view);
}
std::uint64_t extRegistersWritten(Record record, View view)
{
    return ask(Use::ExtensionWritten, record, view);
}
std::uint32_t statusUse(Record record)
{
    return static_cast<std::uint32_t>(ask(Use::Status, record));
}

} // namespace Icodec
