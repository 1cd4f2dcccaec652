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
// `bits` is a WordFormat: 0 and 1 are required, "." should be zero and "^" one, and letters name fields, of which c is the condition. If
// bits that should be zero or one aren't, the instruction is UNPREDICTABLE, in A64 only for callers that are strict.
// `meaning` starts with the operation, or operations of which a field chooses ("udiv|sdiv:o"), and goes on with what
// the parts of the record are: "rd=d imm=i*4". If the field chooses "!", the word isn't one of this row, and other rows are tried. The
// parts, and the conversions that fill several of them, are listed in EncodingTable.cpp. A part that isn't named is zero. "S" is the
// flag-setting bit, "sets" says that the flags are set, "maySet" that they are outside an IT block.
// `needs` are features without which the word is UNDEFINED, and conditions that choose between rows: comparisons of fields
// ("n!15"), options (see CodecOptions), and features with "?" or "?!" in front. `rules` find out what is UNPREDICTABLE,
// deprecated or otherwise remarkable; see Rules.cpp.
struct EncodingRow {
    const char *bits;
    Category category;
    const char *meaning;
    const char *needs = "";
    const char *rules = "";
};

// Collects what the rules find out about a decoded instruction.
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
// Null if there is no such rule.
Rule findRule(std::string_view name);

// A list of rows of one width. convertBits rewrites their bits for this instruction set; null leaves them as they are.
struct EncodingRows {
    std::span<const EncodingRow> rows;
    Width width;
    std::string (*convertBits)(std::string_view) = nullptr;
};

// The rows of one instruction set. If several match a word, the first one whose needs are met is taken.
class EncodingTable {
public:
    // Throws std::invalid_argument on a malformed row.
    explicit EncodingTable(std::initializer_list<EncodingRows> lists);
    ~EncodingTable();

    // False for an UNDEFINED word; the record then keeps its contents.
    bool decode(const CodecContext &context, GenericInstruction &record, std::uint32_t word) const;

    // On success, the record is what decode() would make of the word. An error is that of the row that could hold most of the record.
    Result encode(const CodecContext &context, GenericInstruction &record, std::uint32_t &word) const;

private:
    struct Encoding;

    // The first row that matches the word. A row that needs an option is only considered if the option is set, or if it is the wanted one.
    const Encoding *find(const CodecContext &context, std::uint32_t word, const Encoding *wanted) const;
    bool means(const CodecContext &context, std::uint32_t word, const Encoding &wanted) const;

    std::vector<Encoding> encodings;
    std::vector<std::uint16_t> byCategory[categoryCount];
    WordTree tree;
};

} // namespace Icodec
