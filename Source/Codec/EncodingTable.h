#pragma once

#include "Codec/Categories.h"
#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"
#include "Codec/WordFormat.h"

#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Icodec {

// One form of an instruction: where the parts of a record lie in the word. The same row decodes and encodes.
//
// `bits` is a WordFormat; field c is the condition. Bits that should be zero or one but aren't make it UNPREDICTABLE, in
// A64 only for who is strict.
// `meaning` starts with the operation, or operations of which a field chooses ("udiv|sdiv:o"), and goes on with what
// the parts of the record are: "rd=d imm=i*4". The parts, and the conversions that fill several of them, are listed in
// EncodingTable.cpp. A part that isn't named is zero. "S" is the flag-setting bit, "sets" says that the flags are set,
// "maySet" that they are outside an IT block.
// `needs` are features without which the word is UNDEFINED, and what chooses between rows: comparisons of fields
// ("n!15"), options (see CodecOptions), and features with "?" or "?!" in front. `rules` say what is UNPREDICTABLE,
// deprecated or worth knowing; see Rules.cpp.
struct EncodingRow {
    const char *bits;
    Category category;
    const char *meaning;
    const char *needs = "";
    const char *rules = "";
};

// What the rules find out about a decoded instruction.
struct Judgement {
    const CodecContext &context;
    GenericInstruction &record;
    std::uint32_t word;
    Result warning = 0;

    void unpredictable(Result reason = 0x20000);
    void deprecated(Result reason = 0x10000);
    void mark(unsigned statusBits) { record.status |= statusBits; }
    bool isA32() const { return context.isa() == IsaMode::A32; }
};

using Rule = void (*)(Judgement &, std::span<const std::int64_t> operands);
// Null for a name that there isn't.
Rule findRule(std::string_view name);

// Rows that belong together, and how their bits are to be read; null takes them as they are.
struct EncodingRows {
    std::span<const EncodingRow> rows;
    Width width;
    std::string (*convertBits)(std::string_view) = nullptr;
};

// The rows of one instruction set. Where several match a word, the first one whose needs are met counts.
class EncodingTable {
public:
    // Throws std::invalid_argument on a malformed row.
    explicit EncodingTable(std::initializer_list<EncodingRows> lists);
    ~EncodingTable();

    // False for an UNDEFINED word, which leaves the record alone.
    bool decode(const CodecContext &context, GenericInstruction &record, std::uint32_t word) const;

    // On success the record says what the word says, as if it had been decoded from it. An error tells what kept the
    // closest row from holding the record.
    Result encode(const CodecContext &context, GenericInstruction &record, std::uint32_t &word) const;

private:
    struct Encoding;

    // Rows that only count when asked for count when wanted.
    const Encoding *find(const CodecContext &context, std::uint32_t word, const Encoding *wanted) const;
    bool means(const CodecContext &context, std::uint32_t word, const Encoding &wanted) const;

    std::vector<Encoding> encodings;
    std::vector<std::uint16_t> byCategory[categoryCount];
    WordTree tree;
};

} // namespace Icodec
