#pragma once

#include "Framework/JSONValue.h"

#include <iosfwd>
#include <optional>
#include <string_view>

namespace kq {

// Reads one JSON value; nothing when the text doesn't start with one. Integers may be hexadecimal; strings hold
// printable characters, and \u only stands for single bytes. What is wrong, text after the value included, is added to
// the errors with its line and column.
std::optional<JSONValue> parseJSON(std::string_view text, std::string *errors = nullptr);
// Reads the stream from its current position, where lines are counted from, to its end.
std::optional<JSONValue> parseJSON(std::istream &stream, std::string *errors = nullptr);

} // namespace kq
