#pragma once

#include <cstddef>
#include <ostream>

namespace kq {

enum class ByteOrder { Forwards, Backwards };

// Writes " 01 02 03", sixteen bytes a line; every further line starts with the prefix.
std::ostream &hexDump(std::ostream &stream, const void *data, std::size_t count, const char *linePrefix, ByteOrder order = ByteOrder::Forwards);

} // namespace kq
