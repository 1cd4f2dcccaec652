#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <string_view>
#include <vector>

// Settings such as "percent=50" or "attr[3:0]=user[7:4]": assignments between named bit fields, joined by commas.

// A name or bit number, as a part of the source text, which must stay where it is.
struct BitFieldSpan {
    std::string_view text;
    std::optional<std::uint64_t> number; // set if the text is a number
};

// "name", "name[bit]" (sets only msb) or "name[msb:lsb]". The name can be a number.
struct BitFieldRef {
    BitFieldSpan name;
    std::optional<BitFieldSpan> msb, lsb;
};

struct BitFieldAssignment {
    BitFieldRef left, right;
};

struct BitFieldParse {
    bool ok;
    std::size_t position; // where the parser stopped: text that isn't part of the list may follow
};

// Appends the assignments, up to the first mistake. That is reported with the text and a mark under the place.
BitFieldParse parseBitFieldAssignments(std::ostream &errors, std::string_view text, std::vector<BitFieldAssignment> &assignments,
                                       std::size_t start = 0);

// Writes numbers in decimal.
std::ostream &operator<<(std::ostream &stream, const BitFieldRef &field);
std::ostream &operator<<(std::ostream &stream, const BitFieldAssignment &assignment);
