#pragma once

#include "Framework/JSONValue.h"

#include <iosfwd>
#include <optional>
#include <string_view>

namespace kq {

// Reads one JSON value; returns nothing if there is a mistake in it. Integers may be hexadecimal; strings hold printable
// ASCII characters, and \u only stands for single bytes (0000 to 00FF). What is wrong is added to the errors with its line
// and column, both counted from 0. Text after the value is such an error, too, but the value is returned all the same.
std::optional<JSONValue> parseJSON(std::string_view text, std::string *errors = nullptr);
// Reads the stream from its current position to its end. Line 0 is the one at that position.
std::optional<JSONValue> parseJSON(std::istream &stream, std::string *errors = nullptr);

} // namespace kq
